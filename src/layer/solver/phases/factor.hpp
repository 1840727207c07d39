// The second phase of the entry, which is also an exported step: the factorization, in memory or on disk.
#pragma once

#include "core/solver/problem.hpp"

namespace vok::solver {

// Factors problem.entries into the slot in use, whose arrays have their sizes, and stores the counts of pivots there
// and in iparm. A Schur complement goes to `schur` (m x m, by rows; null: nowhere), or to problem.compressed_schur, as
// iparm says. Returns a status.
template <class T, class I> i32 factor_phase(Problem<T, I>& problem, T* schur);

}  // namespace vok::solver
