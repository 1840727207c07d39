// Nested dissection: the order and its tree on graphs of every shape, its fill, and its exported entries.
#include <vok/solver.h>
#include <vok/solver_ordering.h>

#include <numeric>
#include <set>

#include "core/solver/ordering/edge_cut.hpp"
#include "core/solver/ordering/quotient_graph.hpp"
#include "core/testing.h"
#include "layer/solver/ordering/graphs.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

using Indices = std::vector<i32>;

// An undirected graph as neighbour lists. Building it through join() keeps the lists symmetric and
// free of loops and duplicates.
struct Graph {
    std::vector<Indices> rows;

    explicit Graph(i32 n) : rows(size_t(n)) {}
    i32 size() const { return i32(rows.size()); }

    void join(i32 u, i32 v)
    {
        // Looking in one list is enough, as each edge is entered in both. Generators rely on this
        // check: they may return the vertex itself to draw no edge, or repeat one.
        if (u == v || std::ranges::count(rows[u], v)) return;
        rows[u].push_back(v);
        rows[v].push_back(u);
    }

    // Compressed rows counted from `base`. The path 0-1-2 with base 1 gives the starts 1, 2, 4, 5
    // and the list 2, 1, 3, 2.
    template <class I> std::pair<std::vector<I>, std::vector<I>> arrays(I base = 0) const
    {
        std::vector<I> start{base}, list;
        for (const Indices& row : rows) {
            for (const i32 u : row) list.push_back(u + base);
            start.push_back(I(list.size()) + base);
        }
        return {start, list};
    }
};

// Five points, or with `corners` nine, around each node; each of a node's unknowns touches all of them.
Graph grid(i32 side, bool corners = false, i32 unknowns = 1)
{
    Graph graph(side * side * unknowns);
    // Only half of the directions are listed, because join() enters both ends. The step {0, 0}
    // connects the unknowns of one node with each other.
    for (i32 v = 0; v < graph.size(); ++v)
        for (const auto& [dx, dy] : {std::pair{0, 0}, {1, 0}, {0, 1}, {1, 1}, {-1, 1}}) {
            const i32 x = v / unknowns % side + dx, y = v / unknowns / side + dy;
            if (x < 0 || x >= side || y >= side || (dx * dy != 0 && !corners)) continue;
            for (i32 k = 0; k < unknowns; ++k) graph.join(v, (y * side + x) * unknowns + k);
        }
    return graph;
}

// Calls `neighbour` by rising v and then k, so a generator that draws random bits gives the same
// graph each time.
template <class Neighbour> Graph drawn(i32 n, i32 edges_of_each, const Neighbour& neighbour)
{
    Graph graph(n);
    for (i32 v = 0; v < n; ++v)
        for (i32 k = 0; k < edges_of_each; ++k) graph.join(v, neighbour(v, k));
    return graph;
}

Graph with_dense_rows(Graph graph, i32 count)
{
    // Vertex 7k gets every second vertex from k on as a neighbour; a count of 3 makes 0, 7 and 14
    // dense.
    for (i32 k = 0; k < count; ++k)
        for (i32 v = k; v < graph.size(); v += 2) graph.join(v, 7 * k);
    return graph;
}

struct Request {
    i32 leaves = 1, flags = VOK_PDS_ORDERING_COMPRESS, pruning = -1, separators = 1, base = 0, debug = 0;
};

// `perm` gives the vertex at a position and `iperm` the position of a vertex. `tree` holds pairs
// of first and last position, both included: the leaves' pairs, one spare pair, then the inner
// nodes from the root down.
struct Ordering {
    Indices perm, iperm, tree;
    i32 leaves = 0, status = 0;

    std::pair<i32, i32> range(i32 node) const { return {tree[2 * node], tree[2 * node + 1]}; }
    bool operator==(const Ordering&) const = default;
};

