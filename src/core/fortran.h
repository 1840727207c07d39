// The core's own way into the Fortran routines behind its kernels: their names, and the lengths of
// option letters that follow their arguments.
#pragma once

#include <vok/rows/signature.h>

#define VOK_FORTRAN(p, name) p##name##_

#define VOK_LENGTH_TYPES_letter(x) , size_t
#define VOK_LENGTH_TYPES_size(x)
#define VOK_LENGTH_TYPES_value(type, x)
#define VOK_LENGTH_TYPES_in(type, x)
#define VOK_LENGTH_TYPES_out(type, x)

#define VOK_LENGTHS_letter(x) , 1
#define VOK_LENGTHS_size(x)
#define VOK_LENGTHS_value(type, x)
#define VOK_LENGTHS_in(type, x)
#define VOK_LENGTHS_out(type, x)

// Declares the Fortran routine of a row, and calls it with the row's parameters.
#define VOK_FORTRAN_ROUTINE(letters, result, name, ...)                                    \
    result VOK_##letters(VOK_FORTRAN, name)(VOK_LIST(REFERENCES, __VA_ARGS__)              \
                                                VOK_JOIN(VOK_LENGTH_TYPES_, __VA_ARGS__));
#define VOK_FORTRAN_CALL(letters, name, ...) \
    VOK_##letters(VOK_FORTRAN, name)(VOK_LIST(NAMES, __VA_ARGS__) VOK_JOIN(VOK_LENGTHS_, __VA_ARGS__))
