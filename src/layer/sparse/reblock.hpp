// Compressed rows in blocks of another size or layout. Single entries are blocks of size 1.
#pragma once

#include <atomic>

#include "common/array.hpp"
#include "layer/sparse/order.hpp"

namespace vok::sparse {

// A cursor for each of some neighbouring rows, which runs through the row's blocks by rising column. Blocks of one
// column come in the order they are stored in.
template <class I> class RowCursors {
public:
    RowCursors(const FormatRecord<I>& matrix, i64 rows) : matrix_(matrix), cursors_(size_t(rows)) {}

    void open(i64 first_row)
    {
        in_order_ = lines_sorted(matrix_, first_row, first_row + i64(cursors_.size()));
        order_.clear();
        for (i64 row = first_row; Cursor & cursor : cursors_) {
            cursor = {i64(matrix_.rows_start[row]) - matrix_.index_base,
                      i64(matrix_.rows_end[row]) - matrix_.index_base};
            if (!in_order_) cursor = sorted(cursor);
            look(cursor);
            ++row;
        }
    }

    // Of the block under a cursor; the matrix's width once the row has ended.
    i64 column(i64 row) const { return cursors_[size_t(row)].column; }

    // The position of that block; the cursor moves on.
    i64 take(i64 row)
    {
        Cursor& cursor = cursors_[size_t(row)];
        const i64 taken = position(cursor.next++);
        look(cursor);
        return taken;
    }

private:
    struct Cursor {
        i64 next, end, column = 0;
    };

    void look(Cursor& cursor) const
    {
        cursor.column =
            cursor.next < cursor.end ? matrix_.col_indx[position(cursor.next)] - matrix_.index_base : matrix_.cols;
    }

    i64 position(i64 place) const { return in_order_ ? place : order_[size_t(place)].second; }

    Cursor sorted(Cursor stored)
    {
        const i64 first = i64(order_.size());
        for (i64 k = stored.next; k < stored.end; ++k) order_.emplace_back(matrix_.col_indx[k], I(k));
        std::sort(order_.begin() + first, order_.end());
        return {first, i64(order_.size())};
    }

    const FormatRecord<I>& matrix_;
    Array<Cursor> cursors_;
    Array<std::pair<I, I>> order_;  // columns and positions, for rows that aren't stored in order
    bool in_order_ = true;
};

// The blocks of a record, whichever way they lie.
template <class T> struct RecordBlocks {
    template <class I>
    explicit RecordBlocks(const FormatRecord<I>& record)
        : values(static_cast<T*>(record.values)),
          size(record.block_size),
          row_step(record.block_layout == row_major ? size : 1),
          column_step(record.block_layout == row_major ? 1 : size)
    {
    }
    T* at(i64 block, i64 row, i64 column) const
    {
        return values + block * size * size + row * row_step + column * column_step;
    }

    T* values;
    i64 size, row_step, column_step;
};

// Copies the smaller of two blocks into or out of the larger one, transposed if their layouts differ.
template <class T>
[[gnu::always_inline]] inline void copy_block(const RecordBlocks<T>& from, const T* __restrict source,
                                              const RecordBlocks<T>& to, T* __restrict target)
{
    const auto copy = [=, from = from, to = to](auto size) {
        if ((from.row_step == 1) == (to.row_step == 1))
            for (i64 line = 0; line < size; ++line)
                std::memcpy(target + line * to.size, source + line * from.size, size_t(size) * sizeof(T));
        else
            for (i64 line = 0; line < size; ++line)
                for (i64 k = 0; k < size; ++k) target[line * to.size + k] = source[line + k * from.size];
    };
    if (const i64 size = std::min(from.size, to.size); size > 1)
        with_usual_order(size, copy);
    else
        *target = *source;
}

// Merges the r rows under the cursors: open(column) for each block of r x r of theirs that isn't empty, then
// place(row, column, position) for those in it, with their row and column within it.
template <class I, class Open, class Place>
void merge_rows(RowCursors<I>& cursors, i64 r, i64 width, const Open& open, const Place& place)
{
    i64 leftmost = width;
    for (i64 row = 0; row < r; ++row) leftmost = std::min(leftmost, cursors.column(row));
    while (leftmost < width) {
        const i64 block = leftmost / r, first = block * r;
        open(block);
        leftmost = width;
        for (i64 row = 0; row < r; ++row) {
            i64 column = cursors.column(row);
            for (; column < first + r; column = cursors.column(row)) place(row, column - first, cursors.take(row));
            leftmost = std::min(leftmost, column);
        }
    }
}

// Blocks as large or larger. Where two old ones have the same place, the later one counts.
template <class T, class I> i32 merge_blocks(const FormatRecord<I>& from, FormatRecord<I>& to)
{
    const i64 old_size = from.block_size, r = to.block_size / old_size, base = from.index_base;
    const auto count = [&](i64 first, i64 last) -> i64 {
        if (count_valid_entries(from, first * r, last * r, from.cols) < 0) return -1;
        RowCursors<I> cursors(from, first < last ? r : 0);
        i64 blocks = 0;
        for (i64 row = first; row < last; ++row) {
            cursors.open(row * r);
            merge_rows(
                cursors, r, from.cols, [&](i64) { ++blocks; }, [](i64, i64, i64) {});
        }
        return blocks;
    };
    const auto fill = [&](i64 first, i64 last, i64 position) {
        const RecordBlocks<T> source(from), target(to);
        const auto open = [&](i64 column) {
            if (target.values && r > 1) std::fill(target.at(position, 0, 0), target.at(position + 1, 0, 0), T(0));
            to.col_indx[position++] = I(column + base);
        };
        const auto place = [&](i64 i, i64 j, i64 k) {
            if (target.values)
                copy_block(source, source.at(k, 0, 0), target, target.at(position - 1, i * old_size, j * old_size));
        };
        RowCursors<I> cursors(from, first < last ? r : 0);
        for (i64 row = first; row < last; ++row) {
            to.rows_start[row] = I(position + base);
            cursors.open(row * r);
            merge_rows(cursors, r, from.cols, open, place);
        }
    };
    Cuts cuts = cut_lines(from, from.rows);
    for (i64& cut : cuts) cut /= r;
    const size_t bytes = entry_bytes<T>(from) * size_t(r * r);
    return count_and_fill(
        cuts, count, [&](i64 blocks) { return allocate(to, to.rows, blocks, bytes); }, fill);
}

// Smaller blocks: each old one becomes s x s of them, at places that follow from its own.
template <class T, class I> i32 split_blocks(const FormatRecord<I>& from, FormatRecord<I>& to)
{
    const i64 size = to.block_size, s = from.block_size / size, base = from.index_base;
    std::atomic<bool> repeated = false;
    const auto count = [&](i64 first, i64 last) {
        const i64 blocks = count_valid_entries(from, first, last, from.cols);
        return blocks < 0 ? -1 : count_of(blocks, s * s);
    };
    const auto fill = [&](i64 first, i64 last, i64 position) {
        const RecordBlocks<T> source(from), target(to);
        RowCursors<I> cursor(from, 1);
        for (i64 row = first; row < last; ++row) {
            const i64 length = count_entries(from, row, row + 1) * s;
            for (i64 i = 0; i < s; ++i) to.rows_start[row * s + i] = I(position + i * length + base);
            cursor.open(row);
            for (i64 offset = 0; offset < length; offset += s) {
                const i64 column = cursor.column(0), k = cursor.take(0);
                if (cursor.column(0) == column) repeated = true;
                for (i64 i = 0; i < s; ++i)
                    for (i64 j = 0; j < s; ++j) {
                        const i64 at = position + i * length + offset + j;
                        to.col_indx[at] = I(column * s + j + base);
                        if (target.values)
                            copy_block(source, source.at(k, i * size, j * size), target, target.at(at, 0, 0));
                    }
            }
            position += s * length;
        }
    };
    const size_t bytes = entry_bytes<T>(from) / size_t(s * s);
    const i32 status = count_and_fill(
        cut_lines(from, from.rows), count, [&](i64 blocks) { return allocate(to, to.rows, blocks, bytes); }, fill);
    if (repeated) to.sorted = 0;
    return status;
}

// `to` has its sizes and its layout already; one block size is a multiple of the other.
template <class T, class I> i32 reblock(const FormatRecord<I>& from, FormatRecord<I>& to)
{
    if (!has_arrays(from, from.rows)) return VOK_SPARSE_NOT_INITIALISED;
    to.sorted = 1;
    to.index_base = from.index_base;
    return to.block_size >= from.block_size ? merge_blocks<T>(from, to) : split_blocks<T>(from, to);
}

}  // namespace vok::sparse
