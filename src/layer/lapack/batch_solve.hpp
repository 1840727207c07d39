// Batched solves and inverses with the factors of an LU factorization.
#pragma once

#include "layer/blas/threaded.hpp"
#include "layer/lapack/batch_factor.hpp"
#include "layer/lapack/work_size.hpp"

namespace vok::lapack {

inline bool is_operation(char trans) { return blas::is(trans, 'N') || blas::is(trans, 'T') || blas::is(trans, 'C'); }

// Also serves for inverses, with nrhs = n. For n = 10 and one real right-hand side there are 200
// products and 11 columns, about 363 ns. The added ones keep the estimate positive for n = 0, as
// run_share needs.
template <class T> double solve_duration(i64 n, i64 nrhs)
{
    return duration<T>(double(n) * double(n) * double(nrhs + 1), double(n + 1));
}

template <class T>
void getrs_batch_strided(const char* name, char trans, i64 n, i64 nrhs, const T* a, i64 lda, i64 stride_a,
                         Integers ipiv, i64 stride_ipiv, T* b, i64 ldb, i64 stride_b, i64 batch_size, Results info)
{
    const StridedBatch batch(name, batch_size, info);
    if (batch.refuses({{batch_size < 0, 12},
                       {!is_operation(trans), 1},
                       {n < 0, 2},
                       {nrhs < 0, 3},
                       {lda < std::max<i64>(1, n), 5},
                       {overlap(stride_a, lda, n), 6},
                       {stride_ipiv < n, 8},
                       {ldb < std::max<i64>(1, n), 10},
                       {overlap(stride_b, ldb, nrhs), 11}}))
        return;
    if (n == 0 || nrhs == 0 || batch_size == 0) return;
    // Here the copies are for reading: each call of work widens the pivots of its own matrix into
    // its own slice just before the solve.
    const Pivots pivots(ipiv.narrow(), batch_size, n);
    if (!pivots) return batch.out_of_memory();
    batch.run(solve_duration<T>(n, nrhs), [&](i64 i) {
        const T* const lu = a + i * stride_a;
        const i64* const interchanges = pivots.read(i, ipiv.address(i * stride_ipiv));
        T* const x = b + i * stride_b;
        i64 status = 0;
        // The choice depends on the sizes alone, so all matrices of a call take the same path. The
        // small kernel gives no status, which leaves the 0.
        if (small::getrs_pays<T>(n, nrhs))
            small::getrs(trans, n, nrhs, lu, lda, interchanges, x, ldb);
        else
            core::getrs(trans, n, nrhs, lu, lda, interchanges, x, ldb, &status);
        return status;
    });
}

template <class T>
void getrsnp_batch_strided(const char* name, char trans, i64 n, i64 nrhs, const T* a, i64 lda, i64 stride_a, T* b,
                           i64 ldb, i64 stride_b, i64 batch_size, Results info)
{
    const StridedBatch batch(name, batch_size, info);
    if (batch.refuses({{batch_size < 0, 10},
                       {!is_operation(trans), 1},
                       {n < 0, 2},
                       {nrhs < 0, 3},
                       {lda < std::max<i64>(1, n), 5},
                       {overlap(stride_a, lda, n), 6},
                       {ldb < std::max<i64>(1, n), 8},
                       {overlap(stride_b, ldb, nrhs), 9}}))
        return;
    if (n == 0 || nrhs == 0) return;
    const bool plain = blas::as_stored(trans);
    batch.run(solve_duration<T>(n, nrhs), [&](i64 i) {
        const T* const lu = a + i * stride_a;
        T* const x = b + i * stride_b;
        if (small::getrs_pays<T>(n, nrhs)) {
            // The null pointer stands for no interchanges.
            small::getrs(trans, n, nrhs, lu, lda, nullptr, x, ldb);
        } else {
            // The order of the triangles depends on trans. A = L * U is undone by L first and then
            // U, but its transpose is the transpose of U times that of L, so U comes first. L has
            // the unit diagonal in both cases, which is why 'U' and 'N' for the diagonal change
            // places along with the triangle.
            threaded::trsm('L', plain ? 'L' : 'U', trans, plain ? 'U' : 'N', n, nrhs, T(1), lu, lda, x, ldb);
            threaded::trsm('L', plain ? 'U' : 'L', trans, plain ? 'N' : 'U', n, nrhs, T(1), lu, lda, x, ldb);
        }
        // The division by the diagonal of U is not examined here, so the status is 0 whatever the
        // factors hold.
        return i64(0);
    });
}

// Writes the inverse of the matrix with these factors to another place. Returns the position of the first
// zero on the diagonal of U, or 0; with a zero, the result has infinite elements.
template <class T> i64 invert(i64 n, const T* lu, i64 lda, Integers ipiv, T* inverse, i64 ldinv)
{
    // Going backwards leaves the smallest position: with zeros in columns 2 and 4, zero becomes 4
    // and then 2. The factors must not share memory with the inverse, which is filled before they
    // are used.
    i64 zero = 0;
    for (i64 j = n - 1; j >= 0; --j)
        if (lu[j + j * lda] == T(0)) zero = j + 1;
    // The unit matrix with its rows interchanged: follow the one of each column.
    for (i64 j = 0; j < n; ++j) {
        // Row of the one in column j, moved by each interchange in turn. With ipiv = {3, 3, 3} and
        // j = 0 it goes from 0 to 2, then back to 1, and stays there. The order of i matters, as
        // later interchanges act on the result of earlier ones.
        i64 row = j;
        for (i64 i = 0; i < n; ++i) {
            // Pivots count from 1, rows here from 0.
            const i64 other = ipiv[i] - 1;
            if (row == i)
                row = other;
            else if (row == other)
                row = i;
        }
        std::fill_n(inverse + j * ldinv, n, T(0));
        inverse[row + j * ldinv] = T(1);
    }
    // The interchanges are already in the right-hand side, so both paths solve with L and U only.
    // Passing the pivots as well would apply them twice.
    if (small::fits(n, n)) {
        small::getrs('N', n, n, lu, lda, nullptr, inverse, ldinv);
    } else {
        threaded::trsm('L', 'L', 'N', 'U', n, n, T(1), lu, lda, inverse, ldinv);
        threaded::trsm('L', 'U', 'N', 'N', n, n, T(1), lu, lda, inverse, ldinv);
    }
    return zero;
}

template <class T>
void getri_oop_batch_strided(const char* name, i64 n, const T* a, i64 lda, i64 stride_a, Integers ipiv, i64 stride_ipiv,
                             T* ainv, i64 ldainv, i64 stride_ainv, i64 batch_size, Results info)
{
    const StridedBatch batch(name, batch_size, info);
    if (batch.refuses({{batch_size < 0, 10},
                       {n < 0, 1},
                       {lda < std::max<i64>(1, n), 3},
                       {overlap(stride_a, lda, n), 4},
                       {stride_ipiv < n, 6},
                       {ldainv < std::max<i64>(1, n), 8},
                       {overlap(stride_ainv, ldainv, n), 9}}))
        return;
    if (n == 0) return;
    batch.run(solve_duration<T>(n, n), [&](i64 i) {
        // invert reads pivots one by one through Integers, which handles both widths, so no copies
        // are made and this routine cannot run out of memory for them.
        const Integers pivots(ipiv.address(i * stride_ipiv), ipiv.narrow());
        return invert(n, a + i * stride_a, lda, pivots, ainv + i * stride_ainv, ldainv);
    });
}

template <class T>
void getri_oop_batch(const char* name, Integers n, const T* const* a, Integers lda, const void* const* ipiv,
                     T* const* ainv, Integers ldainv, i64 group_count, Integers group_size, Results info)
{
    GroupedBatch batch(name, group_count, group_size, info);
    if (batch.refuses(7, 8, [&](i64 g) {
            // Both leading dimensions have the same lower bound, which is 1 even for empty
            // matrices.
            const i64 rows = std::max<i64>(1, n[g]);
            return first_wrong({{n[g] < 0, 1}, {lda[g] < rows, 3}, {ldainv[g] < rows, 6}});
        }))
        return;
    // The pivots are untyped pointers, so info supplies their width. Pointers are indexed by the
    // number i running through all groups, sizes by g.
    batch.run(
        [&](i64 g) { return solve_duration<T>(n[g], n[g]); },
        [&](i64 g, i64 i) { return invert(n[g], a[i], lda[g], Integers(ipiv[i], info.narrow()), ainv[i], ldainv[g]); });
}

template <class T>
void getri_batch_strided(const char* name, i64 n, T* a, i64 lda, i64 stride_a, Integers ipiv, i64 stride_ipiv, T* work,
                         i64 lwork, i64 batch_size, Results info)
{
    const StridedBatch batch(name, batch_size, info);
    if (batch.refuses(
            {{batch_size < 0, 9}, {n < 0, 1}, {lda < n, 3}, {overlap(stride_a, lda, n), 4}, {stride_ipiv < n, 6}}))
        return;
    if (n == 0 || batch_size == 0) return;
    // The query comes after the checks of the sizes but before that of lwork, for which -1 is
    // valid. It asks for one matrix and multiplies by the number of matrices, because each gets
    // its own part of work.
    if (lwork == -1) {
        T one;
        i64 status = 0;
        core::getri(n, static_cast<T*>(nullptr), lda, nullptr, &one, -1, &status);
        work[0] = work_size<T>(batch_size * i64(std::real(one)));
        return;
    }
    if (batch.refuses({{lwork < -1, 8}})) return;
    // Equal parts, rounded down: lwork = 100 for 8 matrices gives 12 each and leaves 4 unused.
    // batch_size is not zero here, thanks to the return above.
    const i64 share = lwork / batch_size;
    const Pivots pivots(ipiv.narrow(), batch_size, n);
    if (!pivots) return batch.out_of_memory();
    batch.run(solve_duration<T>(n, n), [&](i64 i) {
        T* const matrix = a + i * stride_a;
        const i64* const interchanges = pivots.read(i, ipiv.address(i * stride_ipiv));
        // The small kernel takes no workspace, yet it is used only if the share reaches n. A
        // shorter share goes to core::getri, which is told its length and gives the status.
        if (small::fits(n, n) && share >= n) return small::getri(n, matrix, lda, interchanges);
        i64 status = 0;
        core::getri(n, matrix, lda, interchanges, work + i * share, share, &status);
        return status;
    });
}

}  // namespace vok::lapack
