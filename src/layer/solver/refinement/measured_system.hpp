// op(A) x = b as the entries' refinement sees it.
#pragma once

#include "core/solver/factor/pivoting_factor.hpp"
#include "layer/solver/refinement/residual.hpp"

namespace vok::solver {

// Vectors are whole, wherever the rows of A and the factor lie.
template <class T> struct MeasuredSystem {
    const i64 n;
    const bool is_faithful;        // the factor is that of A but for rounding errors: no pivot was replaced
    const bool solves_in_threads;  // so small that threads had better solve for a column each, and may

    MeasuredSystem(i64 n, bool is_faithful, bool solves_in_threads)
        : n(n), is_faithful(is_faithful), solves_in_threads(solves_in_threads)
    {
    }

    // r = op(A) x - b and sizes = |op(A)| |x|, for so many columns. Exact sums have more digits than T, if the system
    // can make them.
    virtual void measure(i64 columns, const T* x, const T* b, T* r, Real<T>* sizes, bool exact_sums) = 0;
    // op(A) c = r, as well as the factor does it.
    virtual i32 correct(i64 columns, const T* r, T* c) = 0;
    // The factor of op(A) with pivots from anywhere; null if that takes more than a moment, or than some seconds.
    virtual const PivotingFactor<T>* pivoting_factor(bool may_take_seconds) = 0;

protected:
    ~MeasuredSystem() = default;
};

}  // namespace vok::solver
