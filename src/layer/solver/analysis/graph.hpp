// The pattern of A + A^T, and the steps on a handle that make it.
#pragma once

#include "core/solver/handle.hpp"
#include "core/solver/pattern.hpp"
#include "layer/solver/analysis/slices.hpp"

namespace vok::solver {

// Makes compressed rows, from 0, out of for_row(i, visit), which calls visit(column) for each entry of row i and is
// asked twice. The arrays count in `memory`.
template <class I, class ForRow>
void collect_rows(i64 n, i64 entries, const ForRow& for_row, Array<I>& start, Array<I>& column, MemoryAccount& memory)
{
    memory.obtain(start, n + 1);
    for_items(n, entries, [&](i64 i) {
        I length = 0;
        for_row(i, [&](I) { ++length; });
        start[i + 1] = length;
    });
    lengths_to_starts(start.data(), n);
    memory.obtain(column, start[n]);
    for_items(n, entries, [&](i64 i) {
        I* next = column.data() + start[i];
        for_row(i, [&](I j) { *next++ = j; });
    });
}

// The pattern of A + A^T, from 0, with the diagonal entries that A has. Columns ascend in both.
template <class I> void symmetric_pattern(const Pattern<I>& a, Array<I>& start, Array<I>& column);

// Whether a whole pattern, from 0 and with ascending columns, has the mirror image of each entry.
template <class I> bool is_symmetric(const Pattern<I>& a);

// Makes tia, tja, the graph and, last of all, full_ptr out of ia and ja.
template <class I> void create_graph(Handle<I>& handle);

// The entry keeps no graph behind `pt`.
template <class I> bool has_graph(const Handle<I>& handle) { return !handle.full_ptr.empty(); }

// Runs a step on the handle of an exported call, if that has what the step needs.
template <class I, class HasInput, class Step>
i32 status_of_step(void* handle, const HasInput& has_input, const Step& step)
{
    return on_handle<Handle<I>>(handle, [&](Handle<I>& h) {
        if (!has_input(h)) return status::bad_argument;
        return status_of([&] {
            step(h);
            return status::ok;
        });
    });
}

}  // namespace vok::solver
