// The solver's thread answers, panel counters, sort and job queue.
#include <vok/solver_services.h>

#include <functional>
#include <numeric>
#include <span>

#include "core/solver/sort_index.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Calls the small services behind the exported solver interface and compares what they write with
// values worked out by hand. The plain answers and the two sorts are checked by direct calls, with
// spare words beside the outputs that must keep their old contents. The job queue goes through a
// fixture which sets up a poster and its records, then posts and takes jobs through short helpers.
// Those tests depend on the order of calls, since each post moves the head and each successful
// take moves the tail.
TEST(SolverServices, AnswerForTheCallingThread)
{
    const ThreadCap cap(3);
    i64 wide = -1;
    i32 narrow[2] = {-1, -1};
    vok_pds_pds_get_num_threads(&wide);
    vok_pds_lp64_pds_get_num_threads(narrow);
    EXPECT_EQ(std::tuple(wide, narrow[0], narrow[1]), std::tuple(3, 3, -1));
    vok_cpds_cpds_get_num_threads(&wide);
    vok_pds_lp64_pds_get_omp_num_threads(narrow);
    EXPECT_EQ(std::tuple(wide, narrow[0], narrow[1]), std::tuple(1, 1, -1));
    EXPECT_EQ(vok_pds_get_dynamic_vavoviv(), 1);
    EXPECT_EQ(vok_pds_lp64_vavoviv_max_threads(), 1);

    i64 words[3] = {-1, -1, -1};
    vok_pds_lp64_pds_get_active_numas(nullptr, narrow, words, words + 1, words + 2);
    EXPECT_EQ(std::tuple(narrow[0], words[0], words[1], words[2]), std::tuple(-1, 0, 0, 0));
}

TEST(SolverServices, PanelCountersStepForTwoSelectors)
{
    // The first call hands out the counter and then raises it, so 5 gives panel 5 and counter 6.
    // The second hands it out and lowers it, so 0 gives panel 0 and counter -1. For the selectors
    // 2 and -1 both words stay as they were, which is why panel is still 9 in the second check.
    for (const uint32_t selector : {0u, 1u, 2u, uint32_t(-1)}) {
        const bool acts = selector == 0 || selector == 1;
        i64 panel = 9, counter = 5;
        vok_pds_lp64_sp_get_panel(&panel, &counter, selector);
        EXPECT_EQ(std::pair(panel, counter), (acts ? std::pair<i64, i64>(5, 6) : std::pair<i64, i64>(9, 5)));
        counter = 0;
        vok_pds_get_inv_panel(&panel, &counter, selector);
        EXPECT_EQ(std::pair(panel, counter), (acts ? std::pair<i64, i64>(0, -1) : std::pair<i64, i64>(9, 0)));
    }
}

TEST(SolverServices, SortsKeysOfEveryShape)
{
    std::mt19937 bits(1);
    const std::function<i64(i64, i64)> shapes[] = {
        [](i64 k, i64) { return k; },
        [](i64 k, i64) { return -k; },
        [](i64 k, i64 count) { return std::min(k, count - k); },  // the middle key is the largest again and again
        [&](i64, i64) { return i64(bits() % 3); },
        [&](i64, i64) { return i64(i32(bits())); },
    };
    for (const auto& key : shapes)
        for (const i64 count : {-1, 0, 1, 2, 9, 10, 11, 1000, 300000}) {
            // Two keys more than count are stored, and they must stay in place. For count -1 this
            // leaves a single key that the sort may not touch.
            std::vector<i64> expected(size_t(count + 2));
            for (i64 k = 0; k < count + 2; ++k) expected[size_t(k)] = key(k, count);
            std::vector<i64> wide = expected;
            // Every shape yields keys that fit 32 bits, so the narrow copy loses nothing and can
            // be held against the same expected order.
            std::vector<i32> narrow(wide.begin(), wide.end());
            std::sort(expected.begin(), expected.begin() + std::max<i64>(count, 0));
            vok_pds_qsort_index(wide.data(), count);
            vok_pds_lp64_qsort_index(narrow.data(), i32(count));
            ASSERT_EQ(wide, expected);
            ASSERT_TRUE(std::ranges::equal(narrow, expected));
        }
}

