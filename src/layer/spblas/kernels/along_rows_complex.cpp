// Runs of complex blocks times dense matrices that are stored by rows.
#include "layer/spblas/drivers.hpp"

VOK_EACH_COMPLEX_AND_INDEX(VOK_ALONG_ROWS)
