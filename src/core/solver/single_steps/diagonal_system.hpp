// Systems whose matrix is diagonal, for an exported solve.
#pragma once

#include <algorithm>

#include "common/scalar.hpp"

namespace vok::solver {

// The values before the first zero.
template <class T> i64 leading_nonzeros(i64 n, const T* d) { return std::find(d, d + std::max<i64>(n, 0), T(0)) - d; }

// A complex quotient is formed in a type in which the squares of any divisor's parts fit.
template <class T> T wide_quotient(T b, T d)
{
    if constexpr (is_complex<T>) {
        using Wide = std::conditional_t<std::is_same_v<Real<T>, float>, double, long double>;
        const std::complex<Wide> divisor(d), top = product(std::complex<Wide>(b), conjugate(divisor));
        return T(top / (divisor.real() * divisor.real() + divisor.imag() * divisor.imag()));
    } else {
        return b / d;
    }
}

// X = inv(D) B
template <class T> void divide_rows(i64 n, i64 columns, const T* d, bool conjugated, const T* b, T* x)
{
    for (i64 j = 0; j < columns; ++j)
        for (i64 i = 0; i < n; ++i) x[i + j * n] = wide_quotient(b[i + j * n], conjugated ? conjugate(d[i]) : d[i]);
}

}  // namespace vok::solver
