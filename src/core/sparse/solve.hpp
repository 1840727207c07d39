// Solves with a triangle or the diagonal of a sparse matrix, in place: Y = inv(op(A)) Y.
#pragma once

#include "common/scalar.hpp"
#include "common/vectors.hpp"
#include "core/sparse/dense.hpp"
#include "core/sparse/views.hpp"

namespace vok::core::sparse {

// One row of a substitution, for a group of columns. The rows come in an order in which all that a row
// depends on is solved before it; transposed, a solved row is taken out of those that depend on it.
template <bool transpose, int width, class View, class Y>
void substitute_row(const View& a, const Form& form, i64 row, const Y& y)
{
    using T = typename View::Value;
    // Four complex sums fill the registers. They leave none to find the diagonal in the same loop.
    constexpr bool diagonal_first = transpose || (is_complex<T> && width > 1);
    Part<View> part(a, row, form.lower);
    T diagonal = diagonal_first && !form.unit ? part.diagonal() : T(1);
    const auto solve = [&](T rest) { return form.unit ? rest : rest / conjugate(diagonal, form.conjugate); };
    if constexpr (transpose) {
        T solved[width];
        for (int c = 0; c < width; ++c) solved[c] = -(y(row, c) = solve(y(row, c)));
        part.each([&](i64 j, T value, int) {
            for (int c = 0; c < width; ++c) y(j, c) += times(conjugate(value, form.conjugate), solved[c]);
        });
    } else {
        const auto gather = [&](auto sums) {
            T rest[sums()][width] = {};
            for (int c = 0; c < width; ++c) rest[0][c] = y(row, c);
            const T found = part.each([&](i64 j, T value, int lane) {
                for (int c = 0; c < width; ++c)
                    rest[lane % sums()][c] -= times(conjugate(value, form.conjugate), y(j, c));
            });
            if (!diagonal_first) diagonal = found;
            for (int c = 0; c < width; ++c) y(row, c) = solve(total(rest, c));
        };
        if (width == 1 && part.is_long())
            gather(std::integral_constant<int, lanes>());
        else
            gather(std::integral_constant<int, 1>());
    }
}

template <bool transpose, int width, class View, class Y>
[[gnu::noinline, VOK_FLATTEN]] void substitute(const View a, const Form form, const Y y)
{
    for (i64 step = 0; step < a.rows; ++step)
        substitute_row<transpose, width>(a, form, runs_forward(form) ? step : a.rows - 1 - step, y);
}

template <class View, class Y> void solve_triangle(const View& a, const Form& form, const Y& y, i64 n)
{
    in_column_groups(n, [&](i64 column, auto width) {
        const Y group{&y(0, column), y.ld};
        form.transpose ? substitute<true, width()>(a, form, group) : substitute<false, width()>(a, form, group);
    });
}

template <class View, class Y> void solve_diagonal(const View& a, const Form& form, const Y& y, i64 n)
{
    using T = typename View::Value;
    if (form.unit) return;
    for (i64 row = 0; row < a.rows; ++row) {
        const T diagonal = conjugate(Part<View>(a, row, true).diagonal(), form.conjugate);
        for (i64 column = 0; column < n; ++column) y(row, column) /= diagonal;
    }
}

}  // namespace vok::core::sparse
