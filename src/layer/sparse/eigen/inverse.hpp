// A definite matrix  K = scale A - shift B  by the two halves of its factorization K = L L^T. The largest eigenvalues t
// of  inv(L) B inv(L)^T  belong to the values of A x = e B x next to the shift, and are found far sooner than those.
#pragma once

#include <cmath>

#include "layer/sparse/eigen/matrix.hpp"

namespace vok::sparse::eigen {

// Each solve overwrites so many columns.
template <class T> struct Halves {
    T scale = 1, shift = 0;  // the scale may be negative

    virtual ~Halves() = default;
    virtual void solve_lower(T* columns, i64 count) = 0;  // x := inv(L) x
    virtual void solve_upper(T* columns, i64 count) = 0;  // x := inv(L)^T x
    // Those that solves leave in an eigenvalue t, beside the ones of the largest.
    virtual T rounding_errors([[maybe_unused]] T t) const { return 0; }

    T value_of(T t) const { return (shift + 1 / t) / scale; }
    // The error of that value if t has this one.
    T error_of(T t, T error) const { return error / t / t / std::abs(scale); }
};

}  // namespace vok::sparse::eigen
