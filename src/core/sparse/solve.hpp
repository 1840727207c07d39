// Solves with a triangle or the diagonal of a sparse matrix, in place: Y = inv(op(A)) Y.
#pragma once

#include "core/sparse/dense.hpp"
#include "core/sparse/views.hpp"

namespace vok::core::sparse {

// What an unknown of a row is divided by.
template <class View> class Pivot {
    using T = typename View::Value;

public:
    Pivot(const View& a, const Part<View>& part, const Form& form, i64 row) : unit_(form.unit)
    {
        if (unit_) return;
        const T* inverses = nullptr;
        if constexpr (is_csr<View>) inverses = a.known.inverses;
        inverted_ = inverses;
        value_ = conjugate(inverses ? inverses[row] : part.diagonal(), form.conjugate);
    }

    T divide(T entry) const { return unit_ ? entry : inverted_ ? times(entry, value_) : entry / value_; }

private:
    bool unit_, inverted_ = false;
    T value_ = 1;
};

// One row of a substitution, for a group of columns. The rows come in an order in which all that a row
// depends on is solved before it; transposed, a solved row is taken out of those that depend on it.
template <bool transpose, int width, class View, class Y>
void substitute_row(const View& a, const Form& form, i64 row, const Y& y, i64 column)
{
    using T = typename View::Value;
    constexpr int sums = width == 1 ? lanes : 1;
    const Part<View> part(a, row, form.lower);
    const Pivot<View> pivot(a, part, form, row);
    if constexpr (transpose) {
        T solved[width];
        for (int c = 0; c < width; ++c) {
            T& entry = y(row, column + c);
            entry = pivot.divide(entry);
            solved[c] = -entry;
        }
        part.each([&](i64 j, T value, int) {
            for (int c = 0; c < width; ++c) y(j, column + c) += times(conjugate(value, form.conjugate), solved[c]);
        });
    } else {
        T sum[sums][width] = {};
        part.each([&](i64 j, T value, int lane) {
            for (int c = 0; c < width; ++c)
                sum[lane % sums][c] += times(conjugate(value, form.conjugate), y(j, column + c));
        });
        for (int c = 0; c < width; ++c) {
            T& entry = y(row, column + c);
            entry = pivot.divide(entry - total(sum, c));
        }
    }
}

template <class View, class Y> void solve_triangle(const View& a, const Form& form, const Y& y, i64 n)
{
    in_column_groups(n, [&](i64 column, auto width) {
        const auto run = [&](auto transpose) {
            for (i64 step = 0; step < a.rows; ++step) {
                const i64 row = runs_forward(form) ? step : a.rows - 1 - step;
                substitute_row<transpose(), width()>(a, form, row, y, column);
            }
        };
        form.transpose ? run(std::true_type()) : run(std::false_type());
    });
}

template <class View, class Y> void solve_diagonal(const View& a, const Form& form, const Y& y, i64 n)
{
    if (form.unit) return;
    for (i64 row = 0; row < a.rows; ++row) {
        const Pivot<View> pivot(a, Part<View>(a, row, true), form, row);
        for (i64 column = 0; column < n; ++column) y(row, column) = pivot.divide(y(row, column));
    }
}

}  // namespace vok::core::sparse
