// Matrices as single entries (COO).
#include <vok/spblas.h>

#include "layer/spblas/drivers.hpp"
#include "layer/spblas/letters.hpp"

namespace vok::spblas {

template <class T, class I>
void coomv(char transa, i64 m, i64 k, T alpha, const char* matdescra, const T* val, const I* rowind, const I* colind,
           i64 nnz, const T* x, T beta, T* y)
{
    const Letters letters = product_letters(transa, matdescra);
    if (!letters.is_listed) return scale(letters.form.transpose ? k : m, 1, beta, ByColumns<T>{y, 0});
    multiply(Coo<T, I>{m, k, val, rowind, colind, nnz, !letters.zero_based}, letters.form, alpha, x, beta, y);
}

template <class T, class I>
void coomm(char transa, i64 m, i64 n, i64 k, T alpha, const char* matdescra, const T* val, const I* rowind,
           const I* colind, i64 nnz, const T* b, i64 ldb, T beta, T* c, i64 ldc)
{
    const Letters letters = product_letters(transa, matdescra);
    if (!letters.is_listed) return;
    multiply(Coo<T, I>{m, k, val, rowind, colind, nnz, !letters.zero_based}, letters.form, letters.zero_based, n, alpha,
             b, ldb, beta, c, ldc);
}

template <class T, class I>
void coosv(char transa, i64 m, T alpha, const char* matdescra, const T* val, const I* rowind, const I* colind, i64 nnz,
           const T* x, T* y)
{
    const Letters letters = solve_letters(transa, matdescra);
    solve(Coo<T, I>{m, m, val, rowind, colind, nnz, !letters.zero_based}, letters.form, alpha, x, y);
}

template <class T, class I>
void coosm(char transa, i64 m, i64 n, T alpha, const char* matdescra, const T* val, const I* rowind, const I* colind,
           i64 nnz, const T* b, i64 ldb, T* c, i64 ldc)
{
    const Letters letters = solve_letters(transa, matdescra);
    solve(Coo<T, I>{m, m, val, rowind, colind, nnz, !letters.zero_based}, letters.form, letters.zero_based, n, alpha, b,
          ldb, c, ldc);
}

template <class T, class I>
void coogemv(i64 base, char transa, i64 m, const T* val, const I* rowind, const I* colind, i64 nnz, const T* x, T* y)
{
    multiply(Coo<T, I>{m, m, val, rowind, colind, nnz, base}, general(transa), T(1), x, T(0), y);
}

template <class T, class I>
void coosymv(i64 base, char uplo, i64 m, const T* val, const I* rowind, const I* colind, i64 nnz, const T* x, T* y)
{
    multiply(Coo<T, I>{m, m, val, rowind, colind, nnz, base}, symmetric(uplo), T(1), x, T(0), y);
}

template <class T, class I>
void cootrsv(i64 base, char uplo, char transa, char diag, i64 m, const T* val, const I* rowind, const I* colind,
             i64 nnz, const T* x, T* y)
{
    solve(Coo<T, I>{m, m, val, rowind, colind, nnz, base}, triangular(uplo, transa, diag), T(1), x, y);
}

}  // namespace vok::spblas

extern "C" {

#define VOK_FILE <vok/rows/spblas_coo.inc>
#include "layer/spblas/export_rows.h"

}  // extern "C"
