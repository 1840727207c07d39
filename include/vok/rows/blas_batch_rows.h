/* Runs through all batched routines with the macros BATCH and VOK_NAME that stand at that point, and takes
 * them back. */
#define VOK_FILE <vok/rows/blas_batch.inc>
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/blas_batch_cz.inc>
#include <vok/rows/each_cz.h>
#undef VOK_FILE
#undef VOK_NAME
#undef BATCH
