// The factorizations of a diagonal block, column by column. LAPACK's can't replace a tiny pivot, and a sparse
// factorization, whose pivots must stay in their block, lives on that.
#pragma once

#include "core/solver/kernels/panel_kernels.hpp"

namespace vok::solver {
namespace {

// The inverse of a 2x2 pivot. All is divided by its corners first, so that no product overflows:
//
//   [ first   above  ]^-1       [  q / above   -1 / corner ]     p = first / above,  q = second / corner
//   [ corner  second ]     = t  [ -1 / above    p / corner ]     t = 1 / (p q - 1)
template <class T> class PairInverse {
public:
    PairInverse(T first, T corner, T second, bool hermitian)
    {
        const T above = hermitian ? conjugate(corner) : corner;
        const T p = first / above, q = second / corner, t = T(1) / (product(p, q) - T(1));
        xy_ = -t / corner;
        yx_ = -t / above;
        xx_ = -product(yx_, q);
        yy_ = -product(xy_, p);
    }

    bool is_finite() const { return std::isfinite(magnitude(xx_) + magnitude(xy_) + magnitude(yy_)); }

    // (x, y) := (x, y) D^-1
    void apply(T& x, T& y) const
    {
        const T first = product(x, xx_) + product(y, yx_);
        y = product(x, xy_) + product(y, yy_);
        x = first;
    }

private:
    T xx_, xy_, yx_, yy_;
};

// Each method returns 0, or the column, from 1, whose pivot is of no use.
template <class T> class DiagonalBlock {
    using R = Real<T>;

    // Bunch and Kaufman's (1 + sqrt 17) / 8 gives the least growth.
    static constexpr R alpha = R(0.6403882032022076);

public:
    DiagonalBlock(Kind kind, const DensePanel<T>& panel, SmallPivots<R> small, PivotCounts& counts)
        : a_(panel),
          n_(panel.width),
          hermitian_(is_complex<T> && kind.conjugates()),
          has_signs_(hermitian_ || (!is_complex<T> && !kind.has_upper())),
          small_(small),
          counts_(counts)
    {
    }

    // Of the rows and columns from `first` to `end` - 1 only.
    i64 cholesky(i64 first, i64 end)
    {
        for (i64 k = first; k < end; ++k) {
            const R square = std::real(a_(k, k));
            if (!(square > 0) || !std::isfinite(square)) {
                ++counts_.replaced;
                return k + 1;
            }
            ++counts_.positive;
            const R root = std::sqrt(square), inverse = 1 / root;
            a_(k, k) = root;
            for (i64 i = k + 1; i < end; ++i) a_(i, k) *= inverse;
            for (i64 j = k + 1; j < end; ++j) subtract_multiple(end - j, mirror(a_(j, k)), &a_(j, k), &a_(j, j));
        }
        return 0;
    }

    i64 diagonal_pivots()
    {
        for (i64 k = 0; k < n_; ++k) {
            i64 p = k;
            for (i64 i = k + 1; i < n_; ++i)
                if (diagonal_size(i) > diagonal_size(p)) p = i;
            swap_symmetric(k, p, 0);
            a_.piv.set(k, p + 1);
            if (!eliminate_one(k)) return k + 1;
        }
        return 0;
    }

    i64 bunch_kaufman()
    {
        for (i64 k = 0; k < n_; ++k) {
            const auto [p, pair] = choose_pivot(k);
            swap_symmetric(k + pair, p, k);
            if (!(pair ? eliminate_two(k) : eliminate_one(k))) return k + 1;
            a_.piv.set(k, pair ? -(p + 1) : p + 1);
            if (pair) a_.piv.set(++k, -(p + 1));
        }
        return 0;
    }

    i64 lu(bool complete) { return n_ == 4 ? lu<4>(complete) : lu<0>(complete); }

private:
    // With a fixed order, the compiler unrolls all loops, which for so few columns cost more than their contents.
    template <int order> i64 lu(bool complete)
    {
        const i64 n = order > 0 ? order : n_;
        const auto largest_size = [](i64 count, const T* x) {
            if constexpr (order == 0) return DiagonalBlock::largest_size(count, x);
            R largest = 0;
            for (i64 i = 0; i < count; ++i) largest = magnitude(x[i]) > largest ? magnitude(x[i]) : largest;
            return largest;
        };
        i64 q = 0;  // the column of the next pivot
        R largest = 0;
        for (i64 j = 0; complete && j < n; ++j) keep_larger(largest_size(n, &a_(0, j)), j, largest, q);
#pragma GCC unroll 4
        for (i64 k = 0; k < n; ++k) {
            const i64 p = row_of_largest(k, q);
            for (i64 i = 0; q != k && i < n; ++i) std::swap(a_(i, k), a_(i, q));
            for (i64 j = 0; p != k && j < n; ++j) std::swap(a_(k, j), a_(p, j));
            a_.piv.set(k, p + 1);
            a_.piv2.set(k, q + 1);
            if (!accept(a_(k, k))) return k + 1;
            const i64 rest = n - k - 1;
            T* const column = &a_(k, k) + 1;
            scale(rest, T(1) / a_(k, k), column);
            q = k + 1;
            largest = 0;
            for (i64 j = k + 1; j < n; ++j) {
                subtract_multiple(rest, a_(k, j), column, &a_(k + 1, j));
                if (complete) keep_larger(largest_size(rest, &a_(k + 1, j)), j, largest, q);
            }
        }
        return 0;
    }

    static void subtract_multiple(i64 count, T factor, const T* __restrict x, T* __restrict y)
    {
        for (i64 i = 0; i < count; ++i) y[i] -= product(factor, x[i]);
    }
    static void scale(i64 count, T factor, T* x)
    {
        for (i64 i = 0; i < count; ++i) x[i] = product(factor, x[i]);
    }
    static R largest_size(i64 count, const T* x)
    {
        R largest = 0;
#pragma omp simd reduction(max : largest)
        for (i64 i = 0; i < count; ++i) largest = magnitude(x[i]) > largest ? magnitude(x[i]) : largest;
        return largest;
    }
    static void keep_larger(R size, i64 at, R& largest, i64& largest_at)
    {
        if (size > largest) {
            largest = size;
            largest_at = at;
        }
    }

    T mirror(T x) const { return hermitian_ ? conjugate(x) : x; }
    T on_diagonal(i64 k) const { return hermitian_ ? T(std::real(a_(k, k))) : a_(k, k); }
    R diagonal_size(i64 k) const { return magnitude(on_diagonal(k)); }

    i64 row_of_largest(i64 first, i64 column) const
    {
        i64 row = first;
        R largest = 0;
        for (i64 i = first; i < n_; ++i) keep_larger(magnitude(a_(i, column)), i, largest, row);
        return row;
    }

    // Counts a pivot, and replaces a small one. False if nothing can be divided by it.
    bool accept(T& pivot)
    {
        const R size = std::abs(pivot);
        const bool is_small = size <= small_.threshold;
        if (!std::isfinite(size) || !std::isfinite(1 / (is_small ? small_.substitute : size))) return false;
        if (is_small) {
            pivot = size > 0 ? pivot / size * small_.substitute : T(small_.substitute);
            ++counts_.replaced;
            return true;
        }
        if (has_signs_) ++(std::real(pivot) > 0 ? counts_.positive : counts_.negative);
        return true;
    }

    // Swaps the rows and columns k and p >= k of the lower triangle, in the columns from `first` on.
    void swap_symmetric(i64 k, i64 p, i64 first)
    {
        if (p == k) return;
        for (i64 j = first; j < k; ++j) std::swap(a_(k, j), a_(p, j));
        for (i64 i = k + 1; i < p; ++i) a_(i, k) = mirror(std::exchange(a_(p, i), mirror(a_(i, k))));
        for (i64 i = p + 1; i < n_; ++i) std::swap(a_(i, k), a_(i, p));
        a_(p, k) = mirror(a_(p, k));
        std::swap(a_(k, k), a_(p, p));
    }

    // With l the size of the largest entry below a(k, k), which stands in row r, and h that of the largest entry beside
    // a(r, r), the pivot is
    //
    //   |a(k, k)| >= alpha l  or  |a(k, k)| >= alpha l^2 / h     a(k, k)
    //   else |a(r, r)| >= alpha h                                a(r, r)
    //   else                                                     the 2x2 block of rows k and r
    struct Choice {
        i64 row;
        bool pair;
    };
    Choice choose_pivot(i64 k) const
    {
        if (k + 1 == n_) return {k, false};
        const R own = diagonal_size(k), in_column = largest_size(n_ - k - 1, &a_(k + 1, k));
        // A column of nothing but noise gets a replaced pivot: a 2x2 block would hide that it is singular.
        if (!(own < alpha * in_column) || in_column <= small_.threshold) return {k, false};
        const i64 r = row_of_largest(k + 1, k);
        R in_row = largest_size(n_ - r - 1, &a_(r, r) + 1);
        for (i64 j = k; j < r; ++j) in_row = std::max(in_row, magnitude(a_(r, j)));
        if (own >= alpha * in_column * (in_column / in_row)) return {k, false};
        return {r, diagonal_size(r) < alpha * in_row};
    }

    bool eliminate_one(i64 k)
    {
        a_(k, k) = on_diagonal(k);
        if (!accept(a_(k, k))) return false;
        const T inverse = T(1) / a_(k, k);
        for (i64 j = k + 1; j < n_; ++j)
            subtract_multiple(n_ - j, product(inverse, mirror(a_(j, k))), &a_(j, k), &a_(j, j));
        scale(n_ - k - 1, inverse, &a_(k, k) + 1);
        return true;
    }

    bool eliminate_two(i64 k)
    {
        a_(k, k) = on_diagonal(k);
        a_(k + 1, k + 1) = on_diagonal(k + 1);
        const PairInverse<T> inverse(a_(k, k), a_(k + 1, k), a_(k + 1, k + 1), hermitian_);
        // An infinite corner makes the inverse 0, which looks as if all were well.
        if (!std::isfinite(std::abs(a_(k + 1, k))) || !inverse.is_finite()) return false;
        for (i64 j = k + 2; j < n_; ++j) {
            T x = a_(j, k), y = a_(j, k + 1);
            inverse.apply(x, y);
            subtract_multiple(n_ - j, mirror(x), &a_(j, k), &a_(j, j));
            subtract_multiple(n_ - j, mirror(y), &a_(j, k + 1), &a_(j, j));
            a_(j, k) = x;
            a_(j, k + 1) = y;
        }
        // The choice makes the determinant negative.
        if (has_signs_) {
            ++counts_.positive;
            ++counts_.negative;
        }
        return true;
    }

    const DensePanel<T> a_;
    const i64 n_;
    const bool hermitian_, has_signs_;
    const SmallPivots<R> small_;
    PivotCounts& counts_;
};

}  // namespace
}  // namespace vok::solver
