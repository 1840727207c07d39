// How many threads a call may use: the calling thread's cap, or else the machine's physical cores.
#include "layer/service/threads.hpp"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "layer/service/lifetime.hpp"
#include "layer/service/platform.hpp"
#include "layer/service/testing.h"

namespace vok {

namespace {

// Made when a cap is first read or set. As long as the system has no slot left, no thread has a cap.
constinit std::mutex slot_lock;
constinit std::atomic<bool> slot_ready = false;
platform::ThreadSlot slot;

bool ensure_slot()
{
    if (slot_ready.load(std::memory_order_acquire)) return true;
    const std::scoped_lock lock(slot_lock);
    if (slot_ready.load(std::memory_order_relaxed)) return true;
    const auto created = platform::ThreadSlot::create();
    if (!created) return false;
    slot = *created;
    slot_ready.store(true, std::memory_order_release);
    register_exit_handler(
        [](i64) {
            if (slot_ready.exchange(false)) slot.free();
        },
        0);
    return true;
}

i32 thread_cap() { return ensure_slot() ? i32(slot.get()) : 0; }

struct Topology {
    i32 nodes, cores_per_node, hyper_threads, logical;
};

constinit std::mutex topology_lock;
constinit std::atomic<bool> topology_known = false;
Topology known_topology;

void store_topology(i32 nodes, i32 cores, i32 logical)
{
    nodes = std::max(nodes, 1);
    known_topology = {nodes, std::max(cores / nodes, 1), cores != logical, logical};
    topology_known.store(true, std::memory_order_release);
}

const Topology& topology()
{
    if (!topology_known.load(std::memory_order_acquire)) {
        // Without the lock: a child that is forked meanwhile would find it closed for good.
        const auto found = platform::count_processors().value_or(platform::Processors{1, 1, 1});
        const std::scoped_lock lock(topology_lock);
        if (!topology_known.load(std::memory_order_relaxed)) store_topology(found.nodes, found.cores, found.logical);
    }
    return known_topology;
}

}  // namespace

}  // namespace vok

using namespace vok;

extern "C" {

i32 vok_serv_get_max_threads(void)
{
    const i32 cap = thread_cap();
    return cap > 0 ? cap : topology().nodes * topology().cores_per_node;
}

i32 vok_serv_set_num_threads_local(i32 n)
{
    const i32 before = thread_cap();
    if (slot_ready.load(std::memory_order_acquire)) slot.set(n);
    return before;
}

i32 vok_serv_get_ncpus(void) { return topology().nodes; }
i32 vok_serv_get_ncorespercpu(void) { return topology().cores_per_node; }
i32 vok_serv_get_ht(void) { return topology().hyper_threads; }
i32 vok_serv_get_nlogicalcores(void) { return topology().logical; }
i32 vok_serv_get_thread_layer(void) { return 4; }

void vok_serv_set_num_threads(i32) {}
void vok_serv_set_dynamic(i32) {}
i32 vok_serv_get_dynamic(void) { return 1; }
void vok_serv_set_num_stripes(i32) {}
i32 vok_serv_get_num_stripes(void) { return 1; }
i32 vok_serv_domain_set_num_threads(i32, i32) { return 1; }
i32 vok_serv_domain_get_max_threads(i32) { return 1; }
i32 vok_serv_omp_in_parallel(void) { return 0; }

#define SECOND_NAME(result, name, ...) [[gnu::alias("vok_serv_" #name)]] result vok_serv_vok_##name(__VA_ARGS__);
SECOND_NAME(i32, get_max_threads, void)
SECOND_NAME(i32, set_num_threads_local, i32)
SECOND_NAME(void, set_num_threads, i32)
SECOND_NAME(void, set_dynamic, i32)
SECOND_NAME(i32, get_dynamic, void)
SECOND_NAME(i32, domain_set_num_threads, i32, i32)
SECOND_NAME(i32, domain_get_max_threads, i32)
#undef SECOND_NAME

void vok_thread_test_set_topology(i32 nodes, i32 cores, i32 logical)
{
    const std::scoped_lock lock(topology_lock);
    store_topology(nodes, cores, logical);
}

}  // extern "C"
