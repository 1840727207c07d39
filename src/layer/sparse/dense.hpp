// Conversion from and to dense matrices.
#pragma once

#include <atomic>

#include "layer/sparse/pieces.hpp"

namespace vok::sparse {

// A dense matrix of the caller.
template <class T> struct Dense {
    T* values;
    i64 rows, cols;
    i32 layout;
    i64 ld;

    bool by_rows() const { return layout == VOK_SPARSE_ROW_MAJOR; }
    i64 stored_lines() const { return by_rows() ? rows : cols; }
    T& operator()(i64 row, i64 column) const { return values[by_rows() ? row * ld + column : row + column * ld]; }
};

// The rows of a dense matrix without their zeros, or with `by_columns` its columns. Either are the lines of the result.
template <class T, class I> i32 compress(const Dense<const T>& from, bool by_columns, FormatRecord<I>& to)
{
    to.sorted = 1;
    const i64 lines = by_columns ? from.cols : from.rows, width = by_columns ? from.rows : from.cols;
    const i64 base = to.index_base;
    // The numbers of a line that lies across the stored ones are far apart. So a group of neighbours is read side by
    // side, which uses the whole of each cache line: 64 bytes hold 16 numbers at most.
    constexpr i64 largest_group = 16;
    const bool lies_across = by_columns == from.by_rows();
    const i64 group = lies_across ? largest_group : 1;
    // Calls take(line, index, value) for what the lines of a group hold besides zeros, for each line by rising index.
    const auto visit_group = [&](i64 first, i64 last, const auto& take) {
        for (i64 index = 0; index < width; ++index)
            for (i64 line = first; line < last; ++line) {
                const T value = by_columns ? from(index, line) : from(line, index);
                if (value != T(0)) take(line, index, value);
            }
    };
    std::vector<I> counts(static_cast<size_t>(lines));  // the entries of each line
    const auto count = [&](i64 first, i64 last) {
        i64 entries = 0;
        for (i64 top = first; top < last; top += group)
            visit_group(top, std::min(top + group, last), [&](i64 line, i64, T) {
                ++counts[size_t(line)];
                ++entries;
            });
        return entries;
    };
    const auto fill = [&](i64 first, i64 last, i64 position) {
        for (i64 top = first; top < last; top += group) {
            const i64 end = std::min(top + group, last);
            i64 next[largest_group];  // where the next entry of each line of the group goes
            for (i64 line = top; line < end; ++line) {
                to.rows_start[line] = I(position + base);
                next[line - top] = position;
                position += counts[size_t(line)];
            }
            visit_group(top, end, [&](i64 line, i64 index, T value) {
                const i64 at = next[line - top]++;
                to.col_indx[at] = I(index + base);
                static_cast<T*>(to.values)[at] = value;
            });
        }
    };
    const i64 work = lines * width / 4;  // in entries: most numbers are zeros, which are only looked at
    return count_and_fill(
        cut_evenly(lines, work), count, [&](i64 entries) { return allocate(to, lines, entries, sizeof(T)); }, fill);
}

template <class T> void clear(const Dense<T>& to)
{
    const i64 count = to.stored_lines() * to.ld, pieces = pieces_for_work(count / 8);
    run_parallel(pieces, [&](i64 piece) {
        const Slice share = slice_even(count, pieces, piece);
        std::fill_n(to.values + share.first, share.size, T(0));
    });
}

// Writes the whole dense matrix. Of two entries in one place the later one counts.
template <class T, class I> i32 fill_dense(const CooRecord<I>& from, const Dense<T>& to)
{
    if (!has_arrays(from) || !has_values(from) || !is_inside(from)) return VOK_SPARSE_INVALID_VALUE;
    clear(to);
    const i64 base = from.index_base;
    for (i64 k = 0; k < from.nnz; ++k)
        to(from.row_indx[k] - base, from.col_indx[k] - base) = static_cast<const T*>(from.values)[k];
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 fill_dense(const FormatRecord<I>& from, Extent size, bool lines_are_rows, const Dense<T>& to)
{
    if (!has_arrays(from, size.lines) || !has_values(from, size.lines)) return VOK_SPARSE_INVALID_VALUE;
    const Cuts cuts = cut_lines(from, size.lines);
    const i64 pieces = i64(cuts.size()) - 1, b = from.block_size, base = from.index_base;
    std::atomic<bool> inside = true;
    run_parallel(pieces, [&](i64 piece) {
        const i64 first = cuts[size_t(piece)], last = cuts[size_t(piece) + 1];
        if (count_valid_entries(from, first, last, size.width) < 0) inside = false;
    });
    if (!inside) return VOK_SPARSE_INVALID_VALUE;
    clear(to);
    run_parallel(pieces, [&](i64 piece) {
        for (i64 line = cuts[size_t(piece)]; line < cuts[size_t(piece) + 1]; ++line)
            for (i64 k = from.rows_start[line] - base; k < from.rows_end[line] - base; ++k)
                for (i64 i = 0; i < b; ++i)
                    for (i64 j = 0; j < b; ++j) {
                        const i64 outer = line * b + i, inner = (from.col_indx[k] - base) * b + j;
                        const i64 number = from.block_layout == row_major ? i * b + j : i + j * b;
                        (lines_are_rows ? to(outer, inner) : to(inner, outer)) =
                            static_cast<const T*>(from.values)[k * b * b + number];
                    }
    });
    return VOK_SPARSE_SUCCESS;
}

}  // namespace vok::sparse
