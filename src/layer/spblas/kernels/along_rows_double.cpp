// Runs of real blocks in double precision times dense matrices that are stored by rows.
#include "layer/spblas/drivers.hpp"

VOK_EACH_INDEX(VOK_ALONG_ROWS, double)
