/* Loops of vector mathematics, vector statistics, data fitting, convolutions and transforms. The caller brings
 * their bodies. */
#ifndef VOK_THREADERS_H
#define VOK_THREADERS_H

#include <vok/rows/macros_begin.h>
#include <vok/short_types.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Vector mathematics: threader(kernel, n, the kernel's other arguments, cost, module) runs the kernel over
 * parts of the vectors. `cost` weighs the work for one element; `module` is the handle of the library that
 * has the vok_vml_kernel_* functions. */
#define THREADER(name, ...)                                                                          \
    void name(void (*kernel)(int32_t n, VOK_LIST(VALUES, __VA_ARGS__)), int32_t n,                   \
              VOK_LIST(VALUES, __VA_ARGS__), float cost, void* module);
#include <vok/rows/vector_math_rows.h>

/* Looks up the seven vok_vml_kernel_* functions, or ends the process with code 2. */
void vok_vml_serv_LoadFunctions(void* module, void** get_error_callback, void** set_error_callback, void** get_mode,
                                void** set_mode, void** set_input_vector_pointer, void** get_error_status,
                                void** set_error_status, int32_t* loaded);

/* The least length that a threader takes: stores and returns 1. */
int32_t vok_vml_serv_GetMinN(int32_t* out);

/* Vector statistics (vsl) and data fitting (df): body(index, thread, threads, context) for each index from 0
 * to n - 1. A thread count below 1 or above the limit means the limit. */
typedef void (*vok_index_body)(int64_t index, int64_t thread, int64_t threads, void* context);
typedef int64_t (*vok_ordered_body)(int64_t a, int64_t b, int64_t c, void* context);

/* Runs the body for all indices side by side. 0 <= thread < threads holds in each call of it, and no two calls
 * with the same thread run at the same time. */
void vok_vsl_serv_threader_for(int64_t n, int64_t threads, void* context, vok_index_body body);
void vok_df_serv_threader_for(int64_t n, int64_t threads, void* context, vok_index_body body);

/* Runs the body for one index after the other, as thread 0 of 1. */
void vok_vsl_serv_threader_for_ordered(int64_t n, int64_t threads, void* context, vok_index_body body);
void vok_df_serv_threader_for_ordered(int64_t n, int64_t threads, void* context, vok_index_body body);

/* Runs body(i, i, sections, context) for each section side by side; their number is limited like a thread count. */
void vok_vsl_serv_threader_sections(int64_t sections, void* context, vok_index_body body);
void vok_df_serv_threader_sections(int64_t sections, void* context, vok_index_body body);

/* Returns body(a, b, c, context). */
int64_t vok_vsl_serv_threader_ordered(int64_t a, int64_t b, int64_t c, void* context, vok_ordered_body body);
int64_t vok_df_serv_threader_ordered(int64_t a, int64_t b, int64_t c, void* context, vok_ordered_body body);

/* The limit: the threads of the calling thread's arena. */
int64_t vok_vsl_serv_threader_get_num_threads_limit(void);
int64_t vok_df_serv_threader_get_num_threads_limit(void);

/* Convolutions and transforms run their work as part 0 of 1 on the calling thread. */
typedef int64_t (*vok_part_body)(int64_t part, int64_t parts, void* context);
int64_t vok_conv_do_parallel(vok_part_body body, void* context);
int64_t vok_cfft_do_parallel(vok_part_body body, void* context);

/* Calls the compute function that the descriptor leads to, with all arguments. */
int64_t vok_cfft_compute_1d_c2c_9step_double(void* descriptor, void*, void*, void*, void*, void*);
int64_t vok_cfft_compute_1d_c2c_9step_single(void* descriptor, void*, void*, void*, void*, void*);

/* 1001: this form of transform isn't offered. */
int64_t vok_cfft_dsoi_create_par(void);
int64_t vok_cfft_dsoi_compute_par(void);

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
