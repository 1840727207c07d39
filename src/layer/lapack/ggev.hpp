// Eigenvalues and eigenvectors of a pair of real matrices. The factorization of B runs on all threads.
#pragma once

#include <vok/core_lapack.h>
#include <vok/core_service.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <type_traits>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "layer/lapack/threaded.hpp"
#include "layer/lapack/work_size.hpp"

namespace vok::lapack {

// The block width that the workspace is planned for.
constexpr i64 pair_block = 32;

// Which of argument 1 to 14 is wrong, negated; 0 for none.
inline i64 ggev_check(char jobvl, char jobvr, i64 n, i64 lda, i64 ldb, i64 ldvl, i64 ldvr)
{
    const auto is_job = [](char letter) { return blas::is(letter, 'N') || blas::is(letter, 'V'); };
    const i64 least = std::max<i64>(n, 1);
    if (!is_job(jobvl)) return -1;
    if (!is_job(jobvr)) return -2;
    if (n < 0) return -3;
    if (lda < least) return -5;
    if (ldb < least) return -7;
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
        if (norm_ > 0 && norm_ < small)
            to_ = small;
        else if (norm_ > large)
            to_ = large;
        else
            return;
        scale(norm_, to_, n, n, a, lda);
    }
    bool found_finite_entries() const { return std::isfinite(norm_); }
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

template <class T> struct Matrix {
    T* data;
    i64 ld;
    T* at(i64 i, i64 j) const { return data + (i - 1) + (j - 1) * ld; }  // from 1, as LAPACK counts
};

// Scales each eigenvector so that its largest entry is 1. A complex pair takes two columns.
template <class T> void normalise(i64 n, Matrix<T> v, const T* alphai, T small)
{
    for (i64 j = 0; j < n; ++j) {
        if (alphai[j] < 0) continue;
        const bool pair = alphai[j] > 0;
        T* const re = v.data + j * v.ld;
        T* const im = re + v.ld;
        T largest = 0;
        for (i64 i = 0; i < n; ++i) largest = std::max(largest, std::abs(re[i]) + (pair ? std::abs(im[i]) : T(0)));
        if (largest < small) continue;
        for (i64 i = 0; i < n; ++i) re[i] *= 1 / largest;
        for (i64 i = 0; pair && i < n; ++i) im[i] *= 1 / largest;
    }
}

// The step that runs on all threads: B = Q R in the rows from ilo on, A := Q' A, and Q goes to `left` if that
// isn't null. `work` holds the reflectors' factors and what their use takes.
template <class T>
void make_triangular(i64 n, i64 ilo, i64 rows, i64 columns, Matrix<T> a, Matrix<T> b, Matrix<T> left, T* work,
                     i64 lwork)
{
    i64 ignored;
    T *const tau = work, *const spare = work + rows;
    const i64 size = lwork - rows;
    threaded::geqrf(rows, columns, b.at(ilo, ilo), b.ld, tau, spare, size, &ignored);
    threaded::ormqr('L', 'T', rows, columns, rows, b.at(ilo, ilo), b.ld, tau, a.at(ilo, ilo), a.ld, spare, size,
                    &ignored);
    if (!left.data) return;
    core::laset('F', n, n, T(0), T(1), left.data, left.ld);
    if (rows > 1) core::lacpy('L', rows - 1, rows - 1, b.at(ilo + 1, ilo), b.ld, left.at(ilo + 1, ilo), left.ld);
    threaded::orgqr(rows, rows, rows, left.at(ilo, ilo), left.ld, tau, spare, size, &ignored);
}

// Reduces the pair to Hessenberg and triangular form. The blocked method wants workspace of its own.
template <class T>
void reduce_pair(char compq, char compz, i64 n, i64 ilo, i64 ihi, Matrix<T> a, Matrix<T> b, Matrix<T> q, Matrix<T> z)
{
    i64 ignored;
    const i64 size = 6 * n * pair_block;
    if (const Buffer<T> work(size, 128); work)
        core::gghd3(compq, compz, n, ilo, ihi, a.data, a.ld, b.data, b.ld, q.data, q.ld, z.data, z.ld, work.data(),
                    size, &ignored);
    else
        core::gghrd(compq, compz, n, ilo, ihi, a.data, a.ld, b.data, b.ld, q.data, q.ld, z.data, z.ld, &ignored);
}

// Computes the pair's eigenvalues, and of the matrices in left and right those that aren't null. Returns what
// LAPACK reports as info.
template <class T>
i64 solve_pair(i64 n, Matrix<T> a, Matrix<T> b, T* alphar, T* alphai, T* beta, Matrix<T> left, Matrix<T> right, T small,
               T* work, i64 lwork)
{
    i64 ilo, ihi, ignored, failure;
    T *const left_order = work, *const right_order = work + n, *const rest = work + 2 * n;
    core::ggbal('P', n, a.data, a.ld, b.data, b.ld, &ilo, &ihi, left_order, right_order, rest, &ignored);

    const bool vectors = left.data || right.data;
    const char jobvl = left.data ? 'V' : 'N', jobvr = right.data ? 'V' : 'N';
    const i64 rows = ihi + 1 - ilo, columns = vectors ? n + 1 - ilo : rows;
    make_triangular(n, ilo, rows, columns, a, b, left, rest, lwork - 2 * n);
    if (right.data) core::laset('F', n, n, T(0), T(1), right.data, right.ld);
    if (vectors)
        reduce_pair(jobvl, jobvr, n, ilo, ihi, a, b, left, right);
    else
        reduce_pair('N', 'N', rows, 1, rows, {a.at(ilo, ilo), a.ld}, {b.at(ilo, ilo), b.ld}, left, right);

    core::hgeqz(vectors ? 'S' : 'E', jobvl, jobvr, n, ilo, ihi, a.data, a.ld, b.data, b.ld, alphar, alphai, beta,
                left.data, left.ld, right.data, right.ld, rest, lwork - 2 * n, &failure);
    if (failure != 0) return failure < 0 || failure > 2 * n ? n + 1 : failure > n ? failure - n : failure;
    if (!vectors) return 0;

    const char side = !right.data ? 'L' : left.data ? 'B' : 'R';
    core::tgevc(side, 'B', static_cast<const i64*>(nullptr), n, a.data, a.ld, b.data, b.ld, left.data, left.ld,
                right.data, right.ld, n, &ignored, rest, &failure);
    if (failure != 0) return n + 2;
    for (const bool of_left : {true, false}) {
        const Matrix<T> v = of_left ? left : right;
        if (!v.data) continue;
        core::ggbak('P', of_left ? 'L' : 'R', n, ilo, ihi, left_order, right_order, n, v.data, v.ld, &ignored);
        normalise(n, v, alphai, small);
    }
    return 0;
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
    const i64 least = std::max<i64>(1, 8 * n), best = std::max<i64>(1, n * (7 + pair_block));
    work[0] = work_size<T>(best);
    if (lwork < least && lwork != -1) return reject(-16);
    if (lwork == -1 || n == 0) return;

    const T small = std::sqrt(std::numeric_limits<T>::min()) / std::numeric_limits<T>::epsilon();
    const Scaling<T> scaling_a(n, a, lda, small, 1 / small), scaling_b(n, b, ldb, small, 1 / small);
    const Matrix<T> left{blas::is(jobvl, 'V') ? vl : nullptr, ldvl}, right{blas::is(jobvr, 'V') ? vr : nullptr, ldvr};
    if (scaling_a.found_finite_entries() && scaling_b.found_finite_entries()) {
        *info = solve_pair<T>(n, {a, lda}, {b, ldb}, alphar, alphai, beta, left, right, small, work, lwork);
        scaling_a.undo(n, alphar);
        scaling_a.undo(n, alphai);
        scaling_b.undo(n, beta);
    } else {
        // The search refuses such entries itself, but never sees those that balancing has taken out.
        for (T* const values : {alphar, alphai, beta}) std::fill_n(values, n, std::numeric_limits<T>::quiet_NaN());
        *info = n;
    }
    work[0] = work_size<T>(best);
}

}  // namespace vok::lapack
