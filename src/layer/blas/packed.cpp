// The exported products of short numbers and integers, and those with packed operands.
#include "layer/blas/low_precision.hpp"
#include "layer/blas/packed_products.hpp"

extern "C" {

// The argument list alone picks the overload of multiply: one with offsetc and the offsets goes to
// the integer product.
#define PRODUCT(name, ...) \
    void vok_blas_##name(VOK_LIST(REFERENCES, __VA_ARGS__)) { vok::blas::multiply(VOK_LIST(CONTENTS, __VA_ARGS__)); }
// The name must also be a type in vok::products, whose kernels and element types pack uses.
// Without an alpha in the list, the operand is packed with 1.
#define PACK(name, ...)                                                          \
    void vok_blas_##name##_pack(VOK_LIST(REFERENCES, __VA_ARGS__))               \
    {                                                                            \
        vok::blas::pack(vok::products::name(), VOK_LIST(CONTENTS, __VA_ARGS__)); \
    }
// Without an alpha in the list, compute multiplies by one, since pack has already applied it.
#define COMPUTE(name, ...)                                                          \
    void vok_blas_##name##_compute(VOK_LIST(REFERENCES, __VA_ARGS__))               \
    {                                                                               \
        vok::blas::compute(vok::products::name(), VOK_LIST(CONTENTS, __VA_ARGS__)); \
    }
#include <vok/rows/packed_rows.h>

}  // extern "C"
