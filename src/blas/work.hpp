// How many threads a matrix-matrix call is worth, and how many tiles they get.
#pragma once

#include <vok/service.h>

#include <algorithm>

#include "blas/gemm.hpp"

namespace vok::blas {

// The multiplications of an m x n x k product, weighed by type as in gemm.
template <class T> double work_of(i64 m, i64 n, i64 k)
{
    Product<T> product{};
    product.m = m;
    product.n = n;
    product.k = k;
    return work_of(product);
}

// Every thread gets enough to do, or there is only one.
inline i64 threads_worth(double work)
{
    const double worth = work / least_work;
    return worth < 2 ? 1 : std::min(i64(std::min(worth, 1e6)), i64(vok_serv_get_max_threads()));
}

// As many tiles as threads, or several for each where they stay large enough for the kernel.
inline i64 tiles_for(double work, i64 threads)
{
    return threads * i64(std::clamp(work / tile_work / double(threads), 1.0, 4.0));
}

// The grid with the squarest tiles: they need the least of A and B for their work.
constexpr Grid square_grid(i64 m, i64 n, i64 tiles)
{
    Grid best{1, tiles};
    for (i64 rows = 2; rows <= tiles; ++rows)
        if (tiles % rows == 0 && m / rows + n / (tiles / rows) < m / best.rows + n / best.columns)
            best = {rows, tiles / rows};
    return best;
}

}  // namespace vok::blas
