// LU without row interchanges, for matrices of any size.
#pragma once

#include <vok/core_blas.h>

#include "core/lapack/small_factor.hpp"

namespace vok::core {

// Returns the position of the first zero pivot, or 0.
template <class T> i64 getrfnp(i64 m, i64 n, T* a, i64 lda)
{
    i64 zero = 0;
    for (i64 first = 0; first < std::min(m, n); first += small::limit) {
        // The last block shrinks to what is left of the shorter side, so below and right never go
        // negative.
        const i64 width = std::min({small::limit, m - first, n - first});
        const i64 below = m - first - width, right = n - first - width;
        T* const block = a + first + first * lda;
        T *const column = block + width, *const row = block + width * lda;
        const i64 found = small::getrf(width, width, block, lda, nullptr);
        // found counts from 1 within the block: first = 32 and found = 3 give 35. Later zeros
        // don't replace it, and elimination goes on.
        if (!zero && found) zero = first + found;
        // Both solves need the block already factored: this one divides by its U, the next by its
        // unit L.
        if (below > 0) core::trsm('R', 'U', 'N', 'N', below, width, T(1), block, lda, column, lda);
        if (right > 0) core::trsm('L', 'L', 'N', 'U', width, right, T(1), block, lda, row, lda);
        if (below > 0 && right > 0)
            core::gemm('N', 'N', below, right, width, T(-1), column, lda, row, lda, T(1), column + width * lda, lda);
    }
    return zero;
}

}  // namespace vok::core
