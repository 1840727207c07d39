// The values on their way into the factor, and the factorization phase.
#include <cmath>

#include "common/instances.hpp"
#include "layer/cluster_solver/check.hpp"
#include "layer/cluster_solver/level_factor.hpp"
#include "layer/cluster_solver/spread/panels_on_disk.hpp"
#include "layer/cluster_solver/spread/spread_path.hpp"
#include "layer/solver/analysis/matrix_faults.hpp"

namespace vok::cluster {
namespace {

// Rows and columns are scalar ones.
template <class T, class I> struct Value {
    I row, column;
    T value;
};

// Values in the places of a pattern whose entries are dense blocks, by columns.
template <class T, class I> struct BlockValues {
    solver::Pattern<I> pattern;
    T* values;
    i64 block;                      // the order of all blocks,
    const Runs<I>* runs = nullptr;  // or their rows and where each starts
    const i64* start = nullptr;

    // False if there is no such place.
    bool add(const Value<T, I>& item) const
    {
        const auto node = [&](I row) { return runs ? runs->of_vertex[row] : block == 1 ? row : row / block; };
        const auto first_row = [&](i64 v) { return runs ? i64(runs->start[v]) : v * block; };
        const i64 v = node(item.row), u = node(item.column), p = pattern.find(v, u);
        if (p < 0) return false;
        // Blocks are kept by columns. With blocks of order 3, row 7 and column 5 belong to nodes 2
        // and 1, and the value is at 1 + 2 * 3 = 7 inside the block.
        const i64 inside = item.row - first_row(v) + (item.column - first_row(u)) * (first_row(v + 1) - first_row(v));
        values[(runs ? start[p] : p * block * block) + inside] += item.value;
        return true;
    }
};

// for_values(put) calls put(rank, value); they are summed there. Those that stay on their rank aren't packed. A value
// without a place is refused.
template <class T, class I, class ForValues>
void deliver_values(const RankTeam& team, const ForValues& for_values, const BlockValues<T, I>& to,
                    solver::Numbering names = {})
{
    // With several ranks for_values is run more than once, first for the values that leave and
    // then for those that stay, so it must give the same ones each time. A single rank packs
    // nothing.
    const i32 own = team.ranks.rank();
    const Tracked<Value<T, I>> arrived = team.deliver<Value<T, I>>([&](const auto& put) {
        if (team.ranks.size() > 1)
            for_values([&](i32 rank, const Value<T, I>& item) {
                if (rank != own) put(rank, item);
            });
    });
    check_together(team.ranks, team.prints, [&] {
        const auto add = [&](const Value<T, I>& item) {
            if (!to.add(item)) throw names.not_analysed(item.row / to.block, item.column / to.block);
        };
        for (const Value<T, I>& item : arrived) add(item);
        for_values([&](i32 rank, const Value<T, I>& item) {
            if (rank == own) add(item);
        });
    });
}

// Calls visit(value) for the values of entry p, a block by columns or by rows.
template <class T, class I, class Visit>
void for_block(I row, I column, i64 p, const T* values, i64 block, bool by_rows, const Visit& visit)
{
    if (block == 1) return visit(Value<T, I>{row, column, values[p]});
    // For blocks of order 2 and p = 3 these are the values 12 to 15; row 0, column 1 of the block
    // is value 13 by rows and 14 by columns.
    values += p * block * block;
    for (i64 j = 0; j < block; ++j)
        for (i64 i = 0; i < block; ++i)
            visit(Value<T, I>{I(row * block + i), I(column * block + j),
                              values[by_rows ? j + i * block : i + j * block]});
}

template <class T> Tracked<T> zeros(const RankTeam& team, i64 entries, i64 block)
{
    // Tested in floating point, where the product can't wrap around: 10^10 entries with blocks of
    // order 10^5 would make 10^20 values, more than an i64 can count.
    const bool fits = double(entries) * double(block) * double(block) < double(INT64_MAX / sizeof(T) / 2);
    team.ranks.require(fits ? status::ok : status::no_memory);
    return team.obtain<T>(entries * block * block, T(0));
}

}  // namespace

// A step on values needs a slot. factor makes it and sets slot_in_use; an index beyond the slots
// is refused.
template <class T, class I> auto SpreadPath<T, I>::slot() -> Slot&
{
    if (slot_in_use >= std::ssize(slots)) throw Failure{status::bad_argument, this->ranks.size(), true};
    return slots[slot_in_use];
}

// Puts the caller's values into the slot of factor mnum and has factor_slot do the rest. The other
// slots keep their factors, and this one stays in use for the calls that follow.
template <class T, class I> void SpreadPath<T, I>::factor(const Request<I>& request)
{
    const solver::Call<I>& call = request.call;
    this->ranks.require(this->has(Step::maps) ? status::ok : status::bad_argument);
    const solver::PhaseTimer timer = this->begin_phase("factorization", request);
    // Fetched before a slot is touched: if the values are refused, the earlier factor stays as it
    // was.
    Tracked<T> values = dealt_values(request);
    // Memory can run out in reserve, so it stands within together; the resize then has its room,
    // and never shrinks. mnum counts from 1: 3 asks for at least three slots and uses index 2.
    this->ranks.together([&] { slots.reserve(*call.mnum); });
    slots.resize(std::max<size_t>(slots.size(), *call.mnum));
    slot_in_use = *call.mnum - 1;
    slot().values = std::exchange(values, {});
    slot().has_values = true;
    slot().staged = slot().holds_matrix = false;
    slot().pivoting = {};

    I& failing_row = this->whole.iparm[VOK_PDS_FAILING_ROW];
    failing_row = 0;
    schur = static_cast<T*>(call.x);
    // The failure is caught, so that schur, which points to the caller's x, is reset and the
    // failing row handed on before the error is raised again.
    const i32 error = status_of_failures([&] { factor_slot(); });
    schur = nullptr;
    if (error == status::singular) call.iparm[VOK_PDS_FAILING_ROW] = failing_row;
    this->ranks.require(error);
    solver::report_pivots(slot().counts, *call.mtype, call.iparm);
}

// number counts from 1. The slot is emptied, not removed, so the others keep their numbers; a
// number beyond the slots is ignored.
template <class T, class I> void SpreadPath<T, I>::drop_factor(i64 number)
{
    if (number <= std::ssize(slots)) slots[number - 1] = {};
}

template <class T, class I> Tracked<T> SpreadPath<T, I>::dealt_values(const Request<I>& request)
{
    const i64 block = this->block();
    Tracked<T> values = zeros<T>(this->team(), std::ssize(this->rows.column), block);
    const auto for_values = [&](const auto& put) {
        // Starts afresh each time for_values is run. It only moves up, so the caller's entries
        // must come by ascending rows.
        i32 holder = 0;
        this->for_callers_entries(request, [&](I i, I j, i64 p) {
            while (i >= this->shares.of(holder).end) ++holder;
            // Blocks of a caller who counts from 0 are read by rows, those of one who counts from
            // 1 by columns.
            for_block(i, j, p, static_cast<const T*>(request.call.a), block, request.base() == 0,
                      [&](const Value<T, I>& item) { put(holder, item); });
        });
    };
    const solver::Numbering names{request.base()};
    deliver_values<T, I>(this->team(), for_values, {this->rows.pattern(), values.data(), block}, names);
    // Tested after the sums, so repeated entries whose sum overflowed are found too.
    check_together(this->ranks, this->whole.message_level != 0,
                   [&] { require_finite_values(this->rows.pattern(), values.data(), block, names); });
    if (this->whole.kind().hermitian)
        for_entries(this->rows.pattern(), this->shares.of(this->ranks.rank()), [&](I i, I j, i64 p) {
            if (i == j) solver::make_diagonal_real(block, values.data() + p * block * block);
        });
    return values;
}

// Brings the values to the ranks that hold their rows; a triangle is completed on the way.
template <class T, class I> void SpreadPath<T, I>::stage_values()
{
    Slot& to = slot();
    this->ranks.require(to.has_values ? status::ok : status::bad_argument);
    // Cleared first, so that a failure on the way doesn't leave a slot that claims to be ready.
    to.valid = to.staged = to.holds_matrix = false;
    const i64 block = this->block();
    const bool variable = this->variable(), triangle = !this->whole.unsym, hermitian = this->whole.kind().hermitian;
    to.entries =
        zeros<T>(this->team(), variable ? this->block_values_start.back() : std::ssize(this->held.column), block);
    const auto for_values = [&](const auto& put) {
        const auto send = [&](I row, const Value<T, I>& item) {
            this->for_holders(this->node_of(row), [&](i32 rank) { put(rank, item); });
        };
        for_entries(this->rows.pattern(), this->shares.of(this->ranks.rank()), [&](I i, I j, i64 p) {
            for_block(i, j, p, to.values.data(), block, false, [&](const Value<T, I>& item) {
                // Of a triangle only row <= column is read, even within a diagonal block, and the
                // rest is its mirror: a hermitian value 2 + 3i at (1, 4) also goes to (4, 1) as 2
                // - 3i. The diagonal is sent once.
                if (!triangle || item.row <= item.column) send(i, item);
                if (triangle && item.row < item.column)
                    send(j, {item.column, item.row, hermitian ? conjugate(item.value) : item.value});
            });
        });
    };
    deliver_values<T, I>(this->team(), for_values,
                         {this->held.pattern(), to.entries.data(), block, variable ? &this->blocks : nullptr,
                          this->block_values_start.data()});
    to.staged = true;
}

// The step must already be aimed at its supernode, and the slot's entries must be staged;
// factor_slot frees them once the factor is done.
template <class T, class I> void SpreadPath<T, I>::load(const solver::SupernodeStep<T, I>& step)
{
    step.assemble(this->entry_maps(),
                  {slot().entries.data(), false, this->variable() ? this->block_values_start.data() : nullptr});
}

// Assembles the matrix in the factor's memory ahead of the factorization, and holds_matrix then
// keeps factor_slot from loading it again. For a factor on disk it only stages the values, and the
// supernodes are loaded during the factorization.
template <class T, class I> void SpreadPath<T, I>::copy_values()
{
    stage_values();
    if (this->whole.on_disk()) return;
    with_factor(true, [&](const LocalFactor<T, I>& factor, i64) {
        this->ranks.together([&] {
            solver::SupernodeStep<T, I> step(factor.kind, factor.structure);
            for (const Level& level : factor.levels)
                for (i64 s = level.own().first; s < level.own().end; ++s) {
                    step.aim(s, factor.panels.to_change(s), factor.structure.list(s));
                    load(step);
                }
        });
    });
    slot().holds_matrix = true;
}

// The arrays and files of an earlier factorization are used again.
template <class T, class I> void SpreadPath<T, I>::make_room(const PanelsInMemory<T, I>& panels)
{
    Slot& room = slot();
    const Kind kind = panels.factor.kind;
    const i64 order = panels.factor.structure.order();
    const bool on_disk = this->whole.on_disk();
    // The sizes follow from the analysis, and taking an analysis step drops the factors, so one
    // allocation serves until then. sized is set last: after a failure the arrays are obtained
    // again.
    if (!room.sized) {
        const RankTeam team = this->team();
        room.l_val = team.obtain<T>(on_disk ? 0 : panels.lower.size());
        room.u_val = team.obtain<T>(on_disk ? 0 : panels.upper.size());
        room.piv = team.obtain<I>(kind.method != solver::Method::cholesky ? order : 0);
        room.piv2 = team.obtain<I>(kind.has_upper() ? order : 0);
        this->ranks.together([&] {
            if (on_disk) room.store.create(solver::Stream::lower);
            if (on_disk && kind.has_upper()) room.store.create(solver::Stream::upper);
        });
        room.sized = true;
    }
    // factor_slot may sum the pivots over the ranks, so what a rank doesn't write must be 0.
    // Pivots left from an earlier factorization, already summed, would be added again from each
    // rank.
    std::ranges::fill(room.piv, 0);
}

// Gives work the factor in the same form whether it is in memory or on disk. fresh means that it
// will be written anew, so room is made and the pivots are cleared; otherwise the slot must
// already have its arrays.
template <class T, class I>
void SpreadPath<T, I>::with_factor(bool fresh, FunctionRef<void(const LocalFactor<T, I>&, i64 batch_values)> work)
{
    const Kind kind = this->whole.kind();
    const Structure<I> structure = this->whole.symbolic.structure();
    PanelsInMemory<T, I> panels(kind, structure, this->distribution, this->ranks.rank());
    if (fresh) make_room(panels);
    Slot& own = slot();
    // The pointers are taken only now, since make_room may just have obtained the arrays; it
    // needed panels for their sizes.
    panels.factor = {kind, structure, own.l_val.data(), own.u_val.data(), own.piv.data(), own.piv2.data()};
    if (!this->whole.on_disk()) return work({kind, structure, this->levels, panels}, INT64_MAX);

    PanelsOnDisk<T, I> stored(this->team(), panels, this->levels, own.store, fresh);
    // In memory a batch has no limit; on disk the ranks go by one number, the largest of their
    // capacities.
    work({kind, structure, this->levels, stored}, this->ranks.maximum(stored.capacity()));
    this->ranks.require(stored.finish());
}

// Factors the slot in use. Staged values serve once: the flag is cleared at the start and the
// entries are freed later, so the next call stages them again from values, which stay.
template <class T, class I> void SpreadPath<T, I>::factor_slot()
{
    solver::Analysis<I>& whole = this->whole;
    Slot& own = slot();
    if (!own.staged) stage_values();
    own.staged = false;
    Real<T> largest = 0;
    for (const T value : own.values)
        if (magnitude(value) > largest) largest = std::max(largest, std::abs(value));
    // The largest value of all ranks goes in, so that they agree on what a small pivot is.
    const auto small_pivots = solver::small_pivots_of(this->ranks.maximum(largest), whole.iparm[VOK_PDS_SMALL_PIVOTS]);
    solver::Links<I> links = whole.symbolic.links();
    links.count = this->update_counts.data();
    const auto load_once = [&, holds_matrix = own.holds_matrix](i64, const solver::SupernodeStep<T, I>& step) {
        if (!holds_matrix) load(step);
    };

    solver::Outcome outcome;
    with_factor(true, [&](const LocalFactor<T, I>& factor, i64 batch_values) {
        if (whole.message_level == 1) this->team().report_memory(22);
        const LevelJob<T, I> job{factor, links, small_pivots, load_once, batch_values, whole.message_level != 0};
        const i64 schur_mode = whole.iparm[VOK_PDS_SCHUR];
        // Without a Schur complement no supernode reaches this bound. With one, the first pass
        // leaves the marked supernodes unfactored, so that the complement can be gathered from
        // them; only mode 2 factors them afterwards.
        const i64 trailing = schur_mode != 0 ? whole.symbolic.first_marked_supernode() : INT64_MAX;
        outcome = factor_levels(this->ranks, job, {trailing, false});
        if (outcome.ok() && schur_mode != 0 && !gather_schur(factor)) outcome += {status::singular};
        if (outcome.ok() && schur_mode == 2) outcome += factor_levels(this->ranks, job, {trailing, true});
    });
    own.entries = {};
    // Stored before the status is required, since factor still reads it after a failure. It counts
    // from 1.
    if (outcome.failed_row >= 0) whole.iparm[VOK_PDS_FAILING_ROW] = whole.symbolic.perm[outcome.failed_row] + 1;
    this->ranks.require(outcome.status);
    if (whole.kind().has_d()) this->ranks.sum_everywhere(own.piv.data(), std::ssize(own.piv));
    own.counts = outcome.counts;
    solver::report_pivots(own.counts, whole.matrix_type, whole.iparm.data());
    own.valid = true;
}

// The owners send the root their trailing panels, one by one. No pivot tells of a complement that overflowed, since
// nobody has divided by its values yet: false if one isn't finite.
template <class T, class I> bool SpreadPath<T, I>::gather_schur(const LocalFactor<T, I>& factor)
{
    const Communicator& ranks = this->ranks;
    // The root's pointer decides for all ranks; the others may have none.
    if (!ranks.broadcast_value(schur != nullptr)) return true;
    const Structure<I>& structure = factor.structure;
    const i64 trailing = this->whole.symbolic.first_marked_supernode(), origin = factor.first_row(trailing);
    const i64 order = structure.order() - origin;
    // One half is for the lower and one for the upper panel. An order of 500 and a widest
    // supernode of 128 make 2 * 500 * 128 = 128000 values, with the upper panel from 64000 on.
    Tracked<T> room =
        this->team().template obtain<T>(ranks.is_root() ? 2 * order * std::min(order, this->whole.symbolic.widest) : 0);
    if (ranks.is_root()) std::fill_n(schur, order * order, T(0));
    for (i64 s = trailing; s < structure.supernodes; ++s) {
        const i32 owner = i32(this->distribution.owner(s));
        if (owner != ranks.rank() && !ranks.is_root()) continue;
        const Shape shape = structure.shape(s);
        const Panel<T, I> panel =
            owner == ranks.rank() ? factor.panels.to_read(s)
                                  : Panel<T, I>{shape.width, shape.height, room.data(), room.data() + room.size() / 2};
        // Root and owner go through the supernodes in the same order and move lower before upper,
        // so each receive meets its send. The root's own panels are read in place.
        const auto move = [&](T* values, i64 count) {
            ranks.is_root() ? ranks.receive(values, count, owner) : ranks.send(values, count, 0);
        };
        if (owner != 0) move(panel.lower, shape.height * shape.width);
        if (owner != 0 && factor.kind.has_upper()) move(panel.upper, shape.below() * shape.width);
        if (ranks.is_root())
            solver::copy_to_dense_schur(factor.kind, structure, structure.list(s), panel, origin, schur);
    }
    // Only the root has the complement, so the others skip the test and learn its result from the
    // broadcast.
    return ranks.broadcast_value(!ranks.is_root() || solver::are_finite<T>({schur, size_t(order * order)}));
}

template <class T, class I> std::unique_ptr<Path<I>> make_spread_path() { return std::make_unique<SpreadPath<T, I>>(); }

#define VOK_INSTANCE(T, I)           \
    template class SpreadPath<T, I>; \
    template std::unique_ptr<Path<I>> make_spread_path<T, I>();
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::cluster
