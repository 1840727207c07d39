// The exported routines that change a handle in place.
#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/order.hpp"
#include "layer/sparse/transpose.hpp"

namespace vok::sparse {

namespace {

// Sorts the indices within the lines and moves the values along, so T must be the type that the
// handle stores. A COO handle is never sorted here: its flag alone decides between success and
// refusal.
template <class T, class I> i32 do_order(Handle<I>* matrix)
{
    if (!matrix || !matrix->matrix) return VOK_SPARSE_NOT_INITIALISED;
    if (matrix->format == coo) return matrix->coo_matrix->sorted ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NOT_SUPPORTED;
    if (matrix->value_type != value_type_of<T>) return VOK_SPARSE_INTERNAL_ERROR;
    const i64 lines = extent(*matrix->matrix, matrix->format).lines;
    if (!has_arrays(*matrix->matrix, lines)) return VOK_SPARSE_NOT_INITIALISED;
    // A negative count refuses the matrix before are_sorted and sort_lines use its starts and ends
    // to index into the arrays.
    if (count_entries(*matrix->matrix, 0, lines) < 0) return VOK_SPARSE_INVALID_VALUE;
    // Not by the record's flag: the arrays may have got other entries since.
    if (are_sorted(*matrix->matrix, lines)) return VOK_SPARSE_SUCCESS;
    // Positions found in the old order would point at other entries after the sort. A matrix that
    // is sorted already returns above and keeps them.
    matrix->forget_positions();
    sort_lines<T>(*matrix->matrix, lines);
    return VOK_SPARSE_SUCCESS;
}

template <class I> i32 order(Handle<I>* matrix)
{
    if (!matrix) return VOK_SPARSE_NOT_INITIALISED;
    return for_value_type(matrix->value_type, VOK_SPARSE_INTERNAL_ERROR, [&]<class T> { return do_order<T>(matrix); });
}

// Moves the matrix into arrays of the library's own, which the handle must permit through
// inplace_copy. own_arrays completes the copy before it swaps, so a failure leaves the old arrays
// in place.
template <class I> i32 copy_sparse_matrix(Handle<I>* matrix)
{
    if (!matrix) return VOK_SPARSE_INTERNAL_ERROR;
    if (matrix->value_type > single_complex || matrix->format == coo) return VOK_SPARSE_NOT_SUPPORTED;
    if (!matrix->matrix || !matrix->matrix->inplace_copy) return VOK_SPARSE_INTERNAL_ERROR;
    // Both conditions are needed: a caller's arrays must be copied even without gaps, and owned
    // ones may still keep their ends apart from their starts.
    if (matrix->matrix->owns_arrays && matrix->matrix->three_array) return VOK_SPARSE_SUCCESS;
    return for_value_type(matrix->value_type, VOK_SPARSE_NOT_SUPPORTED,
                          [&]<class T> { return own_arrays<T>(*matrix); });
}

// Unlike copy_sparse_matrix, this asks neither for permission nor for ownership: a caller's matrix
// that has the form already stays in the caller's arrays. Otherwise the gaps go: lines at 0 to 2
// and 3 to 5 get the starts 0, 2, 4.
template <class T, class I> i32 convert_to_3_arrays_in_place(Handle<I>* matrix)
{
    if (!matrix) return VOK_SPARSE_NOT_INITIALISED;
    if (matrix->format == coo) return VOK_SPARSE_NOT_SUPPORTED;
    if (!matrix->matrix || matrix->value_type != value_type_of<T>) return VOK_SPARSE_INTERNAL_ERROR;
    return matrix->matrix->three_array ? VOK_SPARSE_SUCCESS : own_arrays<T>(*matrix);
}

template <class I> i32 transposeMatrix(Handle<I>* matrix, i32 operation)
{
    if (!matrix || !matrix->matrix) return VOK_SPARSE_NOT_INITIALISED;
    return for_value_type(matrix->value_type, VOK_SPARSE_NOT_SUPPORTED,
                          [&]<class T> { return ensure_transpose<T>(*matrix, operation); });
}

// Both kinds of records have the flags.
template <class I, class Use> i32 with_record(Handle<I>* matrix, const Use& use)
{
    if (!matrix) return VOK_SPARSE_NOT_INITIALISED;
    if (matrix->value_type > single_complex) return VOK_SPARSE_INTERNAL_ERROR;
    if (!matrix->matrix) return VOK_SPARSE_NOT_INITIALISED;
    if (matrix->format == coo)
        use(*matrix->coo_matrix);
    else
        use(*matrix->matrix);
    return VOK_SPARSE_SUCCESS;
}

// A nonzero flag also makes ensure_sorted sort a copy instead of the stored lines. Setting it
// changes no arrays; later calls read it.
template <class I> i32 set_inplace_copy(Handle<I>* matrix, I flag)
{
    return with_record(matrix, [&](auto& record) { record.inplace_copy = flag; });
}

// While the record's flag is nonzero, release_arrays frees none of its arrays.
template <class I> i32 set_is_sycl_cpu(Handle<I>* matrix, I flag)
{
    return with_record(matrix, [&](auto& record) { record.is_sycl_cpu = flag; });
}

// Gives the flag as last recorded, without a look at the indices. On failure the output is left
// unwritten.
template <class I> i32 get_sorted_property(const Handle<I>* matrix, I* sorted)
{
    if (!sorted) return VOK_SPARSE_NOT_INITIALISED;
    return with_record(const_cast<Handle<I>*>(matrix), [&](const auto& record) { *sorted = record.sorted; });
}

template <class T, class I> i32 do_set_inplace_copy(Handle<I>* matrix, I flag)
{
    return set_inplace_copy(matrix, flag);
}
template <class T, class I> i32 do_set_is_sycl_cpu(Handle<I>* matrix, I flag) { return set_is_sycl_cpu(matrix, flag); }
template <class T, class I> i32 do_get_sorted_property(const Handle<I>* matrix, I* sorted)
{
    return get_sorted_property(matrix, sorted);
}

// Before a record gets other arrays: frees those that the library made itself, unless they come back.
template <class Record>
void release_arrays(Record& record, std::initializer_list<void*> before, std::initializer_list<void*> after)
{
    // The record's old flags decide here, so callers must run this before they store the new ones.
    // An array that is passed in again survives: with new indices but the same values, only the
    // old indices are freed.
    if (record.owns_arrays && !record.is_sycl_cpu && !record.callers_arrays)
        for (void* array : before)
            if (std::ranges::find(after, array) == after.end()) vok_serv_free(array);
    // From here on the next exchange frees nothing, even if the caller passes a nonzero
    // owns_arrays.
    record.callers_arrays = true;
}

template <class T, class I>
i32 set_coo_data_arrays(Handle<I>* matrix, I is_sycl_cpu, I owns_arrays, I sorted, I index_base, I* row_indx,
                        I* col_indx, T* values)
{
    if (!matrix || !matrix->coo_matrix) return VOK_SPARSE_NOT_INITIALISED;
    if (matrix->format != coo) return VOK_SPARSE_NOT_SUPPORTED;
    // What was derived from the old arrays doesn't fit the new ones.
    matrix->forget_derived();
    CooRecord<I>& record = *matrix->coo_matrix;
    release_arrays(record, {record.row_indx, record.col_indx, record.values}, {row_indx, col_indx, values});
    record.is_sycl_cpu = is_sycl_cpu;
    record.owns_arrays = owns_arrays;
    record.sorted = sorted;
    record.index_base = index_base;
    record.row_indx = row_indx;
    record.col_indx = col_indx;
    record.values = values;
    return VOK_SPARSE_SUCCESS;
}

// The common part of the CSR, CSC and BSR setters. The arrays are taken over as they are, without
// a check of their indices; format only tells extent how to count the lines.
template <class I>
i32 set_lines(Handle<I>& matrix, Format format, I is_sycl_cpu, I owns_arrays, I sorted, I index_base, I* starts,
              I* ends, I* indices, void* values)
{
    if (matrix.format == coo) return VOK_SPARSE_NOT_SUPPORTED;
    FormatRecord<I>& record = *matrix.matrix;
    matrix.forget_derived();
    release_arrays(record, {record.rows_start, record.col_indx, record.values}, {starts, indices, values});
    record.is_sycl_cpu = is_sycl_cpu;
    record.owns_arrays = owns_arrays;
    record.sorted = sorted;
    record.index_base = index_base;
    // One array of starts serves for both when each line ends where the next begins: with 0, 2, 5
    // and ends at its second element, the second line runs from 2 to 5. Null starts are ruled out
    // first.
    record.three_array = starts && ends == starts + 1;
    record.rows_start = starts;
    record.rows_end = ends;
    record.col_indx = indices;
    record.values = values;
    // The ends are read only under this flag; otherwise nnz isn't set here.
    if (is_sycl_cpu && ends) {
        const i64 lines = extent(record, format).lines;
        // The last line's end, less the base, is the number of entries: an end of 8 counted from 1
        // gives 7. Without lines there is no last end to read, so the number is 0.
        record.nnz = indices && lines > 0 ? ends[lines - 1] - index_base : 0;
    }
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 set_csr_data_arrays(Handle<I>* matrix, I is_sycl_cpu, I owns_arrays, I sorted, I index_base, I* starts, I* ends,
                        I* col_indx, T* values)
{
    if (!matrix || !matrix->matrix) return VOK_SPARSE_NOT_INITIALISED;
    return set_lines(*matrix, csr, is_sycl_cpu, owns_arrays, sorted, index_base, starts, ends, col_indx, values);
}

template <class T, class I>
i32 set_csc_data_arrays(Handle<I>* matrix, I is_sycl_cpu, I owns_arrays, I sorted, I index_base, I* starts, I* ends,
                        I* row_indx, T* values)
{
    if (!matrix || !matrix->matrix) return VOK_SPARSE_NOT_INITIALISED;
    return set_lines(*matrix, csc, is_sycl_cpu, owns_arrays, sorted, index_base, starts, ends, row_indx, values);
}

template <class T, class I>
i32 set_bsr_data_arrays(Handle<I>* matrix, I is_sycl_cpu, I owns_arrays, I sorted, I index_base, I* starts, I* ends,
                        I* col_indx, T* values)
{
    if (!matrix) return VOK_SPARSE_NOT_INITIALISED;
    // A missing record has a status of its own here, unlike in the CSR and CSC setters.
    if (!matrix->matrix) return VOK_SPARSE_NO_MEMORY;
    return set_lines(*matrix, bsr, is_sycl_cpu, owns_arrays, sorted, index_base, starts, ends, col_indx, values);
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_change.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
