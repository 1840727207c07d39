// Approximation of a matrix by its largest singular values and their vectors.
#pragma once

#include <vok/core_lapack.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "common/scalar.hpp"

namespace vok::core {

// What decides how many singular values are kept.
enum class Keep { rank, relative, absolute };

template <class T>
i64 gesvd(bool vectors, i64 m, i64 n, T* a, i64 lda, Real<T>* s, T* u, i64 ldu, T* vt, i64 ldvt, T* work, i64 lwork,
          Real<T>* real_work)
{
    const char job = vectors ? 'S' : 'N';
    i64 status = 0;
    if constexpr (is_complex<T>)
        core::gesvd(job, job, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, real_work, &status);
    else
        core::gesvd(job, job, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, &status);
    return status;
}

// The workspace of gesvda: elements beside a copy of the matrix, and real numbers.
template <class T> i64 gesvda_work(bool vectors, i64 m, i64 n)
{
    T size = 1;
    gesvd<T>(vectors, m, n, nullptr, m, nullptr, nullptr, m, nullptr, n, &size, -1, nullptr);
    return std::max<i64>(1, i64(std::real(size)));
}
template <class T> i64 gesvda_real_work(i64 m, i64 n) { return is_complex<T> ? 5 * std::min(m, n) : 1; }

// Keeps `rank` singular values, or those above tol (times the largest one), and sets the others to 0; rank
// becomes their number, and rest, unless it is null, the norm of what was left out. The singular vectors are
// computed when there is room for them. Returns the status of LAPACK's gesvd.
template <class T>
i64 gesvda(Keep keep, i64& rank, i64 m, i64 n, const T* a, i64 lda, Real<T>* s, T* u, i64 ldu, T* vt, i64 ldvt,
           Real<T> tol, Real<T>* rest, T* work, i64 lwork, Real<T>* real_work)
{
    const i64 count = std::min(m, n);
    for (i64 j = 0; j < n; ++j) std::copy_n(a + j * lda, m, work + j * m);
    const i64 status = gesvd(u != nullptr, m, n, work, m, s, u, ldu, vt, ldvt, work + m * n, lwork - m * n, real_work);
    if (keep != Keep::rank) {
        const Real<T> least = keep == Keep::relative ? tol * s[0] : tol;
        rank = std::find_if(s, s + count, [&](Real<T> value) { return !(value > least); }) - s;
    }
    Real<T> left_out = 0;
    for (i64 i = rank; i < count; ++i) left_out = std::hypot(left_out, std::exchange(s[i], Real<T>(0)));
    if (rest) *rest = left_out;
    return status;
}

}  // namespace vok::core
