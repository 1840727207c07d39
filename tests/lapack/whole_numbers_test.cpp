// Small singular matrices of whole numbers, as everybody tries them first. Their last pivot has to be exactly 0, or a
// solution that means nothing comes without a word.
#include <vok/core_lapack.h>

#include "batch_calls.hpp"
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// The methods factor copies, so one matrix can go through all of them.
template <class T> struct Matrix {
    i64 n;
    std::vector<T> a;  // by columns

    // Each returns the position of the first pivot that is 0, or 0.
    i64 by_getrf() const
    {
        std::vector<T> lu = a;
        std::vector<i64> ipiv(static_cast<size_t>(n));
        i64 info = -1;
        threaded::getrf(n, n, lu.data(), n, ipiv.data(), &info);
        return info;
    }
    i64 in_batch() const
    {
        std::vector<T> lu = a;
        std::vector<i64> ipiv(static_cast<size_t>(n));
        // A batch of one matrix, with n * n entries from one matrix to the next.
        const i64 stride = n * n, count = 1;
        i64 info = -1;
        batch::getrf_batch_strided(&n, &n, lu.data(), &n, &stride, ipiv.data(), &n, &count, &info, 0);
        return info;
    }
    i64 by_sytrf(char uplo) const
    {
        std::vector<T> factor = a, work(size_t(64 * n));
        std::vector<i64> ipiv(static_cast<size_t>(n));
        i64 info = -1;
        core::sytrf(uplo, n, factor.data(), n, ipiv.data(), work.data(), i64(work.size()), &info);
        return info;
    }
};

template <class T> class WholeNumbers : public testing::Test {
};
TYPED_TEST_SUITE(WholeNumbers, ValueTypes);

TYPED_TEST(WholeNumbers, KnownMatricesAreSingular)
{
    using T = TypeParam;
    EXPECT_EQ((Matrix<T>{3, {1, 4, 7, 2, 5, 8, 3, 6, 9}}.by_getrf()), 3);
    // Each row adds up to 0. The first step leaves 1.5 and -1.5, the second 1.5 - 1.5, so the last
    // pivot is exactly 0.
    const Matrix<T> ring{3, {2, -1, -1, -1, 2, -1, -1, -1, 2}};
    EXPECT_EQ(ring.by_getrf(), 3);
    EXPECT_EQ(ring.in_batch(), 3);
    EXPECT_EQ(ring.by_sytrf('L'), 3);
    // With 'U' the elimination runs from the last column to the first, so the pivot that vanishes
    // is number 1.
    EXPECT_EQ(ring.by_sytrf('U'), 1);
}

TYPED_TEST(WholeNumbers, AllSingularMatricesOfOrderTwo)
{
    using T = TypeParam;
    if (is_complex<T>) GTEST_SKIP() << "their multipliers are rounded twice";
    for (int a = 1; a <= 12; ++a)
        for (int b = 1; b <= 12; ++b)
            for (int c = 1; c <= 12; ++c) {
                // Keeps the fourth entry, b * c / a, whole and at most 12, which makes the
                // determinant 0: a 2, b 3 and c 4 give 6.
                if (b * c % a != 0 || b * c / a > 12) continue;
                SCOPED_TRACE(testing::Message() << a << ' ' << b << "; " << c << ' ' << b * c / a);
                const Matrix<T> matrix{2, {T(a), T(c), T(b), T(b * c / a)}};
                // For a 3, b 6, c 1 and 2 the multiplier 1/3 is inexact, yet its product with 6
                // rounds to 2 and the pivot to 0. A fused multiply-subtract would keep the
                // rounding error as a tiny pivot.
                EXPECT_EQ(matrix.by_getrf(), 2);
                EXPECT_EQ(matrix.in_batch(), 2);
                // The symmetric routine reads one triangle, so it sees this matrix only if b and c
                // are equal.
                if (b != c) continue;
                EXPECT_EQ(matrix.by_sytrf('L'), 2);
                EXPECT_EQ(matrix.by_sytrf('U'), 1);
            }
}

}  // namespace
}  // namespace vok::test
