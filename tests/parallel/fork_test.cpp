// Children that are forked while the library's threads are there. They don't have those threads, nor what these held.
#include <vok/core_service.h>
#include <vok/transforms.h>

#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/parallel_for.h>
#include <oneapi/tbb/task_arena.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <future>
#include <thread>

#include "layer/blas/threaded.hpp"
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

// Where other threads were at work, locks of the sanitizer's allocator may stay closed in a child.
#ifdef __SANITIZE_ADDRESS__
#    define SKIP_IF_SANITIZED() GTEST_SKIP()
#else
#    define SKIP_IF_SANITIZED() (void)0
#endif

// What this thread does each time before it asks the C library for memory or for a key.
using Action = void (*)();
static constinit thread_local Action before_request = nullptr;

#ifndef __SANITIZE_ADDRESS__
static void notice_request()
{
    const Action act = std::exchange(before_request, nullptr);
    if (act) act();
    before_request = act;
}

extern "C" void* __libc_malloc(size_t bytes);
extern "C" void* malloc(size_t bytes)
{
    notice_request();
    return __libc_malloc(bytes);
}

extern "C" int __pthread_key_create(pthread_key_t* key, void (*destroy)(void*));
extern "C" int pthread_key_create(pthread_key_t* key, void (*destroy)(void*)) noexcept
{
    notice_request();
    return __pthread_key_create(key, destroy);
}
#endif

namespace vok::test {
namespace {

constexpr i64 n = 300;

bool multiplies()
{
    std::vector<double> a(n * n, 1), c(n * n);
    threaded::gemm('N', 'N', n, n, n, 1.0, a.data(), n, a.data(), n, 0.0, c.data(), n);
    return c == std::vector<double>(n * n, n);
}

bool factors()
{
    std::vector<double> a(n * n, 1);
    std::vector<i64> pivots(n);
    for (i64 i = 0; i < n; ++i) a[size_t(i * (n + 1))] = n;
    i64 info = -1;
    threaded::getrf(n, n, a.data(), n, pivots.data(), &info);
    return info == 0 && pivots[n - 1] == n;
}

bool reduces_band()
{
    constexpr i64 kd = 8;
    std::vector<double> ab(2 * kd * n, 0), d(n), e(n), work(1);
    for (i64 j = 0; j < n; ++j) ab[size_t(2 * kd * j)] = double(j);
    i64 info = -1;
    vok_serv_cbwr_set(VOK_CBWR_STRICT);
    threaded::sbrdbn('L', n, kd, ab.data(), 2 * kd, d.data(), e.data(), work.data(), 1, &info);
    vok_serv_cbwr_set(0);
    return info == 0 && d[n - 1] == n - 1;
}

bool transforms()
{
    const i64 lengths[] = {64, 64, 8};
    std::vector<vok_complex16> x(64 * 64 * 8, 1);
    vok_dft_descriptor* const cube = vok_dft_create_descriptor(3, lengths, 0, VOK_DFT_IN_PLACE, vok_dft_bless_node_thr);
    const bool done =
        vok_dft_commit_node_d_c2c_md_omp(cube->node) == 0 && vok_dft_compute_forward_z_par(cube, x.data(), 0) == 0;
    vok_dft_free_descriptor(cube);
    return done && x[0] == vok_complex16(double(x.size()));
}

const std::pair<const char*, bool (*)()> calls[] = {
    {"a product", multiplies}, {"a factorization", factors}, {"a band", reduces_band}, {"a transform", transforms}};

// The status of a child that runs this; one that hangs is ended by a signal.
int status_of_child(const std::function<bool()>& succeeds)
{
    const pid_t child = fork();
    if (child == 0) {
        alarm(20);
        _exit(succeeds() ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    return status;
}

bool has_workers()
{
    const std::filesystem::directory_iterator threads("/proc/self/task");
    return std::distance(begin(threads), end(threads)) > 1;
}

// In a process of its own, as a process makes its first calls only once. One thread makes them, and forks a child at
// each point where others may wait for it.
TEST(Fork, ChildrenEndThatAreForkedDuringAFirstCall)
{
    SKIP_IF_SANITIZED();
    static const auto* call = calls;
    static bool good = true;
    const auto all_end = [] {
        alarm(100);  // it has hundreds of children
        std::thread([] {
            before_request = [] {
                if (!good || status_of_child(call->second) == 0) return;
                std::printf("%s doesn't end\n", call->first);
                good = false;
            };
            vok_serv_get_max_threads();
            const ThreadCap cap(1);  // no scheduler: it asks for memory, too
            for (; good && call != std::end(calls); ++call) good = call->second() && good;
            before_request = nullptr;
        }).join();
        std::fflush(stdout);
        return good;
    };
    EXPECT_EQ(status_of_child(all_end), 0);
}

// Still nothing has started the scheduler yet.
TEST(Fork, AChildHasAllThreadsWhenNoneWereThereBefore)
{
    vok_thread_test_set_topology(1, 8, 8);
    const tbb::global_control threads(tbb::global_control::max_allowed_parallelism, 8);
    EXPECT_EQ(status_of_child([] { return tbb::task_arena(8).execute(multiplies) && has_workers(); }), 0);
}

// All calls, in children of this process and in theirs.
void expect_children_to_leave_the_scheduler_alone()
{
    for (const auto& [name, call] : calls) {
        // A thread that comes to the scheduler gets a number there.
        const auto alone = [call = call] {
            bool good = false;
            std::thread([&] {
                good = call() && tbb::this_task_arena::current_thread_index() == tbb::task_arena::not_initialized;
            }).join();
            return good;
        };
        EXPECT_EQ(status_of_child(alone), 0) << name;
        EXPECT_EQ(status_of_child([&] { return status_of_child(alone) == 0; }), 0) << name << " of a grandchild";
    }
}

// Still without a call of the library in this process.
TEST(Fork, ChildrenLeaveTheSchedulerAloneWhenAnotherThreadOfTheProgramUsesIt)
{
    SKIP_IF_SANITIZED();
    vok_thread_test_set_topology(1, 8, 8);
    std::promise<void> started, enough;
    std::jthread other([&] {
        tbb::parallel_for(0, 100, [](int) {});
        started.set_value();
        enough.get_future().wait();
    });
    started.get_future().wait();
    expect_children_to_leave_the_scheduler_alone();
    enough.set_value();
}

TEST(Fork, LaterChildrenLeaveTheSchedulerAlone)
{
    SKIP_IF_SANITIZED();
    vok_thread_test_set_topology(1, 8, 8);
    EXPECT_TRUE(multiplies());
    expect_children_to_leave_the_scheduler_alone();
}

TEST(Fork, ChildrenOfABusyProgramEnd)
{
    SKIP_IF_SANITIZED();
    for (const auto& [name, call] : calls) {
        std::atomic<bool> enough = false;
        std::vector<std::jthread> others;
        for (int i = 0; i < 3; ++i)
            others.emplace_back([&, call = call] {
                while (!enough) call();
            });
        for (int i = 0; i < 10; ++i) EXPECT_EQ(status_of_child(call), 0) << name;
        enough = true;
    }
}

}  // namespace
}  // namespace vok::test
