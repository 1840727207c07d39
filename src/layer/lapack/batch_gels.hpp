// Batched least squares.
#pragma once

#include <vok/service.h>

#include "core/lapack/small_gels.hpp"
#include "layer/lapack/batch_solve.hpp"

namespace vok::lapack {

// Replaces each element by its conjugate.
template <class T> void conjugate_all(i64 m, i64 n, T* a, i64 lda)
{
    // Only the m rows of each column change; the elements between m and lda stay as they are.
    for (i64 j = 0; j < n; ++j) std::transform(a + j * lda, a + j * lda + m, a + j * lda, conjugate<T>);
}

// The kernels take N and the conjugate transpose only, which for real matrices LAPACK calls T.
template <class T> i64 gels_one(char trans, i64 m, i64 n, i64 nrhs, T* a, i64 lda, T* b, i64 ldb, T* work, i64 lwork)
{
    // A complex T is turned into the conjugate transpose of the conjugate matrix, which is the
    // same operator: 1+2i is stored as 1-2i and conjugated again by the solve.
    const bool plain = blas::as_stored(trans), conjugated = is_complex<T> && blas::is(trans, 'T');
    if (conjugated) conjugate_all(m, n, a, lda);
    i64 status = 0;
    // The cheap size test comes first, so large matrices are not scanned. B counts with max(m, n)
    // rows because it holds the right-hand sides and then the solutions. The small kernel takes no
    // workspace.
    if (small::fits(std::max(m, n), nrhs) && small::in_range(m, n, a, lda) &&
        small::in_range(std::max(m, n), nrhs, b, ldb))
        status = small::gels(plain, m, n, nrhs, a, lda, b, ldb);
    else
        core::gels(plain ? 'N' : is_complex<T> ? 'C' : 'T', m, n, nrhs, a, lda, b, ldb, work, lwork, &status);
    // Conjugating again makes what the solve left in a belong to the matrix as it was given.
    if (conjugated) conjugate_all(m, n, a, lda);
    return status;
}

template <class T>
void gels_batch_strided(const char* name, char trans, i64 m, i64 n, i64 nrhs, T* a, i64 lda, i64 stride_a, T* b,
                        i64 ldb, i64 stride_b, i64 batch_size, Results info)
{
    const StridedBatch batch(name, batch_size, info);
    if (batch.refuses({{batch_size < 0, 11},
                       {!is_operation(trans), 1},
                       {m < 0, 2},
                       {n < 0, 3},
                       {nrhs < 0, 4},
                       {lda < std::max<i64>(1, m), 6},
                       {overlap(stride_a, lda, n), 7},
                       {ldb < std::max<i64>({1, m, n}), 9},
                       {overlap(stride_b, ldb, nrhs), 10}}))
        return;
    if (m == 0 || n == 0 || batch_size == 0) return;

    T size = 1;
    i64 status = 0;
    // A length of -1 only asks for the best workspace, which comes back as the first element, for
    // complex types in its real part.
    core::gels('N', m, n, nrhs, a, lda, b, ldb, &size, -1, &status);
    const i64 lwork = std::max<i64>(1, i64(std::real(size)));
    // One workspace for each runner, not each matrix: with lwork = 100, runner 2 uses elements 200
    // to 299. The index passed to work below must therefore be the runner.
    const Buffer<T> work(runners_for(batch_size) * lwork);
    if (!work) return batch.out_of_memory();
    const double low = double(std::min(m, n)), high = double(std::max(m, n));
    // For 10 by 5 real matrices and one right-hand side: 2 * 5 * 10 * 6 = 600 products and 20
    // columns, so 700 ns.
    batch.run_with_runner(duration<T>(2 * low * high * (low + double(nrhs)), 4 * low), [&](i64 i, i64 runner) {
        return gels_one(trans, m, n, nrhs, a + i * stride_a, lda, b + i * stride_b, ldb, &work[runner * lwork], lwork);
    });
}

}  // namespace vok::lapack
