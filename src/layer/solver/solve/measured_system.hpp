// op(A) x = b as the entries' refinement sees it.
#pragma once

#include "core/solver/handle.hpp"
#include "layer/solver/solve/residual.hpp"

namespace vok::solver {

// Vectors are whole, wherever the rows of A and the factor lie.
template <class T> struct MeasuredSystem {
    const i64 n;
    const Real<T>* const units;    // the scaling of the unknowns; null if there is none
    const Real<T>* const weights;  // that of the rows
    const i64 replaced;            // pivots of the factor
    const bool shares_columns;     // so small that threads had better solve for a column each, and may

    MeasuredSystem(i64 n, const Real<T>* units, const Real<T>* weights, i64 replaced, bool shares_columns)
        : n(n), units(units), weights(weights), replaced(replaced), shares_columns(shares_columns)
    {
    }

    // r = op(A) x - b and sizes = |op(A)| |x|, for so many columns. An exact sum has more digits than T.
    virtual void measure(i64 columns, const T* x, const T* b, T* r, Real<T>* sizes, bool exact_sums) = 0;
    // op(A) c = r, as well as the factor does it.
    virtual i32 correct(i64 columns, const T* r, T* c) = 0;
    virtual void join(Parts& parts) = 0;  // what the entries of A connect

protected:
    ~MeasuredSystem() = default;
};

}  // namespace vok::solver
