/* The direct solver for sparse systems A x = b.
 *
 *   void* pt[64] = {0};
 *   int32_t iparm[64] = {0}, one = 1, silent = 0, type = VOK_PDS_REAL_GENERAL, error;
 *   int32_t phase = 13;  // analyse, factor and solve
 *   vok_pds_lp64_vavoviv(pt, &one, &one, &type, &phase, &n, a, ia, ja, NULL, &one, iparm, &silent, b, x, &error);
 *   phase = VOK_PDS_RELEASE;
 *   vok_pds_lp64_vavoviv(pt, &one, &one, &type, &phase, &n, a, ia, ja, NULL, &one, iparm, &silent, b, x, &error);
 *
 * vok_pds_vavoviv takes 64-bit integers, vok_pds_lp64_vavoviv 32-bit ones.
 *
 *   pt            64 words that start as zeros. They hold one analysis and up to maxfct factors of its pattern; mnum,
 *                 from 1 to maxfct, says which of them a call means. Calls on different pt may run at the same time.
 *   mtype         one of the types below.
 *   n, a, ia, ja  the matrix in compressed rows; it is only read. ia and ja count from 1, unless VOK_PDS_ZERO_BASED
 *                 is 1. Columns come in any order, repeated entries are summed, diagonal entries may be missing. A
 *                 factorization takes the pattern that was analysed, or part of it.
 *   perm          marked or changed rows, see below.
 *   nrhs, b, x    right-hand sides and solutions: two different arrays of nrhs columns.
 *   msglvl        0 is silent, 1 prints times, and why a call or a matrix is refused.
 *   error         receives 0 or one of the errors below. A refused call may be repeated; a factorization that fails
 *                 loses only its own factor.
 *
 * What a phase doesn't need is not read and may be null, and no pointer of the caller's is kept. n or nrhs = 0 is no
 * error. The order and a factor in memory are the same to the bit on any number of threads. The last bits of a factor
 * may depend on the values that were factored before it, whose scaling it may keep.
 *
 * phase
 *   11             analyses, and drops all factors. It reads a only for scaling and matching, and stored zeros may get
 *                  their values later.
 *   22             factors. The analysis may have seen other values: the scaling follows the new ones, the order and
 *                  the matching stay.
 *   33             solves and refines. The solver has its own copy of the matrix that it factored.
 *   12, 13, 23     run from the one to the other.
 *   331, 332, 333  the forward, diagonal (a copy if there is none) and backward steps of a solve, unrefined. The x of
 *                  each is the b of the next.
 *   -1             frees all and zeroes pt; it reads nothing else and is always allowed, also if pt was never set.
 *
 * iparm has 64 entries, whose names and meanings stand below. With iparm[VOK_PDS_PARAMETERS_GIVEN] = 0, those that have
 * a default take it, whatever they hold; all others always count. Only those marked "out" are written, entries without
 * a name are ignored, and those marked A are fixed by the analysis.
 *
 * A solve that refines is judged. Unless VOK_PDS_MOST_STEPS, or its default, is 0, the error is VOK_PDS_SINGULAR, with
 * 0 in VOK_PDS_FAILING_ROW, if the solution of a column isn't good. Refinement goes on until x fits to rounding and
 * leaves little of b: until each |r|, with r = A x - b, is at most 1e-14 of |A| |x| + |b| (1e-6 in single precision),
 * and none more than 1e-4 of the largest |b| (3.4e-4). Where that can't be had, and b doesn't contradict a singular
 * matrix, x is still good if
 *
 *   it leaves little of b: each |r| is at most 1e-4 of |A| |x| + |b| (3.4e-4), and the largest |r| at most as much of
 *   the largest |b| in units of the rows, the sums of their moduli, and a hundredth of it as it comes; or
 *
 *   x is so large that its own rounding errors leave more: corrections with exact residuals have shrunk to a thousandth
 *   of it, each |r| is at most 1.5e-8 of |A| |x| + |b| (3.4e-4), and some |b| is more than 10 epsilons of that.
 *
 * The first number is that of VOK_PDS_TOLERANCE, but at least 8 epsilons; if it is larger than 1.5e-8 or 1e-4, it takes
 * their place, too. Rows whose terms are tiny beside those of others are measured by a share of these. Solutions that
 * are in doubt after plain refinement, mostly since pivots were replaced, are corrected by a second factor, by the
 * first one or by GMRES. The second one is in double precision, takes its pivots from anywhere, and is only made if
 * that takes a moment, or some seconds where nothing else helps. Other solves use it again until the values change. It
 * may need more memory than the first.
 *
 * So equations may follow from each other, and contradict each other by as little, but not by more. In a closed flow
 * that comes to rest, the b of the pressure fades until it is nothing but rounding errors: take off its mean, or it
 * contradicts the equations. VOK_PDS_BACKWARD_ERROR always counts all rows: it may be large for a good solution that is
 * almost 0 somewhere.
 *
 * With that error, x (or b, if the solution goes there) holds a solution that isn't good enough, or that of the first
 * factor if b contradicts a singular matrix. The out entries are written, and the factor stays. A column of b that
 * isn't finite is not judged.
 *
 * If pivots were replaced then, the matrix may be singular: a boundary condition is missing, a pressure or a voltage
 * is only known up to a constant, or one equation follows from the others and b contradicts that. A large regular
 * matrix may end so if its diagonal cancels, as in a Laplacian minus a shift; or if its values have changed so much
 * since the analysis that the matching is out of date, where a new analysis helps. Whoever wants the solution unjudged
 * sets VOK_PDS_PARAMETERS_GIVEN = 1 and VOK_PDS_MOST_STEPS = 0, and looks at VOK_PDS_REPLACED_PIVOTS and
 * VOK_PDS_BACKWARD_ERROR.
 *
 * Rounding can hide a singular matrix, mostly a large one, one in single precision or one whose entries span many
 * decades: then a system without a solution gets a huge x without an error. So may any system without a solution, if an
 * unrelated equation stands beside it.
 *
 * Marked rows. If VOK_PDS_PARTIAL_SOLVE or VOK_PDS_SCHUR is not 0, the analysis reads n entries of perm: 1 marks a
 * row, 0 doesn't. At least one is marked. There is no matching then. Below, index 2 stands for the m marked rows and
 * 1 for the others. Neither partial solves nor Schur complements are judged: check VOK_PDS_REPLACED_PIVOTS. Where
 * pivots were replaced, a Schur complement may be off by 10 per cent.
 *
 *   Partial solves are unrefined. With 1 or 2, the unmarked rows of b count as 0 and are not read; with 1 or 3, only
 *   the marked rows of the solution are written. Each solve may choose from 0 to 3.
 *
 *   A Schur complement is S = A22 - A21 inv(A11) A12. With 1 and 2, phases 12 and 22 write it to x: m x m by rows, both
 *   triangles, the marked rows ascending; 13 and 23 are refused. 1 allows no solve. 2 also factors S: 33 works, 331
 *   leaves b2 - A21 inv(A11) b1 in the marked rows, 332 (or the caller) applies inv(S) to them, and 333 ends the solve.
 *   3 and 4 are 1 and 2, but S stays behind pt as compressed rows, and x may be null in phases 12 and 22:
 *   vok_pds_schur_rows points to them.
 *
 * Changed rows. With VOK_PDS_CHANGED_ROWS, phases 22 and 23 read perm: perm[0] is a count, and perm[1 + 2k] a row whose
 * stored values have changed, always from 0. a is the whole new matrix, and the result is that of a full factorization.
 * A count of 0 keeps the factor; if there is none, any other count factors all. */
