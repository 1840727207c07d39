// The path with the analysis on the root. The root collects matrix and right-hand sides and calls the shared-memory
// solver, with this path as its partners. The other ranks follow its commands until it tells them how the phase ended:
// so whatever the root refuses, repeats or fails at, nobody is left waiting.
#include "layer/cluster_solver/central/central_path.hpp"

#include "common/instances.hpp"
#include "layer/cluster_solver/central/counts.hpp"
#include "layer/cluster_solver/vectors.hpp"

namespace vok::cluster {

using solver::Problem;

template <class T, class I> void CentralPath<T, I>::analyse(const Request<I>& request)
{
    run_with_matrix(request, 11);
    // After a request that only analyses, the assembled matrix is freed. Otherwise it stays, so
    // that the factorization of the same request does not collect it again.
    if (!request.phases.factor) matrix_.reset();
}

template <class T, class I> void CentralPath<T, I>::factor(const Request<I>& request)
{
    // Kept as a status rather than thrown at once, so that the assembled matrix is freed after a
    // failure too.
    const i32 status = status_of_failures([&] { run_with_matrix(request, 22); });
    matrix_.reset();
    if (status != 0) throw Failure{status, 0, false};
}

// The root decides whether there is a factor to solve with.
template <class T, class I> void CentralPath<T, I>::drop_factor(i64 number)
{
    // Only the root enters the shared-memory solver, so pt_[0] is null on the other ranks and
    // nothing happens there. Numbers count from 1: factor 2 is slots[1].
    auto* const roots = static_cast<Problem<T, I>*>(static_cast<solver::Record*>(pt_[0]));
    if (roots && roots->has_factor(number)) roots->slots[number - 1].valid = false;
}

template <class T, class I> void CentralPath<T, I>::run_with_matrix(const Request<I>& request, I phase)
{
    solver::Call<I> call = request.call;
    call.factors_next = request.phases.factor;
    if (request.layout() != layout::on_root) {
        // A block of 3 by 3 makes an entry_size of 9; with 0 only the pattern is collected.
        const i64 block = request.block(), entry_size = request.reads_values() ? block * block : 0;
        // All ranks have to take part in assembling, so they must agree on this test. That is why
        // the others set matrix_ as well, although their result is empty.
        if (!matrix_)
            matrix_ = assemble_matrix<T, I>(
                this->ranks, *call.n, block,
                {request.rows, call.ia, call.ja, static_cast<const T*>(call.a), request.base(), entry_size});
        call.ia = matrix_->start.data();
        call.ja = matrix_->column.data();
        call.a = matrix_->values.data();
    }
    run(request, call, phase);
}

template <class T, class I> void CentralPath<T, I>::solve(const Request<I>& request)
{
    solver::Call<I> call = request.call;
    // A failure of run() passes through with_whole_vectors as a status and is thrown again by
    // require().
    this->ranks.require(with_whole_vectors<T>(this->ranks, request, [&](T* b, T* x) {
        call.b = b;
        call.x = x;
        return status_of_failures([&] { run(request, call, I(request.phases.solve)); });
    }));
}

template <class T, class I> void CentralPath<T, I>::run(const Request<I>& request, solver::Call<I> call, I phase)
{
    Command last;
    if (this->ranks.is_root()) {
        solver::Parameters<I> iparm = request.iparm;
        // Changed in a copy, so the caller's own settings stay. Assembled rows count from 1 even
        // if the caller's count from 0, which told_from_zero still passes on.
        if (request.layout() != layout::on_root) iparm[VOK_PDS_ZERO_BASED] = iparm[VOK_PDS_SOLUTION_OVER_B] = 0;
        // These places are taken from the caller's array and written back once the solver has
        // returned; other changes to the copy are lost.
        for (const i64 place : results_in_iparm) iparm[place] = request.call.iparm[place];
        call.pt = pt_;
        call.phase = &phase;
        call.iparm = iparm.data();
        call.told_from_zero = request.base() == 0;
        // The argument is evaluated first: within enter(), the solver calls column_counts(),
        // factor() and solve() of this path, and each broadcasts its own command. Only afterwards
        // does this broadcast, whose task is `end` by default, release the other ranks from their
        // loop.
        last = this->ranks.broadcast_value(Command{.status = solver::enter<I>(call, this)});
        for (const i64 place : results_in_iparm) request.call.iparm[place] = iparm[place];
    } else {
        // If a step fails here, the root has heard of it within the step.
        while ((last = this->ranks.broadcast_value(last)).task != Task::end) status_of_failures([&] { follow(last); });
    }
    if (last.status != 0) throw Failure{last.status, 0, false};
}

// The other ranks' side of column_counts(), factor() and solve(). After a command, the collective
// calls here have to match the root's one for one and in the same order, or ranks would wait for
// each other.
template <class T, class I> void CentralPath<T, I>::follow(const Command& command)
{
    if (command.task == Task::count) count_factor<I>(this->ranks);
    if (command.task == Task::factor) replica.factor(this->ranks, {}, command.slot, false);
    if (command.task == Task::solve) {
        Array<T> x;
        const i64 order = replica.structure.order();
        // Pairs with the root's together() in solve(). With order 1000 and 3 columns, x has 3000
        // values.
        this->ranks.together([&] { x.resize(order * command.columns); });
        replica.solve(this->ranks, command.slot, *command.plan, {x.data(), command.columns, order});
    }
}

// The shared-memory solver gets a std::bad_alloc for a Failure of whatever status.
template <class T, class I>
Array<I> CentralPath<T, I>::column_counts(const solver::OrderedGraph<I>& graph, const Array<I>& parent)
try {
    this->ranks.broadcast_value(Command{.task = Task::count});
    return count_factor(this->ranks, graph, parent.data()).columns;
} catch (const Failure&) {
    throw std::bad_alloc();
}

template <class T, class I> i32 CentralPath<T, I>::factor(Problem<T, I>& problem)
{
    const solver::Symbolic<I>& symbolic = problem.symbolic;
    solver::FactorSlot<T, I>& slot = problem.slot();
    const WholeProblem<T, I> whole{{.factor = {problem.kind(), symbolic.structure()},
                                    .links = symbolic.links(),
                                    .maps = symbolic.entry_maps(),
                                    .entries = problem.entries,
                                    .small_pivots = problem.small_pivots},
                                   symbolic.tree(),
                                   std::ssize(problem.column),
                                   std::ssize(slot.values)};
    this->ranks.broadcast_value(Command{.task = Task::factor, .slot = problem.slot_in_use});
    solver::Outcome outcome;
    const i32 status = status_of_failures(
        [&] { outcome = replica.factor(this->ranks, whole, problem.slot_in_use, problem.message_level > 0); });
    // Valid only if nothing was thrown and the outcome is good. After a throw, `outcome` still has
    // its initial values, which replace the counts and the row of an earlier factorization, and
    // the status of the failure is returned instead of the outcome's.
    slot.valid = status == 0 && outcome.ok();
    slot.counts = outcome.counts;
    slot.failing_row = outcome.failed_row;
    return status != 0 ? status : outcome.status;
}

template <class T, class I>
i32 CentralPath<T, I>::solve(const Problem<T, I>& problem, const solver::Plan& plan, const solver::RowMaps<T, I>& maps,
                             Vectors<const T> b, Vectors<T> x)
{
    return status_of_failures([&] {
        const i64 order = problem.symbolic.order();
        this->ranks.broadcast_value(Command{Task::solve, 0, problem.slot_in_use, b.columns, plan});
        Array<T> values;
        this->ranks.together([&] { values.resize(order * b.columns); });
        const Vectors<T> permuted{values.data(), b.columns, order};
        // The right-hand sides are gathered in permuted order, solved in place and scattered into
        // x. Only the root does this; the others enter replica.solve() with an array of the same
        // shape.
        solver::gather(maps.in, {0, order}, b, permuted);
        replica.solve(this->ranks, problem.slot_in_use, plan, permuted);
        solver::scatter(maps.out, {0, order}, permuted, x);
    });
}

#define VOK_INSTANCE(T, I) template class CentralPath<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::cluster
