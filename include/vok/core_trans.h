/* The core's sequential transposition: scaled copies and sums of matrices, each optionally transposed.
 * Every argument goes by value.
 *
 * ordering   'C' when the matrices are stored by columns, 'R' by rows
 * trans      'N' as it is, 'T' transposed, 'C' transposed and conjugated, 'R' only conjugated
 *
 * rows and cols are those of the source in copies, and those of C in sums. A factor of 0 leaves its
 * matrix unread. In place, or with C = A or C = B in a sum, the result replaces the operand; other
 * overlaps aren't supported. */
#ifndef VOK_CORE_TRANS_H
#define VOK_CORE_TRANS_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VOK_FILE <vok/rows/trans.inc>
#define VOK_NAME(p, name) vok_trans_vok_##p##name
#define ROUTINE(letters, result, name, ...) result VOK_##letters(VOK_NAME, name)(VOK_LIST(VALUES, __VA_ARGS__));
#include <vok/rows/each_sdcz.h>
#undef ROUTINE

#ifdef __cplusplus
}
#endif

#include <vok/rows/core_trans_overloads.h>

#undef VOK_NAME
#undef VOK_FILE

#include <vok/rows/macros_end.h>

#endif
