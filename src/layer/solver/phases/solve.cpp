#include "layer/solver/phases/solve.hpp"

#include <vok/service.h>

#include "core/solver/partners.hpp"
#include "layer/solver/disk/slot_on_disk.hpp"
#include "layer/solver/refinement/judged_refinement.hpp"
#include "layer/solver/solve/handle_plan.hpp"
#include "layer/solver/solve/runners.hpp"

namespace vok::solver {
namespace {

// Values of the factor, times right-hand sides, that are worth another thread.
constexpr double values_per_thread = 40'000;

// Every solve on a Solver comes through here.
template <class T, class I>
i32 solve_with_factor(Solver<T, I>& solver, const Plan& plan, const Ends<T, I>& ends, i64 columns, const T* b, T* x)
{
    return status_of([&] {
        const Symbolic<I>& symbolic = solver.symbolic;
        const i64 n = symbolic.order();
        if (solver.partners)
            return Partners<T, I>::of(solver).solve(solver, plan, ends, {b, columns, n}, {x, columns, n});
        if (solver.on_disk()) {
            solve_on_disk(solver, plan, ends, {b, columns, n}, {x, columns, n});
            return status::ok;
        }
        const double worth = 1 + double(symbolic.total_work) * double(columns) / values_per_thread;
        const i64 threads = i64(std::min<double>(worth, vok_serv_get_max_threads()));
        const Solve<T, I> solve{solver.factor(), symbolic.tallest, plan, {symbolic.tree(), symbolic.supernodes}, ends};
        solve.on_threads(threads, {b, columns, n}, {x, columns, n});
        return status::ok;
    });
}

template <class T, class I> SystemMatrix<T, I> matrix_of(Solver<T, I>& solver)
{
    const i64 block = solver.symbolic.block, block_rows = solver.symbolic.order() / block;
    return {solver.matrix_type,   operation_of(solver),        block_rows, block, solver.start.data(),
            solver.column.data(), solver.slot().values.data(), 0};
}

// Columns in the order of the factor in use, and rows so that their pivots are on its diagonal.
template <class T, class I>
PivotingFactor<T> make_pivoting_factor(const Solver<T, I>& solver, const SystemMatrix<T, I>& a,
                                       const PivotingLimits& limits)
{
    Array<i64> rows(solver.symbolic.perm.begin(), solver.symbolic.perm.end()), columns = rows;
    if (!solver.match.empty())
        for (i64& row : rows) row = solver.match[row];
    return {std::move(rows), std::move(columns), [&](auto visit) { a.each_entry(visit); }, limits};
}

template <class I> bool asks_for_refinement(const Handle<I>& handle)
{
    return handle.iparm[VOK_PDS_MOST_STEPS] || handle.iparm[VOK_PDS_BACKWARD_ERROR] < 0;
}

template <class T, class I> class SystemOfSolver final : public MeasuredSystem<T> {
public:
    explicit SystemOfSolver(Solver<T, I>& solver)
        : MeasuredSystem<T>(solver.symbolic.order(), operation_of(solver), solver.slot().counts.replaced == 0,
                            solves_in_threads(solver)),
          solver_(solver),
          a_(matrix_of(solver))
    {
    }

private:
    // Partners take part in each call, and files have one reader at a time.
    static bool solves_in_threads(const Solver<T, I>& solver)
    {
        constexpr i64 most_unknowns = 1 << 17;
        return !solver.partners && !solver.on_disk() && solver.symbolic.order() <= most_unknowns;
    }

    void measure(i64 columns, const T* x, const T* b, T* r, Real<T>* sizes, bool exact_sums) override
    {
        a_.measure(columns, x, b, r, sizes);
        if (!exact_sums) return;
        Array<Wide<T>> sums(this->n);
        a_.residual(columns, x, b, r, sums.data());
    }
    i32 correct(i64 columns, const T* r, T* c) override { return solve_whole(solver_, a_.operation, columns, r, c); }
    const PivotingFactor<T>* pivoting_factor(bool may_take_seconds) override
    {
        auto& kept = solver_.slot().pivoting;
        const i64 bytes = kept.bytes();
        const auto make = [&](const PivotingLimits& limits) { return make_pivoting_factor(solver_, a_, limits); };
        const auto* const factor = kept.provide(may_take_seconds, solver_.symbolic, make);
        solver_.memory.add(kept.bytes() - bytes);
        return factor;
    }

    Solver<T, I>& solver_;
    const SystemMatrix<T, I> a_;
};

template <class T, class I> i32 refine_and_judge(Solver<T, I>& solver, i64 columns, const T* b, T* x)
{
    return status_of([&] {
        SystemOfSolver<T, I> system(solver);
        return refine_and_judge<T, I>(solver, system, columns, b, x);
    });
}

}  // namespace

template <class T, class I> i32 solve_whole(Solver<T, I>& solver, Operation operation, i64 columns, const T* b, T* x)
{
    const Plan plan = Plan::whole(solver.kind(), operation, step::all, solver.symbolic.supernodes);
    return solve_with_factor(solver, plan, ends_of(solver, plan), columns, b, x);
}

template <class T, class I> i32 solve_phase(Solver<T, I>& solver, i64 phase, i64 nrhs, T* b, T* x)
{
    auto& iparm = solver.iparm;
    const i64 partial = iparm[VOK_PDS_PARTIAL_SOLVE];
    const i64 steps = steps_of(solver, phase);
    const bool around_schur = solver.factors_schur();
    const bool refines = phase == 33 && partial == 0 && asks_for_refinement(solver);
    const bool over_b = iparm[VOK_PDS_SOLUTION_OVER_B] != 0;
    iparm[VOK_PDS_STEPS_TAKEN] = 0;
    solver.nrhs = nrhs;

    const Plan plan = plan_of(solver, phase, steps);
    const Ends<T, I> ends = ends_of(solver, plan)
                                .of_step(phase == 33 ? step::all : phase - 330, solver.kind().has_d() || around_schur,
                                         around_schur ? first_marked_row(solver.symbolic) : 0)
                                .partial(partial, first_marked_row(solver.symbolic));
    const i32 solved = solve_with_factor(solver, plan, ends, nrhs, b, over_b && !refines ? b : x);
    return solved == status::ok && refines ? finish_solve(solver, nrhs, b, x) : solved;
}

template <class T, class I> i32 finish_solve(Solver<T, I>& solver, i64 nrhs, T* b, T* x)
{
    solver.nrhs = nrhs;
    const i32 refined = asks_for_refinement(solver) ? refine_and_judge<T, I>(solver, nrhs, b, x) : status::ok;
    if (has_solution(refined) && solver.iparm[VOK_PDS_SOLUTION_OVER_B] != 0)
        std::copy_n(x, solver.symbolic.order() * nrhs, b);
    return refined;
}

template <class T, class I> i32 HandleSteps<T, I>::permute_right_sides(Solver<T, I>& solver)
{
    const i64 n = solver.symbolic.order();
    if (solver.rank == 0)
        gather<T, I, T>(unscaled_ends<T>(solver).in, {0, n}, {solver.b_user, solver.nrhs, n},
                        {solver.x_work, solver.nrhs, n});
    return status::ok;
}

template <class T, class I> i32 HandleSteps<T, I>::sweep(Solver<T, I>& solver, i64 columns)
{
    if (!can_solve(solver, solver.slot_in_use + 1)) return status::bad_argument;
    Plan plan = plan_of(solver, solver.phase, solver.solve_step);
    if (solver.rank != 0) plan.swap_back = {};
    return solve_with_factor<T, I>(solver, plan, {}, columns, solver.x_work, solver.x_work);
}

template <class T, class I> i32 HandleSteps<T, I>::permute_solutions(Solver<T, I>& solver)
{
    const i64 n = solver.symbolic.order();
    T* const solution = solver.iparm[VOK_PDS_SOLUTION_OVER_B] ? solver.b_user : solver.x_user;
    if (solver.rank == 0)
        scatter<T, I, T>(unscaled_ends<T>(solver).out, {0, n}, {solver.x_work, solver.nrhs, n},
                         {solution, solver.nrhs, n});
    return status::ok;
}

template <class T, class I> i32 HandleSteps<T, I>::refine(Solver<T, I>& solver)
{
    if (!can_solve(solver, solver.slot_in_use + 1)) return status::bad_argument;
    return status_of([&] {
        auto& iparm = solver.iparm;
        const StopRule rule = StopRule::of(iparm.data(), StopRule::Against::previous_step);
        Refinement<T, I> refinement(matrix_of(solver), std::max<i64>(solver.nrhs, 0), rule);

        // The corrections are whole on rank 0, whatever the layout of the caller's vectors.
        iparm[VOK_PDS_LAYOUT] = 0;
        Refined refined = refinement.run(
            solver.x_user, solver.b_user,
            [&](T* r, T* c) { return solve_whole(solver, operation_of(solver), solver.nrhs, r, c); }, solver.rank == 0);
        if (iparm[VOK_PDS_BACKWARD_ERROR] < 0) {
            if (refined.corrected_since) refined.error = refinement.fit(solver.x_user, solver.b_user).error;
            iparm[VOK_PDS_BACKWARD_ERROR] = I(error_bits(refined.error));
        }
        iparm[VOK_PDS_STEPS_TAKEN] = I(refined.steps);
        if (solver.x_work) std::copy_n(solver.x_user, solver.symbolic.order() * solver.nrhs, solver.x_work);
        if (solver.message_level > 0) refined.print(rule);
        return refined.status;
    });
}

template <class T, class I> i32 solve_stored(Solver<T, I>& solver, i64 number, Operation operation, const T* b, T* x)
{
    if (!can_solve(solver, number)) return status::bad_argument;
    solver.slot_in_use = number - 1;
    return solve_whole(solver, operation, columns_of_last_solve(solver), b, x);
}

#define VOK_INSTANCE(T, I)                                                 \
    template i32 solve_phase(Solver<T, I>&, i64, i64, T*, T*);             \
    template i32 finish_solve(Solver<T, I>&, i64, T*, T*);                 \
    template i32 solve_whole(Solver<T, I>&, Operation, i64, const T*, T*); \
    template struct HandleSteps<T, I>;                                     \
    template i32 solve_stored(Solver<T, I>&, i64, Operation, const T*, T*);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
