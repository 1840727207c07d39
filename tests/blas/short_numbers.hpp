// Short floating-point numbers for tests: encoded here bit by bit, independently of the library.
#pragma once

#include <vok/short_types.h>

#include <cmath>
#include <limits>
#include <random>
#include <type_traits>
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

template <class T> T from_double(double x) { return T(std::is_integral_v<T> ? std::round(x) : x); }
template <> inline vok_half from_double(double x) { return {uint16_t(encode<5, 10>(x))}; }
template <> inline vok_bfloat16 from_double(double x) { return {uint16_t(encode<8, 7>(x))}; }
template <> inline vok_e4m3 from_double(double x) { return {uint8_t(encode<4, 3>(x))}; }
template <> inline vok_e5m2 from_double(double x) { return {uint8_t(encode<5, 2>(x))}; }

template <class T> bool same(T x, T y) { return x == y; }
inline bool same(vok_half x, vok_half y) { return x.bits == y.bits; }

// A matrix in both forms. Its values are multiples of 1/4 between -2 and 2, which every short type holds
// exactly, and small integers for integer types; sums of many products are exact in a float.
template <class T> struct Coded {
    std::vector<T> coded;
    std::vector<double> values;

    Coded(i64 size, unsigned seed)
    {
        constexpr int lowest = std::is_unsigned_v<T> ? 0 : -8;
        std::mt19937 bits(seed);
        for (i64 i = 0; i < size; ++i) {
            const int value = int(bits() % 17) + lowest;
            values.push_back(std::is_integral_v<T> ? value : value / 4.0);
            coded.push_back(from_double<T>(values.back()));
        }
    }
};

// Fills what lies between the columns with numbers that no program may compute with unnoticed, where T has them.
template <class T> void spoil_gaps(std::vector<T>& matrix, i64 rows, i64 ld)
{
    for (size_t i = 0; i < matrix.size(); ++i)
        if (i64(i) % ld >= rows) {
            if constexpr (std::is_floating_point_v<T>) matrix[i] = std::numeric_limits<T>::signaling_NaN();
            if constexpr (std::is_same_v<T, vok_half>) matrix[i] = {0x7d00};
        }
}

}  // namespace vok::test
