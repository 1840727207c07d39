/* Runs through all rows of the core's LAPACK with the macros ROUTINE, NAMED and VOK_NAME that stand at
 * that point, and takes the macros back. */
#define VOK_FILE <vok/lapack_factor.inc>
#include <vok/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/lapack_factor_sd.inc>
#include <vok/each_sd.h>
#undef VOK_FILE
#define VOK_FILE <vok/lapack_factor_cz.inc>
#include <vok/each_cz.h>
#undef VOK_FILE
#define VOK_FILE <vok/lapack_orthogonal.inc>
#include <vok/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/lapack_orthogonal_sd.inc>
#include <vok/each_sd.h>
#undef VOK_FILE
#define VOK_FILE <vok/lapack_orthogonal_cz.inc>
#include <vok/each_cz.h>
#undef VOK_FILE
#define VOK_FILE <vok/lapack_eigen.inc>
#include <vok/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/lapack_eigen_sd.inc>
#include <vok/each_sd.h>
#undef VOK_FILE
#define VOK_FILE <vok/lapack_eigen_cz.inc>
#include <vok/each_cz.h>
#undef VOK_FILE
#undef VOK_NAME
#undef ROUTINE
#undef NAMED
