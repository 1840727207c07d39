// The full matrix of a stored triangle.
#pragma once

#include "layer/sparse/diag.hpp"
#include "layer/sparse/order.hpp"
#include "layer/sparse/transpose.hpp"

namespace vok::sparse {

// The place in the handle of the matrix that the triangle of this fill mode stands for.
template <class I> FormatRecord<I>*& mirror_of(Handle<I>& handle, i32 fill)
{
    return fill == VOK_SPARSE_LOWER ? handle.lower_part : handle.upper_part;
}

// Where an entry of the full matrix comes from: the stored entry's position in these units, with a bit for its mirror
// image, for the diagonal, and for a place that has an entry already. Every row also gets a diagonal entry from
// nowhere, so that it has one.
constexpr i64 mirror_image = 1, diagonal = 2, repeated = 4, origin_unit = 8, from_nowhere = -origin_unit;

// The full matrix with these origins in place of values, in sorted rows that may repeat a column.
template <class I> i32 list_origins(const FormatRecord<I>& from, bool lower, FormatRecord<I>& to)
{
    to.rows = to.cols = from.rows;
    const Cuts cuts = cut_lines(from, from.rows);
    const i64 pieces = i64(cuts.size()) - 1, base = from.index_base;
    // In this order the rows of a sorted matrix come out sorted.
    const auto source = [&](i64 piece, const auto& take) {
        for (i64 row = cuts[size_t(piece)]; row < cuts[size_t(piece) + 1]; ++row) {
            if (!lower) take(row, row, from_nowhere);
            for (i64 k = from.rows_start[row] - base; k < from.rows_end[row] - base; ++k) {
                const i64 column = from.col_indx[k] - base;
                if (lower ? column > row : column < row) continue;
                take(row, column, k * origin_unit + (column == row ? diagonal : 0));
                if (column != row) take(column, row, k * origin_unit + mirror_image);
            }
            if (lower) take(row, row, from_nowhere);
        }
    };
    std::atomic<i64> entries = 0;
    std::atomic<bool> valid = true;
    run_parallel(pieces, [&](i64 piece) {
        i64 count = 0;
        if (count_entries(from, cuts[size_t(piece)], cuts[size_t(piece) + 1]) < 0)
            valid = false;
        else
            source(piece, [&](i64, i64, i64) { ++count; });
        entries += count;
    });
    if (!valid) return VOK_SPARSE_INVALID_VALUE;
    const i32 status = distribute<i64>(pieces, entries, source, {from.rows, from.rows}, sizeof(i64), to,
                                       [&](i64 at, i64 origin) { static_cast<i64*>(to.values)[at] = origin; });
    if (status == VOK_SPARSE_SUCCESS) sort_lines<i64>(to, from.rows);
    return status;
}

// Adds a stored block or its mirror image to one of the full matrix. Of a block on the diagonal only the half on
// the side of the triangle counts, and is mirrored onto the other one.
template <class T, class I> void add_origin(const FormatRecord<I>& from, i64 origin, bool lower, bool conjugated, T* to)
{
    const i64 b = from.block_size;
    const T* block = static_cast<const T*>(from.values) + origin / origin_unit * b * b;
    // In storage, the lower half of a column-major block is the upper one of a row-major block.
    const bool stored_below = lower == (from.block_layout == row_major);
    for (i64 i = 0; i < b; ++i)
        for (i64 j = 0; j < b; ++j) {
            const bool mirrored = origin & diagonal ? (stored_below ? j > i : j < i) : origin & mirror_image;
            to[i * b + j] += mirrored ? conjugate_if(conjugated, block[j * b + i]) : block[i * b + j];
        }
}

// Whether an entry of such a row is the first one in its column.
template <class I> bool is_first(const FormatRecord<I>& origins, i64 row, i64 k)
{
    return k == origins.rows_start[row] || origins.col_indx[k] != origins.col_indx[k - 1];
}

// Builds into an empty record the full matrix of the lower or upper triangle of a square CSR or BSR record, but no
// values, and their origins into another one. The result counts from 0, is sorted, has no column twice in a row and an
// entry on the diagonal of every row, and knows the positions of its diagonal.
template <class I>
i32 mirror_positions(const FormatRecord<I>& from, bool lower, FormatRecord<I>& origins, FormatRecord<I>& to)
{
    if (from.rows != from.cols) return VOK_SPARSE_NOT_SUPPORTED;
    if (!has_arrays(from, from.rows)) return VOK_SPARSE_NOT_INITIALISED;
    i32 status = list_origins(from, lower, origins);
    if (status != VOK_SPARSE_SUCCESS) return status;

    to.rows = to.cols = from.rows;
    to.block_size = from.block_size;
    to.block_layout = from.block_layout;
    to.sorted = 1;
    const auto count = [&](i64 first, i64 last) {
        i64 entries = 0;
        for (i64 row = first; row < last; ++row)
            for (i64 k = origins.rows_start[row]; k < origins.rows_end[row]; ++k) entries += is_first(origins, row, k);
        return entries;
    };
    const auto fill = [&](i64 first, i64 last, i64 position) {
        for (i64 row = first; row < last; ++row) {
            to.rows_start[row] = I(position);
            for (i64 k = origins.rows_start[row]; k < origins.rows_end[row]; ++k)
                if (is_first(origins, row, k))
                    to.col_indx[position++] = origins.col_indx[k];
                else
                    static_cast<i64*>(origins.values)[k] |= repeated;
        }
    };
    status = count_and_fill(
        cut_lines(origins, from.rows), count, [&](i64 entries) { return allocate(to, from.rows, entries, 0); }, fill);
    return status == VOK_SPARSE_SUCCESS ? find_diagonal(to) : status;
}

// The values for these positions, from the stored ones.
template <class T, class I>
void mirror_values(const FormatRecord<I>& from, bool lower, bool conjugated, const FormatRecord<I>& origins,
                   const FormatRecord<I>& positions, T* values)
{
    const Cuts cuts = cut_lines(origins, from.rows);
    const i64 numbers = i64(from.block_size) * from.block_size;
    run_parallel(i64(cuts.size()) - 1, [&](i64 piece) {
        const i64 first = cuts[size_t(piece)], last = cuts[size_t(piece) + 1];
        const i64* origin = static_cast<const i64*>(origins.values) + origins.rows_start[first];
        const i64* const end = static_cast<const i64*>(origins.values) + origins.rows_start[last];
        T* next = values + positions.rows_start[first] * numbers;
        if (numbers == 1) {
            const T* const stored = static_cast<const T*>(from.values);
            for (; origin < end; ++origin) {
                T value = *origin < 0 ? T(0) : stored[*origin / origin_unit];
                if (conjugated && *origin & mirror_image) value = conjugate(value);
                if (*origin & repeated)
                    next[-1] += value;
                else
                    *next++ = value;
            }
            return;
        }
        for (; origin < end; ++origin) {
            if (!(*origin & repeated)) next = std::fill_n(next, numbers, T(0));
            if (*origin >= 0) add_origin(from, *origin, lower, conjugated, next - numbers);
        }
    });
}

// The whole full matrix. The stored one may have its entries in any order and stays as it is.
template <class T, class I> i32 mirror(const FormatRecord<I>& from, bool lower, bool conjugated, FormatRecord<I>& to)
{
    const auto origins = new_record<FormatRecord<I>>();
    if (!origins) return VOK_SPARSE_NO_MEMORY;
    const i32 status = mirror_positions(from, lower, *origins, to);
    if (status != VOK_SPARSE_SUCCESS || !has_values(from, from.rows)) return status;
    T* const values = new_array<T>(to.nnz, size_t(from.block_size) * size_t(from.block_size));
    if (!values) return VOK_SPARSE_NO_MEMORY;
    to.values = values;
    mirror_values(from, lower, conjugated, *origins, to, values);
    return VOK_SPARSE_SUCCESS;
}

// Has the handle keep the symmetric one, for the triangle that the fill mode names.
template <class T, class I> i32 ensure_mirror(Handle<I>& handle, i32 fill)
{
    FormatRecord<I>*& place = mirror_of(handle, fill);
    if (place) return VOK_SPARSE_SUCCESS;
    if (handle.format != csr && handle.format != bsr) return VOK_SPARSE_NOT_SUPPORTED;
    auto full = new_record<FormatRecord<I>>();
    if (!full) return VOK_SPARSE_NO_MEMORY;
    const i32 status = mirror<T>(*handle.matrix, fill == VOK_SPARSE_LOWER, false, *full);
    if (status == VOK_SPARSE_SUCCESS) place = full.release();
    return status;
}

}  // namespace vok::sparse
