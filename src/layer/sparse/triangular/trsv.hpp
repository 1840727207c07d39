// y = alpha inv(op(A)) x: by the function that a stage has stored, from what Gauss-Seidel steps have prepared, or from
// the matrix as it is.
#pragma once

#include "core/sparse/hints.hpp"
#include "core/sparse/record_views.hpp"
#include "core/sparse/triangular/substitution.hpp"
#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/triangular/analysis.hpp"
#include "layer/sparse/triangular/trsm.hpp"

namespace vok::sparse {

template <class T, class I>
using TrsvEntry = i32(const OpHint<I>*, i32 operation, T alpha, const Handle<I>*, Descr, const T* x, T* y);

constexpr bool is_diagonal(const Descr& descr)
{
    return descr.type == VOK_SPARSE_DIAGONAL || descr.type == VOK_SPARSE_BLOCK_DIAGONAL;
}

// In the full matrix of a stored triangle, the other side is its transpose.
constexpr Side solved_side(i32 operation, const Descr& descr)
{
    return (descr.mode == VOK_SPARSE_LOWER) == (operation == VOK_SPARSE_NON_TRANSPOSE) ? Side::lower : Side::upper;
}

template <class T, class I>
i32 trsv_diagonal(const OpHint<I>*, i32 operation, T alpha, const Handle<I>* matrix, Descr descr, const T* x, T* y)
{
    const T* const inverses = diagonal_of<T>(*matrix, descr).inverses;
    const bool conjugated = operation == VOK_SPARSE_CONJUGATE_TRANSPOSE;
    share_pass(matrix->rows, [&](Slice rows) {
        for (i64 row = rows.first; row < rows.first + rows.size; ++row) {
            const T rest = scaled(alpha, x[row]);
            y[row] = inverses ? product(rest, core::sparse::conjugate(inverses[row], conjugated)) : rest;
        }
    });
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 trsv_sequential(i32 operation, T alpha, const Handle<I>& matrix, Descr descr, const T* x, T* y)
{
    if (operation != VOK_SPARSE_NON_TRANSPOSE) {
        descr.type = VOK_SPARSE_TRIANGULAR;  // also for the half of a symmetric matrix
        return solve_sorted(matrix, form_of(operation, descr, csr), alpha, x, y);
    }
    const FormatRecord<I>& record = matrix.sorted_lines();
    const T* const inverses = diagonal_of<T>(matrix, descr).inverses;
    if (descr.mode == VOK_SPARSE_LOWER)
        substitute<Side::lower>(SplitRows<I>(record), values_of<T>(record), inverses, alpha, x, y);
    else
        substitute<Side::upper>(SplitRows<I>(record), values_of<T>(record), inverses, alpha, x, y);
    return VOK_SPARSE_SUCCESS;
}

// The solve as it is without preparation, from lines that are in order.
template <class T, class I>
i32 trsv_sorted(const OpHint<I>*, i32 operation, T alpha, const Handle<I>* matrix, Descr descr, const T* x, T* y)
{
    return solve_sorted(*matrix, form_of(operation, descr, matrix->format), alpha, x, y);
}

template <class T, class I>
i32 trsv_prepared(const OpHint<I>*, i32 operation, T alpha, const Handle<I>* matrix, Descr descr, const T* x, T* y)
{
    Analysis<T, I>* const analysis = analysis_of<T>(*matrix, descr.mode);
    if (!analysis) return trsv_sequential(operation, alpha, *matrix, descr, x, y);
    if (alpha != T(1)) {
        share_pass(matrix->rows, [&](Slice rows) {
            for (i64 row = rows.first; row < rows.first + rows.size; ++row) y[row] = product(alpha, x[row]);
        });
        x = y;
    }
    const std::unique_lock turn(analysis->workspace().turn, std::try_to_lock);
    analysis->solve(solved_side(operation, descr), turn.owns_lock(), diagonal_of<T>(*matrix, descr), x, y);
    return VOK_SPARSE_SUCCESS;
}

// Whether the caller has announced Gauss-Seidel steps whose halves are this solve.
template <class T, class I> bool is_half_step(const Handle<I>& matrix, i32 operation, T alpha, const Descr& descr)
{
    if (matrix.format == coo || operation != VOK_SPARSE_NON_TRANSPOSE || alpha != T(1)) return false;
    if (descr.diag != VOK_SPARSE_NON_UNIT || is_diagonal(descr)) return false;
    for (const OpHint<I>* hint = matrix.symgs_hints; hint; hint = hint->next)
        if (hint->operation == operation && hint->descr.type == descr.type) return true;
    return false;
}

// Whether a solve without a schedule can read these lines of the handle.
template <class I>
bool can_solve(const Handle<I>& matrix, const FormatRecord<I>& lines, i32 operation, const Descr& descr)
{
    if (descr.type < VOK_SPARSE_TRIANGULAR) return false;
    return matrix.format != bsr || descr.type < VOK_SPARSE_BLOCK_TRIANGULAR ||
           (lines.three_array && operation == VOK_SPARSE_NON_TRANSPOSE);
}

template <class T, class I>
i32 trsv_unprepared(i32 operation, T alpha, const Handle<I>& matrix, Descr descr, const T* x, T* y)
{
    if (!can_solve(matrix, *matrix.matrix, operation, descr)) return VOK_SPARSE_NOT_SUPPORTED;
    return solve_unprepared(matrix, form_of(operation, descr, matrix.format), true, 1, alpha, x, 1, y, 1);
}

template <class T, class I> i32 trsv(i32 operation, T alpha, const Handle<I>* matrix, Descr descr, const T* x, T* y)
{
    if (!matrix || is_missing(x, matrix->rows) || is_missing(y, matrix->rows)) return VOK_SPARSE_NOT_INITIALISED;
    if (!is_operation(operation) || !is_valid(descr)) return VOK_SPARSE_INVALID_VALUE;
    if (descr.type == VOK_SPARSE_GENERAL) return VOK_SPARSE_NOT_SUPPORTED;
    if (descr.mode == VOK_SPARSE_FULL) return VOK_SPARSE_INVALID_VALUE;
    if (const i32 status = check_matrix<T>(*matrix)) return status;
    if (matrix->rows != matrix->cols) return VOK_SPARSE_INVALID_VALUE;
    if (matrix->format == bsr && matrix->matrix->block_layout != matrix->matrix->index_base)
        return VOK_SPARSE_NOT_SUPPORTED;
    if (matrix->rows == 0) return VOK_SPARSE_SUCCESS;
    show_output();

    if (const OpHint<I>* hint = find_hint(matrix->trsv_hints, operation, descr))
        return stored_entry<TrsvEntry<T, I>>(*hint)(hint, operation, alpha, matrix, descr, x, y);
    if (!is_half_step(*matrix, operation, alpha, descr)) return trsv_unprepared(operation, alpha, *matrix, descr, x, y);
    Analysis<T, I>* const analysis = analysis_of<T>(*matrix, VOK_SPARSE_FULL);
    // Only the half of a symmetric matrix can't do without it.
    if (!analysis)
        return descr.type < VOK_SPARSE_TRIANGULAR ? VOK_SPARSE_INTERNAL_ERROR
                                                  : trsv_unprepared(operation, alpha, *matrix, descr, x, y);
    analysis->solve(solved_side(operation, descr), false, diagonal_of<T>(*matrix, descr), x, y);
    return VOK_SPARSE_SUCCESS;
}

}  // namespace vok::sparse
