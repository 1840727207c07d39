// How wide the fronts of a factorization will be, about, for a small part of what its analysis takes.
#pragma once

#include <numeric>

#include "core/sparse/qr/columns.hpp"

namespace vok::sparse::qr {

// Columns with so many times the average of entries don't count: they join all others, but widen each front by one.
constexpr i64 dense_column = 10;

// A search from column to column, through common rows, puts each on a level, which parts those before it from those
// behind it. Only columns of a level that hold together, through common rows or the levels behind, need to share a
// front. Returns the most of these.
inline i64 widest_level(const Rows& a)
{
    Array<i64> row_of_entry(a.column.size()), start, entries;
    for (i64 i = 0; i < a.size(); ++i)
        std::fill(row_of_entry.begin() + a.start[i], row_of_entry.begin() + a.start[i + 1], i);
    solver::list_by_key(
        i64(a.column.size()), a.width, [&](i64 k) { return a.column[k]; }, start, entries);

    constexpr i64 none = -1;
    const i64 most_entries = dense_column * (i64(a.column.size()) / std::max<i64>(a.width, 1) + 1);
    const auto counts = [&](i64 j) { return start[j + 1] - start[j] <= most_entries; };
    Array<i64> level(a.width, none), level_of_row(a.size(), none), columns, rows;
    const auto visit = [&](i64 j, i64 depth) {
        if (level[j] != none || !counts(j)) return;
        level[j] = depth;
        columns.push_back(j);
    };
    size_t at = 0;
    for (i64 root = 0; root < a.width; ++root)
        for (visit(root, columns.empty() ? 0 : level[columns.back()] + 1); at < columns.size(); ++at) {
            const i64 depth = level[columns[at]];
            for (i64 k = start[columns[at]]; k < start[columns[at] + 1]; ++k) {
                const i64 row = row_of_entry[entries[k]];
                if (level_of_row[row] != none) continue;
                level_of_row[row] = depth;
                rows.push_back(row);
                for (i64 p = a.start[row]; p < a.start[row + 1]; ++p) visit(a.column[p], depth + 1);
            }
        }

    // From the last level back, columns that hold together get one representative.
    Array<i64> next(a.width), width(a.width, 0);
    std::iota(next.begin(), next.end(), 0);
    const auto representative = [&](i64 j) {
        while (next[j] != j) j = next[j] = next[next[j]];
        return j;
    };
    i64 widest = 0;
    while (!columns.empty()) {
        const i64 depth = level[columns.back()];
        for (; !rows.empty() && level_of_row[rows.back()] == depth; rows.pop_back()) {
            i64 joined = none;
            for (i64 p = a.start[rows.back()]; p < a.start[rows.back() + 1]; ++p)
                if (const i64 j = a.column[p]; counts(j))
                    joined = joined == none ? representative(j) : next[representative(j)] = joined;
        }
        size_t first = columns.size();
        while (first > 0 && level[columns[first - 1]] == depth)
            widest = std::max(widest, ++width[representative(columns[--first])]);
        for (; columns.size() > first; columns.pop_back()) width[representative(columns.back())] = 0;
    }
    return widest;
}

}  // namespace vok::sparse::qr
