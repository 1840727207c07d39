// The fill-reducing order of a symmetric pattern: a separator cuts its graph in two and is numbered last, and so on
// in both halves. The order is the same on any number of threads.
#pragma once

#include "core/solver/ordering/graph.hpp"

namespace vok::solver {

using ordering::Adjacency;

struct OrderingOptions {
    static constexpr i64 dense_rows = -1, nothing = INT64_MAX;

    i64 leaves = 1;                   // of the separator tree, a power of two; the order doesn't depend on it
    i64 prune_above = dense_rows;     // vertices of a higher degree are set aside and numbered last
    bool compress = true;             // vertices with the same neighbours are ordered as one
    bool components = false;          // each connected component gets positions of its own; the tree has one leaf only
    bool cover_edge_cuts = false;     // separators are the smallest covers of edge cuts
    i64 separators = 1;               // multilevel searches for each separator
    i64 coarsest = 100;               // vertices at which coarsening stops
    bool quick_if_simple = false;     // a small graph or a net may get its order by minimum degree, and no tree
    float imbalance = 1.1f;           // a half may be so much too heavy; more only if its separator pays for it
    double* cover_seconds = nullptr;  // if not null, the time for covering edge cuts is added to it
};

// perm[position] is a vertex and iperm[vertex] its position. The tree is null, or gets 2 * leaves ranges of positions
// as vok/solver_ordering.h describes them. Throws std::bad_alloc. <S, I> is <i32, i32>, <i64, i32> or <i64, i64>.
template <class S, class I>
void nested_dissection(const Adjacency<S, I>& graph, const OrderingOptions& options, I* perm, I* iperm,
                       I* tree = nullptr);

// Where a part of a graph stands in the order and in the separator tree, whose inner nodes are numbered in preorder.
struct Branch {
    i64 end;     // one past its last position
    i64 leaf;    // the first of the tree's leaves below it
    i64 leaves;  // 0 below the tree
    i64 node;    // its own node is the one after this; 0 or less if it has none
};

// The dissection alone, of a graph that is one branch of a larger one: nothing is pruned or compressed, and nodes of
// the tree that no part reaches stay as they are.
template <class I>
void dissect_branch(const Adjacency<I, I>& graph, const OrderingOptions& options, Branch branch, I* position, I* tree);

}  // namespace vok::solver
