/*
 * Runs the numerical factorization and records how it went. A first pass factors the supernodes
 * before the Schur complement; the complement is then handed over, and a second pass factors it
 * too if the problem asks for that. Either pass runs in memory as parallel tasks or on disk.
 * Exceptions for lack of memory and for a failing store become statuses, and the slot and iparm
 * are updated in any case.
 */
#include "layer/solver/phases/factor.hpp"

#include <cstdio>

#include "common/instances.hpp"
#include "layer/solver/disk/slot_on_disk.hpp"
#include "layer/solver/factor/tasks.hpp"
#include "layer/solver/phases/inverted_blocks.hpp"
#include "layer/solver/phases/schur_complement.hpp"

namespace vok::solver {
namespace {

template <class T, class I> class FactorPhase {
public:
    // Later members are initialized from earlier ones, so their order of declaration matters. With
    // 10 supernodes of which the first marked one is 7, trailing_ is 7 and end_ is 10 or 7, as the
    // complement is factored or not; without a complement both are 10.
    explicit FactorPhase(Problem<T, I>& problem)
        : problem_(problem),
          symbolic_(problem.symbolic),
          slot_(problem.slot()),
          job_{problem.factor(), symbolic_.links(), slot_.holds_matrix ? EntryMaps<I>() : symbolic_.entry_maps(),
               problem.entries, problem.small_pivots},
          structure_(job_.factor.structure),
          trailing_(problem.iparm[VOK_PDS_SCHUR] != 0 ? symbolic_.first_marked_supernode() : symbolic_.supernodes),
          end_(problem.factors_schur() ? symbolic_.supernodes : trailing_),
          progress_(total_work(structure_, end_), problem.message_level != 0),
          done_(symbolic_.supernodes, 0)
    {
        // Sized before its address is taken, as resizing may move the array.
        slot_.counts_of.resize(symbolic_.supernodes);
        slot_.small_pivots = job_.small_pivots;
        job_.counts = slot_.counts_of.data();
    }

    Outcome run(T* schur)
    {
        // Cleared first, so that a failing run leaves no complement of an earlier one.
        problem_.compressed_schur = {};
        Outcome outcome = run_pass({trailing_, false});
        if (outcome.ok() && trailing_ < structure_.supernodes) {
            // Must come before the second pass, which factors these same supernodes.
            if (!SchurComplement<T, I>(problem_, trailing_).hand_over(schur)) {
                outcome += {status::singular};
                problem_.compressed_schur = {};
            }
            if (outcome.ok() && end_ > trailing_) outcome += run_pass({trailing_, true});
        }
        if constexpr (!is_complex<T>)
            if (outcome.ok() && problem_.iparm[VOK_PDS_INVERT_BLOCKS] == 1) invert_diagonal_blocks(problem_, end_);
        return outcome;
    }

private:
    Outcome run_pass(Pass pass)
    {
        if (problem_.on_disk()) return factor_on_disk(problem_, pass, progress_);
        return factor_by_tasks<T, I>(job_, pass, symbolic_.schedule, done_.data(), progress_,
                                     std::min(most_runners(), symbolic_.most_threads));
    }

    Problem<T, I>& problem_;
    const Symbolic<I>& symbolic_;
    FactorSlot<T, I>& slot_;
    Factorization<T, I> job_;
    const Structure<I>& structure_;
    const i64 trailing_;  // the first supernode of the Schur complement
    const i64 end_;       // of those that are factored
    Progress progress_;
    // Zeroed once, then shared by both passes in memory.
    Array<I> done_;
};

}  // namespace

template <class T, class I> i32 factor_phase(Problem<T, I>& problem, T* schur)
{
    if (problem.message_level == 1)
        std::printf("Memory allocated on phase %3d \t%4.4lf MB\n", 22, double(problem.memory.current) / (1 << 20));
    Outcome outcome;
    try {
        // If this throws, outcome keeps its initial counts, and those are stored below.
        outcome = FactorPhase<T, I>(problem).run(schur);
    } catch (const NoMemory&) {
        outcome.status = status::no_memory;
    } catch (const StoreError&) {
        outcome.status = status::disk_failed;
        problem.slot().store = {};  // a full disk gets its room back
    }
    FactorSlot<T, I>& slot = problem.slot();
    // Cleared after a failure too, so the next run takes the entry maps again unless the slot is
    // refilled.
    slot.holds_matrix = false;
    // FaithfulFactor::provide skips the factorization when this is set.
    slot.valid = outcome.ok();
    slot.counts = outcome.counts;
    slot.failing_row = outcome.failed_row;
    problem.iparm[VOK_PDS_REPLACED_PIVOTS] = I(outcome.counts.replaced);
    problem.iparm[VOK_PDS_POSITIVE_PIVOTS] = I(outcome.counts.positive);
    problem.iparm[VOK_PDS_NEGATIVE_PIVOTS] = I(outcome.counts.negative);
    return outcome.status;
}

#define VOK_INSTANCE(T, I) template i32 factor_phase(Problem<T, I>&, T*);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
