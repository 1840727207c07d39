// Matrix products against a triple loop, over every road that the driver can take.
#include <vok/core_service.h>

#include "core/testing.h"
#include "layer/blas/threaded.hpp"
#include "layer/service/testing.h"
#include "support.hpp"

namespace vok::test {
namespace {

// Gives the entry of op(A) at this row and column, with A stored by columns. Any letter but N
// swaps the two indices, and C conjugates as well.
template <class T> T element(char trans, const std::vector<T>& a, i64 lda, i64 row, i64 column)
{
    if (trans == 'N') return a[size_t(row + column * lda)];
    const T stored = a[size_t(column + row * lda)];
    return trans == 'C' ? conjugate(stored) : stored;
}

struct Shape {
    const char* road;
    i64 m, n, k;
};

// The sizes include the edges of the definition: without rows there is nothing to write, and with
// k = 0 the product is empty but C must still be scaled by beta.
constexpr Shape shapes[] = {
    {"one tile", 10, 10, 7},         {"few tiles", 203, 101, 90},    {"wide", 150, 1001, 20},
    {"tall", 701, 40, 50},           {"chunks of k", 100, 70, 2000}, {"one column", 300, 1, 40},
    {"one column, no k", 300, 1, 0}, {"no rows", 0, 5, 5},           {"chunks of k for a tiny C", 9, 13, 20'001},
};

template <class T> class Gemm : public testing::Test {
protected:
    // These settings are global and would leak into later tests. Resetting them here also covers
    // tests that end while allocations are still made to fail.
    void TearDown() override
    {
        vok_serv_cbwr_set(0);
        vok_core_test_fail_allocations_after(-1);
    }

    void check(const Shape& shape, char transa, char transb, T beta)
    {
        // The lambda stands in for the overloaded template, whose name alone can't be passed as an
        // argument.
        check(shape, transa, transb, beta, [](auto... arguments) { threaded::gemm(arguments...); });
    }

    // C has rows below the product, which must keep their values.
    template <class Product> void check(const Shape& shape, char transa, char transb, T beta, const Product& product)
    {
        const auto [road, m, n, k] = shape;
        SCOPED_TRACE(testing::Message() << road << ' ' << transa << transb << " beta " << beta);
        // Each leading dimension exceeds the rows by a different amount, so mixing them up, or
        // using m in their place, gives wrong results. The rows of the stored matrices depend on
        // the letters: op(A) is m x k, so A itself is k x m when transposed.
        const i64 lda = (transa == 'N' ? m : k) + 2, ldb = (transb == 'N' ? k : n) + 1, ldc = m + 3;
        // The one extra element keeps the vector from being empty when k or m is 0.
        const auto a = random_values<T>(lda * (transa == 'N' ? k : m) + 1, 1);
        const auto b = random_values<T>(ldb * (transb == 'N' ? n : k) + 1, 2);
        const T alpha = value<T>(0.5, -1);
        auto c = random_values<T>(ldc * n, 3);
        auto expected = c;
        for (i64 j = 0; j < n; ++j)
            for (i64 i = 0; i < m; ++i) {
                T sum = 0;
                for (i64 l = 0; l < k; ++l) sum += element(transa, a, lda, i, l) * element(transb, b, ldb, l, j);
                T& entry = expected[size_t(i + j * ldc)];
                entry = alpha * sum + (beta == T(0) ? T(0) : beta * entry);
                // With beta zero the old C must not be read. NaN would survive a multiplication by
                // zero, so a routine that scales instead of overwriting fails here.
                if (beta == T(0)) c[size_t(i + j * ldc)] = nan_value<T>();
            }
        product(transa, transb, m, n, k, alpha, a.data(), lda, b.data(), ldb, beta, c.data(), ldc);
        // The allowed error grows with k, the number of terms in each sum.
        expect_near(c, expected, tolerance<T>(k));
    }
};
TYPED_TEST_SUITE(Gemm, ValueTypes);

TYPED_TEST(Gemm, AgreesWithTripleLoop)
{
    // For each number of threads this makes 9 shapes times 3 times 2 letters, 54 products.
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        for (const Shape& shape : shapes)
            for (const char transa : {'N', 'T', 'C'})
                for (const char transb : {'N', 'C'})
                    this->check(shape, transa, transb, value<TypeParam>(transa == 'N' ? 0 : 2, 1));
    }
}

TYPED_TEST(Gemm, OverwritesWhenBetaIsZero)
{
    const ThreadCap cap(8);
    for (const Shape& shape : shapes) this->check(shape, 'N', 'N', TypeParam(0));
}

TYPED_TEST(Gemm, OtherFormsGiveTheSameProduct)
{
    using T = TypeParam;
    const ThreadCap cap(8);
    for (const Shape& shape : {shapes[0], shapes[1]})
        for (const auto& [transa, transb] : {std::pair('N', 'C'), {'T', 'N'}}) {
            this->check(shape, transa, transb, value<T>(2, 1),
                        [](auto... arguments) { threaded::gemm_direct_jit(arguments...); });
            // The form with three real products exists for complex numbers only; if constexpr
            // keeps the call out of the tests for real types.
            if constexpr (is_complex<T>)
                this->check(shape, transa, transb, value<T>(2, 1),
                            [](auto... arguments) { threaded::gemm3m(arguments...); });
        }
}

TEST(MixedGemm, MultipliesRealWithComplexMatrices)
{
    using T = vok_complex16;
    const i64 m = 40, n = 30, k = 50;
    const auto a = random_values<Real<T>>(m * k, 1);
    // The same matrix with imaginary parts of zero. The ordinary complex product with it is the
    // reference for the mixed one.
    const std::vector<T> widened(a.begin(), a.end()), b = random_values<T>(k * n, 2);
    const T alpha = value<T>(0.5, -1), beta = value<T>(2, 1);
    // For the real matrix C means the same as T, while for the complex one it conjugates, so the
    // two letters are exchanged between the factors.
    for (const auto& [transa, transb] : {std::pair('N', 'N'), {'T', 'C'}, {'C', 'T'}}) {
        const i64 lda = transa == 'N' ? m : k, ldb = transb == 'N' ? k : n;
        auto c = random_values<T>(m * n, 3), expected = c;
        threaded::gemm(transa, transb, m, n, k, alpha, a.data(), lda, b.data(), ldb, beta, c.data(), m);
        threaded::gemm(transa, transb, m, n, k, alpha, widened.data(), lda, b.data(), ldb, beta, expected.data(), m);
        expect_near(c, expected, tolerance<T>(k));
    }
}

// The names without threads, each beside the one with them.
TEST(DirectNames, GiveTheSameResults)
{
    using Z = vok_complex16;
    constexpr i64 n = 90, one = 1;
    const double alpha = 0.5, beta = 2;
    const Z complex_alpha(1, 2), complex_beta(3, -1);
    const auto a = random_values<double>(n * n, 1), b = random_values<double>(n * n, 2);
    const auto x = random_values<Z>(n * n, 1), y = random_values<Z>(n * n, 2);
    // Both forms start from their own copy of the same numbers.
    const auto same = [](const char* name, auto before, const auto& direct, const auto& threaded) {
        SCOPED_TRACE(name);
        auto c = before, expected = before;
        direct(c.data());
        threaded(expected.data());
        // If neither call did anything, the two results would agree as well, so the first must
        // differ from what was there before.
        EXPECT_NE(c, before);
        expect_near(c, expected, 1e-12);
    };
    const auto before = random_values<double>(n * n, 3);
    same(
        "axpy", before, [&](double* c) { vok_blas_daxpy_direct(&n, &alpha, a.data(), &one, c, &one); },
        [&](double* c) { threaded::axpy(n, alpha, a.data(), one, c, one); });
    same(
        "gemm", before,
        [&](double* c) {
            vok_blas_dgemm_direct("N", "T", &n, &n, &n, &alpha, a.data(), &n, b.data(), &n, &beta, c, &n);
        },
        [&](double* c) { threaded::gemm('N', 'T', n, n, n, alpha, a.data(), n, b.data(), n, beta, c, n); });
    same(
        "syrk", before, [&](double* c) { vok_blas_dsyrk_direct("L", "T", &n, &n, &alpha, a.data(), &n, &beta, c, &n); },
        [&](double* c) { threaded::syrk('L', 'T', n, n, alpha, a.data(), n, beta, c, n); });
    auto triangle = a;
    // A diagonal of 90 keeps the solve from magnifying rounding errors, which random diagonal
    // entries could do.
    for (i64 i = 0; i < n; ++i) triangle[size_t(i * (n + 1))] = double(n);
    same(
        "trsm", before,
        [&](double* c) { vok_blas_dtrsm_direct("R", "U", "N", "N", &n, &n, &alpha, triangle.data(), &n, c, &n); },
        [&](double* c) { threaded::trsm('R', 'U', 'N', 'N', n, n, alpha, triangle.data(), n, c, n); });
    // The reference is the ordinary product, since both are the same in exact arithmetic.
    same(
        "gemm3m", random_values<Z>(n * n, 3),
        [&](Z* c) {
            vok_blas_zgemm3m_direct("C", "N", &n, &n, &n, &complex_alpha, x.data(), &n, y.data(), &n, &complex_beta, c,
                                    &n);
        },
        [&](Z* c) { threaded::gemm('C', 'N', n, n, n, complex_alpha, x.data(), n, y.data(), n, complex_beta, c, n); });
    // The dot product returns its result instead of writing it, so it can't go through the helper
    // above.
    EXPECT_NEAR(vok_blas_ddot_direct(&n, a.data(), &one, b.data(), &one),
                threaded::dot(n, a.data(), one, b.data(), one), 1e-13);
}

TYPED_TEST(Gemm, WorksInStrictModeAndWithoutWorkspace)
{
    const ThreadCap cap(8);
    for (const Shape& shape : shapes) {
        vok_serv_cbwr_set(VOK_CBWR_STRICT);
        this->check(shape, 'N', 'T', TypeParam(1));
        // Strict mode is switched off before allocations are made to fail, so that each condition
        // is tested by itself.
        vok_serv_cbwr_set(0);
        vok_core_test_fail_allocations_after(0);
        this->check(shape, 'N', 'T', TypeParam(1));
        vok_core_test_fail_allocations_after(-1);
    }
}

// y := 2 op(A) x - y with increments of either sign.
template <class T> void check_vector_product(char trans, i64 m, i64 n, i64 incx, i64 incy)
{
    SCOPED_TRACE(testing::Message() << trans << ' ' << m << " x " << n << " steps " << incx << ' ' << incy);
    // The vector y has as many entries as op(A) has rows, and x as many as it has columns.
    const i64 length = trans == 'N' ? m : n, depth = trans == 'N' ? n : m;
    // Twice the number of entries is enough for steps of 1 and 2 in either direction.
    const auto a = random_values<T>((m + 1) * n, 1), x = random_values<T>(2 * depth, 2);
    auto y = random_values<T>(2 * length, 3), expected = y;
    // With a negative step the first entry lies at the far end: three entries with step -2 are at
    // 4, 2 and 0.
    const auto at = [](i64 i, i64 count, i64 inc) { return size_t(inc > 0 ? i * inc : (i + 1 - count) * inc); };
    for (i64 i = 0; i < length; ++i) {
        T sum = 0;
        for (i64 l = 0; l < depth; ++l) sum += element(trans, a, m + 1, i, l) * x[at(l, depth, incx)];
        expected[at(i, length, incy)] = T(2) * sum - expected[at(i, length, incy)];
    }
    threaded::gemv(trans, m, n, T(2), a.data(), m + 1, x.data(), incx, T(-1), y.data(), incy);
    // The entries that a step of 2 jumps over are compared as well, so gemv must leave them as
    // they were.
    expect_near(y, expected, tolerance<T>(2 * depth));
}

TYPED_TEST(Gemm, VectorProductsTakeAnyIncrement)
{
    vok_thread_test_set_topology(1, 3, 3);
    for (const char trans : {'N', 'T', 'C'})
        for (const auto& [m, n] : {std::pair<i64, i64>{601, 400}, {50, 3}})
            for (const i64 incx : {1, -2})
                for (const i64 incy : {2, -1}) check_vector_product<TypeParam>(trans, m, n, incx, incy);
}

TYPED_TEST(Gemm, LargeMatricesAreSharedByRangesOrByDepth)
{
    vok_thread_test_set_topology(1, 3, 3);
    check_vector_product<TypeParam>('N', 300, 16'000, -1, -2);
    check_vector_product<TypeParam>('C', 30'000, 150, -2, 1);
    check_vector_product<TypeParam>('N', 6100, 550, 1, -2);  // in ranges of y
    check_vector_product<TypeParam>('T', 6100, 550, -1, 1);
    // The first shape runs again, now without workspace, and must still give the full result.
    // TearDown lets allocations succeed again.
    vok_core_test_fail_allocations_after(0);
    check_vector_product<TypeParam>('N', 300, 16'000, 1, 1);
}

// Parts of a call might be accepted, so it must be refused before it is cut.
TYPED_TEST(Gemm, WrongArgumentsChangeNothing)
{
    using T = TypeParam;
    const ThreadCap cap(8);
    // A leading dimension of 200 for 300 rows is invalid for the full matrix, but would pass for a
    // part with at most 200 rows.
    constexpr i64 n = 300, short_ld = n - 100;
    const auto a = random_values<T>(n * n, 1), before = random_values<T>(n * n, 2);
    const auto unchanged = [&](const char* name, const auto& call) {
        auto c = before;
        call(c.data());
        EXPECT_EQ(c, before) << name;
    };
    const T* const x = a.data();
    unchanged("gemm", [&](T* c) { threaded::gemm('N', 'N', n, n, n, T(1), x, short_ld, x, n, T(1), c, n); });
    // The operands of the two calls in chunks fit into the 300 * 300 entries of x: 70 * 1200 is
    // 84'000, and 30 * 3000 is exactly 90'000.
    unchanged("gemm, chunks", [&](T* c) { threaded::gemm('N', 'X', 70, 70, 1200, T(1), x, 70, x, 70, T(1), c, n); });
    unchanged("syrk, chunks", [&](T* c) { threaded::syrk('X', 'N', 30, 3000, T(1), x, 30, T(1), c, n); });
    // For real types C is a valid letter here and means T; for complex ones syrk only takes N and
    // T, so only they must refuse it.
    if constexpr (is_complex<T>)
        unchanged("syrk, conjugated", [&](T* c) { threaded::syrk('L', 'C', n, n, T(1), x, n, T(1), c, n); });
    unchanged("gemv", [&](T* c) { threaded::gemv('N', n, n, T(1), x, short_ld, x, 1, T(1), c, 1); });
    unchanged("symm", [&](T* c) { threaded::symm('L', 'L', n, n, T(1), x, short_ld, x, n, T(1), c, n); });
    // For trmm the last matrix is both factor and result, so it is its own leading dimension that
    // is too short.
    unchanged("trmm", [&](T* c) { threaded::trmm('L', 'L', 'N', 'N', n, n, T(1), x, n, c, short_ld); });
    unchanged("syrk", [&](T* c) { threaded::syrk('L', 'N', n, n, T(1), x, short_ld, T(1), c, n); });
    unchanged("syr2k", [&](T* c) { threaded::syr2k('L', 'T', n, n, T(1), x, n, x, short_ld, T(1), c, n); });
    unchanged("gemmt", [&](T* c) { threaded::gemmt('L', 'N', 'N', n, n, T(1), x, short_ld, x, n, T(1), c, n); });
    if constexpr (is_complex<T>)
        for (const auto& [position, lda, ldb, ldc] :
             {std::array<i64, 4>{8, n - 1, n, n}, {10, n, n - 1, n}, {13, n, n, n - 1}}) {
            const auto real = random_values<Real<T>>(n * n, 1);
            // The capture has to start before the call and be fetched in the same round, since
            // only one can be active at a time.
            testing::internal::CaptureStderr();
            unchanged("real times complex",
                      [&](T* c) { threaded::gemm('T', 'N', n, n, n, T(1), real.data(), lda, x, ldb, T(1), c, ldc); });
            // The message names the routine by both value types: 8 bytes are a complex number of
            // two floats and give SCGEMM, otherwise it is DZGEMM.
            EXPECT_EQ(testing::internal::GetCapturedStderr(), "vok error: argument " + std::to_string(position) +
                                                                  " of " + (sizeof(T) == 8 ? "SC" : "DZ") +
                                                                  "GEMM is wrong\n");
        }
}

// The kernel refuses these calls, and no thread may add anything to y all the same.
TYPED_TEST(Gemm, RefusedVectorProductsLeaveTheResult)
{
    using T = TypeParam;
    vok_thread_test_set_topology(1, 3, 3);
    const i64 m = 300, n = 16'000;
    // With ones in A and x, any part of the product that was added would move y away from 7, so
    // equality is an exact check. The length n is enough for y whichever way the matrix is read.
    const std::vector<T> a(size_t(m * n), T(1)), x(size_t(n), T(1)), before(size_t(n), T(7));
    const auto check = [&](char trans, i64 incx, i64 incy) {
        auto y = before;
        threaded::gemv(trans, m, n, T(1), a.data(), m, x.data(), incx, T(1), y.data(), incy);
        EXPECT_EQ(y, before) << trans << ' ' << incx << ' ' << incy;
    };
    // The calls are wrong in one respect each: an unknown letter, then a step of 0 in x, then one
    // in y.
    check('X', 1, 1);
    check('N', 0, 1);
    check('N', 1, 0);
}

}  // namespace
}  // namespace vok::test
