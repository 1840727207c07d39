// The steps of the spread analysis. None reads a value.
#include "core/solver/analysis/elimination_tree.hpp"
#include "core/solver/analysis/likeness.hpp"
#include "core/solver/analysis/schedule.hpp"
#include "layer/cluster_solver/assembly.hpp"
#include "layer/cluster_solver/check.hpp"
#include "layer/cluster_solver/spread/spread_path.hpp"
#include "layer/solver/analysis/matrix_faults.hpp"
#include "layer/solver/analysis/structure.hpp"

namespace vok::cluster {
namespace {

using solver::Pattern;

// Takes a matrix from the caller's pattern to the maps that later bring its values into the
// factor. analyse deals the rows out and has take run the steps in order; each step leaves its
// result in the record for the next, from the graph over order, tree and structure to the held
// rows and the maps. done_ says how far the record has come, and repeating a step sets it back, so
// that the later ones must follow again. Graph and structure end up complete on each rank, while
// the rows stay spread.
template <class... X> i64 bytes_of(const Array<X>&... arrays) { return i64(((arrays.capacity() * sizeof(X)) + ...)); }

}  // namespace

// The root's message level is broadcast, so the ranks agree even if their callers passed different
// ones.
template <class I> solver::PhaseTimer SpreadHandle<I>::begin_phase(const char* name, const Request<I>& request)
{
    whole.iparm = request.iparm;
    whole.message_level = this->ranks.broadcast_value(*request.call.msglvl);
    return {name, this->ranks.is_root() && whole.message_level != 0};
}

template <class I> void SpreadHandle<I>::analyse(const Request<I>& request)
{
    const solver::PhaseTimer timer = begin_phase("analysis", request);
    whole.matrix_type = *request.call.mtype;
    whole.unsym = whole.kind().has_upper();
    whole.orig_n = *request.call.n;
    deal_rows(request);
    while (!has(Step::maps)) take(Step(int(done_) + 1));
}

// A step's work stands at the index of the step before it: step 1 finds make_graph at 0, and maps,
// step 10, finds map_entries at 9. The step before must be done; an earlier step may be repeated.
template <class I> void SpreadHandle<I>::take(Step step)
{
    using H = SpreadHandle;
    // What leads from each step to the next.
    static constexpr void (H::*work_after[])() = {
        &H::make_graph,      &H::group_rows,    &H::order_graph, &H::grow_tree, &H::count_columns,
        &H::build_structure, &H::count_updates, &H::link,        &H::hold_rows, &H::map_entries};
    static_assert(std::size(work_after) == size_t(Step::maps));

    const Step before = Step(int(step) - 1);
    this->ranks.require(has(before) ? status::ok : status::bad_argument);
    // The factors rest on the analysis that is about to change. done_ goes back before the work
    // starts, so a step that throws leaves the record at the last step whose results still hold.
    drop_factors();
    done_ = before;
    (this->*work_after[int(before)])();
    done_ = step;
}

template <class I> void SpreadHandle<I>::deal_rows(const Request<I>& request)
{
    const Communicator& ranks = this->ranks;
    const i64 n = whole.orig_n;
    check_together(ranks, whole.message_level != 0, [&] {
        for_callers_entries(request, [&](I i, I j, i64) {
            if (j < i && !whole.unsym) throw solver::Numbering{request.base()}.below_diagonal(i, whole.matrix_type);
        });
    });

    Array<Range> ranges;
    ranks.together([&] {
        ranges.resize(ranks.size());
        shares = Shares::even(n, ranks.size());
    });
    ranks.all_gather(request.rows, ranges.data());
    // Rows stay as the callers have them if their ranges are in order: ranges of 3 and 5 rows give
    // the firsts 0, 3 and 8. Otherwise the even shares stand.
    if (request.layout() != layout::on_root && are_in_order(ranges))
        for (i32 rank = 0; rank < ranks.size(); ++rank)
            shares.first[rank + 1] = shares.first[rank] + ranges[rank].size();
    rows = team().template deliver_rows<I>(n, [&](const auto& put) {
        for_callers_entries(request, [&](I i, I j, i64) { put(shares.holder(i), {i, j}); });
        // As in shared memory, a triangle has places for all its diagonal: a later factorization may fill them.
        for (i64 i = shares.first[ranks.rank()]; !whole.unsym && i < shares.first[ranks.rank() + 1]; ++i)
            put(ranks.rank(), {I(i), I(i)});
    });

    if (!solver::asks_for_marks(request.iparm)) return;
    marks = team().template obtain<char>(n);
    // Only the root's perm is read; the other ranks get the marks by the broadcast.
    if (ranks.is_root()) std::copy_n(request.call.perm, n, marks.data());
    ranks.broadcast(marks.data(), n);
}

template <class I> void SpreadHandle<I>::make_graph() { row_graph = graph_of_rows(team(), shares, rows); }

// Looks for variable blocks if the parameter is negative, and passes it on as a fraction: -80
// becomes 0.8. If even one run is wider than widest_block, blocks stays empty and the analysis
// goes on without them.
template <class I> void SpreadHandle<I>::group_rows()
{
    blocks = {};
    if (whole.iparm[VOK_PDS_BLOCKS] >= 0) return;
    Runs<I> found = find_blocks(team(), row_graph, -0.01 * double(whole.iparm[VOK_PDS_BLOCKS]), {marks});
    for (i64 k = 0; k < found.count(); ++k)
        if (found.start[k + 1] - found.start[k] > solver::widest_block) return;
    block_graph = graph_of_runs(team(), row_graph, found);
    blocks = std::move(found);
}

template <class I> void SpreadHandle<I>::order_graph()
{
    // From here on whole.n counts the vertices of the graph that is ordered, which may be blocks;
    // orig_n keeps the caller's order.
    whole.n = graph().size();
    Tracked<char> marked_blocks = team().template obtain<char>(variable() && !marks.empty() ? whole.n : 0);
    for (size_t k = 0; k < marked_blocks.size(); ++k) marked_blocks[k] = marks[blocks.start[k]];
    dissection = dissect(team(), graph(), {variable() ? marked_blocks : marks});
    // The last size is the closing 0, so the root's is the one before it. Of 100 vertices with 8
    // in the root, the ranges are 0 to 92 and 92 to 100. On a single rank the root has them all
    // and the first range is empty.
    const i64 in_root = dissection.tree_sizes.end()[-2], below_root = whole.n - in_root;
    tree_ranges = {Range{0, below_root}, Range{below_root, whole.n}};

    // The old claim is given up before the new graph is gathered. The arrays then move into whole,
    // and what is left of all is let go before their bytes are claimed, so they aren't counted
    // twice.
    graph_claim_ = {};
    Rows<I> all = whole_graph(team(), graph(), Receivers::all);
    whole.xadj = std::move(all.start);
    whole.adjncy = std::move(all.column);
    all = {};
    graph_claim_ = {whole.memory, bytes_of(whole.xadj, whole.adjncy)};
}

template <class I> void SpreadHandle<I>::grow_tree()
{
    Tracked<I> parent = team().template obtain<I>(whole.n, -1), ancestor = team().template obtain<I>(whole.n, -1);
    const solver::TreeGrower<I> grower({solver::pattern_of(whole.xadj, whole.adjncy), order()}, parent.data(),
                                       ancestor.data());
    for (const Range range : tree_ranges) grower.add_range(range.first, range.end);
    whole.etree_parent = std::move(parent);
}

// Each rank walks the row subtrees of its own rows.
template <class I> void SpreadHandle<I>::count_columns()
{
    Tracked<I> seen = team().template obtain<I>(whole.n, 0), counts = team().template obtain<I>(whole.n, 0);
    solver::walk_row_subtrees<I>({graph().rows.pattern(), order()}, whole.etree_parent.data(), 0, whole.n, seen.data(),
                                 counts.data(), [](i64, i64) {});
    this->ranks.sum_everywhere(counts.data(), whole.n);
    // The diagonal is added once, after the sum; added before, it would count once for each rank.
    for (I& count : counts) ++count;
    whole.col_counts = std::move(counts);
}

template <class I> void SpreadHandle<I>::build_structure()
{
    solver::Symbolic<I>& s = whole.symbolic;
    this->ranks.together([&] {
        s = {};
        // Copied, not moved: dissection keeps its order, so this step can be repeated without
        // ordering again.
        whole.new_to_old = dissection.order;
        whole.old_to_new = dissection.position;
        whole.block_start = blocks.start;
        solver::build_structure(whole, {.block = block(),
                                        .marked = std::ranges::count(marks, 1),
                                        .glued = {},
                                        .ranks = this->ranks.size(),
                                        .counted = true});
        distribution = distribute(s.structure(), s.tree(), this->ranks.size());
    });
    structure_claim_ = {whole.memory, bytes_of(whole.etree_parent, whole.col_counts, whole.new_to_old, whole.old_to_new,
                                               s.perm, s.iperm, s.sn_first, s.sn_of_col, s.parent, s.row_ptr, s.rows,
                                               s.l_ptr, s.u_ptr, s.vb_row, s.vb_val)};
    levels = make_levels(this->ranks, distribution);
}

// Counts for each supernode how many others update it: if supernodes 0 and 2 both reach supernode
// 5, its count is 2. The factorization gets these counts through its links.
template <class I> void SpreadHandle<I>::count_updates()
{
    update_counts = team().template obtain<I>(whole.symbolic.supernodes, 0);
    for (i64 s = 0; s < whole.symbolic.supernodes; ++s)
        solver::for_targets(whole.symbolic, s, [&](i64 target, i64, i64) { ++update_counts[target]; });
}

template <class I> void SpreadHandle<I>::link()
{
    solver::Symbolic<I>& s = whole.symbolic;
    this->ranks.together([&] { solver::link_supernodes(s); });
    links_claim_ = {whole.memory, bytes_of(s.link_start, s.link_source, s.link_rows)};
}

// A triangle's rows are completed on the way: an entry goes to the holders of its row and of its column.
template <class I> void SpreadHandle<I>::hold_rows()
{
    const Structure<I> structure = whole.symbolic.structure();
    rank_of_node = team().template obtain<i32>(whole.n);
    for (i32 rank = 0; rank < this->ranks.size(); ++rank)
        for (i64 level = 0; level < distribution.levels(); ++level) {
            const Range part = distribution.part(rank, level);
            // What a group of several ranks shares is held by each rank, even one outside the
            // group, and is marked all_ranks.
            const i32 holder = distribution.group_of(rank, level).size() > 1 ? all_ranks : rank;
            for (i64 j = structure.first_node(part.first); j < structure.first_node(part.end); ++j)
                rank_of_node[whole.new_to_old[j]] = holder;
        }
    held = team().template deliver_rows<I>(whole.n, [&](const auto& put) {
        const auto send = [&](I v, I u) { for_holders(v, [&](i32 rank) { put(rank, {v, u}); }); };
        for_entries(rows.pattern(), shares.of(this->ranks.rank()), [&](I i, I j, i64) {
            const I v = I(node_of(i)), u = I(node_of(j));
            send(v, u);
            if (!whole.unsym && v != u) send(u, v);
        });
    });
    if (!variable()) return;
    const auto size = [&](I v) { return i64(blocks.start[v + 1] - blocks.start[v]); };
    // Where each entry's block of values starts: one between nodes of 2 and 3 rows takes 6 places.
    // The extra last element is the total, which later sizes the staged values.
    block_values_start = team().template obtain<i64>(std::ssize(held.column) + 1, 0);
    for_entries(held.pattern(), {0, whole.n},
                [&](I v, I u, i64 p) { block_values_start[p + 1] = block_values_start[p] + size(v) * size(u); });
}

// Finds the place of each entry of A in the factor, which has L by columns and U by rows. Of a symmetric matrix there
// is only L, and the upper triangle's row i goes to its column i. Else a row's entries go to L up to the last column of
// the row's supernode, and the others to U.
template <class I> void SpreadHandle<I>::map_entries()
{
    const Structure<I> structure = whole.symbolic.structure();
    const Array<I>& supernode_of = whole.symbolic.sn_of_col;
    const Pattern<I> neighbours = solver::pattern_of(whole.xadj, whole.adjncy);
    // Records are numbered from 1 in I, so the neighbours and the diagonal together must fit it.
    const bool fits = neighbours.entries() + whole.n < std::numeric_limits<I>::max();
    this->ranks.require(fits ? status::ok : status::no_memory);

    // Calls visit(in U, column, node in the column's list, source) for each entry; for U, the column is a row. Entries
    // of rows that this rank doesn't hold come from the graph.
    const auto for_records = [&](const auto& visit) {
        for (i64 i = 0; i < whole.n; ++i) {
            const auto record = [&](I u, i64 source) {
                const i64 j = whole.old_to_new[u];
                // Take i = 2 and j = 7 in different supernodes: without symmetry the entry goes to
                // row 2 of U, and with i and j exchanged to column 2 of L. A symmetric matrix
                // records only j >= i.
                const bool mirrored = whole.unsym ? supernode_of[j] > supernode_of[i] : j >= i;
                if (mirrored || whole.unsym) visit(mirrored && whole.unsym, mirrored ? i : j, mirrored ? j : i, source);
            };
            const I v = whole.new_to_old[i];
            if (rank_of_node[v] == all_ranks || rank_of_node[v] == this->ranks.rank()) {
                // Sources count from 1, since 0 marks an entry whose value this rank doesn't have.
                for_entries(held.pattern(), {v, v + 1}, [&](I, I u, i64 p) { record(u, p + 1); });
                continue;
            }
            record(v, 0);
            for (const I u : neighbours.row(v)) record(u, 0);
        }
    };
    // The records of a column are counted in start[column + 2]. Once these counts are summed, start[column + 1] is the
    // column's first place; it moves on as the column is filled, and ends where the next column starts.
    const RankTeam team = this->team();
    l_entry_start = team.obtain<I>(whole.n + 2, 0);
    u_entry_start = team.obtain<I>(whole.n + 2, 0);
    I* const start[] = {l_entry_start.data(), u_entry_start.data()};
    for_records([&](bool upper, i64 column, i64, i64) { ++start[upper][column + 2]; });
    // Two columns of 2 and 3 records turn the counts 0, 0, 2, 3 into 1, 1, 3, 6, and filling them
    // leaves 1, 3, 6, 6. The last element stays one more than the total.
    for (I* const counts : start) solver::lengths_to_starts(counts, whole.n + 1, 1);
    const i64 in_lower = l_entry_start.back() - 1, in_upper = u_entry_start.back() - 1;
    l_entry_pos = team.obtain<i64>(in_lower);
    u_entry_pos = team.obtain<i64>(in_upper);
    entry_source = team.obtain<I>(in_lower + in_upper);

    // This pass must visit the same records as the counting one, or a column would run into the
    // next.
    for_records([&](bool upper, i64 column, i64 node, i64 source) {
        const i64 s = supernode_of[column] - 1, first = structure.first_node(s),
                  record = start[upper][column + 1]++ - 1;
        const std::span<const I> list = upper ? structure.list_below(s) : structure.list(s);
        // The list is ascending and counts nodes from 1, hence node + 1.
        const i64 place = std::ranges::lower_bound(list, I(node + 1)) - list.begin();
        entry_source[(upper ? in_lower : 0) + record] = I(source);
        // U's part of a supernode lies row after row over the nodes below it: with first 4, column
        // 6, a list of 5 nodes and place 2, the offset is 2 * 5 + 2 = 12. Places in L are stored
        // negated for a symmetric matrix.
        if (upper)
            u_entry_pos[record] = structure.u_ptr[first] + (column - first) * std::ssize(list) + place;
        else
            l_entry_pos[record] = (whole.unsym ? 1 : -1) * (structure.l_ptr[column] + place);
    });
}

template class SpreadHandle<i32>;
template class SpreadHandle<i64>;

}  // namespace vok::cluster