// The result counts from 0 whatever the request's base.
template <class I = i32> Ordering ordered(const Graph& graph, Request request = {})
{
    const auto [start, list] = graph.arrays<I>(request.base);
    const I n = graph.size(), base = request.base;
    // The leading 1 makes the options count; with 0 there the defaults apply.
    const I options[8] = {1, 3, 1, 2, request.debug, request.flags, request.pruning, request.separators};
    I leaves = request.leaves, status = 0;
    // Room for the number of leaves rounded up to a power of two, with four numbers for each. The
    // -9 shows entries that were never written.
    std::vector<I> perm(n, -9), iperm(n, -9), tree(4 * std::bit_ceil(unsigned(std::max(request.leaves, 1))), -9);
    // The index width picks the entry point: 4 / 8 is 0 for the 32-bit one, 8 / 8 is 1 for the
    // 64-bit one.
    const auto entry =
        std::get<sizeof(I) / 8>(std::pair(&vok_pds_lp64_metis_nodend_vavoviv_quv, &vok_pds_metis_nodend_vavoviv_quv));
    entry(&n, start.data(), list.data(), &base, options, perm.data(), iperm.data(), nullptr, tree.data(), &leaves,
          &status);
    const auto from_zero = [&](const std::vector<I>& numbers) {
        Indices result;
        for (const I number : numbers) result.push_back(i32(number - base));
        return result;
    };
    return {from_zero(perm), from_zero(iperm), from_zero(tree), i32(leaves), i32(status)};
}

// Checks a branch of the tree that ends before position `end`, notes the range of leaves below the node of each of
// its positions, and returns its first position.
i32 walk(const Ordering& order, i32 node, i32 leaf, i32 leaves, i32 end, std::vector<std::pair<i32, i32>>& below)
{
    // A single leaf is looked up by its own number, an inner node by `node`. The root of four
    // leaves is node 5, and its halves are 6 and 7.
    const auto [first, last] = order.range(leaves == 1 ? leaf : node);
    if (last >= first && first >= 0) {
        EXPECT_EQ(last, end - 1) << "node " << node << ", leaf " << leaf;
        std::fill(below.begin() + first, below.begin() + last + 1, std::pair(leaf, leaf + leaves));
        end = first;
    } else {
        // An empty leaf must end just before it starts; an empty inner node may also end at -1.
        EXPECT_TRUE(last == first - 1 || (leaves > 1 && last == -1)) << "node " << node << ", leaf " << leaf;
    }
    if (leaves == 1) return end;
    leaves /= 2;
    // A separator stands behind both halves, so the walk runs backwards: the second half has to
    // end where the separator begins, and the first where the second begins.
    return walk(order, node + 1, leaf, leaves, walk(order, node + leaves, leaf + leaves, leaves, end, below), below);
}

// A permutation, whose positions the tree's nodes cover in order; an edge stays within a node or leads to an ancestor.
void expect_dissection(const Graph& graph, const Ordering& order)
{
    ASSERT_EQ(order.status, 0);
    for (i32 q = 0; q < graph.size(); ++q) ASSERT_EQ(order.iperm.at(order.perm[q]), q);
    std::vector<std::pair<i32, i32>> below(graph.rows.size());
    // Reaching 0 proves that the nodes leave no gap, since each nonempty range had to end right
    // where the one after it began.
    ASSERT_EQ(walk(order, order.leaves + 1, 0, order.leaves, graph.size(), below), 0);
    for (i32 v = 0; v < graph.size(); ++v)
        for (const i32 u : graph.rows[v]) {
            if (order.iperm[u] < order.iperm[v]) continue;
            const auto lower = below[order.iperm[v]], higher = below[order.iperm[u]];
            // Two different branches have disjoint ranges of leaves, so an edge between them fails
            // here. An ancestor's range contains that of the node below it.
            ASSERT_TRUE(higher.first <= lower.first && lower.second <= higher.second) << "edge " << v << ", " << u;
        }
}

// The entries below the factor's diagonal: each row's entries, and all on their ways up the elimination tree.
i64 fill_of(const Graph& graph, const Ordering& order)
{
    Indices parent(graph.rows.size(), -1), seen_by(graph.rows.size(), -1);
    i64 entries = 0;
    for (i32 row = 0; row < graph.size(); ++row)
        for (const i32 u : graph.rows[order.perm[row]])
            for (i32 column = order.iperm[u]; column < row && seen_by[column] != row; column = parent[column]) {
                seen_by[column] = row;
                ++entries;
                if (parent[column] < 0) parent[column] = row;
            }
    return entries;
}

