/* Includes VOK_FILE for float; see each_sdcz.h. */
#pragma push_macro("T")
#pragma push_macro("R")
#pragma push_macro("P")
#undef T
#undef R
#undef P
#define T float
#define R float
/* Expands at the point of use: with VOK_NAME(p, name) as vok_lapack_##p##name, P(getrf) becomes
   vok_lapack_sgetrf. */
#define P(name) VOK_NAME(s, name)
#define VOK_P(make, name) make(s, name)
/* T and R are the same here, so both mixed forms shrink to one letter, as in sasum and sscal. */
#define VOK_RP(make, name) make(s, name)
#define VOK_PR(make, name) make(s, name)
#define VOK_IP(make, name) make(is, name)
#define VOK_VP(make, name) make(vok_s, name)
#include VOK_FILE
#undef VOK_P
#undef VOK_VP
#undef VOK_RP
#undef VOK_PR
#undef VOK_IP
#pragma pop_macro("T")
#pragma pop_macro("R")
#pragma pop_macro("P")
