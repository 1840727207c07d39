// Solves with the factor that a Problem holds: the entry's phases, and the steps that are exported on their own. All
// answer with a status and throw nothing.
#pragma once

#include "core/solver/problem.hpp"
#include "core/solver/solve/plan.hpp"
#include "core/solver/solve/row_map.hpp"

namespace vok::solver {

// The record of the exported drivers that take a `pt`. Null unless it was analysed with these types, by one process.
template <class T, class I> Problem<T, I>* solver_behind(void* const* pt)
{
    auto* const problem = dynamic_cast<Problem<T, I>*>(static_cast<Record*>(pt[1]));
    return problem && !problem->partners ? problem : nullptr;
}

// They have no argument for their right-hand sides. Before the entry's first solve there is one.
template <class T, class I> i64 columns_of_last_solve(const Problem<T, I>& problem)
{
    return std::max<i64>(problem.nrhs, 1);
}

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

// A whole solve, unrefined, with the slot in use.
template <class T, class I> i32 solve_whole(Problem<T, I>& problem, Operation operation, i64 columns, const T* b, T* x);

template <class T, class I> RowMaps<T, I> row_maps_of(const Problem<T, I>& problem, const Plan& plan)
{
    return RowMaps<T, I>::whole(problem.symbolic.perm.data(), problem.match.empty() ? nullptr : problem.match.data(), 0,
                                problem.scaling_in_use(), problem.symbolic.order(), plan.transposed);
}

// The steps on a handle, which take their vectors from the record. They permute and solve, but don't scale.
template <class T, class I> struct HandleSteps {
    static i32 permute_right_sides(Problem<T, I>& problem);
    static i32 sweep(Problem<T, I>& problem, i64 columns);
    static i32 permute_solutions(Problem<T, I>& problem);
    static i32 refine(Problem<T, I>& problem);
};

// A whole solve, unrefined, of as many columns as the last, with the factor of matrix `number`, from 1.
template <class T, class I> i32 solve_stored(Problem<T, I>& problem, i64 number, Operation operation, const T* b, T* x);

}  // namespace vok::solver
