/* Products and solves of many small matrices of one shape, in the compact format.
 *
 * The matrices are stored in groups of as many as fit a vector register: each entry of a group holds the
 * values of all its matrices side by side (for complex types the real parts, then the imaginary parts), and
 * the entries lie like those of one matrix. vok_blas_get_format_compact() tells the best format code for this
 * processor: 181, 182 or 183 for registers of 128, 256 or 512 bits. `nm` is the number of matrices; the
 * arrays have room for whole groups.
 *
 * Option codes: layout 101 by rows, 102 by columns; transposition 111 none, 112 transposed, 113 conjugate
 * transposed; 121 upper, 122 lower; 131 stored, 132 unit diagonal; 141 left, 142 right. */
#ifndef VOK_BLAS_COMPACT_H
#define VOK_BLAS_COMPACT_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

/* The best format code for this processor. */
int32_t vok_blas_get_format_compact(void);

#define COMPACT(name, ...) void P(name)(VOK_LIST(VALUES, __VA_ARGS__));
#define VOK_FILE <vok/rows/blas_compact.inc>

/* Real scalars are passed by value, complex ones by reference. */

#define VOK_NAME(p, name) vok_blas_##p##name
#define VOK_SCALAR T
#include <vok/rows/each_sd.h>
#undef VOK_SCALAR
#define VOK_SCALAR const T*
#include <vok/rows/each_cz.h>
#undef VOK_SCALAR
#undef VOK_NAME

/* The core's kernels take whole groups only, and every scalar by value. */

#define VOK_NAME(p, name) vok_blas_x##p##name
#define VOK_SCALAR T
#include <vok/rows/each_sdcz.h>
#undef VOK_SCALAR
#undef VOK_NAME
#undef VOK_FILE
#undef COMPACT

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
