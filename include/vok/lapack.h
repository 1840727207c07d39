/* The threaded LAPACK, callable from C and C++. Every argument goes by reference, integers have 64
 * bits, matrices are stored by columns:
 *
 *   void vok_lapack_dgetrf(const int64_t* m, const int64_t* n, double* a, const int64_t* lda, ...);
 *
 * The routines are the rows marked EXPORTED or LAYER in lapack_factor.inc to lapack_eigen_cz.inc. */
#ifndef VOK_LAPACK_H
#define VOK_LAPACK_H

#include <vok/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VOK_NAME(p, name) vok_lapack_##p##name
#define LAYER_ROW(letters, result, name, overload, ...) \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__));
#include <vok/lapack_rows.h>

#ifdef __cplusplus
}
#endif

#endif
