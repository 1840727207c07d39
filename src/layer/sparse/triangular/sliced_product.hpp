// The products that an iteration needs between its Gauss-Seidel steps, from the slices that those have.
#pragma once

#include "core/sparse/hints.hpp"
#include "layer/sparse/triangular/analysis.hpp"

namespace vok::sparse {

// They are y = A x for a matrix that steps were announced for, y = (D + U) x, and y += (L + D) x.
template <class T, class I> bool goes_with_steps(const Handle<I>& a, T alpha, const Descr& descr, T beta)
{
    if (alpha != T(1)) return false;
    const bool half =
        descr.type == VOK_SPARSE_TRIANGULAR && descr.diag == VOK_SPARSE_NON_UNIT &&
        ((descr.mode == VOK_SPARSE_LOWER && beta == T(1)) || (descr.mode == VOK_SPARSE_UPPER && beta == T(0)));
    for (const OpHint<I>* hint = a.symgs_hints; hint; hint = hint->next)
        if (hint->operation == VOK_SPARSE_NON_TRANSPOSE && (half || (beta == T(0) && same_use(hint->descr, descr))))
            return true;
    return false;
}

// y = alpha op(A) x + beta y, and their dot product unless `d` is null. False, with nothing done, where no slices
// serve.
template <class T, class I>
bool multiply_from_slices(const Handle<I>& a, i32 operation, T alpha, const Descr& descr, const T* x, T beta, T* y,
                          T* d)
{
    if (a.format != csr || operation != VOK_SPARSE_NON_TRANSPOSE || !goes_with_steps(a, alpha, descr, beta))
        return false;
    const Form form = relaxed_form(descr);
    const bool mirrored = is_mirrored(form.kind);
    const Analysis<T, I>* const analysis = analysis_of<T>(a, mirrored ? descr.mode : VOK_SPARSE_FULL);
    if (!analysis || analysis->sides() != Sides{true, true} || (form.kind == Kind::hermitian && is_complex<T>))
        return false;
    const Diagonal<T> diagonal = diagonal_of<T>(a, descr);
    if (!form.unit && !diagonal.values) return false;  // the analysis was made for solves with a unit diagonal
    analysis->multiply({mirrored || has_side(form, Side::lower), mirrored || has_side(form, Side::upper), beta == T(1)},
                       diagonal, x, y, d);
    return true;
}

}  // namespace vok::sparse
