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
// Tiles of at least this work keep the kernels near full speed. Several of them for each thread let fast
// cores take more than slow or busy ones.
constexpr double tile_work = 1'300'000;
constexpr double most_tiles_per_thread = 8;
// Tiles of this work cost hardly anything, should a thread have to do them all by itself.
constexpr double tile_work_beside_others = 30'000'000;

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

inline Crew crew_for(double work) { return Crew(threads_worth(work), work * nanoseconds_per_work, Crew::InARow{}); }

// As many tiles as threads, or several for each where they stay large enough for the kernel.
inline i64 tiles_for(double work, const Crew& crew)
{
    const i64 threads = crew.threads();
    const double least = crew.complete() ? tile_work : tile_work_beside_others;
    return threads == 1 ? 1 : threads * i64(std::clamp(work / least / double(threads), 1.0, most_tiles_per_thread));
}

struct Grid {
    i64 rows, columns;  // pieces down and across
};

// The grid with the squarest tiles, which need the least of A and B for their work; up to a tenth of the
// tiles may fall away for it.
constexpr Grid square_grid(i64 m, i64 n, i64 tiles)
{
    Grid best{1, tiles};
    for (i64 rows = 2; rows <= tiles; ++rows) {
        const i64 columns = tiles / rows;
        if (rows * columns * 10 >= tiles * 9 && m / rows + n / columns < m / best.rows + n / best.columns)
            best = {rows, columns};
    }
    return best;
}

}  // namespace vok::blas
