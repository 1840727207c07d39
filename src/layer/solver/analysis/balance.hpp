// The scaling of a matrix, and the matching of its rows where the diagonal is weak. The analysis asks for both, and a
// factorization for a new scaling if its values need one (factor/slot.hpp).
#pragma once

#include "core/solver/analysis/matching.hpp"
#include "core/solver/problem.hpp"

namespace vok::solver {

// What the sizes of the entries suggest. All may be empty.
template <class I> struct Balance {
    Exponents exponents;
    Array<I> match;         // unsymmetric types
    PivotGroups<I> groups;  // the others
    i64 unmatched_row = -1;
    bool sound_diagonal = false;
};

// Needs matrix_type, iparm, start and column. `values` lie in the places of `column`; if some may still be missing,
// zeros stand for them.
template <class T, class I> Balance<I> balance(const Problem<T, I>& problem, const T* values, bool may_lack_values);

// The scaling that a new analysis of a symmetric type would find for `values`.
template <class T, class I> Array<Real<T>> scaling_of_triangle(const Problem<T, I>& problem, const Array<T>& values);

}  // namespace vok::solver
