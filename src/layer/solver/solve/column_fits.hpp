// How well each of several solutions fits, in one pass over the matrix and without vectors that outlive it.
#pragma once

#include <span>

#include "layer/solver/solve/residual.hpp"

namespace vok::solver {

// How well a solution fits.
struct Fit {
    double residual = 0;  // its largest modulus
    double error = 0;     // the backward error
};

template <class T, class I> class ColumnFits {
public:
    // `scaling` is that of the columns of op(A), or null. Extended products show residuals below the rounding errors.
    ColumnFits(const SystemMatrix<T, I>& a, const Real<T>* scaling, bool extended)
        : a_(a), scaling_(scaling), extended_(extended)
    {
    }

    // fits[k] is that of the solution `columns[k]`.
    void measure(std::span<const i64> columns, const T* x, const T* b, Fit* fits);

    // The same, but rows in which all products vanish beside the size of the row are measured by that: where x is 0 but
    // for rounding, its size says nothing. Sizes are compared in the units of the scaling.
    void measure_leniently(std::span<const i64> columns, const T* x, const T* b, Fit* fits);

private:
    void measure_rows();

    const SystemMatrix<T, I> a_;
    const Real<T>* const scaling_;
    const bool extended_;
    Array<WideReal<T>> row_sizes_;  // the largest modulus in each row of op(A), once it was needed
};

#define VOK_DECLARE(T, I) extern template class ColumnFits<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_DECLARE)
#undef VOK_DECLARE

}  // namespace vok::solver
