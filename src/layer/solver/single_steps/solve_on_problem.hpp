// The exported steps of a solve that find their vectors and factors in the record behind a handle or `pt`.
#pragma once

#include "layer/solver/phases/solve.hpp"

namespace vok::solver {

// The record of the exported drivers that take a `pt`. Null unless it was analysed with these types, by one process.
template <class T, class I> Problem<T, I>* problem_behind(void* const* pt)
{
    auto* const problem = dynamic_cast<Problem<T, I>*>(static_cast<Record*>(pt[1]));
    return problem && !problem->partners ? problem : nullptr;
}

// The steps on a handle, which take their vectors from the record. They permute and solve, but don't scale.
template <class T, class I> struct HandleSteps {
    static i32 permute_right_sides(Problem<T, I>& problem);
    static i32 sweep(Problem<T, I>& problem, i64 columns);
    static i32 permute_solutions(Problem<T, I>& problem);
    static i32 refine(Problem<T, I>& problem);
};

// A whole solve, unrefined, of problem.nrhs columns with the factor of matrix `number`, from 1.
template <class T, class I> i32 solve_stored(Problem<T, I>& problem, i64 number, Operation operation, const T* b, T* x);

}  // namespace vok::solver
