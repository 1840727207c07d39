// The greedy rules of the cluster's dissection: its matching, its passes over a separator, and its order of a leaf.
// None draws a random number.
#pragma once

#include <bit>
#include <numeric>
#include <queue>

#include "core/solver/ordering/coarsening.hpp"
#include "core/solver/ordering/partition.hpp"

namespace vok::solver::ordering {

constexpr i64 matching_stride = 10, pair_weighs_less_than = 8192;

// A move that makes the separator lighter counts if it leaves no side with this share of both.
constexpr double largest_share_of_a_side = 0.58;

// A pass moves at most one in so many vertices.
constexpr i64 vertices_per_move = 6;

constexpr i64 largest_greedy_leaf = 25;

// Each vertex in turn takes the free neighbour behind its heaviest edge.
template <class I> MergedVertices<I> pairs_by_strides(const Graph<I>& graph)
{
    const I n = graph.size();
    MergedVertices<I> groups{Array<I>(n, -1), Array<I>{0}, {}};
    groups.members.reserve(n);
    for (i64 first = 0; first < matching_stride; ++first)
        for (i64 v = first; v < n; v += matching_stride) {
            if (groups.of[v] >= 0) continue;
            I mate = I(v), heaviest = 0;
            for (I k = graph.first[v]; k < graph.last[v]; ++k)
                if (const I u = graph.neighbours[k]; groups.of[u] < 0 && graph.edge_weight(k) > heaviest &&
                                                     graph.weights[u] + graph.weights[v] < pair_weighs_less_than) {
                    mate = u;
                    heaviest = graph.edge_weight(k);
                }
            groups.of[v] = groups.of[mate] = groups.size();
            groups.members.push_back(std::min(I(v), mate));
            if (mate != v) groups.members.push_back(std::max(I(v), mate));
            groups.first.push_back(I(groups.members.size()));
        }
    return groups;
}

// Moves vertices of the separator to one side, where each pulls its neighbours of the other side in: first those that
// gain, in their order, then those that cost nothing, then the cheapest. Keeps the moves up to the best cut.
template <class I> class GreedyPass {
public:
    Array<Side> side;
    i64 moves = 0, gain = 0;  // of those that were kept

    // On the finest graph, a move that gains doesn't renew the gains around it.
    GreedyPass(const Graph<I>& graph, const Array<Side>& start, Side to, i64 limit, bool finest)
        : side(start), graph_(graph), to_(to), from_(opposite(to)), gain_(graph.size()), entry_(graph.size(), -1)
    {
        list_separator();
        double best_share = share(), now = 0;
        i64 lightest = weights_[between], gained = 0;
        for (I v; std::ssize(moved_) <= limit && (v = select()) >= 0;) {
            if (now > largest_share_of_a_side && now > best_share && gain_[v] <= 0) break;
            gained += gain_[v];
            move(v, !finest || gain_[v] <= 0);
            now = share();
            if ((weights_[between] < lightest && now < largest_share_of_a_side) ||
                (weights_[between] <= lightest && now < best_share)) {
                moves = std::ssize(moved_);
                gain = gained;
                best_share = now;
                lightest = weights_[between];
            }
        }
        side = start;
        for (const I v : std::span(moved_).first(moves)) {
            side[v] = to;
            for (const I u : graph.row(v))
                if (side[u] == from_) side[u] = between;
        }
    }

private:
    double share() const
    {
        return double(std::max(weights_[left], weights_[right])) /
               double(std::max<i64>(weights_[left] + weights_[right], 1));
    }
    i64 gain_against(I v, Side other) const
    {
        i64 sum = graph_.weights[v];
        for (const I u : graph_.row(v)) sum -= graph_.weights[u] * I(side[u] == other);
        return sum;
    }

    // Vertices that would rather move the other way stay out of the lists until their gain grows.
    void list_separator()
    {
        for (I v = 0; v < graph_.size(); ++v) {
            weights_[side[v]] += graph_.weights[v];
            if (side[v] != between) continue;
            gain_[v] = gain_against(v, from_);
            if (gain_[v] > 0 || gain_[v] > gain_against(v, to_)) enter(v);
        }
    }
    void enter(I v)
    {
        if (gain_[v] < 0) {
            entry_[v] = I(costly_.size());
            costly_.push_back(v);
        }
        offer(v);
    }
    void offer(I v)
    {
        if (gain_[v] >= 0)
            (gain_[v] > 0 ? gaining_ : free_).push_back(v);
        else if (entry_[v] >= 0)
            cheapest_.emplace(gain_[v], -entry_[v]);
    }

    // Gains only grow, so the newest offer of a vertex comes first, and the others find it moved.
    I select()
    {
        while (next_gaining_ < gaining_.size())
            if (const I v = gaining_[next_gaining_++]; side[v] == between) return v;
        while (next_free_ < free_.size())
            if (const I v = free_[next_free_++]; side[v] == between) return v;
        for (; !cheapest_.empty(); cheapest_.pop())
            if (const I v = costly_[-cheapest_.top().second]; side[v] == between) return v;
        return -1;
    }

    void move(I v, bool renews)
    {
        const auto shift = [&](I u, Side there) {
            weights_[side[u]] -= graph_.weights[u];
            weights_[there] += graph_.weights[u];
        };
        shift(v, to_);
        side[v] = to_;
        moved_.push_back(v);
        // Until their gains are known, the pulled vertices count neither for the other side nor for the separator.
        pulled_.clear();
        for (const I u : graph_.row(v))
            if (side[u] == from_) {
                shift(u, between);
                side[u] = to_;
                pulled_.push_back(u);
            }
        for (const I u : pulled_) {
            gain_[u] = renews ? gain_against(u, from_) : -graph_.weight;
            for (const I w : renews ? graph_.row(u) : std::span<const I>())
                if (side[w] == between) {
                    gain_[w] += graph_.weights[u];
                    offer(w);
                }
        }
        for (const I u : pulled_) {
            side[u] = between;
            if (renews) enter(u);
        }
    }

    const Graph<I>& graph_;
    const Side to_, from_;
    SideWeights weights_{};
    Array<i64> gain_;
    Array<I> entry_;  // of a vertex in costly_
    Array<I> gaining_, free_, costly_, moved_, pulled_;
    size_t next_gaining_ = 0, next_free_ = 0;
    std::priority_queue<std::pair<i64, I>, Array<std::pair<i64, I>>> cheapest_;
};

// The better of two passes, one to each side; then two towards whichever side is the lighter.
template <class I> void refine_in_four_passes(const Graph<I>& graph, Array<Side>& side, bool finest)
{
    i64 limit = graph.size() / vertices_per_move;
    GreedyPass<I> leftwards(graph, side, left, limit, finest), rightwards(graph, side, right, limit, finest);
    side = std::move(leftwards.gain >= rightwards.gain ? leftwards.side : rightwards.side);
    if (limit == 1) return;
    for (int passes = 0; passes < 2; ++passes) {
        SideWeights weights{};
        for (I v = 0; v < graph.size(); ++v) weights[side[v]] += graph.weights[v];
        GreedyPass<I> pass(graph, side, weights[left] > weights[right] ? right : left, limit, finest);
        side = std::move(pass.side);
        limit = std::max<i64>(pass.moves, 1);
    }
}

// Only the vertices that touch both sides stay in the separator.
template <class I> void settle_separator(const Graph<I>& graph, Array<Side>& side)
{
    for (I v = 0; v < graph.size(); ++v) {
        if (side[v] != between) continue;
        bool touches[3] = {};
        for (const I u : graph.row(v)) touches[side[u]] = true;
        side[v] = !touches[left] ? right : touches[right] ? between : left;
    }
}

// Calls number(v) for the vertices of a leaf in their order. The next is the one with the fewest neighbours and
// numbered vertices that it reaches through numbered ones.
template <class I, class Number> void order_greedily(const Graph<I>& graph, const Number& number)
{
    uint32_t neighbours[largest_greedy_leaf] = {}, reached[largest_greedy_leaf] = {}, numbered = 0;
    for (I v = 0; v < graph.size(); ++v)
        for (const I u : graph.row(v)) neighbours[v] |= 1u << u;
    const auto score = [&](I v) { return graph.degree(v) + std::popcount(reached[v]); };
    for (I step = 0; step < graph.size(); ++step) {
        I next = -1;
        for (I v = 0; v < graph.size(); ++v)
            if (!(numbered >> v & 1) && (next < 0 || score(v) < score(next))) next = v;
        number(next);
        numbered |= 1u << next;
        const uint32_t joined = reached[next] | 1u << next;
        for (I v = 0; v < graph.size(); ++v)
            if (neighbours[v] & joined) reached[v] |= joined;
    }
}

}  // namespace vok::solver::ordering
