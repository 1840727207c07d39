// The BLAS behind the core has kernels for AVX-512 that give wrong results. The linker leads all calls of them and of
// their namesakes for other processors here, those from inside that BLAS and its LAPACK too.
#include <vok/types.h>

#include <limits>

namespace vok::core {
namespace {

// The kernels for small products in single precision reach up to 16 columns of C at once, by offsets of 32 bits.
constexpr i64 largest_ldc = std::numeric_limits<i32>::max() / 16;

// Stands in for such a kernel where the columns lie further apart. The kernels for beta = 0 lack that argument.
template <auto kernel, char transb, class... Beta>
int by_columns(i64 m, i64 n, i64 k, const float* a, i64 lda, float alpha, const float* b, i64 ldb, Beta... beta,
               float* c, i64 ldc)
{
    for (i64 j = 0; j < n; ++j)
        kernel(m, 1, k, a, lda, alpha, b + (transb == 'N' ? j * ldb : j), ldb, beta..., c + j * ldc, ldc);
    return 0;
}

}  // namespace

// The kernels for small products read A and B even if alpha is 0. And in newer versions, those for A^T B^T in single
// precision keep the places of the rows after the last group of four in a table that all threads share. The kernels for
// large products get these calls.
#define PERMIT(R, name, shared_table)                                                 \
    int __real_##name(int transa, int transb, i64 m, i64 n, i64 k, R alpha, R beta);  \
    int __wrap_##name(int transa, int transb, i64 m, i64 n, i64 k, R alpha, R beta)   \
    {                                                                                 \
        if (alpha == 0 || (shared_table && transa && transb && m % 4 != 0)) return 0; \
        return __real_##name(transa, transb, m, n, k, alpha, beta);                   \
    }
#define PRODUCT(name, transb, ...)                                                                        \
    int __real_##name(i64 m, i64 n, i64 k, const float* a, i64 lda, float alpha, const float* b, i64 ldb, \
                      __VA_OPT__(float beta, ) float* c, i64 ldc);                                        \
    int __wrap_##name(i64 m, i64 n, i64 k, const float* a, i64 lda, float alpha, const float* b, i64 ldb, \
                      __VA_OPT__(float beta, ) float* c, i64 ldc)                                         \
    {                                                                                                     \
        const auto kernel =                                                                               \
            ldc <= largest_ldc ? __real_##name : by_columns<__real_##name, transb __VA_OPT__(, float)>;   \
        return kernel(m, n, k, a, lda, alpha, b, ldb, __VA_OPT__(beta, ) c, ldc);                         \
    }
#define PRODUCTS(kernel, transb) \
    PRODUCT(sgemm_small_kernel_##kernel, transb, with beta) PRODUCT(sgemm_small_kernel_b0_##kernel, transb)
#define PROCESSOR(name)                                               \
    PERMIT(float, sgemm_small_matrix_permit_##name, VOK_SHARED_TABLE) \
    PERMIT(double, dgemm_small_matrix_permit_##name, false)           \
    PRODUCTS(nn_##name, 'N') PRODUCTS(tn_##name, 'N') PRODUCTS(nt_##name, 'T') PRODUCTS(tt_##name, 'T')

// CMakeLists.txt names the same kernels to the linker.
extern "C" {
#include "processors.inc"
}

}  // namespace vok::core
