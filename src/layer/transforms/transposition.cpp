// The exported batches of transpositions.
#include "layer/transforms/transposition.hpp"

#include <vok/transforms.h>

#include "common/batch.hpp"

namespace vok::trans {

template <class T>
Copy<T> copy_task(char ordering, char trans, i64 rows, i64 cols, T alpha, Operands<const T> a, i64 lda, i64 stridea,
                  Operands<T> b, i64 ldb, i64 strideb)
{
    // The caller gives the shape of a as stored, while Copy counts in rows and columns of b: a 2 x
    // 3 matrix under 'T' becomes a task of 3 x 2. Copy::run swaps each piece back for the core.
    if (transposes(trans)) std::swap(rows, cols);
    return {rows, cols, alpha, {ordering, trans, a, lda, stridea}, {ordering, 'N', b, ldb, strideb}};
}

template <class T>
void imatcopy_batch_par(char ordering, const char* trans, const void* rows, const void* cols, const T* alpha, T** ab,
                        const void* lda, const void* ldb, uint64_t group_count, const void* group_size, i32 width)
{
    // Widths 0 and 2 both read the integer arrays as i64, width 1 as the narrow type. With any
    // other, nothing is read or written.
    if (width < 0 || width > 2) return;
    const bool narrow = width == 1;
    const Integers m{rows, narrow}, n{cols, narrow}, before{lda, narrow}, after{ldb, narrow};
    // Shape, letter and factor hold for a group, but the pointers run on through the groups: with
    // sizes 2 and 3, the second group has ab[2] to ab[4]. run_batch may call this repeatedly for a
    // group, and from several threads, so it must only read.
    run_batch(i64(group_count), {group_size, narrow}, [&](i64 g) {
        return Replacement<T>{m[g], n[g], alpha[g], {ordering, trans[g], Operands<T>(ab), before[g]}, after[g]};
    });
}

template <class T>
void omatcopy_batch_par(char ordering, const char* trans, const void* rows, const void* cols, const T* alpha,
                        const T** a, const void* lda, T** b, const void* ldb, uint64_t group_count,
                        const void* group_size, i32 width)
{
    if (width < 0 || width > 2) return;
    const bool narrow = width == 1;
    const Integers m{rows, narrow}, n{cols, narrow}, ld{lda, narrow}, target_ld{ldb, narrow};
    run_batch(i64(group_count), {group_size, narrow}, [&](i64 g) {
        return copy_task<T>(ordering, trans[g], m[g], n[g], alpha[g], Operands<const T>(a), ld[g], 1, Operands<T>(b),
                            target_ld[g], 1);
    });
}

template <class T>
void imatcopy_batch_strided_par(char ordering, char trans, i64 rows, i64 cols, T alpha, T* ab, i64 lda, i64 ldb,
                                i64 stride, i64 batch_size)
{
    // A single group, whose size is read through the parameter's address; the 0 says that it is an
    // i64.
    run_batch(1, {&batch_size, 0}, [&](i64) {
        return Replacement<T>{rows, cols, alpha, {ordering, trans, {ab, stride}, lda}, ldb};
    });
}

template <class T>
void omatcopy_batch_strided_par(char ordering, char trans, i64 rows, i64 cols, T alpha, const T* a, i64 lda,
                                i64 stridea, T* b, i64 ldb, i64 strideb, i64 batch_size)
{
    run_batch(1, {&batch_size, 0}, [&](i64) {
        return copy_task<T>(ordering, trans, rows, cols, alpha, {a, stridea}, lda, 1, {b, strideb}, ldb, 1);
    });
}

template <class T>
void omatadd_batch_strided_par(char ordering, char transa, char transb, i64 rows, i64 cols, T alpha, const T* a,
                               i64 lda, i64 stridea, T beta, const T* b, i64 ldb, i64 strideb, T* c, i64 ldc,
                               i64 stridec, i64 batch_size)
{
    // Here rows and cols are those of c already, so nothing is swapped: for a c of 2 x 3, an
    // operand under 'T' is stored as 3 x 2.
    run_batch(1, {&batch_size, 0}, [&](i64) {
        return Sum<T>{rows,
                      cols,
                      alpha,
                      beta,
                      {ordering, transa, {a, stridea}, lda},
                      {ordering, transb, {b, strideb}, ldb},
                      {ordering, 'N', {c, stridec}, ldc}};
    });
}

template <class T>
void omatadd_par(char ordering, char transa, char transb, i64 rows, i64 cols, T alpha, const T* a, i64 lda, T beta,
                 const T* b, i64 ldb, T* c, i64 ldc)
{
    // With one matrix there is no next one to step to, so the strides are 0. A large sum can still
    // be cut among threads.
    omatadd_batch_strided_par(ordering, transa, transb, rows, cols, alpha, a, lda, 0, beta, b, ldb, 0, c, ldc, 0, 1);
}

template <class T>
void omatcopy2_par(char ordering, char trans, i64 rows, i64 cols, T alpha, const T* a, i64 lda, i64 stridea, T* b,
                   i64 ldb, i64 strideb)
{
    const i64 one = 1;
    run_batch(1, {&one, 0}, [&](i64) {
        // The strides lie between neighbouring values inside the matrix here, not between
        // matrices: with column-major order, 'N', lda 10 and stridea 2, the value in row 1 and
        // column 3 is at 1 * 2 + 3 * 10 = 32.
        return copy_task<T>(ordering, trans, rows, cols, alpha, {a, 0}, lda, stridea, {b, 0}, ldb, strideb);
    });
}

}  // namespace vok::trans

extern "C" {

#define VOK_FILE <vok/rows/transposition.inc>
#define VOK_NAME(p, name) vok_trans_vok_##p##name
// The call names no type: T is deduced from the arguments.
#define ROUTINE(letters, result, name, ...)                             \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(VALUES, __VA_ARGS__)) \
    {                                                                   \
        return vok::trans::name(VOK_LIST(NAMES, __VA_ARGS__));          \
    }
#include <vok/rows/each_sdcz.h>

}  // extern "C"
