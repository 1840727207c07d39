// Batched factorizations, solves and inverses: results against plain loops, and what a batch makes of wrong
// arguments, singular members and missing memory. Everything runs with integers of both widths.
#include "lapack/batch_calls.hpp"

#include <vok/core_lapack.h>

#include <oneapi/tbb/task_arena.h>

#include <atomic>
#include <functional>
#include <string>
#include <tuple>

#include "core/testing.h"
#include "layer/lapack/batch.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

template <class I> constexpr i32 flag = sizeof(I) == 4;

// The argument only carries its type; the tests pass a lambda of the form []<class I>(I) and work
// with I. A fatal assertion inside such a lambda leaves that lambda alone, so the other width
// still runs.
template <class Test> void with_both_widths(const Test& test)
{
    test(i64());
    test(i32());
}

// `count` matrices with gaps between columns and between matrices.
template <class T> struct Matrices {
    // Initialised in the order of declaration: stride needs ld, and elements needs stride and
    // count. A 3 by 3 matrix gets ld = 4 and stride = 4 * 3 + 3 = 15, so one spare element ends
    // each column and three more end each matrix. With no rows ld is still 1, the least a leading
    // dimension may be.
    i64 rows, columns, ld, stride, count;
    std::vector<T> elements;

    Matrices(i64 rows, i64 columns, i64 count, unsigned seed = 1)
        : rows(rows),
          columns(columns),
          ld(rows + 1),
          stride(ld * columns + 3),
          count(count),
          elements(random_values<T>(stride * count, seed))
    {
    }
    // Columns are contiguous. The indices aren't checked, so an i equal to rows lands in the gap
    // behind the column.
    T& at(i64 matrix, i64 i, i64 j) { return elements[size_t(matrix * stride + i + j * ld)]; }
    T* data() { return elements.data(); }
    std::vector<T*> pointers()
    {
        std::vector<T*> each;
        for (i64 i = 0; i < count; ++i) each.push_back(data() + i * stride);
        return each;
    }
    // A is left alone outside the matrices.
    void expect_gaps_of(Matrices& other)
    {
        // Both sides must have the same shape, and `other` must be the state before the call. The
        // gaps hold random values, so a stray write shows up as a changed value.
        for (size_t i = 0; i < elements.size(); ++i) {
            // For order 3 (ld 4, stride 15), offset 3 gives row 3 and is the gap of the first
            // column; offsets 12 to 14 give column 3 and are the gap between matrices. Both fail
            // the test for being inside, and so get compared.
            const i64 within = i64(i) % stride;
            if (within % ld < rows && within / ld < columns) continue;
            ASSERT_EQ(elements[i], other.elements[i]) << "a gap was written";
        }
    }
};

// Entry (i, j) of op(A).
template <class T> T operated(Matrices<T>& a, char trans, i64 matrix, i64 i, i64 j)
{
    // Only upper case 'N' and 'C' are recognised, and any other letter means the plain transpose.
    // Callers that pass lower case letters to the library have to translate them first.
    if (trans == 'N') return a.at(matrix, i, j);
    return trans == 'C' ? conjugate(a.at(matrix, j, i)) : a.at(matrix, j, i);
}

// op(A) * X = B for every matrix, measured by what rounding may leave.
template <class T> void expect_solved(Matrices<T>& a, char trans, Matrices<T>& x, Matrices<T>& b)
{
    // A is taken to be square, of the order of X. It has to be the matrix from before the
    // factorization, since the routines overwrite their input with the factors.
    const i64 n = x.rows;
    for (i64 matrix = 0; matrix < a.count; ++matrix)
        for (i64 j = 0; j < x.columns; ++j) {
            // The residual grows with the solution, so the bound is scaled by the largest entry of
            // the column, but by no less than 1.
            Real<T> size = 1;
            for (i64 i = 0; i < n; ++i) size = std::max(size, std::abs(x.at(matrix, i, j)));
            for (i64 i = 0; i < n; ++i) {
                T sum = -b.at(matrix, i, j);
                for (i64 l = 0; l < n; ++l) sum += operated(a, trans, matrix, i, l) * x.at(matrix, l, j);
                // Written as "is within the bound" rather than "exceeds it", because a NaN
                // compares false and so fails here. The tests that fill their outputs with NaN
                // rely on this.
                ASSERT_TRUE(std::abs(sum) <= size * tolerance<T>(4 * n))
                    << trans << " order " << n << " matrix " << matrix << " row " << i << ": " << sum;
            }
        }
}

// Adds the order to each diagonal entry, so that the diagonal outweighs the rest. Elimination
// without row exchanges needs pivots that stay away from zero, and Cholesky needs a positive
// definite matrix.
template <class T> void raise_diagonal(Matrices<T>& a)
{
    for (i64 matrix = 0; matrix < a.count; ++matrix)
        for (i64 i = 0; i < a.rows; ++i) a.at(matrix, i, i) += T(Real<T>(a.rows));
}

template <class T> class LapackBatch : public testing::Test {
protected:
    // Runs even if an assertion ended the test early, so the allocation limit set in
    // ReportsMissingMemory doesn't reach the tests after it.
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }
};
TYPED_TEST_SUITE(LapackBatch, ValueTypes);

// Orders that are solved in one leaf, in blocks of odd sizes, by the large kernels, and by several threads.
constexpr i64 orders[] = {1, 3, 10, 33, 64, 70, 170};

