// The elimination tree of an ordered graph, and the lengths of the factor's columns. Trees are arrays of parents:
// a parent has a higher number than its children, a root has -1.
#pragma once

#include <atomic>
#include <utility>

#include "core/solver/pattern.hpp"

namespace vok::solver {

// A row becomes the parent of the trees that hold its entries left of the diagonal. In a dissection most subtrees lie
// within a short range of rows, so ranges can be started side by side; the rows that reach out of theirs wait.
template <class I> class TreeGrower {
public:
    TreeGrower(const OrderedGraph<I>& graph, I* parent, I* ancestor)
        : graph_(graph), parent_(parent), ancestor_(ancestor)
    {
    }

    // Touches only the rows first to end - 1.
    void start_range(i64 first, i64 end) const
    {
        for (i64 i = first; i < end; ++i) {
            parent_[i] = ancestor_[i] = root;
            bool waits = false;
            if (first > 0)
                graph_.for_neighbours(i,
                                      [&](i64 j) { waits |= j < first || (j < i && ancestor_[root_of(j)] == held); });
            if (!waits) {
                add_row(i);
                continue;
            }
            parent_[i] = waiting;
            ancestor_[i] = held;
            graph_.for_neighbours(i, [&](i64 j) {
                if (j >= first && j < i) ancestor_[root_of(j)] = held;
            });
        }
    }

    // For ranges that follow each other on one thread. Parents and ancestors of all rows start as -1.
    void add_range(i64 first, i64 end) const
    {
        for (i64 i = first; i < end; ++i) add_row(i);
    }

    // When all ranges are started.
    void finish() const
    {
        for (i64 i = 0; i < graph_.size(); ++i)
            if (parent_[i] == waiting) {
                parent_[i] = root;
                add_row(i);
            }
    }

private:
    static constexpr I root = -1, waiting = -2;  // as a parent
    static constexpr I held = -2;                // as an ancestor: a root that no row may take before a waiting one has

    i64 root_of(i64 j) const
    {
        while (ancestor_[j] >= 0) {
            if (ancestor_[ancestor_[j]] >= 0) ancestor_[j] = ancestor_[ancestor_[j]];
            j = ancestor_[j];
        }
        return j;
    }

    void add_row(i64 i) const
    {
        graph_.for_neighbours(i, [&](i64 j) {
            while (j >= 0 && j < i) {
                const i64 next = std::exchange(ancestor_[j], I(i));
                if (next < 0) parent_[j] = I(i);
                j = next;
            }
        });
    }

    const OrderedGraph<I> graph_;
    I* const parent_;
    I* const ancestor_;  // a short cut up the tree
};

// Siblings keep their order.
template <class I> struct Postorder {
    Array<I> node;   // at each place
    Array<I> place;  // of each node
    Array<I> first;  // for each node, the place where its subtree starts

    explicit Postorder(std::span<const I> parent) : node(parent.size()), place(parent.size(), 1), first(parent.size())
    {
        // Until a node has its place, that word holds the size of its subtree.
        const i64 n = i64(parent.size());
        for (i64 j = 0; j < n; ++j)
            if (parent[j] >= 0) place[parent[j]] += place[j];
        // Subtrees are placed from the back; first[j] goes down as the children of j get their places.
        I roots_start = I(n);
        for (i64 j = n - 1; j >= 0; --j) {
            I& end = parent[j] >= 0 ? first[parent[j]] : roots_start;
            const I size = std::exchange(place[j], end - 1);
            first[j] = place[j];
            node[place[j]] = I(j);
            end -= size;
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

// Makes the tree and counts the entries of each column, diagonal included, on one walk. It passes every entry of the
// factor, which for small ones takes less time than the two steps around it.
template <class I> void grow_and_count(const OrderedGraph<I>& graph, I* parent, I* counts)
{
    Array<I> seen(graph.size());
    for (i64 i = 0; i < graph.size(); ++i) {
        parent[i] = -1;
        seen[i] = I(i);
        counts[i] = 1;
        graph.for_neighbours(i, [&](i64 j) {
            for (; j < i && seen[j] != i; j = parent[j]) {
                if (parent[j] < 0) parent[j] = I(i);
                seen[j] = I(i);
                ++counts[j];
            }
        });
    }
}

// The same counts from the leaves of the row subtrees alone, which is far less work: a leaf adds 1, the point where its
// way up meets that of the leaf before it takes 1 back, and so does the parent of the row. The length of a column,
// diagonal included, is the sum over its subtree.
template <class I> class ColumnCounter {
public:
    ColumnCounter(const OrderedGraph<I>& graph, std::span<const I> parent)
        : graph_(graph), parent_(parent), post_(parent), fork_(parent.size()), counts_(parent.size(), 0)
    {
        for (i64 j = graph.size() - 1; j >= 0; --j)
            fork_[j] = parent[j] >= 0 && post_.first[parent[j]] == post_.first[j] ? fork_[parent[j]] : parent[j];
    }

    // Threads may add different rows at the same time.
    void add_rows(i64 first, i64 end)
    {
        Array<I> places;
        for (i64 i = first; i < end; ++i) {
            places.clear();
            graph_.for_neighbours(i, [&](i64 j) {
                if (j < i) places.push_back(post_.place[j]);
            });
            std::ranges::sort(places);
            for (size_t k = 0; k < places.size(); ++k) add_leaf(post_.node[places[k]], k > 0 ? places[k - 1] : -1);
        }
    }

    Array<I> sum_up() &&
    {
        for (i64 j = 0; j < graph_.size(); ++j) {
            counts_[j] += post_.first[j] == post_.place[j];
            if (parent_[j] >= 0) counts_[parent_[j]] += counts_[j] - 1;
        }
        return std::move(counts_);
    }

private:
    // `before` is the place of the row's entry before this one, or -1.
    void add_leaf(I j, I before)
    {
        if (post_.first[j] <= before) return;
        std::atomic_ref(counts_[j]).fetch_add(1, std::memory_order_relaxed);
        if (before < 0) return;
        while (post_.first[j] > before) j = fork_[j];
        std::atomic_ref(counts_[j]).fetch_sub(1, std::memory_order_relaxed);
    }

    const OrderedGraph<I> graph_;
    const std::span<const I> parent_;
    const Postorder<I> post_;
    Array<I> fork_;  // the lowest ancestor whose subtree starts earlier
    Array<I> counts_;
};

}  // namespace vok::solver
