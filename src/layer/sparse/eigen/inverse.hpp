// A definite matrix K by the two halves of its factorization K = L L^T. The largest eigenvalues t of  inv(L) B inv(L)^T
// belong to the smallest of  K x = 1/t B x,  and are found far sooner than those.
#pragma once

#include "layer/sparse/eigen/matrix.hpp"

namespace vok::sparse::eigen {

// Each solve overwrites so many columns.
template <class T> struct Halves {
    virtual ~Halves() = default;
    virtual void solve_lower(T* columns, i64 count) = 0;  // x := inv(L) x
    virtual void solve_upper(T* columns, i64 count) = 0;  // x := inv(L)^T x
    // Those that solves leave in an eigenvalue t, beside the ones of the largest.
    virtual T rounding_errors([[maybe_unused]] T t) const { return 0; }
};

}  // namespace vok::sparse::eigen