// The random shapes share one generator and are made in the order listed, so inserting or moving
// one changes those drawn after it. "few on many" joins 12 hubs to all other vertices but not to
// each other; "many components" is 401 small stars; "random tree" can fall apart, because a vertex
// may draw itself.
std::vector<std::pair<std::string, Graph>> shapes()
{
    std::mt19937 bits(1);
    return {{"one vertex", Graph(1)},
            {"one edge", drawn(2, 1, [](i32, i32) { return 0; })},
            {"small grid", grid(9)},
            {"grid", grid(45)},
            {"three unknowns", grid(25, true, 3)},
            {"dense rows", with_dense_rows(grid(40), 3)},
            {"no edges", Graph(1500)},
            {"star", drawn(3000, 1, [](i32, i32) { return 5; })},
            {"complete", drawn(260, 260, [](i32, i32 k) { return k; })},
            {"all but complete", drawn(300, 500, [&](i32, i32) { return i32(bits() % 300); })},
            {"few on many", drawn(1500, 12, [](i32 v, i32 k) { return v < 12 ? v : k; })},
            {"many components", drawn(2000, 1, [](i32 v, i32) { return v % 401; })},
            {"random tree", drawn(2500, 1, [&](i32 v, i32) { return i32(bits() % (v + 1)); })},
            {"random", drawn(1500, 4, [&](i32, i32) { return i32(bits() % 1500); })}};
}

TEST(Ordering, DissectsGraphsOfEveryShape)
{
    const Request requests[] = {{.leaves = 0},
                                {.leaves = 2, .flags = 0, .separators = 3},
                                {.leaves = 3, .base = 1},
                                {.leaves = 32, .separators = 0},
                                {.leaves = 8, .pruning = 30},
                                {.leaves = 2, .pruning = 1},
                                {.leaves = 4, .flags = VOK_PDS_ORDERING_COMPRESS | VOK_PDS_ORDERING_COMPONENTS}};
    for (const auto& [name, graph] : shapes())
        for (const Request& request : requests) {
            SCOPED_TRACE(name + ", request " + std::to_string(&request - requests));
            const Ordering order = ordered(graph, request);
            // `leaves` comes back as the number really used, a power of two: a request for 0
            // yields 1, and one for 3 yields 4.
            ASSERT_EQ(order.tree.size(), size_t(4 * order.leaves));
            EXPECT_EQ(order.range(order.leaves), std::pair(-1, -1));
            expect_dissection(graph, order);
        }
}

TEST(Ordering, DependsOnTheGraphAlone)
{
    // Neither the index width, nor the base, nor the number of leaves asked for may change the
    // permutation.
    for (const auto& [name, graph] : shapes())
        EXPECT_EQ(ordered(graph).perm, ordered<i64>(graph, {.leaves = 16, .base = 1}).perm) << name;

    // Large enough for matching in runs, and for searches side by side.
    std::mt19937 bits(1);
    Graph graph = grid(190);
    // Adds slanted edges at random; one that repeats a vertical edge of the grid is dropped by
    // join(). The bound keeps v + 191 inside the graph.
    for (i32 v = 0; v + 191 < graph.size(); ++v) graph.join(v + i32(bits() % 2), v + 190 + i32(bits() % 2));
    std::optional<Ordering> first;
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        const Ordering order = ordered(graph, {.leaves = 8});
        // The first thread count supplies the reference and is the only one checked as a
        // dissection; the others must match it exactly, tree included.
        if (!first) expect_dissection(graph, first.emplace(order));
        EXPECT_TRUE(order == *first) << threads << " threads";
    }
}

