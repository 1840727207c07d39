/* The steps of the cluster solver whose analysis lies on rank 0, for callers who bring their own; all others want
 * <vok/cluster_solver.h>. Names with lp64 take 32-bit indices, names with sp single precision. Everything is passed by
 * address, and unused arguments may be null. All ranks of comm, the address of a handle from MPI_Comm_c2f, make the
 * same call with the same scalars. If MPI can't be reached, the status is -1, or -2 where a routine has no other.
 *
 * Routines that take mtype and iparm read whether the type is complex, and VOK_PDS_ZERO_BASED, VOK_PDS_BLOCKS,
 * VOK_PDS_FIRST_OWN_ROW and VOK_PDS_LAST_OWN_ROW as the solver's entry does. If memory runs out, their status is the
 * number of ranks that had none on these, and -2 on the others.
 *
 * The factorization and the solves take the arrays of <vok/solver_factor.h>, and a tree of `leaves` leaves, a power of
 * two. `tree` holds pairs (first, last) of supernodes, empty if last < first: those of the leaves from left to right,
 * one for all supernodes above them, then those of the inner nodes in preorder. Supernodes are numbered leaf by leaf
 * and then level by level, and the rows below a supernode lie in its node or those above it. */
#ifndef VOK_CLUSTER_DRIVERS_H
#define VOK_CLUSTER_DRIVERS_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

/* A replica is 64 words that start as zeros. On the ranks other than 0, a factorization keeps its copy of the structure
 * there, and leaves in these words the arguments of a solve with the factor that it has made. Phase -1 of the solver's
 * entry, with the replica for pt, frees it all; that must be done before a factorization of another structure. */
enum {
    VOK_CPDS_TREE = 1,
    VOK_CPDS_SN_FIRST = 9,
    VOK_CPDS_L_PTR = 11,
    VOK_CPDS_ROW_PTR = 12,
    VOK_CPDS_PARTS = 18,
    VOK_CPDS_L_VAL = 21,
    VOK_CPDS_ROWS = 22,
    VOK_CPDS_LIST_LAYOUT = 23,
    VOK_CPDS_PIV = 28,
    VOK_CPDS_GROUPS = 29,
    VOK_CPDS_PIV2 = 30,
    VOK_CPDS_U_VAL = 33,
    VOK_CPDS_U_PTR = 34,
    VOK_CPDS_VB_VAL = 55,
    VOK_CPDS_VB_ROW = 56
};

#ifdef __cplusplus
extern "C" {
#endif

#define ROUTINE(form, result, name, ...) result VOK_PDS_##form(name)(VOK_LONG_LIST(REFERENCES, __VA_ARGS__));
#include <vok/rows/cluster_driver_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
