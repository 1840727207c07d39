// Factorizations in the compact format against the dense ones, matrix by matrix.
#include <vok/blas_compact.h>
#include <vok/core_blas.h>
#include <vok/core_lapack.h>
#include <vok/lapack.h>

#include <immintrin.h>

#include "guarded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// The compact routines take a matrix array as a plain pointer to real numbers, which can't tell
// double from complex double. The wrappers generated here therefore take an unnamed T first, so
// that a call such as potrf_compact(T(), ...) chooses the precision by overloading. The attribute
// covers wrappers that no test calls, since unused functions in an unnamed namespace draw
// warnings.
#define VOK_FILE <vok/rows/lapack_compact.inc>
#define VOK_NAME(p, name) vok_lapack_##p##name
#define ROUTINE(name, ...) \
    [[maybe_unused]] void name(T, VOK_LIST(VALUES, __VA_ARGS__)) { P(name)(VOK_LIST(NAMES, __VA_ARGS__)); }
#include <vok/rows/each_sdcz.h>

constexpr i32 formats[] = {VOK_COMPACT_128_BITS, VOK_COMPACT_256_BITS, VOK_COMPACT_512_BITS, 0};  // and an unknown one
// Groups of 2, 4, 8 and 16 all leave a rest: with 8 there is one full group and a second one with
// 3 lanes in use.
constexpr i64 matrices = 11;  // no format's groups are full with them

// One array of matrices with a leading dimension above the least.
template <class T> struct Compact {
    i32 layout, format;
    // group is the number of matrices whose elements lie interleaved, and lda counts elements, not
    // real numbers. Both have to be declared before data, whose size is computed from them.
    i64 m, n, group, lda;
    std::vector<Real<T>> data;

    // A group holds as many matrices as real numbers fit the format, 32 / 4 = 8 for float in 256
    // bits; max turns the 0 of an unknown format into groups of 1. The extra group in data leaves
    // room for rounding 11 matrices up to 16. Lanes without a matrix keep their initial 1, and the
    // second pivot of a matrix of ones is 0, so a factorization that looked at them could report
    // an error.
    Compact(i32 layout, i32 format, i64 m, i64 n)
        : layout(layout),
          format(format),
          m(m),
          n(n),
          group(std::max<i64>(1, (format == VOK_COMPACT_128_BITS   ? 16
                                  : format == VOK_COMPACT_256_BITS ? 32
                                  : format == VOK_COMPACT_512_BITS ? 64
                                                                   : 0) /
                                     i64(sizeof(Real<T>)))),
          lda((layout == VOK_COMPACT_ROW_MAJOR ? n : m) + 1),
          data(size_t((matrices + group) * lda * std::max(m, n) * parts), Real<T>(1))
    {
    }
    static constexpr i64 parts = is_complex<T> ? 2 : 1;

    // Gives the address of the real part. For complex types a group of real parts is followed by a
    // group of imaginary ones, so the imaginary part is `group` numbers further. Take complex
    // float in 256 bits, column-major, with m = n = 7, so lda is 8 and size 56: matrix 9 at i = 2,
    // j = 1 is lane 1 of element 10 in the second group, at (56 + 10) * 8 * 2 + 1 = 1057.
    Real<T>* at(i64 matrix, i64 i, i64 j)
    {
        const i64 element = layout == VOK_COMPACT_ROW_MAJOR ? i * lda + j : i + j * lda,
                  size = lda * (layout == VOK_COMPACT_ROW_MAJOR ? m : n);
        return &data[size_t((matrix / group * size + element) * group * parts + matrix % group)];
    }
    T get(i64 matrix, i64 i, i64 j)
    {
        Real<T>* const x = at(matrix, i, j);
        return value<T>(x[0], is_complex<T> ? x[group] : 0);
    }
    // The dense matrices are column-major without gaps whatever the layout, as at() does the
    // translation. Gaps and unused lanes aren't written, so they keep what they had when a test
    // fills the same object again.
    void set(const std::vector<std::vector<T>>& dense)
    {
        for (i64 k = 0; k < matrices; ++k)
            for (i64 j = 0; j < n; ++j)
                for (i64 i = 0; i < m; ++i) {
                    const T x = dense[size_t(k)][size_t(i + j * m)];
                    at(k, i, j)[0] = std::real(x);
                    // For a real type this place belongs to another element, so it must not be
                    // written.
                    if (is_complex<T>) at(k, i, j)[group] = std::imag(x);
                }
    }
    // Whole matrices are compared, so the triangle that potrf has to leave alone is checked too.
    void expect(const std::vector<std::vector<T>>& dense)
    {
        for (i64 k = 0; k < matrices; ++k) {
            std::vector<T> actual(size_t(m * n));
            for (i64 j = 0; j < n; ++j)
                for (i64 i = 0; i < m; ++i) actual[size_t(i + j * m)] = get(k, i, j);
            expect_near(actual, dense[size_t(k)], 200 * tolerance<T>(m));
        }
    }
};

