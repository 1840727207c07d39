// The first separator of the cluster's dissection: a deep structure of breadth-first levels is cut where half of the
// weight is passed, and the edges of that cut are covered by vertices.
#pragma once

#include <limits>
#include <queue>

#include "core/solver/ordering/levels.hpp"
#include "core/solver/pattern.hpp"

namespace vok::solver::ordering {

// The search for a start ends when it has visited so many vertices and edges, or the graph so many times if that is
// more. A coarsened mesh needs less; but a star can't be coarsened, and all of its vertices are worth a try.
constexpr i64 least_patience = 1 << 21, patience_in_graphs = 12;

// A graph is cut between its components if each side then has at least this share of the weight.
constexpr double least_share_of_components = 0.25;

template <class I> i64 patience_with(const Graph<I>& graph)
{
    return std::max(least_patience, patience_in_graphs * (graph.size() + graph.edges));
}

template <class I> class LevelStructure {
public:
    // 0 also for the vertices that the start doesn't reach. With a depth of 2 or 3, some may sink to -1.
    Array<I> level;
    I depth = 0, reached = 0;
    i64 visits = 0;  // of vertices and edges, for this start

    explicit LevelStructure(const Graph<I>& graph)
        : level(graph.size()),
          graph_(&graph),
          higher_(graph.size()),
          found_(graph.size() + i64(1)),
          ready_(found_.size())
    {
    }

    void search(I start)
    {
        constexpr I unreached = std::numeric_limits<I>::max();
        std::ranges::fill(level, unreached);
        I *const levels = level.data(), *const found = found_.data();
        I count = 1;
        levels[start] = 0;
        found[0] = start;
        for (I next = 0; next < count; ++next) {
            const I v = found[next], above = levels[v] + 1;
            I higher = 0;
            for (const I u : graph_->row(v)) {
                const I before = levels[u];
                found[count] = u;
                count += before == unreached;
                higher += before >= above;
                levels[u] = std::min(before, above);
            }
            higher_[v] = higher;
        }
        reached = count;
        depth = levels[found[count - 1]];
        visits = graph_->size() + graph_->edges;
        if (reached < graph_->size()) std::ranges::replace(level, unreached, I(0));
    }

    // Vertices that touch no higher level sink towards the middle one and through it. This starts from ever higher
    // levels, for as long as the sides don't get less even. Returns the weight of the separator in the middle.
    i64 sink()
    {
        const I middle = depth / 2;
        Weights kept;
        I next = reached;  // ends at the first vertex that may sink
        while (next > 0 && level[found_[next - 1]] >= middle - 1) {
            const I v = found_[--next];
            if (level[v] > middle) kept.above += graph_->weights[v];
            if (level[v] == middle) kept.in_middle += graph_->weights[v];
            if (level[v] == middle && higher_[v] > 0) kept.separator += graph_->weights[v];
        }
        for (I top = middle; top < depth; ++top) {
            I ready = 0;
            for (; level[found_[next]] <= top; ++next) {
                ready_[ready] = found_[next];
                ready += higher_[found_[next]] == 0;
            }
            Weights trial = kept;
            if (!sink_ready(ready, trial) || evenness(trial) < evenness(kept)) {
                for (const I v : sunk_) ++level[v];
                break;
            }
            kept = trial;
        }
        return kept.separator;
    }

    // The low levels, from 0, go to the left.
    Array<Side> halves() const
    {
        Array<I> start, by_level;
        list_by_key(
            graph_->size(), depth + 1, [&](i64 v) { return level[v]; }, start, by_level);
        Array<Side> side(graph_->size(), right);
        i64 weight = 0;
        for (const I v : by_level)
            if (level[v] == 0 || weight <= graph_->weight / 2) {
                side[v] = left;
                weight += graph_->weights[v];
            }
        return side;
    }

private:
    struct Weights {
        i64 above = 0, in_middle = 0, separator = 0;
    };

    double evenness(const Weights& weights) const
    {
        const auto [light, heavy] = std::minmax({graph_->weight - weights.separator - weights.above, weights.above});
        return double(light + 1) / double(heavy + 1);
    }

    // Each vertex that sinks may free others, and itself once more. False if that goes on for too long.
    bool sink_ready(I count, Weights& weights)
    {
        const i64 patience = patience_with(*graph_);
        const I middle = depth / 2;
        I *const levels = level.data(), *const higher = higher_.data(), *const ready = ready_.data();
        sunk_.clear();
        while (count > 0 && visits <= patience) {
            const I v = ready[--count], from = levels[v];
            if (from < middle - 1) continue;
            I passed = 0;
            for (const I u : graph_->row(v)) {
                const bool below = levels[u] < from;
                passed += !below;
                higher[u] -= below;
                ready[count] = u;
                count += below & (higher[u] == 0);
            }
            --levels[v];
            higher[v] = passed;
            visits += 1 + graph_->degree(v);
            ready[count] = v;
            count += passed == 0;
            sunk_.push_back(v);
            if (from == middle + 1) {
                weights.above -= graph_->weights[v];
                weights.in_middle += graph_->weights[v];
            }
            if (from == middle) weights.in_middle -= graph_->weights[v];
        }
        weights.separator = weights.in_middle;
        return visits <= patience;
    }

    const Graph<I>* graph_;
    Array<I> higher_;  // how many neighbours of a vertex lie in a higher level
    Array<I> sunk_;    // in the last trial, once for each level

    // These two grow without a branch: a vertex is always written behind the end, and counted only if it belongs there.
    // None belongs there twice, so one place more than there are vertices is enough.
    Array<I> found_;  // the vertices in the order of the search, and so by their levels
    Array<I> ready_;  // a stack of those that have no higher neighbour
};

// Tries the vertices of the last level as starts, one of each neighbourhood. A structure is better if it is deeper,
// or has a lighter separator. `best` has just been searched from `start`.
template <class I> void deepen(const Graph<I>& graph, I start, LevelStructure<I>& best)
{
    i64 lightest = std::ranges::count(best.level, best.depth / 2), visits = 0;
    best.sink();
    LevelStructure<I> trial(graph);
    Array<char> tried(graph.size(), false);
    tried[start] = true;
    const auto is_open = [&](I v) { return best.level[v] == best.depth && !tried[v]; };
    for (I v = 0; v < graph.size() && visits < patience_with(graph); ++v) {
        if (!is_open(v)) continue;
        I candidate = v;
        for (const I u : graph.row(v))
            if (is_open(u) && graph.degree(u) < graph.degree(candidate)) candidate = u;
        for (const I u : graph.row(candidate)) tried[u] |= is_open(u);
        tried[candidate] = true;
        trial.search(candidate);
        const i64 separator = trial.sink();
        visits += trial.visits;
        if (trial.depth > best.depth || (trial.depth == best.depth && separator < lightest)) {
            std::swap(best, trial);
            lightest = separator;
            v = -1;
        }
    }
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
        side[v] = between;
        cut_edges[v] = 0;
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
        if (edges == cut_edges[v]) {
            take(v);
            several = edges > 1;
        }
    }
    for (I v = 0; v < graph.size(); ++v) {
        if (cut_edges[v] == 0) continue;
        const I u = *std::ranges::find(graph.row(v), opposite(side[v]), [&](I w) { return side[w]; });
        take(side[v] == (given[right] > given[left] ? left : right) ? v : u);
    }
}

// The first of those with the fewest neighbours.
template <class I, class Allowed> I thinnest_vertex(const Graph<I>& graph, const Allowed& allowed)
{
    I thinnest = -1;
    for (I v = 0; v < graph.size(); ++v)
        if (allowed(v) && (thinnest < 0 || graph.degree(v) < graph.degree(thinnest))) thinnest = v;
    return thinnest;
}

template <class I> Array<Side> level_separator(const Graph<I>& graph)
{
    LevelStructure<I> levels(graph);
    I start = thinnest_vertex(graph, [](I) { return true; });
    levels.search(start);
    if (levels.reached < graph.size()) {
        Levels<I> components(graph);
        components.search(0);
        Partition<I> cut = components.between_components();
        if (double(std::min(cut.weights[left], cut.weights[right])) >= least_share_of_components * double(graph.weight))
            return std::move(cut.side);
        levels.search(components.farthest());
        start = thinnest_vertex(graph, [&](I v) { return levels.level[v] > 0 || v == components.farthest(); });
        levels.search(start);
    }
    deepen(graph, start, levels);
    Array<Side> side = levels.halves();
    cover_cut(graph, side);
    return side;
}

}  // namespace vok::solver::ordering
