/* Services of the core library that the threading layer stands on. */
#ifndef VOK_CORE_SERVICE_H
#define VOK_CORE_SERVICE_H

#include <stddef.h>
#include <vok/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Memory. The alignment is a power of two, or 0 for any; null means that none could be had. A
 * request for 0 bytes gives a valid block. The caller returns each block with vok_serv_free or
 * vok_serv_deallocate, which are the same; `arena` isn't used. */
void* vok_serv_malloc(size_t bytes, int32_t alignment);
void* vok_serv_calloc(size_t count, size_t size, int32_t alignment, void* arena);
void* vok_serv_realloc(void* block, size_t bytes);
void vok_serv_free(void* block);
void* vok_serv_allocate(size_t bytes, int32_t alignment);
void vok_serv_deallocate(void* block);

/* 0 when the pointer is usable; the second prints a warning that names the routine when it isn't. */
int32_t vok_serv_check_ptr(const void* pointer, const char* routine);
int32_t vok_serv_check_ptr_and_warn(const void* pointer, const char* routine);

/* Takes and frees a lock that is one word, 0 when it is free; and gives the processor to another thread. */
void vok_serv_lock(int32_t* word);
void vok_serv_unlock(int32_t* word);
void vok_serv_thread_yield(void);

/* 1 if two option letters are the same but for their case, else 0. */
int32_t vok_serv_lsame(const char* letter, const char* other);

/* Reports on standard error that the argument at this position, from 1, is wrong; the name has `length` letters. */
void vok_serv_xerbla(const char* routine, const int64_t* position, int32_t length);

/* The length of a text, `limit` at the most; 0 for null. */
size_t vok_serv_strnlen_s(const char* text, size_t limit);

/* Prints the message with this number on standard error, followed by `count` texts. */
void vok_serv_print(int32_t level, int32_t message, int32_t count, ...);

/* Ends the process. */
void vok_serv_exit(int32_t code);

/* Time in seconds, and the progress report of long runs: a nonzero answer asks for a stop. */
double vok_serv_dsecnd(void);
int32_t vok_serv_progress(const int32_t* thread, const int32_t* percent, const char* text, int32_t length);

/* Sets the function that hears of the progress of long runs, for the whole process; null for none. Several threads
 * may call it at the same time. It gets up to 399 characters of the text. An answer other than 0 stops the run. Don't
 * call exit() instead: on one of oneTBB's threads it may crash. */
void vok_serv_set_progress(int32_t (*hear)(int32_t thread, int32_t percent, const char* text));

/* Reproducibility: what = -1 gives the mode word, what = 1 the code branch. */
#define VOK_CBWR_STRICT 0x10000
int32_t vok_serv_cbwr_get(int32_t what);

/* Sets the mode word for the whole process. With VOK_CBWR_STRICT in it, a call gives the same bits whenever it has
 * the same arguments and the same number of threads, whatever else is running. */
void vok_serv_cbwr_set(int32_t mode);

/* The machine: the code of its kind of processor, the bytes of its caches at levels 1 to 3, its clock in GHz. */
int32_t vok_serv_cpu_detect(void);
int64_t vok_serv_get_cache_size(int32_t level);
double vok_serv_get_max_cpu_frequency(void);

/* The bytes of the widest vectors that kernels may use on this machine: 32 or 64. */
int32_t vok_serv_get_vector_size(void);

/* What the verbose lines tell. An empty file name means standard output. */
typedef struct vok_version {
    int32_t major, minor, update, patch;
    const char *status, *build, *processor, *platform;
} vok_version;
void vok_serv_get_version(vok_version* version);
int32_t vok_serv_get_fast_mm_status(void);
const char* vok_serv_verbose_output_file_mode(void);

/* Has verbose lines appended to a file; null or an empty name means standard output. The name is copied. */
void vok_serv_set_verbose_output_file(const char* name);

/* Share i of n items cut into parts: returns its first item and stores its length. The second form
 * cuts between multiples of unit only. */
int64_t vok_serv_divbythreads(const int64_t* i, const int64_t* parts, const int64_t* n, int64_t* length);
int64_t vok_serv_divbythreadsnb(const int64_t* i, const int64_t* parts, const int64_t* n, const int64_t* unit,
                                int64_t* length);

/* The functions through which the cluster solver reaches MPI. The first call loads libvok_mpi.so from the folder of
 * this library; if that fails, it says why on standard error, and the answer is null. */
typedef void (*vok_mpi_wrapper)(void);
const vok_mpi_wrapper* vok_serv_get_mpi_wrappers(void);

#ifdef __cplusplus
}
#endif

#endif
