// What a committed node holds for its length.
#pragma once

#include <atomic>
#include <optional>

#include "core/transforms/block_batch.hpp"
#include "core/transforms/single_block.hpp"
#include "core/transforms/single_line.hpp"

namespace vok::core::fft {

struct Engine {
    explicit Engine(size_t real_bytes) : real_bytes(real_bytes) {}
    virtual ~Engine() = default;

    const size_t real_bytes;
};

// The tables for one kind of lines, complex or real, side by side or one at a time.
template <class R> struct EngineOf : Engine {
    EngineOf() : Engine(sizeof(R)) {}

    std::optional<Plan<R>> plan;
    std::optional<SingleLine<R>> single;
    std::optional<RealPlan<R>> real_plan;
    std::optional<SingleRealLine<R>> real_single;
    // For all dimensions at once, in the first one's node; one of them at the most.
    std::optional<BlockBatch<R>> blocks;
    std::optional<SingleBlock<R>> single_block;
    std::optional<Turns<R>> turns;  // for the first of two sweeps that the layer runs

    // The workspace of a single line, kept from one transform to the next.
    mutable Array<std::complex<R>> kept;
    mutable std::atomic_flag kept_taken;

    bool is_real() const { return real_plan || real_single; }
};

// Whether this node and all behind it have their tables, in this precision.
template <class R> bool committed_for(const vok_dft_node& top)
{
    for (const vok_dft_node* node = &top; node; node = node->next)
        if (!node->engine || static_cast<const Engine*>(node->engine)->real_bytes != sizeof(R)) return false;
    return true;
}

template <class R> const EngineOf<R>& engine_of(const vok_dft_node& node)
{
    return static_cast<const EngineOf<R>&>(*static_cast<const Engine*>(node.engine));
}

// Whether there is a plan for two sweeps, and one in this precision.
template <class R> bool planned_for(const vok_dft_four_step* plan)
{
    return plan && committed_for<R>(*plan->first_node);
}

// The engine's workspace for a single line, or an own one while another transform has that.
template <class R> class LineWorkspace {
public:
    LineWorkspace(const EngineOf<R>& engine, i64 size) : engine_(engine), taken_(!engine.kept_taken.test_and_set())
    {
        try {
            (taken_ ? engine.kept : own_).resize(size);
        } catch (const NoMemory&) {
            give_back();
            throw;
        }
    }
    ~LineWorkspace() { give_back(); }
    LineWorkspace(const LineWorkspace&) = delete;

    std::complex<R>* data() { return (taken_ ? engine_.kept : own_).data(); }

private:
    void give_back()
    {
        if (taken_) engine_.kept_taken.clear(std::memory_order_release);
    }

    const EngineOf<R>& engine_;
    bool taken_;
    Array<std::complex<R>> own_;
};

}  // namespace vok::core::fft
