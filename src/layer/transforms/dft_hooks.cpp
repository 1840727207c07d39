// How the core's transforms reach this layer: a table of functions that each descriptor carries.
#include <vok/service.h>
#include <vok/solver_services.h>
#include <vok/transforms.h>

#include <atomic>
#include <cstddef>
#include <type_traits>

#include "layer/parallel/runner.hpp"

namespace vok::dft {

namespace {

// Every part runs, whatever the others return; the largest status above 0 is the result.
i64 run_parts(i64 parts, vok_dft_part part, void* context)
{
    if (parts <= 1) return part(0, 1, context);
    std::atomic<i64> status = 0;
    run_parallel(parts, [&](i64 number) {
        const i64 result = part(number, parts, context);
        i64 largest = status.load(std::memory_order_relaxed);
        while (result > largest && !status.compare_exchange_weak(largest, result, std::memory_order_relaxed)) {
        }
    });
    return status;
}

// These shapes of work aren't shared here: the one part does it all.
i64 run_once3(i64, i64, i64 (*part)(i64, i64, void*), void* context) { return part(0, 1, context); }
i64 run_once4(i64, i64 (*part)(i64, i64, i64, void*), void* context) { return part(0, 0, 1, context); }
i64 run_once6(i64, i64, i64, i64 (*part)(i64, i64, i64, i64, i64, void*), void* context)
{
    return part(0, 1, 0, 1, 0, context);
}

static_assert(sizeof(vok_dft_thread_hooks) == 14 * 8 && offsetof(vok_dft_node, hooks) == 0xa0);

}  // namespace

}  // namespace vok::dft

using namespace vok;

extern "C" {

void vok_cfft_dsoi_free_par(void) {}
i32 vok_trans_vok_cimatcopy_square_t_par(void) { return 0; }

#define SECOND_NAME(result, name, first) [[gnu::alias(#first)]] result name(void);
SECOND_NAME(void, vok_pds_metis_createcoarsegraph_omp, vok_cfft_dsoi_free_par)
SECOND_NAME(void, vok_pds_metis_createcoarsegraphnomask_omp, vok_cfft_dsoi_free_par)
SECOND_NAME(void, vok_pds_lp64_metis_createcoarsegraph_omp, vok_cfft_dsoi_free_par)
SECOND_NAME(void, vok_pds_lp64_metis_createcoarsegraphnomask_omp, vok_cfft_dsoi_free_par)
SECOND_NAME(i32, vok_trans_vok_dimatcopy_square_t_par, vok_trans_vok_cimatcopy_square_t_par)
SECOND_NAME(i32, vok_trans_vok_simatcopy_square_t_par, vok_trans_vok_cimatcopy_square_t_par)
SECOND_NAME(i32, vok_trans_vok_zimatcopy_square_t_par, vok_trans_vok_cimatcopy_square_t_par)
#undef SECOND_NAME

// Without a lock, which would stay closed in a child that is forked meanwhile. Threads that fill the same table write
// the same.
void vok_dft_bless_node_thr(vok_dft_node* node)
{
    vok_dft_thread_hooks& hooks = *node->hooks;
    if (std::atomic_ref(hooks.get_dynamic).load(std::memory_order_acquire)) return;
    const auto set = [](auto& hook, std::remove_reference_t<decltype(hook)> function) {
        std::atomic_ref(hook).store(function, std::memory_order_release);
    };
    set(hooks.set_dynamic, vok_serv_set_dynamic);
    set(hooks.get_max_threads, vok_serv_get_max_threads);
    set(hooks.get_cores_per_cpu, vok_serv_get_ncorespercpu);
    set(hooks.get_cpus, vok_serv_get_ncpus);
    set(hooks.run_domains, dft::run_parts);
    set(hooks.run, dft::run_parts);
    set(hooks.run_once4, dft::run_once4);
    set(hooks.run_once4_too, dft::run_once4);
    set(hooks.run_once6, dft::run_once6);
    set(hooks.ignore, vok_cfft_dsoi_free_par);
    set(hooks.return_zero, vok_trans_vok_cimatcopy_square_t_par);
    set(hooks.run_once3, dft::run_once3);
    set(hooks.get_dynamic, vok_pds_lp64_get_dynamic_vavoviv);  // tells that all are there
}

}  // extern "C"
