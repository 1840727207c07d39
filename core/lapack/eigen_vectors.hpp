// Vector loops for real and complex values alike.
//
// Compilers make poor code of complex products. So a complex vector that many products need is kept twice,
// as x and as i x; a product with any complex factor is then a loop over plain real numbers.
#pragma once

#include <algorithm>

#include "common/scalar.hpp"

namespace vok::core {

template <class T> Real<T>* reals(T* x) { return reinterpret_cast<Real<T>*>(x); }
template <class T> const Real<T>* reals(const T* x) { return reinterpret_cast<const Real<T>*>(x); }

// A vector beside its product with i. The second is null for real values, and may be for complex ones
// when there is no memory for it: everything works then, but slower.
template <class T> struct Turned {
    T *x, *ix;

    // Makes i x from x.
    void turn(i64 size) const
    {
        if constexpr (is_complex<T>)
            for (i64 i = 0; ix && i < size; ++i) ix[i] = {-x[i].imag(), x[i].real()};
    }
    Turned from(i64 i) const { return {x + i, ix ? ix + i : nullptr}; }
};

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

// Collects a sum of multiples of vectors that aren't kept twice: the real parts of the factors in x and
// the imaginary ones in ix, which finish() puts together.
template <class T> struct Collected {
    Turned<T> sum;

    Collected from(i64 i) const { return {sum.from(i)}; }

    void clear(i64 size) const
    {
        std::fill_n(sum.x, size, T(0));
        if (sum.ix) std::fill_n(sum.ix, size, T(0));
    }
    void add(i64 first, i64 size, T alpha, const T* y) const
    {
        if (is_complex<T> && sum.ix) {
            const Real<T> re = std::real(alpha), im = std::imag(alpha), *const other = reals(y);
            Real<T>*const of_re = reals(sum.x + first), *const of_im = reals(sum.ix + first);
#pragma omp simd
            for (i64 i = 0; i < 2 * size; ++i) {
                of_re[i] += re * other[i];
                of_im[i] += im * other[i];
            }
        } else {
            core::add(size, alpha, Turned<T>{const_cast<T*>(y), nullptr}, sum.x + first);
        }
    }
    // The sum, beside i times itself.
    Turned<T> finish(i64 size) const
    {
        if constexpr (is_complex<T>)
            for (i64 i = 0; sum.ix && i < size; ++i) sum.x[i] += T(-sum.ix[i].imag(), sum.ix[i].real());
        sum.turn(size);
        return sum;
    }
};

}  // namespace vok::core
