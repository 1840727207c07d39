// C in tiles: the way in which the products that end in a kernel of their own share the machine.
#pragma once

#include "layer/blas/work.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::blas {

// The tiles of 64 rows and 32 columns. The kernels are slower on smaller ones.
constexpr i64 most_tiles(i64 m, i64 n) { return ceil_div(m, 64) * ceil_div(n, 32); }

struct Grid {
    i64 rows, columns;  // shares down and across
};

// The shares of an m x n matrix that take the least packing. A product packs the rows of A and the columns of B that it
// reads. Measured, a column costs some five rows, so tall shares are best. Up to a tenth of them may fall away for it.
constexpr Grid cheapest_grid(i64 m, i64 n, i64 shares)
{
    constexpr i64 rows_for_column = 5;
    const auto packing = [=](Grid grid) { return m / grid.rows + n / grid.columns * rows_for_column; };
    Grid best{1, shares};
    for (i64 rows = 2; rows <= shares; ++rows) {
        const Grid grid{rows, shares / rows};
        if (grid.rows * grid.columns * 10 >= shares * 9 && packing(grid) < packing(best)) best = grid;
    }
    return best;
}

// A thread's share is cut into tiles of five, two and one eighths. Large tiles suit the kernels and come first; the
// small ones go to whoever is early.
constexpr i64 tiles_of_share = 3;

constexpr Slice tile_of(Slice share, i64 unit, i64 tile)
{
    constexpr i64 eighths[] = {0, 5, 7, 8};
    const i64 units = ceil_div(share.size, unit);
    const auto border = [&](i64 place) { return std::min(units * eighths[place] / 8 * unit, share.size); };
    return {share.first + border(tile), border(tile + 1) - border(tile)};
}

// Calls compute(rows, columns) for tiles of an m x n matrix. They begin at multiples of height and width.
template <class Compute>
void run_tiles(i64 m, i64 n, i64 threads, const Compute& compute, i64 height = 8, i64 width = 4)
{
    if (threads == 1) return compute(Slice{0, m}, Slice{0, n});
    const Grid grid = cheapest_grid(m, n, std::min(most_tiles(m, n), threads));
    const i64 shares = grid.rows * grid.columns;
    run_parallel(tiles_of_share * shares, threads, [&](i64 piece) {
        const i64 share = piece % shares, tile = piece / shares;
        Slice rows = slice_in_units(m, height, grid.rows, share / grid.columns);
        Slice columns = slice_in_units(n, width, grid.columns, share % grid.columns);
        if (rows.size > columns.size)
            rows = tile_of(rows, height, tile);
        else
            columns = tile_of(columns, width, tile);
        if (rows.size > 0 && columns.size > 0) compute(rows, columns);
    });
}

// The same on as many threads as the work is worth. It is counted in double-precision multiplications.
template <class Compute>
void for_each_tile(i64 m, i64 n, double work, const Compute& compute, i64 height = 8, i64 width = 4)
{
    if (m < 1 || n < 1) return;
    if (threads_worth(work) == 1) return compute(Slice{0, m}, Slice{0, n});
    const Crew crew = crew_for(work);
    run_tiles(m, n, crew.threads(), compute, height, width);
}

// The work of a product that the core's panel kernels compute in W. They take half the time that the unit
// stands for.
template <class W> double panel_work(i64 m, i64 n, i64 k)
{
    return double(m) * double(n) * double(k) * (sizeof(W) / double(sizeof(double))) / 2;
}

}  // namespace vok::blas
