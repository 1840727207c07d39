/* Includes VOK_FILE for the two complex types; see each_sdcz.h. */
#include <vok/each_c.h>
#include <vok/each_z.h>
