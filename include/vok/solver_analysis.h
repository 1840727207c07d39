/* Single steps of the direct solver's analysis. To solve a system, <vok/solver.h> is all that is needed.
 *
 * Names with lp64 take 32-bit indices, the others 64-bit ones; names with sp are for single precision.
 *
 * A handle is the solver's own record of a problem: pt[0] after an analysis by vok_pds_vavoviv, which goes on working
 * whatever these steps do. If it lacks what a step needs, or has another index width, the answer is -1 and it stays as
 * it is. An order and an elimination tree are there only while the solver analyses, so the steps that need them are of
 * no use to its callers.
 *
 * All arrays of the caller's hold numbers that count from 1. Patterns are compressed rows (ia, ja) with ascending
 * columns. New row i is row perm[i], and iperm is the inverse. Supernode s has the columns from sn_first[s] on and the
 * rows from sn_rows[sn_rowptr[s]] on, its own first, ascending; its values lie by columns, from col_pos[its first
 * column] on. The arrays are trusted. */
#ifndef VOK_SOLVER_ANALYSIS_H
#define VOK_SOLVER_ANALYSIS_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>
#include <vok/rows/solver_index_names.h>

#ifdef __cplusplus
extern "C" {
#endif

#define ROUTINE(solver, result, name, ...)                            \
    result VOK_INDEXED_##solver(name)(VOK_LIST(VALUES, __VA_ARGS__)); \
    result VOK_INDEXED_##solver##_SP(name)(VOK_LIST(VALUES, __VA_ARGS__));
#define VOK_INDEX_FILE <vok/rows/solver_steps.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE

#define ROUTINE(solver, result, name, ...) result VOK_INDEXED_##solver(name)(VOK_LIST(VALUES, __VA_ARGS__));
#define VOK_INDEX_FILE <vok/rows/solver_patterns.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE

#define ROUTINE(name, ...) void VOK_PDS_PLAIN(name)(VOK_LIST(VALUES, __VA_ARGS__));
#define VOK_FILE <vok/rows/solver_blocks.inc>
#define VOK_SOLVER_TYPES <vok/rows/each_sd.h>
#include <vok/rows/each_solver_type.h>
#undef ROUTINE

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
