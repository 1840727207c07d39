/* The core's sequential BLAS kernels. Each has its C name, with everything by reference, and in C++
 * an overload that takes plain values:
 *
 *   core::gemm('N', 'T', m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); */
#ifndef VOK_CORE_BLAS_H
#define VOK_CORE_BLAS_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VOK_NAME(p, name) vok_blas_x##p##name
#define ROUTINE(letters, result, name, ...) \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__));
#define COMPLEX_RESULT(letters, type, name, ...) \
    void VOK_##letters(VOK_NAME, name)(type* result, VOK_LIST(REFERENCES, __VA_ARGS__));
#define OWN ROUTINE
#include <vok/rows/blas_rows.h>

/* The vector routines again, for callers whose integers have 32 bits. */
#define VOK_NAME(p, name) vok_blas_lp64_##p##name
#define ROUTINE(letters, result, name, ...) \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(NARROW_REFERENCES, __VA_ARGS__));
#define OWN ROUTINE
#include <vok/rows/blas_narrow_rows.h>

#ifdef __cplusplus
}

namespace vok::core {

#define VOK_NAME(p, name) vok_blas_x##p##name
#include <vok/rows/overloads.h>
#include <vok/rows/blas_rows.h>

}  // namespace vok::core
#endif

#include <vok/rows/macros_end.h>

#endif
