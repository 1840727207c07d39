// Short transforms of Points (lanes.hpp) in the registers, from which the plans are made.
#pragma once

#include <bit>
#include <cmath>
#include <type_traits>
#include <utility>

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

// Odd factors first, and eights last, where they need no twiddles. Two fours are quicker than an eight and a two.
constexpr i64 next_radix(i64 length)
{
    for (i64 radix = 3; radix <= largest_factor; radix += 2)
        if (length % radix == 0) return radix;
    return length == 2 ? 2 : std::countr_zero(uint64_t(length)) % 3 ? 4 : 8;
}

// A line that fits into the registers, with the steps of its plan: one or two. The points stay in their order.
template <i64 length, class P, class R> void short_line(const Step<R>* steps, P* a)
{
    constexpr i64 radix = next_radix(length), rest = length / radix;
    if constexpr (length == radix) {
        butterfly<radix>(radix, steps->roots.data(), a);
    } else if constexpr (length > 1) {
        P columns[length];
#pragma GCC unroll 8
        for (i64 p = 0; p < rest; ++p) {
            P column[radix];
#pragma GCC unroll 8
            for (i64 j = 0; j < radix; ++j) column[j] = a[p + rest * j];
            butterfly<radix>(radix, steps->roots.data(), column);
#pragma GCC unroll 8
            for (i64 k = 0; k < radix; ++k)
                columns[k * rest + p] = p && k ? column[k] * steps->twiddles[p * (radix - 1) + k - 1] : column[k];
        }
#pragma GCC unroll 8
        for (i64 k = 0; k < radix; ++k) {
            P* const row = columns + k * rest;
            butterfly<rest>(rest, steps[1].roots.data(), row);
#pragma GCC unroll 8
            for (i64 q = 0; q < rest; ++q) a[k + radix * q] = row[q];
        }
    }
}

// Calls body(length) with a constant, for the lengths that short_line is compiled for. Returns whether this is one.
template <class Body, i64... each> bool with_one_of(std::integer_sequence<i64, each...>, i64 length, const Body& body)
{
    return ((length == each && (body(std::integral_constant<i64, each>()), true)) || ...);
}
template <class Body> bool with_short_length(i64 length, const Body& body)
{
    using Lengths = std::integer_sequence<i64, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 14, 15, 16>;
    return with_one_of(Lengths(), length, body);
}

// From a real line of 2 * half values, transformed as complex ones (see untangle), to its spectrum and back. The two
// may stand in one place.
template <class P, class Order, class R>
void untangle_line(i64 half, const Order& order, i64 last, const Complex<R>* turns, const P* x, P* spectrum)
{
    const P first = x[order[0]];
    spectrum[order[0]] = P::real(first.re + first.im);
    spectrum[last] = P::real(first.re - first.im);
    for (i64 k = 1; k <= half / 2; ++k) {
        P low = x[order[k]] * R(0.5), high = x[order[half - k]] * R(0.5);
        untangle(low, high, turns[k]);
        spectrum[order[k]] = low;
        spectrum[order[half - k]] = high;
    }
}

template <class P, class R> void tangle_line(i64 half, const Complex<R>* turns, const P* spectrum, P* x)
{
    const P first = spectrum[0], last = spectrum[half];
    x[0] = {first.re + last.re, first.re - last.re};
    for (i64 k = 1; k <= half / 2; ++k) {
        P low = spectrum[k], high = spectrum[half - k];
        untangle(low, high, std::conj(turns[k]));
        x[k] = low;
        x[half - k] = high;
    }
}

// The spectrum of a real line of n values, an odd number, from its first half.
template <class P> void mirror_line(i64 n, const P* spectrum, P* x)
{
    x[0] = P::real(spectrum[0].re);
    for (i64 k = 1; k <= n / 2; ++k) {
        const P point = spectrum[k];
        x[k] = point;
        x[n - k] = conjugated(point);
    }
}

}  // namespace vok::core::fft
