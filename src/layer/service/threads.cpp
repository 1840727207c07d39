// How many threads a call may use: the calling thread's cap, or else the machine's physical cores.
#include "layer/service/threads.hpp"

#include <algorithm>
#include <atomic>

#include "layer/service/found_once.hpp"
#include "layer/service/lifetime.hpp"
#include "layer/service/platform.hpp"
#include "layer/service/testing.h"

namespace vok {

namespace {

// Made when a cap is first read or set. As long as the system has no slot left, no thread has a cap.
constinit std::atomic<platform::ThreadSlot> kept_slot;

// Threads may race to make the slot without a lock: each creates one, the exchange lets a single
// one in, and the losers free theirs. All caps thus live under the same key.
platform::ThreadSlot cap_slot()
{
    platform::ThreadSlot slot = kept_slot;
    if (slot.exists()) return slot;
    const auto created = platform::ThreadSlot::create();
    if (!created.exists()) return created;
    // A failed exchange has put the winner's slot into `slot`, which is therefore the one to
    // return.
    if (!kept_slot.compare_exchange_strong(slot, created)) {  // another thread was first
        created.free();
        return slot;
    }
    // Only the winner gets here, so the key is registered for release once. The handler takes the
    // slot out of kept_slot before freeing the key, so that later calls don't pick up a freed one.
    register_exit_handler([](i64) { kept_slot.exchange({}).free(); }, 0);
    return created;
}

i32 thread_cap() { return i32(cap_slot().get()); }

struct Topology {
    i32 nodes, cores_per_node, hyper_threads, logical;
};

// Two nodes with 16 cores and 32 logical processors give 2, 8, 1 and 32. Nodes count as at least
// 1, which also keeps the division defined; a remainder is dropped, so 16 cores on 3 nodes give 5
// each.
Topology topology_of(const platform::Processors& found)
{
    const i32 nodes = std::max(found.nodes, 1);
    return {nodes, std::max(found.cores / nodes, 1), found.cores != found.logical, found.logical};
}

constinit FoundOnce<Topology> kept_topology;

Topology topology()
{
    return kept_topology.get([] {
        // When the system doesn't tell, the machine counts as one node with one core, and calls
        // get one thread.
        return topology_of(platform::count_processors().value_or(platform::Processors{1, 1, 1}));
    });
}

}  // namespace

}  // namespace vok

using namespace vok;

extern "C" {

i32 vok_serv_get_max_threads(void)
{
    const i32 cap = thread_cap();
    // A cap of 0, the state of a thread that never set one, or below 0 means the physical cores.
    return cap > 0 ? cap : topology().nodes * topology().cores_per_node;
}

// Returns the previous cap, 0 if there was none, so that a caller such as ThreadCap can put it
// back.
i32 vok_serv_set_num_threads_local(i32 n)
{
    const auto slot = cap_slot();
    const i32 before = i32(slot.get());
    slot.set(n);
    return before;
}

i32 vok_serv_get_ncpus(void) { return topology().nodes; }
i32 vok_serv_get_ncorespercpu(void) { return topology().cores_per_node; }
i32 vok_serv_get_ht(void) { return topology().hyper_threads; }
i32 vok_serv_get_nlogicalcores(void) { return topology().logical; }
i32 vok_serv_get_thread_layer(void) { return 4; }

// These settings are accepted without effect, and their getters answer constants.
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
    // Replaces the topology even if it has been found already.
    kept_topology.keep(topology_of({nodes, cores, logical}));
}

}  // extern "C"
