/* Runs through all rows of the classic sparse BLAS, for each value type and index width, with the macros
 * ROUTINE and BOTH_BASES that stand at that point, and takes the macros back. BOTH_BASES is a row for two
 * functions: one whose arrays count from 1, and one whose arrays count from 0. */
#define VOK_INDEX_FILE <vok/each_sdcz.h>
#define VOK_FILE <vok/spblas_csr.inc>
#include <vok/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/spblas_arithmetic.inc>
#include <vok/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/spblas_coo.inc>
#include <vok/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/spblas_bsr.inc>
#include <vok/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/spblas_dia.inc>
#include <vok/each_index.h>
#undef VOK_FILE
#define VOK_FILE <vok/spblas_sky.inc>
#include <vok/each_index.h>
#undef VOK_FILE
#undef VOK_INDEX_FILE
#undef ROUTINE
#undef BOTH_BASES
