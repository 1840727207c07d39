// Factorization and solve in one go, and factorizations after some rows have changed. The leaves of the tree are
// factored side by side, each by one thread, which sweeps a supernode forward while it is still in the cache; the
// supernodes above them are handed out one by one.
#pragma once

#include <optional>

#include "core/solver/problem.hpp"
#include "core/solver/solve/plan.hpp"

namespace vok::solver {

// The caller's list: a count, and then a row of the matrix, from 0, in every other place.
template <class I> struct ChangedRows {
    const I* list = nullptr;

    i64 count() const { return list[0]; }
    i64 operator[](i64 k) const { return list[1 + 2 * k]; }
    bool are_within(i64 rows) const
    {
        bool within = list && count() >= 0;
        for (i64 k = 0; within && k < count(); ++k) within = (*this)[k] >= 0 && (*this)[k] < rows;
        return within;
    }
};

template <class T, class I> struct FusedCall {
    i64 number = 1;  // of the factor, from 1

    // The matrix to factor, in the places of Problem::column, which the call takes over; null keeps the factor. With a
    // list of changed rows, only the supernodes that they reach are factored again.
    Array<T>* values = nullptr;
    ChangedRows<I> changed = {};
    std::optional<SmallPivots<Real<T>>> small_pivots = {};  // none: as the solver's iparm says

    i64 columns = 0;  // of b and x, which may be the same; 0: no solve
    const T* b = nullptr;
    T* x = nullptr;
    Operation operation = Operation::plain;

    bool one_level = false;  // all supernodes are one range, whatever the tree; for exported steps
};

struct FusedResult {
    i32 status = status::ok;
    i64 replaced = 0;        // pivots, in the supernodes that this call factored
    double factored_at = 0;  // the time when the factorization had ended, for exported steps; 0 without one
};

// Throws nothing. The slot's counts of pivots cover the whole factor afterwards.
template <class T, class I> FusedResult factor_and_solve(Problem<T, I>& problem, const FusedCall<T, I>& call);

}  // namespace vok::solver
