// The factor of a handle's slot in use, when it lies on disk. Buffers last for a call; between calls the slot holds
// only the files, the pivots and D. All of these throw StoreError and std::bad_alloc.
#pragma once

#include "core/solver/problem.hpp"
#include "core/solver/solve/plan.hpp"
#include "core/solver/solve/row_map.hpp"
#include "layer/solver/factor/tasks.hpp"

namespace vok::solver {

// One pass of the factorization of problem.entries.
template <class T, class I> Outcome factor_on_disk(Problem<T, I>& problem, Pass pass, Progress& progress);

// Calls visit(s, panel) for the supernodes of a range, in ascending order.
template <class T, class I>
void for_panels_on_disk(Problem<T, I>& problem, Range range, FunctionRef<void(i64, const Panel<T, I>&)> visit);

// From b to x, which may be the same. All columns go through the factor together; a failure leaves x as it was.
template <class T, class I>
void solve_on_disk(Problem<T, I>& problem, const Plan& plan, const RowMaps<T, I>& maps, Vectors<const T> b,
                   Vectors<T> x);

}  // namespace vok::solver
