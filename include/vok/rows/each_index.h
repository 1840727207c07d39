/* Includes VOK_INDEX_FILE once for each index width, with I the index type and VOK_WIDTH its name,
 * i4 or i8. To run through the value types as well, VOK_INDEX_FILE is <vok/rows/each_sdcz.h>. */
#pragma push_macro("I")
#undef I
#define I int32_t
#define VOK_WIDTH i4
#include VOK_INDEX_FILE
#undef I
#undef VOK_WIDTH
#define I int64_t
#define VOK_WIDTH i8
#include VOK_INDEX_FILE
#undef I
#undef VOK_WIDTH
#pragma pop_macro("I")