TYPED_TEST(LapackBatch, FactorsAndSolves)
{
    using T = TypeParam;
    with_both_widths([]<class I>(I) {
        for (const i64 order : orders)
            for (const auto& [batch, nrhs] : {std::pair<I, I>{1, 3}, {9, 3}, {9, 1}}) {
                // Another seed for B, so that the right-hand sides aren't the first elements of A
                // again.
                Matrices<T> a(order, order, batch), b(order, nrhs, batch, 2);
                auto factors = a;
                // The pivot vectors lie n + 2 apart although each needs n entries, which leaves
                // two entries between neighbours that the factorization must not touch.
                const I n = I(order), lda = I(a.ld), stride_a = I(a.stride), stride_ipiv = n + 2, ldb = I(b.ld),
                        stride_b = I(b.stride);
                // Statuses and pivots start at -7, a value success can't leave behind, so a status
                // that was never written is noticed too.
                std::vector<I> ipiv(size_t(stride_ipiv * batch), -7), info(size_t(batch), -7);
                batch::getrf_batch_strided(&n, &n, factors.data(), &lda, &stride_a, ipiv.data(), &stride_ipiv, &batch,
                                           info.data(), flag<I>);
                ASSERT_EQ(info, std::vector<I>(size_t(batch), 0));
                // The first entry behind the pivots of the first matrix still has its initial
                // value.
                ASSERT_EQ(ipiv[size_t(n)], -7);
                factors.expect_gaps_of(a);
                // One factorization serves all three solves, so a solve that changed the factors
                // or pivots would spoil the ones after it. X starts as a copy of B because the
                // routine solves in place.
                for (const char trans : {'N', 'T', 'C'}) {
                    auto x = b;
                    batch::getrs_batch_strided(&trans, &n, &nrhs, factors.data(), &lda, &stride_a, ipiv.data(),
                                               &stride_ipiv, x.data(), &ldb, &stride_b, &batch, info.data(), flag<I>);
                    expect_solved(a, trans, x, b);
                    x.expect_gaps_of(b);
                }
            }
    });
}

TYPED_TEST(LapackBatch, FactorsAndSolvesWithoutPivots)
{
    using T = TypeParam;
    with_both_widths([]<class I>(I) {
        for (const i64 order : {i64(5), i64(64), i64(150)}) {
            const I batch = 4, n = I(order), nrhs = 70;
            Matrices<T> a(order, order, batch), b(order, nrhs, batch, 2);
            // Must come before the copy is taken: the residual is measured with `a`, which has to
            // be the very matrix that was factored.
            raise_diagonal(a);
            auto factors = a;
            const I lda = I(a.ld), stride_a = I(a.stride), ldb = I(b.ld), stride_b = I(b.stride);
            std::vector<I> info(size_t(batch), -7);
            batch::getrfnp_batch_strided(&n, &n, factors.data(), &lda, &stride_a, &batch, info.data(), flag<I>);
            ASSERT_EQ(info, std::vector<I>(size_t(batch), 0));
            for (const char trans : {'N', 'T', 'C'}) {
                auto x = b;
                batch::getrsnp_batch_strided(&trans, &n, &nrhs, factors.data(), &lda, &stride_a, x.data(), &ldb,
                                             &stride_b, &batch, info.data(), flag<I>);
                expect_solved(a, trans, x, b);
            }
        }
    });
}

TYPED_TEST(LapackBatch, InvertsInPlaceAndElsewhere)
{
    using T = TypeParam;
    with_both_widths([]<class I>(I) {
        for (const i64 order : orders) {
            const I batch = 5, n = I(order);
            // Copied from a matrix only to get the same shape; the random contents are replaced by
            // the identity below.
            Matrices<T> a(order, order, batch), unit = a;
            std::fill(unit.elements.begin(), unit.elements.end(), T(0));
            for (i64 matrix = 0; matrix < batch; ++matrix)
                for (i64 i = 0; i < n; ++i) unit.at(matrix, i, i) = T(1);
            auto factors = a, elsewhere = a;
            // NaN marks each element that the inversion fails to write: it would spread into the
            // residual and fail the comparison.
            std::fill(elsewhere.elements.begin(), elsewhere.elements.end(), nan_value<T>());
            const I lda = I(a.ld), stride_a = I(a.stride);
            std::vector<I> ipiv(size_t(n * batch)), info(size_t(batch), -7);
            batch::getrf_batch_strided(&n, &n, factors.data(), &lda, &stride_a, ipiv.data(), &n, &batch, info.data(),
                                       flag<I>);
            // The inverse is written elsewhere first, because the factors and pivots are needed
            // again below. If this call changed them, the inversion in place would give a wrong
            // result.
            batch::getri_oop_batch_strided(&n, factors.data(), &lda, &stride_a, ipiv.data(), &n, elsewhere.data(), &lda,
                                           &stride_a, &batch, info.data(), flag<I>);
            expect_solved(a, 'N', elsewhere, unit);

            T size;
            // A workspace length of -1 asks for the size only, which comes back as the real part
            // of the first work element. The factors must survive the query, since the real call
            // follows with the same arrays.
            const I query = -1;
            batch::getri_batch_strided(&n, factors.data(), &lda, &stride_a, ipiv.data(), &n, &size, &query, &batch,
                                       info.data(), flag<I>);
            const I lwork = I(std::real(size));
            ASSERT_GE(lwork, n * batch);
            // A routine that read its workspace before writing it would carry these NaNs into the
            // inverse.
            std::vector<T> work(size_t(lwork), nan_value<T>());
            batch::getri_batch_strided(&n, factors.data(), &lda, &stride_a, ipiv.data(), &n, work.data(), &lwork,
                                       &batch, info.data(), flag<I>);
            ASSERT_EQ(info, std::vector<I>(size_t(batch), 0));
            // Only now do the factors hold the inverse, the last call having overwritten them. A
            // times the inverse has to give the identity.
            expect_solved(a, 'N', factors, unit);
        }
    });
}

