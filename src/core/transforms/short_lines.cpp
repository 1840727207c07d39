/*
 * Transforms neighbouring short lines one register at a time, through a small array on the stack.
 * each_register turns the length and the register's type into compile-time constants and hands a
 * body the places of some lines; real lines reach it through each_real_register. A body reads all
 * points of its lines, lets short_line transform them forward in the array and writes them scaled,
 * taking backward results in reverse order. Where the answer is false, no line has been
 * transformed and the caller must go another way.
 */
#include "core/transforms/short_lines.hpp"

#include <ranges>

#include "core/transforms/butterflies.hpp"

namespace vok::core::fft {

namespace {

// Calls body(length, type, x, y, lines) with a constant length, a Point's type and the places of each register of
// lines. The number of lines is a constant, too, where they fill it. Returns whether there is such a length.
template <class R, class From, class To, class Body>
bool each_register(i64 length, i64 lanes, const SpacedLines<From>& from, const SpacedLines<To>& to, i64 count,
                   const Body& body)
{
    // The bodies read and write a point of several lines with a step of 1, so line i has to start
    // at x + i and y + i.
    if (from.distance != 1 || to.distance != 1) return false;
    return with_short_length(length, [&](auto constant) {
        with_lanes<R>(lanes, [=]<class P>(P* type) {
            i64 line = 0;
            for (; line + P::lanes <= count; line += P::lanes)
                body(constant, type, from.x + line, to.x + line, std::integral_constant<i64, P::lanes>());
            if (line < count) body(constant, type, from.x + line, to.x + line, count - line);
        });
    });
}

// The same for real lines: body(is_odd, length, type, x, y, lines). Those of an even length are transformed as complex
// ones of half of it.
template <class R, class From, class To, class Body>
bool each_real_register(const RealPlan<R>& plan, const SpacedLines<From>& from, const SpacedLines<To>& to, i64 count,
                        const Body& body)
{
    // This limits the real length: 16 values run as 8 complex ones, and an odd line has 15 at
    // most.
    constexpr i64 longest = 16;
    const i64 n = plan.length();
    if (n > longest) return false;
    const auto run = [&](auto is_odd) {
        return each_register<R>(is_odd ? n : n / 2, plan.lanes(), from, to, count,
                                [=](auto length, auto* type, From* x, To* y, auto lines) {
                                    // Every line that gets here passes this test, as n is at most
                                    // 16. It only spares compiling the body for lengths that
                                    // cannot occur, such as an even one as odd.
                                    if constexpr (is_odd ? length % 2 == 1 : length <= longest / 2)
                                        body(is_odd, length, type, x, y, lines);
                                });
    };
    return n % 2 ? run(std::true_type()) : run(std::false_type());
}

// Point k of the spectrum of n real values. In a packed one, its parts stand at 2 k - 1 and 2 k, as far as there are
// any.
template <i64 n, class P, class Spectrum> P read_point(i64 k, const Spectrum* x, i64 step, i64 lines)
{
    const auto read = [=](i64 place) { return P::read(x + place * step, 1, lines); };
    // With n = 8, point 3 comes from places 5 and 6, and point 4, which is real, from place 7
    // alone.
    if constexpr (is_complex<Spectrum>)
        return read(k);
    else
        return k == 0 || 2 * k == n ? P::real(read(k ? n - 1 : 0)) : P{read(2 * k - 1), read(2 * k)};
}

template <i64 n, class P, class Spectrum> void write_point(const P& point, i64 k, Spectrum* y, i64 step, i64 lines)
{
    const auto write = [=](const auto& value, i64 place) { P::write(value, y + place * step, 1, lines); };
    if constexpr (is_complex<Spectrum>) {
        write(point, k);
    } else {
        write(point.re, k ? 2 * k - 1 : 0);
        // The first point and the middle one of an even length are real. With n = 6, point 3 fills
        // place 5, the line's last, and an imaginary part would land behind it.
        if (k && 2 * k < n) write(point.im, 2 * k);
    }
}

}  // namespace

template <class R>
bool run_short_lines(const Plan<R>& plan, Direction direction, R scale, const SpacedLines<Complex<R>>& from,
                     const SpacedLines<Complex<R>>& to, i64 count)
{
    // Backward, the result is the forward one read from behind.
    const bool backward = direction == Direction::backward;
    // With length 4 and a step of s, a backward a[1] goes to 4 s - s = 3 s and a[3] to s.
    const i64 in = from.step, out = backward ? -to.step : to.step, end = backward ? plan.length() * to.step : 0;
    const auto run = [=, steps = plan.steps().data()]<class P>(auto constant, P*, const Complex<R>* x, Complex<R>* y,
                                                               i64 lines) {
        constexpr i64 length = constant;
        P a[length];
#pragma GCC unroll 16
        // All points are in the array before the first is written, so lines can be replaced where
        // they lie if both steps are equal.
        for (i64 k = 0; k < length; ++k) a[k] = P::read(x + k * in, 1, lines);
        short_line<length>(steps, a);
        (a[0] * scale).write(y, 1, lines);
#pragma GCC unroll 16
        // Point 0 keeps its place in both directions. It is written apart, because backward this
        // formula would put it one step behind the line's end.
        for (i64 k = 1; k < length; ++k) (a[k] * scale).write(y + end + k * out, 1, lines);
    };
    return each_register<R>(plan.length(), plan.lanes(), from, to, count, run);
}

template <class R, class Spectrum>
bool run_short_forward(const RealPlan<R>& plan, R scale, const SpacedLines<R>& from, const SpacedLines<Spectrum>& to,
                       i64 count)
{
    const auto run = [=, in = from.step, out = to.step, steps = plan.steps().data(), turns = plan.turns()]<class P>(
                         auto is_odd, auto constant, P*, const R* x, Spectrum* y, i64 lines) {
        constexpr i64 length = constant, n = is_odd ? length : 2 * length;
        const auto value = [=](i64 k) { return P::read(x + k * in, 1, lines); };
        // An even line needs the extra place: its half-length transform becomes the points 0 to n
        // / 2, and n / 2 is length.
        P a[length + 1];
#pragma GCC unroll 16
        // An odd line has no pairs to form, so its values become real parts of a transform of full
        // length.
        for (i64 k = 0; k < length; ++k) a[k] = is_odd ? P::real(value(k)) : P{value(2 * k), value(2 * k + 1)};
        short_line<length>(steps, a);
        if (!is_odd) untangle_line(length, std::views::iota(i64(0)), length, turns, a, a);
#pragma GCC unroll 16
        for (i64 k = 0; k <= n / 2; ++k) write_point<n>(a[k] * scale, k, y, out, lines);
    };
    return each_real_register(plan, from, to, count, run);
}

template <class R, class Spectrum>
bool run_short_backward(const RealPlan<R>& plan, R scale, const SpacedLines<Spectrum>& from, const SpacedLines<R>& to,
                        i64 count)
{
    const auto run = [=, in = from.step, out = to.step, steps = plan.steps().data(), turns = plan.turns()]<class P>(
                         auto is_odd, auto constant, P*, const Spectrum* x, R* y, i64 lines) {
        constexpr i64 length = constant, n = is_odd ? length : 2 * length;
        const auto write = [=](const auto& value, i64 k) { P::write(value * scale, y + k * out, 1, lines); };
        P a[length + 1];
#pragma GCC unroll 16
        for (i64 k = 0; k <= n / 2; ++k) a[k] = read_point<n, P>(k, x, in, lines);
        // Only n / 2 + 1 points were read. An odd line needs all n of them for short_line, an even
        // one the n / 2 points of its half-length transform.
        is_odd ? mirror_line(length, a, a) : tangle_line(length, turns, a, a);
        short_line<length>(steps, a);
#pragma GCC unroll 16
        for (i64 k = 0; k < length; ++k) {
            // short_line goes forward only, so its results are taken from behind: for length 4 in
            // the order 0, 3, 2, 1. The remainder keeps k = 0 inside the transform's points.
            const P& point = a[(length - k) % length];
            write(point.re, is_odd ? k : 2 * k);
            if (!is_odd) write(point.im, 2 * k + 1);
        }
    };
    return each_real_register(plan, from, to, count, run);
}

#define SPECTRUM(R, Spectrum)                                                                                         \
    template bool run_short_forward(const RealPlan<R>&, R, const SpacedLines<R>&, const SpacedLines<Spectrum>&, i64); \
    template bool run_short_backward(const RealPlan<R>&, R, const SpacedLines<Spectrum>&, const SpacedLines<R>&, i64);
// The templates are defined in this file alone, so each pair of types that callers use has to be
// listed here, with packed and complex spectra.
#define SHORT_LINES(R)                                                                          \
    template bool run_short_lines(const Plan<R>&, Direction, R, const SpacedLines<Complex<R>>&, \
                                  const SpacedLines<Complex<R>>&, i64);                         \
    SPECTRUM(R, R) SPECTRUM(R, Complex<R>)
SHORT_LINES(float)
SHORT_LINES(double)

}  // namespace vok::core::fft
