// New graphs out of old ones, run of rows by run of rows. At the top of a dissection there are fewer parts than
// threads, and these loops are what the others can help with.
#pragma once

#include <array>
#include <numeric>

#include "core/solver/ordering/coarsening.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::solver::ordering {

// A matching depends on where the runs end, so they depend on the graph alone, never on the threads.
constexpr i64 shortest_run = 8192, most_runs = 32;

inline i64 runs_of(i64 vertices) { return std::clamp<i64>(vertices / shortest_run, 1, most_runs); }

template <class Body> void for_runs(i64 vertices, const Body& body)
{
    const i64 runs = runs_of(vertices);
    run_parallel(runs, [&](i64 run) { body(slice_even(vertices, runs, run)); });
}

// room(rows) bounds the entries of a run of rows, and write(rows, first entry, runner, graph) fills them.
template <class I, class Room, class Write>
Graph<I> build_graph(i64 vertices, bool edge_weights, const Room& room, const Write& write)
{
    Graph<I> graph(vertices);
    const i64 runs = runs_of(vertices);
    std::array<i64, most_runs + 1> first{}, edges{}, weights{};
    run_parallel(runs, [&](i64 run) { first[run + 1] = room(slice_even(vertices, runs, run)); });
    std::partial_sum(first.begin(), first.begin() + runs + 1, first.begin());
    graph.neighbours.resize(first[runs]);
    if (edge_weights) graph.edge_weights.resize(first[runs]);
    run_parallel(runs, [&](i64 run, i64 runner) {
        const Slice rows = slice_even(vertices, runs, run);
        if (rows.size == 0) return;
        write(rows, I(first[run]), runner, graph);
        edges[run] = graph.last[rows.first + rows.size - 1] - first[run];
        weights[run] = std::reduce(&graph.weights[rows.first], &graph.weights[rows.first] + rows.size);
    });
    graph.edges = std::reduce(edges.begin(), edges.end());
    graph.weight = std::reduce(weights.begin(), weights.end());
    return graph;
}

template <class I> i64 sum_of_degrees(const Graph<I>& graph, std::span<const I> vertices)
{
    i64 sum = 0;
    for (const I v : vertices) sum += graph.degree(v);
    return sum;
}

template <class I, class S, class J> Graph<I> copied(const Adjacency<S, J>& from)
{
    return build_graph<I>(
        from.vertices, false, [&](Slice rows) { return from.start[rows.first + rows.size] - from.start[rows.first]; },
        [&](Slice rows, I at, i64, Graph<I>& graph) { copy_rows(from, rows, at, graph); });
}

// The graph of the vertices order[part], in that order; place[] is the inverse of order[].
template <class I> Graph<I> subgraph(const Graph<I>& whole, const Array<I>& order, const Array<I>& place, Slice part)
{
    const std::span members = std::span(order).subspan(part.first, part.size);
    return build_graph<I>(
        part.size, false, [&](Slice rows) { return sum_of_degrees(whole, members.subspan(rows.first, rows.size)); },
        [&](Slice rows, I at, i64, Graph<I>& graph) {
            select_rows(whole, members.data(), place.data(), I(part.first), rows, at, graph);
        });
}

template <class I> Graph<I> contracted(const Graph<I>& fine, const MergedVertices<I>& groups)
{
    std::array<Array<I>, most_runs> sums;  // of each runner
    return build_graph<I>(
        groups.size(), true, [&](Slice rows) { return sum_of_degrees(fine, groups.members_of(rows)); },
        [&](Slice rows, I at, i64 runner, Graph<I>& coarse) {
            sums[runner].resize(groups.size(), 0);
            contract_rows(fine, groups, rows, at, sums[runner].data(), coarse);
        });
}

template <class I> MergedVertices<I> matched_pairs(const Graph<I>& graph, i64 heaviest_pair, Seed seed)
{
    Matching<I> matching(graph, heaviest_pair, seed);
    for_runs(graph.size(), [&](Slice run) { matching.match_within(run); });
    if (runs_of(graph.size()) > 1) matching.match_seams();
    return matching.finish();
}

template <class I> Array<I> lowest_twins(const Graph<I>& graph)
{
    Array<uint64_t> keys(graph.size());
    Array<I> twin(graph.size());
    for_runs(graph.size(), [&](Slice rows) { twin_keys(graph, rows, keys.data()); });
    for_runs(graph.size(), [&](Slice rows) { find_twins(graph, keys.data(), rows, twin.data()); });
    return twin;
}

}  // namespace vok::solver::ordering