TYPED_TEST(LapackBatch, CholeskyWritesOnlyItsTriangle)
{
    using T = TypeParam;
    with_both_widths([]<class I>(I) {
        for (const i64 order : orders)
            for (const char uplo : {'U', 'l'}) {
                const I batch = 6, n = I(order), bad = 4;
                Matrices<T> a(order, order, batch);
                raise_diagonal(a);
                // A Hermitian matrix has a real diagonal, so the imaginary parts go. For real
                // value types nothing changes.
                for (i64 matrix = 0; matrix < batch; ++matrix)
                    for (i64 i = 0; i < n; ++i) a.at(matrix, i, i) = T(std::real(a.at(matrix, i, i)));
                // The last pivot is this entry minus a sum of squares, so at -1 it can't be
                // positive. The steps before it succeed, which makes the status the order itself:
                // 3 for order 3, and 1 for order 1, where it is the only entry.
                a.at(bad, n - 1, n - 1) = T(-1);
                auto factors = a;
                const I lda = I(a.ld), stride_a = I(a.stride);
                std::vector<I> info(size_t(batch), -7), expected(size_t(batch), 0);
                expected[size_t(bad)] = n;
                batch::potrf_batch_strided(&uplo, &n, factors.data(), &lda, &stride_a, &batch, info.data(), flag<I>);
                ASSERT_EQ(info, expected);
                for (i64 matrix = 0; matrix < batch; ++matrix)
                    for (i64 j = 0; j < n; ++j)
                        for (i64 i = 0; i < n; ++i) {
                            const bool stored = uplo == 'U' ? i <= j : i >= j;
                            if (!stored) {
                                // The other triangle has to come back bit for bit, also in the
                                // matrix whose factorization fails.
                                ASSERT_EQ(factors.at(matrix, i, j), a.at(matrix, i, j));
                            }
                            // The stored triangle of the failed matrix isn't compared, since its
                            // factorization stopped before the end.
                            if (!stored || matrix == bad) continue;
                            T sum = 0;
                            // Entry (i, j) of U^H * U or L * L^H. Terms beyond min(i, j) would
                            // multiply by the zero half of a factor, whose storage still holds
                            // elements of A, so they must be left out.
                            for (i64 l = 0; l <= std::min(i, j); ++l)
                                sum += uplo == 'U' ? conjugate(factors.at(matrix, l, i)) * factors.at(matrix, l, j)
                                                   : factors.at(matrix, i, l) * conjugate(factors.at(matrix, j, l));
                            ASSERT_TRUE(std::abs(sum - a.at(matrix, i, j)) <= Real<T>(n) * tolerance<T>(n));
                        }
            }
    });
}

// Groups of tall, wide, empty and single matrices; one matrix has a zero column.
TYPED_TEST(LapackBatch, GroupsKeepTheirOwnSizes)
{
    using T = TypeParam;
    with_both_widths([]<class I>(I) {
        for (const bool pivots : {true, false}) {
            // One entry per group, with lda = m + 1 to match the ld of Matrices. The nine matrices
            // are numbered through all groups: 0 to 2 are 40 by 12, 3 to 6 are 7 by 30, the third
            // group has none, and 7 and 8 are 90 by 80.
            const std::vector<I> m{40, 7, 5, 90}, n{12, 30, 5, 80}, size{3, 4, 0, 2}, lda{41, 8, 6, 91};
            const I groups = 4;
            std::vector<Matrices<T>> a, factors;
            std::vector<std::vector<I>> ipiv;
            std::vector<i64> group_of;
            for (size_t g = 0; g < 4; ++g)
                for (I i = 0; i < size[g]; ++i) {
                    a.emplace_back(m[g], n[g], 1, unsigned(10 * g + size_t(i)));
                    // A heavy diagonal, because the same matrices are also factored without row
                    // exchanges.
                    for (i64 d = 0; d < std::min(m[g], n[g]); ++d) a.back().at(0, d, d) += T(40);
                    ipiv.emplace_back(size_t(std::min(m[g], n[g])), 0);
                    group_of.push_back(i64(g));
                }
            // The second matrix of the second group. Its third column is cleared below and stays
            // zero through the elimination, so the third pivot is zero and the status is 3,
            // counted from 1. Its neighbours must still report 0.
            const size_t singular = 4;
            for (i64 i = 0; i < a[singular].rows; ++i) a[singular].at(0, i, 2) = T(0);
            // Copied after the column was cleared and before pointers are taken. Assigning or
            // growing `factors` later would leave the pointers in `each` dangling.
            factors = a;
            std::vector<T*> each;
            // Pivot vectors are passed as void pointers, since the width of their integers is
            // known only from the flag.
            std::vector<void*> pivot_vectors;
            for (auto& matrix : factors) each.push_back(matrix.data());
            for (auto& vector : ipiv) pivot_vectors.push_back(vector.data());
            std::vector<I> info(a.size(), -7), expected(a.size(), 0);
            expected[singular] = 3;
            if (pivots)
                batch::getrf_batch(m.data(), n.data(), each.data(), lda.data(), pivot_vectors.data(), &groups,
                                   size.data(), info.data(), flag<I>);
            else
                batch::getrfnp_batch(m.data(), n.data(), each.data(), lda.data(), &groups, size.data(), info.data(),
                                     flag<I>);
            ASSERT_EQ(info, expected);
            for (size_t matrix = 0; matrix < a.size(); ++matrix) {
                auto &f = factors[matrix], &original = a[matrix];
                const i64 steps = std::min(f.rows, f.columns);
                // Applies the row exchanges to the original, so that it can be compared with L *
                // U. They must run in ascending order, as each refers to the rows left by the ones
                // before, and the pivots count from 1. Without pivots the loop ends at once.
                for (i64 i = 0; pivots && i < steps; ++i)
                    for (i64 j = 0; j < f.columns; ++j)
                        std::swap(original.at(0, i, j), original.at(0, ipiv[matrix][size_t(i)] - 1, j));
                // The singular matrix is checked as well, so its factorization has to go on past
                // the zero pivot and leave complete factors.
                for (i64 j = 0; j < f.columns; ++j)
                    for (i64 i = 0; i < f.rows; ++i) {
                        T sum = 0;
                        // L has ones on its diagonal that aren't stored, hence the case l == i. In
                        // a 40 by 12 matrix, entry (20, 5) sums l = 0 to 5; in a 7 by 30 one,
                        // entry (3, 20) sums l = 0 to 3 and ends with the one times U(3, 20).
                        for (i64 l = 0; l <= std::min({i, j, steps - 1}); ++l)
                            sum += (l == i ? T(1) : f.at(0, i, l)) * f.at(0, l, j);
                        ASSERT_TRUE(std::abs(sum - original.at(0, i, j)) <= 40 * tolerance<T>(steps))
                            << "matrix " << matrix << " row " << i << " column " << j;
                    }
            }
        }
    });
}

