// Cholesky factorization: the factor times its conjugate transpose has to be the matrix again.
#include <oneapi/tbb/task_arena.h>

#include "core/testing.h"
#include "layer/lapack/potrf.hpp"
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Hermitian with a dominant diagonal.
template <class T> std::vector<T> definite_matrix(i64 n, i64 lda)
{
    // The rows between n and lda keep their random values, so callers can see whether the
    // factorization writes there.
    auto a = random_values<T>(lda * n);
    for (i64 j = 0; j < n; ++j) {
        // The upper triangle is mirrored into the lower one, so the same matrix can be factored
        // from either. The diagonal is replaced by the real number 2 n, as a Hermitian matrix
        // needs a real one.
        for (i64 i = 0; i < j; ++i) a[size_t(j + i * lda)] = conjugate(a[size_t(i + j * lda)]);
        a[size_t(j + j * lda)] = T(Real<T>(2 * n));
    }
    return a;
}

// The tests make allocations fail and switch to strict bits. Both settings live outside the
// fixture, so TearDown resets them even after a test that ended early.
template <class T> class Potrf : public testing::Test {
protected:
    void TearDown() override
    {
        vok_core_test_fail_allocations_after(-1);
        vok_serv_cbwr_set(0);
    }
};
TYPED_TEST_SUITE(Potrf, ValueTypes);

TYPED_TEST(Potrf, FactorsEitherTriangle)
{
    using T = TypeParam;
    // One letter is a capital and the other is not, so both spellings of uplo are covered.
    for (const char uplo : {'L', 'u'})
        for (const i64 n : {300, 161, 20, 1})
            for (const i32 threads : thread_counts)
                for (const bool memory : {true, false}) {
                    SCOPED_TRACE(testing::Message() << uplo << n << ", " << threads << " threads, memory " << memory);
                    const ThreadCap cap(threads);
                    const i64 lda = n + 3;
                    const bool upper = uplo == 'u';
                    const auto a = definite_matrix<T>(n, lda);
                    auto factor = a;
                    i64 info = -1;
                    // With 0 every allocation of the library fails, and the factorization must
                    // still succeed with info 0.
                    vok_core_test_fail_allocations_after(memory ? -1 : 0);
                    threaded::potrf(uplo, n, factor.data(), lda, &info);
                    vok_core_test_fail_allocations_after(-1);
                    EXPECT_EQ(info, 0);

                    // Put the product in place of the factor; the rest must be untouched.
                    auto product = factor;
                    // Reads either triangle as the lower factor L: an upper factor U is L^H, so
                    // entry (i, j) of L is the conjugate of entry (j, i) of U.
                    const auto l = [&](i64 i, i64 j) {
                        return upper ? conjugate(factor[size_t(j + i * lda)]) : factor[size_t(i + j * lda)];
                    };
                    for (i64 j = 0; j < n; ++j)
                        for (i64 i = j; i < n; ++i) {
                            T sum = 0;
                            // The sum stops at j because L has zeros to the right of its diagonal.
                            // For entry (5, 2) it takes k 0, 1 and 2.
                            for (i64 k = 0; k <= j; ++k) sum += l(i, k) * conjugate(l(j, k));
                            product[size_t(upper ? j + i * lda : i + j * lda)] = upper ? conjugate(sum) : sum;
                        }
                    // The comparison covers the whole array, so the opposite triangle and the
                    // three spare rows must still hold the input. The margin grows with 2 n, the
                    // size of the diagonal.
                    expect_near(product, a, 2 * Real<T>(n) * tolerance<T>(8));
                }
}

