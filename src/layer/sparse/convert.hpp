// Conversion between the storage formats.
//
// The compressed columns of a matrix are the compressed rows of its transpose. So there is one builder, to_rows(),
// and sources and results in columns are relabelled on their way (core/sparse/relabel.hpp).
#pragma once

#include <algorithm>
#include <atomic>

#include "layer/sparse/transpose.hpp"

namespace vok::sparse {

// Numbers in the blocks of some lines; -1 when they are invalid or can't be counted.
template <class I> i64 count_numbers(const FormatRecord<I>& from, i64 first, i64 last, i64 width)
{
    // The check comes with the count: a negative result marks lines that don't fit, so callers
    // need no separate pass over the indices.
    const i64 blocks = count_valid_entries(from, first, last, width);
    // Each block holds block_size squared numbers, zeros included. Five blocks of size 3 give 45.
    return blocks < 0 ? -1 : count_of(blocks, i64(from.block_size) * from.block_size);
}

// The rows of a matrix of blocks as rows of single entries, the zeros of the blocks included.
template <class T, class I> i32 expand_blocks(const FormatRecord<I>& from, bool conjugated, FormatRecord<I>& to)
{
    to.index_base = from.index_base;
    const i64 b = from.block_size, base = from.index_base, lines = from.rows;
    // Numbers of a block by row and column, whatever the layout.
    const i64 row_step = from.block_layout == row_major ? b : 1, column_step = from.block_layout == row_major ? 1 : b;
    std::atomic<bool> repeated = false;  // blocks at one place have their columns in turns
    // `order` stands for b in the inner loops and has to equal it, since `position` moves on by b
    // for each block.
    const auto fill_lines = [&](i64 first, i64 last, i64 position, auto order) {
        for (i64 line = first; line < last; ++line) {
            const i64 start = from.rows_start[line] - base, end = from.rows_end[line] - base;
            // Equal neighbours are enough to look for, because the answer only matters where the
            // line is sorted. Pieces only ever set the flag, so their order is of no importance.
            if (std::adjacent_find(from.col_indx + start, from.col_indx + end) != from.col_indx + end) repeated = true;
            for (i64 i = 0; i < b; ++i) {
                to.rows_start[line * b + i] = I(position + base);
                // Each of the b rows goes through all blocks of the line again. With b = 2 and
                // three blocks, both rows take 6 places, together the 12 that count_numbers()
                // gave.
                for (i64 k = start; k < end; ++k, position += b) {
                    // The base is taken off before scaling and put back after. With base 1 and b =
                    // 2, block column 3 becomes columns 5 and 6.
                    const i64 column = (from.col_indx[k] - base) * b + base;
                    for (i64 j = 0; j < order; ++j) to.col_indx[position + j] = I(column + j);
                    // A matrix without values gives a pattern: its indices are written and
                    // to.values is left alone.
                    if (!from.values) continue;
                    const T* const row = static_cast<const T*>(from.values) + k * b * b + i * row_step;
                    T* const values = static_cast<T*>(to.values) + position;
                    for (i64 j = 0; j < order; ++j) values[j] = conjugate_if(conjugated, row[j * column_step]);
                }
            }
        }
    };
    const auto fill = [&](i64 first, i64 last, i64 position) {
        with_usual_order(b, [&](auto order) { fill_lines(first, last, position, order); });
    };
    // Counting runs over the lines first and rejects invalid ones; fill_lines() relies on that, as
    // it checks no index itself. The width is in blocks, like the indices it is compared with.
    const i32 status = count_and_fill(
        cut_lines(from, lines), [&](i64 first, i64 last) { return count_numbers(from, first, last, from.cols); },
        [&](i64 entries) { return allocate(to, lines * b, entries, from.values ? sizeof(T) : 0); }, fill);
    // This has to wait for the fill, which finds the repeats. Two blocks of size 2 at column 0
    // give a row with columns 0, 1, 0, 1, which isn't sorted. With b = 1 a repeat gives 0, 0,
    // which still doesn't fall.
    to.sorted = from.sorted && (b == 1 || !repeated);
    return status;
}

// Coordinates as they become lines: `line` names the row of each entry, and `index` its column.
template <class T, class I> struct Coordinates {
    // Both arrays still contain the index base, so users subtract `base` before they take an index
    // as a position.
    const I *line, *index;
    const T* values;
    i64 entries, base;
    bool conjugated;

    T value(i64 k) const { return values ? conjugate_if(conjugated, values[k]) : T(0); }

    // Copies those of a share to the same places.
    void copy_values(Slice share, void* to) const
    {
        if (!values) return;
        T* const first = static_cast<T*>(to) + share.first;
        // Conjugation works on the copy, so the source stays as it is.
        std::copy_n(values + share.first, share.size, first);
        if (conjugated) conjugate_all(first, share.size);
    }
};

// Entries that are listed line by line only need the starts of the lines.
template <class T, class I> i32 copy_rising(const Coordinates<T, I>& from, Extent size, FormatRecord<I>& to)
{
    const i64 base = from.base, entries = from.entries;
    // The caller has found that the lines never fall, so the first and the last bound all others.
    // This has to come before set_starts(), which uses the lines as positions to write to.
    if (entries > 0 && (from.line[0] < base || from.line[entries - 1] - base >= size.lines))
        return VOK_SPARSE_INVALID_VALUE;
    const i32 status = allocate(to, size.lines, entries, from.values ? sizeof(T) : 0);
    if (status != VOK_SPARSE_SUCCESS) return status;
    const auto set_starts = [&](i64 after, i64 last, i64 position) {
        for (i64 line = after + 1; line <= last; ++line) to.rows_start[line - base] = I(position + base);
    };
    const i64 pieces = pieces_for_work(entries);
    std::atomic<bool> inside = true;
    run_parallel(pieces, [&](i64 piece) {
        const Slice share = slice_even(entries, pieces, piece);
        // Looking at the entry ahead of the share keeps a line that runs across the seam from
        // being started twice. The very first share begins at base - 1, so that empty lines at the
        // top get their start too.
        i64 before = share.first > 0 ? from.line[share.first - 1] : base - 1;
        for (i64 k = share.first; k < share.first + share.size; ++k) {
            const i64 line = from.line[k];
            if (line != before) set_starts(before, line, k);
            before = line;
        }
        // A bad column doesn't stop the copying. It makes the whole conversion fail at the end.
        if (!all_below(from.index + share.first, share.size, base, size.width)) inside = false;
        std::copy_n(from.index + share.first, share.size, to.col_indx + share.first);
        from.copy_values(share, to.values);
    });
    // The lines behind the last entry are empty and start at the end. Without entries that is
    // every line.
    set_starts(entries > 0 ? from.line[entries - 1] : base - 1, size.lines + base - 1, entries);
    return inside ? VOK_SPARSE_SUCCESS : VOK_SPARSE_INVALID_VALUE;
}

template <class T, class I> i32 gather_rows(const CooRecord<I>& list, bool conjugated, FormatRecord<I>& to)
{
    if (!has_arrays(list)) return VOK_SPARSE_NOT_INITIALISED;
    to.sorted = list.sorted;
    to.index_base = list.index_base;
    const Extent size{list.rows, list.cols};
    const Coordinates<T, I> from{list.row_indx, list.col_indx,   static_cast<const T*>(list.values),
                                 list.nnz,      list.index_base, conjugated};
    const i64 pieces = pieces_for_work(from.entries);
    std::atomic<bool> rising = true;
    run_parallel(pieces, [&](i64 piece) {
        const Slice share = slice_even(from.entries, pieces, piece);
        I falls = 0;
        // The first entry of a share is compared with the last of the share before, so no seam
        // goes unchecked. Entry 0 has no predecessor and is skipped.
        for (i64 k = std::max<i64>(share.first, 1); k < share.first + share.size; ++k)
            falls |= I(from.line[k] < from.line[k - 1]);
        if (falls) rising = false;
    });
    // This rests on the row indices themselves, not on the `sorted` flag of the list.
    if (rising) return copy_rising(from, size, to);
    // Hands out the entries of one piece in list order, with indices from 0 and values already
    // conjugated. It changes nothing, so a piece can be gone through repeatedly with the same
    // outcome.
    const auto source = [&](i64 piece, const auto& take) {
        const Slice share = slice_even(from.entries, pieces, piece);
        for (i64 k = share.first; k < share.first + share.size; ++k)
            take(from.line[k] - from.base, from.index[k] - from.base, from.value(k));
    };
    return distribute<T>(pieces, from.entries, source, size, from.values ? sizeof(T) : 0, to, [&](i64 at, T value) {
        // Without values the source hands out zeros, which are dropped here.
        if (from.values) static_cast<T*>(to.values)[at] = value;
    });
}

// Compressed rows of single entries, of a matrix in any format but CSC, or of its transpose in any but COO.
template <class T, class I> i32 to_rows(const Handle<I>& source, bool transposed, bool conjugated, FormatRecord<I>& to)
{
    // `transposed` has no effect on this path; new_rows() exchanges the coordinates beforehand.
    if (source.format == coo) return gather_rows<T>(*source.coo_matrix, conjugated, to);
    const FormatRecord<I>& matrix = *source.matrix;
    const Extent size = extent(matrix, source.format);
    if (!has_arrays(matrix, size.lines)) return VOK_SPARSE_NOT_INITIALISED;
    if (source.format == csr)
        return transposed ? transpose<T>(matrix, size, conjugated, to) : compact<T>(matrix, size, conjugated, to);
    if (!transposed) return expand_blocks<T>(matrix, conjugated, to);
    // Blocks are transposed whole first and expanded afterwards, which needs a record in between.
    // Its sizes are in blocks, and expand_blocks() reads them.
    const auto turned = new_record<FormatRecord<I>>();
    if (!turned) return VOK_SPARSE_NO_MEMORY;
    turned->rows = matrix.cols;
    turned->cols = matrix.rows;
    const i32 status = transpose<T>(matrix, size, conjugated, *turned);
    // The values were conjugated by transpose(). Doing it again would undo it, hence the `false`.
    return status == VOK_SPARSE_SUCCESS ? expand_blocks<T>(*turned, false, to) : status;
}

// Lists the entries in the order they are stored in, blocks number by number.
template <class T, class I>
i32 list_entries(const FormatRecord<I>& from, Extent size, bool lines_are_rows, bool conjugated, CooRecord<I>& to)
{
    const i64 b = from.block_size, base = from.index_base;
    // These are references to the pointers, not copies, because the arrays are only allocated
    // later, in allocate_list().
    I*& line_indx = lines_are_rows ? to.row_indx : to.col_indx;
    I*& other_indx = lines_are_rows ? to.col_indx : to.row_indx;
    // Blocks break the order of rows: with b = 2 by rows, each block lists rows 0, 0, 1, 1 and the
    // next one in the line begins at row 0 again.
    to.sorted = from.sorted && lines_are_rows && b == 1;
    to.index_base = from.index_base;
    const auto allocate_list = [&](i64 entries) {
        // The total is counted in 64 bits but kept in an I, so it has to fit before it is
        // narrowed.
        if (entries > std::numeric_limits<I>::max()) return VOK_SPARSE_INVALID_VALUE;
        to.nnz = I(entries);
        to.row_indx = new_array<I>(entries);
        to.col_indx = new_array<I>(entries);
        if (from.values) to.values = new_array<T>(entries);
        return to.row_indx && to.col_indx && (to.values || !from.values) ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NO_MEMORY;
    };
    const auto list_blocks = [&](i64 first, i64 last, i64 position, auto order) {
        // `outer` counts rows of a block stored by rows, and columns of one stored by columns. One
        // step is 1 and the other 0, which picks the right counter for each index without a
        // branch.
        const i64 line_step = from.block_layout == row_major, index_step = 1 - line_step;
        for (i64 line = first; line < last; ++line)
            for (i64 k = from.rows_start[line] - base; k < from.rows_end[line] - base; ++k) {
                const i64 top = line * b + base, left = (from.col_indx[k] - base) * b + base;
                for (i64 outer = 0; outer < order; ++outer)
                    for (i64 inner = 0; inner < order; ++inner, ++position) {
                        line_indx[position] = I(top + outer * line_step + inner * index_step);
                        other_indx[position] = I(left + outer * index_step + inner * line_step);
                    }
            }
    };
    const auto fill = [&](i64 first, i64 last, i64 position) {
        if (from.values) {
            T* const values = static_cast<T*>(to.values) + position;
            // Whole blocks are copied in their stored order, so the indices written below must
            // follow the same order.
            pack_array(from, first, last, from.values, size_t(b * b) * sizeof(T), values);
            if (conjugated) conjugate_all(values, count_entries(from, first, last) * b * b);
        }
        if (b > 1) return with_usual_order(b, [&](auto order) { list_blocks(first, last, position, order); });
        // Single entries keep their indices as they are, since both sides have the same base.
        pack_array(from, first, last, from.col_indx, sizeof(I), other_indx + position);
        I* next = line_indx + position;
        // Repeats each line number once per entry. Lines of 2, 0 and 1 entries with base 1 give 1,
        // 1, 3.
        for (i64 line = first; line < last; ++line)
            next = std::fill_n(next, from.rows_end[line] - from.rows_start[line], I(line + base));
    };
    return count_and_fill(
        cut_lines(from, size.lines), [&](i64 first, i64 last) { return count_numbers(from, first, last, size.width); },
        allocate_list, fill);
}

// The same coordinates, with rows and columns exchanged for a transpose.
template <class T, class I> i32 copy_list(const CooRecord<I>& from, bool transposed, bool conjugated, CooRecord<I>& to)
{
    if (!has_arrays(from)) return VOK_SPARSE_NOT_INITIALISED;
    // After an exchange the list runs by the columns of the result, so the flag can't be kept.
    to.sorted = from.sorted && !transposed;
    to.nnz = from.nnz;
    to.index_base = from.index_base;
    to.row_indx = new_array<I>(from.nnz);
    to.col_indx = new_array<I>(from.nnz);
    if (from.values) to.values = new_array<T>(from.nnz);
    if (!to.row_indx || !to.col_indx || (from.values && !to.values)) return VOK_SPARSE_NO_MEMORY;
    const Coordinates<T, I> entries{from.row_indx, from.col_indx,   static_cast<const T*>(from.values),
                                    from.nnz,      from.index_base, conjugated};
    const i64 pieces = pieces_for_work(from.nnz);
    std::atomic<bool> inside = true;
    run_parallel(pieces, [&](i64 piece) {
        const Slice share = slice_even(from.nnz, pieces, piece);
        const auto copy = [&](const I* indices, i64 width, I* to_indices) {
            if (!all_below(indices + share.first, share.size, from.index_base, width)) inside = false;
            std::copy_n(indices + share.first, share.size, to_indices + share.first);
        };
        // The limit belongs to the source array, so rows are checked against from.rows even when
        // they are written as columns.
        copy(from.row_indx, from.rows, transposed ? to.col_indx : to.row_indx);
        copy(from.col_indx, from.cols, transposed ? to.row_indx : to.col_indx);
        entries.copy_values(share, to.values);
    });
    return inside ? VOK_SPARSE_SUCCESS : VOK_SPARSE_INVALID_VALUE;
}

}  // namespace vok::sparse
