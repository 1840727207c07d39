// Scaled copies of matrices, transposed or not. Everything here is stored by columns: a matrix by rows
// is its transpose by columns, so that callers swap its dimensions.
#pragma once

#include <algorithm>
#include <complex>
#include <cstring>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/scalar.hpp"
#include "common/scratch.hpp"
#include "core/transforms/tile.hpp"

namespace vok::core::trans {

struct Operation {
    bool transposed, conjugated;

    explicit Operation(char letter)
        : transposed(blas::is(letter, 'T') || blas::is(letter, 'C')),
          conjugated(blas::is(letter, 'R') || blas::is(letter, 'C'))
    {
    }
};

// Edge of the blocks that matrices are cut into: two blocks of the largest type fit into the first cache.
constexpr i64 block_edge = 32;

// Transposing goes across this many columns at once; each may lie in a page of its own.
constexpr i64 page_columns = 512;

template <class T> using Block = Scratch<T, block_edge * block_edge>;

// What happens to each value on its way. A factor of 1 multiplies nothing: its imaginary 0 times an infinity is NaN.
template <class T> struct Factor {
    T alpha;
    bool conjugated;

    bool changes() const { return alpha != T(1) || (conjugated && is_complex<T>); }
    T operator()(T x) const
    {
        if (conjugated) x = conjugate(x);
        return alpha == T(1) ? x : product(alpha, x);
    }

    void apply(T* x, i64 rows, i64 columns, i64 ldx) const
    {
        if (!changes()) return;
        for (i64 j = 0; j < columns; ++j) {
            T* const column = x + j * ldx;
            if (alpha == T(1))
                for (i64 i = 0; i < rows; ++i) column[i] = conjugate(column[i]);
            else if (conjugated)
                for (i64 i = 0; i < rows; ++i) column[i] = product(alpha, conjugate(column[i]));
            else
                for (i64 i = 0; i < rows; ++i) column[i] = product(alpha, column[i]);
        }
    }
};

// b = a^T for m x n values. It goes across the columns of a, one cache line of each, so that b is written
// in a few long runs.
template <class T> void transpose(i64 m, i64 n, const T* a, i64 lda, T* b, i64 ldb)
{
    constexpr i64 edge = tile_edge<T>, line = 64 / sizeof(T);
    const i64 whole_m = m - m % edge, whole_n = n - n % edge;
    for (i64 first = 0; first < whole_m; first += line)
        for (i64 j = 0; j < whole_n; j += edge)
            for (i64 i = first; i < std::min(first + line, whole_m); i += edge)
                transpose_tile(a + i + j * lda, lda, b + j + i * ldb, ldb);
    for (i64 i = 0; i < whole_m; ++i)
        for (i64 j = whole_n; j < n; ++j) b[j + i * ldb] = a[i + j * lda];
    for (i64 i = whole_m; i < m; ++i)
        for (i64 j = 0; j < n; ++j) b[j + i * ldb] = a[i + j * lda];
}

// Calls body(i, j, rows, columns) for the blocks of an m x n matrix.
template <class Body> void each_block(i64 m, i64 n, const Body& body)
{
    for (i64 j = 0; j < n; j += block_edge)
        for (i64 i = 0; i < m; i += block_edge) body(i, j, std::min(block_edge, m - i), std::min(block_edge, n - j));
}

// b = factor * op(a), with a of m x n.
template <class T> void copy(bool transposed, i64 m, i64 n, Factor<T> factor, const T* a, i64 lda, T* b, i64 ldb)
{
    if (factor.alpha == T(0)) {
        for (i64 j = 0; j < (transposed ? m : n); ++j) std::fill_n(b + j * ldb, transposed ? n : m, T(0));
    } else if (transposed) {
        for (i64 j = 0; j < n; j += page_columns)
            for (i64 i = 0; i < m; i += block_edge) {
                const i64 rows = std::min(block_edge, m - i), columns = std::min(page_columns, n - j);
                transpose(rows, columns, a + i + j * lda, lda, b + j + i * ldb, ldb);
                factor.apply(b + j + i * ldb, columns, rows, ldb);
            }
    } else {
        for (i64 j = 0; j < n; ++j) {
            std::copy_n(a + j * lda, m, b + j * ldb);
            factor.apply(b + j * ldb, m, 1, ldb);
        }
    }
}

// The same with any distance between neighbours within a column.
template <class T>
void copy_strided(bool transposed, i64 m, i64 n, Factor<T> factor, const T* a, i64 lda, i64 stridea, T* b, i64 ldb,
                  i64 strideb)
{
    const i64 down = transposed ? ldb : strideb, across = transposed ? strideb : ldb;
    each_block(m, n, [&](i64 first_i, i64 first_j, i64 rows, i64 columns) {
        for (i64 j = first_j; j < first_j + columns; ++j)
            for (i64 i = first_i; i < first_i + rows; ++i)
                b[i * down + j * across] = factor.alpha == T(0) ? T(0) : factor(a[i * stridea + j * lda]);
    });
}

// c = factor_a * op(a) + factor_b * op(b), with c of m x n. Each block is read before it is written, so
// that c may be an operand that isn't transposed.
template <class T>
void add(i64 m, i64 n, bool transposed_a, Factor<T> factor_a, const T* a, i64 lda, bool transposed_b,
         Factor<T> factor_b, const T* b, i64 ldb, T* c, i64 ldc)
{
    Block<T> left, right;
    const auto load = [](bool transposed, Factor<T> factor, const T* x, i64 ldx, Block<T>& block, i64 i, i64 j,
                         i64 rows, i64 columns) {
        if (transposed)
            copy(true, columns, rows, factor, x + j + i * ldx, ldx, block.data(), block_edge);
        else
            copy(false, rows, columns, factor, x + i + j * ldx, ldx, block.data(), block_edge);
    };
    each_block(m, n, [&](i64 i, i64 j, i64 rows, i64 columns) {
        load(transposed_a, factor_a, a, lda, left, i, j, rows, columns);
        load(transposed_b, factor_b, b, ldb, right, i, j, rows, columns);
        for (i64 column = 0; column < columns; ++column) {
            const T *x = left.data() + column * block_edge, *y = right.data() + column * block_edge;
            T* const z = c + i + (j + column) * ldc;
            for (i64 row = 0; row < rows; ++row) z[row] = x[row] + y[row];
        }
    });
}

// Moves the columns of an m x n matrix from one leading dimension to another, in place.
template <class T> void spread_columns(i64 m, i64 n, Factor<T> factor, T* x, i64 from, i64 to)
{
    for (i64 step = 0; step < n; ++step) {
        const i64 j = to <= from ? step : n - 1 - step;
        if (to != from) std::memmove(static_cast<void*>(x + j * to), x + j * from, size_t(m) * sizeof(T));
        factor.apply(x + j * to, m, 1, to);
    }
}

template <class T> void transpose_square(i64 n, Factor<T> factor, T* x, i64 ldx)
{
    Block<T> lower, upper;
    for (i64 j = 0; j < n; j += block_edge)
        for (i64 i = j; i < n; i += block_edge) {
            const i64 rows = std::min(block_edge, n - i), columns = std::min(block_edge, n - j);
            copy(true, rows, columns, factor, x + i + j * ldx, ldx, lower.data(), block_edge);
            if (i != j) copy(true, columns, rows, factor, x + j + i * ldx, ldx, upper.data(), block_edge);
            copy(false, columns, rows, Factor<T>{1, false}, lower.data(), block_edge, x + j + i * ldx, ldx);
            if (i != j) copy(false, rows, columns, Factor<T>{1, false}, upper.data(), block_edge, x + i + j * ldx, ldx);
        }
}

// Transposes an m x n matrix without any workspace: each value goes to its place and pushes out the one
// that stands there. The values form chains that end where nothing is left to push out, and closed
// cycles, each of which is run through from its lowest position. Slow, for want of memory only.
template <class T> void transpose_by_cycles(i64 m, i64 n, Factor<T> factor, T* x, i64 from, i64 to)
{
    const auto is_source = [&](i64 at) { return at % from < m && at / from < n; };
    const auto is_target = [&](i64 at) { return at % to < n && at / to < m; };
    const auto next = [&](i64 at) { return at / from + at % from * to; };
    const auto starts_here = [&](i64 first) {
        if (!is_target(first)) return true;
        i64 at = first;
        do {
            at = next(at);
            if (!is_source(at)) return false;
        } while (at > first);
        return at == first;
    };
    for (i64 j = 0; j < n; ++j)
        for (i64 i = 0; i < m; ++i) {
            const i64 first = i + j * from;
            if (!starts_here(first)) continue;
            T carried = x[first];
            i64 at = first;
            do {
                at = next(at);
                const T pushed = x[at];
                x[at] = factor(carried);
                carried = pushed;
            } while (at != first && is_source(at));
        }
}

template <class T> void copy_in_place(bool transposed, i64 m, i64 n, Factor<T> factor, T* x, i64 from, i64 to)
{
    if (factor.alpha == T(0)) return copy<T>(transposed, m, n, factor, x, from, x, to);
    if (!transposed) return spread_columns(m, n, factor, x, from, to);
    if (m == n && from == to) return transpose_square(n, factor, x, from);
    const Buffer<T> result(m * n);
    if (!result) return transpose_by_cycles(m, n, factor, x, from, to);
    copy(true, m, n, factor, x, from, result.data(), n);
    copy<T>(false, n, m, {1, false}, result.data(), n, x, to);
}

}  // namespace vok::core::trans
