// What the stages that prepare products have in common. They look for a record whose plain product, general and
// not transposed, is the one that a hint announces.
#pragma once

#include "core/sparse/hints.hpp"
#include "core/sparse/record_views.hpp"
#include "layer/sparse/dispatch.hpp"

namespace vok::sparse {

// Calls stage<T>(handle, hint) for the value type of a handle whose lines are rows.
template <class I, class Stage> i32 run_stage(Handle<I>* matrix, void* hint, const Stage& stage)
{
    if (!matrix || !hint) return VOK_SPARSE_NOT_INITIALISED;
    return for_value_type(matrix->value_type, VOK_SPARSE_NOT_SUPPORTED, [&]<class T>() -> i32 {
        if (matrix->format != csr && matrix->format != bsr) return VOK_SPARSE_NOT_SUPPORTED;
        const i32 status = check_matrix<T>(*matrix);
        return status == VOK_SPARSE_SUCCESS ? stage.template operator()<T>(*matrix, *static_cast<OpHint<I>*>(hint))
                                            : status;
    });
}

// Several routines take blocks only as the classic ones have them: by rows when indices count from 0, else by columns.
template <class I> bool has_classic_blocks(const Handle<I>& handle)
{
    return handle.format != bsr || handle.matrix->index_base == handle.matrix->block_layout;
}

// The same for dense operands.
template <class I> bool suits_layout(const Handle<I>& handle, i32 layout)
{
    const I base = handle.format == coo ? handle.coo_matrix->index_base : handle.matrix->index_base;
    return handle.format == csr || base == (layout == VOK_SPARSE_COLUMN_MAJOR);
}

template <class I> bool is_symmetric_with_diagonal(const OpHint<I>& hint)
{
    return hint.descr.type == VOK_SPARSE_SYMMETRIC && hint.descr.diag == VOK_SPARSE_NON_UNIT &&
           hint.operation != VOK_SPARSE_CONJUGATE_TRANSPOSE;
}

// Whether the hint's product takes the conjugated values of the kept transpose.
template <class T, class I> bool conjugates(const OpHint<I>& hint)
{
    return is_complex<T> && hint.operation == VOK_SPARSE_CONJUGATE_TRANSPOSE;
}

// The full matrix of a symmetric hint, else the matrix or its transpose; null when the handle hasn't got it.
template <class I> FormatRecord<I>* record_of(const Handle<I>& handle, const OpHint<I>& hint)
{
    if (hint.descr.type == VOK_SPARSE_SYMMETRIC)
        return hint.descr.mode == VOK_SPARSE_LOWER ? handle.lower_part : handle.upper_part;
    return hint.operation == VOK_SPARSE_NON_TRANSPOSE ? handle.matrix : handle.transpose;
}

// The form that makes the hint's matrix of that record.
template <class I> Form form_of_record(const OpHint<I>& hint, const Descr& descr, uint32_t format)
{
    Form form = form_of(VOK_SPARSE_NON_TRANSPOSE, descr, format);
    form.lower = form.lower == (hint.operation == VOK_SPARSE_NON_TRANSPOSE);
    return form;
}

// Builds a symmetric hint's full matrix. A transpose is the caller's to build: an internal error says that it is
// missing.
template <class T, class I> i32 ensure_record(Handle<I>& handle, const OpHint<I>& hint);

// Calls use(view) with the record that was prepared for a hint.
template <class T, class I, class Use>
void with_prepared_view(const Handle<I>& handle, const OpHint<I>& hint, const Use& use)
{
    const FormatRecord<I>& record = *record_of(handle, hint);
    handle.format == bsr ? use(bsr_view<T>(record, conjugates<T>(hint)))
                         : use(csr_view<T>(record, conjugates<T>(hint)));
}

}  // namespace vok::sparse
