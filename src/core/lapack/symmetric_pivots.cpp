// Where an entry isn't a number, LAPACK's factorizations of symmetric and Hermitian matrices find no pivot, take the
// last one again and write in front of their arrays; and they multiply by a pivot's reciprocal, which overflows for a
// denormal one. The linker leads all calls of them here, those from inside LAPACK too.
#include "core/lapack/symmetric_pivots.hpp"

#include <cstddef>

#include "common/letters.hpp"

namespace vok::core {
namespace {

// False for arguments that LAPACK has to answer.
bool accepts(char uplo, i64 n, i64 ld) { return n > 0 && ld >= n && (blas::is(uplo, 'U') || blas::is(uplo, 'L')); }

// ld is 0 for a packed matrix.
template <class T, bool hermitian>
SymmetricPivots<T, hermitian> pivots_of(char uplo, i64 n, const T* a, i64 ld, const i64* ipiv)
{
    return {{blas::is(uplo, 'U'), n, n, const_cast<T*>(a), ld}, const_cast<i64*>(ipiv)};
}

template <class T, bool hermitian>
void factor_panel(char uplo, i64 n, i64 nb, i64* kb, T* a, i64 lda, i64* ipiv, T* w, i64 ldw, i64* info)
{
    auto pivots = pivots_of<T, hermitian>(uplo, n, a, lda, ipiv);
    if (nb < n) {
        *info = pivots.factor_panel(nb, {blas::is(uplo, 'U'), n, nb, w, ldw}, kb);
    } else {
        *info = pivots.factor();
        *kb = n;
    }
}

}  // namespace

// CMakeLists.txt names the same functions to the linker.
extern "C" {

#define REPLACE(name, parameters, arguments, accepted, call) \
    void __real_##name##_ parameters;                        \
    void __wrap_##name##_ parameters { accepted ? call : __real_##name##_ arguments; }

// By the first letters of the routines for whole and for packed matrices, and the name of the panel.
#define FACTORIZATION(whole, packed, panel, T, hermitian)                                                            \
    REPLACE(whole##tf2, (const char* uplo, const i64* n, T* a, const i64* lda, i64* ipiv, i64* info, size_t length), \
            (uplo, n, a, lda, ipiv, info, length), accepts(*uplo, *n, *lda),                                         \
            void(*info = pivots_of<T, hermitian>(*uplo, *n, a, *lda, ipiv).factor()))                                \
    REPLACE(packed##trf, (const char* uplo, const i64* n, T* ap, i64* ipiv, i64* info, size_t length),               \
            (uplo, n, ap, ipiv, info, length), accepts(*uplo, *n, *n),                                               \
            void(*info = pivots_of<T, hermitian>(*uplo, *n, ap, 0, ipiv).factor()))                                  \
    REPLACE(panel,                                                                                                   \
            (const char* uplo, const i64* n, const i64* nb, i64* kb, T* a, const i64* lda, i64* ipiv, T* w,          \
             const i64* ldw, i64* info, size_t length),                                                              \
            (uplo, n, nb, kb, a, lda, ipiv, w, ldw, info, length), accepts(*uplo, *n, *lda),                         \
            (factor_panel<T, hermitian>(*uplo, *n, *nb, kb, a, *lda, ipiv, w, *ldw, info)))                          \
    REPLACE(whole##trs,                                                                                              \
            (const char* uplo, const i64* n, const i64* nrhs, const T* a, const i64* lda, const i64* ipiv, T* b,     \
             const i64* ldb, i64* info, size_t length),                                                              \
            (uplo, n, nrhs, a, lda, ipiv, b, ldb, info, length),                                                     \
            accepts(*uplo, *n, *lda) && *nrhs > 0 && *ldb >= *n && (*info = 0, true),                                \
            (pivots_of<T, hermitian>(*uplo, *n, a, *lda, ipiv).solve(*nrhs, b, *ldb)))                               \
    REPLACE(packed##trs,                                                                                             \
            (const char* uplo, const i64* n, const i64* nrhs, const T* ap, const i64* ipiv, T* b, const i64* ldb,    \
             i64* info, size_t length),                                                                              \
            (uplo, n, nrhs, ap, ipiv, b, ldb, info, length),                                                         \
            accepts(*uplo, *n, *n) && *nrhs > 0 && *ldb >= *n && (*info = 0, true),                                  \
            (pivots_of<T, hermitian>(*uplo, *n, ap, 0, ipiv).solve(*nrhs, b, *ldb)))
FACTORIZATION(ssy, ssp, slasyf, float, false)
FACTORIZATION(dsy, dsp, dlasyf, double, false)
FACTORIZATION(csy, csp, clasyf, vok_complex8, false)
FACTORIZATION(zsy, zsp, zlasyf, vok_complex16, false)
FACTORIZATION(che, chp, clahef, vok_complex8, true)
FACTORIZATION(zhe, zhp, zlahef, vok_complex16, true)
}

}  // namespace vok::core
