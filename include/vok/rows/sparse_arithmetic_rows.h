/* Runs through all rows of sparse sums and products with the macros ROUTINE and HANDLE that stand at that point, and
 * takes them back. */
#define VOK_INDEX_FILE <vok/rows/sparse_spmm.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#define VOK_INDEX_FILE <vok/rows/each_sdcz.h>
#define VOK_FILE <vok/rows/sparse_symmetric_products.inc>
#include <vok/rows/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/sparse_dense_products.inc>
#include <vok/rows/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/sparse_add.inc>
#include <vok/rows/each_index.h>
#undef VOK_FILE
#undef VOK_INDEX_FILE
#undef ROUTINE
#undef HANDLE
