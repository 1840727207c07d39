// Cuts through edges: how they are made smaller, and the smallest vertex separator that covers one.
#pragma once

#include "core/solver/ordering/separator.hpp"

namespace vok::solver::ordering {

// The same passes as those of SeparatorRefiner; here a vertex moves straight from one side to the other.
template <class I> class EdgeCutRefiner {
public:
    EdgeCutRefiner(i64 vertices, const Price& price) : price_(price), gain_(vertices) {}

    // A separator that the cut still has joins the lighter side.
    void refine(const Graph<I>& graph, Partition<I>& cut)
    {
        const Side lighter = cut.weights[left] < cut.weights[right] ? left : right;
        for (const I v : std::exchange(cut.separator, {})) cut.side[v] = lighter;
        cut.weights[lighter] += std::exchange(cut.weights[between], 0);
        alternate_passes(cut, [&](Side to) { return pass(graph, cut, to); });
    }

private:
    bool pass(const Graph<I>& graph, Partition<I>& cut, Side to)
    {
        auto [size, patience] = start(graph, cut, opposite(to));
        cut.price = price_(size, cut.weights);
        size_t moves_kept = 0;
        SideWeights weights = cut.weights;
        for (I v; (v = queue_.pop()) != queue_.none;) {
            if (cut.side[v] == to) continue;
            if (weights[to] + graph.weights[v] > price_.heaviest_side()) break;
            cut.side[v] = to;
            moved_.push_back(v);
            size -= gain_[v];
            weights[to] += graph.weights[v];
            weights[opposite(to)] -= graph.weights[v];
            for (I k = graph.first[v]; k < graph.last[v]; ++k)
                if (const I u = graph.neighbours[k]; cut.side[u] != to) {
                    gain_[u] += 2 * graph.edge_weight(k);
                    queue_.push(u, gain_[u]);
                }
            if (const double price = price_(size, weights); price < cut.price) {
                cut.price = price;
                cut.weights = weights;
                moves_kept = moved_.size();
            } else if (patience.exhausted(moved_.size() - moves_kept, price, cut.price))
                break;
        }
        for (const I v : std::span(moved_).subspan(moves_kept)) cut.side[v] = opposite(to);
        return moves_kept > 0;
    }

    // Queues the vertices of this side that border the other. The number is the weight of the edges in the cut.
    std::pair<i64, Patience> start(const Graph<I>& graph, const Partition<I>& cut, Side from)
    {
        i64 size = 0, all_edges = 0;
        Array<I> border;
        for (I v = 0; v < graph.size(); ++v) {
            if (cut.side[v] != from) continue;
            I across = 0, all = 0;
            for (I k = graph.first[v]; k < graph.last[v]; ++k) {
                all += graph.edge_weight(k);
                across += graph.edge_weight(k) & -I(cut.side[graph.neighbours[k]] != from);
            }
            gain_[v] = across - (all - across);
            if (across > 0) border.push_back(v);
            size += across;
            all_edges += all;
        }
        const i64 typical_gain = all_edges / graph.size();
        moved_.clear();
        queue_.restart(typical_gain);
        for (const I v : border) queue_.push(v, gain_[v]);
        return {size, Patience(i64(border.size()), typical_gain)};
    }

    const Price price_;
    Array<I> gain_;  // by how much the cut gets lighter if this vertex moves
    Array<I> moved_;
    GainQueue<I> queue_;
};

// The fewest vertices that cover all edges of a cut, by König's theorem from a largest matching of those edges.
template <class I> class MinimumCover {
public:
    MinimumCover(const Graph<I>& graph, Partition<I>& cut)
        : graph_(graph), cut_(cut), mate_(graph.size(), none), came_from_(graph.size()), root_(graph.size())
    {
        for (I v = 0; v < graph.size(); ++v)
            if (cut.side[v] == left && std::ranges::any_of(graph.row(v), [&](I u) { return cut.side[u] == right; }))
                border_.push_back(v);
    }

    // Each matched edge gives its right end if a path from an unmatched vertex reaches it, and else its left end.
    void make_separator()
    {
        while (augment()) {
        }
        for (const I v : border_) {
            if (mate_[v] == none) continue;
            const I chosen = came_from_[mate_[v]] != none ? mate_[v] : v;
            cut_.weights[std::exchange(cut_.side[chosen], between)] -= graph_.weights[chosen];
            cut_.weights[between] += graph_.weights[chosen];
            cut_.separator.push_back(chosen);
        }
    }

private:
    static constexpr I none = -1;

    // Grows trees of alternating paths from all unmatched vertices on the left; each may lengthen the matching once.
    bool augment()
    {
        std::ranges::fill(came_from_, none);
        Array<I> reached;
        for (const I v : border_)
            if (mate_[v] == none) {
                root_[v] = v;
                reached.push_back(v);
            }
        bool longer = false;
        for (size_t next = 0; next < reached.size(); ++next) {
            const I v = reached[next];
            for (const I u : graph_.row(v)) {
                if (mate_[root_[v]] != none) break;
                if (cut_.side[u] != right || came_from_[u] != none) continue;
                came_from_[u] = v;
                if (mate_[u] == none) {
                    for (I end = u; end != none; end = std::exchange(mate_[came_from_[end]], end))
                        mate_[end] = came_from_[end];
                    longer = true;
                } else {
                    root_[mate_[u]] = root_[v];
                    reached.push_back(mate_[u]);
                }
            }
        }
        return longer;
    }

    const Graph<I>& graph_;
    Partition<I>& cut_;
    Array<I> border_;  // the left ends of the cut's edges
    Array<I> mate_, came_from_, root_;
};

}  // namespace vok::solver::ordering
