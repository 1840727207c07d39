// Which rank holds which supernodes. Each node of the tree table (core/solver/tree_table.hpp) belongs to a group of
// neighbouring ranks, which its children share out. A node with a group of several is cut into consecutive parts, one
// for each member in their order. So a rank has one range of supernodes at each level: its part of a shared node, or
// whole nodes.
#pragma once

#include "core/solver/factor.hpp"
#include "core/solver/tree_table.hpp"
#include "layer/cluster_solver/communicator.hpp"

namespace vok::cluster {

using solver::Range;

struct Distribution {
    i64 leaves = 1;
    Array<Range> parts;   // for each rank, level by level
    Array<Range> groups;  // ranks, for the root and then level by level down to the leaves

    i64 levels() const { return solver::TreeTable<i64>{nullptr, leaves}.levels(); }
    i64 ranks() const { return std::ssize(parts) / levels(); }
    Range part(i64 rank, i64 level) const { return parts[rank * levels() + level]; }
    Range group_of(i64 rank, i64 level) const;
    // All that a rank's group has at a level.
    Range node_of(i64 rank, i64 level) const;
    i64 owner(i64 s) const;
};

// The planner, which reads all lists of the structure. The same input gives the same plan. Local; throws bad_alloc.
template <class I> Distribution distribute(const solver::Structure<I>&, solver::TreeTable<I>, i64 ranks);

// One level as a rank sees it.
struct Level {
    i64 number = 0;
    Communicator group;
    Array<Range> parts;  // of the group's members
    Range node;          // all of them

    Range own() const { return parts[group.rank()]; }
    bool shared() const { return group.size() > 1; }
};

// From the leaves to the root. All ranks call it, with the same distribution; may throw a Failure.
Array<Level> make_levels(const Communicator& ranks, const Distribution& distribution);

}  // namespace vok::cluster
