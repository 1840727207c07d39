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

// The threads that one call may count on. A program that calls the library from its own parallel loop,
// or from several threads, has filled the machine already: cutting each call into a piece a core would
// only add overhead. So calls take what others have left, and one thread at the least. A call that has
// the machine to itself gets all that its arena has. In strict mode it counts on all it wants: the cut
// must not depend on where it runs, or on what else does.
class Crew {
public:
    explicit Crew(i64 wanted) { book(wanted); }

    // For a call that takes so many nanoseconds on one thread. Workers that sleep need longer to wake up than a
    // short call lasts. So it stays on one thread until calls in a row have lasted long enough to wake them.
    Crew(i64 wanted, double nanoseconds) : in_row_(true)
    {
        if (Clock::now() - row.ended > workers_awake_for) row.nanoseconds = 0;
        row.nanoseconds += nanoseconds;
        book(row.nanoseconds >= worth_waking || always_wake || strictly_reproducible() ? wanted : 1);
    }

    ~Crew()
    {
        taken.fetch_sub(booked_, std::memory_order_relaxed);
        if (in_row_) row.ended = Clock::now();
    }
    Crew(const Crew&) = delete;
    Crew& operator=(const Crew&) = delete;

    i64 threads() const { return threads_; }

    static inline bool always_wake = false;  // lets tests reach the threaded roads with small matrices

private:
    using Clock = std::chrono::steady_clock;
    struct Row {
        Clock::time_point ended;
        double nanoseconds;
    };
    static constexpr double worth_waking = 250e3;

    void book(i64 wanted)
    {
        const i64 cores = i64(vok_serv_get_ncpus()) * vok_serv_get_ncorespercpu();
        const i64 usable = wanted < 2 ? wanted : std::min(wanted, arena_size());
        const i64 left = std::max(cores, usable) - taken.fetch_add(usable, std::memory_order_relaxed);
        if (strictly_reproducible()) {
            threads_ = wanted;
            booked_ = usable;
            return;
        }
        // A core or two that is free between two calls of another thread isn't worth waking a worker.
        threads_ = booked_ = left * 4 < cores ? 1 : std::clamp<i64>(left, 1, usable);
        if (booked_ < usable) taken.fetch_sub(usable - booked_, std::memory_order_relaxed);
    }

    static inline std::atomic<i64> taken = 0;
    static inline thread_local Row row = {};
    const bool in_row_ = false;
    i64 threads_, booked_;
};

}  // namespace vok
