// Sharing the machine between calls that run at the same time.
#pragma once

#include <vok/service.h>

#include <algorithm>
#include <atomic>
#include <chrono>

#include "layer/parallel/runner.hpp"
#include "layer/service/mode.hpp"

namespace vok {

// The threads to cut work for, where the cut changes bits. In strict mode the arena has no say.
inline i64 threads_to_cut_for() { return strictly_reproducible() ? vok_serv_get_max_threads() : most_runners(); }

// The threads that one call may count on. A program that calls the library from its own parallel loop, or from several
// threads, has filled the machine already: cutting each call into a piece a core would only add overhead. So a call
// takes the threads that others have left, or as large a part of the machine as it has of all the work under way, and
// one thread at the least. A long call would still be at work when the others have ended. It is cut for their threads
// as well, and the scheduler brings them when they fall idle. In strict mode a call counts on all it wants: the cut
// must not depend on where it runs, or on what else does.
class Crew {
public:
    // For a call that takes about so many nanoseconds on one thread.
    Crew(i64 wanted, double nanoseconds) { book(wanted, nanoseconds); }

    // The same for calls that may be through before workers that sleep have woken up. They stay on one thread until
    // calls in a row have lasted long enough to wake them.
    struct InARow {};
    Crew(i64 wanted, double nanoseconds, InARow) : in_row_(true)
    {
        if (Clock::now() - row.ended > workers_awake_for) row.nanoseconds = 0;
        row.nanoseconds += nanoseconds;
        book(row.nanoseconds >= worth_waking || always_wake || strictly_reproducible() ? wanted : 1, nanoseconds);
    }

    ~Crew()
    {
        taken.fetch_sub(booked_, std::memory_order_relaxed);
        under_way.fetch_sub(microseconds_, std::memory_order_relaxed);
        if (in_row_) row.ended = Clock::now();
    }
    Crew(const Crew&) = delete;
    Crew& operator=(const Crew&) = delete;

    i64 threads() const { return threads_; }

    // False when some of them are still at work for others. They may come late or never.
    bool complete() const { return complete_; }

    static inline bool always_wake = false;  // lets tests reach the threaded roads with small matrices

private:
    using Clock = std::chrono::steady_clock;
    struct Row {
        Clock::time_point ended;
        double nanoseconds;
    };
    static constexpr double worth_waking = 250e3;
    // A call counts on busy threads as far as each would save it so many nanoseconds of work.
    static constexpr double worth_cutting = 2.5e6;
    // With this part of all the work, a call soon has the machine to itself.
    static constexpr double most_of_work = 0.75;

    void book(i64 wanted, double nanoseconds)
    {
        const i64 cores = i64(vok_serv_get_ncpus()) * vok_serv_get_ncorespercpu();
        const i64 usable = wanted < 2 ? wanted : std::min(wanted, arena_size());
        const i64 left = std::max(cores, usable) - taken.fetch_add(usable, std::memory_order_relaxed);
        booked_ = usable;
        if (strictly_reproducible()) {
            threads_ = wanted;
            return;
        }
        // A core or two that is free between two calls of another thread isn't worth waking a worker.
        const i64 free = left * 4 < cores ? 1 : std::clamp<i64>(left, 1, usable);
        const double part = usable < 2 ? 0 : part_of_work(nanoseconds);
        const double worth = std::max(part * double(cores), nanoseconds / worth_cutting);
        threads_ = std::max(free, i64(std::min(worth, double(usable))));
        complete_ = threads_ == free || part > most_of_work;
        booked_ = threads_;
        if (booked_ < usable) taken.fetch_sub(usable - booked_, std::memory_order_relaxed);
    }

    // Of the work of all calls that share theirs out now.
    double part_of_work(double nanoseconds)
    {
        microseconds_ = i64(std::min(nanoseconds / 1000, 1e12)) + 1;
        const i64 others = under_way.fetch_add(microseconds_, std::memory_order_relaxed);
        return double(microseconds_) / double(microseconds_ + others);
    }

    static inline std::atomic<i64> taken = 0, under_way = 0;  // threads, and microseconds on one thread
    static inline thread_local Row row = {};
    const bool in_row_ = false;
    bool complete_ = true;
    i64 threads_, booked_, microseconds_ = 0;
};

}  // namespace vok
