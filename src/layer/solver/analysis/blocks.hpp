// Neighbouring rows that are alike are grouped into blocks.
#pragma once

#include <ranges>

#include "core/solver/handle.hpp"
#include "core/solver/pattern.hpp"
#include "core/solver/sort_index.hpp"

namespace vok::solver {

// The pattern of the groups of rows, from 0, ascending. rows_of(g) gives the rows of a group, group_of[row] its group.
// The arrays count in `memory`.
template <class I, class Rows>
void pattern_of_groups(const Pattern<I>& a, i64 groups, const Rows& rows_of, const I* group_of, bool with_diagonal,
                       Array<I>& start, Array<I>& column, MemoryAccount& memory)
{
    Array<I> seen;
    const auto for_entries = [&](const auto& visit) {
        seen.assign(groups, -1);
        for (I g = 0; g < groups; ++g) {
            if (!with_diagonal) seen[g] = g;
            for (const I row : rows_of(g))
                for (const I j : a.row(row))
                    if (const I other = group_of[j - a.base]; std::exchange(seen[other], g) != g) visit(g, other);
        }
    };
    memory.obtain(start, groups + 1);
    std::ranges::fill(start, 0);
    for_entries([&](I g, I) { ++start[g + 1]; });
    lengths_to_starts(start.data(), groups);
    memory.obtain(column, start[groups]);
    I* next = column.data();
    for_entries([&](I, I other) { *next++ = other; });
    for (i64 g = 0; g < groups; ++g) sort_index(column.data() + start[g], start[g + 1] - start[g]);
}

// Replaces the handle's graph of rows by one of blocks, whose rows are alike to -iparm[VOK_PDS_BLOCKS] per cent.
// Returns a status; after a failure the handle is as it was.
template <class I> i32 group_rows(Handle<I>& handle);

// Makes the rows single again, if they were grouped. The handle then has no graph.
template <class I> void ungroup_rows(Handle<I>& handle);

}  // namespace vok::solver
