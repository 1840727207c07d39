/* For our own C++ code, the kernels of core_packed.h as overloads that take plain values:
 *
 *   core::gemm for short numbers and integers, core::sum_products for the bare sums of integers */
#ifdef __cplusplus
namespace vok::core {

#define PRODUCT(name, ...)                                                                                \
    inline void gemm(VOK_LIST(VALUES, __VA_ARGS__)) { vok_blas_x##name(VOK_LIST(ADDRESSES, __VA_ARGS__)); }
#define PACK(name, ...)
#define COMPUTE(name, ...)
#include <vok/rows/packed_rows.h>

#define SCALED(name, T, queries)
#define SHORT(name, T, queries)
#define INTEGER(name, A, B, queries)                                                                      \
    inline void sum_products(VOK_LIST(VALUES, VOK_SUMS_ARGUMENTS(A, B)))                                  \
    {                                                                                                     \
        vok_blas_x##name##_sums(VOK_LIST(ADDRESSES, VOK_SUMS_ARGUMENTS(A, B)));                           \
    }
#include <vok/rows/packed_products.inc>

inline void gemv(VOK_LIST(VALUES, VOK_GEMV_ARGUMENTS))
{
    vok_blas_xgemv_bf16bf16f32(VOK_LIST(ADDRESSES, VOK_GEMV_ARGUMENTS));
}

}  // namespace vok::core
#endif
