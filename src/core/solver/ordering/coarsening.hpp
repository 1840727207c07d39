// Smaller graphs that stand for a larger one: vertices are put into groups, and each group becomes one vertex.
#pragma once

#include <bit>
#include <numeric>

#include "core/solver/ordering/graph.hpp"

namespace vok::solver::ordering {

template <class I> struct Groups {
    Array<I> of;       // the group of each vertex
    Array<I> first;    // group g is members[first[g]] to members[first[g + 1] - 1]
    Array<I> members;  // ascending within a group

    I size() const { return I(first.size()) - 1; }
    std::span<const I> members_of(Slice groups) const
    {
        return {members.data() + first[groups.first], members.data() + first[groups.first + groups.size]};
    }
};

// Pairs of vertices along heavy edges. Runs of vertices can be matched side by side; finish() joins their seams.
template <class I> class Matching {
public:
    Matching(const Graph<I>& graph, i64 heaviest_pair, Seed seed)
        : graph_(graph), heaviest_pair_(heaviest_pair), noise_(uint32_t(seed.bits) | 1), mate_(graph.size())
    {
    }

    // Touches only the vertices of the run. Those that would rather have a partner outside of it stay single.
    void match_within(Slice run)
    {
        std::fill_n(mate_.begin() + run.first, run.size, none);
        match(run);
    }

    Groups<I> finish(bool seams)
    {
        if (seams) match({0, graph_.size()});
        if (std::ranges::count(mate_, none) > graph_.size() / most_single) match_siblings();
        return pairs();
    }

private:
    static constexpr I none = -1;
    static constexpr int most_single = 3;  // one vertex in so many

    void pair(I v, I u) { mate_[v] = u, mate_[u] = v; }

    void match(Slice run)
    {
        for (I v = I(run.first); v < run.first + run.size; ++v) {
            if (mate_[v] != none) continue;
            const I u = best_partner(v, run);
            if (u != v && uint64_t(u - run.first) < uint64_t(run.size)) pair(v, u);
        }
    }

    // A heavy edge to a light vertex keeps the groups round and alike; chance decides among equals. Written
    // without branches, as none of them could be predicted.
    I best_partner(I v, Slice run) const
    {
        const I first = graph_.first[v], last = graph_.last[v];
        const i64 room = heaviest_pair_ - graph_.weights[v];
        uint64_t best = 0;
        for (I k = first; k < last; ++k) {
            const I u = graph_.neighbours[k], weight = graph_.weights[u];
            const bool free = (mate_[uint64_t(u - run.first) < uint64_t(run.size) ? u : v] == none) & (weight <= room);
            const float edge = float(graph_.edge_weight(k));
            const uint32_t chance = uint32_t(u ^ v << 7) * noise_;
            const uint32_t rating =
                std::bit_cast<uint32_t>(edge * edge / float(weight)) ^ (chance ^ chance >> 15) * noise_ >> 12;
            best = std::max(best, (uint64_t(rating) << 32 | uint32_t(k - first)) & -uint64_t(free));
        }
        return best ? graph_.neighbours[first + I(uint32_t(best))] : v;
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
            if (sibling != none && graph_.weights[v] + graph_.weights[sibling] <= heaviest_pair_)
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

    Groups<I> pairs() const
    {
        const I n = graph_.size();
        Groups<I> groups{Array<I>(n), Array<I>(n + i64(1)), Array<I>(n + i64(2))};
        I count = 0, listed = 0;
        for (I v = 0; v < n; ++v) {
            const I mate = mate_[v];
            const bool leads = (mate > v) | (mate == none);
            groups.of[v] = count;
            groups.of[v] = groups.of[leads ? v : mate];
            groups.first[count] = listed;
            groups.members[listed] = v;
            groups.members[listed + 1] = mate;
            count += leads;
            listed += leads + (mate > v);
        }
        groups.first[count] = n;
        groups.first.resize(count + 1);
        return groups;
    }

    const Graph<I>& graph_;
    const i64 heaviest_pair_;
    const uint32_t noise_;
    Array<I> mate_;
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

template <class I> Groups<I> groups_of_twins(Array<I> twin)
{
    const I n = I(twin.size());
    I count = 0;
    for (I v = 0; v < n; ++v) twin[v] = twin[v] == v ? count++ : twin[twin[v]];
    Groups<I> groups{std::move(twin), Array<I>(count + i64(1), 0), Array<I>(n)};
    for (const I group : groups.of) ++groups.first[group];
    std::partial_sum(groups.first.begin(), groups.first.end(), groups.first.begin());
    for (I v = n; v-- > 0;) groups.members[--groups.first[groups.of[v]]] = v;
    return groups;
}

// Writes the rows of the groups in `rows`, from entry `at` on; edges between the same two groups add up. `entry`
// has a word for each group: -1 at first, and then as earlier calls for the same graph have left it.
template <class I>
void contract_rows(const Graph<I>& fine, const Groups<I>& groups, Slice rows, I at, I* entry, Graph<I>& coarse)
{
    using Unsigned = std::make_unsigned_t<I>;
    I* const neighbours = coarse.neighbours.data();
    I* const edge_weights = coarse.edge_weights.data();
    for (I group = I(rows.first); group < rows.first + rows.size; ++group) {
        const I first = at;
        I weight = 0;
        for (const I v : groups.members_of({group, 1})) {
            weight += fine.weights[v];
            for (I k = fine.first[v], last = fine.last[v]; k < last; ++k) {
                // An edge inside the group is written too, where the next new one will overwrite it.
                const I other = groups.of[fine.neighbours[k]];
                const bool known = Unsigned(entry[other] - first) < Unsigned(at - first), inside = other == group;
                const I place = known ? entry[other] : at;
                edge_weights[at] = 0;
                neighbours[at] = other;
                edge_weights[place] += fine.edge_weight(k);
                entry[other] = place | -I(inside);
                at += !(known | inside);
            }
        }
        coarse.first[group] = first;
        coarse.last[group] = at;
        coarse.weights[group] = weight;
    }
}

}  // namespace vok::solver::ordering
