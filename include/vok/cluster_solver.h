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
 * All ranks make each call, phase -1 too, with the same scalars and the same iparm, but for [40] and [41]; a difference
 * that would matter is error -1. They all get the same error and the same results in iparm. Arrays that are empty, or
 * another rank's, may be null. Each rank factors and substitutes on one thread, so start as many as there are cores;
 * the analysis and the residuals of a refinement also use threads. Rank 0 prints and asks whether to stop.
 *
 *   iparm[39], fixed by the analysis    the matrix and b    x
 *   0                                   on rank 0           on rank 0
 *   1                                   own rows            on rank 0
 *   2                                   own rows            own rows
 *   3                                   own rows            whole, on all ranks
 *
 * Own rows are iparm[40] to iparm[41], always from 1; a rank without rows sets [41] = [40] - 1. ia covers these rows
 * and starts at the base, n and ja are those of the whole matrix, and the columns of b and x have just these rows.
 * Ranges come in any order. Where they overlap, the matrix and b are summed; a row that no rank has is error -1.
 *
 * perm and the Schur complement are those of rank 0. iparm[5] needs layout 0 or 2; iparm[30] and the phases 331 to 333
 * need layout 0. iparm[38] and the sign of iparm[7] are ignored.
 *
 * Rank 0 collects the matrix and analyses it, unless iparm[30], [35] or [59] is set, or iparm[1] is 5 while iparm[0]
 * isn't 0. Then the analysis is spread over the ranks too, and there is neither scaling nor matching: with a weak
 * diagonal, pivots are replaced, and iparm[13] and iparm[25] tell whether the solution can be trusted. Phase 11 still
 * needs and checks the values if iparm[10] or [12] asks for scaling or matching, as their defaults may. */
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
