// Products and solves with matrices of single entries.
#include "layer/spblas/drivers.hpp"

namespace vok::spblas {

#define VOK_INSTANCE(T, I) VOK_MULTIPLY(Coo, T, I) VOK_SOLVE(Coo, T, I)
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::spblas
