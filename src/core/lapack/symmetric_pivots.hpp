// Bunch and Kaufman's factorization of symmetric and Hermitian matrices, in the form that LAPACK gives it.
#pragma once

#include <vok/core_blas.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "common/scalar.hpp"

namespace vok::core {

// Columns of a lower triangle, with the leading dimension ld, or packed if that is 0. An upper triangle is a lower one
// that is read from its last entry on.
template <class T> struct Triangle {
    const i64 n, ld, step;
    T* const first;

    Triangle(bool upper, i64 n, i64 columns, T* a, i64 ld)
        : n(n),
          ld(ld),
          step(upper ? -1 : 1),
          first(upper ? a + (ld ? n - 1 + (columns - 1) * ld : n * (n + 1) / 2 - 1) : a)
    {
    }

    T& operator()(i64 i, i64 j) const { return first[step * (i + j * (ld ? 2 * ld : 2 * n - j - 1) / 2)]; }

    // The first address of a block whose first entry is that of row i and column j.
    T* block(i64 i, i64 j, i64 rows, i64 columns) const
    {
        return step > 0 ? &(*this)(i, j) : &(*this)(i + rows - 1, j + columns - 1);
    }
    // Rows i to n - 1 of column j, in the order of their addresses.
    T* rest(i64 i, i64 j) const { return block(i, j, n - i, 1); }

    // Row i by LAPACK's count, and back.
    i64 position(i64 i) const { return step > 0 ? i + 1 : n - i; }
    i64 row(i64 position) const { return step > 0 ? position - 1 : n - position; }
};

// Division by a number; by a complex one by way of its reciprocal if that has all its digits, as this is much quicker.
template <class T> class Division {
public:
    explicit Division(T by)
        : by_(by), reciprocal_(T(1) / by), exact_(is_complex<T> && std::isnormal(magnitude(reciprocal_)))
    {
    }
    T operator()(T x) const { return exact_ ? product(x, reciprocal_) : x / by_; }

private:
    const T by_, reciprocal_;
    const bool exact_;
};

// Division of rows [ x  y ] by a 2x2 pivot. Its corners come first, so that no product overflows:
//
//            [ first   above  ]^-1       [ (x q - y) / above  ]^T     p = first / above,  q = second / corner
//   [ x  y ] [ corner  second ]      = t [ (y p - x) / corner ]       t = 1 / (p q - 1)
template <class T> class PairDivision {
public:
    PairDivision(T first, T above, T corner, T second)
        : by_above_(above),
          by_corner_(corner),
          p_(by_above_(first)),
          q_(by_corner_(second)),
          t_(T(1) / (product(p_, q_) - T(1)))
    {
    }
    void operator()(T& x, T& y) const
    {
        const T left = by_above_(product(x, q_) - y);
        y = product(t_, by_corner_(product(y, p_) - x));
        x = product(t_, left);
    }

private:
    const Division<T> by_above_, by_corner_;
    const T p_, q_, t_;
};

// A = L D L^H, or L D L^T unless it is Hermitian, where L is the product of swaps and unit columns in turn.
template <class T, bool hermitian> class SymmetricPivots {
    using R = Real<T>;

public:
    SymmetricPivots(const Triangle<T>& a, i64* ipiv) : n_(a.n), a_(a), ipiv_(ipiv) {}

    // Factors A column by column. Returns 0, or the position of the first pivot that can't be divided by: one that is 0
    // or isn't finite. The others are still eliminated.
    i64 factor()
    {
        make_diagonal_real();
        for (i64 k = 0; k < n_; ++k) {
            const auto [row, pair] = choose_pivot(a_, k, [&](i64 r) {
                R largest = r + 1 < n_ ? magnitude(a_(row_of_largest(a_, r + 1, r), r)) : 0;
                for (i64 j = k; j < r; ++j) largest = std::max(largest, magnitude(a_(r, j)));
                return Beside{largest, diagonal_size(a_(r, r))};
            });
            swap(k + pair, row, k);
            if (accept(k, row, pair)) pair ? eliminate_two(k) : eliminate_one(k);
            k += pair;
        }
        return useless_;
    }

    // Factors the first nb columns or one less, and tells in `done` how many. What they change in the others is
    // subtracted at the end, as one product. w has room for nb columns: those of A as they were before the division.
    i64 factor_panel(i64 nb, const Triangle<T>& w, i64* done)
    {
        make_diagonal_real();
        i64 k = 0;
        while (k + 1 < nb) {
            fetch(w, k, k, k);
            const auto [row, pair] = choose_pivot(w, k, [&](i64 r) {
                fetch(w, k, r, k + 1);
                const T diagonal = std::exchange(w(r, k + 1), T(0));
                const R largest = magnitude(w(row_of_largest(w, k, k + 1), k + 1));
                w(r, k + 1) = diagonal;
                return Beside{largest, diagonal_size(diagonal)};
            });
            const i64 last = k + pair;
            if (row != k && !pair) std::copy_n(w.rest(k, k + 1), n_ - k, w.rest(k, k));
            swap(last, row, k);
            swap_rows(a_, last, row, k);
            swap_rows(w, last, row, last + 1);
            for (i64 j = k; j <= last; ++j) std::copy_n(w.rest(j, j), n_ - j, a_.rest(j, j));
            const bool useful = accept(k, row, pair);
            if (useful) divide(k, pair);
            for (i64 j = k; j <= last; ++j) {
                T* const x = w.rest(k, j);
                std::transform(x, x + n_ - k, x, [=](T value) { return useful ? mirror(value) : T(0); });
            }
            k = last + 1;
        }
        *done = k;
        if (k == 0) return 0;
        core::gemmt(a_.step > 0 ? 'L' : 'U', 'N', 'T', n_ - k, k, T(-1), a_.block(k, 0, n_ - k, k), a_.ld,
                    w.block(k, 0, n_ - k, k), w.ld, T(1), a_.block(k, k, n_ - k, n_ - k), a_.ld);
        // Later swaps don't touch the columns of L.
        while (--k > 0) {
            const auto [row, pair] = pivot_at(k);
            swap_rows(a_, k, row, k - pair);
            k -= pair;
        }
        return useless_;
    }

    // Solves A x = b for so many columns of b.
    void solve(i64 columns, T* b, i64 ldb) const
    {
        const auto row = [=, this](i64 i) { return b + a_.position(i) - 1; };
        const auto rest = [=, this](i64 i) { return a_.step > 0 ? b + i : b; };
        const auto each = [=](const auto& body) {
            for (i64 c = 0; c < columns * ldb; c += ldb) body(c);
        };
        const auto swap_rows = [=](i64 i, i64 p) { each([=](i64 c) { std::swap(row(i)[c], row(p)[c]); }); };
        const auto mirror_row = [=](i64 i) { each([=](i64 c) { row(i)[c] = mirror(row(i)[c]); }); };
        for (i64 k = 0, next; k < n_; k = next) {
            const auto [p, pair] = pivot_at(k);
            next = k + 1 + pair;
            swap_rows(next - 1, p);
            for (i64 j = k; j < next && next < n_; ++j)
                subtract_product(n_ - next, columns, a_.rest(next, j), row(j), rest(next), ldb);
            if (pair) {
                const auto by_pivot = by_pair(k, true);
                each([=](i64 c) { by_pivot(row(k)[c], row(k + 1)[c]); });
            } else {
                const Division<T> by_pivot(a_(k, k));
                each([=](i64 c) { row(k)[c] = by_pivot(row(k)[c]); });
            }
        }
        for (i64 k = n_ - 1; k >= 0; --k) {
            const auto [p, pair] = pivot_at(k);
            for (i64 j = k - pair; j <= k && k + 1 < n_; ++j) {
                mirror_row(j);
                core::gemv(hermitian ? 'C' : 'T', n_ - k - 1, columns, T(-1), rest(k + 1), ldb, a_.rest(k + 1, j), 1,
                           T(1), row(j), ldb);
                mirror_row(j);
            }
            swap_rows(k, p);
            k -= pair;
        }
    }

private:
    // With c the size of the largest entry below a(k, k), which stands in row r, and h that of the largest one beside
    // a(r, r), the pivot is
    //
    //   |a(k, k)| >= alpha c  or  |a(k, k)| >= alpha c^2 / h     a(k, k)
    //   else |a(r, r)| >= alpha h                                a(r, r)
    //   else                                                     the 2x2 block of rows k and r
    //
    // with alpha = (1 + sqrt 17) / 8, which gives the least growth.
    struct Choice {
        i64 row;
        bool pair;
    };
    struct Beside {
        R largest, diagonal;
    };
    template <class Find> Choice choose_pivot(const Triangle<T>& current, i64 k, const Find& beside) const
    {
        constexpr R alpha = R(0.6403882032022076);
        if (k + 1 == n_) return {k, false};
        const i64 r = row_of_largest(current, k + 1, k);
        const R own = diagonal_size(current(k, k)), in_column = magnitude(current(r, k));
        if (!(own < alpha * in_column)) return {k, false};
        const auto [in_row, diagonal] = beside(r);
        if (own >= alpha * in_column * (in_column / in_row)) return {k, false};
        return {r, diagonal < alpha * in_row};
    }

    static T mirror(T x) { return hermitian ? conjugate(x) : x; }
    static R diagonal_size(T x) { return hermitian ? std::abs(std::real(x)) : magnitude(x); }

    // In rows i to n - 1 of column j. Of equal entries, the first address counts.
    i64 row_of_largest(const Triangle<T>& of, i64 i, i64 j) const
    {
        const T* const x = of.rest(i, j);
        const i64 last = n_ - i - 1;
        R largest = 0;
#pragma omp simd reduction(max : largest)
        for (i64 k = 0; k <= last; ++k) largest = magnitude(x[k]) > largest ? magnitude(x[k]) : largest;
        const i64 at = std::find_if(x, x + last, [=](T value) { return magnitude(value) == largest; }) - x;
        return a_.step > 0 ? i + at : n_ - 1 - at;
    }

    // Swaps rows and columns k and p >= k, in the columns from `first` on.
    void swap(i64 k, i64 p, i64 first) const
    {
        if (p == k) return;
        for (i64 j = first; j < k; ++j) std::swap(a_(k, j), a_(p, j));
        for (i64 i = k + 1; i < p; ++i) a_(i, k) = mirror(std::exchange(a_(p, i), mirror(a_(i, k))));
        if (p + 1 < n_) std::swap_ranges(a_.rest(p + 1, k), a_.rest(p + 1, k) + n_ - p - 1, a_.rest(p + 1, p));
        a_(p, k) = mirror(a_(p, k));
        std::swap(a_(k, k), a_(p, p));
    }
    static void swap_rows(const Triangle<T>& of, i64 i, i64 p, i64 columns)
    {
        for (i64 j = 0; i != p && j < columns; ++j) std::swap(of(i, j), of(p, j));
    }

    // Whatever a Hermitian matrix has for imaginary parts there, a product would spread it if it isn't finite.
    void make_diagonal_real() const
    {
        for (i64 i = 0; hermitian && i < n_; ++i) a_(i, i) = std::real(a_(i, i));
    }

    // Notes the pivot at column k. False if it can't be divided by.
    bool accept(i64 k, i64 row, bool pair)
    {
        const i64 position = a_.position(row);
        bool finite = true;
        for (i64 j = k; j <= k + pair; ++j) {
            ipiv_[a_.position(j) - 1] = pair ? -position : position;
            if (hermitian) a_(j, j) = std::real(a_(j, j));
            for (i64 i = j; i <= k + pair; ++i) finite &= std::isfinite(magnitude(a_(i, j)));
        }
        const bool useful = finite && a_(k + pair, k) != T(0);
        if (!useful && useless_ == 0) useless_ = a_.position(k);
        return useful;
    }
    Choice pivot_at(i64 k) const
    {
        const i64 position = ipiv_[a_.position(k) - 1];
        return {a_.row(std::abs(position)), position < 0};
    }
    // Of rows, or else of columns.
    PairDivision<T> by_pair(i64 k, bool of_columns = false) const
    {
        const T corner = a_(k + 1, k), above = mirror(corner);
        return {a_(k, k), of_columns ? corner : above, of_columns ? above : corner, a_(k + 1, k + 1)};
    }

    void eliminate_one(i64 k) const
    {
        const Division<T> by_pivot(a_(k, k));
        for (i64 j = k + 1; j < n_; ++j) {
            const T x = by_pivot(a_(j, k)), factor = mirror(x);
            subtract(n_ - j, factor, a_.rest(j, k), a_.rest(j, j));
            a_(j, k) = x;
        }
    }
    void eliminate_two(i64 k) const
    {
        const auto by_pivot = by_pair(k);
        for (i64 j = k + 2; j < n_; ++j) {
            T x = a_(j, k), y = a_(j, k + 1);
            by_pivot(x, y);
            const T x_factor = mirror(x), y_factor = mirror(y);
            const T* __restrict const column = a_.rest(j, k), * __restrict const next = a_.rest(j, k + 1);
            T* __restrict const to = a_.rest(j, j);
            for (i64 i = 0; i < n_ - j; ++i) to[i] -= product(x_factor, column[i]) + product(y_factor, next[i]);
            a_(j, k) = x;
            a_(j, k + 1) = y;
        }
    }
    // The same without a change to the other columns.
    void divide(i64 k, bool pair) const
    {
        const i64 count = n_ - k - 1 - pair;
        if (count == 0) return;
        T *const x = a_.rest(n_ - count, k), *const y = pair ? a_.rest(n_ - count, k + 1) : nullptr;
        if (pair) {
            const auto by_pivot = by_pair(k);
            for (i64 i = 0; i < count; ++i) by_pivot(x[i], y[i]);
        } else {
            const Division<T> by_pivot(a_(k, k));
            for (i64 i = 0; i < count; ++i) x[i] = by_pivot(x[i]);
        }
    }

    // Column j as the first k columns leave it, into column `to` of w.
    void fetch(const Triangle<T>& w, i64 k, i64 j, i64 to) const
    {
        T* const above = &w(k, to);
        const T* const row = &a_(j, k);
        for (i64 i = 0; i < j - k; ++i) above[a_.step * i] = mirror(row[a_.step * a_.ld * i]);
        std::copy_n(a_.rest(j, j), n_ - j, w.rest(j, to));
        if (k > 0)
            core::gemv('N', n_ - k, k, T(-1), a_.block(k, 0, n_ - k, k), a_.ld, w.block(j, 0, 1, k), w.ld, T(1),
                       w.rest(k, to), 1);
    }

    // Equal products leave a true 0 only if they are rounded before they are subtracted. To a real one a 0 is added for
    // that, as the compiler would else fuse the two steps.
    static void subtract(i64 count, T factor, const T* __restrict x, T* __restrict y)
    {
        for (i64 i = 0; i < count; ++i) y[i] -= is_complex<T> ? product(factor, x[i]) : T(0) + product(factor, x[i]);
    }
    // A column times a row from a matrix.
    static void subtract_product(i64 rows, i64 columns, const T* column, const T* row, T* b, i64 ldb)
    {
        if (columns == 1)  // the product would take longer to start
            subtract(rows, *row, column, b);
        else if constexpr (is_complex<T>)
            core::geru(rows, columns, T(-1), column, 1, row, ldb, b, ldb);
        else
            core::ger(rows, columns, T(-1), column, 1, row, ldb, b, ldb);
    }

    const i64 n_;
    const Triangle<T> a_;
    i64* const ipiv_;
    i64 useless_ = 0;
};

}  // namespace vok::core
