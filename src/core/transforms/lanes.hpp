// Complex numbers side by side in vector registers, as wide as the processor has them. Code that works on
// them is written once, for any Point, and is entered through with_points.
#pragma once

#include <immintrin.h>
#include <vok/types.h>

#include <algorithm>
#include <complex>
#include <utility>

#include "core/blas/panels.hpp"

// No vector is passed between code for different processors: with_points takes in all that it calls.
#pragma GCC diagnostic ignored "-Wpsabi"

namespace vok::core::fft {

template <class R> using Complex = std::complex<R>;

// How many values the widest registers hold that kernels may use.
template <class R> i64 lanes_of_processor() { return (uses_wide_vectors() ? 64 : 32) / sizeof(R); }

// Copies the first bytes of a register from or to memory, and touches none behind them. The rest of the
// register becomes 0.
inline __m256i front_mask(i64 bytes)
{
    return _mm256_cmpgt_epi32(_mm256_set1_epi32(int(bytes)), _mm256_setr_epi32(0, 4, 8, 12, 16, 20, 24, 28));
}
template <class Vector> void read_front(Vector& to, const void* from, i64 bytes)
{
    to = Vector(_mm256_maskload_ps(static_cast<const float*>(from), front_mask(bytes)));
}
template <class Vector> void write_front(void* to, const Vector& from, i64 bytes)
{
    _mm256_maskstore_ps(static_cast<float*>(to), front_mask(bytes), __m256(from));
}
template <class Vector>
requires(sizeof(Vector) == 64) [[gnu::target("avx512f")]] void read_front(Vector& to, const void* from, i64 bytes)
{
    to = Vector(_mm512_maskz_loadu_ps(__mmask16((1 << bytes / 4) - 1), from));
}
template <class Vector>
requires(sizeof(Vector) == 64) [[gnu::target("avx512f")]] void write_front(void* to, const Vector& from, i64 bytes)
{
    _mm512_mask_storeu_ps(to, __mmask16((1 << bytes / 4) - 1), __m512(from));
}

template <class R, int bytes> struct Point {
    typedef R Vector [[gnu::vector_size(bytes)]];
    typedef Vector InMemory [[gnu::aligned(alignof(R)), gnu::may_alias]];
    static constexpr i64 lanes = bytes / sizeof(R);

    Vector re, im;

    static Point real(const Vector& re) { return {re, Vector{}}; }

    friend Point operator+(const Point& a, const Point& b) { return {a.re + b.re, a.im + b.im}; }
    friend Point operator-(const Point& a, const Point& b) { return {a.re - b.re, a.im - b.im}; }
    friend Point operator*(const Point& a, R factor) { return {a.re * factor, a.im * factor}; }
    friend Point operator*(const Point& a, const Point& b)
    {
        return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
    }
    friend Point operator*(const Point& a, const Complex<R>& w)
    {
        return {a.re * w.real() - a.im * w.imag(), a.re * w.imag() + a.im * w.real()};
    }
    friend Point conjugated(const Point& a) { return {a.re, -a.im}; }
    friend Point times_minus_i(const Point& a) { return {a.im, -a.re}; }

    // The first `count` lanes from or to values that lie `step` apart; the other lanes are read as 0.
    static Vector read(const R* x, i64 step, i64 count)
    {
        if (step == 1 && count >= lanes) return *reinterpret_cast<const InMemory*>(x);
        Vector values{};
        if (step == 1)
            read_front(values, x, std::max<i64>(count, 0) * i64(sizeof(R)));
        else
            for (i64 lane = 0; lane < count; ++lane) values[lane] = x[lane * step];
        return values;
    }
    static void write(const Vector& values, R* x, i64 step, i64 count)
    {
        if (step == 1 && count >= lanes)
            *reinterpret_cast<InMemory*>(x) = values;
        else if (step == 1 && count > 0)  // where a page is missing, even an empty mask takes its time
            write_front(x, values, count * i64(sizeof(R)));
        else
            for (i64 lane = 0; lane < count; ++lane) x[lane * step] = values[lane];
    }

    static Point read(const Complex<R>* x, i64 step, i64 count)
    {
        const R* const parts = reinterpret_cast<const R*>(x);
        if (step != 1) return {read(parts, 2 * step, count), read(parts + 1, 2 * step, count)};
        return from_pairs(read(parts, 1, 2 * count), read(parts + lanes, 1, 2 * count - lanes), EachLane());
    }
    static void write(const Point& point, Complex<R>* x, i64 step, i64 count) { point.write(x, step, count); }
    void write(Complex<R>* x, i64 step, i64 count) const
    {
        R* const parts = reinterpret_cast<R*>(x);
        if (step != 1) {
            write(re, parts, 2 * step, count);
            write(im, parts + 1, 2 * step, count);
        } else {
            write(pairs<0>(EachLane()), parts, 1, 2 * count);
            write(pairs<lanes / 2>(EachLane()), parts + lanes, 1, 2 * count - lanes);
        }
    }

    // The same from x downward.
    static Point read_down(const Complex<R>* x, i64 step, i64 count)
    {
        return step == 1 && count == lanes ? read(x + 1 - lanes, 1, lanes).reversed(EachLane()) : read(x, -step, count);
    }
    void write_down(Complex<R>* x, i64 step, i64 count) const
    {
        step == 1 && count == lanes ? reversed(EachLane()).write(x + 1 - lanes, 1, lanes) : write(x, -step, count);
    }

private:
    using EachLane = std::make_integer_sequence<int, int(lanes)>;

    template <int... i> static Point from_pairs(const Vector& a, const Vector& b, std::integer_sequence<int, i...>)
    {
        return {__builtin_shufflevector(a, b, 2 * i...), __builtin_shufflevector(a, b, (2 * i + 1)...)};
    }
    template <int first, int... i> Vector pairs(std::integer_sequence<int, i...>) const
    {
        return __builtin_shufflevector(re, im, (first + i / 2 + i % 2 * lanes)...);
    }
    template <int... i> Point reversed(std::integer_sequence<int, i...>) const
    {
        return {__builtin_shufflevector(re, re, (lanes - 1 - i)...),
                __builtin_shufflevector(im, im, (lanes - 1 - i)...)};
    }
};

// The work is copied, so that the compiler knows that no store changes what it has captured.
template <class R, class Work> [[gnu::flatten, gnu::noinline]] void with_narrow_points(R* points, const Work& work)
{
    Work{work}(reinterpret_cast<Point<R, 32>*>(points));
}

template <class R, class Work>
[[gnu::flatten, gnu::target("avx512f")]] void with_wide_points(R* points, const Work& work)
{
    Work{work}(reinterpret_cast<Point<R, 64>*>(points));
}

// Calls work(points) with the array, which starts at a multiple of 64 bytes, as Points of so many lanes.
template <class R, class Work> void with_points(i64 lanes, R* points, const Work& work)
{
    if (lanes == Point<R, 64>::lanes) return with_wide_points(points, work);
    with_narrow_points(points, work);
}

// The same for work that has no array of Points: work(null pointer to their type).
template <class R, class Work> void with_lanes(i64 lanes, const Work& work)
{
    with_points(lanes, static_cast<R*>(nullptr), work);
}

// A real line of 2 h values is transformed as h complex ones, z(j) = x(2j) + i x(2j + 1). With Z for their spectrum,
// the line's own points are
//
//   2 X(k) = Z(k) + Z*(h - k) + turn (Z(k) - Z*(h - k)), for turn = -i exp(-i pi k / h).
//
// This takes Z(k) and Z(h - k) to 2 X(k) and 2 X(h - k). With the conjugate turn it takes X to 2 Z.
template <class P, class Turn> void untangle(P& low, P& high, const Turn& turn)
{
    const P even = low + conjugated(high), odd = (low - conjugated(high)) * turn;
    low = even + odd;
    high = conjugated(even - odd);
}

}  // namespace vok::core::fft
