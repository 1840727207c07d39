// LAPACK reduces pairs of matrices in blocks from an order of 33 on, but looks only above 128 whether the workspace is
// long enough for that. The linker leads all calls here, and short workspaces go without blocks.
#include <vok/types.h>

#include <complex>
#include <cstddef>

namespace vok::core {

// CMakeLists.txt names the same functions to the linker.
extern "C" {

// A workspace query must pass through unchanged, so only a positive lwork is looked at. The order
// is ihi - ilo + 1: with ilo = 1, ihi = 128 gives 127 and is checked here, while ihi = 129 gives
// 128 and goes straight on to LAPACK's own check. The query with -1 writes the wanted length to a
// local variable and leaves the matrices alone, so they are still whole for gghrd, which takes no
// workspace. A nonzero info from the query is already the answer to bad arguments. Callers expect
// the wanted length in work[0], and lwork > 0 means there is room for it.
#define REDUCTION(p, T)                                                                                                \
    void p##gghrd_(const char* compq, const char* compz, const i64* n, const i64* ilo, const i64* ihi, T* a,           \
                   const i64* lda, T* b, const i64* ldb, T* q, const i64* ldq, T* z, const i64* ldz, i64* info,        \
                   size_t length, size_t length2);                                                                     \
    void __real_##p##gghd3_(const char* compq, const char* compz, const i64* n, const i64* ilo, const i64* ihi, T* a,  \
                            const i64* lda, T* b, const i64* ldb, T* q, const i64* ldq, T* z, const i64* ldz, T* work, \
                            const i64* lwork, i64* info, size_t length, size_t length2);                               \
    void __wrap_##p##gghd3_(const char* compq, const char* compz, const i64* n, const i64* ilo, const i64* ihi, T* a,  \
                            const i64* lda, T* b, const i64* ldb, T* q, const i64* ldq, T* z, const i64* ldz, T* work, \
                            const i64* lwork, i64* info, size_t length, size_t length2)                                \
    {                                                                                                                  \
        if (*lwork > 0 && *ihi - *ilo < 128) {                                                                         \
            T wanted = 0;                                                                                              \
            const i64 query = -1;                                                                                      \
            __real_##p##gghd3_(compq, compz, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, &wanted, &query, info,       \
                               length, length2);                                                                       \
            if (*info != 0) return;                                                                                    \
            if (*lwork < i64(std::real(wanted))) {                                                                     \
                p##gghrd_(compq, compz, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, info, length, length2);           \
                *work = wanted;                                                                                        \
                return;                                                                                                \
            }                                                                                                          \
        }                                                                                                              \
        __real_##p##gghd3_(compq, compz, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, work, lwork, info, length,       \
                           length2);                                                                                   \
    }
// The letter is pasted into the names, so s yields __wrap_sgghd3_, which calls __real_sgghd3_ or
// sgghrd_. T has to be the element type of that letter's routines, as nothing else ties the two
// together. One body serves all four, since std::real takes real and complex numbers alike, and
// the length comes back in the real part. The lines need no semicolon because each expansion ends
// with a function body.
REDUCTION(s, float)
REDUCTION(d, double)
REDUCTION(c, vok_complex8)
REDUCTION(z, vok_complex16)
}

}  // namespace vok::core