// Hermitian positive definite, so that all factorizations can take them.
template <class T> std::vector<std::vector<T>> definite_matrices(i64 n)
{
    std::vector<std::vector<T>> result;
    for (i64 k = 0; k < matrices; ++k) {
        // Each matrix has its own seed, so that a mix-up of lanes changes the result.
        auto a = random_values<T>(n * n, unsigned(k + 1));
        for (i64 j = 0; j < n; ++j) {
            for (i64 i = 0; i < j; ++i) a[size_t(j + i * n)] = conjugate(a[size_t(i + j * n)]);
            // The diagonal has to be real and to outweigh the rest of its row. For n = 7 it is 14,
            // which makes the matrix definite as long as the sizes of the 6 other entries add up
            // to less.
            a[size_t(j * (n + 1))] = T(Real<T>(2 * n));
        }
        result.push_back(a);
    }
    return result;
}

// The processor's modes that take denormal numbers for 0, as many programs set them.
class FlushesDenormals {
public:
    // 0x8000 turns denormal results into 0 and 0x0040 reads denormal operands as 0. before_ is
    // initialized before this body runs, so it holds the caller's modes, and the destructor puts
    // them back however the scope is left.
    explicit FlushesDenormals(bool on) { _mm_setcsr(on ? before_ | 0x8040 : before_); }
    ~FlushesDenormals() { _mm_setcsr(before_); }
    FlushesDenormals(const FlushesDenormals&) = delete;

private:
    const unsigned before_ = _mm_getcsr();
};

template <class T> class CompactFactors : public testing::Test {
};
TYPED_TEST_SUITE(CompactFactors, ValueTypes);

// The Cholesky factors are compared directly. The factors of getrfnp can't be compared with those
// of core::getrf, which may interchange rows, so the test goes on to the inverse, which doesn't
// depend on interchanges.
TYPED_TEST(CompactFactors, FactorsLikeDenseMatrices)
{
    using T = TypeParam;
    constexpr i64 n = 7;
    const auto a = definite_matrices<T>(n);
    for (const i32 layout : {VOK_COMPACT_ROW_MAJOR, VOK_COMPACT_COLUMN_MAJOR})
        for (const i32 format : formats) {
            SCOPED_TRACE(testing::Message() << "layout " << layout << ", format " << format);
            i64 info = -1;
            for (const i32 uplo : {VOK_COMPACT_UPPER, VOK_COMPACT_LOWER}) {
                Compact<T> compact(layout, format, n, n);
                compact.set(a);
                auto expected = a;
                for (auto& matrix : expected)
                    core::potrf(uplo == VOK_COMPACT_UPPER ? 'U' : 'L', n, matrix.data(), n, &info);
                potrf_compact(T(), layout, uplo, n, compact.data.data(), compact.lda, &info, format, matrices);
                EXPECT_EQ(info, 0);
                compact.expect(expected);
            }

            // The factors' inverse times the matrix is 1.
            Compact<T> compact(layout, format, n, n);
            compact.set(a);
            Real<T> work = 0;
            getrfnp_compact(T(), layout, n, n, compact.data.data(), compact.lda, &info, format, matrices);
            EXPECT_EQ(info, 0);
            getrinp_compact(T(), layout, n, compact.data.data(), compact.lda, &work, 1, &info, format, matrices);
            EXPECT_EQ(info, 0);
            std::vector<std::vector<T>> inverse;
            for (auto matrix : a) {
                std::vector<T> one(n * n);
                std::vector<i64> ipiv(n);
                // With the identity as right-hand side, getrs leaves the inverse in `one`.
                core::laset('A', n, n, T(0), T(1), one.data(), n);
                core::getrf(n, n, matrix.data(), n, ipiv.data(), &info);
                core::getrs('N', n, n, matrix.data(), n, ipiv.data(), one.data(), n, &info);
                inverse.push_back(one);
            }
            compact.expect(inverse);
        }
}

