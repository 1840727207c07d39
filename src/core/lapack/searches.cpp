// LAPACK's searches for eigenvalues and singular values take very long when an entry isn't finite, and some never end.
// The linker leads all calls of them here, those from inside LAPACK too. Such a matrix is refused, in the same way as
// the searches report that they found no value. One search, which gives up on values that exist, is completed, and
// that for singular vectors, which is slow, is replaced.
#include <vok/types.h>

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <limits>
#include <numeric>

#include "common/letters.hpp"
#include "common/scalar.hpp"
#include "core/lapack/bidiagonal_qr.hpp"

namespace vok::core {
namespace {

bool is_finite(float x) { return std::isfinite(x); }
bool is_finite(double x) { return std::isfinite(x); }
template <class R> bool is_finite(std::complex<R> x) { return is_finite(x.real()) && is_finite(x.imag()); }

template <class T> bool all_finite(i64 n, const T* x)
{
    return std::all_of(x, x + n, [](T entry) { return is_finite(entry); });
}

template <class... T> bool refuse(i64 n, i64 status, i64* info, T*... values)
{
    (std::fill_n(values, n, T(std::numeric_limits<double>::quiet_NaN())), ...);
    *info = status;
    return true;
}

// For a diagonal d and its neighbour e.
template <class R> bool refuse_diagonals(i64 n, R* d, const R* e, i64 status, i64* info)
{
    if (status < 1 || (all_finite(n, d) && all_finite(n - 1, e))) return false;
    return refuse(n, status, info, d);
}

constexpr i64 own_search_from = 5;  // LAPACK's is quicker on smaller matrices

// Singular vectors are found by our own search, which is several times as fast. False if that has to leave them to
// LAPACK's.
template <class T>
bool solve_bidiagonal(char uplo, i64 n, i64 columns, i64 rows, i64 others, Real<T>* d, Real<T>* e, T* vt, i64 ldvt,
                      T* u, i64 ldu, i64* info)
{
    const bool lower = blas::is(uplo, 'L');
    if (n < own_search_from || columns < 0 || rows < 0 || others != 0 || columns + rows < 1 ||
        (!lower && !blas::is(uplo, 'U')) || (columns > 0 && ldvt < n) || ldu < std::max<i64>(rows, 1))
        return false;
    BidiagonalQr<T> search(n, d, e, columns, vt, ldvt, rows, u, ldu);
    if (!search) return false;
    if (lower) search.make_upper();
    *info = search.run();
    return true;
}

// Whether rows and columns ilo to ihi, which a search works on, are finite down to `below` diagonals below the main
// one. Queries and wrong arguments aren't looked at.
template <class T> bool finite_window(i64 n, i64 ilo, i64 ihi, i64 lwork, const T* a, i64 ld, i64 below)
{
    if (lwork == -1 || ilo < 1 || ilo >= ihi || ihi > n || ld < n) return true;
    for (i64 j = ilo - 1; j < ihi; ++j)
        if (!all_finite(std::min(j + 1 + below, ihi) - (ilo - 1), a + ilo - 1 + j * ld)) return false;
    return true;
}

// The largest eigenvalue of diag(p) + rho z z', for poles p in ascending order: the root behind the last pole q of
//
//     1 + rho sum_i z_i^2 / (p_i - root) = 0.
//
// It is found by the distance from q, which lies between rho z_n^2 and rho z'z. `differences` become p_i - root.
template <class R> void find_last_root(i64 n, const R* poles, const R* z, R* differences, R rho, R* root)
{
    const R last = poles[n - 1];
    R low = rho * z[n - 1] * z[n - 1], high = rho * std::inner_product(z, z + n, z, R(0));
    for (R middle = std::sqrt(low) * std::sqrt(high); low < middle && middle < high;
         middle = std::sqrt(low) * std::sqrt(high)) {
        R sum = 1;
        for (i64 i = 0; i < n; ++i) sum += rho * z[i] * (z[i] / (poles[i] - last - middle));
        (sum < 0 ? low : high) = middle;
    }
    for (i64 i = 0; i < n; ++i) differences[i] = poles[i] - last - high;
    *root = last + high;
}

}  // namespace

// CMakeLists.txt names the same functions to the linker.
extern "C" {

// Where upper poles lie close together and their z_i differ widely, LAPACK's search often misses the last root. Up to
// two poles need no search.
#define ROOT(p, R)                                                                                                \
    void __real_##p##laed4_(const i64* n, const i64* i, const R* poles, const R* z, R* differences, const R* rho, \
                            R* root, i64* info);                                                                  \
    void __wrap_##p##laed4_(const i64* n, const i64* i, const R* poles, const R* z, R* differences, const R* rho, \
                            R* root, i64* info)                                                                   \
    {                                                                                                             \
        __real_##p##laed4_(n, i, poles, z, differences, rho, root, info);                                         \
        if (*info == 0 || *i != *n || *n < 3 || !all_finite(*n, poles) || !all_finite(*n, z)) return;             \
        find_last_root(*n, poles, z, differences, *rho, root);                                                    \
        *info = 0;                                                                                                \
    }