TYPED_TEST(LapackBatch, InvertsGroups)
{
    using T = TypeParam;
    with_both_widths([]<class I>(I) {
        // Matrix 0 is empty, 1 to 3 have order 6, and 4 and 5 have order 66: six in all, as many
        // as there are statuses.
        const std::vector<I> n{0, 6, 66}, size{1, 3, 2}, lda{1, 7, 67};
        const I groups = 3;
        std::vector<Matrices<T>> a, inverse;
        std::vector<std::vector<I>> ipiv;
        std::vector<I> info(6, -7), expected(6, 0);
        for (size_t g = 0; g < 3; ++g)
            for (I i = 0; i < size[g]; ++i) {
                a.emplace_back(n[g], n[g], 1, unsigned(10 * g + size_t(i)));
                // One entry more than needed, so that the empty matrix too has a vector with
                // storage behind it.
                ipiv.emplace_back(size_t(n[g] + 1), 0);
            }
        inverse = a;
        std::vector<Matrices<T>> factors = a;
        std::vector<T*> each, to;
        std::vector<void*> pivots;
        for (size_t i = 0; i < 6; ++i) {
            each.push_back(factors[i].data());
            to.push_back(inverse[i].data());
            pivots.push_back(ipiv[i].data());
        }
        batch::getrf_batch(n.data(), n.data(), each.data(), lda.data(), pivots.data(), &groups, size.data(),
                           info.data(), flag<I>);
        // Clears the fourth diagonal entry of U in matrix 2 after the factorization, so it is the
        // inversion that has to find it and report 4. The pointers in `each` still lead to this
        // element.
        factors[2].at(0, 3, 3) = T(0);
        expected[2] = 4;
        batch::getri_oop_batch(n.data(), each.data(), lda.data(), pivots.data(), to.data(), lda.data(), &groups,
                               size.data(), info.data(), flag<I>);
        ASSERT_EQ(info, expected);
        // Both neighbours of the singular matrix, and the last one of the larger order. Its
        // failure must not keep them from being inverted correctly.
        for (const size_t i : {size_t(1), size_t(3), size_t(5)}) {
            Matrices<T> unit(a[i].rows, a[i].rows, 1);
            for (i64 j = 0; j < unit.rows; ++j)
                for (i64 l = 0; l < unit.rows; ++l) unit.at(0, l, j) = T(l == j);
            expect_solved(a[i], 'N', inverse[i], unit);
        }
    });
}

// The reference solves with op(A) written out. Tiny elements take another road, and a zero column is reported.
TYPED_TEST(LapackBatch, LeastSquaresAndShortestSolutions)
{
    using T = TypeParam;
    with_both_widths([]<class I>(I) {
        for (const auto& [rows, columns, scale] :
             {std::tuple{20, 7, 1.}, {7, 20, 1.}, {64, 64, 1.}, {80, 30, 1.}, {9, 5, 1e-33}, {5, 9, 1e-33}})
            for (const char trans : {'N', 't', 'C'}) {
                // B receives the solution in place and so needs room for the longer side: for 7 by
                // 20 it has 20 rows, and ldb is 21.
                const I m = rows, n = columns, nrhs = 2, batch = 7, ldb = std::max(m, n) + 1, stride_b = ldb * nrhs;
                Matrices<T> a(m, n, batch);
                for (i64 matrix = 0; matrix < batch; ++matrix)
                    for (i64 i = 0; i < std::min(m, n); ++i) a.at(matrix, i, i) += T(3);
                for (T& x : a.elements) x *= Real<T>(scale);
                const auto original = a;
                const auto b = random_values<T>(stride_b * batch, 2);
                auto x = b;
                const I lda = I(a.ld), stride_a = I(a.stride);
                std::vector<I> info(size_t(batch), -7);
                batch::gels_batch_strided(&trans, &m, &n, &nrhs, a.data(), &lda, &stride_a, x.data(), &ldb, &stride_b,
                                          &batch, info.data(), flag<I>);
                ASSERT_EQ(info, std::vector<I>(size_t(batch), 0));

                // The call overwrote A with its factorization, and the reference needs the
                // elements from before.
                a = original;
                // The shape of op(A). A 20 by 7 matrix that is transposed becomes 7 by 20, which
                // turns a least squares problem into one for the shortest solution.
                const i64 high = trans == 'N' ? m : n, wide = trans == 'N' ? n : m;
                std::vector<T> operation(size_t(m * n)), work(10000);
                for (i64 matrix = 0; matrix < batch; ++matrix) {
                    for (i64 j = 0; j < wide; ++j)
                        for (i64 i = 0; i < high; ++i)
                            operation[size_t(i + j * high)] = operated(a, trans == 't' ? 'T' : trans, matrix, i, j);
                    std::vector<T> expected(b.begin() + matrix * stride_b, b.begin() + (matrix + 1) * stride_b);
                    i64 status;
                    core::gels('N', high, wide, nrhs, operation.data(), high, expected.data(), ldb, work.data(), 10000,
                               &status);
                    for (i64 j = 0; j < nrhs; ++j)
                        for (i64 i = 0; i < wide; ++i)
                            ASSERT_TRUE(
                                std::abs(x[size_t(matrix * stride_b + i + j * ldb)] - expected[size_t(i + j * ldb)]) *
                                    Real<T>(scale) <=
                                100 * tolerance<T>(m + n))
                                << m << " by " << n << ' ' << trans << " matrix " << matrix << " row " << i;
                }
            }
    });
}

