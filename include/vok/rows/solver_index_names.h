/* Names of the solver's routines that have an index width (each_index.h) and no value type. The plain name takes
 * 64-bit indices, the one with lp64 32-bit indices; sp is the name under which single precision calls it. */
#ifndef VOK_SOLVER_INDEX_NAMES_H
#define VOK_SOLVER_INDEX_NAMES_H

#define VOK_INDEXED_PDS(name) VOK_INDEXED(pds, VOK_WIDTH, name)
#define VOK_INDEXED_PDS_SP(name) VOK_INDEXED(pds, VOK_WIDTH, sp_##name)
#define VOK_INDEXED_CPDS(name) VOK_INDEXED(cpds, VOK_WIDTH, name)

#define VOK_INDEXED(solver, width, name) VOK_INDEXED_(solver, width, name)
#define VOK_INDEXED_(solver, width, name) VOK_INDEXED_##width(solver, name)
#define VOK_INDEXED_i4(solver, name) vok_##solver##_lp64_##name
#define VOK_INDEXED_i8(solver, name) vok_##solver##_##name

#endif
