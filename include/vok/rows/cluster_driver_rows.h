/* Runs through the rows of the cluster solver's drivers with the macro ROUTINE that stands at that point, and takes it
 * back. */
#define VOK_FILE <vok/rows/cluster_assembly.inc>
#define VOK_SOLVER_TYPES <vok/rows/each_sd.h>
#include <vok/rows/each_solver_type.h>
#define VOK_FILE <vok/rows/cluster_counts.inc>
#define VOK_SOLVER_TYPES <vok/rows/each_d.h>
#include <vok/rows/each_solver_type.h>
#define VOK_FILE <vok/rows/cluster_drivers.inc>
#include <vok/rows/each_solver_type.h>
#undef ROUTINE
