/* Includes VOK_FILE for the two complex types; see each_sdcz.h. */
#include <vok/rows/each_c.h>
#include <vok/rows/each_z.h>
