// Gets one of a pattern's factors ready to be computed: the first thing that happens to new values.
#pragma once

#include "core/solver/problem.hpp"

namespace vok::solver {

template <class T> struct Loaded {
    Real<T> largest;  // the size of the largest of the scaled values
    bool rescaled;    // the factor that was there before has another scaling
};

// Makes factor `number`, from 1, the slot in use, with these values of the matrix in the places of problem.column and
// with room for its panels. problem.entries becomes the scaled values.
//
// The scaling of the analysis serves for as long as it brings the largest entry of each row and column near 1, and
// keeps the matched pivots large. Other values get one of their own, which the slot keeps for as long as it serves in
// its turn: so a factor of which a few rows change has its scaling in common with a new one.
template <class T, class I> Loaded<T> load_slot(Problem<T, I>& problem, i64 number, Array<T> values);

}  // namespace vok::solver
