// Nested dissection across the ranks. A group of ranks bisects its graph and deals each side out to one half of its
// members, which goes on alone; a single rank goes on with its threads.
#pragma once

#include "layer/cluster_solver/spread/graph.hpp"

namespace vok::cluster {

template <class I> struct Dissection {
    Tracked<I> order, position;  // the vertex at each position, and the position of each vertex

    // The vertices of the top separators and of the parts below them, as the nodes of a binary tree: level by level,
    // from the leaves to the root, and then a 0. A part that isn't split counts whole at its node.
    Tracked<I> tree_sizes;
};

// Marked vertices come last, ascending, and count for the root. The tree has the least power of two of leaves that
// gives each rank one. All ranks call it and get the same; may throw a Failure.
template <class I> Dissection<I> dissect(const RankTeam& team, const SpreadGraph<I>& graph, Marks marks);

}  // namespace vok::cluster
