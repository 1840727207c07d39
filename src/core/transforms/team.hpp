// How transforms share their work among the threads that the layer's hooks offer.
#pragma once

#include <vok/core_dft.h>

#include <new>

#include "common/array.hpp"
#include "common/split.hpp"

namespace vok::core::fft {

// A part transforms this many points at least, some 20 us of work.
constexpr i64 least_points = 1 << 14;

// Without hooks it is the calling thread alone.
struct TransformTeam {
    const vok_dft_thread_hooks* hooks = nullptr;

    i64 threads() const { return hooks && hooks->run && hooks->get_max_threads ? hooks->get_max_threads() : 1; }

    // Calls body(first, last) for shares of `items`, each as much work as a transform of so many points. When a
    // body throws std::bad_alloc, so does this.
    template <class Body> void share(i64 items, i64 points, const Body& body) const
    {
        if (items < 1) return;
        const i64 worth = std::min(items, items * points / least_points), most = worth > 1 ? threads() : 1;
        if (most == 1) return body(i64(0), items);
        struct Context {
            const Body& body;
            i64 items;
        } context{body, items};
        const auto part = [](i64 number, i64 parts, void* data) -> i64 {
            const Context& own = *static_cast<Context*>(data);
            const Slice share = slice_even(own.items, parts, number);
            try {
                own.body(share.first, share.first + share.size);
                return 0;
            } catch (const NoMemory&) {
                return VOK_DFT_NO_MEMORY;
            }
        };
        // More parts than threads, so that the faster cores take more of them.
        if (hooks->run(std::min(worth, 4 * most), part, &context)) throw std::bad_alloc();
    }
};

// Short transforms are over in the time that the allocator would take: their workspace lies on the stack.
constexpr i64 stack_bytes = 16 << 10;

template <class R> class TransformWorkspace {
public:
    explicit TransformWorkspace(i64 size) : large_(size > i64(std::size(small_)) ? size : 0) {}

    R* data() { return large_.empty() ? small_ : large_.data(); }

private:
    alignas(64) R small_[stack_bytes / sizeof(R)];
    Array<R> large_;
};

}  // namespace vok::core::fft
