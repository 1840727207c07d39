// Where transforms take their memory from: the core's heap, or an arena that the caller provides and from
// which blocks are cut one after the other and never given back.
#pragma once

#include <vok/core_service.h>
#include <vok/transforms.h>

#include <cstring>

namespace vok::dft {

// An inactive arena hands out nothing but counts what it would have to hold.
struct Arena {
    char* next;
    i64 active;
};

struct MemoryHooks {
    void* (*malloc)(size_t bytes, i64 alignment, Arena*);
    void* (*calloc)(size_t count, size_t size, i64 alignment, Arena*);
    void* (*allocate)(size_t bytes, i64 alignment, Arena*);
    void (*free)(void*);
    void (*deallocate)(void*);
};

constexpr MemoryHooks heap = {
    [](size_t bytes, i64 alignment, Arena*) { return vok_serv_malloc(bytes, i32(alignment)); },
    [](size_t count, size_t size, i64 alignment, Arena* arena) {
        return vok_serv_calloc(count, size, i32(alignment), arena);
    },
    [](size_t bytes, i64 alignment, Arena*) { return vok_serv_allocate(bytes, i32(alignment)); },
    vok_serv_free,
    vok_serv_deallocate,
};

// Blocks start at multiples of 64 bytes from the arena's start, whatever alignment is asked for.
inline char* cut_from(Arena& arena, size_t bytes)
{
    char* const block = arena.next;
    arena.next += (bytes + 63) / 64 * 64;
    return block;
}

inline const MemoryHooks in_arena = {
    [](size_t bytes, i64, Arena* arena) -> void* {
        char* const block = cut_from(*arena, bytes);
        return arena->active ? block : nullptr;
    },
    [](size_t count, size_t size, i64, Arena* arena) -> void* {
        char* const block = cut_from(*arena, count * size);
        return arena->active ? std::memset(block, 0, count * size) : nullptr;
    },
    [](size_t bytes, i64, Arena* arena) -> void* { return cut_from(*arena, bytes); },
    [](void*) {},
    [](void*) {},
};

// The hooks of one call: whoever has no arena is served from the heap, so that a descriptor with an arena
// never takes the memory away from the others.
inline const MemoryHooks& memory_hooks(const Arena* arena) { return arena ? in_arena : heap; }

// A block from the hooks for the length of a scope.
class HookedBlock {
public:
    HookedBlock(const MemoryHooks& hooks, size_t bytes, i64 alignment, Arena* arena = nullptr)
        : hooks_(hooks), block_(hooks.allocate(bytes, alignment, arena))
    {
    }
    ~HookedBlock() { hooks_.deallocate(block_); }
    HookedBlock(const HookedBlock&) = delete;
    HookedBlock& operator=(const HookedBlock&) = delete;

    void* get() const { return block_; }

private:
    const MemoryHooks& hooks_;
    void* block_;
};

}  // namespace vok::dft
