// The elimination tree of an ordered graph, and the lengths of the factor's columns. Trees are arrays of parents:
// a parent has a higher number than its children, a root has -1.
#pragma once

#include <utility>

#include "core/solver/analysis/pattern.hpp"

namespace vok::solver {

template <class I> Array<I> elimination_tree(const OrderedGraph<I>& graph)
{
    const i64 n = graph.size();
    Array<I> parent(n), ancestor(n);
    for (i64 i = 0; i < n; ++i) {
        parent[i] = ancestor[i] = -1;
        graph.for_neighbours(i, [&](i64 j) {
            while (j >= 0 && j < i) {
                const i64 next = std::exchange(ancestor[j], I(i));
                if (next < 0) parent[j] = I(i);
                j = next;
            }
        });
    }
    return parent;
}

// Siblings keep their order.
template <class I> struct Postorder {
    Array<I> node;   // at each place
    Array<I> first;  // for each node, the place where its subtree starts

    explicit Postorder(std::span<const I> parent) : node(parent.size()), first(parent.size())
    {
        const i64 n = i64(parent.size());
        Array<I> size(n, 1);
        for (i64 j = 0; j < n; ++j)
            if (parent[j] >= 0) size[parent[j]] += size[j];
        // Subtrees are placed from the back; first[j] goes down as the children of j get their places.
        I roots_start = I(n);
        for (i64 j = n - 1; j >= 0; --j) {
            I& end = parent[j] >= 0 ? first[parent[j]] : roots_start;
            first[j] = end - 1;
            node[end - 1] = I(j);
            end -= size[j];
        }
    }
};

// Row i of L has an entry in each column on the ways up the tree from its entries in A: its row subtree. Adds 1 to
// the count of each such column for the rows first to end - 1, and tells rows(i, entries left of the diagonal).
// `seen` holds zeros, or what earlier rows left. The numbers in `parent` count from the order's base.
template <class I, class Rows>
void walk_row_subtrees(const OrderedGraph<I>& graph, const I* parent, i64 first, i64 end, I* seen, I* counts,
                       const Rows& rows)
{
    for (i64 i = first; i < end; ++i) {
        i64 entries = 0;
        graph.for_neighbours(i, [&](i64 j) {
            for (; j < i && seen[j] < i; j = parent[j] - graph.order.base) {
                seen[j] = I(i);
                ++counts[j];
                ++entries;
            }
        });
        rows(i, entries);
    }
}

// The lengths of L's columns, diagonal included, in a time that goes with the entries of A rather than those of L.
// Only the leaves of each row subtree are visited: a leaf adds 1, the point where its way up meets that of the leaf
// before it takes 1 back, and so does the parent of the subtree's root. A length is the sum over a subtree.
template <class I> Array<I> column_counts(const OrderedGraph<I>& graph, const Array<I>& parent)
{
    const i64 n = graph.size();
    const Postorder<I> post(parent);
    struct Row {
        I last_leaf = -1;
        I last_first = -1;  // where the subtree of that leaf starts
    };
    Array<Row> rows(n);
    Array<I> counts(n, 0), ancestor(n);
    std::iota(ancestor.begin(), ancestor.end(), I(0));
    const auto lowest_open_ancestor = [&](I j) {
        while (ancestor[j] != j) j = ancestor[j] = ancestor[ancestor[j]];
        return j;
    };
    for (i64 place = 0; place < n; ++place) {
        const I j = post.node[place], first = post.first[j];
        counts[j] += first == place;
        graph.for_neighbours(j, [&](i64 i) {
            if (i <= j || first <= rows[i].last_first) return;
            ++counts[j];
            if (rows[i].last_leaf >= 0) --counts[lowest_open_ancestor(rows[i].last_leaf)];
            rows[i] = {j, first};
        });
        if (parent[j] < 0) continue;
        counts[parent[j]] += counts[j] - 1;
        ancestor[j] = parent[j];
    }
    return counts;
}

}  // namespace vok::solver
