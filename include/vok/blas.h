/* The threaded BLAS, callable from C and C++. Every argument goes by reference, integers have 64
 * bits, matrices are stored by columns, and letters and arguments mean what they do in the standard BLAS. A name
 * that ends in _direct does the same on the calling thread alone. All memory is the caller's. */
#ifndef VOK_BLAS_H
#define VOK_BLAS_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define VOK_NAME(p, name) vok_blas_##p##name
#define ROUTINE(letters, result, name, ...) \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__));
#define COMPLEX_RESULT(letters, type, name, ...) \
    void VOK_##letters(VOK_NAME, name)(type* result, VOK_LIST(REFERENCES, __VA_ARGS__));
#define DIRECT(letters, result, name, ...)      \
    ROUTINE(letters, result, name, __VA_ARGS__) \
    ROUTINE(letters, result, name##_direct, __VA_ARGS__)
#define OWN ROUTINE
#define LAYER ROUTINE
#include <vok/rows/blas_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
