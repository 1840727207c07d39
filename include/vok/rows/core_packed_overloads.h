/* For our own C++ code, the kernels of core_packed.h as overloads that take plain values:
 *
 *   core::gemm for short numbers and integers */
#ifdef __cplusplus
namespace vok::core {

#define PRODUCT(name, ...)                                                                                \
    inline void gemm(VOK_LIST(VALUES, __VA_ARGS__)) { vok_blas_x##name(VOK_LIST(ADDRESSES, __VA_ARGS__)); }
#define PACK(name, ...)
#define COMPUTE(name, ...)
#include <vok/rows/packed_rows.h>

inline void gemv(VOK_LIST(VALUES, VOK_GEMV_ARGUMENTS))
{
    vok_blas_xgemv_bf16bf16f32(VOK_LIST(ADDRESSES, VOK_GEMV_ARGUMENTS));
}

}  // namespace vok::core
#endif
