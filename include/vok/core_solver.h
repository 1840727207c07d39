/* What the layer's direct solver takes from the core library. Programs have no use for it. */
#ifndef VOK_CORE_SOLVER_H
#define VOK_CORE_SOLVER_H

#ifdef __cplusplus
extern "C" {
#endif

/* The table of the factorization's dense kernels for this processor. Its layout is private to the two libraries, and
 * nobody frees it. */
const void* vok_pds_panel_kernels(void);

#ifdef __cplusplus
}
#endif

#endif
