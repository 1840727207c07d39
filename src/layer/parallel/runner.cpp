#include "layer/parallel/runner.hpp"

#include <vok/service.h>

#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/parallel_for.h>
#include <oneapi/tbb/partitioner.h>
#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>
#include <pthread.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/single_threaded.h>
#include <sys/stat.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <memory_resource>
#include <new>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "layer/service/threads.hpp"

namespace vok {

namespace {

// Counts a thread for as long as this lives, also when that ends in an exception.
class Presence {
public:
    explicit Presence(std::atomic<i64>& count) : count_(count) { ++count_; }
    ~Presence() { --count_; }
    Presence(const Presence&) = delete;

private:
    std::atomic<i64>& count_;
};

// A child that is forked has only the thread that forked. Locks of the scheduler that another one held stay closed
// there, and its workers are missing. Any other thread may have been at the scheduler, also without this library. So if
// there were others, the child computes on one thread and leaves the scheduler alone.
//
// So does a process whose scheduler ran out of memory or threads while it set itself up. A later call might wait
// forever for the end of that.
//
// And so does a process that ends while some of its threads still compute.
class Scheduler {
public:
    static i64 arena_size()
    {
        if (lost) return 1;
        try {
            return tbb::this_task_arena::max_concurrency();
        } catch (const std::exception&) {
            lost = true;
            return 1;
        }
    }

    // Whether this thread can start regions. Its first is an empty one, which has the scheduler take the memory that it
    // needs. Where that fails, no work is left half done.
    static bool serves_this_thread()
    {
        thread_local bool serves = false;
        if (serves) return true;
        const Presence presence(arriving);  // first: so either this thread sees the end of the process, or that sees it
        if (lost || !threads_fit()) return false;
        constexpr auto nothing = [](int) {};
        try {
            tbb::this_task_arena::isolate([&] { tbb::parallel_for(0, 2, nothing, tbb::simple_partitioner()); });
            serves = started = true;
        } catch (const std::exception&) {
            lost = true;
        }
        return serves;
    }

private:
    // Whether there is memory for the stacks of the scheduler's threads. These start each other, and one that can't
    // start the next ends the program. Once they run, a thread that comes to them needs less than another stack.
    static bool threads_fit()
    {
        const size_t stack = tbb::global_control::active_value(tbb::global_control::thread_stack_size);
        const size_t bytes = stack * size_t(started ? 1 : arena_size());
        void* const stacks =
            mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        return stacks != MAP_FAILED && munmap(stacks, bytes) == 0;
    }

    static void look_before_fork()
    {
        struct stat threads;  // a folder for each, beside . and ..
        others = stat("/proc/self/task", &threads) == 0 ? threads.st_nlink != 3 : !__libc_single_threaded;
    }
    static void look_after_fork() { lost = lost || others; }

    static inline constinit std::atomic<bool> others = false, lost = false, started = false;
    static inline constinit std::atomic<i64> arriving = 0;

    static inline const struct Process {
        // When the library is loaded: the first call may come in a child.
        Process() { pthread_atfork(look_before_fork, nullptr, look_after_fork); }

        // Before the scheduler's static objects are destroyed, as this library was loaded after it. The first call of a
        // thread needs them, later ones don't.
        ~Process()
        {
            if (lost.exchange(true)) return;  // a child has none of the threads that were arriving
            // Not for good: a signal's handler may end the process on a thread that is just arriving.
            using Clock = std::chrono::steady_clock;
            const auto latest = Clock::now() + std::chrono::milliseconds(100);
            while (arriving > 0 && Clock::now() < latest) std::this_thread::yield();
        }
    } process;
};

// What a call under a cap has for the threads beside its own; all its regions draw on it. Where a piece of the call has
// set itself a smaller cap, a thread needs one of each.
struct Tokens {
    const i64 cap;
    Tokens* const outer;
    std::atomic<i64> left = cap - 1;

