/* LAPACK for many small matrices in one call, callable from C and C++:
 *
 *   void vok_lapack_dgetrf_batch_strided(const void* m, const void* n, double* a, ..., void* info,
 *                                        int32_t batch_lp64_flag);
 *
 * The last argument tells how wide the integers are that the others point to: 64 bits when it is 0,
 * else 32 bits. `info` gets one status for each matrix: 0, the position of a zero pivot and the like,
 * or -k when argument k is wrong, and 1000 when there was no memory; then no matrix was touched.
 *
 * Matrices that share their sizes lie a stride of elements apart (.._batch_strided), or they come in group_count
 * groups of one size each, with a pointer for every matrix (.._batch). The other arguments are those of the LAPACK
 * routine of the same name. All memory is the caller's. */
#ifndef VOK_LAPACK_BATCH_H
#define VOK_LAPACK_BATCH_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VOK_NAME(p, name) vok_lapack_##p##name
#define BATCH(letters, name, ...) \
    void VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__), int32_t batch_lp64_flag);
#define VOK_FILE <vok/rows/lapack_batch.inc>
#include <vok/rows/each_sdcz.h>
#undef VOK_FILE
#undef BATCH
#undef VOK_NAME

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
