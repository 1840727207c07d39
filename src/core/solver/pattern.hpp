// Patterns of square matrices in compressed rows, and orders of their rows.
#pragma once

#include <algorithm>
#include <numeric>
#include <span>

#include "common/array.hpp"
#include "core/solver/tree_table.hpp"

namespace vok::solver {

// The numbers in both arrays count from `base`.
template <class I> struct Pattern {
    i64 n = 0;
    const I* start = nullptr;
    const I* column = nullptr;
    i64 base = 0;

    i64 first(i64 row) const { return start[row] - base; }
    i64 length(i64 row) const { return start[row + 1] - start[row]; }
    i64 entries() const { return first(n); }
    std::span<const I> row(i64 i) const { return {column + first(i), size_t(length(i))}; }

    // The place of an entry in a row whose columns ascend, or -1; all from 0.
    i64 find(i64 i, i64 j) const
    {
        const std::span<const I> columns = row(i);
        const auto at = std::ranges::lower_bound(columns, I(j + base));
        return at != columns.end() && *at == j + base ? first(i) + (at - columns.begin()) : -1;
    }
};

template <class I> Pattern<I> pattern_of(const Array<I>& start, const Array<I>& column)
{
    return {i64(start.size()) - 1, start.data(), column.data()};
}

// Calls visit(row, column, number of the entry), all from 0, for the entries of some rows.
template <class I, class Visit> void for_entries(const Pattern<I>& a, Range rows, const Visit& visit)
{
    for (i64 i = rows.first; i < rows.end; ++i)
        for (i64 p = a.first(i); p < a.first(i + 1); ++p) visit(I(i), I(a.column[p] - a.base), p);
}

// The numbers in both arrays count from `base`; arguments and results from 0.
template <class I> struct Order {
    const I* perm = nullptr;
    const I* iperm = nullptr;
    i64 base = 0;

    i64 row_at(i64 position) const { return perm[position] - base; }
    i64 position_of(i64 row) const { return iperm[row] - base; }
};

// A symmetric pattern as it looks in an order.
template <class I> struct OrderedGraph {
    Pattern<I> graph;
    Order<I> order;

    i64 size() const { return graph.n; }
    template <class Visit> void for_neighbours(i64 position, const Visit& visit) const
    {
        for (const I vertex : graph.row(order.row_at(position))) visit(order.position_of(vertex - graph.base));
    }
};

// Turns the lengths of rows, which stand one place behind the row's number, into starts.
template <class I> void lengths_to_starts(I* start, i64 n, i64 base = 0)
{
    start[0] = I(base);
    std::partial_sum(start, start + n + 1, start);
}

// Lists the items 0 to items - 1 by their keys, ascending within a key; those with a negative key are left out.
template <class I, class Key> void list_by_key(i64 items, i64 keys, const Key& key_of, Array<I>& start, Array<I>& list)
{
    start.assign(keys + 2, 0);
    for (i64 item = 0; item < items; ++item)
        if (const i64 key = key_of(item); key >= 0) ++start[key + 2];
    std::partial_sum(start.begin(), start.end(), start.begin());
    list.resize(start.back());
    for (i64 item = 0; item < items; ++item)
        if (const i64 key = key_of(item); key >= 0) list[start[key + 1]++] = I(item);
    start.pop_back();
}

// The transposed pattern, in the same base; its rows come out ascending.
template <class I> void transpose(const Pattern<I>& a, I* start, I* column)
{
    // While it is filled, start[j + 1] is the next free place of row j.
    std::fill_n(start, a.n + 1, I(0));
    for (i64 p = 0; p < a.entries(); ++p) ++start[a.column[p] - a.base + 1];
    std::exclusive_scan(start + 1, start + a.n + 1, start + 1, I(a.base));
    start[0] = I(a.base);
    for (i64 i = 0; i < a.n; ++i)
        for (const I j : a.row(i)) column[start[j - a.base + 1]++ - a.base] = I(i + a.base);
}

// Calls visit(number) for the numbers of two ascending lists in ascending order, once for those that are in both.
template <class I, class Visit> void for_union(std::span<const I> one, std::span<const I> other, const Visit& visit)
{
    size_t i = 0, j = 0;
    while (i < one.size() && j < other.size()) {
        const I least = std::min(one[i], other[j]);
        visit(least);
        i += one[i] == least;
        j += other[j] == least;
    }
    for (; i < one.size(); ++i) visit(one[i]);
    for (; j < other.size(); ++j) visit(other[j]);
}

}  // namespace vok::solver
