// The kernels of the short, integer and packed products by their C names.
#include "blas/packed.hpp"

#include "testing.h"

using namespace vok;
using namespace vok::core;

namespace {

// One number stands behind all the version queries below. It is a plain variable, so set it while
// no other thread asks for it.
i32 packed_version = 2;

}

extern "C" {

// Each PRODUCT row of packed_rows.h becomes a C function that forwards its arguments to own::gemm.
// The macros must be defined before the include.
#define PRODUCT(name, ...) \
    void vok_blas_x##name(VOK_LIST(REFERENCES, __VA_ARGS__)) { own::gemm(VOK_LIST(CONTENTS, __VA_ARGS__)); }
// PACK and COMPUTE rows expand to nothing here, but need a definition all the same.
#define PACK(name, ...)
#define COMPUTE(name, ...)
#include <vok/packed_rows.h>

void vok_core_test_set_packed_version(i32 version) { packed_version = version; }

i32 vok_blas_get_kernel_api_version(void) { return packed_version; }
i32 vok_blas_get_hkernel_api_version(void) { return packed_version; }
i32 vok_blas_get_bkernel_api_version(void) { return packed_version; }
i32 vok_blas_get_fkernel_api_version(void) { return packed_version; }
i32 vok_blas_get_e4m3kernel_api_version(void) { return packed_version; }
i32 vok_blas_get_e5m2kernel_api_version(void) { return packed_version; }
i32 vok_blas_get_ikernel_api_version(void) { return packed_version; }

void vok_blas_xgemv_bf16bf16f32(VOK_LIST(REFERENCES, VOK_GEMV_ARGUMENTS))
{
    own::gemv(VOK_LIST(CONTENTS, VOK_GEMV_ARGUMENTS));
}

}  // extern "C"
