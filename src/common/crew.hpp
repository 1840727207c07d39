// Sharing the machine between calls that run at the same time.
#pragma once

#include <vok/service.h>

#include <algorithm>
#include <atomic>

#include "service/mode.hpp"

namespace vok {

// The threads that one call may count on. A program that calls the library from its own parallel loop,
// or from several threads, has filled the machine already: cutting each call into a piece a core would
// only add overhead. So calls take what others have left, and one thread at the least. A call that has
// the machine to itself gets all it wants, and so does every call in strict mode, where the cut must not
// depend on what else is running.
class Crew {
public:
    explicit Crew(i64 wanted)
    {
        const i64 cores = i64(vok_serv_get_ncpus()) * vok_serv_get_ncorespercpu();
        const i64 left = std::max(cores, wanted) - taken.fetch_add(wanted, std::memory_order_relaxed);
        // A core or two that is free between two calls of another thread isn't worth waking a worker.
        if (strictly_reproducible())
            threads_ = wanted;
        else
            threads_ = left * 4 < cores ? 1 : std::clamp<i64>(left, 1, wanted);
        if (threads_ < wanted) taken.fetch_sub(wanted - threads_, std::memory_order_relaxed);
    }
    ~Crew() { taken.fetch_sub(threads_, std::memory_order_relaxed); }
    Crew(const Crew&) = delete;
    Crew& operator=(const Crew&) = delete;

    i64 threads() const { return threads_; }

private:
    static inline std::atomic<i64> taken = 0;
    i64 threads_;
};

}  // namespace vok
