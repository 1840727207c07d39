// Arrays from the core's allocator, for code that builds many of them. Without memory they throw, and the exported
// function turns that into its status. Where a routine has a road without the workspace, Buffer is the simpler tool.
#pragma once

#include <vok/core_service.h>

#include <exception>
#include <new>
#include <vector>

#include "common/scalar.hpp"

namespace vok {

// What to catch where memory may be short: bad_alloc, and the length_error of an array that would be longer than any
// memory. They have no nearer base in common, and the standard library throws nothing else here.
using NoMemory = std::exception;

template <class T> struct CoreAllocator {
    using value_type = T;

    CoreAllocator() = default;
    template <class U> CoreAllocator(const CoreAllocator<U>&) {}

    T* allocate(size_t count)
    {
        void* const block = count <= PTRDIFF_MAX / sizeof(T) ? vok_serv_malloc(count * sizeof(T), alignof(T)) : nullptr;
        if (!block) throw std::bad_alloc();
        return static_cast<T*>(block);
    }
    void deallocate(T* block, size_t) { vok_serv_free(block); }

    // Numbers start without a value, so that the thread that fills them is the first to touch their pages.
    template <class U> void construct(U*) requires std::is_arithmetic_v<Real<U>> {}

    friend bool operator==(CoreAllocator, CoreAllocator) { return true; }
};

// Array<double>(n) holds n numbers without a value, Array<double>(n, 0.0) as many zeros.
template <class T> using Array = std::vector<T, CoreAllocator<T>>;

}  // namespace vok
