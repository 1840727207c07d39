// Rows of plain products with complex matrices in compressed rows.
#include "layer/spblas/drivers.hpp"

namespace vok::spblas {

#define VOK_INSTANCE(T, I) VOK_MULTIPLY_ROWS(Csr, T, I)
VOK_EACH_COMPLEX_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::spblas
