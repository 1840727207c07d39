/* The core's sequential transposition: scaled copies and sums of matrices, each optionally transposed.
 * Every argument goes by value. In C++ each routine has an overload without the type's letter:
 *
 *   core::omatcopy('C', 'T', rows, cols, alpha, a, lda, b, ldb);    B = alpha * A^T
 *
 * ordering   'C' when the matrices are stored by columns, 'R' by rows
 * trans      'N' as it is, 'T' transposed, 'C' transposed and conjugated, 'R' only conjugated
 *
 * rows and cols are those of the source in copies, and those of C in sums. A factor of 0 leaves its
 * matrix unread. In place, or with C = A or C = B in a sum, the result replaces the operand; other
 * overlaps aren't supported.
 *
 *   imatcopy        AB = alpha * op(AB), which then has the leading dimension ldb
 *   omatcopy        B = alpha * op(A)
 *   omatcopy2_seq   the same with a distance between neighbours within a column (or row) as well
 *   omatadd         C = alpha * op(A) + beta * op(B)
 *   omatadd_seq     the same; it never asks the threading layer for help */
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

namespace vok::core {

#define ROUTINE(letters, result, name, ...)                                 \
    inline result name(VOK_LIST(VALUES, __VA_ARGS__))                       \
    {                                                                       \
        return VOK_##letters(VOK_NAME, name)(VOK_LIST(NAMES, __VA_ARGS__)); \
    }
#include <vok/rows/each_sdcz.h>
#undef ROUTINE

}  // namespace vok::core
#endif

#undef VOK_NAME
#undef VOK_FILE

#include <vok/rows/macros_end.h>

#endif
