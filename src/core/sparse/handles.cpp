// Handles as callers make, look into, copy and destroy them.
#include <cstring>

#include "core/sparse/announce.hpp"
#include "core/sparse/record_lines.hpp"

namespace vok::sparse {

namespace {

// Fills a handle for csr, csc and bsr alike. T serves only to tag the value type, since the record
// keeps the values untyped. Nothing is copied, and *dest is written only at the end, so a failed
// call leaves it as it was.
template <class T, class I>
i32 create_lines(Handle<I>** dest, Format format, i32 indexing, i32 block_layout, I rows, I cols, I block_size,
                 I* starts, I* ends, I* indices, T* values)
{
    // Starts and ends come as a pair: both null is accepted and gives a matrix without entries,
    // one alone is refused.
    if (!dest || !starts != !ends) return VOK_SPARSE_NOT_INITIALISED;
    // The size limit keeps rows and columns times block_size within I: with 32-bit indices and
    // blocks of 4, up to 536870911 block rows pass. block_size < 1 has to be tested before the
    // division.
    if ((indexing != 0 && indexing != 1) || !is_layout(block_layout) || rows < 0 || cols < 0 || block_size < 1 ||
        block_size > largest_block || std::max(rows, cols) > std::numeric_limits<I>::max() / block_size)
        return VOK_SPARSE_INVALID_VALUE;
    auto handle = new_handle<I>(value_type_of<T>, format, rows, cols);
    if (!handle) return VOK_SPARSE_NO_MEMORY;
    FormatRecord<I>& record = *handle->matrix;
    const i64 lines = extent(record, format).lines;
    record.index_base = I(indexing);
    record.block_size = block_size;
    record.block_layout = block_layout == VOK_SPARSE_ROW_MAJOR ? row_major : column_major;
    // The arrays stay the caller's and must outlive every use of the handle.
    record.owns_arrays = 0;
    // True when one array of lines + 1 numbers serves for both, as {0, 2, 3} does with starts at
    // its 0 and ends at its 2.
    record.three_array = starts && ends == starts + 1;
    // Read from the end of the last line alone: with base 1 and a last end of 4 it is 3.
    // copy_arrays doesn't rely on it and counts line by line.
    record.nnz = ends && lines > 0 ? ends[lines - 1] - record.index_base : 0;
    record.rows_start = starts;
    record.rows_end = ends;
    record.col_indx = indices;
    record.values = values;
    *dest = handle.release();
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 create_csr(Handle<I>** dest, i32 indexing, I rows, I cols, I* starts, I* ends, I* col_indx, T* values)
{
    // Single entries are blocks of size 1, for which the layout makes no difference, but it still
    // has to pass the check in create_lines.
    return create_lines(dest, csr, indexing, VOK_SPARSE_ROW_MAJOR, rows, cols, I(1), starts, ends, col_indx, values);
}

template <class T, class I>
i32 create_csc(Handle<I>** dest, i32 indexing, I rows, I cols, I* starts, I* ends, I* row_indx, T* values)
{
    // Rows and columns aren't swapped; the format says which of them are the lines. The row
    // indices land in the record's col_indx.
    return create_lines(dest, csc, indexing, VOK_SPARSE_ROW_MAJOR, rows, cols, I(1), starts, ends, row_indx, values);
}

template <class T, class I>
i32 create_bsr(Handle<I>** dest, i32 indexing, i32 block_layout, I rows, I cols, I block_size, I* starts, I* ends,
               I* col_indx, T* values)
{
    // Rows, columns and the entries between starts and ends all count blocks here, not single
    // numbers.
    return create_lines(dest, bsr, indexing, block_layout, rows, cols, block_size, starts, ends, col_indx, values);
}

// Takes nnz from the caller, as there are no line ends to derive it from. The indices aren't
// compared with rows and cols.
template <class T, class I>
i32 create_coo(Handle<I>** dest, i32 indexing, I rows, I cols, I nnz, I* row_indx, I* col_indx, T* values)
{
    if (!dest) return VOK_SPARSE_NOT_INITIALISED;
    if ((indexing != 0 && indexing != 1) || rows < 0 || cols < 0 || nnz < 0) return VOK_SPARSE_INVALID_VALUE;
    auto handle = new_handle<I>(value_type_of<T>, coo, rows, cols);
    if (!handle) return VOK_SPARSE_NO_MEMORY;
    CooRecord<I>& record = *handle->coo_matrix;
    record.nnz = nnz;
    record.index_base = I(indexing);
    record.owns_arrays = 0;
    record.row_indx = row_indx;
    record.col_indx = col_indx;
    record.values = values;
    *dest = handle.release();
    return VOK_SPARSE_SUCCESS;
}

// Whether the handle holds a matrix of this format and value type, and all results have a place.
template <class T, class I, class... Places>
i32 check_export(const Handle<I>* source, Format format, const Places*... places)
{
    if (!source || !source->matrix || !(places && ...)) return VOK_SPARSE_NOT_INITIALISED;
    // Nothing is converted: a float matrix asked for as double, or a csr one asked for as csc, is
    // an invalid value.
    return source->format == format && source->value_type == value_type_of<T> ? VOK_SPARSE_SUCCESS
                                                                              : VOK_SPARSE_INVALID_VALUE;
}

// Hands out the record's own pointers, not copies, so writing through them changes the matrix. T
// can't be deduced inside check_export and is passed on by name.
template <class T, class I>
i32 export_lines(const Handle<I>* source, Format format, i32* indexing, I* rows, I* cols, I** starts, I** ends,
                 I** indices, T** values)
{
    // All places are checked before the first is written, so a failed export leaves every result
    // untouched.
    const i32 status = check_export<T>(source, format, indexing, rows, cols, starts, ends, indices, values);
    if (status != VOK_SPARSE_SUCCESS) return status;
    const FormatRecord<I>& record = *source->matrix;
    *indexing = record.index_base != 0;
    *rows = record.rows;
    *cols = record.cols;
    *starts = record.rows_start;
    *ends = record.rows_end;
    *indices = record.col_indx;
    *values = static_cast<T*>(record.values);
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 export_csr(const Handle<I>* source, i32* indexing, I* rows, I* cols, I** starts, I** ends, I** col_indx, T** values)
{
    return export_lines(source, csr, indexing, rows, cols, starts, ends, col_indx, values);
}

template <class T, class I>
i32 export_csc(const Handle<I>* source, i32* indexing, I* rows, I* cols, I** starts, I** ends, I** row_indx, T** values)
{
    return export_lines(source, csc, indexing, rows, cols, starts, ends, row_indx, values);
}

template <class T, class I>
i32 export_bsr(const Handle<I>* source, i32* indexing, i32* block_layout, I* rows, I* cols, I* block_size, I** starts,
               I** ends, I** col_indx, T** values)
{
    // Tested ahead of export_lines, which would otherwise have written its results before this
    // call fails.
    if (!block_layout || !block_size) return VOK_SPARSE_NOT_INITIALISED;
    const i32 status = export_lines(source, bsr, indexing, rows, cols, starts, ends, col_indx, values);
    // Past this point export_lines has shown that source and its matrix exist, so both can be read
    // directly.
    if (status != VOK_SPARSE_SUCCESS) return status;
    *block_size = source->matrix->block_size;
    *block_layout = source->matrix->block_layout == row_major ? VOK_SPARSE_ROW_MAJOR : VOK_SPARSE_COLUMN_MAJOR;
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 export_coo(const Handle<I>* source, i32* indexing, I* rows, I* cols, I* nnz, I** row_indx, I** col_indx, T** values)
{
    const i32 status = check_export<T>(source, coo, indexing, rows, cols, nnz, row_indx, col_indx, values);
    if (status != VOK_SPARSE_SUCCESS) return status;
    const CooRecord<I>& record = *source->coo_matrix;
    *indexing = record.index_base != 0;
    *rows = record.rows;
    *cols = record.cols;
    *nnz = record.nnz;
    *row_indx = record.row_indx;
    *col_indx = record.col_indx;
    *values = static_cast<T*>(record.values);
    return VOK_SPARSE_SUCCESS;
}

// Gives `to` arrays of its own in three-array form, without gaps: lines at 0 to 2 and 5 to 7 with
// base 0 become starts {0, 2} and a final 4.
template <class I> i32 copy_arrays(const FormatRecord<I>& from, Extent size, size_t bytes, FormatRecord<I>& to)
{
    if (!has_arrays(from, size.lines)) return VOK_SPARSE_NOT_INITIALISED;
    // Returns -1 when a line starts before the arrays or an index lies outside the width, so such
    // a matrix is refused before anything is allocated.
    const i64 entries = count_valid_entries(from, 0, size.lines, size.width);
    if (entries < 0) return VOK_SPARSE_INVALID_VALUE;
    to.sorted = from.sorted;
    // Must be set before allocate and pack_lines, which both add the base to the starts that they
    // write.
    to.index_base = from.index_base;
    to.block_size = from.block_size;
    to.block_layout = from.block_layout;
    // Bytes of a whole block: 3 by 3 doubles make 72. For a pattern without values it is 0, which
    // makes allocate and pack_lines leave the values out.
    const size_t entry_bytes = from.values ? size_t(from.block_size) * size_t(from.block_size) * bytes : 0;
    const i32 status = allocate(to, size.lines, entries, entry_bytes);
    // allocate has written only the last start; the others come from here, along with indices and
    // values.
    if (status == VOK_SPARSE_SUCCESS) pack_lines(from, 0, size.lines, entry_bytes, 0, to);
    return status;
}

// Keeps the order of the entries and any duplicates, and doesn't check the indices against the
// matrix size.
template <class I> i32 copy_arrays(const CooRecord<I>& from, size_t bytes, CooRecord<I>& to)
{
    if (!has_arrays(from)) return VOK_SPARSE_NOT_INITIALISED;
    to.sorted = from.sorted;
    to.nnz = from.nnz;
    to.index_base = from.index_base;
    to.row_indx = new_array<I>(from.nnz);
    to.col_indx = new_array<I>(from.nnz);
    if (from.values) to.values = new_array<char>(from.nnz, bytes);
    // Values are required only if the source has them, so a pattern stays a pattern.
    if (!to.row_indx || !to.col_indx || (from.values && !to.values)) return VOK_SPARSE_NO_MEMORY;
    std::copy_n(from.row_indx, from.nnz, to.row_indx);
    std::copy_n(from.col_indx, from.nnz, to.col_indx);
    // Copied as bytes, because the record doesn't know the type of its values.
    if (from.values) std::memcpy(to.values, from.values, size_t(from.nnz) * bytes);
    return VOK_SPARSE_SUCCESS;
}

// Copies the entries as they are stored; the descriptor only has to make sense.
template <class I> i32 copy(const Handle<I>* source, Descr descr, Handle<I>** dest)
{
    if (!source || !source->matrix || !dest) return VOK_SPARSE_NOT_INITIALISED;
    if (!is_valid(descr)) return VOK_SPARSE_INVALID_VALUE;
    auto handle = new_handle<I>(source->value_type, source->format, source->rows, source->cols);
    if (!handle) return VOK_SPARSE_NO_MEMORY;
    const size_t bytes = value_bytes(source->value_type);
    const i32 status = source->format == coo ? copy_arrays(*source->coo_matrix, bytes, *handle->coo_matrix)
                                             : copy_arrays(*source->matrix, extent(*source->matrix, source->format),
                                                           bytes, *handle->matrix);
    // *dest changes only on success; otherwise the new handle is dropped on return, with whatever
    // it has been given so far.
    if (status == VOK_SPARSE_SUCCESS) *dest = handle.release();
    return status;
}

// Deleting null does nothing, so a null handle succeeds too.
template <class I> i32 destroy(Handle<I>* matrix)
{
    delete matrix;
    return VOK_SPARSE_SUCCESS;
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define HANDLE VOK_SPARSE_PLAIN(handle)
#define ROUTINE(letters, result, name, ...)                          \
    result VOK_SPARSE_##letters(name)(VOK_LIST(VALUES, __VA_ARGS__)) \
    {                                                                \
        return vok::sparse::name(VOK_LIST(NAMES, __VA_ARGS__));      \
    }
#define VOK_INDEX_FILE <vok/rows/sparse_handle.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
