/* Single steps of the cluster solver where its analysis is spread over the ranks. To solve a system,
 * <vok/cluster_solver.h> is all that is needed.
 *
 * A handle is pt[0] after such an analysis: the solver's own record of the problem, with the parameters of the last
 * call. All its ranks call a step together. Names with lp64 are for handles with 32-bit indices, names with sp for
 * single precision. Each step returns, on all ranks, 0 or an error of <vok/solver.h>: -1 for a handle of another kind,
 * or if a step that it needs is missing; -2 without memory.
 *
 * The numbered steps are the analysis. One that is taken again drops all factors, and those behind it must follow.
 * The later steps work on the factor of the last call's mnum. The record has the caller's vectors and Schur complement
 * only while the entry runs: called on their own, the steps of a solve return -1, and a factorization gives out no
 * complement. */
#ifndef VOK_CLUSTER_STEPS_H
#define VOK_CLUSTER_STEPS_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/cluster_step_names.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define ROUTINE(name, step)                      \
    int32_t VOK_INDEXED_CPDS(name)(void* handle); \
    int32_t VOK_INDEXED_CPDS(sp_##name)(void* handle);
#define ORDERING(name)                                           \
    int32_t VOK_INDEXED_CPDS(name)(void* handle, I* tree_sizes); \
    int32_t VOK_INDEXED_CPDS(sp_##name)(void* handle, I* tree_sizes);
#define VOK_INDEX_FILE <vok/rows/cluster_analysis_steps.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ORDERING
#undef ROUTINE

#define ROUTINE(name, step) int32_t VOK_CPDS_FIELD(name)(void* handle);
#define VOK_FILE <vok/rows/cluster_phase_steps.inc>
#include <vok/rows/each_solver_type.h>
#undef ROUTINE

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
