// Products of packed panels: the innermost loops of the products that the core computes itself.
//
// A panel holds a block of op(A) or op(B) in strips. A strip is as many rows of op(A), or columns of
// op(B), as the multiplication takes at once; it stores them side by side, one step of the depth after
// the other. So strip s of a block of depth d starts s * width * d in. Copies of the last row or column fill up the
// last strip: unlike zeros, which make errors of infinite numbers, they add none to those of the result.
#pragma once

#include <vok/types.h>

#include <algorithm>
#include <type_traits>

#include "core/blas/packed_buffer.hpp"
#include "core/transforms/tile.hpp"

namespace vok::core {

constexpr i64 most_sums = widest_strip * 12;

template <class W> struct PanelKernel {
    i64 height, width;  // of the strips of A and of B
    // sums := the first rows of a strip of A times the first columns of one of B, at least; height x width by columns
    void (*multiply)(i64 depth, const W* a, const W* b, i64 rows, i64 columns, W* sums);
};

// Whether kernels may take the vectors of 64 bytes that some processors have.
bool uses_wide_vectors();

// The kernel for this processor; W is float, double, or i32 for pairs of 16-bit integers, whose two products add up.
template <class W> const PanelKernel<W>& panel_kernel();
template <> const PanelKernel<float>& panel_kernel();
template <> const PanelKernel<double>& panel_kernel();
template <> const PanelKernel<i32>& panel_kernel();

constexpr i64 round_up(i64 n, i64 unit) { return (n + unit - 1) / unit * unit; }

// A matrix by steps: element (i, l) of the operand, i along its strips' width and l along the depth.
template <class T> struct Operand {
    const T* first;
    i64 step, depth_step;

    Operand from(i64 i, i64 l) const { return {first + i * step + l * depth_step, step, depth_step}; }
};

// Inlined, so that the compiler sees n where it is a constant.
template <class W, class T, class Convert>
[[gnu::always_inline]] inline void convert_run(const T* x, i64 n, W* y, const Convert& convert)
{
    if constexpr (requires { convert(x, n, y); })
        convert(x, n, y);
    else
        for (i64 i = 0; i < n; ++i) y[i] = convert(x[i]);
}

// Elements that are converted together.
constexpr i64 packed_run = 16;

// Writes the strip of `count` neighbours whose elements adjoin along the depth, which is a run at least.
template <class W, class T, class Convert>
void pack_across(Operand<T> x, i64 count, i64 depth, i64 width, W* panel, const Convert& convert)
{
    constexpr i64 run = packed_run, edge = trans::tile_edge<W>;
    const i64 written = round_up(count, edge);
    // Tiles may be wider than the strip. What they write beyond a step is written again by the next ones, and the last
    // run, which begins earlier to be whole, is written elsewhere first.
    alignas(32) W last[run * widest_strip + edge];
    for (i64 next = 0; next < depth; next += run) {
        const i64 l = std::min(next, depth - run);
        W* const to = next + run < depth ? panel + l * width : last;
        for (i64 r = written - edge; r >= 0; r -= edge) {
            alignas(32) W rows[edge][run];
            for (i64 i = 0; i < edge; ++i) {
                const T* const row = x.first + std::min(r + i, count - 1) * x.step + l;
                if constexpr (requires { convert(row, run, rows[i]); })
                    convert(row, run, rows[i]);
                else
#pragma omp simd
                    for (i64 q = 0; q < run; ++q) rows[i][q] = convert(row[q]);
            }
            for (i64 q = 0; q < run; q += edge) trans::transpose_tile(&rows[0][q], run, to + q * width + r, width);
        }
    }
    std::copy_n(last, run * width, panel + (depth - run) * width);
    for (i64 l = 0; l < depth && written < width; ++l)
        std::fill_n(panel + l * width + written, width - written, panel[l * width + count - 1]);
}

// Writes a block of `extent` times `depth` elements as strips; convert makes a W of each element, or of a run
// of them if it can.
template <class W, class T, class Convert>
void pack_strips(Operand<T> x, i64 extent, i64 depth, i64 width, W* panel, const Convert& convert)
{
    constexpr i64 run = packed_run;
    for (i64 i = 0; i < extent; i += width, panel += width * depth) {
        const i64 count = std::min(width, extent - i);
        const T* row = x.first + i * x.step;
        W* to = panel;
        if (!std::is_same_v<T, W> && x.step == 1 && i + round_up(width, run) <= extent) {
            // Long runs are converted much faster. What they write beyond a step is written again by the next ones.
            for (i64 l = 0; l < depth; ++l, row += x.depth_step, to += width)
                for (i64 r = 0; r < width; r += run) convert_run(row + r, run, to + r, convert);
            continue;
        }
        if constexpr (std::is_floating_point_v<W>)
            if (x.depth_step == 1 && x.step != 1 && depth >= run) {
                pack_across(Operand<T>{row, x.step, 1}, count, depth, width, panel, convert);
                continue;
            }
        for (i64 l = 0; l < depth; ++l, row += x.depth_step, to += width) {
            if (x.step == 1)
                convert_run(row, count, to, convert);
            else
                for (i64 r = 0; r < count; ++r) to[r] = convert(row[r * x.step]);
            std::fill(to + count, to + width, to[count - 1]);
        }
    }
}

// Sums of products for a small part of C.
template <class W> struct Tile {
    i64 top, left, rows, columns;
    const W* sums;
    i64 step;  // from one column to the next

    // Calls use(row, column, sums) for each column, with the position in C.
    template <class Use> void each_column(const Use& use) const
    {
        for (i64 j = 0; j < columns; ++j) use(top, left + j, sums + j * step);
    }
};

// Multiplies two panels of the same depth and hands the result to take(tile) bit by bit.
template <class W, class Take>
void multiply_panels(i64 rows, i64 columns, i64 depth, const W* a, const W* b, const Take& take)
{
    const PanelKernel<W>& kernel = panel_kernel<W>();
    alignas(64) W sums[most_sums];
    for (i64 j = 0; j < columns; j += kernel.width)
        for (i64 i = 0; i < rows; i += kernel.height) {
            const i64 width = std::min(kernel.width, columns - j);
            const i64 height = std::min(kernel.height, rows - i);
            kernel.multiply(depth, a + i * depth, b + j * depth, height, width, sums);
            take(Tile<W>{i, j, height, width, sums, kernel.height});
        }
}

}  // namespace vok::core
