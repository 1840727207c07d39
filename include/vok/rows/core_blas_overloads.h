/* For our own C++ code, the kernels of core_blas.h as overloads that take plain values:
 *
 *   core::gemm('N', 'T', m, n, k, alpha, a, lda, b, ldb, beta, c, ldc) */
#ifdef __cplusplus
namespace vok::core {

#define VOK_NAME(p, name) vok_blas_x##p##name
#include <vok/rows/overloads.h>
#include <vok/rows/blas_rows.h>

}  // namespace vok::core
#endif
