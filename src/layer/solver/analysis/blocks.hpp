// Neighbouring rows that are alike are grouped into blocks, each of which the analysis orders as one vertex.
#pragma once

#include <ranges>

#include "common/split.hpp"
#include "core/solver/pattern.hpp"
#include "core/solver/problem.hpp"
#include "core/solver/sort_index.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::solver {

// The pattern of the groups of rows, from 0, ascending. rows_of(g) gives the rows of a group, group_of[row] its group.
template <class I, class Rows>
void pattern_of_groups(const Pattern<I>& a, i64 groups, const Rows& rows_of, const I* group_of, bool with_diagonal,
                       Array<I>& start, Array<I>& column)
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
    start = Array<I>(groups + 1, 0);
    for_entries([&](I g, I) { ++start[g + 1]; });
    lengths_to_starts(start.data(), groups);
    column = Array<I>(start[groups]);
    I* next = column.data();
    for_entries([&](I, I other) { *next++ = other; });
    for (i64 g = 0; g < groups; ++g) sort_index(column.data() + start[g], start[g + 1] - start[g]);
}

constexpr i64 least_rows_of_a_chunk = 3;

// Runs of rows.
template <class I> struct RowBlocks {
    Array<I> of_row, start;

    i64 count() const { return i64(start.size()) - 1; }
    i64 size(i64 block) const { return start[block + 1] - start[block]; }
    void pattern(const Pattern<I>& a, bool with_diagonal, Array<I>& to_start, Array<I>& to_column) const
    {
        const auto rows_of = [&](I block) { return std::views::iota(start[block], start[block + 1]); };
        pattern_of_groups(a, count(), rows_of, of_row.data(), with_diagonal, to_start, to_column);
    }
};

// joins(i) tells whether row i continues the block of row i - 1. Each chunk numbers its blocks from 0; then the
// chunks are joined at their seams.
template <class I, class Joins> RowBlocks<I> find_blocks(i64 n, i64 chunks, const Joins& joins)
{
    chunks = std::max<i64>(std::min(chunks, n / least_rows_of_a_chunk), 1);
    RowBlocks<I> blocks{Array<I>(n), {}};
    Array<I>& of_row = blocks.of_row;
    run_parallel(chunks, [&](i64 chunk) {
        const Slice rows = slice_even(n, chunks, chunk);
        for (i64 i = rows.first; i < rows.first + rows.size; ++i)
            of_row[i] = i == rows.first ? 0 : of_row[i - 1] + !joins(i);
    });
    for (i64 chunk = 1; chunk < chunks; ++chunk) {
        const Slice rows = slice_even(n, chunks, chunk);
        const I offset = of_row[rows.first - 1] + !joins(rows.first);
        for (I& block : std::span(of_row).subspan(rows.first, rows.size)) block += offset;
    }
    blocks.start.assign(n > 0 ? of_row[n - 1] + 2 : 1, 0);
    for (i64 i = 0; i < n; ++i) blocks.start[of_row[i] + 1] = I(i + 1);
    return blocks;
}

// Blocks of neighbouring rows of the handle's graph that are alike to -iparm[VOK_PDS_BLOCKS] per cent. Marked rows stay
// alone.
template <class I> RowBlocks<I> blocks_of_alike_rows(const Analysis<I>& handle);

// Replaces the handle's graph of rows by one of blocks. Without memory it throws, and the handle stays as it was.
template <class I> void group_rows(Analysis<I>& handle, RowBlocks<I> blocks);

}  // namespace vok::solver