TYPED_TEST(CompactFactors, FactorsWithReflectors)
{
    using T = TypeParam;
    for (const auto& [m, n] : {std::pair<i64, i64>{8, 5}, {4, 6}})
        for (const i32 format : {VOK_COMPACT_128_BITS, VOK_COMPACT_256_BITS, VOK_COMPACT_512_BITS}) {
            std::vector<std::vector<T>> a, taus;
            for (i64 k = 0; k < matrices; ++k) a.push_back(random_values<T>(m * n, unsigned(k + 1)));
            // Other matrices in the same group do have a reflector at this step, so the group has
            // to handle both cases at once.
            std::fill_n(a[2].data(), m, T(0));  // a column without a reflector
            const i64 order = std::min(m, n);
            Compact<T> compact(VOK_COMPACT_COLUMN_MAJOR, format, m, n), tau(VOK_COMPACT_COLUMN_MAJOR, format, order, 1);
            compact.set(a);
            // geqrf_compact takes no leading dimension for tau, so the constructor's spare row has
            // to go before at() is used: with order 5 the second group starts at element 5, not 6.
            tau.lda = order;
            // compact already has its copy of the matrices, so these can be overwritten with the
            // expected factors.
            for (auto& matrix : a) {
                std::vector<T> own(static_cast<size_t>(order)), work(static_cast<size_t>(n));
                i64 info;
                core::geqr2(m, n, matrix.data(), m, own.data(), work.data(), &info);
                taus.push_back(own);
            }
            Real<T> work = 0;
            i64 info = -1;
            // A length of -1 only asks for the workspace. The matrices have to come through
            // unchanged, because the next call factors them.
            geqrf_compact(T(), VOK_COMPACT_COLUMN_MAJOR, m, n, compact.data.data(), compact.lda, tau.data.data(), &work,
                          -1, &info, format, matrices);
            EXPECT_EQ(work, 1);
            geqrf_compact(T(), VOK_COMPACT_COLUMN_MAJOR, m, n, compact.data.data(), compact.lda, tau.data.data(), &work,
                          1, &info, format, matrices);
            EXPECT_EQ(info, 0);
            compact.expect(a);
            tau.expect(taus);
        }
}

// The reciprocals of such entries are infinite, or nothing where denormal numbers are flushed.
TYPED_TEST(CompactFactors, DividesByTheSmallestAndLargestNumbers)
{
    using T = TypeParam;
    using R = Real<T>;
    for (const R unit : {std::numeric_limits<R>::min() / 64, std::numeric_limits<R>::max() / 8}) {
        // The smaller unit is itself denormal and would be read as 0 in these modes, so they are
        // set for the large one only.
        const FlushesDenormals flushes(unit > 1);
        // In rows, lu is [unit 2; 3 unit, 7], which gives the multiplier 3 and the second pivot 7
        // - 3 * 2 = 1. upper is already in factored form, with zeros below its diagonal, and its
        // inverse has -unit / unit = -1 at the top right.
        const std::vector<T> lu{T(unit), T(3 * unit), T(2), T(7)}, upper{T(1), T(0), T(unit), T(unit)};
        const std::vector<T> qr{value<T>(unit, unit), T(2 * unit), T(3), T(4)};
        for (const i32 format : formats) {
            SCOPED_TRACE(testing::Message() << unit << ", format " << format);
            Compact<T> compact(VOK_COMPACT_COLUMN_MAJOR, format, 2, 2), tau(VOK_COMPACT_COLUMN_MAJOR, format, 2, 1);
            i64 info = -1;
            compact.set(std::vector(matrices, lu));
            getrfnp_compact(T(), VOK_COMPACT_COLUMN_MAJOR, 2, 2, compact.data.data(), compact.lda, &info, format,
                            matrices);
            EXPECT_EQ(info, 0);
            compact.expect(std::vector(matrices, std::vector<T>{T(unit), T(3), T(2), T(1)}));

            R work;
            compact.set(std::vector(matrices, upper));
            getrinp_compact(T(), VOK_COMPACT_COLUMN_MAJOR, 2, compact.data.data(), compact.lda, &work, 1, &info, format,
                            matrices);
            for (i64 k = 0; k < matrices; ++k) EXPECT_NEAR(std::real(compact.get(k, 0, 1)), -1, tolerance<T>(5));

            compact.set(std::vector(matrices, qr));
            geqrf_compact(T(), VOK_COMPACT_COLUMN_MAJOR, 2, 2, compact.data.data(), compact.lda, tau.data.data(), &work,
                          1, &info, format, matrices);
            for (i64 k = 0; k < matrices; ++k)  // the second column keeps its length
                EXPECT_NEAR(std::hypot(std::abs(compact.get(k, 0, 1)), std::abs(compact.get(k, 1, 1))), 5,
                            tolerance<T>(50));
        }
    }
}

