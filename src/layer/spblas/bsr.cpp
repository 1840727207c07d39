// Matrices in compressed rows of square blocks (BSR). Sizes count blocks.
#include <vok/spblas.h>

#include <limits>

#include "layer/spblas/drivers.hpp"
#include "layer/spblas/letters.hpp"

namespace vok::spblas {

// Blocks are stored by rows when the indices count from 0, else by columns.
template <class T, class I>
Bsr<T, I> blocks(i64 m, i64 k, i64 lb, const T* val, const I* indx, const I* pntrb, const I* pntre, i64 base)
{
    return {m * lb, k * lb, lb, val, indx, pntrb, pntre, base, base != 0};
}

// Where other routines conjugate for every letter but N and T, these do it for C only.
constexpr void set_block_operation(Form& form, char transa)
{
    form.transpose = !blas::is(transa, 'N');
    form.conjugate = blas::is(transa, 'C');
}

// Products read their letters with other defaults than all the rest: a lower triangle with its diagonal stored,
// and a symmetric matrix.
constexpr Letters block_product_letters(char transa, const char* descr)
{
    using blas::is;
    Letters letters = product_letters(transa, descr);
    Form& form = letters.form;
    set_block_operation(form, transa);
    form.lower = !is(descr[1], 'U');
    form.unit = is(descr[2], 'U');
    if (!letters.is_listed) {
        form.kind = Kind::symmetric;
        form.lower = true;
        form.unit = false;
    }
    if (form.kind == Kind::hermitian && !is(transa, 'T')) form.conjugate = form.transpose;
    return letters;
}

// A solve takes everything but D as a triangle.
constexpr Letters block_solve_letters(char transa, const char* descr)
{
    Letters letters = solve_letters(transa, descr);
    set_block_operation(letters.form, transa);
    letters.form.kind = blas::is(descr[0], 'D') ? Kind::diagonal : Kind::triangular;
    return letters;
}

// These routines have no way to report that there was no memory to factor a block, so the result is NaN then.
template <class T, class I>
void solve_or_spoil(const Bsr<T, I>& a, const Form& form, bool by_rows, i64 n, T alpha, const T* b, i64 ldb, T* c,
                    i64 ldc)
{
    if (solve(a, form, by_rows, n, alpha, b, ldb, c, ldc)) return;
    for (i64 line = 0; line < (by_rows ? a.rows : n); ++line)
        std::fill_n(c + line * ldc, by_rows ? n : a.rows, T(std::numeric_limits<float>::quiet_NaN()));
}

template <class T, class I>
void bsrmv(char transa, i64 m, i64 k, i64 lb, T alpha, const char* matdescra, const T* val, const I* indx,
           const I* pntrb, const I* pntre, const T* x, T beta, T* y)
{
    if (m == 0 || k == 0) return;
    const Letters letters = block_product_letters(transa, matdescra);
    multiply(blocks(m, k, lb, val, indx, pntrb, pntre, !letters.zero_based), letters.form, alpha, x, beta, y);
}

template <class T, class I>
void bsrmm(char transa, i64 m, i64 n, i64 k, i64 lb, T alpha, const char* matdescra, const T* val, const I* indx,
           const I* pntrb, const I* pntre, const T* b, i64 ldb, T beta, T* c, i64 ldc)
{
    if (m == 0 || k == 0 || n == 0 || lb == 0) return;
    const Letters letters = block_product_letters(transa, matdescra);
    multiply(blocks(m, k, lb, val, indx, pntrb, pntre, !letters.zero_based), letters.form, letters.zero_based, n, alpha,
             b, ldb, beta, c, ldc);
}

template <class T, class I>
void bsrsv(char transa, i64 m, i64 lb, T alpha, const char* matdescra, const T* val, const I* indx, const I* pntrb,
           const I* pntre, const T* x, T* y)
{
    if (m == 0 || lb == 0) return;
    // Zeros whatever the matrix and x hold.
    if (alpha == T(0)) return scale(m * lb, 1, alpha, ByColumns<T>{y, 0});
    const Letters letters = block_solve_letters(transa, matdescra);
    solve_or_spoil(blocks(m, m, lb, val, indx, pntrb, pntre, !letters.zero_based), letters.form, false, 1, alpha, x, 0,
                   y, 0);
}

template <class T, class I>
void bsrsm(char transa, i64 m, i64 n, i64 lb, T alpha, const char* matdescra, const T* val, const I* indx,
           const I* pntrb, const I* pntre, const T* b, i64 ldb, T* c, i64 ldc)
{
    if (m == 0 || n == 0 || lb == 0) return;
    const Letters letters = block_solve_letters(transa, matdescra);
    solve_or_spoil(blocks(m, m, lb, val, indx, pntrb, pntre, !letters.zero_based), letters.form, letters.zero_based, n,
                   alpha, b, ldb, c, ldc);
}

template <class T, class I>
void bsrgemv(i64 base, char transa, i64 m, i64 lb, const T* a, const I* ia, const I* ja, const T* x, T* y)
{
    Form form;
    set_block_operation(form, transa);
    multiply(blocks(m, m, lb, a, ja, ia, ia + 1, base), form, T(1), x, T(0), y);
}

template <class T, class I>
void bsrsymv(i64 base, char uplo, i64 m, i64 lb, const T* a, const I* ia, const I* ja, const T* x, T* y)
{
    const Form form{.kind = Kind::symmetric, .lower = !blas::is(uplo, 'U')};
    multiply(blocks(m, m, lb, a, ja, ia, ia + 1, base), form, T(1), x, T(0), y);
}

template <class T, class I>
void bsrtrsv(i64 base, char uplo, char transa, char diag, i64 m, i64 lb, const T* a, const I* ia, const I* ja,
             const T* x, T* y)
{
    Form form = triangular(uplo, transa, diag);
    set_block_operation(form, transa);
    solve(blocks(m, m, lb, a, ja, ia, ia + 1, base), form, T(1), x, y);
}

}  // namespace vok::spblas

extern "C" {

#define VOK_FILE <vok/rows/spblas_bsr.inc>
#include "layer/spblas/export_rows.h"

}  // extern "C"
