// QR factorization of a panel. When it has very many rows, the threads share them.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include <algorithm>
#include <limits>

#include "common/buffer.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

// Fewer rows aren't worth a share.
constexpr i64 least_rows_per_share = 1000;

constexpr i64 qr_panel_shares(i64 m, i64 threads) { return std::clamp<i64>(m / least_rows_per_share, 1, threads); }

// Leaves R and the reflectors V in the panel, and in T the triangular factor of Q = I - V T V^H. The left
// half is factored, applied to the right half, and that factored in turn; so nearly all work is in
// products. Only strips of a few columns are worked off column by column.
//
// Sums over the rows are added in the order of the shares, so that the timing can't change the result.
template <class T> class QrPanel {
public:
    // A column is measured again with care when a product with it is no larger than `smallest_square`.
    QrPanel(i64 m, i64 n, T* a, i64 lda, T* t, i64 ldt, i64 shares, Real<T> smallest_square = 0)
        : m_(m),
          n_(n),
          a_(a),
          lda_(lda),
          t_(t),
          ldt_(ldt),
          shares_(shares),
          smallest_square_(std::max(smallest_square, safe_square)),
          half_square_((n + 1) / 2 * ((n + 1) / 2) + strip_width),
          space_((shares + 2) * half_square_)
    {
    }

    // False when there was no memory; the panel is untouched then.
    bool factor(T* tau) const
    {
        if (!space_) return false;
        factor_columns(0, n_);
        for (i64 j = 0; j < n_; ++j) tau[j] = *t(j, j);
        return true;
    }

private:
    static constexpr i64 strip_width = 8;
    static constexpr Real<T> safe_square =
        std::numeric_limits<Real<T>>::min() / std::numeric_limits<Real<T>>::epsilon();

    T* a(i64 row, i64 column) const { return a_ + row + column * lda_; }
    T* t(i64 row, i64 column) const { return t_ + row + column * ldt_; }
    T* space(i64 place) const { return space_.data() + place * half_square_; }

    // Calls body(first row, rows, share) for each share of the rows from `top` on.
    template <class Body> void in_shares(i64 top, const Body& body) const
    {
        run_parallel(shares_, [&](i64 share) {
            const Slice rows = slice_even(m_, shares_, share);
            const i64 first = std::max(top, rows.first);
            body(first, std::max<i64>(rows.first + rows.size - first, 0), share);
        });
    }

    void add_shares(i64 count, T* total) const
    {
        for (i64 share = 0; share < shares_; ++share)
            for (i64 i = 0; i < count; ++i) total[i] += space(share)[i];
    }

    void factor_columns(i64 first, i64 last) const
    {
        if (last - first <= strip_width) return factor_strip(first, last - first);
        const i64 middle = (first + last) / 2;
        factor_columns(first, middle);
        apply(first, middle, last);
        factor_columns(middle, last);
        join(first, middle, last);
    }

    // The triangle of n reflectors with its ones and zeros written out.
    T* reflector_triangle(i64 first, i64 n) const
    {
        T* const triangle = space(shares_);
        core::laset('U', n, n, T(0), T(1), triangle, n);
        if (n > 1) core::lacpy('L', n - 1, n - 1, a(first + 1, first), lda_, triangle + 1, n);
        return triangle;
    }

    // Adds to w the products of the left columns with the right ones, from row `top` on.
    void add_products(i64 first, i64 middle, i64 last, i64 top, T* w) const
    {
        const i64 left = middle - first, right = last - middle;
        in_shares(top, [&](i64 row, i64 rows, i64 share) {
            core::gemm('C', 'N', left, right, rows, T(1), a(row, first), lda_, a(row, middle), lda_, T(0), space(share),
                       left);
        });
        add_shares(left * right, w);
    }

    // Applies the reflectors of the left columns to the right ones.
    void apply(i64 first, i64 middle, i64 last) const
    {
        const i64 left = middle - first, right = last - middle;
        const T* const triangle = reflector_triangle(first, left);
        T* const w = space(shares_ + 1);
        core::gemm('C', 'N', left, right, left, T(1), triangle, left, a(first, middle), lda_, T(0), w, left);
        add_products(first, middle, last, middle, w);
        core::trmm('L', 'U', 'C', 'N', left, right, T(1), t(first, first), ldt_, w, left);
        core::gemm('N', 'N', left, right, left, T(-1), triangle, left, w, left, T(1), a(first, middle), lda_);
        in_shares(middle, [&](i64 row, i64 rows, i64) {
            core::gemm('N', 'N', rows, right, left, T(-1), a(row, first), lda_, w, left, T(1), a(row, middle), lda_);
        });
    }

    // The block of T that joins the reflectors of the left and the right columns: -T1 V1^H V2 T2.
    void join(i64 first, i64 middle, i64 last) const
    {
        const i64 left = middle - first, right = last - middle;
        T* const w = space(shares_ + 1);
        core::gemm('C', 'N', left, right, right, T(1), a(middle, first), lda_, reflector_triangle(middle, right), right,
                   T(0), w, left);
        add_products(first, middle, last, last, w);
        core::trmm('L', 'U', 'N', 'N', left, right, T(-1), t(first, first), ldt_, w, left);
        core::trmm('R', 'U', 'N', 'N', left, right, T(1), t(middle, middle), ldt_, w, left);
        core::lacpy('A', left, right, w, left, t(first, middle), ldt_);
    }

    // One visit to the rows for each column: it finishes the column before and applies that one's
    // reflector, and multiplies the new column with all of the strip.
    void factor_strip(i64 first, i64 width) const
    {
        T scale = 1, factors[strip_width], products[strip_width];
        for (i64 j = 0; j <= width; ++j) {
            const i64 column = first + j;
            in_shares(column, [&](i64 row, i64 rows, i64 share) {
                if (j > 0) {
                    core::scal(rows, scale, a(row, column - 1), 1);
                    for (i64 l = j; l < width; ++l)
                        core::axpy(rows, factors[l], a(row, column - 1), 1, a(row, first + l), 1);
                }
                const i64 above = row == column;  // the diagonal's row isn't in the sums
                std::fill_n(space(share), width, T(0));
                if (j < width && rows > above)
                    core::gemv('C', rows - above, width, T(1), a(row + above, first), lda_, a(row + above, column), 1,
                               T(0), space(share), 1);
            });
            if (j == width) return;
            std::fill_n(products, width, T(0));
            add_shares(width, products);
            scale = make_reflector(first, width, column, products);

            const T tau = *t(column, column);
            for (i64 l = 0; l < j; ++l) *t(first + l, column) = -tau * (conjugate(*a(column, first + l)) + products[l]);
            core::trmv('U', 'N', 'N', j, t(first, first), ldt_, t(first, column), 1);
            for (i64 l = j + 1; l < width; ++l) {
                T& entry = *a(column, first + l);
                factors[l] = -conjugate(tau) * (entry + conjugate(products[l]));
                entry += factors[l];
            }
        }
    }

    // Turns the products with the column into those with its reflector. The reflector's entries are the
    // column's times the result, 1 / (alpha - beta), where alpha is the diagonal's entry and beta becomes R's:
    // |beta| = |(alpha, x)|, tau = (beta - alpha) / beta.
    T make_reflector(i64 first, i64 width, i64 column, T* products) const
    {
        T &diagonal = *a(column, column), &tau = *t(column, column);
        const Real<T> square = std::real(products[column - first]);
        // Beside a much larger or smaller column a product leaves the range although the square doesn't.
        const auto in_range = [&](T product) {
            return magnitude(product) > smallest_square_ && magnitude(product) <= std::numeric_limits<Real<T>>::max();
        };
        if (!std::all_of(products, products + width, in_range)) {
            const i64 below = m_ - column - 1;
            core::larfg(below + 1, &diagonal, a(column, column) + 1, 1, &tau);
            if (below > 0)
                core::gemv('C', below, width, T(1), a(column + 1, first), lda_, a(column + 1, column), 1, T(0),
                           products, 1);
            return T(1);
        }
        const Real<T> length = std::hypot(std::abs(diagonal), std::sqrt(square));
        const Real<T> beta = std::real(diagonal) < 0 ? length : -length;
        const T scale = T(1) / (diagonal - beta);
        tau = (beta - diagonal) / beta;
        diagonal = beta;
        for (i64 l = 0; l < width; ++l) products[l] *= scale;
        return scale;
    }

    const i64 m_, n_;
    T* const a_;
    const i64 lda_;
    T* const t_;
    const i64 ldt_, shares_;
    const Real<T> smallest_square_;
    const i64 half_square_;  // room for a block of at most half the columns by half the columns
    const Buffer<T> space_;  // one for each share, one for a triangle and one for a product
};

}  // namespace vok::lapack
