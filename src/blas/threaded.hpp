// The layer's own BLAS as other drivers call it: plain values, any value type.
//
//   threaded::gemm('N', 'T', m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
#pragma once

#include <vok/blas.h>
#include <vok/blas_packed.h>

namespace vok::threaded {

#define VOK_NAME(p, name) vok_blas_##p##name
#include <vok/overloads.h>
#define LAYER ROUTINE
#include <vok/blas_rows.h>

#define PRODUCT(name, ...) \
    inline void gemm(VOK_LIST(VALUES, __VA_ARGS__)) { vok_blas_##name(VOK_LIST(ADDRESSES, __VA_ARGS__)); }
#define PACK(name, ...)
#define COMPUTE(name, ...)
#include <vok/packed_rows.h>

}  // namespace vok::threaded
