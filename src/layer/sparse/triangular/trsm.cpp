// Solves with a sparse triangle or diagonal and several right-hand sides, and what a handle of blocks prepares for
// them.
#include "layer/sparse/triangular/trsm.hpp"

#include "layer/sparse/diag.hpp"
#include "layer/sparse/exported.hpp"
#include "layer/sparse/order.hpp"
#include "layer/sparse/sharing.hpp"
#include "layer/sparse/stages.hpp"

namespace vok::sparse {

namespace {

// Threads share the right-hand sides, in groups that don't share a cache line of a row.
template <class View, class T> i32 solve_shared(const View& a, const Form& form, const Operands<T>& to)
{
    const i64 unit = to.by_rows ? 64 / i64(sizeof(T)) : 1, groups = ceil_div(to.n, unit);
    i64 pieces = 1;
    // Single entries would be sorted and blocks factored in every piece, and one of them might fail half way.
    if constexpr (View::whole_rows)
        if (groups > 1 && !core::sparse::factors_blocks(a, form)) {
            const i64 threads = vok_serv_get_max_threads();
            pieces = pieces_lasting(lines_of(a).nanoseconds * double(to.n), std::min(groups, threads), threads);
        }
    std::atomic<bool> solved = true;
    run_parallel(pieces, [&](i64 piece) {
        const Slice share = slice_even(groups, pieces, piece);
        const i64 first = share.first * unit, n = std::min(share.size * unit, to.n - first);
        if (!spblas::solve(a, form, to.by_rows, n, to.alpha, to.b + first * (to.by_rows ? 1 : to.ldb), to.ldb,
                           to.c + first * (to.by_rows ? 1 : to.ldc), to.ldc))
            solved = false;
    });
    return solved ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NO_MEMORY;
}

template <class T, class I> using Solve = i32(const Handle<I>&, const OpHint<I>&, const Descr&, const Operands<T>&);

template <class I> FormatRecord<I>& prepared_lines(const Handle<I>& a, const OpHint<I>& hint)
{
    return hint.operation == VOK_SPARSE_NON_TRANSPOSE ? a.sorted_lines() : *a.transpose;
}

template <class T, class I>
i32 solve_prepared(const Handle<I>& a, const OpHint<I>& hint, const Descr& descr, const Operands<T>& to)
{
    const FormatRecord<I>& record = prepared_lines(a, hint);
    return solve_shared(with_known_diagonal(bsr_view<T>(record), record), form_of_record(hint, descr, bsr), to);
}

template <class I> bool is_offered_unprepared(const Handle<I>& a, i32 operation, const Descr& descr, i32 layout)
{
    if (descr.type < VOK_SPARSE_TRIANGULAR || !suits_layout(a, layout)) return false;
    return a.format != bsr || descr.type == VOK_SPARSE_DIAGONAL ||
           (descr.type == VOK_SPARSE_TRIANGULAR && operation != VOK_SPARSE_CONJUGATE_TRANSPOSE);
}

// What is prepared for a block-diagonal matrix serves both kinds of diagonal.
template <class I> const OpHint<I>* find_solve(const Handle<I>& a, i32 operation, Descr descr, i32 layout)
{
    const OpHint<I>* const hint = find_hint(a.trsm_hints, operation, descr, layout);
    if (hint || descr.type != VOK_SPARSE_BLOCK_DIAGONAL) return hint;
    descr.diag = descr.diag == VOK_SPARSE_UNIT ? VOK_SPARSE_NON_UNIT : VOK_SPARSE_UNIT;
    return find_hint(a.trsm_hints, operation, descr, layout);
}

template <class T, class I>
i32 trsm(i32 operation, T alpha, const Handle<I>* a, Descr descr, i32 layout, const T* x, I columns, I ldx, T* y, I ldy)
{
    if (!a || is_missing(x, a->rows) || is_missing(y, a->rows)) return VOK_SPARSE_NOT_INITIALISED;
    const I rows = shape_of(*a).rows;
    if (!is_operation(operation) || !is_valid(descr) || !is_layout(layout) || columns < 1 ||
        !lines_fit(layout, rows, columns, ldx) || !lines_fit(layout, rows, columns, ldy))
        return VOK_SPARSE_INVALID_VALUE;
    if (descr.type == VOK_SPARSE_GENERAL) return VOK_SPARSE_NOT_SUPPORTED;
    if (descr.mode == VOK_SPARSE_FULL) return VOK_SPARSE_INVALID_VALUE;
    if (!a->matrix) return VOK_SPARSE_INTERNAL_ERROR;
    if (a->rows != a->cols) return VOK_SPARSE_INVALID_VALUE;
    if (!has_classic_blocks(*a)) return VOK_SPARSE_NOT_SUPPORTED;
    if (const i32 status = check_matrix<T>(*a)) return status;
    if (rows == 0) return VOK_SPARSE_SUCCESS;

    const bool by_rows = layout == VOK_SPARSE_ROW_MAJOR;
    if (const OpHint<I>* hint = find_solve(*a, operation, descr, layout))
        return stored_entry<Solve<T, I>>(*hint)(*a, *hint, descr, {by_rows, columns, alpha, x, ldx, T(0), y, ldy});
    if (!is_offered_unprepared(*a, operation, descr, layout)) return VOK_SPARSE_NOT_SUPPORTED;
    return solve_unprepared(*a, form_of(operation, descr, a->format), by_rows, columns, alpha, x, ldx, y, ldy);
}

template <class T, class I> i32 prepare(Handle<I>& a, OpHint<I>& hint)
{
    if (hint.operation == VOK_SPARSE_CONJUGATE_TRANSPOSE) return VOK_SPARSE_SUCCESS;
    if (hint.descr.type == VOK_SPARSE_GENERAL || a.rows != a.cols) return VOK_SPARSE_NOT_SUPPORTED;
    const bool block_diagonal = hint.descr.type == VOK_SPARSE_BLOCK_DIAGONAL;
    i32 status =
        hint.operation == VOK_SPARSE_TRANSPOSE ? exported::transposeMatrix(&a, hint.operation) : ensure_sorted<T>(a);
    Descr descr = hint.descr;
    if (block_diagonal) descr.diag = VOK_SPARSE_NON_UNIT;
    if (status == VOK_SPARSE_SUCCESS) status = ensure_diag<T>(prepared_lines(a, hint), descr, true);
    // Where the blocks may not be sorted, the solve looks for the diagonal itself.
    if (status != VOK_SPARSE_SUCCESS && status != VOK_SPARSE_NOT_SUPPORTED) return status;
    if (block_diagonal ? hint.dense_layout != VOK_SPARSE_ROW_MAJOR
                       : is_offered_unprepared(a, hint.operation, descr, hint.dense_layout))
        store_entry(hint, solve_prepared<T, I>);
    return VOK_SPARSE_SUCCESS;
}

template <class I> i32 optimize_bsr_trsm(Handle<I>* matrix, void* hint)
{
    return run_stage(matrix, hint, []<class T>(Handle<I>& a, OpHint<I>& use) { return prepare<T>(a, use); });
}

}  // namespace

template <class T, class I>
i32 solve_unprepared(const Handle<I>& a, const Form& form, bool by_rows, i64 columns, T alpha, const T* x, i64 ldx,
                     T* y, i64 ldy)
{
    return with_view<T>(a, form, [&](const auto& view, const Form& of_view) {
        return solve_shared(view, of_view, Operands<T>{by_rows, columns, alpha, x, ldx, T(0), y, ldy});
    });
}

template <class T, class I> i32 solve_sorted(const Handle<I>& a, const Form& form, T alpha, const T* x, T* y)
{
    return with_view<T>(a.sorted_lines(), a.format, form, [&](const auto& view, const Form& of_view) {
        return solve_shared(view, of_view, vectors(alpha, x, T(0), y));
    });
}

#define VOK_INSTANCE(T, I)                                                                              \
    template i32 solve_unprepared(const Handle<I>&, const Form&, bool, i64, T, const T*, i64, T*, i64); \
    template i32 solve_sorted(const Handle<I>&, const Form&, T, const T*, T*);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_trsm.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
