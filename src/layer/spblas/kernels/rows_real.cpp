// Rows of plain products with real matrices in compressed rows.
#include "layer/spblas/drivers.hpp"

namespace vok::spblas {

#define VOK_INSTANCE(T, I) VOK_MULTIPLY_ROWS(Csr, T, I)
VOK_EACH_REAL_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::spblas
