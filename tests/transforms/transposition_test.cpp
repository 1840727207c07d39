// Scaled copies and sums of matrices against a definition entry by entry.
#include <vok/core_trans.h>

#include "core/testing.h"
#include "support.hpp"

namespace vok::test {
namespace {

// Entry (row, column) of op(x), for x stored in the given ordering.
template <class T>
T entry(char ordering, char trans, const std::vector<T>& x, i64 ldx, i64 row, i64 column, i64 stride = 1)
{
    // Turns a position in op(x) into the one where the value is stored. With ordering 'C', trans
    // 'T' and ldx 5, entry (1, 2) becomes (2, 1) and is read from x[2 + 1 * 5] = x[7].
    if (trans == 'T' || trans == 'C') std::swap(row, column);
    const T stored = x[size_t(ordering == 'C' ? row * stride + column * ldx : row * ldx + column * stride)];
    return trans == 'C' || trans == 'R' ? conjugate(stored) : stored;
}

// Takes no trans because the result is already laid out as op(A). The index formula must stay the
// same as in entry().
template <class T> T& target(char ordering, std::vector<T>& x, i64 ldx, i64 row, i64 column, i64 stride = 1)
{
    return x[size_t(ordering == 'C' ? row * stride + column * ldx : row * ldx + column * stride)];
}

// The last shape has no rows, so the loops that fill the expected values do nothing and the call
// must leave its output as it was.
constexpr std::pair<i64, i64> shapes[] = {{1, 1}, {3, 7}, {40, 40}, {70, 33}, {64, 100}, {0, 4}};

template <class T> class Transposition : public testing::Test {
protected:
    // Lifts the allocation limit even if a test ends between setting and resetting it, so that it
    // can't reach the next test.
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }

