// Batches of small blocks of several dimensions. Each lane has a whole one, which goes through all of its dimensions
// before it returns to memory.
#pragma once

#include <optional>

#include "core/transforms/lines.hpp"

namespace vok::core::fft {

// Of all dimensions.
Lengths lengths_of(const vok_dft_node& top);

// How many points of each row are stored in a spectrum. Where real rows have a single value, all points along the next
// dimension are.
i64 kept_points(const vok_dft_node& top, bool real);

// How the blocks lie: as rows of evenly spaced values that start at these places, with a distance to the next block.
struct BlockRows {
    // Along the first dimension of more than one point lie so many values. Rows that adjoin may be joined to longer
    // ones.
    BlockRows(const vok_dft_node& top, i64 length, i64 vok_dft_node::*stride, i64 distance, bool joined);

    i64 length, step, distance;
    std::vector<i64> starts{0};
    bool adjoining;  // each value follows the one before it

    // This row of all blocks from x on.
    template <class T> SpacedLines<T> lines(T* x, size_t row) const { return {x + starts[row], step, distance}; }
};

template <class R> class BlockBatch {
public:
    // Whether they are small enough, and lie so that the lanes are quickly filled.
    static bool suits(const vok_dft_node& top, bool real, i64 lanes);

    BlockBatch(const vok_dft_node& top, bool real, i64 lanes);

    // From and To are real or complex. What is replaced by values of the same type lies as the input does.
    template <class From, class To>
    void run(TransformTeam team, Direction direction, R scale, From* x, To* y, i64 count) const;

private:
    // Transforms loaded blocks, and returns the order that it leaves them in.
    template <class From, class To> const i64* transform(Direction direction, R* points) const;

    i64 lanes_, points_ = 1;
    std::optional<Plan<R>> plan_;
    std::optional<RealPlan<R>> real_plan_;
    BlockRows in_, out_;
};

}  // namespace vok::core::fft
