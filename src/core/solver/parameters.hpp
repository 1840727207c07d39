// What a call of the solver's entry may ask for, and what holds where it asks for nothing.
#pragma once

#include <cmath>
#include <limits>

#include "core/solver/problem.hpp"
#include "core/solver/refusal.hpp"

namespace vok::solver {

// What VOK_PDS_SMALL_PIVOTS is by default.
constexpr i64 small_pivots_in_double = 14, small_pivots_in_single = 6;

constexpr i64 default_steps = 10, default_digits = 14, default_digits_in_single = 6;

// No machine holds one block of this order; with larger ones the sizes would overflow.
constexpr i64 largest_block = 1 << 20;

template <class I> using Parameters = std::array<I, VOK_PDS_PARAMETER_COUNT>;

struct Phases {
    bool analyse = false;
    bool factor = false;
    i64 solve = 0;  // 33, or 331 to 333

    bool any() const { return analyse || factor || solve != 0; }
};

inline Phases phases_of(i64 phase)
{
    if (phase >= 331 && phase <= 333) return {false, false, phase};
    const i64 first = phase / 10, last = phase % 10;
    if (first < 1 || last < first || last > 3) return {};
    return {first == 1, first <= 2 && last >= 2, last == 3 ? 33 : 0};
}

template <class I> bool asks_for_marks(const Parameters<I>& iparm)
{
    return iparm[VOK_PDS_PARTIAL_SOLVE] != 0 || iparm[VOK_PDS_SCHUR] != 0;
}

template <class I> bool are_marks(std::span<const I> marks)
{
    return std::ranges::min(marks) >= 0 && std::ranges::max(marks) == 1;
}

template <class I> bool blocks_can_be_counted(I n, const Parameters<I>& iparm)
{
    const I block = iparm[VOK_PDS_BLOCKS];
    return block <= 1 || (block <= largest_block && n <= std::numeric_limits<I>::max() / block);
}

// Pivots up to 10^-digits times the largest entry are replaced. What takes their place is larger, so that the growth
// that it causes stays within what a refinement can mend. Neither is 0: also the pivots of a zero matrix are replaced
// by something to divide by.
template <class R> SmallPivots<R> small_pivots_of(R largest, i64 digits)
{
    using Limits = std::numeric_limits<R>;
    const double size = largest > 0 ? std::min(largest, Limits::max()) : 1;
    const R threshold = std::max(R(std::pow(10.0, -double(digits)) * size), Limits::min());
    return {threshold, std::max(threshold, R(std::sqrt(double(Limits::epsilon())) * size))};
}

template <class I> void report_pivots(const PivotCounts& counts, i64 type, I* iparm)
{
    iparm[VOK_PDS_REPLACED_PIVOTS] = I(counts.replaced);
    if (!is_triangle_type(type) || type == VOK_PDS_COMPLEX_SYMMETRIC) return;
    iparm[VOK_PDS_POSITIVE_PIVOTS] = I(counts.positive);
    iparm[VOK_PDS_NEGATIVE_PIVOTS] = I(counts.negative);
}

namespace detail {

// The parameters that an analysis fixes.
template <class I> void settle_for_analysis(i64 type, Parameters<I>& iparm)
{
    const bool definite = is_definite_type(type);
    if (iparm[VOK_PDS_PARAMETERS_GIVEN] == 0) {
        iparm[VOK_PDS_SCALING] = iparm[VOK_PDS_MATCHING] = !definite;
        iparm[VOK_PDS_PIVOTING] = 1;
    }
    require_up_to(1, VOK_NAMED(iparm[VOK_PDS_SCALING]));
    require_up_to(1, VOK_NAMED(iparm[VOK_PDS_MATCHING]));
    require_up_to(1, VOK_NAMED(iparm[VOK_PDS_SINGLE_PRECISION]));
    require_up_to(4, VOK_NAMED(iparm[VOK_PDS_SCHUR]));
    if (iparm[VOK_PDS_BLOCKS] == 1) throw Refusal("iparm[VOK_PDS_BLOCKS] is 1: set it to 0 for single entries");
    if (definite || asks_for_marks(iparm) || iparm[VOK_PDS_BLOCKS] > 1) iparm[VOK_PDS_MATCHING] = 0;
    if (iparm[VOK_PDS_BLOCKS] > 1) iparm[VOK_PDS_SCALING] = 0;
}

}  // namespace detail

// Makes the parameters of a call out of the caller's, the defaults, and those of the analysis that it works on, if it
// makes none itself. Throws a Refusal if they can't be followed.
template <class I>
void settle_parameters(const I* callers, i64 type, Phases phases, const Analysis<I>* analysed, Parameters<I>& iparm)
{
    std::copy_n(callers, VOK_PDS_PARAMETER_COUNT, iparm.begin());
    if (analysed) {
        for (const i64 place : {VOK_PDS_SCALING, VOK_PDS_MATCHING, VOK_PDS_PIVOTING, VOK_PDS_SINGLE_PRECISION,
                                VOK_PDS_ZERO_BASED, VOK_PDS_SCHUR, VOK_PDS_BLOCKS, VOK_PDS_OUT_OF_CORE})
            iparm[place] = analysed->iparm[place];
    } else {
        detail::settle_for_analysis(type, iparm);
    }
    if (iparm[VOK_PDS_PARAMETERS_GIVEN] == 0) {
        iparm[VOK_PDS_MOST_STEPS] = is_definite_type(type) ? 0 : default_steps;
        iparm[VOK_PDS_TOLERANCE] = iparm[VOK_PDS_SINGLE_PRECISION] ? default_digits_in_single : default_digits;
        iparm[VOK_PDS_SMALL_PIVOTS] = 0;
    }
    if (iparm[VOK_PDS_SMALL_PIVOTS] == 0)
        iparm[VOK_PDS_SMALL_PIVOTS] = iparm[VOK_PDS_SINGLE_PRECISION] ? small_pivots_in_single : small_pivots_in_double;
    if (iparm[VOK_PDS_OWN_ORDER] != 0) throw Refusal("iparm[VOK_PDS_OWN_ORDER] isn't 0, but no order can be passed");
    require_not_negative(VOK_NAMED(iparm[VOK_PDS_TOLERANCE]));
    require_not_negative(VOK_NAMED(iparm[VOK_PDS_SMALL_PIVOTS]));
    require_up_to(2, VOK_NAMED(iparm[VOK_PDS_TRANSPOSITION]));
    require_up_to(3, VOK_NAMED(iparm[VOK_PDS_PARTIAL_SOLVE]));
    require_up_to(1, VOK_NAMED(iparm[VOK_PDS_CHANGED_ROWS]));

    const bool marks = analysed ? analysed->symbolic.marked > 0 : asks_for_marks(iparm);
    if (iparm[VOK_PDS_PARTIAL_SOLVE] != 0 && !marks)
        throw Refusal("iparm[VOK_PDS_PARTIAL_SOLVE] needs rows that were marked for the analysis");
    if ((iparm[VOK_PDS_BLOCKS] > 1) + marks + (iparm[VOK_PDS_CHANGED_ROWS] != 0) > 1)
        throw Refusal("iparm[VOK_PDS_BLOCKS] > 1, marked rows and iparm[VOK_PDS_CHANGED_ROWS] don't go together");
    if (!phases.solve || iparm[VOK_PDS_SCHUR] == 0) return;
    if (iparm[VOK_PDS_SCHUR] % 2 != 0)
        throw Refusal("iparm[VOK_PDS_SCHUR] = ", iparm[VOK_PDS_SCHUR], " for the analysis allows no solve");
    // A factorization writes the Schur complement to where a solve would put its result.
    if (phases.factor) throw Refusal("with iparm[VOK_PDS_SCHUR], factorization and solve take two calls");
}

}  // namespace vok::solver