TEST(Ordering, LeavesLittleFill)
{
    // Straight cuts through the middle give the nine-point grid 7.75 n log2(side) - 24.3 n entries. Slanted ones do
    // much better for five points, and a tree or a star needs no fill at all.
    constexpr i32 side = 127;
    // About 509,000 entries for this side, so the first limit is near 549,000 and the second near
    // 305,000.
    const double straight = side * side * (7.75 * std::log2(side) - 73 / 3.0) + 31 * side * std::log2(side);
    const auto fill = [](const Graph& graph) { return double(fill_of(graph, ordered(graph))); };
    EXPECT_LT(fill(grid(side, true)), 1.08 * straight);
    EXPECT_LT(fill(grid(side)), 0.6 * straight);
    // Three dense vertices placed late can add a full row each, hence the extra 3 n.
    EXPECT_LT(fill(with_dense_rows(grid(side), 3)), 0.75 * straight + 3 * side * side);
    // Without fill there is one entry for each of the 2999 edges.
    EXPECT_EQ(fill(drawn(3000, 1, [](i32, i32) { return 5; })), 2999);
    std::mt19937 bits(1);
    EXPECT_LT(fill(drawn(5000, 1, [&](i32 v, i32) { return i32(bits() % std::max(v, 1)); })), 1.03 * 5000);
}

// The order that small systems get instead of a dissection, with and without weights.
TEST(MinimumDegree, FillsAboutAsLittleAsADissection)
{
    for (const auto& [name, graph] : shapes())
        for (const i32 heaviest : {1, 7}) {
            SCOPED_TRACE(name + ", weights up to " + std::to_string(heaviest));
            const auto [start, list] = graph.arrays<i32>();
            Indices weights(graph.size());
            // With `heaviest` 1 every weight is 1; with 7 the weights cycle from 1 to 7.
            for (i32 v = 0; v < graph.size(); ++v) weights[v] = 1 + v % heaviest;
            const solver::ordering::Adjacency<i32, i32> adjacency{graph.size(), start.data(), list.data(),
                                                                  weights.data()};
            Ordering order;
            order.iperm.assign(graph.size(), -1);
            order.perm = order.iperm;
            solver::ordering::QuotientGraph<i32>(solver::ordering::copied<i32>(adjacency)).order(order.iperm.data());
            // Inverts the positions. `at` throws on one out of range, and a position given twice
            // leaves a -1 behind that the next check finds.
            for (i32 v = 0; v < graph.size(); ++v) order.perm.at(order.iperm[v]) = v;
            ASSERT_EQ(std::ranges::count(order.perm, -1), 0);
            const double most = heaviest == 1 ? 1.25 : 1.6;  // the weights ask for other fill
            // Where the dissection leaves no entries at all, the limit is 0 for this order too.
            EXPECT_LE(double(fill_of(graph, order)), most * double(fill_of(graph, ordered(graph))));
        }
}

// No level of a search separates two tangles that touch in a few vertices; coarsening finds them.
TEST(Ordering, FindsTheWaistBetweenTwoTangles)
{
    std::mt19937 bits(1);
    // A neighbour has the parity of its vertex, so even and odd vertices form two tangles. The 30
    // edges added next are their only links.
    Graph graph = drawn(6000, 4, [&](i32 v, i32) { return i32(bits() % 3000 * 2) + v % 2; });
    for (i32 v = 0; v < 60; v += 2) graph.join(v, v + 1);
    const Ordering order = ordered(graph, {.leaves = 2});
    // Node 3 is the root of two leaves. One end of each link is enough to part the tangles, which
    // makes 30 vertices in the last positions.
    EXPECT_EQ(order.range(3), std::pair(5970, 5999));
}

TEST(Ordering, SplitsEvenASmallGraphOnce)
{
    const Graph path = drawn(9, 1, [](i32 v, i32) { return std::max(v - 1, 0); });
    EXPECT_EQ(ordered(path, {.leaves = 2}).tree, (Indices{0, 3, 4, 7, -1, -1, 8, 8}));
    // The halves of four vertices are not cut again: they stay in the inner nodes 6 and 7, and the
    // four leaves below them are empty, written as 1, 0.
    EXPECT_EQ(ordered(path, {.leaves = 4}).tree, (Indices{1, 0, 1, 0, 1, 0, 1, 0, -1, -1, 8, 8, 0, 3, 4, 7}));
}

