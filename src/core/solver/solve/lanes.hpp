// Right-hand sides as the substitution sees them. Its loops are written for a row value V: a number of the factor's
// type T, or the Lanes of four right-hand sides side by side, for which one vector instruction does the same.
#pragma once

#include "common/scalar.hpp"

namespace vok::solver {

template <class V> struct Vectors {
    V* data = nullptr;
    i64 columns = 1;
    i64 ld = 0;

    V* column(i64 c) const { return data + c * ld; }
    Vectors from_row(i64 row) const { return {data + row, columns, ld}; }
};

constexpr i64 lane_count = 4;

template <class R> struct Lanes {
    typedef R Pack __attribute__((vector_size(lane_count * sizeof(R))));
    Pack values;

    R operator[](i64 lane) const { return values[lane]; }
    void set(i64 lane, R value) { values[lane] = value; }

    friend Lanes operator+(Lanes x, Lanes y) { return {x.values + y.values}; }
    friend Lanes operator-(Lanes x, Lanes y) { return {x.values - y.values}; }
    friend Lanes operator/(Lanes x, R divisor) { return {x.values / divisor}; }
    friend Lanes product(R factor, Lanes x) { return {factor * x.values}; }
    friend Lanes conjugate(Lanes x) { return x; }
};

template <class R> struct Lanes<std::complex<R>> {
    using T = std::complex<R>;
    typename Lanes<R>::Pack re, im;

    T operator[](i64 lane) const { return {re[lane], im[lane]}; }
    void set(i64 lane, T value)
    {
        re[lane] = value.real();
        im[lane] = value.imag();
    }

    friend Lanes operator+(Lanes x, Lanes y) { return {x.re + y.re, x.im + y.im}; }
    friend Lanes operator-(Lanes x, Lanes y) { return {x.re - y.re, x.im - y.im}; }
    friend Lanes operator/(Lanes x, T divisor) { return product(R(1) / divisor, x); }
    friend Lanes product(T factor, Lanes x)
    {
        return {factor.real() * x.re - factor.imag() * x.im, factor.real() * x.im + factor.imag() * x.re};
    }
    friend Lanes conjugate(Lanes x) { return {x.re, -x.im}; }
};

}  // namespace vok::solver

template <class T> struct vok::RealOf<vok::solver::Lanes<T>> : vok::RealOf<T> {
};
