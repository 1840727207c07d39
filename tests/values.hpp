// Value types and filled arrays, for tests and benchmarks.
#pragma once

#include <vok/types.h>

#include <cmath>
#include <complex>
#include <limits>
#include <random>
#include <vector>

namespace vok::test {

template <class T> struct RealOf {
    using type = T;
};
template <class R> struct RealOf<std::complex<R>> {
    using type = R;
};
template <class T> using Real = typename RealOf<T>::type;
template <class T> constexpr bool is_complex = !std::is_same_v<T, Real<T>>;

template <class T> T conjugate(T x)
{
    if constexpr (is_complex<T>)
        return std::conj(x);
    else
        return x;
}

// A value with both parts in a complex type, so that a lost imaginary part or conjugation shows.
template <class T> T value(double re, double im)
{
    if constexpr (is_complex<T>)
        return T(Real<T>(re), Real<T>(im));
    else
        return T(re);
}

template <class T> T nan_value()
{
    const double nan = std::numeric_limits<double>::quiet_NaN();
    return value<T>(nan, nan);
}

// The same numbers between -1 and 1 for the same seed, on every machine.
template <class T> std::vector<T> random_values(i64 n, unsigned seed = 1)
{
    std::mt19937 bits(seed);
    const auto next = [&] { return double(bits()) / double(std::mt19937::max()) * 2 - 1; };
    std::vector<T> values(static_cast<size_t>(n));
    for (T& v : values) {
        const double re = next();
        v = value<T>(re, is_complex<T> ? next() : 0);
    }
    return values;
}

}  // namespace vok::test
