/* Sums and products of sparse matrices. Handles, names and statuses are those of <vok/sparse.h>. */
#ifndef VOK_SPARSE_ARITHMETIC_H
#define VOK_SPARSE_ARITHMETIC_H

#include <vok/sparse.h>

// After the header above, which has a pair of its own.
#include <vok/rows/macros_begin.h>

#ifdef __cplusplus
extern "C" {
#endif

#define HANDLE VOK_SPARSE_PLAIN(handle)
#define ROUTINE(letters, result, name, ...) result VOK_SPARSE_##letters(name)(VOK_LIST(VALUES, __VA_ARGS__));
#include <vok/rows/sparse_arithmetic_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
