/* The core's kernels for blocks of packed operands. The layer places the blocks, and the core fills each with a panel:
 * strips of `height` rows of op(A), or `width` columns of op(B), which hold one step of the depth after the other. */
#ifndef VOK_CORE_BLOCKS_H
#define VOK_CORE_BLOCKS_H

#include <vok/rows/macros_begin.h>
#include <vok/core_packed.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A matrix or a part of one. Rows and columns are those of op(X), whichever way X is stored. */
typedef struct vok_matrix_view vok_matrix_view;
typedef void* vok_element_address(int64_t row, int64_t column, const vok_matrix_view* view);
struct vok_matrix_view {
    void* first; /* element (0, 0) */
    int64_t rows, columns;
    int64_t ld;
    int64_t reserved[2];
    int64_t all_rows;     /* of the matrix that this is a part of */
    int64_t element_size; /* in bytes */
    int32_t mode;         /* 1 as stored, 2 transposed, 4 conjugate transposed */
    vok_element_address* element;
    const void* offset; /* integers: what is added to each element; null for nothing */
};

/* What the core offers for one product. */
typedef struct vok_block_kernels {
    int64_t height, width;        /* a panel begins at a multiple of these in op(A) and op(B) */
    int64_t rows, columns, depth; /* the largest blocks */

    /* panel := alpha * source. Alpha is that of the pack routine, in its type, or a float 1 where that takes none.
     * The panel takes as many elements as the source when its rows (of op(A)) or columns (of op(B)) are rounded up
     * to a multiple of height or width. */
    void (*pack_a)(const void* alpha, const vok_matrix_view* source, void* panel);
    void (*pack_b)(const void* alpha, const vok_matrix_view* source, void* panel);

    /* c := alpha * a * b + beta * c for two panels and a matrix of sums stored by columns. Alpha and beta have the
     * type of the sums: double for dgemm and the integer products, float for the others. */
    void (*multiply)(const void* alpha, const vok_matrix_view* a, const vok_matrix_view* b, const void* beta,
                     const vok_matrix_view* c);
} vok_block_kernels;

/* Fills the record for one kind of product. */
#define VOK_BLOCKS(name) void vok_blas_##name##_initialize_kernel_info(vok_block_kernels* kernels);
#define SCALED(name, ...) VOK_BLOCKS(name)
#define SHORT(name, ...) VOK_BLOCKS(name)
#define INTEGER(name, ...) VOK_BLOCKS(name)
#include <vok/rows/packed_products.inc>
#undef VOK_BLOCKS

/* Whether these kernels beat the plain products in float and double, so that a factorization gains by packing. */
int32_t vok_blas_packing_pays(void);

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
