/* Runs through all rows of the classic sparse BLAS, for each value type and index width, with the macros
 * ROUTINE and BOTH_BASES that stand at that point, and takes the macros back. BOTH_BASES is a row for two
 * functions: one whose arrays count from 1, and one whose arrays count from 0. */
#define VOK_INDEX_FILE <vok/rows/each_sdcz.h>
#define VOK_FILE <vok/rows/spblas_csr.inc>
#include <vok/rows/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/spblas_arithmetic.inc>
#include <vok/rows/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/spblas_coo.inc>
#include <vok/rows/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/spblas_bsr.inc>
#include <vok/rows/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/spblas_dia.inc>
#include <vok/rows/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/spblas_sky.inc>
#include <vok/rows/each_index.h>
#undef VOK_FILE
#undef VOK_INDEX_FILE
#undef ROUTINE
#undef BOTH_BASES
