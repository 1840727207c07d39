/* Small services around the direct sparse solver: its thread counts, panel counters, a sort and a job queue. None
 * of them allocates or locks. Names with lp64 take 32-bit indices, the others 64-bit ones; a name with sp is a
 * second name of the routine without it. */
#ifndef VOK_SOLVER_SERVICES_H
#define VOK_SOLVER_SERVICES_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>
#include <vok/rows/solver_index_names.h>

/* What has become of a record of a job queue, and the marker of an emptied one. */
enum { VOK_PDS_JOB_EMPTY = 0, VOK_PDS_JOB_POSTED = 1, VOK_PDS_JOB_TAKEN = 2 };
enum { VOK_PDS_JOB_MARKER = 0x4F4F };

/* The last thing worth telling that happened to a queue. No routine depends on it. */
enum { VOK_PDS_QUEUE_OPEN = 0, VOK_PDS_QUEUE_DRAINED = 1, VOK_PDS_QUEUE_SOFT_LIMIT = 2, VOK_PDS_QUEUE_HARD_LIMIT = 3 };

/* One slot of a job queue. All but the state is the caller's, and is only copied and cleared. */
typedef struct vok_pds_job_record {
    unsigned char payload[80];
    int64_t aux_word;
    uint16_t marker;
    int32_t state;
} vok_pds_job_record;

/* The head of a job queue. Its records are an array of the caller's; one thread at a time may use them. */
typedef struct vok_pds_job_poster {
    int64_t head, tail; /* the jobs posted and taken since it was last emptied */
    int64_t capacity, reserve;
    int64_t user_word;
    int32_t state;
    int64_t* side_words; /* reserve words of the caller's, cleared with the queue */
} vok_pds_job_poster;

/* The same with 32-bit indices. */
typedef struct vok_pds_lp64_job_poster {
    int32_t head, tail;
    int32_t capacity, reserve;
    int32_t user_word;
    int32_t state;
    int32_t* side_words;
} vok_pds_lp64_job_poster;

#ifdef __cplusplus
extern "C" {
#endif

/* Whether the solver may fit the number of threads to the problem: always 1. */
int64_t vok_pds_get_dynamic_vavoviv(void);
/* Whether the solver may fit the number of threads to the problem: always 1. */
int32_t vok_pds_lp64_get_dynamic_vavoviv(void);

/* The most threads that the solver starts on its own, beside those of the scheduler: always 1, the caller's. */
int32_t vok_pds_vavoviv_max_threads(void);
/* A second name of vok_pds_vavoviv_max_threads. */
int32_t vok_pds_lp64_vavoviv_max_threads(void);

#define ROUTINE(solver, result, name, ...) result VOK_INDEXED_##solver(name)(VOK_LIST(VALUES, __VA_ARGS__));
#define VOK_INDEX_FILE <vok/rows/solver_services.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE

#define ROUTINE(solver, result, name, ...)                            \
    result VOK_INDEXED_##solver(name)(VOK_LIST(VALUES, __VA_ARGS__)); \
    result VOK_INDEXED_##solver##_SP(name)(VOK_LIST(VALUES, __VA_ARGS__));
#define VOK_INDEX_FILE <vok/rows/solver_queue.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
