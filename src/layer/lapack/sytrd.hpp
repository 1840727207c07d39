// The reduction of a symmetric or Hermitian matrix to tridiagonal form. Half of its work is in the panels, which
// multiply the matrix by a vector for each column, and half in the updates between them.
#pragma once

#include <vok/core_lapack.h>
#include <vok/service.h>

#include "common/letters.hpp"
#include "layer/blas/threaded.hpp"
#include "layer/lapack/latrd.hpp"
#include "layer/lapack/work_size.hpp"

namespace vok::lapack {

constexpr i64 sytrd_nb = 32;
// What is left of the matrix is reduced on one thread from this order on.
template <class T> constexpr i64 sytrd_shared_from = is_complex<T> ? 200 : 350;

// C := C - V W^H - W V^H in one triangle.
template <class T> void subtract_panel(char uplo, i64 n, i64 k, const T* v, i64 ldv, const T* w, i64 ldw, T* c, i64 ldc)
{
    if constexpr (is_complex<T>)
        threaded::her2k(uplo, 'N', n, k, T(-1), v, ldv, w, ldw, Real<T>(1), c, ldc);
    else
        threaded::syr2k(uplo, 'N', n, k, T(-1), v, ldv, w, ldw, T(1), c, ldc);
}

template <class T>
void sytrd(char uplo, i64 n, T* a, i64 lda, Real<T>* d, Real<T>* e, T* tau, T* work, i64 lwork, i64* info)
{
    const bool upper = blas::is(uplo, 'U');
    // What the core's routine refuses must reach it whole.
    const bool fits = (upper || blas::is(uplo, 'L')) && lda >= n && lwork > 0;
    const bool shared = fits && n >= sytrd_shared_from<T> && vok_serv_get_max_threads() > 1;
    const LapackWork<T> w(work, lwork, shared ? n * sytrd_nb : 0);

    // Columns are reduced from the left, or for an upper triangle from the right.
    i64 left = n;
    for (; shared && w && left >= sytrd_shared_from<T>; left -= sytrd_nb) {
        const i64 first = upper ? 0 : n - left, rest = left - sytrd_nb, place = upper ? rest : first;
        T* const corner = a + first * (lda + 1);
        latrd(uplo, left, sytrd_nb, corner, lda, e + first, tau + first, w.data(), n);
        const i64 row = upper ? 0 : sytrd_nb;
        T* const reduced = upper ? a + rest * lda : corner + row;
        subtract_panel(uplo, rest, sytrd_nb, reduced, lda, w.data() + row, n, corner + row * (lda + 1), lda);
        // The panel has ones where the elements beside the diagonal belong.
        for (i64 j = place; j < place + sytrd_nb; ++j) {
            d[j] = std::real(a[j + j * lda]);
            (upper ? a[j - 1 + j * lda] : a[j + 1 + j * lda]) = upper ? e[j - 1] : e[j];
        }
    }
    const i64 first = upper ? 0 : n - left;
    core::sytrd(uplo, left, a + first * (lda + 1), lda, d + first, e + first, tau + first, left < n ? w.data() : work,
                left < n ? std::max(lwork, n * sytrd_nb) : lwork, info);
    if (shared) work[0] = work_size<T>(n * sytrd_nb);
}

}  // namespace vok::lapack
