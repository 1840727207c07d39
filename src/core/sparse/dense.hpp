// The dense side of the sparse kernels: operands stored by columns or by rows, and the arithmetic.
#pragma once

#include <vok/types.h>

#include <complex>

namespace vok::core::sparse {

template <class T> struct ByColumns {
    T* data;
    i64 ld;
    T& operator()(i64 row, i64 column) const { return (data + column * ld)[row]; }
};

template <class T> struct ByRows {
    T* data;
    i64 ld;
    T& operator()(i64 row, i64 column) const { return (data + column)[row * ld]; }
};

// Either of the two, for code that gains nothing from knowing which.
template <class T> struct Strided {
    T* data;
    i64 row_step, column_step;
    T& operator()(i64 row, i64 column) const { return data[row * row_step + column * column_step]; }
};

template <class T> Strided<T> strided(const ByColumns<T>& dense) { return {dense.data, 1, dense.ld}; }
template <class T> Strided<T> strided(const ByRows<T>& dense) { return {dense.data, dense.ld, 1}; }

template <class T> T conjugate(T value, bool) { return value; }
template <class R> std::complex<R> conjugate(std::complex<R> value, bool wanted)
{
    return {value.real(), wanted ? -value.imag() : value.imag()};
}

// The plain product. std::complex repairs products with infinite parts, which costs more than the rest of
// an inner loop.
template <class T> T times(T a, T b) { return a * b; }
template <class R> std::complex<R> times(std::complex<R> a, std::complex<R> b)
{
    return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}

// What a result's entry becomes. With beta = 0 the old one isn't read: it may be a NaN.
template <class T> T updated(T sum, T beta, T old)
{
    if (beta == T(0)) return sum;
    return beta == T(1) ? old + sum : times(beta, old) + sum;
}

// The sum over the lanes. Lane 0 comes last: it holds the end of a row, which in a solve is what the row has to
// wait for.
template <int sums, int width, class T> T total(const T (&sum)[sums][width], int column)
{
    if constexpr (sums == 1) return sum[0][column];
    T rest = sum[1][column];
    for (int lane = 2; lane < sums; ++lane) rest += sum[lane][column];
    return rest + sum[0][column];
}

// So many columns share one reading of the matrix.
constexpr int columns_in_group = 4;

// Runs f(first column, width) over n columns: in groups, then the rest one by one. The width is a constant in f.
template <class F> void in_column_groups(i64 n, const F& f)
{
    i64 column = 0;
    for (; column + columns_in_group <= n; column += columns_in_group)
        f(column, std::integral_constant<int, columns_in_group>());
    for (; column < n; ++column) f(column, std::integral_constant<int, 1>());
}

// Calls f(row, column) for all entries, in the order in which they lie in memory.
template <class T, class F> void each_entry(const ByColumns<T>&, i64 rows, i64 n, const F& f)
{
    for (i64 column = 0; column < n; ++column)
        for (i64 row = 0; row < rows; ++row) f(row, column);
}
template <class T, class F> void each_entry(const ByRows<T>&, i64 rows, i64 n, const F& f)
{
    for (i64 row = 0; row < rows; ++row)
        for (i64 column = 0; column < n; ++column) f(row, column);
}

template <class Dense, class T> void scale(i64 rows, i64 n, T beta, const Dense& y)
{
    if (beta == T(1)) return;
    // Rows that adjoin are one long column, which is much faster than many short rows.
    if constexpr (std::is_same_v<Dense, ByRows<T>>)
        if (n > 0 && y.ld == n) return scale(rows * n, 1, beta, ByColumns<T>{y.data, 0});
    if (beta == T(0)) return each_entry(y, rows, n, [&](i64 row, i64 column) { y(row, column) = 0; });
    each_entry(y, rows, n, [&](i64 row, i64 column) { y(row, column) = times(beta, y(row, column)); });
}

}  // namespace vok::core::sparse
