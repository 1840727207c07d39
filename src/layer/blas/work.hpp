// How many threads a matrix-matrix call is worth, and how its result is cut for them.
#pragma once

#include <vok/service.h>

#include <algorithm>

#include "common/scalar.hpp"
#include "common/split.hpp"
#include "layer/parallel/crew.hpp"

namespace vok::blas {

// Work is counted in multiplications of double precision. This much keeps a thread busy for about 10
// microseconds, the least that is worth handing over.
constexpr double least_work = 250'000;
constexpr double nanoseconds_per_work = 0.04;

// The multiplications of an m x n x k product, weighed by type.
template <class T> double work_of(i64 m, i64 n, i64 k)
{
    return double(m) * double(n) * double(k) * sizeof(T) / sizeof(double) * (is_complex<T> ? 2 : 1);
}

// Every thread gets enough to do, or there is only one.
inline i64 threads_worth(double work)
{
    const double worth = work / least_work;
    return worth < 2 ? 1 : std::min(i64(std::min(worth, 1e6)), i64(vok_serv_get_max_threads()));
}

inline Crew crew_for(double work) { return Crew(threads_worth(work), work * nanoseconds_per_work); }

struct Grid {
    i64 rows, columns;  // pieces down and across
};

// The grid whose tiles take the least packing: a product packs the part of A and of B that it reads, and an element of
// B costs the time of several of A. So tall tiles are best. Up to a tenth of the tiles may fall away for it.
constexpr Grid cheapest_grid(i64 m, i64 n, i64 tiles)
{
    constexpr i64 price_of_b = 5;
    const auto packing = [=](Grid grid) { return grid.columns * m + grid.rows * n * price_of_b; };
    Grid best{1, tiles};
    for (i64 rows = 2; rows <= tiles; ++rows) {
        const Grid grid{rows, tiles / rows};
        if (grid.rows * grid.columns * 10 >= tiles * 9 && packing(grid) < packing(best)) best = grid;
    }
    return best;
}

}  // namespace vok::blas
