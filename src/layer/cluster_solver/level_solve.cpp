#include "layer/cluster_solver/level_solve.hpp"

#include "core/solver/solve/row_map.hpp"
#include "layer/solver/solve/sweeps.hpp"

namespace vok::cluster {
namespace {

// Supernodes of a window.
constexpr i64 window_size = 2;

// Up to so many columns lie side by side in lanes. For more, products of matrices are as fast.
constexpr i64 most_in_lanes = 4 * solver::lane_count;

// A runner for run_plan. The rows of a part are consecutive, so messages are pieces of the columns as they lie.
template <class T, class I, class V> class LevelSweeps {
public:
    LevelSweeps(const LocalFactor<T, I>& factor, bool transposed, Vectors<V> x, I* splits)
        : factor_(factor),
          structure_(factor.structure),
          x_(x),
          splits_(splits),
          sweep_{{factor.kind, structure_}, transposed, x}
    {
    }

    void reserve()
    {
        i64 longest_part = 0, most_below = 0;
        for (const Level& level : factor_.levels) {
            if (level.shared()) longest_part = std::max(longest_part, factor_.rows_of(level.own()).size());
            for (i64 s = level.own().first; s < level.own().end; ++s)
                most_below = std::max(most_below, structure_.shape(s).below());
        }
        work_.resize(std::max(longest_part, most_below * x_.columns));
        sweep_.work = work_.data();
        const bool one_column = std::is_same_v<T, V> && x_.columns == 1;  // not one pack of lanes
        if (one_column && !factor_.levels[0].shared()) deferred_.assign(structure_.order(), V{});
    }

    void forward(Range range)
    {
        for (const Level& level : factor_.levels) {
            const Range own = level.own().within(range);
            if (!deferred_.empty() && level.number == 0) {
                forward_windows(level.own(), range);
                continue;
            }
            take_in_deferred(level.node);
            if (level.shared()) {
                sum_at_owners(level);
                for (i32 member = 0; member < level.group.rank(); ++member) receive_updates(level, member);
                forward_passes(level, own);
            } else {
                for (i64 s = own.first; s < own.end; ++s) sweep_.forward_step(s, factor_.panels.to_read(s));
            }
        }
    }

    void diagonal(Range range)
    {
        for_own(range, [&](i64 s) {
            const Panel<T, I> p = factor_.panels.to_read(s);
            solver::diagonal_block(factor_.kind, p.width, p.lower, p.height + 1, p.piv, sweep_.own_rows(s));
        });
    }

    void backward(Range range)
    {
        for (i64 number = std::ssize(factor_.levels) - 1; number >= 0; --number) {
            const Level& level = factor_.levels[number];
            const Range own = level.own().within(range);
            if (level.shared())
                backward_turns(level, own);
            else
                for (i64 s = own.end - 1; s >= own.first; --s) sweep_.backward_step(s, factor_.panels.to_read(s));
        }
    }

    void swap_rows(Range range, void (*swap)(i64 width, const I* piv, Vectors<V> rows)) const
    {
        for_own(range, [&](i64 s) {
            const Range rows = factor_.rows_of({s, s + 1});
            swap(rows.size(), factor_.panels.pivots() + rows.first, x_.from_row(rows.first));
        });
    }

    // Calls move(values, count) for the rows of some supernodes in each column.
    void for_columns(Range part, FunctionRef<void(V*, i64)> move) const
    {
        const Range rows = factor_.rows_of(part);
        for (i64 c = 0; c < x_.columns && !rows.empty(); ++c) move(x_.column(c) + rows.first, rows.size());
    }

private:
    void for_own(Range range, FunctionRef<void(i64 s)> visit) const
    {
        for (const Level& level : factor_.levels)
            for (i64 s = level.own().within(range).first; s < level.own().within(range).end; ++s) visit(s);
    }

    // Updates go to x only within a window. The others are deferred until the window or the level of their rows comes.
    void forward_windows(Range leaf, Range range)
    {
        for (i64 first = leaf.first; first < leaf.end; first += window_size) {
            const Range window{first, std::min(first + window_size, leaf.end)}, steps = window.within(range);
            const i64 end_node = structure_.first_node(window.end);
            const solver::Target<V> targets[] = {{end_node, 0, x_}, {structure_.nodes, 0, {deferred_.data()}}};
            take_in_deferred(window);
            for (i64 s = steps.first; s < steps.end; ++s) {
                sweep_.forward_step(s, factor_.panels.to_read(s), targets);
                if (!splits_) continue;
                const std::span<const I> list = structure_.list_below(s);
                const auto beyond = std::ranges::upper_bound(list, end_node);
                splits_[s] = beyond == list.end() ? 0 : I(&*beyond - structure_.rows + 1);
            }
        }
    }

    void take_in_deferred(Range supernodes)
    {
        const Range rows = deferred_.empty() ? Range{} : factor_.rows_of(supernodes);
        for (i64 i = rows.first; i < rows.end; ++i) x_.data[i] = x_.data[i] + deferred_[i];
    }

    void send_updates(const Level& level, i32 member) const
    {
        for_columns(level.parts[member], [&](V* values, i64 count) { level.group.send(values, count, member); });
    }
    void receive_updates(const Level& level, i32 member)
    {
        for_columns(level.own(), [&](V* values, i64 count) {
            level.group.receive(work_.data(), count, member);
            for (i64 i = 0; i < count; ++i) values[i] = values[i] + work_[i];
        });
    }

    // Before the pipeline starts, earlier members get what later ones have gathered for their rows at lower levels. At
    // the lowest, nobody has gathered anything yet.
    void sum_at_owners(const Level& level)
    {
        if (level.number == 0) return;
        for (i32 member = 0; member < level.group.rank(); ++member) send_updates(level, member);
        for (i32 member = level.group.rank() + 1; member < level.group.size(); ++member) receive_updates(level, member);
    }

    // The rows below supernode s that belong to some other supernodes.
    solver::RowsBelow<I> rows_below(i64 s, Range others) const
    {
        const std::span<const I> list = structure_.list_below(s);
        const auto first = std::ranges::upper_bound(list, structure_.first_node(others.first));
        const auto end = std::ranges::upper_bound(list, structure_.first_node(others.end));
        const auto rows_in = [&](std::span<const I> nodes) {
            i64 rows = structure_.variable() ? 0 : std::ssize(nodes) * structure_.block;
            for (size_t i = 0; structure_.variable() && i < nodes.size(); ++i) rows += structure_.rows_in(nodes[i] - 1);
            return rows;
        };
        return {{first, end}, rows_in({list.begin(), first}), rows_in({first, end})};
    }

    // Each pass over the own supernodes updates the rows in `reached`: up to the end of the next member's part, and at
    // last those of the levels above. The first pass also solves the own rows.
    void forward_passes(const Level& level, Range own)
    {
        Range reached{level.node.first, level.own().end};
        const auto pass = [&](bool solves) {
            for (i64 s = own.first; s < own.end; ++s) {
                const solver::RowsBelow<I> rows = rows_below(s, reached);
                if (!solves && rows.count == 0) continue;
                const Panel<T, I> panel = factor_.panels.to_read(s);
                if (solves) sweep_.forward_own(s, panel);
                if (rows.count > 0) {
                    sweep_.multiply(s, panel, rows);
                    sweep_.spread(rows, {});
                }
            }
            reached.first = reached.end;
        };
        bool first_pass = true;
        for (i32 member = level.group.rank() + 1; member < level.group.size(); ++member) {
            if (level.parts[member].empty()) continue;
            reached.end = level.parts[member].end;
            pass(std::exchange(first_pass, false));
            send_updates(level, member);
        }
        reached.end = structure_.supernodes;
        pass(first_pass);
    }

    // The own rows take in the solved rows of the levels above, then those of each later member, and are solved last.
    void backward_turns(const Level& level, Range own)
    {
        const auto apply = [&](Range solved, bool solves) {
            for (i64 s = own.end - 1; s >= own.first; --s) {
                const solver::RowsBelow<I> rows = rows_below(s, solved);
                if (!solves && rows.count == 0) continue;
                const Panel<T, I> panel = factor_.panels.to_read(s);
                if (rows.count > 0) sweep_.collect(s, panel, rows);
                if (solves) sweep_.backward_own(s, panel);
            }
        };
        apply({level.node.end, structure_.supernodes}, false);
        for (i32 member = level.group.size() - 1; member >= 0; --member) {
            const Range part = level.parts[member];
            if (member == level.group.rank()) apply(part, true);
            for_columns(part, [&](V* values, i64 count) { level.group.broadcast(values, count, member); });
            if (member > level.group.rank()) apply(part, false);
        }
    }

    const LocalFactor<T, I>& factor_;
    const Structure<I>& structure_;
    const Vectors<V> x_;
    I* const splits_;
    solver::Sweep<T, I, V> sweep_;
    Array<V> work_;
    Array<V> deferred_;  // updates that forward_windows keeps from x, for all rows; empty if it doesn't run
};

template <class T, class I, class V>
void solve_vectors(const Communicator& ranks, const Distribution& distribution, const LocalFactor<T, I>& factor,
                   const solver::Plan& plan, Vectors<V> x, I* splits)
{
    LevelSweeps<T, I, V> sweeps(factor, plan.transposed, x, splits);
    ranks.together([&] { sweeps.reserve(); });
    // The root deals with the rows of every other rank, these with their own.
    const auto for_own_rows = [&](FunctionRef<void(V*, i64, i32 owner)> move) {
        for (i32 owner = 1; owner < ranks.size(); ++owner)
            for (i64 level = 0; level < distribution.levels() && (ranks.is_root() || owner == ranks.rank()); ++level)
                sweeps.for_columns(distribution.part(owner, level),
                                   [&](V* values, i64 count) { move(values, count, owner); });
    };

    for (i64 c = 0; c < x.columns && !ranks.is_root(); ++c) std::fill_n(x.column(c), factor.structure.order(), V{});
    for_own_rows([&](V* values, i64 count, i32 owner) {
        if (!ranks.is_root()) return ranks.receive(values, count, 0);
        ranks.send(values, count, owner);
        std::fill_n(values, count, V{});
    });

    // run_plan would swap the rows of all supernodes, but a rank need not have the pivots of the others.
    solver::Plan unswapped = plan;
    unswapped.swap_first = unswapped.swap_back = {};
    sweeps.swap_rows(plan.swap_first, solver::apply_pivots);
    solver::run_plan(unswapped, solver::Factor<T, I>{factor.kind, factor.structure}, x, sweeps);
    sweeps.swap_rows(plan.swap_back, solver::undo_pivots);

    for_own_rows([&](V* values, i64 count, i32 owner) {
        ranks.is_root() ? ranks.receive(values, count, owner) : ranks.send(values, count, 0);
    });
}

}  // namespace

template <class T, class I>
void solve_levels(const Communicator& ranks, const Distribution& distribution, const LocalFactor<T, I>& factor,
                  const solver::Plan& plan, Vectors<T> x, I* splits)
{
    if (x.columns < 2 || x.columns > most_in_lanes) return solve_vectors(ranks, distribution, factor, plan, x, splits);

    const i64 order = factor.structure.order(), packs = ceil_div(x.columns, solver::lane_count);
    Array<solver::Lanes<T>> values;
    ranks.together([&] { values.resize(order * packs); });
    const Vectors<solver::Lanes<T>> lanes{values.data(), packs, order};
    const solver::RowMap<T, I> same_rows;
    if (ranks.is_root()) solver::gather(same_rows, {0, order}, {x.data, x.columns, x.ld}, lanes);
    solve_vectors(ranks, distribution, factor, plan, lanes, splits);
    if (ranks.is_root()) solver::scatter(same_rows, {0, order}, lanes, x);
}

#define VOK_INSTANCE(T, I)                                                                         \
    template void solve_levels(const Communicator&, const Distribution&, const LocalFactor<T, I>&, \
                               const solver::Plan&, Vectors<T>, I*);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::cluster
