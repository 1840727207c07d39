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

// The rows or columns of a dense matrix without their zeros.
template <class T, class I> i32 compress(const Dense<const T>& from, bool by_columns, FormatRecord<I>& to)
{
    to.sorted = 1;
    const i64 lines = by_columns ? from.cols : from.rows, width = by_columns ? from.rows : from.cols;
    const i64 base = to.index_base;
    // Lines that lie across the stored ones are read some at a time, so that no cache line is read in vain.
    constexpr i64 most_together = 16;
    const i64 together = by_columns == from.by_rows() ? most_together : 1;
    const auto for_entries = [&](i64 first, i64 last, const auto& take) {
        for (i64 place = 0; place < width; ++place)
            for (i64 line = first; line < last; ++line) {
                const T value = by_columns ? from(place, line) : from(line, place);
                if (value != T(0)) take(line, place, value);
            }
    };
    std::vector<I> counts(static_cast<size_t>(lines));
    const auto count = [&](i64 first, i64 last) {
        i64 entries = 0;
        for (i64 line = first; line < last; line += together)
            for_entries(line, std::min(line + together, last), [&](i64 at, i64, T) {
                ++counts[size_t(at)];
                ++entries;
            });
        return entries;
    };
    const auto fill = [&](i64 first, i64 last, i64 position) {
        for (i64 line = first; line < last; line += together) {
            i64 next[most_together];
            const i64 end = std::min(line + together, last);
            for (i64 i = line; i < end; ++i) {
                to.rows_start[i] = I(position + base);
                next[i - line] = position;
                position += counts[size_t(i)];
            }
            for_entries(line, end, [&](i64 at, i64 place, T value) {
                const i64 entry = next[at - line]++;
                to.col_indx[entry] = I(place + base);
                static_cast<T*>(to.values)[entry] = value;
            });
        }
    };
    return count_and_fill(
        cut_evenly(lines, lines * width / 4), count,
        [&](i64 entries) { return allocate(to, lines, entries, sizeof(T)); }, fill);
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
    if (!from.row_indx || !from.col_indx || !from.values) return VOK_SPARSE_INVALID_VALUE;
    const i64 base = from.index_base;
    for (i64 k = 0; k < from.nnz; ++k)
        if (uint64_t(from.row_indx[k] - base) >= uint64_t(to.rows) ||
            uint64_t(from.col_indx[k] - base) >= uint64_t(to.cols))
            return VOK_SPARSE_INVALID_VALUE;
    clear(to);
    for (i64 k = 0; k < from.nnz; ++k)
        to(from.row_indx[k] - base, from.col_indx[k] - base) = static_cast<const T*>(from.values)[k];
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 fill_dense(const FormatRecord<I>& from, Extent size, bool lines_are_rows, const Dense<T>& to)
{
    if (!from.rows_start || !from.rows_end || !from.col_indx || !from.values) return VOK_SPARSE_INVALID_VALUE;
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
