// Matrices stored by diagonals (DIA). Dense matrices are always stored by columns.
#include <vok/spblas.h>

#include "core/sparse/diagonals.hpp"
#include "layer/spblas/drivers.hpp"
#include "layer/spblas/letters.hpp"

namespace vok::spblas {

using core::sparse::Dia;

template <class T, class I>
void diamm(char transa, i64 m, i64 n, i64 k, T alpha, const char* matdescra, const T* val, i64 lval, const I* idiag,
           i64 ndiag, const T* b, i64 ldb, T beta, T* c, i64 ldc)
{
    const Letters letters = product_letters(transa, matdescra);
    // A kind that isn't listed leaves only C = beta C. C has as many rows as op(A): with m = 3 and
    // k = 5, that is 3 for transa N and 5 for every other letter.
    if (!letters.is_listed) return scale(letters.form.transpose ? k : m, n, beta, ByColumns<T>{c, ldc});
    multiply_diagonals(Dia<T, I>{m, k, val, lval, idiag, ndiag}, letters.form, alpha, {b, ldb}, beta, {c, ldc}, n);
}

template <class T, class I>
void diamv(char transa, i64 m, i64 k, T alpha, const char* matdescra, const T* val, i64 lval, const I* idiag, i64 ndiag,
           const T* x, T beta, T* y)
{
    // One column never needs the step to a next one, so 0 does for both leading dimensions.
    diamm(transa, m, 1, k, alpha, matdescra, val, lval, idiag, ndiag, x, 0, beta, y, 0);
}

template <class T, class I>
void diasm(char transa, i64 m, i64 n, T alpha, const char* matdescra, const T* val, i64 lval, const I* idiag, i64 ndiag,
           const T* b, i64 ldb, T* c, i64 ldc)
{
    // Every kind but T comes back as diagonal, G and S included, so only T reaches the
    // substitution below.
    const Form form = solve_letters(transa, matdescra).form;
    const Dia<T, I> a{m, m, val, lval, idiag, ndiag};
    if (form.kind == Kind::diagonal) return divide_by_diagonal(a, form, alpha, {b, ldb}, {c, ldc}, n);
    // Fills C with alpha B, then solves in place there. The result can be dropped: only block
    // storage makes it false.
    solve_dense(a, form, n, alpha, ByColumns<const T>{b, ldb}, ByColumns<T>{c, ldc});
}

template <class T, class I>
void diasv(char transa, i64 m, T alpha, const char* matdescra, const T* val, i64 lval, const I* idiag, i64 ndiag,
           const T* x, T* y)
{
    diasm(transa, m, 1, alpha, matdescra, val, lval, idiag, ndiag, x, 0, y, 0);
}

template <class T, class I>
void diagemv(char transa, i64 m, const T* val, i64 lval, const I* idiag, i64 ndiag, const T* x, T* y)
{
    multiply_diagonals(Dia<T, I>{m, m, val, lval, idiag, ndiag}, general(transa), T(1), {x, 0}, T(0), {y, 0}, 1);
}

template <class T, class I>
void diasymv(char uplo, i64 m, const T* val, i64 lval, const I* idiag, i64 ndiag, const T* x, T* y)
{
    // Every uplo but L means the upper triangle, and complex entries are mirrored without
    // conjugation.
    multiply_diagonals(Dia<T, I>{m, m, val, lval, idiag, ndiag}, symmetric(uplo), T(1), {x, 0}, T(0), {y, 0}, 1);
}

template <class T, class I>
void diatrsv(char uplo, char transa, char diag, i64 m, const T* val, i64 lval, const I* idiag, i64 ndiag, const T* x,
             T* y)
{
    const Form form = triangular(uplo, transa, diag);
    // With alpha 1, y starts as a copy of x and is then overwritten by the solution.
    solve_dense(Dia<T, I>{m, m, val, lval, idiag, ndiag}, form, 1, T(1), ByColumns<const T>{x, 0}, ByColumns<T>{y, 0});
}

}  // namespace vok::spblas

extern "C" {

// The exported functions call the drivers by name, so this has to come after the templates. The
// header undefines VOK_FILE again.
#define VOK_FILE <vok/rows/spblas_dia.inc>
#include "layer/spblas/export_rows.h"

}  // extern "C"
