// The factorization, level by level. A rank computes all updates that come from its own supernodes. At a shared
// level, the members first sum what their lower levels contribute to the node at its owners. Then each owner in turn
// factors its supernodes and sends them to the later members, who at once update their own with them.
#pragma once

#include "layer/cluster_solver/local_factor.hpp"
#include "layer/solver/factor/tasks.hpp"

namespace vok::cluster {

template <class T, class I> struct LevelJob {
    LocalFactor<T, I> factor;
    solver::Links<I> links;  // read for the nodes of the levels
    solver::SmallPivots<Real<T>> small_pivots;

    // Fills the panel of an own supernode, at which the step is aimed, with its entries of A; or does nothing, if the
    // panels hold them already. It is called once for each, before anything else, and not in a second pass.
    FunctionRef<void(i64 s, const solver::SupernodeStep<T, I>& step)> load;

    // A rank holds the sums of updates for supernodes with so many values at a time, or for one larger supernode.
    i64 batch_values = INT64_MAX;
    bool prints_progress = false;
    solver::PivotCounts* own_counts = nullptr;  // if set, receives those of this rank alone
};

// One pass (see tasks.hpp) over all levels; a second pass takes the top level only. All ranks call it. They get the
// same outcome, with the counts of all and the lowest failing row. Throws nothing.
template <class T, class I>
solver::Outcome factor_levels(const Communicator& ranks, const LevelJob<T, I>& job, solver::Pass pass = {});

}  // namespace vok::cluster
