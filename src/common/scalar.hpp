// What real and complex values have in common.
#pragma once

#include <vok/types.h>

#include <cmath>
#include <complex>
#include <type_traits>

namespace vok {

template <class T> constexpr bool is_complex = !std::is_floating_point_v<T>;

template <class T> struct RealOf {
    using type = T;
};
template <class R> struct RealOf<std::complex<R>> {
    using type = R;
};
template <class T> using Real = typename RealOf<T>::type;

template <class T> T conjugate(T x)
{
    if constexpr (is_complex<T>)
        return {x.real(), -x.imag()};
    else
        return x;
}

// The product without the test for infinities that the standard complex one makes; loops over it
// become vector code.
template <class T> T product(T x, T y)
{
    if constexpr (is_complex<T>)
        return {x.real() * y.real() - x.imag() * y.imag(), x.real() * y.imag() + x.imag() * y.real()};
    else
        return x * y;
}

// The size of a value as BLAS and LAPACK compare it: |re| + |im|, cheaper than the true modulus.
template <class T> Real<T> magnitude(T x)
{
    if constexpr (is_complex<T>)
        return std::abs(x.real()) + std::abs(x.imag());
    else
        return std::abs(x);
}

}  // namespace vok