    bool take()
    {
        i64 count = left.load(std::memory_order_relaxed);
        while (count > 0 && !left.compare_exchange_weak(count, count - 1)) {
        }
        if (count <= 0) return false;
        if (!outer || outer->take()) return true;
        ++left;
        return false;
    }
    void give_back()
    {
        ++left;
        if (outer) outer->give_back();
    }
};
thread_local Tokens* tokens_of_call = nullptr;

// Lets the scheduler's workers into a region, as far as the cap allows, and has them work under that cap.
class Gate {
public:
    Gate()
    {
        if (own_tokens_.cap < (tokens_ ? tokens_->cap : arena_size())) tokens_of_call = tokens_ = &own_tokens_;
    }
    ~Gate() { tokens_of_call = own_tokens_.outer; }
    Gate(const Gate&) = delete;

    bool at_starter() const { return std::this_thread::get_id() == starter_; }

    // The thread that started the region always passes.
    template <class Work> void pass(const Work& work) const
    {
        if (at_starter()) return work();
        if (tokens_ && !tokens_->take()) return;
        const Visit visit(tokens_, i32(own_tokens_.cap));
        work();
    }

private:
    struct Visit {
        Visit(Tokens* tokens, i32 threads) : before(std::exchange(tokens_of_call, tokens)), cap(threads) {}
        ~Visit()
        {
            if (Tokens* const tokens = std::exchange(tokens_of_call, before)) tokens->give_back();
        }
        Tokens* const before;
        const ThreadCap cap;
    };

    const std::thread::id starter_ = std::this_thread::get_id();
    Tokens own_tokens_{vok_serv_get_max_threads(), tokens_of_call};
    Tokens* tokens_ = own_tokens_.outer;  // null when the arena has no more threads than the cap allows
};

// Tells whether a region is the latest of a program that calls from one thread.
class Latest {
public:
    bool holds() const { return same_caller_ && count.load(std::memory_order_relaxed) == number_; }

private:
    static inline std::atomic<i64> count = 0;
    static inline std::atomic<const void*> last_caller = nullptr;
    static inline thread_local char caller = 0;
    const bool same_caller_ = last_caller.exchange(&caller, std::memory_order_relaxed) == &caller;
    const i64 number_ = ++count;
};

// A worker that has nothing left to do waits a moment for the others of its region, as long as `wanted` is true. Else
// it would fall asleep and may be late for the next region: where the kernel can't tell which processors share a cache,
// as in many virtual machines, a thread that wakes up can be queued behind a busy one for milliseconds.
//
// On a crowded machine nobody waits: it would take processors from those who work, and a region can't end before a
// waiting thread that has lost its processor gets it back.
template <class Wanted> void stay_awake(const Wanted& wanted)
{
    using Clock = std::chrono::steady_clock;
    constexpr int spins = 2000;  // some 50 to 100 microseconds
    constexpr std::chrono::microseconds interrupted{400};
    constexpr std::chrono::milliseconds crowded_for{100};
    static std::atomic<Clock::time_point> last_interruption = Clock::time_point();

    Clock::time_point now = Clock::now();
    const Clock::time_point end = now + std::chrono::milliseconds(1);
    if (now - last_interruption.load(std::memory_order_relaxed) < crowded_for) return;
    while (now < end && wanted()) {
        for (int i = 0; i < spins && wanted(); ++i) __builtin_ia32_pause();
        if (wanted()) std::this_thread::yield();  // to a runner that may wait for this very processor
        const Clock::time_point before = std::exchange(now, Clock::now());
        if (now - before > interrupted) return last_interruption.store(now, std::memory_order_relaxed);
    }
}

// A region ends its work even if a loop of the program around it is cancelled, and its runners round as the
// calling thread does.
struct Context : tbb::task_group_context {
    Context() : task_group_context(isolated, default_traits | fp_settings) {}
};

// Piece p lies in lane p mod lanes. A runner empties a lane of its own first, and then the others.
class Lanes {
public:
    static constexpr i64 most_in_place = 32;  // more take the heap