TYPED_TEST(LapackBatch, LeastSquaresReportDependentColumns)
{
    using T = TypeParam;
    Matrices<T> a(8, 4, 3);
    // The third column of the middle matrix, so the expected status is 3, counted from 1, and its
    // neighbours report 0.
    for (i64 i = 0; i < 8; ++i) a.at(1, i, 2) = T(0);
    auto b = random_values<T>(24);
    const i64 m = 8, n = 4, nrhs = 1, batch = 3;
    std::vector<i64> info(3, -7);
    // B has one column of 8 rows per matrix, so m also serves as its leading dimension and as its
    // stride.
    batch::gels_batch_strided("N", &m, &n, &nrhs, a.data(), &a.ld, &a.stride, b.data(), &m, &m, &batch, info.data(), 0);
    EXPECT_EQ(info, (std::vector<i64>{0, 3, 0}));
}

// U * S * V^H differs from A by what was left out, whose norm is reported.
TYPED_TEST(LapackBatch, KeepsTheLargestSingularValues)
{
    using T = TypeParam;
    using R = Real<T>;
    with_both_widths([]<class I>(I) {
        for (const auto& [rows, columns] : {std::pair{12, 7}, {5, 9}})
            for (const I keep : {0, 1, 2}) {
                const I m = rows, n = columns, batch = 5, count = std::min(m, n), opts[] = {keep, 0, 0, 1};
                Matrices<T> a(m, n, batch), u(m, m, batch), vt(n, n, batch);
                const auto original = a;
                const I lda = I(a.ld), stride_a = I(a.stride), ldu = I(u.ld), stride_u = I(u.stride), ldvt = I(vt.ld),
                        stride_vt = I(vt.stride), none = 0;
                // Used as input only when keep is 0. A negative rank and one above count both come
                // back as count, while 0 is a valid wish to keep nothing, and then the whole norm
                // of A is left out.
                std::vector<I> ranks{3, 0, -5, I(count + 1), 2}, info(size_t(batch), -7);
                std::vector<R> s(size_t(batch * count)), aux(size_t(batch), nan_value<R>());
                const R tol = R(0.5);
                T work = 0;
                batch::gesvda_batch_strided(opts, ranks.data(), &m, &n, a.data(), &lda, &stride_a, s.data(), &count,
                                            u.data(), &ldu, &stride_u, vt.data(), &ldvt, &stride_vt, &tol, aux.data(),
                                            &work, &none, &batch, info.data(), flag<I>);
                ASSERT_EQ(info, std::vector<I>(size_t(batch), 0));
                // Compares the gaps too: A has to come through this routine unchanged.
                ASSERT_EQ(a.elements, original.elements);
                if (keep == 0) {
                    ASSERT_EQ(ranks, (std::vector<I>{3, 0, count, count, 2}));
                }
                for (i64 matrix = 0; matrix < batch; ++matrix) {
                    const R* const values = &s[size_t(matrix * count)];
                    const i64 rank = ranks[size_t(matrix)];
                    if (keep != 0) {
                        ASSERT_GE(rank, 1);
                        // In the modes with a tolerance `ranks` is an output. The last value kept
                        // must lie above the threshold, with values[0] as the largest.
                        ASSERT_GT(values[rank - 1], keep == 1 ? tol * values[0] : tol);
                    }
                    R square = 0;
                    for (i64 j = 0; j < n; ++j)
                        for (i64 i = 0; i < m; ++i) {
                            T entry = a.at(matrix, i, j);
                            // Sums all count terms and not just the first `rank`, so the terms
                            // beyond the rank have to contribute nothing.
                            for (i64 l = 0; l < count; ++l)
                                entry -= u.at(matrix, i, l) * values[l] * vt.at(matrix, l, j);
                            square += std::norm(entry);
                        }
                    // The square root of the summed squares is the Frobenius norm of the
                    // remainder. `aux` started as NaN, so a norm that wasn't written fails here.
                    ASSERT_NEAR(std::sqrt(square), aux[size_t(matrix)], 10 * tolerance<T>(m * n));
                }
            }
    });
}

// One that isn't finite fails, and neither holds up the others nor harms them.
TYPED_TEST(LapackBatch, SingularValuesOfEachMatrixStandAlone)
{
    using T = TypeParam;
    using R = Real<T>;
    const i64 m = 14, n = 26, stride = m * n, stride_u = m * m, stride_vt = n * n, batch = 40, none = 0;
    const i64 opts[4] = {0, 0, 0, 0};
    auto a = random_values<T>(stride * batch);
    // Spoils every even matrix with a single element, infinity where k is a multiple of 4 and NaN
    // otherwise. The offset 9 * k moves the spot around and stays inside: at most 9 * 38 = 342 of
    // 364 elements.
    for (i64 k = 0; k < batch; k += 2) a[size_t(k * stride + 9 * k)] = k % 4 ? nan_value<T>() : T(INFINITY);
    std::vector<T> u(size_t(stride_u * batch)), vt(size_t(stride_vt * batch));
    std::vector<R> s(size_t(m * batch));
    // Statuses start at 14 like the ranks, so an odd matrix passes only if its status was really
    // set to 0.
    std::vector<i64> ranks(size_t(batch), m), info(ranks);
    T work;
    batch::gesvda_batch_strided(opts, ranks.data(), &m, &n, a.data(), &m, &stride, s.data(), &m, u.data(), &m,
                                &stride_u, vt.data(), &n, &stride_vt, nullptr, static_cast<R*>(nullptr), &work, &none,
                                &batch, info.data(), 0);
    for (i64 k = 0; k < batch; ++k) {
        EXPECT_EQ(info[size_t(k)] == 0, k % 2 == 1) << k;
        // The first singular value of a failed matrix must not look like a result, so it has to be
        // non-finite as well.
        EXPECT_EQ(std::isfinite(s[size_t(k * m)]), k % 2 == 1) << k;
    }
}

