// Products of a symmetric or triangular matrix with a vector, and solves. Threads take bands of the stored triangle's
// columns. Small calls take little longer than their kernels, so what large ones need stands apart.
#pragma once

#include <vok/core_blas.h>
#include <vok/service.h>

#include <algorithm>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/split.hpp"
#include "core/lapack/eigen_symmetric.hpp"
#include "layer/blas/gemv.hpp"
#include "layer/blas/rank_k.hpp"
#include "layer/blas/vector.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::blas {

// From the first size on, a triangle is halved to solve with it, and its halves again down to the second.
constexpr i64 trsv_shared_from = 8 << 20, trsv_halved_from = 3 * gemv_least_bytes;

// The rows that a band of the stored triangle's columns reaches.
inline Slice rows_of_band(bool upper, i64 n, Slice band)
{
    return upper ? Slice{0, band.first + band.size} : Slice{band.first, n - band.first};
}

// Calls multiply(band, result) for bands of a triangle's columns, each with a vector of its own. Returns the sum of
// these vectors, of which rows_of(band) count. Without memory for them, the buffer tests as false.
template <class T, class Rows, class Multiply>
Buffer<T> sum_over_bands(bool upper, i64 n, i64 pieces, const Rows& rows_of, const Multiply& multiply)
{
    Buffer<T> results((1 + pieces) * n);
    if (!results) return results;
    const auto band_of = [&](i64 piece) { return triangle_band(upper, n, pieces, piece); };
    run_parallel(pieces, [&](i64 piece) { multiply(band_of(piece), &results[(1 + piece) * n]); });
    std::fill_n(results.data(), n, T(0));
    for (i64 piece = 0; piece < pieces; ++piece) {
        const Slice band = band_of(piece), rows = rows_of(band);
        if (band.size < 1) continue;
        core::axpy(rows.size, T(1), &results[(1 + piece) * n + rows.first], 1, &results[rows.first], 1);
    }
    return results;
}

// Each stored entry serves for itself and for its mirror image at once. What suits one thread, or is to be refused, is
// left to multiply_here, which calls the kernel.
template <class T, class Multiply>
[[gnu::noinline]] void multiply_symmetric(char uplo, i64 n, T alpha, const T* a, i64 lda, const T* x, i64 incx, T beta,
                                          T* y, i64 incy, const Multiply& multiply_here)
{
    const bool upper = is(uplo, 'U'), fits = n > 0 && lda >= n && incx != 0 && incy != 0;
    if (!fits || !(upper || is(uplo, 'L')) || alpha == T(0)) return multiply_here();
    share_matrix(triangle_bytes<T>(n), [&](i64 pieces) {
        if (pieces == 1) return multiply_here();
        const PlainVector<T> plain(n, x, incx);
        if (!plain) return multiply_here();
        const auto rows_of = [&](Slice band) { return rows_of_band(upper, n, band); };
        const Buffer<T> sum = sum_over_bands<T>(upper, n, pieces, rows_of, [&](Slice band, T* result) {
            std::fill_n(result + rows_of(band).first, rows_of(band).size, T(0));
            core::multiply_triangle(upper, n, a, lda, band, plain.turned(), core::Collected<T>{result, nullptr});
        });
        if (!sum) return multiply_here();
        core::axpby(n, alpha, sum.data(), 1, beta, y, incy);
    });
}

template <class T>
void symv(char uplo, i64 n, T alpha, const T* a, i64 lda, const T* x, i64 incx, T beta, T* y, i64 incy)
{
    const auto multiply_here = [&] { core::symv(uplo, n, alpha, a, lda, x, incx, beta, y, incy); };
    if (is_small_triangle<T>(n)) return multiply_here();
    multiply_symmetric(uplo, n, alpha, a, lda, x, incx, beta, y, incy, multiply_here);
}

