// Sharing the machine between calls that run at the same time.
#pragma once

#include <vok/service.h>

#include <algorithm>
#include <atomic>

#include "layer/parallel/runner.hpp"
#include "layer/service/mode.hpp"

namespace vok {

// The threads that one call may count on. A program that calls the library from its own parallel loop,
// or from several threads, has filled the machine already: cutting each call into a piece a core would
// only add overhead. So calls take what others have left, and one thread at the least. A call that has
// the machine to itself gets all that its arena has. In strict mode it counts on all it wants: the cut
// must not depend on where it runs, or on what else does.
class Crew {
public:
    explicit Crew(i64 wanted)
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
    ~Crew() { taken.fetch_sub(booked_, std::memory_order_relaxed); }
    Crew(const Crew&) = delete;
    Crew& operator=(const Crew&) = delete;

    i64 threads() const { return threads_; }

private:
    static inline std::atomic<i64> taken = 0;
    i64 threads_, booked_;
};

}  // namespace vok
