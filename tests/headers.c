/* All headers as a C program sees them. Its own macros may have the names that they use inside. */
#define BATCH 32
#define PACK 1
#define SHORT short

#include <vok/blas.h>
#include <vok/blas_batch.h>
#include <vok/blas_compact.h>
#include <vok/blas_packed.h>
#include <vok/core_blas.h>
#include <vok/core_blocks.h>
#include <vok/core_dft.h>
#include <vok/core_lapack.h>
#include <vok/core_packed.h>
#include <vok/core_service.h>
#include <vok/core_trans.h>
#include <vok/core_trig.h>
#include <vok/core_vector_math.h>
#include <vok/jacobian.h>
#include <vok/lapack.h>
#include <vok/lapack_batch.h>
#include <vok/poisson.h>
#include <vok/service.h>
#include <vok/short_types.h>
#include <vok/rows/signature.h>
#include <vok/sparse.h>
#include <vok/spblas.h>
#include <vok/rows/spblas_names.h>
#include <vok/threaders.h>
#include <vok/transforms.h>
#include <vok/types.h>

_Static_assert(BATCH == 32 && PACK == 1 && sizeof(SHORT) == 2, "the program's macros are still there");
