// Factorizations of matrices in the compact format.
#include <vok/lapack.h>

#include "core/lapack/factor_compact.hpp"
#include "layer/lapack/work_size.hpp"

namespace vok::lapack {
namespace {

using core::CompactMatrix, core::GroupEntry;

// Calls body(matrix of packs, first matrix, number of matrices) for each group.
template <class T, class Body>
void for_groups(i32 layout, i64 m, i64 n, Real<T>* a, i64 lda, i32 format, i64 nm, const Body& body)
{
    core::with_group_size<T>(format, [&](auto lanes) {
        auto* group = reinterpret_cast<GroupEntry<T, lanes>*>(a);
        for (i64 first = 0; first < nm; first += lanes, group += lda * (layout == VOK_COMPACT_ROW_MAJOR ? m : n))
            body(core::matrix(layout, group, lda), first, std::min<i64>(lanes, nm - first));
    });
}

// The kernels need no workspace; a query asks for the least that there is.
template <class R> bool answers_query(R* work, i64 lwork)
{
    if (lwork == -1) work[0] = 1;
    return lwork == -1;
}

template <class T>
void geqrf_compact(i32 layout, i64 m, i64 n, Real<T>* a, i64 lda, Real<T>* tau, Real<T>* work, i64 lwork, i64* info,
                   i32 format, i64 nm)
{
    *info = 0;
    if (answers_query(work, lwork)) return;
    for_groups<T>(layout, m, n, a, lda, format, nm,
                  [&]<i64 lanes>(const CompactMatrix<T, lanes>& group, i64 first, i64) {
                      core::compact_geqrf(
                          group, m, n, reinterpret_cast<GroupEntry<T, lanes>*>(tau) + first / lanes * std::min(m, n));
                  });
}

template <class T> void getrfnp_compact(i32 layout, i64 m, i64 n, Real<T>* a, i64 lda, i64* info, i32 format, i64 nm)
{
    *info = 0;
    for_groups<T>(layout, m, n, a, lda, format, nm,
                  [&](const auto& group, i64, i64 matrices) { core::compact_getrfnp(group, m, n, matrices, info); });
}

template <class T>
void getrinp_compact(i32 layout, i64 n, Real<T>* a, i64 lda, Real<T>* work, i64 lwork, i64* info, i32 format, i64 nm)
{
    *info = 0;
    if (answers_query(work, lwork)) return;
    for_groups<T>(layout, n, n, a, lda, format, nm,
                  [&](const auto& group, i64, i64 matrices) { core::compact_getrinp(group, n, matrices, info); });
}

// U is the transposed factor of the conjugate matrix, which is what the upper triangle looks like when it
// is read as a lower one.
template <class T> void potrf_compact(i32 layout, i32 uplo, i64 n, Real<T>* a, i64 lda, i64* info, i32 format, i64 nm)
{
    *info = 0;
    for_groups<T>(layout, n, n, a, lda, format, nm, [&](const auto& group, i64, i64 matrices) {
        core::compact_potrf(uplo == VOK_COMPACT_UPPER ? group.with(VOK_COMPACT_TRANSPOSE) : group, n, matrices, info);
    });
}

}  // namespace
}  // namespace vok::lapack

extern "C" {

#define VOK_FILE <vok/rows/lapack_compact.inc>
#define VOK_NAME(p, name) vok_lapack_##p##name
#define ROUTINE(name, ...) \
    void P(name)(VOK_LIST(VALUES, __VA_ARGS__)) { vok::lapack::name<T>(VOK_LIST(NAMES, __VA_ARGS__)); }
#include <vok/rows/each_sdcz.h>

}  // extern "C"
