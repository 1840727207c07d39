// Short numbers to floats and back.
#pragma once

#include <vok/short_types.h>

#include <algorithm>
#include <array>
#include <bit>
#include <limits>
#include <type_traits>

namespace vok::core {

inline float widen(vok_half x) { return float(std::bit_cast<_Float16>(x)); }
inline float widen(vok_bfloat16 x) { return std::bit_cast<float>(uint32_t(x.bits) << 16); }
inline float widen(vok_e5m2 x) { return widen(vok_half{uint16_t(x.bits << 8)}); }

constexpr std::array<float, 256> e4m3_values = [] {
    std::array<float, 256> values{};
    for (int bits = 0; bits < 256; ++bits) {
        const int exponent = bits >> 3 & 15, fraction = bits & 7;
        float value = float(exponent ? 8 + fraction : fraction) / 512;  // the smallest step is 2^-9
        for (int i = 1; i < exponent; ++i) value *= 2;
        if ((bits & 127) == 127) value = std::numeric_limits<float>::quiet_NaN();
        values[size_t(bits)] = bits & 128 ? -value : value;
    }
    return values;
}();
inline float widen(vok_e4m3 x) { return e4m3_values[x.bits]; }

template <class T> T widen(T x) { return x; }  // all other types are as wide as they need to be

inline vok_half to_half(float x) { return std::bit_cast<vok_half>(_Float16(x)); }

}  // namespace vok::core
