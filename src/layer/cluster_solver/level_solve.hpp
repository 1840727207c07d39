// The substitution, level by level. Every rank has vectors of all rows, in the factor's order. Its own rows hold the
// right-hand sides, and in the end the solutions; in the others it gathers the updates that it owes to their owners.
//
// Forward, the members of a shared level form a pipeline: each gets what the others owe to its rows, solves them, and
// then works in passes, one for each later member, who gets its updates as soon as they are ready. Backward, the last
// member solves first and tells all; the others apply each segment as it arrives, and solve when their turn comes.
#pragma once

#include "core/solver/solve/plan.hpp"
#include "layer/cluster_solver/local_factor.hpp"

namespace vok::cluster {

using solver::Vectors;

// Carries out a plan on the root's x, where it leaves the result. All ranks call it, with the same plan; what the x of
// the others holds before and after is of no meaning. The swaps between calls are made by the owners, so nobody needs
// another rank's pivots. May throw a Failure, and then leaves x as it was.
//
// One column goes forward through a leaf that a rank has alone in windows of supernodes. For each of them, `splits`
// gets the place in the rank's lists, from 1, of its first row beyond the window; 0 if there is none.
template <class T, class I>
void solve_levels(const Communicator& ranks, const Distribution& distribution, const LocalFactor<T, I>& factor,
                  const solver::Plan& plan, Vectors<T> x, I* splits = nullptr);

}  // namespace vok::cluster
