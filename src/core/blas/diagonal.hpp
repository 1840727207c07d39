// Matrices times diagonal matrices.
#pragma once

#include "common/scalar.hpp"

namespace vok::core {

// C := A diag(x) from the right, or diag(x) A. C may be A itself. The caller must be compiled without fused
// multiply-add: each product of complex parts is rounded by itself.
template <class T> void dgmm(bool right, i64 m, i64 n, const T* a, i64 lda, const T* x, i64 incx, T* c, i64 ldc)
{
    const i64 length = right ? n : m;
    if (incx < 0) x += (1 - length) * incx;
    for (i64 j = 0; j < n; ++j)
        if (right) {
            const T factor = x[j * incx];
            for (i64 i = 0; i < m; ++i) c[i + j * ldc] = product(a[i + j * lda], factor);
        } else {
            for (i64 i = 0; i < m; ++i) c[i + j * ldc] = product(a[i + j * lda], x[i * incx]);
        }
}

}  // namespace vok::core
