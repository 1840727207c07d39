// Sorted compressed rows that know where their diagonal is.
#pragma once

#include "common/split.hpp"
#include "core/sparse/handle.hpp"

namespace vok::sparse {

// What lies strictly left of the diagonal, or strictly right of it. A forward sweep solves with the lower side, a
// backward sweep with the upper one.
enum class Side { lower, upper };

// From a row to the one that a sweep over this side solves next.
constexpr i64 direction_of(Side side) { return side == Side::lower ? 1 : -1; }

// The one of `count` things that a sweep over this side takes in the given step.
constexpr i64 in_sweep_order(Side side, i64 count, i64 step) { return side == Side::lower ? step : count - 1 - step; }

// Positions in the arrays of a matrix, counted from 0.
struct Run {
    i64 begin, end;

    i64 size() const { return end - begin; }
};

template <class I> struct SplitRows {
    i64 rows, base;
    const I *starts, *ends, *lower_end, *upper_start, *indices;

    // The record's positions must be cached.
    explicit SplitRows(const FormatRecord<I>& record)
        : rows(record.rows),
          base(record.index_base),
          starts(record.rows_start),
          ends(record.rows_end),
          lower_end(record.diag_data->row_positions->lower_end),
          upper_start(record.diag_data->row_positions->upper_start),
          indices(record.col_indx)
    {
    }

    i64 column(i64 position) const { return indices[position] - base; }

    Run entries(i64 row, Side side) const
    {
        const i64 begin = side == Side::lower ? starts[row] - base : upper_start[row];
        const i64 end = side == Side::lower ? lower_end[row] : ends[row] - base;
        return {begin, std::max(begin, end)};
    }
};

}  // namespace vok::sparse
