/*
 * Compiles Sweep with its default vector type for each pair of value and index types.
 */
#include "layer/solver/solve/sweeps.hpp"

namespace vok::solver {

#define VOK_INSTANCE(T, I) template struct Sweep<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
