/* The classic sparse BLAS, callable from C and C++: products, solves and sums of sparse matrices that the
 * caller holds in plain arrays. Every argument goes by reference. Names with lp64 take 32-bit integers. Routines
 * without matdescra count from 1, or from 0 when their name has cspblas. op(A) is A, its transpose or its conjugate
 * transpose, as transa is N, T or C.
 *
 * matdescra is four letters:
 *   [0]  G general, S symmetric, H Hermitian, A antisymmetric, T triangular, D diagonal
 *   [1]  L or U, the triangle that defines the matrix (all kinds but G and D)
 *   [2]  N when the diagonal is stored, U when it is all ones
 *   [3]  C when the arrays count from 0 and dense matrices are stored by rows, F when they count from 1
 *        and dense matrices are stored by columns
 * Matrices of all kinds but G are square: m and k are equal. An empty matrix in blocks (BSR) leaves the result as it
 * is, whatever beta says. */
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
