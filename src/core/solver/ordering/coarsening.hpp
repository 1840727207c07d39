// Smaller graphs that stand for a larger one: vertices are put into groups, and each group becomes one vertex.
#pragma once

#include <bit>
#include <numeric>

#include "core/solver/ordering/graph.hpp"

namespace vok::solver::ordering {

template <class I> struct MergedVertices {
    Array<I> of;       // the group of each vertex
    Array<I> first;    // group g is members[first[g]] to members[first[g + 1] - 1]
    Array<I> members;  // ascending within a group

    I size() const { return I(first.size()) - 1; }
    std::span<const I> members_of(Slice groups) const
    {
        return {members.data() + first[groups.first], members.data() + first[groups.first + groups.size]};
    }
};

// Pairs of vertices along heavy edges. Runs of vertices can be matched side by side, and their seams afterwards.
template <class I> class Matching {
public:
    Matching(const Graph<I>& graph, i64 heaviest_pair, Seed seed)
        : graph_(graph),
          heaviest_pair_(heaviest_pair),
          noise_(uint32_t(seed.bits) | 1),
          mate_(graph.size()),
          appeal_(graph.size())
    {
    }

    // Touches only the vertices of the run. Those that would rather have a partner outside of it stay single.
    void match_within(Slice run)
    {
        for (I v = I(run.first), end = I(run.first + run.size); v < end; ++v) {
            mate_[v] = none;
            appeal_[v] = appeal_of(v);
        }
        match(run);
    }

    void match_seams() { match({0, graph_.size()}); }

    MergedVertices<I> finish()
    {
        if (std::ranges::count(mate_, none) > graph_.size() / most_single) match_siblings();
        return pairs();
    }

private:
    static constexpr I none = -1;
    static constexpr int most_single = 3;           // one vertex in so many may stay single
    static constexpr float noise_share = 0x1p-35f;  // of a 32-bit integer: a sixteenth at the most

    static bool holds(Slice run, I v) { return uint64_t(v - run.first) < uint64_t(run.size); }

    bool may_pair(I v, I u) const { return graph_.weights[v] + graph_.weights[u] <= heaviest_pair_; }

    void pair(I v, I u)
    {
        mate_[v] = u;
        mate_[u] = v;
        appeal_[v] = appeal_[u] = 0;
    }

    void match(Slice run)
    {
        for (I v = I(run.first); v < run.first + run.size; ++v) {
            if (mate_[v] != none) continue;
            const I u = best_partner(v, run);
            if (u != v && holds(run, u) && may_pair(v, u)) pair(v, u);
        }
    }

    // A heavy edge to a light vertex keeps the groups round and alike; chance decides among near equals.
    float appeal_of(I v) const
    {
        const uint32_t chance = uint32_t(v + 1) * noise_;
        return (1 + float(i32((chance ^ chance >> 15) * noise_)) * noise_share) / float(graph_.weights[v]);
    }

    // The one with the largest (weight of the edge)^2 / (weight of the vertex); v itself if none is free.
    I best_partner(I v, Slice run) const
    {
        const I first = graph_.first[v], last = graph_.last[v];
        uint64_t best = 0;
        for (I k = first; k < last; ++k) {
            const I u = graph_.neighbours[k];
            const float edge = float(graph_.edge_weight(k)), appeal = holds(run, u) ? appeal_[u] : appeal_of(u);
            // Ratings compare as their bits do, and the largest of some integers is found without branches.
            best = std::max(best, uint64_t(std::bit_cast<uint32_t>(edge * edge * appeal)) << 32 | uint32_t(k - first));
        }
        return best >> 32 ? graph_.neighbours[first + I(uint32_t(best))] : v;
    }

    // A star has one pair only. Its other vertices are paired because they have a neighbour in common, and those
    // without any neighbour likewise.
    void match_siblings()
    {
        const I n = graph_.size();
        Array<I> waiting(n + i64(1), none);
        for (I v = 0; v < n; ++v) {
            if (mate_[v] != none) continue;
            I& sibling = waiting[closest_neighbour(v)];
            if (sibling != none && may_pair(v, sibling))
                pair(v, std::exchange(sibling, none));
            else if (sibling == none || graph_.weights[v] < graph_.weights[sibling])
                sibling = v;
        }
    }

    // The number of vertices if v has none.
    I closest_neighbour(I v) const
    {
        if (graph_.degree(v) == 0) return graph_.size();
        I best = graph_.first[v];
        for (I k = best + 1; k < graph_.last[v]; ++k)
            if (graph_.edge_weight(k) > graph_.edge_weight(best)) best = k;
        return graph_.neighbours[best];
    }

    // Numbered by their lower members, so that neighbours stay near each other in memory.
    MergedVertices<I> pairs() const
    {
        const I n = graph_.size();
        MergedVertices<I> groups{Array<I>(n), Array<I>(n + i64(1)), Array<I>(n + i64(1))};
        I count = 0, listed = 0;
        // `first` holds each group's lower member until its place in the list is known.
        for (I v = 0; v < n; ++v) {
            groups.first[count] = v;
            count += (mate_[v] == none) | (mate_[v] > v);
        }
        for (I group = 0; group < count; ++group) {
            const I v = std::exchange(groups.first[group], listed), mate = std::max(mate_[v], v);
            groups.of[v] = groups.of[mate] = group;
            groups.members[listed] = v;
            groups.members[listed + 1] = mate;
            listed += 1 + (mate != v);
        }
        groups.first[count] = n;
        groups.first.resize(count + 1);
        return groups;
    }

    const Graph<I>& graph_;
    const i64 heaviest_pair_;
    const uint32_t noise_;
    Array<I> mate_;
    Array<float> appeal_;  // as a partner; 0 once it has one
};

// Twins are neighbours that have all other neighbours in common, as the unknowns of one node of a mesh do. They
// are told by a key of 64 bits; should two keys agree by chance, the order is a little worse and still an order.
template <class I> void twin_keys(const Graph<I>& graph, Slice rows, uint64_t* keys)
{
    const auto share = [](I v) { return Seed{}[v].bits; };
    for (I v = I(rows.first); v < rows.first + rows.size; ++v) {
        keys[v] = share(v);
        for (const I u : graph.row(v)) keys[v] += share(u);
    }
}

// The lowest twin of each vertex, which may be the vertex itself.
template <class I> void find_twins(const Graph<I>& graph, const uint64_t* keys, Slice rows, I* twin)
{
    for (I v = I(rows.first); v < rows.first + rows.size; ++v) {
        twin[v] = v;
        for (const I u : graph.row(v))
            if (keys[u] == keys[v]) twin[v] = std::min(twin[v], u);
    }
}

template <class I> I count_groups(const Array<I>& twin)
{
    I count = 0;
    for (I v = 0, n = I(twin.size()); v < n; ++v) count += twin[v] == v;
    return count;
}

template <class I> MergedVertices<I> groups_of_twins(Array<I> twin)
{
    const I n = I(twin.size());
    I count = 0;
    for (I v = 0; v < n; ++v) twin[v] = twin[v] == v ? count++ : twin[twin[v]];
    MergedVertices<I> groups{std::move(twin), Array<I>(count + i64(1), 0), Array<I>(n)};
    for (const I group : groups.of) ++groups.first[group];
    std::partial_sum(groups.first.begin(), groups.first.end(), groups.first.begin());
    for (I v = n; v-- > 0;) groups.members[--groups.first[groups.of[v]]] = v;
    return groups;
}

// Writes the rows of the groups in `rows`, from entry `at` on; edges between the same two groups add up. `sums` has
// a zero for each group, and is left so.
template <class I>
void contract_rows(const Graph<I>& fine, const MergedVertices<I>& groups, Slice rows, I at, I* sums, Graph<I>& coarse)
{
    I* const neighbours = coarse.neighbours.data();
    for (I group = I(rows.first); group < rows.first + rows.size; ++group) {
        const I first = coarse.first[group] = at;
        I weight = 0;
        sums[group] = 1;  // as if it were listed already
        for (const I v : groups.members_of({group, 1})) {
            weight += fine.weights[v];
            for (I k = fine.first[v], last = fine.last[v]; k < last; ++k) {
                const I other = groups.of[fine.neighbours[k]], sum = sums[other];
                sums[other] = sum + fine.edge_weight(k);
                neighbours[at] = other;
                at += sum == 0;
            }
        }
        sums[group] = 0;
        for (I k = first; k < at; ++k) coarse.edge_weights[k] = std::exchange(sums[neighbours[k]], 0);
        coarse.last[group] = at;
        coarse.weights[group] = weight;
    }
}

}  // namespace vok::solver::ordering
