/*
 * Factors, visits and solves with a factor whose panels lie in the files of a slot. Each of the
 * three routines builds a StoredFactor over the slot, lends it one array that lives only for the
 * call, and then works through the panels in pieces that fit. The factorization follows the branch
 * schedule if the plan has one, and plain runs of supernodes otherwise; its base class calls back
 * for the entries and reports what is written. D must be in place before the stored factor is
 * made, because that takes a bare pointer to it.
 */
#include "layer/solver/disk/slot_on_disk.hpp"

#include "layer/solver/disk/disk_factorization.hpp"
#include "layer/solver/disk/disk_solve.hpp"

namespace vok::solver {
namespace {

// Rows of the right-hand sides that a thread moves at a time.
constexpr i64 moved_rows = 16384;

// The slot's factor with the most room that the plan allows, but without buffers yet.
template <class T, class I> StoredFactor<T, I> stored_factor(Problem<T, I>& problem)
{
    FactorSlot<T, I>& slot = problem.slot();
    // Both sides get the full amount: 600 resident and 200 for the window give 800 values for L
    // and, if the kind has an upper factor, 800 more for U.
    const i64 values = problem.disk.resident + problem.disk.window;
    return {&slot.store,
            problem.factor(),
            nullptr,
            {0, values, problem.kind().has_upper() ? values : 0},
            problem.kind().has_d() ? slot.diagonal.data() : nullptr};
}

// Gives a stored factor its buffers, for as long as the result lives.
template <class T, class I> [[nodiscard]] Array<T> lend_buffers(StoredFactor<T, I>& stored, Room room)
{
    // L comes first and U right behind it: with room for 800 each, U starts at value 800 of 1600.
    // The factor keeps bare pointers into the array, so the caller must hold the result as long as
    // it uses `stored`.
    Array<T> values(room.lower + room.upper);
    stored.capacity = room;
    stored.factor.l_val = values.data();
    stored.factor.u_val = values.data() + room.lower;
    return values;
}

// The lists of a handle stay in memory.
template <class T, class I> class SlotFactorization : public DiskFactorization<T, I> {
    using DiskFactorization<T, I>::stored_, DiskFactorization<T, I>::buffers_;

public:
    SlotFactorization(const Problem<T, I>& problem, const StoredFactor<T, I>& stored, Pass pass, Progress& progress)
        : DiskFactorization<T, I>(stored, incoming(problem.symbolic.links()), problem.small_pivots),
          problem_(problem),
          pass_(pass),
          progress_(progress)
    {
    }

    void in_branches(const BranchSchedule<I>& schedule)
    {
        schedule.tables().for_steps([&](const BranchStep& step) { this->branch_step(step); });
    }

    void in_runs()
    {
        // With 10 supernodes and trailing = 7, the first pass makes 0 to 6, then applies them to 7
        // to 9 and writes those unfinished. The second pass makes 7 to 9 and takes sources from 7
        // on only, since the earlier ones have been applied already.
        const i64 count = problem_.symbolic.supernodes, trailing = std::min(pass_.trailing, count);
        // Less than the capacity: the window's share must stay free for sources that are read
        // back.
        const Room room{0, problem_.disk.resident, problem_.disk.resident};
        const Range made = pass_.second ? Range{trailing, count} : Range{0, trailing};
        for (const Range& run : stored_.runs(made, room)) step(run, true, {made.first, run.first});
        if (pass_.second) return;
        for (const Range& run : stored_.runs({trailing, count}, room)) {
            step(run, false, made);
            this->write_unfinished(run);
        }
    }

private:
    static Incoming<I> incoming(const Links<I>& links)
    {
        // The slots of s end where those of s + 1 start, so one array serves for both: starts 0,
        // 2, 5 give supernode 1 the slots 2 to 4.
        return {links.start, links.start + 1, 0, links.source, links.rows};
    }

    void step(Range run, bool finished, Range sources)
    {
        const ChainNode node{run, finished};
        this->branch_step({{&node, 1}, {sources}});
    }

    void assemble(i64 s, SupernodeStep<T, I>& step) override
    {
        // In the second pass the file holds the entries of A with the first pass's updates.
        // Assembling afresh would lose those updates.
        if (pass_.second)
            buffers_.read({s, s + 1});
        else
            step.assemble(problem_.symbolic.entry_maps(), problem_.entries);
    }

    void written(Range run, i64 runner) override
    {
        i64 work = 0;
        for (i64 s = run.first; s < run.end; ++s) work += work_of(stored_.factor.structure, s);
        // The throw is how a stop requested through the progress leaves the factorization;
        // factor_on_disk turns it into the returned outcome.
        if (!progress_.advance(work, runner)) throw Outcome{status::stopped};
    }

    const Problem<T, I>& problem_;
    const Pass pass_;
    Progress& progress_;
};

}  // namespace

template <class T, class I> Outcome factor_on_disk(Problem<T, I>& problem, Pass pass, Progress& progress)
{
    FactorSlot<T, I>& slot = problem.slot();
    slot.store.create(Stream::lower);
    if (problem.kind().has_upper()) slot.store.create(Stream::upper);
    // Obtained once and then kept by the slot for later factorizations: two values a row, so 2000
    // for order 1000.
    if (problem.kind().has_d() && slot.diagonal.empty())
        problem.memory.obtain(slot.diagonal, 2 * problem.symbolic.order());

    StoredFactor<T, I> stored = stored_factor(problem);
    const Array<T> buffers = lend_buffers(stored, stored.capacity);
    SlotFactorization<T, I> factorization(problem, stored, pass, progress);
    Outcome outcome;
    try {
        if (problem.disk.branches)
            factorization.in_branches(*problem.disk.branches);
        else
            factorization.in_runs();
    } catch (const Outcome& failure) {
        outcome = failure;
    }
    // Taken after a failure too, so the caller learns the pivots counted up to then.
    outcome.counts = factorization.counts();
    return outcome;
}

template <class T, class I>
void for_panels_on_disk(Problem<T, I>& problem, Range range, FunctionRef<void(i64, const Panel<T, I>&)> visit)
{
    StoredFactor<T, I> stored = stored_factor(problem);
    // Room for the largest supernode is enough to take any run. Each run overwrites the one
    // before, so a visitor must not keep a panel.
    const Array<T> values = lend_buffers(stored, stored.largest());
    PanelBuffers<T, I> buffers(stored);
    for (const Range& run : stored.runs(range, stored.capacity)) {
        buffers.place(run, {});
        buffers.read(run);
        for (i64 s = run.first; s < run.end; ++s) visit(s, buffers.panel(s));
    }
}

template <class T, class I>
void solve_on_disk(Problem<T, I>& problem, const Plan& plan, const RowMaps<T, I>& maps, Vectors<const T> b,
                   Vectors<T> x)
{
    StoredFactor<T, I> stored = stored_factor(problem);
    // The room is worked out while the capacity is still the plan's full amount, which limits it;
    // lending then sets the capacity to what was really allotted.
    const Array<T> buffers = lend_buffers(stored, room_for_solves(stored));
    const i64 order = problem.symbolic.order(), slices = ceil_div(order, moved_rows);
    Array<T> values(order * x.columns);
    const Vectors<T> work{values.data(), x.columns, order};
    // The solve runs on a copy in the solver's row order. x is first written by the scatter, after
    // the last step that reads the files, which is why b may be x. An order of 40000 gives 3
    // slices.
    run_parallel(slices, [&](i64 slice) { gather(maps.in, slice_even(order, slices, slice), b, work); });
    solve_from_disk(stored, plan, work);
    run_parallel(slices, [&](i64 slice) { scatter(maps.out, slice_even(order, slices, slice), work, x); });
}

#define VOK_INSTANCE(T, I)                                                                               \
    template Outcome factor_on_disk(Problem<T, I>&, Pass, Progress&);                                    \
    template void for_panels_on_disk(Problem<T, I>&, Range, FunctionRef<void(i64, const Panel<T, I>&)>); \
    template void solve_on_disk(Problem<T, I>&, const Plan&, const RowMaps<T, I>&, Vectors<const T>, Vectors<T>);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
