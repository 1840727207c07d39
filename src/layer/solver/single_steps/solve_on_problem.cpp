/*
 * Carries out the single steps of a solve on a record that already holds factors and vectors. The
 * right sides are permuted from b_user into x_work, the sweep solves there in place, and the
 * solutions are permuted back out, so the steps must come in that order. Refinement works on
 * x_user and b_user instead. Apart from x_work in the refinement, vectors are used without a test
 * for null, so callers must check them first.
 */
#include "layer/solver/single_steps/solve_on_problem.hpp"

#include "common/instances.hpp"
#include "layer/solver/single_steps/refinement.hpp"
#include "layer/solver/solve/asked_plan.hpp"

namespace vok::solver {

template <class T, class I> i32 HandleSteps<T, I>::permute_right_sides(Problem<T, I>& problem)
{
    const i64 n = problem.symbolic.order();
    if (problem.rank == 0)
        gather<T, I, T>(unscaled_row_maps<T>(problem).in, {0, n}, {problem.b_user, problem.nrhs, n},
                        {problem.x_work, problem.nrhs, n});
    return status::ok;
}

template <class T, class I> i32 HandleSteps<T, I>::sweep(Problem<T, I>& problem, i64 columns)
{
    // slot_in_use counts from 0 and can_solve from 1: slot 0 is matrix 1.
    if (!can_solve(problem, problem.slot_in_use + 1)) return status::bad_argument;
    Plan plan = plan_of(problem, problem.phase, problem.solve_step);
    if (problem.rank != 0) plan.swap_back = {};
    return solve_with_factor<T, I>(problem, plan, {}, columns, problem.x_work, problem.x_work);
}

template <class T, class I> i32 HandleSteps<T, I>::permute_solutions(Problem<T, I>& problem)
{
    const i64 n = problem.symbolic.order();
    // With the solution put over b, the right sides are lost, and a later refinement would no
    // longer find them in b_user.
    T* const solution = problem.iparm[VOK_PDS_SOLUTION_OVER_B] ? problem.b_user : problem.x_user;
    if (problem.rank == 0)
        scatter<T, I, T>(unscaled_row_maps<T>(problem).out, {0, n}, {problem.x_work, problem.nrhs, n},
                         {solution, problem.nrhs, n});
    return status::ok;
}

template <class T, class I> i32 HandleSteps<T, I>::refine(Problem<T, I>& problem)
{
    if (!can_solve(problem, problem.slot_in_use + 1)) return status::bad_argument;
    return status_of([&] {
        auto& iparm = problem.iparm;
        const RefinementRequest request = RefinementRequest::of(iparm.data());
        Refinement<T, I> refinement(matrix_of(problem), std::max<i64>(problem.nrhs, 0), request,
                                    Against::previous_step);

        // The corrections are whole on rank 0, whatever the layout of the caller's vectors.
        iparm[VOK_PDS_LAYOUT] = 0;
        // The callback solves for a correction with the factor, for all columns at once.
        Refined refined = refinement.run(
            problem.x_user, problem.b_user,
            [&](T* r, T* c) { return solve_whole(problem, operation_of(problem), problem.nrhs, r, c); },
            problem.rank == 0);
        // A negative value asks for the backward error. If x was corrected after the last
        // measurement, the known error belongs to an older x, so it is measured again first.
        if (iparm[VOK_PDS_BACKWARD_ERROR] < 0) {
            if (refined.corrected_since) refined.error = refinement.fit(problem.x_user, problem.b_user).error;
            iparm[VOK_PDS_BACKWARD_ERROR] = I(error_bits(refined.error));
        }
        iparm[VOK_PDS_STEPS_TAKEN] = I(refined.steps);
        // Comes after the last correction, so that x_work holds the refined solution, in the
        // caller's order and not the factor's.
        if (problem.x_work) std::copy_n(problem.x_user, problem.symbolic.order() * problem.nrhs, problem.x_work);
        if (problem.message_level > 0) refined.print(request);
        return refined.status;
    });
}

template <class T, class I> i32 solve_stored(Problem<T, I>& problem, i64 number, Operation operation, const T* b, T* x)
{
    // Tested before slot_in_use changes, so a refused number leaves the record as it was. Number 3
    // selects slot 2.
    if (!can_solve(problem, number)) return status::bad_argument;
    problem.slot_in_use = number - 1;
    return solve_whole(problem, operation, problem.nrhs, b, x);
}

#define VOK_INSTANCE(T, I)             \
    template struct HandleSteps<T, I>; \
    template i32 solve_stored(Problem<T, I>&, i64, Operation, const T*, T*);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
