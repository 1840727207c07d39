/* Sums and products of sparse matrices. Handles, names and statuses are those of <vok/sparse.h>.
 *
 * Routines with csr or bsr in their names take arrays, not handles, and don't check them. Row i of a matrix has the
 * entries from starts[i] up to ends[i] of `columns` and `values`; positions and columns count from its `base`, 0 or 1.
 * A result has one more start in place of the ends. For BSR, an entry is a square block of block_size rows, which lies
 * by columns if its flag isn't 0, and all sizes count blocks.
 *
 * A product C = A B in two stages, with m rows and n columns:
 *
 *   vok_sparse_csr__g_n_spmm_set_workspace_len_i4(8, n, 0, &length, &threads);
 *   vok_sparse_csr__g_n_spmm_allocate_workspace_i4(length, &work);
 *   vok_sparse_d_csr__g_n_spmm_compute_nnz_i4(m, n, A..., B..., 0, starts, threads, work);
 *   ... room for starts[m] values and columns ...
 *   vok_sparse_d_csr__g_n_spmm_finalize_i4(m, n, A..., B..., 0, values, columns, starts, 0, threads, work,
 *                                          VOK_SPARSE_FINALIZE_PRODUCT);
 *   vok_sparse_csr__g_n_spmm_deallocate_workspace_i4(&work);
 *
 * Results have the same bits on any number of threads and in any order of stages, except where syrkd says otherwise. */
#ifndef VOK_SPARSE_ARITHMETIC_H
#define VOK_SPARSE_ARITHMETIC_H

#include <vok/sparse.h>

// After the header above, which has a pair of its own.
#include <vok/rows/macros_begin.h>

/* What is asked of a product with a sparse result. */
enum {
    VOK_SPARSE_WHOLE_PRODUCT = 90,    /* all of it */
    VOK_SPARSE_COUNT_ROWS = 91,       /* only the starts of its rows */
    VOK_SPARSE_FINALIZE_PRODUCT = 92, /* the rest, once those are there */
    VOK_SPARSE_WHOLE_PATTERN = 93,    /* starts and columns */
    VOK_SPARSE_FINALIZE_PATTERN = 94  /* the columns, once the starts are there */
};

#ifdef __cplusplus
extern "C" {
#endif

#define HANDLE VOK_SPARSE_PLAIN(handle)
#define ROUTINE(letters, result, name, ...) result VOK_SPARSE_##letters(name)(VOK_LIST(VALUES, __VA_ARGS__));
#include <vok/rows/sparse_arithmetic_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
