/* Many BLAS operations of one kind in one call. Each routine has two forms:
 *
 *   vok_blas_dgemm_batch(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc,
 *                        group_count, group_size, batch_lp64_flag)
 *
 * Operations come in groups, whose number group_count points to. group_size, letters, sizes, scalars and leading
 * dimensions are arrays with an entry for each group; a, b and c have a pointer for each operation, group after group.
 * All integers have 64 bits when the flag is 0, and 32 bits otherwise.
 *
 *   vok_blas_dgemm_batch_strided(transa, transb, m, n, k, alpha, a, lda, stride_a, b, ldb, stride_b, beta,
 *                                c, ldc, stride_c, batch_size)
 *
 * All operations share everything, and each operand lies a stride of elements after the one before.
 *
 * Operations come one after the other, and each sees what those before it wrote. Only the general matrix products
 * (gemm) of a group run at the same time, unless results begin at one place: several may add to one matrix, and do it
 * in their order. In no other way may one of them write what another one uses. */
#ifndef VOK_BLAS_BATCH_H
#define VOK_BLAS_BATCH_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

// Parameters of the two forms.
#define VOK_GROUPED_letter(x) , const char* x
#define VOK_GROUPED_size(x) , const void* x
#define VOK_GROUPED_value(type, x) , const type* x
#define VOK_GROUPED_in(type, x, ld) , const type* const* x, const void* ld
#define VOK_GROUPED_out(type, x, ld) , type* const* x, const void* ld

#define VOK_STRIDED_letter(x) , const char* x
#define VOK_STRIDED_size(x) , const int64_t* x
#define VOK_STRIDED_value(type, x) , const type* x
#define VOK_STRIDED_in(type, x, ld) , const type* x, const int64_t* ld, const int64_t* stride_##x
#define VOK_STRIDED_out(type, x, ld) , type* x, const int64_t* ld, const int64_t* stride_##x

#ifdef __cplusplus
extern "C" {
#endif

#define VOK_NAME(p, name) vok_blas_##p##name
#define BATCH(letters, name, ...)                                                                          \
    void VOK_##letters(VOK_NAME, name##_batch)(VOK_LIST(GROUPED, __VA_ARGS__), const void* group_count,    \
                                               const void* group_size, int32_t batch_lp64_flag);           \
    void VOK_##letters(VOK_NAME, name##_batch_strided)(VOK_LIST(STRIDED, __VA_ARGS__),                     \
                                                       const int64_t* batch_size);
#include <vok/rows/blas_batch_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
