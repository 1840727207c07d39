// The factor of a handle's slot in use, when it lies on disk. Buffers last for a call; between calls the slot holds
// only the files, the pivots and D. All of these throw StoreError and std::bad_alloc.
#pragma once

#include "core/solver/handle.hpp"
#include "core/solver/solve/plan.hpp"
#include "core/solver/solve/row_map.hpp"
#include "layer/solver/factor/tasks.hpp"

namespace vok::solver {

// One pass of the factorization of solver.entries.
template <class T, class I> Outcome factor_on_disk(Solver<T, I>& solver, Pass pass, Progress& progress);

// Calls visit(s, panel) for the supernodes of a range, in ascending order.
template <class T, class I>
void for_panels_on_disk(Solver<T, I>& solver, Range range, FunctionRef<void(i64, const Panel<T, I>&)> visit);

// From b to x, which may be the same. All columns go through the factor together; a failure leaves x as it was.
template <class T, class I>
void solve_on_disk(Solver<T, I>& solver, const Plan& plan, const Ends<T, I>& ends, Vectors<const T> b, Vectors<T> x);

}  // namespace vok::solver
