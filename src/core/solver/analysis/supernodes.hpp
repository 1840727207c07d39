// Columns of the elimination tree are joined into supernodes: first those with the same rows, then those that cost
// few zeros. Any child may join its parent, so the columns have to be numbered anew afterwards.
#pragma once

#include <cmath>

#include "core/solver/pattern.hpp"

namespace vok::solver {

// Narrow supernodes cost more in bookkeeping than their zeros do in arithmetic. Measured on grids and meshes.
constexpr bool worth_joining(i64 columns, double share_of_zeros)
{
    return columns <= 4 || share_of_zeros < (columns <= 16 ? 0.3 : columns <= 48 ? 0.1 : 0.05);
}

template <class I> struct Supernode {
    I parent;
    I nodes;    // its own
    I below;    // the nodes in its list below those
    I columns;  // the scalar ones
    i64 zeros;  // in its trapezoid, counted in nodes

    // Of the trapezoid with w columns and r rows below them: w (w + 1) / 2 + w r.
    double entries() const { return double(nodes) * (double(nodes + 1) / 2 + double(below)); }
    // The k-th column updates (w + r - k)^2 entries, together about w^3 / 3 + w r (w + r). A node has columns / w rows,
    // so it takes the cube of that for each multiplication of entries.
    double operations() const
    {
        const double own = double(nodes), rest = double(below);
        return own * (own * own / 3 + rest * (own + rest)) * std::pow(double(columns) / own, 3);
    }

    // What it would be with a child's columns in front of its own. These get all of its rows, where they had a few.
    Supernode with(const Supernode& child) const
    {
        const i64 more = i64(child.nodes) * (i64(nodes) + below - child.below);
        return {parent, I(nodes + child.nodes), below, I(columns + child.columns), zeros + child.zeros + more};
    }
};

template <class I> struct Partition {
    Array<Supernode<I>> supernodes;  // behind their children
    Array<I> of_node;
};

// The columns of a factor in the order of their elimination. The marked ones come last; they keep their order, and
// share no supernode with the others.
template <class I> struct Columns {
    std::span<const I> parent, counts;
    i64 first_marked;
    std::span<const I> widths;    // in scalars
    std::span<const char> glued;  // 1 where a column must share a panel with the next one, its parent; or empty
};

namespace detail {

// Drops the supernodes that have joined their parents; returns for each the number of what it is part of now.
template <class I> Array<I> drop_joined(Array<Supernode<I>>& supernodes, const Array<char>& joined)
{
    const i64 n = i64(supernodes.size());
    Array<I> number(n);
    I kept = I(std::ranges::count(joined, 0));
    Array<Supernode<I>> rest(kept);
    for (i64 s = n - 1; s >= 0; --s) {
        const I parent = supernodes[s].parent < 0 ? -1 : number[supernodes[s].parent];
        number[s] = joined[s] ? parent : --kept;
        if (joined[s]) continue;
        rest[kept] = supernodes[s];
        rest[kept].parent = parent;
    }
    supernodes.swap(rest);
    return number;
}

constexpr bool may_join(i64 child, i64 parent, i64 first_marked)
{
    return parent >= 0 && (parent < first_marked || (child >= first_marked && parent == child + 1));
}

template <class I> Partition<I> join_equal_columns(const Columns<I>& columns)
{
    const i64 n = i64(columns.parent.size());
    Array<Supernode<I>> supernodes;
    supernodes.reserve(n);
    for (i64 j = 0; j < n; ++j)
        supernodes.push_back({columns.parent[j], 1, I(columns.counts[j] - 1), columns.widths[j], 0});
    Array<char> joined(n, 0);
    for (i64 j = 0; j < n; ++j) {
        const I parent = columns.parent[j];
        if (!may_join(j, parent, columns.first_marked)) continue;
        const bool equal = supernodes[j].below == supernodes[parent].nodes + supernodes[parent].below;
        joined[j] = equal || (!columns.glued.empty() && columns.glued[j]);
        if (joined[j]) supernodes[parent] = supernodes[parent].with(supernodes[j]);
    }
    Array<I> of_node = drop_joined(supernodes, joined);
    return {std::move(supernodes), std::move(of_node)};
}

// Each supernode tries its children, first those that have most of its rows.
template <class I> void amalgamate(Partition<I>& partition, i64 first_marked)
{
    Array<Supernode<I>>& supernodes = partition.supernodes;
    const i64 n = i64(supernodes.size());
    Array<I> start, children;
    list_by_key(
        n, n, [&](i64 s) { return supernodes[s].parent; }, start, children);
    Array<char> joined(n, 0);
    for (i64 s = 0; s < n; ++s) {
        const std::span<I> own(children.data() + start[s], children.data() + start[s + 1]);
        if (own.size() > 1)
            std::ranges::sort(own, std::greater(), [&](I child) { return std::pair(supernodes[child].below, child); });
        for (const I child : own) {
            const Supernode<I> both = supernodes[s].with(supernodes[child]);
            joined[child] =
                may_join(child, s, first_marked) && worth_joining(both.columns, double(both.zeros) / both.entries());
            if (joined[child]) supernodes[s] = both;
        }
    }
    const Array<I> number = drop_joined(supernodes, joined);
    for (I& s : partition.of_node) s = number[s];
}

}  // namespace detail

// The first supernode of marked columns; those behind it are marked too.
template <class I> i64 first_marked_supernode(const Partition<I>& partition, i64 first_marked)
{
    return first_marked < i64(partition.of_node.size()) ? partition.of_node[first_marked]
                                                        : i64(partition.supernodes.size());
}

template <class I> Partition<I> find_supernodes(const Columns<I>& columns)
{
    Partition<I> partition = detail::join_equal_columns(columns);
    detail::amalgamate(partition, first_marked_supernode(partition, columns.first_marked));
    return partition;
}

}  // namespace vok::solver
