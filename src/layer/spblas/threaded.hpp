// The classic sparse BLAS as other drivers call it: plain values, any value type and index width. A routine
// that exists for both index bases takes the base first.
//
//   threaded::csrmv('N', m, k, alpha, "GLNF", val, indx, pntrb, pntre, x, beta, y);
#pragma once

#include <vok/spblas.h>

namespace vok::threaded {

#define ROUTINE(result, name, ...) \
    inline result name(VOK_LIST(VALUES, __VA_ARGS__)) { VOK_P(VOK_SPBLAS, name)(VOK_LIST(ADDRESSES, __VA_ARGS__)); }
#define BOTH_BASES(result, name, ...)                                                                            \
    inline result name(int base, VOK_LIST(VALUES, __VA_ARGS__))                                                  \
    {                                                                                                            \
        (base ? VOK_P(VOK_SPBLAS, name) : VOK_P(VOK_SPBLAS_ZERO_BASED, name))(VOK_LIST(ADDRESSES, __VA_ARGS__)); \
    }
#include <vok/rows/spblas_rows.h>

}  // namespace vok::threaded
