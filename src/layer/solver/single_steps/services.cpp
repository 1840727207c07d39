// What the solver answers about threads, its panel counters, and a job queue in arrays of the caller's.
#include <vok/service.h>
#include <vok/solver_services.h>

#include <algorithm>

#include "core/solver/sort_index.hpp"
#include "layer/solver/single_steps/indexed_export.hpp"

namespace vok::solver {

namespace {

template <class I> void pds_get_num_threads(I* threads) { *threads = vok_serv_get_max_threads(); }
template <class I> void pds_get_omp_num_threads(I* threads) { *threads = 1; }
template <class I> void cpds_get_num_threads(I* threads) { *threads = 1; }

// The scheduler places the threads, whatever nodes the machine has.
void pds_get_active_numas(const void*, i32* node, i64* first, i64* second, i64* third)
{
    *node = -1;
    *first = *second = *third = 0;
}

template <class I> void qsort_index(I* keys, I count) { sort_index(keys, count); }

// Selectors 0 and 1 hand out the counter's value from before the step. Any other leaves both the
// panel and the counter untouched.
void get_panel(i64* panel, i64* counter, uint32_t selector)
{
    if (selector <= 1) *panel = (*counter)++;
}

void get_inv_panel(i64* panel, i64* counter, uint32_t selector)
{
    if (selector <= 1) *panel = (*counter)--;
}

using Job = vok_pds_job_record;

constexpr i32 no_slot = -1, queue_full = -2;

// Clears as many side words as the reserve says, so the reserve has to be set before this is
// called. Capacity, reserve and user word survive a restart.
template <class Poster> void restart(Poster& poster, i32 state)
{
    poster.head = poster.tail = 0;
    std::fill_n(poster.side_words, poster.reserve, 0);
    poster.state = state;
}

template <class Poster, class I> void initialize_job_poster(Poster* poster, I capacity, I reserve, I user_word)
{
    poster->capacity = capacity;
    poster->reserve = reserve;
    poster->user_word = user_word;
    restart(*poster, VOK_PDS_QUEUE_OPEN);
}

void initialize_gemm_works(Job* records, i64 count)
{
    std::fill_n(records, count, Job{{}, 0, VOK_PDS_JOB_MARKER, VOK_PDS_JOB_EMPTY});
}

// Posts without force stop while the reserve and one more slot are still free. With a capacity of
// 10 and a reserve of 2, slots 0 to 6 are filled; the next post finds 3 left and gets no_slot.
// Force may still fill 7, 8 and 9.
template <class Poster, class I> void post_work(Poster* poster, const Job* job, Job* records, I* slot, I force)
{
    const i64 left = i64(poster->capacity) - poster->head;
    // The sum is made in 64 bits, so that a very large reserve can't overflow a narrow index. A
    // negative result counts as 0.
    const i64 kept = force ? 0 : std::max<i64>(poster->reserve + i64(1), 0);
    if (left <= kept) {
        *slot = left <= 1 ? queue_full : no_slot;
        // With at most one slot left, the refusal is reported as the hard limit, otherwise as the
        // soft one. The head doesn't move in either case.
        poster->state = left <= 1 ? VOK_PDS_QUEUE_HARD_LIMIT : VOK_PDS_QUEUE_SOFT_LIMIT;
        return;
    }
    *slot = poster->head++;
    records[*slot] = *job;
    records[*slot].state = VOK_PDS_JOB_POSTED;
}

template <class Poster, class I> void get_work(Poster* poster, Job* records, I* slot)
{
    // The range is tested before the record is read. A job that was taken is no longer marked as
    // posted, so asking for its slot again gives no_slot.
    if (*slot < 0 || *slot >= poster->capacity || records[*slot].state != VOK_PDS_JOB_POSTED) {
        *slot = no_slot;
        return;
    }
    records[*slot].state = VOK_PDS_JOB_TAKEN;
    // The tail counts the jobs taken. While they are taken in the order of posting, it is also the
    // slot of the next one, which get_any_work relies on.
    ++poster->tail;
}

template <class Poster, class I> void get_any_work(Poster* poster, Job* records, I* slot)
{
    *slot = poster->tail == poster->head ? no_slot : poster->tail;
    get_work(poster, records, slot);
}

template <class Poster> void notify_queue_drain(const void*, Poster* poster, Job* records)
{
    // The records are emptied too, or jobs from before the drain would still look posted once
    // their slots come up again.
    initialize_gemm_works(records, poster->capacity);
    restart(*poster, VOK_PDS_QUEUE_DRAINED);
}

}  // namespace

}  // namespace vok::solver

extern "C" {

int64_t vok_pds_get_dynamic_vavoviv(void) { return vok_serv_get_dynamic(); }
int32_t vok_pds_lp64_get_dynamic_vavoviv(void) { return vok_serv_get_dynamic(); }

int32_t vok_pds_vavoviv_max_threads(void) { return 1; }
int32_t vok_pds_lp64_vavoviv_max_threads(void) { return vok_pds_vavoviv_max_threads(); }

#define ROUTINE VOK_INDEXED_EXPORT
#define VOK_INDEX_FILE <vok/rows/solver_services.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE

// Each row of the queue is exported twice, under two sets of names with the same body.
#define ROUTINE(names, ...) VOK_INDEXED_EXPORT(names, __VA_ARGS__) VOK_INDEXED_EXPORT(names##_SP, __VA_ARGS__)
#define VOK_INDEX_FILE <vok/rows/solver_queue.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
