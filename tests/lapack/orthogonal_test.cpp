// Products with the orthogonal factor of every factorization, and the factor itself.
#include <vok/core_lapack.h>

#include <array>
#include <tuple>

#include "core/testing.h"
#include "layer/blas/threaded.hpp"
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// LAPACK takes T for real and C for complex types as the transposition of an orthogonal factor, so
// the tests choose the letter by type.
template <class T> constexpr char transposition = is_complex<T> ? 'C' : 'T';

template <class T> class Orthogonal : public testing::Test {
};
TYPED_TEST_SUITE(Orthogonal, ValueTypes);

// Runs routine(work, lwork, info) with the workspace that it asks for, or only the least that it allows.
template <class T, class Routine> void with_workspace(i64 least, const Routine& routine)
{
    // The 9 is no valid outcome, so a query that does not write info is noticed.
    i64 info = 9;
    T size = 0;
    // The length -1 asks for the size, which comes back in the first entry of the workspace. The
    // routine given must therefore expect three calls, the first of them without any real work.
    routine(&size, i64(-1), &info);
    ASSERT_EQ(info, 0);
    for (const i64 lwork : {i64(std::real(size)), least}) {
        // Reading an entry of the workspace before writing it brings NaN into the result. At least
        // one entry is allocated, because the routine may report a size there even when it needs
        // none.
        std::vector<T> work(size_t(std::max<i64>(lwork, 1)), nan_value<T>());
        routine(work.data(), lwork, &info);
        ASSERT_EQ(info, 0);
    }
}

TYPED_TEST(Orthogonal, ProductsAgreeWithOneThread)
{
    using T = TypeParam;
    // One row ties a sequential factorization to the threaded product under test and to the
    // sequential product that serves as the reference. QR and QL keep their reflectors in columns,
    // LQ and RQ in rows, which in_columns records.
    struct Factorization {
        const char* name;
        void (*factor)(i64, i64, T*, i64, T*, T*, i64, i64*);
        void (*apply)(char, char, i64, i64, i64, const T*, i64, const T*, T*, i64, T*, i64, i64*);
        void (*apply_here)(char, char, i64, i64, i64, const T*, i64, const T*, T*, i64, T*, i64, i64*);
        bool in_columns;
    } const factorizations[] = {
        {"QR", core::geqrf, threaded::ormqr, core::ormqr, true},
        {"LQ", core::gelqf, threaded::ormlq, core::ormlq, false},
        {"QL", core::geqlf, threaded::ormql, core::ormql, true},
        {"RQ", core::gerqf, threaded::ormrq, core::ormrq, false},
    };
    // Q has the given order and is made of k reflectors; across is the other dimension of the
    // matrix it is applied to. The second case pairs a long Q with a thin matrix, which leaves few
    // columns or rows to divide among threads.
    const struct {
        i64 order, k, across;
    } sizes[] = {{200, 75, 130}, {4100, 40, 7}};
    for (const auto& f : factorizations)
        for (const auto& [order, k, across] : sizes) {
            // For QR with order 200 and k 75 the factored matrix is 200 by 75, for LQ it is 75 by
            // 200. The spare row in lda shows up code that takes the leading dimension for the row
            // count.
            const i64 rows = f.in_columns ? order : k, columns = f.in_columns ? k : order, lda = rows + 1;
            auto a = random_values<T>(lda * columns, 1);
            std::vector<T> tau(k), work(size_t(64 * order));
            i64 info;
            // Factored once for all thread counts, so both products start from the same reflectors
            // and can differ by rounding alone.
            f.factor(rows, columns, a.data(), lda, tau.data(), work.data(), i64(work.size()), &info);
            for (const i32 threads : {3, 8})
                for (const char side : {'L', 'R'})
                    for (const char trans : {'N', transposition<T>}) {
                        SCOPED_TRACE(testing::Message() << f.name << ' ' << side << trans);
                        const ThreadCap cap(threads);
                        // Q meets the side of length order: with order 200 and across 130, C is
                        // 200 by 130 from the left and 130 by 200 from the right.
                        const i64 m = side == 'L' ? order : across, n = side == 'L' ? across : order, ldc = m + 2;
                        const auto before = random_values<T>(ldc * n, 2);
                        auto expected = before;
                        f.apply_here(side, trans, m, n, k, a.data(), lda, tau.data(), expected.data(), ldc, work.data(),
                                     i64(work.size()), &info);
                        // The least workspace is one entry for each column of C from the left, or
                        // each row from the right, which is across in both cases.
                        with_workspace<T>(across, [&](T* space, i64 lwork, i64* status) {
                            auto c = before;
                            f.apply(side, trans, m, n, k, a.data(), lda, tau.data(), c.data(), ldc, space, lwork,
                                    status);
                            // The size query must leave C as it was; the other two calls must
                            // agree with the sequential product.
                            expect_near(c, lwork == -1 ? before : expected, tolerance<T>(order));
                        });
                    }
        }
}