    Lanes(i64 pieces, i64 lanes) : pieces_(pieces), lanes_(size_t(lanes), &memory_) {}

    // The lane that this processor had last time, whose data may still lie in its cache, or the next free one.
    i64 claim()
    {
        static std::atomic<uint16_t> last_lanes[1024];  // further processors share them
        auto& last = last_lanes[size_t(sched_getcpu()) % std::size(last_lanes)];
        const size_t wanted = last.load(std::memory_order_relaxed);
        size_t lane = wanted % lanes_.size();
        while (lanes_[lane].claimed.test_and_set(std::memory_order_relaxed)) lane = (lane + 1) % lanes_.size();
        if (lane != wanted) last.store(uint16_t(lane), std::memory_order_relaxed);
        return i64(lane);
    }

    template <class Body> void empty_from(i64 own, const Body& body)
    {
        const i64 count = i64(lanes_.size());
        for (i64 i = 0; i < count; ++i) {
            const i64 lane = (own + i) % count;
            std::atomic<i64>& taken = lanes_[size_t(lane)].taken;
            while (lane + taken.load(std::memory_order_relaxed) * count < pieces_) {
                const i64 piece = lane + taken.fetch_add(1, std::memory_order_relaxed) * count;
                if (piece < pieces_) body(piece, own);
            }
        }
    }

private:
    struct alignas(64) Lane {
        std::atomic<i64> taken;
        std::atomic_flag claimed;
    };

    const i64 pieces_;
    alignas(Lane) char room_[most_in_place * sizeof(Lane)];
    std::pmr::monotonic_buffer_resource memory_{room_, sizeof(room_)};
    std::pmr::vector<Lane> lanes_;
};

// Tells a thread whether to mail a region's tasks to the others in its arena. While these are awake that is the
// quickest start, and small regions keep their threads.
//
// But the scheduler keeps a letter until a thread comes to its place in the arena and reads it: for good where nobody
// does, as under a limit or beside other callers and arenas, or where the thread waits in a region of its own. So a
// thread mails only as long as it keeps seeing all places at work for it. By then their letters have been read.
class Mail {
public:
    // Asked before each region, which would take so many letters.
    bool reaches_all(i64 letters)
    {
        const void* const arena = Here().address();
        const bool moved = std::exchange(arena_, arena) != arena;
        const i64 places = arena_size();
        const bool all_seen =
            places <= i64(std::size(seen_in_)) && std::count(seen_in_, seen_in_ + places, round_) == places;
        if (moved || all_seen) {
            letters_left_ = moved ? 0 : letters_in_a_round;
            ++round_;
        }
        return (letters_left_ -= letters) >= 0;
    }

    i64 round() const { return round_; }

    // Called in a region by each thread, with the round that it began in.
    void note_reader(i64 round)
    {
        const size_t place = size_t(tbb::this_task_arena::current_thread_index());
        if (place < std::size(seen_in_)) seen_in_[place].store(round, std::memory_order_relaxed);
    }

private:
    static constexpr i64 letters_in_a_round = 250;  // so many stay unread at the most

    struct Here : tbb::task_arena {
        Here() : task_arena(attach()) {}
        const void* address() const { return my_arena; }
    };

