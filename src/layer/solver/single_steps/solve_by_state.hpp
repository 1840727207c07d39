// The exported steps that work on the solver's record, and the products of the refinement on their own.
#pragma once

#include "core/solver/single_steps/words.hpp"
#include "layer/service/threads.hpp"
#include "layer/solver/fused/fused.hpp"
#include "layer/solver/single_steps/on_handle.hpp"
#include "layer/solver/single_steps/refinement.hpp"
#include "layer/solver/single_steps/solve_on_problem.hpp"

namespace vok::solver {

// The steps on a handle find their vectors in it. What the entry leaves behind `pt` has none.
template <class T, class I, class HasVectors, class Step>
i32 with_vectors(void* handle, const HasVectors& has_vectors, const Step& step)
{
    // The vectors are tested before the step runs, so the steps may use them without tests of
    // their own.
    return on_handle<Problem<T, I>>(
        handle, [&](Problem<T, I>& problem) { return has_vectors(problem) ? step(problem) : status::bad_argument; });
}

template <class T, class I> i32 permute_right_sides(void* handle)
{
    // Only rank 0 gathers, so the other ranks pass without vectors.
    const auto has_vectors = [](const Problem<T, I>& s) { return s.rank != 0 || (s.b_user && s.x_work); };
    return with_vectors<T, I>(handle, has_vectors, HandleSteps<T, I>::permute_right_sides);
}
template <class T, class I> i32 permute_solutions(void* handle)
{
    // The tested target must be the one that HandleSteps::permute_solutions writes to: b_user if
    // the solution goes over b, else x_user.
    const auto has_vectors = [](const Problem<T, I>& s) {
        return s.rank != 0 || (s.x_work && (s.iparm[VOK_PDS_SOLUTION_OVER_B] ? s.b_user : s.x_user));
    };
    return with_vectors<T, I>(handle, has_vectors, HandleSteps<T, I>::permute_solutions);
}
template <class T, class I> i32 sweep(void* handle, bool all)
{
    // Unlike the permutations, the sweep uses x_work on every rank, so there is no exception for
    // ranks other than 0.
    const auto has_vectors = [](const Problem<T, I>& s) { return s.x_work != nullptr; };
    return with_vectors<T, I>(handle, has_vectors, [&](Problem<T, I>& problem) {
        return HandleSteps<T, I>::sweep(problem, all ? problem.nrhs : 1);
    });
}
template <class T, class I> i32 sweep_one(void* handle) { return sweep<T, I>(handle, false); }
template <class T, class I> i32 sweep_all(void* handle) { return sweep<T, I>(handle, true); }
template <class T, class I> i32 refine_on_handle(void* handle)
{
    // x_work isn't asked for, since the refinement only updates it if it is there.
    const auto has_vectors = [](const Problem<T, I>& s) { return s.b_user && s.x_user; };
    return with_vectors<T, I>(handle, has_vectors, HandleSteps<T, I>::refine);
}

template <class T, class I>
void solve_stored_on_threads(i64 mnum, const I*, const I* iparm, const I*, const I*, const T*, const void*, const I*,
                             T* x, const T* b, void** pt, i64 msglvl, I* error)
{
    const double start = vok_serv_dsecnd();
    // Null if `pt` holds no record of these types or one with partners; the caller then gets
    // bad_argument and nothing is solved.
    Problem<T, I>* const problem = problem_behind<T, I>(pt);
    const Operation operation = operation_of_parameter(iparm[VOK_PDS_TRANSPOSITION]);
    *error = problem ? solve_stored(*problem, mnum, operation, b, x) : status::bad_argument;
    // Only a level of exactly 1 prints, and only after success.
    if (msglvl == 1 && *error == status::ok)
        std::printf("\n Time spent in direct solver at solve step (solve) : %1.7f sec\n", vok_serv_dsecnd() - start);
}

template <class T, class I, class... Arguments> void solve_stored_in_turn(Arguments... arguments)
{
    // Must be a named object: a temporary would end with its own statement, before the solve below
    // begins.
    const ThreadCap cap(1);
    solve_stored_on_threads<T, I>(arguments...);
}

template <class T, class I>
void refine_by_arguments(i64 mnum, const I*, I* iparm, const I* ia, const I* ja, const T* a, const void*, const I*,
                         T* x, const T* b, void** pt, i64 msglvl, I* error)
{
    *error = status::bad_argument;
    // The error has been set already, so this return reports bad_argument.
    if (!problem_behind<T, I>(pt)) return;
    Problem<T, I>& problem = *problem_behind<T, I>(pt);
    const bool zero_based = iparm[VOK_PDS_ZERO_BASED] != 0;
    // The pattern kept in pt[3] takes the place of the caller's ia and ja, but the values still
    // come from `a`. It must happen before ia[0] is read for the base below.
    if (const auto* const pattern = static_cast<const I* const*>(pt[3]); zero_based && pattern) {
        ia = pattern[0];
        ja = pattern[1];
    }
    const i64 transposition = iparm[VOK_PDS_TRANSPOSITION];
    // Any value other than 1 and 2 counts as a plain solve.
    const Operation operation = operation_of_parameter(transposition == 1 || transposition == 2 ? transposition : 0);
    // The matrix is described in block rows: an order of 300 with blocks of 3 gives n = 100. The
    // base follows from the first entry of ia, 0 or not, rather than from the parameter.
    const i64 block = problem.symbolic.block, n = problem.symbolic.order() / block, base = ia[0] != 0;
    const SystemMatrix<T, I> matrix{problem.matrix_type, operation, n, block, ia, ja, a, base, !zero_based};

    *error = status_of([&] {
        const RefinementRequest request = RefinementRequest::of(iparm);
        Refinement<T, I> refinement(matrix, problem.nrhs, request, Against::first_step);
        // Each correction c is solved from the residual r with the stored factor of matrix `mnum`,
        // in the same operation as the matrix has in the residual.
        const Refined refined = refinement.run(x, b, [&](T* r, T* c) {
            return factor_and_solve<T, I>(
                       problem, {.number = mnum, .columns = problem.nrhs, .b = r, .x = c, .operation = operation})
                .status;
        });
        // A negative value on entry asks for the backward error even if no step was taken; only
        // then is it measured separately, on the final x. With no step and no such request the
        // parameter keeps its value.
        if (refined.steps > 0 || iparm[VOK_PDS_BACKWARD_ERROR] < 0)
            iparm[VOK_PDS_BACKWARD_ERROR] =
                I(error_bits(refined.steps > 0 ? refined.error : refinement.fit(x, b).error));
        iparm[VOK_PDS_STEPS_TAKEN] = I(refined.steps);
        if (msglvl == 1) refined.print(request);
        return refined.status;
    });
}

template <class T, class I>
void backward_error_of(i64 type, i64 operation, i64 one_based, i64 block, i64 n, i64 nrhs, const I* ia, const I* ja,
                       const T* a, const T* x, const T* b, const T* r, Real<T>* error, I* bits, I* failed)
{
    // Moduli have no conjugates.
    const Operation form = operation == 1 || operation == 2 ? Operation::transpose : Operation::plain;
    const SystemMatrix<T, I> matrix{type, form, n, std::max<i64>(block, 1), ia, ja, a, one_based != 0};
    *error = 0;
    const i32 outcome = status_of([&] {
        // An empty system counts as exact: the error stays 0 and the outcome is ok.
        if (n > 0 && nrhs > 0) *error = BackwardError<T, I>(matrix, nrhs)(x, b, r);
        return status::ok;
    });
    *failed = outcome != status::ok;
    *bits = I(error_bits(*error));
}

template <class T, class I>
void multiply_by_matrix(i64 operation, i64 n, i64 nrhs, i64 type, i64 blocks_by_rows, const I*, const I* ia,
                        const I* ja, const T* a, const T* x, T* y, i64 block)
{
    // Indices always count from 1 here. The last flag is true unless the blocks are stored by
    // rows.
    const SystemMatrix<T, I> matrix{type, operation_of_word(operation), n, block, ia, ja, a, 1, blocks_by_rows != 1};
    matrix.multiply(nrhs, x, y);
}

}  // namespace vok::solver
