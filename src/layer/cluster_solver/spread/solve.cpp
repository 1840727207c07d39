// The solve phase and its refinement. Right-hand sides and solutions are whole on the root.
#include <optional>

#include "common/instances.hpp"
#include "layer/cluster_solver/check.hpp"
#include "layer/cluster_solver/level_solve.hpp"
#include "layer/cluster_solver/spread/spread_path.hpp"
#include "layer/cluster_solver/vectors.hpp"
#include "layer/solver/refinement/judged_refinement.hpp"
#include "layer/solver/single_steps/refinement.hpp"
#include "layer/solver/solve/asked_plan.hpp"

namespace vok::cluster {
namespace {

constexpr i32 negative_step_limit = -4;

template <class T> long double norm_of(const T* values, i64 count)
{
    // std::norm is the squared modulus, so one root at the end is enough. A count of 0 gives 0.
    long double sum = 0;
    for (const T value : std::span(values, count)) sum += std::norm(std::complex<long double>(value));
    return std::sqrt(sum);
}

// The rows of A that this rank has, with these values for their entries.
template <class V, class T, class I>
solver::SystemMatrix<V, I> own_rows(const SpreadPath<T, I>& path, const Array<V>& values)
{
    // The matrix points into `values` and has to be used while they last.
    const solver::Pattern<I> a = path.rows.pattern();
    return {path.whole.matrix_type, operation_of(path.whole), a.n, path.block(), a.start, a.column, values.data(), 0};
}

// The root's y becomes the product of op(A), with these values for its entries, and the root's X. The other ranks pass
// null.
template <class V, class T, class I>
void multiply(SpreadPath<T, I>& path, const Array<V>& values, i64 columns, const V* x, V* y)
{
    const Communicator& ranks = path.ranks;
    const i64 count = path.whole.symbolic.order() * columns;
    // The root works in the caller's vectors; the others need room for a whole x and a whole y,
    // since a rank's rows may touch any part of them.
    Tracked<V> room = path.team().template obtain<V>(ranks.is_root() ? 0 : 2 * count);
    if (!ranks.is_root()) {
        x = room.data();
        y = room.data() + count;
    }
    // The cast is harmless to the caller's x: the root only sends from it, and on the other ranks
    // x is their own room by now.
    ranks.broadcast(const_cast<V*>(x), count);
    ranks.together([&] { own_rows(path, values).multiply(columns, x, y); });
    // Each rank's y is the product with its own rows alone, and only the sum over the ranks is
    // op(A) x.
    ranks.sum_at(0, y, count);
}

// How well the root's solutions fit, as the exported step of a refinement sees it. The entry's solve is judged by
// SpreadSystem instead.
template <class T, class I> class Residuals {
public:
    Residuals(SpreadPath<T, I>& path, const Array<T>& values)
        : path_(path),
          values_(values),
          n_(path.whole.symbolic.order()),
          r_(path.team().template obtain<T>(path.ranks.is_root() ? n_ * path.nrhs : 0))
    {
        // Only the root looks at b, as r_ is empty elsewhere. If the norm of b is zero, subnormal
        // or not finite, 1 takes its place, so that the division in fit() keeps its meaning. With
        // 2 rows, 2 columns and a first right-hand side of norm 5 the unit is 2 * 5 = 10, and
        // residuals of norm 1 measure 0.1.
        const long double size_of_b = r_.empty() ? 0 : norm_of(path.b, n_);
        unit_ = std::sqrt(std::max<long double>(r_.size(), 1)) * (std::isnormal(size_of_b) ? size_of_b : 1);
    }

    // The same on all ranks. Both measures are the root mean square of the residuals, over the norm of the first
    // right-hand side.
    solver::Fit fit()
    {
        const Communicator& ranks = path_.ranks;
        multiply<T>(path_, values_, path_.nrhs, path_.x, r_.data());
        // Only the root has residuals to measure. The broadcasts after this give all ranks the
        // same numbers, on which refine() decides whether to go on; ranks that decided differently
        // would wait for each other.
        const double error = ranks.is_root() ? double(subtract_right_sides() / unit_) : 0;
        spoilt_ = ranks.broadcast_value(spoilt_);
        return ranks.broadcast_value(solver::Fit{error, error});
    }

    // op(A) x - b of the last fit, on the root.
    const T* data() const { return r_.data(); }
    // A column whose residual isn't finite counts as solved, so that it doesn't keep the others from their corrections.
    bool has_spoilt_column() const { return spoilt_; }

private:
    // Returns the norm of what is left.
    long double subtract_right_sides()
    {
        long double all = 0;
        for (i64 first = 0; first < std::ssize(r_); first += n_) {
            for (i64 i = first; i < first + n_; ++i) r_[i] -= path_.b[i];
            // Norms 3 and 4 of two columns add up to 5. If the second isn't finite, the result is
            // 3, and its zeroed residual asks solve_unrefined() for a correction of a zero
            // right-hand side.
            if (const long double norm = norm_of(&r_[first], n_); std::isfinite(norm))
                all = std::hypot(all, norm);
            else {
                spoilt_ = true;
                std::fill_n(&r_[first], n_, T(0));
            }
        }
        return all;
    }

    SpreadPath<T, I>& path_;
    const Array<T>& values_;
    const i64 n_;
    Tracked<T> r_;
    long double unit_;  // the norm of the residuals over this is their measure
    bool spoilt_ = false;
};

// The system as the root judges it. The other ranks take part in what the root asks for, and pass null for its vectors.
template <class T, class I> class SpreadSystem final : public solver::MeasuredSystem<T> {
public:
    SpreadSystem(SpreadPath<T, I>& path, const Array<T>& values)
        : solver::MeasuredSystem<T>(path.whole.symbolic.order(), path.slots[path.slot_in_use].counts.replaced == 0,
                                    false),
          path_(path),
          ranks_(path.ranks),
          values_(values),
          moduli_(path.team().template obtain<Real<T>>(std::ssize(values)))
    {
        // The moduli are kept beside the values because each measure() multiplies with both.
        solver::take_moduli(std::ssize(values), values.data(), moduli_.data());
    }

    // Calls refine() on the root, and returns its status on all ranks.
    i32 run(FunctionRef<i32()> refine)
    {
        // The root alone runs the refinement. Whenever that needs the other ranks, one of the
        // overrides below broadcasts a command, and they answer it in take_part(). A default
        // command has the task `end`, which closes their loop and brings them the status.
        Command command;
        if (ranks_.is_root()) {
            // A failure is caught here so that the last broadcast is still reached; without it the
            // other ranks would wait for a command forever.
            const i32 failure = status_of_failures([&] { command.status = refine(); });
            if (failure != status::ok) command.status = failure;
            return ranks_.broadcast_value(command).status;
        }
        // Of a task that fails, the root has heard.
        while ((command = ranks_.broadcast_value(command)).task != Task::end)
            status_of_failures([&] { take_part(command); });
        return command.status;
    }

private:
    // Commands are broadcast as they are, so they hold plain values and no pointers.
    enum class Task { end, multiply, multiply_moduli, correct, gather };
    struct Command {
        Task task = Task::end;
        i64 columns = 0;
        i32 status = status::ok;  // of the refinement that ends
    };

    // Each branch has to make the same collective calls, in the same order, as the root makes
    // after asking for that task.
    void take_part(const Command& command)
    {
        if (command.task == Task::multiply) multiply_rows<T>(values_, command.columns, nullptr, nullptr);
        if (command.task == Task::multiply_moduli) multiply_rows<Real<T>>(moduli_, command.columns, nullptr, nullptr);
        if (command.task == Task::correct) path_.solve_unrefined(command.columns, nullptr, nullptr);
        if (command.task == Task::gather) gather_entries();
    }
    // Called on the root, right before its own part of the work. What may fail on the root alone
    // belongs before this call, since afterwards the others are already in the task.
    void ask_for(Task task, i64 columns) const { ranks_.broadcast_value(Command{task, columns}); }

    // The ranks' sums have the digits of T, whatever is asked for.
    void measure(i64 columns, const T* x, const T* b, T* r, Real<T>* sizes, bool) override
    {
        // This may fail, and so comes before the others are asked.
        Array<Real<T>> sizes_of_x(this->n * columns);
        solver::take_moduli(std::ssize(sizes_of_x), x, sizes_of_x.data());
        ask_for(Task::multiply, columns);
        multiply_rows<T>(values_, columns, x, r);
        // The residual is op(A) x - b, with the same sign as in Residuals.
        for (i64 i = 0; i < this->n * columns; ++i) r[i] -= b[i];
        // The second product takes the moduli of the entries and of x, and so sums the sizes of
        // the terms in each row. A row of 3 and -2 with x of 1 and 1 gives 1 in the first product
        // and 5 in this one.
        ask_for(Task::multiply_moduli, columns);
        multiply_rows<Real<T>>(moduli_, columns, sizes_of_x.data(), sizes);
    }
    i32 correct(i64 columns, const T* r, T* c) override
    {
        ask_for(Task::correct, columns);
        // A failure becomes a status here, while the other ranks catch theirs in run(), so that
        // all are ready for the next command.
        return status_of_failures([&] { path_.solve_unrefined(columns, r, c); });
    }

    // The root factors the matrix alone.
    const solver::PivotingFactor<T>* pivoting_factor(bool may_take_seconds) override
    {
        const solver::Analysis<I>& whole = path_.whole;
        const solver::Symbolic<I>& symbolic = whole.symbolic;
        // The other ranks are asked for their entries only in here, so they hear nothing of a call
        // that does not come to make a factor.
        const auto make = [&](const solver::PivotingLimits& limits) -> solver::PivotingFactor<T> {
            ask_for(Task::gather, 0);
            const Array<Entry> entries = gather_entries();
            Array<i64> order(symbolic.perm.begin(), symbolic.perm.end());
            // This refers to the local entries, which are gone when `make` returns, so the factor
            // has to read them while it is constructed.
            const auto visit_all = [&](auto visit_entry) {
                for (const Entry& entry : entries) visit_entry(entry.row, entry.column, entry.value);
            };
            return {order, order, visit_all, limits};
        };
        return path_.slots[path_.slot_in_use].pivoting.provide(whole.matrix_type, operation_of(whole), may_take_seconds,
                                                               symbolic, make);
    }

    struct Entry {
        i64 row, column;
        T value;
    };

    // Those of all ranks, on the root.
    Array<Entry> gather_entries() const
    {
        // Each allocation is done together, so that a rank without memory stops all of them before
        // the next sum or gather instead of leaving the others in it. Ranks other than the root
        // return an empty array.
        Array<Entry> own, all;
        ranks_.together([&] {
            own_rows(path_, values_).each_entry([&](i64 row, i64 column, T value) {
                own.push_back({row, column, value});
            });
        });
        const i64 count = ranks_.sum(std::ssize(own));
        ranks_.together([&] { all.resize(ranks_.is_root() ? count : 0); });
        ranks_.gather(own.data(), std::ssize(own), all.data());
        return all;
    }

    template <class V> void multiply_rows(const Array<V>& values, i64 columns, const V* x, V* y) const
    {
        cluster::multiply<V>(path_, values, columns, x, y);
    }

    SpreadPath<T, I>& path_;
    const Communicator& ranks_;
    const Array<T>& values_;
    Tracked<Real<T>> moduli_;
};

}  // namespace

template <class T, class I> void SpreadPath<T, I>::solve(const Request<I>& request)
{
    auto& iparm = this->whole.iparm;
    // mnum counts from 1 and the slots from 0. The check below looks at slot() only after the
    // index has been compared with the number of slots.
    slot_in_use = *request.call.mnum - 1;
    check_together(this->ranks, *request.call.msglvl != 0, [&] {
        if (slot_in_use >= std::ssize(slots) || !slot().valid) throw solver::missing_factor(*request.call.mnum);
    });
    const solver::PhaseTimer timer = this->begin_phase("solve", request);
    iparm[VOK_PDS_STEPS_TAKEN] = 0;
    nrhs = *request.call.nrhs;
    phase = request.phases.solve;
    solve_step = steps_of(this->whole, phase);
    // Noted now, because refinement puts its answer in the same place that holds the request.
    const bool tells_error = iparm[VOK_PDS_BACKWARD_ERROR] < 0;
    // This changes the path's own iparm; the caller's copy receives only the results written
    // further down.
    if (request.layout() != layout::on_root) iparm[VOK_PDS_SOLUTION_OVER_B] = 0;
    i32 error = status::ok;
    if (nrhs > 0)
        error = with_whole_vectors<T>(this->ranks, request, [&](T* whole_b, T* whole_x) {
            b = whole_b;
            x = whole_x;
            // Failures are held back as a status so that the pointers and the work array are
            // cleared in any case. b and x belong to this call, and a null on the root is how
            // require_vectors() later notices that there are none. agree() then gives all ranks
            // one result.
            const i32 own_error = status_of_failures([&] { solve_whole_vectors(); });
            b = x = nullptr;
            work = {};
            return this->ranks.agree(own_error);
        });
    // Some errors still come with a solution, so the results are handed over before require() at
    // the end can throw.
    if (solver::has_solution(error)) {
        request.call.iparm[VOK_PDS_STEPS_TAKEN] = iparm[VOK_PDS_STEPS_TAKEN];
        if (tells_error) request.call.iparm[VOK_PDS_BACKWARD_ERROR] = iparm[VOK_PDS_BACKWARD_ERROR];
    }
    if (error == status::singular) request.call.iparm[VOK_PDS_FAILING_ROW] = 0;
    this->ranks.require(error);
}

template <class T, class I> void SpreadPath<T, I>::solve_whole_vectors()
{
    auto& iparm = this->whole.iparm;
    // With no steps allowed, a request for the backward error alone is still enough to go through
    // refine_and_judge().
    const bool refines = phase == 33 && iparm[VOK_PDS_PARTIAL_SOLVE] == 0 &&
                         (iparm[VOK_PDS_MOST_STEPS] > 0 || iparm[VOK_PDS_BACKWARD_ERROR] < 0);
    // The residuals need b, so a refined solution takes its place only in the end.
    const bool over_b_at_last = refines && iparm[VOK_PDS_SOLUTION_OVER_B] != 0;
    // With the flag cleared, permute_solutions() writes to x and leaves b whole.
    if (over_b_at_last) iparm[VOK_PDS_SOLUTION_OVER_B] = 0;
    permute_right_sides();
    nrhs == 1 ? sweep_one() : sweep_all();
    permute_solutions();
    if (!refines) return;
    // The swept vectors are in place by now. Letting them go first keeps them from adding to the
    // vectors that each correction obtains.
    work = {};
    SpreadSystem<T, I> system(*this, slot().values);
    const i32 verdict = system.run([&] { return solver::refine_and_judge<T, I>(this->whole, system, nrhs, b, x); });
    // Without a usable solution b keeps the right-hand sides. The copy comes before require(),
    // which may throw for a verdict that still has a solution.
    if (over_b_at_last && solver::has_solution(verdict) && this->ranks.is_root())
        std::copy_n(x, this->whole.symbolic.order() * nrhs, b);
    this->ranks.require(verdict);
}

template <class T, class I> void SpreadPath<T, I>::require_vectors(bool in_work)
{
    // Only the root must have b and x. The single steps can be called one by one, so those that
    // read `work` also check that it was made for this number of right-hand sides. All ranks then
    // get the same status.
    const bool there = (!this->ranks.is_root() || (b && x)) && this->has(Step::maps) &&
                       (!in_work || std::ssize(work) == this->whole.symbolic.order() * nrhs);
    this->ranks.require(there ? status::ok : status::bad_argument);
}

// The sweeps deal the rows out from the root.
template <class T, class I> void SpreadPath<T, I>::permute_right_sides()
{
    require_vectors(false);
    const i64 n = this->whole.symbolic.order();
    // Every rank obtains vectors of full length, but only the root fills them here.
    work = this->team().template obtain<T>(n * nrhs);
    if (this->ranks.is_root())
        solver::gather<T, I, T>(solver::unscaled_row_maps<T>(this->whole).in, {0, n}, {b, nrhs, n},
                                {work.data(), nrhs, n});
}

template <class T, class I> void SpreadPath<T, I>::sweep(i64 columns)
{
    require_vectors(true);
    // The plan follows the phase and step that were asked for, unlike the one in
    // solve_unrefined(). The solution replaces the right-hand sides in `work`.
    sweep(plan_of(this->whole, phase, solve_step), work.data(), columns);
}

template <class T, class I> void SpreadPath<T, I>::sweep(const solver::Plan& plan, T* vectors, i64 columns)
{
    this->ranks.require(slot().valid ? status::ok : status::bad_argument);
    with_factor(false, [&](const LocalFactor<T, I>& factor, i64) {
        solve_levels(this->ranks, this->distribution, factor, plan, {vectors, columns, factor.structure.order()});
    });
}

template <class T, class I> void SpreadPath<T, I>::permute_solutions()
{
    require_vectors(true);
    const i64 n = this->whole.symbolic.order();
    // Either vector may be the target, so b no longer holds the right-hand sides if the flag is
    // set.
    T* const solution = this->whole.iparm[VOK_PDS_SOLUTION_OVER_B] != 0 ? b : x;
    if (this->ranks.is_root())
        solver::scatter<T, I, T>(solver::unscaled_row_maps<T>(this->whole).out, {0, n}, {work.data(), nrhs, n},
                                 {solution, nrhs, n});
}

template <class T, class I> void SpreadPath<T, I>::solve_unrefined(i64 columns, const T* roots_b, T* roots_x)
{
    const solver::Symbolic<I>& symbolic = this->whole.symbolic;
    const i64 n = symbolic.order();
    // The same permutation is used on the way in and out, so the result is in the order of the
    // caller's rows again. Nothing here touches `work`, b or x, which lets a refinement call it
    // between its own steps.
    const solver::RowMap<T, I> permuted{symbolic.perm.data()};
    Tracked<T> vectors = this->team().template obtain<T>(n * columns);
    if (this->ranks.is_root())
        solver::gather<T, I, T>(permuted, {0, n}, {roots_b, columns, n}, {vectors.data(), columns, n});
    // A correction needs the whole solve, whatever phase or partial step the request named.
    sweep(solver::Plan::whole(this->whole.kind(), operation_of(this->whole), solver::step::all, symbolic.supernodes),
          vectors.data(), columns);
    if (this->ranks.is_root())
        solver::scatter<T, I, T>(permuted, {0, n}, {vectors.data(), columns, n}, {roots_x, columns, n});
}

template <class T, class I> void SpreadPath<T, I>::refine()
{
    require_vectors(false);
    auto& iparm = this->whole.iparm;
    this->ranks.require(!slot().valid                   ? status::bad_argument
                        : iparm[VOK_PDS_MOST_STEPS] < 0 ? negative_step_limit
                                                        : status::ok);
    // With a count of 0 the other ranks skip the update of x below, where their x may be null.
    const i64 count = this->ranks.is_root() ? this->whole.symbolic.order() * nrhs : 0;
    Residuals<T, I> r(*this, slot().values);
    Tracked<T> c = this->team().template obtain<T>(count);
    const auto asked = solver::RefinementRequest::of(iparm.data());

    i64 steps = 0;
    solver::Fit fit;
    bool stopped = false;
    while (steps < asked.most_steps) {
        // exchange() stores the new fit and returns the one before; in the first turn that is a
        // default Fit.
        const solver::Fit before = std::exchange(fit, r.fit());
        // A step counts as soon as its fit is judged, so a stop in the second turn leaves steps at
        // 2 after one correction.
        stopped = has_done_enough(asked, solver::Against::previous_step, steps++, fit, before);
        if (stopped) break;
        solve_unrefined(nrhs, r.data(), c.data());
        // The correction is subtracted because the residual is op(A) x - b. For 2 x = 6 and x =
        // 2.5 the residual is -1, c is -0.5, and x becomes 3.
        for (i64 i = 0; i < count; ++i) x[i] -= c[i];
    }
    if (iparm[VOK_PDS_BACKWARD_ERROR] < 0) {
        // After a stop, fit belongs to the present x. Otherwise a correction has followed the last
        // fit, or with no steps there was none, and it has to be measured now.
        if (!stopped) fit = r.fit();
        // A spoilt column was zeroed and left out of the error, so NAN has to tell of it instead.
        iparm[VOK_PDS_BACKWARD_ERROR] = I(solver::error_bits(r.has_spoilt_column() ? NAN : fit.error));
    }
    iparm[VOK_PDS_STEPS_TAKEN] = I(steps);
}

// These are the members that other files may link to; the rest are instantiated through their use
// in here.
#define VOK_INSTANCE(T, I)                                    \
    template void SpreadPath<T, I>::solve(const Request<I>&); \
    template void SpreadPath<T, I>::permute_right_sides();    \
    template void SpreadPath<T, I>::sweep(i64);               \
    template void SpreadPath<T, I>::permute_solutions();      \
    template void SpreadPath<T, I>::refine();
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::cluster
