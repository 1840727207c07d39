// Cuts the forest of supernodes into the binary tree of tree_table.hpp. An inner node takes supernodes from the top of
// its forest until the rest falls apart into two halves of about equal size.
#pragma once

#include "core/solver/analysis/elimination_tree.hpp"
#include "core/solver/analysis/supernodes.hpp"
#include "core/solver/tree_table.hpp"

namespace vok::solver {

// A forest is halved once no tree has more than this share of it. Inner nodes have less parallel work than leaves,
// so better balance isn't worth making them larger.
constexpr double largest_share_of_a_tree = 0.7;

// The trees go to the halves from the largest down, but the order of such light ones doesn't matter.
constexpr double share_of_a_light_tree = 0.01;

// The nodes of the binary tree are numbered level by level, from the leaves to the root.
constexpr i64 tree_node(i64 leaves, i64 level, i64 node) { return 2 * (leaves - (leaves >> level)) + node; }

template <class I> class TreeSplit {
public:
    Array<I> sequence;    // the supernodes in their new order
    Array<I> node_start;  // where each node of the binary tree starts in it

    // Marked supernodes go to the end of the root.
    TreeSplit(const Array<Supernode<I>>& supernodes, i64 first_marked, i64 leaves)
        : leaves(leaves), parent(first_marked), weight(first_marked, 0.0), owner(first_marked, -1)
    {
        Array<I> roots;
        for (i64 s = 0; s < first_marked; ++s) {
            parent[s] = supernodes[s].parent < first_marked ? supernodes[s].parent : -1;
            weight[s] += supernodes[s].entries();
            if (parent[s] >= 0)
                weight[parent[s]] += weight[s];
            else
                roots.push_back(I(s));
        }
        list_by_key(
            first_marked, first_marked, [&](i64 s) { return parent[s]; }, child_start, children);
        split(std::move(roots), std::countr_zero(uint64_t(leaves)), 0);
        for (i64 s = first_marked - 1; s >= 0; --s)
            if (owner[s] < 0) owner[s] = owner[parent[s]];

        const Postorder<I> post(parent);
        const auto at = [&](i64 place) { return place < first_marked ? post.node[place] : I(place); };
        const i64 root = 2 * leaves - 2;
        const auto node_at = [&](i64 place) { return place < first_marked ? i64(owner[at(place)]) : root; };
        list_by_key(i64(supernodes.size()), root + 1, node_at, node_start, sequence);
        for (I& place : sequence) place = at(place);
    }

private:
    void split(Array<I> roots, i64 level, i64 node)
    {
        const I here = I(tree_node(leaves, level, node));
        if (level == 0) {
            for (const I s : roots) owner[s] = here;
            return;
        }
        const auto lighter = [&](I s, I t) { return weight[s] < weight[t]; };
        double total = 0;
        for (const I s : roots) total += weight[s];
        std::ranges::make_heap(roots, lighter);
        while (!roots.empty() && weight[roots[0]] > largest_share_of_a_tree * total) {
            const I top = roots[0];
            std::ranges::pop_heap(roots, lighter);
            roots.pop_back();
            owner[top] = here;
            total -= weight[top];
            for (const I child : pattern_of(child_start, children).row(top)) {
                total += weight[child];
                roots.push_back(child);
                std::ranges::push_heap(roots, lighter);
            }
        }
        const auto light =
            std::ranges::partition(roots, [&](I s) { return weight[s] > share_of_a_light_tree * total; });
        std::sort(roots.begin(), light.begin(), [&](I s, I t) { return lighter(t, s); });
        Array<I> halves[2];
        double load[2] = {};
        for (const I s : roots) {
            const bool side = load[1] < load[0];
            halves[side].push_back(s);
            load[side] += weight[s];
        }
        for (const i64 side : {0, 1}) split(std::move(halves[side]), level - 1, 2 * node + side);
    }

    i64 leaves;
    Array<I> parent, child_start, children;
    Array<double> weight;  // of each subtree
    Array<I> owner;        // a node of the binary tree
};

// The table for nodes that start at the given supernodes, from 0.
template <class I> Array<I> tree_table(const Array<I>& node_start, i64 leaves)
{
    const TreeTable<I> tree{nullptr, leaves};
    Array<I> table(tree.words(), 0);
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
