// Products of a matrix that is stored by diagonals: along the diagonals, where all numbers adjoin.
#pragma once

#include "core/sparse/product.hpp"

namespace vok::core::sparse {

// Rows of the result that stay in the second cache while all diagonals pass. Shorter strips lose more in the jumps
// between diagonals than they gain from the first cache.
template <class T> constexpr i64 diagonal_strip = 131072 / sizeof(T);

// y[i] += factor values[i] x[i] for one pack.
template <int width, class T> void add_pack_of_products(T factor, const T* values, bool conjugated, const T* x, T* y)
{
    RegisterPack<T, width> left, right, products, result;
    left.load(values);
    if constexpr (is_complex<T>) left.conjugate(conjugated);
    right.load(x);
    products.add_product(left, right);
    result.load(y);
    result.add_product(factor, products);
    result.store(y);
}

// The same for any count.
template <int width, class T> void add_products(i64 count, T factor, const T* values, bool conjugated, const T* x, T* y)
{
    constexpr i64 ahead = 4096 / sizeof(T);  // the processor's own prefetching stops at every page
    i64 i = 0;
    for (; i + width <= count; i += width) {
        __builtin_prefetch(values + i + ahead);
        add_pack_of_products<width>(factor, values + i, conjugated, x + i, y + i);
    }
    for (; i < count; ++i) add_pack_of_products<1>(factor, values + i, conjugated, x + i, y + i);
}

// What the diagonals add to the rows of y from `first` up to `last`.
template <int width, class T, class I>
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
                add_products<width>(count, factor, a.values + d * a.ld + begin, conjugated, x + begin + to_x,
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
    for (i64 first = 0; first < rows; first += diagonal_strip<T>)
        for (i64 column = 0; column < n; ++column) {
            const i64 last = std::min(first + diagonal_strip<T>, rows);
            scale(last - first, 1, beta, ByColumns<T>{&y(first, column), 0});
            with_widest_vectors([&](auto bytes) {
                multiply_strip<bytes() / sizeof(T)>(a, form, first, last, alpha, x.data + column * x.ld, &y(0, column));
            });
        }
    if (form.unit && form.kind != Kind::general && form.kind != Kind::antisymmetric)
        add_unit_diagonal(std::min(a.rows, a.columns), alpha, x, y, n);
}

// Y = alpha inv(op(D)) X for the main diagonal D; X may be Y. Repeated diagonals add up, and a missing one is zero.
template <class T, class I>
void divide_by_diagonal(const Dia<T, I>& a, const Form& form, T alpha, const ByColumns<const T>& x,
                        const ByColumns<T>& y, i64 n)
{
    if (form.unit) return each_entry(y, a.rows, n, [&](i64 i, i64 j) { y(i, j) = times(alpha, x(i, j)); });
    constexpr i64 strip = 64;
    for (i64 first = 0; first < a.rows; first += strip) {
        const i64 rows = std::min(strip, a.rows - first);
        T sum[strip] = {};
        for (i64 d = 0; d < a.count; ++d)
            if (a.distances[d] == 0)
                for (i64 i = 0; i < rows; ++i) sum[i] += conjugate(a.values[first + i + d * a.ld], form.conjugate);
        each_entry(y, rows, n, [&](i64 i, i64 j) { y(first + i, j) = times(alpha, x(first + i, j)) / sum[i]; });
    }
}

}  // namespace vok::core::sparse
