#include "layer/cluster_solver/spread/graph.hpp"

#include "core/solver/analysis/likeness.hpp"

namespace vok::cluster {

using solver::Pattern;
using solver::Range;

template <class I> SpreadGraph<I> graph_of_rows(const Team& team, const Shares& shares, const Rows<I>& rows)
{
    SpreadGraph<I> graph;
    team.ranks.together([&] { graph.shares = shares; });
    const i32 rank = team.ranks.rank();
    graph.rows = team.deliver_rows<I>(graph.size(), [&](const auto& put) {
        for_entries(rows.pattern(), shares.of(rank), [&](I i, I j, i64) {
            if (i != j) put(rank, {i, j}), put(shares.holder(j), {j, i});
        });
    });
    return graph;
}

template <class I> Runs<I> agree_on_runs(const Team& team, Tracked<I> opens)
{
    const i64 n = std::ssize(opens);
    team.ranks.sum_everywhere(opens.data(), n);
    Runs<I> runs{std::move(opens), {}};
    runs.start = team.obtain<I>(std::ranges::count(runs.of_vertex, 1) + 1, I(n));
    I run = -1;
    for (i64 v = 0; v < n; ++v) {
        if (runs.of_vertex[v]) runs.start[++run] = I(v);
        runs.of_vertex[v] = run;
    }
    return runs;
}

template <class I> Runs<I> find_blocks(const Team& team, const SpreadGraph<I>& graph, double share, Marks marks)
{
    const Pattern<I> a = graph.rows.pattern();
    const Range own = graph.shares.of(team.ranks.rank());
    const Tracked<I> row_before = team.deliver<I>([&](const auto& put) {
        if (own.empty() || own.end == a.n) return;
        for (const I j : a.row(own.end - 1)) put(graph.shares.holder(own.end), j);
    });
    Tracked<I> opens = team.obtain<I>(a.n, 0);
    for (i64 i = own.first; i < own.end; ++i) {
        const bool seam = i == own.first;
        opens[i] = i == 0 || marks[i - 1] || marks[i] ||
                   !solver::neighbours_alike<I>(i - 1, seam ? row_before : a.row(i - 1), i, a.row(i), share, !seam);
    }
    return agree_on_runs(team, std::move(opens));
}

template <class I>
SpreadGraph<I> graph_of_runs(const Team& team, const SpreadGraph<I>& graph, const Runs<I>& runs, Marks marks)
{
    Tracked<I> number = team.obtain<I>(runs.count() + 1, 0);
    for (i64 run = 0; run < runs.count(); ++run) number[run + 1] = number[run] + !marks[runs.start[run]];
    SpreadGraph<I> coarse;
    team.ranks.together([&] { coarse.shares = graph.shares; });
    for (i64& first : coarse.shares.first) first = number[first < graph.size() ? runs.of_vertex[first] : runs.count()];
    coarse.rows = team.deliver_rows<I>(coarse.size(), [&](const auto& put) {
        for_entries(graph.rows.pattern(), graph.shares.of(team.ranks.rank()), [&](I i, I j, i64) {
            const I v = number[runs.of_vertex[i]], u = number[runs.of_vertex[j]];
            if (v != u && !marks[i] && !marks[j]) put(coarse.shares.holder(v), {v, u});
        });
    });
    return coarse;
}

template <class I> Rows<I> whole_graph(const Team& team, const SpreadGraph<I>& graph)
{
    const Communicator& ranks = team.ranks;
    const i64 entries = ranks.sum(std::ssize(graph.rows.column));
    if (entries > std::numeric_limits<I>::max()) throw Failure{solver::status::no_memory, ranks.size(), true};
    Rows<I> whole{team.obtain<I>(graph.size() + 1), team.obtain<I>(entries)};
    std::ranges::copy(graph.rows.start, whole.start.begin());
    ranks.sum_everywhere(whole.start.data(), graph.size() + 1);
    for (i32 rank = 0; rank < ranks.size(); ++rank) {
        const Range rows = graph.shares.of(rank);
        I* const piece = whole.column.data() + whole.start[rows.first];
        if (rank == ranks.rank()) std::ranges::copy(graph.rows.column, piece);
        ranks.broadcast(piece, whole.start[rows.end] - whole.start[rows.first], rank);
    }
    return whole;
}

#define VOK_COMPILE(I)                                                                                \
    template SpreadGraph<I> graph_of_rows(const Team&, const Shares&, const Rows<I>&);                \
    template Runs<I> agree_on_runs(const Team&, Tracked<I>);                                          \
    template Runs<I> find_blocks(const Team&, const SpreadGraph<I>&, double, Marks);                  \
    template SpreadGraph<I> graph_of_runs(const Team&, const SpreadGraph<I>&, const Runs<I>&, Marks); \
    template Rows<I> whole_graph(const Team&, const SpreadGraph<I>&);
VOK_COMPILE(i32)
VOK_COMPILE(i64)

}  // namespace vok::cluster
