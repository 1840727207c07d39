// The LAPACK kernels by their C names: one definition for each row of the lists.
#include <vok/core_lapack.h>
#include <vok/core_service.h>

#include "core/fortran.h"

extern "C" {

#define VOK_NAME(p, name) vok_lapack_x##p##name
#define CORE_ROW(letters, result, name, overload, ...)                      \
    VOK_FORTRAN_ROUTINE(letters, result, name, __VA_ARGS__)                 \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__)) \
    {                                                                       \
        return VOK_FORTRAN_CALL(letters, name, __VA_ARGS__);                \
    }
#include <vok/rows/lapack_rows.h>

// Wrong arguments reach the same report as those of the layer.

void xerbla_(const char* routine, const int64_t* position, size_t length)
{
    vok_serv_xerbla(routine, position, int32_t(length));
}

}  // extern "C"
