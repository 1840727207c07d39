// Products with real matrices of blocks.
#include "layer/spblas/drivers.hpp"

namespace vok::spblas {

#define VOK_INSTANCE(T, I) VOK_MULTIPLY(Bsr, T, I) VOK_MULTIPLY_ROWS(Bsr, T, I)
VOK_EACH_REAL_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::spblas
