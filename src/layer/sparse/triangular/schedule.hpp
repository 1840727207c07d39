// The order in which threads solve with a triangle. Its rows are cut into blocks, and the blocks are strung into
// lanes. A thread takes a whole lane; before each block it waits for the blocks of other lanes that this one needs.
// Those lie in earlier lanes, and lanes are taken in order, so a sweep ends on any number of threads.
#pragma once

#include <span>

#include "common/array.hpp"
#include "common/function_ref.hpp"
#include "core/sparse/triangular/split_rows.hpp"

namespace vok::sparse {

// Passes over rows or blocks that do next to nothing with each get threads from this many on.
constexpr i64 shared_pass_from = 10000;

// Calls body(share) for shares of `count` such things.
void share_pass(i64 count, FunctionRef<void(Slice)> body);

// For each block, a list of other blocks.
struct BlockLists {
    Array<i64> starts, blocks;

    std::span<const i64> operator[](i64 block) const
    {
        return {blocks.data() + starts[size_t(block)], blocks.data() + starts[size_t(block) + 1]};
    }
};

class Schedule {
public:
    // Serves both sides of the matrix. Unless its pattern is `symmetric`, the entries of both count. The cut suits
    // chunks of so many rows, and sweeps on so many threads.
    template <class I> Schedule(const SplitRows<I>& a, bool symmetric, int chunk_rows, i64 threads);

    // The rows of the blocks, which are numbered lane by lane.
    const Array<Slice>& blocks() const { return blocks_; }

    // Whether sweeps are expected to be faster on several threads than on one.
    bool gains_from_threads() const { return gains_from_threads_; }

    // Calls body(blocks) for portions of all blocks, side by side.
    void in_portions(FunctionRef<void(Slice)> body) const;

    // Calls solve(block) for each block after all that it needs, and before any that needs it; start(blocks) comes
    // first in each lane. Only a `shared` sweep uses threads, and there can be one of those at a time.
    void sweep(Side side, bool shared, FunctionRef<void(Slice)> start, FunctionRef<void(i64)> solve);

private:
    i64 lanes() const { return i64(lane_starts_.size()) - 1; }
    Slice lane(i64 number) const;
    void keep_waits(const BlockLists& followers, const Array<i64>& order);
    double time_on(i64 threads, const Array<double>& block_times) const;

    i64 portions_ = 1;
    Array<Slice> blocks_;
    Array<i64> lane_starts_;
    BlockLists successors_, predecessors_;  // in other lanes: who waits for a block going forward, and going backward
    Array<i32> waiting_;                    // during a sweep: for how many blocks each one still waits
    bool gains_from_threads_ = false;
};

}  // namespace vok::sparse
