// LU factorization: L U has to be the matrix with its rows interchanged.
#include "layer/lapack/getrf.hpp"

#include <oneapi/tbb/task_arena.h>

#include "core/testing.h"
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Two rows lie below each matrix, which must keep their values.
i64 leading(i64 m) { return m + 2; }

// Takes the original by value, since it interchanges its rows in place before comparing it with L
// U. A failed assertion only leaves this function, not the test that called it.
template <class T>
void expect_factors(i64 m, i64 n, const std::vector<T>& factors, const std::vector<i64>& ipiv, std::vector<T> a)
{
    const i64 lda = leading(m), order = std::min(m, n);
    for (i64 i = 0; i < order; ++i) {
        // The pivots count from 1. Each must lie at or below its own row and within the matrix, or
        // the swap would reach the rows underneath.
        const i64 pivot = ipiv[size_t(i)] - 1;
        ASSERT_TRUE(i <= pivot && pivot < m) << "pivot " << i;
        // The interchanges are carried out one after another, in the order in which the
        // factorization made them, because a later one may move a row that an earlier one brought.
        for (i64 j = 0; j < n; ++j) std::swap(a[size_t(i + j * lda)], a[size_t(pivot + j * lda)]);
    }
    std::vector<T> product = a;
    for (i64 j = 0; j < n; ++j) {
        T* const column = &product[size_t(j * lda)];
        std::fill_n(column, m, T(0));
        // Column j of U has entries down to row j, but never more than order of them: for 180 x
        // 520, column 400 stops at k = 179.
        for (i64 k = 0; k <= std::min(j, order - 1); ++k) {
            const T u = factors[size_t(k + j * lda)];
            // The diagonal of L is an implied 1, so u itself goes into row k.
            column[k] += u;
            for (i64 i = k + 1; i < m; ++i) column[i] += factors[size_t(i + k * lda)] * u;
        }
        // The two rows underneath come from the factors, so that a value written there differs
        // from the original.
        for (i64 i = m; i < lda; ++i) column[i] = factors[size_t(i + j * lda)];
    }
    expect_near(product, a, 4 * tolerance<T>(order));
}

template <class T> class Getrf : public testing::Test {
protected:
    void TearDown() override
    {
        vok_core_test_fail_allocations_after(-1);
        vok_core_test_pack_multipliers(-1);
    }
};
TYPED_TEST_SUITE(Getrf, ValueTypes);

TYPED_TEST(Getrf, FactorsAnyShape)
{
    using T = TypeParam;
    for (const auto& [m, n] : {std::pair<i64, i64>{300, 300}, {700, 170}, {180, 520}, {193, 193}, {20, 30}, {1, 1}})
        for (const i32 threads : thread_counts)
            for (const bool memory : {true, false}) {
                SCOPED_TRACE(testing::Message() << m << " x " << n << ", " << threads << " threads, memory " << memory);
                const ThreadCap cap(threads);
                const auto a = random_values<T>(leading(m) * n);
                auto factors = a;
                // A pivot that is never written stays -1 and fails the range check in
                // expect_factors.
                std::vector<i64> ipiv(size_t(std::min(m, n)), -1);
                i64 info = -1;
                // With 0 the allocations fail, and the factorization still has to succeed.
                vok_core_test_fail_allocations_after(memory ? -1 : 0);
                threaded::getrf(m, n, factors.data(), leading(m), ipiv.data(), &info);
                vok_core_test_fail_allocations_after(-1);
                EXPECT_EQ(info, 0);
                expect_factors(m, n, factors, ipiv, a);
            }
}

TYPED_TEST(Getrf, InterchangesManyColumnsAsOneThreadDoes)
{
    using T = TypeParam;
    const i64 m = 100, n = 1001;
    std::vector<i64> ipiv;
    // The remainder is less than m - i, so the pivots lie between i + 1 and m. Row 20 gives 21 +
    // 140 % 80 = 81, and the last row gives 100, itself.
    for (i64 i = 0; i < m; ++i) ipiv.push_back(i + 1 + (7 * i) % (m - i));
    // An increment of -1 goes through the interchanges in reverse.
    for (const i64 incx : {1, -1}) {
        auto b = random_values<T>(leading(m) * n), expected = b;
        threaded::laswp(n, b.data(), leading(m), 1, m, ipiv.data(), incx);
        // Interchanges only move values, so the results are compared for equality, including the
        // rows below the matrix.
        core::laswp(n, expected.data(), leading(m), 1, m, ipiv.data(), incx);
        EXPECT_EQ(b, expected);
    }
}