TEST(Ordering, KeepsTwinsAndComponentsTogetherAndPrunedVerticesLast)
{
    const Ordering twins = ordered(grid(30, true, 2));
    // The two unknowns of a grid node have the same neighbours apart from each other, so
    // compression must number them side by side.
    for (size_t v = 0; v < twins.iperm.size(); v += 2) ASSERT_EQ(twins.iperm[v + 1], twins.iperm[v] + 1);

    const Graph chains = drawn(1500, 1, [](i32 v, i32) { return v < 50 ? v : v - 50; });
    const Ordering components = ordered(chains, {.flags = VOK_PDS_ORDERING_COMPONENTS});
    // There are 50 chains of 30 vertices, and v % 50 names the chain. Each run of 30 positions
    // must hold a single one.
    for (size_t q = 0; q < 1500; ++q) ASSERT_EQ(components.perm[q] % 50, components.perm[q / 30 * 30] % 50);

    const Ordering pruned = ordered(with_dense_rows(grid(30), 3), {.pruning = 100});
    EXPECT_EQ(Indices(pruned.perm.end() - 3, pruned.perm.end()), (Indices{0, 7, 14}));
    // The 897 remaining vertices fill positions 0 to 896. The spare pair then holds the last
    // position, 899, which takes in the three that were set aside.
    EXPECT_EQ(pruned.tree, (Indices{0, 896, -1, 899}));
}

// The solver's own options are the only ones that both prune and compress.
TEST(Ordering, SetsDenseRowsAsideForTheSolver)
{
    const Graph graph = with_dense_rows(grid(40, true, 2), 2);
    Indices start{1}, columns;
    std::vector<double> values, b(graph.rows.size(), 1), x(b.size(), NAN);
    for (i32 v = 0; v < graph.size(); ++v) {
        columns.push_back(v + 1);
        // The diagonal exceeds the number of neighbours by 1 and each neighbour contributes -1, so
        // every row sums to 1. The matrix is positive definite, and a right side of ones has ones
        // as its solution. Only the upper triangle is stored, counted from 1.
        values.push_back(double(graph.rows[v].size()) + 1);
        for (const i32 u : graph.rows[v])
            if (u > v) {
                columns.push_back(u + 1);
                values.push_back(-1);
            }
        start.push_back(i32(columns.size()) + 1);
    }
    void* pt[64] = {};
    i32 iparm[64] = {}, error;
    const i32 one = 1, silent = 0, definite = 2, n = graph.size();
    for (const i32 phase : {13, -1}) {
        vok_pds_lp64_vavoviv(pt, &one, &one, &definite, &phase, &n, values.data(), start.data(), columns.data(),
                             nullptr, &one, iparm, &silent, b.data(), x.data(), &error);
        ASSERT_EQ(error, 0);
    }
    expect_near(x, b, tolerance<double>(n));
}

TEST(Ordering, DefaultsHoldUnlessOptionsAreGiven)
{
    const Graph graph = grid(20, true, 2);
    const auto [start, list] = graph.arrays<i32>();
    // The leading 0 says that no options are given, so the odd numbers behind it must have no
    // effect.
    const i32 n = graph.size(), base = 0, options[8] = {0, 9, 9, 9, 1, 2, 1, 9};
    // A status that is nonzero on entry makes the call return with everything untouched, the
    // status included.
    for (i32 status : {0, 5}) {
        Ordering order{Indices(n), Indices(n), Indices(4), 1, status};
        const Ordering before = order;
        vok_pds_lp64_metis_nodend_vavoviv_quv(&n, start.data(), list.data(), &base, options, order.perm.data(),
                                              order.iperm.data(), nullptr, order.tree.data(), &order.leaves,
                                              &order.status);
        EXPECT_TRUE(order == (status ? before : ordered(graph)));
    }
    testing::internal::CaptureStdout();
    ordered(graph, {.debug = VOK_PDS_ORDERING_TIMED});
    EXPECT_TRUE(testing::internal::GetCapturedStdout().starts_with("Nested dissection: "));
}

