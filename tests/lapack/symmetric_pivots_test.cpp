// Symmetric and Hermitian factorizations of matrices with entries that aren't finite, or that nothing can be multiplied
// by the reciprocal of.
#include <vok/core_lapack.h>

#include "guarded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// `panel` asks the routine for one panel of all n columns, so that it factors the whole matrix
// without the blocked code around it.
enum Form { blocked, panel, packed };

// A routine and the triangle of order n that it works on.
struct Case {
    bool hermitian;
    Form form;
    char uplo;
    i64 n;

    // Returns the routine's `info`: 0, or the position of a pivot that can't be used. It starts at
    // -1, which no test accepts, so a routine that leaves it unset is noticed.
    template <class T> i64 factor(T* a, i64* ipiv) const
    {
        std::vector<T> work(size_t(80 * n));
        const i64 lwork = i64(work.size());
        i64 info = -1, done;
        // The Hermitian routines are named only where T is complex, as the branch isn't compiled
        // for real types. Complex symmetric matrices go on to the calls below, like real ones.
        if constexpr (is_complex<T>)
            if (hermitian) {
                if (form == blocked) core::hetrf(uplo, n, a, n, ipiv, work.data(), lwork, &info);
                if (form == panel) core::lahef(uplo, n, n, &done, a, n, ipiv, work.data(), n, &info);
                if (form == packed) core::hptrf(uplo, n, a, ipiv, &info);
                return info;
            }
        if (form == blocked) core::sytrf(uplo, n, a, n, ipiv, work.data(), lwork, &info);
        if (form == panel) core::lasyf(uplo, n, n, &done, a, n, ipiv, work.data(), n, &info);
        if (form == packed) core::sptrf(uplo, n, a, ipiv, &info);
        return info;
    }
    // Overwrites b, n rows by `columns`, with the solution. Blocked and panel factors have the
    // same layout and share a solver; packed ones need their own.
    template <class T> void solve(i64 columns, const T* a, const i64* ipiv, T* b) const
    {
        i64 info = -1;
        if constexpr (is_complex<T>)
            if (hermitian)
                return form == packed ? core::hptrs(uplo, n, columns, a, ipiv, b, n, &info)
                                      : core::hetrs(uplo, n, columns, a, n, ipiv, b, n, &info);
        form == packed ? core::sptrs(uplo, n, columns, a, ipiv, b, n, &info)
                       : core::sytrs(uplo, n, columns, a, n, ipiv, b, n, &info);
    }

    // The triangle as the routine wants it, from a whole matrix.
    template <class T> std::vector<T> stored(const std::vector<T>& a) const
    {
        // The other forms get both triangles, though the routine refers to just one.
        if (form != packed) return a;
        std::vector<T> triangle;
        // Column by column: order 3 gives 00, 01, 11, 02, 12, 22 for 'U' and 00, 10, 20, 11, 21,
        // 22 for 'L'.
        for (i64 j = 0; j < n; ++j)
            for (i64 i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i)
                triangle.push_back(a[size_t(i + j * n)]);
        return triangle;
    }
};

// T can't be deduced from the body and has to be given. An assertion that fails in the body ends
// that case only, and the loops go on.
template <class T, class Body> void for_cases(const Body& body)
{
    for (const i64 n : {1, 2, 5, 100})
        for (const char uplo : {'U', 'L'})
            for (const Form form : {blocked, panel, packed})
                for (const bool hermitian : {false, true}) {
                    // For real types Hermitian is the same as symmetric.
                    if (hermitian && !is_complex<T>) continue;
                    SCOPED_TRACE(testing::Message() << "order " << n << ' ' << uplo << ", form " << form
                                                    << (hermitian ? " hermitian" : ""));
                    body(Case{hermitian, form, uplo, n});
                }
}

template <class T> std::vector<T> random_matrix(const Case& c)
{
    auto a = random_values<T>(c.n * c.n);
    for (i64 j = 0; j < c.n; ++j) {
        // A Hermitian matrix has a real diagonal, while random complex values don't.
        if (c.hermitian) a[size_t(j * (c.n + 1))] = std::real(a[size_t(j * (c.n + 1))]);
        for (i64 i = 0; i < j; ++i) {
            // The upper triangle is mirrored into the lower one, so 'U' and 'L' describe the same
            // matrix.
            const T mirrored = a[size_t(i + j * c.n)];
            a[size_t(j + i * c.n)] = c.hermitian ? conjugate(mirrored) : mirrored;
        }
    }
    return a;
}

template <class T> class SymmetricPivots : public testing::Test {
};
TYPED_TEST_SUITE(SymmetricPivots, ValueTypes);

