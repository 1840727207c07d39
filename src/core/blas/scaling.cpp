// Vectors times a factor that is 0, denormal, infinite or not a number. Versions of the BLAS behind the core read past
// some of them or make zeros of NaNs. And LAPACK's band factorizations multiply the column below a pivot by the pivot's
// reciprocal, which loses digits or becomes infinite there. The linker leads these calls here.
#include <vok/types.h>

#include <cmath>

#include "common/scalar.hpp"

namespace vok::core {
namespace {

// Band factorizations scale nothing but the columns below their pivots.
constinit thread_local bool factoring = false;

template <class Factor, class T>
void scale(void (*kernel)(const i64*, const Factor*, T*, const i64*), i64 n, Factor factor, T* x, i64 incx)
{
    if (std::isnormal(magnitude(factor)) || incx < 1) return kernel(&n, &factor, x, &incx);
    const bool divides = factoring;
    for (i64 i = 0; i < n; ++i) {
        T& element = x[i * incx];
        if (divides)
            element /= x[-1];  // the pivot
        else if (factor == Factor(0))
            element = 0;
        else
            element *= factor;
    }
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
