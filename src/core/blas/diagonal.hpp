// Matrices times diagonal matrices.
#pragma once

#include "common/scalar.hpp"

namespace vok::core {

// C := A diag(x) from the right, or diag(x) A. C may be A itself. Each product of complex parts is rounded by
// itself, so this is compiled in one place, without fused multiply-add, and calls nothing that is compiled elsewhere.
template <class T>
[[gnu::flatten, gnu::noinline]] void dgmm(bool right, i64 m, i64 n, const T* a, i64 lda, const T* x, i64 incx, T* c,
                                          i64 ldc)
{
    if (m < 1 || n < 1) return;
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

template <class T> using Dgmm = void(bool, i64, i64, const T*, i64, const T*, i64, T*, i64);
extern template Dgmm<float> dgmm;
extern template Dgmm<double> dgmm;
extern template Dgmm<vok_complex8> dgmm;
extern template Dgmm<vok_complex16> dgmm;

}  // namespace vok::core
