// Products with symmetric and Hermitian matrices against the matrix written out in full.
#include <vok/core_service.h>

#include "blas/dense.hpp"
#include "core/testing.h"
#include "layer/blas/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

template <class T> class Symmetric : public testing::Test {
protected:
    void TearDown() override
    {
        vok_serv_cbwr_set(0);
        vok_core_test_fail_allocations_after(-1);
    }

    // Runs each side and triangle through the private check. The last value before the routine
    // selects the kind of matrix: 1 for symm, 0 for hemm, which complex types alone run.
    void check(i64 order, i64 others, T beta)
    {
        for (const char side : {'L', 'R'})
            for (const char uplo : {'L', 'U'}) {
                check(side, uplo, order, others, beta, T(1), [](auto... arguments) { threaded::symm(arguments...); });
                if constexpr (is_complex<T>)
                    check(side, uplo, order, others, beta, value<T>(0, 0),
                          [](auto... arguments) { threaded::hemm(arguments...); });
            }
    }

    // symv is symm with a single column, or with a single row, whose elements lie apart.
    void check_vector(i64 order, T beta)
    {
        for (const char side : {'L', 'R'})
            for (const char uplo : {'L', 'U'})
                check(side, uplo, order, 1, beta, T(1),
                      [](char side, char uplo, i64 m, i64 n, T alpha, const T* a, i64 lda, const T* x, i64 ldx, T beta,
                         T* y, i64 ldy) {
                          // With one column, m is the order and the elements are adjacent, so the
                          // step is 1. With one row, n is the order and neighbours lie a leading
                          // dimension apart, so ldx and ldy become the steps.
                          const bool column = side == 'L';
                          threaded::symv(uplo, column ? m : n, alpha, a, lda, x, column ? 1 : ldx, beta, y,
                                         column ? 1 : ldy);
                      });
    }

private:
    // The triangle that isn't stored is NaN. `symmetric` is 1, or 0 for a Hermitian matrix.
    template <class Routine>
    void check(char side, char uplo, i64 order, i64 others, T beta, T symmetric, const Routine& routine)
    {
        SCOPED_TRACE(testing::Message() << side << uplo << ' ' << order << ' ' << others << " beta " << beta);
        const bool left = side == 'L', hermitian = symmetric == T(0);
        const Dense<T> values = random_matrix<T>(order, order, 1);
        // The diagonal of a Hermitian matrix is real, so its random imaginary parts are dropped
        // before the stored and the full matrix are built.
        const auto entry = [&](i64 i, i64 j) {
            return hermitian && i == j ? T(std::real(values(i, j))) : values(i, j);
        };
        const auto stored = [&](i64 i, i64 j) { return i == j || (uplo == 'L') == (i > j); };
        const auto a = with_entries(values, [&](i64 i, i64 j) { return stored(i, j) ? entry(i, j) : nan_value<T>(); });
        // A missing entry is mirrored from the stored triangle. For L, (2, 5) comes from (5, 2): 1
        // + 2i stays so in a symmetric matrix and becomes 1 - 2i in a Hermitian one.
        const auto full = with_entries(values, [&](i64 i, i64 j) {
            return stored(i, j) ? entry(i, j) : hermitian ? conjugate(entry(j, i)) : entry(j, i);
        });
        // The order must match the side where the matrix stands: 90 and 311 give a B of 90 by 311
        // on the left and 311 by 90 on the right.
        const Dense<T> b = random_matrix<T>(left ? order : others, left ? others : order, 2);
        const Dense<T> product = left ? full * b : b * full, before = random_matrix<T>(b.rows, b.columns, 3);
        Dense<T> c = before;
        // With beta = 0 the old C may not be used, not even multiplied by zero, as NaN would
        // remain. The expected values still use the finite `before`.
        if (beta == T(0)) c = with_entries(c, [](i64, i64) { return nan_value<T>(); });
        const T alpha = value<T>(0.5, -1);
        routine(side, uplo, b.rows, b.columns, alpha, a.data(), a.ld, b.data(), b.ld, beta, c.data(), c.ld);
        const auto expected =
            with_entries(before, [&](i64 i, i64 j) { return alpha * product(i, j) + beta * before(i, j); });
        // Each entry sums `order` products, whichever side the matrix is on, so the tolerance
        // depends on the order and not on `others`.
        expect_near(c.values, expected.values, tolerance<T>(order));
    }
};
TYPED_TEST_SUITE(Symmetric, ValueTypes);

constexpr std::pair<i64, i64> shapes[] = {{23, 17}, {90, 311}, {301, 45}, {211, 211}};

TYPED_TEST(Symmetric, AgreesWithFullMatrix)
{
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        for (const auto& [order, others] : shapes) this->check(order, others, value<TypeParam>(2, 1));
        // A zero beta is tried with one shape per thread count; the loop above uses 2 + i for
        // complex types, which has an imaginary part to get wrong.
        this->check(301, 45, TypeParam(0));
        if constexpr (!is_complex<TypeParam>)
            for (const i64 order : {90, 601})
                for (const TypeParam beta : {0, 2}) this->check_vector(order, beta);
    }
}

TYPED_TEST(Symmetric, WorksInStrictMode)
{
    const ThreadCap cap(8);
    // Stays on for all shapes and is set back to 0 in TearDown, so later tests don't run in this
    // mode.
    vok_serv_cbwr_set(VOK_CBWR_STRICT);
    for (const auto& [order, others] : shapes) this->check(order, others, TypeParam(1));
}

TYPED_TEST(Symmetric, VectorsNeedNoWorkspace)
{
    const ThreadCap cap(8);
    // Both step patterns of check_vector, adjacent and spread elements, have to work at order 601
    // under this limit.
    vok_core_test_fail_allocations_after(0);
    if constexpr (!is_complex<TypeParam>) this->check_vector(601, 2);
}

TYPED_TEST(Symmetric, UnknownLettersChangeNothing)
{
    constexpr i64 n = 200;
    const Dense<TypeParam> a = random_matrix<TypeParam>(n, n, 1), before = random_matrix<TypeParam>(n, n, 2);
    // One letter is wrong in each pair. All matrices are n by n, so the sizes fit either side and
    // the letter is the sole error. With beta 2, scaling C before the letters are checked would
    // show.
    for (const auto& [side, uplo] : {std::pair('X', 'L'), {'L', 'X'}}) {
        Dense<TypeParam> c = before;
        const ThreadCap cap(8);
        threaded::symm(side, uplo, n, n, TypeParam(1), a.data(), a.ld, a.data(), a.ld, TypeParam(2), c.data(), c.ld);
        EXPECT_EQ(c.values, before.values);
    }
}

}  // namespace
}  // namespace vok::test
