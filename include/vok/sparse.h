/* Sparse matrices: a handle holds one matrix in coordinate (COO), compressed row (CSR), compressed
 * column (CSC) or block row (BSR) storage, together with all that routines prepare for it.
 *
 *   vok_sparse_handle_i4 *a, *by_columns = NULL;
 *   vok_sparse_d_create_csr_i4(&a, 0, rows, cols, starts, starts + 1, columns, values);
 *   vok_sparse_convert_csc_i4(a, VOK_SPARSE_NON_TRANSPOSE, &by_columns);
 *   vok_sparse_destroy_i4(by_columns);
 *   vok_sparse_destroy_i4(a);
 *
 * A handle made from arrays uses them where they are: they stay the caller's and must outlive it. Every
 * other handle owns its arrays.
 *
 * Before many products, solves or smoothing steps, announce them:
 *
 *   vok_sparse_set_mv_hint_i4(a, VOK_SPARSE_NON_TRANSPOSE, descr, 1000);
 *   vok_sparse_optimize_i4(a);
 *
 * That may copy the matrix. So after each change of its values, give a hint again, the same one or another, and call
 * vok_sparse_optimize_i4 again. Until then, calls may use the old values.
 *
 * Names end in i4 or i8, the bytes of an index; a letter s, d, c or z is the value type. Each routine
 * returns one of the statuses below. */
#ifndef VOK_SPARSE_H
#define VOK_SPARSE_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

enum {
    VOK_SPARSE_SUCCESS = 0,
    VOK_SPARSE_NOT_INITIALISED = 1, /* a pointer is null, or the handle has no matrix */
    VOK_SPARSE_NO_MEMORY = 2,
    VOK_SPARSE_INVALID_VALUE = 3,
    VOK_SPARSE_INTERNAL_ERROR = 5, /* the handle isn't what the routine can rely on */
    VOK_SPARSE_NOT_SUPPORTED = 6
};

/* Operations. For real matrices the last two are the same. */
enum { VOK_SPARSE_NON_TRANSPOSE = 10, VOK_SPARSE_TRANSPOSE = 11, VOK_SPARSE_CONJUGATE_TRANSPOSE = 12 };

/* Layouts of dense matrices, and of the blocks of a BSR matrix. */
enum { VOK_SPARSE_ROW_MAJOR = 101, VOK_SPARSE_COLUMN_MAJOR = 102 };

/* Sweeps of successive over-relaxation. Only the forward one is supported. */
enum { VOK_SPARSE_SOR_FORWARD = 110, VOK_SPARSE_SOR_BACKWARD = 111, VOK_SPARSE_SOR_SYMMETRIC = 112 };

/* How much memory optimised data may take. */
enum { VOK_SPARSE_MEMORY_NONE = 80, VOK_SPARSE_MEMORY_AGGRESSIVE = 81 };

/* What the stored entries stand for. Of a general matrix only the type counts. */
typedef struct vok_sparse_descr {
    int32_t type; /* general, symmetric, ... */
    int32_t mode; /* the triangle that is stored or used */
    int32_t diag; /* whether the diagonal is taken as ones */
} vok_sparse_descr;

enum {
    VOK_SPARSE_GENERAL = 20,
    VOK_SPARSE_SYMMETRIC = 21,
    VOK_SPARSE_HERMITIAN = 22,
    VOK_SPARSE_TRIANGULAR = 23,
    VOK_SPARSE_DIAGONAL = 24,
    VOK_SPARSE_BLOCK_TRIANGULAR = 25,
    VOK_SPARSE_BLOCK_DIAGONAL = 26
};
enum { VOK_SPARSE_LOWER = 40, VOK_SPARSE_UPPER = 41, VOK_SPARSE_FULL = 42 };
enum { VOK_SPARSE_NON_UNIT = 50, VOK_SPARSE_UNIT = 51 };

#include <vok/rows/sparse_handles.h>

#ifdef __cplusplus
extern "C" {
#endif

// The names of a row: VOK_SPARSE_P(order) is vok_sparse_d_order_i4 among the rows of a value type, and
// VOK_SPARSE_PLAIN(order) is vok_sparse_order_i4. HANDLE is the handle of the index width.
#define VOK_SPARSE_P(name) VOK_P(VOK_SPARSE_TYPED, name)
#define VOK_SPARSE_TYPED(p, name) VOK_SPARSE_WIDTH(vok_sparse_##p##_##name##_, VOK_WIDTH)
#define VOK_SPARSE_PLAIN(name) VOK_SPARSE_WIDTH(vok_sparse_##name##_, VOK_WIDTH)
#define VOK_SPARSE_WIDTH(name, width) VOK_SPARSE_WIDTH_(name, width)
#define VOK_SPARSE_WIDTH_(name, width) name##width
#define HANDLE VOK_SPARSE_PLAIN(handle)

#define ROUTINE(letters, result, name, ...) result VOK_SPARSE_##letters(name)(VOK_LIST(VALUES, __VA_ARGS__));
#include <vok/rows/sparse_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
