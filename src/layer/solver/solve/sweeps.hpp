// The core's sweeps are compiled once, in sweeps.cpp and lane_sweeps.cpp.
#pragma once

#include "common/instances.hpp"
#include "core/solver/solve/plan.hpp"

namespace vok::solver {

#define VOK_DECLARE(T, I)               \
    extern template struct Sweep<T, I>; \
    extern template struct Sweep<T, I, Lanes<T>>;
VOK_EACH_VALUE_AND_INDEX(VOK_DECLARE)
#undef VOK_DECLARE

}  // namespace vok::solver
