/* Names of the cluster solver's steps that have a value type (each_sdcz.h) and an index width (each_index.h):
 * vok_cpds_[lp64_][sp_]name_real or name_cmplx. */
#ifndef VOK_CLUSTER_STEP_NAMES_H
#define VOK_CLUSTER_STEP_NAMES_H

#include <vok/rows/solver_index_names.h>

#define VOK_CPDS_FIELD(name) VOK_P(VOK_CPDS_FIELD_, name)
#define VOK_CPDS_FIELD_(p, name) VOK_CPDS_FIELD_##p(name)
#define VOK_CPDS_FIELD_s(name) VOK_INDEXED_CPDS(sp_##name##_real)
#define VOK_CPDS_FIELD_d(name) VOK_INDEXED_CPDS(name##_real)
#define VOK_CPDS_FIELD_c(name) VOK_INDEXED_CPDS(sp_##name##_cmplx)
#define VOK_CPDS_FIELD_z(name) VOK_INDEXED_CPDS(name##_cmplx)

#endif
