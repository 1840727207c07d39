/* The classic sparse BLAS, callable from C and C++: products, solves and sums of sparse matrices that the
 * caller holds in plain arrays. Every argument goes by reference:
 *
 *   void vok_spblas_vok_dcsrmv(const char* transa, const int64_t* m, const int64_t* k, const double* alpha,
 *                              const char* matdescra, const double* val, const int64_t* indx, ...);
 *
 * Names with lp64 take 32-bit integers. The routines are listed in spblas_csr.inc and its siblings.
 *
 * matdescra is four letters:
 *   [0]  G general, S symmetric, H Hermitian, A antisymmetric, T triangular, D diagonal
 *   [1]  L or U, the triangle that defines the matrix (all kinds but G and D)
 *   [2]  N when the diagonal is stored, U when it is all ones
 *   [3]  C when the arrays count from 0 and dense matrices are stored by rows, F when they count from 1
 *        and dense matrices are stored by columns */
#ifndef VOK_SPBLAS_H
#define VOK_SPBLAS_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>
#include <vok/rows/spblas_names.h>

#ifdef __cplusplus
extern "C" {
#endif

#define ROUTINE(result, name, ...) result VOK_P(VOK_SPBLAS, name)(VOK_LIST(REFERENCES, __VA_ARGS__));
#define BOTH_BASES(result, name, ...)                                             \
    result VOK_P(VOK_SPBLAS, name)(VOK_LIST(REFERENCES, __VA_ARGS__));            \
    result VOK_P(VOK_SPBLAS_ZERO_BASED, name)(VOK_LIST(REFERENCES, __VA_ARGS__));
#include <vok/rows/spblas_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
