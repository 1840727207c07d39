// Services of the core that its callers use by name: memory, option letters, shares.
#include <gtest/gtest.h>
#include <vok/core_service.h>

#include <algorithm>
#include <cstdint>

#include "core/testing.h"

namespace vok::test {
namespace {

TEST(Memory, KeepsItsContentsWhenItGrowsOrShrinks)
{
    auto* block = static_cast<unsigned char*>(vok_serv_calloc(1000, 8, 4096, nullptr));
    ASSERT_EQ(vok_serv_check_ptr(block, "TEST"), 0);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 4096, 0u);
    EXPECT_TRUE(std::all_of(block, block + 8000, [](int byte) { return byte == 0; }));
    for (int i = 0; i < 8000; ++i) block[i] = static_cast<unsigned char>(i % 251);
    for (const size_t bytes : {size_t(5) << 20, size_t(100)}) {
        block = static_cast<unsigned char*>(vok_serv_realloc(block, bytes));
        ASSERT_TRUE(block);
        for (int i = 0; i < 100; ++i) ASSERT_EQ(block[i], i);
    }

    // What can't be moved stays where it is.
    vok_core_test_fail_allocations_after(0);
    EXPECT_FALSE(vok_serv_realloc(block, 200));
    vok_core_test_fail_allocations_after(-1);
    EXPECT_EQ(block[99], 99);
    vok_serv_free(block);

    void* const impossible = vok_serv_calloc(SIZE_MAX / 4, 8, 64, nullptr);
    EXPECT_NE(vok_serv_check_ptr(impossible, "TEST"), 0);
    void* const fresh = vok_serv_realloc(nullptr, 10);
    EXPECT_TRUE(fresh);
    vok_serv_free(fresh);
}

TEST(Letters, AreTheSameInEitherCase)
{
    EXPECT_EQ(vok_serv_lsame("u", "U"), 1);
    EXPECT_EQ(vok_serv_lsame("N", "Not"), 1);
    EXPECT_EQ(vok_serv_lsame("U", "L"), 0);
}

// 23 items in three shares: 8, 8 and 7, or between multiples of 5 two units, two units and what is left.
TEST(Shares, CoverAllItemsInOrder)
{
    const struct {
        int64_t unit, first[3], length[3];
    } cases[] = {{1, {0, 8, 16}, {8, 8, 7}}, {5, {0, 10, 20}, {10, 10, 3}}};
    const int64_t parts = 3, n = 23;
    for (const auto& [unit, first, lengths] : cases)
        for (int64_t i = 0; i < parts; ++i) {
            int64_t length = -1;
            EXPECT_EQ(vok_serv_divbythreadsnb(&i, &parts, &n, &unit, &length), first[i]);
            EXPECT_EQ(length, lengths[i]);
            if (unit > 1) continue;
            EXPECT_EQ(vok_serv_divbythreads(&i, &parts, &n, &length), first[i]);
            EXPECT_EQ(length, lengths[i]);
        }
}

}  // namespace
}  // namespace vok::test
