// The steps that the routines share, whatever the storage. All of it runs in the calling thread.
#pragma once

#include "core/sparse/product.hpp"
#include "core/sparse/solve.hpp"

namespace vok::spblas {

using core::sparse::ByColumns, core::sparse::ByRows, core::sparse::Form, core::sparse::Kind;

// y = alpha op(A) x + beta y
template <class View, class T> void multiply(const View& a, const Form& form, T alpha, const T* x, T beta, T* y)
{
    core::sparse::product(a, form, alpha, ByColumns<const T>{x, 0}, beta, ByColumns<T>{y, 0}, 1);
}

// The same with n columns, stored by rows or by columns.
template <class View, class T>
void multiply(const View& a, const Form& form, bool by_rows, i64 n, T alpha, const T* b, i64 ldb, T beta, T* c, i64 ldc)
{
    if (by_rows)
        core::sparse::product(a, form, alpha, ByRows<const T>{b, ldb}, beta, ByRows<T>{c, ldc}, n);
    else
        core::sparse::product(a, form, alpha, ByColumns<const T>{b, ldb}, beta, ByColumns<T>{c, ldc}, n);
}

template <class View, class T, class B, class C>
void solve_dense(const View& a, const Form& form, i64 n, T alpha, const B& b, const C& c)
{
    using core::sparse::times;
    each_entry(c, a.rows, n, [&](i64 row, i64 column) { c(row, column) = times(alpha, b(row, column)); });
    core::sparse::solve(a, form, c, n);
}

// y = alpha inv(op(A)) x; x and y may be the same array.
template <class View, class T> void solve(const View& a, const Form& form, T alpha, const T* x, T* y)
{
    solve_dense(a, form, 1, alpha, ByColumns<const T>{x, 0}, ByColumns<T>{y, 0});
}

template <class View, class T>
void solve(const View& a, const Form& form, bool by_rows, i64 n, T alpha, const T* b, i64 ldb, T* c, i64 ldc)
{
    if (by_rows)
        solve_dense(a, form, n, alpha, ByRows<const T>{b, ldb}, ByRows<T>{c, ldc});
    else
        solve_dense(a, form, n, alpha, ByColumns<const T>{b, ldb}, ByColumns<T>{c, ldc});
}

}  // namespace vok::spblas
