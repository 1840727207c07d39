/* Factorization and solve of the direct sparse solver in one call, on a `pt` that vok_pds_vavoviv has analysed. To
 * solve a system, and to change rows of it, <vok/solver.h> is all that is needed.
 *
 * Names with lp64 take 32-bit integers and names with sp single precision. The kind in a name must be that of the
 * analysis, which has no Schur complement. seq treats all supernodes as one range, where the others walk their tree;
 * nrhs solves for as many columns as vok_pds_vavoviv has last solved for on `pt`, and before that for the nrhs of the
 * analysis, but at least one; the others solve for one.
 *
 *   mnum          the factor, from 1
 *   phase         12, 22: factors; 13, 23: factors and solves; 33: solves; 331 and 333 are refused. Any other factors,
 *                 and doesn't save the values. No solve is refined.
 *   iparm         VOK_PDS_REPLACED_PIVOTS grows by the pivots that this call replaced. VOK_PDS_CHECK_INPUT = 1: a NaN
 *                 among the saved values is error -13. VOK_PDS_CHANGED_ROWS = 0: factors all and saves the values; 1:
 *                 factors what the changed rows reach; any other value factors all and doesn't save. After values that
 *                 weren't saved, the next call factors all.
 *   ia, ja, a     the matrix, in the pattern of the analysis and counted from ia[0]
 *   threshold     pivots up to this size are replaced
 *   changed_rows  with VOK_PDS_CHANGED_ROWS = 1: a count, and at [1 + 2k] a row whose values may have changed, from 0.
 *                 With a count of 0 the factor stays, and phase 22 doesn't even write `error`.
 *   x, b          the solutions and the right-hand sides
 *   msglvl        1 prints times and the number of operations
 *   error         as in <vok/solver.h>
 *
 * The factor belongs to `pt`, and phase -1 of vok_pds_vavoviv frees it. */
#ifndef VOK_SOLVER_FUSED_H
#define VOK_SOLVER_FUSED_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define FUSED(name, kind, operation, one_level, many, ...) void VOK_PDS_FIELD(name)(VOK_LIST(REFERENCES, __VA_ARGS__));
#include <vok/rows/solver_fused_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
