// Sequences of plane rotations against rotations that are applied one by one.
#include <array>

#include "core/testing.h"
#include "layer/lapack/rotations.hpp"
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// check builds random sequences, applies them to one copy of a matrix by the plain definition and
// to another by the code under test, and compares the two. TearDown lifts the allocation failures
// that a test may leave on.
template <class T> class Rotations : public testing::Test {
protected:
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }

    void check(char side, char direct, i64 m, i64 n, i64 k, bool by_windows = false)
    {
        SCOPED_TRACE(testing::Message() << side << direct << ' ' << m << " by " << n << ", " << k << " sequences");
        // Lines are the rows (side L) or columns (side R) that turn against their neighbour, and
        // length is the number of entries in each. The rotations of a sequence number lines - 1.
        const i64 lines = side == 'L' ? m : n, length = side == 'L' ? n : m, lda = m + 3, ldcs = lines + 1;
        const auto angles = random_values<T>(ldcs * k, 1);
        // Sequence j has its cosines in column 2 j and its sines in column 2 j + 1. The entries
        // past the last rotation stay NaN, so reading one too many spoils the result.
        std::vector<T> cs(size_t(2 * k * ldcs), nan_value<T>());
        auto a = random_values<T>(lda * n, 2), expected = a;
        const i64 line_step = side == 'L' ? 1 : lda, element_step = side == 'L' ? lda : 1;
        for (i64 j = 0; j < k; ++j)
            for (i64 step = 0; step < lines - 1; ++step) {
                // With 4 lines, F turns the pairs from 0, 1, 2 and B from 2, 1, 0. The order
                // matters because neighbouring pairs share a line.
                const i64 i = direct == 'F' ? step : lines - 2 - step;
                // Some angles are exactly 0, which gives the rotation c = 1, s = 0 that an
                // implementation may skip.
                const T angle = (i + j) % 11 == 7 ? 0 : 3 * angles[size_t(i + j * ldcs)];
                const T c = cs[size_t(i + 2 * j * ldcs)] = std::cos(angle);
                const T s = cs[size_t(i + (2 * j + 1) * ldcs)] = std::sin(angle);
                for (i64 e = 0; e < length; ++e) {
                    T &x = expected[size_t(i * line_step + e * element_step)],
                      &y = expected[size_t((i + 1) * line_step + e * element_step)];
                    // x is kept until y has been computed, since both need the old values.
                    const T turned = c * x + s * y;
                    y = c * y - s * x;
                    x = turned;
                }
            }
        if (by_windows)
            ASSERT_TRUE(lapack::apply_by_windows<T>({side, 'V', direct, m, n, k, cs.data(), ldcs, a.data(), lda}, 3));
        else
            threaded::lasr3(side, 'V', direct, m, n, k, cs.data(), ldcs, a.data(), lda, static_cast<T*>(nullptr),
                            nullptr, nullptr);
        expect_near(a, expected, tolerance<T>(lines + k));
    }
};
using RealTypes = testing::Types<float, double>;
TYPED_TEST_SUITE(Rotations, RealTypes);

TYPED_TEST(Rotations, AgreeWithOneAtATime)
{
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        for (const char side : {'L', 'R'})
            for (const char direct : {'F', 'B'}) {
                // A single line has no rotations at all: its matrix must come back unchanged
                // although cs is full of NaN.
                for (const auto& [lines, length, k] :
                     {std::array<i64, 3>{1, 9, 2}, {2, 40, 1}, {3, 17, 9}, {70, 300, 21}})
                    side == 'L' ? this->check(side, direct, lines, length, k)
                                : this->check(side, direct, length, lines, k);
            }
    }
}

// Small matrices that have one window, two, a short last one and middle ones; then one that takes this road by itself.
TYPED_TEST(Rotations, AgreeWhenMultipliedIntoBlocks)
{
    for (const char direct : {'F', 'B'})
        for (const i64 k : {1, 4})
            for (const i64 lines : {2, 4, 5, 8, 9, 12, 13, 23}) {
                this->check('L', direct, lines, 2, k, true);
                this->check('R', direct, 19, lines, k, true);
            }
    this->check('R', 'B', 6000, 110, 193);
}

TYPED_TEST(Rotations, NeedNoMemory)
{
    // Stays in force through every check below. The vectors of check itself are still allocated,
    // so it is the library that has to do without memory.
    vok_core_test_fail_allocations_after(0);
    for (const char side : {'L', 'R'}) this->check(side, 'B', 30, 41, 6);
    this->check('L', 'F', 3, 6000, 96);
}

TYPED_TEST(Rotations, OtherPivotsTurnAgainstTheFirstOrLastLine)
{
    using T = TypeParam;
    const T cs[] = {0, 0, 1, 1};  // two rotations by a right angle
    std::vector<T> a{1, 2, 3};
    threaded::lasr3('L', 'T', 'F', 3, 1, 1, cs, 2, a.data(), 3, static_cast<T*>(nullptr), nullptr, nullptr);
    EXPECT_EQ(a, (std::vector<T>{3, -1, -2}));
}

}  // namespace
}  // namespace vok::test
