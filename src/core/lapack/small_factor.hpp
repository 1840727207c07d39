// Factorizations, solves and inverses of small matrices. Each halves its matrix until a few columns are
// left, so that most of the work is done by products.
#pragma once

#include <limits>

#include "common/letters.hpp"
#include "core/blas/small_matrix.hpp"

namespace vok::core::small {

// So many columns are worked on one by one. Blocks end with whole vectors, so that none reaches into the next.
template <class T> constexpr i64 leaf = std::max(4, Lanes<T>::count);

template <class T> constexpr i64 half(i64 n) { return (n / 2 + leaf<T> - 1) / leaf<T> * leaf<T>; }

// Whether 1 / x neither overflows nor loses digits.
template <class T> bool has_reciprocal(T x)
{
    constexpr Real<T> least = std::numeric_limits<Real<T>>::min();
    return magnitude(x) >= least && magnitude(x) <= 1 / least;
}

// 1 / x. The usual complex division guards against an overflow on its way, which hardly a number needs.
template <class T> T reciprocal(T x)
{
    if constexpr (is_complex<T>) {
        const Real<T> most = std::ldexp(Real<T>(1), std::numeric_limits<Real<T>>::max_exponent / 2 - 2);
        if (magnitude(x) < most && magnitude(x) > 1 / most) return conjugate(x) / std::norm(x);
    }
    return T(1) / x;
}

// A product with the reciprocal is rounded twice, and more often leaves an error where 0 is right. But complex division
// takes much longer.
template <class T> void divide(i64 n, T* x, T divisor)
{
    if (is_complex<T> && has_reciprocal(divisor)) {
        const T factor = reciprocal(divisor);
        for (i64 i = 0; i < n; ++i) x[i] = product(x[i], factor);
    } else {
        for (i64 i = 0; i < n; ++i) x[i] /= divisor;
    }
}

// A triangle of a few columns, ready for solves in which each column of B stays in registers. They multiply by
// the reciprocals of the diagonal, and leave the rows below the triangle as they are.
template <class T, bool lower> class LeafTriangle {
public:
    LeafTriangle(bool unit, i64 n, const T* a) : unit_(unit)
    {
        n = std::min(n, leaf<T>);
        T columns[leaf<T>][leaf<T>] = {};
        for (i64 i = 0; i < leaf<T>; ++i) reciprocals_[i] = unit || i >= n ? T(1) : reciprocal(a[i + i * ld<T>]);
        for (i64 p = 0; p < n; ++p)
            for (i64 i = lower ? p + 1 : 0; i < (lower ? n : p); ++i) columns[p][i] = a[i + p * ld<T>];
        for (int v = 0; v < vectors; ++v) scale_[v] = L::load(reciprocals_ + v * L::count);
        for (int v = 0; v < vectors; ++v)
            for (int p = 0; p < leaf<T>; ++p) {
                columns_[p][v] = L::load(columns[p] + v * L::count);
                turned_[p][v] = L::turned(columns_[p][v]);
            }
    }

    void solve(T* b) const
    {
        Vector x[vectors];
        for (int v = 0; v < vectors; ++v) x[v] = L::load(b + v * L::count);
        for (int step = 0; step < leaf<T>; ++step) {
            const int p = lower ? step : leaf<T> - 1 - step;
            T known = L::element(x[p / L::count], p % L::count);
            if (!unit_) known = product(known, reciprocals_[p]);
            for (int v = 0; v < vectors; ++v) {
                x[v] -= columns_[p][v] * std::real(known);
                if constexpr (is_complex<T>) x[v] -= turned_[p][v] * known.imag();
            }
        }
        for (int v = 0; v < vectors; ++v) L::store(b + v * L::count, unit_ ? x[v] : L::product(scale_[v], x[v]));
    }

private:
    using L = Lanes<T>;
    using Vector = typename L::Vector;
    static constexpr int vectors = leaf<T> / L::count;

    bool unit_;
    Vector columns_[leaf<T>][vectors], turned_[leaf<T>][vectors], scale_[vectors];
    T reciprocals_[leaf<T>];
};

// The solve for a diagonal whose reciprocals can't be used.
template <bool lower, class T> void solve_by_division(i64 n, const T* a, T* b)
{
    for (i64 step = 0; step < n; ++step) {
        const i64 p = lower ? step : n - 1 - step;
        b[p] /= a[p + p * ld<T>];
        for (i64 i = lower ? p + 1 : 0; i < (lower ? n : p); ++i) b[i] -= product(a[i + p * ld<T>], b[p]);
    }
}

// Solves with the lower or upper triangle of a, whose diagonal holds ones or is stored: B = A^-1 * B.
template <bool lower, class T> void solve(bool unit, i64 n, i64 columns, const T* a, T* b)
{
    if (n <= leaf<T>) {
        for (i64 i = 0; i < n && !unit; ++i)
            if (!has_reciprocal(a[i + i * ld<T>])) {
                for (i64 j = 0; j < columns; ++j) solve_by_division<lower>(n, a, b + j * ld<T>);
                return;
            }
        const LeafTriangle<T, lower> triangle(unit, n, a);
        for (i64 j = 0; j < columns; ++j) triangle.solve(b + j * ld<T>);
        return;
    }
    const i64 top = half<T>(n), bottom = n - top;
    const T* const corner = a + top + top * ld<T>;
    if (lower) {
        solve<lower>(unit, top, columns, a, b);
        subtract_product(bottom, columns, top, a + top, b, b + top);
        solve<lower>(unit, bottom, columns, corner, b + top);
    } else {
        solve<lower>(unit, bottom, columns, corner, b + top);
        subtract_product(top, columns, bottom, a + top * ld<T>, b + top, b);
        solve<lower>(unit, top, columns, a, b);
    }
}

// Exchanges row i with row ipiv[i] (counted from 1) for each i from first to last - 1, in that order.
template <class T> void swap_rows(i64 columns, T* a, i64 first, i64 last, const i64* ipiv)
{
    for (i64 j = 0; j < columns; ++j, a += ld<T>)
        for (i64 i = first; i < last; ++i) std::swap(a[i], a[ipiv[i] - 1]);
}

// The same in the opposite order, which takes the exchanges back.
template <class T> void swap_rows_back(i64 columns, T* a, i64 n, const i64* ipiv)
{
    for (i64 j = 0; j < columns; ++j, a += ld<T>)
        for (i64 i = n - 1; i >= 0; --i) std::swap(a[i], a[ipiv[i] - 1]);
}

// Position of the element with the largest magnitude; 0 when a NaN stands in the way.
template <class T> i64 largest(i64 n, const T* x)
{
    using L = Lanes<T>;
    using Vector = typename L::Vector;
    using Places = decltype(Vector() > Vector());
    Vector best = L::magnitudes(x);
    Places place = {};
    for (i64 i = L::count; i < n; i += L::count) {
        const Vector next = L::magnitudes(x + i);
        const Places better = next > best;
        best = better ? next : best;
        place = better ? Places{} + decltype(place[0] + 0)(i) : place;
    }
    constexpr int step = is_complex<T> ? 2 : 1;
    int lane = 0;
    for (int l = step; l < step * L::count; l += step)
        if (best[l] > best[lane] || (best[l] == best[lane] && place[l] < place[lane])) lane = l;
    return place[lane] + lane / step;
}

// LU, with row interchanges when there is room for them. Returns the position of the first zero pivot, or 0.
template <class T> i64 factor_lu(i64 m, i64 n, T* a, i64* ipiv)
{
    const i64 steps = std::min(m, n);
    i64 zero = 0;
    if (steps > leaf<T>) {
        const i64 left = half<T>(steps), right = n - left;
        T *const top = a + left * ld<T>, *const corner = top + left;
        zero = factor_lu(m, left, a, ipiv);
        if (ipiv) swap_rows(right, top, 0, left, ipiv);
        solve<true>(true, left, right, a, top);
        subtract_product(m - left, right, left, a + left, top, corner);
        const i64 later = factor_lu(m - left, right, corner, ipiv ? ipiv + left : nullptr);
        if (ipiv) {
            for (i64 i = left; i < steps; ++i) ipiv[i] += left;
            swap_rows(left, a, left, steps, ipiv);
        }
        return !zero && later ? later + left : zero;
    }
    for (i64 j = 0; j < steps; ++j) {
        T* const column = a + j * ld<T>;
        if (ipiv) {
            const i64 pivot = j + largest(m - j, column + j);
            ipiv[j] = pivot + 1;
            if (pivot != j)
                for (i64 l = 0; l < n; ++l) std::swap(a[j + l * ld<T>], a[pivot + l * ld<T>]);
        }
        if (column[j] != T(0))
            divide(m - j - 1, column + j + 1, column[j]);
        else if (!zero)
            zero = j + 1;
        subtract_product(m - j - 1, n - j - 1, 1, column + j + 1, column + ld<T> + j, column + ld<T> + j + 1);
    }
    return zero;
}

// Cholesky: A = L * L^H in the lower triangle. The upper one serves as workspace. Returns the order of the
// first minor that isn't positive definite, or 0.
template <class T> i64 factor_cholesky(i64 n, T* a)
{
    if (n > leaf<T>) {
        const i64 top = half<T>(n), bottom = n - top;
        T *const right = a + top * ld<T>, *const corner = right + top;
        if (const i64 failed = factor_cholesky(top, a)) return failed;
        for (i64 j = 0; j < bottom; ++j)
            for (i64 i = 0; i < top; ++i) right[i + j * ld<T>] = conjugate(a[j + top + i * ld<T>]);
        solve<true>(false, top, bottom, a, right);
        for (i64 i = 0; i < top; ++i)
            for (i64 j = 0; j < bottom; ++j) a[j + top + i * ld<T>] = conjugate(right[i + j * ld<T>]);
        for (i64 j = 0; j < bottom; j += leaf<T>)
            subtract_product(bottom - j, std::min(leaf<T>, bottom - j), top, a + top + j, right + j * ld<T>,
                             corner + j + j * ld<T>);
        const i64 failed = factor_cholesky(bottom, corner);
        return failed ? failed + top : 0;
    }
    for (i64 j = 0; j < n; ++j) {
        T* const column = a + j * ld<T>;
        const Real<T> square = std::real(column[j]);
        if (!(square > 0)) return j + 1;
        const Real<T> root = std::sqrt(square);
        column[j] = root;
        for (i64 i = j + 1; i < n; ++i) column[i] /= root;
        for (i64 l = j + 1; l < n; ++l)
            for (i64 i = l; i < n; ++i) column[i + (l - j) * ld<T>] -= product(column[i], conjugate(column[l]));
    }
    return 0;
}

// Which matrices the routines below take.
constexpr bool fits(i64 m, i64 n) { return m <= limit && n <= limit; }

// The routines of LAPACK's names, but with the status as their result.
template <class T> i64 getrf(i64 m, i64 n, T* a, i64 lda, i64* ipiv)
{
    Matrix<T> lu;
    lu.load(m, n, a, lda);
    const i64 status = factor_lu(m, n, lu.data(), ipiv);
    lu.store(m, n, a, lda);
    return status;
}

// Beyond a few columns, the kernel for large real matrices is as quick on small ones.
template <class T> constexpr bool potrf_pays(i64 n) { return n <= (is_complex<T> ? limit : leaf<T>); }

template <class T> i64 potrf(char uplo, i64 n, T* a, i64 lda)
{
    const bool upper = blas::is(uplo, 'U');
    Matrix<T> factor;
    for (i64 j = 0; j < n; ++j) {
        for (i64 i = j; i < n; ++i) factor(i, j) = upper ? conjugate(a[j + i * lda]) : a[i + j * lda];
        factor.clear_end(n, j);
    }
    const i64 status = factor_cholesky(n, factor.data());
    for (i64 j = 0; j < n; ++j)
        if (upper)
            for (i64 i = 0; i <= j; ++i) a[i + j * lda] = conjugate(factor(j, i));
        else
            std::copy_n(&factor(j, j), n - j, a + j + j * lda);
    return status;
}

// The solve for one right side, without a copy of the factors.
template <class T> void solve_one(char trans, i64 n, const T* a, i64 lda, const i64* ipiv, T* b)
{
    if (blas::as_stored(trans)) {
        const auto subtract = [&](i64 column, i64 first, i64 last) {
            const T known = b[column];
            for (i64 i = first; i < last; ++i) b[i] -= product(a[i + column * lda], known);
        };
        for (i64 i = 0; i < n && ipiv; ++i) std::swap(b[i], b[ipiv[i] - 1]);
        for (i64 j = 0; j < n; ++j) subtract(j, j + 1, n);
        for (i64 j = n - 1; j >= 0; --j) {
            divide(1, b + j, a[j + j * lda]);
            subtract(j, 0, j);
        }
        return;
    }
    const auto element = [&, conjugated = blas::is(trans, 'C')](i64 i, i64 j) {
        return conjugated ? conjugate(a[i + j * lda]) : a[i + j * lda];
    };
    for (i64 j = 0; j < n; ++j) {
        for (i64 i = 0; i < j; ++i) b[j] -= product(element(i, j), b[i]);
        divide(1, b + j, element(j, j));
    }
    for (i64 j = n - 1; j >= 0; --j)
        for (i64 i = j + 1; i < n; ++i) b[j] -= product(element(i, j), b[i]);
    for (i64 i = n - 1; i >= 0 && ipiv; --i) std::swap(b[i], b[ipiv[i] - 1]);
}

// With several right sides in single precision, the kernels for large matrices are quicker beyond a few columns.
template <class T> constexpr bool getrs_pays(i64 n, i64 nrhs)
{
    return fits(n, nrhs) && (nrhs == 1 || n <= leaf<T> || !std::is_same_v<T, float>);
}

// Solves with the factors of getrf, or with factors without interchanges when ipiv is null.
template <class T> void getrs(char trans, i64 n, i64 nrhs, const T* a, i64 lda, const i64* ipiv, T* b, i64 ldb)
{
    if (nrhs == 1 || n <= 2) {
        for (i64 j = 0; j < nrhs; ++j) solve_one(trans, n, a, lda, ipiv, b + j * ldb);
        return;
    }
    const bool plain = blas::as_stored(trans);
    Matrix<T> lu, x;
    if (plain)
        lu.load(n, n, a, lda);
    else
        lu.load_transposed(blas::is(trans, 'C'), n, n, a, lda);
    x.load(n, nrhs, b, ldb);
    if (plain && ipiv) swap_rows(nrhs, x.data(), 0, n, ipiv);
    solve<true>(plain, n, nrhs, lu.data(), x.data());
    solve<false>(!plain, n, nrhs, lu.data(), x.data());
    if (!plain && ipiv) swap_rows_back(nrhs, x.data(), n, ipiv);
    x.store(n, nrhs, b, ldb);
}

// Replaces the factors of getrf by the inverse, unless U has a zero on its diagonal: then returns its position.
template <class T> i64 getri(i64 n, T* a, i64 lda, const i64* ipiv)
{
    for (i64 j = 0; j < n; ++j)
        if (a[j + j * lda] == T(0)) return j + 1;
    if (n < 1) return 0;
    Matrix<T> lu, inverse;
    lu.load(n, n, a, lda);
    for (i64 j = 0; j < n; ++j) {
        std::fill_n(inverse.column(j), n + slack<T>, T(0));
        inverse(j, j) = T(1);
    }
    // The inverse of L has zeros above its diagonal, which leaves out half of the work.
    constexpr i64 width = 16;
    for (i64 j = 0; j < n; j += width) solve<true>(true, n - j, std::min(width, n - j), &lu(j, j), &inverse(j, j));
    solve<false>(false, n, n, lu.data(), inverse.data());
    for (i64 j = n - 1; j >= 0; --j)
        if (ipiv[j] - 1 != j) std::swap_ranges(inverse.column(j), inverse.column(j) + n, inverse.column(ipiv[j] - 1));
    inverse.store(n, n, a, lda);
    return 0;
}

}  // namespace vok::core::small
