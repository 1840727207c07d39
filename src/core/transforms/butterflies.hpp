// Short transforms of Points (lanes.hpp) in the registers, from which the plans are made.
#pragma once

#include <cmath>
#include <type_traits>

#include "core/transforms/lanes.hpp"
#include "core/transforms/plan.hpp"

namespace vok::core::fft {

// A butterfly replaces a(j) by the sum of a(j) w^(jk) over j, for w = exp(-2 pi i / radix).
template <class P> void butterfly(P& a, P& b)
{
    const P sum = a + b;
    b = a - b;
    a = sum;
}

template <class P> void butterfly(P& a, P& b, P& c, P& d)
{
    const P even = a + c, odd = b + d, difference = a - c, turned = times_minus_i(b - d);
    a = even + odd;
    b = difference + turned;
    c = even - odd;
    d = difference - turned;
}

template <class R, class P> void butterfly_of_eight(P* a)
{
    constexpr R half_root = R(M_SQRT1_2);
    P even[] = {a[0], a[2], a[4], a[6]}, odd[] = {a[1], a[3], a[5], a[7]};
    butterfly(even[0], even[1], even[2], even[3]);
    butterfly(odd[0], odd[1], odd[2], odd[3]);
    odd[1] = (times_minus_i(odd[1]) + odd[1]) * half_root;
    odd[2] = times_minus_i(odd[2]);
    odd[3] = (times_minus_i(odd[3]) - odd[3]) * half_root;
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k) {
        a[k] = even[k] + odd[k];
        a[k + 4] = even[k] - odd[k];
    }
}

// With s(j) = a(j) + a(radix - j), d(j) = a(j) - a(radix - j) and t = 2 pi jk / radix, points k and radix - k are
// a(0) + the sum of s(j) cos t -+ i d(j) sin t over the first half of all j.
template <i64 most, class P, class R> void odd_butterfly(i64 radix, const Complex<R>* roots, P* a)
{
    const i64 half = radix / 2;
    const P first = a[0];
    P sums[most / 2 + 1], differences[most / 2 + 1];
#pragma GCC unroll 3
    for (i64 j = 1; j <= half; ++j) {
        sums[j] = a[j] + a[radix - j];
        differences[j] = a[j] - a[radix - j];
        a[0] = a[0] + sums[j];
    }
#pragma GCC unroll 3
    for (i64 k = 1; k <= half; ++k) {
        P even = first + sums[1] * roots[k].real(), odd = differences[1] * roots[k].imag();
#pragma GCC unroll 2
        for (i64 j = 2, power = k; j <= half; ++j) {
            power += power + k < radix ? k : k - radix;
            even = even + sums[j] * roots[power].real();
            odd = odd + differences[j] * roots[power].imag();
        }
        a[k] = even - times_minus_i(odd);
        a[radix - k] = even + times_minus_i(odd);
    }
}

// The butterfly of a radix known to the compiler, which keeps it in registers; 0 stands for any odd one.
template <i64 fixed_radix, class P, class R> void butterfly(i64 radix, const Complex<R>* roots, P* a)
{
    if constexpr (fixed_radix == 2)
        butterfly(a[0], a[1]);
    else if constexpr (fixed_radix == 4)
        butterfly(a[0], a[1], a[2], a[3]);
    else if constexpr (fixed_radix == 8)
        butterfly_of_eight<R>(a);
    else
        odd_butterfly<fixed_radix ? fixed_radix : largest_factor>(radix, roots, a);
}

// Calls body(fixed_radix) with a constant.
template <class Body> void with_radix(i64 radix, const Body& body)
{
    switch (radix) {
        case 2:
            return body(std::integral_constant<i64, 2>());
        case 3:
            return body(std::integral_constant<i64, 3>());
        case 4:
            return body(std::integral_constant<i64, 4>());
        case 5:
            return body(std::integral_constant<i64, 5>());
        case 7:
            return body(std::integral_constant<i64, 7>());
        case 8:
            return body(std::integral_constant<i64, 8>());
        default:
            return body(std::integral_constant<i64, 0>());
    }
}

}  // namespace vok::core::fft
