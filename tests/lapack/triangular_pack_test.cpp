// Blocks copied into and out of packed triangles, entry by entry.
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Row i and column j of the triangle of order n, both counted from 1, are where the block of rows
// by cols entries begins.
struct Block {
    i64 n, i, j, rows, cols;
};

template <class T> class TriangularPack : public testing::Test {
protected:
    void check(char uplo, char trans, const Block& block)
    {
        const auto [n, i, j, rows, cols] = block;
        SCOPED_TRACE(testing::Message() << uplo << trans << " n " << n << " at " << i << ',' << j << ' ' << rows << 'x'
                                        << cols);
        const bool upper = uplo == 'U' || uplo == 'u', plain = trans == 'N' || trans == 'n';
        // One row more than needed, so that writes between the columns show up. A transposed block
        // has `cols` rows in `a`.
        const i64 lda = std::max<i64>(plain ? rows : cols, 1) + 1;
        // The extra entry keeps the array from being empty when the block is.
        const auto a = random_values<T>(lda * (plain ? cols : rows) + 1, 1);
        // Random values everywhere, so that an entry changed outside the block is noticed as well.
        auto ap = random_values<T>(n * (n + 1) / 2, 2), expected = ap;
        auto back = random_values<T>(i64(a.size()), 3), expected_back = back;
        // `packed` counts through the triangle in storage order. It advances for skipped entries
        // too, because the increment belongs to the loop.
        i64 packed = 0;
        for (i64 c = 1; c <= n; ++c)
            for (i64 r = upper ? 1 : c; r <= (upper ? c : n); ++r, ++packed) {
                if (r < i || r >= i + rows || c < j || c >= j + cols) continue;
                // With the block at 2,40 and 30 by 31, entry 4,41 is at 2 + 1 * 31 = 33 plain and
                // at 1 + 2 * 32 = 65 transposed.
                const size_t at = size_t(plain ? r - i + (c - j) * lda : c - j + (r - i) * lda);
                expected[size_t(packed)] = trans == 'C' ? conjugate(a[at]) : a[at];
                // No conjugate here: unpacking with 'C' conjugates again and so restores `a`.
                // Places of the block in the other triangle keep what `back` had.
                expected_back[at] = a[at];
            }
        i64 info = 1;
        threaded::tppack(uplo, trans, n, ap.data(), i, j, rows, cols, a.data(), lda, &info);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(ap, expected);
        info = 1;
        threaded::tpunpack(uplo, trans, n, ap.data(), i, j, rows, cols, back.data(), lda, &info);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(back, expected_back);
    }
};
TYPED_TEST_SUITE(TriangularPack, ValueTypes);

TYPED_TEST(TriangularPack, CopiesTheStoredPartOfABlock)
{
    for (const char trans : {'N', 't', 'C'}) {
        // A single entry, a whole triangle, a block on the diagonal that is stored only in part,
        // and one without rows.
        for (const Block& block : {Block{1, 1, 1, 1, 1}, {60, 1, 1, 60, 60}, {60, 5, 5, 50, 30}, {9, 4, 4, 0, 2}}) {
            this->check('U', trans, block);
            this->check('l', trans, block);
        }
        // Rows 2 to 31 and columns 40 to 70 lie wholly above the diagonal; rows 20 to 49 and
        // columns 30 to 60 cross it. The lower blocks mirror these.
        this->check('U', trans, {70, 2, 40, 30, 31});
        this->check('U', trans, {70, 20, 30, 30, 31});
        this->check('L', trans, {70, 40, 2, 31, 30});
        this->check('L', trans, {70, 30, 20, 31, 30});
    }
}

TYPED_TEST(TriangularPack, NamesTheWrongArgument)
{
    using T = TypeParam;
    struct Case {
        char uplo, trans;
        Block block;
        i64 lda, info;
    };
    // Adding this to i would overflow, so the row count has to be compared with what is left of n.
    const i64 most = std::numeric_limits<i64>::max();
    // Both routines number their arguments alike. A block must begin in the stored triangle and
    // end within n: from row 2, 4 rows would reach row 5 of 4. An lda of 2 is too small for 3
    // rows, but enough for them transposed.
    for (const Case& c : {Case{'X', 'N', {4, 1, 1, 1, 1}, 1, -1},
                          {'U', 'X', {4, 1, 1, 1, 1}, 1, -2},
                          {'U', 'N', {-1, 1, 1, 1, 1}, 1, -3},
                          {'U', 'N', {0, 1, 1, 0, 0}, 1, -5},
                          {'U', 'N', {4, 2, 1, 1, 1}, 1, -6},
                          {'L', 'N', {4, 1, 2, 1, 1}, 1, -6},
                          {'U', 'N', {4, 2, 2, 4, 1}, 4, -7},
                          {'U', 'N', {4, 2, 2, most, 1}, most, -7},
                          {'U', 'N', {4, 1, 2, 1, 4}, 4, -8},
                          {'U', 'N', {4, 1, 1, 3, 2}, 2, -10},
                          {'U', 'T', {4, 1, 1, 3, 2}, 2, 0},
                          {'U', 'T', {4, 1, 1, 0, 0}, 0, -10}}) {
        std::vector<T> ap(10, T(1)), a(20, T(1));
        const auto& [n, i, j, rows, cols] = c.block;
        i64 packed = 1, unpacked = 1;
        threaded::tppack(c.uplo, c.trans, n, ap.data(), i, j, rows, cols, a.data(), c.lda, &packed);
        threaded::tpunpack(c.uplo, c.trans, n, ap.data(), i, j, rows, cols, a.data(), c.lda, &unpacked);
        EXPECT_EQ(packed, c.info);
        EXPECT_EQ(unpacked, c.info);
    }
}

}  // namespace
}  // namespace vok::test
