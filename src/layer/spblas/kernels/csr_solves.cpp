// Solves with matrices in compressed rows.
#include "layer/spblas/drivers.hpp"

namespace vok::spblas {

#define VOK_INSTANCE(T, I) VOK_SOLVE(Csr, T, I)
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::spblas
