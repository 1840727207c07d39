// Short numbers to floats and back.
//
// What `widen` returns is the number divided by scale_of its type. For all but one type that is 1, and there the sums
// of products are scaled instead of each number.
#pragma once

#include <immintrin.h>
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
        float value = float(exponent ? 8 + fraction : fraction) / (512 * 256);  // the smallest step is 2^-9
        for (int i = 1; i < exponent; ++i) value *= 2;
        if ((bits & 127) == 127) value = std::numeric_limits<float>::quiet_NaN();
        values[size_t(bits)] = bits & 128 ? -value : value;
    }
    return values;
}();
inline float widen(vok_e4m3 x) { return e4m3_values[x.bits]; }

template <class T> T widen(T x) { return x; }  // all other types are as wide as they need to be

template <class T> constexpr int scale_of = std::is_same_v<T, vok_e4m3> ? 256 : 1;

// The compiler makes no vector code of the conversions from halves, through which the others go too: 16 bytes of x.
inline void widen_halves(__m128i halves, float* y) { _mm256_storeu_ps(y, _mm256_cvtph_ps(halves)); }
inline __m128i load_bytes(const void* x) { return _mm_loadu_si128(static_cast<const __m128i*>(x)); }

inline void widen_some(const vok_half* x, float* y) { widen_halves(load_bytes(x), y); }
inline void widen_some(const vok_e5m2* x, float* y)
{
    const __m128i bytes = load_bytes(x), zeros = _mm_setzero_si128();
    widen_halves(_mm_unpacklo_epi8(zeros, bytes), y);
    widen_halves(_mm_unpackhi_epi8(zeros, bytes), y + 8);
}
inline void widen_some(const vok_e4m3* x, float* y)
{
    // The exponent's bias makes these halves too small by the scale. The sign fills two bits, and the lower one has to
    // go. What isn't a number becomes a half that isn't one either.
    const auto all = [](int pattern) { return _mm256_set1_epi16(int16_t(pattern)); };
    const __m256i bits = _mm256_slli_epi16(_mm256_cvtepi8_epi16(load_bytes(x)), 7);
    const __m256i no_number = _mm256_cmpeq_epi16(_mm256_or_si256(bits, all(0xc000)), all(0xff80));
    const __m256i halves = _mm256_or_si256(_mm256_and_si256(bits, all(0xbfff)), no_number);
    widen_halves(_mm256_castsi256_si128(halves), y);
    widen_halves(_mm256_extracti128_si256(halves, 1), y + 8);
}

// Widens a run of n numbers.
template <class T> void widen(const T* x, i64 n, float* y)
{
    i64 i = 0;
    constexpr i64 some = 16 / sizeof(T);
    if constexpr (!std::is_same_v<T, vok_bfloat16>)
        for (; i + some <= n; i += some) widen_some(x + i, y + i);
    for (; i < n; ++i) y[i] = widen(x[i]);
}

// Both as one function object.
struct Widen {
    template <class T> float operator()(T x) const { return widen(x); }
    template <class T> void operator()(const T* x, i64 n, float* y) const { widen(x, n, y); }
};

inline vok_half to_half(float x) { return std::bit_cast<vok_half>(_Float16(x)); }

// Narrows a run of n numbers.
inline void narrow(const float* x, i64 n, vok_half* y)
{
    i64 i = 0;
    for (; i + 8 <= n; i += 8) {
        const __m128i halves = _mm256_cvtps_ph(_mm256_loadu_ps(x + i), _MM_FROUND_CUR_DIRECTION);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(y + i), halves);
    }
    for (; i < n; ++i) y[i] = to_half(x[i]);
}

}  // namespace vok::core
