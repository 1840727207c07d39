// Vector loops for real and complex values alike.
//
// Compilers make poor code of complex products. So a complex vector that many
// products need is kept twice, as x and as i x; a product with any complex
// factor is then a loop over plain real numbers.
#pragma once

#include <algorithm>
#include <limits>

#include "common/scalar.hpp"

namespace vok::core {

template <class T> Real<T>* reals(T* x) { return reinterpret_cast<Real<T>*>(x); }
template <class T> const Real<T>* reals(const T* x) { return reinterpret_cast<const Real<T>*>(x); }

// A vector beside its product with i. The second is null for real values, and
// may be for complex ones when there is no memory for it: everything works
// then, but slower.
template <class T> struct Turned {
    const T *x, *ix;

    Turned from(i64 i) const { return {x + i, ix ? ix + i : nullptr}; }
};

// Makes i x in the memory given.
template <class T> Turned<T> turn(i64 size, const T* x, T* ix)
{
    if constexpr (is_complex<T>)
        for (i64 i = 0; ix && i < size; ++i) ix[i] = {-x[i].imag(), x[i].real()};
    return {x, ix};
}

// The sum of conj(x[i]) y[i].
template <class T> T dot(i64 size, Turned<T> x, const T* y)
{
    if constexpr (is_complex<T>) {
        Real<T> re = 0, im = 0;
        if (!x.ix) {
            for (i64 i = 0; i < size; ++i) {
                const T term = product(conjugate(x.x[i]), y[i]);
                re += term.real();
                im += term.imag();
            }
            return {re, im};
        }
        const Real<T>*const direct = reals(x.x), *const turned = reals(x.ix), *const other = reals(y);
#pragma omp simd reduction(+ : re, im)
        for (i64 i = 0; i < 2 * size; ++i) {
            re += direct[i] * other[i];
            im += turned[i] * other[i];
        }
        return {re, im};
    } else {
        T sum = 0;
#pragma omp simd reduction(+ : sum)
        for (i64 i = 0; i < size; ++i) sum += x.x[i] * y[i];
        return sum;
    }
}

// y += alpha x.
template <class T> void add(i64 size, T alpha, Turned<T> x, T* y)
{
    if (is_complex<T> && x.ix) {
        const Real<T>*const direct = reals(x.x), *const turned = reals(x.ix);
        const Real<T> re = std::real(alpha), im = std::imag(alpha);
        Real<T>* const sum = reals(y);
#pragma omp simd
        for (i64 i = 0; i < 2 * size; ++i) sum[i] += re * direct[i] + im * turned[i];
    } else {
#pragma omp simd
        for (i64 i = 0; i < size; ++i) y[i] += product(alpha, x.x[i]);
    }
}

// y += alpha x + beta z.
template <class T> void add(i64 size, T alpha, Turned<T> x, T beta, Turned<T> z, T* y)
{
    if (is_complex<T> && x.ix) {
        const Real<T>*const x_direct = reals(x.x), *const x_turned = reals(x.ix);
        const Real<T>*const z_direct = reals(z.x), *const z_turned = reals(z.ix);
        const Real<T> x_re = std::real(alpha), x_im = std::imag(alpha), z_re = std::real(beta), z_im = std::imag(beta);
        Real<T>* const sum = reals(y);
#pragma omp simd
        for (i64 i = 0; i < 2 * size; ++i)
            sum[i] += x_re * x_direct[i] + x_im * x_turned[i] + z_re * z_direct[i] + z_im * z_turned[i];
    } else {
#pragma omp simd
        for (i64 i = 0; i < size; ++i) y[i] += product(alpha, x.x[i]) + product(beta, z.x[i]);
    }
}

// The largest |re| + |im|. A NaN anywhere makes the result one.
template <class T> Real<T> largest_magnitude(i64 size, const T* x)
{
    Real<T> largest = 0, zero = 0;
#pragma omp simd reduction(max : largest) reduction(+ : zero)
    for (i64 i = 0; i < size; ++i) {
        const Real<T> own = magnitude(x[i]);
        largest = own > largest ? own : largest;
        zero += own * 0;  // stays 0 unless there is a NaN or an infinity
    }
    if (zero == 0) return largest;
    return std::any_of(x, x + size, [](T value) { return std::isnan(magnitude(value)); }) ? zero : largest;
}

// Collects a sum of multiples of vectors that aren't kept twice: the real parts
// of the factors in x and the imaginary ones in ix, which finish() puts
// together.
template <class T> struct Collected {
    T *x, *ix;

    Collected from(i64 i) const { return {x + i, ix ? ix + i : nullptr}; }

    void clear(i64 size) const
    {
        std::fill_n(x, size, T(0));
        if (ix) std::fill_n(ix, size, T(0));
    }
    void add(i64 size, T alpha, const T* y) const
    {
        if (!is_complex<T> || !ix) return core::add(size, alpha, Turned<T>{y, nullptr}, x);
        const Real<T> re = std::real(alpha), im = std::imag(alpha), *const other = reals(y);
        Real<T>*const of_re = reals(x), *const of_im = reals(ix);
#pragma omp simd
        for (i64 i = 0; i < 2 * size; ++i) {
            of_re[i] += re * other[i];
            of_im[i] += im * other[i];
        }
    }
    void finish(i64 size) const
    {
        if constexpr (is_complex<T>)
            for (i64 i = 0; ix && i < size; ++i) x[i] += T(-ix[i].imag(), ix[i].real());
    }
};

}  // namespace vok::core
