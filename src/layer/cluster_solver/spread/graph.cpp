/*
 * Builds the graph of A + A^T across the ranks and derives coarser or gathered graphs from it.
 * graph_of_rows() comes first; find_blocks() cuts its vertices into runs, with row_before_own()
 * bringing the row across a rank border and agree_on_runs() making the result known to all ranks.
 * graph_of_runs() turns runs into vertices, and whole_graph() collects the rows. The functions
 * communicate, so all ranks have to call the same ones in the same order.
 */
#include "layer/cluster_solver/spread/graph.hpp"

#include "core/solver/analysis/likeness.hpp"
#include "core/solver/sort_index.hpp"

namespace vok::cluster {

using solver::Pattern;
using solver::Range;

template <class I> SpreadGraph<I> graph_of_rows(const RankTeam& team, const Shares& shares, const Rows<I>& rows)
{
    SpreadGraph<I> graph;
    team.ranks.together([&] { graph.shares = shares; });
    const i32 rank = team.ranks.rank();
    // With shares from 0, 4 and 8, the entry (2, 5) on rank 0 stays there and also goes to rank 1
    // as (5, 2). If A has (5, 2) as well, rank 1 gets it twice, and rows_of() keeps one.
    graph.rows = team.deliver_rows<I>(graph.size(), [&](const auto& put) {
        for_entries(rows.pattern(), shares.of(rank), [&](I i, I j, i64) {
            if (i != j) {
                put(rank, {i, j});
                put(shares.holder(j), {j, i});
            }
        });
    });
    return graph;
}

template <class I> Runs<I> agree_on_runs(const RankTeam& team, Tracked<I> opens)
{
    const i64 n = std::ssize(opens);
    // A vertex has its flag on its own rank and 0 on the others, so the sum is the flag itself.
    team.ranks.sum_everywhere(opens.data(), n);
    Runs<I> runs{std::move(opens), {}};
    runs.start = team.obtain<I>(std::ranges::count(runs.of_vertex, 1) + 1, I(n));
    // Vertex 0 has to open a run, or the first vertices would be given run -1. Flags 1, 0, 1, 0
    // become of_vertex 0, 0, 1, 1 and start 0, 2, 4, where the last entry is left from the fill
    // with n.
    I run = -1;
    for (i64 v = 0; v < n; ++v) {
        if (runs.of_vertex[v]) runs.start[++run] = I(v);
        runs.of_vertex[v] = run;
    }
    return runs;
}

template <class I> Tracked<I> row_before_own(const RankTeam& team, const SpreadGraph<I>& graph)
{
    const Range own = graph.shares.of(team.ranks.rank());
    return team.deliver<I>([&](const auto& put) {
        if (own.empty() || own.end == graph.size()) return;
        // holder() passes over ranks without rows: with shares from 0, 3, 3 and 7, rank 0 sends
        // row 2 to rank 2.
        for (const I j : graph.rows.pattern().row(own.end - 1)) put(graph.shares.holder(own.end), j);
    });
}

template <class I> Runs<I> find_blocks(const RankTeam& team, const SpreadGraph<I>& graph, double share, Marks marks)
{
    const Pattern<I> a = graph.rows.pattern();
    const Range own = graph.shares.of(team.ranks.rank());
    const Tracked<I> row_before = row_before_own(team, graph);
    Tracked<I> opens = team.obtain<I>(a.n, 0);
    for (i64 i = own.first; i < own.end; ++i) {
        const bool seam = i == own.first;
        // A marked vertex stays alone in its run, as both it and the vertex after it open one.
        opens[i] = i == 0 || marks[i - 1] || marks[i] ||
                   !solver::neighbours_alike<I>(i - 1, seam ? row_before : a.row(i - 1), i, a.row(i), share, !seam);
    }
    return agree_on_runs(team, std::move(opens));
}

template <class I>
SpreadGraph<I> graph_of_runs(const RankTeam& team, const SpreadGraph<I>& graph, const Runs<I>& runs, Marks marks)
{
    Tracked<I> number = team.obtain<I>(runs.count() + 1, 0);
    for (i64 run = 0; run < runs.count(); ++run) number[run + 1] = number[run] + !marks[runs.start[run]];
    SpreadGraph<I> coarse;
    team.ranks.together([&] { coarse.shares = graph.shares; });
    // With shares from 0, 3 and 6, runs from 0, 2 and 5 and no marks, the new shares are from 0, 1
    // and 3: the run of 2 to 4 goes to rank 1.
    for (i64& first : coarse.shares.first) first = number[first < graph.size() ? runs.of_vertex[first] : runs.count()];

    const auto coarse_vertex = [&](I i) { return marks[i] ? I(-1) : number[runs.of_vertex[i]]; };
    const Range own = graph.shares.of(team.ranks.rank());
    Tracked<I> members = team.obtain<I>(own.size()), listed_for = team.obtain<I>(coarse.size());
    std::iota(members.begin(), members.end(), I(own.first));
    solver::sort_by_key(members.data(), own.size(), coarse_vertex);
    // The members of a run have most neighbours in common: a rank sends each of them once.
    coarse.rows = team.deliver_rows<I>(coarse.size(), [&](const auto& put) {
        // deliver() calls this twice, to count and to put. Stamps left from the first pass would
        // make the second put fewer items than were counted.
        std::ranges::fill(listed_for, -1);
        for (const I i : members) {
            const I v = coarse_vertex(i);
            if (v < 0) continue;
            const i32 holder = coarse.shares.holder(v);
            for (const I j : graph.rows.pattern().row(i))
                if (const I u = coarse_vertex(j); u >= 0 && u != v && std::exchange(listed_for[u], v) != v)
                    put(holder, {v, u});
        }
    });
    return coarse;
}

template <class I> Rows<I> whole_graph(const RankTeam& team, const SpreadGraph<I>& graph, Receivers receivers)
{
    const Communicator& ranks = team.ranks;
    const i64 entries = ranks.sum(std::ssize(graph.rows.column));
    // The summed starts below reach this number, so it has to fit in I.
    if (entries > std::numeric_limits<I>::max()) throw Failure{solver::status::no_memory, ranks.size(), true};
    const bool everywhere = receivers == Receivers::all;
    Rows<I> whole{team.obtain<I>(graph.size() + 1), team.obtain<I>(everywhere || ranks.is_root() ? entries : 0)};
    // A rank's starts are 0 before its own rows and its total after them, so their sum gives the
    // offsets in the whole: 0, 2, 3, 3, 3 and 0, 0, 0, 1, 3 make 0, 2, 3, 4, 6.
    std::ranges::copy(graph.rows.start, whole.start.begin());
    ranks.sum_everywhere(whole.start.data(), graph.size() + 1);
    ranks.gather(graph.rows.column.data(), std::ssize(graph.rows.column), whole.column.data());
    if (everywhere) ranks.broadcast(whole.column.data(), entries);
    return whole;
}

#define VOK_INSTANCE(I)                                                                                   \
    template SpreadGraph<I> graph_of_rows(const RankTeam&, const Shares&, const Rows<I>&);                \
    template Runs<I> agree_on_runs(const RankTeam&, Tracked<I>);                                          \
    template Tracked<I> row_before_own(const RankTeam&, const SpreadGraph<I>&);                           \
    template Runs<I> find_blocks(const RankTeam&, const SpreadGraph<I>&, double, Marks);                  \
    template SpreadGraph<I> graph_of_runs(const RankTeam&, const SpreadGraph<I>&, const Runs<I>&, Marks); \
    template Rows<I> whole_graph(const RankTeam&, const SpreadGraph<I>&, Receivers);
VOK_INSTANCE(i32)
VOK_INSTANCE(i64)

}  // namespace vok::cluster
