/* The core's sequential LAPACK kernels. The arguments are those of standard LAPACK, all by reference, with
 * integers of 64 bits and matrices by columns. Names have an x before the letter of the type: vok_lapack_xdgetrs. */
#ifndef VOK_CORE_LAPACK_H
#define VOK_CORE_LAPACK_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VOK_NAME(p, name) vok_lapack_x##p##name
#define CORE_ROW(letters, result, name, overload, ...) \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__));
#include <vok/rows/lapack_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/core_lapack_overloads.h>

#include <vok/rows/macros_end.h>

#endif
