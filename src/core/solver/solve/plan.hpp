// What one call of a solve does: which supernodes each of the three sweeps covers, and with which form of the matrix.
#pragma once

#include "core/solver/solve/sweep.hpp"

namespace vok::solver {

enum class Operation { plain, transpose, conjugate_transpose };

// As iparm counts: 1 is the conjugate transpose.
inline Operation operation_of_parameter(i64 value)
{
    return value == 0 ? Operation::plain : value == 1 ? Operation::conjugate_transpose : Operation::transpose;
}

// The steps that a call asks for; any other number asks for none.
namespace step {
constexpr i64 all = 0, forward = 1, diagonal = 2, backward = 3;
}

// Partial solves count as iparm does.
inline bool has_sparse_right_side(i64 partial) { return partial == 1 || partial == 2; }
inline bool wants_part_of_solution(i64 partial) { return partial == 1 || partial == 3; }

struct Plan {
    Range forward, diagonal, backward;

    // With a D, the sweeps hand x to each other with the rows of each block swapped, but between calls it is kept
    // unswapped. These are the blocks that a call swaps at its start, and back at its end.
    Range swap_first, swap_back;

    bool transposed = false;  // L and U change roles
    bool conjugated = false;  // conj(A) x = b is solved as A conj(x) = conj(b), so that the factor is only read

    // Only the supernodes of `swapped` take part in the swaps between calls.
    Plan(Kind kind, Operation operation, i64 steps, Range forward_range, Range diagonal_range, Range backward_range,
         Range swapped, bool diagonal_with_forward = false)
    {
        const bool forwards = steps == step::all || steps == step::forward;
        const bool backwards = steps == step::all || steps == step::backward;
        const bool divides = steps == step::all || steps == step::diagonal || (forwards && diagonal_with_forward);
        if (forwards) forward = forward_range;
        if (backwards) backward = backward_range;
        if (kind.has_d()) {
            if (divides) diagonal = diagonal_range;
            if (!forwards && (divides || backwards)) swap_first = swapped;
            if (!backwards && (forwards || divides)) swap_back = swapped;
        }
        transposed = kind.has_upper() && operation != Operation::plain;
        conjugated =
            operation == (kind.hermitian && !kind.has_upper() ? Operation::transpose : Operation::conjugate_transpose);
    }

    static Plan whole(Kind kind, Operation operation, i64 steps, i64 supernodes)
    {
        const Range all{0, supernodes};
        return {kind, operation, steps, all, all, all, all};
    }

    // For the supernodes before a Schur complement, or for its own. The diagonal step goes with the forward one, so
    // that the step between forward and backward is free for the solve with the complement.
    static Plan around_schur(Kind kind, Operation operation, i64 steps, Range range)
    {
        return {kind, operation, steps, range, range, range, range, true};
    }

    // Leaves out what a partial solve doesn't need: the marked rows start in supernode `marked`.
    Plan partial(i64 mode, i64 marked) const
    {
        Plan plan = *this;
        if (mode <= 0) return plan;
        if (mode != 3) plan.forward.first = std::max(forward.first, marked);
        plan.diagonal.first = std::max(diagonal.first, marked);
        if (mode != 2) plan.backward.first = std::max(backward.first, marked);
        return plan;
    }

    // Before the first sweep and after the last.
    template <class V> void conjugate_if_needed(Vectors<V> x, i64 rows) const
    {
        for (i64 c = 0; c < x.columns && conjugated; ++c)
            for (V& value : std::span(x.column(c), rows)) value = conjugate(value);
    }
};

// Carries out a plan on x. The runner has forward(range), diagonal(range) and backward(range), as a Sweep has; of the
// factor, only the structure and the pivots are read here.
template <class T, class I, class V, class Runner>
void run_plan(const Plan& plan, const Factor<T, I>& factor, Vectors<V> x, Runner&& runner)
{
    const auto swap_rows = [&](Range range, auto swap) {
        for (i64 s = range.first; s < range.end; ++s) {
            const Shape shape = factor.structure.shape(s);
            swap(shape.width, factor.piv + shape.first, x.from_row(shape.first));
        }
    };
    plan.conjugate_if_needed(x, factor.structure.order());
    swap_rows(plan.swap_first, apply_pivots<I, V>);
    if (!plan.forward.empty()) runner.forward(plan.forward);
    if (!plan.diagonal.empty()) runner.diagonal(plan.diagonal);
    if (!plan.backward.empty()) runner.backward(plan.backward);
    swap_rows(plan.swap_back, undo_pivots<I, V>);
    plan.conjugate_if_needed(x, factor.structure.order());
}

}  // namespace vok::solver
