// Threads that work through the same steps together. The callers are updates in teams (blas/rank_k_team.hpp) and the
// dissection on MPI ranks, whose steps are written for several threads, though each rank has one.
#pragma once

#include <vok/types.h>

#include <atomic>

#include "layer/parallel/wait.hpp"

namespace vok {

// Where the members of a team wait for each other, as often as they like. All of them must be running: pieces
// of a parallel region may not wait here, since nothing says that they run at the same time.
class Barrier {
public:
    explicit Barrier(i64 members) : members_(uint64_t(members)) {}

    i64 size() const { return i64(members_); }

    // Returns when all members, numbered from 0, have come. What one of them wrote before, all can read then.
    void wait(i64 member)
    {
        if (members_ == 1) return;
        // Both counts grow by one for each member but the first, and are equal whenever nobody waits.
        const uint64_t target = released_.load(std::memory_order_acquire) + members_ - 1;
        if (member == 0) {
            wait_for(arrived_, target);
            released_.store(target, std::memory_order_release);
        } else {
            arrived_.fetch_add(1);
            wait_for(released_, target);
        }
    }

private:
    static void wait_for(const std::atomic<uint64_t>& count, uint64_t target)
    {
        wait_until([&] { return count.load(std::memory_order_acquire) >= target; });
    }

    // Apart, so that arrivals don't disturb those who wait for the release.
    alignas(64) std::atomic<uint64_t> arrived_ = 0;
    alignas(64) std::atomic<uint64_t> released_ = 0;
    uint64_t members_;
};

}  // namespace vok
