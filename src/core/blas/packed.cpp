// The kernels of the short, integer and packed products by their C names.
#include "core/blas/packed.hpp"

#include <atomic>
#include <string_view>

#include "core/testing.h"

extern "C" const char* openblas_get_corename(void);

using namespace vok;
using namespace vok::core;

namespace {

// In which form the layer should keep packed operands (core_packed.h), unless a test says otherwise.
constexpr i32 matrices = 0, blocks = 2;
// Any negative value stands for no choice, as 0 is itself a version: matrices.
i32 tested_version = -1;
i32 version(i32 usual) { return tested_version < 0 ? usual : tested_version; }

// Negative leaves the decision to beats_plain_products, 0 forces a no, and a positive value forces
// a yes.
std::atomic<i32> packing_choice = -1;
// Counts the calls of vok_blas_packing_pays that were answered with yes, not the panels
// themselves, since a test last asked.
std::atomic<i64> packed_panels = 0;

// Strips of two 64-byte vectors save a quarter of the time of kernels for AVX2, and lose as much to those for AVX-512.
bool beats_plain_products()
{
    const std::string_view plain = openblas_get_corename();
    // Both halves are needed: the panels here must run on AVX-512 while the BLAS has picked one of
    // its AVX2 kernel sets. Where the BLAS uses AVX-512 too, its name is a different one and the
    // answer is no.
    return uses_wide_vectors() && (plain == "Haswell" || plain == "Zen");
}

// Each other letter counts as B; nothing is refused here.
bool is_a(const char* identifier) { return *identifier == 'A' || *identifier == 'a'; }

}  // namespace

extern "C" {

// Turns a row of the list into a C function that takes its arguments by reference and passes on
// what they refer to. The element types select the overload of own::gemm, for short floats or for
// integers.
#define PRODUCT(name, ...) \
    void vok_blas_x##name(VOK_LIST(REFERENCES, __VA_ARGS__)) { own::gemm(VOK_LIST(CONTENTS, __VA_ARGS__)); }
// Rows of these two kinds expand to nothing here.
#define PACK(name, ...)
#define COMPUTE(name, ...)
#include <vok/rows/packed_rows.h>

// Packing, the size of the buffer and the block kernels for one product. Both operands pass
// through the type A, in the copy as well as in the size, so the elements of B must be as large as
// those of A. A null trans means that the source is stored as it is.
#define VOK_PACKING(name)                                                                                              \
    void vok_blas_x##name##_pack(const char* identifier, const char* trans, const i64* m, const i64* n, const i64* k,  \
                                 const products::name::Scalar* alpha, const void* src, const i64* ld, void* dest,      \
                                 const i64* ldp)                                                                       \
    {                                                                                                                  \
        using T = products::name::A;                                                                                   \
        pack_plain(is_a(identifier), !trans || as_stored(*trans), *m, *n, *k, *alpha, static_cast<const T*>(src), *ld, \
                   static_cast<T*>(dest), *ldp);                                                                       \
    }                                                                                                                  \
    i64 vok_blas_##name##_pack_get_size(const char* identifier, const i64* m, const i64* n, const i64* k)              \
    {                                                                                                                  \
        return packed_size(is_a(identifier), *m, *n, *k, sizeof(products::name::A));                                   \
    }                                                                                                                  \
    void vok_blas_##name##_initialize_kernel_info(vok_block_kernels* kernels)                                          \
    {                                                                                                                  \
        BlockKernels<products::name>::describe(kernels);                                                               \
    }
#define SCALED(name, ...) VOK_PACKING(name)
#define SHORT(name, ...) VOK_PACKING(name)
// Integer products also get a function that leaves the bare sums in double, without alpha, beta or
// offsets of C. Its columns follow each other at a distance of m, with no gap.
#define INTEGER(name, A, B, queries)                                             \
    VOK_PACKING(name)                                                            \
    void vok_blas_x##name##_sums(VOK_LIST(REFERENCES, VOK_SUMS_ARGUMENTS(A, B))) \
    {                                                                            \
        own::sum_products(VOK_LIST(CONTENTS, VOK_SUMS_ARGUMENTS(A, B)));         \
    }
#include <vok/rows/packed_products.inc>

// A negative version brings back the usual answers. Otherwise the one value replaces the answer of
// each version query below, whatever its usual form.
void vok_core_test_set_packed_version(i32 version) { tested_version = version; }

i32 vok_blas_get_kernel_api_version(void) { return version(blocks); }
i32 vok_blas_get_hkernel_api_version(void) { return version(blocks); }
i32 vok_blas_get_bkernel_api_version(void) { return version(blocks); }
i32 vok_blas_get_fkernel_api_version(void) { return version(blocks); }
i32 vok_blas_get_e4m3kernel_api_version(void) { return version(blocks); }
i32 vok_blas_get_e5m2kernel_api_version(void) { return version(blocks); }
// Their kernels pack both operands anew, which they do faster from ordinary matrices.
i32 vok_blas_get_ikernel_api_version(void) { return version(matrices); }

// Sets the choice for the calls to come and returns the count so far. Reading and clearing are one
// atomic exchange, so that no yes from another thread gets lost between them.
i64 vok_core_test_pack_multipliers(i32 choice)
{
    packing_choice = choice;
    return packed_panels.exchange(0);
}

i32 vok_blas_packing_pays(void)
{
    // Relaxed order is enough here: the choice and the counter are independent, and no other data
    // is published through them.
    const i32 choice = packing_choice.load(std::memory_order_relaxed);
    const bool pays = choice < 0 ? beats_plain_products() : choice;
    // A yes adds 1 and a no adds 0. A choice of 2, for example, becomes true first, so it counts
    // once and returns 1.
    packed_panels.fetch_add(pays, std::memory_order_relaxed);
    return pays;
}

void vok_blas_xgemv_bf16bf16f32(VOK_LIST(REFERENCES, VOK_GEMV_ARGUMENTS))
{
    own::gemv(VOK_LIST(CONTENTS, VOK_GEMV_ARGUMENTS));
}

}  // extern "C"
