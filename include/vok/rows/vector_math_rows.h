/* Runs through all vector-math threaders with the macro THREADER that stands at that point, and takes it
 * back. */
#define VOK_NAME(p, shape) vok_vml_serv_threader_##p##_##shape
#define VOK_CONSTANT(p, shape) vok_vml_serv_threader_##p##_c##p##_##shape##_##p##_1o
#define VOK_CONSTANT_STRIDED(p, shape) vok_vml_serv_threader_##p##_c##p##_##shape##_##p##_1oI
#define VOK_FILE <vok/rows/vector_math.inc>
#include <vok/rows/each_h.h>
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/vector_math_real.inc>
#include <vok/rows/each_h.h>
#include <vok/rows/each_sd.h>
#undef VOK_FILE
#include <vok/rows/vector_math_mixed.inc>
#undef VOK_CONSTANT_STRIDED
#undef VOK_CONSTANT
#undef VOK_NAME
#undef THREADER
