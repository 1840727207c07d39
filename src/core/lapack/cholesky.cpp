// LAPACK's Cholesky factorizations take a NaN for a positive pivot. The linker leads all calls of them here, those from
// inside LAPACK too, and info names the first such pivot.
#include <vok/types.h>

#include <cmath>
#include <cstddef>

#include "common/letters.hpp"
#include "common/scalar.hpp"

namespace vok::core {
namespace {

// The diagonal's elements are first[place(j)]. A negative info tells of a wrong argument.
template <class T, class Place> void refuse_nan(i64 n, i64* info, const T* first, const Place& place)
{
    const i64 accepted = *info == 0 ? n : *info - 1;
    for (i64 j = 0; j < accepted; ++j)
        if (std::isnan(std::real(first[place(j)]))) {
            *info = j + 1;
            return;
        }
}

}  // namespace

// CMakeLists.txt names the same functions to the linker.
extern "C" {

#define FACTORIZATION(name, parameters, arguments, first, place)   \
    void __real_##name parameters;                                 \
    void __wrap_##name parameters                                  \
    {                                                              \
        __real_##name arguments;                                   \
        refuse_nan(*n, info, first, [&](i64 j) { return place; }); \
    }
#define FACTORIZATIONS(p, T)                                                                                         \
    FACTORIZATION(p##potrf_, (const char* uplo, const i64* n, T* a, const i64* lda, i64* info, size_t length),       \
                  (uplo, n, a, lda, info, length), a, (*lda + 1) * j)                                                \
    FACTORIZATION(p##potf2_, (const char* uplo, const i64* n, T* a, const i64* lda, i64* info, size_t length),       \
                  (uplo, n, a, lda, info, length), a, (*lda + 1) * j)                                                \
    FACTORIZATION(p##pptrf_, (const char* uplo, const i64* n, T* ap, i64* info, size_t length),                      \
                  (uplo, n, ap, info, length), ap, (blas::is(*uplo, 'U') ? j + 3 : 2 * *n - j + 1) * j / 2)          \
    FACTORIZATION(p##pbtrf_,                                                                                         \
                  (const char* uplo, const i64* n, const i64* kd, T* ab, const i64* ldab, i64* info, size_t length), \
                  (uplo, n, kd, ab, ldab, info, length), ab, (blas::is(*uplo, 'U') ? *kd : 0) + j * *ldab)           \
    FACTORIZATION(p##pttrf_, (const i64* n, Real<T>* d, T* e, i64* info), (n, d, e, info), d, j)
FACTORIZATIONS(s, float)
FACTORIZATIONS(d, double)
FACTORIZATIONS(c, vok_complex8)
FACTORIZATIONS(z, vok_complex16)
}

}  // namespace vok::core
