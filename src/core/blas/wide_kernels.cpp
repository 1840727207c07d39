// The BLAS behind the core has kernels of their own for processors with AVX-512, and some give wrong results. The
// linker leads all calls of those here, those from inside that BLAS and its LAPACK too.
#include <vok/types.h>

#include <limits>

#ifdef __x86_64__

namespace vok::core {
namespace {

// The kernels for small products in single precision reach up to 16 columns of C at once, by offsets of 32 bits.
constexpr i64 largest_ldc = std::numeric_limits<i32>::max() / 16;

// Calls product(n, b, c) for all columns at once or, if they lie too far apart, for each.
template <class Product> int in_reach(i64 n, const float* b, i64 b_step, float* c, i64 ldc, const Product& product)
{
    if (ldc <= largest_ldc) return product(n, b, c);
    for (i64 j = 0; j < n; ++j) product(1, b + j * b_step, c + j * ldc);
    return 0;
}

}  // namespace

// The kernels for small products read A and B even if alpha is 0. Those for large ones don't, and get these calls.
#    define PERMIT(R, name)                                                              \
        int __real_##name(int transa, int transb, i64 m, i64 n, i64 k, R alpha, R beta); \
        int __wrap_##name(int transa, int transb, i64 m, i64 n, i64 k, R alpha, R beta)  \
        {                                                                                \
            return alpha != 0 ? __real_##name(transa, transb, m, n, k, alpha, beta) : 0; \
        }
// Each has a twin for beta = 0, without that argument.
#    define PRODUCT(name, b_step, ...)                                                                            \
        int __real_##name(i64 m, i64 n, i64 k, const float* a, i64 lda, float alpha, const float* b, i64 ldb,     \
                          __VA_OPT__(float __VA_ARGS__, ) float* c, i64 ldc);                                     \
        int __wrap_##name(i64 m, i64 n, i64 k, const float* a, i64 lda, float alpha, const float* b, i64 ldb,     \
                          __VA_OPT__(float __VA_ARGS__, ) float* c, i64 ldc)                                      \
        {                                                                                                         \
            return in_reach(n, b, b_step, c, ldc, [=](i64 columns, const float* from, float* to) {                \
                return __real_##name(m, columns, k, a, lda, alpha, from, ldb, __VA_OPT__(__VA_ARGS__, ) to, ldc); \
            });                                                                                                   \
        }
#    define PRODUCTS(kernel, b_step) \
        PRODUCT(sgemm_small_kernel_##kernel, b_step, beta) PRODUCT(sgemm_small_kernel_b0_##kernel, b_step)
#    define PROCESSOR(name)                              \
        PERMIT(float, sgemm_small_matrix_permit_##name)  \
        PERMIT(double, dgemm_small_matrix_permit_##name) \
        PRODUCTS(nn_##name, ldb) PRODUCTS(tn_##name, ldb) PRODUCTS(nt_##name, 1) PRODUCTS(tt_##name, 1)

// CMakeLists.txt names the same kernels to the linker.
extern "C" {
PROCESSOR(SKYLAKEX)
PROCESSOR(COOPERLAKE)

// After the last group of eight elements, this sum adds the vector's first elements in place of its last ones. The
// kernel for the older processor is right.
float casum_k_SKYLAKEX(i64 n, const float* x, i64 incx);
float __wrap_casum_k_COOPERLAKE(i64 n, const float* x, i64 incx) { return casum_k_SKYLAKEX(n, x, incx); }
}

}  // namespace vok::core

#endif
