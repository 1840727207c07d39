// Factors for the rows and columns of a matrix, which bring its entries to like sizes.
#pragma once

#include <limits>

#include "core/solver/analysis/matching.hpp"
#include "core/solver/handle.hpp"
#include "layer/solver/analysis/slices.hpp"

namespace vok::solver {

// Scaling factors may use so much of the range of exponents; the rest is left for the right-hand sides.
template <class R> constexpr double largest_exponent = 0.75 * std::numeric_limits<R>::max_exponent;

// -log2 of the sizes of the values.
template <class T> Array<double> costs_of(const T* values, i64 count)
{
    // Halved where the modulus of finite parts overflows.
    const auto cost_of = [](T v) {
        return std::isinf(std::abs(v)) ? -1 - std::log2(double(std::abs(v / Real<T>(2))))
                                       : -std::log2(double(std::abs(v)));
    };
    Array<double> cost(count);
    for_items(count, 4 * count, [&](i64 p) { cost[p] = cost_of(values[p]); });
    return cost;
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

// The factors as Solver::scaling has them: n for the columns, then n for the rows. Powers of two change no digit.
template <class R> Array<R> scaling_of(const Exponents& e)
{
    const i64 n = std::ssize(e.row);
    const auto factor = [&](double exponent) {
        return std::ldexp(R(1), int(std::rint(std::clamp(exponent, -largest_exponent<R>, largest_exponent<R>))));
    };
    Array<R> scaling(2 * n);
    for_items(n, 8 * n, [&](i64 i) {
        scaling[i] = factor(e.column[i]);
        scaling[n + i] = factor(e.row[i]);
    });
    return scaling;
}

}  // namespace vok::solver
