// Loops of vector statistics and data fitting: the caller's function runs once for each index.
#include <vok/threaders.h>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"

using namespace vok;

namespace {

// Several ranges for each thread let the fast ones take more.
constexpr i64 ranges_per_thread = 8;

i64 clamped(i64 threads) { return threads < 1 || threads > arena_size() ? arena_size() : threads; }

template <class Task> void for_each(i64 n, i64 ranges, const Task& task)
{
    ranges = std::min(n, ranges);
    run_parallel(ranges, [&](i64 range, i64 runner) {
        const Slice indices = slice_even(n, ranges, range);
        for (i64 i = indices.first; i < indices.first + indices.size; ++i) task(i, runner);
    });
}

// Every index is a thread of its own.
void run_indexed(i64 n, void* context, vok_index_body body)
{
    for_each(n, ranges_per_thread * arena_size(), [=](i64 i, i64) { body(i, i, n, context); });
}

// The thread is the runner that the index happens to run on: mostly the one that had it in the call before.
void run_on_workers(i64 n, i64 ranges, void* context, vok_index_body body)
{
    for_each(n, ranges, [=, threads = arena_size()](i64 i, i64 runner) { body(i, runner, threads, context); });
}

// Neighbouring indices share a thread and run there in order.
void run_chunked(i64 n, i64 threads, void* context, vok_index_body body)
{
    if (n < 1) return;
    const i64 chunk = n / threads + 1, chunks = (n + chunk - 1) / chunk;
    run_parallel(chunks, [=](i64 c) {
        for (i64 i = c * chunk; i < n && i < (c + 1) * chunk; ++i) body(i, c, chunks, context);
    });
}

}  // namespace

extern "C" {

void vok_vsl_serv_threader_for(i64 n, i64 threads, void* context, vok_index_body body)
{
    threads = clamped(threads);
    if (threads < arena_size())
        return n == threads ? run_indexed(n, context, body) : run_chunked(n, threads, context, body);
    run_on_workers(n, ranges_per_thread * threads, context, body);
}

void vok_df_serv_threader_for(i64 n, i64 threads, void* context, vok_index_body body)
{
    if (clamped(threads) < arena_size()) return run_indexed(n, context, body);
    run_on_workers(n, arena_size(), context, body);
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

i64 vok_vsl_serv_threader_get_num_threads_limit(void) { return arena_size(); }

i64 vok_conv_do_parallel(vok_part_body body, void* context) { return body(0, 1, context); }

i64 vok_cfft_compute_1d_c2c_9step_double(void* descriptor, void* a, void* b, void* c, void* d, void* e)
{
    using Compute = i64 (*)(void*, void*, void*, void*, void*, void*);
    constexpr i64 implementation_at = 152, compute_at = 32;  // bytes
    const char* const implementation = *reinterpret_cast<char**>(static_cast<char*>(descriptor) + implementation_at);
    return (*reinterpret_cast<const Compute*>(implementation + compute_at))(descriptor, a, b, c, d, e);
}

i64 vok_cfft_dsoi_create_par(void)
{
    constexpr i64 not_offered = 1001;
    return not_offered;
}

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
