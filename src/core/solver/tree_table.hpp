// The supernodes cut into a binary tree, which solves walk level by level. Every supernode lies in one node of the
// tree, every node is one range of supernodes, and the rows below a supernode belong to its node or those above it.
//
// The table holds pairs (first, last) of supernodes, from 1; last < first is an empty range. With P leaves:
//
//   pairs 0 to P - 1        the leaves, from left to right
//   pair P                  all supernodes above the leaves: the top
//   pairs P + 1 to 2P - 1   the inner nodes in preorder
//   from word 16383 on      for each leaf its path: the pairs of the leaf and of each node above it
#pragma once

#include <vok/types.h>

#include <algorithm>
#include <bit>

namespace vok::solver {

// Supernodes first to end - 1, from 0.
struct Range {
    i64 first = 0;
    i64 end = 0;

    bool empty() const { return end <= first; }
    i64 size() const { return std::max<i64>(end - first, 0); }
    bool contains(i64 s) const { return first <= s && s < end; }
    Range within(Range other) const { return {std::max(first, other.first), std::min(end, other.end)}; }
};

template <class I> struct TreeTable {
    static constexpr i64 paths_start = 16383;

    const I* table = nullptr;
    i64 leaves = 1;  // a power of two

    i64 levels() const { return std::countr_zero(uint64_t(leaves)) + 1; }
    i64 words() const { return paths_start + 2 * leaves * levels(); }

    // Level 0 has the leaves; node j of a level stands above the nodes 2j and 2j + 1 of the level below.
    i64 pair_of(i64 level, i64 node) const
    {
        if (level == 0) return node;
        i64 pair = leaves + 1;
        for (i64 above = levels() - 1; above > level; --above) {
            const bool right = (node >> (above - level - 1)) & 1;
            pair += right ? i64(1) << (above - 1) : 1;
        }
        return pair;
    }
    i64 path_word(i64 leaf, i64 level) const { return paths_start + 2 * (leaf * levels() + level); }

    static Range range_at(const I* pair) { return {i64(pair[0]) - 1, pair[1]}; }

    // These two read only the first 2P pairs, the third only the paths.
    Range range(i64 level, i64 node) const { return range_at(table + 2 * pair_of(level, node)); }
    Range top() const { return range_at(table + 2 * leaves); }
    Range on_path(i64 leaf, i64 level = 0) const { return range_at(table + path_word(leaf, level)); }
};

}  // namespace vok::solver
