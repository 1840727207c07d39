// The runner's promises, with the threads at work counted: in its own regions, and in the library's routines.
#include "layer/parallel/runner.hpp"

#include <vok/core_blas.h>
#include <vok/core_lapack.h>
#include <vok/lapack_batch.h>
#include <vok/threaders.h>

#include <dlfcn.h>
#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/parallel_for.h>
#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>

#include <atomic>
#include <cfenv>
#include <fstream>
#include <functional>
#include <optional>
#include <thread>

#include "core/testing.h"
#include "layer/blas/threaded.hpp"
#include "layer/lapack/threaded.hpp"
#include "layer/parallel/chains.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/wait.hpp"
#include "layer/service/testing.h"
#include "support.hpp"

namespace vok::test {
namespace {

// Read by the operator new at the end of this file, which then throws in place of giving memory.
// The flag belongs to one thread, so a test that sets it leaves the allocations of the scheduler's
// workers alone.
thread_local bool allocations_fail = false;

void linger() { std::this_thread::sleep_for(std::chrono::microseconds(200)); }

// The most threads that were in visit() at the same time. Each stays long enough for all others to come.
struct Census {
    std::atomic<i64> present = 0, most = 0;

    void visit()
    {
        // The count includes this thread, so a visitor that is alone records 1. When the exchange
        // fails, it loads the present value of most into seen, and the loop ends as soon as
        // another thread has recorded as many or more. So most never falls.
        const i64 count = ++present;
        for (i64 seen = most; seen < count && !most.compare_exchange_weak(seen, count);) {
        }
        linger();
        --present;
    }
};

// Filled by the two kernels at the end of this file. A test sets most back to zero right before
// the call that it measures.
Census in_kernels;

// Products with this factor keep their threads until another call reaches a kernel.
constexpr double lasting_factor = 0x1p-9;
// How many threads are held in a kernel with the lasting factor right now. They leave once may_end
// is true, which any other counted kernel sets.
std::atomic<i64> lasting_kernels = 0;
std::atomic<bool> may_end = false;

// Eight cores and as many threads, whatever this machine has.
class Runner : public testing::Test {
protected:
    Runner() { vok_thread_test_set_topology(1, 8, 8); }

