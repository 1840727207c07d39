/* Names of the solver's routines, inside a file that each_index.h includes for each value type. 32-bit indices add
 * lp64_ and single precision sp_ after vok_pds_; complex values are told in one of two ways, or not at all:
 *
 *   VOK_PDS_SUFFIXED(blkslv_ll)       vok_pds_blkslv_ll_real, vok_pds_lp64_sp_blkslv_ll_cmplx
 *   VOK_PDS_PREFIXED(amuxy_vavoviv)   vok_pds_amuxy_vavoviv, vok_pds_lp64_sp_c_amuxy_vavoviv
 *   VOK_PDS_UNMARKED(cgs_a)           vok_pds_cgs_a, vok_pds_lp64_sp_cgs_a */
#ifndef VOK_SOLVER_NAMES_H
#define VOK_SOLVER_NAMES_H

#define VOK_PDS_SUFFIXED(name) VOK_P(VOK_PDS_SUFFIXED_OF, name)
#define VOK_PDS_PREFIXED(name) VOK_P(VOK_PDS_PREFIXED_OF, name)
#define VOK_PDS_UNMARKED(name) VOK_P(VOK_PDS_UNMARKED_OF, name)

#define VOK_PDS_SUFFIXED_OF(p, name) VOK_PDS_TYPE_##p(name##_real, name##_cmplx)
#define VOK_PDS_PREFIXED_OF(p, name) VOK_PDS_TYPE_##p(name, c_##name)
#define VOK_PDS_UNMARKED_OF(p, name) VOK_PDS_TYPE_##p(name, name)

#define VOK_PDS_TYPE_s(if_real, if_complex) VOK_PDS_WIDTH(VOK_WIDTH, sp_##if_real)
#define VOK_PDS_TYPE_d(if_real, if_complex) VOK_PDS_WIDTH(VOK_WIDTH, if_real)
#define VOK_PDS_TYPE_c(if_real, if_complex) VOK_PDS_WIDTH(VOK_WIDTH, sp_##if_complex)
#define VOK_PDS_TYPE_z(if_real, if_complex) VOK_PDS_WIDTH(VOK_WIDTH, if_complex)

#define VOK_PDS_WIDTH(width, name) VOK_PDS_WIDTH_(width, name)
#define VOK_PDS_WIDTH_(width, name) VOK_PDS_WIDTH_##width(name)
#define VOK_PDS_WIDTH_i4(name) vok_pds_lp64_##name
#define VOK_PDS_WIDTH_i8(name) vok_pds_##name

#endif
