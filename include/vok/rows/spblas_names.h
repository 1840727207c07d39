/* Names of the classic sparse BLAS, inside a file that each_index.h includes for each value type:
 *
 *   VOK_P(VOK_SPBLAS, csrmv)               vok_spblas_vok_dcsrmv, with lp64_ for 32-bit indices
 *   VOK_P(VOK_SPBLAS_ZERO_BASED, csrgemv)  vok_spblas_vok_cspblas_dcsrgemv */
#ifndef VOK_SPBLAS_NAMES_H
#define VOK_SPBLAS_NAMES_H

#define VOK_SPBLAS(p, name) VOK_SPBLAS_OF(VOK_WIDTH, p, name)
#define VOK_SPBLAS_ZERO_BASED(p, name) VOK_SPBLAS_OF(VOK_WIDTH, cspblas_##p, name)
#define VOK_SPBLAS_OF(width, p, name) VOK_SPBLAS_OF_(width, p, name)
#define VOK_SPBLAS_OF_(width, p, name) VOK_SPBLAS_##width(p, name)
#define VOK_SPBLAS_i4(p, name) vok_spblas_lp64_vok_##p##name
#define VOK_SPBLAS_i8(p, name) vok_spblas_vok_##p##name

#endif
