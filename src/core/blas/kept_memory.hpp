// Memory that a thread keeps: the kernels are called for small pieces, and fresh memory would cost more than their
// work.
#pragma once

#include <vok/core_service.h>

#include <cstddef>
#include <memory>

namespace vok::core {

// Null when there is none.
inline std::byte* kept_memory(i64 bytes)
{
    struct Free {
        void operator()(std::byte* block) const { vok_serv_free(block); }
    };
    thread_local std::unique_ptr<std::byte, Free> block;
    thread_local i64 size = 0;
    if (size < bytes) {
        block.reset();
        block.reset(static_cast<std::byte*>(vok_serv_malloc(size_t(bytes), 64)));
        size = block ? bytes : 0;
    }
    return block.get();
}

}  // namespace vok::core
