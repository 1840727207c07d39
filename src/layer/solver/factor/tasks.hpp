// The factorization in memory, left-looking: workers take supernodes in the order of a schedule, and each waits
// for the sources of its supernode one by one. Whoever does a supernode applies its updates in the order of its
// links, so the factor is the same to the bit on any number of threads.
#pragma once

#include <atomic>
#include <optional>
#include <utility>

#include "core/solver/schur.hpp"
#include "core/solver/supernode_step.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/parallel/wait.hpp"
#include "layer/solver/factor/progress.hpp"

namespace vok::solver {

// A smaller factorization, counted as in progress.hpp, is over before a second thread has started.
constexpr i64 factor_work_for_a_thread = 8192;

template <class T, class I> struct Factorization {
    Factor<T, I> factor;
    Links<I> links;
    EntryMaps<I> maps;  // without them, the panels hold the entries of A already
    Entries<T, I> entries;
    Real<T> threshold = 0;  // pivots up to this size are replaced

    // If set, both receive order() values in the factor's order: the diagonal of A, and that of the factor.
    T* matrix_diagonal = nullptr;
    T* factor_diagonal = nullptr;
};

// A Schur complement takes two passes. The first leaves the trailing supernodes updated by all others, but not by
// each other, and unfactored. The second, if it is wanted, goes on from there.
struct Pass {
    i64 trailing = INT64_MAX;  // the first trailing supernode
    bool second = false;

