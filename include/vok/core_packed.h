/* The core's sequential kernels for the products of blas_packed.h. */
#ifndef VOK_CORE_PACKED_H
#define VOK_CORE_PACKED_H

#include <vok/rows/macros_begin.h>
#include <vok/blas_packed.h>

#ifdef __cplusplus
extern "C" {
#endif

#define PRODUCT(name, ...) void vok_blas_x##name(VOK_LIST(REFERENCES, __VA_ARGS__));
#define PACK(name, ...)
#define COMPUTE(name, ...)
#include <vok/rows/packed_rows.h>

/* Packing as an ordinary matrix: dest := alpha * op(src), not transposed, with the leading dimension ldp. The
 * products that take an alpha when they are computed come with 1 here. */
#define VOK_PLAIN_PACKER(name, Scalar)                                                                    \
    void vok_blas_x##name##_pack(const char* identifier, const char* trans, const int64_t* m,             \
                                 const int64_t* n, const int64_t* k, const Scalar* alpha,                 \
                                 const void* src, const int64_t* ld, void* dest, const int64_t* ldp);
#define SCALED(name, T, queries) VOK_PLAIN_PACKER(name, T)
#define SHORT(name, T, queries) VOK_PLAIN_PACKER(name, float)
#define INTEGER(name, A, B, queries) VOK_PLAIN_PACKER(name, float)
#include <vok/rows/packed_products.inc>
#undef VOK_PLAIN_PACKER

/* The bare sums of a product of integers, for the layer to add up parts of the depth. They are stored by columns
 * without gaps: sums := (op(A) + ao) * (op(B) + bo). */
#define VOK_SUMS_ARGUMENTS(A, B)                                                                          \
    letter(transa), letter(transb), size(m), size(n), size(k), in(A, a), size(lda), value(A, ao),         \
        in(B, b), size(ldb), value(A, bo), out(double, sums)
#define SCALED(name, T, queries)
#define SHORT(name, T, queries)
#define INTEGER(name, A, B, queries)                                                                      \
    void vok_blas_x##name##_sums(VOK_LIST(REFERENCES, VOK_SUMS_ARGUMENTS(A, B)));
#include <vok/rows/packed_products.inc>

/* How the core takes part in packed products, for each kind of element: 2 if it packs and multiplies blocks
 * itself (core_blocks.h), else operands are kept as ordinary matrices. The integer products ask as well: 1 means that
 * it has no kernel for them. */
int32_t vok_blas_get_kernel_api_version(void); /* float and double */
int32_t vok_blas_get_hkernel_api_version(void);
int32_t vok_blas_get_bkernel_api_version(void);
int32_t vok_blas_get_fkernel_api_version(void);
int32_t vok_blas_get_e4m3kernel_api_version(void);
int32_t vok_blas_get_e5m2kernel_api_version(void);
int32_t vok_blas_get_ikernel_api_version(void);

#define VOK_GEMV_ARGUMENTS                                                                                \
    letter(trans), size(m), size(n), value(float, alpha), in(vok_bfloat16, a), size(lda),                 \
        in(vok_bfloat16, x), size(incx), value(float, beta), out(float, y), size(incy)
/* y := alpha * op(A) * x + beta * y for A and x of vok_bfloat16. */
void vok_blas_xgemv_bf16bf16f32(VOK_LIST(REFERENCES, VOK_GEMV_ARGUMENTS));

#ifdef __cplusplus
}
#endif

#include <vok/rows/core_packed_overloads.h>

#include <vok/rows/macros_end.h>

#endif
