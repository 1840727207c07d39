// Plain products with dense matrices by columns, a panel of columns at a time.
//
// What a row of the matrix needs of B lies in as many cache lines as B has columns. That doesn't matter while the next
// rows need the rest of these lines. Where they don't, a copy of the panel by rows serves: there the columns lie side
// by side and fill whole vectors.
#pragma once

#include <vok/core_trans.h>

#include "common/buffer.hpp"
#include "common/scratch.hpp"
#include "common/split.hpp"
#include "core/sparse/lines.hpp"
#include "core/sparse/row_products.hpp"

namespace vok::spblas {

using core::sparse::Operands;

// The plain product of the rows, or rows of blocks, from `first` up to `last`; C starts with the first of them.
template <class View, class T> void multiply_rows(const View& a, i64 first, i64 last, const Operands<T>& to)
{
    core::sparse::multiply_rows(a, first, last, to);
}

// A row of the widest panel fills as many vectors as a kernel takes at once, that of the narrowest half a cache line.
template <class T> constexpr i64 widest_panel = 256 / sizeof(T);
template <class T> constexpr i64 narrowest_panel = 32 / sizeof(T);

// The copy must come from memory that the allocator keeps: fresh pages cost more than the product. One that stays in
// the cache pays for any matrix.
constexpr i64 most_panel_bytes = 20 << 20, cached_panel_bytes = 4 << 20;

// Products of so few numbers are done before a copy is.
constexpr i64 least_terms = 256;

// Whether lines mostly take from places in B that the line before them doesn't come near, in whatever order their
// entries are stored. A few entries of a line tell, and of a long line before it, some with more room around them.
template <class View> bool is_scattered(const View& a)
{
    constexpr i64 near = 64, entries_of_line = 4, entries_before = 64;
    const i64 lines = a.rows / line_height(a), reach = near / line_height(a);
    const i64 line_step = std::max<i64>(lines / 16, 1);
    i64 far = 0, seen = 0;
    for (i64 line = 1; line < lines; line += line_step) {
        const i64 before = a.begin(line - 1), before_end = a.end(line - 1);
        if (before >= before_end) continue;
        const i64 step = ceil_div(before_end - before, entries_before);
        const i64 apart = std::max<i64>((a.end(line) - a.begin(line)) / entries_of_line, 1);
        for (i64 entry = a.begin(line); entry < a.end(line); entry += apart, ++seen) {
            const i64 index = a.indices[entry];
            i64 other = before;
            while (other < before_end && std::abs(a.indices[other] - index) > reach * step) other += step;
            far += other >= before_end;
        }
    }
    return 2 * far > seen;
}

// Whether a group of columns, with numbers needed from all over, is too large for the caches that hold a single one.
template <class T, class View> bool columns_crowd(const View& a)
{
    constexpr i64 most_bytes = 16 << 20;
    return a.columns * core::sparse::columns_in_group * i64(sizeof(T)) > most_bytes && is_scattered(a);
}

// How many columns a product takes at a time, and whether B is copied for that.
struct Panels {
    i64 width;
    bool copied;
};

template <class View, class T> Panels choose_panels(const View& a, const Operands<T>& to)
{
    constexpr i64 narrowest = narrowest_panel<T>, few = 2 * narrowest;
    const Panels whole{to.n, false};
    if (to.by_rows || to.n < narrowest) return whole;
    const i64 height = line_height(a), lines = a.rows / height;
    if (lines < 1 || height > core::sparse::rows_at_once) return whole;
    const i64 entries = core::sparse::count_entries(a.starts, a.ends, lines);
    const i64 uses = entries * height / std::max<i64>(a.columns, 1);  // of each row of B
    if (uses < 1 || entries * height * height * to.n < least_terms) return whole;
    const bool scattered = a.columns * widest_panel<T> * i64(sizeof(T)) > cached_panel_bytes && is_scattered(a);
    const i64 most = scattered ? most_panel_bytes : cached_panel_bytes;
    i64 width = widest_panel<T>;
    const auto bytes = [&] { return a.columns * width * i64(sizeof(T)); };
    while (width > (scattered ? narrowest : few) && (width / 2 >= to.n || bytes() > most)) width /= 2;
    if (bytes() > most) return scattered ? Panels{1, false} : whole;
    // A few columns are soon done with.
    return to.n < few && bytes() <= cached_panel_bytes ? whole : Panels{width, true};
}

// Lines `first` to `last` of a panel's product, where `rows` holds the panel of B by rows.
template <class View, class T>
void multiply_copied(const View& a, i64 first, i64 last, const T* rows, const Operands<T>& to)
{
    Scratch<T, core::sparse::rows_at_once * widest_panel<T>> tile;
    const i64 height = line_height(a), step = core::sparse::rows_at_once / height;
    T* c = to.c;
    for (i64 top = first; top < last; top += step) {
        const i64 end = std::min(top + step, last), size = (end - top) * height;
        spblas::multiply_rows<View, T>(a, top, end, {true, to.n, to.alpha, rows, to.n, T(0), tile.data(), to.n});
        if (to.beta == T(0))
            core::omatcopy('C', 'T', to.n, size, T(1), tile.data(), to.n, c, to.ldc);
        else
            core::omatadd('C', 'T', 'N', size, to.n, T(1), tile.data(), to.n, to.beta, c, to.ldc, c, to.ldc);
        c += size;
    }
}

// share_rows(count, n, body) calls body(slice) for all rows of a panel with n columns; share_lines(panel, multiply)
// calls multiply(first, last, operands) for all lines of the matrix.
template <class View, class T, class ShareRows, class ShareLines>
void multiply_panels(const View& a, const Operands<T>& to, const ShareRows& share_rows, const ShareLines& share_lines)
{
    const auto as_it_lies = [&](i64 first, i64 last, const Operands<T>& part) {
        spblas::multiply_rows(a, first, last, part);
    };
    auto [width, copied] = choose_panels(a, to);
    if (width == to.n && !copied) return share_lines(to, as_it_lies);
    const Buffer<T> rows(copied ? a.columns * width : 0);
    if (!rows) width = 1;
    for (i64 column = 0; column < to.n; column += width) {
        Operands<T> panel = to;
        panel.n = std::min(width, to.n - column);
        panel.b += column * to.ldb;
        panel.c += column * to.ldc;
        if (panel.n < narrowest_panel<T>) {
            share_lines(panel, as_it_lies);
            continue;
        }
        share_rows(a.columns, panel.n, [&](Slice own) {
            core::omatcopy('C', 'T', own.size, panel.n, T(1), panel.b + own.first, to.ldb,
                           rows.data() + own.first * panel.n, panel.n);
        });
        share_lines(panel, [&](i64 first, i64 last, const Operands<T>& part) {
            multiply_copied(a, first, last, rows.data(), part);
        });
    }
}

}  // namespace vok::spblas