// Q from the reflectors of a random matrix: orthogonal columns that give the matrix back.
TYPED_TEST(Orthogonal, GeneratedColumnsAreOrthogonalAndGiveTheMatrixBack)
{
    using T = TypeParam;
    for (const i32 threads : thread_counts)
        for (const auto& [m, n, k] : {std::array<i64, 3>{500, 210, 210},
                                      {600, 300, 120},
                                      {90, 70, 50},
                                      {40, 40, 20},
                                      {90, 90, 0},
                                      {4100, 45, 40}}) {
            SCOPED_TRACE(testing::Message() << m << ' ' << n << ' ' << k);
            const ThreadCap cap(threads);
            const auto a = random_values<T>(m * k, 1);
            auto factored = a;
            // The columns after the first k hold NaN, so orgqr has to create them and cannot get
            // away with reading what is there.
            factored.resize(size_t(m * n), nan_value<T>());
            // The extra entry keeps tau from being empty in the case with k 0.
            std::vector<T> tau(size_t(k + 1)), work(size_t(64 * m));
            i64 info;
            core::geqrf(m, k, factored.data(), m, tau.data(), work.data(), i64(work.size()), &info);
            std::vector<T> r(size_t(n * k)), identity(size_t(n * n)), gram(identity), product(a.size());
            // R is stored with n rows, zero below its triangle, so that the m by n factor Q can be
            // multiplied by it without cutting off the additional n - k columns.
            for (i64 j = 0; j < k; ++j) std::copy_n(&factored[size_t(j * m)], j + 1, &r[size_t(j * n)]);
            for (i64 j = 0; j < n; ++j) identity[size_t(j * (n + 1))] = T(1);

            with_workspace<T>(n, [&](T* space, i64 lwork, i64* status) {
                auto q = factored;
                threaded::orgqr(m, n, k, q.data(), m, tau.data(), space, lwork, status);
                // A query has not formed Q yet, so there is nothing to multiply.
                if (lwork == -1) return;
                // Q^H Q must be the identity of order n, which also covers the columns beyond k
                // that the second product cannot see: the rows of R that belong to them are 0.
                threaded::gemm(transposition<T>, 'N', n, n, m, T(1), q.data(), m, q.data(), m, T(0), gram.data(), n);
                expect_near(gram, identity, tolerance<T>(m));
                threaded::gemm('N', 'N', m, k, n, T(1), q.data(), m, r.data(), n, T(0), product.data(),
                               std::max(m, i64(1)));
                expect_near(product, a, tolerance<T>(m));
            });
        }
}

