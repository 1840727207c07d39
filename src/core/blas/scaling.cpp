// Vectors times a number, which the BLAS behind the core doesn't do well when that isn't a normal one. Times 0, some
// versions read past complex vectors, and not all make zeros of NaNs. And LAPACK's band factorizations multiply the
// column below a pivot by the pivot's reciprocal: that of a denormal one can be infinite, and makes NaNs of zeros. The
// linker leads these calls here.
#include <vok/types.h>

#include <cmath>

#include "common/scalar.hpp"

namespace vok::core {
namespace {

// These factorizations scale nothing but those columns.
constinit thread_local bool factoring = false;

template <class Factor, class T>
void scale(void (*kernel)(const i64*, const Factor*, T*, const i64*), i64 n, Factor factor, T* x, i64 incx)
{
    if (std::isnormal(magnitude(factor))) return kernel(&n, &factor, x, &incx);
    if (incx < 1) return;
    if (factoring)
        for (i64 i = 0; i < n; ++i) x[i] /= x[-1];  // the pivot
    else if (factor == Factor(0))
        for (i64 i = 0; i < n; ++i) x[i * incx] = 0;
    else
        kernel(&n, &factor, x, &incx);
}

}  // namespace

// CMakeLists.txt names the same functions to the linker.
extern "C" {

#define SCALING(name, Factor, T)                                                  \
    void __real_##name(const i64* n, const Factor* alpha, T* x, const i64* incx); \
    void __wrap_##name(const i64* n, const Factor* alpha, T* x, const i64* incx)  \
    {                                                                             \
        scale(__real_##name, *n, *alpha, x, *incx);                               \
    }
SCALING(csscal_, float, vok_complex8)
SCALING(zdscal_, double, vok_complex16)

#define SCALING_AND_FACTORIZATION(p, T)                                                                       \
    SCALING(p##scal_, T, T)                                                                                   \
    void __real_##p##gbtrf_(const i64*, const i64*, const i64*, const i64*, T*, const i64*, i64*, i64*);      \
    void __wrap_##p##gbtrf_(const i64* m, const i64* n, const i64* kl, const i64* ku, T* ab, const i64* ldab, \
                            i64* ipiv, i64* info)                                                             \
    {                                                                                                         \
        factoring = true;                                                                                     \
        __real_##p##gbtrf_(m, n, kl, ku, ab, ldab, ipiv, info);                                               \
        factoring = false;                                                                                    \
    }
SCALING_AND_FACTORIZATION(s, float)
SCALING_AND_FACTORIZATION(d, double)
SCALING_AND_FACTORIZATION(c, vok_complex8)
SCALING_AND_FACTORIZATION(z, vok_complex16)
}

}  // namespace vok::core
