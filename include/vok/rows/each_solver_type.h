/* Includes VOK_FILE for each of the solver's eight pairs of a value type T (R is its real type) and an index type I.
 * Inside it, these make the exported names, with lp64 for 32-bit indices and sp for single precision:
 *
 *   VOK_PDS_PLAIN(name)    vok_pds_[lp64_][sp_]name
 *   VOK_PDS_FIELD(name)    vok_pds_[lp64_][sp_]name_real or name_cmplx
 *   VOK_PDS_PREFIX(name)   vok_pds_[lp64_][sp_]name or c_name
 *
 * With VOK_SOLVER_TYPES set to <vok/rows/each_sd.h> or <vok/rows/each_cz.h>, only for the real or the complex types.
 * Both macros are taken back. */
#ifndef VOK_PDS_PLAIN
#define VOK_PDS_PLAIN(name) VOK_P(VOK_PDS_NAME, name)
#define VOK_PDS_FIELD(name) VOK_P(VOK_PDS_FIELD_, name)
#define VOK_PDS_PREFIX(name) VOK_P(VOK_PDS_PREFIX_, name)

#define VOK_PDS_FIELD_(p, name) VOK_PDS_IF_COMPLEX_##p(name##_cmplx, name##_real)
#define VOK_PDS_PREFIX_(p, name) VOK_PDS_IF_COMPLEX_##p(c_##name, name)
#define VOK_PDS_IF_COMPLEX_s(yes, no) VOK_PDS_NAME(s, no)
#define VOK_PDS_IF_COMPLEX_d(yes, no) VOK_PDS_NAME(d, no)
#define VOK_PDS_IF_COMPLEX_c(yes, no) VOK_PDS_NAME(c, yes)
#define VOK_PDS_IF_COMPLEX_z(yes, no) VOK_PDS_NAME(z, yes)

#define VOK_PDS_NAME(p, name) VOK_PDS_PRECISION_##p(name)
#define VOK_PDS_PRECISION_s(name) VOK_PDS_WIDTH(VOK_WIDTH, sp_##name)
#define VOK_PDS_PRECISION_d(name) VOK_PDS_WIDTH(VOK_WIDTH, name)
#define VOK_PDS_PRECISION_c VOK_PDS_PRECISION_s
#define VOK_PDS_PRECISION_z VOK_PDS_PRECISION_d
#define VOK_PDS_WIDTH(width, name) VOK_PDS_WIDTH_(width, name)
#define VOK_PDS_WIDTH_(width, name) VOK_PDS_WIDTH_##width(name)
#define VOK_PDS_WIDTH_i4(name) vok_pds_lp64_##name
#define VOK_PDS_WIDTH_i8(name) vok_pds_##name
#endif

#ifndef VOK_SOLVER_TYPES
#define VOK_SOLVER_TYPES <vok/rows/each_sdcz.h>
#endif
#define VOK_INDEX_FILE VOK_SOLVER_TYPES
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef VOK_SOLVER_TYPES
#undef VOK_FILE
