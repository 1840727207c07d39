// Makes a vertex separator smaller by moves in the manner of Fiduccia and Mattheyses. A vertex that leaves the
// separator for one side pulls its neighbours of the other side in; all moves of a pass go the same way.
#pragma once

#include "core/solver/ordering/partition.hpp"

namespace vok::solver::ordering {

constexpr int most_passes = 10;

// When a pass gives up: after many moves without a better cut, or at a cut that is much worse than its best.
class Patience {
public:
    Patience(i64 border_vertices, i64 typical_gain)
        : moves_(size_t(std::min(moves_per_vertex * border_vertices, most_moves))),
          slack_(double(slack_gains * typical_gain))
    {
    }

    bool exhausted(size_t moves_since_best, double price, double best) const
    {
        return moves_since_best > moves_ || price > highest_hill * best + slack_;
    }

private:
    static constexpr i64 moves_per_vertex = 3, most_moves = 1000, slack_gains = 4;
    static constexpr double highest_hill = 1.1;

    size_t moves_;
    double slack_;
};

// Passes towards the lighter side and back, until neither way leads to a better cut.
template <class I, class Pass> void alternate_passes(const Partition<I>& cut, const Pass& improves)
{
    Side to = cut.weights[left] < cut.weights[right] ? left : right;
    for (int passes = 0, in_vain = 0; passes < most_passes && in_vain < 2; ++passes, to = opposite(to))
        in_vain = improves(to) ? 0 : in_vain + 1;
}

// Holds the workspace for graphs of up to so many vertices.
template <class I> class SeparatorRefiner {
public:
    SeparatorRefiner(i64 vertices, const Price& price) : price_(price), gain_(vertices) {}

    void refine(const Graph<I>& graph, Partition<I>& cut)
    {
        cut.price = price_(cut.weights[between], cut.weights);
        alternate_passes(cut, [&](Side to) { return pass(graph, cut, to); });
    }

private:
    // Goes on through worse cuts, and returns to the best one that it has seen. Until then the separator's list
    // only grows, and its end tells which vertices to put back.
    bool pass(const Graph<I>& graph, Partition<I>& cut, Side to)
    {
        const i64 typical_gain = graph.weight / graph.size();
        const Patience patience(i64(cut.separator.size()), typical_gain);
        start(graph, cut, opposite(to), typical_gain);
        size_t moves_kept = 0, listed_kept = cut.separator.size();
        SideWeights weights = cut.weights;
        for (I v; (v = queue_.pop()) != queue_.none;) {
            if (cut.side[v] != between) continue;
            if (weights[to] + graph.weights[v] > price_.heaviest_side()) break;
            const i64 pulled = move(graph, cut, v, to);
            weights[to] += graph.weights[v];
            weights[between] += pulled - graph.weights[v];
            weights[opposite(to)] -= pulled;
            if (const double price = price_(weights[between], weights); price < cut.price) {
                cut.price = price;
                cut.weights = weights;
                moves_kept = moved_.size();
                listed_kept = cut.separator.size();
            } else if (patience.exhausted(moved_.size() - moves_kept, price, cut.price))
                break;
        }
        for (const I v : std::span(moved_).subspan(moves_kept)) cut.side[v] = between;
        for (const I v : std::span(cut.separator).subspan(listed_kept)) cut.side[v] = opposite(to);
        cut.separator.resize(listed_kept);
        if (moves_kept > 0) std::erase_if(cut.separator, [&](I v) { return cut.side[v] != between; });
        return moves_kept > 0;
    }

    void start(const Graph<I>& graph, const Partition<I>& cut, Side from, i64 typical_gain)
    {
        moved_.clear();
        queue_.restart(typical_gain);
        for (const I v : cut.separator) {
            I gain = graph.weights[v];
            for (const I u : graph.row(v)) gain -= graph.weights[u] & -I(cut.side[u] == from);
            gain_[v] = gain;
            queue_.push(v, gain);
        }
    }

    // Returns the weight that was pulled into the separator.
    i64 move(const Graph<I>& graph, Partition<I>& cut, I v, Side to)
    {
        Side* const side = cut.side.data();
        const Side from = opposite(to);
        side[v] = to;
        moved_.push_back(v);
        i64 pulled = 0;
        for (const I u : graph.row(v)) {
            if (side[u] != from) continue;
            side[u] = between;
            cut.separator.push_back(u);
            const I weight = graph.weights[u];
            I gain = weight;
            for (const I w : graph.row(u)) {
                gain -= graph.weights[w] & -I(side[w] == from);
                if (side[w] == between) {
                    gain_[w] += weight;
                    queue_.push(w, gain_[w]);
                }
            }
            gain_[u] = gain;
            queue_.push(u, gain);
            pulled += weight;
        }
        return pulled;
    }

    const Price price_;
    Array<I> gain_;  // by how much the separator gets lighter if this vertex of it moves
    Array<I> moved_;
    GainQueue<I> queue_;
};

}  // namespace vok::solver::ordering
