// The inverse of a triangle.
#pragma once

#include <vok/core_lapack.h>
#include <vok/service.h>

#include "common/letters.hpp"
#include "layer/blas/threaded.hpp"
#include "layer/lapack/entries.hpp"

namespace vok::lapack {

// The kernel inverts blocks up to this order.
constexpr i64 trtri_block = 128;

// For halves of the order,
//
//   [ L          ]^-1   [ L^-1                ]
//   [ C    M     ]    = [ -M^-1 C L^-1   M^-1 ]
//
// and an upper triangle is the same with L and M exchanged. C is multiplied by M^-1, but solved for with L: a product
// with both inverses would lose more digits.
template <class T> void invert_triangle(char uplo, char diag, i64 n, T* a, i64 lda)
{
    if (n <= trtri_block) {
        i64 info;
        return core::trtri(uplo, diag, n, a, lda, &info);
    }
    const bool lower = blas::is(uplo, 'L');
    const i64 half = (n / 2 + 7) / 8 * 8, m = lower ? n - half : half, l = n - m;
    T *const last = a + half * (lda + 1), *const corner = lower ? a + half : a + half * lda;
    T *const to_multiply = lower ? last : a, *const to_solve = lower ? a : last;
    invert_triangle(uplo, diag, m, to_multiply, lda);
    threaded::trmm('L', uplo, 'N', diag, m, l, T(-1), to_multiply, lda, corner, lda);
    threaded::trsm('R', uplo, 'N', diag, m, l, T(1), to_solve, lda, corner, lda);
    invert_triangle(uplo, diag, l, to_solve, lda);
}

// The inverse of a triangle; info names the first zero on its diagonal.
template <class T> void trtri(char uplo, char diag, i64 n, T* a, i64 lda, i64* info)
{
    if (!arguments_good<T>(
            "TRTRI", info,
            {{!one_of(uplo, "UL"), 1}, {!one_of(diag, "NU"), 2}, {n < 0, 3}, {lda < std::max<i64>(1, n), 5}}))
        return;
    if (blas::is(diag, 'N'))
        for (i64 i = 0; i < n; ++i)
            if (a[i + i * lda] == T(0)) {
                *info = i + 1;
                return;
            }
    if (n > 0) invert_triangle(uplo, diag, n, a, lda);
}

}  // namespace vok::lapack
