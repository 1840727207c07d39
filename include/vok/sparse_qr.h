/* Least squares with a sparse matrix: A P = Q R for a real CSR matrix with at least as many rows as columns.
 *
 *   vok_sparse_set_qr_hint_i4(a, 1);              if columns may depend on each other
 *   vok_sparse_qr_reorder_i4(a, &general);        once for a pattern
 *   vok_sparse_d_qr_factorize_i4(a, NULL);        once for its values
 *   vok_sparse_d_qr_solve_i4(VOK_SPARSE_NON_TRANSPOSE, a, NULL, VOK_SPARSE_COLUMN_MAJOR, 1, x, n, b, m);
 *
 * The handle keeps the analysis and the factor, which are the same on any number of threads. A routine that sorts
 * or replaces the handle's entries drops them. Several threads may solve with one factor at once.
 *
 * One dense row is enough to make the whole factor dense, in memory and in time.
 *
 * Each call has one right-hand side, and its vectors have no gaps. VOK_SPARSE_NOT_SUPPORTED is the answer to an
 * operation other than VOK_SPARSE_NON_TRANSPOSE, to `columns` above 1, to VOK_SPARSE_ROW_MAJOR with ldx above 1, and
 * to other descriptors, formats and shapes. A step that comes too early gets VOK_SPARSE_NOT_INITIALISED, a handle
 * of another value type VOK_SPARSE_INTERNAL_ERROR. */
#ifndef VOK_SPARSE_QR_H
#define VOK_SPARSE_QR_H

#include <vok/sparse.h>
// After sparse.h, which takes the macros back.
#include <vok/rows/macros_begin.h>

#ifdef __cplusplus
extern "C" {
#endif

#define HANDLE VOK_SPARSE_PLAIN(handle)
#define ROUTINE(letters, result, name, ...) result VOK_SPARSE_##letters(name)(VOK_LIST(VALUES, __VA_ARGS__));
#define VOK_INDEX_FILE <vok/rows/sparse_qr_hint.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#define VOK_INDEX_FILE <vok/rows/sparse_qr.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE
#undef HANDLE

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
