// op(A) x = b as the entries' refinement sees it.
#pragma once

#include "common/function_ref.hpp"
#include "core/solver/handle.hpp"
#include "layer/solver/refinement/residual.hpp"

namespace vok::solver {

// Vectors are whole, wherever the rows of A and the factor lie.
template <class T> struct MeasuredSystem {
    const i64 n;
    const Real<T>* const units;    // the scaling of the unknowns; null if there is none
    const Real<T>* const weights;  // that of the rows
    // The factor is that of op(A) but for rounding errors: no pivot was replaced by one that is far larger.
    const bool is_faithful;
    const bool shares_columns;  // so small that threads had better solve for a column each, and may

    MeasuredSystem(i64 n, const Real<T>* units, const Real<T>* weights, bool is_faithful, bool shares_columns)
        : n(n), units(units), weights(weights), is_faithful(is_faithful), shares_columns(shares_columns)
    {
    }

    // r = op(A) x - b and sizes = |op(A)| |x|, for so many columns. An exact sum has more digits than T.
    virtual void measure(i64 columns, const T* x, const T* b, T* r, Real<T>* sizes, bool exact_sums) = 0;
    // op(A) c = r, as well as the factor does it.
    virtual i32 correct(i64 columns, const T* r, T* c) = 0;
    virtual void join(Parts& parts) = 0;  // what the entries of A connect
    // These return visit(system) for the same system with another factor, which may have to be computed. Else the
    // status of that: `singular` if there is none.
    using Visit = FunctionRef<i32(MeasuredSystem&)>;
    virtual i32 with_faithful_factor(Visit) { return status::singular; }
    virtual i32 with_pivoting_factor(bool /* may_take_seconds */, Visit) { return status::singular; }

protected:
    ~MeasuredSystem() = default;
};

}  // namespace vok::solver
