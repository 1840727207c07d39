/*
 * Turns the sizes of a matrix's entries into scaling exponents and, where the diagonal is weak, a
 * matching or pivot groups. Sizes become costs of -log2, so small entries are dear and a zero
 * costs INFINITY. Exponents come first; a matching is sought only if they leave the diagonal
 * unsound and iparm allows it. If an unsymmetric matrix can't be matched and values may be
 * missing, the work is repeated with zeros allowed.
 */
#include "layer/solver/analysis/balance.hpp"

#include "common/instances.hpp"
#include "layer/solver/analysis/graph.hpp"
#include "layer/solver/analysis/scaling.hpp"

namespace vok::solver {

namespace {

// The costs of both triangles.
template <class I> void mirror_costs(const Pattern<I>& a, Array<double>& cost, Array<I>& start, Array<I>& column)
{
    symmetric_pattern(a, start, column);
    Array<double> whole(column.size());
    for_items(a.n, 4 * i64(whole.size()), [&](i64 i) {
        // The stored triangle is the upper one, so (5, 2) takes the cost of (2, 5). `cost` is read
        // until the loop ends and can't be replaced earlier.
        for (i64 p = start[i]; p < start[i + 1]; ++p)
            whole[p] = cost[a.find(std::min<i64>(i, column[p]), std::max<i64>(i, column[p]))];
    });
    cost.swap(whole);
}

template <class I> Balance<I> balance_costs(const Analysis<I>& h, Pattern<I> a, Array<double> cost, double highest)
{
    Array<I> start, column;
    if (!h.unsym) {
        mirror_costs(a, cost, start, column);
        a = pattern_of(start, column);
    }
    const Costs<I> costs{a, cost.data()};
    Balance<I> result;
    Exponents& e = result.exponents;
    e = equilibrate(costs);
    centre(e, false);
    result.sound_diagonal = has_sound_diagonal(costs, e);
    if (result.sound_diagonal) return result;
    if (h.iparm[VOK_PDS_MATCHING] == 0) {
        if (h.unsym) undo_units(costs, {}, highest, e);
        return result;
    }

    Matching<I> matching(costs);
    const i64 unmatched = matching.first_unmatched_row();
    // Only unsymmetric types give up here. The others pair rows even with an incomplete matching,
    // but then keep the exponents of equilibrate.
    if (h.unsym && unmatched >= 0) {
        result.unmatched_row = unmatched;
        return result;
    }
    const bool keeps_diagonal = h.unsym && gains_little(costs, matching);
    // The matching's exponents can grow along a chain of rows, far beyond the sizes of the entries.
    if (unmatched < 0 && centre(matching.exponents, !h.unsym) <= highest) e = std::move(matching.exponents);
    // The row's exponent counts for its column too: a diagonal entry of 1/4 costs 2, and an
    // exponent of 1 brings that to 0, which is size 1.
    if (!h.unsym)
        result.groups = pair_rows(matching, [&](I i) { return cost[a.find(i, i)] - 2 * e.row[i]; });
    else if (!keeps_diagonal)
        result.match = std::move(matching.row_of);
    return result;
}

// Lets zeros be matched, but only where nothing else completes the matching.
Array<double> with_zeros_last(Array<double> cost)
{
    double least = INFINITY, highest = -INFINITY;
    for (const double c : cost) {
        if (c == INFINITY) continue;
        least = std::min(least, c);
        highest = std::max(highest, c);
    }
    // Costs of 1, 3 and INFINITY give 3 + 3 * (3 - 1 + 1) = 12, so one zero costs more than any
    // choice among the other entries could save. Without finite costs, all become 0.
    const double last = highest < least ? 0 : highest + double(cost.size()) * (highest - least + 1);
    std::ranges::replace(cost, double(INFINITY), last);
    return cost;
}

}  // namespace

template <class T, class I> Balance<I> balance(const Problem<T, I>& problem, const T* values, bool may_lack_values)
{
    const Pattern<I> a = pattern_of(problem.start, problem.column);
    Balance<I> found = balance_costs(problem, a, costs_of(values, a.entries()), largest_exponent<Real<T>>);
    if (found.unmatched_row >= 0 && may_lack_values) {
        found = balance_costs(problem, a, with_zeros_last(costs_of(values, a.entries())), largest_exponent<Real<T>>);
        // The values that are still to come will get a scaling of their own if they need one.
        found.exponents = {Array<double>(a.n, 0.0), Array<double>(a.n, 0.0)};
    }
    return found;
}

template <class T, class I> Array<Real<T>> scaling_of_triangle(const Problem<T, I>& problem, const Array<T>& values)
{
    return scaling_of<Real<T>>(balance(problem, values.data(), false).exponents);
}

#define BALANCE(T, I)                                                  \
    template Balance<I> balance(const Problem<T, I>&, const T*, bool); \
    template Array<Real<T>> scaling_of_triangle(const Problem<T, I>&, const Array<T>&);
VOK_EACH_VALUE_AND_INDEX(BALANCE)

}  // namespace vok::solver
