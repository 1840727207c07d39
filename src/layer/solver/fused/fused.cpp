/*
 * Puts new values into a slot, finds out which supernodes of the earlier factor can stay, factors
 * the others and solves, or only solves if no values come. The flags of the kept supernodes become
 * the done flags of the factorization, so that a kept one counts as a finished source. The leaves
 * of the tree are each factored by one thread, and the supernodes above them are handed out as
 * tasks. With a single right-hand side, the forward sweep of a leaf runs along with its
 * factorization. The values have to be taken first, because that selects the slot which all later
 * steps use.
 */
#include "layer/solver/fused/fused.hpp"

#include <vok/service.h>

#include <numeric>

#include "core/solver/parameters.hpp"
#include "core/solver/solve/row_map.hpp"
#include "layer/solver/factor/slot.hpp"
#include "layer/solver/factor/tasks.hpp"
#include "layer/solver/fused/changes.hpp"
#include "layer/solver/phases/factor.hpp"
#include "layer/solver/phases/solve.hpp"
#include "layer/solver/solve/runners.hpp"

namespace vok::solver {
namespace {

// One thread for small systems, a few for medium ones, and else an even number.
i64 threads_for_order(i64 n)
{
    // With 16 threads to be had, an order of 5000 gets 8 and one of 50000 gets all 16; with 5
    // threads, both get 4.
    constexpr i64 small = 1000, medium = 10'000, few = 8, most = 64;
    const i64 threads = vok_serv_get_max_threads();
    if (n < small || threads == 1) return 1;
    return std::min(threads, n < medium ? few : most) / 2 * 2;
}

// Factors the supernodes that aren't done.
template <class T, class I> class TreeFactorization {
public:
    // `done` holds 1 for supernodes to keep. The total of progress_ is computed from job_ and
    // done_, so these must be declared before it.
    TreeFactorization(Problem<T, I>& problem, const Tree<I>& tree, i64 threads, Array<I> done)
        : schedule_(problem.symbolic.schedule),
          job_{problem.factor(), problem.symbolic.links(), problem.symbolic.entry_maps(), problem.entries,
               problem.small_pivots},
          tree_(tree),
          threads_(threads),
          done_(std::move(done)),
          progress_(work_in({0, tree.supernodes}))
    {
        // Only supernodes that are factored write their counts here. Those of the kept ones stay
        // from before, and finish() adds up both.
        job_.counts = problem.slot().counts_of.data();
    }

    // A single range on several threads is handed out like the top of a tree.
    bool has_leaves() const { return tree_.leaves() > 1 || threads_ == 1; }

    // With a runner, the supernodes of the leaves are swept forward as well, the kept ones too.
    Outcome run(TreeRunner<T, I>* runner)
    {
        // The top may start only if all leaves succeeded: its tasks have a cutoff of their own,
        // which knows nothing of a failed leaf, and would wait for its supernodes without end.
        if (!has_leaves()) return hand_out({0, tree_.supernodes});
        Outcome outcome = factor_leaves(runner);
        if (outcome.ok() && tree_.leaves() > 1) outcome += hand_out(tree_.table.top());
        return outcome;
    }

private:
    i64 work_in(Range range) const
    {
        i64 work = 0;
        for (i64 s = range.first; s < range.end; ++s) work += done_[s] ? 0 : work_of(job_.factor.structure, s);
        return work;
    }

    // The largest go first.
    Outcome factor_leaves(TreeRunner<T, I>* runner)
    {
        // The work is negated so that an ascending sort puts the largest first: work of 50, 80 and
        // 50 gives the leaves 1, 0, 2. A large leaf that started last would keep the other threads
        // waiting.
        Array<std::pair<i64, i64>> leaves(tree_.leaves());
        for (i64 leaf = 0; leaf < tree_.leaves(); ++leaf) leaves[leaf] = {-work_in(tree_.range(0, leaf)), leaf};
        std::ranges::sort(leaves);
        Array<Outcome> outcomes(leaves.size());
        Array<std::optional<SupernodeStep<T, I>>> steps(runners_for(tree_.leaves()));
        run_in_order(tree_.leaves(), threads_, [&](i64 piece, i64 thread) {
            const i64 leaf = leaves[piece].second;
            if (!steps[thread]) steps[thread].emplace(job_.factor.kind, job_.factor.structure);
            outcomes[leaf] = factor_leaf(leaf, *steps[thread], runner, thread);
        });
        return std::accumulate(outcomes.begin(), outcomes.end(), Outcome(),
                               [](Outcome sum, auto& one) { return sum += one; });
    }

    // Goes through the leaf in ascending order on one thread. It never waits for a source, so it
    // relies on those of a leaf's supernodes lying in the same leaf.
    Outcome factor_leaf(i64 leaf, SupernodeStep<T, I>& step, TreeRunner<T, I>* runner, i64 thread)
    {
        const Range range = tree_.range(0, leaf);
        const auto targets = runner ? runner->start_node(0, leaf) : typename TreeRunner<T, I>::NodeTargets();
        Outcome outcome;
        // A bad pivot in another leaf ends this one only from that supernode on, so that a lower
        // one here is still found.
        for (i64 s = range.first, unreported = 0; s < range.end && !cutoff_.skips(s); ++s) {
            if (!done_[s]) {
                if (!factor_supernode(job_, Pass(), s, step, outcome, [](i64) { return true; })) {
                    cutoff_.lower_to(s);
                    break;
                }
                done_[s] = 1;
                unreported += work_of(job_.factor.structure, s);
            }
            // Kept supernodes are swept too: their part of the factor is old, but the right-hand
            // side is new.
            if (runner) runner->sweep_of(thread).forward({s, s + 1}, targets);
            const bool reports = unreported > progress_.grain() || (unreported > 0 && s + 1 == range.end);
            if (reports && !progress_.advance(std::exchange(unreported, 0), thread)) {
                cutoff_.stop_all();
                return outcome += {status::stopped};
            }
        }
        return outcome;
    }

    // Each supernode gets a positive entry, which makes it an item by itself. Copied entries could
    // continue an item whose start was left out because it is done.
    Outcome hand_out(Range range)
    {
        Array<I> order;
        for (const I entry : schedule_)
            if (const i64 s = scheduled_supernode(entry); range.contains(s) && !done_[s]) order.push_back(I(s + 1));
        return factor_by_tasks<T, I>(job_, Pass(), order, done_.data(), progress_, threads_);
    }

    const Array<I>& schedule_;
    Factorization<T, I> job_;
    const Tree<I> tree_;
    const i64 threads_;
    Array<I> done_;
    Progress progress_;
    Cutoff cutoff_;
};

template <class T, class I> class Fused {
public:
    Fused(Problem<T, I>& problem, const FusedCall<T, I>& call, FusedResult& result)
        : problem_(problem),
          call_(call),
          result_(result),
          symbolic_(problem.symbolic),
          n_(symbolic_.order()),
          threads_(threads_for_order(n_)),
          tree_(call.one_level ? Tree<I>::one_leaf(symbolic_.supernodes)
                               : Tree<I>{symbolic_.tree(), symbolic_.supernodes}),
          plan_(Plan::whole(problem.kind(), call.operation, step::all, symbolic_.supernodes))
    {
    }

    // The operations are counted before `kept` is moved away. On several threads, a tree with a
    // single leaf has no leaf to sweep along with, so even one column is then solved afterwards.
    i32 run()
    {
        problem_.operations = 0;
        if (!call_.values) {
            if (!can_solve(problem_, call_.number)) return status::bad_argument;
            problem_.slot_in_use = call_.number - 1;
            return solve();
        }
        Array<I> kept = take_values();
        problem_.operations = operations_for(problem_.factor(), symbolic_.links(), kept);
        if (problem_.on_disk()) return factor_on_disk() ? solve() : result_.status;

        TreeFactorization<T, I> factorization(problem_, tree_, threads_, std::move(kept));
        if (call_.columns == 1 && factorization.has_leaves()) return factor_and_sweep(factorization);
        return finish(factorization.run(nullptr)) ? solve() : result_.status;
    }

private:
    // Returns 1 for each supernode that stays as it is. A factor on disk is computed whole.
    Array<I> take_values()
    {
        const bool keeps = call_.changed.list && problem_.has_factor(call_.number) && !problem_.on_disk() &&
                           !problem_.slots[call_.number - 1].values_unsaved;
        // The old factor must not pass for the new one, whatever fails from here on.
        if (problem_.has_factor(call_.number)) problem_.slots[call_.number - 1].valid = false;
        Array<I> kept(symbolic_.supernodes, I(keeps));
        if (keeps) {
            // The changed rows go into the saved values, and the swap makes the result the new
            // values. Rows that aren't listed thus keep their saved values, whatever the caller
            // passed for them.
            Array<T>& saved = problem_.slots[call_.number - 1].values;
            take_changed_rows(problem_, call_.changed, *call_.values, saved, kept);
            call_.values->swap(saved);
        }
        // This also makes the slot the one in use, so problem_.slot() and problem_.factor() mean
        // the right factor only from here on.
        const Loaded<T> loaded = load_slot(problem_, call_.number, std::move(*call_.values));
        const SmallPivots<Real<T>> small = problem_.small_pivots =
            call_.small_pivots.value_or(small_pivots_of(loaded.largest, problem_.iparm[VOK_PDS_SMALL_PIVOTS]));
        FactorSlot<T, I>& slot = problem_.slot();
        if (loaded.rescaled) kept.assign(symbolic_.supernodes, 0);
        // Needs the old threshold, counts and pivots, so it comes before they are replaced. If the
        // threshold rises from 1e-12 to 1e-10, a supernode with a pivot of 1e-11 is factored
        // again.
        if (keeps && small != slot.small_pivots && problem_.kind().method != Method::cholesky)
            drop_small_pivots(problem_.factor(), slot.counts_of, std::max(small.threshold, slot.small_pivots.threshold),
                              kept);
        // Comes after all other reasons to drop a supernode, to spread them: if 2 is a source of 5
        // and 5 one of 9, a change in 2 drops all three.
        drop_targets(symbolic_.links(), kept);
        slot.small_pivots = small;
        slot.counts_of.resize(symbolic_.supernodes);
        return kept;
    }

    // The slot gets the counts of the whole factor, the result only the replaced pivots of this
    // run. The clock is read here, between factorization and solution.
    bool finish(const Outcome& outcome)
    {
        FactorSlot<T, I>& slot = problem_.slot();
        slot.failing_row = outcome.failed_row;
        slot.valid = outcome.ok();
        slot.counts = {};
        for (const PivotCounts& counts : slot.counts_of) slot.counts += counts;
        result_ = {outcome.status, outcome.counts.replaced, vok_serv_dsecnd()};
        return outcome.ok();
    }

    bool factor_on_disk()
    {
        const i32 error = factor_phase<T, I>(problem_, nullptr);
        result_ = {error, problem_.slot().counts.replaced, vok_serv_dsecnd()};
        return error == status::ok;
    }

    // Without columns the call only factors. The columns of b and x follow each other without
    // gaps, n_ values apart.
    i32 solve() const
    {
        if (call_.columns < 1) return status::ok;
        if (problem_.on_disk()) return solve_whole(problem_, call_.operation, call_.columns, call_.b, call_.x);
        const Solve<T, I> solve{problem_.factor(), symbolic_.tallest, plan_, tree_, row_maps_of(problem_, plan_)};
        solve.on_threads(threads_, {call_.b, call_.columns, n_}, {call_.x, call_.columns, n_});
        return status::ok;
    }

    // The leaves are swept forward as they are factored. What is left are the levels above them.
    i32 factor_and_sweep(TreeFactorization<T, I>& factorization)
    {
        // The sweeps work on this copy in the factor's order. It must be filled before the
        // factorization starts, as the leaves use it at once, and call_.x stays untouched if that
        // fails.
        Array<T> values(n_);
        const Vectors<T> x{values.data(), 1, n_};
        TreeRunner<T, I> runner({problem_.factor(), plan_.transposed, x}, symbolic_.tallest, tree_, threads_);
        const RowMaps<T, I> maps = row_maps_of(problem_, plan_);
        gather<T, I, T>(maps.in, {0, n_}, {call_.b, 1, n_}, x);
        // Solving conj(M) x = b is the same as solving M conj(x) = conj(b): hence one conjugation
        // before the sweeps and one after.
        plan_.conjugate_if_needed(x, n_);
        if (!finish(factorization.run(&runner))) return result_.status;
        // Level 0 is the leaves, which are done.
        for (i64 level = 1; level < tree_.levels(); ++level) runner.forward_level(level, plan_.forward);
        if (!plan_.diagonal.empty()) runner.diagonal(plan_.diagonal);
        runner.backward(plan_.backward);
        plan_.conjugate_if_needed(x, n_);
        scatter<T, I, T>(maps.out, {0, n_}, x, {call_.x, 1, n_});
        return status::ok;
    }

    Problem<T, I>& problem_;
    const FusedCall<T, I>& call_;
    FusedResult& result_;
    const Symbolic<I>& symbolic_;
    const i64 n_, threads_;
    const Tree<I> tree_;
    const Plan plan_;
};

}  // namespace

template <class T, class I> FusedResult factor_and_solve(Problem<T, I>& problem, const FusedCall<T, I>& call)
{
    FusedResult result;
    const i32 error = status_of([&] { return Fused<T, I>(problem, call, result).run(); });
    // Covers the ways out that never reach finish(), such as a solution without new values or a
    // bad argument.
    result.status = error;
    return result;
}

#define VOK_INSTANCE(T, I) template FusedResult factor_and_solve(Problem<T, I>&, const FusedCall<T, I>&);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
