// The LAPACK kernels by their C names: one definition for each row of the lists.
#include <vok/core_lapack.h>
#include <vok/core_service.h>

#include <algorithm>

#include "common/scalar.hpp"
#include "core/fortran.h"

namespace {

// Asked for the workspace's length, LAPACK answers 0 or 1 where there is nothing to do, but then it may demand as much
// as the matrix has rows or columns.
template <class T> struct QueryEnd {
    const int64_t *lwork, *m, *n, *info;
    T* work;

    ~QueryEnd()
    {
        if (*lwork == -1 && *info == 0 && std::real(*work) <= 1) *work = T(std::max<int64_t>({1, *m, *n}));
    }
};

// Clang 16 doesn't find this out itself.
template <class T> QueryEnd(const int64_t*, const int64_t*, const int64_t*, const int64_t*, T*) -> QueryEnd<T>;

// These stand in for arguments that a row doesn't have.
constexpr int64_t none = 0;
constexpr const int64_t *lwork = &none, *m = &none, *n = &none, *info = &none;
constexpr double* work = nullptr;

}  // namespace

extern "C" {

#define VOK_NAME(p, name) vok_lapack_x##p##name
#define CORE_ROW(letters, result, name, overload, ...)                      \
    VOK_FORTRAN_ROUTINE(letters, result, name, __VA_ARGS__)                 \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__)) \
    {                                                                       \
        const QueryEnd end{lwork, m, n, info, work};                        \
        return VOK_FORTRAN_CALL(letters, name, __VA_ARGS__);                \
    }
#include <vok/rows/lapack_rows.h>

// Wrong arguments reach the same report as those of the layer.

void xerbla_(const char* routine, const int64_t* position, size_t length)
{
    vok_serv_xerbla(routine, position, int32_t(length));
}

}  // extern "C"
