// Checks of a call that all ranks make together.
#pragma once

#include "core/solver/problem.hpp"
#include "core/solver/refusal.hpp"
#include "layer/cluster_solver/communicator.hpp"

namespace vok::cluster {

// Runs local checks, which make no call to other ranks and may throw a Refusal. If one does on any rank, all throw a
// Failure, and the root prints the reason of the lowest of these ranks, if it `prints`.
inline void check_together(const Communicator& ranks, bool prints, FunctionRef<void()> checks)
{
    solver::Refusal refusal;
    bool refuses = false;
    try {
        checks();
    } catch (const solver::Refusal& own) {
        refusal = own;
        refuses = true;
    }
    const i32 first = ranks.minimum(refuses ? ranks.rank() : ranks.size());
    if (first == ranks.size()) return;
    refusal = ranks.broadcast_value(refusal, first);
    if (prints && ranks.is_root()) refusal.print(first);
    ranks.require(refuses ? solver::status::bad_argument : solver::status::ok);
}

}  // namespace vok::cluster