    // Both numbers are needed: the control lets the scheduler have seven workers beside the caller
    // even on a smaller machine, and the arena has places for all eight.
    const tbb::global_control threads{tbb::global_control::max_allowed_parallelism, 8};
    tbb::task_arena machine{8};
};

TEST_F(Runner, RunsEachPieceOnceOnARunnerOfItsOwn)
{
    for (const i64 pieces : {-3, 0, 1, 5, 1000})
        machine.execute([&] {
            // A count of zero or less must run nothing, so the vector of runs is then empty. The
            // other vector has one entry for each runner that the region may have, and at() throws
            // for a runner number beyond it.
            std::vector<std::atomic<int>> runs(size_t(std::max<i64>(pieces, 0))), busy(size_t(runners_for(pieces)));
            const auto body = [&](i64 piece, i64 runner) {
                // The old value is zero only if no other piece is running under the same number.
                // Callers rely on this when they give each runner its own scratch memory.
                EXPECT_EQ(busy.at(size_t(runner))++, 0);
                ++runs[size_t(piece)];
                --busy[size_t(runner)];
            };
            run_parallel(pieces, body);
            run_in_order(pieces, 3, body);
            // One run comes from run_parallel and one from run_in_order, hence two.
            for (const auto& count : runs) ASSERT_EQ(count, 2);
        });
}

// A thread that waits for its inner region must not pick up another outer piece meanwhile: that piece
// would find the cap, or the lock, of the one that waits.
TEST_F(Runner, KeepsOtherWorkOutOfAWaitingThread)
{
    // Each thread sees its own flag, also within the lambda. It is set for as long as the thread
    // is in an outer piece, including the wait for the inner region, so a piece that finds it set
    // has begun on top of a waiting one.
    thread_local bool inside = false;
    std::atomic<int> intrusions = 0;
    run_parallel(200, [&](i64) {
        if (inside) ++intrusions;
        inside = true;
        run_parallel(16, [](i64) { std::this_thread::sleep_for(std::chrono::microseconds(20)); });
        inside = false;
    });
    EXPECT_EQ(intrusions, 0);
}

TEST_F(Runner, PiecesInOrderMayWaitForEarlierOnes)
{
    // Piece 5 waits until exactly five pieces are done. In an arena of one thread, a piece handed
    // out before its predecessor would therefore wait forever, so this hangs if the order is
    // broken.
    for (const int arena : {1, 2, 8}) {
        std::atomic<i64> done = 0;
        tbb::task_arena(arena).execute([&] {
            run_in_order(100, 8, [&](i64 piece) {
                wait_until([&] { return done == piece; });
                ++done;
            });
        });
        EXPECT_EQ(done, 100);
    }
}

TEST_F(Runner, AStepOfAChainBeginsWhenTheOneBeforeIsDone)
{
    constexpr i64 count = 3, steps = 6;
    // The six steps have 1, 2, 3, 4, 1 and 2 pieces, so a chain has to cope with steps that grow
    // and with steps that shrink.
    const auto pieces = [](i64 step) { return 1 + step % 4; };
    for (const bool memory : {true, false})
        for (const int arena : {1, 2, 8}) {
            std::atomic<int> done[count][steps] = {};  // a bit for each piece
            // Step 2 has three pieces, which add 1, 2 and 4, so it is whole at 7.
            const auto whole = [&](i64 step) { return (1 << pieces(step)) - 1; };
            const auto body = [&](i64 chain, i64 step, i64 piece) {
                EXPECT_TRUE(step == 0 || done[chain][step - 1] == whole(step - 1));
                // In chain 1, for example, piece 1 comes late in each step that has one. A next
                // step that began too early would find that bit missing.
                if (piece == chain) linger();
                done[chain][step] += 1 << piece;
            };
            // The second round makes the core's allocations fail from the start, and the chains
            // must still run whole and in order. The setting is put back before the results are
            // checked.
            vok_core_test_fail_allocations_after(memory ? -1 : 0);
            tbb::task_arena(arena).execute([&] { run_chains({count, steps, pieces, body}, 8); });
            vok_core_test_fail_allocations_after(-1);
            for (const auto& chain : done)
                for (i64 step = 0; step < steps; ++step) EXPECT_EQ(chain[step], whole(step));
        }
}

TEST_F(Runner, NestedRegionsShareTheCap)
{
    for (const i32 cap : {1, 2, 3})
        machine.execute([&] {
            const ThreadCap capped(cap);
            Census census;
            std::atomic<int> left = 40;
            // The runners share 40 turns, and each turn is taken by one of them. A turn asks for
            // more runners and then opens regions of three by three pieces, so three levels
            // compete for the same few threads.
            run_on_demand(8, [&](Reserve& reserve, i64) {
                while (left-- > 0) {
                    reserve.call(8);
                    run_parallel(3, [&](i64) {
                        // This also runs on threads that joined the region, so the cap has to
                        // travel with the work and not stay with the thread that set it.
                        EXPECT_EQ(vok_serv_get_max_threads(), cap);
                        run_parallel(3, [&](i64) { census.visit(); });
                    });
                }
            });
            // Equality checks both sides: more threads would break the cap, and fewer would mean
            // that nested regions leave allowed threads idle.
            EXPECT_EQ(census.most, cap);
        });
}

TEST_F(Runner, APieceOfACallMaySetASmallerCap)
{
    machine.execute([&] {
        const ThreadCap capped(6);
        Census census;
        // Only piece 0 lowers the cap, while the other pieces keep up to five more threads of the
        // outer region near. None of those may slip into the inner regions beyond the two allowed.
        // One alone is fine too, as a helper may be late.
        run_parallel(20, [&](i64 piece) {
            if (piece > 0) return linger();
            const ThreadCap smaller(2);
            for (int i = 0; i < 20; ++i) run_parallel(4, [&](i64) { run_parallel(4, [&](i64) { census.visit(); }); });
        });
        EXPECT_LE(census.most, 2);
    });
}

// Another thread's call, which leaves one thread of the arena to others. It ends when one of them reaches a kernel.
class OtherCall {
public:
    // The thread starts while the members are made, before this body runs. Waiting for all seven
    // to sit in a kernel makes sure that a test begins with exactly one free place in the arena of
    // eight.
    explicit OtherCall(tbb::task_arena& arena) : arena_(arena)
    {
        wait_until([] { return lasting_kernels == threads; });
    }
    // Without this the join that follows would hang if no other kernel had run. The counters are
    // global, so only one such object may exist at a time.
    ~OtherCall() { may_end = true; }

private:
    static constexpr i64 threads = 7, n = 500;

