/* Includes VOK_FILE for vok_half, which short_types.h defines; see each_sdcz.h. */
#pragma push_macro("T")
#pragma push_macro("P")
#undef T
#undef P
#define T vok_half
#define P(name) VOK_NAME(h, name)
#define VOK_P(make, name) make(h, name)
#include VOK_FILE
#undef VOK_P
#pragma pop_macro("T")
#pragma pop_macro("P")
