// Products of a matrix that is stored by diagonals: along the diagonals, where all numbers adjoin.
#pragma once

#include "core/sparse/product.hpp"

namespace vok::core::sparse {

// Rows of the result that stay in the first cache while all diagonals pass.
constexpr i64 diagonal_strip = 1024;

// y[i] += factor values[i] x[i]
template <class T> void add_products(i64 count, T factor, const T* values, bool conjugated, const T* x, T* y)
{
#pragma omp simd
    for (i64 i = 0; i < count; ++i) y[i] += times(factor, times(conjugate(values[i], conjugated), x[i]));
}

// What the diagonals add to the rows of y from `first` up to `last`.
template <class T, class I>
void multiply_strip(const Dia<T, I>& a, const Form& form, i64 first, i64 last, T alpha, const T* x, T* y)
{
    const bool hermitian = form.kind == Kind::hermitian;
    for (i64 d = 0; d < a.count; ++d) {
        const i64 distance = a.distances[d];
        if (!keeps(a, form, 0, distance)) continue;
        // Entries (i, i + distance) of a matrix of this size, as they stand or turned over.
        const auto add = [&](i64 rows, i64 columns, bool turned, T factor, bool conjugated) {
            const i64 to_y = turned ? distance : 0, to_x = distance - to_y;
            const i64 begin = std::max({i64(0), -distance, first - to_y});
            const i64 count = std::min({rows, columns - distance, last - to_y}) - begin;
            if (count > 0)
                add_products(count, factor, a.values + d * a.ld + begin, conjugated, x + begin + to_x,
                             y + begin + to_y);
        };
        // A Hermitian matrix's diagonal is its own conjugate.
        add(a.rows, a.columns, form.transpose, alpha, form.conjugate && !(hermitian && distance == 0));
        const i64 square = std::min(a.rows, a.columns);
        if (is_mirrored(form.kind) && distance != 0)
            add(square, square, !form.transpose, form.kind == Kind::antisymmetric ? -alpha : alpha,
                form.conjugate != hermitian);
    }
}

template <class T, class I>
void multiply_diagonals(const Dia<T, I>& a, const Form& form, T alpha, const ByColumns<const T>& x, T beta,
                        const ByColumns<T>& y, i64 n)
{
    const i64 rows = form.transpose ? a.columns : a.rows;
    for (i64 first = 0; first < rows; first += diagonal_strip)
        for (i64 column = 0; column < n; ++column) {
            const i64 last = std::min(first + diagonal_strip, rows);
            scale(last - first, 1, beta, ByColumns<T>{&y(first, column), 0});
            multiply_strip(a, form, first, last, alpha, x.data + column * x.ld, &y(0, column));
        }
    if (form.unit && form.kind != Kind::general && form.kind != Kind::antisymmetric)
        add_unit_diagonal(std::min(a.rows, a.columns), alpha, x, y, n);
}

// Without the diagonals that stand before the main one or behind it.
template <class T, class I> Dia<T, I> main_diagonal(Dia<T, I> a)
{
    for (; a.count > 0 && a.distances[0] != 0; --a.count, ++a.distances) a.values += a.ld;
    while (a.count > 0 && a.distances[a.count - 1] != 0) --a.count;
    return a;
}

}  // namespace vok::core::sparse