// As for very large matrices, with blocks so narrow that a small one has many of them.
TYPED_TEST(Getrf, FactorsPanelsInBlocksAndPacksThem)
{
    using T = TypeParam;
    vok_core_test_pack_multipliers(1);
    for (const auto& [m, n] : {std::pair<i64, i64>{150, 150}, {1001, 90}, {90, 200}}) {
        const auto a = random_values<T>(leading(m) * n);
        auto factors = a;
        const i64 order = std::min(m, n);
        std::vector<i64> ipiv(static_cast<size_t>(order));
        i64 info = 0;
        // Orders 150 and 90 both leave 10 columns over after blocks of 20.
        const lapack::BlockColumns columns{order, n, 20};
        // The steps belong to the test, so it can look at them once the factorization is done.
        std::vector<lapack::LuStep<T>> steps(size_t(columns.panels()));
        const lapack::LuBlocks<T> blocks{m, n, factors.data(), leading(m),  ipiv.data(), &info,
                                         8, 8, columns,        steps.data()};
        EXPECT_TRUE(blocks.factor());
        // An empty product asks for no work, so only the answer counts: false means that the step
        // no longer holds its packed multipliers.
        for (const auto& step : steps)
            EXPECT_FALSE(step.multipliers.subtract_product(0, 0, 1, a.data(), m, nullptr, m)) << "still held";
        EXPECT_EQ(info, 0);
        expect_factors(m, n, factors, ipiv, a);
    }
}

// L U x has to be A x with its rows interchanged: for large matrices, a quicker check than the product L U.
TYPED_TEST(Getrf, PacksTheMultipliersOfLargeMatrices)
{
    using T = TypeParam;
    if (is_complex<T>) GTEST_SKIP() << "these aren't packed";
    constexpr i64 n = lapack::getrf_packed_from;
    const ThreadCap cap(8);
    const auto a = random_values<T>(n * n), x = random_values<T>(n);
    // Adds a multiple of rows first to last - 1 of column j, so products with a vector go column
    // by column, and the range selects the triangle.
    const auto add_column = [](std::vector<T>& sum, const std::vector<T>& matrix, i64 j, i64 first, i64 last,
                               T factor) {
        for (i64 i = first; i < last; ++i) sum[size_t(i)] += matrix[size_t(i + j * n)] * factor;
    };
    for (const bool packed : {false, true}) {
        vok_core_test_pack_multipliers(packed);
        auto lu = a;
        std::vector<i64> ipiv(n);
        i64 info = -1;
        tbb::task_arena(8).execute([&] { threaded::getrf(n, n, lu.data(), n, ipiv.data(), &info); });
        EXPECT_EQ(info, 0);
        // Setting the switch back also returns a number, which is above 0 only if multipliers were
        // packed.
        EXPECT_EQ(vok_core_test_pack_multipliers(-1) > 0, packed);

        std::vector<T> expected(n), ux(n);
        for (i64 j = 0; j < n; ++j) add_column(expected, a, j, 0, n, x[size_t(j)]);
        for (i64 i = 0; i < n; ++i) std::swap(expected[size_t(i)], expected[size_t(ipiv[size_t(i)] - 1)]);
        // First U x, from the entries down to the diagonal, then L times that.
        for (i64 j = 0; j < n; ++j) add_column(ux, lu, j, 0, j + 1, x[size_t(j)]);
        // Starting from U x accounts for the unit diagonal of L. The factors below are read from
        // ux, which has to stay as it is while product changes.
        std::vector<T> product = ux;
        for (i64 j = 0; j < n; ++j) add_column(product, lu, j, j + 1, n, ux[size_t(j)]);
        expect_near(product, expected, 100 * tolerance<T>(n));
    }
}

TYPED_TEST(Getrf, NamesTheFirstZeroPivot)
{
    using T = TypeParam;
    constexpr i64 n = 260;
    for (const i64 first : {3, 130, 259}) {
        auto a = random_values<T>(leading(n) * n);
        // A column of zeros stays zero through the elimination, so its pivot is zero. The last
        // column is a second one, which must not replace the first in info; for 259 they are the
        // same.
        for (const i64 column : {first, n - 1}) std::fill_n(&a[size_t(column * leading(n))], n, T(0));
        auto factors = a;
        std::vector<i64> ipiv(n);
        i64 info = 0;
        threaded::getrf(n, n, factors.data(), leading(n), ipiv.data(), &info);
        EXPECT_EQ(info, first + 1);
        // The factorization goes on after a zero pivot, so the product must still hold.
        expect_factors(n, n, factors, ipiv, a);
    }
}

TYPED_TEST(Getrf, LeavesEmptyMatricesAlone)
{
    // The 7s are there to show what is written: info must become 0, the rest stays.
    TypeParam a = 7;
    i64 ipiv = 7, info = 7;
    threaded::getrf(0, 5, &a, 1, &ipiv, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(ipiv, 7);
    EXPECT_EQ(a, TypeParam(7));
}

}  // namespace
}  // namespace vok::test
