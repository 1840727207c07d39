// The exported triangular solves, Gauss-Seidel steps and SOR sweeps.
#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/triangular/relax.hpp"
#include "layer/sparse/triangular/trsv.hpp"

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_triangular.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