TEST(SolverServices, SortsItemsByTheirKeys)
{
    for (const i64 count : {9, 10, 30'000}) {
        std::vector<i64> items(count);
        std::iota(items.begin(), items.end(), 0);
        const std::vector<i64> all = items;
        // Halving makes ties: for count 10 the keys are 0 0 1 1 2 2 2 1 1 0. Items with equal keys
        // may come out in any order, so the test looks at the order of the keys and then,
        // separately, that no item was lost or doubled.
        const auto key = [&](i64 k) { return std::min(k, count - k) / 2; };
        solver::sort_by_key(items.data(), count, key);
        EXPECT_TRUE(std::ranges::is_sorted(items, {}, key));
        std::ranges::sort(items);
        EXPECT_EQ(items, all);
    }
}

struct JobQueue : testing::Test {
    static constexpr i32 capacity = 10;
    i32 side_words[3] = {7, 7, 7};
    vok_pds_lp64_job_poster poster{-1, -1, -1, -1, -1, -1, side_words};
    // One record more than the queue may use. It keeps its 7s, which shows that nothing is written
    // past the capacity.
    std::vector<vok_pds_job_record> records{capacity + 1, vok_pds_job_record{{7}, 7, 7, 7}};

    JobQueue()
    {
        vok_pds_lp64_initialize_job_poster(&poster, capacity, 2, 42);
        vok_pds_lp64_sp_initialize_gemm_works(records.data(), capacity);
    }

    i32 post(bool force)
    {
        // The word 100 + head ties a record to the slot it was posted in. The state is passed as
        // taken on purpose: the queue has to set its own state in the stored copy.
        const vok_pds_job_record job{{1, 2, 3}, 100 + poster.head, 5, VOK_PDS_JOB_TAKEN};
        i32 slot = 99;
        vok_pds_lp64_post_work(&poster, &job, records.data(), &slot, force);
        return slot;
    }

    i32 take(i32 slot)
    {
        vok_pds_lp64_get_work(&poster, records.data(), &slot);
        return slot;
    }

    i32 take_any()
    {
        i32 slot = 99;
        vok_pds_lp64_get_any_work(&poster, records.data(), &slot);
        return slot;
    }
};

TEST_F(JobQueue, KeepsItsLastSlotsForForcedPosts)
{
    for (i32 slot = 0; slot < 7; ++slot) EXPECT_EQ(post(false), slot);
    EXPECT_EQ(poster.state, VOK_PDS_QUEUE_OPEN);
    for (i32 slot = 7; slot < capacity; ++slot) {
        // A refused post does not move the head, so the forced post that follows gets this very
        // slot. Slots 7 and 8 answer -1, and slot 9, the last one, answers -2.
        EXPECT_EQ(post(false), slot < 9 ? -1 : -2);
        EXPECT_EQ(poster.state, slot < 9 ? VOK_PDS_QUEUE_SOFT_LIMIT : VOK_PDS_QUEUE_HARD_LIMIT);
        EXPECT_EQ(post(true), slot);
    }
    EXPECT_EQ(post(true), -2);
    EXPECT_EQ(records[capacity].aux_word, 7);
    const vok_pds_job_record& job = records[8];
    EXPECT_EQ(std::tuple(job.payload[2], job.aux_word, job.marker, job.state), std::tuple(3, 108, 5, 1));
}

TEST_F(JobQueue, HandsOutEachJobOnceUntilItIsDrained)
{
    EXPECT_EQ(take_any(), -1);
    for (i32 slot = 0; slot < 4; ++slot) post(false);
    EXPECT_EQ(take_any(), 0);
    // Already taken, not yet posted, and outside the array on both sides. None of these refusals
    // moves the tail.
    for (const i32 slot : {0, 4, -1, capacity}) EXPECT_EQ(take(slot), -1);
    EXPECT_EQ(take(2), 2);
    EXPECT_EQ(take_any(), -1);  // the tail counts takes, and now stands on the job that was taken out of turn
    EXPECT_EQ(poster.tail, 2);

    // Set again so that the 0 expected below can only come from the drain.
    side_words[1] = 7;
    // Jobs 1 and 3 have not been taken at this point. The drain clears them too and starts again
    // at slot 0, but keeps the user word.
    vok_pds_lp64_notify_queue_drain(nullptr, &poster, records.data());
    EXPECT_EQ(std::tuple(poster.head, poster.tail, poster.user_word, poster.state), std::tuple(0, 0, 42, 1));
    EXPECT_EQ(std::tuple(side_words[0], side_words[1], side_words[2]), std::tuple(0, 0, 7));
    for (const vok_pds_job_record& job : std::span(records).first(capacity))
        EXPECT_EQ(std::tuple(job.payload[0], job.aux_word, job.marker, job.state), std::tuple(0, 0, 0x4F4F, 0));
    EXPECT_EQ(post(false), 0);
}

}  // namespace
}  // namespace vok::test
