/* The core's sequential LAPACK kernels, laid out like core_blas.h: a C name for each, and in C++ an
 * overload that takes plain values.
 *
 *   core::getrf(m, n, a, lda, ipiv, &info); */
#ifndef VOK_CORE_LAPACK_H
#define VOK_CORE_LAPACK_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VOK_NAME(p, name) vok_lapack_x##p##name
#define CORE_ROW(letters, result, name, overload, ...) \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__));
#include <vok/rows/lapack_rows.h>

#ifdef __cplusplus
}

namespace vok::core {

#define VOK_NAME(p, name) vok_lapack_x##p##name
#define CORE_ROW(letters, result, name, overload, ...)                             \
    inline result overload(VOK_LIST(VALUES, __VA_ARGS__))                          \
    {                                                                              \
        return VOK_##letters(VOK_NAME, name)(VOK_LIST(ADDRESSES, __VA_ARGS__));    \
    }
#include <vok/rows/lapack_rows.h>

}  // namespace vok::core
#endif

#include <vok/rows/macros_end.h>

#endif
