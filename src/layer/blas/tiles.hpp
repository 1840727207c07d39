// C in tiles: the way in which the products that end in a kernel of their own share the machine.
#pragma once

#include "layer/blas/work.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::blas {

constexpr i64 most_tiles(i64 m, i64 n) { return ceil_div(m, 64) * ceil_div(n, 32); }

// Calls compute(rows, columns) for tiles of an m x n matrix, about as many as said. They begin at multiples of
// height and width.
template <class Compute> void run_tiles(i64 m, i64 n, i64 tiles, const Compute& compute, i64 height = 8, i64 width = 4)
{
    const Grid grid = square_grid(m, n, std::min(most_tiles(m, n), tiles));
    run_parallel(grid.rows * grid.columns, [&](i64 piece) {
        const Slice rows = slice_in_units(m, height, grid.rows, piece / grid.columns);
        const Slice columns = slice_in_units(n, width, grid.columns, piece % grid.columns);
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
    run_tiles(m, n, tiles_for(work, crew), compute, height, width);
}

// The work of a product that the core's panel kernels compute in W. They take half the time that the unit
// stands for.
template <class W> double panel_work(i64 m, i64 n, i64 k)
{
    return double(m) * double(n) * double(k) * (sizeof(W) / double(sizeof(double))) / 2;
}

}  // namespace vok::blas
