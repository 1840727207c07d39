// The dense pieces of a solve with one panel: products with its rows below, and the forward, diagonal and backward
// step on its diagonal block. The factor is only read.
#pragma once

#include <vok/core_blas.h>

#include <algorithm>
#include <limits>
#include <type_traits>
#include <utility>

#include "core/solver/factor.hpp"
#include "core/solver/solve/lanes.hpp"

namespace vok::solver {

// Products go through so many columns at a time; panels that are no wider need no work vector.
constexpr int narrow_width = 4;

// The BLAS gets the work from so many multiplications on. But a real matrix times one vector is all reading, which
// our own loops do faster, since they know which columns come next.
constexpr i64 blas_from = 2000;

// Kernels prefetch once in so many rows.
constexpr i64 prefetch_rows = 8;

// A dense piece of a panel, by columns.
template <class T> struct Block {
    const T* values;
    i64 ld;
    i64 rows, columns;
    bool conjugated = false;  // matters only where the block is used transposed

    const T* column(i64 j) const { return values + j * ld; }
    char operation(bool transposed) const { return !transposed ? 'N' : conjugated ? 'C' : 'T'; }
    Block some_rows(i64 first, i64 count) const { return {values + first, ld, count, columns, conjugated}; }
    Block some_columns(i64 first, i64 count) const { return {column(first), ld, rows, count, conjugated}; }
};

// Calls body with a width from 1 to narrow_width as a constant.
template <class Body> void with_narrow_width(i64 width, const Body& body)
{
    if (width == 4) return body(std::integral_constant<int, 4>());
    if (width == 3) return body(std::integral_constant<int, 3>());
    if (width == 2) return body(std::integral_constant<int, 2>());
    if (width == 1) return body(std::integral_constant<int, 1>());
}

template <class T> T conjugate_if(bool condition, T value) { return condition ? conjugate(value) : value; }

// Row i of a block of `width` columns, times x.
template <int width, class T, class V> V row_times(const Block<T>& a, i64 i, const V (&x)[width])
{
    V sum = product(a.values[i], x[0]);
    for (int j = 1; j < width; ++j) sum = sum + product(a.column(j)[i], x[j]);
    return sum;
}

// The address may lie outside of the array.
inline void prefetch_near(const void* array, i64 bytes)
{
    __builtin_prefetch(reinterpret_cast<const void*>(uintptr_t(array) + uintptr_t(bytes)));
}

// Columns are too short for the processor to foresee the next ones. So a kernel that reads row i of its columns asks
// for that of the columns `ahead` of them, which may be negative.
template <int width, class T> void prefetch_row(const Block<T>& a, i64 i, i64 ahead)
{
    for (int j = 0; j < width; ++j) prefetch_near(a.values, ((j + ahead) * a.ld + i) * i64(sizeof(T)));
}

// y -= A x for a block of `width` columns.
template <int width, class T, class V>
void subtract_columns(const Block<T> a, const V* x, V* __restrict y, i64 ahead = narrow_width)
{
    V factors[width];
    std::copy_n(x, width, factors);
    i64 first = 0;
    for (; first + prefetch_rows <= a.rows; first += prefetch_rows) {
        prefetch_row<width>(a, first, ahead);
        for (i64 i = first; i < first + prefetch_rows; ++i) y[i] = y[i] - row_times(a, i, factors);
    }
    for (i64 i = first; i < a.rows; ++i) y[i] = y[i] - row_times(a, i, factors);
}

// y -= A^T x for a block of `width` columns.
template <int width, class T, class V> void subtract_sums(const Block<T> a, const V* x, V* y, i64 ahead = narrow_width)
{
    // Sums of different rows don't wait for each other: real numbers fill the lanes of a vector register with them.
    using Sum = std::conditional_t<std::is_floating_point_v<V>, Lanes<T>, V>;
    constexpr i64 step = std::is_floating_point_v<V> ? lane_count : 1;
    Sum sums[width][2] = {};
    const auto add = [&](i64 i, int turn) __attribute__((always_inline))
    {
        for (int j = 0; j < width; ++j)
            if constexpr (std::is_floating_point_v<V>) {
                Sum entries, factors;
                __builtin_memcpy(&entries, a.column(j) + i, sizeof(Sum));
                __builtin_memcpy(&factors, x + i, sizeof(Sum));
                sums[j][turn].values += entries.values * factors.values;
            } else {
                sums[j][turn] = sums[j][turn] + product(conjugate_if(a.conjugated, a.column(j)[i]), x[i]);
            }
    };
    i64 i = 0;
    for (; i + 2 * step <= a.rows; i += 2 * step) {
        if (i % prefetch_rows == 0) prefetch_row<width>(a, i, ahead);
        add(i, 0);
        add(i + step, 1);
    }
    if (i + step <= a.rows) {
        add(i, 0);
        i += step;
    }
    for (int j = 0; j < width; ++j) {
        const Sum sum = sums[j][0] + sums[j][1];
        if constexpr (std::is_floating_point_v<V>) {
            V total = (sum[0] + sum[1]) + (sum[2] + sum[3]);
            for (i64 rest = i; rest < a.rows; ++rest) total += a.column(j)[rest] * x[rest];
            y[j] -= total;
        } else {
            y[j] = y[j] - sum;
        }
    }
}

// Y -= A X, or with `transposed` Y -= A^T X.
template <bool transposed, class T, class V> void subtract_product(const Block<T>& a, Vectors<V> x, Vectors<V> y)
{
    if constexpr (std::is_same_v<T, V>)
        if (a.rows * a.columns * x.columns >= blas_from && (is_complex<T> || x.columns > 1)) {
            const char operation = a.operation(transposed);
            if (x.columns == 1)
                return core::gemv(operation, a.rows, a.columns, T(-1), a.values, a.ld, x.data, 1, T(1), y.data, 1);
            return core::gemm(operation, 'N', transposed ? a.columns : a.rows, x.columns,
                              transposed ? a.rows : a.columns, T(-1), a.values, a.ld, x.data, x.ld, T(1), y.data, y.ld);
        }
    for (i64 j = 0; j < a.columns; j += narrow_width)
        with_narrow_width(std::min<i64>(a.columns - j, narrow_width), [&](auto width) {
            for (i64 c = 0; c < x.columns; ++c)
                if constexpr (transposed)
                    subtract_sums<width()>(a.some_columns(j, width), x.column(c), y.column(c) + j);
                else
                    subtract_columns<width()>(a.some_columns(j, width), x.column(c) + j, y.column(c));
        });
}

struct Triangle {
    bool lower, transposed, unit;
};

// Each row of a triangle waits for the division of the row before it, but a reciprocal can be ready in advance.
template <class T, class V> V quotient(V value, T divisor)
{
    if constexpr (!is_complex<T>)
        if (std::abs(divisor) >= std::numeric_limits<T>::min()) return product(1 / divisor, value);
    return value / divisor;
}

// The same as solve_triangle below for a block of `width` columns, in registers.
template <int width, class T, class V> void solve_narrow_triangle(Triangle triangle, const Block<T>& a, V* x)
{
    // Taken from the end, a solve that goes upward is one that goes downward.
    const i64 way = triangle.lower != triangle.transposed ? 1 : -1, start = way > 0 ? 0 : width - 1;
    const i64 down = way * (triangle.transposed ? a.ld : 1), right = way * (triangle.transposed ? 1 : a.ld);
    const auto entry = [&, corner = a.column(start) + start](int i, int j) {
        return conjugate_if(triangle.transposed && a.conjugated, corner[i * down + j * right]);
    };
    V solved[width];
    for (int i = 0; i < width; ++i) {
        V value = x[start + way * i];
        for (int j = 0; j < i; ++j) value = value - product(entry(i, j), solved[j]);
        x[start + way * i] = solved[i] = triangle.unit ? value : quotient(value, entry(i, i));
    }
}

// X = inv(A) X or inv(A^T) X for a triangle of a square block.
template <class T, class V> void solve_triangle(Triangle triangle, const Block<T>& a, Vectors<V> x)
{
    const bool lower = triangle.lower, transposed = triangle.transposed, unit = triangle.unit;
    const i64 n = a.rows;
    if constexpr (std::is_same_v<T, V>)
        if (x.columns > 1 && n * n * x.columns >= 8 * blas_from)
            return core::trsm('L', lower ? 'L' : 'U', a.operation(transposed), unit ? 'U' : 'N', n, x.columns, T(1),
                              a.values, a.ld, x.data, x.ld);
    const bool downward = lower != transposed;
    for (i64 done = 0; done < n; done += narrow_width)
        with_narrow_width(std::min<i64>(n - done, narrow_width), [&](auto width) {
            const i64 j = downward ? done : n - done - width, first = lower ? j + width : 0;
            const i64 ahead = downward ? narrow_width : -narrow_width;
            const Block<T> columns = a.some_columns(j, width), beside = columns.some_rows(first, lower ? n - first : j);
            for (i64 c = 0; c < x.columns; ++c) {
                V* const y = x.column(c);
                if (transposed && beside.rows > 0) subtract_sums<width()>(beside, y + first, y + j, ahead);
                solve_narrow_triangle<width()>(triangle, columns.some_rows(j, width), y + j);
                if (!transposed && beside.rows > 0) subtract_columns<width()>(beside, y + j, y + first, ahead);
            }
        });
}

// Swaps the rows of a block as its factorization did. Negative pivots are those of a 2x2 block.
template <class I, class V> void apply_pivots(i64 width, const I* piv, Vectors<V> x)
{
    for (i64 c = 0; c < x.columns; ++c)
        for (i64 j = 0; j + 1 < width; ++j) {
            if (piv[j] < 0) ++j;
            std::swap(x.column(c)[j], x.column(c)[std::abs(piv[j]) - 1]);
        }
}

template <class I, class V> void undo_pivots(i64 width, const I* piv, Vectors<V> x)
{
    for (i64 c = 0; c < x.columns; ++c)
        for (i64 j = width - 1; j >= 0; j -= piv[j] < 0 ? 2 : 1)
            if (j + 1 < width || piv[j] < 0) std::swap(x.column(c)[j], x.column(c)[std::abs(piv[j]) - 1]);
}

// Whether the pivots leave M of A = M D M^H a plain triangle, as most do.
template <class I> bool has_no_swaps(i64 width, const I* piv)
{
    for (i64 j = 0; j < width; ++j)
        if (piv[j] != j + 1) return false;
    return true;
}

// Solves with M: swaps and unit columns in turn.
template <class T, class I, class V> void bunch_kaufman_forward(const Block<T>& a, const I* piv, V* x)
{
    for (i64 j = 0, next; j < a.rows; j = next) {
        next = j + (piv[j] < 0 ? 2 : 1);
        std::swap(x[next - 1], x[std::abs(piv[j]) - 1]);
        const Block<T> below = a.some_columns(j, next - j).some_rows(next, a.rows - next);
        piv[j] < 0 ? subtract_columns<2>(below, x + j, x + next) : subtract_columns<1>(below, x + j, x + next);
    }
}

// Solves with M^H.
template <class T, class I, class V> void bunch_kaufman_backward(const Block<T>& a, const I* piv, V* x)
{
    for (i64 next = a.rows, j; next > 0; next = j) {
        j = next - (piv[next - 1] < 0 ? 2 : 1);
        const Block<T> below = a.some_columns(j, next - j).some_rows(next, a.rows - next);
        piv[j] < 0 ? subtract_sums<2>(below, x + next, x + j, -narrow_width)
                   : subtract_sums<1>(below, x + next, x + j, -narrow_width);
        std::swap(x[next - 1], x[std::abs(piv[j]) - 1]);
    }
}

// The forward step on the diagonal block of a panel; x starts at its first row. `transposed` asks for the solve with
// A^T, and is for the kinds with an upper panel only.
template <class T, class I, class V> void forward_block(Kind kind, bool transposed, const Panel<T, I>& p, Vectors<V> x)
{
    const Block<T> a{p.lower, p.height, p.width, p.width};
    if (kind.method == Method::bunch_kaufman && !has_no_swaps(p.width, p.piv)) {
        for (i64 c = 0; c < x.columns; ++c) bunch_kaufman_forward(a, p.piv, x.column(c));
        return;
    }
    const bool cholesky = kind.method == Method::cholesky;
    const I* const piv = transposed ? p.piv2 : p.piv;
    if (piv && !cholesky) apply_pivots(p.width, piv, x);
    solve_triangle({.lower = !transposed, .transposed = transposed, .unit = !cholesky && !transposed}, a, x);
}

template <class T, class I, class V> void backward_block(Kind kind, bool transposed, const Panel<T, I>& p, Vectors<V> x)
{
    const Block<T> a{p.lower, p.height, p.width, p.width, kind.hermitian && !kind.has_upper()};
    if (kind.method == Method::bunch_kaufman && !has_no_swaps(p.width, p.piv)) {
        for (i64 c = 0; c < x.columns; ++c) bunch_kaufman_backward(a, p.piv, x.column(c));
        return;
    }
    const bool cholesky = kind.method == Method::cholesky, upper = kind.has_upper() && !transposed;
    solve_triangle({.lower = !upper, .transposed = !upper, .unit = !cholesky && !upper}, a, x);
    const I* const piv = upper ? p.piv2 : p.piv;
    if (piv && !cholesky) undo_pivots(p.width, piv, x);
}

// X = inv(D) X for the kinds that have a D. Its entry (j, j) is d[j * stride], and in a 2x2 block entry (j + 1, j)
// stands right behind that: the stride is height + 1 in a panel, and 2 where D is kept apart.
template <class T, class I, class V>
void diagonal_block(Kind kind, i64 width, const T* d, i64 stride, const I* piv, Vectors<V> x)
{
    for (i64 j = 0; j < width; ++j) {
        const T* const entry = d + j * stride;
        if (kind.method != Method::bunch_kaufman || piv[j] > 0) {
            for (i64 c = 0; c < x.columns; ++c) x.column(c)[j] = x.column(c)[j] / entry[0];
            continue;
        }
        // A 2x2 system by Cramer's rule. Its rows are divided by their corners first, so that no product overflows:
        //   first x + y = upper,  x + second y = lower
        const T below = entry[1], above = conjugate_if(kind.hermitian, below);
        const T first = entry[0] / above, second = entry[stride] / below, determinant = first * second - T(1);
        for (i64 c = 0; c < x.columns; ++c) {
            V* const pair = x.column(c) + j;
            const V upper = pair[0] / above, lower = pair[1] / below;
            pair[0] = (product(second, upper) - lower) / determinant;
            pair[1] = (product(first, lower) - upper) / determinant;
        }
        ++j;
    }
}

}  // namespace vok::solver
