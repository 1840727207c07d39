// Short numbers to floats and back.
#pragma once

#include <vok/short_types.h>

#ifdef __F16C__
#    include <immintrin.h>
#endif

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

#ifdef __F16C__
// The compiler makes no vector code of the conversions from halves, through which the others go too.
inline __m256 widen_eight(__m128i halves) { return _mm256_cvtph_ps(halves); }
inline __m256 widen_eight(const vok_half* x)
{
    return widen_eight(_mm_loadu_si128(reinterpret_cast<const __m128i*>(x)));
}
inline __m128i eight_bytes(const void* x) { return _mm_cvtepu8_epi16(_mm_loadu_si64(x)); }
inline __m256 widen_eight(const vok_e5m2* x) { return widen_eight(_mm_slli_epi16(eight_bytes(x), 8)); }
inline __m256 widen_eight(const vok_e4m3* x)
{
    // The same number as a half, but for the exponent's bias. What isn't a number would become 480.
    const __m128i bits = eight_bytes(x), sign = _mm_slli_epi16(_mm_and_si128(bits, _mm_set1_epi16(0x80)), 8);
    const __m128i value = _mm_slli_epi16(_mm_and_si128(bits, _mm_set1_epi16(0x7f)), 7);
    const __m256 scaled = _mm256_mul_ps(widen_eight(_mm_or_si128(sign, value)), _mm256_set1_ps(256));
    const __m256 size = _mm256_andnot_ps(_mm256_set1_ps(-0.0f), scaled);
    const __m256 no_number = _mm256_cmp_ps(size, _mm256_set1_ps(480), _CMP_EQ_OQ);
    return _mm256_or_ps(scaled, no_number);
}
#endif

// Widens a run of n numbers.
template <class T> void widen(const T* x, i64 n, float* y)
{
    i64 i = 0;
#ifdef __F16C__
    if constexpr (!std::is_same_v<T, vok_bfloat16>)
        for (; i + 8 <= n; i += 8) _mm256_storeu_ps(y + i, widen_eight(x + i));
#endif
    for (; i < n; ++i) y[i] = widen(x[i]);
}

// Both as one function object.
struct Widen {
    template <class T> float operator()(T x) const { return widen(x); }
    template <class T> void operator()(const T* x, i64 n, float* y) const { widen(x, n, y); }
};

inline vok_half to_half(float x) { return std::bit_cast<vok_half>(_Float16(x)); }

}  // namespace vok::core
