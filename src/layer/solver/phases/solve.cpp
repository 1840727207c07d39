/*
 * Solves with the factor in the slot in use and, where asked, refines the result. solve_phase
 * turns the phase and iparm into a plan and row maps, and solve_with_factor runs them through
 * partners, from disk or on threads in memory. finish_solve then refines x against b and may copy
 * it over b. The refinement sees the problem through SystemOfSolver, whose corrections come back
 * to solve_with_factor by way of solve_whole, so the slot must not change meanwhile.
 */
#include "layer/solver/phases/solve.hpp"

#include <vok/service.h>

#include "core/solver/partners.hpp"
#include "layer/solver/disk/slot_on_disk.hpp"
#include "layer/solver/refinement/judged_refinement.hpp"
#include "layer/solver/solve/asked_plan.hpp"
#include "layer/solver/solve/runners.hpp"

namespace vok::solver {
namespace {

// Values of the factor, times right-hand sides, that are worth another thread.
constexpr double values_per_thread = 40'000;

// Columns in the order of the factor in use, and rows so that their pivots are on its diagonal.
template <class T, class I>
PivotingFactor<T> make_pivoting_factor(const Problem<T, I>& problem, const SystemMatrix<T, I>& a,
                                       const PivotingLimits& limits)
{
    Array<i64> rows(problem.symbolic.perm.begin(), problem.symbolic.perm.end()), columns = rows;
    // Pivot k lies in column perm[k] and row match[perm[k]]: with perm {2, 0, 1} and match {1, 2,
    // 0}, columns stay {2, 0, 1} and rows become {0, 1, 2}.
    if (!problem.match.empty())
        for (i64& row : rows) row = problem.match[row];
    if (a.operation != Operation::plain) rows.swap(columns);
    return {std::move(rows), std::move(columns), [&](auto visit) { a.each_entry(visit); }, limits};
}

template <class I> bool asks_for_refinement(const Analysis<I>& handle)
{
    // A negative count of steps asks for it as well, since only 0 is false here.
    return handle.iparm[VOK_PDS_MOST_STEPS] || handle.iparm[VOK_PDS_BACKWARD_ERROR] < 0;
}

template <class T, class I> class SystemOfSolver final : public MeasuredSystem<T> {
public:
    // A single replaced pivot makes the factor unfaithful, and HardColumn then judges x by its
    // rows rather than by the factor.
    explicit SystemOfSolver(Problem<T, I>& problem)
        : MeasuredSystem<T>(problem.symbolic.order(), problem.slot().counts.replaced == 0, solves_in_threads(problem)),
          problem_(problem),
          a_(matrix_of(problem))
    {
    }

private:
    // Partners take part in each call, and files have one reader at a time.
    static bool solves_in_threads(const Problem<T, I>& problem)
    {
        constexpr i64 most_unknowns = 1 << 17;  // with more, one solve keeps all threads busy, and vectors get large
        return !problem.partners && !problem.on_disk() && problem.symbolic.order() <= most_unknowns;
    }

    void measure(i64 columns, const T* x, const T* b, T* r, Real<T>* sizes, bool exact_sums) override
    {
        // This fills both r and sizes. With exact sums, r is then computed again in the wider
        // type, while sizes stay as they are.
        a_.measure(columns, x, b, r, sizes);
        if (!exact_sums) return;
        Array<Wide<T>> sums(this->n);
        a_.residual(columns, x, b, r, sums.data());
    }
    // Takes the operation of a_, so that a correction solves the same system that measure looks
    // at.
    i32 correct(i64 columns, const T* r, T* c) override { return solve_whole(problem_, a_.operation, columns, r, c); }
    const PivotingFactor<T>* pivoting_factor(bool may_take_seconds) override
    {
        auto& kept = problem_.slot().pivoting;
        const i64 bytes = kept.bytes();
        const auto make = [&](const PivotingLimits& limits) { return make_pivoting_factor(problem_, a_, limits); };
        const auto* const factor = kept.provide(a_.type, a_.operation, may_take_seconds, problem_.symbolic, make);
        // Adds just the growth: 0 bytes before and 800 after add 800, and a factor that was kept
        // already adds 0.
        problem_.memory.add(kept.bytes() - bytes);
        return factor;
    }

    Problem<T, I>& problem_;
    const SystemMatrix<T, I> a_;
};

template <class T, class I> i32 refine_and_judge(Problem<T, I>& problem, i64 columns, const T* b, T* x)
{
    return status_of([&] {
        SystemOfSolver<T, I> system(problem);
        // The extra argument picks the overload that takes a system, so this doesn't call itself.
        return refine_and_judge<T, I>(problem, system, columns, b, x);
    });
}

}  // namespace

template <class T, class I>
i32 solve_with_factor(Problem<T, I>& problem, const Plan& plan, const RowMaps<T, I>& maps, i64 columns, const T* b,
                      T* x)
{
    return status_of([&] {
        const Symbolic<I>& symbolic = problem.symbolic;
        const i64 n = symbolic.order();
        if (problem.partners)
            return Partners<T, I>::of(problem).solve(problem, plan, maps, {b, columns, n}, {x, columns, n});
        if (problem.on_disk()) {
            solve_on_disk(problem, plan, maps, {b, columns, n}, {x, columns, n});
            return status::ok;
        }
        // Work of 100,000 with 2 columns gives 1 + 5 = 6 threads, if there are as many; 10,000
        // with 1 column gives 1.25, so one. As doubles, the product can't overflow.
        const double worth = 1 + double(symbolic.total_work) * double(columns) / values_per_thread;
        const i64 threads = i64(std::min<double>(worth, vok_serv_get_max_threads()));
        const Solve<T, I> solve{problem.factor(), symbolic.tallest, plan, {symbolic.tree(), symbolic.supernodes}, maps};
        solve.on_threads(threads, {b, columns, n}, {x, columns, n});
        return status::ok;
    });
}

template <class T, class I> SystemMatrix<T, I> matrix_of(Problem<T, I>& problem)
{
    // order() counts unknowns, not blocks: 12 unknowns in blocks of 3 make 4 block rows.
    const i64 block = problem.symbolic.block, block_rows = problem.symbolic.order() / block;
    return {problem.matrix_type,   operation_of(problem),        block_rows, block, problem.start.data(),
            problem.column.data(), problem.slot().values.data(), 0};
}

template <class T, class I> i32 solve_whole(Problem<T, I>& problem, Operation operation, i64 columns, const T* b, T* x)
{
    const Plan plan = Plan::whole(problem.kind(), operation, step::all, problem.symbolic.supernodes);
    return solve_with_factor(problem, plan, row_maps_of(problem, plan), columns, b, x);
}

template <class T, class I> i32 solve_phase(Problem<T, I>& problem, i64 phase, i64 nrhs, T* b, T* x)
{
    auto& iparm = problem.iparm;
    const i64 partial = iparm[VOK_PDS_PARTIAL_SOLVE];
    const i64 steps = steps_of(problem, phase);
    const bool around_schur = problem.factors_schur();
    // Steps 331 to 333 and partial solves don't go through the whole system, so their x can't be
    // measured against b.
    const bool refines = phase == 33 && partial == 0 && asks_for_refinement(problem);
    const bool over_b = iparm[VOK_PDS_SOLUTION_OVER_B] != 0;
    iparm[VOK_PDS_STEPS_TAKEN] = 0;
    problem.nrhs = nrhs;

    const Plan plan = plan_of(problem, phase, steps);
    // 331, 332 and 333 become steps 1, 2 and 3. Phase 33 has to be told apart first, as the
    // subtraction would make it -297.
    const RowMaps<T, I> maps =
        row_maps_of(problem, plan)
            .of_step(phase == 33 ? step::all : phase - 330, problem.kind().has_d() || around_schur,
                     around_schur ? first_marked_row(problem.symbolic) : 0)
            .partial(partial, first_marked_row(problem.symbolic));
    // Without refinement the solution may go straight over b, and x isn't passed on. Refinement
    // still needs the right-hand sides, so then x takes the solution and finish_solve copies it to
    // b at the end.
    const i32 solved = solve_with_factor(problem, plan, maps, nrhs, b, over_b && !refines ? b : x);
    return solved == status::ok && refines ? finish_solve(problem, nrhs, b, x) : solved;
}

template <class T, class I> i32 finish_solve(Problem<T, I>& problem, i64 nrhs, T* b, T* x)
{
    problem.nrhs = nrhs;
    const i32 refined = asks_for_refinement(problem) ? refine_and_judge<T, I>(problem, nrhs, b, x) : status::ok;
    // b is overwritten only now that nothing measures against it, and keeps its values if the
    // refinement ended without a solution.
    if (has_solution(refined) && problem.iparm[VOK_PDS_SOLUTION_OVER_B] != 0)
        std::copy_n(x, problem.symbolic.order() * nrhs, b);
    return refined;
}

// The templates are defined here and not in the header, so other files can link only to the
// instances made below. A new one that is called from elsewhere needs its line here.
#define VOK_INSTANCE(T, I)                                                  \
    template i32 solve_phase(Problem<T, I>&, i64, i64, T*, T*);             \
    template i32 finish_solve(Problem<T, I>&, i64, T*, T*);                 \
    template i32 solve_whole(Problem<T, I>&, Operation, i64, const T*, T*); \
    template SystemMatrix<T, I> matrix_of(Problem<T, I>&);                  \
    template i32 solve_with_factor(Problem<T, I>&, const Plan&, const RowMaps<T, I>&, i64, const T*, T*);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