TYPED_TEST(Potrf, FactorsAPackedTriangle)
{
    using T = TypeParam;
    for (const char uplo : {'L', 'u'})
        for (const i64 n : {201, 20})
            for (const i64 bad_minor : {0, 7})
                for (const bool memory : {true, false}) {
                    SCOPED_TRACE(testing::Message() << uplo << n << ", " << bad_minor << ", memory " << memory);
                    auto full = definite_matrix<T>(n, n);
                    // Counted from 1, the minor 7 ends at the diagonal entry of index 6. A -1
                    // there makes it the first that is not positive definite.
                    if (bad_minor > 0) full[size_t((bad_minor - 1) * (n + 1))] = -1;
                    // Packs the columns of one triangle one after another: rows j to n - 1 for the
                    // lower, 0 to j for the upper. It reads full at the time of the call, so it
                    // gives the matrix now and the expected factor after potrf has run below.
                    const auto packed = [&] {
                        std::vector<T> triangle;
                        for (i64 j = 0; j < n; ++j)
                            for (i64 i = uplo == 'L' ? j : 0; i < (uplo == 'L' ? n : j + 1); ++i)
                                triangle.push_back(full[size_t(i + j * n)]);
                        return triangle;
                    };
                    auto factor = packed();
                    i64 info = -1, expected = -1;
                    vok_core_test_fail_allocations_after(memory ? -1 : 0);
                    threaded::pptrf(uplo, n, factor.data(), &info);
                    vok_core_test_fail_allocations_after(-1);
                    threaded::potrf(uplo, n, full.data(), n, &expected);
                    EXPECT_EQ(info, bad_minor);
                    EXPECT_EQ(expected, bad_minor);
                    if (bad_minor == 0) expect_near(factor, packed(), Real<T>(n) * tolerance<T>(8));
                }
}

// The schedule of large matrices, on a small one.
TYPED_TEST(Potrf, BlockColumnsGiveWhatBlockRowsDo)
{
    using T = TypeParam;
    constexpr i64 n = 600;
    for (const bool upper : {false, true}) {
        auto by_rows = definite_matrix<T>(n, n), by_columns = by_rows;
        i64 info = 0;
        threaded::potrf(upper ? 'U' : 'L', n, by_rows.data(), n, &info);
        // Calls the block column schedule directly, as potrf would not be sure to choose it for
        // 600 rows. Both arrays started equal and are compared as a whole, including the triangle
        // that is not factored.
        EXPECT_TRUE((lapack::CholeskyBlocks<T>{upper, false, n, by_columns.data(), n, &info, 8, {n, n, 64}}.factor()));
        EXPECT_EQ(info, 0);
        expect_near(by_columns, by_rows, tolerance<T>(n));
    }
}

TYPED_TEST(Potrf, StrictBitsDoNotDependOnTheSchedule)
{
    using T = TypeParam;
    constexpr i64 n = 600;
    const ThreadCap cap(8);
    vok_serv_cbwr_set(VOK_CBWR_STRICT);
    const auto a = definite_matrix<T>(n, n);
    for (const char uplo : {'L', 'U'}) {
        // The arena limits the threads that can join the work, so 1 forces a sequential run while
        // automatic leaves the number to TBB.
        const auto factor_on = [&](int threads) {
            auto factor = a;
            i64 info;
            tbb::task_arena(threads).execute([&] { threaded::potrf(uplo, n, factor.data(), n, &info); });
            return factor;
        };
        // Compared with ==, not within a tolerance: in strict mode a different order of the
        // updates must not change a single entry.
        EXPECT_TRUE(factor_on(1) == factor_on(tbb::task_arena::automatic)) << uplo;
    }
}

TYPED_TEST(Potrf, NamesTheFirstBadMinor)
{
    using T = TypeParam;
    constexpr i64 n = 400;
    for (const char uplo : {'L', 'U'})
        for (const i64 bad : {0, 60, 200, 399}) {
            auto a = definite_matrix<T>(n, n);
            // The pivot starts at -1 and the elimination only subtracts squares from it, so it
            // stays negative, while the minors before it remain definite. Index 60 is therefore
            // reported as 61.
            a[size_t(bad * (n + 1))] = T(-1);
            i64 info = 0;
            threaded::potrf(uplo, n, a.data(), n, &info);
            EXPECT_EQ(info, bad + 1);
        }
}

}  // namespace
}  // namespace vok::test
