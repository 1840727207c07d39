/* The core's sequential BLAS kernels. The arguments are those of the standard BLAS, all by reference, with
 * integers of 64 bits. */
#ifndef VOK_CORE_BLAS_H
#define VOK_CORE_BLAS_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VOK_NAME(p, name) vok_blas_x##p##name
#define ROUTINE(letters, result, name, ...) \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__));
#define COMPLEX_RESULT(letters, type, name, ...) \
    void VOK_##letters(VOK_NAME, name)(type* result, VOK_LIST(REFERENCES, __VA_ARGS__));
#define OWN ROUTINE
#include <vok/rows/blas_rows.h>

/* The vector routines again, for callers whose integers have 32 bits. */

#define VOK_NAME(p, name) vok_blas_lp64_##p##name
#define ROUTINE(letters, result, name, ...) \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(NARROW_REFERENCES, __VA_ARGS__));
#define OWN ROUTINE
#include <vok/rows/blas_narrow_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/core_blas_overloads.h>

#include <vok/rows/macros_end.h>

#endif
