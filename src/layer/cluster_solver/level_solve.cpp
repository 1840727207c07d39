#include "layer/cluster_solver/level_solve.hpp"

#include "layer/solver/solve/sweeps.hpp"

namespace vok::cluster {
namespace {

// A runner for run_plan. The rows of a part are consecutive, so messages are pieces of the columns as they lie.
template <class T, class I> class LevelSweeps {
public:
    LevelSweeps(const LocalFactor<T, I>& factor, bool transposed, Vectors<T> x)
        : factor_(factor), structure_(factor.structure), x_(x), sweep_{{factor.kind, structure_}, transposed, x}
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
    }

    void forward(Range range)
    {
        for (const Level& level : factor_.levels) {
            const Range own = level.own().within(range);
            if (!level.shared()) {
                for (i64 s = own.first; s < own.end; ++s) sweep_.forward_step(s, factor_.panels.to_read(s));
                continue;
            }
            sum_at_owners(level);
            for (i32 member = 0; member < level.group.rank(); ++member) receive_updates(level, member);
            forward_passes(level, own);
        }
    }

    void diagonal(Range range)
    {
        for_own(range, [&](const Panel<T, I>& p, Vectors<T> rows) {
            solver::diagonal_block(factor_.kind, p.width, p.lower, p.height + 1, p.piv, rows);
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

    void for_own(Range range, FunctionRef<void(const Panel<T, I>&, Vectors<T> rows)> visit)
    {
        for (const Level& level : factor_.levels)
            for (i64 s = level.own().within(range).first; s < level.own().within(range).end; ++s)
                visit(factor_.panels.to_read(s), sweep_.own_rows(s));
    }

    // Calls move(values, count) for the rows of some supernodes in each column.
    void for_columns(Range part, FunctionRef<void(T*, i64)> move) const
    {
        const Range rows = factor_.rows_of(part);
        for (i64 c = 0; c < x_.columns && !rows.empty(); ++c) move(x_.column(c) + rows.first, rows.size());
    }

private:
    void send_updates(const Level& level, i32 member) const
    {
        for_columns(level.parts[member], [&](T* values, i64 count) { level.group.send(values, count, member); });
    }
    void receive_updates(const Level& level, i32 member)
    {
        for_columns(level.own(), [&](T* values, i64 count) {
            level.group.receive(work_.data(), count, member);
            for (i64 i = 0; i < count; ++i) values[i] += work_[i];
        });
    }

    // What later members owe to earlier ones is complete before the pipeline starts. Leaves owe nothing yet.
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

    void forward_passes(const Level& level, Range own)
    {
        Range reached{level.node.first, level.own().end};
        const auto pass = [&](bool solves) {
            for (i64 s = own.first; s < own.end; ++s) {
                const solver::RowsBelow<I> rows = rows_below(s, reached);
                if (!solves && rows.count == 0) continue;
                const Panel<T, I> panel = factor_.panels.to_read(s);
                if (solves) sweep_.forward_own(s, panel);
                if (rows.count > 0) sweep_.multiply(s, panel, rows), sweep_.spread(rows, {});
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
            for_columns(part, [&](T* values, i64 count) { level.group.broadcast(values, count, member); });
            if (member > level.group.rank()) apply(part, false);
        }
    }

    const LocalFactor<T, I>& factor_;
    const Structure<I>& structure_;
    const Vectors<T> x_;
    solver::Sweep<T, I> sweep_;
    Array<T> work_;
};

}  // namespace

template <class T, class I>
void solve_levels(const Communicator& ranks, const Distribution& distribution, const LocalFactor<T, I>& factor,
                  const solver::Plan& plan, Vectors<T> x)
{
    LevelSweeps<T, I> sweeps(factor, plan.transposed, x);
    ranks.together([&] { sweeps.reserve(); });
    // The root deals with the rows of every other rank, these with their own.
    const auto for_own_rows = [&](FunctionRef<void(T*, i64, i32 owner)> move) {
        for (i32 owner = 1; owner < ranks.size(); ++owner)
            for (i64 level = 0; level < distribution.levels() && (ranks.is_root() || owner == ranks.rank()); ++level)
                sweeps.for_columns(distribution.part(owner, level),
                                   [&](T* values, i64 count) { move(values, count, owner); });
    };

    for (i64 c = 0; c < x.columns && !ranks.is_root(); ++c) std::fill_n(x.column(c), factor.structure.order(), T(0));
    for_own_rows([&](T* values, i64 count, i32 owner) {
        if (!ranks.is_root()) return ranks.receive(values, count, 0);
        ranks.send(values, count, owner);
        std::fill_n(values, count, T(0));
    });

    solver::Plan unswapped = plan;
    unswapped.swap_first = unswapped.swap_back = {};
    sweeps.for_own(plan.swap_first,
                   [](const Panel<T, I>& p, Vectors<T> rows) { solver::apply_pivots(p.width, p.piv, rows); });
    solver::run_plan(unswapped, solver::Factor<T, I>{factor.kind, factor.structure}, x, sweeps);
    sweeps.for_own(plan.swap_back,
                   [](const Panel<T, I>& p, Vectors<T> rows) { solver::undo_pivots(p.width, p.piv, rows); });

    for_own_rows([&](T* values, i64 count, i32 owner) {
        ranks.is_root() ? ranks.receive(values, count, owner) : ranks.send(values, count, 0);
    });
}

#define VOK_COMPILE(T, I)                                                                          \
    template void solve_levels(const Communicator&, const Distribution&, const LocalFactor<T, I>&, \
                               const solver::Plan&, Vectors<T>);
VOK_EACH_VALUE_AND_INDEX(VOK_COMPILE)

}  // namespace vok::cluster