    void multiply() const
    {
        const ThreadCap cap(threads);
        std::vector<double> a(n * n), c(n * n);
        threaded::gemm('N', 'N', n, n, n, lasting_factor, a.data(), n, a.data(), n, 0.0, c.data(), n);
    }

    tbb::task_arena& arena_;
    // Declared last on purpose of order: the thread uses the arena as soon as it starts, and it is
    // joined before the other members go. The flag is cleared before the product begins, as an
    // earlier call has left it true.
    const std::jthread caller_{[this] {
        may_end = false;
        arena_.execute([this] { multiply(); });
    }};
};

// Calls that last some milliseconds on one thread. Each overwrites the matrix that it gets.
class LongCalls {
public:
    static constexpr i64 n = 1000;

    // Stepping by n + 1 walks down the diagonal of a matrix stored by columns. The large values
    // there serve the solves and factorizations, which divide by diagonal elements or take their
    // roots.
    LongCalls()
    {
        for (i64 i = 0; i < n; ++i) a[size_t(i * (n + 1))] = n;
    }

    std::vector<double> a = random_values<double>(n * n);
    // The lambdas read the members below only when they are called, so it does no harm that those
    // are made later. They hold a pointer to this object, and they share its pivots, work space
    // and status, so run one call at a time and don't copy the object.
    const std::pair<const char*, std::function<void(double*)>> all[7] = {
        {"gemm", [&](double* c) { threaded::gemm('N', 'N', n, n, n, 1.0, x_, n, x_, n, 0.0, c, n); }},
        {"syrk", [&](double* c) { threaded::syrk('L', 'N', n, n, 1.0, x_, n, 0.0, c, n); }},
        {"trsm", [&](double* c) { threaded::trsm('L', 'L', 'N', 'N', n, n, 1.0, x_, n, c, n); }},
        {"getrf", [&](double* c) { threaded::getrf(n, n, c, n, pivots_.data(), &info_); }},
        {"potrf", [&](double* c) { threaded::potrf('L', n, c, n, &info_); }},
        {"geqrf", [&](double* c) { threaded::geqrf(n, n, c, n, tau_.data(), work_.data(), n * n, &info_); }},
        {"ormqr", [&](double* c) {
             // The geqrf call writes the same vector. Filling it here makes the result independent
             // of which call came before.
             std::fill(tau_.begin(), tau_.end(), 1e-6);
             threaded::ormqr('L', 'N', n, n, n, x_, n, tau_.data(), c, n, work_.data(), n * n, &info_);
         }}};

private:
    const double* const x_ = a.data();
    std::vector<double> tau_ = std::vector<double>(n), work_ = std::vector<double>(n * n);
    std::vector<i64> pivots_ = std::vector<i64>(n);
    i64 info_ = 0;
};

TEST_F(Runner, RoutinesKeepToTheCap)
{
    const LongCalls calls;
    for (const bool alone : {true, false})
        for (const auto& [name, call] : calls.all) {
            std::optional<OtherCall> other;
            // A new one for each routine, since the first kernel that the routine reaches ends it.
            // Its seven threads aren't counted themselves, because the lasting branch returns
            // before the census.
            if (!alone) other.emplace(machine);
            auto c = calls.a;
            in_kernels.most = 0;
            machine.execute([&] {
                const ThreadCap capped(2);
                call(c.data());
            });
            // Zero would mean that the routine never came to a counted kernel, and then the test
            // would prove nothing.
            EXPECT_TRUE(in_kernels.most == 1 || in_kernels.most == 2) << name << ": " << in_kernels.most;
        }
}

TEST_F(Runner, ALongCallIsJoinedByTheThreadsOfOneThatEndsBeforeIt)
{
    const LongCalls calls;
    for (const auto& [name, call] : calls.all) {
        auto alone = calls.a, joined = calls.a;
        // The reference is made while nobody else is in the arena. The second run begins with one
        // free place, and its first kernel lets the other seven go, so a census above 1 means that
        // some of them came over while it was running.
        machine.execute([&] { call(alone.data()); });
        const OtherCall other(machine);
        in_kernels.most = 0;
        machine.execute([&] { call(joined.data()); });
        EXPECT_GT(in_kernels.most, 1) << name;
        // The work may be divided differently in the two runs, so rounding may differ and the
        // comparison allows for it.
        expect_near(joined, alone, 1e-9);
    }
}

// Eight threads are busy with one call when another begins.
TEST_F(Runner, ACallCountsOnItsPartOfTheMachineAndALongOneOnAll)
{
    constexpr double short_call = 1e6, long_call = 30e6;
    const struct {
        double first, second;
        // The first four cases fit a share of eight threads by cost. Equal calls get 8 / 2 = 4,
        // one that is nine times longer gets 7 of 7.2, and a share below one still gives one
        // thread. The last case is a long call, which counts on all eight although its share would
        // be tiny.
        i64 threads;
        bool complete;
    } cases[] = {{short_call, short_call / 20, 1, true},
                 {short_call, short_call, 4, false},
                 {short_call, short_call * 9, 7, true},
                 {long_call * 100, short_call, 1, true},
                 {long_call * 100, long_call, 8, false}};
    for (const auto& [first, second, threads, complete] : cases)
        machine.execute([&] {
            // Both live until the end of the lambda, and the first must still be there when the
            // second is made, or there would be nothing to share with.
            const Crew before(8, first), crew(8, second);
            EXPECT_EQ(before.threads(), 8);
            EXPECT_EQ(crew.threads(), threads) << second << " beside " << first;
            EXPECT_EQ(crew.complete(), complete) << second << " beside " << first;
        });
}

TEST_F(Runner, TwoArenasGetHalfOfTheMachineEach)
{
    tbb::task_arena first(4), second(4);
    first.execute([&] {
        // This crew stays until the other thread is joined, so both arenas are in use at once.
        // Each asks for eight and gets the four places of its own arena.
        const Crew one(8, 1e6);
        EXPECT_EQ(one.threads(), 4);
        std::thread([&] {
            second.execute([] {
                const Crew other(8, 1e6);
                EXPECT_EQ(other.threads(), 4);
                Census census;
                // On a crowded machine the last of them may be late.
                for (int turn = 0; turn < 50 && census.most < 4; ++turn)
                    run_parallel(2000, [&](i64) { census.visit(); });
                EXPECT_EQ(census.most, 4);
            });
        }).join();
    });
}

TEST_F(Runner, ShortCallsWakeNoWorkersUnlessTheyAddUp)
{
    machine.execute([] {
        // The pause keeps a call from following closely on the one before, so it is judged by its
        // own cost: a millisecond is worth eight threads, a tenth of it is not.
        const auto after_pause = [](double nanoseconds) {
            linger();
            return Crew(8, nanoseconds, Crew::InARow{}).threads();
        };
        EXPECT_EQ(after_pause(1e6), 8);
        for (int call = 0; call < 5; ++call) EXPECT_EQ(after_pause(1e5), 1);
        i64 threads = 1;
        // Without pauses the same short calls add up, and at some point in the thousand the
        // workers are worth waking. The maximum is taken because the early calls still run alone.
        for (int call = 0; call < 1000; ++call) threads = std::max(threads, Crew(8, 1e5, Crew::InARow{}).threads());
        EXPECT_EQ(threads, 8);
        vok_serv_cbwr_set(VOK_CBWR_STRICT);
        // In strict mode even a short call after a pause gets all eight, so that the number of
        // threads can't depend on the timing of earlier calls.
        EXPECT_EQ(after_pause(1e5), 8);
        vok_serv_cbwr_set(0);
    });
}

TEST_F(Runner, InStrictModeNeitherTheArenaNorOtherCallsChangeABit)
{
    constexpr i64 n = 431;
    auto a = random_values<double>(n * n);
    for (i64 i = 0; i < n; ++i) a[size_t(i * (n + 1))] = n;
    const double* const x = a.data() + 1;
    const std::pair<const char*, std::function<void(double*)>> calls[] = {
        {"gemm", [&](double* c) { threaded::gemm('T', 'N', 21, 30, n * 10, 1.0, x, n * 10, x, n * 10, 1.0, c, n); }},
        {"gemv", [&](double* c) { threaded::gemv('N', n, n, 1.0, a.data(), n, x, 1, 1.0, c, 1); }},
        {"trsm", [&](double* c) { threaded::trsm('R', 'U', 'N', 'N', n, n, 0.3, a.data(), n, c, n); }},
        {"trmm", [&](double* c) { threaded::trmm('L', 'L', 'T', 'N', n, n, 0.3, a.data(), n, c, n); }}};
    const ThreadCap cap(8);
    vok_serv_cbwr_set(VOK_CBWR_STRICT);
    for (const auto& [name, call] : calls) {
        // The cap stays at eight while the arena has eight, three or one places, so only the
        // threads that really come differ. The comparisons are exact, since a single different bit
        // breaks the promise.
        const auto result = [&](int arena) {
            auto c = a;
            tbb::task_arena(arena).execute([&] { call(c.data()); });
            return c;
        };
        const auto alone = result(8);
        EXPECT_TRUE(alone == result(3) && alone == result(1)) << name;
        const OtherCall other(machine);
        EXPECT_TRUE(alone == result(8)) << name;
    }
    vok_serv_cbwr_set(0);
}

// The scheduler lets a second thread into such an arena, under a number that the arena's size doesn't cover.
TEST_F(Runner, TwoThreadsMayShareAnArenaOfOne)
{
    tbb::task_arena arena(1);
    const auto call = [] {
        const vok_index_body check = [](i64, i64 thread, i64 threads, void*) {
            // Callers size their scratch memory by threads and index it by thread, so a number
            // equal to threads would already reach past the end. The pause makes the two callers
            // overlap.
            EXPECT_TRUE(thread >= 0 && thread < threads);
            linger();
        };
        vok_vsl_serv_threader_for(4, 0, nullptr, check);
        vok_df_serv_threader_for(4, 0, nullptr, check);
        const i64 n = 70, one = 1, size = n * n, count = 2;
        auto a = random_values<double>(count * size), b = random_values<double>(count * n);
        // Two systems of 70 equations, each with its own status. They start at -1, so one that is
        // skipped shows up.
        i64 info[count] = {-1, -1};
        vok_lapack_dgels_batch_strided("N", &n, &n, &one, a.data(), &n, &size, b.data(), &n, &n, &count, info, 0);
        EXPECT_TRUE(info[0] == 0 && info[1] == 0);
    };
    const auto caller = [&] {
        for (int round = 0; round < 20; ++round) arena.execute(call);
    };
    const std::jthread first(caller), second(caller);
}

TEST_F(Runner, EndsItsWorkInACancelledLoopAndRoundsAsTheCaller)
{
    std::atomic<int> downward = 0;
    tbb::task_group group;
    group.run_and_wait([&] {
        // Loops of the scheduler started inside a cancelled group would be cancelled with it and
        // drop pieces. The region has to run all 100 regardless, and each piece must see the
        // rounding mode that the caller set after the group began.
        group.cancel();
        std::fesetround(FE_DOWNWARD);
        run_parallel(100, [&](i64) {
            linger();
            downward += std::fegetround() == FE_DOWNWARD;
        });
        std::fesetround(FE_TONEAREST);
    });
    EXPECT_EQ(downward, 100);
}

// A region of so many runners has more lanes than fit in place.
TEST_F(Runner, NeedsNoMemory)
{
    const tbb::global_control many(tbb::global_control::max_allowed_parallelism, 40);
    tbb::task_arena(40).execute([] {
        std::atomic<i64> pieces = 0, calls = 0;
        // Only the calling thread is denied memory. The flag is cleared before the last checks, as
        // a failing check needs memory for its message.
        allocations_fail = true;
        EXPECT_NO_THROW(run_parallel(1000, [&](i64) { ++pieces; }));
        EXPECT_NO_THROW(run_on_demand(40, [&](Reserve& reserve, i64) {
            if (calls++ == 0) reserve.call(3);
        }));
        allocations_fail = false;
        EXPECT_EQ(pieces, 1000);
        EXPECT_GE(calls, 1);
    });
}

// The scheduler keeps what it is told to hand to a place in an arena until a thread comes there.
TEST_F(Runner, MemoryStaysLevelWhereThreadsAreMissing)
{
    const auto regions = [] {
        for (int i = 0; i < 10000; ++i) run_parallel(8, [](i64) {});
    };
    const auto callers = [&] {
        const std::jthread second(regions), third(regions);
        regions();
    };
    const auto loop = [] {
        tbb::parallel_for(0, 1000, [](int) {
            for (int i = 0; i < 10; ++i) run_parallel(8, [](i64) {});
        });
    };
    tbb::task_arena large(24), for_callers(8, 4);
    const auto in_turn = [&] {
        // The arena changes after every hundred regions: 0 to 99 go to the one with four places
        // kept for callers, 100 to 199 to the other, and so on.
        for (int i = 0; i < 10000; ++i)
            (i / 100 % 2 ? machine : for_callers).execute([] { run_parallel(8, [](i64) {}); });
    };
    const std::tuple<const char*, size_t, std::function<void()>> cases[] = {
        {"one caller", 2, regions},     {"three callers", 3, callers},
        {"out of a loop", 2, loop},     {"an arena larger than the machine", 8, [&] { large.execute(regions); }},
        {"arenas in turn", 8, in_turn},
    };
    const auto megabytes = [] {
        double pages = 0;
        // The second number in that file is the resident size in pages. Reading twice into the
        // same variable drops the first.
        std::ifstream("/proc/self/statm") >> pages >> pages;
        return pages * 4096 / 1e6;
    };
    for (const auto& [name, limit, calls] : cases) {
        // The smallest control in force counts, so a limit of 2 leaves one worker for arenas with
        // eight places. Those empty places are where undelivered tasks would pile up.
        const tbb::global_control limited(tbb::global_control::max_allowed_parallelism, limit);
        // The first round fills the pools and caches that are kept for good. Only what the second
        // round adds is measured.
        calls();
        const double before = megabytes();
        calls();
        EXPECT_LT(megabytes() - before, 2) << name;
    }
}

TEST_F(Runner, HandsExceptionsToTheCaller)
{
    // The pause keeps other pieces running when number 77 throws, so the region must let them
    // finish or stop and still hand over the exception with its type.
    const auto fail = [](i64 piece) {
        linger();
        if (piece == 77) throw std::bad_alloc();
    };
    EXPECT_THROW(run_parallel(100, fail), std::bad_alloc);
    EXPECT_THROW(run_in_order(100, 8, fail), std::bad_alloc);
}

}  // namespace
}  // namespace vok::test

