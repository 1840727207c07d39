// op(A) x = b as the entries' refinement sees it.
#pragma once

#include "core/solver/handle.hpp"
#include "layer/solver/solve/residual.hpp"

namespace vok::solver {

// Vectors are whole, wherever the rows of A and the factor lie.
template <class T> struct MeasuredSystem {
    const i64 n;
    const Real<T>* const units;  // the scaling of the unknowns; null if there is none
    const i64 replaced;          // pivots of the factor

    MeasuredSystem(i64 n, const Real<T>* units, i64 replaced) : n(n), units(units), replaced(replaced) {}

    // r = op(A) x - b and sizes = |op(A)| |x|, for so many columns. An exact sum has more digits than T.
    virtual void measure(i64 columns, const T* x, const T* b, T* r, Real<T>* sizes, bool exact_sums) = 0;
    virtual void multiply(const T* x, T* y) = 0;
    // op(A) c = r, as well as the factor does it.
    virtual i32 correct(i64 columns, const T* r, T* c) = 0;
    virtual void join(Parts& parts) = 0;  // what the entries of A connect
    virtual i64 row_of_pivot(i64 unknown) const { return unknown; }

protected:
    ~MeasuredSystem() = default;
};

}  // namespace vok::solver