TEST(Ordering, ReportsEveryFailedAllocation)
{
    const Graph graph = grid(70, false, 2);
    const Ordering expected = ordered(graph);
    // Lets the first `allocations` requests succeed, in growing steps: 0 to 6 one by one, then 8,
    // 10, 12, 15. The loop ends once the limit is high enough for the full result; before that, a
    // run must report the lack of memory and not return a wrong order.
    for (i64 allocations = 0;; allocations += 1 + allocations / 6) {
        vok_core_test_fail_allocations_after(allocations);
        const Ordering order = ordered(graph);
        // Lifted before the comparison, so that the checks themselves are not cut short.
        vok_core_test_fail_allocations_after(-1);
        if (order == expected) return;
        ASSERT_EQ(order.status, VOK_PDS_NO_MEMORY);
    }
}

// The graph as a branch whose labels run backwards, with four leaves.
template <class I, class Control, class Record, class Step>
Ordering branch_with(const Graph& graph, Control& control, const Indices& weights, Step step)
{
    const auto [start, list] = graph.arrays<I>();
    const I n = graph.size();
    const std::vector<I> typed_weights(weights.begin(), weights.end());
    std::vector<I> labels(n), positions(n, -9), tree(16, -1);
    // Vertex v gets the label n - 1 - v. The positions come back by label, which is why they are
    // read in reverse below.
    std::iota(labels.rbegin(), labels.rend(), 0);
    const Record record{n, I(list.size()), 1, start.data(), list.data(), typed_weights.data(), labels.data()};
    I status = 0;
    step(&control, &record, positions.data(), 1.1f, n, tree.data(), 0, 4, 1, 0, 4, &status);
    Ordering order{Indices(n), Indices(positions.rbegin(), positions.rend()), Indices(tree.begin(), tree.end()), 4,
                   i32(status)};
    // After a failure the positions may still be -9, and `at` would throw on them.
    for (i32 v = 0; v < n && status == 0; ++v) order.perm.at(order.iperm[v]) = v;
    // A leaf that the call left alone reads -1, -1; changing it to 0, -1 makes it the empty range
    // that walk() accepts.
    for (i32 leaf = 0; leaf < 4; ++leaf)
        if (order.tree[2 * leaf] == -1) order.tree[2 * leaf] = 0;
    return order;
}

Ordering branch(const Graph& graph, i32 operation, const Indices& weights = {})
{
    // Runs the branch in both index widths, with timing asked for in the wide one only. Equal
    // results show that neither the width nor the timing affects the order, and the narrow clock
    // must stay at 0.
    vok_pds_lp64_ordering_control narrow{100, 0, operation, 1, 0};
    vok_pds_ordering_control wide{100, VOK_PDS_ORDERING_TIMED, operation, 1, 0};
    const Ordering order = branch_with<i32, vok_pds_lp64_ordering_control, vok_pds_lp64_ordering_graph>(
        graph, narrow, weights, vok_pds_lp64_metis_mlevelnesteddissection_vavoviv);
    const Ordering same = branch_with<i64, vok_pds_ordering_control, vok_pds_ordering_graph>(
        graph, wide, weights, vok_pds_metis_mlevelnesteddissection_vavoviv);
    EXPECT_TRUE(order == same);
    EXPECT_EQ(narrow.separator_seconds, 0);
    EXPECT_TRUE(operation == VOK_PDS_ORDERING_BY_EDGES || wide.separator_seconds == 0);
    return order;
}

TEST(Branch, IsCutThroughVerticesOrEdges)
{
    std::mt19937 bits(1);
    for (const i32 operation : {VOK_PDS_ORDERING_BY_VERTICES, VOK_PDS_ORDERING_BY_EDGES}) {
        for (const auto& [name, graph] : shapes()) {
            SCOPED_TRACE(name + ", operation " + std::to_string(operation));
            expect_dissection(graph, branch(graph, operation));
            Indices weights(graph.rows.size());
            // About one vertex in 200 outweighs the rest by far, so an even split by weight is
            // often impossible.
            for (i32& weight : weights) weight = bits() % 200 ? 1 + i32(bits() % 3) : 100000;
            expect_dissection(graph, branch(graph, operation, weights));
        }
        const auto [first, last] = branch(grid(80, true), operation).range(5);
        // A straight cut through this grid takes 80 vertices; the root separator may have a tenth
        // more.
        EXPECT_LE(last - first + 1, 88);
    }
    EXPECT_EQ(branch(grid(5), 1).status, VOK_PDS_BAD_ARGUMENT);
}

