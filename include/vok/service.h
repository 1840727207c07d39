/* Threads of the library: how many a call may use, and what the machine has.
 *
 * The workers belong to oneTBB. A program limits or places them with oneTBB's own means; the settings
 * that have no meaning there are accepted and do nothing. */
#ifndef VOK_SERVICE_H
#define VOK_SERVICE_H

#include <vok/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* The most threads that one call may use: the calling thread's cap, or else the machine's physical cores.
 * It may get fewer. Setting the cap returns the old one; 0 or less removes it. */
int32_t vok_serv_get_max_threads(void);
int32_t vok_serv_set_num_threads_local(int32_t n);

/* The processors this process may use: NUMA nodes, physical cores of each, whether the cores run
 * several threads (1 or 0), and logical processors. */
int32_t vok_serv_get_ncpus(void);
int32_t vok_serv_get_ncorespercpu(void);
int32_t vok_serv_get_ht(void);
int32_t vok_serv_get_nlogicalcores(void);

/* 4: this threading layer. */
int32_t vok_serv_get_thread_layer(void);

/* Processes of an MPI job that share this machine, from the launcher's environment; -1 if unknown. */
int32_t vok_serv_mpi_get_ppn(void);

/* Settings without effect, and the fixed answers of their queries. */
void vok_serv_set_num_threads(int32_t n);
void vok_serv_set_dynamic(int32_t flag);
int32_t vok_serv_get_dynamic(void);
void vok_serv_set_num_stripes(int32_t n);
int32_t vok_serv_get_num_stripes(void);
int32_t vok_serv_domain_set_num_threads(int32_t n, int32_t domain);
int32_t vok_serv_domain_get_max_threads(int32_t domain);
int32_t vok_serv_omp_in_parallel(void);

/* The same functions under their second names. */
int32_t vok_serv_vok_get_max_threads(void);
int32_t vok_serv_vok_set_num_threads_local(int32_t n);
void vok_serv_vok_set_num_threads(int32_t n);
void vok_serv_vok_set_dynamic(int32_t flag);
int32_t vok_serv_vok_get_dynamic(void);
int32_t vok_serv_vok_domain_set_num_threads(int32_t n, int32_t domain);
int32_t vok_serv_vok_domain_get_max_threads(int32_t domain);

/* Verbose output: a banner once for each process, and one line for each reported call. `interface`
 * is -1, 1 or 2 for "cdecl", "lp64" and "ilp64"; the banner leaves 0 out. */
void vok_serv_print_verbose_header(int32_t interface);
void vok_serv_print_verbose_info(int32_t interface, const char* call, double seconds);

#ifdef __cplusplus
}
#endif

#endif
