// The factorization phase on a handle.
#pragma once

#include "core/solver/handle.hpp"

namespace vok::solver {

// Factors solver.entries into the slot in use, whose arrays have their sizes, and stores the counts of pivots there
// and in iparm. A Schur complement goes to `schur` (m x m, by rows; null: nowhere), or to solver.compressed_schur, as
// iparm says. Returns a status.
template <class T, class I> i32 factor_phase(Solver<T, I>& solver, T* schur);

// With variable blocks, gives the slot in use fresh panels that hold the entries of A; the next factorization
// starts from them. Without memory the slot stays as it was.
template <class T, class I> i32 copy_values_into_factor(Solver<T, I>& solver);

}  // namespace vok::solver
