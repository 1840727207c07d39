// Matrices in the compact format go to the core as they are, in whole groups.
#include <vok/blas_compact.h>
#include <vok/core_service.h>

#include "core/blas/compact.hpp"

using namespace vok;

namespace {

template <class T> i64 whole_groups(i64 matrices, i32 format)
{
    const i64 group = core::matrices_per_group<T>(format);
    return (matrices + group - 1) / group * group;
}

}  // namespace

extern "C" {

i32 vok_blas_get_format_compact(void)
{
    switch (vok_serv_cpu_detect()) {
        case 4:  // with AVX
        case 5:  // and with AVX2
            return VOK_COMPACT_256_BITS;
        case 7:  // two kinds with AVX-512
        case 17:
            return VOK_COMPACT_512_BITS;
        default:
            return VOK_COMPACT_128_BITS;
    }
}

#define VOK_NAME(p, name) vok_blas_##p##name
#define VOK_CORE(p, name) vok_blas_x##p##name
#define VOK_FILE "layer/blas/compact_exports.inc"

#define VOK_SCALAR T
#define VOK_CONTENT(scalar) scalar
#include <vok/rows/each_sd.h>
#undef VOK_SCALAR
#undef VOK_CONTENT

#define VOK_SCALAR const T*
#define VOK_CONTENT(scalar) *scalar
#include <vok/rows/each_cz.h>

}  // extern "C"
