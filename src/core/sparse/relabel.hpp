// Handles over the arrays of other handles. The compressed rows of a matrix are the compressed columns of its
// transpose, and its coordinates those of the transpose in the other order: no entry has to move.
//
// All of these return null without memory.
#pragma once

#include "core/sparse/handle.hpp"

namespace vok::sparse {

// The same matrix in a handle that owns nothing and has nothing derived; the source must outlive it.
template <class I> std::unique_ptr<Handle<I>> shallow_clone(const Handle<I>& source)
{
    auto clone = new_handle<I>(source.value_type, source.format, source.rows, source.cols);
    if (!clone) return nullptr;
    clone->memory_hint = source.memory_hint;
    clone->kernel_family = source.kernel_family;
    const auto share = [](const auto& from, auto& to) {
        to.sorted = from.sorted;
        to.nnz = from.nnz;
        to.index_base = from.index_base;
        to.owns_arrays = to.inplace_copy = 0;
        to.col_indx = from.col_indx;
        to.values = from.values;
    };
    if (source.format == coo) {
        share(*source.coo_matrix, *clone->coo_matrix);
        clone->coo_matrix->row_indx = source.coo_matrix->row_indx;
        return clone;
    }
    // Not conj_values: each record frees those, whoever owns its arrays.
    const FormatRecord<I>& from = *source.matrix;
    FormatRecord<I>& to = *clone->matrix;
    share(from, to);
    to.block_size = from.block_size;
    to.block_layout = from.block_layout;
    to.three_array = from.three_array;
    to.rows_start = from.rows_start;
    to.rows_end = from.rows_end;
    return clone;
}

// The transpose over the same arrays: CSC of a CSR handle, CSR of a CSC handle, COO of a COO handle.
template <class I> std::unique_ptr<Handle<I>> transposed_view(const Handle<I>& source)
{
    auto view = shallow_clone(source);
    if (!view) return nullptr;
    std::swap(view->rows, view->cols);
    if (source.format == coo) {
        CooRecord<I>& list = *view->coo_matrix;
        std::swap(list.rows, list.cols);
        std::swap(list.row_indx, list.col_indx);
        list.sorted = 0;
    } else {
        std::swap(view->matrix->rows, view->matrix->cols);
        view->format = source.format == csr ? csc : csr;
    }
    return view;
}

// The same of a CSR or CSC handle that is no longer needed: the result takes over its arrays.
template <class I> std::unique_ptr<Handle<I>> relabelled(std::unique_ptr<Handle<I>> source)
{
    auto result = transposed_view(*source);
    if (result) result->matrix->owns_arrays = std::exchange(source->matrix->owns_arrays, 0);
    return result;
}

}  // namespace vok::sparse
