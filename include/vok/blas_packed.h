/* Matrix products of short numbers and integers, and products whose operands are packed once and then
 * used many times. Every argument goes by reference, integers have 64 bits, matrices are stored by
 * columns.
 *
 *   int64_t bytes = vok_blas_dgemm_pack_get_size("A", &m, &n, &k);
 *   vok_blas_dgemm_pack("A", "N", &m, &n, &k, &alpha, a, &lda, buffer);
 *   vok_blas_dgemm_compute("P", "N", &m, &n, &k, buffer, &lda, b, &ldb, &beta, c, &ldc);
 *
 * pack_get_size tells the bytes of the buffer for operand "A" or "B" of an m x n x k product; the caller provides
 * and frees it. pack copies op(src) into it, times alpha where it takes one. compute is gemm on operands that are
 * packed or not, and a name without these endings is gemm for its types.
 *
 * The letter P marks an operand that is a buffer. A buffer serves products of the sizes it was packed
 * for. The integer products add the offsets ao and bo to the elements of A and B, and co to C: one value
 * (offsetc F), one for each row (C) or one for each column (R). */
#ifndef VOK_BLAS_PACKED_H
#define VOK_BLAS_PACKED_H

#include <vok/rows/macros_begin.h>
#include <vok/short_types.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define PRODUCT(name, ...) void vok_blas_##name(VOK_LIST(REFERENCES, __VA_ARGS__));
#define PACK(name, ...)                                                                          \
    int64_t vok_blas_##name##_pack_get_size(const char* identifier, const int64_t* m, const int64_t* n, \
                                            const int64_t* k);                                   \
    void vok_blas_##name##_pack(VOK_LIST(REFERENCES, __VA_ARGS__));
#define COMPUTE(name, ...) void vok_blas_##name##_compute(VOK_LIST(REFERENCES, __VA_ARGS__));
#include <vok/rows/packed_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
