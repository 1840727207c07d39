// Kernels that the BLAS behind the core doesn't have, or has with other rules.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_service.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>

#include "common/names.hpp"
#include "common/scalar.hpp"
#include "common/scratch.hpp"
#include "core/blas/extremes.hpp"

namespace vok::core::own {

// Products of floats are exact in double precision, and so must their sum be up to rounding.
inline double dsdot(i64 n, const float* x, i64 incx, const float* y, i64 incy)
{
    constexpr i64 lanes = 16;
    if (incx < 0) x += (1 - n) * incx;
    if (incy < 0) y += (1 - n) * incy;
    double sums[lanes] = {}, sum = 0;
    i64 i = 0;
    if (incx == 1 && incy == 1)
        for (; i + lanes <= n; i += lanes)
            for (i64 lane = 0; lane < lanes; ++lane) sums[lane] += double(x[i + lane]) * double(y[i + lane]);
    for (; i < n; ++i) sum += double(x[i * incx]) * double(y[i * incy]);
    for (const double lane : sums) sum += lane;
    return sum;
}

inline float sdsdot(i64 n, float sb, const float* x, i64 incx, const float* y, i64 incy)
{
    return float(sb + dsdot(n, x, incx, y, incy));
}

// The position of the first argument that gemm can't work with, or 0. Products that are made of others ask before:
// those might take the parts, and each would report what it refuses.
inline i64 wrong_gemm_argument(char transa, char transb, i64 m, i64 n, i64 k, i64 lda, i64 ldb, i64 ldc)
{
    const auto is_one_of = [](char letter, std::string_view letters) { return letters.find(letter) != letters.npos; };
    if (!is_one_of(transa, "NTCntc")) return 1;
    if (!is_one_of(transb, "NTCntc")) return 2;
    if (m < 0) return 3;
    if (n < 0) return 4;
    if (k < 0) return 5;
    if (lda < std::max<i64>(is_one_of(transa, "Nn") ? m : k, 1)) return 8;
    if (ldb < std::max<i64>(is_one_of(transb, "Nn") ? k : n, 1)) return 10;
    return ldc < std::max<i64>(m, 1) ? 13 : 0;
}

inline void refuse(const std::string& name, i64 position)
{
    vok_serv_xerbla(name.c_str(), &position, i32(name.size()));
}

// One triangle of a general product: halves the triangle until a small square is left, which is
// computed whole beside C.
template <class T>
void gemmt(char uplo, char transa, char transb, i64 n, i64 k, T alpha, const T* a, i64 lda, const T* b, i64 ldb, T beta,
           T* c, i64 ldc)
{
    // gemmt has a triangle's letter before all, and one size less.
    if (const i64 position = wrong_gemm_argument(transa, transb, n, n, k, lda, ldb, ldc))
        return refuse(blas::routine_name<T>("GEMMT"), position < 4 ? position + 1 : position);
    constexpr i64 small = 32;
    const bool upper = uplo == 'U' || uplo == 'u';
    const i64 row_step = transa == 'N' || transa == 'n' ? 1 : lda;
    const i64 column_step = transb == 'N' || transb == 'n' ? ldb : 1;
    if (n <= small) {
        Scratch<T, small * small> square;
        core::gemm(transa, transb, n, n, k, alpha, a, lda, b, ldb, T(0), square.data(), small);
        for (i64 j = 0; j < n; ++j)
            for (i64 i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) {
                T& entry = c[i + j * ldc];
                entry = beta == T(0) ? square[i + j * small] : square[i + j * small] + beta * entry;
            }
        return;
    }
    const i64 half = n / 2, rest = n - half;
    gemmt(uplo, transa, transb, half, k, alpha, a, lda, b, ldb, beta, c, ldc);
    gemmt(uplo, transa, transb, rest, k, alpha, a + half * row_step, lda, b + half * column_step, ldb, beta,
          c + half + half * ldc, ldc);
    if (upper)
        core::gemm(transa, transb, half, rest, k, alpha, a, lda, b + half * column_step, ldb, beta, c + half * ldc,
                   ldc);
    else
        core::gemm(transa, transb, rest, half, k, alpha, a + half * row_step, lda, b, ldb, beta, c + half, ldc);
}

// The same product as trmm.
template <class T>
void ptrmm(char side, char uplo, char transa, char diag, i64 m, i64 n, T alpha, const T* a, i64 lda, T* b, i64 ldb)
{
    core::trmm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

// Real times complex: A becomes complex a tile at a time.
template <class R>
void gemm(char transa, char transb, i64 m, i64 n, i64 k, std::complex<R> alpha, const R* a, i64 lda,
          const std::complex<R>* b, i64 ldb, std::complex<R> beta, std::complex<R>* c, i64 ldc)
{
    using T = std::complex<R>;
    if (const i64 position = wrong_gemm_argument(transa, transb, m, n, k, lda, ldb, ldc))
        return refuse(blas::routine_name<R>(blas::routine_name<T>("GEMM").c_str()), position);
    constexpr i64 edge = 64;
    const bool stored = transa == 'N' || transa == 'n';
    const i64 row_step = stored ? 1 : lda, column_step = stored ? lda : 1;
    const i64 b_step = transb == 'N' || transb == 'n' ? 1 : ldb;
    Scratch<T, edge * edge> tile;
    for (i64 top = 0; top < m; top += edge) {
        const i64 rows = std::min(edge, m - top);
        for (i64 first = 0; first < std::max<i64>(k, 1); first += edge) {
            const i64 depth = std::min(edge, k - first);
            for (i64 j = 0; j < depth; ++j)
                for (i64 i = 0; i < rows; ++i) tile[i + j * edge] = a[(top + i) * row_step + (first + j) * column_step];
            core::gemm('N', transb, rows, n, depth, alpha, tile.data(), edge, b + first * b_step, ldb,
                       first ? T(1) : beta, c + top, ldc);
        }
    }
}

}  // namespace vok::core::own
