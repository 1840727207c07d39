// What surrounds the dissection: the graph is made smaller before it, by pruning and compression, and the order and
// the separator tree are carried back to the caller's vertices after it.
#include "layer/solver/ordering/nested_dissection.hpp"

#include <cmath>
#include <limits>

#include "core/solver/ordering/quotient_graph.hpp"
#include "layer/solver/ordering/dissection.hpp"

namespace vok::solver {

namespace ordering {

namespace {

// Compression that leaves this share of the vertices isn't worth its while.
constexpr double useless_compression = 0.85;

// A row is dense if it is this many times longer than both the average and the root of the order. There are so few
// of them that a full block of theirs adds little fill.
constexpr double dense_row_factor = 10;

// Up to the first weight, and in sparser graphs up to the second, minimum degree finds about as good an order in a
// fraction of the time. "Sparser" limits the weight times the square of the average degree: it lets pass a grid of 4000
// points in the plane, and one of 1700 in space.
constexpr i64 small_weight = 1000, small_weight_if_sparse = 4000;
constexpr double sparse_up_to = 64'000;

// It also does for chains, trees and nets of any size, as long as their loops are short: those of streets add up to a
// grid, where it joins ever more vertices. Cell for cell, meshes of triangles have an average degree just below 3.
constexpr double degree_of_a_net = 2.8;
constexpr i64 widest_in_a_net = 200;
// On average. Hubs have more: they would be looked through for each of their neighbours.
constexpr double square_degree_of_a_net = 20;

// A net falls into so many subtrees, for threads to share, unless they would become too light.
constexpr i64 subtrees = 256, lightest_subtree = 500;

constexpr int unset = -1;

template <class I> struct Order {
    Array<I> position;
    Array<I> tree;  // first and last position of each node

    i64 leaves() const { return i64(tree.size()) / 4; }
};

// Leaves that no part reached become empty ranges, and no range starts behind the last position.
template <class I> void complete_tree(Order<I>& order)
{
    I reached = 0;
    for (i64 leaf = 0; leaf < order.leaves(); ++leaf) {
        I &first = order.tree[2 * leaf], &last = order.tree[2 * leaf + 1];
        if (first == unset) {
            first = reached + 1;
            last = reached;
        } else
            reached = std::max({reached, first, last});
    }
    for (size_t k = 0; k < order.tree.size(); k += 2)
        if (order.tree[k] >= I(order.position.size())) {
            --order.tree[k];
            --order.tree[k + 1];
        }
}

template <class I> Order<I> dissected(const Graph<I>& graph, const OrderingOptions& options)
{
    const i64 n = graph.size(), leaves = options.leaves;
    Order<I> order{Array<I>(n), Array<I>(4 * leaves, unset)};
    Dissector<I>(graph, options, order.position.data(), order.tree.data())
        .run({n, 0, options.components ? 0 : leaves, leaves});
    if (options.components && n > 0) {
        order.tree[0] = 0;
        order.tree[1] = I(n - 1);
    }
    complete_tree(order);
    return order;
}

// The members of a group get consecutive positions.
template <class I> Order<I> expanded(Order<I> order, const MergedVertices<I>& groups)
{
    Array<I> first(groups.size() + i64(1), 0);
    for (I g = 0; g < groups.size(); ++g) first[order.position[g] + 1] = groups.first[g + 1] - groups.first[g];
    std::partial_sum(first.begin(), first.end(), first.begin());
    Array<I> position(groups.of.size());
    for (I g = 0; g < groups.size(); ++g) {
        I next = first[order.position[g]];
        for (const I v : groups.members_of({g, 1})) position[v] = next++;
    }
    for (size_t k = 0; k < order.tree.size(); k += 2)
        if (order.tree[k] != unset) {
            order.tree[k] = first[order.tree[k]];
            order.tree[k + 1] = first[order.tree[k + 1] + 1] - 1;
        }
    return {std::move(position), std::move(order.tree)};
}

template <class I> bool may_be_a_net(const Graph<I>& graph)
{
    double squares = 0;
    for (I v = 0; v < graph.size(); ++v) squares += double(graph.degree(v)) * double(graph.degree(v));
    return double(graph.edges) <= degree_of_a_net * graph.size() && squares <= square_degree_of_a_net * graph.size();
}

// By minimum degree. Empty where a dissection is worth its time.
template <class I> Array<I> quick_positions(const Graph<I>& graph)
{
    Array<I> position(graph.size());
    const double degree = double(graph.edges) / graph.size();
    if (graph.weight <= small_weight ||
        (graph.weight <= small_weight_if_sparse && double(graph.weight) * degree * degree <= sparse_up_to)) {
        QuotientGraph<I>(graph).order(position.data());
        return position;
    }
    const i64 heaviest_subtree = std::max(graph.weight / subtrees, lightest_subtree);
    if (!may_be_a_net(graph) || !QuotientGraph<I>(graph, heaviest_subtree).order(position.data(), widest_in_a_net))
        position.clear();
    return position;
}

template <class I> Order<I> with_compression(Graph<I> graph, OrderingOptions options)
{
    if (options.quick_if_simple)
        if (Array<I> position = quick_positions(graph); !position.empty())
            return {std::move(position), Array<I>(4 * options.leaves, unset)};
    if (!options.compress) return dissected(graph, options);
    const I n = graph.size();
    Array<I> twins = lowest_twins(graph);
    if (count_groups(twins) >= useless_compression * n) return dissected(graph, options);
    const MergedVertices<I> groups = groups_of_twins(std::move(twins));
    // What compression saves is spent on better separators.
    if (groups.size() < n - groups.size() && options.separators == 1) options.separators = 2;
    graph = contracted(graph, groups);
    graph.edge_weights = Array<I>();
    return expanded(dissected(graph, options), groups);
}

template <class I> i64 highest_kept_degree(const Graph<I>& graph, const OrderingOptions& options)
{
    if (options.prune_above != OrderingOptions::dense_rows) return options.prune_above;
    const double n = graph.size();
    return i64(dense_row_factor * std::max(std::sqrt(n), double(graph.edges) / n));
}

// Pruned vertices take the last positions, and belong to the root of the tree.
template <class I> Order<I> with_pruning(Graph<I> graph, const OrderingOptions& options)
{
    const I n = graph.size();
    const i64 highest = highest_kept_degree(graph, options);
    I kept = 0;
    for (I v = 0; v < n; ++v) kept += graph.degree(v) <= highest;
    if (kept == n) return with_compression(std::move(graph), options);

    Array<I> vertices(n), position(n);
    std::array<I, 2> next{0, kept};
    for (I v = 0; v < n; ++v) vertices[position[v] = next[graph.degree(v) > highest]++] = v;
    graph = subgraph(graph, vertices, position, {0, kept});
    Order<I> order = with_compression(std::move(graph), options);
    for (I k = 0; k < kept; ++k) position[vertices[k]] = order.position[k];

    I* const root = &order.tree[order.leaves() > 1 ? 2 * (order.leaves() + 1) : 2];
    if (order.leaves() > 1 && (root[0] == unset || root[0] > root[1])) root[0] = kept;
    root[1] = n - 1;
    return {std::move(position), std::move(order.tree)};
}

template <class I, class S, class J>
void order_with(const Adjacency<S, J>& graph, const OrderingOptions& options, J* perm, J* iperm, J* tree)
{
    const Order<I> order = with_pruning(copied<I>(graph), options);
    for_runs(graph.vertices, [&](Slice run) {
        for (i64 v = run.first; v < run.first + run.size; ++v) perm[iperm[v] = J(order.position[v])] = J(v);
    });
    if (tree) std::ranges::copy(order.tree, tree);
}

// Indices of 32 bits are faster, and give the same order.
template <class S, class I> bool fits_32_bits(const Adjacency<S, I>& graph)
{
    const i64 n = graph.vertices;
    const i64 weight = graph.weights ? std::reduce(graph.weights, graph.weights + n, i64(0)) : n;
    return std::max<i64>(weight, n + graph.start[n]) < std::numeric_limits<i32>::max() / 2;
}

}  // namespace

}  // namespace ordering

template <class S, class I>
void nested_dissection(const Adjacency<S, I>& graph, const OrderingOptions& options, I* perm, I* iperm, I* tree)
{
    if (graph.vertices == 0) {
        if (tree) std::fill_n(tree, 4 * options.leaves, ordering::unset);
    } else if (ordering::fits_32_bits(graph))
        ordering::order_with<i32>(graph, options, perm, iperm, tree);
    else
        ordering::order_with<i64>(graph, options, perm, iperm, tree);
}

template <class I>
void dissect_branch(const Adjacency<I, I>& graph, const OrderingOptions& options, Branch branch, I* position, I* tree)
{
    ordering::Dissector<I>(ordering::copied<I>(graph), options, position, tree).run(branch);
}

template void dissect_branch(const Adjacency<i32, i32>&, const OrderingOptions&, Branch, i32*, i32*);
template void dissect_branch(const Adjacency<i64, i64>&, const OrderingOptions&, Branch, i64*, i64*);
template void nested_dissection(const Adjacency<i32, i32>&, const OrderingOptions&, i32*, i32*, i32*);
template void nested_dissection(const Adjacency<i64, i32>&, const OrderingOptions&, i32*, i32*, i32*);
template void nested_dissection(const Adjacency<i64, i64>&, const OrderingOptions&, i64*, i64*, i64*);

}  // namespace vok::solver
