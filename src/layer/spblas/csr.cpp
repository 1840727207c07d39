// Matrices in compressed rows (CSR) and, as the rows of their transposes, in compressed columns (CSC).
#include <vok/spblas.h>

#include "layer/spblas/csr_products.hpp"
#include "layer/spblas/drivers.hpp"
#include "layer/spblas/letters.hpp"

namespace vok::spblas {

using core::sparse::through_transpose;

// C = alpha op(A) B + beta C. Only a general matrix may have another number of columns than rows.
template <class T, class I>
void multiply_dense(Letters letters, i64 rows, i64 n, i64 columns, T alpha, const T* val, const I* indx, const I* pntrb,
                    const I* pntre, const T* b, i64 ldb, T beta, T* c, i64 ldc)
{
    if (!letters.is_listed) return;
    const Form form = core::sparse::simplified(letters.form, alpha);
    if (form.kind == Kind::diagonal) {
        const Csr<T, I> a{rows, rows, val, indx, pntrb, pntre, !letters.zero_based};
        return multiply(a, form, letters.zero_based, n, alpha, b, ldb, beta, c, ldc);
    }
    const I m = I(rows), k = I(form.kind == Kind::general ? columns : rows), width = I(n), from = I(ldb), to = I(ldc);
    const CsrCode code{.form = form, .one_based = !letters.zero_based, .by_rows = letters.zero_based};
    csr_product<T, I>(code)(&m, &width, &k, &alpha, val, indx, pntrb, pntre, b, &from, c, &to, &beta);
}

template <class T, class I>
void multiply_vector(Letters letters, i64 rows, i64 columns, T alpha, const T* val, const I* indx, const I* pntrb,
                     const I* pntre, const T* x, T beta, T* y)
{
    if (!letters.is_listed) return;
    const i64 width = letters.form.kind == Kind::general ? columns : rows;
    multiply(Csr<T, I>{rows, width, val, indx, pntrb, pntre, !letters.zero_based}, letters.form, alpha, x, beta, y);
}

constexpr Letters through_transpose(Letters letters)
{
    letters.form = through_transpose(letters.form);
    return letters;
}

template <class T, class I>
void csrmv(char transa, i64 m, i64 k, T alpha, const char* matdescra, const T* val, const I* indx, const I* pntrb,
           const I* pntre, const T* x, T beta, T* y)
{
    multiply_vector(product_letters(transa, matdescra), m, k, alpha, val, indx, pntrb, pntre, x, beta, y);
}

template <class T, class I>
void cscmv(char transa, i64 m, i64 k, T alpha, const char* matdescra, const T* val, const I* indx, const I* pntrb,
           const I* pntre, const T* x, T beta, T* y)
{
    const Letters letters = through_transpose(product_letters(transa, matdescra));
    multiply_vector(letters, k, m, alpha, val, indx, pntrb, pntre, x, beta, y);
}

template <class T, class I>
void csrmm(char transa, i64 m, i64 n, i64 k, T alpha, const char* matdescra, const T* val, const I* indx,
           const I* pntrb, const I* pntre, const T* b, i64 ldb, T beta, T* c, i64 ldc)
{
    const Letters letters = product_letters(transa, matdescra);
    multiply_dense(letters, m, n, k, alpha, val, indx, pntrb, pntre, b, ldb, beta, c, ldc);
}

template <class T, class I>
void cscmm(char transa, i64 m, i64 n, i64 k, T alpha, const char* matdescra, const T* val, const I* indx,
           const I* pntrb, const I* pntre, const T* b, i64 ldb, T beta, T* c, i64 ldc)
{
    const Letters letters = through_transpose(product_letters(transa, matdescra));
    multiply_dense(letters, k, n, m, alpha, val, indx, pntrb, pntre, b, ldb, beta, c, ldc);
}

template <class T, class I>
void csrsv(char transa, i64 m, T alpha, const char* matdescra, const T* val, const I* indx, const I* pntrb,
           const I* pntre, const T* x, T* y)
{
    const Letters letters = solve_letters(transa, matdescra);
    solve(Csr<T, I>{m, m, val, indx, pntrb, pntre, !letters.zero_based}, letters.form, alpha, x, y);
}

template <class T, class I>
void cscsv(char transa, i64 m, T alpha, const char* matdescra, const T* val, const I* indx, const I* pntrb,
           const I* pntre, const T* x, T* y)
{
    const Letters letters = through_transpose(solve_letters(transa, matdescra));
    solve(Csr<T, I>{m, m, val, indx, pntrb, pntre, !letters.zero_based}, letters.form, alpha, x, y);
}

template <class T, class I>
void csrsm(char transa, i64 m, i64 n, T alpha, const char* matdescra, const T* val, const I* indx, const I* pntrb,
           const I* pntre, const T* b, i64 ldb, T* c, i64 ldc)
{
    const Letters letters = solve_letters(transa, matdescra);
    solve(Csr<T, I>{m, m, val, indx, pntrb, pntre, !letters.zero_based}, letters.form, letters.zero_based, n, alpha, b,
          ldb, c, ldc);
}

template <class T, class I>
void cscsm(char transa, i64 m, i64 n, T alpha, const char* matdescra, const T* val, const I* indx, const I* pntrb,
           const I* pntre, const T* b, i64 ldb, T* c, i64 ldc)
{
    const Letters letters = through_transpose(solve_letters(transa, matdescra));
    solve(Csr<T, I>{m, m, val, indx, pntrb, pntre, !letters.zero_based}, letters.form, letters.zero_based, n, alpha, b,
          ldb, c, ldc);
}

template <class T, class I>
void csrgemv(i64 base, char transa, i64 m, const T* a, const I* ia, const I* ja, const T* x, T* y)
{
    multiply(Csr<T, I>{m, m, a, ja, ia, ia + 1, base}, general(transa), T(1), x, T(0), y);
}

template <class T, class I>
void csrsymv(i64 base, char uplo, i64 m, const T* a, const I* ia, const I* ja, const T* x, T* y)
{
    multiply(Csr<T, I>{m, m, a, ja, ia, ia + 1, base}, symmetric(uplo), T(1), x, T(0), y);
}

template <class T, class I>
void csrtrsv(i64 base, char uplo, char transa, char diag, i64 m, const T* a, const I* ia, const I* ja, const T* x, T* y)
{
    solve(Csr<T, I>{m, m, a, ja, ia, ia + 1, base}, triangular(uplo, transa, diag), T(1), x, y);
}

}  // namespace vok::spblas

extern "C" {

#define VOK_FILE <vok/rows/spblas_csr.inc>
#include "layer/spblas/export_rows.h"

}  // extern "C"
