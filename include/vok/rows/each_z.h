/* Includes VOK_FILE for vok_complex16; see each_sdcz.h. */
#pragma push_macro("T")
#pragma push_macro("R")
#pragma push_macro("P")
#undef T
#undef R
#undef P
#define T vok_complex16
#define R double
#define P(name) VOK_NAME(z, name)
#define VOK_P(make, name) make(z, name)
/* The result's letter stands before the argument's here, as in BLAS dznrm2; the next macro gives
   zd, as in zdscal, where a real scalar meets a complex vector. */
#define VOK_RP(make, name) make(dz, name)
#define VOK_PR(make, name) make(zd, name)
#define VOK_IP(make, name) make(iz, name)
#define VOK_VP(make, name) make(vok_z, name)
#include VOK_FILE
#undef VOK_P
#undef VOK_VP
#undef VOK_RP
#undef VOK_PR
#undef VOK_IP
#pragma pop_macro("T")
#pragma pop_macro("R")
#pragma pop_macro("P")
