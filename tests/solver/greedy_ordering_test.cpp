// The rules of the cluster's dissection, one by one.
#include <gtest/gtest.h>

#include <set>

#include "core/solver/ordering/greedy.hpp"
#include "core/solver/ordering/level_cut.hpp"
#include "solver/problems.hpp"

namespace vok::test {
namespace {

using namespace solver::ordering;

Graph<i32> graph_of(i32 n, const Edges& edges)
{
    // Sets drop duplicate edges and sort the neighbours. Each edge is entered in both directions
    // and loops are left out.
    std::vector<std::set<i32>> rows(n);
    for (const auto& [v, u] : edges)
        if (v != u) {
            rows[v].insert(i32(u));
            rows[u].insert(i32(v));
        }
    Graph<i32> graph(n);
    for (i32 v = 0; v < n; ++v) {
        graph.first[v] = i32(graph.edges);
        graph.weights[v] = 1;
        graph.neighbours.insert(graph.neighbours.end(), rows[v].begin(), rows[v].end());
        // graph.edges serves as the running offset and ends as twice the number of edges. For
        // edges 0-2 and 2-4, vertex 0 gets the range 0 to 1, vertex 1 the empty range 1 to 1 and
        // vertex 2 the range 1 to 3.
        graph.last[v] = i32(graph.edges += std::ssize(rows[v]));
    }
    graph.weight = n;
    return graph;
}

// Sides are written as l, r, and | for the separator.
std::string text_of(const Array<Side>& sides)
{
    std::string text;
    for (const Side side : sides) text += "lr|"[side];
    return text;
}

// The inverse of text_of; the position of a letter in "lr|" is the value of its Side, so other
// letters must not occur.
Array<Side> sides_of(std::string_view text)
{
    Array<Side> sides;
    for (const char letter : text) sides.push_back(Side(std::string_view("lr|").find(letter)));
    return sides;
}

TEST(GreedyOrdering, NumbersALeaf)
{
    const auto order_of = [](const Edges& edges) {
        std::vector<i32> order;
        order_greedily(graph_of(5, edges), [&](i32 v) { order.push_back(v); });
        return order;
    };
    // The edges form the path 0-2-4-1-3, whose two ends are numbered first. In the star below, the
    // hub comes after its leaves.
    EXPECT_EQ(order_of({{0, 2}, {2, 4}, {4, 1}, {1, 3}}), (std::vector<i32>{0, 3, 4, 1, 2}));
    EXPECT_EQ(order_of({{0, 1}, {0, 2}, {0, 3}, {0, 4}}), (std::vector<i32>{1, 2, 3, 4, 0}));
}

TEST(GreedyOrdering, MatchesEveryTenthVertexFirstUnlessThePairIsTooHeavy)
{
    Graph<i32> path = graph_of(12, grid_edges(12, 1));
    path.weights[4] = path.weights[5] = pair_weighs_less_than / 2;
    // Vertex 0 takes 1 as pair 0, then 10 takes 9 as pair 1. The next stride finds 1 taken and
    // leaves 11 alone as 2. Then 2 takes 3, but 4 stays single: 3 is gone and the weight with 5
    // reaches the limit. 5 takes 6, and 7 takes 8.
    EXPECT_EQ(pairs_by_strides(path).of, (Array<i32>{0, 0, 3, 3, 4, 5, 5, 6, 6, 1, 1, 2}));
}

TEST(GreedyOrdering, FindsAFirstSeparator)
{
    const struct {
        Edges edges;
        std::string sides;
    } cases[] = {
        {{}, "l"},
        {grid_edges(2, 1), "ll"},
        {grid_edges(7, 1), "llll|rr"},
        // The first vertex with one neighbour hangs on the middle of a path, whose ends make deeper structures.
        {{{0, 4}, {1, 2}, {2, 3}, {3, 4}, {4, 5}, {5, 6}, {6, 7}}, "lllll|rr"},
        {{{0, 3}, {1, 4}, {2, 5}}, "lrrlrr"},
    };
    // The length of the expected text also gives the number of vertices. In the last case three
    // separate pairs are shared out whole, so no separator is needed.
    for (const auto& [edges, sides] : cases)
        EXPECT_EQ(text_of(level_separator(graph_of(i32(sides.size()), edges))), sides);
}

// Each trial looks at all vertices again, level by level. Returns the weight of the separator.
i64 sink_naively(const Graph<i32>& graph, Array<i32>& level, i32 depth)
{
    const i32 middle = depth / 2;
    // A vertex can't sink while it has a neighbour in a higher level, since the edge would then
    // span more than one level.
    const auto is_held = [&](i32 v) {
        return std::ranges::any_of(graph.row(v), [&](i32 u) { return level[u] > level[v]; });
    };
    // Vertices of the middle level separate only if they are held; the others count as left.
    // Adding 1 avoids a division by zero: sides of 3 and 7 give 4 / 8 = 0.5.
    const auto judge = [&] {
        SideWeights weights{};
        for (i32 v = 0; v < graph.size(); ++v)
            ++weights[level[v] > middle ? right : level[v] == middle && is_held(v) ? between : left];
        const auto [light, heavy] = std::minmax(weights[left], weights[right]);
        return std::pair(double(light + 1) / double(heavy + 1), weights[between]);
    };
    for (i32 top = middle; top < depth; ++top) {
        const Array<i32> before = level;
        const double evenness = judge().first;
        // Going downwards lets a vertex that has just left one level sink on through the next in
        // the same trial.
        for (i32 from = top; from >= middle - 1; --from)
            for (i32 v = 0; v < graph.size(); ++v) level[v] -= level[v] == from && !is_held(v);
        // A trial that makes the sides less even is undone as a whole and ends the search; an
        // equal result goes on.
        if (judge().first < evenness) {
            level = before;
            return judge().second;
        }
    }
    return judge().second;
}

TEST(GreedyOrdering, DeadEndsSink)
{
    std::mt19937 bits(1);
    for (i32 n = 2; n < 200; ++n) {
        Edges edges = random_edges(n, n % 4 * n / 16, n);
        // Ties each vertex to an earlier one, which keeps the graph connected. For n = 9 the
        // choice shrinks to v - 1, a plain path; other sizes reach up to 9 back.
        for (i32 v = 1; v < n; ++v) edges.emplace_back(v, v - 1 - bits() % std::min(v, 1 + n % 9));
        const Graph<i32> graph = graph_of(n, edges);
        LevelStructure<i32> levels(graph);
        levels.search(n / 3);
        // Copied before sink() changes the levels. The naive version then works on the copy, and
        // both the weight and the final levels must agree.
        Array<i32> expected = levels.level;
        EXPECT_EQ(levels.sink(), sink_naively(graph, expected, levels.depth)) << n;
        EXPECT_EQ(levels.level, expected) << n;
    }
}

TEST(GreedyOrdering, SinkingTakesTimeInProportionToTheGraph)
{
    // A path with two branches. One has a hub with many leaves at its end, each of which could sink by 1000 levels.
    constexpr i32 path = 3000, hub = path + 1000, n = 30'000;
    Edges edges = grid_edges(path, 1);
    // Vertices 3000 to 4000 form a chain from the middle of the path, and the remaining 25,999 all
    // hang on its end, the hub.
    for (i32 v = path; v < n; ++v) edges.emplace_back(v, v == path ? path / 2 : std::min(v - 1, hub));
    const Graph<i32> graph = graph_of(n, edges);
    LevelStructure<i32> levels(graph);
    levels.search(0);
    levels.sink();
    // Counts visits instead of measuring time, so the result doesn't depend on the machine.
    EXPECT_LE(levels.visits, patience_with(graph) + n);
}

TEST(GreedyOrdering, PassesThinASeparator)
{
    const struct {
        i32 width;
        std::string before, after;
    } cases[] = {
        {1, "llllll|||rrrrrr", "llllllll|rrrrrr"},              // the pass to the left wins a tie
        {1, "lllll|rrrrrrrrrrrrrrr", "lllll|rrrrrrrrrrrrrrr"},  // no way is better than the other
        {3, "lllllllll||l|||r||rrrrrrrrr", "llllllllllll|||rrrrrrrrrrrr"},
    };
    for (const auto& [width, before, after] : cases) {
        const i32 n = i32(before.size());
        Array<Side> sides = sides_of(before);
        // The third case is a grid of nine rows of three, where a ragged separator of seven
        // vertices shrinks to the one straight row 12, 13, 14.
        refine_in_four_passes(graph_of(n, grid_edges(width, n / width)), sides, false);
        EXPECT_EQ(text_of(sides), after);
    }
}

}  // namespace
}  // namespace vok::test
