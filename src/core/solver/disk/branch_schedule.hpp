// The order in which a factor on disk is made. The supernodes are dealt to the nodes of a complete binary tree, each
// node a run of them (perhaps empty) behind those of its descendants. The heights of the tree, 1 for the leaves, are
// grouped into levels, and the levels are done from the bottom up. A step keeps a chain of nodes in memory, one of
// each height of the level; what lies below the chain passes through the rest of the buffer in windows. So a panel is
// read once for each level above its own, and not at all for the ancestors in its own chain.
#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <queue>
#include <span>

#include "common/array.hpp"
#include "core/solver/tree_table.hpp"

namespace vok::solver {

struct ChainNode {
    Range supernodes;
    bool finished;  // by this step; else the node stays in memory for the next one
};

struct BranchStep {
    std::span<const ChainNode> chain;  // from the bottom up
    std::array<Range, 2> below;        // the sources that pass in windows
};

// The tables of a schedule, wherever they lie. All numbers in them count from 1. Leaves have the first node numbers,
// from left to right; the inner nodes follow in postorder.
template <class I> struct BranchTables {
    i64 depth = 0;
    i64 levels = 0;
    const I* level_bounds = nullptr;  // levels + 1: the lowest height of each
    const I* path = nullptr;          // for each leaf, the `depth` nodes from it to the root
    const I* finished = nullptr;      // likewise: 1 if this is the last leaf below the node
    const I* first_leaf = nullptr;    // for each node; 0 for a leaf
    const I* height = nullptr;        // for each node
    const I* range = nullptr;         // for each node: its first and its last supernode

    static constexpr i64 deepest = 62;

    // Calls visit(step) for all steps in their order.
    template <class Visit> void for_steps(const Visit& visit) const
    {
        if (depth < 1 || depth > deepest) return;
        std::array<ChainNode, deepest> chain;
        for (i64 level = 0; level < levels; ++level) {
            const i64 low = level_bounds[level] - 1, length = level_bounds[level + 1] - 1 - low;
            const i64 stride = i64(1) << low;
            for (i64 leaf = stride - 1; leaf < i64(1) << (depth - 1); leaf += stride) {
                const i64 at = leaf * depth + low;
                for (i64 i = 0; i < length; ++i) chain[i] = {run_of(path[at + i], path[at + i]), finished[at + i] == 1};
                visit(BranchStep{{chain.data(), size_t(length)}, descendants(path[at])});
            }
        }
    }

private:
    Range run_of(i64 first_node, i64 last_node) const
    {
        return {range[2 * first_node - 2] - 1, range[2 * last_node - 1]};
    }

    // The leaves below a node, then the inner nodes. With supernodes in postorder most of those lie between the leaves.
    std::array<Range, 2> descendants(i64 node) const
    {
        const i64 leaf = first_leaf[node - 1];
        if (leaf < 1) return {};
        const i64 count = i64(1) << (height[node - 1] - 1);
        const Range leaves = run_of(leaf, leaf + count - 1);
        if (count <= 2) return {leaves};
        const Range inner = run_of(node - count + 2, node - 1);
        return {leaves, Range{std::max(inner.first, leaves.end), inner.end}};
    }
};

template <class I> class BranchSchedule {
public:
    // A schedule whose chains hold at most `capacity` values, if the tree of supernodes branches enough to have one.
    // start: where each panel starts in the factor, and the factor's end. parent: of each supernode, from 0, and
    // behind it; that of a root is the number of supernodes. The nearer they are to a postorder, the better.
    static std::optional<BranchSchedule> fitting(std::span<const i64> start, std::span<const i64> parent, i64 capacity)
    {
        const Array<i64> reached = first_reached(parent);
        for (i64 depth = 1; depth <= most_heights; ++depth) {
            BranchSchedule schedule(depth);
            Dealer dealer{schedule, start, reached, capacity, schedule.leaves()};
            dealer.deal({0, i64(parent.size())}, depth, 0);
            if (schedule.group_levels(start, capacity)) return schedule;
        }
        return std::nullopt;
    }

    BranchTables<I> tables() const
    {
        return {depth_,
                i64(level_bounds_.size()) - 1,
                level_bounds_.data(),
                path_.data(),
                finished_.data(),
                first_leaf_.data(),
                height_.data(),
                range_.data()};
    }

private:
    // The tables double with each height.
    static constexpr i64 most_heights = 12;

    explicit BranchSchedule(i64 depth)
        : depth_(depth),
          path_(leaves() * depth),
          finished_(leaves() * depth),
          first_leaf_(2 * leaves() - 1),
          height_(2 * leaves() - 1),
          range_(2 * (2 * leaves() - 1))
    {
    }

    i64 leaves() const { return i64(1) << (depth_ - 1); }

    // For each s, the first supernode behind it that it or an earlier one updates. That needn't be its parent: the
    // children of a wide supernode hang on different ones of its panels, in any order.
    static Array<i64> first_reached(std::span<const i64> parent)
    {
        std::priority_queue<i64, Array<i64>, std::greater<>> open;
        Array<i64> reached(parent.size());
        for (i64 s = 0; s < i64(parent.size()); ++s) {
            open.push(parent[s]);
            while (open.top() <= s) open.pop();
            reached[s] = open.top();
        }
        return reached;
    }

    struct Dealer {
        BranchSchedule& schedule;
        std::span<const i64> start, reached;
        i64 capacity;
        i64 next_inner;

        // Deals a run of whole subtrees to a node and to those below it.
        void deal(Range run, i64 height, i64 first_leaf)
        {
            if (height == 1) return schedule.enter(first_leaf, run, height, first_leaf);
            const Range right = right_half(run);
            deal({run.first, right.first}, height - 1, first_leaf);
            deal(right, height - 1, first_leaf + (i64(1) << (height - 2)));
            schedule.enter(next_inner++, {right.end, run.end}, height, first_leaf);
        }

        // Where the left half ends, the right one may go on up to the first supernode that the left one updates. The
        // node keeps the rest; what it holds counts half, because it needs no further cuts.
        Range right_half(Range run) const
        {
            Range best{run.end, run.end};
            i64 least = start[run.end] - start[run.first];
            if (2 * least <= capacity) return best;
            for (i64 cut = run.first + 1; cut < run.end; ++cut) {
                const i64 end = std::min(reached[cut - 1], run.end), own = start[run.end] - start[end];
                const i64 cost = std::max(start[cut] - start[run.first], start[end] - start[cut]) + own / 2;
                if (own <= capacity && cost < least) {
                    best = {cut, end};
                    least = cost;
                }
            }
            return best;
        }
    };

    void enter(i64 node, Range run, i64 height, i64 first_leaf)
    {
        range_[2 * node] = I(run.first + 1);
        range_[2 * node + 1] = I(run.end);
        first_leaf_[node] = height > 1 ? I(first_leaf + 1) : 0;
        height_[node] = I(height);
        const i64 end = first_leaf + (i64(1) << (height - 1));
        for (i64 leaf = first_leaf; leaf < end; ++leaf) {
            path_[leaf * depth_ + height - 1] = I(node + 1);
            finished_[leaf * depth_ + height - 1] = leaf == end - 1;
        }
    }

    // Each level takes as many heights as fit; false if a node doesn't fit alone.
    bool group_levels(std::span<const i64> start, i64 capacity)
    {
        Array<i64> chain(leaves(), 0), own(leaves());
        level_bounds_ = {1};
        for (i64 height = 1; height <= depth_; ++height) {
            bool fits = true;
            for (i64 leaf = 0; leaf < leaves(); ++leaf) {
                const i64 node = path_[leaf * depth_ + height - 1] - 1;
                own[leaf] = start[range_[2 * node + 1]] - start[range_[2 * node] - 1];
                if (own[leaf] > capacity) return false;
                chain[leaf] += own[leaf];
                fits = fits && chain[leaf] <= capacity;
            }
            if (fits) continue;
            level_bounds_.push_back(I(height));
            chain = own;
        }
        level_bounds_.push_back(I(depth_ + 1));
        return true;
    }

    i64 depth_;
    Array<I> level_bounds_, path_, finished_, first_leaf_, height_, range_;
};

}  // namespace vok::solver
