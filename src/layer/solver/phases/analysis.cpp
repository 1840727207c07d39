#include "layer/solver/phases/analysis.hpp"

#include "common/instances.hpp"
#include "core/solver/analysis/likeness.hpp"
#include "core/solver/analysis/schedule.hpp"
#include "layer/solver/analysis/balance.hpp"
#include "layer/solver/analysis/blocks.hpp"
#include "layer/solver/analysis/entry_maps.hpp"
#include "layer/solver/analysis/graph.hpp"
#include "layer/solver/analysis/scaling.hpp"
#include "layer/solver/analysis/structure.hpp"
#include "layer/solver/ordering/nested_dissection.hpp"

namespace vok::solver {

namespace {

// The supernodes of a larger factor are wide enough for several threads.
constexpr double operations_of_a_small_factor = 1e7;

template <class I>
void order_graph(const Array<I>& start, const Array<I>& neighbours, const Array<I>& weights, bool quick_if_simple,
                 Array<I>& perm)
{
    const i64 n = i64(start.size()) - 1;
    Array<I> iperm(n);
    perm.resize(n);
    const Adjacency<I, I> graph{n, start.data(), neighbours.data(), weights.empty() ? nullptr : weights.data()};
    nested_dissection(graph, {.quick_if_simple = quick_if_simple}, perm.data(), iperm.data());
}

template <class I> Array<I> lengths(const Array<I>& start)
{
    Array<I> length(std::max<size_t>(start.size(), 1) - 1);
    for (size_t i = 0; i < length.size(); ++i) length[i] = start[i + 1] - start[i];
    return length;
}

// Each group is ordered as one vertex. Returns which positions are glued to the next.
template <class I> Array<char> order_groups(Analysis<I>& h, const PivotGroups<I>& groups)
{
    const Pattern<I> members = pattern_of(groups.start, groups.rows);
    Array<I> group_of(h.n), start, neighbours, perm;
    for (I g = 0; g < members.n; ++g)
        for (const I row : members.row(g)) group_of[row] = g;
    pattern_of_groups(
        pattern_of(h.xadj, h.adjncy), members.n, [&](I g) { return members.row(g); }, group_of.data(), false, start,
        neighbours);
    order_graph(start, neighbours, lengths(groups.start), false, perm);
    Array<char> glued(h.n, 1);
    for (const I g : perm) {
        h.new_to_old.insert(h.new_to_old.end(), members.row(g).begin(), members.row(g).end());
        glued[h.new_to_old.size() - 1] = 0;
    }
    return glued;
}

// The marked vertices and the others are ordered each for themselves. Returns the number of marked ones.
template <class I> i64 order_marked_last(Analysis<I>& h, bool quick_if_simple)
{
    const auto marked = [&](i64 vertex) {
        return h.row_select[h.block_start.empty() ? vertex : h.block_start[vertex]] == 1;
    };
    const Pattern<I> graph = pattern_of(h.xadj, h.adjncy);
    const auto for_alike = [&](i64 i, const auto& visit) {
        for (const I j : graph.row(i))
            if (marked(j) == marked(i)) visit(j);
    };
    Array<I> start, neighbours, perm;
    collect_rows(graph.n, graph.entries(), for_alike, start, neighbours);
    order_graph(start, neighbours, lengths(h.block_start), quick_if_simple, perm);
    const auto marked_at = [&](i64 position) { return marked(perm[position]); };
    list_by_key(h.n, 2, marked_at, start, h.new_to_old);
    for (I& position : h.new_to_old) position = perm[position];
    if (h.iparm[VOK_PDS_SCHUR] != 0) std::sort(h.new_to_old.begin() + start[1], h.new_to_old.end());
    return h.n - start[1];
}

// Follows the hint to group rows where it helps.
template <class I> void group_if_narrow(Analysis<I>& h)
{
    auto blocks = blocks_of_alike_rows(h);
    if (std::ranges::max(lengths(blocks.start)) <= widest_block) group_rows(h, std::move(blocks));
}

template <class I> void order_and_build(Analysis<I>& h, const Balance<I>& balance)
{
    const PivotGroups<I>& groups = balance.groups;
    // A dissection makes wider supernodes, in which a weak diagonal finds better pivots, and a tree with branches,
    // which the ranks of a cluster and the windows of a factor on disk need.
    const bool quick_if_simple =
        (balance.sound_diagonal || is_definite_type(h.matrix_type)) && !h.partners && !h.on_disk();
    StructureOptions options;
    options.block = std::max<i64>(h.iparm[VOK_PDS_BLOCKS], 1);
    options.postorder = h.on_disk();
    Array<char> glued;
    if (h.row_select)
        options.marked = order_marked_last(h, quick_if_simple);
    else if (!groups.all_single())
        glued = order_groups(h, groups);
    else
        order_graph(h.xadj, h.adjncy, lengths(h.block_start), quick_if_simple, h.new_to_old);
    options.glued = glued;
    h.old_to_new.resize(h.n);
    for_items(h.n, h.n, [&](i64 j) { h.old_to_new[h.new_to_old[j]] = I(j); });
    build_structure(h, options);
}

// Takes the memory for the map of so many entries on the caller's thread. What another one takes and the caller frees
// stays with that thread, so that each thread in turn would come to keep as much.
template <class I> void reserve_map(Symbolic<I>& symbolic, i64 n, i64 entries)
{
    const bool has_upper = !symbolic.u_ptr.empty();
    symbolic.l_entry_start.reserve(n + 2);
    symbolic.l_entry_pos.reserve(entries);
    symbolic.u_entry_start.reserve(has_upper ? n + 2 : 0);
    symbolic.u_entry_pos.reserve(has_upper ? entries : 0);
    symbolic.entry_source.reserve(entries);
}

// The links are made by one thread, while the others map the entries. `a` counts rows, or fixed blocks.
template <class I> void link_and_map(Analysis<I>& h, const Pattern<I>& a, const Array<I>& match)
{
    Symbolic<I>& symbolic = h.symbolic;
    const Order<I> rows{symbolic.perm.data(), symbolic.iperm.data()}, nodes{h.new_to_old.data(), h.old_to_new.data()};
    reserve_map(symbolic, a.n, a.entries());
    for_items(2, 4 * a.entries(), [&](i64 task) {
        if (task == 0) {
            const Array<double> work = link_supernodes(symbolic);
            symbolic.schedule = order_queue(symbolic, work, h.step_threads);
            if (symbolic.operations < operations_of_a_small_factor)
                symbolic.most_threads = useful_threads(symbolic, work);
        } else
            map_entries(symbolic, a, symbolic.block > 1 ? nodes : rows, match.empty() ? nullptr : match.data());
    });
    symbolic.l_entry_pos.shrink_to_fit();  // L and U share the entries
    symbolic.u_entry_pos.shrink_to_fit();
}

// Frees what only the analysis needed, and counts what stays.
template <class I> void keep_results(Analysis<I>& h)
{
    h.row_select = nullptr;
    h.memory.release(h.xadj);
    h.memory.release(h.adjncy);
    h.new_to_old = Array<I>();
    h.old_to_new = Array<I>();
    const auto count = [&](const auto&... arrays) { (h.memory.add(arrays), ...); };
    const Symbolic<I>& s = h.symbolic;
    count(s.perm, s.iperm, s.sn_first, s.sn_of_col, s.parent, s.row_ptr, s.rows, s.l_ptr, s.u_ptr, s.vb_row, s.vb_val,
          s.link_start, s.link_source, s.link_rows, s.schedule, s.tree_table, s.l_entry_start, s.u_entry_start,
          s.entry_source, s.l_entry_pos, s.u_entry_pos);
}

// Makes the graph of the handle's pattern.
template <class I> void make_graph(Analysis<I>& h)
{
    const Pattern<I> a{h.n, h.ia, h.ja};
    if (h.unsym && is_symmetric(a)) {
        const auto for_neighbours = [&](i64 i, const auto& visit) {
            for (const I j : a.row(i))
                if (j != i) visit(j);
        };
        collect_rows(a.n, a.entries(), for_neighbours, h.xadj, h.adjncy);
        h.memory.add(h.xadj);
        return h.memory.add(h.adjncy);
    }
    Array<I> start(a.n + 1), column(a.entries());
    transpose(a, start.data(), column.data());
    create_graph(h, pattern_of(start, column));
}

// The graph is that of A with its rows matched.
template <class I> void analyse_pattern(Analysis<I>& h, const Pattern<I>& a, const Balance<I>& balance)
{
    const Array<I>& match = balance.match;
    Array<I> start, column;
    if (!match.empty()) {
        const auto for_row = [&](i64 i, const auto& visit) { std::ranges::for_each(a.row(match[i]), visit); };
        collect_rows(a.n, a.entries(), for_row, start, column);
    }
    h.n = h.orig_n = a.n;
    h.ia = match.empty() ? a.start : start.data();
    h.ja = match.empty() ? a.column : column.data();
    make_graph(h);
    if (h.iparm[VOK_PDS_BLOCKS] < 0 && balance.groups.all_single()) group_if_narrow(h);
    h.ia = a.start;
    h.ja = a.column;

    order_and_build(h, balance);

    link_and_map(h, a, match);
    keep_results(h);
}

}  // namespace

template <class T, class I> i64 analyse(Problem<T, I>& problem, const T* values, bool may_lack_values)
{
    const Pattern<I> a = pattern_of(problem.start, problem.column);
    problem.unsym = problem.kind().has_upper();
    problem.step_threads = vok_serv_get_max_threads();
    Balance<I> found;
    if (analysis_reads_values(problem)) found = balance(problem, values, may_lack_values);
    if (found.unmatched_row >= 0) return found.unmatched_row;
    analyse_pattern(problem, a, found);
    if (problem.on_disk()) problem.disk = plan_for_disk(problem.symbolic);

    problem.match = std::move(found.match);
    problem.inverse_match.resize(problem.match.size());
    for (size_t i = 0; i < problem.match.size(); ++i) problem.inverse_match[problem.match[i]] = I(i);
    if (problem.iparm[VOK_PDS_SCALING] != 0) problem.scaling = scaling_of<Real<T>>(found.exponents);
    return -1;
}

#define VOK_INSTANCE(T, I) template i64 analyse(Problem<T, I>&, const T*, bool);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
