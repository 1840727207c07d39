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

// At least one tile for each thread, and several where they stay large enough for the kernel.
inline i64 tiles_for(double work, i64 threads)
{
    return i64(std::clamp(work / tile_work, double(threads), double(4 * threads)));
}

template <class T> Grid tile_grid(i64 m, i64 n, i64 tiles)
{
    return is_complex<T> ? complex_grid(tiles) : real_grid(m, n, tiles);
}

}  // namespace vok::blas
