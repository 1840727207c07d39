// What a call of the solver's entry may ask for, and what holds where it asks for nothing.
#pragma once

#include <cmath>
#include <limits>

#include "core/solver/handle.hpp"

namespace vok::solver {

// Pivots up to 10^-k times the largest entry are replaced.
constexpr i64 small_pivots_in_double = 13, small_pivots_in_single = 6;

constexpr i64 steps_after_replaced_pivots = 10;

// No machine holds one block of this order; with larger ones the sizes would overflow.
constexpr i64 largest_block = 1 << 20;

template <class I> using Parameters = std::array<I, parameter::count>;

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

inline bool is_complex_type(i64 type) { return type == 3 || type == 4 || type == -4 || type == 6 || type == 13; }
inline bool is_matrix_type(i64 type)
{
    return is_complex_type(type) || type == 1 || type == 2 || type == -2 || type == 11;
}

template <class I> bool asks_for_marks(const Parameters<I>& iparm)
{
    return iparm[parameter::partial] != 0 || iparm[parameter::schur] != 0;
}

template <class I> bool are_marks(std::span<const I> marks)
{
    return std::ranges::min(marks) >= 0 && std::ranges::max(marks) == 1;
}

template <class I> bool blocks_can_be_counted(I n, const Parameters<I>& iparm)
{
    const I block = iparm[parameter::blocks];
    return block <= 1 || (block <= largest_block && n <= std::numeric_limits<I>::max() / block);
}

// Never 0: also the pivots of a zero matrix are replaced by something to divide by.
template <class R> R pivot_threshold(R largest, i64 digits)
{
    const double threshold =
        std::pow(10.0, -double(digits)) * (largest > 0 ? std::min(largest, std::numeric_limits<R>::max()) : 1);
    return std::max(R(threshold), std::numeric_limits<R>::min());
}

template <class I> void report_pivots(const PivotCounts& counts, i64 type, I* iparm)
{
    iparm[parameter::replaced] = I(counts.replaced);
    if (std::abs(type) != 2 && std::abs(type) != 4) return;
    iparm[parameter::positive] = I(counts.positive);
    iparm[parameter::negative] = I(counts.negative);
}

namespace detail {

template <class I> bool is_up_to(const Parameters<I>& iparm, i64 place, i64 most)
{
    return iparm[place] >= 0 && iparm[place] <= most;
}

// The parameters that an analysis fixes.
template <class I> bool settle_for_analysis(i64 type, Parameters<I>& iparm)
{
    using namespace parameter;
    const bool definite = type == 2 || type == 4;
    if (iparm[given] == 0) iparm[scaling] = iparm[matching] = !definite, iparm[pivoting] = 1;
    if (!is_up_to(iparm, scaling, 1) || !is_up_to(iparm, matching, 1) || !is_up_to(iparm, single_precision, 1) ||
        !is_up_to(iparm, schur, 2) || iparm[blocks] == 1)
        return false;
    if (definite) iparm[matching] = 0;
    if (asks_for_marks(iparm) || iparm[blocks] > 1) iparm[scaling] = iparm[matching] = 0;
    return true;
}

}  // namespace detail

// Makes the parameters of a call out of the caller's, the defaults, and those of the analysis that it works on, if it
// makes none itself. False if they can't be followed.
template <class I>
bool settle_parameters(const I* callers, i64 type, Phases phases, const Handle<I>* analysed, Parameters<I>& iparm)
{
    using namespace parameter;
    using detail::is_up_to;
    std::copy_n(callers, count, iparm.begin());
    if (analysed) {
        for (const i64 place : {scaling, matching, pivoting, single_precision, zero_based, schur, blocks, out_of_core})
            iparm[place] = analysed->iparm[place];
    } else if (!detail::settle_for_analysis(type, iparm)) {
        return false;
    }
    if (iparm[given] == 0) iparm[most_steps] = iparm[tolerance] = iparm[small_pivots] = 0;
    if (iparm[small_pivots] == 0)
        iparm[small_pivots] = iparm[single_precision] ? small_pivots_in_single : small_pivots_in_double;
    if (iparm[own_order] != 0 || iparm[tolerance] < 0 || iparm[small_pivots] < 0 ||
        !is_up_to(iparm, transposition, 2) || !is_up_to(iparm, partial, 3) || !is_up_to(iparm, changed_rows, 1))
        return false;

    const bool marks = analysed ? analysed->symbolic.marked > 0 : asks_for_marks(iparm);
    if (iparm[partial] != 0 && !marks) return false;
    if ((iparm[blocks] > 1) + marks + (iparm[changed_rows] != 0) > 1) return false;
    // A factorization writes the Schur complement to where a solve would put its result.
    return !phases.solve || iparm[schur] == 0 || (iparm[schur] == 2 && !phases.factor);
}

}  // namespace vok::solver
