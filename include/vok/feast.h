/* FEAST: all eigenvalues of a real symmetric matrix or symmetric-definite pencil in an interval [emin, emax].
 *
 * A block of m0 vectors is filtered again and again by a function of the matrix that is near 1 in the interval and
 * near 0 outside. m0 should be half again the number of eigenvalues in the interval, and is at most the order n.
 *
 * e and res have room for m0 values, x for m0 vectors. The first *m of them are the result, in ascending order; the
 * vectors are orthonormal in the product of B. A residual is |A x - e B x| / (|B x| max(|emin|, |emax|)), for a pencil
 * after a scaling that brings the diagonal of B near 1: its unknowns may have any units. *epsout is the largest one and
 * *loop the number of filterings. Rounding makes zeros, as those of a body without supports, a little negative: for
 * them, emin must lie a little below 0. All arguments go by reference, all memory is the caller's. */
#ifndef VOK_FEAST_H
#define VOK_FEAST_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

/* Places in fpm, with the defaults of vok_feast_feastinit. The others are ignored, or the routines' own. */
enum {
    VOK_FEAST_POINTS = 1,        /* on the upper half of the contour, 8; each keeps a complex factorization */
    VOK_FEAST_DIGITS = 2,        /* t: residuals must fall below 10^-t, or to what rounding leaves of them, 12 */
    VOK_FEAST_LOOPS = 3,         /* the most filterings after the first, 20 */
    VOK_FEAST_SINGLE_DIGITS = 6, /* t in single precision, 5 */
    VOK_FEAST_FIRST_COLUMN = 23, /* written: where the block of a request begins, from 1, */
    VOK_FEAST_COLUMNS = 24,      /* and how many vectors it has */
    VOK_FEAST_ABSOLUTE = 30,     /* not 0: residuals aren't divided by max(|emin|, |emax|), 0 */
    VOK_FEAST_PARAMETERS = 128
};

/* What info tells. */
enum {
    VOK_FEAST_SUCCESS = 0,
    VOK_FEAST_NO_EIGENVALUE = 1,
    VOK_FEAST_NOT_CONVERGED = 2,
    VOK_FEAST_TOO_FEW_VECTORS = 3, /* call again with a larger m0 */
    VOK_FEAST_NO_MEMORY = -1,
    VOK_FEAST_SOLVER_FAILED = -2,
    VOK_FEAST_NOT_DEFINITE = -3, /* B isn't, or a matrix holds what is no number */
    VOK_FEAST_WRONG_ARGUMENT = -4
};

/* What ijob asks of the caller of srci_pfilter. */
enum {
    VOK_FEAST_START = -1, /* the caller's first value */
    VOK_FEAST_DONE = 0,
    VOK_FEAST_MULTIPLY_A = 30,       /* work := A x */
    VOK_FEAST_MULTIPLY_B = 40,       /* work := B x */
    VOK_FEAST_APPLY_FILTER = -100,   /* x := the filter of B^-1 A times work, which stays as it is */
    VOK_FEAST_EVALUATE_FILTER = -101 /* filter[i] := the filter's value at e[i], for all m0 */
};

#ifdef __cplusplus
extern "C" {
#endif

/* Fills the VOK_FEAST_PARAMETERS entries of fpm with the defaults. */
void vok_feast_feastinit(int64_t* fpm);

#define VOK_NAME(p, name) vok_feast_##p##feast_##name
#define ROUTINE(letters, result, name, ...) result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__));
#define VOK_FILE <vok/rows/feast.inc>
#include <vok/rows/each_sd.h>
#undef VOK_FILE
#undef ROUTINE
#undef VOK_NAME

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
