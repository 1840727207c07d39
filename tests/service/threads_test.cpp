// The thread count service, and the rules that cut work for so many threads.
#include <vok/service.h>

#include <thread>

#include "common/split.hpp"
#include "layer/service/testing.h"
#include "support.hpp"

namespace vok::test {
namespace {

// Sets an invented machine or a thread cap and reads back what the thread count service makes of
// it, then checks the two rules that cut work into slices. The topology set by a test hook is
// shared by the process, so each test that depends on it sets its own first.
TEST(Topology, CountsWholeCoresOfEachNode)
{
    // Each node counts whole cores, at least one. 16 cores on 3 nodes give 16 / 3 = 5 per node and
    // 15 threads, with one core unused. 2 cores on 4 nodes give 1 per node and so 4 threads.
    struct {
        i32 nodes, cores, logical;                 // what the system has
        i32 max_threads, ncpus, ncorespercpu, ht;  // what the service makes of it
    } const machines[] = {
        {2, 32, 64, 32, 2, 16, 1}, {3, 16, 16, 15, 3, 5, 0}, {4, 2, 2, 4, 4, 1, 0},  // nodes without processors
    };
    for (const auto& machine : machines) {
        vok_thread_test_set_topology(machine.nodes, machine.cores, machine.logical);
        EXPECT_EQ(vok_serv_get_max_threads(), machine.max_threads);
        EXPECT_EQ(vok_serv_get_ncpus(), machine.ncpus);
        EXPECT_EQ(vok_serv_get_ncorespercpu(), machine.ncorespercpu);
        EXPECT_EQ(vok_serv_get_ht(), machine.ht);
        EXPECT_EQ(vok_serv_get_nlogicalcores(), machine.logical);
    }
}

TEST(ThreadCap, BelongsToTheThreadThatSetIt)
{
    vok_thread_test_set_topology(1, 6, 6);
    // The answer is the cap that was in force before, with 0 for none.
    EXPECT_EQ(vok_serv_set_num_threads_local(4), 0);
    EXPECT_EQ(vok_serv_get_max_threads(), 4);
    std::thread([] { EXPECT_EQ(vok_serv_get_max_threads(), 6); }).join();
    // Setting -1 takes the cap away: the answer is the old cap of 4, and the maximum is again the
    // 6 of the machine.
    EXPECT_EQ(vok_serv_vok_set_num_threads_local(-1), 4);
    EXPECT_EQ(vok_serv_get_max_threads(), 6);
    EXPECT_EQ(vok_serv_set_num_threads_local(0), -1);
    vok_serv_set_num_threads(2);
    EXPECT_EQ(vok_serv_vok_get_max_threads(), 6);
}

TEST(ThreadCount, SettingsThatBelongToTheSchedulerChangeNothing)
{
    vok_serv_set_dynamic(0);
    EXPECT_EQ(vok_serv_get_dynamic(), 1);
    vok_serv_set_num_stripes(3);
    EXPECT_EQ(vok_serv_get_num_stripes(), 1);
    EXPECT_EQ(vok_serv_domain_set_num_threads(3, 0), 1);
    EXPECT_EQ(vok_serv_domain_get_max_threads(0), 1);
    EXPECT_EQ(vok_serv_omp_in_parallel(), 0);
    EXPECT_EQ(vok_serv_get_thread_layer(), 4);
}

TEST(Slices, CoverEverythingOnceInOrder)
{
    for (const auto rule : {slice_even, slice_ceil})
        for (const i64 n : {0, 1, 7, 100, 1001})
            for (const i64 pieces : {1, 3, 8, 64}) {
                // The sum of the sizes so far, which is where the next slice must start. An empty
                // slice may start anywhere, as when one item is cut into 64 pieces.
                i64 next = 0;
                for (i64 piece = 0; piece < pieces; ++piece) {
                    const Slice s = rule(n, pieces, piece);
                    ASSERT_GE(s.size, 0);
                    ASSERT_TRUE(s.size == 0 || s.first == next);
                    next += s.size;
                }
                ASSERT_EQ(next, n);
            }
}

}  // namespace
}  // namespace vok::test
