// Sorting the indices within the lines of a compressed matrix, each with its values.
#pragma once

#include <atomic>

#include "layer/sparse/pieces.hpp"

namespace vok::sparse {

// Runs of this length are finished without further division.
constexpr i64 short_run = 16;

// Sorts the keys from `first` up to `last`: exchange(i, j) exchanges two keys with all that belongs to them,
// finish(first, last) sorts a short run. Any fixed choice of the pivot is slow for some rows that occur; a
// place that varies isn't.
template <class I, class Exchange, class Finish>
void sort_keys(const I* keys, i64 first, i64 last, const Exchange& exchange, const Finish& finish)
{
    uint64_t varying = uint64_t(last);
    while (last - first > short_run) {
        varying = varying * 6364136223846793005u + 1442695040888963407u;
        const I pivot = keys[first + i64((varying >> 33) % uint64_t(last - first))];
        i64 low = first, high = last - 1;
        while (low <= high) {
            while (keys[low] < pivot) ++low;
            while (pivot < keys[high]) --high;
            if (low <= high) exchange(low++, high--);
        }
        // The smaller part by a call of its own, so that these stay few.
        if (high + 1 - first < last - low) {
            sort_keys(keys, first, high + 1, exchange, finish);
            first = low;
        } else {
            sort_keys(keys, low, last, exchange, finish);
            last = high + 1;
        }
    }
    finish(first, last);
}

// Puts each entry of a short run where the number of smaller keys says. Comparing all with all is vector
// code without branches, several times as fast as any sort that has to guess them.
template <class T, class I> void sort_short_run(I* keys, i64 size, T* values)
{
    I old_keys[short_run], places[short_run] = {};
    T old_values[short_run] = {};
    std::fill(std::copy_n(keys, size, old_keys), std::end(old_keys), std::numeric_limits<I>::max());
    std::copy_n(values, size, old_values);
    for (I k = 0; k < I(size); ++k)
        for (I i = 0; i < short_run; ++i)
            places[i] += (old_keys[k] < old_keys[i]) | ((old_keys[k] == old_keys[i]) & (k < i));
    for (i64 i = 0; i < size; ++i) {
        keys[places[i]] = old_keys[i];
        values[places[i]] = old_values[i];
    }
}

template <class T, class I> void sort_line(I* keys, i64 size, i64 block, T* values, T* conj_values)
{
    if (block == 1 && values && !conj_values) {
        const auto exchange = [&](i64 i, i64 j) {
            std::swap(keys[i], keys[j]);
            std::swap(values[i], values[j]);
        };
        return sort_keys(keys, 0, size, exchange,
                         [&](i64 first, i64 last) { sort_short_run(keys + first, last - first, values + first); });
    }
    const auto exchange = [&](i64 i, i64 j) {
        if (i == j) return;
        std::swap(keys[i], keys[j]);
        for (T* array : {values, conj_values})
            if (array) std::swap_ranges(array + i * block, array + (i + 1) * block, array + j * block);
    };
    sort_keys(keys, 0, size, exchange, [&](i64 first, i64 last) {
        for (i64 i = first + 1; i < last; ++i)
            for (i64 k = i; k > first && keys[k] < keys[k - 1]; --k) exchange(k, k - 1);
    });
}

// Whether the indices rise within the lines from `first` up to `last`.
template <class I> bool lines_sorted(const FormatRecord<I>& record, i64 first, i64 last)
{
    const i64 base = record.index_base;
    for (i64 line = first; line < last; ++line)
        if (record.rows_start[line] < record.rows_end[line] &&
            !std::is_sorted(record.col_indx + (record.rows_start[line] - base),
                            record.col_indx + (record.rows_end[line] - base)))
            return false;
    return true;
}

// The same for all lines, on threads, which give up once one of them has found a line that isn't.
template <class I> bool are_sorted(const FormatRecord<I>& record, i64 lines)
{
    const Cuts cuts = cut_lines(record, lines);
    std::atomic<bool> sorted = true;
    run_parallel(i64(cuts.size()) - 1, [&](i64 piece) {
        if (sorted && !lines_sorted(record, cuts[size_t(piece)], cuts[size_t(piece) + 1])) sorted = false;
    });
    return sorted;
}

template <class T, class I> void sort_lines(FormatRecord<I>& record, i64 lines)
{
    const Cuts cuts = cut_lines(record, lines);
    const i64 block = i64(record.block_size) * record.block_size;
    run_parallel(i64(cuts.size()) - 1, [&](i64 piece) {
        for (i64 line = cuts[size_t(piece)]; line < cuts[size_t(piece) + 1]; ++line) {
            if (lines_sorted(record, line, line + 1)) continue;
            const i64 start = i64(record.rows_start[line]) - record.index_base;
            const auto own = [&](void* values) { return values ? static_cast<T*>(values) + start * block : nullptr; };
            sort_line(record.col_indx + start, record.rows_end[line] - record.rows_start[line], block,
                      own(record.values), own(record.conj_values));
        }
    });
}

// The handle's matrix in arrays of its own without gaps between the lines, or null and a status.
template <class T, class I> std::unique_ptr<FormatRecord<I>> compact_copy(const Handle<I>& handle, i32& status)
{
    const FormatRecord<I>& matrix = *handle.matrix;
    const Extent size = extent(matrix, handle.format);
    status = VOK_SPARSE_NOT_INITIALISED;
    if (!has_arrays(matrix, size.lines)) return nullptr;
    status = VOK_SPARSE_NO_MEMORY;
    auto copy = new_record<FormatRecord<I>>();
    if (!copy) return nullptr;
    copy->rows = matrix.rows;
    copy->cols = matrix.cols;
    status = compact<T>(matrix, size, false, *copy);
    return status == VOK_SPARSE_SUCCESS ? std::move(copy) : nullptr;
}

// Gives the matrix such arrays in place of those that it has.
template <class T, class I> i32 own_arrays(Handle<I>& handle)
{
    FormatRecord<I>& matrix = *handle.matrix;
    i32 status;
    const auto copy = compact_copy<T>(handle, status);
    if (!copy) return status;
    const i64 lines = extent(matrix, handle.format).lines;
    const bool stay = lines == 0 || (matrix.three_array &&
                                     std::equal(copy->rows_start, copy->rows_start + lines + 1, matrix.rows_start));
    if (!stay) handle.forget_positions();
    matrix.swap_arrays(*copy);
    return VOK_SPARSE_SUCCESS;
}

// Has the indices rise in every one of the sorted_lines(), as whatever searches for a line's diagonal needs it. Where
// the handle may not copy the stored lines, it sorts those in place, but not a caller's BSR matrix.
template <class T, class I> i32 ensure_sorted(Handle<I>& handle)
{
    if (handle.format == coo) return VOK_SPARSE_NOT_SUPPORTED;
    FormatRecord<I>& matrix = *handle.matrix;
    // Positions are looked up in sorted lines only, and forgotten when the lines may be others.
    if (handle.sorted_copy || matrix.diag_data->cache_bits) return VOK_SPARSE_SUCCESS;
    const i64 lines = extent(matrix, handle.format).lines;
    if (!has_arrays(matrix, lines)) return VOK_SPARSE_NOT_INITIALISED;
    matrix.sorted = are_sorted(matrix, lines);
    if (matrix.sorted) return VOK_SPARSE_SUCCESS;
    if (matrix.inplace_copy) {
        i32 status;
        auto copy = compact_copy<T>(handle, status);
        if (!copy) return status;
        sort_lines<T>(*copy, lines);
        copy->sorted = 1;
        handle.sorted_copy = std::move(copy);
        return VOK_SPARSE_SUCCESS;
    }
    if (!matrix.owns_arrays && handle.format == bsr) return VOK_SPARSE_NOT_SUPPORTED;
    handle.forget_positions();
    sort_lines<T>(matrix, lines);
    matrix.sorted = 1;
    return VOK_SPARSE_SUCCESS;
}

}  // namespace vok::sparse
