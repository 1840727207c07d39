#include "layer/cluster_solver/level_factor.hpp"

#include <optional>

#include "common/instances.hpp"

namespace vok::cluster {
namespace {

namespace status = solver::status;
using solver::Outcome;

// At each level, three steps finish the panels A(:, s) of this rank's supernodes s. Each subtracts what some of the
// earlier supernodes k contribute: A(s, k) are the rows of s in the panel of k, and A(:, k) these and all below.
//
//   sum_updates      A(:, s) -= A(:, k) A(s, k)^H   for the k of lower levels, whichever member has them
//   apply_part_of    A(:, s) -= A(:, k) A(s, k)^H   for the k that an earlier member sends
//   factor_part      A(:, s) -= A(:, k) A(s, k)^H   for the own k of this level
//                    A(s, s) = L L^H,  A(:, s) = A(:, s) L^-H,  and off to the later members
//
// At a level that isn't shared, the last step takes all k. The formulas are those of Cholesky's method; the others have
// a D in between, or an upper panel for the second factor.
//
// A rank that has failed, or has heard of a failure, computes no more but keeps to the messages.
template <class T, class I> class LevelFactorization {
public:
    LevelFactorization(const Communicator& ranks, const LevelJob<T, I>& job, solver::Pass pass)
        : ranks_(ranks),
          job_(job),
          factor_(job.factor),
          structure_(factor_.structure),
          pass_(pass),
          levels_(pass.second ? factor_.levels.last(1) : factor_.levels)
    {
    }

    Outcome run()
    {
        attempt([&] { reserve(); });
        if (ranks_.agree(halted_) != 0) return {status::no_memory};
        for (const Level& level : levels_) {
            if (level.shared() && !pass_.second) sum_updates(level);
            for (i32 member = 0; member < level.group.rank(); ++member) apply_part_of(level, member);
            factor_part(level);
            if (works_ahead()) attempt([&] { update_levels_above(level); });
        }
        if (job_.own_counts) *job_.own_counts = outcome_.counts;
        return outcome_of_all();
    }

private:
    void attempt(FunctionRef<void()> work)
    {
        if (!halted_ && status_of_failures(work) != 0) halt({status::no_memory});
    }
    void halt(const Outcome& reason)
    {
        outcome_ += reason;
        halted_ = true;
    }

    void reserve()
    {
        i64 largest = 0, widest = 0, own_work = 0;
        owed_.resize(factor_.levels.size());
        for (const Level& level : levels_) {
            for (i64 s = level.own().first; s < level.own().end; ++s) own_work += solver::work_of(structure_, s);
            for (i64 s = level.node.first; level.shared() && s < level.node.end; ++s) {
                largest = std::max(largest, values_in(structure_.shape(s)));
                widest = std::max(widest, structure_.shape(s).width);
            }
        }
        incoming_.resize(largest);
        incoming_piv_.resize(widest);
        step_.emplace(factor_.kind, structure_);
        if (ranks_.is_root())
            progress_.emplace(own_work, job_.prints_progress, "Vavoviv for Clusters: factorization phase");
    }

    i64 values_in(const Shape& shape) const
    {
        return shape.width * (shape.height + (factor_.kind.has_upper() ? shape.below() : 0));
    }

    Panel<T, I> panel_in(T* values, i64 s)
    {
        const Shape shape = structure_.shape(s);
        return {shape.width, shape.height, values, values + shape.width * shape.height, incoming_piv_.data()};
    }

    // Aims at an own supernode; if this is the first time, it gets its entries.
    Panel<T, I> take(i64 s, bool first_time)
    {
        const Panel<T, I> panel = factor_.panels.to_change(s);
        step_->aim(s, panel, structure_.list(s));
        if (first_time && !pass_.second) job_.load(s, *step_);
        return panel;
    }

    // A(:, s) -= A(:, k) A(s, k)^H for the own k that are wanted, where the step is aimed at s.
    template <class Wanted> void subtract_own_sources(i64 s, const Wanted& wanted)
    {
        for (i64 slot = job_.links.start[s], end = job_.links.end(s); slot < end; ++slot) {
            const i64 k = job_.links.source[slot] - 1, nodes = job_.links.rows[slot];
            if (k >= 0 && nodes > 0 && pass_.applies(k) && wanted(k)) subtract(k, factor_.panels.to_read(k), nodes);
        }
    }
    // The same for one k, whose list goes on for so many nodes from the first one of s.
    void subtract(i64 k, const Panel<T, I>& source, i64 nodes)
    {
        step_->subtract(solver::source_in(factor_.kind, structure_, source, structure_.list(k).last(nodes)));
    }

    // Calls update(sources, first time) for the batches of own supernodes before `end`, and at least once.
    void for_sources_before(i64 end, FunctionRef<void(Range, bool)> update) const
    {
        const auto sources_from = [&](i64 first) {
            for (const Level& level : factor_.levels)
                if (const Range own = level.own().within({first, end}); !own.empty())
                    return factor_.panels.batch_of(own.first).within({own.first, end});
            return Range{end, end};
        };
        Range sources = sources_from(0);
        update(sources, true);
        while (!(sources = sources_from(sources.end)).empty()) update(sources, false);
    }

    // What the supernodes s of other members still get from here: the sums of -A(:, k) A(s, k)^H over the own k of
    // lower levels, for one batch of a shared node. The panel is empty where there is no such k.
    struct Owed {
        Range batch;
        Array<i64> start;
        Array<T> values;

        std::span<T> of(i64 s)
        {
            return {values.data() + start[s - batch.first], values.data() + start[s - batch.first + 1]};
        }
    };

    void sum_updates(const Level& level)
    {
        for (i64 first = level.node.first; first < level.node.end;) {
            const Range batch = batch_from(level, first);
            if (!works_ahead() || level.number == 0)
                attempt([&] {
                    for_sources_before(level.node.first, [&](Range sources, bool first_time) {
                        compute_updates(level, batch, sources, first_time);
                    });
                });
            if (level.group.agree(halted_) != 0) {
                halted_ = true;
                return;
            }
            if (level.number > 0) exchange_updates(level, batch);
            first = batch.end;
        }
        owed_[level.number] = {};
    }

    // The supernodes from `first` on whose updates are summed together.
    Range batch_from(const Level& level, i64 first) const
    {
        Range batch{first, first + 1};
        for (i64 values = values_in(structure_.shape(first)); batch.end < level.node.end; ++batch.end) {
            values += values_in(structure_.shape(batch.end));
            if (values > job_.batch_values) break;
        }
        return batch;
    }

    // Whether a rank computes the updates for all nodes above as soon as it has factored a level, instead of those for
    // one node when its turn comes. The planner balances the work of a level, not what of it goes to a single node, so
    // ranks wait less for each other. But the sums of whole nodes must fit in memory.
    bool works_ahead() const { return job_.batch_values == INT64_MAX && !pass_.second; }

    void update_levels_above(const Level& factored)
    {
        for (const Level& level : levels_.subspan(factored.number + 1)) {
            const bool first_time = factored.number == 0;
            if (level.shared() && (first_time || !factored.own().empty()))
                compute_updates(level, level.node, factored.own(), first_time);
        }
    }

    bool is_own_below(const Level& level, i64 k) const
    {
        return std::ranges::any_of(factor_.levels.first(level.number),
                                   [&](const Level& lower) { return lower.own().contains(k); });
    }

    void lay_out(const Level& level, Range batch)
    {
        Owed& owed = owed_[level.number];
        owed.batch = batch;
        owed.start.assign(1, 0);
        for (i64 s = batch.first; s < batch.end; ++s) {
            const bool reached =
                !level.own().contains(s) &&
                std::any_of(job_.links.source + job_.links.start[s], job_.links.source + job_.links.end(s),
                            [&](I source) { return is_own_below(level, source - 1); });
            owed.start.push_back(owed.start.back() + (reached ? values_in(structure_.shape(s)) : 0));
        }
        owed.values.resize(owed.start.back());
    }

    // A(:, s) -= A(:, k) A(s, k)^H for each s of the batch and the own k among the sources: in the panel of an own s,
    // else in what is owed.
    void compute_updates(const Level& level, Range batch, Range sources, bool first_time)
    {
        if (first_time) lay_out(level, batch);
        const auto is_wanted = [&](i64 k) { return sources.contains(k) && is_own_below(level, k); };
        for (i64 s = batch.first; s < batch.end; ++s)
            if (level.own().contains(s)) {
                take(s, first_time);
                subtract_own_sources(s, is_wanted);
                factor_.panels.put_back(s);
            } else if (const std::span<T> sum = owed_[level.number].of(s); !sum.empty()) {
                step_->aim(s, panel_in(sum.data(), s), structure_.list(s));
                if (first_time) step_->clear();
                subtract_own_sources(s, is_wanted);
            }
    }

    // In round i, every member gets what the others owe to the i-th supernode that it has in the batch.
    void exchange_updates(const Level& level, Range batch)
    {
        const Range own = level.own().within(batch);
        i64 rounds = 0;
        for (const Range part : level.parts) rounds = std::max(rounds, part.within(batch).size());
        for (i64 i = 0; i < rounds; ++i) {
            const bool gets = i < own.size();
            const Panel<T, I> target = gets ? factor_.panels.to_change(own.first + i) : Panel<T, I>{};
            const i64 lower = target.height * target.width;
            level.group.for_partners([&](i32 to, i32 from) {
                if (to == level.group.rank()) return;
                const Range theirs = level.parts[to].within(batch);
                const std::span<T> out = i < theirs.size() ? owed_[level.number].of(theirs.first + i) : std::span<T>();
                i64 sent = std::ssize(out), count = 0;
                level.group.exchange(&sent, i < theirs.size(), to, &count, gets, from);
                level.group.exchange(out.data(), sent, to, incoming_.data(), count, from);
                if (count == 0) return;
                add(incoming_.data(), lower, target.lower);
                add(incoming_.data() + lower, count - lower, target.upper);
            });
            if (gets) factor_.panels.put_back(own.first + i);
        }
    }

    static void add(const T* __restrict values, i64 count, T* __restrict sums)
    {
        for (i64 i = 0; i < count; ++i) sums[i] += values[i];
    }

    // The nodes below k from the first one in `targets` on; empty if none lies there.
    std::span<const I> list_from(i64 k, Range targets) const
    {
        if (targets.empty()) return {};
        const std::span<const I> list = structure_.list_below(k);
        const auto first = std::ranges::upper_bound(list, structure_.first_node(targets.first));
        return {first, first != list.end() && *first <= structure_.first_node(targets.end) ? list.end() : first};
    }

    // Whether a later member gets the own k, or this rank an earlier member's, for the supernodes in `targets`.
    bool is_sent(i64 k, Range targets) const
    {
        return pass_.takes(k) && pass_.factors(k) && !list_from(k, targets).empty();
    }

    // It comes as a word that says whether it was factored, and if so, these arrays.
    template <class Move> void for_arrays(const Panel<T, I>& panel, const Move& move) const
    {
        move(panel.lower, panel.height * panel.width);
        if (factor_.kind.has_upper()) move(panel.upper, panel.below() * panel.width);
        if (factor_.kind.method == solver::Method::bunch_kaufman) move(panel.piv, panel.width);
    }

    void apply_part_of(const Level& level, i32 member)
    {
        for (i64 k = level.parts[member].first; k < level.parts[member].end; ++k) {
            if (!is_sent(k, level.own())) continue;
            i32 factored;
            level.group.receive(&factored, 1, member);
            if (!factored) {
                halted_ = true;
                continue;
            }
            const Panel<T, I> source = panel_in(incoming_.data(), k);
            for_arrays(source, [&](auto* data, i64 count) { level.group.receive(data, count, member); });
            attempt([&] { update_with(k, source, level.own()); });
        }
    }

    // A(:, s) -= A(:, k) A(s, k)^H for each s in `targets` that has rows there.
    void update_with(i64 k, const Panel<T, I>& source, Range targets)
    {
        for (i64 s = targets.first;; ++s) {
            const std::span<const I> nodes = list_from(k, {s, targets.end});
            if (nodes.empty()) return;
            while (nodes[0] > structure_.first_node(s + 1)) ++s;
            take(s, false);
            subtract(k, source, std::ssize(nodes));
            factor_.panels.put_back(s);
        }
    }

    void factor_part(const Level& level)
    {
        Outbox outbox(level.group);
        for (i64 s = level.own().first; s < level.own().end; ++s) {
            Panel<T, I> panel;
            if (pass_.takes(s)) attempt([&] { panel = factor_supernode(level, s, outbox); });
            for (i32 member = level.group.rank() + 1; member < level.group.size(); ++member)
                if (is_sent(s, level.parts[member])) send(panel, member, outbox);
            if (!factor_.panels.in_memory()) outbox.empty();  // before the next one takes the panel's place
        }
    }

    void send(const Panel<T, I>& panel, i32 member, Outbox& outbox) const
    {
        // The outbox may read the word long after this call, when halted_ has changed: so it lies where it stays.
        static constexpr i32 factored = true, not_factored = false;
        outbox.send(halted_ ? &not_factored : &factored, 1, member);
        if (!halted_) for_arrays(panel, [&](auto* data, i64 count) { outbox.send(data, count, member); });
    }

    Panel<T, I> factor_supernode(const Level& level, i64 s, Outbox& outbox)
    {
        // The updates from before this batch are in the panel already.
        const Range batch = level.shared() ? level.own() : factor_.panels.batch_of(s);
        const bool in_batches = !level.shared() && !factor_.panels.in_memory();
        if (in_batches && (s == batch.first || !pass_.takes(s - 1))) start_batch({s, batch.end});
        const Panel<T, I> panel = take(s, !level.shared() && !in_batches);
        subtract_own_sources(s, [&](i64 k) {
            outbox.nudge();
            return k >= batch.first;
        });
        // A(s, s) = L L^H,  A(:, s) = A(:, s) L^-H
        if (const i64 column = pass_.factors(s) ? step_->factor(job_.small_pivots, outcome_.counts) : 0)
            halt({status::singular, factor_.first_row(s) + column - 1});
        factor_.panels.put_back(s);
        if (progress_ && !progress_->advance(solver::work_of(structure_, s))) halt({status::stopped});
        return panel;
    }

    // With the factor on disk: a whole batch of targets is updated with one batch of earlier sources after the other,
    // so that sources are read once for all of them.
    void start_batch(Range targets)
    {
        for_sources_before(factor_.panels.batch_of(targets.first).first, [&](Range sources, bool first_time) {
            for (i64 s = targets.first; s < targets.end; ++s) {
                take(s, first_time);
                subtract_own_sources(s, [&](i64 k) { return sources.contains(k); });
                factor_.panels.put_back(s);
            }
        });
    }

    Outcome outcome_of_all() const
    {
        i64 counts[] = {outcome_.counts.replaced, outcome_.counts.positive, outcome_.counts.negative};
        ranks_.sum_everywhere(counts, std::size(counts));
        Outcome all{ranks_.agree(outcome_.status), -1, {counts[0], counts[1], counts[2]}};
        if (all.ok()) return all;
        const i64 row = ranks_.minimum(outcome_.status == status::singular ? outcome_.failed_row : INT64_MAX);
        if (row < INT64_MAX) {
            all.status = status::singular;
            all.failed_row = row;
        }
        return all;
    }

    const Communicator& ranks_;
    const LevelJob<T, I>& job_;
    const LocalFactor<T, I>& factor_;
    const Structure<I>& structure_;
    const solver::Pass pass_;
    const std::span<const Level> levels_;

    std::optional<solver::SupernodeStep<T, I>> step_;
    std::optional<solver::Progress> progress_;  // the root's, of its own work
    Array<Owed> owed_;                          // for each level
    Array<T> incoming_;
    Array<I> incoming_piv_;

    Outcome outcome_;
    bool halted_ = false;
};

}  // namespace

template <class T, class I>
Outcome factor_levels(const Communicator& ranks, const LevelJob<T, I>& job, solver::Pass pass)
{
    return LevelFactorization<T, I>(ranks, job, pass).run();
}

#define VOK_INSTANCE(T, I) template Outcome factor_levels(const Communicator&, const LevelJob<T, I>&, solver::Pass);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::cluster
