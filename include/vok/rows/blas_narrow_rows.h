/* Runs through the vector routines that callers with 32-bit integers have; see blas_rows.h. */
#define DIRECT ROUTINE
#define LAYER(...)
#define VOK_FILE <vok/rows/blas_level1.inc>
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/blas_level1_sd.inc>
#include <vok/rows/each_sd.h>
#undef VOK_FILE
#undef VOK_NAME
#undef ROUTINE
#undef DIRECT
#undef OWN
#undef LAYER
