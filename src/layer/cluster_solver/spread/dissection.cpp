#include "layer/cluster_solver/spread/dissection.hpp"

#include "core/solver/analysis/likeness.hpp"
#include "core/solver/ordering/greedy.hpp"
#include "core/solver/ordering/level_cut.hpp"
#include "layer/parallel/barrier.hpp"
#include "layer/solver/ordering/graphs.hpp"

namespace vok::cluster {
namespace {

using namespace solver::ordering;
using solver::Pattern;
using solver::Range;

// Consecutive vertices whose neighbours are so much alike are ordered as one.
constexpr double alike_in_a_run = 0.99;

// A run counts as one vertex, and a separator that takes it becomes dense. That costs nothing if its vertices are each
// other's neighbours; if they aren't, as between the two borders of a diagonal matrix, it must stay short.
constexpr i64 longest_run_of_strangers = 16;

constexpr i64 coarsest_vertices = 1000, most_coarsenings = 7;

// Smaller sides aren't worth a thread.
constexpr i64 sides_in_parallel_from = 1000;

template <class I> Array<Side> multilevel_separator(const Graph<I>& graph, i64 coarsenings = 0)
{
    Array<Side> side;
    if (graph.size() > coarsest_vertices && coarsenings < most_coarsenings)
        if (const MergedVertices<I> pairs = pairs_by_strides(graph); pairs.size() < graph.size()) {
            const Array<Side> coarse = multilevel_separator(contracted(graph, pairs), coarsenings + 1);
            side.resize(graph.size());
            for (I v = 0; v < graph.size(); ++v) side[v] = coarse[pairs.of[v]];
        }
    if (side.empty()) side = level_separator(graph);
    refine_in_four_passes(graph, side, coarsenings == 0);
    if (coarsenings == 0) settle_separator(graph, side);
    return side;
}

template <class I> Graph<I> graph_of(const Pattern<I>& rows)
{
    return copied<I>(Adjacency<I, I>{rows.n, rows.start, rows.column});
}

// A bisected graph's vertices: those of the left side, of the right side and of the separator, each in their order.
template <class I> struct Split {
    Array<I> start, order, place;

    Split() = default;
    explicit Split(const Array<Side>& side) : place(side.size())
    {
        solver::list_by_key(
            std::ssize(side), 3, [&](i64 v) { return side[v]; }, start, order);
        for (size_t k = 0; k < order.size(); ++k) place[order[k]] = I(k);
    }
    Slice of(Side side) const { return {start[side], start[side + 1] - start[side]}; }
    bool has_two_sides() const { return of(left).size > 0 && of(right).size > 0; }
};

// Where a graph that is being dissected belongs in the whole one.
template <class I> struct Part {
    Array<I> runs;  // that its vertices stand for
    i64 first = 0;  // the first of its positions in the new order
    i64 depth = 0, node = 0;

    Part side_of(const Split<I>& split, Side side) const
    {
        const Slice vertices = split.of(side);
        constexpr i64 node_bits = 32;  // no tree is recorded so deep
        Part part{Array<I>(vertices.size), first + vertices.first, depth + 1, depth < node_bits ? 2 * node + side : 0};
        for (i64 v = 0; v < vertices.size; ++v) part.runs[v] = runs[split.order[vertices.first + v]];
        return part;
    }
};

// Each position and each size is written by one rank; they are 0 on the others.
template <class I> class RankDissector {
public:
    RankDissector(const Runs<I>& runs, std::span<I> run_at, std::span<I> tree_sizes, Barrier& threads)
        : runs_(runs), run_at_(run_at), tree_sizes_(tree_sizes), threads_(threads)
    {
    }

    void dissect(const RankTeam& team, const SpreadGraph<I>& graph, const Part<I>& part)
    {
        const Communicator& ranks = team.ranks;
        if (ranks.size() == 1) return ranks.together([&] { dissect(graph_of(graph.rows.pattern()), part); });
        const Array<Side> side = bisect_on_root(team, graph, part);
        threads_.wait(0);
        if (side.empty()) return;

        const i32 middle = ranks.size() / 2;
        const Side own_side = ranks.rank() < middle ? left : right;
        Split<I> split;
        Part<I> own_part;
        Shares shares[2];
        ranks.together([&] {
            split = Split<I>(side);
            own_part = part.side_of(split, own_side);
            shares[left] = Shares::even(split.of(left).size, middle);
            shares[right] = Shares::even(split.of(right).size, ranks.size() - middle);
        });
        Rows<I> rows = team.deliver_rows<I>(split.of(own_side).size, [&](const auto& put) {
            for_entries(graph.rows.pattern(), graph.shares.of(ranks.rank()), [&](I v, I u, i64) {
                if (side[v] == between || side[u] == between) return;
                const I first = split.start[side[v]], row = split.place[v] - first;
                put(shares[side[v]].holder(row) + (side[v] == right ? middle : 0), {row, I(split.place[u] - first)});
            });
        });
        threads_.wait(0);
        const Communicator half = ranks.split(own_side);
        ranks.require(status_of_failures([&] {
            dissect({half, team.memory, false}, {std::move(shares[own_side]), std::move(rows)}, own_part);
        }));
    }

private:
    // Returns the sides on all ranks, or nothing if the graph has been ordered whole.
    Array<Side> bisect_on_root(const RankTeam& team, const SpreadGraph<I>& graph, const Part<I>& part)
    {
        const Rows<I> whole = whole_graph(team, graph, Receivers::root);
        Array<Side> side;
        team.ranks.together([&] {
            Split<I> split;
            if (team.ranks.is_root()) side = bisect(graph_of(whole.pattern()), part, split);
        });
        team.ranks.replicate(side);
        return side;
    }

    void dissect(const Graph<I>& graph, const Part<I>& part)
    {
        Split<I> split;
        if (bisect(graph, part, split).empty()) return;
        const auto dissect_side = [&](i64 side) {
            dissect(subgraph(graph, split.order, split.place, split.of(Side(side))), part.side_of(split, Side(side)));
        };
        if (graph.size() >= sides_in_parallel_from) return run_parallel(2, dissect_side);
        dissect_side(left);
        dissect_side(right);
    }

    // Numbers the separator and returns the sides; or numbers all vertices of a small side, or of what can't be split.
    Array<Side> bisect(const Graph<I>& graph, const Part<I>& part, Split<I>& split)
    {
        const bool leaf = graph.size() <= (part.depth > 0 ? largest_greedy_leaf : 0);
        Array<Side> side = leaf ? Array<Side>() : multilevel_separator(graph);
        split = Split<I>(side);
        const bool whole = !split.has_two_sides();
        I* next = run_at_.data() + part.first + (whole ? 0 : split.start[between]);
        const auto number = [&](I v) { *next++ = part.runs[v]; };
        if (leaf) order_greedily(graph, number);
        for (I v = 0; v < graph.size() && !leaf; ++v)
            if (whole || side[v] == between) number(v);
        if (whole) side.clear();
        record_size(part, side);
        return side;
    }

    void record_size(const Part<I>& part, const Array<Side>& side)
    {
        const i64 levels = std::countr_zero(tree_sizes_.size());
        if (part.depth >= levels) return;
        I& size = tree_sizes_[tree_sizes_.size() - (size_t(2) << part.depth) + part.node];
        for (size_t v = 0; v < part.runs.size(); ++v)
            if (side.empty() || side[v] == between || part.depth == levels - 1)
                size += runs_.start[part.runs[v] + 1] - runs_.start[part.runs[v]];
    }

    const Runs<I>& runs_;
    const std::span<I> run_at_, tree_sizes_;
    Barrier& threads_;
};

// A vertex joins a run if it is like the first of it. The last vertex stays alone. Across ranks a vertex is compared
// with the one before it, which the first of the run may not be like: so only true twins join there, neighbours that
// have all other neighbours in common.
template <class I> Runs<I> find_runs(const RankTeam& team, const SpreadGraph<I>& graph, Marks marks)
{
    const Pattern<I> a = graph.rows.pattern();
    const Range own = graph.shares.of(team.ranks.rank());
    Tracked<I> opens = team.obtain<I>(a.n, 0);
    for (i64 v = own.first, head = v; v < own.end; ++v)
        if (v == own.first || v == a.n - 1 || marks[head] || marks[v] ||
            (v - head >= longest_run_of_strangers && a.find(head, v) < 0) ||
            !solver::neighbours_alike(head, a.row(head), v, a.row(v), alike_in_a_run, false))
            opens[head = v] = 1;

    const Tracked<I> before = row_before_own(team, graph);
    const i64 v = own.first;
    if (!own.empty() && v > 0 && v < a.n - 1 && !marks[v - 1] && !marks[v] && a.find(v, v - 1) >= 0 &&
        solver::neighbours_alike<I>(v - 1, before, v, a.row(v), alike_in_a_run, true))
        opens[v] = 0;
    return agree_on_runs(team, std::move(opens));
}

}  // namespace

template <class I> Dissection<I> dissect(const RankTeam& team, const SpreadGraph<I>& graph, Marks marks)
{
    const i64 n = graph.size(), leaves = std::bit_ceil(uint32_t(team.ranks.size()));
    // The threads of this rank that go through the steps together, and meet where each ends. There is one, which never
    // has to wait.
    Barrier threads(1);
    const Runs<I> runs = find_runs(team, graph, marks);
    threads.wait(0);
    const SpreadGraph<I> top = graph_of_runs(team, graph, runs, marks);
    threads.wait(0);
    Part<I> part;
    team.ranks.together([&] {
        for (I run = 0; run < runs.count(); ++run)
            if (!marks[runs.start[run]]) part.runs.push_back(run);
    });
    Tracked<I> run_at = team.obtain<I>(top.size(), 0);
    Dissection<I> result{team.obtain<I>(n), team.obtain<I>(n), team.obtain<I>(2 * leaves, 0)};
    RankDissector<I>(runs, run_at, result.tree_sizes, threads).dissect(team, top, part);
    threads.wait(0);
    team.ranks.sum_everywhere(run_at.data(), top.size());
    team.ranks.sum_everywhere(result.tree_sizes.data(), 2 * leaves);

    I next = 0;
    const auto place = [&](I v) {
        result.order[next] = v;
        result.position[v] = next++;
    };
    for (const I run : run_at)
        for (I v = runs.start[run]; v < runs.start[run + 1]; ++v) place(v);
    result.tree_sizes[2 * leaves - 2] += I(n - next);
    for (I v = 0; v < n; ++v)
        if (marks[v]) place(v);
    return result;
}

template Dissection<i32> dissect(const RankTeam&, const SpreadGraph<i32>&, Marks);
template Dissection<i64> dissect(const RankTeam&, const SpreadGraph<i64>&, Marks);

}  // namespace vok::cluster