TEST(LapackBatchArguments, SingularValuesReportInTheFirstStatusOnly)
{
    // `status` is what the first entry of info must hold, and `reported` is the argument number in
    // the message, with 0 for no message.
    struct Case {
        std::vector<std::pair<size_t, i64>> changed;  // position and value
        i64 status, reported;
    };
    // Positions of the integers; -77 stands for a null pointer.
    const std::vector<i64> right{0, 0, 4, 3, 0, 4, 12, 0, 3, 0, 4, 16, 0, 3, 9, 0, 0, 0, 0, 2};
    const i64 null = -77;
    // With m = 0 the call ends well before n = -1 is looked at. A null pointer gives status 4
    // without a message, and a query with a workspace length of -1 succeeds even without lda. The
    // strides fail by one: 11 where 4 * 3 = 12 is needed, 15 for 4 * 4, and 8 for 3 * 3.
    const Case cases[] = {
        {{{3, 0}, {4, -1}}, 0, 0}, {{{3, -1}, {4, -1}}, -3, 3}, {{{20, -2}}, -20, 20},         {{{6, 3}}, -6, 6},
        {{{7, 11}}, -7, 7},        {{{9, 2}}, -9, 9},           {{{11, 3}}, -11, 11},          {{{12, 15}}, -12, 12},
        {{{14, 2}}, -14, 14},      {{{15, 8}}, -15, 15},        {{{3, null}}, 4, 0},           {{{1, null}}, 4, 0},
        {{{6, null}}, 4, 0},       {{{11, null}}, 4, 0},        {{{19, -1}, {6, null}}, 0, 0},
    };
    for (const Case& c : cases) {
        auto values = right;
        for (const auto& [position, value] : c.changed) values[position - 1] = value;
        // Positions count from 1, like the argument numbers in the messages. The pointers lead
        // into `values`, which therefore must not be resized before the call.
        const auto at = [&](size_t position) { return values[position - 1] == null ? nullptr : &values[position - 1]; };
        std::vector<double> a(24), s(6), u(32), vt(18), aux(2), work(1);
        i64 opts[4] = {0, 0, 0, 1}, ranks[2] = {3, 3};
        std::vector<i64> info{77, 77};
        testing::internal::CaptureStderr();
        vok_lapack_dgesvda_batch_strided(at(1) ? opts : nullptr, ranks, at(3), at(4), a.data(), at(6), at(7), s.data(),
                                         at(9), u.data(), at(11), at(12), vt.data(), at(14), at(15), nullptr,
                                         aux.data(), work.data(), at(19), at(20), info.data(), 0);
        EXPECT_EQ(testing::internal::GetCapturedStderr(),
                  c.reported
                      ? "vok error: argument " + std::to_string(c.reported) + " of dgesvda_batch_strided is wrong\n"
                      : "");
        // The second status keeps its 77: this routine writes the first one only, and does so even
        // when the batch count itself is wrong.
        EXPECT_EQ(info, (std::vector<i64>{c.status, 77})) << c.changed[0].first;
    }
}

TYPED_TEST(LapackBatch, ReportsMissingMemory)
{
    using T = TypeParam;
    // Tightly packed: n is also the leading dimension and the pivot stride, which gives 5 * 9 = 45
    // elements and 5 * 3 = 15 pivots.
    const i32 n = 3, stride = 9, batch = 5;
    auto a = random_values<T>(45);
    const auto before = a;
    std::vector<i32> ipiv(15, -7), info(5, -7);
    // Set only after the arrays of the test exist. From here on TearDown is what lifts the limit
    // again.
    vok_core_test_fail_allocations_after(0);
    testing::internal::CaptureStderr();
    batch::getrf_batch_strided(&n, &n, a.data(), &n, &stride, ipiv.data(), &n, &batch, info.data(), 1);
    // Only part of the message is compared, since the routine's name in it varies with the value
    // type.
    EXPECT_NE(testing::internal::GetCapturedStderr().find("argument 1000 of"), std::string::npos);
    // The number from the message stands in each status, and it is positive, unlike the negative
    // positions of wrong arguments.
    EXPECT_EQ(info, std::vector<i32>(5, 1000));
    // Matrices and pivots are untouched, so a caller can repeat the call with the same data.
    EXPECT_EQ(a, before);
    EXPECT_EQ(ipiv, std::vector<i32>(15, -7));
}

// Whatever the groups' sizes and costs, the pieces meet without a gap or an overlap.
TEST(LapackBatchShares, EveryMatrixIsDoneOnce)
{
    const auto random = random_values<double>(1000);
    for (const i64 groups : {1, 3, 1000}) {
        // The sizes shrink as the groups grow in number. With 1000 groups the factor is 3, and
        // each random value below a third is cut down to an empty group.
        const auto size = [&](i64 g) { return i64(std::abs(random[size_t(g)]) * 3000 / double(groups)); };
        // Reads the random values from the other end, so that cost and size of a group have
        // nothing to do with each other.
        const auto cost = [&](i64 g) { return 100 + 1e6 * std::abs(random[size_t(999 - g)]); };
        // Atomic counters, because pieces may run on different threads. The array is longer than
        // the batch, so that work done past its end is seen.
        std::vector<std::atomic<i32>> done(10000);
        std::vector<i64> group_of(done.size(), -1);
        // The callback gets the group and the matrix's index in the whole batch, not within its
        // group.
        lapack::share_out(groups, size, cost, [&](i64 g, i64 i, i64) {
            ++done[size_t(i)];
            group_of[size_t(i)] = g;
        });
        // Runs on through all groups, so the loops below rebuild the numbering that share_out must
        // have used. After them it stands one past the last matrix, which must not have been done.
        size_t matrix = 0;
        for (i64 g = 0; g < groups; ++g)
            for (i64 i = 0; i < size(g); ++i, ++matrix) {
                ASSERT_EQ(done[matrix], 1);
                ASSERT_EQ(group_of[matrix], g);
            }
        ASSERT_EQ(done[matrix], 0);
    }
}

