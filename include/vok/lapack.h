/* The threaded LAPACK, callable from C and C++. Every argument goes by reference, integers have 64 bits, matrices are
 * stored by columns, and letters and arguments mean what they do in standard LAPACK. All memory is the caller's. More
 * steps are in core_lapack.h, with an x before the type's letter: after vok_lapack_dgetrf comes vok_lapack_xdgetrs.
 * They run on one thread. For many right-hand sides, vok_lapack_dlaswp and vok_blas_dtrsm, with L and then with U,
 * are faster.
 *
 * Some well-known drivers are missing. In their place call
 *
 *   gesv     getrf, xgetrs
 *   syev     sytrd, laed0 and ormqr, or hetrd, laed0 and unmqr; for the eigenvalues alone sytrd and xsterf
 *   geev     xgees, and xtrevc with B and the vectors of xgees in vr; for complex types gghrd and hgeqz with the unit
 *            matrix for b, which give the eigenvalues alpha / beta alone
 *   gesdd    xgesvd
 *
 * examples/eigenvectors.cpp shows the way of syev. It is the same for complex types, but there laed0 has no icompq, and
 * rwork has 2 n (n + 2) numbers. From the upper triangle, take ormql for ormqr, with a from its second column on and c
 * from its first row on: it still gets n - 1 rows.
 *
 * Before geev, balance the matrix, or entries in mixed units leave eigenvalues that are wrong from the third digit on,
 * or from the first: take D^-1 A D, with powers of 2 in the diagonal matrix D that make each row about as large as its
 * column. The eigenvectors of A are D times those that you get.
 *
 * These run on one thread, like those in core_lapack.h: gbtrf, gbtrs, getrfnpi, gghrd, gttrs, hetrs, hgeqz, hptrs,
 * labrd, lacpy, laed2, laed3, lahef, lange, lanhe, lansy, laset, lasyf, orglq, orgql, orgrq, pbtrs, pptrs, pttrs,
 * sbrdbm, sptrd, sptrs, sytrs, tbtrs and tptrs, and their complex forms. */
#ifndef VOK_LAPACK_H
#define VOK_LAPACK_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VOK_NAME(p, name) vok_lapack_##p##name
#define LAYER_ROW(letters, result, name, overload, ...) \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__));
#include <vok/rows/lapack_rows.h>

/* Factorizations of many small matrices in the compact format. These take their scalars by value. <vok/blas_compact.h>
 * has the codes for layout, uplo and format, and the routines that pack the matrices. info is 0, or the first position
 * at which any of the matrices had a zero pivot or a bad minor. */
#define VOK_FILE <vok/rows/lapack_compact.inc>
#define VOK_NAME(p, name) vok_lapack_##p##name
#define ROUTINE(name, ...) void P(name)(VOK_LIST(VALUES, __VA_ARGS__));
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#undef VOK_NAME
#undef ROUTINE

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
