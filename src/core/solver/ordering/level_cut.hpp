// The first separator of the cluster's dissection: a deep structure of breadth-first levels is cut where half of the
// weight is passed, and the edges of that cut are covered by vertices.
#pragma once

#include <queue>

#include "core/solver/analysis/pattern.hpp"
#include "core/solver/ordering/levels.hpp"

namespace vok::solver::ordering {

// Vertices of the last level that are tried as a start. Each costs a search, and in a star all are in that level.
constexpr i64 most_starts = 8;

// A graph is cut between its components if each side then has at least this share of the weight.
constexpr double least_share_of_components = 0.25;

template <class I> class LevelStructure {
public:
    Array<I> level;  // 0 also for the vertices that the start doesn't reach
    I depth = 0;

    LevelStructure(const Graph<I>& graph, I start) : level(graph.size(), -1), graph_(&graph)
    {
        Array<I> queue{start};
        queue.reserve(graph.size());
        level[start] = 0;
        for (size_t next = 0; next < queue.size(); ++next)
            for (const I u : graph.row(queue[next]))
                if (level[u] < 0) depth = level[u] = level[queue[next]] + 1, queue.push_back(u);
        std::ranges::replace(level, I(-1), I(0));
    }

    // Vertices that touch no higher level sink towards the middle one and through it. This starts from ever higher
    // levels, for as long as the sides don't get less even. Returns the weight of the separator in the middle.
    i64 sink()
    {
        const I middle = depth / 2;
        i64 in_middle = 0, above = 0, separator = 0;
        for (I v = 0; v < graph_->size(); ++v) {
            if (level[v] >= middle) (level[v] > middle ? above : in_middle) += graph_->weights[v];
            if (level[v] == middle && touches_higher(v)) separator += graph_->weights[v];
        }
        Array<I> start, by_level, candidates, next, sunk;
        sort_by_level(start, by_level);
        const Pattern<I> levels = pattern_of(start, by_level);
        for (I top = middle; top < depth; ++top) {
            const double evenness_before = evenness(separator, above);
            candidates.assign(levels.row(top).begin(), levels.row(top).end());
            sunk.clear();
            for (I from = top; from >= middle - 1 && !candidates.empty(); --from, candidates.swap(next)) {
                const i64 weight = sink_from(from, candidates, next, sunk);
                if (from == middle + 1) above -= weight, in_middle += weight;
                if (from == middle) in_middle -= weight;
                if (top == middle && from == middle && middle > 0)
                    next.insert(next.end(), levels.row(middle - 1).begin(), levels.row(middle - 1).end());
            }
            if (evenness(in_middle, above) < evenness_before) {
                for (const I v : sunk) ++level[v];
                break;
            }
            separator = in_middle;
        }
        return separator;
    }

    // The low levels go to the left.
    Array<Side> halves() const
    {
        Array<I> start, by_level;
        sort_by_level(start, by_level);
        Array<Side> side(graph_->size(), right);
        i64 weight = 0;
        for (const I v : by_level)
            if (level[v] == 0 || weight <= graph_->weight / 2) side[v] = left, weight += graph_->weights[v];
        return side;
    }

private:
    void sort_by_level(Array<I>& start, Array<I>& vertices) const
    {
        list_by_key(
            graph_->size(), depth + 1, [&](i64 v) { return level[v]; }, start, vertices);
    }
    bool touches_higher(I v) const
    {
        return std::ranges::any_of(graph_->row(v), [&](I u) { return level[u] > level[v]; });
    }
    double evenness(i64 separator, i64 above) const
    {
        const auto [light, heavy] = std::minmax({graph_->weight - separator - above, above});
        return double(light + 1) / double(heavy + 1);
    }

    // Returns the weight that sank; `next` gets the vertices of the level below that may sink because of it.
    i64 sink_from(I from, const Array<I>& candidates, Array<I>& next, Array<I>& sunk)
    {
        i64 weight = 0;
        next.clear();
        for (const I v : candidates) {
            if (level[v] != from || touches_higher(v)) continue;
            --level[v], weight += graph_->weights[v];
            sunk.push_back(v), next.push_back(v);
            for (const I u : graph_->row(v))
                if (level[u] == from - 1) next.push_back(u);
        }
        return weight;
    }

    const Graph<I>* graph_;
};

// Tries the vertices of the last level as starts, one of each neighbourhood. A structure is better if it is deeper,
// or has a lighter separator.
template <class I> LevelStructure<I> deepest_levels(const Graph<I>& graph, I start)
{
    LevelStructure<I> best(graph, start);
    i64 lightest = std::ranges::count(best.level, best.depth / 2), starts = 0;
    Array<char> tried(graph.size(), false);
    tried[start] = true;
    const auto is_open = [&](I v) { return best.level[v] == best.depth && !tried[v]; };
    for (I v = 0; v < graph.size() && starts < most_starts; ++v) {
        if (!is_open(v)) continue;
        I candidate = v;
        for (const I u : graph.row(v))
            if (is_open(u) && graph.degree(u) < graph.degree(candidate)) candidate = u;
        for (const I u : graph.row(candidate)) tried[u] |= is_open(u);
        tried[candidate] = true, ++starts;
        LevelStructure<I> levels(graph, candidate);
        const i64 separator = levels.sink();
        if (levels.depth > best.depth || (levels.depth == best.depth && separator < lightest))
            best = std::move(levels), lightest = separator, start = candidate, v = -1;
    }
    best = {graph, start};
    best.sink();
    return best;
}

// Vertices join the separator in the order of their cut edges. Of the single edges that remain, the sides take turns.
template <class I> void cover_cut(const Graph<I>& graph, Array<Side>& side)
{
    Array<I> cut_edges(graph.size(), 0);
    std::priority_queue<std::pair<I, I>, Array<std::pair<I, I>>> queue;
    i64 given[2] = {};
    const auto take = [&](I v) {
        const Side other = opposite(side[v]);
        ++given[side[v]];
        side[v] = between, cut_edges[v] = 0;
        for (const I u : graph.row(v))
            if (side[u] == other && --cut_edges[u] > 0) queue.emplace(cut_edges[u], u);
    };
    for (I v = 0; v < graph.size(); ++v) {
        for (const I u : graph.row(v)) cut_edges[v] += side[u] != side[v];
        if (cut_edges[v] > 0) queue.emplace(cut_edges[v], v);
    }
    for (bool several = true; several && !queue.empty();) {
        const auto [edges, v] = queue.top();
        queue.pop();
        if (edges == cut_edges[v]) take(v), several = edges > 1;
    }
    for (I v = 0; v < graph.size(); ++v) {
        if (cut_edges[v] == 0) continue;
        const I u = *std::ranges::find(graph.row(v), opposite(side[v]), [&](I w) { return side[w]; });
        take(side[v] == (given[right] > given[left] ? left : right) ? v : u);
    }
}

template <class I> Array<Side> level_separator(const Graph<I>& graph)
{
    Levels<I> components(graph);
    components.search(0);
    Array<I> in_largest;
    if (!components.connected()) {
        Partition<I> cut = components.between_components();
        if (double(std::min(cut.weights[left], cut.weights[right])) >= least_share_of_components * double(graph.weight))
            return std::move(cut.side);
        in_largest = LevelStructure<I>(graph, components.farthest()).level;
    }
    I start = components.farthest();
    for (I v = graph.size() - 1; v >= 0; --v)
        if ((in_largest.empty() || in_largest[v] > 0) && graph.degree(v) <= graph.degree(start)) start = v;
    Array<Side> side = deepest_levels(graph, start).halves();
    cover_cut(graph, side);
    return side;
}

}  // namespace vok::solver::ordering
