/* The direct solver on the ranks of an MPI communicator: each holds a share of the factor. Arguments, phases and errors
 * are those of <vok/solver.h>, with the communicator before `error`:
 *
 *   int32_t comm = MPI_Comm_c2f(MPI_COMM_WORLD);
 *   vok_cpds_lp64_vavoviv(pt, &one, &one, &type, &phase, &n, a, ia, ja, NULL, &one, iparm, &silent, b, x, &comm,
 *                         &error);
 *
 * The program starts MPI, with MPI_THREAD_FUNNELED at least, and calls from the thread that did. The library reaches
 * MPI through libvok_mpi.so, which lies beside it and is built for MPICH; without it there is a message and error -1.
 * If MPI runs out of communicators, the error is -2 where comm has MPI_ERRORS_RETURN; else MPI ends the program.
 *
 * All ranks make each call, phase -1 too, with the same scalars and the same iparm, but for VOK_PDS_FIRST_OWN_ROW and
 * VOK_PDS_LAST_OWN_ROW; a difference that would matter is error -1. They all get the same error and the same results in
 * iparm. Arrays that are empty, or another rank's, may be null. Each rank factors and substitutes on one thread, so
 * start as many as there are cores; the analysis and the residuals of a refinement also use threads. Rank 0 prints,
 * also why another rank refuses a call, and asks whether to stop.
 *
 *   VOK_PDS_LAYOUT, fixed by the analysis    the matrix and b    x
 *   0                                        on rank 0           on rank 0
 *   1                                        own rows            on rank 0
 *   2                                        own rows            own rows
 *   3                                        own rows            whole, on all ranks
 *
 * Own rows are VOK_PDS_FIRST_OWN_ROW to VOK_PDS_LAST_OWN_ROW, always from 1; a rank without rows sets the last to one
 * less than the first. ia covers these rows and starts at the base, n and ja are those of the whole matrix, and the
 * columns of b and x have just these rows. Ranges come in any order. Where they overlap, the matrix and b are summed; a
 * row that no rank has is error -1.
 *
 * perm and the Schur complement are those of rank 0; VOK_PDS_SCHUR = 3 and 4 are refused. VOK_PDS_SOLUTION_OVER_B needs
 * layout 0 or 2; VOK_PDS_PARTIAL_SOLVE and the phases 331 to 333 need layout 0. VOK_PDS_CHANGED_ROWS and the sign of
 * VOK_PDS_MOST_STEPS are ignored.
 *
 * Rank 0 collects the matrix and analyses it, unless VOK_PDS_PARTIAL_SOLVE, VOK_PDS_SCHUR or VOK_PDS_OUT_OF_CORE is
 * set, or VOK_PDS_ORDERING is 5 while VOK_PDS_PARAMETERS_GIVEN isn't 0. Then the analysis is spread over the ranks too.
 * It reads no values, and there is neither scaling nor matching: with a weak diagonal, pivots are replaced.
 *
 * A solve that refines is judged as in <vok/solver.h>, on all ranks alike: with error VOK_PDS_SINGULAR and
 * VOK_PDS_FAILING_ROW = 0, the best solution found is handed out as the layout says, and the factor stays. So after a
 * spread analysis, more systems end with that error. Schur complements, partial solves, single steps and solves without
 * refinement aren't judged: check VOK_PDS_REPLACED_PIVOTS, and VOK_PDS_BACKWARD_ERROR where there is one. */
#ifndef VOK_CLUSTER_SOLVER_H
#define VOK_CLUSTER_SOLVER_H

#include <vok/solver.h>

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>
#include <vok/rows/solver_index_names.h>

#ifdef __cplusplus
extern "C" {
#endif

#define ROUTINE(solver, result, name, ...) result VOK_INDEXED_##solver(name)(VOK_LIST(VALUES, __VA_ARGS__));
#define VOK_INDEX_FILE <vok/rows/cluster_entry.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
