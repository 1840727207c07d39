/* Includes VOK_FILE for float and double; see each_sdcz.h. */
#include <vok/rows/each_s.h>
#include <vok/rows/each_d.h>
