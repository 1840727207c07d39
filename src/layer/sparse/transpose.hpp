// Transposition of compressed matrices, and the transpose that a handle keeps.
#pragma once

#include "layer/sparse/distribute.hpp"

namespace vok::sparse {

template <class T> T conjugate_if(bool conjugated, T value) { return conjugated ? conjugate(value) : value; }

// The lines of the result are the columns of `from` (rows for CSC). Blocks are transposed as well.
template <class T, class I>
i32 transpose(const FormatRecord<I>& from, Extent size, bool conjugated, FormatRecord<I>& to)
{
    // This relies on distribute keeping the order in which it is handed entries: rising lines of
    // `from` become rising indices within a line of the result.
    to.sorted = 1;
    to.index_base = from.index_base;
    to.block_size = from.block_size;
    to.block_layout = from.block_layout;
    const Cuts cuts = cut_lines(from, size.lines);
    const i64 pieces = i64(cuts.size()) - 1;
    std::vector<i64> counts(size_t(pieces), 0);
    run_parallel(pieces, [&](i64 piece) {
        counts[size_t(piece)] = count_entries(from, cuts[size_t(piece)], cuts[size_t(piece) + 1]);
    });
    i64 entries = 0;
    for (const i64 count : counts) {
        // A negative count marks a piece that count_entries rejects; leaving here keeps its
        // entries from being distributed.
        if (count < 0) return VOK_SPARSE_INVALID_VALUE;
        entries += count;
    }

    // Hands out column, line and position of each entry, counted from 0 whatever the index base
    // is.
    const auto visit = [&](i64 piece, const auto& take) {
        const i64 base = from.index_base, last = cuts[size_t(piece) + 1];
        for (i64 line = cuts[size_t(piece)]; line < last; ++line)
            for (i64 k = from.rows_start[line] - base, end = from.rows_end[line] - base; k < end; ++k)
                take(from.col_indx[k] - base, line, k);
    };
    const Extent turned{size.width, size.lines};
    const size_t bytes = entry_bytes<T>(from);
    const T* values = static_cast<const T*>(from.values);
    // A single number travels along with its entry, so that writing the result needn't go back to
    // scattered places in `from`. Blocks, and patterns without values, take the other path, which
    // carries just the position.
    if (bytes == sizeof(T)) {
        const auto with_values = [&](i64 piece, const auto& take) {
            visit(piece, [&](i64 line, i64 index, i64 k) { take(line, index, values[k]); });
        };
        return distribute<T>(pieces, entries, with_values, turned, bytes, to, [&](i64 at, T value) {
            static_cast<T*>(to.values)[at] = conjugate_if(conjugated, value);
        });
    }
    const i64 b = from.block_size;
    return distribute<i64>(pieces, entries, visit, turned, bytes, to, [&](i64 at, i64 k) {
        if (!values) return;
        const T* block = values + k * b * b;
        T* result = static_cast<T*>(to.values) + at * b * b;
        // Swapping i and j is right for both block layouts, since the result keeps the layout of
        // `from`. For b = 2, the numbers 0, 1, 2, 3 of the result come from 0, 2, 1, 3.
        for (i64 i = 0; i < b; ++i)
            for (i64 j = 0; j < b; ++j) result[i * b + j] = conjugate_if(conjugated, block[j * b + i]);
    });
}

// Builds the transpose once, in the handle's own format. A complex one has two value arrays, for operation
// 11 and for 12, each made when it is asked for.
template <class T, class I> i32 ensure_transpose(Handle<I>& handle, i32 operation)
{
    if (handle.format == coo) return VOK_SPARSE_NOT_SUPPORTED;
    const FormatRecord<I>& matrix = *handle.matrix;
    const Extent size = extent(matrix, handle.format);
    const bool conjugated = is_complex<T> && operation == VOK_SPARSE_CONJUGATE_TRANSPOSE;
    if (!handle.transpose) {
        if (!has_arrays(matrix, size.lines)) return VOK_SPARSE_NOT_INITIALISED;
        // The handle gets the record only when it is complete. After a failure its transpose is
        // still null, and a later call starts again.
        auto record = new_record<FormatRecord<I>>();
        if (!record) return VOK_SPARSE_NO_MEMORY;
        record->rows = matrix.cols;
        record->cols = matrix.rows;
        const i32 status = transpose<T>(matrix, size, conjugated, *record);
        if (status != VOK_SPARSE_SUCCESS) return status;
        // transpose writes to `values` in either case, so conjugated numbers move to the field
        // where later calls look for them.
        if (conjugated) std::swap(record->values, record->conj_values);
        handle.transpose = record.release();
        return VOK_SPARSE_SUCCESS;
    }

    FormatRecord<I>& kept = *handle.transpose;
    void*& wanted = conjugated ? kept.conj_values : kept.values;
    const void* other = conjugated ? kept.values : kept.conj_values;
    // Either the wanted array exists, or there are no values to make it from.
    if (wanted || !other) return VOK_SPARSE_SUCCESS;
    // Widened before multiplying, so that a 32-bit count can't overflow: 10 blocks of size 3 have
    // 90 numbers.
    const i64 count = i64(kept.nnz) * kept.block_size * kept.block_size;
    T* values = new_array<T>(count);
    if (!values) return VOK_SPARSE_NO_MEMORY;
    const i64 pieces = pieces_for_work(count);
    run_parallel(pieces, [&](i64 piece) {
        const Slice share = slice_even(count, pieces, piece);
        // Conjugating twice gives the number back, so this loop makes either array from the other.
        for (i64 i = share.first; i < share.first + share.size; ++i)
            values[i] = conjugate(static_cast<const T*>(other)[i]);
    });
    wanted = values;
    return VOK_SPARSE_SUCCESS;
}

}  // namespace vok::sparse
