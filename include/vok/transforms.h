/* Transposition of many matrices at once, callable from C and C++. core_trans.h says what becomes of
 * each matrix; the letters and numbers mean the same here.
 *
 * Groups: the matrices of a group share their parameters, which stand at the group's place in trans,
 * rows, cols, alpha, lda, ldb and group_size. The arrays of matrices have one pointer for each matrix,
 * group after group. int_width tells what the integer arrays hold: 0 or 2 for 64 bits, 1 for 32 bits.
 *
 * Strided: all matrices share one set of parameters and lie `stride` elements apart.
 *
 * The outcome is that of one matrix after the other, also where they overlap; but only matrices whose
 * memory lies apart are worked on at the same time. */
#ifndef VOK_TRANSFORMS_H
#define VOK_TRANSFORMS_H

#include <vok/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VOK_FILE <vok/transposition.inc>
#define VOK_NAME(p, name) vok_trans_vok_##p##name
#define ROUTINE(letters, result, name, ...) result VOK_##letters(VOK_NAME, name)(VOK_LIST(VALUES, __VA_ARGS__));
#include <vok/each_sdcz.h>
#undef ROUTINE
#undef VOK_NAME
#undef VOK_FILE

#ifdef __cplusplus
}
#endif

#endif
