// Batched factorizations: LU with and without row interchanges, and Cholesky.
#pragma once

#include <vok/core_lapack.h>

#include "common/letters.hpp"
#include "core/lapack/getrfnp.hpp"
#include "core/lapack/small_factor.hpp"
#include "layer/lapack/batch.hpp"
#include "layer/lapack/threaded.hpp"

namespace vok::lapack {

namespace small = core::small;

// About how long `products` products of matrix elements take, in nanoseconds, when `columns` columns have to
// be searched, scaled or divided.
template <class T> double duration(double products, double columns)
{
    // The flop factor must stay in double. With 600 products and 10 columns this gives 300 + 100 =
    // 400 ns for real elements, and 300 + 400 = 700 ns for complex ones.
    return 30 * columns + products * (is_complex<T> ? 4 : 1) / 6;
}

template <class T> double lu_duration(i64 m, i64 n)
{
    // Orders the sides so that a wide matrix is estimated like a tall one. For 100 by 100 the
    // products are 10000 * 66.7 / 2, about 333333, hence some 58600 ns for real elements. The
    // extra column keeps the estimate above zero for empty matrices in a group, because run_share
    // divides by it.
    const double high = double(std::max(m, n)), low = double(std::min(m, n));
    return duration<T>(low * low * (high - low / 3) / 2, low + 1);
}

// Fewer matrices than threads: the large ones are factored by several threads each.
inline bool few(i64 matrices) { return matrices < threads_to_cut_for(); }

// Factors one matrix by the narrowest means that fits: the small kernel, then, if alone, the
// threaded routine, otherwise the serial core. The pivots must have 64 bits here, which Pivots
// sees to.
template <class T> i64 getrf_one(bool alone, i64 m, i64 n, T* a, i64 lda, i64* ipiv)
{
    if (small::fits(m, n)) return small::getrf(m, n, a, lda, ipiv);
    i64 status = 0;
    if (alone)
        threaded::getrf(m, n, a, lda, ipiv, &status);
    else
        core::getrf(m, n, a, lda, ipiv, &status);
    return status;
}

template <class T>
void getrf_batch_strided(const char* name, i64 m, i64 n, T* a, i64 lda, i64 stride_a, Results ipiv, i64 stride_ipiv,
                         i64 batch_size, Results info)
{
    const StridedBatch batch(name, batch_size, info);
    const i64 steps = std::min(m, n);
    // The first true entry wins, so the count comes before the sizes. Each position is that of the
    // argument in the C call. For n = 2 and lda = 4 the matrices must lie at least 8 elements
    // apart.
    if (batch.refuses({{batch_size < 0, 8},
                       {m < 0, 1},
                       {n < 0, 2},
                       {lda < std::max<i64>(1, m), 4},
                       {overlap(stride_a, lda, n), 5},
                       {stride_ipiv < steps, 7}}))
        return;
    if (steps == 0 || batch_size == 0) return;
    // Narrow pivots need a slice of `steps` elements for each matrix, so threads working on
    // different matrices share none.
    const Pivots pivots(ipiv.narrow(), batch_size, steps);
    if (!pivots) return batch.out_of_memory();
    const bool alone = few(batch_size);
    batch.run(lu_duration<T>(m, n), [&](i64 i) {
        return pivots.written(i, ipiv.address(i * stride_ipiv), steps,
                              [&](i64* to) { return getrf_one(alone, m, n, a + i * stride_a, lda, to); });
    });
}

template <class T>
void getrf_batch(const char* name, Integers m, Integers n, T* const* a, Integers lda, void* const* ipiv,
                 i64 group_count, Integers group_size, Results info)
{
    GroupedBatch batch(name, group_count, group_size, info);
    // Besides checking, this adds up the matrices of all groups, so batch.matrices() may be used
    // only after it. It also returns true when there are none.
    if (batch.refuses(6, 7, [&](i64 g) {
            return first_wrong({{m[g] < 0, 1}, {n[g] < 0, 2}, {lda[g] < std::max<i64>(1, m[g]), 4}});
        }))
        return;
    // All slices for pivots get the length of the longest vector. Groups of 5 by 3 and 4 by 8 need
    // 3 and 4 pivots, so matrix i starts at 4 * i whatever its group.
    i64 most_steps = 0;
    for (i64 g = 0; g < group_count; ++g) most_steps = std::max(most_steps, std::min(m[g], n[g]));
    // The pivot vectors come as untyped pointers, so their width is taken from info.
    const Pivots pivots(info.narrow(), batch.matrices(), most_steps);
    if (!pivots) return batch.out_of_memory();
    const bool alone = few(batch.matrices());
    batch.run([&](i64 g) { return lu_duration<T>(m[g], n[g]); },
              [&](i64 g, i64 i) {
                  // Sizes go by the group g, but a and ipiv by i, which runs on through all
                  // groups. Only the group's own number of pivots is copied back.
                  return pivots.written(i, ipiv[i], std::min(m[g], n[g]),
                                        [&](i64* to) { return getrf_one(alone, m[g], n[g], a[i], lda[g], to); });
              });
}

template <class T>
void getrfnp_batch_strided(const char* name, i64 m, i64 n, T* a, i64 lda, i64 stride_a, i64 batch_size, Results info)
{
    const StridedBatch batch(name, batch_size, info);
    if (batch.refuses({{batch_size < 0, 6},
                       {m < 0, 1},
                       {n < 0, 2},
                       {lda < std::max<i64>(1, m), 4},
                       {overlap(stride_a, lda, n), 5}}))
        return;
    if (m == 0 || n == 0) return;
    // Without interchanges there are no pivots to widen, so the kernel's result goes straight into
    // the status.
    batch.run(lu_duration<T>(m, n), [&](i64 i) { return core::getrfnp(m, n, a + i * stride_a, lda); });
}

template <class T>
void getrfnp_batch(const char* name, Integers m, Integers n, T* const* a, Integers lda, i64 group_count,
                   Integers group_size, Results info)
{
    GroupedBatch batch(name, group_count, group_size, info);
    if (batch.refuses(5, 6, [&](i64 g) {
            return first_wrong({{m[g] < 0, 1}, {n[g] < 0, 2}, {lda[g] < std::max<i64>(1, m[g]), 4}});
        }))
        return;
    batch.run([&](i64 g) { return lu_duration<T>(m[g], n[g]); },
              [&](i64 g, i64 i) { return core::getrfnp(m[g], n[g], a[i], lda[g]); });
}

inline bool is_triangle(char uplo) { return blas::is(uplo, 'U') || blas::is(uplo, 'L'); }

template <class T>
void potrf_batch_strided(const char* name, char uplo, i64 n, T* a, i64 lda, i64 stride_a, i64 batch_size, Results info)
{
    const StridedBatch batch(name, batch_size, info);
    if (batch.refuses({{batch_size < 0, 6},
                       {!is_triangle(uplo), 1},
                       {n < 0, 2},
                       {lda < std::max<i64>(1, n), 4},
                       {overlap(stride_a, lda, n), 5}}))
        return;
    if (n == 0) return;
    // Half the time of LU, since only one triangle is factored.
    batch.run(lu_duration<T>(n, n) / 2, [&](i64 i) {
        if (small::potrf_pays<T>(n)) return small::potrf(uplo, n, a + i * stride_a, lda);
        i64 status = 0;
        if (few(batch_size))
            threaded::potrf(uplo, n, a + i * stride_a, lda, &status);
        else
            core::potrf(uplo, n, a + i * stride_a, lda, &status);
        return status;
    });
}

}  // namespace vok::lapack
