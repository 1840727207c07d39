// The allocator: aligned blocks that know their own size, so that realloc can move them.
#include <sys/mman.h>
#include <vok/core_service.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#ifdef __SANITIZE_ADDRESS__
#    include <sanitizer/asan_interface.h>
#endif

#include "core/testing.h"

using vok::i32;
using vok::i64;

namespace {

// Complex matrix-vector kernels read a little past their operands, so every block has slack behind it.
constexpr size_t slack = 64;

// Large blocks come fresh from the system each time, and it hands out pages of 4 KiB at a price above that
// of using them. From this size on, blocks ask for pages of 2 MiB.
constexpr size_t huge_page = size_t(2) << 20, large_block = 2 * huge_page;

// Stands right before the address that the caller gets.
struct Header {
    void* start;
    size_t bytes;
};

Header* header_of(void* block) { return static_cast<Header*>(block) - 1; }

// The address sanitizer would take the padding for a part of the block, and miss every short overrun. It doesn't watch
// the kernels that need the slack.
void forbid([[maybe_unused]] const char* first, [[maybe_unused]] const char* end)
{
#ifdef __SANITIZE_ADDRESS__
    __asan_poison_memory_region(first, size_t(end - first));
#endif
}

// The C library hands freed memory back to the system at once, until it has seen a larger block come and go: it then
// keeps twice that (mallopt(3), M_MMAP_THRESHOLD). A loop over small problems, none of which has such a block, would
// get all its pages anew each time, and spend most of its time on that. But each thread may keep as much: 24 MiB here
// left a program with 32 threads three times the memory, and hardly a loop was faster.
void keep_freed_memory()
{
    static constinit std::atomic<bool> done = false;
    if (done.load(std::memory_order_relaxed) || done.exchange(true)) return;
    void* volatile block = std::malloc(size_t(8) << 20);  // volatile, or the compiler drops it
    std::free(block);
}

std::atomic<i64> allocations_left = -1;  // negative: no limit

bool refused()
{
    i64 left = allocations_left.load(std::memory_order_relaxed);
    while (left > 0 && !allocations_left.compare_exchange_weak(left, left - 1)) {
    }
    return left == 0;
}

}  // namespace

extern "C" {

void vok_core_test_fail_allocations_after(i64 count) { allocations_left = count; }

void* vok_serv_malloc(size_t bytes, i32 alignment)
{
    keep_freed_memory();
    const bool large = bytes >= large_block;
    const size_t unit = std::max(large ? huge_page : 64, alignment > 0 ? std::bit_ceil(size_t(alignment)) : 0);
    if (bytes > PTRDIFF_MAX - 3 * unit - slack || refused()) return nullptr;
    const size_t padded = bytes + (large ? 3 : 2) * unit + slack;
    void* start = std::malloc(padded);
    if (!start) return nullptr;
    const auto first = reinterpret_cast<uintptr_t>(start) + sizeof(Header);
    void* block = reinterpret_cast<void*>((first + unit - 1) & ~(unit - 1));
    if (large) madvise(block, (bytes + huge_page - 1) / huge_page * huge_page, MADV_HUGEPAGE);
    *header_of(block) = {start, bytes};
    forbid(static_cast<char*>(block) + bytes, static_cast<char*>(start) + padded);
    return block;
}

void vok_serv_free(void* block)
{
    if (block) std::free(header_of(block)->start);
}

void* vok_serv_calloc(size_t count, size_t size, i32 alignment, void*)
{
    size_t bytes;
    if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
    void* block = vok_serv_malloc(bytes, alignment);
    if (block) std::memset(block, 0, bytes);
    return block;
}

void* vok_serv_realloc(void* block, size_t bytes)
{
    void* moved = vok_serv_malloc(bytes, 0);
    if (!moved || !block) return moved;
    std::memcpy(moved, block, std::min(bytes, header_of(block)->bytes));
    vok_serv_free(block);
    return moved;
}

void* vok_serv_allocate(size_t bytes, i32 alignment) { return vok_serv_malloc(bytes, alignment); }

void vok_serv_deallocate(void* block) { vok_serv_free(block); }

i32 vok_serv_check_ptr(const void* pointer, const char*) { return pointer == nullptr; }

i32 vok_serv_check_ptr_and_warn(const void* pointer, const char* routine)
{
    if (pointer) return 0;
    std::fprintf(stderr, "vok warning: not enough memory for %s\n", routine);
    return 1;
}

}  // extern "C"
