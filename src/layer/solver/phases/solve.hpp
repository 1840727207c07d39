// Solves with the factor that a Problem holds. All answer with a status and throw nothing.
#pragma once

#include "core/solver/problem.hpp"
#include "core/solver/solve/plan.hpp"
#include "core/solver/solve/row_map.hpp"
#include "layer/solver/refinement/residual.hpp"

namespace vok::solver {

// With the factor of matrix `number`, from 1. A Schur complement that isn't factored leaves it incomplete.
template <class T, class I> bool can_solve(const Problem<T, I>& problem, i64 number)
{
    return problem.has_factor(number) && (problem.iparm[VOK_PDS_SCHUR] == 0 || problem.factors_schur());
}

// Phase 33, 331, 332 or 333 with the slot in use, as problem.iparm asks; writes the steps of the refinement and its
// backward error there.
template <class T, class I> i32 solve_phase(Problem<T, I>& problem, i64 phase, i64 nrhs, T* b, T* x);

// What is left of phase 33 once x holds the solutions: their refinement and their copy to b, as problem.iparm asks.
template <class T, class I> i32 finish_solve(Problem<T, I>& problem, i64 nrhs, T* b, T* x);

// All solves but those of the fused road come through here.
template <class T, class I>
i32 solve_with_factor(Problem<T, I>& problem, const Plan& plan, const RowMaps<T, I>& maps, i64 columns, const T* b,
                      T* x);

// A whole solve, unrefined, with the slot in use.
template <class T, class I> i32 solve_whole(Problem<T, I>& problem, Operation operation, i64 columns, const T* b, T* x);

// The matrix that was factored, as the solve in hand takes it.
template <class T, class I> SystemMatrix<T, I> matrix_of(Problem<T, I>& problem);

template <class T, class I> RowMaps<T, I> row_maps_of(const Problem<T, I>& problem, const Plan& plan)
{
    return RowMaps<T, I>::whole(problem.symbolic.perm.data(), problem.match.empty() ? nullptr : problem.match.data(), 0,
                                problem.scaling_in_use(), problem.symbolic.order(), plan.transposed);
}

}  // namespace vok::solver