    bool takes(i64 s) const { return !second || s >= trailing; }
    bool applies(i64 source) const { return (source >= trailing) == second; }
    bool factors(i64 s) const { return second || s < trailing; }
};

// Does all that a pass asks for supernode s. ready(source) returns when that source is factored, or false to give up.
// Returns whether s was factored; a bad pivot goes to the outcome.
template <class T, class I, class Ready>
bool factor_supernode(const Factorization<T, I>& job, Pass pass, i64 s, SupernodeStep<T, I>& step, Outcome& outcome,
                      const Ready& ready)
{
    const Structure<I>& structure = job.factor.structure;
    const Shape shape = structure.shape(s);
    step.aim(s, job.factor.panel(shape), structure.list(s));
    if (job.maps.l_start && !pass.second) {
        step.assemble(job.maps, job.entries);
        if (job.matrix_diagonal)
            step.copy_matrix_diagonal(lower_records(job.maps), job.entries, job.matrix_diagonal + shape.first);
    }
    if (!job.links.count || job.links.count[s] != 0) {
        for (i64 slot = job.links.start[s]; slot < job.links.start[s + 1]; ++slot) {
            const i64 k = job.links.source[slot] - 1, nodes = job.links.rows[slot];
            if (!pass.applies(k) || nodes < 1) continue;
            if (!ready(k)) return false;
            step.subtract(source_in(job.factor.kind, structure, job.factor.panel(k), structure.list(k).last(nodes)));
        }
    }
    if (!pass.factors(s)) return false;
    if (const i64 column = step.factor(job.threshold, outcome.counts)) {
        outcome += {Outcome::bad_pivot, shape.first + column - 1};
        return false;
    }
    if (job.factor_diagonal) step.copy_factor_diagonal(job.factor_diagonal + shape.first);
    return true;
}

namespace detail {

template <class T, class I> class FactorTasks {
public:
    FactorTasks(const Factorization<T, I>& job, Pass pass, std::span<const I> schedule, I* done, Progress& progress)
        : job_(job), pass_(pass), schedule_(schedule), done_(done), progress_(progress)
    {
    }

    Outcome run(i64 threads)
    {
        Array<I> item_start;
        i64 work = 0;
        for (size_t at = 0; at < schedule_.size(); ++at) {
            if (at == 0 || schedule_[at] > 0) item_start.push_back(I(at));
            if (work < threads * factor_work_for_a_thread)
                work += work_of(job_.factor.structure, scheduled_supernode(schedule_[at]));
        }
        const i64 items = i64(item_start.size());
        item_start.push_back(I(schedule_.size()));

        threads = std::clamp<i64>(work / factor_work_for_a_thread, 1, std::min(threads, runners_for(items)));
        Array<Worker> workers(threads);
        run_in_order(items, threads, [&](i64 item, i64 runner) {
            Worker& worker = workers[runner];
            try {
                for (i64 at = item_start[item]; at < item_start[item + 1] && !ended() && worker.outcome.ok(); ++at)
                    take(scheduled_supernode(schedule_[at]), worker, runner);
            } catch (const std::bad_alloc&) {
                worker.outcome += {Outcome::no_memory};
            }
            if (!worker.outcome.ok() && !ended_.exchange(true)) first_to_fail_ = runner;
        });

        Outcome outcome = workers[first_to_fail_].outcome;
        i64 unreported = 0;
        for (i64 runner = 0; runner < threads; ++runner) {
            if (runner != first_to_fail_) outcome += workers[runner].outcome;
            unreported += workers[runner].unreported;
        }
        if (outcome.ok() && unreported > 0 && !progress_.advance(unreported)) outcome += {Outcome::stopped};
        return outcome;
    }

private:
    struct alignas(64) Worker {
        std::optional<SupernodeStep<T, I>> step;
        Outcome outcome;
        i64 unreported = 0;
    };

    bool ended() const { return ended_.load(std::memory_order_relaxed); }
    bool is_done(i64 s) const { return std::atomic_ref(done_[s]).load(std::memory_order_acquire) != 0; }

    void take(i64 s, Worker& worker, i64 runner)
    {
        if (!pass_.takes(s)) return;
        if (!worker.step) worker.step.emplace(job_.factor.kind, job_.factor.structure);
        const auto ready = [&](i64 source) {
            if (!is_done(source)) wait_until([&] { return is_done(source) || ended(); });
            return is_done(source);
        };
        if (!factor_supernode(job_, pass_, s, *worker.step, worker.outcome, ready)) return;
        std::atomic_ref(done_[s]).store(1, std::memory_order_release);
        worker.unreported += work_of(job_.factor.structure, s);
        if (worker.unreported < progress_.grain() || ended()) return;
        if (!progress_.advance(std::exchange(worker.unreported, 0), runner)) worker.outcome += {Outcome::stopped};
    }

    const Factorization<T, I>& job_;
    const Pass pass_;
    const std::span<const I> schedule_;
    I* const done_;
    Progress& progress_;
    alignas(64) std::atomic<bool> ended_ = false;  // by a failure or a stop: all leave
    i64 first_to_fail_ = 0;
};

}  // namespace detail

// Runs one pass over the supernodes of a schedule (see factor.hpp) on at most so many threads. done[s] becomes 1
// when s is factored. Each source must stand before its target in the schedule, or be done already.
template <class T, class I>
Outcome factor_by_tasks(const Factorization<T, I>& job, Pass pass, std::span<const I> schedule, I* done,
                        Progress& progress, i64 threads = most_runners())
{
    try {
        return detail::FactorTasks<T, I>(job, pass, schedule, done, progress).run(std::max<i64>(threads, 1));
    } catch (const std::bad_alloc&) {
        return {Outcome::no_memory};
    }
}

// Writes the dense Schur complement after a first pass.
template <class T, class I> void export_dense_schur(const Factor<T, I>& factor, i64 trailing, T* schur)
{
    const Structure<I>& structure = factor.structure;
    const i64 origin = structure.shape(trailing).first, order = structure.order() - origin;
    std::fill_n(schur, order * order, T(0));
    run_parallel(structure.supernodes - trailing, [&](i64 t) {
        copy_to_dense_schur(factor.kind, structure, structure.list(trailing + t), factor.panel(trailing + t), origin,
                            schur);
    });
}

}  // namespace vok::solver