TYPED_TEST(SymmetricPivots, WhatIsNotFiniteIsReportedAndNothingElseTouched)
{
    using T = TypeParam;
    using Limits = std::numeric_limits<Real<T>>;
    for_cases<T>([](const Case& c) {
        for (const Real<T> bad : {Limits::quiet_NaN(), Limits::infinity()})
            for (const i64 at : {i64(0), c.n / 2, c.n - 1})
                for (const bool at_end : {false, true}) {
                    auto a = random_matrix<T>(c);
                    // The first, middle and last diagonal entries are tried, since elimination
                    // starts at one end or the other depending on `uplo`. For order 1 they are all
                    // the same entry.
                    a[size_t(at * (c.n + 1))] = bad;
                    const Guarded<T> guarded(c.stored(a), at_end);
                    const Guarded<i64> ipiv(std::vector<i64>(size_t(c.n)), at_end);
                    // Only a positive `info` is asked for, not a certain position: the bad value
                    // can spread to other pivots before it is found.
                    EXPECT_GT(c.factor(guarded.data(), ipiv.data()), 0) << bad << " at " << at;
                }
    });
}

// Whatever stands there: left from a product, or never set. A row of zeros has no other entry to hide it.
TYPED_TEST(SymmetricPivots, ImaginaryPartsOnAHermitianDiagonalDoNotCount)
{
    using T = TypeParam;
    if constexpr (is_complex<T>)
        for_cases<T>([](const Case& c) {
            if (!c.hermitian) return;
            const i64 n = c.n;
            // -1 leaves the matrix as it is. The other values clear one row and its column, so
            // that the pivot search there meets nothing but the diagonal entry.
            for (const i64 zero_row : {i64(-1), i64(0), n / 2, n - 1})
                for (const Real<T> imaginary : {Real<T>(0.1), std::numeric_limits<Real<T>>::quiet_NaN()}) {
                    SCOPED_TRACE(testing::Message() << imaginary << ", row " << zero_row << " is 0");
                    auto a = random_matrix<T>(c);
                    for (i64 i = 0; i < n && zero_row >= 0; ++i)
                        a[size_t(i + zero_row * n)] = a[size_t(zero_row + i * n)] = 0;
                    // This copy has to be taken before the imaginary parts are set, because it is
                    // the reference with a real diagonal.
                    auto expected = c.stored(a);
                    for (i64 i = 0; i < n; ++i) a[size_t(i * (n + 1))].imag(imaginary);
                    auto factor = c.stored(a);
                    std::vector<i64> ipiv(static_cast<size_t>(n)), expected_ipiv(ipiv);
                    // Where a row is 0 both calls may report a singular matrix, so the two results
                    // are compared with each other instead of with 0.
                    EXPECT_EQ(c.factor(factor.data(), ipiv.data()), c.factor(expected.data(), expected_ipiv.data()));
                    EXPECT_EQ(ipiv, expected_ipiv);
                    // With a tolerance of 0, an imaginary part that entered the arithmetic even
                    // once would show.
                    expect_near(factor, expected, Real<T>(0));
                }
        });
}

// One row has nothing but a denormal diagonal, and two have nothing but a denormal coupling.
TYPED_TEST(SymmetricPivots, DenormalPivotsAreDividedBy)
{
    using T = TypeParam;
    for_cases<T>([](const Case& c) {
        constexpr i64 columns = 3;
        // For order 5 these are rows 2, 0 and 4. For order 2 `single` and `second` coincide, and
        // for order 1 all three do.
        const i64 n = c.n, single = n / 2, first = 0, second = n - 1;
        auto a = random_matrix<T>(c);
        const auto entry = [&](i64 i, i64 j) -> T& { return a[size_t(i + j * n)]; };
        // The reciprocal is 16 / min, which overflows: 2^1026 for double, where the largest value
        // is just below 2^1024, and 2^130 for float, with a limit of 2^128.
        const Real<T> denormal = std::numeric_limits<Real<T>>::min() / 16;
        // All three rows and columns are cleared before any entry is set, or a later pass would
        // wipe out a coupling.
        for (i64 i = 0; i < n; ++i)
            for (const i64 k : {first, second, single}) entry(i, k) = entry(k, i) = 0;
        entry(first, second) = value<T>(denormal, denormal);
        entry(second, first) = c.hermitian ? conjugate(entry(first, second)) : entry(first, second);
        // Set last, so that for order 1 it replaces the coupling written to the same place.
        entry(single, single) = denormal;
        std::vector<T> x(size_t(n * columns));
        // The right-hand sides are the matrix times columns filled with 1, 2 and 3. The solver
        // then has to return those numbers in the same array.
        for (i64 i = 0; i < n; ++i)
            for (i64 j = 0; j < n; ++j)
                for (i64 column = 0; column < columns; ++column)
                    x[size_t(i + column * n)] += entry(i, j) * Real<T>(column + 1);
        auto factor = c.stored(a);
        std::vector<i64> ipiv(static_cast<size_t>(n));
        // A denormal pivot is small but not 0, so it must not be reported as singular.
        ASSERT_EQ(c.factor(factor.data(), ipiv.data()), 0);
        c.solve(columns, factor.data(), ipiv.data(), x.data());
        for (i64 i = 0; i < n * columns; ++i) ASSERT_NEAR(std::abs(x[size_t(i)] - T(Real<T>(i / n + 1))), 0, 0.01) << i;
    });
}

}  // namespace
}  // namespace vok::test
