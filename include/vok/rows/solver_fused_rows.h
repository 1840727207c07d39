/* Runs through all names of the fused driver with the macro FUSED that stands at that point, and takes it back. A row
 * has a kind of factor, the letter of an operation and that operation, and stands for four names. */
#define VOK_FUSED_PARAMETERS                                                                                        \
    value(I, mnum), value(I, phase), out(I, iparm), in(I, ia), in(I, ja), in(T, a), in(R, threshold),               \
        in(I, changed_rows), out(T, x), in(T, b), out(void*, pt), value(I, msglvl), out(I, error)
#define VOK_FOUR_FORMS(kind, letter, operation)                                                    \
    FUSED(pds_##kind##_fct_slv##letter, kind, operation, false, false, VOK_FUSED_PARAMETERS)       \
    FUSED(pds_##kind##_fct_slv##letter##_seq, kind, operation, true, false, VOK_FUSED_PARAMETERS)  \
    FUSED(pds_##kind##_fct_slv##letter##_nrhs, kind, operation, false, true, VOK_FUSED_PARAMETERS) \
    FUSED(pds_##kind##_fct_slv##letter##_seq_nrhs, kind, operation, true, true, VOK_FUSED_PARAMETERS)

#define VOK_FILE <vok/rows/solver_fused_sd.inc>
#define VOK_SOLVER_TYPES <vok/rows/each_sd.h>
#include <vok/rows/each_solver_type.h>
#define VOK_FILE <vok/rows/solver_fused_cz.inc>
#define VOK_SOLVER_TYPES <vok/rows/each_cz.h>
#include <vok/rows/each_solver_type.h>

#undef VOK_FUSED_PARAMETERS
#undef VOK_FOUR_FORMS
#undef FUSED
