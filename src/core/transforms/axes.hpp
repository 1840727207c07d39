// How the lines along one dimension of a transform lie in memory.
#pragma once

#include <array>
#include <utility>

#include "core/transforms/lines.hpp"

namespace vok::core::fft {

constexpr i64 most_dimensions = sizeof(vok_dft_descriptor::dimension) / sizeof(vok_dft_dimension);

// A dimension, as the input and the output run through it.
struct Axis {
    i64 length, in, out;
};

// The dimension behind a node's. Those of one point are left out, as nothing happens along them.
inline const vok_dft_node* next_dimension(const vok_dft_node& node)
{
    const vok_dft_node* next = node.next;
    while (next && next->length == 1) next = next->next;
    return next;
}

// The first dimension. Real lines keep theirs, whose spectrum is cut in half.
inline const vok_dft_node& first_dimension(const vok_dft_node& top, bool real)
{
    const vok_dft_node* const next = real || top.length != 1 ? nullptr : next_dimension(top);
    return next ? *next : top;
}

// The dimensions of a transform and the batch behind them. A short transform has no time for the allocator.
class Axes {
public:
    void push_back(Axis axis) { axes_[size_++] = axis; }
    // Behind all that take shorter steps through the output.
    void insert(Axis axis)
    {
        size_t i = size_++;
        for (; i > 0 && axis.out < axes_[i - 1].out; --i) axes_[i] = axes_[i - 1];
        axes_[i] = axis;
    }

    size_t size() const { return size_; }
    Axis& operator[](size_t i) { return axes_[i]; }
    const Axis& operator[](size_t i) const { return axes_[i]; }
    Axis* begin() { return axes_.data(); }
    Axis* end() { return begin() + size_; }

private:
    std::array<Axis, most_dimensions + 1> axes_;
    size_t size_ = 0;
};

// The lines along one axis. Neighbours fill the lanes; `rows` of them make up the rest. All other axes are put
// together where their strides allow it.
class LineSet {
public:
    LineSet(const Axes& axes, size_t index) : along_(axes[index])
    {
        if (along_.length == 1) along_.in = along_.out = 0;  // so that they go by their neighbours, not by themselves
        Axes others;
        for (size_t i = 0; i < axes.size(); ++i)
            if (i != index && axes[i].length != 1) others.insert(axes[i]);
        for (const Axis& axis : others) {
            Axis* const last = axes_.size() ? axes_.end() - 1 : nullptr;
            if (last && axis.in == last->in * last->length && axis.out == last->out * last->length)
                last->length *= axis.length;
            else
                axes_.push_back(axis);
        }
        if (!axes_.size()) axes_.push_back({1, 1, 1});
        for (size_t i = 1; i < axes_.size(); ++i) rows_ *= axes_[i].length;
    }

    i64 lines() const { return rows_ * axes_[0].length; }

    // The first row in the input and in the output.
    template <class T> SpacedLines<T> input(T* x) const { return {x, along_.in, axes_[0].in}; }
    template <class T> SpacedLines<T> output(T* y) const { return {y, along_.out, axes_[0].out}; }

    // Calls body(from, to, count, workspace) for groups of up to `width` neighbours. Each thread's share has a
    // workspace of its own from make_workspace().
    template <class From, class To, class Make, class Body>
    void each_group(TransformTeam team, From* x, To* y, i64 width, const Make& make_workspace, const Body& body) const
    {
        const i64 neighbours = axes_[0].length;
        if (lines() == neighbours && neighbours <= width) {  // few short lines are over in the time of some divisions
            if (neighbours > 0) body(input(x), output(y), neighbours, make_workspace().data());
            return;
        }
        const i64 groups = ceil_div(neighbours, width);
        team.share(groups * rows_, width * along_.length, [&](i64 first, i64 last) {
            auto workspace = make_workspace();
            for (i64 item = first; item < last; ++item) {
                const auto [in, out] = start(item / groups);
                const i64 line = item % groups * width;
                body(input(x + in).from(line), output(y + out).from(line), std::min(width, neighbours - line),
                     workspace.data());
            }
        });
    }

private:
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

    Axis along_;
    Axes axes_;
    i64 rows_ = 1;
};

}  // namespace vok::core::fft
