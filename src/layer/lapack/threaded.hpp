// The layer's own LAPACK as other drivers call it: plain values, any value type.
//
//   threaded::getrf(m, n, a, lda, ipiv, &info);
#pragma once

#include <vok/lapack.h>

namespace vok::threaded {

#define VOK_NAME(p, name) vok_lapack_##p##name
#define LAYER_ROW(letters, result, name, overload, ...)                         \
    inline result overload(VOK_LIST(VALUES, __VA_ARGS__))                       \
    {                                                                           \
        return VOK_##letters(VOK_NAME, name)(VOK_LIST(ADDRESSES, __VA_ARGS__)); \
    }
#include <vok/rows/lapack_rows.h>

}  // namespace vok::threaded