#ifndef VOK_SOLVER_H
#define VOK_SOLVER_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>
#include <vok/rows/solver_index_names.h>

/* Types of matrices. Of symmetric and Hermitian ones only the upper triangle is passed. */
enum {
    VOK_PDS_REAL_SYMMETRIC_PATTERN = 1,
    VOK_PDS_REAL_DEFINITE = 2,
    VOK_PDS_REAL_INDEFINITE = -2,
    VOK_PDS_REAL_GENERAL = 11,
    VOK_PDS_COMPLEX_SYMMETRIC_PATTERN = 3,
    VOK_PDS_HERMITIAN_DEFINITE = 4,
    VOK_PDS_HERMITIAN_INDEFINITE = -4,
    VOK_PDS_COMPLEX_SYMMETRIC = 6,
    VOK_PDS_COMPLEX_GENERAL = 13
};

/* The phase that frees all. */
enum { VOK_PDS_RELEASE = -1 };

/* The entries of iparm. */
enum {
    /* 0: the entries below that have a default take it. */
    VOK_PDS_PARAMETERS_GIVEN = 0,
    /* Any value means nested dissection. Small systems, chains and trees may get minimum degree. */
    VOK_PDS_ORDERING = 1,
    /* Must be 0: the solver takes no order of the caller's. */
    VOK_PDS_OWN_ORDER = 4,
    /* Not 0: the solution is written over b, and x is work space. Else b is only read. */
    VOK_PDS_SOLUTION_OVER_B = 5,
    /* Out: the steps of refinement, those of GMRES included. The one that finds nothing left to correct counts. */
    VOK_PDS_STEPS_TAKEN = 6,
    /* The most steps of plain refinement. If negative, residuals have higher precision; with VOK_PDS_TOLERANCE = 0,
     * they correct x until it no longer gets better. Where the steps don't suffice, GMRES on the factor goes on, unless
     * this is 0. Default: 10, but 0 for types 2 and 4. */
    VOK_PDS_MOST_STEPS = 7,
    /* k > 0: refinement stops at a backward error of 10^-k. It also stops when it gains nothing. Default: 14, in single
     * precision 6. */
    VOK_PDS_TOLERANCE = 8,
    /* k: pivots up to 10^-k times the largest scaled entry are replaced, by the larger of that and of the square root
     * of the precision times that entry; not for types 2 and 4. Default, also for 0: 14, in single precision 6. */
    VOK_PDS_SMALL_PIVOTS = 9,
    /* A. 1: scaling, 0: none. Default: 1, but 0 for types 2 and 4. */
    VOK_PDS_SCALING = 10,
    /* 0 solves with A, 1 with its conjugate transpose, 2 with its transpose. */
    VOK_PDS_TRANSPOSITION = 11,
    /* A. 1: where the diagonal needs it, a matching moves large entries there, or pairs rows for 2x2 pivots (types -2,
     * -4 and 6). Default: 1, but 0 for types 2 and 4. With whole blocks there is neither scaling nor matching. */
    VOK_PDS_MATCHING = 12,
    /* Out: the pivots that were replaced. */
    VOK_PDS_REPLACED_PIVOTS = 13,
    /* A, types -2, -4, 6: 0 or 2 allow only 1x1 pivots, all else Bunch-Kaufman's. Default: 1. */
    VOK_PDS_PIVOTING = 20,
    /* Out, for types 2, -2, 4, -4: the positive and the negative pivots. Replaced ones count as neither. */
    VOK_PDS_POSITIVE_PIVOTS = 21,
    VOK_PDS_NEGATIVE_PIVOTS = 22,
    /* Out, with VOK_PDS_SINGULAR: the failing row, from 1; 0 if it is unknown. */
    VOK_PDS_FAILING_ROW = 23,
    /* If negative, out of phase 33: max |r| / (|A| |x| + |b|), as the bits of a float. */
    VOK_PDS_BACKWARD_ERROR = 25,
    /* No visible effect: the input is always checked. */
    VOK_PDS_CHECK_INPUT = 26,
    /* A. 1: a, b and x have single precision; 0: double. */
    VOK_PDS_SINGLE_PRECISION = 27,
    /* 1 to 3: a partial solve. */
    VOK_PDS_PARTIAL_SOLVE = 30,
    /* A. 1: ia and ja count from 0; else from 1. */
    VOK_PDS_ZERO_BASED = 34,
    /* A. 1 to 4: a Schur complement. */
    VOK_PDS_SCHUR = 35,
    /* A. k >= 2: entries are whole k x k blocks, by columns, or by rows if VOK_PDS_ZERO_BASED is 1, and n counts block
     * rows; not with marked or changed rows. -p: a hint to group neighbouring rows that are p per cent alike. */
    VOK_PDS_BLOCKS = 36,
    /* 1: changed rows; not with marked ones. */
    VOK_PDS_CHANGED_ROWS = 38,
    /* A. For the cluster solver: who has which rows. See <vok/cluster_solver.h>. */
    VOK_PDS_LAYOUT = 39,
    VOK_PDS_FIRST_OWN_ROW = 40,
    VOK_PDS_LAST_OWN_ROW = 41,
    /* No visible effect. */
    VOK_PDS_INVERT_BLOCKS = 42,
    /* A. Not 0: the factor lies in unlinked files in $TMPDIR, or else in /tmp. */
    VOK_PDS_OUT_OF_CORE = 59,

    VOK_PDS_PARAMETER_COUNT = 64
};

/* Errors. */
enum {
    /* A null pointer, a value that isn't listed, bad ia or ja, an entry below the diagonal of a triangle, a NaN or an
     * infinity in a, n or mtype not as analysed, no analysis or factor to work on. */
    VOK_PDS_BAD_ARGUMENT = -1,
    VOK_PDS_NO_MEMORY = -2,
    /* Types 2 and 4: not positive definite. Types 1, 3, 11 and 13: no full matching. All: a factor that overflows, or a
     * solve whose result was judged bad. */
    VOK_PDS_SINGULAR = -4,
    VOK_PDS_FILES_FAILED = -11,
    /* The function given to vok_serv_set_progress asked to stop. */
    VOK_PDS_STOPPED = -13
};

#ifdef __cplusplus
extern "C" {
#endif

#define ROUTINE(solver, result, name, ...) result VOK_INDEXED_##solver(name)(VOK_LIST(VALUES, __VA_ARGS__));
#define VOK_INDEX_FILE <vok/rows/solver_entry.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#define VOK_INDEX_FILE <vok/rows/solver_schur.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
