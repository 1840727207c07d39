/* The smallest or largest eigenvalues of real symmetric sparse matrices and pencils, and singular values.
 *
 *   int32_t pm[VOK_EV_PARAMETERS] = {0}, found;
 *   pm[VOK_EV_VECTORS] = 1;
 *   vok_sparse_d_ev_i4("S", pm, a, descr, 10, &found, values, vectors, residuals);
 *
 * Matrices are CSR handles, or BSR handles whose blocks lie by rows if they count from 0 and else by columns. They are
 * only read, so that other threads may use them meanwhile. Values come in ascending order, a multiple one as often as
 * it occurs. Equal calls start from equal random numbers.
 * For matrices in single precision, a copy in double precision gives the smallest values, which would drown in rounding
 * errors; also the largest where they are small beside the others.
 *
 * Left to themselves, the routines find the smallest values next to a shift s that they place just below them: the
 * direct solver (solver.h) factors A - s B, and a few steps of Krylov-Schur with that inverse do what products with A
 * reach late or never, as for the first frequencies of a frame. The smallest singular values come from a factor of
 * A^T A in the same way, or from the R of a sparse QR factorization where squares would drown them. Products with A
 * come first for the largest values, and where a factor would take as long. They come last where it wouldn't fit into
 * memory, and for a B that isn't definite. Dense LAPACK finds a large part of all eigenvalues. For the smallest ones, B
 * may have rows of zeros, as nodes without mass have. Wanted values far outside the rest don't hide the others, but
 * take another factor. Where they are some twelve decades larger than others, or than the gaps between these, the
 * others may be lost beside them: then the outcome tells so.
 *
 * Two methods can be asked for.
 *
 * Krylov-Schur needs only products with A and, for a pencil, one factorization of B. It always returns k0 values,
 * and success even if they didn't converge: look at pm[VOK_EV_OUTCOME]. Vectors are written only if
 * pm[VOK_EV_VECTORS] asks for them; they have the length 1 and are orthogonal, for a pencil in the product of B.
 * res is in the order found: that of e for "S", the reverse for "L". It holds |A x - e x| / |e|, estimated in the
 * Euclidean norm or computed in the maximum norm. One that is nothing but rounding always passes, also where e is
 * smaller still, as in a singular matrix. The unknowns of a pencil may have any units: its residuals are those after a
 * scaling that brings the diagonal of B near 1.
 *
 * FEAST (feast.h) filters a block of vectors, which pays for a large part of the spectrum. It first finds an interval
 * with the wanted values. It writes vectors unless their pointer is null, orthonormal ones, for a pencil in the product
 * of B; res is in the order of e. A is general or symmetric, and read through one triangle, but for singular values. If
 * it doesn't converge the status is VOK_SPARSE_INTERNAL_ERROR and no result is written.
 *
 * Other statuses: VOK_SPARSE_INVALID_VALUE for a wrong letter, k0 outside 1 .. order, a basis smaller than k0, and
 * matrices that aren't square or of one order, or that have only the triangle that isn't read.
 * VOK_SPARSE_NOT_SUPPORTED for another format or value type, a unit diagonal, a B that is singular or can't be
 * factored, and a pencil whose matrices differ in format, base, type or triangle. */
#ifndef VOK_SPARSE_EIGEN_H
#define VOK_SPARSE_EIGEN_H

#include <vok/sparse.h>
#include <vok/rows/macros_begin.h>

/* Places in pm. Zeros ask for the defaults. */
enum {
    /* t: residuals must fall below 10^(1 - t), with FEAST below 10^-t, or to what rounding leaves of them. Default: 10,
     * in single precision 5. */
    VOK_EV_DIGITS = 1,
    /* One of the methods below. */
    VOK_EV_METHOD = 2,
    /* Vectors in the Krylov basis. Default: max(2 k0, 18) + 10, from k0 = 200 on 1.6 k0. The automatic method uses no
     * fewer, and others at least k0 + 3. */
    VOK_EV_BASIS = 3,
    /* The most restarts, or loops of FEAST. A 0 is replaced by 10000 or 60. */
    VOK_EV_LIMIT = 4,
    /* Terms of FEAST's polynomial filter for singular values. Default: 1024. */
    VOK_EV_FILTER_TERMS = 5,
    /* Not 0: Krylov-Schur writes vectors. 1 also has it compute the residuals before it believes its estimates. */
    VOK_EV_VECTORS = 6,
    /* Not 0: absolute residuals, with Krylov-Schur and for singular values. */
    VOK_EV_ABSOLUTE = 7,
    /* 1: Krylov-Schur computes the residuals even without vectors. */
    VOK_EV_TRUE_RESIDUALS = 8,
    /* Written by Krylov-Schur: one of the outcomes below. */
    VOK_EV_OUTCOME = 9,
    VOK_EV_PARAMETERS = 10
};

enum {
    /* FEAST for the largest values from 1000 of them and 0.5 % of all on; else as told above, and reported like
     * Krylov-Schur. */
    VOK_EV_AUTOMATIC = 0,
    VOK_EV_KRYLOV = 1,
    VOK_EV_BY_END = 2, /* Krylov-Schur for the smallest values, FEAST for the largest */
    VOK_EV_FEAST = 3   /* and any other number */
};

enum {
    VOK_EV_CONVERGED = 0,
    VOK_EV_LIMIT_REACHED = -1, /* before k0 values converged, or before it was sure that no copy of one is missing */
    VOK_EV_RESIDUALS_TOO_LARGE = -2, /* at the limit the estimates were small enough, but not the true residuals */
    VOK_EV_STAGNATED = -4            /* the true residuals are too large and don't change any more */
};

#ifdef __cplusplus
extern "C" {
#endif

#define HANDLE VOK_SPARSE_PLAIN(handle)
#define ROUTINE(letters, result, name, ...) result VOK_SPARSE_##letters(name)(VOK_LIST(VALUES, __VA_ARGS__));
#define VOK_INDEX_FILE <vok/rows/each_sd.h>
#define VOK_FILE <vok/rows/sparse_eigen.inc>
#include <vok/rows/each_index.h>
#undef VOK_FILE
#undef VOK_INDEX_FILE
#undef ROUTINE
#undef HANDLE

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
