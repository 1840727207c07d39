// The BLAS behind the core asks for a workspace in nearly every call. Its own come from a table under one lock, which
// some hundred threads overflow. So the linker leads those requests here, where each processor keeps the workspace
// that it had last.
#include <sched.h>
#include <sys/mman.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <iterator>

namespace {

// What that BLAS is built for (its BUFFER_SIZE). A call touches only what its matrices need.
constexpr size_t workspace_size = size_t(128) << 20;

struct alignas(64) Slot {
    std::atomic<void*> workspace;
};

constinit Slot kept[1024] = {};  // further processors share them

// Threads are interrupted in the middle of a call and move between processors, so a slot may be empty or full when it
// shouldn't. These serve then. What a burst of threads leaves beyond them goes back to the system.
constinit Slot spare[32] = {};

constinit std::atomic<int> mapped = 0;

Slot& kept_here() { return kept[unsigned(sched_getcpu()) % std::size(kept)]; }

template <size_t count> void* take_any(Slot (&slots)[count])
{
    for (Slot& slot : slots)
        if (slot.workspace.load())
            if (void* const workspace = slot.workspace.exchange(nullptr)) return workspace;
    return nullptr;
}

void* map_workspace()
{
    ++mapped;  // before it is: a thread that gets none meanwhile can wait for this one
    void* const workspace = mmap(nullptr, workspace_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (workspace != MAP_FAILED) return workspace;
    --mapped;
    return nullptr;
}

// Without memory for another one, that of an idle processor serves, or the first that a call gives back. The last
// one is never unmapped.
void* wait_for_workspace()
{
    while (mapped > 0) {
        if (void* const workspace = take_any(kept)) return workspace;
        if (void* const workspace = take_any(spare)) return workspace;
        sched_yield();
    }
    std::fputs("vok_core: no memory for the workspace of a BLAS call\n", stderr);
    std::abort();
}

}  // namespace

extern "C" void* __wrap_blas_memory_alloc(int user)
{
    // At load, some versions ask for the workspace of a thread of their own. There is none.
    if (user == 2) return nullptr;
    if (void* const workspace = kept_here().workspace.exchange(nullptr)) return workspace;
    if (void* const workspace = take_any(spare)) return workspace;
    if (void* const workspace = map_workspace()) return workspace;
    return wait_for_workspace();
}

extern "C" void __wrap_blas_memory_free(void* workspace)
{
    workspace = kept_here().workspace.exchange(workspace);
    if (!workspace) return;
    for (Slot& slot : spare)
        if (void* none = nullptr; slot.workspace.compare_exchange_strong(none, workspace)) return;
    munmap(workspace, workspace_size);
    --mapped;
}