    const void* arena_ = nullptr;
    i64 round_ = 1, letters_left_ = 0;
    std::atomic<i64> seen_in_[512] = {};  // a larger arena gets no mail
};

// Calls work() on this thread and on up to runners - 1 others.
void start_runners(i64 runners, FunctionRef<void()> work)
{
    thread_local std::chrono::steady_clock::time_point last_start;
    thread_local Mail own_mail;
    const auto now = std::chrono::steady_clock::now();
    const bool awake = now - std::exchange(last_start, now) < workers_awake_for;
    Mail& mail = own_mail;  // the starter's, whichever thread runs the lambda below
    const bool mailed = mail.reaches_all(runners - 1) && awake;
    const i64 round = mail.round();

    const Latest latest;
    const Gate gate;
    Context context;
    alignas(64) std::atomic<i64> at_work = 0;
    const auto run = [&](i64) {
        mail.note_reader(round);
        {
            const Presence presence(at_work);
            gate.pass(work);
        }
        // In a short region nobody falls asleep.
        if (gate.at_starter() || std::chrono::steady_clock::now() - now < workers_awake_for) return;
        stay_awake([&] { return latest.holds() && at_work.load(std::memory_order_relaxed) > 0; });
    };
    // Isolated: a thread that waits here for the others may only help with this region. An unrelated task would
    // run under this thread's cap, or block on a lock that this thread holds.
    tbb::this_task_arena::isolate([&] {
        if (mailed)
            tbb::parallel_for(i64(0), runners, run, tbb::static_partitioner(), context);
        else
            tbb::parallel_for(i64(0), runners, run, tbb::simple_partitioner(), context);
    });
}

class OnDemand final : public Reserve {
public:
    OnDemand(i64 runners, FunctionRef<void(Reserve&, i64)> work)
        : work_(work), in_use_(new (std::nothrow) std::atomic<bool>[size_t(runners)]()), runners_(in_use_ ? runners : 0)
    {
    }

    void run()
    {
        if (in_use_) in_use_[0] = true;
        tbb::this_task_arena::isolate([&] { group_.run_and_wait([&] { work_as(0); }); });
    }

    void call(i64 runners) override
    {
        for (i64 runner = 0; runner < runners_ && runners > 0; ++runner) {
            if (in_use_[runner].load(std::memory_order_relaxed) || in_use_[runner].exchange(true)) continue;
            group_.run([this, runner] { work_as(runner); });
            --runners;
        }
    }

private:
    void work_as(i64 runner)
    {
        gate_.pass([&] { work_(*this, runner); });
        if (in_use_) in_use_[runner].store(false, std::memory_order_release);
    }

    const FunctionRef<void(Reserve&, i64)> work_;
    // Tells whether the number's runner is at work, or called and on its way. Without memory for it, the caller's
    // thread works alone.
    const std::unique_ptr<std::atomic<bool>[]> in_use_;
    const i64 runners_;
    const Latest latest_;  // whoever waits in an earlier region sees it and leaves
    const Gate gate_;
    Context context_;
    tbb::task_group group_{context_};
};

}  // namespace

i64 arena_size() { return Scheduler::arena_size(); }

i64 most_runners()
{
    const i64 cap = vok_serv_get_max_threads();
    return cap == 1 ? 1 : std::min(cap, arena_size());
}

void detail::share_pieces(i64 pieces, i64 runners, Order order, FunctionRef<void(i64, i64)> body)
{
    runners = runners_for(std::min(pieces, runners));
    if (runners == 1 || !Scheduler::serves_this_thread()) {
        for (i64 piece = 0; piece < pieces; ++piece) body(piece, 0);
        return;
    }
    std::optional<Lanes> room;
    try {
        room.emplace(pieces, runners);
    } catch (const std::bad_alloc&) {
        runners = Lanes::most_in_place;
        room.emplace(pieces, runners);
    }
    Lanes& lanes = *room;
    if (order == Order::any) return start_runners(runners, [&] { lanes.empty_from(lanes.claim(), body); });

    alignas(64) std::atomic<i64> next = 0;
    start_runners(runners, [&] {
        const i64 runner = lanes.claim();
        for (i64 piece; (piece = next.fetch_add(1, std::memory_order_relaxed)) < pieces;) body(piece, runner);
    });
}

void run_on_demand(i64 runners, FunctionRef<void(Reserve&, i64)> work)
{
    runners = runners_for(runners);
    if (runners > 1 && Scheduler::serves_this_thread()) return OnDemand(runners, work).run();
    struct : Reserve {
        void call(i64) override {}
    } nobody;
    work(nobody, 0);
}

}  // namespace vok
