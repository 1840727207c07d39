// Solves with the factor that a Solver holds: the entry's phases, and the steps that are exported on their own. All
// answer with a status and throw nothing.
#pragma once

#include "core/solver/handle.hpp"
#include "core/solver/solve/plan.hpp"
#include "core/solver/solve/row_map.hpp"

namespace vok::solver {

// The record of the exported drivers that take a `pt`. Null unless it was analysed with these types, by one process.
template <class T, class I> Solver<T, I>* solver_behind(void* const* pt)
{
    auto* const solver = dynamic_cast<Solver<T, I>*>(static_cast<Record*>(pt[1]));
    return solver && !solver->partners ? solver : nullptr;
}

// They have no argument for their right-hand sides. Before the entry's first solve there is one.
template <class T, class I> i64 columns_of_last_solve(const Solver<T, I>& solver)
{
    return std::max<i64>(solver.nrhs, 1);
}

// With the factor of matrix `number`, from 1. A Schur complement that isn't factored leaves it incomplete.
template <class T, class I> bool can_solve(const Solver<T, I>& solver, i64 number)
{
    return solver.has_factor(number) && (solver.iparm[VOK_PDS_SCHUR] == 0 || solver.factors_schur());
}

// Phase 33, 331, 332 or 333 with the slot in use, as solver.iparm asks; writes the steps of the refinement and its
// backward error there.
template <class T, class I> i32 solve_phase(Solver<T, I>& solver, i64 phase, i64 nrhs, T* b, T* x);

// What is left of phase 33 once x holds the solutions: their refinement and their copy to b, as solver.iparm asks.
template <class T, class I> i32 finish_solve(Solver<T, I>& solver, i64 nrhs, T* b, T* x);

// A whole solve, unrefined, with the slot in use.
template <class T, class I> i32 solve_whole(Solver<T, I>& solver, Operation operation, i64 columns, const T* b, T* x);

template <class T, class I> Ends<T, I> ends_of(const Solver<T, I>& solver, const Plan& plan)
{
    return Ends<T, I>::whole(solver.symbolic.perm.data(), solver.match.empty() ? nullptr : solver.match.data(), 0,
                             solver.scaling_in_use(), solver.symbolic.order(), plan.transposed);
}

// The steps on a handle, which take their vectors from the record. They permute and solve, but don't scale.
template <class T, class I> struct HandleSteps {
    static i32 permute_right_sides(Solver<T, I>& solver);
    static i32 sweep(Solver<T, I>& solver, i64 columns);
    static i32 permute_solutions(Solver<T, I>& solver);
    static i32 refine(Solver<T, I>& solver);
};

// A whole solve, unrefined, of as many columns as the last, with the factor of matrix `number`, from 1.
template <class T, class I> i32 solve_stored(Solver<T, I>& solver, i64 number, Operation operation, const T* b, T* x);

}  // namespace vok::solver
