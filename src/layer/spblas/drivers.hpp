// The steps that the routines share, whatever the storage. All of it runs in the calling thread.
#pragma once

#include "common/instances.hpp"
#include "core/sparse/block_solve.hpp"
#include "core/sparse/own_csr.hpp"
#include "core/sparse/solve.hpp"
#include "layer/spblas/panels.hpp"

namespace vok::spblas {

using core::sparse::Bsr, core::sparse::Coo, core::sparse::Csr;
using core::sparse::ByColumns, core::sparse::ByRows, core::sparse::Form, core::sparse::Kind;

template <class T, class I> Bsr<T, I> as_blocks(const Csr<T, I>& a)
{
    return {a.rows, a.columns, 1, a.values, a.indices, a.starts, a.ends, a.base, false, a.origin};
}

// C = alpha op(A) B + beta C with n columns, stored by rows or by columns.
template <class View, class T>
void multiply(const View& a, const Form& form, bool by_rows, i64 n, T alpha, const T* b, i64 ldb, T beta, T* c, i64 ldc)
{
    if constexpr (core::sparse::is_csr<View> || core::sparse::is_bsr<View>)
        if (core::sparse::is_plain<T>(form) && a.rows > 0)
            return multiply_panels<View, T>(
                a, {by_rows, n, alpha, b, ldb, beta, c, ldc},
                [](i64 rows, i64, const auto& copy) {
                    copy(Slice{0, rows});
                },
                [&](const Operands<T>& panel, const auto& multiply) { multiply(0, a.rows / line_height(a), panel); });
    if constexpr (core::sparse::is_csr<View>)
        if (!by_rows && n > 1 && scatters(form) && columns_crowd<T>(a)) {
            for (i64 column = 0; column < n; ++column)
                multiply(a, form, false, 1, alpha, b + column * ldb, ldb, beta, c + column * ldc, ldc);
            return;
        }
    if (!by_rows || (n == 1 && ldb == 1 && ldc == 1))
        return core::sparse::product(a, form, alpha, ByColumns<const T>{b, ldb}, beta, ByColumns<T>{c, ldc}, n);
    // As blocks of order 1, single entries get the kernel that runs along the rows of B and C. It costs a call for
    // each row, which a few columns repay only in a transposed or mirrored product.
    if constexpr (core::sparse::is_csr<View>)
        if (n > core::sparse::columns_in_group || scatters(form))
            return multiply(as_blocks(a), form, true, n, alpha, b, ldb, beta, c, ldc);
    core::sparse::product(a, form, alpha, ByRows<const T>{b, ldb}, beta, ByRows<T>{c, ldc}, n);
}

// y = alpha op(A) x + beta y
template <class View, class T> void multiply(const View& a, const Form& form, T alpha, const T* x, T beta, T* y)
{
    multiply(a, form, false, 1, alpha, x, 0, beta, y, 0);
}

// A solve needs the entries row by row. Without memory to sort them, each row is looked up among all entries.
// Either way, entries outside the matrix are left out.
template <class T, class I> struct SearchedRows : Coo<T, I> {
    static constexpr bool whole_rows = true;
    i64 row_of(i64 line) const { return line; }
    template <class F> void each(i64 row, const F& f) const
    {
        for (i64 entry = 0; entry < this->count; ++entry)
            if (Coo<T, I>::row_of(entry) == row)
                Coo<T, I>::each(entry, [&](i64 column, T value, int lane) {
                    if (column >= 0 && column < this->columns) f(column, value, lane);
                });
    }
};

template <class View, class T, class B, class C>
bool solve_dense(const View& a, const Form& form, i64 n, T alpha, const B& b, const C& c)
{
    using core::sparse::times;
    const auto start = [&] {
        each_entry(c, a.rows, n, [&](i64 row, i64 column) { c(row, column) = times(alpha, b(row, column)); });
    };
    if constexpr (core::sparse::is_bsr<View>) {
        const core::sparse::DiagonalSolver diagonal(a, form);
        if (!diagonal) return false;
        start();
        core::sparse::solve_blocks(a, form, diagonal, strided(c), n);
    } else {
        start();
        form.kind == Kind::diagonal ? core::sparse::solve_diagonal(a, form, c, n)
                                    : core::sparse::solve_triangle(a, form, c, n);
    }
    return true;
}

// C = alpha inv(op(A)) B; B and C may be the same array. False, with C untouched, without memory to
// factor a block.
template <class View, class T>
bool solve(const View& a, const Form& form, bool by_rows, i64 n, T alpha, const T* b, i64 ldb, T* c, i64 ldc)
{
    if constexpr (!View::whole_rows) {
        const auto rows = core::sparse::by_rows(a);
        if (rows) return solve(rows.view(), form, by_rows, n, alpha, b, ldb, c, ldc);
        return solve(SearchedRows<T, typename View::Index>{a}, form, by_rows, n, alpha, b, ldb, c, ldc);
    } else if (by_rows) {
        return solve_dense(a, form, n, alpha, ByRows<const T>{b, ldb}, ByRows<T>{c, ldc});
    } else {
        return solve_dense(a, form, n, alpha, ByColumns<const T>{b, ldb}, ByColumns<T>{c, ldc});
    }
}

template <class View, class T> void solve(const View& a, const Form& form, T alpha, const T* x, T* y)
{
    solve(a, form, false, 1, alpha, x, 0, y, 0);
}

// The storages of the handles have many callers, so their kernels are compiled once, in kernels/.
#define VOK_MULTIPLY(View, T, I) \
    template void multiply(const View<T, I>&, const Form&, bool, i64, T, const T*, i64, T, T*, i64);
#define VOK_MULTIPLY_ROWS(View, T, I) \
    template void multiply_rows(const View<T, I>&, i64, i64, const core::sparse::Operands<T>&);
#define VOK_SOLVE(View, T, I) template bool solve(const View<T, I>&, const Form&, bool, i64, T, const T*, i64, T*, i64);
// clang-format off
#define VOK_ELSEWHERE(T, I)                                                                      \
    extern VOK_MULTIPLY_ROWS(Csr, T, I) extern VOK_MULTIPLY_ROWS(Bsr, T, I)                      \
    extern VOK_MULTIPLY(Csr, T, I) extern VOK_MULTIPLY(Bsr, T, I) extern VOK_MULTIPLY(Coo, T, I) \
    extern VOK_SOLVE(Csr, T, I) extern VOK_SOLVE(Bsr, T, I) extern VOK_SOLVE(Coo, T, I)
// clang-format on
VOK_EACH_VALUE_AND_INDEX(VOK_ELSEWHERE)
#undef VOK_ELSEWHERE

}  // namespace vok::spblas

#define VOK_ALONG_ROWS(T, I) \
    template vok::core::sparse::AlongRows<T, I>::AlongRows(const vok::core::sparse::BlockProduct<T, I>&);
#define VOK_ELSEWHERE(T, I) extern VOK_ALONG_ROWS(T, I)
VOK_EACH_VALUE_AND_INDEX(VOK_ELSEWHERE)
#undef VOK_ELSEWHERE
