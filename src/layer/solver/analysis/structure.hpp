// From an ordered graph to the structure of its factor, in the analysis of either solver.
#pragma once

#include "core/solver/problem.hpp"

namespace vok::solver {

struct StructureOptions {
    i64 block = 1;                // rows of each vertex, unless the handle has block_start
    i64 marked = 0;               // vertices at the end of the order
    std::span<const char> glued;  // by position: 1 where a vertex must share a panel with the next; or empty
    bool postorder = false;       // the tree table has one leaf: until panels are cut, every subtree is a range
    i64 ranks = 0;                // of a cluster, among which the tree is shared out
    bool counted = false;         // the handle has the elimination tree and the column counts of its order
};

// Makes handle.symbolic, but for its links, schedule and entry maps, out of the handle's graph and order. The order is
// changed to that of the factor's nodes, which has the same fill.
template <class I> void build_structure(Analysis<I>& handle, const StructureOptions& options);

}  // namespace vok::solver
