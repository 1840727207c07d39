// Batches of copies and sums against the same calls made one after the other.
#include <vok/core_trans.h>

#include "layer/transforms/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

template <class T> class TranspositionBatch : public testing::Test {
};
TYPED_TEST_SUITE(TranspositionBatch, ValueTypes);

// Groups of different shapes, an empty one among them; the last is large enough for several threads.
template <class T> struct Groups {
    // One entry per group in this vector and those below; N and R keep the shape, T and C swap it,
    // so ldb has to cover cols for the first and third groups and rows for the other two.
    std::vector<char> trans{'T', 'N', 'C', 'R'};
    std::vector<i64> rows{5, 7, 300, 200}, cols{9, 7, 100, 190}, lda{6, 7, 301, 200}, ldb{10, 7, 110, 203};
    std::vector<i64> sizes{3, 0, 2, 5};
    std::vector<T> alpha{T(1), T(2), value<T>(0.5, 2), T(-1)};
    // Values set aside for each matrix. The largest need is the last group's result, 203 * 190 =
    // 38570, so a bigger shape or leading dimension may need more room.
    static constexpr i64 room = 40000;
    // Must equal the sum of sizes, 3 + 0 + 2 + 5, because the buffers and pointer lists are built
    // from it.
    static constexpr i64 matrices = 10;

    template <class Body> void each(const Body& body) const
    {
        // Runs on across groups instead of restarting, which matches the flat pointer lists of the
        // batch calls: the third group gets matrices 3 and 4, the last 5 to 9.
        i64 matrix = 0;
        for (size_t g = 0; g < trans.size(); ++g)
            for (i64 i = 0; i < sizes[g]; ++i) body(g, matrix++);
    }
};

TYPED_TEST(TranspositionBatch, GroupsTakeIntegersOfEitherWidth)
{
    using T = TypeParam;
    const Groups<T> groups;
    const auto narrow = [](const std::vector<i64>& wide) { return std::vector<i32>(wide.begin(), wide.end()); };
    const auto rows = narrow(groups.rows), cols = narrow(groups.cols), lda = narrow(groups.lda),
               ldb = narrow(groups.ldb), sizes = narrow(groups.sizes);
    const auto source = random_values<T>(groups.matrices * groups.room, 1);
    const auto untouched = random_values<T>(groups.matrices * groups.room, 2);
    // Starting from the same values as the batch buffers makes the parts no call writes, such as
    // padding below each column, compare equal too.
    auto copied = untouched, replaced = source;
    groups.each([&](size_t g, i64 matrix) {
        core::omatcopy('C', groups.trans[g], groups.rows[g], groups.cols[g], groups.alpha[g],
                       &source[size_t(matrix * groups.room)], groups.lda[g], &copied[size_t(matrix * groups.room)],
                       groups.ldb[g]);
        core::imatcopy('C', groups.trans[g], groups.rows[g], groups.cols[g], groups.alpha[g],
                       &replaced[size_t(matrix * groups.room)], groups.lda[g], groups.ldb[g]);
    });
    for (const i32 threads : thread_counts)
        for (const i32 width : {0, 1, 2, 3}) {
            const ThreadCap cap(threads);
            // Fresh copies each round, since both batch calls overwrite their operands.
            auto a = source, b = untouched;
            std::vector<const T*> from;
            std::vector<T*> to, in_place;
            for (i64 matrix = 0; matrix < groups.matrices; ++matrix) {
                from.push_back(&source[size_t(matrix * groups.room)]);
                to.push_back(&b[size_t(matrix * groups.room)]);
                in_place.push_back(&a[size_t(matrix * groups.room)]);
            }
            // Generic in the pointer types so that one body serves both integer widths; the
            // literal 4 is the number of groups and must follow the vectors in Groups.
            const auto run = [&](auto* m, auto* n, auto* ld, auto* new_ld, auto* size) {
                threaded::omatcopy_batch_par('C', groups.trans.data(), m, n, groups.alpha.data(), from.data(), ld,
                                             to.data(), new_ld, 4, size, width);
                threaded::imatcopy_batch_par('C', groups.trans.data(), m, n, groups.alpha.data(), in_place.data(), ld,
                                             new_ld, 4, size, width);
            };
            // Only width 1 goes with the i32 arrays; 0, 2 and 3 are passed with the i64 ones.
            if (width == 1)
                run(rows.data(), cols.data(), lda.data(), ldb.data(), sizes.data());
            else
                run(groups.rows.data(), groups.cols.data(), groups.lda.data(), groups.ldb.data(), groups.sizes.data());
            // Width 3 is expected to leave the operands as they were, while 0, 1 and 2 must match
            // the single calls exactly, without a tolerance.
            EXPECT_TRUE(b == (width == 3 ? untouched : copied)) << threads << " threads, width " << width;
            EXPECT_TRUE(a == (width == 3 ? source : replaced)) << threads << " threads, width " << width;
        }
}

