// What a solve on a handle does, as its parameters and the entry's phase ask.
#pragma once

#include "core/solver/problem.hpp"
#include "core/solver/solve/row_map.hpp"

namespace vok::solver {

template <class I> Operation operation_of(const Analysis<I>& handle)
{
    return operation_of_parameter(handle.iparm[VOK_PDS_TRANSPOSITION]);
}

template <class I> i64 first_marked_row(const Symbolic<I>& symbolic) { return symbolic.order() - symbolic.marked; }

// Beside a Schur complement, phase 332 keeps to its supernodes and the steps around it to the others.
template <class I> Plan plan_of(const Analysis<I>& handle, i64 phase, i64 steps)
{
    const i64 supernodes = handle.symbolic.supernodes, marked = handle.symbolic.first_marked_supernode();
    const bool leading = phase == 331 || steps == step::forward || steps == step::backward;
    const Range range = phase == 332 ? Range{marked, supernodes} : Range{0, leading ? marked : supernodes};
    const Plan plan = handle.factors_schur() ? Plan::around_schur(handle.kind(), operation_of(handle), steps, range)
                                             : Plan::whole(handle.kind(), operation_of(handle), steps, supernodes);
    return plan.partial(handle.iparm[VOK_PDS_PARTIAL_SOLVE], marked);
}

template <class I> i64 steps_of(const Analysis<I>& handle, i64 phase)
{
    return phase == 33 || (phase == 332 && handle.factors_schur()) ? step::all : phase - 330;
}

template <class T, class I> RowMaps<T, I> unscaled_row_maps(const Analysis<I>& handle)
{
    const RowMap<T, I> permuted{handle.symbolic.perm.data()};
    return RowMaps<T, I>{permuted, permuted}.partial(handle.iparm[VOK_PDS_PARTIAL_SOLVE],
                                                     first_marked_row(handle.symbolic));
}

}  // namespace vok::solver
