// Products of matrices so small that the BLAS behind the core would take longer to set out than to multiply.
#pragma once

#include "common/letters.hpp"
#include "common/scalar.hpp"
#include "core/blas/small_matrix.hpp"

namespace vok::core::small {

template <class T> constexpr i64 gemm_limit = is_complex<T> ? 5 : 8;

// C := alpha op(A) op(B) + beta C, with no size above `gemm_limit`.
template <class T>
void gemm(char transa, char transb, i64 m, i64 n, i64 k, T alpha, const T* a, i64 lda, const T* b, i64 ldb, T beta,
          T* c, i64 ldc)
{
    if (m < 1 || n < 1) return;
    const auto load = [](Matrix<T, gemm_limit<T>>& matrix, char trans, i64 rows, i64 columns, const T* from, i64 ld) {
        if (blas::as_stored(trans))
            matrix.load(rows, columns, from, ld);
        else
            matrix.load_transposed(blas::is(trans, 'C'), rows, columns, from, ld);
    };
    Matrix<T, gemm_limit<T>> left, right, result;
    load(left, transa, m, k, a, lda);
    load(right, transb, k, n, b, ldb);
    for (i64 j = 0; j < n; ++j) {
        for (i64 l = 0; l < k; ++l) right(l, j) = product(-alpha, right(l, j));
        for (i64 i = 0; i < m; ++i) result(i, j) = beta == T(0) ? T(0) : product(beta, c[i + j * ldc]);
        result.clear_end(m, j);
    }
    subtract_product(m, n, k, left.data(), right.data(), result.data());
    result.store(m, n, c, ldc);
}

}  // namespace vok::core::small
