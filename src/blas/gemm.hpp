// General matrix products: C is cut into tiles, or k into chunks when C is small and k is long.
#pragma once

#include <vok/core_blas.h>
#include <vok/service.h>

#include "blas/gemv.hpp"
#include "blas/letters.hpp"
#include "blas/names.hpp"
#include "common/buffer.hpp"
#include "common/crew.hpp"
#include "common/parallel.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"
#include "service/mode.hpp"

namespace vok::blas {

struct Grid {
    i64 rows, columns;  // pieces down and across
};

// Real products: strips of 32 columns and blocks of 64 rows are the least worth a piece. Wide matrices
// are cut into columns only, since a kernel call gains from tall tiles.
constexpr Grid real_grid(i64 m, i64 n, i64 pieces)
{
    const i64 tall = ceil_div(m, 64), wide = ceil_div(n, 32);
    Grid grid{1, pieces};
    if (wide < pieces) {
        if (tall >= pieces) {
            grid = {pieces, 1};
        } else {
            grid = {tall, wide};
            while (grid.rows * grid.columns > pieces) --(grid.columns >= grid.rows ? grid.columns : grid.rows);
        }
    } else if (pieces % 2 == 0) {
        const bool in_two = m >= 144 && (n / pieces > 192 || n / pieces <= 96);
        const bool in_four = pieces % 4 == 0 && m / 2 >= 144 && (n / pieces > 192 || n / (pieces / 2) <= 96);
        if (in_two) grid = in_four ? Grid{4, pieces / 4} : Grid{2, pieces / 2};
    }
    const i64 height = ceil_div(m, grid.rows);
    grid.rows = std::min(grid.rows, ceil_div(m, height));
    return grid;
}

// Complex products: as square a grid as the number of pieces allows, at the price of one idle piece.
constexpr Grid complex_grid(i64 pieces)
{
    Grid grid{pieces, 1};
    i64 root = 1;
    while ((root + 1) * (root + 1) <= pieces) ++root;
    for (i64 columns = root; columns < std::max(root + 1, pieces); ++columns) {
        const i64 rows = pieces / columns;
        if (columns + rows <= grid.columns + grid.rows && columns * rows >= pieces - 1) grid = {rows, columns};
    }
    return grid;
}

// The arguments that all pieces of a product share.
template <class T> struct Product {
    char transa, transb;
    i64 m, n, k;
    T alpha;
    const T* a;
    i64 lda;
    const T* b;
    i64 ldb;
    T beta;
    T* c;
    i64 ldc;

    const T* a_at(i64 row, i64 depth) const
    {
        return as_stored(transa) ? a + row + depth * lda : a + depth + row * lda;
    }
    const T* b_at(i64 depth, i64 column) const
    {
        return as_stored(transb) ? b + depth + column * ldb : b + column + depth * ldb;
    }
};

// Work is counted in multiplications of double precision. This much keeps a thread busy for about 10
// microseconds, the least that is worth waking it.
constexpr i64 least_work = 500'000;

template <class T> double work_of(const Product<T>& p)
{
    return double(p.m) * double(p.n) * double(p.k) * sizeof(T) / sizeof(double) * (is_complex<T> ? 2 : 1);
}

template <class T> void multiply_tile(const Product<T>& p, Slice rows, Slice columns)
{
    if (rows.size < 1 || columns.size < 1) return;
    core::gemm(p.transa, p.transb, rows.size, columns.size, p.k, p.alpha, p.a_at(rows.first, 0), p.lda,
               p.b_at(0, columns.first), p.ldb, p.beta, p.c + rows.first + columns.first * p.ldc, p.ldc);
}

// One tile for each thread.
template <class T> void multiply_grid(const Product<T>& p, i64 threads)
{
    const i64 pieces = std::min(ceil_div(p.m, 64) * ceil_div(p.n, 32), threads);
    const Grid grid = is_complex<T> ? complex_grid(pieces) : real_grid(p.m, p.n, pieces);
    run_parallel(pieces, [&](i64 piece) {
        multiply_tile(p, slice_ceil(p.m, grid.rows, piece / grid.columns),
                      slice_ceil(p.n, grid.columns, piece % grid.columns));
    });
}

// Large products are cut finer, so that fast cores take more tiles than slow or busy ones. The kernel
// keeps its speed on tiles of this size and of at least 256 columns; fewer columns cost up to a fifth.
constexpr i64 tile_work = 10'000'000;
constexpr i64 most_tiles_per_thread = 8;
constexpr i64 least_tile_width = 256, least_tile_height = 96, tile_step = 16;

template <class T> void multiply_fine(const Product<T>& p, i64 tiles)
{
    const double area = double(p.m) * double(p.n) / double(tiles);
    const i64 wanted_width = std::max(least_tile_width, i64(std::sqrt(area)));
    const i64 columns = std::max<i64>((p.n + wanted_width / 2) / wanted_width, 1);
    const i64 width = ceil_div(ceil_div(p.n, columns), tile_step) * tile_step;
    const i64 height = ceil_div(std::max(least_tile_height, i64(area / double(width))), tile_step) * tile_step;
    run_parallel(ceil_div(p.m, height) * columns, [&](i64 piece) {
        const i64 top = piece / columns * height, left = piece % columns * width;
        multiply_tile(p, {top, std::min(height, p.m - top)}, {left, std::min(width, p.n - left)});
    });
}

template <class T> void multiply_tiles(const Product<T>& p, i64 threads)
{
    const i64 tiles = i64(std::min(work_of(p) / tile_work, double(threads * most_tiles_per_thread)));
    if (tiles > threads)
        multiply_fine(p, tiles);
    else
        multiply_grid(p, threads);
}

// C is small and k is long: each piece multiplies a chunk of k, the first into C and the others into
// workspace, which is then added to C. Chunks shorter than this aren't worth the addition.
constexpr i64 least_chunk = 336;

template <class T> bool worth_chunks(const Product<T>& p, i64 threads)
{
    return threads >= 2 && p.m >= 64 && p.m <= 128 && p.n >= 64 && p.n <= 256 && p.k >= p.m * threads &&
           p.k >= p.n * threads && p.k / least_chunk >= 2;
}

// False when there is no memory for the workspace; C is untouched then.
template <class T> bool multiply_chunks(const Product<T>& p, i64 threads)
{
    // With very many threads the last chunks of the even cut would be empty.
    const i64 chunk = ceil_div(p.k, std::min(threads, p.k / least_chunk)), pieces = ceil_div(p.k, chunk);
    const i64 size = p.m * p.n;
    const Buffer<T> partial((pieces - 1) * size, 2048);
    if (!partial.or_warn(routine_name<T>("GEMM").c_str())) return false;

    tbb::affinity_partitioner placement;
    run_parallel(pieces, placement, [&](i64 piece) {
        const Slice depth = slice_ceil(p.k, pieces, piece);
        const bool first = piece == 0;
        core::gemm(p.transa, p.transb, p.m, p.n, depth.size, p.alpha, p.a_at(0, depth.first), p.lda,
                   p.b_at(depth.first, 0), p.ldb, first ? p.beta : T(0), first ? p.c : &partial[(piece - 1) * size],
                   first ? p.ldc : p.m);
    });
    run_parallel(pieces, placement, [&](i64 piece) {
        const Slice columns = slice_even(p.n, pieces, piece);
        for (i64 j = columns.first; j < columns.first + columns.size; ++j)
            for (i64 i = 0; i < p.m; ++i) {
                T sum = partial[i + j * p.m];
                for (i64 other = 1; other < pieces - 1; ++other) sum += partial[other * size + i + j * p.m];
                p.c[i + j * p.ldc] += sum;
            }
    });
    return true;
}

template <class T>
void gemm(char transa, char transb, i64 m, i64 n, i64 k, T alpha, const T* a, i64 lda, const T* b, i64 ldb, T beta,
          T* c, i64 ldc)
{
    if (m < 1 || n < 1) return;
    const bool strict = strictly_reproducible();
    if (!is_complex<T> && n == 1 && k > 0 && !strict) {
        const i64 incx = as_stored(transb) ? 1 : ldb;
        if (as_stored(transa)) return gemv('N', m, k, alpha, a, lda, b, incx, beta, c, 1);
        return gemv('T', k, m, alpha, a, lda, b, incx, beta, c, 1);
    }

    const Product<T> p{transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc};
    const auto multiply_here = [&] { core::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); };
    const i64 worth = i64(std::min(work_of(p) / least_work, 1e6));
    if (worth < 2) return multiply_here();

    const i64 most = vok_serv_get_max_threads();
    if (!strict && worth_chunks(p, most) && multiply_chunks(p, most)) return;
    const Crew crew(std::min(worth, most));
    if (crew.threads() == 1) return multiply_here();
    multiply_tiles(p, crew.threads());
}

// Sizes up to which the core's kernel for small products beats the threaded driver. Thin complex products
// may be 32 long at the most.
template <class T>
void gemm_direct_jit(char transa, char transb, i64 m, i64 n, i64 k, T alpha, const T* a, i64 lda, const T* b, i64 ldb,
                     T beta, T* c, i64 ldc)
{
    constexpr i64 most_entries = (32 << 10) / i64(sizeof(T)), most_work = 32 * most_entries;
    const bool thin = m == 1 || n == 1;
    const bool small =
        m * std::max(n, k) <= most_entries && m * n * k <= most_work && !(is_complex<T> && thin && (n > 32 || k > 32));
    if (small) return core::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

}  // namespace vok::blas
