// The BLAS kernels by their C names: one definition for each row of the lists.
#include <vok/core_blas.h>

#include "core/blas/own.hpp"
#include "core/fortran.h"

extern "C" {

// Pastes the letter and the name into one symbol: p = s and name = amax give vok_blas_xsamax. The
// second definition below gives vok_blas_lp64_samax, so both sets can be linked together.
#define VOK_NAME(p, name) vok_blas_x##p##name
// One row yields both the declaration of the Fortran routine and the C function that forwards to
// it.
#define ROUTINE(letters, result, name, ...)                                 \
    VOK_FORTRAN_ROUTINE(letters, result, name, __VA_ARGS__)                 \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__)) \
    {                                                                       \
        return VOK_FORTRAN_CALL(letters, name, __VA_ARGS__);                \
    }
// The value leaves through a leading pointer instead of the return value. It is written without a
// test, so callers must pass a valid one.
#define COMPLEX_RESULT(letters, type, name, ...)                                         \
    VOK_FORTRAN_ROUTINE(letters, type, name, __VA_ARGS__)                                \
    void VOK_##letters(VOK_NAME, name)(type * result, VOK_LIST(REFERENCES, __VA_ARGS__)) \
    {                                                                                    \
        *result = VOK_FORTRAN_CALL(letters, name, __VA_ARGS__);                          \
    }
// Nothing of Fortran is declared here: the row's name must be that of a function in
// vok::core::own.
#define OWN(letters, result, name, ...)                                     \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__)) \
    {                                                                       \
        return vok::core::own::name(VOK_LIST(CONTENTS, __VA_ARGS__));       \
    }
#include <vok/rows/blas_rows.h>

// Callers with 32-bit integers get the same kernels.
#define VOK_NAME(p, name) vok_blas_lp64_##p##name
// Only the parameters are narrow; the call goes straight to the C++ function in vok::core.
#define ROUTINE(letters, result, name, ...)                                        \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(NARROW_REFERENCES, __VA_ARGS__)) \
    {                                                                              \
        return vok::core::name(VOK_LIST(CONTENTS, __VA_ARGS__));                   \
    }
// These rows are therefore looked up in vok::core as well, not in its namespace own.
#define OWN ROUTINE
#include <vok/rows/blas_narrow_rows.h>

}  // extern "C"