    // Runs body(ordering, trans, rows, cols, alpha) for all that can differ; op(A) is rows x cols.
    template <class Body> static void each_case(const Body& body)
    {
        for (const char ordering : {'C', 'R'})
            for (const char trans : {'N', 'T', 'C', 'R'})
                for (const auto& [rows, cols] : shapes)
                    for (const T alpha : {T(1), value<T>(0.5, -2), T(0)}) {
                        SCOPED_TRACE(testing::Message()
                                     << ordering << trans << ' ' << rows << 'x' << cols << ' ' << alpha);
                        body(ordering, trans, rows, cols, alpha);
                    }
    }
    // 'R' conjugates without transposing, so it keeps the shape.
    static bool swaps(char trans) { return trans == 'T' || trans == 'C'; }
};
TYPED_TEST_SUITE(Transposition, ValueTypes);

TYPED_TEST(Transposition, CopiesWithAnyStride)
{
    using T = TypeParam;
    for (const i64 stride : {1, 2})
        this->each_case([&](char ordering, char trans, i64 rows, i64 cols, T alpha) {
            // Room for either ordering and either shape. For 3x7 with stride 2, edge is 7 and lda
            // 15, and the largest index, 6 * 2 + 6 * 15 = 102, fits in 105 values. Unequal lda and
            // ldb expose a mix-up of the two.
            const i64 edge = std::max(rows, cols), lda = edge * stride + 1, ldb = edge * stride + 2;
            const auto a = random_values<T>(lda * edge, 1);
            // Padding and the gaps between strided entries hold the same values in both arrays, so
            // a stray write shows up as a difference.
            auto b = random_values<T>(ldb * edge, 2), expected = b;
            for (i64 i = 0; i < rows; ++i)
                for (i64 j = 0; j < cols; ++j) {
                    target(ordering, expected, ldb, i, j, stride) =
                        alpha * entry(ordering, trans, a, lda, i, j, stride);
                    // Old contents must not enter the result, even when alpha is zero: reading or
                    // skipping an entry leaves NaN there.
                    target(ordering, b, ldb, i, j, stride) = nan_value<T>();
                }
            // The copy routines take the shape of A as stored, while rows and cols describe op(A):
            // 3x7 with 'T' passes m = 7, n = 3.
            const i64 m = this->swaps(trans) ? cols : rows, n = this->swaps(trans) ? rows : cols;
            if (stride == 1)
                core::omatcopy(ordering, trans, m, n, alpha, a.data(), lda, b.data(), ldb);
            else
                core::omatcopy2_seq(ordering, trans, m, n, alpha, a.data(), lda, stride, b.data(), ldb, stride);
            expect_near(b, expected, tolerance<T>(1));
        });
}

TYPED_TEST(Transposition, WorksInPlaceWithAndWithoutMemory)
{
    using T = TypeParam;
    for (const i64 memory : {-1, 0})
        for (const auto& [more_before, more_after] : {std::pair<i64, i64>{0, 0}, {5, 1}, {1, 4}})
            this->each_case(
                [&, before = more_before, after = more_after](char ordering, char trans, i64 rows, i64 cols, T alpha) {
                    const i64 m = this->swaps(trans) ? cols : rows, n = this->swaps(trans) ? rows : cols;
                    // For 3x7 with 'C', 'T' and padding {5, 1}, lda is 7 + 5 = 12 and ldb is 3 + 1
                    // = 4. Padding {0, 0} on a square shape gives equal leading dimensions.
                    const i64 lda = (ordering == 'C' ? m : n) + before, ldb = (ordering == 'C' ? rows : cols) + after;
                    // The 5 added to each side covers the largest padding in the list above, so
                    // raise both together. Values outside the result are expected to keep what x
                    // held before the call.
                    auto x = random_values<T>((std::max(rows, cols) + 5) * (std::max(rows, cols) + 5), 1), expected = x;
                    for (i64 i = 0; i < rows; ++i)
                        for (i64 j = 0; j < cols; ++j)
                            target(ordering, expected, ldb, i, j) = alpha * entry(ordering, trans, x, lda, i, j);
                    vok_core_test_fail_allocations_after(memory);
                    core::imatcopy(ordering, trans, m, n, alpha, x.data(), lda, ldb);
                    vok_core_test_fail_allocations_after(-1);
                    expect_near(x, expected, tolerance<T>(1));
                });
}

TYPED_TEST(Transposition, AddsIntoAnOperandToo)
{
    using T = TypeParam;
    for (const char transb : {'N', 'C'})
        this->each_case([&](char ordering, char transa, i64 rows, i64 cols, T alpha) {
            // With transb 'N', c is passed as both the second operand and the output, so it starts
            // as a copy of b and must share its leading dimension.
            const i64 edge = std::max(rows, cols), lda = edge, ldb = edge + 1, ldc = transb == 'N' ? ldb : edge + 2;
            const auto a = random_values<T>(lda * edge, 1), b = random_values<T>(ldb * edge, 2);
            auto c = transb == 'N' ? b : random_values<T>(ldc * edge, 3), expected = c;
            const T beta = value<T>(-1, 3);
            // Reads b, which stays constant, rather than c, so the expected sum holds even when
            // the call overwrites its operand.
            for (i64 i = 0; i < rows; ++i)
                for (i64 j = 0; j < cols; ++j)
                    target(ordering, expected, ldc, i, j) =
                        alpha * entry(ordering, transa, a, lda, i, j) + beta * entry(ordering, transb, b, ldb, i, j);
            // Unlike the copies, this takes the shape of the result, so rows and cols go in
            // without a swap.
            core::omatadd(ordering, transa, transb, rows, cols, alpha, a.data(), lda, beta,
                          transb == 'N' ? c.data() : b.data(), ldb, c.data(), ldc);
            expect_near(c, expected, tolerance<T>(2));
        });
}

// A full complex product by one would spoil the value: in (1 + 0i) * (inf + 1i) the imaginary part
// is 1 * 1 + 0 * inf, which is NaN. Scaling by one must therefore keep both parts as they are.
TEST(TranspositionByOne, LeavesAnInfiniteValueItsOtherPart)
{
    using T = vok_complex16;
    const T infinite(INFINITY, 1);
    for (const char trans : {'N', 'T', 'C', 'R'}) {
        std::vector<T> a(6, infinite), plain(9), strided(18);
        core::omatcopy('C', trans, 2, 3, T(1), a.data(), 2, plain.data(), 3);
        core::omatcopy2_seq('C', trans, 2, 3, T(1), a.data(), 2, 1, strided.data(), 6, 2);
        // The in-place call comes last because it overwrites a, the source of the other two
        // copies.
        vok_core_test_fail_allocations_after(0);
        core::imatcopy('C', trans, 2, 3, T(1), a.data(), 2, trans == 'T' || trans == 'C' ? 3 : 2);
        vok_core_test_fail_allocations_after(-1);
        // All inputs are equal, so the first entry stands for the rest whatever the transposition.
        // The exact comparison also rejects NaN, which equals nothing.
        for (const T result : {plain[0], strided[0], a[0]})
            EXPECT_EQ(result, trans == 'C' || trans == 'R' ? conjugate(infinite) : infinite) << trans;
    }
}

}  // namespace
}  // namespace vok::test
