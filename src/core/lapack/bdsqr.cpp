// LAPACK's search for the singular values of a bidiagonal matrix may never end when an entry isn't finite. The linker
// leads all calls of it here, those from inside LAPACK too.
#include <vok/types.h>

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <limits>

namespace vok::core {
namespace {

// Reports that no value was found, as the search itself would.
template <class R> bool refuse(i64 n, R* d, const R* e, i64* info)
{
    const auto finite = [](R x) { return std::isfinite(x); };
    if (n < 1 || (std::all_of(d, d + n, finite) && std::all_of(e, e + n - 1, finite))) return false;
    std::fill_n(d, n, std::numeric_limits<R>::quiet_NaN());
    *info = n;
    return true;
}

}  // namespace

#define PARAMETERS(T, R)                                                                                \
    const char *uplo, const i64 *n, const i64 *ncvt, const i64 *nru, const i64 *ncc, R *d, R *e, T *vt, \
        const i64 *ldvt, T *u, const i64 *ldu, T *c, const i64 *ldc, R *work, i64 *info, size_t length
#define SEARCH(name, T, R)                                                                          \
    void __real_##name(PARAMETERS(T, R));                                                           \
    void __wrap_##name(PARAMETERS(T, R))                                                            \
    {                                                                                               \
        if (refuse(*n, d, e, info)) return;                                                         \
        __real_##name(uplo, n, ncvt, nru, ncc, d, e, vt, ldvt, u, ldu, c, ldc, work, info, length); \
    }
extern "C" {
SEARCH(sbdsqr_, float, float)
SEARCH(dbdsqr_, double, double)
SEARCH(cbdsqr_, vok_complex8, float)
SEARCH(zbdsqr_, vok_complex16, double)
}

}  // namespace vok::core
