/* Runs through all rows of the BLAS with the macros ROUTINE, COMPLEX_RESULT, OWN and VOK_NAME that
 * stand at that point, and takes the macros back. LAYER marks the rows that only the threading layer
 * has; without a macro of that name they are left out. */
#ifndef DIRECT
#define DIRECT ROUTINE
#endif
#ifndef LAYER
#define LAYER(...)
#endif
#define VOK_FILE <vok/rows/blas_level1.inc>
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/blas_level1_sd.inc>
#include <vok/rows/each_sd.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/blas_level1_cz.inc>
#include <vok/rows/each_cz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/blas_level2.inc>
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/blas_level2_sd.inc>
#include <vok/rows/each_sd.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/blas_level2_cz.inc>
#include <vok/rows/each_cz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/blas_level3.inc>
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/blas_level3_sd.inc>
#include <vok/rows/each_sd.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/blas_level3_cz.inc>
#include <vok/rows/each_cz.h>
#undef VOK_FILE
#include <vok/rows/blas_plain.inc>
#undef VOK_NAME
#undef ROUTINE
#undef DIRECT
#undef COMPLEX_RESULT
#undef OWN
#undef LAYER
