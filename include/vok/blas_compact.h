/* Products and solves of many small matrices of one shape, in the compact format.
 *
 * The matrices are stored in groups of as many as fit a vector register: each entry of a group holds the
 * values of all its matrices side by side (for complex types the real parts, then the imaginary parts), and
 * the entries lie like those of one matrix. VOK_COMPACT_256_BITS suits all processors that the library runs on.
 * `nm` is the number of matrices; the arrays have room for whole groups. Floating-point errors don't trap in these
 * routines, as matrices that are singular or in no use are computed beside the others. */
#ifndef VOK_BLAS_COMPACT_H
#define VOK_BLAS_COMPACT_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

/* Formats: the size of the registers. */
enum { VOK_COMPACT_128_BITS = 181, VOK_COMPACT_256_BITS = 182, VOK_COMPACT_512_BITS = 183 };

/* Layouts: the matrices are stored by rows or by columns. */
enum { VOK_COMPACT_ROW_MAJOR = 101, VOK_COMPACT_COLUMN_MAJOR = 102 };

/* Operations: transa and transb. */
enum { VOK_COMPACT_NON_TRANSPOSE = 111, VOK_COMPACT_TRANSPOSE = 112, VOK_COMPACT_CONJUGATE_TRANSPOSE = 113 };

/* Triangles, their diagonals, and the side on which they stand: uplo, diag and side. */
enum { VOK_COMPACT_UPPER = 121, VOK_COMPACT_LOWER = 122 };
enum { VOK_COMPACT_NON_UNIT = 131, VOK_COMPACT_UNIT = 132 };
enum { VOK_COMPACT_LEFT = 141, VOK_COMPACT_RIGHT = 142 };

#ifdef __cplusplus
extern "C" {
#endif

/* Always VOK_COMPACT_256_BITS, also where the processor has wider registers. */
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