// The other factorizations form a Q whose columns, or rows, are orthonormal and span those of the matrix.
TYPED_TEST(Orthogonal, EveryFactorizationFormsItsQ)
{
    using T = TypeParam;
    // The layout decides everything that follows: with in_columns the matrix is 50 by 20 and Q has
    // orthonormal columns, otherwise it is 20 by 50 and Q has orthonormal rows.
    struct {
        const char* name;
        void (*factor)(i64, i64, T*, i64, T*, T*, i64, i64*);
        void (*form)(i64, i64, i64, T*, i64, const T*, T*, i64, i64*);
        bool in_columns;
    } const factorizations[] = {
        {"LQ", core::gelqf, threaded::orglq, false},
        {"QL", core::geqlf, threaded::orgql, true},
        {"RQ", core::gerqf, threaded::orgrq, false},
    };
    constexpr i64 order = 50, k = 20;
    constexpr char turned = transposition<T>;
    const auto a = random_values<T>(order * k, 1);
    std::vector<T> tau(k), work(64 * order), identity(k * k), gram(k * k), inner(k * k), back(order * k);
    for (i64 i = 0; i < k; ++i) identity[size_t(i * (k + 1))] = T(1);
    for (const auto& [name, factor, form, in_columns] : factorizations) {
        SCOPED_TRACE(name);
        const i64 rows = in_columns ? order : k, columns = in_columns ? k : order;
        auto q = a;
        i64 info = -1;
        factor(rows, columns, q.data(), rows, tau.data(), work.data(), i64(work.size()), &info);
        form(rows, columns, k, q.data(), rows, tau.data(), work.data(), i64(work.size()), &info);
        ASSERT_EQ(info, 0);
        // These letters make both small products k by k: Q^H Q and Q^H A for columns, Q Q^H and A
        // Q^H for rows.
        const char first = in_columns ? turned : 'N', second = in_columns ? 'N' : turned;
        const T* const left = in_columns ? q.data() : a.data();
        const T* const right = in_columns ? a.data() : q.data();
        threaded::gemm(first, second, k, k, order, T(1), q.data(), rows, q.data(), rows, T(0), gram.data(), k);
        expect_near(gram, identity, tolerance<T>(order));
        // The matrix is projected onto the span of Q: back is Q (Q^H A), or (A Q^H) Q. That equals
        // the matrix only if Q spans its columns or rows, and it spares taking a differently
        // placed triangle out of each factorization.
        threaded::gemm(first, second, k, k, order, T(1), left, rows, right, rows, T(0), inner.data(), k);
        if (in_columns)
            threaded::gemm('N', 'N', order, k, k, T(1), q.data(), order, inner.data(), k, T(0), back.data(), order);
        else
            threaded::gemm('N', 'N', k, order, k, T(1), inner.data(), k, q.data(), k, T(0), back.data(), k);
        expect_near(back, a, tolerance<T>(order));
    }
}

