// The full matrix of a stored triangle.
#pragma once

#include "sparse/diag.hpp"
#include "sparse/order.hpp"
#include "sparse/transpose.hpp"

namespace vok::sparse {

// The place in the handle of the matrix that the triangle of this fill mode stands for.
template <class I> FormatRecord<I>*& mirror_of(Handle<I>& handle, i32 fill, bool conjugated)
{
    if (fill == VOK_SPARSE_LOWER) return conjugated ? handle.lower_conj : handle.lower_part;
    return conjugated ? handle.upper_conj : handle.upper_part;
}

// The diagonal block of a row, its stored half mirrored onto the other one.
template <class T, class I>
void mirror_block(const FormatRecord<I>& from, i64 position, bool lower, bool conjugated, T* to)
{
    const i64 b = from.block_size;
    if (position < 0) return std::fill_n(to, b * b, T(0)), void();
    const T* block = static_cast<const T*>(from.values) + position * b * b;
    // In storage, the lower half of a column-major block is the upper one of a row-major block.
    const bool stored_below = lower == (from.block_layout == row_major);
    for (i64 i = 0; i < b; ++i) {
        to[i * b + i] = block[i * b + i];
        for (i64 j = 0; j < i; ++j) {
            const T value = stored_below ? block[i * b + j] : block[j * b + i];
            to[i * b + j] = stored_below ? value : conjugate_if(conjugated, value);
            to[j * b + i] = stored_below ? conjugate_if(conjugated, value) : value;
        }
    }
}

// Builds the full matrix once, from the triangle that the fill mode names: counted from 0, with an entry on
// the diagonal of every row, and with the positions of its diagonal. Only for square CSR and BSR matrices.
template <class T, class I> i32 ensure_mirror(Handle<I>& handle, i32 fill, bool conjugated)
{
    conjugated = conjugated && is_complex<T>;
    const bool lower = fill == VOK_SPARSE_LOWER;
    FormatRecord<I>*& place = mirror_of(handle, fill, conjugated);
    if (place) return VOK_SPARSE_SUCCESS;
    if ((handle.format != csr && handle.format != bsr) || handle.rows != handle.cols) return VOK_SPARSE_NOT_SUPPORTED;
    FormatRecord<I>& matrix = *handle.matrix;
    i32 status = ensure_sorted<T>(handle);
    if (status == VOK_SPARSE_SUCCESS) status = find_diagonal(matrix);
    if (status != VOK_SPARSE_SUCCESS) return status;

    // The triangle without its diagonal: the same arrays, with other ends or starts of the rows.
    const i64 rows = matrix.rows, base = matrix.index_base, b = matrix.block_size;
    const RowPositions<I>& at = *matrix.diag_data->row_positions;
    const Buffer<I> bounds(rows);
    const auto triangle = new_record<FormatRecord<I>>(), turned = new_record<FormatRecord<I>>();
    auto full = new_record<FormatRecord<I>>();
    if (!bounds || !triangle || !turned || !full) return VOK_SPARSE_NO_MEMORY;
    for (i64 row = 0; row < rows; ++row) bounds[row] = I((lower ? at.lower_end : at.upper_start)[row] + base);
    triangle->owns_arrays = 0;
    triangle->rows = triangle->cols = full->rows = full->cols = matrix.rows;
    triangle->index_base = matrix.index_base;
    triangle->block_size = full->block_size = matrix.block_size;
    triangle->block_layout = full->block_layout = matrix.block_layout;
    triangle->rows_start = lower ? matrix.rows_start : bounds.data();
    triangle->rows_end = lower ? bounds.data() : matrix.rows_end;
    triangle->col_indx = matrix.col_indx;
    triangle->values = matrix.values;
    status = transpose<T>(*triangle, {rows, rows}, conjugated, *turned);
    if (status != VOK_SPARSE_SUCCESS) return status;

    RowPositions<I>& positions = *full->diag_data->row_positions;
    positions.diag_pos = new_array<I>(rows);
    positions.lower_end = new_array<I>(rows);
    positions.upper_start = new_array<I>(rows);
    if (!positions.diag_pos || !positions.lower_end || !positions.upper_start) return VOK_SPARSE_NO_MEMORY;
    const size_t bytes = entry_bytes<T>(matrix);
    const auto fill_rows = [&](i64 first, i64 last, i64 position) {
        const auto append = [&](const FormatRecord<I>& from, i64 row) {
            const i64 start = from.rows_start[row] - base, size = i64(from.rows_end[row]) - from.rows_start[row];
            for (i64 k = 0; k < size; ++k) full->col_indx[position + k] = I(from.col_indx[start + k] - base);
            if (bytes)
                std::copy_n(static_cast<const T*>(from.values) + start * b * b, size * b * b,
                            static_cast<T*>(full->values) + position * b * b);
            position += size;
        };
        for (i64 row = first; row < last; ++row) {
            full->rows_start[row] = I(position);
            append(lower ? *triangle : *turned, row);
            positions.diag_pos[row] = positions.lower_end[row] = I(position);
            positions.upper_start[row] = I(position + 1);
            full->col_indx[position] = I(row);
            if (bytes)
                mirror_block(matrix, at.diag_pos[row], lower, conjugated,
                             static_cast<T*>(full->values) + position * b * b);
            ++position;
            append(lower ? *turned : *triangle, row);
        }
    };
    status = count_and_fill(
        cut_lines(*turned, rows),
        [&](i64 first, i64 last) {
            return last - first + count_entries(*triangle, first, last) + count_entries(*turned, first, last);
        },
        [&](i64 entries) { return allocate(*full, rows, entries, bytes); }, fill_rows);
    if (status != VOK_SPARSE_SUCCESS) return status;
    full->sorted = 1;
    full->diag_data->cache_bits = positions_built;
    place = full.release();
    return VOK_SPARSE_SUCCESS;
}

}  // namespace vok::sparse
