// Symmetric Gauss-Seidel steps and SOR sweeps.
#pragma once

#include "core/sparse/hints.hpp"
#include "core/sparse/triangular/relaxation.hpp"
#include "layer/sparse/exported.hpp"
#include "layer/sparse/triangular/analysis.hpp"

namespace vok::sparse {

// Hints keep their functions under another type, and these are the types that they are called
// through. A function put into a hint must have exactly the matching signature.
template <class T, class I> using SymgsEntry = i32(i32 operation, const Handle<I>*, Descr, T alpha, const T* b, T* x);
template <class T, class I>
using SymgsMvEntry = i32(i32 operation, const Handle<I>*, Descr, T alpha, const T* b, T* x, T* y);
template <class T, class I>
using SorvEntry = i32(i32 sor_type, Descr, const Handle<I>*, T omega, T alpha, T* x, const T* b);

// Every row needs an unknown. Columns beyond them belong to unknowns that somebody else relaxes.
template <class T, class I> i32 check_relaxed(const Handle<I>& matrix, const Descr& descr)
{
    if (const i32 status = check_matrix<T>(matrix)) return status;
    // A mirrored form uses each stored entry for its transposed place as well, so the matrix must
    // be square.
    if (is_mirrored(relaxed_form(descr).kind) && matrix.rows != matrix.cols) return VOK_SPARSE_INTERNAL_ERROR;
    // 3 rows with 5 columns pass, the last two columns being unknowns of others; 5 rows with 3
    // columns don't.
    return matrix.rows > matrix.cols ? VOK_SPARSE_INVALID_VALUE : VOK_SPARSE_SUCCESS;
}

// x = alpha x, where 0 doesn't read x.
template <class T> void scale_start(T alpha, T* x, i64 count)
{
    if (alpha == T(1)) return;
    share_pass(count, [&](Slice own) {
        for (T& entry : std::span(x + own.first, own.size)) entry = alpha == T(0) ? T(0) : product(alpha, entry);
    });
}

// Needs the analysis of this fill mode, which it doesn't check for. The workspace is borrowed
// before x is touched, so x is unchanged when there is no memory.
template <class T, class I>
i32 symgs_mv_scheduled(i32, const Handle<I>* matrix, Descr descr, T alpha, const T* b, T* x, T* y)
{
    Analysis<T, I>& analysis = *analysis_of<T>(*matrix, descr.mode);
    const Loan<T> work(analysis.workspace());
    if (!work) return VOK_SPARSE_NO_MEMORY;
    // With alpha = 0, a step from zero doesn't read the rows' own unknowns, so they needn't be
    // cleared, but the columns beyond them must be. For 4 rows and 6 columns, entries 4 and 5
    // become 0; with another alpha all 6 are scaled.
    const i64 unread = alpha == T(0) ? matrix->rows : 0;
    scale_start(alpha, x + unread, matrix->cols - unread);
    analysis.relax(work, diagonal_of<T>(*matrix, descr), alpha == T(0), b, x, y);
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 symgs_scheduled(i32 operation, const Handle<I>* matrix, Descr descr, T alpha, const T* b, T* x)
{
    // Without y the step ends after the backward sweep.
    return symgs_mv_scheduled<T>(operation, matrix, descr, alpha, b, x, nullptr);
}

// Whether there is a matrix, a b with a number for each row, and an x with one for each column.
template <class T, class I> bool are_there(const Handle<I>* matrix, const T* b, const T* x)
{
    return matrix && !is_missing(b, matrix->rows) && !is_missing(x, matrix->cols);
}

// `all_are_there` is tested before the matrix is read, because it also says that the pointer isn't
// null.
template <class T, class I>
i32 check_symgs(i32 operation, const Handle<I>* matrix, const Descr& descr, bool all_are_there)
{
    if (operation != VOK_SPARSE_NON_TRANSPOSE) return VOK_SPARSE_NOT_SUPPORTED;
    if (!all_are_there) return VOK_SPARSE_NOT_INITIALISED;
    if (matrix->format != csr) return VOK_SPARSE_NOT_SUPPORTED;
    return is_valid(descr) ? check_relaxed<T>(*matrix, descr) : VOK_SPARSE_INVALID_VALUE;
}

// Works from the stored rows on the calling thread's own Relaxation, without an analysis. Here x
// is scaled or cleared over all columns.
template <class T, class I> void symgs_unprepared(const Handle<I>& matrix, Descr descr, T alpha, const T* b, T* x)
{
    Relaxation<T, I> relaxation(csr_view<T>(*matrix.matrix), relaxed_form(descr));
    scale_start(alpha, x, matrix.cols);
    relaxation.symmetric_step(alpha == T(0), b, x);
}

template <class T, class I> i32 symgs(i32 operation, const Handle<I>* matrix, Descr descr, T alpha, const T* b, T* x)
{
    if (const i32 status = check_symgs<T>(operation, matrix, descr, are_there(matrix, b, x))) return status;
    // A hint for this operation and description brings the function that was chosen for it;
    // without one the plain step runs.
    if (const OpHint<I>* hint = find_hint(matrix->symgs_hints, operation, descr))
        return stored_entry<SymgsEntry<T, I>>(*hint)(operation, matrix, descr, alpha, b, x);
    symgs_unprepared(*matrix, descr, alpha, b, x);
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 symgs_mv(i32 operation, const Handle<I>* matrix, Descr descr, T alpha, const T* b, T* x, T* y)
{
    const bool all_are_there = are_there(matrix, b, x) && !is_missing(y, matrix->rows);
    if (const i32 status = check_symgs<T>(operation, matrix, descr, all_are_there)) return status;
    // The second entry of a hint is the variant with y, kept under another type and cast back to
    // its own before the call.
    if (const OpHint<I>* hint = find_hint(matrix->symgs_hints, operation, descr))
        return reinterpret_cast<SymgsMvEntry<T, I>*>(hint->second_entry)(operation, matrix, descr, alpha, b, x, y);
    symgs_unprepared(*matrix, descr, alpha, b, x);
    // The product must follow the step, as it takes the finished x. The 0 for beta makes it y = A
    // x, whatever y held.
    return exported::mv(exported::as<T>, operation, T(1), matrix, descr, x, T(0), y);
}

constexpr bool is_full_unit_symmetric(const Descr& descr)
{
    return descr.type == VOK_SPARSE_SYMMETRIC && descr.mode == VOK_SPARSE_FULL && descr.diag == VOK_SPARSE_UNIT;
}

// Has the signature of SorvEntry, so that it can stand in where no hint has a function. It needs
// nothing prepared.
template <class T, class I>
i32 sorv_by_rows(i32, Descr descr, const Handle<I>* matrix, T omega, T alpha, T* x, const T* b)
{
    scale_start(alpha, x, matrix->cols);
    Relaxation<T, I>(csr_view<T>(*matrix->matrix), relaxed_form(descr)).forward_sor(omega, b, x);
    return VOK_SPARSE_SUCCESS;
}

// Needs the workspace and the compact symmetric matrix to be prepared. The sweep gets a copy of b,
// which the caller passed as const, and borrowing comes before scaling, so x is unchanged when
// there is no memory.
template <class T, class I> i32 sorv_compact(i32, Descr, const Handle<I>* matrix, T omega, T alpha, T* x, const T* b)
{
    const Loan<T> rests(*static_cast<KeptMemory<T>*>(matrix->matrix->opt_data->sor_work));
    if (!rests) return VOK_SPARSE_NO_MEMORY;
    share_pass(matrix->rows, [&](Slice rows) { std::copy_n(b + rows.first, rows.size, rests.data() + rows.first); });
    scale_start(alpha, x, matrix->cols);
    forward_sor(*symmetric_unit_of<T>(*matrix->matrix), omega, rests.data(), x);
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 sorv(i32 sor_type, Descr descr, const Handle<I>* matrix, T omega, T alpha, T* x, const T* b)
{
    // The order decides the status: a sweep type out of range is invalid even with null pointers,
    // while one in range but not forward is unsupported, and only once the arrays are known to be
    // there.
    if (sor_type < VOK_SPARSE_SOR_FORWARD || sor_type > VOK_SPARSE_SOR_SYMMETRIC || !is_valid(descr))
        return VOK_SPARSE_INVALID_VALUE;
    if (!are_there(matrix, b, x)) return VOK_SPARSE_NOT_INITIALISED;
    if (sor_type != VOK_SPARSE_SOR_FORWARD || matrix->format != csr) return VOK_SPARSE_NOT_SUPPORTED;
    // Besides general matrices, just the full symmetric form with a unit diagonal is taken.
    if (descr.type != VOK_SPARSE_GENERAL && !is_full_unit_symmetric(descr)) return VOK_SPARSE_NOT_SUPPORTED;
    if (const i32 status = check_relaxed<T>(*matrix, descr)) return status;
    // Only hints of forward sweeps get a function.
    const OpHint<I>* const hint = find_hint(matrix->sorv_hints, VOK_SPARSE_NON_TRANSPOSE, descr);
    return (hint ? stored_entry<SorvEntry<T, I>>(*hint) : sorv_by_rows<T, I>)(sor_type, descr, matrix, omega, alpha, x,
                                                                              b);
}

}  // namespace vok::sparse
