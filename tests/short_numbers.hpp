// Short floating-point numbers for tests: encoded here bit by bit, independently of the library.
#pragma once

#include <vok/short_types.h>

#include <cmath>
#include <random>
#include <vector>

namespace vok::test {

// Nearest pattern of 1 sign bit, exponent bits and fraction bits; for values well inside the range.
template <int ExponentBits, int FractionBits> unsigned encode(double x)
{
    const int bias = (1 << (ExponentBits - 1)) - 1;
    if (x == 0) return 0;
    int exponent;
    const double fraction = std::frexp(std::abs(x), &exponent) * 2 - 1;  // |x| = (1 + fraction) * 2^(exponent - 1)
    const auto bits =
        (unsigned(exponent - 1 + bias) << FractionBits) + unsigned(std::nearbyint(fraction * (1 << FractionBits)));
    return bits | unsigned(x < 0) << (ExponentBits + FractionBits);
}

template <class T> T from_double(double x) { return T(x); }
template <> inline vok_half from_double(double x) { return {uint16_t(encode<5, 10>(x))}; }
template <> inline vok_bfloat16 from_double(double x) { return {uint16_t(encode<8, 7>(x))}; }
template <> inline vok_e4m3 from_double(double x) { return {uint8_t(encode<4, 3>(x))}; }
template <> inline vok_e5m2 from_double(double x) { return {uint8_t(encode<5, 2>(x))}; }

// A matrix in both forms, of multiples of 1/4 between -2 and 2: every short type holds them exactly, and
// sums of many products are exact in a float.
template <class T> struct Quarters {
    std::vector<T> coded;
    std::vector<double> values;

    Quarters(i64 size, unsigned seed)
    {
        std::mt19937 bits(seed);
        for (i64 i = 0; i < size; ++i) {
            values.push_back((int(bits() % 17) - 8) / 4.0);
            coded.push_back(from_double<T>(values.back()));
        }
    }
};

}  // namespace vok::test
