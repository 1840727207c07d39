// The full matrix of a stored triangle.
#pragma once

#include "layer/sparse/diag.hpp"
#include "layer/sparse/order.hpp"
#include "layer/sparse/transpose.hpp"

namespace vok::sparse {

// The place in the handle of the matrix that the triangle of this fill mode stands for.
template <class I> FormatRecord<I>*& mirror_of(Handle<I>& handle, i32 fill, bool conjugated)
{
    if (fill == VOK_SPARSE_LOWER) return conjugated ? handle.lower_conj : handle.lower_part;
    return conjugated ? handle.upper_conj : handle.upper_part;
}

// The diagonal block of a row, its stored half mirrored onto the other one; zeros where there is none.
template <class T, class I>
void mirror_block(const FormatRecord<I>& from, i64 position, bool lower, bool conjugated, T* to)
{
    const i64 b = from.block_size;
    std::fill_n(to, b * b, T(0));
    if (position < 0) return;
    const T* block = static_cast<const T*>(from.values) + position * b * b;
    // In storage, the lower half of a column-major block is the upper one of a row-major block.
    const bool stored_below = lower == (from.block_layout == row_major);
    for (i64 i = 0; i < b; ++i) {
        to[i * b + i] = block[i * b + i];
        for (i64 j = 0; j < i; ++j) {
            const i64 stored = stored_below ? i * b + j : j * b + i, other = stored_below ? j * b + i : i * b + j;
            to[stored] = block[stored];
            to[other] = conjugate_if(conjugated, block[stored]);
        }
    }
}

// The stored triangle without its diagonal: the matrix's own arrays, with other ends or starts of the rows.
// `bounds` has room for these.
template <class I>
std::unique_ptr<FormatRecord<I>> strict_triangle(const FormatRecord<I>& matrix, bool lower, I* bounds)
{
    auto triangle = new_record<FormatRecord<I>>();
    if (!triangle) return nullptr;
    const RowPositions<I>& at = *matrix.diag_data->row_positions;
    for (I row = 0; row < matrix.rows; ++row)
        bounds[row] = (lower ? at.lower_end : at.upper_start)[row] + matrix.index_base;
    triangle->owns_arrays = 0;
    triangle->rows = triangle->cols = matrix.rows;
    triangle->index_base = matrix.index_base;
    triangle->block_size = matrix.block_size;
    triangle->block_layout = matrix.block_layout;
    triangle->rows_start = lower ? matrix.rows_start : bounds;
    triangle->rows_end = lower ? bounds : matrix.rows_end;
    triangle->col_indx = matrix.col_indx;
    triangle->values = matrix.values;
    return triangle;
}

// Joins in each row what is left of the diagonal, the diagonal, and what is right of it.
template <class T, class I>
i32 join_rows(const FormatRecord<I>& matrix, const FormatRecord<I>& left, const FormatRecord<I>& right, bool lower,
              bool conjugated, FormatRecord<I>& to)
{
    const i64 rows = matrix.rows, base = matrix.index_base, b = matrix.block_size;
    const size_t bytes = entry_bytes<T>(matrix);
    RowPositions<I>& at = *to.diag_data->row_positions;
    for (I** array : {&at.diag_pos, &at.lower_end, &at.upper_start})
        if (!(*array = new_array<I>(rows))) return VOK_SPARSE_NO_MEMORY;
    // Returns the position behind the entries.
    const auto append = [&](const FormatRecord<I>& from, i64 row, i64 position) {
        const i64 start = from.rows_start[row] - base, size = i64(from.rows_end[row]) - from.rows_start[row];
        for (i64 k = 0; k < size; ++k) to.col_indx[position + k] = I(from.col_indx[start + k] - base);
        if (bytes)
            std::copy_n(static_cast<const T*>(from.values) + start * b * b, size * b * b,
                        static_cast<T*>(to.values) + position * b * b);
        return position + size;
    };
    const auto fill = [&](i64 first, i64 last, i64 position) {
        for (i64 row = first; row < last; ++row) {
            to.rows_start[row] = I(position);
            position = append(left, row, position);
            at.diag_pos[row] = at.lower_end[row] = I(position);
            at.upper_start[row] = I(position + 1);
            to.col_indx[position] = I(row);
            if (bytes)
                mirror_block(matrix, matrix.diag_data->row_positions->diag_pos[row], lower, conjugated,
                             static_cast<T*>(to.values) + position * b * b);
            position = append(right, row, position + 1);
        }
    };
    return count_and_fill(
        cut_lines(lower ? right : left, rows),
        [&](i64 first, i64 last) {
            return last - first + count_entries(left, first, last) + count_entries(right, first, last);
        },
        [&](i64 entries) { return allocate(to, rows, entries, bytes); }, fill);
}

// Builds the full matrix once, from the triangle that the fill mode names: counted from 0, with an entry on
// the diagonal of every row, and with the positions of its diagonal. Only for square CSR and BSR matrices.
template <class T, class I> i32 ensure_mirror(Handle<I>& handle, i32 fill, bool conjugated)
{
    conjugated = conjugated && is_complex<T>;
    FormatRecord<I>*& place = mirror_of(handle, fill, conjugated);
    if (place) return VOK_SPARSE_SUCCESS;
    if ((handle.format != csr && handle.format != bsr) || handle.rows != handle.cols) return VOK_SPARSE_NOT_SUPPORTED;
    FormatRecord<I>& matrix = *handle.matrix;
    i32 status = ensure_sorted<T>(handle);
    if (status == VOK_SPARSE_SUCCESS) status = find_diagonal(matrix);
    if (status != VOK_SPARSE_SUCCESS) return status;

    const bool lower = fill == VOK_SPARSE_LOWER;
    const Buffer<I> bounds(matrix.rows);
    const auto stored = bounds ? strict_triangle(matrix, lower, bounds.data()) : nullptr;
    const auto mirrored = new_record<FormatRecord<I>>();
    auto full = new_record<FormatRecord<I>>();
    if (!stored || !mirrored || !full) return VOK_SPARSE_NO_MEMORY;
    full->rows = full->cols = matrix.rows;
    full->block_size = matrix.block_size;
    full->block_layout = matrix.block_layout;
    full->sorted = 1;
    status = transpose<T>(*stored, {matrix.rows, matrix.rows}, conjugated, *mirrored);
    if (status == VOK_SPARSE_SUCCESS)
        status =
            join_rows<T>(matrix, lower ? *stored : *mirrored, lower ? *mirrored : *stored, lower, conjugated, *full);
    if (status != VOK_SPARSE_SUCCESS) return status;
    full->diag_data->cache_bits = positions_built;
    place = full.release();
    return VOK_SPARSE_SUCCESS;
}

}  // namespace vok::sparse