// A = QR for all ways to cut the rows, seen through the product with Q from both sides.
TYPED_TEST(Orthogonal, TallMatricesAreFactoredInParts)
{
    using T = TypeParam;
    for (const i32 threads : thread_counts)
        for (const auto& [m, n] : {std::pair<i64, i64>{5003, 7}, {900, 60}, {64, 64}, {20'011, 1}}) {
            SCOPED_TRACE(testing::Message() << m << " x " << n << " on " << threads);
            const ThreadCap cap(threads);
            const auto a = random_values<T>(m * n, 1);
            auto factored = a;
            // A query for both sizes at once: the -1 stands in place of tsize and of lwork, and
            // the first entries of sizes and work_size receive the answers. Five entries are the
            // least that t may have.
            T sizes[5], work_size;
            i64 info;
            threaded::getsqr(m, n, factored.data(), m, sizes, -1, &work_size, -1, &info);
            ASSERT_EQ(info, 0);
            const i64 tsize = i64(std::real(sizes[0]));
            std::vector<T> t(static_cast<size_t>(tsize)), work(size_t(std::real(work_size)));
            // One entry less than the reported size is refused with -6, as tsize is the sixth
            // argument. The call after it factors the same array, so it relies on the refused one
            // having changed nothing.
            threaded::getsqr(m, n, factored.data(), m, t.data(), tsize - 1, work.data(), i64(work.size()), &info);
            EXPECT_EQ(info, -6);
            threaded::getsqr(m, n, factored.data(), m, t.data(), tsize, work.data(), i64(work.size()), &info);
            ASSERT_EQ(info, 0);

            // Q^H A = [R; 0], and Q times that is A again; the same from the right with everything transposed.
            std::vector<T> r(a.size());
            // The upper triangle of the factored array is R; the entries below it describe Q and
            // stay out of the copy, which is 0 there.
            for (i64 j = 0; j < n; ++j) std::copy_n(&factored[size_t(j * m)], j + 1, &r[size_t(j * m)]);
            // The conjugate transpose of an m by n matrix, stored with n rows.
            const auto transposed = [&](const std::vector<T>& x) {
                std::vector<T> y(x.size());
                for (i64 j = 0; j < n; ++j)
                    for (i64 i = 0; i < m; ++i) y[size_t(j + i * n)] = conjugate(x[size_t(i + j * m)]);
                return y;
            };
            // c comes in by value, so each call works on its own copy. The workspace is declared
            // as a single entry, with which the product must still succeed.
            const auto apply = [&](char side, char trans, std::vector<T> c) {
                const i64 rows = side == 'L' ? m : n, columns = side == 'L' ? n : m;
                threaded::gemtsqr(side, trans, rows, columns, n, factored.data(), m, t.data(), tsize, c.data(), rows,
                                  work.data(), 1, &info);
                EXPECT_EQ(info, 0);
                return c;
            };
            const auto error = tolerance<T>(m / 4);
            // In this order the four lines check Q^H A = R, Q R = A, A^H Q = R^H and R^H Q^H =
            // A^H.
            expect_near(apply('L', transposition<T>, a), r, error);
            expect_near(apply('L', 'N', r), a, error);
            expect_near(apply('R', 'N', transposed(a)), transposed(r), error);
            expect_near(apply('R', transposition<T>, transposed(r)), transposed(a), error);
        }
}

// The line 1 + 2 t through a million points, on one thread, where a part could be hundreds of blocks.
TEST(TallRounding, StaysSmallInAMillionRows)
{
    const ThreadCap cap(1);
    const i64 m = 1'000'000, n = 2;
    // The first column stays 1 for the constant term; the second gets the positions i % 1000 /
    // 1000, and b the values of the line there.
    std::vector<float> a(size_t(m * n), 1), b(static_cast<size_t>(m));
    for (i64 i = 0; i < m; ++i) {
        a[size_t(m + i)] = float(i % 1000) / 1000;
        b[size_t(i)] = 1 + 2 * a[size_t(m + i)];
    }
    float t[5000], work;
    i64 info;
    threaded::getsqr(m, n, a.data(), m, t, 5000, &work, 1, &info);
    ASSERT_EQ(info, 0);
    // Least squares by QR: after Q^H is applied, the first two entries of b are the right-hand
    // side of the 2 by 2 system with R.
    threaded::gemtsqr('L', 'T', m, 1, n, a.data(), m, t, 5000, b.data(), m, &work, 1, &info);
    ASSERT_EQ(info, 0);
    // Back substitution by hand. R has a[0] and a[m] in its first row and a[m + 1] as its last
    // diagonal entry, so the slope comes first and the constant term needs it.
    const float slope = b[1] / a[size_t(m + 1)];
    // The margin 1e-5 is about 84 times the float epsilon, little for a million rows, so rounding
    // must not build up with the number of rows.
    EXPECT_NEAR(slope, 2, 1e-5);
    EXPECT_NEAR((b[0] - slope * a[size_t(m)]) / a[0], 1, 1e-5);
}

// On one thread LAPACK rejects such calls, and so must several: the blocks would lie outside the arrays.
TYPED_TEST(Orthogonal, WrongSizesAreRejectedOnEveryThreadCount)
{
    using T = TypeParam;
    constexpr i64 n = 120;
    std::vector<T> a(4 * n * n), tau(2 * n), work(128 * n);
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        struct {
            // Each row breaks one rule, and info is minus the position of that argument: k above
            // the order of Q is the fifth, a short lda the seventh, a short ldc the tenth.
            i64 k, lda, ldc, info;
        } const cases[] = {{n + 1, n, n, -5}, {n, n - 1, n, -7}, {n, n, n - 1, -10}};
        for (const auto& [k, lda, ldc, expected] : cases) {
            std::vector<T> c(size_t(n * n), T(1));
            i64 info = 0;
            // The rejection must also print a message; capturing it keeps the test log readable
            // and lets the test see that it came.
            testing::internal::CaptureStderr();
            threaded::ormqr('L', 'N', n, n, k, a.data(), lda, tau.data(), c.data(), ldc, work.data(), i64(work.size()),
                            &info);
            EXPECT_NE(testing::internal::GetCapturedStderr(), "");
            EXPECT_EQ(info, expected);
            // A rejected call must return before it writes to C.
            EXPECT_EQ(c, std::vector<T>(size_t(n * n), T(1)));
        }
        i64 info = 0;
        testing::internal::CaptureStderr();
        threaded::orgqr(n, n + 1, n, a.data(), n, tau.data(), work.data(), i64(work.size()), &info);
        // The capture has to be ended even though the text is not looked at, since GoogleTest
        // allows only one at a time.
        testing::internal::GetCapturedStderr();
        // More columns than rows cannot be orthonormal, so n, the second argument, is at fault.
        EXPECT_EQ(info, -2);
    }
}

// What is left of a call when there are no rows, no memory or no such operation.
TYPED_TEST(Orthogonal, TallMatricesOfNoRowsAndCallsThatCannotRun)
{
    using T = TypeParam;
    const ThreadCap cap(3);
    const i64 m = 40, n = 3;
    std::vector<T> a = random_values<T>(m * n), t(500), work(1);
    const auto before = a;
    i64 info = 9;
    // Without rows there is nothing to factor, yet the size 2 * 3 + 5 = 11 must be written to t.
    threaded::getsqr(0, n, a.data(), 1, t.data(), 2 * n + 5, work.data(), 1, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(std::real(t[0]), 2 * n + 5);
    // Two rows for three columns are not tall, which is blamed on the first dimension but reported
    // as n, the second argument.
    threaded::getsqr(2, n, a.data(), m, t.data(), 500, work.data(), 1, &info);
    EXPECT_EQ(info, -2);
    threaded::getsqr(m, n, a.data(), m - 1, t.data(), 500, work.data(), 1, &info);
    EXPECT_EQ(info, -4);
    // From here allocations fail until the call with -1 lifts that. The check in between is an
    // EXPECT because an ASSERT would leave the test early and let the failures reach later tests.
    vok_core_test_fail_allocations_after(0);
    threaded::getsqr(m, n, a.data(), m, t.data(), 500, work.data(), 1, &info);
    // A caller's workspace of one entry is enough only while memory can be allocated; without it
    // lwork, the eighth argument, is reported as too small.
    EXPECT_EQ(info, -8);
    vok_core_test_fail_allocations_after(-1);
    // None of the failed calls may have touched the matrix, which is also what makes it fit for
    // the real factorization next.
    EXPECT_EQ(a, before);

    threaded::getsqr(m, n, a.data(), m, t.data(), 500, work.data(), 1, &info);
    ASSERT_EQ(info, 0);
    auto c = before;
    threaded::gemtsqr('L', 'N', m, n, n + 1, a.data(), m, t.data(), 500, c.data(), m, work.data(), 1, &info);
    EXPECT_EQ(info, -5);
    threaded::gemtsqr('L', 'N', m, n, n, a.data(), m, t.data(), 500, c.data(), m - 1, work.data(), 1, &info);
    EXPECT_EQ(info, -11);
    // All three calls run without memory. The valid one fails with -13, the position of lwork; a
    // transposition that does not belong to the type and an unknown side return 0 without doing
    // anything.
    for (const auto& [side, trans, status] :
         {std::tuple{'L', 'N', -13}, {'L', is_complex<T> ? 'T' : 'C', 0}, {'X', 'N', 0}}) {
        SCOPED_TRACE(testing::Message() << side << trans);
        work[0] = 0;
        vok_core_test_fail_allocations_after(0);
        threaded::gemtsqr(side, trans, m, n, n, a.data(), m, t.data(), 500, c.data(), m, work.data(), 1, &info);
        vok_core_test_fail_allocations_after(-1);
        EXPECT_EQ(info, status);
        // Even then the first entry reports the workspace that would do, more than m entries. It
        // was set to 0 before, so the number must come from this call.
        EXPECT_GT(std::real(work[0]), m);
        EXPECT_EQ(c, before);
    }
}

}  // namespace
}  // namespace vok::test