[[gnu::noinline]] void* operator new(size_t size, std::align_val_t alignment)
{
    void* block = nullptr;
    // Plain and aligned requests both come through here, so the flag covers both. Memory from
    // posix_memalign is released with free, which is why all forms of delete below can be the
    // same.
    if (vok::test::allocations_fail || posix_memalign(&block, size_t(alignment), size) != 0) throw std::bad_alloc();
    return block;
}
[[gnu::noinline]] void* operator new(size_t size)
{
    return operator new(size, std::align_val_t(__STDCPP_DEFAULT_NEW_ALIGNMENT__));
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, std::align_val_t) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t, std::align_val_t) noexcept { std::free(block); }

// These stand between the layer and the core's kernels.
extern "C" void vok_blas_xdgemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                                const int64_t* k, const double* alpha, const double* a, const int64_t* lda,
                                const double* b, const int64_t* ldb, const double* beta, double* c, const int64_t* ldc)
{
    using namespace vok::test;
    // Looks for the next definition after this one; calling the function by its name would come
    // back here. The static keeps the lookup to the first call, also when several threads arrive
    // together.
    static const auto kernel = reinterpret_cast<decltype(&vok_blas_xdgemm)>(dlsym(RTLD_NEXT, "vok_blas_xdgemm"));
    // An exact comparison works because the factor is a power of two that the layer passes on
    // unchanged. Nothing is computed in this branch, so the product of such a call must not be
    // used.
    if (*alpha == lasting_factor) {
        ++lasting_kernels;
        vok::wait_until([] { return may_end.load(); });
        --lasting_kernels;
        return;
    }
    may_end = true;
    in_kernels.visit();
    kernel(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

extern "C" void vok_lapack_xdlarfb(const char* side, const char* trans, const char* direct, const char* storev,
                                   const int64_t* m, const int64_t* n, const int64_t* k, const double* v,
                                   const int64_t* ldv, const double* t, const int64_t* ldt, double* c,
                                   const int64_t* ldc, double* work, const int64_t* ldwork)
{
    // The QR routines apply their blocks of reflectors through this kernel, so it is counted like
    // the product, and it too releases threads that are held by a lasting call.
    static const auto kernel = reinterpret_cast<decltype(&vok_lapack_xdlarfb)>(dlsym(RTLD_NEXT, "vok_lapack_xdlarfb"));
    vok::test::may_end = true;
    vok::test::in_kernels.visit();
    kernel(side, trans, direct, storev, m, n, k, v, ldv, t, ldt, c, ldc, work, ldwork);
}