TEST(Branch, LongerThanAnyMemoryIsRefused)
{
    vok_pds_ordering_control control{100, 0, VOK_PDS_ORDERING_BY_VERTICES, 1, 0};
    vok_pds_ordering_graph graph{};
    graph.vertices = INT64_MAX;
    i64 error = 0;
    // The arrays are null, so the size has to be refused before anything is read from them.
    vok_pds_metis_mlevelnesteddissection_vavoviv(&control, &graph, nullptr, 1, 0, nullptr, 0, 1, 0, 0, 0, &error);
    EXPECT_EQ(error, VOK_PDS_NO_MEMORY);
}

TEST(Branch, IsHalvedByWeight)
{
    const Graph path = drawn(1000, 1, [](i32 v, i32) { return std::max(v - 1, 0); });
    Indices weights(1000, 1);
    // The first 100 vertices weigh 900 together, as much as the other 900. The middle by weight is
    // therefore at vertex 100, not 500, and the separator comes last in the order.
    std::fill_n(weights.begin(), 100, 9);
    EXPECT_NEAR(branch(path, VOK_PDS_ORDERING_BY_VERTICES, weights).perm.back(), 100, 1);
}

TEST(MinimumCover, HasAsFewVerticesAsAnyCover)
{
    namespace ordering = solver::ordering;
    constexpr i32 half = 7;
    std::mt19937 bits(1);
    for (i32 round = 0; round < 200; ++round) {
        Graph graph(2 * half);
        for (i32 edges = round % 20; edges-- > 0;) graph.join(i32(bits() % half), half + i32(bits() % half));
        size_t fewest = half;
        // Tries each of the 128 subsets of the left side. A left vertex outside the subset leaves
        // its edges to their right ends, so those must join the cover; the smallest result over
        // the subsets is the true minimum.
        for (unsigned chosen = 0; chosen < 1 << half; ++chosen) {
            std::set<i32> cover;
            for (i32 v = 0; v < half; ++v)
                chosen >> v & 1 ? void(cover.insert(v)) : cover.insert(graph.rows[v].begin(), graph.rows[v].end());
            fewest = std::min(fewest, cover.size());
        }
        const auto [start, list] = graph.arrays<i32>();
        ordering::Partition<i32> cut{Array<ordering::Side>(2 * half, ordering::right), {}};
        std::fill_n(cut.side.begin(), half, ordering::left);
        const auto copy = ordering::copied<i32>(ordering::Adjacency<i32, i32>{2 * half, start.data(), list.data()});
        ordering::MinimumCover<i32>(copy, cut).make_separator();
        // The size alone would not do: the loop below also checks that each edge has an end in the
        // separator.
        EXPECT_EQ(cut.separator.size(), fewest);
        for (i32 v = 0; v < half; ++v)
            for (const i32 u : graph.rows[v])
                ASSERT_TRUE(cut.side[v] == ordering::between || cut.side[u] == ordering::between);
    }
}

TEST(Ordering, TellsWhenContractionIsWorkForAThread)
{
    const struct {
        // Neighbouring cases differ by one in `size` to pin down both limits: 897 and 898 for the
        // small graph, 16375 and 16376 for the larger. The last case has so many edges that adding
        // to them in 32 bits would overflow.
        i32 vertices, edges, constraints, size, threads;
    } cases[] = {{100, 400, 1, 897, 1},    {100, 400, 1, 898, 0},      {500, 2000, 1, 16375, 0},
                 {500, 2000, 1, 16376, 1}, {500, 2000, 512, 16376, 0}, {100, 1600, 1, 16376, 0},
                 {100, 400, 1, 16376, 0},  {0, 0, 1, 16376, 0},        {9, INT32_MAX, 1, 16376, 1}};
    for (const auto& c : cases) {
        const vok_pds_lp64_ordering_graph graph{c.vertices, c.edges, c.constraints, nullptr, nullptr, nullptr, nullptr};
        i32 threads = -9;
        vok_pds_lp64_metis_ccgraphgettunedthreads(nullptr, &graph, c.size, &threads);
        EXPECT_EQ(threads, c.threads) << "case " << &c - cases;
    }
}

}  // namespace
}  // namespace vok::test
