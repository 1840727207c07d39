// Factors for the rows and columns of a matrix, which bring its entries to like sizes.
#pragma once

#include <bit>
#include <limits>

#include "core/solver/analysis/matching.hpp"
#include "core/solver/problem.hpp"
#include "layer/solver/analysis/slices.hpp"

namespace vok::solver {

// Scaling factors may use so much of the range of exponents; the rest is left for the right-hand sides.
template <class R> constexpr double largest_exponent = 0.75 * std::numeric_limits<R>::max_exponent;

// log2 of a number with an exponent above -1022, exact for powers of two. Unlike std::log2, it lets a loop become
// vector code. Of 0 it makes -1023, and of an infinity 1024.
inline double log2_of(double x)
{
    constexpr double twice_log2_of_e = 2.8853900817779268, root_of_half = 0.70710678118654752;
    constexpr uint64_t one = std::bit_cast<uint64_t>(1.0), mantissa_bits = 52;
    // x = 2^e m, where m lies between the roots of 1/2 and 2, and log m = 2 artanh((m - 1) / (m + 1)).
    const uint64_t bits = std::bit_cast<uint64_t>(x);
    const uint64_t exponent = (bits + (one - std::bit_cast<uint64_t>(root_of_half))) >> mantissa_bits;
    const double e = std::bit_cast<double>(exponent | std::bit_cast<uint64_t>(0x1p52)) - (0x1p52 + 1023);
    const double m = std::bit_cast<double>(bits + one - (exponent << mantissa_bits));
    const double s = (m - 1) / (m + 1), q = s * s;
    const double tail = q * (1 / 11. + q * (1 / 13. + q * (1 / 15. + q * (1 / 17. + q * (1 / 19. + q / 21)))));
    return e + twice_log2_of_e * s * (1 + q * (1 / 3. + q * (1 / 5. + q * (1 / 7. + q * (1 / 9. + tail)))));
}

// -log2 of the sizes of the values.
template <class T> Array<double> costs_of(const T* values, i64 count)
{
    using Wide = std::conditional_t<is_complex<T>, std::complex<double>, double>;
    Array<double> costs(count);
    for_slices(count, 2 * count, [&, cost = costs.data()](i64 first, i64 end) {
        for (i64 p = first; p < end; ++p) cost[p] = -log2_of(std::abs(Wide(values[p])));
        for (i64 p = first; p < end; ++p) {
            if (std::abs(cost[p]) < 1022) continue;
            // Halved where the modulus of finite parts overflows.
            const double size = std::abs(Wide(values[p]));
            cost[p] = size == 0          ? INFINITY
                      : std::isinf(size) ? -1 - std::log2(std::abs(Wide(values[p]) / 2.0))
                                         : -std::log2(size);
        }
    });
    return costs;
}

// Moves a common factor from the rows to the columns, or back, until the exponents of both reach equally far from 0.
// Returns how far.
inline double centre(Exponents& e, bool symmetric)
{
    if (symmetric)
        for (size_t i = 0; i < e.row.size(); ++i) e.row[i] = e.column[i] = (e.row[i] + e.column[i]) / 2;
    const auto rows = std::ranges::minmax(e.row), columns = std::ranges::minmax(e.column);
    const double up = std::max(rows.max, -columns.min), down = std::max(columns.max, -rows.min);
    for (double& exponent : e.row) exponent -= (up - down) / 2;
    for (double& exponent : e.column) exponent += (up - down) / 2;
    return (up + down) / 2;
}

// For an unsymmetric matrix whose pivots have to serve as they are: they may look weak only because rows and columns
// have units of their own. Takes exponents that undo those if they help. `highest` limits how far they may reach.
template <class I> void undo_units(const Costs<I>& a, const Array<I>& match, double highest, Exponents& e)
{
    const i64 weak = count_weak_pivots(a, e, match);
    if (weak == 0) return;
    Exponents evened = highest_exponents(a, least_squares_columns(a));
    if (centre(evened, false) <= highest && count_weak_pivots(a, evened, match) < weak) e = std::move(evened);
}

// The factors as Problem::scaling has them: n for the columns, then n for the rows. Powers of two change no digit.
template <class R> Array<R> scaling_of(const Exponents& e)
{
    const i64 n = std::ssize(e.row);
    Array<R> scaling(2 * n);
    for_slices(n, 2 * n, [&](i64 first, i64 end) {
        const auto write = [&](const double* exponents, R* factors) {
            for (i64 i = first; i < end; ++i) {
                // The sum rounds the exponent and has it, biased, in its last bits; from there it goes to its place.
                const double exponent = std::max(-largest_exponent<R>, std::min(largest_exponent<R>, exponents[i])),
                             sum = exponent + (0x1.8p52 + 1023);
                factors[i] = R(std::bit_cast<double>(std::bit_cast<uint64_t>(sum) << 52));
            }
        };
        write(e.column.data(), scaling.data());
        write(e.row.data(), scaling.data() + n);
    });
    return scaling;
}

}  // namespace vok::solver
