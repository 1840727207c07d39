// The pattern of A + A^T, on which the analysis finds its order and its scaling.
#pragma once

#include "core/solver/pattern.hpp"
#include "core/solver/problem.hpp"
#include "layer/solver/analysis/slices.hpp"

namespace vok::solver {

// Makes compressed rows, from 0, out of for_row(i, visit), which calls visit(column) for each entry of row i and is
// asked twice.
template <class I, class ForRow>
void collect_rows(i64 n, i64 entries, const ForRow& for_row, Array<I>& start, Array<I>& column)
{
    start = Array<I>(n + 1);
    for_items(n, entries, [&](i64 i) {
        I length = 0;
        for_row(i, [&](I) { ++length; });
        start[i + 1] = length;
    });
    lengths_to_starts(start.data(), n);
    column = Array<I>(start[n]);
    for_items(n, entries, [&](i64 i) {
        I* next = column.data() + start[i];
        for_row(i, [&](I j) { *next++ = j; });
    });
}

// The pattern of A + A^T, from 0, with the diagonal entries that A has. Columns ascend in both.
template <class I> void symmetric_pattern(const Pattern<I>& a, Array<I>& start, Array<I>& column);

// Whether a whole pattern, from 0 and with ascending columns, has the mirror image of each entry.
template <class I> bool is_symmetric(const Pattern<I>& a);

// Makes the handle's graph out of its pattern and the transposed one.
template <class I> void create_graph(Analysis<I>& handle, const Pattern<I>& transposed);

}  // namespace vok::solver
