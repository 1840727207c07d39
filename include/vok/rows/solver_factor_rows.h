/* Runs through the rows of the factorization with the macro ROUTINE that stands at that point, and takes it back. */
#define VOK_FILE <vok/rows/solver_factor.inc>
#include <vok/rows/each_solver_type.h>
#define VOK_FILE <vok/rows/solver_diagonal_sd.inc>
#define VOK_SOLVER_TYPES <vok/rows/each_sd.h>
#include <vok/rows/each_solver_type.h>
#define VOK_FILE <vok/rows/solver_diagonal_cz.inc>
#define VOK_SOLVER_TYPES <vok/rows/each_cz.h>
#include <vok/rows/each_solver_type.h>
#undef ROUTINE
