// The exported BLAS: one C function for each row of the lists, handing plain values to its driver.
#include <vok/blas.h>

#include "layer/blas/gemm.hpp"
#include "layer/blas/gemv.hpp"
#include "layer/blas/level1.hpp"
#include "layer/blas/rank_k.hpp"
#include "layer/blas/rank_one.hpp"
#include "layer/blas/symmetric.hpp"
#include "layer/blas/triangle_vector.hpp"
#include "layer/blas/triangular.hpp"

namespace vok::blas {

// Not threaded: the core's kernels serve as they are.
using core::amax, core::amin, core::gemm3m, core::ptrmm;

// A real matrix times a complex one.
template <class R>
void gemm(char transa, char transb, i64 m, i64 n, i64 k, std::complex<R> alpha, const R* a, i64 lda,
          const std::complex<R>* b, i64 ldb, std::complex<R> beta, std::complex<R>* c, i64 ldc)
{
    // The qualification matters: a plain gemm would find this overload again and recurse. The
    // threaded template can't take such a call, because its T would have to be real and complex at
    // once.
    core::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

}  // namespace vok::blas

extern "C" {

// Pastes the type's prefix before the name, so d and scal give vok_blas_dscal.
#define VOK_NAME(p, name) vok_blas_##p##name
// Overload resolution on the arguments picks the driver for the type. Returning the call's value
// also works where the result is void, so such routines need no macro of their own.
#define ROUTINE(letters, result, name, ...)                                 \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__)) \
    {                                                                       \
        return vok::blas::name(VOK_LIST(CONTENTS, __VA_ARGS__));            \
    }
// The result goes through a pointer that comes before the other arguments, and is stored once the
// driver has returned.
#define COMPLEX_RESULT(letters, type, name, ...)                                         \
    void VOK_##letters(VOK_NAME, name)(type * result, VOK_LIST(REFERENCES, __VA_ARGS__)) \
    {                                                                                    \
        *result = vok::blas::name(VOK_LIST(CONTENTS, __VA_ARGS__));                      \
    }
// Exports a second function with the suffix _direct, which calls the core at once and so skips the
// driver's threads and shortcuts.
#define DIRECT(letters, result, name, ...)                                           \
    ROUTINE(letters, result, name, __VA_ARGS__)                                      \
    result VOK_##letters(VOK_NAME, name##_direct)(VOK_LIST(REFERENCES, __VA_ARGS__)) \
    {                                                                                \
        return vok::core::name(VOK_LIST(CONTENTS, __VA_ARGS__));                     \
    }
// Both kinds of row get the same wrapper here.
#define OWN ROUTINE
#define LAYER ROUTINE
#include <vok/rows/blas_rows.h>

}  // extern "C"