ROOT(s, float)
ROOT(d, double)

#define SEARCH(name, parameters, arguments, refused) \
    void __real_##name parameters;                   \
    void __wrap_##name parameters                    \
    {                                                \
        if (!(refused)) __real_##name arguments;     \
    }

#define BIDIAGONAL_AND_TRIDIAGONAL(p, T, R)                                                                        \
    SEARCH(p##bdsqr_,                                                                                              \
           (const char* uplo, const i64* n, const i64* ncvt, const i64* nru, const i64* ncc, R* d, R* e, T* vt,    \
            const i64* ldvt, T* u, const i64* ldu, T* c, const i64* ldc, R* work, i64* info, size_t length),       \
           (uplo, n, ncvt, nru, ncc, d, e, vt, ldvt, u, ldu, c, ldc, work, info, length),                          \
           refuse_diagonals(*n, d, e, *n, info) ||                                                                 \
               solve_bidiagonal(*uplo, *n, *ncvt, *nru, *ncc, d, e, vt, *ldvt, u, *ldu, info))                     \
    SEARCH(p##steqr_,                                                                                              \
           (const char* compz, const i64* n, R* d, R* e, T* z, const i64* ldz, R* work, i64* info, size_t length), \
           (compz, n, d, e, z, ldz, work, info, length), refuse_diagonals(*n, d, e, *n - 1, info))
BIDIAGONAL_AND_TRIDIAGONAL(s, float, float)
BIDIAGONAL_AND_TRIDIAGONAL(d, double, double)
BIDIAGONAL_AND_TRIDIAGONAL(c, vok_complex8, float)
BIDIAGONAL_AND_TRIDIAGONAL(z, vok_complex16, double)

#define TRIDIAGONAL_VALUES(p, R) \
    SEARCH(p##sterf_, (const i64* n, R* d, R* e, i64* info), (n, d, e, info), refuse_diagonals(*n, d, e, *n - 1, info))
TRIDIAGONAL_VALUES(s, float)
TRIDIAGONAL_VALUES(d, double)

// For real matrices, eigenvalues come in two arrays. For complex ones, the QZ search has a workspace more.
#define PARAMETERS_real(T) T *re, T *im
#define NAMES_real re, im
#define MORE_PARAMETERS_real(T)
#define MORE_NAMES_real
#define PARAMETERS_complex(T) T* values
#define NAMES_complex values
#define MORE_PARAMETERS_complex(T) Real<T>*rwork,
#define MORE_NAMES_complex rwork,

#define HESSENBERG(p, T, kind)                                                                                       \
    SEARCH(p##hseqr_,                                                                                                \
           (const char* job, const char* compz, const i64* n, const i64* ilo, const i64* ihi, T* h, const i64* ldh,  \
            PARAMETERS_##kind(T), T* z, const i64* ldz, T* work, const i64* lwork, i64* info, size_t length,         \
            size_t length2),                                                                                         \
           (job, compz, n, ilo, ihi, h, ldh, NAMES_##kind, z, ldz, work, lwork, info, length, length2),              \
           !finite_window(*n, *ilo, *ihi, *lwork, h, *ldh, 1) && refuse(*n, *n, info, NAMES_##kind))                 \
    SEARCH(                                                                                                          \
        p##hgeqz_,                                                                                                   \
        (const char* job, const char* compq, const char* compz, const i64* n, const i64* ilo, const i64* ihi, T* h,  \
         const i64* ldh, T* t, const i64* ldt, PARAMETERS_##kind(T), T* beta, T* q, const i64* ldq, T* z,            \
         const i64* ldz, T* work, const i64* lwork, MORE_PARAMETERS_##kind(T) i64* info, size_t length,              \
         size_t length2, size_t length3),                                                                            \
        (job, compq, compz, n, ilo, ihi, h, ldh, t, ldt, NAMES_##kind, beta, q, ldq, z, ldz, work, lwork,            \
         MORE_NAMES_##kind info, length, length2, length3),                                                          \
        !(finite_window(*n, *ilo, *ihi, *lwork, h, *ldh, 1) && finite_window(*n, *ilo, *ihi, *lwork, t, *ldt, 0)) && \
            refuse(*n, *n, info, NAMES_##kind, beta))
HESSENBERG(s, float, real)
HESSENBERG(d, double, real)
HESSENBERG(c, vok_complex8, complex)
HESSENBERG(z, vok_complex16, complex)
}

}  // namespace vok::core
