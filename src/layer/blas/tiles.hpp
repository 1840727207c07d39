// C in tiles: the way in which the products that end in a kernel of their own share the machine.
#pragma once

#include "layer/blas/work.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::blas {

constexpr double spare_tile_work = 30'000'000;

constexpr i64 most_tiles(i64 m, i64 n) { return ceil_div(m, 64) * ceil_div(n, 32); }

// Even beside other calls a large one is cut a little, for threads that fall idle before it is done.
inline i64 shares_for(double work, const Crew& crew)
{
    return crew.threads() == 1 ? i64(std::clamp(work / spare_tile_work, 1.0, 8.0)) : crew.threads();
}

// The larger or the smaller part of a slice, cut at a multiple of the unit.
constexpr Slice part_of(Slice s, i64 unit, bool larger)
{
    const i64 cut = s.size * 3 / 4 / unit * unit;
    return larger ? Slice{s.first, cut} : Slice{s.first + cut, s.size - cut};
}

// Calls compute(rows, columns) for tiles of an m x n matrix, which begin at multiples of height and width. Each share
// is a large tile, which the kernels like, and a small one. The small ones come last: fast threads take more of them.
template <class Compute> void run_tiles(i64 m, i64 n, i64 shares, const Compute& compute, i64 height = 8, i64 width = 4)
{
    if (shares == 1) return compute(Slice{0, m}, Slice{0, n});
    const Grid grid = cheapest_grid(m, n, std::min(most_tiles(m, n), shares));
    const i64 count = grid.rows * grid.columns;
    run_parallel(2 * count, [&](i64 piece) {
        Slice rows = slice_in_units(m, height, grid.rows, piece % count / grid.columns);
        Slice columns = slice_in_units(n, width, grid.columns, piece % grid.columns);
        if (rows.size > columns.size)
            rows = part_of(rows, height, piece < count);
        else
            columns = part_of(columns, width, piece < count);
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
    run_tiles(m, n, shares_for(work, crew), compute, height, width);
}

// The work of a product that the core's panel kernels compute in W. They take half the time that the unit
// stands for.
template <class W> double panel_work(i64 m, i64 n, i64 k)
{
    return double(m) * double(n) * double(k) * (sizeof(W) / double(sizeof(double))) / 2;
}

}  // namespace vok::blas
