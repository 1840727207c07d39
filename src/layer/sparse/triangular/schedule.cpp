#include "layer/sparse/triangular/schedule.hpp"

#include <vok/service.h>

#include <atomic>
#include <numeric>

#include "layer/parallel/runner.hpp"
#include "layer/parallel/wait.hpp"

namespace vok::sparse {

namespace {

// Each portion of a pass over the graph has a mark for every block.
constexpr i64 most_portions = 24;

// Short blocks would only add waits, unless there are very many threads to keep busy.
constexpr i64 least_block_rows = 8, many_threads = 17;

// Passes that needn't wait are shared out by blocks, also where a sweep is one long chain.
constexpr i64 most_block_rows = 4096;

// Threads don't pay for shorter lanes, nor for more waits: a random triangle has about one for each entry.
constexpr i64 least_lane_rows = 4, least_entries_per_wait = 16;

// Nanoseconds for the estimate of a sweep's time, and what threads must gain by that estimate.
constexpr double row_time = 2, entry_time = 0.3, wait_time = 60, start_time = 6000, least_gain = 1.25;

struct Edge {
    i64 from, to;
};

// The edges that the portions of a pass have found.
using Edges = Array<Array<Edge>>;

BlockLists lists_of(const Edges& edges, i64 blocks, i64 Edge::*owner, i64 Edge::*member)
{
    BlockLists lists{Array<i64>(size_t(blocks) + 2, 0), {}};
    for (const Array<Edge>& portion : edges)
        for (const Edge& edge : portion) ++lists.starts[edge.*owner + 2];
    std::partial_sum(lists.starts.begin(), lists.starts.end(), lists.starts.begin());
    lists.blocks.resize(lists.starts.back());
    for (const Array<Edge>& portion : edges)
        for (const Edge& edge : portion) lists.blocks[lists.starts[edge.*owner + 1]++] = edge.*member;
    lists.starts.pop_back();
    return lists;
}

// A block ends where the rows that follow stop depending on it closely: at the end of a grid's line, say. That is
// behind a row that several need, but none nearby, or behind the first row that fewer need after such a one.
template <class I> Array<Slice> cut_into_blocks(const SplitRows<I>& a, int chunk_rows, i64 threads)
{
    const i64 nearby = chunk_rows / 2 + 2;
    const i64 least = threads == 1 ? most_block_rows : threads < many_threads ? least_block_rows : 1;
    Array<Slice> blocks;
    i64 first = 0;
    bool crowded = false;
    for (i64 row = 0; row < a.rows; ++row) {
        const Run needing = a.entries(row, Side::upper);
        const bool several = needing.size() >= 2;
        crowded |= several;
        const bool loose = several ? a.column(needing.begin) > row + nearby : crowded;
        const i64 size = row + 1 - first;
        if ((loose && size >= least) || size == most_block_rows || row + 1 == a.rows) {
            blocks.push_back({std::exchange(first, row + 1), size});
            crowded = false;
        }
    }
    return blocks;
}

struct Graph {
    BlockLists followers;  // the later blocks that a block shares an entry with; some may be named twice
    Array<i64> entries;    // of each block's upper side
};

template <class I> Graph graph_of(const SplitRows<I>& a, bool symmetric, const Array<Slice>& blocks, i64 portions)
{
    const i64 count = i64(blocks.size());
    Array<I> block_of(a.rows);
    run_parallel(portions, [&](i64 portion) {
        const Slice own = slice_even(count, portions, portion);
        for (i64 block = own.first; block < own.first + own.size; ++block)
            std::fill_n(block_of.begin() + blocks[block].first, blocks[block].size, I(block));
    });
    Edges edges(portions);
    Array<i64> entries(count, 0);
    run_parallel(portions, [&](i64 portion) {
        Array<Edge> found;
        Array<I> met_from(count, I(-1));
        const auto link = [&](i64 block, Run run) {
            for (i64 p = run.begin; p < run.end && a.column(p) < a.rows; ++p) {
                const i64 other = block_of[a.column(p)];
                if (other != block && std::exchange(met_from[other], I(block)) != block)
                    found.push_back({std::min(block, other), std::max(block, other)});
            }
        };
        const Slice own = slice_even(count, portions, portion);
        for (i64 block = own.first; block < own.first + own.size; ++block)
            for (i64 row = blocks[block].first; row < blocks[block].first + blocks[block].size; ++row) {
                link(block, a.entries(row, Side::upper));
                if (!symmetric) link(block, a.entries(row, Side::lower));
                entries[block] += a.entries(row, Side::upper).size();
            }
        edges[portion] = std::move(found);
    });
    return {lists_of(edges, count, &Edge::from, &Edge::to), std::move(entries)};
}

// Takes the blocks in waves, each when all that it needs have been taken. It joins the lane of the block above it if
// that has one and it needs nothing from a later lane; else it opens a new one. So a lane is a run of blocks.
Array<Slice> form_lanes(const BlockLists& followers, i64 blocks)
{
    constexpr i64 none = -1;
    Array<i64> pending(blocks, 0), lane_of(blocks, none), latest_needed(blocks, none), ready;
    for (const i64 block : followers.blocks) ++pending[block];
    ready.reserve(blocks);
    for (i64 block = 0; block < blocks; ++block)
        if (!pending[block]) ready.push_back(block);
    Array<Slice> lanes;
    for (size_t taken = 0; taken < ready.size(); ++taken) {
        const i64 block = ready[taken];
        i64 lane = block ? lane_of[block - 1] : none;
        if (lane == none || lane < latest_needed[block]) {
            lane = i64(lanes.size());
            lanes.push_back({block, 0});
        }
        lane_of[block] = lane;
        ++lanes[lane].size;
        for (const i64 follower : followers[block]) {
            latest_needed[follower] = std::max(latest_needed[follower], lane);
            if (!--pending[follower]) ready.push_back(follower);
        }
    }
    return lanes;
}

}  // namespace

void share_pass(i64 count, FunctionRef<void(Slice)> body)
{
    const i64 pieces = count < shared_pass_from ? 1 : std::min(2 * count / shared_pass_from, most_runners());
    run_parallel(pieces, [&](i64 piece) { body(slice_even(count, pieces, piece)); });
}

template <class I> Schedule::Schedule(const SplitRows<I>& a, bool symmetric, int chunk_rows, i64 threads)
{
    const Array<Slice> by_rows = cut_into_blocks(a, chunk_rows, threads);
    const i64 count = i64(by_rows.size());
    portions_ = std::min({i64(vok_serv_get_max_threads()), count, most_portions});
    const Graph graph = graph_of(a, symmetric, by_rows, portions_);

    Array<i64> order;
    Array<double> times;
    lane_starts_.push_back(0);
    for (const Slice& lane : form_lanes(graph.followers, count)) {
        for (i64 block = lane.first; block < lane.first + lane.size; ++block) {
            order.push_back(block);
            blocks_.push_back(by_rows[block]);
            times.push_back(row_time * double(by_rows[block].size) + entry_time * double(graph.entries[block]));
        }
        lane_starts_.push_back(i64(order.size()));
    }
    keep_waits(graph.followers, order);
    waiting_.resize(count);

    const i64 entries = std::reduce(graph.entries.begin(), graph.entries.end(), a.rows);
    gains_from_threads_ = lanes() > 1 && a.rows >= least_lane_rows * lanes() &&
                          entries >= least_entries_per_wait * i64(successors_.blocks.size()) &&
                          least_gain * time_on(threads, times) < std::reduce(times.begin(), times.end());
}

template Schedule::Schedule(const SplitRows<i32>&, bool, int, i64);
template Schedule::Schedule(const SplitRows<i64>&, bool, int, i64);

Slice Schedule::lane(i64 number) const
{
    return {lane_starts_[number], lane_starts_[number + 1] - lane_starts_[number]};
}

// Of all edges from a lane to a block, that from the lane's last block covers the others, in both directions.
// `order` has for each block the number that it has among the `followers`.
void Schedule::keep_waits(const BlockLists& followers, const Array<i64>& order)
{
    const i64 count = i64(order.size()), portions = std::min(portions_, lanes());
    Array<i64> place_of(count);
    for (i64 block = 0; block < count; ++block) place_of[order[block]] = block;
    Edges edges(portions);
    run_parallel(portions, [&](i64 portion) {
        Array<Edge> kept;
        Array<i64> met_from(count, -1);
        const Slice own = slice_even(lanes(), portions, portion);
        for (i64 number = own.first; number < own.first + own.size; ++number) {
            const i64 first = lane_starts_[number], end = lane_starts_[number + 1];
            for (i64 block = end - 1; block >= first; --block)
                for (const i64 follower : followers[order[block]]) {
                    const i64 to = place_of[follower];
                    if (to >= end && std::exchange(met_from[to], number) != number) kept.push_back({block, to});
                }
        }
        edges[portion] = std::move(kept);
    });
    successors_ = lists_of(edges, count, &Edge::from, &Edge::to);
    predecessors_ = lists_of(edges, count, &Edge::to, &Edge::from);
}

// Plays a forward sweep through. Many lanes aren't enough: each may have to wait for the end of the one before it.
double Schedule::time_on(i64 threads, const Array<double>& block_times) const
{
    Array<double> free_at(threads, start_time), done_at(blocks_.size());
    for (i64 number = 0; number < lanes(); ++number) {
        double& now = *std::ranges::min_element(free_at);
        for (i64 block = lane_starts_[number]; block < lane_starts_[number + 1]; ++block) {
            for (const i64 needed : predecessors_[block]) now = std::max(now, done_at[needed]) + wait_time;
            now += block_times[block];
            done_at[block] = now;
        }
    }
    return std::ranges::max(free_at);
}

void Schedule::in_portions(FunctionRef<void(Slice)> body) const
{
    run_parallel(portions_, [&](i64 portion) { body(slice_even(i64(blocks_.size()), portions_, portion)); });
}

void Schedule::sweep(Side side, bool shared, FunctionRef<void(Slice)> start, FunctionRef<void(i64)> solve)
{
    const auto run_lane = [&](i64 turn, const auto& run_block) {
        const Slice own = lane(in_sweep_order(side, lanes(), turn));
        start(own);
        for (i64 step = 0; step < own.size; ++step) run_block(own.first + in_sweep_order(side, own.size, step));
    };
    if (!shared || !gains_from_threads_ || most_runners() == 1) {
        for (i64 turn = 0; turn < lanes(); ++turn) run_lane(turn, solve);
        return;
    }
    const BlockLists& awaited = side == Side::lower ? predecessors_ : successors_;
    const BlockLists& released = side == Side::lower ? successors_ : predecessors_;
    share_pass(i64(blocks_.size()), [&](Slice own) {
        for (i64 block = own.first; block < own.first + own.size; ++block) waiting_[block] = i32(awaited[block].size());
    });
    run_in_order(lanes(), lanes(), [&](i64 turn) {
        run_lane(turn, [&](i64 block) {
            wait_until([&] { return std::atomic_ref(waiting_[block]).load(std::memory_order_acquire) == 0; });
            solve(block);
            for (const i64 other : released[block])
                std::atomic_ref(waiting_[other]).fetch_sub(1, std::memory_order_release);
        });
    });
}

}  // namespace vok::sparse
