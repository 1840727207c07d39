// How a sum of products becomes an element of C.
#pragma once

#include "core/blas/short_values.hpp"

namespace vok::core {

// C := alpha * sum + beta * C, rounded once; without reading C when beta is 0. The scale is that of what was summed up.
template <class C, class Sum, int scale = 1> struct RealResult {
    Sum alpha, beta;
    C* c;
    i64 ldc;

    void operator()(i64 i, i64 j, Sum sum) const { column(i, j, 1, &sum); }

    // For n rows of a column.
    template <class Given> void column(i64 i, i64 j, i64 n, const Given* sums) const
    {
        C* const to = c + i + j * ldc;
        const auto product = [=, factor = alpha](i64 r) { return factor * (Sum(sums[r]) * Sum(scale)); };
        if (beta == Sum(0))
            set_all(to, n, product);
        else
            set_all(to, n, [=, factor = beta](i64 r) { return product(r) + factor * widen(to[r]); });
    }

private:
    template <class Value> static void set_all(C* to, i64 n, const Value& value)
    {
        if constexpr (std::is_same_v<C, vok_half>) {
            constexpr i64 run = 16;
            float values[run];
            for (i64 first = 0; first < n; first += run) {
                const i64 count = std::min(run, n - first);
                for (i64 r = 0; r < count; ++r) values[r] = value(first + r);
                narrow(values, count, to + first);
            }
        } else {
#pragma omp simd
            for (i64 r = 0; r < n; ++r) to[r] = value(r);
        }
    }
};

// Sums that 32 bits may not hold: 256 * high + low.
struct SplitSums {
    const i32 *high, *low;
    SplitSums operator+(i64 n) const { return {high + n, low + n}; }
    double operator[](i64 i) const { return 256.0 * high[i] + low[i]; }
};

// Halves go away from zero, values outside the range become its ends, and what isn't a number the lower end. There is
// no branch for the sign: nobody can foretell that of a sum.
inline __m128i rounded(__m256d x)
{
    const __m256d sign = _mm256_and_pd(x, _mm256_set1_pd(-0.0)), half = _mm256_or_pd(sign, _mm256_set1_pd(0.5));
    const __m256d low = _mm256_set1_pd(std::numeric_limits<i32>::min());
    const __m256d high = _mm256_set1_pd(std::numeric_limits<i32>::max());
    return _mm256_cvttpd_epi32(_mm256_min_pd(_mm256_max_pd(x + half, low), high));
}
// Of the usual form, the compiler makes code that converts first, which may trap.
inline i32 rounded(double x) { return _mm_cvtsi128_si32(rounded(_mm256_set1_pd(x))); }

inline __m256d four_doubles(const double* x) { return _mm256_loadu_pd(x); }
inline __m256d four_doubles(const float* x) { return _mm256_cvtps_pd(_mm_loadu_ps(x)); }
inline __m256d four_doubles(const i32* x) { return _mm256_cvtepi32_pd(load_bytes(x)); }
inline __m256d four_doubles(SplitSums x) { return 256 * four_doubles(x.high) + four_doubles(x.low); }

inline __m256i load_run(const void* x) { return _mm256_loadu_si256(static_cast<const __m256i*>(x)); }
inline void store_run(void* x, __m256i run) { _mm256_storeu_si256(static_cast<__m256i*>(x), run); }

// Adds y to eight sums; results outside the range become its ends.
inline __m256i saturated_sum(const i32* sums, __m256i y)
{
    const __m256i x = load_run(sums), sum = _mm256_add_epi32(x, y);
    const __m256i outside = _mm256_and_si256(_mm256_xor_si256(sum, x), _mm256_xor_si256(sum, y));
    const __m256i end = _mm256_xor_si256(_mm256_srai_epi32(x, 31), _mm256_set1_epi32(std::numeric_limits<i32>::max()));
    return __m256i(_mm256_blendv_ps(__m256(sum), __m256(end), __m256(outside)));
}
inline __m256i saturated_sum(SplitSums sums, __m256i y)
{
    const __m256i high = _mm256_add_epi32(load_run(sums.high), _mm256_srai_epi32(y, 8));
    const __m256i low = _mm256_add_epi32(load_run(sums.low), _mm256_and_si256(y, _mm256_set1_epi32(255)));
    const __m256i sum = _mm256_add_epi32(_mm256_slli_epi32(high, 8), low);
    const __m256i upper = _mm256_add_epi32(high, _mm256_srai_epi32(low, 8));  // what the sum has above its last 8 bits
    const __m256i fits = _mm256_cmpeq_epi32(upper, _mm256_srai_epi32(_mm256_slli_epi32(upper, 8), 8));
    const __m256i end =
        _mm256_xor_si256(_mm256_srai_epi32(upper, 31), _mm256_set1_epi32(std::numeric_limits<i32>::max()));
    return _mm256_blendv_epi8(end, sum, fits);
}

// What is added to the elements of C: one value (kind F), one for each row (C) or column (R), or nothing
// when the kind is another one or either pointer is null.
struct ResultOffset {
    const i32* first = nullptr;
    i64 row_step = 0, column_step = 0;

    ResultOffset(const char* kind, const i32* co)
    {
        const char letter = kind ? char(*kind & ~0x20) : '-';
        if (letter == 'F' || letter == 'C' || letter == 'R') first = co;
        row_step = letter == 'C';
        column_step = letter == 'R';
    }
    // The value for element (i, j), and all values from that element on.
    i32 operator()(i64 i, i64 j) const { return first ? first[i * row_step + j * column_step] : 0; }
    const i32* from(i64 i, i64 j) const { return first ? first + i * row_step + j * column_step : nullptr; }
};

// C := alpha * sum + beta * C + offset, formed in double precision and then rounded.
struct IntegerResult {
    double alpha, beta;
    i32* c;
    i64 ldc;
    ResultOffset offset;

    // Whether sums that fit into 32 bits become the elements of C as they are.
    bool keeps_sums() const
    {
        const bool same_offset = offset.row_step == 0 && offset.column_step == 0;
        return alpha == 1 && beta == 0 && same_offset && offset(0, 0) == 0;
    }

    void operator()(i64 i, i64 j, double sum) const { column(i, j, 1, &sum); }

    // For n rows of a column.
    template <class Sums> void column(i64 i, i64 j, i64 n, Sums sums) const
    {
        i32* const to = c + i + j * ldc;
        const i32* const own = offset.row_step ? offset.from(i, j) : nullptr;  // offsets of the rows
        const double shared = own ? 0 : offset(i, j);
        i64 r = 0;
        if constexpr (requires { saturated_sum(sums, __m256i()); })
            if (const bool adds = beta == 1 && !own && shared == 0; alpha == 1 && (beta == 0 || adds)) {
                // Nothing to round, and one thing to add.
                const i32* const added = adds ? to : own;
                const __m256i all = _mm256_set1_epi32(i32(shared));
                for (; r + 8 <= n; r += 8)
                    store_run(to + r, saturated_sum(sums + r, added ? load_run(added + r) : all));
            }
        for (; r + 4 <= n; r += 4) {
            __m256d x = alpha * four_doubles(sums + r) + (own ? four_doubles(own + r) : _mm256_set1_pd(shared));
            if (beta != 0) x += beta * four_doubles(to + r);
            _mm_storeu_si128(reinterpret_cast<__m128i*>(to + r), rounded(x));
        }
        for (; r < n; ++r) {
            const double scaled = alpha * sums[r] + (own ? own[r] : shared);
            to[r] = rounded(beta == 0 ? scaled : scaled + beta * to[r]);
        }
    }
};

}  // namespace vok::core
