#include "layer/solver/solve/sweeps.hpp"

namespace vok::solver {

#define VOK_COMPILE(T, I) template struct Sweep<T, I>;
VOK_EACH_SOLVER_TYPE(VOK_COMPILE)

}  // namespace vok::solver
