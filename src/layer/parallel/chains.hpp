// Work in chains that don't depend on each other. A chain goes step by step, and the pieces of one step may run side
// by side. With a chain for each thread, the call would last as long as the slowest thread needs, and the one that
// woke last. Here a thread takes a piece of the chain that is furthest behind, so all chains end together.
#pragma once

#include <oneapi/tbb/spin_mutex.h>

#include <algorithm>
#include <mutex>
#include <utility>

#include "common/buffer.hpp"
#include "common/function_ref.hpp"
#include "layer/parallel/runner.hpp"

namespace vok {

struct Chains {
    i64 count, steps;
    FunctionRef<i64(i64 step)> pieces;  // one at least
    FunctionRef<void(i64 chain, i64 step, i64 piece)> body;
};

namespace detail {

class ChainSchedule {
public:
    explicit ChainSchedule(const Chains& chains) : chains_(chains), progress_(chains.count) {}

    // False when there was no memory for the schedule; nothing has been done then.
    bool run(i64 runners)
    {
        if (!progress_) return false;
        std::fill_n(progress_.data(), chains_.count, at_step(0));
        run_on_demand(runners, [&](Reserve& reserve, i64) { work(reserve); });
        return true;
    }

private:
    struct Progress {
        i64 step, pieces, taken, done;

        // Of two chains at the same step, the one that nobody is working on is further behind.
        bool behind(const Progress& other) const
        {
            return std::pair(step, taken > done) < std::pair(other.step, other.taken > other.done);
        }
    };
    struct Choice {
        i64 chain;
        i64 ready;  // the pieces of all chains that can be taken now
    };

    Progress at_step(i64 step) const { return {step, step < chains_.steps ? chains_.pieces(step) : 0, 0, 0}; }

    // Where it makes no difference, a thread stays with its last chain, whose data lie in its cache.
    Choice choose(i64 last) const
    {
        Choice choice{last, 0};
        for (i64 i = 0; i < chains_.count; ++i) {
            const i64 chain = (last + i) % chains_.count;
            const Progress& progress = progress_[chain];
            if (progress.taken == progress.pieces) continue;
            if (choice.ready == 0 || progress.behind(progress_[choice.chain])) choice.chain = chain;
            choice.ready += progress.pieces - progress.taken;
        }
        return choice;
    }

    void work(Reserve& reserve)
    {
        std::unique_lock lock(mutex_);
        for (Choice choice = choose(0); choice.ready > 0; choice = choose(choice.chain)) {
            Progress& progress = progress_[choice.chain];
            const i64 step = progress.step, piece = progress.taken++;
            lock.unlock();
            reserve.call(choice.ready - 1);
            chains_.body(choice.chain, step, piece);
            lock.lock();
            if (++progress.done == progress.pieces) progress = at_step(step + 1);
        }
    }

    const Chains& chains_;
    const Buffer<Progress> progress_;  // guarded by the mutex
    tbb::spin_mutex mutex_;
};

}  // namespace detail

// Runs every piece once, after all pieces of its chain's earlier steps. Nobody waits.
inline void run_chains(const Chains& chains, i64 runners)
{
    if (chains.steps > 1 && detail::ChainSchedule(chains).run(runners)) return;
    run_parallel(chains.count, runners, [&](i64 chain) {
        for (i64 step = 0; step < chains.steps; ++step)
            for (i64 piece = 0; piece < chains.pieces(step); ++piece) chains.body(chain, step, piece);
    });
}

}  // namespace vok
