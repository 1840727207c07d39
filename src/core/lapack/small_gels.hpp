// Least squares and minimum-norm solutions for small matrices, by reflections.
#pragma once

#include <utility>

#include "core/lapack/small_factor.hpp"

namespace vok::core::small {

// x^H * y; both columns end with zeros.
template <class T> T dot(i64 n, const T* x, const T* y)
{
    using L = Lanes<T>;
    typename L::Vector real = {}, imaginary = {};
    for (i64 i = 0; i < n; i += L::count) {
        real += L::load(x + i) * L::load(y + i);
        if constexpr (is_complex<T>) imaginary -= L::load(x + i) * L::turned(L::load(y + i));
    }
    Real<T> sum = 0, other = 0;
    for (int l = 0; l < L::bytes / int(sizeof(Real<T>)); ++l) {
        sum += real[l];
        other += imaginary[l];
    }
    if constexpr (is_complex<T>)
        return {sum, other};
    else
        return sum;
}

// Squares that leave the range of the type are formed again from scaled elements.
template <class T> Real<T> norm(i64 n, const T* x)
{
    using R = Real<T>;
    const R sum = std::real(dot(n, x, x));
    if (sum > std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon() && sum < std::numeric_limits<R>::max())
        return std::sqrt(sum);
    R largest = 0, scaled = 0;
    for (i64 i = 0; i < n; ++i) largest = std::max(largest, magnitude(x[i]));
    if (largest == 0 || !std::isfinite(largest)) return largest;
    for (i64 i = 0; i < n; ++i) scaled += std::norm(x[i] / largest);
    return largest * std::sqrt(scaled);
}

// Takes a multiple of the reflector from a column: x -= factor * v * (v^H * x).
template <class T> void reflect(i64 n, const T* v, T factor, T* x)
{
    using L = Lanes<T>;
    const T length = product(factor, dot(n, v, x));
    for (i64 i = 0; i < n; i += L::count)
        if constexpr (is_complex<T>)
            L::store(x + i,
                     L::load(x + i) - L::load(v + i) * length.real() - L::turned(L::load(v + i)) * length.imag());
        else
            L::store(x + i, L::load(x + i) - L::load(v + i) * length);
}

// A matrix that isn't wide, as Q * R. The reflectors that make up Q lie below the diagonal.
template <class T> class OrthogonalFactors {
public:
    OrthogonalFactors(i64 m, i64 n, Matrix<T>& a) : m_(m), n_(n), a_(a)
    {
        for (i64 j = 0; j < n; ++j) {
            T* const v = &a(j, j);
            const T diagonal = *v;
            const Real<T> below = norm(m - j - 1, v + 1);
            factors_[j] = 0;
            if (below == 0 && std::imag(diagonal) == 0) continue;
            const Real<T> length = std::copysign(std::hypot(std::abs(diagonal), below), -std::real(diagonal));
            factors_[j] = (length - diagonal) / length;
            divide(m - j - 1, v + 1, diagonal - length);
            *v = 1;
            for (i64 l = j + 1; l < n; ++l) reflect(m - j, v, conjugate(factors_[j]), &a(j, l));
            *v = length;
        }
    }

    // B = Q^H * B, or Q * B.
    void apply(bool adjoint, i64 columns, Matrix<T>& b) const
    {
        for (i64 step = 0; step < n_; ++step) {
            const i64 j = adjoint ? step : n_ - 1 - step;
            T* const v = &a_(j, j);
            const T diagonal = std::exchange(*v, T(1));
            for (i64 l = 0; l < columns; ++l)
                reflect(m_ - j, v, adjoint ? conjugate(factors_[j]) : factors_[j], &b(j, l));
            *v = diagonal;
        }
    }

private:
    i64 m_, n_;
    Matrix<T>& a_;
    T factors_[limit];
};

// Whether the elements are neither so large nor so small that their products would have to be scaled.
template <class T> bool in_range(i64 m, i64 n, const T* a, i64 lda)
{
    using Limits = std::numeric_limits<Real<T>>;
    Real<T> most = 0;
    for (i64 j = 0; j < n; ++j)
        for (i64 i = 0; i < m; ++i) most = std::max(most, magnitude(a[i + j * lda]));
    return most > Limits::min() / Limits::epsilon() && most < Limits::epsilon() / Limits::min();
}

// LAPACK's gels with the status as its result: solves with A, or else with its conjugate transpose.
template <class T> i64 gels(bool plain, i64 m, i64 n, i64 nrhs, T* a, i64 lda, T* b, i64 ldb)
{
    const bool wide = m < n, least_squares = wide != plain;
    const i64 tall = std::max(m, n), low = std::min(m, n);
    if (low < 1) return 0;
    Matrix<T> factor, x;
    if (wide)
        factor.load_transposed(true, tall, low, a, lda);
    else
        factor.load(tall, low, a, lda);
    const OrthogonalFactors<T> q(tall, low, factor);
    if (wide) {
        for (i64 j = 0; j < n; ++j)
            for (i64 i = 0; i < m; ++i) a[i + j * lda] = conjugate(factor(j, i));
    } else {
        factor.store(tall, low, a, lda);
    }
    x.load(least_squares ? tall : low, nrhs, b, ldb);
    if (least_squares) q.apply(true, nrhs, x);

    for (i64 j = 0; j < low; ++j)
        if (factor(j, j) == T(0)) return j + 1;
    if (least_squares) {
        solve<false>(false, low, nrhs, factor.data(), x.data());
    } else {
        Matrix<T> r;
        r.load_transposed(true, low, low, factor.data(), ld<T>);
        solve<true>(false, low, nrhs, r.data(), x.data());
        for (i64 j = 0; j < nrhs; ++j) std::fill_n(&x(low, j), tall - low + slack<T>, T(0));
        q.apply(false, nrhs, x);
    }
    x.store(tall, nrhs, b, ldb);
    return 0;
}

}  // namespace vok::core::small
