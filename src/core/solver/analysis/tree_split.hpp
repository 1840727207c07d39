// Cuts the forest of supernodes into the binary tree of tree_table.hpp. An inner node takes supernodes from the top of
// its forest until the rest falls apart into two halves of about equal size.
#pragma once

#include <cmath>

#include "core/solver/analysis/elimination_tree.hpp"
#include "core/solver/analysis/supernodes.hpp"
#include "core/solver/tree_table.hpp"

namespace vok::solver {

// A forest is halved once no tree has more than this share of it. Inner nodes have less parallel work than leaves,
// so better balance isn't worth making them larger.
constexpr double largest_share_of_a_tree = 0.7;

// The ranks of a cluster can't help each other out, so for them the cut that promises the shortest time is sought,
// among so many. The members of an inner node take turns: about this share of its work is done by one at a time.
// A half has inner nodes of its own, so each rank beyond its first loses about the second share of its time to them.
constexpr i64 most_cuts_for_ranks = 64;
constexpr double serial_share_of_a_node = 0.25, serial_share_of_a_half = 0.1;

// Enough for uneven shares of the ranks.
constexpr i64 leaves_for_ranks(i64 ranks) { return i64(std::bit_ceil(uint64_t(ranks))) * (ranks > 2 ? 2 : 1); }

// The trees go to the halves from the largest down, but the order of such light ones doesn't matter.
constexpr double share_of_a_light_tree = 0.01;

// The nodes of the binary tree are numbered level by level, from the leaves to the root.
constexpr i64 tree_node(i64 leaves, i64 level, i64 node) { return 2 * (leaves - (leaves >> level)) + node; }

template <class I> class TreeSplit {
public:
    Array<I> sequence;    // the supernodes in their new order
    Array<I> node_start;  // where each node of the binary tree starts in it

    // Marked supernodes go to the end of the root. With `ranks`, the tree is cut for so many of them; the work of each
    // lies in one leaf and the nodes above it, and the other leaves stay empty.
    TreeSplit(const Array<Supernode<I>>& supernodes, i64 first_marked, i64 leaves, i64 ranks = 0)
        : leaves_(leaves), parent_(first_marked), weight_(first_marked, 0.0), owner_(first_marked, -1)
    {
        Array<I> roots;
        for (i64 s = 0; s < first_marked; ++s) {
            parent_[s] = supernodes[s].parent < first_marked ? supernodes[s].parent : -1;
            weight_[s] += ranks > 0 ? supernodes[s].operations() : supernodes[s].entries();
            if (parent_[s] >= 0)
                weight_[parent_[s]] += weight_[s];
            else
                roots.push_back(I(s));
        }
        list_by_key(
            first_marked, first_marked, [&](i64 s) { return parent_[s]; }, child_start_, children_);
        split(std::move(roots), std::countr_zero(uint64_t(leaves)), 0, ranks);
        for (i64 s = first_marked - 1; s >= 0; --s)
            if (owner_[s] < 0) owner_[s] = owner_[parent_[s]];

        const Postorder<I> post(parent_);
        const auto at = [&](i64 place) { return place < first_marked ? post.node[place] : I(place); };
        const i64 root = 2 * leaves - 2;
        const auto node_at = [&](i64 place) { return place < first_marked ? i64(owner_[at(place)]) : root; };
        list_by_key(i64(supernodes.size()), root + 1, node_at, node_start, sequence);
        for (I& place : sequence) place = at(place);
    }

private:
    struct Halves {
        Array<I> roots[2];
        double load[2] = {};  // divided by the half's share
    };

    // Trees as a heap, the heaviest first.
    struct Forest {
        Array<I> roots;
        double total = 0;
        Array<I> taken = {};  // from its top
    };

    auto lighter() const
    {
        return [this](I s, I t) { return weight_[s] < weight_[t]; };
    }

    void take_heaviest(Forest& forest) const
    {
        const I top = forest.roots[0];
        std::ranges::pop_heap(forest.roots, lighter());
        forest.roots.pop_back();
        forest.taken.push_back(top);
        forest.total -= weight_[top];
        for (const I child : pattern_of(child_start_, children_).row(top)) {
            forest.total += weight_[child];
            forest.roots.push_back(child);
            std::ranges::push_heap(forest.roots, lighter());
        }
    }

    struct Cut {
        Halves halves;
        i64 taken = 0;
        i64 right_ranks = 0;
    };

    void split(Array<I> roots, i64 level, i64 node, i64 ranks)
    {
        if (level == 0 || ranks == 1) {
            for (const I s : roots) owner_[s] = I(tree_node(leaves_, 0, node << level));
            return;
        }
        Forest forest{std::move(roots)};
        for (const I s : forest.roots) forest.total += weight_[s];
        std::ranges::make_heap(forest.roots, lighter());
        Cut cut = ranks > 0 ? cut_for_ranks(forest, ranks, i64(1) << (level - 1)) : cut_for_threads(forest);
        for (const I s : std::span(forest.taken).first(cut.taken)) owner_[s] = I(tree_node(leaves_, level, node));
        split(std::move(cut.halves.roots[0]), level - 1, 2 * node, ranks - cut.right_ranks);
        split(std::move(cut.halves.roots[1]), level - 1, 2 * node + 1, cut.right_ranks);
    }

    Cut cut_for_threads(Forest& forest) const
    {
        while (!forest.roots.empty() && weight_[forest.roots[0]] > largest_share_of_a_tree * forest.total)
            take_heaviest(forest);
        return {halve(std::move(forest.roots), forest.total, 0.5), std::ssize(forest.taken)};
    }

    // The halves get equal numbers of ranks, or the left one as many as the heaviest tree is worth; but no more than
    // it has leaves. The time of a cut is
    //
    //   work above it * (1 / ranks + serial_share_of_a_node)
    //     + the longer of the halves' work / own ranks * (1 + serial_share_of_a_half * (own ranks - 1))
    Cut cut_for_ranks(Forest& forest, i64 ranks, i64 leaves_of_a_half) const
    {
        const double whole = forest.total, all = double(ranks);
        Cut best;
        double shortest = INFINITY;
        for (i64 cuts = 0; cuts < most_cuts_for_ranks; take_heaviest(forest)) {
            const double heaviest = forest.roots.empty() ? 0 : weight_[forest.roots[0]] / forest.total;
            if (heaviest > std::max(largest_share_of_a_tree, 1 - 1 / (2 * all))) continue;
            const double above = (whole - forest.total) * (1 / all + serial_share_of_a_node);
            if (above + forest.total / all >= shortest) break;
            const i64 half = ranks - ranks / 2;
            const i64 worth = std::lround(all * heaviest);
            for (const i64 left : {half, std::max(half, std::min({worth, ranks - 1, leaves_of_a_half}))}) {
                Halves halves = halve(forest.roots, forest.total, double(ranks - left) / all);
                const auto time_of = [&](double load, i64 own) {
                    return load / all * (1 + serial_share_of_a_half * double(own - 1));
                };
                const double time =
                    above + std::max(time_of(halves.load[0], left), time_of(halves.load[1], ranks - left));
                if (time < shortest) {
                    shortest = time;
                    best = {std::move(halves), std::ssize(forest.taken), ranks - left};
                }
            }
            if (forest.roots.empty()) break;
            ++cuts;
        }
        return best;
    }

    Halves halve(Array<I> roots, double total, double right_share) const
    {
        const auto light =
            std::ranges::partition(roots, [&](I s) { return weight_[s] > share_of_a_light_tree * total; });
        std::sort(roots.begin(), light.begin(), [&](I s, I t) { return weight_[s] > weight_[t]; });
        Halves halves;
        for (const I s : roots) {
            const double with[] = {halves.load[0] + weight_[s] / (1 - right_share),
                                   halves.load[1] + weight_[s] / right_share};
            const bool side = with[1] < with[0];
            halves.roots[side].push_back(s);
            halves.load[side] = with[side];
        }
        return halves;
    }

    i64 leaves_;
    Array<I> parent_, child_start_, children_;
    Array<double> weight_;  // of each subtree
    Array<I> owner_;        // a node of the binary tree
};

// The table for nodes that start at the given supernodes, from 0. The words between its two parts are left as they are:
// for a small matrix, clearing them would take longer than all else here.
template <class I> Array<I> tree_table(const Array<I>& node_start, i64 leaves)
{
    const TreeTable<I> tree{nullptr, leaves};
    Array<I> table(tree.words());
    const auto put = [&](i64 word, i64 first_node, i64 last_node) {
        table[word] = node_start[first_node] + 1;
        table[word + 1] = node_start[last_node + 1];
    };
    put(2 * leaves, leaves, 2 * leaves - 2);
    for (i64 leaf = 0; leaf < leaves; ++leaf)
        for (i64 level = 0; level < tree.levels(); ++level) {
            const i64 node = tree_node(leaves, level, leaf >> level);
            put(2 * tree.pair_of(level, leaf >> level), node, node);
            put(tree.path_word(leaf, level), node, node);
        }
    return table;
}

}  // namespace vok::solver
