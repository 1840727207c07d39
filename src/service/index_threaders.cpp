// Loops of vector statistics and data fitting: the core's function runs once for each index.
#include <vok/threaders.h>

#include <oneapi/tbb/blocked_range.h>
#include <oneapi/tbb/parallel_for.h>
#include <oneapi/tbb/partitioner.h>
#include <oneapi/tbb/task_arena.h>

#include <atomic>

using vok::i64;

namespace {

i64 thread_limit() { return tbb::this_task_arena::max_concurrency(); }

i64 clamped(i64 threads) { return threads < 1 || threads > thread_limit() ? thread_limit() : threads; }

template <class Partitioner, class Task> void for_each(i64 n, Partitioner&& partitioner, const Task& task)
{
    if (n < 1) return;
    tbb::parallel_for(
        tbb::blocked_range<i64>(0, n),
        [&](const tbb::blocked_range<i64>& range) {
            for (i64 i = range.begin(); i < range.end(); ++i) task(i);
        },
        partitioner);
}

// Every index is a thread of its own.
void run_indexed(i64 n, void* context, vok_index_body body)
{
    for_each(n, tbb::auto_partitioner(), [=](i64 i) { body(i, i, n, context); });
}

// The thread is the worker that the index happens to run on.
template <class Partitioner> void run_on_workers(i64 n, void* context, vok_index_body body, Partitioner&& partitioner)
{
    for_each(n, partitioner, [=, limit = thread_limit()](i64 i) {
        body(i, tbb::this_task_arena::current_thread_index(), limit, context);
    });
}

// Neighbouring indices share a thread and run there in order.
void run_chunked(i64 n, i64 threads, void* context, vok_index_body body)
{
    if (n < 1) return;
    const i64 chunk = n / threads + 1, chunks = (n + chunk - 1) / chunk;
    for_each(chunks, tbb::auto_partitioner(), [=](i64 c) {
        for (i64 i = c * chunk; i < n && i < (c + 1) * chunk; ++i) body(i, c, chunks, context);
    });
}

}  // namespace

extern "C" {

void vok_vsl_serv_threader_for(i64 n, i64 threads, void* context, vok_index_body body)
{
    // Remembers from call to call which worker had which index. It serves one loop at a time; a loop that
    // finds it busy goes without.
    static tbb::affinity_partitioner placement;
    static constinit std::atomic_flag busy;

    threads = clamped(threads);
    if (threads < thread_limit())
        return n == threads ? run_indexed(n, context, body) : run_chunked(n, threads, context, body);
    if (busy.test_and_set(std::memory_order_acquire)) return run_on_workers(n, context, body, tbb::auto_partitioner());
    run_on_workers(n, context, body, placement);
    busy.clear(std::memory_order_release);
}

void vok_df_serv_threader_for(i64 n, i64 threads, void* context, vok_index_body body)
{
    if (clamped(threads) < thread_limit()) return run_indexed(n, context, body);
    run_on_workers(n, context, body, tbb::static_partitioner());
}

void vok_vsl_serv_threader_for_ordered(i64 n, i64, void* context, vok_index_body body)
{
    for (i64 i = 0; i < n; ++i) body(i, 0, 1, context);
}

void vok_vsl_serv_threader_sections(i64 sections, void* context, vok_index_body body)
{
    run_indexed(clamped(sections), context, body);
}

i64 vok_vsl_serv_threader_ordered(i64 a, i64 b, i64 c, void* context, vok_ordered_body body)
{
    return body(a, b, c, context);
}

i64 vok_vsl_serv_threader_get_num_threads_limit(void) { return thread_limit(); }

i64 vok_conv_do_parallel(vok_part_body body, void* context) { return body(0, 1, context); }

i64 vok_cfft_compute_1d_c2c_9step_double(void* descriptor, void* a, void* b, void* c, void* d, void* e)
{
    using Compute = i64 (*)(void*, void*, void*, void*, void*, void*);
    constexpr i64 implementation_at = 152, compute_at = 32;  // bytes
    const char* const implementation = *reinterpret_cast<char**>(static_cast<char*>(descriptor) + implementation_at);
    return (*reinterpret_cast<const Compute*>(implementation + compute_at))(descriptor, a, b, c, d, e);
}

i64 vok_cfft_dsoi_create_par(void) { return 1001; }

// Where two families have the same function, it has both names.
#define ALSO(original) [[gnu::alias(#original)]]
ALSO(vok_vsl_serv_threader_for_ordered)
void vok_df_serv_threader_for_ordered(i64, i64, void*, vok_index_body);
ALSO(vok_vsl_serv_threader_sections) void vok_df_serv_threader_sections(i64, void*, vok_index_body);
ALSO(vok_vsl_serv_threader_ordered) i64 vok_df_serv_threader_ordered(i64, i64, i64, void*, vok_ordered_body);
ALSO(vok_vsl_serv_threader_get_num_threads_limit) i64 vok_df_serv_threader_get_num_threads_limit(void);
ALSO(vok_conv_do_parallel) i64 vok_cfft_do_parallel(vok_part_body, void*);
ALSO(vok_cfft_compute_1d_c2c_9step_double)
i64 vok_cfft_compute_1d_c2c_9step_single(void*, void*, void*, void*, void*, void*);
ALSO(vok_cfft_dsoi_create_par) i64 vok_cfft_dsoi_compute_par(void);
#undef ALSO

}  // extern "C"
