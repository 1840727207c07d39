/* Includes VOK_FILE for float and double; see each_sdcz.h. */
#include <vok/each_s.h>
#include <vok/each_d.h>