// A triangle with the vector that it is applied to.
template <class T> struct TriangleOnVector {
    char uplo, trans, diag;
    i64 n;
    const T* a;
    i64 lda;
    T* x;
    i64 incx;

    // Whether the kernels take the call. What they refuse must reach them whole.
    bool fits() const
    {
        return (upper() || is(uplo, 'L')) && is_operation(trans) && (is(diag, 'U') || is(diag, 'N')) && n > 0 &&
               lda >= n && incx != 0;
    }
    bool upper() const { return is(uplo, 'U'); }
    bool stored() const { return as_stored(trans); }

    const T* at(i64 row, i64 column) const { return a + row + column * lda; }
    T* part(Slice rows) const { return part_of(x, incx, n, rows); }
};

// Each piece multiplies its diagonal block, and what is stored beside that.
template <class T, class Multiply>
[[gnu::noinline]] void multiply_by_triangle(const TriangleOnVector<T>& p, const Multiply& multiply_here)
{
    if (!p.fits()) return multiply_here();
    share_matrix(triangle_bytes<T>(p.n), [&](i64 pieces) {
        if (pieces == 1) return multiply_here();
        const auto rows_of = [&](Slice band) { return p.stored() ? rows_of_band(p.upper(), p.n, band) : band; };
        const Buffer<T> sum = sum_over_bands<T>(p.upper(), p.n, pieces, rows_of, [&](Slice band, T* result) {
            T* const own = result + band.first;
            core::copy(band.size, p.part(band), p.incx, own, 1);
            core::trmv(p.uplo, p.trans, p.diag, band.size, p.at(band.first, band.first), p.lda, own, 1);

            const i64 end = band.first + band.size;
            const Slice beside = p.upper() ? Slice{0, band.first} : Slice{end, p.n - end};
            const T* const block = p.at(beside.first, band.first);
            if (p.stored())
                core::gemv(p.trans, beside.size, band.size, T(1), block, p.lda, p.part(band), p.incx, T(0),
                           result + beside.first, 1);
            else
                core::gemv(p.trans, beside.size, band.size, T(1), block, p.lda, p.part(beside), p.incx, T(1), own, 1);
        });
        if (!sum) return multiply_here();
        core::copy(p.n, sum.data(), 1, p.x, p.incx);
    });
}

template <class T> void trmv(char uplo, char trans, char diag, i64 n, const T* a, i64 lda, T* x, i64 incx)
{
    const auto multiply_here = [&] { core::trmv(uplo, trans, diag, n, a, lda, x, incx); };
    if (is_small_triangle<T>(n)) return multiply_here();
    multiply_by_triangle<T>({uplo, trans, diag, n, a, lda, x, incx}, multiply_here);
}

// Halves the triangle. The threads share the product that couples the halves.
template <class T> [[gnu::noinline]] bool solve_by_halves(const TriangleOnVector<T>& p)
{
    if (!p.fits() || vok_serv_get_max_threads() == 1) return false;
    const Slice left{0, p.n / 2}, right{left.size, p.n - left.size};
    const bool left_first = p.upper() != p.stored();
    const Slice first = left_first ? left : right, second = left_first ? right : left;
    const auto solve = [&](Slice s) {
        const TriangleOnVector<T> half{p.uplo, p.trans,   p.diag, s.size, p.at(s.first, s.first),
                                       p.lda,  p.part(s), p.incx};
        if (triangle_bytes<T>(s.size) < trsv_halved_from || !solve_by_halves(half))
            core::trsv(p.uplo, p.trans, p.diag, s.size, half.a, p.lda, half.x, p.incx);
    };
    solve(first);
    const Slice rows = p.upper() ? left : right, columns = p.upper() ? right : left;
    gemv(p.trans, rows.size, columns.size, T(-1), p.at(rows.first, columns.first), p.lda, p.part(first), p.incx, T(1),
         p.part(second), p.incx);
    solve(second);
    return true;
}

template <class T> void trsv(char uplo, char trans, char diag, i64 n, const T* a, i64 lda, T* x, i64 incx)
{
    if (triangle_bytes<T>(n) < trsv_shared_from || is_small_triangle<T>(n) ||
        !solve_by_halves<T>({uplo, trans, diag, n, a, lda, x, incx}))
        core::trsv(uplo, trans, diag, n, a, lda, x, incx);
}

}  // namespace vok::blas
