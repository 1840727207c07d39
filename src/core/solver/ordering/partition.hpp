// A graph cut into two sides, what such a cut costs, and the queue of the routines that improve it.
#pragma once

#include <array>
#include <bit>
#include <cmath>

#include "core/solver/ordering/graph.hpp"

namespace vok::solver::ordering {

enum Side : uint8_t { left, right, between };

constexpr Side opposite(Side side) { return Side(side ^ 1); }

using SideWeights = std::array<i64, 3>;

// No side gets more of the weight than this unless one vertex has more, so the depth of a dissection is a logarithm.
constexpr double largest_share = 0.75, excess_price = 1e12;
// Uneven sides add a share to the size of a cut: this times the cube of their difference, in parts of the whole.
constexpr double uneven_price = 12;

// The price of a cut: its size, and more if its sides are uneven. Of two cuts of one size the more even is cheaper.
class Price {
public:
    // A side may be `imbalance` times its half at next to no price.
    Price(i64 weight, double imbalance)
        : per_weight_(1 / double(std::max<i64>(weight, 1))),
          free_(imbalance - 1),
          heaviest_side_(i64(std::ceil(largest_share * double(weight))))
    {
    }

    i64 heaviest_side() const { return heaviest_side_; }

    [[gnu::always_inline]] double operator()(i64 size, const SideWeights& weights) const
    {
        const double difference = double(std::abs(weights[left] - weights[right])) * per_weight_;
        const double uneven = std::max(difference - free_, 0.0);
        const i64 excess = std::max<i64>(std::max(weights[left], weights[right]) - heaviest_side_, 0);
        return double(size) * (1 + uneven_price * uneven * uneven * uneven) + excess_price * double(excess) +
               difference / 2;
    }

private:
    double per_weight_, free_;
    i64 heaviest_side_;
};

// Either no edge joins the two sides, and the separator lies between them; or the edges that do are the cut.
template <class I> struct Partition {
    Array<Side> side;
    Array<I> separator;
    SideWeights weights{};
    double price = HUGE_VAL;
};

// The same cut in the graph whose vertex v went into group[v].
template <class I> Partition<I> projected(const Partition<I>& coarse, const Array<I>& group)
{
    Partition<I> fine{Array<Side>(group.size()), {}, coarse.weights, coarse.price};
    fine.separator.reserve(4 * coarse.separator.size());
    const Side* const from = coarse.side.data();
    Side* const to = fine.side.data();
    for (I v = 0, n = I(group.size()); v < n; ++v) {
        to[v] = from[group[v]];
        if (to[v] == between) fine.separator.push_back(v);
    }
    return fine;
}

// Vertices by the gain of moving them, in steps of a fraction of a typical gain; the latest first among equals,
// which lets a move be followed up by its neighbours. A vertex whose gain has risen is simply pushed again.
template <class I> class GainQueue {
public:
    static constexpr I none = -1;

    void restart(i64 typical_gain)
    {
        shift_ = std::max(int(std::bit_width(uint64_t(typical_gain))) - step_bits, 0);
        filled_ = 0;
        entries_.clear();
    }

    void push(I vertex, i64 gain)
    {
        const int step = int(std::clamp<i64>((gain >> shift_) + zero_step, 0, steps - 1));
        entries_.push_back({vertex, filled_ >> step & 1 ? latest_[step] : none});
        latest_[step] = I(entries_.size() - 1);
        filled_ |= uint64_t(1) << step;
    }

    I pop()
    {
        if (!filled_) return none;
        const int step = int(std::bit_width(filled_)) - 1;
        const Entry entry = entries_[latest_[step]];
        latest_[step] = entry.earlier;
        filled_ ^= uint64_t(entry.earlier == none) << step;
        return entry.vertex;
    }

private:
    static constexpr int steps = 64, zero_step = 48;
    static constexpr int step_bits = 4;  // of a typical gain that tell steps apart

    struct Entry {
        I vertex, earlier;
    };

    Array<Entry> entries_;
    std::array<I, steps> latest_;
    uint64_t filled_ = 0;  // a bit for each step that has entries
    int shift_ = 0;
};

}  // namespace vok::solver::ordering
