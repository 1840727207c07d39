// Sweeps that walk the tree of the supernodes level by level: forward from the leaves, backward from the root. The
// nodes of a level run side by side. Going forward they would update the same rows above them, so each leaf has a
// partial vector for those, which a node adds into its own rows before it starts.
#pragma once

#include <array>
#include <atomic>

#include "common/array.hpp"
#include "common/split.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/parallel/wait.hpp"
#include "layer/solver/solve/sweeps.hpp"

namespace vok::solver {

// The ranges of a tree table, with the leaves' wherever they come from.
template <class I> struct Tree {
    TreeTable<I> table;
    i64 supernodes = 0;
    const I* paths = nullptr;  // in place of the table's

    static Tree one_leaf(i64 supernodes) { return {{}, supernodes}; }

    i64 leaves() const { return table.leaves; }
    i64 levels() const { return table.levels(); }
    Range range(i64 level, i64 node) const
    {
        if (leaves() == 1) return {0, supernodes};
        if (level > 0) return table.range(level, node);
        return paths ? table.range_at(paths + 2 * node * levels()) : table.on_path(node);
    }
};

template <class T, class I, class V = T> class TreeRunner {
public:
    // Gets all the memory that it needs. The sweep's work vector isn't used.
    TreeRunner(const Sweep<T, I, V>& sweep, i64 most_below, const Tree<I>& tree, i64 threads)
        : sweep_(sweep),
          tree_(tree),
          threads_(threads),
          work_size_(ceil_div(most_below * sweep.x.columns, apart) * apart),
          work_((2 * threads - 1) * work_size_),  // teams are rounded up
          jobs_(tree.leaves()),
          partial_start_(tree.leaves() * tree.levels()),
          passed_(threads > 1 ? tree.supernodes : 0)
    {
        i64 size = 0;
        for (i64 leaf = 0; leaf < tree.leaves(); ++leaf)
            for (i64 level = 1; level < tree.levels(); ++level) {
                partial_start_[leaf * tree.levels() + level] = size;
                size += rows_of(tree.range(level, leaf >> level)).size * sweep.x.columns;
            }
        partial_.resize(size);
    }

    // For further calls on fewer columns.
    void use(Vectors<V> x) { sweep_.x = x; }

    void forward(Range range)
    {
        for (i64 level = 0; level < tree_.levels(); ++level) forward_level(level, range);
    }

    void forward_level(i64 level, Range range)
    {
        for_nodes(level, [&](i64 node, Workers workers) {
            const NodeTargets targets = start_node(level, node);
            const Range own = tree_.range(level, node).within(range);
            if (is_worth_sharing(own, workers)) return forward_shared(own, targets, workers);
            sweep_of(workers.first).forward(own, targets);
        });
    }

    void diagonal(Range range)
    {
        const i64 pieces = threads_ > 1 ? std::min(4 * threads_, ceil_div(rows_of(range).size, diagonal_rows)) : 1;
        run_parallel(pieces, threads_, [&](i64 piece) {
            const Slice share = slice_even(range.size(), pieces, piece);
            sweep_.diagonal({range.first + share.first, range.first + share.first + share.size});
        });
    }

    void backward(Range range)
    {
        for (i64 level = tree_.levels() - 1; level >= 0; --level)
            for_nodes(level, [&](i64 node, Workers workers) {
                const Range own = tree_.range(level, node).within(range);
                if (is_worth_sharing(own, workers)) return backward_shared(own, workers);
                sweep_of(workers.first).backward(own);
            });
    }

    // Where the forward steps of a node leave their updates: in x for its own rows, else in its first leaf's vector.
    struct NodeTargets {
        std::array<Target<V>, 32> targets;
        size_t count = 0;

        operator std::span<const Target<V>>() const { return {targets.data(), count}; }
    };

    // Makes a node ready for its forward steps: a leaf clears its partial vector, a node above takes in its leaves'.
    NodeTargets start_node(i64 level, i64 node)
    {
        const i64 leaf = node << level;
        const Range own = tree_.range(level, node);
        for (i64 below = leaf; level > 0 && below < leaf + (i64(1) << level); ++below) take_in(below, level);

        NodeTargets result;
        if (!own.empty()) result.targets[result.count++] = {structure().first_node(own.end), 0, sweep_.x};
        for (i64 above = level + 1; above < tree_.levels(); ++above) {
            const Range range = tree_.range(above, leaf >> above);
            const Vectors<V> values = partial(leaf, above);
            if (level == 0) std::fill_n(values.data, values.ld * values.columns, V{});
            if (!range.empty())
                result.targets[result.count++] = {structure().first_node(range.end), rows_of(range).first, values};
        }
        std::ranges::sort(result.targets.data(), result.targets.data() + result.count, {}, &Target<V>::end_node);
        return result;
    }

    // With the work vector of one of the threads.
    Sweep<T, I, V> sweep_of(i64 worker)
    {
        Sweep<T, I, V> sweep = sweep_;
        sweep.work = work_.data() + worker * work_size_;
        return sweep;
    }

private:
    // Work vectors don't share cache lines.
    static constexpr i64 apart = 32;
    // A piece of the diagonal step.
    static constexpr i64 diagonal_rows = 4096;
    // Threads share a node whose panels take so many multiplications on average.
    static constexpr i64 shared_panel = 24'000;
    // The nodes below a diagonal block that are handed on first; each further piece is as long as all before it.
    static constexpr i64 first_piece = 128;
    static constexpr i64 all_nodes = std::numeric_limits<i64>::max();

    // The work vectors of those who may work on a node.
    struct Workers {
        i64 first, size;
    };
    struct Job {
        i64 values, node;
        Workers workers;
    };

    const Structure<I>& structure() const { return sweep_.factor.structure; }

    Slice rows_of(Range range) const
    {
        if (range.empty()) return {0, 0};
        const i64 first = structure().row_of(structure().first_node(range.first));
        return {first, structure().row_of(structure().first_node(range.end)) - first};
    }

    // The part of a leaf's vector for the rows of the node above it on a level.
    Vectors<V> partial(i64 leaf, i64 level)
    {
        return {partial_.data() + partial_start_[leaf * tree_.levels() + level], sweep_.x.columns,
                rows_of(tree_.range(level, leaf >> level)).size};
    }

    void take_in(i64 leaf, i64 level)
    {
        const Vectors<V> from = partial(leaf, level);
        const Vectors<V> to = sweep_.x.from_row(rows_of(tree_.range(level, leaf >> level)).first);
        for (i64 c = 0; c < to.columns; ++c)
            for (i64 i = 0; i < from.ld; ++i) to.column(c)[i] = to.column(c)[i] + from.column(c)[i];
    }

    i64 values_of(Range range) const
    {
        if (range.empty()) return 0;
        const Shape last = structure().shape(range.end - 1);
        return last.l_start + last.height * last.width - structure().shape(range.first).l_start;
    }

    // The largest nodes go first. Where there are threads to spare, each node gets its share of them.
    void for_nodes(i64 level, FunctionRef<void(i64 node, Workers)> body)
    {
        const std::span<Job> jobs(jobs_.data(), tree_.leaves() >> level);
        double all_values = 1;
        for (i64 node = 0; node < std::ssize(jobs); ++node) {
            jobs[node] = {values_of(tree_.range(level, node)), node, {}};
            all_values += double(jobs[node].values);
        }
        std::ranges::sort(jobs, std::greater(), &Job::values);
        const bool shares = std::ssize(jobs) <= threads_;
        for (i64 first = 0; Job & job : jobs) {
            job.workers = {first, i64(double(threads_) * double(job.values) / all_values) + 1};
            first += job.workers.size;
        }
        run_in_order(std::ssize(jobs), threads_, [&](i64 piece, i64 runner) {
            body(jobs[piece].node, shares ? jobs[piece].workers : Workers{runner, 1});
        });
    }

    bool is_worth_sharing(Range range, Workers workers) const
    {
        return workers.size > 1 && range.size() > 1 &&
               values_of(range) * sweep_.x.columns >= shared_panel * range.size();
    }

    // Near the root there are fewer nodes than threads, and each is a chain of tall panels. A thread takes a panel
    // and follows the thread of the panel before it down the rows, so every row gets its updates in the panels' order.
    // passed_[s] says before which node all updates by s and the panels before it have been made.
    void forward_shared(Range range, std::span<const Target<V>> targets, Workers workers)
    {
        std::fill_n(&passed_[range.first], range.size(), 0);
        run_in_order(range.size(), workers.size, [&](i64 piece, i64 runner) {
            const i64 s = range.first + piece;
            const auto follow = [&](i64 end_node) {
                wait_until([&] { return piece == 0 || passed(s - 1) >= end_node; });
            };
            const Sweep<T, I, V> sweep = sweep_of(workers.first + runner);
            const Panel<T, I> panel = sweep.factor.panel(s);
            prefetch_top(panel, sweep.forward_rows(panel));
            follow(structure().first_node(s + 1));
            sweep.forward_own(s, panel);

            const std::span<const I> nodes = structure().list_below(s);
            for (i64 first = 0, offset = 0; first < std::ssize(nodes); first = end_of_piece(first)) {
                const RowsBelow<I> rows = piece_of(nodes, first, offset);
                sweep.multiply(s, panel, rows);
                follow(rows.nodes.back());
                sweep.spread(rows, targets);
                pass(s, rows.nodes.back());
                offset += rows.count;
            }
            follow(all_nodes);
            pass(s, all_nodes);
        });
    }

    // Going back, a thread takes the rows of its panel from the bottom, as they are solved. passed_ of the range's
    // first supernode says from which node on they are.
    void backward_shared(Range range, Workers workers)
    {
        pass(range.first, structure().first_node(range.end));
        run_in_order(range.size(), workers.size, [&](i64 piece, i64 runner) {
            const i64 s = range.end - 1 - piece;
            const auto await = [&](i64 node) { wait_until([&] { return passed(range.first) <= node; }); };
            const Sweep<T, I, V> sweep = sweep_of(workers.first + runner);
            const Panel<T, I> panel = sweep.factor.panel(s);

            const std::span<const I> nodes = structure().list_below(s);
            for (i64 end = std::ssize(nodes), offset = panel.below(); end > 0;) {
                end = start_of_piece(end - 1);
                RowsBelow<I> rows = piece_of(nodes, end, 0);
                offset -= rows.count;
                rows.offset = offset;
                if (end == 0) prefetch_top(panel, sweep.backward_rows(panel));
                await(rows.nodes.front() - 1);
                sweep.collect(s, panel, rows);
            }
            sweep.backward_own(s, panel);
            await(structure().first_node(s + 1));
            pass(range.first, structure().first_node(s));
        });
    }

    static i64 end_of_piece(i64 first) { return std::max(2 * first, first_piece); }
    static i64 start_of_piece(i64 place) { return std::bit_floor(uint64_t(place / first_piece)) * first_piece; }

    RowsBelow<I> piece_of(std::span<const I> nodes, i64 first, i64 offset) const
    {
        nodes = nodes.subspan(first, std::min(end_of_piece(first), std::ssize(nodes)) - first);
        if (!structure().variable()) return {nodes, offset, std::ssize(nodes) * structure().block};
        i64 count = 0;
        for (const I node : nodes) count += structure().rows_in(node - 1);
        return {nodes, offset, count};
    }

    // The diagonal block and as many rows below it are what the next thread waits for: fetch them while waiting.
    static void prefetch_top(const Panel<T, I>& panel, const Block<T>& below)
    {
        constexpr i64 line = 64 / sizeof(T);
        for (i64 j = 0; j < panel.width; ++j) {
            for (i64 i = panel.upper ? 0 : j; i < panel.width; i += line)
                __builtin_prefetch(panel.lower + j * panel.height + i, 0, 2);
            for (i64 i = 0; i < std::min(below.rows, panel.width); i += line)
                __builtin_prefetch(below.column(j) + i, 0, 2);
        }
    }

    i64 passed(i64 s) { return std::atomic_ref(passed_[s]).load(std::memory_order_acquire); }
    void pass(i64 s, i64 node) { std::atomic_ref(passed_[s]).store(node, std::memory_order_release); }

    Sweep<T, I, V> sweep_;
    Tree<I> tree_;
    i64 threads_, work_size_;
    Array<V> work_;
    Array<Job> jobs_;
    Array<i64> partial_start_, passed_;
    Array<V> partial_;
};

}  // namespace vok::solver
