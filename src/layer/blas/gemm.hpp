// General matrix products: C is cut into tiles, or k into chunks when C is small and k is long.
#pragma once

#include <vok/core_blas.h>
#include <vok/service.h>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/names.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"
#include "layer/blas/gemv.hpp"
#include "layer/blas/tiles.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/service/mode.hpp"

namespace vok::blas {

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

    // Whether the kernel takes these letters, sizes and leading dimensions.
    bool fits() const
    {
        return m >= 0 && n >= 0 && is_operation(transa) && is_operation(transb) && lda >= (as_stored(transa) ? m : k) &&
               ldb >= (as_stored(transb) ? k : n) && ldc >= m;
    }
    const T* a_at(i64 row, i64 depth) const
    {
        return as_stored(transa) ? a + row + depth * lda : a + depth + row * lda;
    }
    const T* b_at(i64 depth, i64 column) const
    {
        return as_stored(transb) ? b + depth + column * ldb : b + column + depth * ldb;
    }
    // Computes one tile of C.
    void operator()(Slice rows, Slice columns) const
    {
        core::gemm(transa, transb, rows.size, columns.size, k, alpha, a_at(rows.first, 0), lda, b_at(0, columns.first),
                   ldb, beta, c + rows.first + columns.first * ldc, ldc);
    }
};

// C is small and k is long: each piece multiplies a chunk of k, the first into C and the others into
// workspace, which is then added to C. A thread gets several long chunks, so that fast cores can take more.
constexpr i64 longest_side_for_chunks = 256;
constexpr i64 least_chunk = 32, long_chunk = 320, most_chunks_per_thread = 3;
constexpr i64 least_to_add = 4096;  // the entries of the workspace that are worth a thread

// The addition pays when a chunk is longer than C's sides, and much sooner when C hasn't a tile for each thread.
template <class T> bool worth_chunks(const Product<T>& p, i64 threads)
{
    const i64 side = std::max(p.m, p.n);
    return side <= longest_side_for_chunks && p.k / threads >= (most_tiles(p.m, p.n) < threads ? least_chunk : side);
}

constexpr i64 chunks_of(i64 k, i64 threads)
{
    const i64 wanted = threads * std::clamp<i64>(k / (long_chunk * threads), 1, most_chunks_per_thread);
    return ceil_div(k, ceil_div(k, wanted));  // none of them empty
}

// Calls add(columns) for parts of the n columns that are worth a thread.
template <class Add> void add_chunks(i64 n, i64 entries, i64 threads, const Add& add)
{
    const i64 bands = std::clamp<i64>(entries / least_to_add, 1, threads);
    run_parallel(bands, [&](i64 band) { add(slice_even(n, bands, band)); });
}

// False without memory for the workspace; C is untouched then.
template <class T> bool multiply_chunks(const Product<T>& p, i64 threads)
{
    const i64 pieces = chunks_of(p.k, threads), size = p.m * p.n;
    const Buffer<T> partial((pieces - 1) * size);
    if (!partial.or_warn(routine_name<T>("GEMM").c_str())) return false;

    run_parallel(pieces, [&](i64 piece) {
        const Slice depth = slice_ceil(p.k, pieces, piece);
        const bool first = piece == 0;
        core::gemm(p.transa, p.transb, p.m, p.n, depth.size, p.alpha, p.a_at(0, depth.first), p.lda,
                   p.b_at(depth.first, 0), p.ldb, first ? p.beta : T(0), first ? p.c : &partial[(piece - 1) * size],
                   first ? p.ldc : p.m);
    });
    add_chunks(p.n, (pieces - 1) * size, threads, [&](Slice columns) {
        for (i64 j = columns.first; j < columns.first + columns.size; ++j)
            for (i64 other = 0; other < pieces - 1; ++other)
                for (i64 i = 0; i < p.m; ++i) p.c[i + j * p.ldc] += partial[other * size + i + j * p.m];
    });
    return true;
}

template <class T>
void gemm(char transa, char transb, i64 m, i64 n, i64 k, T alpha, const T* a, i64 lda, const T* b, i64 ldb, T beta,
          T* c, i64 ldc)
{
    if (m == 0 || n == 0) return;
    const Product<T> p{transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc};
    const auto multiply_here = [&] { core::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); };
    // What the kernel refuses must reach it whole: it might accept the parts.
    if (!p.fits()) return multiply_here();
    if (!is_complex<T> && n == 1 && k > 0 && !strictly_reproducible()) {
        const i64 incx = as_stored(transb) ? 1 : ldb;
        if (as_stored(transa)) return gemv('N', m, k, alpha, a, lda, b, incx, beta, c, 1);
        return gemv('T', k, m, alpha, a, lda, b, incx, beta, c, 1);
    }
    const double work = work_of<T>(m, n, k);
    if (threads_worth(work) == 1) return multiply_here();

    const Crew crew = crew_for(work);
    const bool chunks = crew.threads() > 1 && worth_chunks(p, crew.threads()) && !strictly_reproducible();
    if (!chunks || !multiply_chunks(p, crew.threads())) run_tiles(m, n, crew.threads(), p);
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
