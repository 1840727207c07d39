/* Runs ROUTINE over all rows of the drivers for a factor on disk. */
#include <vok/rows/solver_disk_parameters.h>

#define VOK_FILE <vok/rows/solver_disk_real.inc>
#define VOK_SOLVER_TYPES <vok/rows/each_sd.h>
#include <vok/rows/each_solver_type.h>

#define VOK_FILE <vok/rows/solver_disk.inc>
#include <vok/rows/each_solver_type.h>

#define VOK_FILE <vok/rows/solver_disk_complex.inc>
#define VOK_SOLVER_TYPES <vok/rows/each_cz.h>
#include <vok/rows/each_solver_type.h>
