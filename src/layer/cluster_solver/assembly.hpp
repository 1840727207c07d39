// A matrix whose rows lie on several ranks is put together on the root.
#pragma once

#include "common/buffer.hpp"
#include "core/solver/tree_table.hpp"
#include "layer/cluster_solver/communicator.hpp"

namespace vok::cluster {

// Some compressed rows of a matrix. An entry has `entry_size` values, or none if only the pattern is wanted.
template <class T, class I> struct SomeRows {
    solver::Range rows;  // from 0
    const I* start;      // from `base`, like the columns; not read without rows
    const I* column;
    const T* values;
    i64 base, entry_size;

    i64 first(i64 row) const { return start[row - rows.first] - base; }
    i64 entries_in(solver::Range some) const { return some.empty() ? 0 : first(some.end) - first(some.first); }
};

// Whether the ranks' ranges of rows ascend without overlapping.
inline bool are_in_order(const Array<solver::Range>& ranges)
{
    i64 end = 0;
    for (const solver::Range range : ranges)
        if (!range.empty() && range.first < std::exchange(end, range.end)) return false;
    return true;
}

// Of the arrays that callers of the exported drivers take over.
constexpr i32 result_alignment = 128;

// From 1, and blocks by columns.
template <class T, class I> struct AssembledMatrix {
    Buffer<I> start, column;
    Buffer<T> values;
};

// Rows that several ranks have are summed. Blocks that come with indices from 0 lie by rows. All ranks call it, and
// only the root gets something. May throw a Failure: status::bad_argument for ranges in rank order that leave a gap.
template <class T, class I>
AssembledMatrix<T, I> assemble_matrix(const Communicator& ranks, i64 n, i64 block, const SomeRows<T, I>& own);

// The first row of share k, of so many with about the same number of entries.
template <class I> i64 first_row_of_share(i64 n, const I* start, i64 k, i64 shares)
{
    if (k == shares) return n;
    return std::lower_bound(start, start + n, start[0] + i64(start[n] - start[0]) * k / shares) - start;
}

}  // namespace vok::cluster
