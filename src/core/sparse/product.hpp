// Products of a sparse matrix with a vector or a few columns: Y = alpha op(A) X + beta Y.
#pragma once

#include "common/scalar.hpp"
#include "core/sparse/block_product.hpp"
#include "core/sparse/dense.hpp"
#include "core/sparse/views.hpp"

namespace vok::core::sparse {

// What a line's entries do: they sum up to the result's row, they are scattered over the result's rows,
// or, where one triangle stands for a symmetric matrix, both.
enum class Way { gather, scatter, both };

// Lines `first` to `last` of the product, for one group of columns. `triangle` tells that only the part of
// the matrix on one side of the diagonal counts; the diagonal itself is left out when it is all ones.
template <Way way, bool triangle, int width, class View, class X, class Y, class T>
[[gnu::noinline, VOK_FLATTEN]] void multiply_lines(const View a, const Form form, i64 first, i64 last, T alpha,
                                                   const X x, T beta, const Y y, i64 column)
{
    constexpr int sums = width > 1 ? 1 : is_complex<T> ? 2 : lanes;
    const bool mirror = form.conjugate != (form.kind == Kind::hermitian);
    const T mirrored_alpha = form.kind == Kind::antisymmetric ? -alpha : alpha;
    for (i64 line = first; line < last; ++line) {
        const i64 row = a.row_of(line);
        PackSum<T, 1> sum[sums][width];
        Multiplicand<T, 1> scaled[width];
        if constexpr (way != Way::gather)
            unrolled<width>([&](int c) { scaled[c].load(mirrored_alpha, &x(row, column + c), mirror); });

        const auto gather = [&](i64 j, T value, int lane) {
            unrolled<width>([&](int c) { sum[lane % sums][c].add(value, &x(j, column + c)); });
        };
        const auto take = [&](i64 j, T value, int lane) {
            if constexpr (way != Way::scatter) gather(j, value, lane);
            if constexpr (way != Way::gather)
                unrolled<width>([&](int c) { scaled[c].add_multiple_to(value, &y(j, column + c)); });
        };
        if constexpr (triangle) {
            const T stored = Part<View>(a, line, form.lower).each(take);
            if (!form.unit && form.kind != Kind::antisymmetric) {
                // A Hermitian matrix's diagonal is its own conjugate, so it undoes what happens to the sum.
                const T diagonal = conjugate(stored, form.conjugate && form.kind == Kind::hermitian);
                if (diagonal != T(0)) gather(row, diagonal, 0);  // a line that has none must not meet an infinite x
            }
        } else {
            a.each(line, take);
        }
        if constexpr (triangle || way != Way::scatter)
            unrolled<width>([&](int c) {
                unrolled<sums - 1>([&](int lane) { sum[0][c].add(sum[lane + 1][c]); });
                RegisterPack<T, 1> result;
                sum[0][c].updated(form.conjugate, alpha, beta, &y(row, column + c), result);
                result.store(&y(row, column + c));
            });
    }
}

// The whole product. Any but a gathering one adds to rows anywhere in Y, and expects beta = 1.
template <Way way, bool triangle, class View, class X, class Y, class T>
void multiply_columns(const View& a, const Form& form, T alpha, const X& x, T beta, const Y& y, i64 n)
{
    in_column_groups(n, [&](i64 column, auto width) {
        multiply_lines<way, triangle, width()>(a, form, 0, a.lines(), alpha, x, beta, y, column);
    });
}

// The same in the way that the form asks for.
template <class View, class X, class Y, class T>
void multiply_entries(const View& a, const Form& form, T alpha, const X& x, T beta, const Y& y, i64 n)
{
    if (form.kind == Kind::diagonal)
        return multiply_columns<Way::gather, false>(DiagonalOf<View>{a}, form, alpha, x, beta, y, n);
    if (is_mirrored(form.kind)) return multiply_columns<Way::both, true>(a, form, alpha, x, beta, y, n);
    if (form.kind == Kind::triangular)
        return form.transpose ? multiply_columns<Way::scatter, true>(a, form, alpha, x, beta, y, n)
                              : multiply_columns<Way::gather, true>(a, form, alpha, x, beta, y, n);
    return form.transpose ? multiply_columns<Way::scatter, false>(a, form, alpha, x, beta, y, n)
                          : multiply_columns<Way::gather, false>(a, form, alpha, x, beta, y, n);
}

// Y += alpha X for the diagonal of a matrix that has ones there and doesn't store them.
template <class X, class Y, class T> void add_unit_diagonal(i64 rows, T alpha, const X& x, const Y& y, i64 n)
{
    each_entry(y, rows, n, [&](i64 row, i64 column) { y(row, column) += times(alpha, x(row, column)); });
}

// The same product without the options that make no difference to it.
template <class T> constexpr Form simplified(Form form, T& alpha)
{
    if constexpr (std::is_floating_point_v<T>) {
        form.conjugate = false;
        if (form.kind == Kind::hermitian) form.kind = Kind::symmetric;
    }
    if (is_mirrored(form.kind) && form.transpose) {
        form.transpose = false;
        if (form.kind == Kind::hermitian) form.conjugate = !form.conjugate;
        if (form.kind == Kind::antisymmetric) alpha = -alpha;
    }
    if (form.kind == Kind::general || form.kind == Kind::diagonal) form.lower = false;
    if (form.kind == Kind::general || form.kind == Kind::antisymmetric) form.unit = false;
    return form;
}

// Whether the product is with the stored entries just as they are.
template <class T> constexpr bool is_plain(const Form& form)
{
    return form.kind == Kind::general && !form.transpose && !(is_complex<T> && form.conjugate);
}

// A diagonal of ones is left out.
template <class View, class X, class Y, class T>
void product_of_simplified(const View& a, Form form, i64 result_rows, T alpha, const X& x, T beta, const Y& y, i64 n)
{
    const bool only_ones = form.kind == Kind::diagonal && form.unit;
    if (is_bsr<View> || !View::whole_rows || scatters(form) || only_ones) {
        scale(result_rows, n, beta, y);
        beta = 1;
    }
    if (only_ones) return;
    if constexpr (is_bsr<View>) {
        if (a.rows > 0) add_block_product(a, form, 0, a.rows / a.block, alpha, strided(x), strided(y), n);
    } else {
        multiply_entries(a, form, alpha, x, beta, y, n);
    }
}

// Whether the form takes a stored entry as it stands.
template <class View> bool keeps(const View& a, const Form& form, i64 row, i64 column)
{
    const bool on_its_side = form.lower ? column < row : column > row;
    switch (form.kind) {
        case Kind::general:
            return true;
        case Kind::whole:
            return row != column || !form.unit;
        case Kind::diagonal:
            return a.same_block(row, column) && !form.unit;
        case Kind::block_triangular:
            return a.same_block(row, column) ? !form.unit : on_its_side;
        case Kind::antisymmetric:
            return on_its_side;
        default:
            return row == column ? !form.unit : on_its_side;
    }
}

// The product straight from its definition, for the forms that are too rare for a kernel. A triangle of a matrix
// that isn't square is mirrored as far as the matrix reaches.
template <class View, class X, class Y, class T>
void product_by_entries(const View& a, const Form& form, T alpha, const X& x, T beta, const Y& y, i64 n)
{
    scale(form.transpose ? a.columns : a.rows, n, beta, y);
    const auto add = [&](i64 row, i64 column, T value) {
        if (row >= a.rows || column >= a.columns) return;
        if (form.transpose) std::swap(row, column);
        value = times(alpha, conjugate(value, form.conjugate));
        for (i64 c = 0; c < n; ++c) y(row, c) += times(value, x(column, c));
    };
    for (i64 line = 0; line < a.lines(); ++line)
        a.each(line, [&, row = a.row_of(line)](i64 column, T value, int) {
            if (!keeps(a, form, row, column)) return;
            add(row, column, value);
            if (is_mirrored(form.kind) && row != column)
                add(column, row,
                    form.kind == Kind::antisymmetric ? -value : conjugate(value, form.kind == Kind::hermitian));
        });
    if (form.unit && form.kind != Kind::antisymmetric) add_unit_diagonal(std::min(a.rows, a.columns), alpha, x, y, n);
}

template <class View, class X, class Y, class T>
void product(const View& a, Form form, T alpha, const X& x, T beta, const Y& y, i64 n)
{
    if (form.kind == Kind::whole || (form.kind != Kind::general && a.rows != a.columns))
        return product_by_entries(a, form, alpha, x, beta, y, n);
    const i64 result_rows = form.transpose ? a.columns : a.rows;
    form = simplified(form, alpha);
    product_of_simplified(a, form, result_rows, alpha, x, beta, y, n);
    if (form.unit) add_unit_diagonal(std::min(a.rows, a.columns), alpha, x, y, n);
}

}  // namespace vok::core::sparse
