// Gets one of a pattern's factors ready to be computed.
#pragma once

#include "core/solver/handle.hpp"

namespace vok::solver {

// Makes factor `number`, from 1, the slot in use, with these values of the matrix in the places of solver.column and
// with room for its panels. solver.entries becomes the scaled values; returns the size of the largest of them.
template <class T, class I> Real<T> load_slot(Solver<T, I>& solver, i64 number, Array<T> values);

}  // namespace vok::solver