TEST(LapackBatchShares, StrictBitsDoNotDependOnTheArena)
{
    const ThreadCap cap(8);
    const auto factors_on = [](int threads) {
        // The default seed gives each run the same matrices, so a difference can come only from
        // the number of threads.
        Matrices<double> a(300, 300, 2);
        std::vector<i64> ipiv(size_t(a.rows * a.count)), info(size_t(a.count));
        tbb::task_arena(threads).execute([&] {
            batch::getrf_batch_strided(&a.rows, &a.columns, a.data(), &a.ld, &a.stride, ipiv.data(), &a.rows, &a.count,
                                       info.data(), flag<i64>);
        });
        return a.elements;
    };
    vok_serv_cbwr_set(VOK_CBWR_STRICT);
    // Compared exactly and without a tolerance. EXPECT, unlike ASSERT, lets the test go on, so the
    // mode is reset below even after a failure.
    EXPECT_TRUE(factors_on(1) == factors_on(tbb::task_arena::automatic));
    vok_serv_cbwr_set(0);
}

// Each routine with arguments that are right, in the order of its list; zeros stand for arrays.
struct Routine {
    const char* name;
    // Entry i is argument i + 1, with arrays kept as zeros so that positions match the reported
    // numbers. The batch count comes last, which the tests below rely on; info and the flag aren't
    // listed.
    std::vector<i64> right;
    std::function<void(const std::vector<i64>&, i64* info)> call;
};

std::vector<Routine> strided_routines()
{
    // Static, so that the lambdas can use them without a capture and they are still there once
    // this function has returned.
    static double a[100], b[100], c[100];
    static i64 ipiv[100];
    static const char trans[] = "NX", uplo[] = "UX";  // an option of 1 is a wrong letter
    return {
        {"dgetrf_batch_strided",
         {4, 2, 0, 5, 10, 0, 2, 3},
         [](auto& x, i64* info) {
             vok_lapack_dgetrf_batch_strided(&x[0], &x[1], a, &x[3], &x[4], ipiv, &x[6], &x[7], info, 0);
         }},
        {"dgetrfnp_batch_strided",
         {4, 2, 0, 5, 10, 3},
         [](auto& x, i64* info) { vok_lapack_dgetrfnp_batch_strided(&x[0], &x[1], a, &x[3], &x[4], &x[5], info, 0); }},
        {"dpotrf_batch_strided",
         {0, 2, 0, 2, 4, 3},
         [](auto& x, i64* info) {
             vok_lapack_dpotrf_batch_strided(uplo + x[0], &x[1], a, &x[3], &x[4], &x[5], info, 0);
         }},
        {"dgetrs_batch_strided",
         {0, 2, 1, 0, 2, 4, 0, 2, 0, 2, 2, 3},
         [](auto& x, i64* info) {
             vok_lapack_dgetrs_batch_strided(trans + x[0], &x[1], &x[2], a, &x[4], &x[5], ipiv, &x[7], b, &x[9], &x[10],
                                             &x[11], info, 0);
         }},
        {"dgetrsnp_batch_strided",
         {0, 2, 1, 0, 2, 4, 0, 2, 2, 3},
         [](auto& x, i64* info) {
             vok_lapack_dgetrsnp_batch_strided(trans + x[0], &x[1], &x[2], a, &x[4], &x[5], b, &x[7], &x[8], &x[9],
                                               info, 0);
         }},
        {"dgetri_batch_strided",
         {2, 0, 2, 4, 0, 2, 0, 9, 3},
         [](auto& x, i64* info) {
             vok_lapack_dgetri_batch_strided(&x[0], a, &x[2], &x[3], ipiv, &x[5], c, &x[7], &x[8], info, 0);
         }},
        {"dgetri_oop_batch_strided",
         {2, 0, 2, 4, 0, 2, 0, 2, 4, 3},
         [](auto& x, i64* info) {
             vok_lapack_dgetri_oop_batch_strided(&x[0], a, &x[2], &x[3], ipiv, &x[5], c, &x[7], &x[8], &x[9], info, 0);
         }},
        {"dgels_batch_strided",
         {0, 4, 2, 1, 0, 4, 8, 0, 4, 4, 3},
         [](auto& x, i64* info) {
             vok_lapack_dgels_batch_strided(trans + x[0], &x[1], &x[2], &x[3], a, &x[5], &x[6], b, &x[8], &x[9], &x[10],
                                            info, 0);
         }},
    };
}

struct Breakage {
    const char* routine;
    std::vector<std::pair<i64, i64>> wrong;  // position and value of each wrong argument
    i64 reported;
};

