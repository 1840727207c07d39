// From what a handle holds and a call asks for to what the kernels take.
#pragma once

#include "core/sparse/record_lines.hpp"
#include "core/sparse/views.hpp"

namespace vok::sparse {

using core::sparse::Bsr, core::sparse::Coo, core::sparse::Csr, core::sparse::Form, core::sparse::Kind;

// The form of a valid call. Every fill mode but the lower one names the upper triangle; a routine that takes a
// symmetric matrix with both triangles as it is stored sets Kind::whole itself.
constexpr Form form_of(i32 operation, const Descr& descr, uint32_t format)
{
    constexpr Kind kinds[] = {Kind::general,  Kind::symmetric,        Kind::hermitian, Kind::triangular,
                              Kind::diagonal, Kind::block_triangular, Kind::diagonal};
    const Kind kind = kinds[descr.type - VOK_SPARSE_GENERAL];
    return {.kind = kind == Kind::block_triangular && format != bsr ? Kind::triangular : kind,
            .lower = descr.mode == VOK_SPARSE_LOWER,
            .unit = kind != Kind::general && descr.diag == VOK_SPARSE_UNIT,
            .transpose = operation != VOK_SPARSE_NON_TRANSPOSE,
            .conjugate = operation == VOK_SPARSE_CONJUGATE_TRANSPOSE};
}

// The values of a record, or with `conjugated` those that a kept transpose has for the conjugate transpose.
template <class T, class I> const T* values_of(const FormatRecord<I>& record, bool conjugated = false)
{
    return static_cast<const T*>(conjugated && is_complex<T> ? record.conj_values : record.values);
}

// The array of a caller, or another one in place of null: kernels ask for numbers ahead before they look whether there
// are any.
template <class X> const X* never_null(const X* array)
{
    static constexpr X nothing{};
    return array ? array : &nothing;
}

// The lines of a CSR record; those of a CSC record are the rows of its transpose.
template <class T, class I>
Csr<T, I> csr_view(const FormatRecord<I>& record, bool conjugated = false, uint32_t format = csr)
{
    const Extent size = extent(record, format);
    return {size.lines,
            size.width,
            never_null(values_of<T>(record, conjugated)),
            never_null(record.col_indx),
            record.rows_start,
            record.rows_end,
            record.index_base,
            record.index_base};
}

template <class T, class I> Bsr<T, I> bsr_view(const FormatRecord<I>& record, bool conjugated = false)
{
    const i64 b = record.block_size;
    return {record.rows * b,
            record.cols * b,
            b,
            never_null(values_of<T>(record, conjugated)),
            never_null(record.col_indx),
            record.rows_start,
            record.rows_end,
            record.index_base,
            record.block_layout == column_major,
            record.index_base};
}

template <class T, class I> Coo<T, I> coo_view(const CooRecord<I>& record)
{
    return {record.rows, record.cols,      static_cast<const T*>(record.values), record.row_indx, record.col_indx,
            record.nnz,  record.index_base};
}

// The view of a record with what its diagonal cache holds, so that a solve needn't search and divide. For stored
// functions only: the cache has the values of the time when the handle was prepared.
template <class View, class I> View with_known_diagonal(View view, const FormatRecord<I>& record)
{
    using T = typename View::Value;
    const DiagData<I>& diag = *record.diag_data;
    if (diag.cache_bits & positions_built) {
        view.known.lower_end = diag.row_positions->lower_end;
        view.known.upper_start = diag.row_positions->upper_start;
    }
    if (diag.cache_bits & values_built && view.values == record.values) {
        view.known.inverses = static_cast<const T*>(diag.inverse_block->diag_inverse);
        view.known.factors = static_cast<const T*>(diag.inverse_block->block_lu);
        view.known.pivots = diag.inverse_block->block_pivots;
    }
    return view;
}

// Calls use(view, form) with a matrix as its format needs it.
template <class T, class I, class Use>
auto with_view(const FormatRecord<I>& record, uint32_t format, const Form& form, const Use& use)
{
    if (format == bsr) return use(bsr_view<T>(record), form);
    return use(csr_view<T>(record, false, format), format == csc ? through_transpose(form) : form);
}

template <class T, class I, class Use> auto with_view(const Handle<I>& handle, const Form& form, const Use& use)
{
    if (handle.format == coo) return use(coo_view<T>(*handle.coo_matrix), form);
    return with_view<T>(*handle.matrix, handle.format, form, use);
}

// Whether a routine for values of type T can compute with the handle's matrix.
template <class T, class I> i32 check_matrix(const Handle<I>& handle)
{
    if (!handle.matrix) return VOK_SPARSE_INTERNAL_ERROR;
    if (handle.format > bsr || handle.value_type != value_type_of<T>) return VOK_SPARSE_NOT_SUPPORTED;
    if (handle.format == coo) {
        if (!has_values(*handle.coo_matrix)) return VOK_SPARSE_INVALID_VALUE;
        if (!has_arrays(*handle.coo_matrix)) return VOK_SPARSE_NOT_INITIALISED;
        return is_inside(*handle.coo_matrix) ? VOK_SPARSE_SUCCESS : VOK_SPARSE_INVALID_VALUE;
    }
    const FormatRecord<I>& matrix = *handle.matrix;
    const i64 lines = extent(matrix, handle.format).lines;
    if (const i32 status = check_lines(matrix, lines)) return status;
    return has_values(matrix, lines) ? VOK_SPARSE_SUCCESS : VOK_SPARSE_INVALID_VALUE;
}

}  // namespace vok::sparse
