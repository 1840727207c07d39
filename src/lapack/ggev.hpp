// Eigenvalues and eigenvectors of a pair of real matrices. The factorization of B runs on all threads.
#pragma once

#include <vok/core_lapack.h>
#include <vok/core_service.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <type_traits>

#include "blas/letters.hpp"
#include "common/buffer.hpp"
#include "lapack/threaded.hpp"
#include "lapack/work_size.hpp"

namespace vok::lapack {

// The block width that the workspace is planned for.
constexpr i64 pair_block = 32;

// Which of argument 1 to 14 is wrong, negated; 0 for none.
inline i64 ggev_check(char jobvl, char jobvr, i64 n, i64 lda, i64 ldb, i64 ldvl, i64 ldvr)
{
    const auto is_job = [](char letter) { return blas::is(letter, 'N') || blas::is(letter, 'V'); };
    // Leading dimensions must be at least 1 even for n = 0.
    const i64 least = std::max<i64>(n, 1);
    if (!is_job(jobvl)) return -1;
    if (!is_job(jobvr)) return -2;
    if (n < 0) return -3;
    if (lda < least) return -5;
    if (ldb < least) return -7;
    // Without vectors a leading dimension of 1 is enough: for n = 5, ldvl = 1 passes with 'N' but
    // gives -12 with 'V'.
    if (ldvl < (blas::is(jobvl, 'V') ? least : 1)) return -12;
    if (ldvr < (blas::is(jobvr, 'V') ? least : 1)) return -14;
    return 0;
}

// A matrix whose largest entry lies outside [small, large] is brought to that limit, and the eigenvalues
// are brought back by the same factor.
template <class T> class Scaling {
public:
    Scaling(i64 n, T* a, i64 lda, T small, T large) : norm_(core::lange('M', n, n, a, lda, static_cast<T*>(nullptr)))
    {
        // A zero matrix is left alone, as no factor could bring it to the limit. On the early
        // return to_ stays 0, which tells undo that nothing was scaled.
        if (norm_ > 0 && norm_ < small)
            to_ = small;
        else if (norm_ > large)
            to_ = large;
        else
            return;
        scale(norm_, to_, n, n, a, lda);
    }
    void undo(i64 n, T* values) const
    {
        if (to_ > 0) scale(to_, norm_, n, 1, values, n);
    }

private:
    static void scale(T from, T to, i64 m, i64 n, T* a, i64 lda)
    {
        i64 ignored;
        core::lascl('G', 0, 0, from, to, m, n, a, lda, &ignored);
    }

    T norm_, to_ = 0;
};

// Scales each eigenvector so that its largest entry is 1. A complex pair takes two columns.
template <class T> void normalise(i64 n, T* v, i64 ldv, const T* alphai, T small)
{
    for (i64 j = 0; j < n; ++j) {
        // A negative imaginary part marks the second column of a pair, already scaled together
        // with the first.
        if (alphai[j] < 0) continue;
        const bool pair = alphai[j] > 0;
        T* const re = v + j * ldv;
        T* const im = re + ldv;
        T largest = 0;
        // A complex entry is measured by |re| + |im|, so 3 + 4i counts as 7 and no square root is
        // needed.
        for (i64 i = 0; i < n; ++i) largest = std::max(largest, std::abs(re[i]) + (pair ? std::abs(im[i]) : T(0)));
        if (largest < small) continue;
        for (i64 i = 0; i < n; ++i) re[i] *= 1 / largest;
        for (i64 i = 0; pair && i < n; ++i) im[i] *= 1 / largest;
    }
}

// Reduces the pair to Hessenberg and triangular form. The blocked method wants workspace of its own.
template <class T>
void reduce_pair(char compq, char compz, i64 n, i64 ilo, i64 ihi, T* a, i64 lda, T* b, i64 ldb, T* q, i64 ldq, T* z,
                 i64 ldz)
{
    i64 ignored;
    const i64 size = 6 * n * pair_block;
    // If the buffer can't be had, the unblocked method does the same reduction without workspace.
    if (const Buffer<T> work(size, 128); work)
        core::gghd3(compq, compz, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, work.data(), size, &ignored);
    else
        core::gghrd(compq, compz, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, &ignored);
}

template <class T>
void ggev(char jobvl, char jobvr, i64 n, T* a, i64 lda, T* b, i64 ldb, T* alphar, T* alphai, T* beta, T* vl, i64 ldvl,
          T* vr, i64 ldvr, T* work, i64 lwork, i64* info)
{
    const auto reject = [&](i64 code) {
        const i64 position = -code;
        *info = code;
        vok_serv_xerbla(std::is_same_v<T, float> ? "SGGEV" : "DGGEV", &position, 5);
    };
    if (const i64 wrong = ggev_check(jobvl, jobvr, n, lda, ldb, ldvl, ldvr)) return reject(wrong);
    *info = 0;
    // Two n hold the permutations and 6 n remain for the steps after them, of which tgevc needs
    // all. For n = 100, least is 800 and best 3900.
    const i64 least = std::max<i64>(1, 8 * n), best = std::max<i64>(1, n * (7 + pair_block));
    work[0] = work_size<T>(best);
    if (lwork < least && lwork != -1) return reject(-16);
    // A query with lwork = -1 ends here, its answer in work[0] and the matrices untouched.
    if (lwork == -1 || n == 0) return;

    const bool left = blas::is(jobvl, 'V'), right = blas::is(jobvr, 'V'), vectors = left || right;
    // In double precision this is 2^-511 / 2^-52 = 2^-459, and the upper limit is 2^459.
    const T small = std::sqrt(std::numeric_limits<T>::min()) / std::numeric_limits<T>::epsilon();
    const Scaling<T> scaling_a(n, a, lda, small, 1 / small), scaling_b(n, b, ldb, small, 1 / small);

    i64 ilo, ihi, ignored;
    T *const left_order = work, *const right_order = work + n, *const rest = work + 2 * n;
    // 'P' permutes without scaling. Only rows and columns ilo to ihi, counted from 1, still need
    // reducing.
    core::ggbal('P', n, a, lda, b, ldb, &ilo, &ihi, left_order, right_order, rest, &ignored);

    // B becomes triangular, and Q' goes to A.
    const i64 rows = ihi + 1 - ilo, columns = vectors ? n + 1 - ilo : rows;
    // Offsets of the diagonal entry (ilo, ilo): with ilo = 3 and lda = 10 it is 22, two columns
    // and two rows on. Vectors need the full Schur form, so the rows then reach to column n.
    const i64 corner_a = (ilo - 1) * (lda + 1), corner_b = (ilo - 1) * (ldb + 1);
    T *const tau = rest, *const spare = rest + rows;
    const i64 spare_size = lwork - 2 * n - rows;
    threaded::geqrf(rows, columns, b + corner_b, ldb, tau, spare, spare_size, &ignored);
    core::ormqr('L', 'T', rows, columns, rows, b + corner_b, ldb, tau, a + corner_a, lda, spare, spare_size, &ignored);
    // Q is built from the reflectors below B's diagonal, so this must come before reduce_pair,
    // which overwrites them.
    if (left) {
        const i64 corner = (ilo - 1) * (ldvl + 1);
        core::laset('F', n, n, T(0), T(1), vl, ldvl);
        if (rows > 1) core::lacpy('L', rows - 1, rows - 1, b + corner_b + 1, ldb, vl + corner + 1, ldvl);
        core::orgqr(rows, rows, rows, vl + corner, ldvl, tau, spare, spare_size, &ignored);
    }
    if (right) core::laset('F', n, n, T(0), T(1), vr, ldvr);

    // With vectors the whole pair is reduced and the rotations are gathered in vl and vr.
    // Otherwise the active block is enough, renumbered from 1 to rows.
    if (vectors)
        reduce_pair(jobvl, jobvr, n, ilo, ihi, a, lda, b, ldb, vl, ldvl, vr, ldvr);
    else
        reduce_pair('N', 'N', rows, 1, rows, a + corner_a, lda, b + corner_b, ldb, vl, ldvl, vr, ldvr);

    i64 failure;
    core::hgeqz(vectors ? 'S' : 'E', jobvl, jobvr, n, ilo, ihi, a, lda, b, ldb, alphar, alphai, beta, vl, ldvl, vr,
                ldvr, rest, lwork - 2 * n, &failure);
    // For n = 10, a failure of 7 stays 7, 13 becomes 3, and 25 or a negative one becomes 11.
    if (failure != 0) {
        *info = failure < 0 || failure > 2 * n ? n + 1 : failure > n ? failure - n : failure;
    } else if (vectors) {
        i64 columns_used;
        // The second 'B' multiplies the vectors by the Q and Z already in vl and vr, which gives
        // those of the permuted pair.
        core::tgevc(left && right ? 'B'
                    : left        ? 'L'
                                  : 'R',
                    'B', static_cast<const i64*>(nullptr), n, a, lda, b, ldb, vl, ldvl, vr, ldvr, n, &columns_used,
                    rest, &failure);
        if (failure != 0) *info = n + 2;
    }
    if (*info == 0 && left) {
        // The permutation is taken back with the orders that ggbal left at the start of work, so
        // no step between may write there.
        core::ggbak('P', 'L', n, ilo, ihi, left_order, right_order, n, vl, ldvl, &ignored);
        normalise(n, vl, ldvl, alphai, small);
    }
    if (*info == 0 && right) {
        core::ggbak('P', 'R', n, ilo, ihi, left_order, right_order, n, vr, ldvr, &ignored);
        normalise(n, vr, ldvr, alphai, small);
    }
    // This comes after normalise, which reads the signs of alphai, and also runs after a failure,
    // so that the eigenvalues found have their proper scale.
    scaling_a.undo(n, alphar);
    scaling_a.undo(n, alphai);
    scaling_b.undo(n, beta);
    // The permutation was stored over work[0], so the size is written again.
    work[0] = work_size<T>(best);
}

}  // namespace vok::lapack
