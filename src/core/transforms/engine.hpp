// What a committed node holds for its length, and how the sweeps over its lines share the threads.
#pragma once

#include <vok/core_dft.h>

#include <atomic>

#include "common/buffer.hpp"
#include "common/split.hpp"
#include "core/transforms/lines.hpp"

namespace vok::core::fft {

struct Engine {
    virtual ~Engine() = default;
};

template <class R> struct EngineOf : Engine {
    EngineOf(i64 length, i64 lines)
    {
        if (lines < lanes<R> && SingleLine<R>::cut(length) >= lanes<R>)
            single = std::make_unique<SingleLine<R>>(length);
        else
            plan = std::make_unique<Plan<R>>(length);
    }

    std::unique_ptr<SingleLine<R>> single;  // for long lines that are too few to fill the lanes
    std::unique_ptr<Plan<R>> plan;          // for all others

    // The place between the two sweeps of a long line, kept from one transform to the next.
    mutable Buffer<std::complex<R>> between;
    mutable std::atomic_flag between_taken;
};

// The engine's place between the sweeps, or an own one while another transform has it. Tests as false
// without memory.
template <class R> class Between {
public:
    Between(const EngineOf<R>& engine, i64 length) : engine_(engine), taken_(!engine.between_taken.test_and_set())
    {
        if (!taken_ || !engine.between) own_ = Buffer<std::complex<R>>(length);
        if (taken_ && !engine.between) engine.between = std::move(own_);
        data_ = taken_ ? engine.between.data() : own_.data();
    }
    ~Between()
    {
        if (taken_) engine_.between_taken.clear();
    }
    Between(const Between&) = delete;
    Between& operator=(const Between&) = delete;

    explicit operator bool() const { return data_; }
    std::complex<R>* data() const { return data_; }

private:
    const EngineOf<R>& engine_;
    bool taken_;
    Buffer<std::complex<R>> own_;
    std::complex<R>* data_;
};

template <class R> const EngineOf<R>& engine_of(const vok_dft_node& node)
{
    return static_cast<const EngineOf<R>&>(*static_cast<const Engine*>(node.engine));
}

// A part transforms this many points at least, about 50 us of work.
constexpr i64 least_points = 1 << 14;

// Calls body(first, last) for shares of `items`, `points` each, on the threads that the node's hooks
// offer. The body returns a status.
template <class Body> i32 share(const vok_dft_node& node, i64 items, i64 points, const Body& body)
{
    if (items < 1) return 0;
    const vok_dft_thread_hooks* hooks = node.hooks;
    if (!hooks || !hooks->run || !hooks->get_max_threads) return body(i64(0), items);
    struct Context {
        const Body& body;
        i64 items;
    } context{body, items};
    const auto part = [](i64 number, i64 parts, void* data) -> i64 {
        const Context& own = *static_cast<Context*>(data);
        const Slice share = slice_even(own.items, parts, number);
        return own.body(share.first, share.first + share.size);
    };
    // More parts than threads, so that the faster cores take more of them.
    const i64 threads = hooks->get_max_threads();
    const i64 worth = std::min(items, items * points / least_points);
    return i32(hooks->run(threads > 1 ? std::min(worth, 4 * threads) : 1, part, &context));
}

// A dimension, as the input and the output run through it.
struct Axis {
    i64 length, in, out;
};

// Lines side by side fill the lanes; `rows` of such neighbours make up the rest. All dimensions but the
// transformed one are put together where their strides allow it.
class LineSet {
public:
    explicit LineSet(std::vector<Axis> axes)
    {
        std::erase_if(axes, [](const Axis& axis) { return axis.length == 1; });
        std::stable_sort(axes.begin(), axes.end(), [](const Axis& a, const Axis& b) { return a.out < b.out; });
        for (const Axis& axis : axes) {
            Axis* last = axes_.empty() ? nullptr : &axes_.back();
            if (last && axis.in == last->in * last->length && axis.out == last->out * last->length)
                last->length *= axis.length;
            else
                axes_.push_back(axis);
        }
        if (axes_.empty()) axes_.push_back({1, 1, 1});
        for (size_t i = 1; i < axes_.size(); ++i) rows_ *= axes_[i].length;
    }

    const Axis& neighbours() const { return axes_.front(); }
    i64 rows() const { return rows_; }

    // Where a row starts in the input and the output.
    std::pair<i64, i64> start(i64 row) const
    {
        i64 in = 0, out = 0;
        for (size_t i = 1; i < axes_.size(); ++i) {
            in += row % axes_[i].length * axes_[i].in;
            out += row % axes_[i].length * axes_[i].out;
            row /= axes_[i].length;
        }
        return {in, out};
    }

    // Calls body(in, out) for each line, one after the other, until one returns a status.
    template <class Body> i32 each_line(const Body& body) const
    {
        for (i64 row = 0; row < rows_; ++row)
            for (i64 line = 0; line < neighbours().length; ++line) {
                const auto [in, out] = start(row);
                if (const i32 status = body(in + line * neighbours().in, out + line * neighbours().out)) return status;
            }
        return 0;
    }

    // Calls body(line, in, out, count, workspace) for groups of up to `width` neighbouring lines of `length`
    // points. The first one is number `line` among its neighbours and starts at `in` and `out`.
    template <class R, class Body>
    i32 each_group(const vok_dft_node& node, i64 length, i64 width, i64 workspace_points, const Body& body) const
    {
        const i64 groups = ceil_div(neighbours().length, width);
        return share(node, groups * rows_, width * length, [&](i64 first, i64 last) -> i32 {
            const Buffer<Point<R>> workspace(workspace_points);
            if (!workspace) return VOK_DFT_NO_MEMORY;
            for (i64 item = first; item < last; ++item) {
                const auto [in, out] = start(item / groups);
                const i64 line = item % groups * width;
                body(line, in + line * neighbours().in, out + line * neighbours().out,
                     std::min(width, neighbours().length - line), workspace.data());
            }
            return 0;
        });
    }

private:
    std::vector<Axis> axes_;
    i64 rows_ = 1;
};

// Sweeps over all lines along `along`, from x to y.
template <class R>
i32 sweep_lines(const vok_dft_node& node, const Sweep<R>& sweep, Axis along, const LineSet& set, std::complex<R>* x,
                std::complex<R>* y)
{
    const Axis& beside = set.neighbours();
    const auto run = [&](i64 line, i64 in, i64 out, i64 count, Point<R>* workspace) {
        // Counted from line 0, whose number is what the roots go by.
        const Lines<R> from{x + in - line * beside.in, along.in, beside.in};
        const Lines<R> to{y + out - line * beside.out, along.out, beside.out};
        sweep.run(from, to, line, count, workspace);
    };
    return set.template each_group<R>(node, sweep.plan.length(), sweep.width(), sweep.workspace(), run);
}

}  // namespace vok::core::fft
