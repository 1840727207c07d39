/*
 * Brings an analysis made on the root to all ranks, factors with it and solves with the result. A
 * factorization first settles whether the ranks still have fitting copies. It then plans the
 * distribution and copies tables, row lists and entry maps in this order, since the later steps
 * read what the earlier ones set. The root keeps pointers into the analysis while the others own
 * packed copies, so a place in the root's arrays need not be the place in theirs. A solve relies
 * on the levels and the share that an earlier factorization of the same slot left.
 */
#include "layer/cluster_solver/central/replica.hpp"

#include "common/instances.hpp"

namespace vok::cluster {
namespace {

// Sends every other rank pieces of the root's array, which it keeps one behind the other in `room`. The pieces of a
// rank are those that pieces_of(rank, visit) visits. Returns the array that this rank has; null if the root's is.
template <class X, class Pieces>
const X* scatter_pieces(const Communicator& ranks, const X* roots, Array<X>& room, i64 size, const Pieces& pieces_of)
{
    // All ranks must know of a null, or the others would wait for pieces that nobody sends.
    if (!ranks.broadcast_value(roots != nullptr)) return nullptr;
    // `size` may be more than the pieces need: copy_lists() has the top put behind them.
    ranks.together([&] { room.resize(ranks.is_root() ? 0 : size); });
    if (ranks.is_root()) {
        // Both sides call pieces_of with the receiver's rank and so visit the same pieces in the
        // same order. This alone pairs the messages. Pieces [10, 14) and [30, 33) arrive at places
        // 0 and 4 of `room`.
        for (i32 r = 1; r < ranks.size(); ++r)
            pieces_of(r, [&](Range piece) { ranks.send(roots + piece.first, piece.size(), r); });
        return roots;
    }
    X* next = room.data();
    pieces_of(ranks.rank(), [&](Range piece) {
        ranks.receive(next, piece.size(), 0);
        next += piece.size();
    });
    return room.data();
}

// The values of A and what is needed to read them, for as long as a factorization lasts.
template <class T, class I> class SharedEntries {
public:
    // The broadcast view still has the root's addresses; the copies below replace them by
    // addresses that hold on this rank.
    SharedEntries(const Communicator& ranks, const WholeProblem<T, I>& whole, i64 scaling_factors)
        : view(ranks.broadcast_value(whole.job.entries))
    {
        view.values = ranks.copy_of(view.values, whole.values, values_);
        view.block_start = ranks.copy_of(view.block_start, whole.entries, block_start_);
        view.scaling = ranks.copy_of(view.scaling, scaling_factors, scaling_);
        // The ranks have to decide alike here, because the copies that follow are collective.
        // Columns and permutation are sent only along with scaling factors.
        if (!view.scaling) return;
        view.column = ranks.copy_of(view.column, whole.entries, column_);
        view.perm = ranks.copy_of(view.perm, whole.job.factor.structure.nodes, perm_);
    }

    solver::MatrixValues<T, I> view;

private:
    Array<T> values_;
    Array<i64> block_start_;
    Array<Real<T>> scaling_;
    Array<I> column_, perm_;
};

}  // namespace

// Tells a new structure by its sizes; one with the same sizes would go unnoticed.
template <class T, class I> bool Replica<T, I>::has_copy_of(const WholeProblem<T, I>& whole) const
{
    const Structure<I>& theirs = whole.job.factor.structure;
    // The sizes are set at the start of copying, so they may match although the copy broke off;
    // copied_ tells the two apart.
    return copied_ && structure.nodes == theirs.nodes && structure.supernodes == theirs.supernodes &&
           structure.block == theirs.block && tree.leaves == whole.tree.leaves &&
           kind.has_upper() == whole.job.factor.kind.has_upper();
}

template <class T, class I> void Replica<T, I>::plan(const Communicator& ranks, const WholeProblem<T, I>& whole)
{
    // Emptied first: if a step below fails, factor() finds no levels and plans again.
    levels.clear();
    ranks.together([&] {
        if (ranks.is_root()) distribution = distribute(whole.job.factor.structure, whole.tree, ranks.size());
    });
    distribution.leaves = whole.tree.leaves;
    ranks.replicate(distribution.parts);
    ranks.replicate(distribution.groups);
    i64 held = 0;
    // The parts must add up to all supernodes. For 10 of them, parts of 4, 3 and 3 will do, while
    // a sum of 9 is refused, and by all ranks alike, as they add up the same parts.
    for (const Range part : distribution.parts) held += part.size();
    if (held != whole.job.factor.structure.supernodes) throw Failure{solver::status::bad_argument, 0, false};
    levels = make_levels(ranks, distribution);
}

// On the other ranks, the pointers of `whole` are the root's until they are replaced here.
template <class T, class I> void Replica<T, I>::copy_tables(const Communicator& ranks, const WholeProblem<T, I>& whole)
{
    Structure<I>& to = structure = whole.job.factor.structure;
    const i64 nodes = to.nodes, supernodes = to.supernodes;
    to.sn_first = ranks.copy_of(to.sn_first, supernodes + 1, sn_first_);
    // The whole table is kept under a second name, because copy_lists() gives structure.row_ptr a
    // shifted one on the other ranks.
    to.row_ptr = whole_row_ptr = ranks.copy_of(to.row_ptr, supernodes + 1, whole_row_ptr_);
    to.l_ptr = ranks.copy_of(to.l_ptr, nodes + 1, l_ptr_);
    to.u_ptr = ranks.copy_of(to.u_ptr, nodes + 1, u_ptr_);
    to.vb_row = ranks.copy_of(to.vb_row, nodes + 1, vb_row_);
    to.vb_val = ranks.copy_of(to.vb_val, nodes + 1, vb_val_);
    tree = {ranks.copy_of(whole.tree.table, 4 * whole.tree.leaves, tree_), whole.tree.leaves};

    const solver::Links<I>& links = whole.job.links;
    links_.start = ranks.copy_of(links.start, supernodes + 1, link_start_);
    // The last start is the length of the next two arrays, so `start` has to be there before them.
    links_.source = ranks.copy_of(links.source, links_.start[supernodes], link_source_);
    links_.rows = ranks.copy_of(links.rows, links_.start[supernodes], link_rows_);
    links_.count = ranks.copy_of(links.count, supernodes, link_count_);
}

template <class T, class I> void Replica<T, I>::copy_lists(const Communicator& ranks)
{
    // row_ptr counts from 1 and places from 0: with row_ptr 1, 4, 6, 9, 12, the supernodes [1, 3)
    // have the places [3, 8).
    const auto places_of = [&](Range range) {
        return range.empty() ? Range{} : Range{whole_row_ptr[range.first] - 1, whole_row_ptr[range.end] - 1};
    };
    const Range leaf = places_of(levels[0].node);
    lists = {leaf.first + 1, leaf.size(), first_of_top(tree, structure.supernodes)};
    const Range top = places_of({lists.top, structure.supernodes});
    structure.rows = scatter_pieces(ranks, structure.rows, rows_, leaf.size() + top.size(),
                                    [&](i32 rank, auto visit) { visit(places_of(distribution.node_of(rank, 0))); });
    // The top goes to all ranks. The root only reads it, at its place in the whole array; the
    // others receive it behind the list of their leaves.
    ranks.broadcast(const_cast<I*>(structure.rows) + (ranks.is_root() ? top.first : leaf.size()), top.size());
    ranks.together([&] {
        if (ranks.is_root()) return;
        // With the row_ptr above, leaves [1, 3) and a top from 3, leaf_start is 4 and leaf_length
        // 5. Supernodes 1 and 2 start at 1 and 3, and the top at 1 + 9 - (9 - 5) = 6, right behind
        // the five leaf rows. Leaves of other ranks get starts without meaning, such as -2 for
        // supernode 0.
        row_ptr_ = lists.starts(whole_row_ptr, structure.supernodes);
        structure.row_ptr = row_ptr_.data();
    });
}

template <class T, class I> i64 Replica<T, I>::first_record(const Map& map, i64 s) const
{
    // The result counts from 0. `s` may also be the number of supernodes, since both tables have
    // one entry more; this gives the end of the last one.
    return map.places.start[structure.first_node(s)] - 1;
}

// A rank's portion of one of a map's arrays.
template <class T, class I>
template <class X>
const X* Replica<T, I>::portion_of(const Communicator& ranks, const Map& map, const X* roots, Array<X>& room) const
{
    // One piece for each level on which the rank has a part. With records [100, 150) and [400,
    // 420) the room has 70 places, and the second piece begins at 50.
    return scatter_pieces(ranks, roots, room, map.packing.size(), [&](i32 rank, auto visit) {
        for (i64 level = 0; level < distribution.levels(); ++level)
            if (const Range part = distribution.part(rank, level); !part.empty())
                visit({first_record(map, part.first), first_record(map, part.end)});
    });
}

// The rows come each time: only a factorization that scales has them.
template <class T, class I>
void Replica<T, I>::copy_map(const Communicator& ranks, bool reuse, solver::EntryPlaces<I> roots, Map& map) const
{
    // On reuse the other ranks keep these arrays, and only the root renews its pointers, through a
    // communicator of one rank that sends nothing.
    if (const Communicator alone; !reuse || ranks.is_root()) {
        const Communicator& receivers = reuse ? alone : ranks;
        map.places.start = receivers.copy_of(roots.start, structure.nodes + 1, map.start);
        // Has to stand between its neighbours: it reads the starts through first_record(), and the
        // portions take their size from it.
        map.packing = {distribution, ranks.rank(), [&](i64 s) { return first_record(map, s); }};
        map.places.position = portion_of(receivers, map, roots.position, map.position);
        map.places.source = portion_of(receivers, map, roots.source, map.source);
    }
    map.places.row = portion_of(ranks, map, roots.row, map.row);
}

template <class T, class I> PanelsInMemory<T, I> Replica<T, I>::panels_of(const Communicator& ranks, Share& share) const
{
    PanelsInMemory<T, I> panels(kind, structure, distribution, ranks.rank());
    // These are pointers into the share, so panels must be made anew after its arrays are resized.
    panels.factor = {kind, structure, share.l_val.data(), share.u_val.data(), share.piv.data(), share.piv2.data()};
    return panels;
}

template <class T, class I>
solver::Outcome Replica<T, I>::factor(const Communicator& ranks, const WholeProblem<T, I>& roots, i64 number,
                                      bool prints)
{
    const WholeProblem<T, I> whole = ranks.broadcast_value(roots);
    // The root counts as having a copy, so a single other rank without one makes all of them
    // receive everything again.
    const bool reuse = ranks.minimum<i32>(ranks.is_root() || has_copy_of(whole));
    if (!reuse) {
        // Stays false until the maps have arrived, so that a failure on the way leads to a full
        // copy next time. The shares belong to the old structure and go with it.
        copied_ = false;
        shares.clear();
    }
    if (ranks.maximum<i32>(!reuse || levels.empty())) plan(ranks, whole);
    kind = whole.job.factor.kind;
    // Alone, the root takes its own arrays for the copies.
    if (const Communicator alone; !reuse || ranks.is_root()) {
        const Communicator& receivers = reuse ? alone : ranks;
        // The lists need the levels from plan() and the whole_row_ptr set here.
        copy_tables(receivers, whole);
        copy_lists(receivers);
    }
    copy_map(ranks, reuse, lower_places(whole.job.maps), lower_);
    if (kind.has_upper())
        copy_map(ranks, reuse,
                 ranks.is_root() ? upper_places(whole.job.maps, structure.nodes) : solver::EntryPlaces<I>{}, upper_);
    copied_ = true;

    const bool callers_panels = ranks.is_root() && whole.job.factor.l_val;
    ranks.together([&] {
        if (std::ssize(shares) <= number) shares.resize(number + 1);
        Share& share = shares[number];
        // Serves for the sizes alone; its pointers date from before the resizing.
        const PanelsInMemory<T, I> sizes = panels_of(ranks, share);
        if (!callers_panels) {
            share.l_val.resize(sizes.lower.size());
            share.u_val.resize(sizes.upper.size());
        }
        // Zeroed for each factorization, so that rows of other ranks have 0 whatever the slot held
        // before.
        share.piv.assign(kind.method != solver::Method::cholesky ? structure.order() : 0, 0);
        share.piv2.assign(kind.has_upper() ? structure.order() : 0, 0);
    });
    PanelsInMemory<T, I> panels = panels_of(ranks, shares[number]);
    if (callers_panels) {
        panels.factor.l_val = whole.job.factor.l_val;
        panels.factor.u_val = whole.job.factor.u_val;
    }

    const SharedEntries<T, I> entries(ranks, whole, (kind.has_upper() ? 2 : 1) * structure.nodes);
    const auto load = [&](i64 s, const solver::SupernodeStep<T, I>& step) {
        const auto records_of = [&](const Map& map) {
            solver::EntryPlaces<I> places = map.places;
            // The root's records lie in whole arrays, so none are skipped. The other ranks' arrays
            // lack the records between their portions.
            places.skipped = ranks.is_root() ? 0 : map.packing.skipped(s);
            return places;
        };
        // A slot that is used again still has its old values after resize(), so they are cleared
        // before entries of A come in.
        step.clear();
        step.load(records_of(lower_), false, entries.view);
        if (kind.has_upper()) step.load(records_of(upper_), true, entries.view);
    };
    return factor_levels<T, I>(ranks, {.factor = {kind, structure, levels, panels},
                                       .links = links_,
                                       .small_pivots = whole.job.small_pivots,
                                       .load = load,
                                       .prints_progress = prints,
                                       .own_counts = &shares[number].counts});
}

template <class T, class I>
void Replica<T, I>::solve(const Communicator& ranks, i64 number, const solver::Plan& plan, Vectors<T> x)
{
    // Nothing is sent or sized here: the slot must have been factored before, on all ranks.
    PanelsInMemory<T, I> panels = panels_of(ranks, shares[number]);
    solve_levels<T, I>(ranks, distribution, {kind, structure, levels, panels}, plan, x);
}

#define VOK_INSTANCE(T, I) template class Replica<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::cluster
