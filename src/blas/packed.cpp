// The exported products of short numbers and integers, and those with packed operands.
#include "blas/low_precision.hpp"

extern "C" {

#define PRODUCT(name, ...) \
    void vok_blas_##name(VOK_LIST(REFERENCES, __VA_ARGS__)) { vok::blas::multiply(VOK_LIST(CONTENTS, __VA_ARGS__)); }
#define PACK(name, ...)
#define COMPUTE(name, ...)
#include <vok/packed_rows.h>

}  // extern "C"
