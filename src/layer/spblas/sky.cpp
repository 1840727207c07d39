// Triangles in skyline storage. Dense matrices are stored by columns, and nothing is ever conjugated: a
// Hermitian matrix is taken as symmetric, and every operation letter but N means the transpose.
#include <vok/spblas.h>

#include "layer/spblas/drivers.hpp"
#include "layer/spblas/letters.hpp"

namespace vok::spblas {

using core::sparse::Skyline;

// An upper triangle is stored by columns: the rows of its transpose.
constexpr Form skyline_form(Form form)
{
    form.conjugate = false;
    if (form.kind == Kind::hermitian) form.kind = Kind::symmetric;
    return form.lower ? form : through_transpose(form);
}

template <class T, class I>
void skymm(char transa, i64 m, i64 n, i64 k, T alpha, const char* matdescra, const T* val, const I* pntr, const T* b,
           i64 ldb, T beta, T* c, i64 ldc)
{
    if (m == 0 || n == 0 || k == 0) return;
    const Letters letters = product_letters(transa, matdescra);
    Form form = letters.form;
    scale(form.transpose ? k : m, n, beta, ByColumns<T>{c, ldc});
    if (alpha == T(0)) return;
    form.unit = blas::is(matdescra[2], 'U');
    if (!letters.is_listed || form.kind == Kind::general) {
        form.kind = Kind::diagonal;
        form.unit = true;
    }
    const i64 segments = form.kind == Kind::diagonal ? std::min(m, k) : form.lower ? m : k;
    const i64 width = form.kind == Kind::diagonal ? segments : form.lower ? k : m;
    core::sparse::product(Skyline<T, I>{segments, width, val, pntr}, skyline_form(form), alpha,
                          ByColumns<const T>{b, ldb}, T(1), ByColumns<T>{c, ldc}, n);
}

template <class T, class I>
void skymv(char transa, i64 m, i64 k, T alpha, const char* matdescra, const T* val, const I* pntr, const T* x, T beta,
           T* y)
{
    skymm(transa, m, 1, k, alpha, matdescra, val, pntr, x, 0, beta, y, 0);
}

template <class T, class I>
void skysm(char transa, i64 m, i64 n, T alpha, const char* matdescra, const T* val, const I* pntr, const T* b, i64 ldb,
           T* c, i64 ldc)
{
    if (m == 0 || n == 0) return;
    // Zeros whatever the matrix and B hold.
    if (alpha == T(0)) return scale(m, n, alpha, ByColumns<T>{c, ldc});
    Form form = solve_letters(transa, matdescra).form;
    form.kind = blas::is(matdescra[0], 'D') ? Kind::diagonal : Kind::triangular;
    solve_dense(Skyline<T, I>{m, m, val, pntr}, skyline_form(form), n, alpha, ByColumns<const T>{b, ldb},
                ByColumns<T>{c, ldc});
}

template <class T, class I>
void skysv(char transa, i64 m, T alpha, const char* matdescra, const T* val, const I* pntr, const T* x, T* y)
{
    skysm(transa, m, 1, alpha, matdescra, val, pntr, x, 0, y, 0);
}

}  // namespace vok::spblas

extern "C" {

#define VOK_FILE <vok/rows/spblas_sky.inc>
#include "layer/spblas/export_rows.h"

}  // extern "C"
