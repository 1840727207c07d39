/* Runs through all rows of the sparse handles with the macros ROUTINE and HANDLE that stand at that point, and
 * takes them back. */
#define VOK_INDEX_FILE <vok/rows/sparse_handle.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
/* The row file goes straight to each_index.h, not through each_sdcz.h as in
   sparse_arithmetic_rows.h, so rows that depend on a value type must get it within the file. */
#define VOK_INDEX_FILE <vok/rows/sparse_convert.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#define VOK_INDEX_FILE <vok/rows/sparse_change.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#define VOK_INDEX_FILE <vok/rows/sparse_triangular.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#define VOK_INDEX_FILE <vok/rows/sparse_triangular_stages.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#define VOK_INDEX_FILE <vok/rows/sparse_mv.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#define VOK_INDEX_FILE <vok/rows/sparse_mm.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#define VOK_INDEX_FILE <vok/rows/sparse_trsm.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#define VOK_INDEX_FILE <vok/rows/sparse_lu_smoother.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#define VOK_INDEX_FILE <vok/rows/sparse_mv_stages.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
/* ROUTINE and HANDLE have to last until this final pass, so no row file may undefine them.
   Afterwards both are gone, and whoever includes this header again must define them anew. */
#define VOK_INDEX_FILE <vok/rows/sparse_optimize.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE
#undef HANDLE