struct Strided {
    const char* what;
    i64 rows, cols, count, gap;  // gap: values between one result and the next, negative where they overlap
};

constexpr Strided strided[] = {
    {"small", 3, 5, 4, 1},    {"one large", 400, 370, 1, 0},       {"one large square", 390, 390, 1, 0},
    {"many", 24, 20, 400, 7}, {"overlapping", 100, 60, 30, -3000}, {"none", 3, 5, 0, 0},
};

TYPED_TEST(TranspositionBatch, StridedGivesWhatOneAfterTheOtherGives)
{
    using T = TypeParam;
    const T alpha = value<T>(2, -1), beta = value<T>(-1, 0.5);
    for (const auto& [what, rows, cols, count, gap] : strided) {
        // With the longer side as leading dimension, a square of edge * edge holds the matrix in
        // either ordering, transposed or not. For "small" that is edge 5, area 25, stride 26. For
        // "overlapping" the stride is 7000, while a result of 100 lines of 60 values reaches 9960,
        // into its successor.
        const i64 edge = std::max(rows, cols), area = edge * edge, stride = area + gap;
        const auto a = random_values<T>(area * (count + 1), 1);
        // The spare area keeps the buffers non-empty when count is 0. Only a positive gap needs
        // more space, as a negative one moves results closer together.
        const auto before = random_values<T>(area * (count + 1) + count * std::max<i64>(gap, 0), 2);
        for (const char ordering : {'C', 'R'})
            for (const char trans : {'N', 'C'}) {
                auto expected = before;
                for (i64 i = 0; i < count; ++i)
                    core::omatcopy(ordering, trans, rows, cols, alpha, &a[size_t(i * area)], edge,
                                   &expected[size_t(i * stride)], edge);
                // Copies, sums and in-place copies each get their own loop because each batch call
                // finishes all its matrices before the next call starts. Where results overlap,
                // doing all three steps matrix by matrix would give other values.
                for (i64 i = 0; i < count; ++i) {
                    T* const y = &expected[size_t(i * stride)];
                    // The result goes back into y, which is also the second operand, so this sum
                    // builds on the copy made above.
                    core::omatadd(ordering, trans, 'N', rows, cols, alpha, &a[size_t(i * area)], edge, beta, y, edge, y,
                                  edge);
                }
                for (i64 i = 0; i < count; ++i)
                    core::imatcopy(ordering, trans, rows, cols, alpha, &expected[size_t(i * stride)], edge, edge);

                for (const i32 threads : thread_counts) {
                    const ThreadCap cap(threads);
                    auto b = before;
                    threaded::omatcopy_batch_strided_par(ordering, trans, rows, cols, alpha, a.data(), edge, area,
                                                         b.data(), edge, stride, count);
                    threaded::omatadd_batch_strided_par(ordering, trans, 'N', rows, cols, alpha, a.data(), edge, area,
                                                        beta, b.data(), edge, stride, b.data(), edge, stride, count);
                    threaded::imatcopy_batch_strided_par(ordering, trans, rows, cols, alpha, b.data(), edge, edge,
                                                         stride, count);
                    EXPECT_TRUE(b == expected) << what << ' ' << ordering << trans << ' ' << threads;
                }
            }
    }
}

TYPED_TEST(TranspositionBatch, SingleMatricesAreSharedToo)
{
    using T = TypeParam;
    // ld is 1221, and a row of 610 values two apart spans 1219, so it fits. Buffers of ld * cols
    // also hold the transposed result, which has 610 rows.
    const i64 rows = 500, cols = 610, stride = 2, ld = 2 * cols + 1;
    const ThreadCap cap(8);
    const auto a = random_values<T>(ld * cols, 1);
    auto b = random_values<T>(ld * cols, 2), expected = b;
    threaded::omatcopy2_par('R', 'T', rows, cols, T(3), a.data(), ld, stride, b.data(), ld, stride);
    // Adds onto the b just written by the copy, so the sequential calls below must keep the same
    // order.
    threaded::omatadd_par('C', 'T', 'N', rows, cols, T(3), a.data(), ld, T(2), b.data(), ld, b.data(), ld);
    core::omatcopy2_seq('R', 'T', rows, cols, T(3), a.data(), ld, stride, expected.data(), ld, stride);
    core::omatadd_seq('C', 'T', 'N', rows, cols, T(3), a.data(), ld, T(2), expected.data(), ld, expected.data(), ld);
    EXPECT_TRUE(b == expected);
}

}  // namespace
}  // namespace vok::test
