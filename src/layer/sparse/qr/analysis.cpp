#include "layer/sparse/qr/analysis.hpp"

#include <vok/solver_ordering.h>

#include "core/solver/analysis/elimination_tree.hpp"
#include "layer/sparse/pieces.hpp"

namespace vok::sparse::qr {

namespace {

// Columns that meet most others would belong to every separator. So once one meets an eighth of all columns, those with
// 20 times the average of neighbours are set aside.
constexpr i64 dense_share = 8, pruned_tenths = 200;

struct Graph {
    Array<i64> start, neighbours;
};

// Calls body(first, end, runner) for ranges of vertices.
template <class Body> void for_ranges(const Cuts& cuts, const Body& body)
{
    run_parallel(i64(cuts.size()) - 1, [&](i64 piece, i64 runner) { body(cuts[piece], cuts[piece + 1], runner); });
}

Graph graph_of(const Rows& a, const Columns& columns)
{
    const i64 n = columns.vertices();
    const Cuts cuts = cut_evenly(n, i64(a.column.size()));
    Array<NeighbourSearch> searches(runners_for(i64(cuts.size()) - 1), NeighbourSearch(a, columns));
    Graph graph{Array<i64>(n + 1), {}};
    for_ranges(cuts, [&](i64 first, i64 end, i64 runner) {
        for (i64 v = first; v < end; ++v) graph.start[v + 1] = searches[runner].count(v);
    });
    solver::lengths_to_starts(graph.start.data(), n);
    graph.neighbours.resize(graph.start[n]);
    for_ranges(cuts, [&](i64 first, i64 end, i64 runner) {
        i64* const lists = graph.neighbours.data();
        for (i64 v = first; v < end; ++v)
            searches[runner].list(v, {lists + graph.start[v], lists + graph.start[v + 1]});
    });
    return graph;
}

void dissect(const solver::Pattern<i64>& graph, Array<i64>& perm, Array<i64>& iperm)
{
    if (graph.entries() == 0) {
        std::iota(perm.begin(), perm.end(), 0);
        iperm = perm;
        return;
    }
    i64 degree = 0;
    for (i64 v = 0; v < graph.n; ++v) degree = std::max(degree, graph.length(v));
    i64 options[8] = {};  // which stands for the defaults
    if (degree >= graph.n / dense_share) {
        options[VOK_PDS_ORDERING_GIVEN] = options[VOK_PDS_ORDERING_SEPARATORS] = 1;
        options[VOK_PDS_ORDERING_PRUNING] = pruned_tenths;
    }
    // The separators aren't needed here, so their tree is the smallest. The reserved word means nothing.
    const i64 reserved = 1;
    i64 leaves = 1, separators[4] = {}, error = 0;
    vok_pds_metis_nodend_vavoviv_quv(&graph.n, graph.start, graph.column, &graph.base, options, perm.data(),
                                     iperm.data(), &reserved, separators, &leaves, &error);
    if (error != 0) throw std::bad_alloc();
}

// With A P = Q R, R'R = P'A'A P: so R has the pattern of a Cholesky factor, whose tree and lengths the graph gives.
ColumnOrder order_columns(const Rows& a, const Columns& columns)
{
    const i64 n = columns.vertices();
    const Graph graph = graph_of(a, columns);
    Array<i64> perm(n), iperm(n), parent(n), ancestor(n);
    const solver::OrderedGraph<i64> ordered{solver::pattern_of(graph.start, graph.neighbours),
                                            {perm.data(), iperm.data()}};
    dissect(ordered.graph, perm, iperm);

    const Cuts cuts = cut_evenly(n, ordered.graph.entries());
    const solver::TreeGrower<i64> grower(ordered, parent.data(), ancestor.data());
    for_ranges(cuts, [&](i64 first, i64 end, i64) { grower.start_range(first, end); });
    grower.finish();
    solver::ColumnCounter<i64> counter(ordered, parent);
    for_ranges(cuts, [&](i64 first, i64 end, i64) { counter.add_rows(first, end); });
    const Array<i64> lengths = std::move(counter).sum_up();

    // A postorder has the same R, and brings the columns together that can share a front.
    const solver::Postorder<i64> post(parent);
    ColumnOrder order{Array<i64>(n), Array<i64>(n), Array<i64>(n)};
    for (i64 j = 0; j < n; ++j) {
        const i64 number = post.place[j];
        order.column[number] = columns.column_of_vertex[perm[j]];
        order.parent[number] = parent[j] >= 0 ? post.place[parent[j]] : -1;
        order.length[number] = lengths[j];
    }
    return order;
}

}  // namespace

FrontTree analyse(Rows a)
{
    const Columns columns(a);
    ColumnOrder order = order_columns(a, columns);
    return {std::move(a), columns, std::move(order)};
}

}  // namespace vok::sparse::qr
