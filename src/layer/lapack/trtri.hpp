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
// and an upper triangle is the same with its corners exchanged. M^-1 is multiplied by and L solved with: two products
// with inverses would lose more digits.
template <class T> void invert_triangle(char uplo, char diag, i64 n, T* a, i64 lda)
{
    if (n <= trtri_block) {
        i64 info;
        return core::trtri(uplo, diag, n, a, lda, &info);
    }
    const i64 half = (n / 2 + 7) / 8 * 8, rest = n - half;
    T* const last = a + half * (lda + 1);
    if (blas::is(uplo, 'L')) {
        T* const corner = a + half;
        invert_triangle(uplo, diag, rest, last, lda);
        threaded::trmm('L', uplo, 'N', diag, rest, half, T(-1), last, lda, corner, lda);
        threaded::trsm('R', uplo, 'N', diag, rest, half, T(1), a, lda, corner, lda);
        invert_triangle(uplo, diag, half, a, lda);
    } else {
        T* const corner = a + half * lda;
        invert_triangle(uplo, diag, half, a, lda);
        threaded::trmm('L', uplo, 'N', diag, half, rest, T(-1), a, lda, corner, lda);
        threaded::trsm('R', uplo, 'N', diag, half, rest, T(1), last, lda, corner, lda);
        invert_triangle(uplo, diag, rest, last, lda);
    }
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
