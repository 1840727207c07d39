// The BLAS behind the core takes its workspace from a table under one lock, in every call, and threads fall asleep
// on that lock. The linker leads those requests here, where each processor keeps the workspace that it had last.
#include <sched.h>

#include <atomic>

extern "C" void* __real_blas_memory_alloc(int purpose);
extern "C" void __real_blas_memory_free(void* workspace);

namespace {

struct alignas(64) Slot {
    std::atomic<void*> workspace;
};

// All workspaces have the same size. Threads move between processors at any time, so a slot may be empty or full
// when it shouldn't; then the table serves.
std::atomic<void*>& kept()
{
    constexpr unsigned count = 64;
    static constinit Slot slots[count] = {};
    return slots[unsigned(sched_getcpu()) % count].workspace;
}

}  // namespace

extern "C" void* __wrap_blas_memory_alloc(int purpose)
{
    void* const workspace = kept().exchange(nullptr, std::memory_order_acquire);
    return workspace ? workspace : __real_blas_memory_alloc(purpose);
}

extern "C" void __wrap_blas_memory_free(void* workspace)
{
    if (void* const other = kept().exchange(workspace, std::memory_order_acq_rel)) __real_blas_memory_free(other);
}
