// The BLAS behind the core and its LAPACK multiply the column below a pivot by the pivot's reciprocal. That of a
// denormal number can be infinite, and makes NaNs of zeros. The linker leads the factorizations and the scaling of
// vectors here; where the reciprocal overflows or loses digits, the column is divided.
#include <vok/types.h>

#include <cmath>
#include <utility>

#include "common/scalar.hpp"

namespace vok::core {
namespace {

// These factorizations scale nothing but those columns.
constinit thread_local bool factoring = false;

class Factorization {
public:
    ~Factorization() { mark_ = outer_; }

private:
    bool& mark_ = factoring;  // to look a thread's variable up takes time
    const bool outer_ = std::exchange(mark_, true);
};

// Scales x, or divides it by the pivot, which stands before it. Apart from the rest, which small factorizations notice.
template <class T, class Scale> [[gnu::noinline]] int divide_or(const Scale& scale, i64 n, T* x)
{
    if (!factoring) return scale();
    for (i64 i = 0; i < n; ++i) x[i] /= x[-1];
    return 0;
}

}  // namespace

// CMakeLists.txt names the same functions to the linker.
extern "C" {

#define FACTORIZATIONS(p, T)                                                                                  \
    i64 __real_##p##getf2_k(void*, i64*, i64*, T*, T*, i64);                                                  \
    i64 __wrap_##p##getf2_k(void* matrix, i64* rows, i64* columns, T* a, T* b, i64 position)                  \
    {                                                                                                         \
        const Factorization factorization;                                                                    \
        return __real_##p##getf2_k(matrix, rows, columns, a, b, position);                                    \
    }                                                                                                         \
    void __real_##p##gbtrf_(const i64*, const i64*, const i64*, const i64*, T*, const i64*, i64*, i64*);      \
    void __wrap_##p##gbtrf_(const i64* m, const i64* n, const i64* kl, const i64* ku, T* ab, const i64* ldab, \
                            i64* ipiv, i64* info)                                                             \
    {                                                                                                         \
        const Factorization factorization;                                                                    \
        __real_##p##gbtrf_(m, n, kl, ku, ab, ldab, ipiv, info);                                               \
    }
FACTORIZATIONS(s, float)
FACTORIZATIONS(d, double)
FACTORIZATIONS(c, vok_complex8)
FACTORIZATIONS(z, vok_complex16)

#ifdef __x86_64__
// A complex factor comes as two numbers, which the last argument tells.
#    define SCALING(name, T, ...)                                                                                 \
        int __real_##name(i64, i64, i64, Real<T>, __VA_OPT__(Real<T>, ) T*, i64, T*, i64, T*, i64);               \
        int __wrap_##name(i64 n, i64, i64, Real<T> re, __VA_OPT__(Real<T> im, ) T* x, i64 incx, T*, i64, T*, i64) \
        {                                                                                                         \
            const auto scale = [=] {                                                                              \
                return __real_##name(n, 0, 0, re, __VA_OPT__(im, ) x, incx, nullptr, 0, nullptr, 0);              \
            };                                                                                                    \
            return std::isnormal(magnitude(T{re __VA_OPT__(, im)})) ? scale() : divide_or(scale, n, x);           \
        }
#    define PROCESSOR(name)                            \
        SCALING(sscal_k_##name, float)                 \
        SCALING(dscal_k_##name, double)                \
        SCALING(cscal_k_##name, vok_complex8, complex) \
        SCALING(zscal_k_##name, vok_complex16, complex)
PROCESSOR(HASWELL)
PROCESSOR(ZEN)
PROCESSOR(SKYLAKEX)
PROCESSOR(COOPERLAKE)
#endif
}

}  // namespace vok::core
