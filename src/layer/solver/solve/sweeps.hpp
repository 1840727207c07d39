// The core's sweeps are compiled once, in sweeps.cpp and lane_sweeps.cpp.
#pragma once

#include "core/solver/plan.hpp"

// Calls make(T, I) for each value type and index width of the solver.
#define VOK_EACH_SOLVER_TYPE(make)                                                                                     \
    make(float, i32) make(double, i32) make(std::complex<float>, i32) make(std::complex<double>, i32) make(float, i64) \
        make(double, i64) make(std::complex<float>, i64) make(std::complex<double>, i64)

namespace vok::solver {

#define VOK_DECLARE(T, I)               \
    extern template struct Sweep<T, I>; \
    extern template struct Sweep<T, I, Lanes<T>>;
VOK_EACH_SOLVER_TYPE(VOK_DECLARE)
#undef VOK_DECLARE

}  // namespace vok::solver
