// The lengths of the factor's rows and columns, with the rows dealt out to all ranks.
#pragma once

#include "core/solver/analysis/elimination_tree.hpp"
#include "layer/cluster_solver/communicator.hpp"

namespace vok::cluster {

template <class I> struct FactorCounts {
    Array<I> rows;     // left of the diagonal
    Array<I> columns;  // with the diagonal
};

// Arguments and results are the root's. All ranks call it; may throw a Failure.
template <class I>
FactorCounts<I> count_factor(const Communicator& ranks, solver::OrderedGraph<I> graph = {}, const I* parent = nullptr)
{
    // Rows get longer towards the end, so each rank takes many short runs of them.
    constexpr i64 run = 100;

    graph = ranks.broadcast_value(graph);
    const i64 n = graph.size();
    if (n < 1) return {};
    Array<I> iperm, parents, perm, start, column, seen;
    graph.order.iperm = ranks.copy_of(graph.order.iperm, n, iperm);
    parent = ranks.copy_of(parent, n, parents);
    graph.order.perm = ranks.copy_of(graph.order.perm, n, perm);
    graph.graph.start = ranks.copy_of(graph.graph.start, n + 1, start);
    graph.graph.column = ranks.copy_of(graph.graph.column, graph.graph.entries(), column);

    FactorCounts<I> counts;
    ranks.together([&] {
        seen.resize(n, 0);
        counts.rows.resize(n, 0);
        counts.columns.resize(n, ranks.is_root());
    });
    for (i64 first = run * ranks.rank(); first < n; first += run * ranks.size())
        walk_row_subtrees(graph, parent, first, std::min(first + run, n), seen.data(), counts.columns.data(),
                          [&](i64 row, i64 entries) { counts.rows[row] = I(entries); });
    ranks.sum_at(0, counts.columns.data(), n);
    ranks.sum_at(0, counts.rows.data(), n);
    return counts;
}

}  // namespace vok::cluster