TEST(LapackBatchArguments, FirstWrongOneIsReportedAndStandsInEachStatus)
{
    // Chosen to overflow: with lda = 2^62 and 4 columns the least stride is 2^64, which wraps to 0
    // in 64 bits. The stride of 10 would then seem large enough, yet argument 5 has to be
    // reported.
    const i64 huge = i64(1) << 62;
    // The batch count is judged first, as -1 there wins over a wrong first argument; the others go
    // in ascending order. Empty sizes don't excuse a leading dimension of 0. For dgels, ldb must
    // cover the longer side: a 2 by 4 matrix with ldb = 3 is wrong.
    const std::vector<Breakage> breakages = {
        {"dgetrf_batch_strided", {{8, -1}, {1, -1}}, 8},
        {"dgetrf_batch_strided", {{2, -1}, {4, 0}}, 2},
        {"dgetrf_batch_strided", {{1, -1}, {2, -1}}, 1},
        {"dgetrf_batch_strided", {{1, 0}, {4, 0}}, 4},
        {"dgetrf_batch_strided", {{5, 9}}, 5},
        {"dgetrf_batch_strided", {{4, huge}, {2, 4}}, 5},
        {"dgetrf_batch_strided", {{7, 1}}, 7},
        {"dgetrfnp_batch_strided", {{6, -1}}, 6},
        {"dgetrfnp_batch_strided", {{2, 0}, {5, 0}}, 5},
        {"dpotrf_batch_strided", {{1, 1}, {2, -1}}, 1},
        {"dpotrf_batch_strided", {{4, 1}}, 4},
        {"dgetrs_batch_strided", {{1, 1}, {3, -1}}, 1},
        {"dgetrs_batch_strided", {{3, -1}}, 3},
        {"dgetrs_batch_strided", {{8, 1}, {10, 1}}, 8},
        {"dgetrs_batch_strided", {{10, 1}}, 10},
        {"dgetrs_batch_strided", {{11, 1}}, 11},
        {"dgetrsnp_batch_strided", {{10, -1}}, 10},
        {"dgetrsnp_batch_strided", {{8, 1}}, 8},
        {"dgetrsnp_batch_strided", {{9, 1}}, 9},
        {"dgetri_batch_strided", {{3, 1}}, 3},
        {"dgetri_batch_strided", {{6, 1}}, 6},
        {"dgetri_batch_strided", {{8, -2}}, 8},
        {"dgetri_oop_batch_strided", {{6, 1}}, 6},
        {"dgetri_oop_batch_strided", {{8, 1}, {9, 0}}, 8},
        {"dgetri_oop_batch_strided", {{9, 3}}, 9},
        {"dgels_batch_strided", {{9, 3}}, 9},
        {"dgels_batch_strided", {{2, 2}, {3, 4}, {7, 16}, {9, 3}}, 9},
        {"dgels_batch_strided", {{10, 3}}, 10},
        {"dgels_batch_strided", {{2, 0}, {6, 0}}, 6},
    };
    const auto routines = strided_routines();
    for (const Breakage& breakage : breakages) {
        const auto routine = std::find_if(routines.begin(), routines.end(),
                                          [&](auto& r) { return std::string(r.name) == breakage.routine; });
        // Catches a name in the table that has no routine, before the iterator is used.
        ASSERT_NE(routine, routines.end());
        auto arguments = routine->right;
        for (const auto& [position, value] : breakage.wrong) arguments[size_t(position - 1)] = value;
        // With a negative count there is no telling how many statuses there are, so info must keep
        // its 77s. Otherwise each of the three gets the negated position.
        const bool no_batch = arguments.back() < 0;
        std::vector<i64> info(3, 77);
        testing::internal::CaptureStderr();
        routine->call(arguments, info.data());
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "vok error: argument " + std::to_string(breakage.reported) +
                                                              " of " + breakage.routine + " is wrong\n");
        EXPECT_EQ(info, std::vector<i64>(3, no_batch ? 77 : -breakage.reported)) << breakage.routine;
    }
}

TEST(LapackBatchArguments, EmptyBatchesTouchNothing)
{
    for (const Routine& routine : strided_routines())
        for (const size_t empty : {size_t(1), routine.right.size() - 1}) {
            auto arguments = routine.right;
            // The order stands first, or behind the option letter; in the LU routines it is the second size.
            arguments[arguments[0] == 2 && empty == 1 ? 0 : empty] = 0;
            std::vector<i64> info(3, 77);
            testing::internal::CaptureStderr();
            routine.call(arguments, info.data());
            EXPECT_EQ(testing::internal::GetCapturedStderr(), "") << routine.name;
            EXPECT_EQ(info, std::vector<i64>(3, 77)) << routine.name;
        }
}

TEST(LapackBatchArguments, EachWrongGroupIsMarked)
{
    struct Case {
        std::vector<i64> m, n, lda, size, info;
        i64 groups, reported;
    };
    // In the first case lda = 1 marks both members of the second group with -4 and m = -3 marks
    // the third with -1, while the right group keeps its 77s and the message names the first
    // fault. A wrong group without members is still reported but has no status to mark. A negative
    // size is reported before a wrong m and marks nothing, because the sizes decide where each
    // group's statuses lie.
    const Case cases[] = {
        {{2, 2, -3}, {2, 2, 2}, {2, 1, 2}, {2, 2, 1}, {77, 77, -4, -4, -1}, 3, 4},
        {{2, 2, 2}, {2, -1, 2}, {2, 2, 2}, {2, 0, 1}, {77, 77, 77, 77, 77}, 3, 2},
        {{-2, 2, 2}, {2, 2, 2}, {2, 2, 2}, {3, -1, 1}, {77, 77, 77, 77, 77}, 3, 7},
        {{2, 2, 2}, {2, 2, 2}, {2, 2, 2}, {3, 1, 1}, {77, 77, 77, 77, 77}, -1, 6},
        {{-2, 2, 2}, {2, 2, 2}, {2, 2, 2}, {3, 1, 1}, {77, 77, 77, 77, 77}, 0, 0},
        {{2, 2, 2}, {2, 2, 2}, {2, 2, 2}, {0, 0, 0}, {77, 77, 77, 77, 77}, 3, 0},
    };
    for (const Case& c : cases) {
        std::vector<double> a(4, 5);
        std::vector<i64> pivots(2), info(5, 77);
        // All five entries share one matrix and one pivot vector. That works because none of these
        // calls may factor anything, not even the right groups beside a wrong one, and the matrix
        // must still hold its fives at the end.
        const std::vector<double*> each(5, a.data());
        const std::vector<void*> ipiv(5, pivots.data());
        testing::internal::CaptureStderr();
        vok_lapack_dgetrf_batch(c.m.data(), c.n.data(), each.data(), c.lda.data(), ipiv.data(), &c.groups,
                                c.size.data(), info.data(), 0);
        const std::string report = testing::internal::GetCapturedStderr();
        EXPECT_EQ(report, c.reported
                              ? "vok error: argument " + std::to_string(c.reported) + " of dgetrf_batch is wrong\n"
                              : "");
        EXPECT_EQ(info, c.info);
        EXPECT_EQ(a, std::vector<double>(4, 5));
    }
}

}  // namespace
}  // namespace vok::test
