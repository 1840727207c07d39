// The layer's own BLAS as other drivers call it: plain values, any value type.
//
//   threaded::gemm('N', 'T', m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
#pragma once

#include <vok/blas.h>

namespace vok::threaded {

#define VOK_NAME(p, name) vok_blas_##p##name
#include <vok/rows/overloads.h>
#define LAYER ROUTINE
#include <vok/rows/blas_rows.h>

}  // namespace vok::threaded
