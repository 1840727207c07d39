// The exported batches of transpositions.
#include "layer/transforms/transposition.hpp"

#include <vok/transforms.h>

#include "common/batch.hpp"

namespace vok::trans {

// Runs the task that make(group, matrix) gives for each matrix of a grouped batch. A negative size counts as 0.
template <class Task, class Make>
void run_groups(i64 groups, i32 int_width, Integers rows, Integers cols, Integers sizes, const Make& make)
{
    if (int_width < 0 || int_width > 2) return;
    i64 count = 0, values = 0;
    for (i64 group = 0; group < groups; ++group) {
        const i64 size = std::max<i64>(sizes[group], 0);
        count += size;
        values += size * rows[group] * cols[group];
    }
    run_batch<Task>(count, values, [&](const auto& visit) {
        i64 matrix = 0;
        for (i64 group = 0; group < groups; ++group)
            for (const i64 end = matrix + std::max<i64>(sizes[group], 0); matrix < end; ++matrix)
                visit(make(group, matrix));
    });
}

template <class T>
Copy<T> copy_task(char ordering, char trans, i64 rows, i64 cols, T alpha, const T* a, i64 lda, i64 stridea, T* b,
                  i64 ldb, i64 strideb)
{
    if (transposes(trans)) std::swap(rows, cols);
    return {rows, cols, alpha, {ordering, trans, a, lda, stridea}, {ordering, 'N', b, ldb, strideb}};
}

template <class T>
void imatcopy_batch_par(char ordering, const char* trans, const void* rows, const void* cols, const T* alpha, T** ab,
                        const void* lda, const void* ldb, uint64_t group_count, const void* group_size, i32 width)
{
    const bool narrow = width == 1;
    const Integers m{rows, narrow}, n{cols, narrow}, before{lda, narrow}, after{ldb, narrow};
    run_groups<Replacement<T>>(i64(group_count), width, m, n, {group_size, narrow}, [&](i64 g, i64 matrix) {
        return Replacement<T>{m[g], n[g], alpha[g], {ordering, trans[g], ab[matrix], before[g]}, after[g]};
    });
}

template <class T>
void omatcopy_batch_par(char ordering, const char* trans, const void* rows, const void* cols, const T* alpha,
                        const T** a, const void* lda, T** b, const void* ldb, uint64_t group_count,
                        const void* group_size, i32 width)
{
    const bool narrow = width == 1;
    const Integers m{rows, narrow}, n{cols, narrow}, ld{lda, narrow}, target_ld{ldb, narrow};
    run_groups<Copy<T>>(i64(group_count), width, m, n, {group_size, narrow}, [&](i64 g, i64 matrix) {
        return copy_task(ordering, trans[g], m[g], n[g], alpha[g], a[matrix], ld[g], 1, b[matrix], target_ld[g], 1);
    });
}

template <class T>
void imatcopy_batch_strided_par(char ordering, char trans, i64 rows, i64 cols, T alpha, T* ab, i64 lda, i64 ldb,
                                i64 stride, i64 batch_size)
{
    run_strided<Replacement<T>>(rows, cols, batch_size, [&](i64 matrix) {
        return Replacement<T>{rows, cols, alpha, {ordering, trans, ab + matrix * stride, lda}, ldb};
    });
}

template <class T>
void omatcopy_batch_strided_par(char ordering, char trans, i64 rows, i64 cols, T alpha, const T* a, i64 lda,
                                i64 stridea, T* b, i64 ldb, i64 strideb, i64 batch_size)
{
    run_strided<Copy<T>>(rows, cols, batch_size, [&](i64 matrix) {
        return copy_task(ordering, trans, rows, cols, alpha, a + matrix * stridea, lda, 1, b + matrix * strideb, ldb,
                         1);
    });
}

template <class T>
void omatadd_batch_strided_par(char ordering, char transa, char transb, i64 rows, i64 cols, T alpha, const T* a,
                               i64 lda, i64 stridea, T beta, const T* b, i64 ldb, i64 strideb, T* c, i64 ldc,
                               i64 stridec, i64 batch_size)
{
    run_strided<Sum<T>>(rows, cols, batch_size, [&](i64 matrix) {
        return Sum<T>{rows,
                      cols,
                      alpha,
                      beta,
                      {ordering, transa, a + matrix * stridea, lda},
                      {ordering, transb, b + matrix * strideb, ldb},
                      {ordering, 'N', c + matrix * stridec, ldc}};
    });
}

template <class T>
void omatadd_par(char ordering, char transa, char transb, i64 rows, i64 cols, T alpha, const T* a, i64 lda, T beta,
                 const T* b, i64 ldb, T* c, i64 ldc)
{
    omatadd_batch_strided_par(ordering, transa, transb, rows, cols, alpha, a, lda, 0, beta, b, ldb, 0, c, ldc, 0, 1);
}

template <class T>
void omatcopy2_par(char ordering, char trans, i64 rows, i64 cols, T alpha, const T* a, i64 lda, i64 stridea, T* b,
                   i64 ldb, i64 strideb)
{
    run_strided<Copy<T>>(rows, cols, 1, [&](i64) {
        return copy_task(ordering, trans, rows, cols, alpha, a, lda, stridea, b, ldb, strideb);
    });
}

}  // namespace vok::trans

extern "C" {

#define VOK_FILE <vok/rows/transposition.inc>
#define VOK_NAME(p, name) vok_trans_vok_##p##name
#define ROUTINE(letters, result, name, ...)                             \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(VALUES, __VA_ARGS__)) \
    {                                                                   \
        return vok::trans::name(VOK_LIST(NAMES, __VA_ARGS__));          \
    }
#include <vok/rows/each_sdcz.h>

}  // extern "C"
