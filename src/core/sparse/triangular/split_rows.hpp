// Sorted compressed rows that know where their diagonal is.
#pragma once

#include "common/split.hpp"
#include "core/sparse/record_views.hpp"

namespace vok::sparse {

// What lies strictly left of the diagonal, or strictly right of it. A forward sweep solves with the lower side, a
// backward sweep with the upper one.
enum class Side { lower, upper };

// From a row to the one that a sweep over this side solves next.
constexpr i64 direction_of(Side side) { return side == Side::lower ? 1 : -1; }

// The one of `count` things that a sweep over this side takes in the given step.
constexpr i64 in_sweep_order(Side side, i64 count, i64 step) { return side == Side::lower ? step : count - 1 - step; }

// The form of the matrix that is relaxed: a symmetric one with both triangles is taken as it is stored.
constexpr Form relaxed_form(const Descr& descr)
{
    Form form = form_of(VOK_SPARSE_NON_TRANSPOSE, descr, csr);
    if (is_mirrored(form.kind) && descr.mode == VOK_SPARSE_FULL) form.kind = Kind::whole;
    return form;
}

// Whether the stored entries below the diagonal, or those above it, belong to the matrix of this form.
constexpr bool has_side(const Form& form, Side side)
{
    if (form.kind == Kind::general || form.kind == Kind::whole) return true;
    return form.kind != Kind::diagonal && form.lower == (side == Side::lower);
}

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
