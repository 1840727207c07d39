/* Runs through all rows of LAPACK with the macro VOK_NAME and one or both of these, and takes them back:
 *
 *   CORE_ROW(letters, result, name, overload, ...)    a kernel of the core
 *   LAYER_ROW(letters, result, name, overload, ...)   a routine of the layer
 *
 * ROUTINE(letters, result, name, ...) is a row that only the core has, EXPORTED(...) one that the layer
 * exports too, and LAYER(...) one that only the layer has. In C++ each has an overload of the same name;
 * NAMED, EXPORTED_NAMED and LAYER_NAMED state it apart, where LAPACK has two names for one routine:
 * ungqr and orgqr are both core::orgqr. */
#ifndef CORE_ROW
#define CORE_ROW(...)
#endif
#ifndef LAYER_ROW
#define LAYER_ROW(...)
#endif
#define NAMED(...) CORE_ROW(__VA_ARGS__)
#define LAYER_NAMED(...) LAYER_ROW(__VA_ARGS__)
#define EXPORTED_NAMED(...) CORE_ROW(__VA_ARGS__) LAYER_ROW(__VA_ARGS__)
#define ROUTINE(letters, result, name, ...) NAMED(letters, result, name, name, __VA_ARGS__)
#define LAYER(letters, result, name, ...) LAYER_NAMED(letters, result, name, name, __VA_ARGS__)
#define EXPORTED(letters, result, name, ...) EXPORTED_NAMED(letters, result, name, name, __VA_ARGS__)

#define VOK_FILE <vok/rows/lapack_factor.inc>
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/lapack_factor_sd.inc>
#include <vok/rows/each_sd.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/lapack_factor_cz.inc>
#include <vok/rows/each_cz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/lapack_orthogonal.inc>
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/lapack_orthogonal_sd.inc>
#include <vok/rows/each_sd.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/lapack_orthogonal_cz.inc>
#include <vok/rows/each_cz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/lapack_eigen.inc>
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/lapack_eigen_sd.inc>
#include <vok/rows/each_sd.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/lapack_eigen_cz.inc>
#include <vok/rows/each_cz.h>
#undef VOK_FILE
#define VOK_FILE <vok/rows/lapack_rotations.inc>
#include <vok/rows/each_sd.h>
#undef VOK_FILE
#include <vok/rows/lapack_plain.inc>

#undef VOK_NAME
#undef CORE_ROW
#undef LAYER_ROW
#undef ROUTINE
#undef NAMED
#undef EXPORTED
#undef EXPORTED_NAMED
#undef LAYER
#undef LAYER_NAMED
