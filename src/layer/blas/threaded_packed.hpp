// The layer's products of short numbers and integers, and those with packed operands, as other code calls
// them: plain values. The latter say which product they belong to: pack(products::dgemm(), 'A', ...).
#pragma once

#include "core/blas/products.hpp"
#include "layer/blas/threaded.hpp"

namespace vok::threaded {

#define PRODUCT(name, ...) \
    inline void gemm(VOK_LIST(VALUES, __VA_ARGS__)) { vok_blas_##name(VOK_LIST(ADDRESSES, __VA_ARGS__)); }
#define PACK(name, ...)                                             \
    inline void pack(products::name, VOK_LIST(VALUES, __VA_ARGS__)) \
    {                                                               \
        vok_blas_##name##_pack(VOK_LIST(ADDRESSES, __VA_ARGS__));   \
    }
#define COMPUTE(name, ...)                                             \
    inline void compute(products::name, VOK_LIST(VALUES, __VA_ARGS__)) \
    {                                                                  \
        vok_blas_##name##_compute(VOK_LIST(ADDRESSES, __VA_ARGS__));   \
    }
#include <vok/rows/packed_rows.h>

}  // namespace vok::threaded
