/*
 * Splits a schedule into items and hands them out in order to threads, which factor the supernodes
 * in them and mark each finished one in a shared array of flags. A thread that needs a source
 * watches its flag until it is set or the cutoff shows that the wait is in vain. A bad pivot
 * lowers the cutoff to its supernode, while lack of memory or a request to stop lowers it to 0.
 * Each worker keeps its own outcome and unreported work, which are added up at the end.
 */
#include "layer/solver/factor/tasks.hpp"

#include <atomic>
#include <optional>
#include <utility>

#include "common/instances.hpp"
#include "layer/parallel/wait.hpp"

namespace vok::solver {
namespace {

// A smaller factorization, counted as in progress.hpp, is over before a second thread has started.
constexpr i64 factor_work_for_a_thread = 8192;

template <class T, class I> class FactorTasks {
public:
    FactorTasks(const Factorization<T, I>& job, Pass pass, std::span<const I> schedule, I* done, Progress& progress)
        : job_(job), pass_(pass), schedule_(schedule), done_(done), progress_(progress)
    {
    }

    Outcome run(i64 threads)
    {
        // A positive entry starts an item and others continue it: if of five entries the first and
        // the fourth are positive, this becomes 0, 3, 5, where the 5 closes the last item.
        Array<I> item_start;
        i64 work = 0;
        for (size_t at = 0; at < schedule_.size(); ++at) {
            if (at == 0 || schedule_[at] > 0) item_start.push_back(I(at));
            if (work < threads * factor_work_for_a_thread)
                work += work_of(job_.factor.structure, scheduled_supernode(schedule_[at]));
        }
        const i64 items = i64(item_start.size());
        item_start.push_back(I(schedule_.size()));

        // Work of 20000 gives at most two threads, however many were allowed.
        threads = std::clamp<i64>(work / factor_work_for_a_thread, 1, std::min(threads, runners_for(items)));
        Array<Worker> workers(threads);
        run_in_order(items, threads, [&](i64 item, i64 runner) {
            Worker& worker = workers[runner];
            try {
                for (i64 at = item_start[item]; at < item_start[item + 1]; ++at)
                    take(scheduled_supernode(schedule_[at]), worker, runner);
            } catch (const NoMemory&) {
                worker.outcome += {status::no_memory};
                cutoff_.stop_all();
            }
        });

        Outcome outcome;
        i64 unreported = 0;
        for (const Worker& worker : workers) {
            outcome += worker.outcome;
            unreported += worker.unreported;
        }
        if (outcome.ok() && unreported > 0 && !progress_.advance(unreported)) outcome += {status::stopped};
        return outcome;
    }

private:
    struct alignas(64) Worker {
        std::optional<SupernodeStep<T, I>> step;
        Outcome outcome;
        i64 unreported = 0;
    };

    // Acquiring pairs with the release in take(): whoever sees the flag also sees the finished
    // panel.
    bool is_done(i64 s) const { return std::atomic_ref(done_[s]).load(std::memory_order_acquire) != 0; }

    void take(i64 s, Worker& worker, i64 runner)
    {
        if (!pass_.takes(s) || cutoff_.skips(s)) return;
        if (!worker.step) worker.step.emplace(job_.factor.kind, job_.factor.structure);
        // The cutoff has to end the wait too, since a skipped source never gets its flag. Sources
        // come before s, so a cutoff that skips the source skips s as well.
        const auto ready = [&](i64 source) {
            if (!is_done(source)) wait_until([&] { return is_done(source) || cutoff_.skips(s); });
            return is_done(source);
        };
        Outcome outcome;
        const bool factored = factor_supernode(job_, pass_, s, *worker.step, outcome, ready);
        worker.outcome += outcome;
        if (!outcome.ok()) cutoff_.lower_to(s);
        if (!factored) return;
        std::atomic_ref(done_[s]).store(1, std::memory_order_release);
        worker.unreported += work_of(job_.factor.structure, s);
        // After stop_all() nothing more is reported.
        if (worker.unreported < progress_.grain() || cutoff_.skips(0)) return;
        if (progress_.advance(std::exchange(worker.unreported, 0), runner)) return;
        worker.outcome += {status::stopped};
        cutoff_.stop_all();
    }

    const Factorization<T, I>& job_;
    const Pass pass_;
    const std::span<const I> schedule_;
    I* const done_;
    Progress& progress_;
    Cutoff cutoff_;
};

}  // namespace

// The handler here is for what run() allocates outside the items, which have their own.
template <class T, class I>
Outcome factor_by_tasks(const Factorization<T, I>& job, Pass pass, std::span<const I> schedule, I* done,
                        Progress& progress, i64 threads)
try {
    return FactorTasks<T, I>(job, pass, schedule, done, progress).run(std::max<i64>(threads, 1));
} catch (const NoMemory&) {
    return {status::no_memory};
}

#define VOK_INSTANCE(T, I) \
    template Outcome factor_by_tasks(const Factorization<T, I>&, Pass, std::span<const I>, I*, Progress&, i64);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
