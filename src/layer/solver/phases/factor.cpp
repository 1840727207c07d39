#include "layer/solver/phases/factor.hpp"

#include <cstdio>
#include <numeric>

#include "common/instances.hpp"
#include "core/solver/solve/substitution.hpp"
#include "layer/solver/analysis/matrix_copy.hpp"
#include "layer/solver/analysis/slices.hpp"
#include "layer/solver/disk/slot_on_disk.hpp"
#include "layer/solver/factor/tasks.hpp"

namespace vok::solver {
namespace {

template <class T, class I> class FactorPhase {
public:
    explicit FactorPhase(Solver<T, I>& solver)
        : solver_(solver),
          symbolic_(solver.symbolic),
          slot_(solver.slot()),
          job_{solver.factor(), symbolic_.links(), slot_.loaded ? EntryMaps<I>() : symbolic_.entry_maps(),
               solver.entries, solver.small_pivots},
          structure_(job_.factor.structure),
          trailing_(solver.iparm[VOK_PDS_SCHUR] != 0 ? symbolic_.first_marked_supernode() : symbolic_.supernodes),
          end_(solver.factors_schur() ? symbolic_.supernodes : trailing_),
          progress_(total_work(structure_, end_), solver.message_level != 0),
          done_(symbolic_.supernodes, 0)
    {
        slot_.counts_of.resize(symbolic_.supernodes);
        slot_.small_pivots = job_.small_pivots;
        job_.counts = slot_.counts_of.data();
    }

    Outcome run(T* schur)
    {
        solver_.compressed_schur = {};
        Outcome outcome = run_pass({trailing_, false});
        if (outcome.ok() && trailing_ < structure_.supernodes) {
            if (solver_.keeps_schur_rows())
                export_compressed(solver_.compressed_schur);
            else if (schur)
                export_dense(schur);
            if (!has_finite_complement(schur)) {
                outcome += {Outcome::bad_pivot};
                solver_.compressed_schur = {};
            }
            if (outcome.ok() && end_ > trailing_) outcome += run_pass({trailing_, true});
        }
        if constexpr (!is_complex<T>)
            if (outcome.ok() && solver_.iparm[VOK_PDS_INVERT_BLOCKS] == 1) invert_diagonal_blocks(end_);
        return outcome;
    }

private:
    Outcome run_pass(Pass pass)
    {
        if (solver_.on_disk()) return factor_on_disk(solver_, pass, progress_);
        return factor_by_tasks<T, I>(job_, pass, symbolic_.schedule, done_.data(), progress_,
                                     std::min(most_runners(), symbolic_.most_threads));
    }

    // Nobody has divided by the values that were exported, so no pivot has told if one overflowed.
    bool has_finite_complement(const T* schur) const
    {
        if (solver_.keeps_schur_rows()) return are_finite<T>(solver_.compressed_schur.values);
        const i64 order = schur ? structure_.order() - structure_.shape(trailing_).first : 0;
        std::atomic<bool> finite = true;
        for_items(order, order * order, [&](i64 i) {
            if (!are_finite<T>({schur + i * order, size_t(order)})) finite.store(false, std::memory_order_relaxed);
        });
        return finite;
    }

    void for_panels(Range range, FunctionRef<void(i64, const Panel<T, I>&)> visit) const
    {
        if (solver_.on_disk()) return for_panels_on_disk(solver_, range, visit);
        for (i64 s = range.first; s < range.end; ++s) visit(s, job_.factor.panel(s));
    }

    void export_dense(T* schur) const
    {
        const i64 origin = structure_.shape(trailing_).first, order = structure_.order() - origin;
        if (!solver_.on_disk()) {
            export_dense_schur(job_.factor, trailing_, schur);
        } else {
            std::fill_n(schur, order * order, T(0));
            for_panels({trailing_, structure_.supernodes}, [&](i64 s, const Panel<T, I>& panel) {
                copy_to_dense_schur(job_.factor.kind, structure_, structure_.list(s), panel, origin, schur);
            });
        }
        if (!solver_.scaling_in_use()) return;
        for_items(order, order * order, [&](i64 i) {
            for (i64 j = 0; j < order; ++j) schur[i * order + j] = unscaled(schur[i * order + j], i, j);
        });
    }

    // A value of the complement, as the factor has it, in the caller's units.
    T unscaled(T value, i64 i, i64 j) const
    {
        const I* const marked = symbolic_.perm.data() + structure_.shape(trailing_).first;
        const Real<T>* const scaling = solver_.scaling_in_use();
        const Real<T> row = scaling[symbolic_.order() + marked[i]], column = scaling[marked[j]];
        // Their product may leave the range of numbers where the result doesn't.
        return std::isnormal(row * column) ? value / (row * column) : value / row / column;
    }

    template <class Visit> void for_schur_values(const Visit& visit) const
    {
        const i64 origin = structure_.shape(trailing_).first;
        for_panels({trailing_, structure_.supernodes}, [&](i64 s, const Panel<T, I>& panel) {
            for_trailing_values(job_.factor.kind, structure_, structure_.list(s), panel, origin, visit);
        });
    }

    void export_compressed(CompressedSchur<T, I>& rows) const
    {
        Array<i64> next(structure_.order() - structure_.shape(trailing_).first + 1, 0);
        for_schur_values([&](i64 i, i64, T) { ++next[i + 1]; });
        std::partial_sum(next.begin(), next.end(), next.begin());
        rows.start = next;
        rows.column.resize(next.back());
        rows.values.resize(next.back());
        for_schur_values([&](i64 i, i64 j, T value) {
            rows.column[next[i]] = I(j);
            rows.values[next[i]++] = solver_.scaling_in_use() ? unscaled(value, i, j) : value;
        });
    }

    // Those of the supernodes before `end`.
    void invert_diagonal_blocks(i64 end)
    {
        if (slot_.inverse_start.empty()) solver_.memory.obtain(slot_.inverse_start, structure_.supernodes + 1);
        Array<i64>& start = slot_.inverse_start;
        start[0] = 0;
        for (i64 s = 0; s < structure_.supernodes; ++s)
            start[s + 1] = start[s] + structure_.shape(s).width * structure_.shape(s).width;
        if (slot_.inverses.empty()) solver_.memory.obtain(slot_.inverses, start.back());
        const auto one = [&](i64 s, const Panel<T, I>& panel) { invert(panel, slot_.inverses.data() + start[s]); };
        if (solver_.on_disk()) return for_panels({0, end}, one);
        run_parallel(end, [&](i64 s) { one(s, job_.factor.panel(s)); });
    }

    void invert(const Panel<T, I>& panel, T* inverse) const
    {
        const Kind kind = job_.factor.kind;
        const Vectors<T> x{inverse, panel.width, panel.width};
        std::fill_n(inverse, panel.width * panel.width, T(0));
        for (i64 j = 0; j < panel.width; ++j) x.column(j)[j] = 1;
        forward_block(kind, false, panel, x);
        if (kind.has_d()) diagonal_block(kind, panel.width, panel.lower, panel.height + 1, panel.piv, x);
        backward_block(kind, false, panel, x);
    }

    Solver<T, I>& solver_;
    const Symbolic<I>& symbolic_;
    FactorSlot<T, I>& slot_;
    Factorization<T, I> job_;
    const Structure<I>& structure_;
    const i64 trailing_;  // the first supernode of the Schur complement
    const i64 end_;       // of those that are factored
    Progress progress_;
    Array<I> done_;
};

}  // namespace

template <class T, class I> i32 factor_phase(Solver<T, I>& solver, T* schur)
{
    if (solver.message_level == 1)
        std::printf("Memory allocated on phase %3d \t%4.4lf MB\n", 22, double(solver.memory.current) / (1 << 20));
    Outcome outcome;
    try {
        outcome = FactorPhase<T, I>(solver).run(schur);
    } catch (const NoMemory&) {
        outcome.ending = Outcome::no_memory;
    } catch (const StoreError&) {
        outcome.ending = Outcome::disk_failed;
        solver.slot().store = {};  // a full disk gets its room back
    }
    FactorSlot<T, I>& slot = solver.slot();
    slot.loaded = false;
    slot.valid = outcome.ok();
    slot.counts = outcome.counts;
    slot.failing_row = outcome.failed_row;
    solver.iparm[VOK_PDS_REPLACED_PIVOTS] = I(outcome.counts.replaced);
    solver.iparm[VOK_PDS_POSITIVE_PIVOTS] = I(outcome.counts.positive);
    solver.iparm[VOK_PDS_NEGATIVE_PIVOTS] = I(outcome.counts.negative);
    return outcome.error();
}

template <class T, class I> i32 copy_values_into_factor(Solver<T, I>& solver)
try {
    Factor<T, I> fresh = solver.factor();
    const Structure<I>& structure = fresh.structure;
    if (!structure.variable() || solver.on_disk()) return status::ok;

    Array<T> lower(structure.l_size()), upper(structure.u_size());
    fresh.l_val = lower.data();
    fresh.u_val = upper.data();
    SupernodeStep<T, I> step(fresh.kind, structure);
    for (i64 s = 0; s < structure.supernodes; ++s) {
        step.aim(s, fresh.panel(s), structure.list(s));
        step.assemble(solver.symbolic.entry_maps(), solver.entries);
    }

    FactorSlot<T, I>& slot = solver.slot();
    solver.memory.replace(slot.l_val, lower);
    solver.memory.replace(slot.u_val, upper);
    slot.valid = false;
    slot.loaded = true;
    return status::ok;
} catch (const NoMemory&) {
    return status::no_memory;
}

#define VOK_INSTANCE(T, I)                        \
    template i32 factor_phase(Solver<T, I>&, T*); \
    template i32 copy_values_into_factor(Solver<T, I>&);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
