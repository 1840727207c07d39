// Matrix-vector products. The core's kernel computes ranges of y, each from all of x; or, when A is large
// and that would read it in thin strips, each piece multiplies a part of x and the results are added.
#pragma once

#include <vok/core_blas.h>
#include <vok/service.h>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"
#include "layer/blas/vector.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/service/mode.hpp"

namespace vok::blas {

// Sizes in bytes of A. Smaller matrices stay with one thread; a thread's share is cut in two from 2 MiB on, so that
// fast cores can take more.
constexpr i64 gemv_least_bytes = 512 << 10, gemv_least_piece = 128 << 10, gemv_halved_from = 2 << 20;
constexpr double gemv_bytes_per_nanosecond = 50;
// Shorter outputs are not worth cutting into ranges.
constexpr i64 gemv_shared_from = 200;
// A matrix with fewer columns for each piece isn't cut across them, nor one so many times as high as it is wide.
constexpr i64 gemv_least_columns = 32, gemv_tall = 8;
// A matrix of up to this size is taken to lie in the caches.
constexpr i64 gemv_cached_bytes = 16 << 20;

// Updates and triangles gain from threads later: they store the matrix, too, or add up partial results.
constexpr i64 update_least_bytes = 1 << 20;

template <class T> constexpr i64 triangle_bytes(i64 n) { return n * (n + 1) / 2 * i64(sizeof(T)); }

// Whether one thread is as fast. A triangle that two vectors update takes twice the time. Two or three threads lose
// more than they gain where it lies in the caches, but not in that of one core: they fetch it from each other.
template <class T> bool is_small_triangle(i64 n, i64 vectors = 1)
{
    const i64 bytes = triangle_bytes<T>(n);
    return bytes * vectors < update_least_bytes ||
           (bytes >= gemv_halved_from && bytes < gemv_cached_bytes && vok_serv_get_max_threads() < 4);
}

// Returns work(pieces), with the number of pieces that suits a call which goes once through so many bytes of a matrix.
template <class Work> auto share_matrix(i64 bytes, const Work& work)
{
    const Crew crew(std::min<i64>(bytes / gemv_least_piece, vok_serv_get_max_threads()),
                    double(bytes) / gemv_bytes_per_nanosecond, Crew::InARow{});
    const i64 threads = crew.threads();
    return work(threads > 1 && bytes / threads >= gemv_halved_from ? 2 * threads : threads);
}

template <class T> struct VectorProduct {
    char trans;
    i64 m, n;
    T alpha;
    const T* a;
    i64 lda;
    const T* x;
    i64 incx;
    T beta;
    T* y;
    i64 incy;

    // Whether the kernel takes the call. What it refuses must reach it whole: partial results would be garbage.
    bool fits() const { return is_operation(trans) && lda >= m && incx != 0 && incy != 0; }
    bool stored() const { return as_stored(trans); }
    i64 length() const { return stored() ? m : n; }
    i64 depth() const { return stored() ? n : m; }
};

template <class T> void multiply_ranges(const VectorProduct<T>& p, i64 pieces)
{
    const i64 unit = p.stored() ? 64 / sizeof(T) : 1;  // the kernel is slow on rows that don't fill its vectors
    run_parallel(pieces, [&](i64 piece) {
        const Slice s = slice_in_units(p.length(), unit, pieces, piece);
        if (s.size == 0) return;
        T* const part = part_of(p.y, p.incy, p.length(), s);
        if (p.stored())
            core::gemv(p.trans, s.size, p.n, p.alpha, p.a + s.first, p.lda, p.x, p.incx, p.beta, part, p.incy);
        else
            core::gemv(p.trans, p.m, s.size, p.alpha, p.a + s.first * p.lda, p.lda, p.x, p.incx, p.beta, part, p.incy);
    });
}

// False when there is no memory for the partial results; y is untouched then.
template <class T> bool multiply_depth(const VectorProduct<T>& p, i64 pieces)
{
    const i64 length = p.length();
    const Buffer<T> partial((pieces - 1) * length);
    if (!partial) return false;
    run_parallel(pieces, [&](i64 piece) {
        const Slice s = slice_even(p.depth(), pieces, piece);
        const T* const a = p.a + s.first * (p.stored() ? p.lda : 1);
        const T* const x = part_of(p.x, p.incx, p.depth(), s);
        const i64 m = p.stored() ? p.m : s.size, n = p.stored() ? s.size : p.n;
        if (piece == 0)
            core::gemv(p.trans, m, n, p.alpha, a, p.lda, x, p.incx, p.beta, p.y, p.incy);
        else
            core::gemv(p.trans, m, n, p.alpha, a, p.lda, x, p.incx, T(0), &partial[(piece - 1) * length], 1);
    });
    for (i64 piece = 1; piece < pieces; ++piece)
        core::axpy(length, T(1), &partial[(piece - 1) * length], 1, p.y, p.incy);
    return true;
}

// Ranges of y are columns of A when A is transposed, and read well. Otherwise they are strips of rows, which read
// well when A is tall; and the complex kernels are as fast on any strip that comes from the cache.
template <class T> bool read_better_by_depth(const VectorProduct<T>& p, i64 pieces)
{
    if (!p.stored()) return p.n < gemv_shared_from;
    const bool any_strip = is_complex<T> && p.m * p.n * i64(sizeof(T)) <= gemv_cached_bytes;
    return p.n >= gemv_least_columns * pieces && (p.m < gemv_shared_from || (p.m < gemv_tall * p.n && !any_strip));
}

template <class T>
void gemv(char trans, i64 m, i64 n, T alpha, const T* a, i64 lda, const T* x, i64 incx, T beta, T* y, i64 incy)
{
    const VectorProduct<T> p{trans, m, n, alpha, a, lda, x, incx, beta, y, incy};
    const auto multiply_here = [&] { core::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy); };
    const i64 bytes = m > 0 && n > 0 ? m * n * i64(sizeof(T)) : 0;
    if (bytes < gemv_least_bytes || !p.fits()) return multiply_here();
    share_matrix(bytes, [&](i64 pieces) {
        if (pieces == 1) return multiply_here();
        if (!strictly_reproducible() && read_better_by_depth(p, pieces) && multiply_depth(p, pieces)) return;
        if (p.length() < gemv_shared_from) return multiply_here();
        multiply_ranges(p, pieces);
    });
}

}  // namespace vok::blas