TYPED_TEST(CompactFactors, ShowWhatIsNotFiniteInItsOwnMatrix)
{
    using T = TypeParam;
    using R = Real<T>;
    // In 256 bits matrix 5 shares its group with three others for double and seven for float, and
    // those must stay finite.
    constexpr i64 n = 3, bad = 5;
    for (const R entry : {std::numeric_limits<R>::quiet_NaN(), std::numeric_limits<R>::infinity()}) {
        std::vector<std::vector<T>> a(matrices, {T(1), T(0), T(0), T(0), T(1), T(0), T(0), T(0), T(1)});
        // This entry is below the diagonal in the first column, so it enters the column's length
        // and with it the entry at (0, 0) that is checked.
        a[bad][1] = T(entry);
        Compact<T> compact(VOK_COMPACT_COLUMN_MAJOR, VOK_COMPACT_256_BITS, n, n),
            tau(VOK_COMPACT_COLUMN_MAJOR, VOK_COMPACT_256_BITS, n, 1);
        compact.set(a);
        R work;
        i64 info = -1;
        geqrf_compact(T(), VOK_COMPACT_COLUMN_MAJOR, n, n, compact.data.data(), compact.lda, tau.data.data(), &work, 1,
                      &info, VOK_COMPACT_256_BITS, matrices);
        for (i64 k = 0; k < matrices; ++k) EXPECT_EQ(std::isfinite(std::abs(compact.get(k, 0, 0))), k != bad);
    }
}

// An entry that adds nothing to its column's length still has to go from its row.
TYPED_TEST(CompactFactors, ReflectsRowsOfVeryDifferentSize)
{
    using T = TypeParam;
    using R = Real<T>;
    // The matrix is [large large; 1 3], and the square of large overflows. The second diagonal
    // entry of R has the size (3 * large - large) / large = 2; if the 1 were dropped as too small,
    // 3 would remain.
    const R large = std::pow(std::numeric_limits<R>::max(), R(0.7));
    Compact<T> compact(VOK_COMPACT_COLUMN_MAJOR, VOK_COMPACT_256_BITS, 2, 2),
        tau(VOK_COMPACT_COLUMN_MAJOR, VOK_COMPACT_256_BITS, 2, 1);
    compact.set(std::vector(matrices, std::vector<T>{T(large), T(1), T(large), T(3)}));
    R work;
    i64 info = -1;
    geqrf_compact(T(), VOK_COMPACT_COLUMN_MAJOR, 2, 2, compact.data.data(), compact.lda, tau.data.data(), &work, 1,
                  &info, VOK_COMPACT_256_BITS, matrices);
    for (i64 k = 0; k < matrices; ++k) EXPECT_NEAR(std::abs(compact.get(k, 1, 1)), 2, tolerance<T>(10));
}

// Matrices that end where the caller's memory does.
TYPED_TEST(CompactFactors, ReadNothingBehindTheMatrices)
{
    using T = TypeParam;
    using R = Real<T>;
    for (const i32 format : {VOK_COMPACT_128_BITS, VOK_COMPACT_256_BITS, VOK_COMPACT_512_BITS})
        for (const i32 layout : {VOK_COMPACT_ROW_MAJOR, VOK_COMPACT_COLUMN_MAJOR})
            for (const i64 n : {2, 3, 4, 6}) {
                // The shift relies on consecutive format constants, giving 16, 32 and 64 bytes.
                // There is no gap here: n = 3 in 256 bits takes 9 * 32 / 8 = 36 doubles, or 72 if
                // complex.
                const i64 reals =
                    n * n * (16 << (format - VOK_COMPACT_128_BITS)) / i64(sizeof(R)) * (is_complex<T> ? 2 : 1);
                auto values = random_values<R>(reals);
                // Groups have an even length, so an odd index is an odd lane in real and imaginary
                // parts alike.
                for (size_t i = 1; i < values.size(); i += 2) values[i] = 0;  // every other matrix
                Guarded<R> a(values);
                std::vector<R> tau(static_cast<size_t>(reals));
                R work;
                i64 info = -1;
                geqrf_compact(T(), layout, n, n, a.data(), n, tau.data(), &work, 1, &info, format, 1);
                EXPECT_EQ(info, 0);
            }
}

TYPED_TEST(CompactFactors, NamesTheFirstBadPosition)
{
    using T = TypeParam;
    constexpr i64 n = 5;
    auto a = definite_matrices<T>(n);
    // Matrix 9 fails at position 4 and matrix 4 at position 5, counted from 1. The smaller
    // position has to be reported, although its matrix comes later.
    std::fill_n(&a[9][3 * n], n, T(0));
    std::fill_n(&a[4][4 * n], n, T(0));
    Compact<T> compact(VOK_COMPACT_COLUMN_MAJOR, VOK_COMPACT_256_BITS, n, n);
    i64 info = 0;
    const Trapping trapping;
    compact.set(a);
    getrfnp_compact(T(), VOK_COMPACT_COLUMN_MAJOR, n, n, compact.data.data(), compact.lda, &info, VOK_COMPACT_256_BITS,
                    matrices);
    EXPECT_EQ(info, 4);
    compact.set(a);
    potrf_compact(T(), VOK_COMPACT_COLUMN_MAJOR, VOK_COMPACT_UPPER, n, compact.data.data(), compact.lda, &info,
                  VOK_COMPACT_256_BITS, matrices);
    EXPECT_EQ(info, 4);
}

}  // namespace
}  // namespace vok::test
