// The solve phase and its refinement. Right-hand sides and solutions are whole on the root.
#include "common/instances.hpp"
#include "layer/cluster_solver/level_solve.hpp"
#include "layer/cluster_solver/spread/handle.hpp"
#include "layer/cluster_solver/vectors.hpp"
#include "layer/solver/solve/handle_plan.hpp"
#include "layer/solver/solve/refinement.hpp"

namespace vok::cluster {
namespace {

constexpr i32 negative_step_limit = -4;

template <class T> long double norm_of(const T* values, i64 count)
{
    long double sum = 0;
    for (const T value : std::span(values, count)) sum += std::norm(std::complex<long double>(value));
    return std::sqrt(sum);
}

// How well the root's solutions fit, with the rows of the matrix spread over the ranks.
template <class T, class I> class Residuals {
public:
    Residuals(SpreadPath<T, I>& path, const Array<T>& values, Measure measure)
        : path_(path), values_(values), n_(path.whole.symbolic.order()), by_rows_(measure == Measure::rows)
    {
        const Team team = path.team();
        r_ = team.obtain<T>(n_ * path.nrhs);
        if (by_rows_) {
            moduli_ = team.obtain<R>(std::ssize(values));
            x_moduli_ = team.obtain<R>(std::ssize(r_)), bound_ = team.obtain<R>(std::ssize(r_));
            take_moduli(values.data(), moduli_);
        }
        const long double size_of_b = path.ranks.is_root() && !r_.empty() ? norm_of(path.b, n_) : 0;
        unit_ = std::sqrt(std::max<long double>(r_.size(), 1)) * (std::isnormal(size_of_b) ? size_of_b : 1);
    }

    // The same on all ranks. Its residual is the root mean square, over the norm of the first right-hand side; so is
    // its error, unless that is measured by rows. `room` is where the ranks other than the root keep x.
    solver::Fit fit(T* room)
    {
        const bool root = path_.ranks.is_root();
        T* const x = root ? path_.x : room;
        path_.ranks.broadcast(x, std::ssize(r_));
        multiply(values_, x, r_);
        if (by_rows_) take_moduli(x, x_moduli_), multiply(moduli_, x_moduli_.data(), bound_);
        solver::Fit fit;
        if (root) {
            fit.residual = double(subtract_right_sides() / unit_);
            fit.error = by_rows_ ? worst_row() : fit.residual;
        }
        spoilt_ = path_.ranks.broadcast_value(spoilt_);
        return path_.ranks.broadcast_value(fit);
    }

    // op(A) x - b of the last fit, on the root.
    const T* data() const { return r_.data(); }
    // A column whose residual isn't finite counts as solved, so that it doesn't keep the others from their corrections.
    bool has_spoilt_column() const { return spoilt_; }

private:
    using R = Real<T>;

    static void take_moduli(const T* values, Array<R>& moduli)
    {
        std::transform(values, values + moduli.size(), moduli.begin(), [](T value) { return std::abs(value); });
    }

    // The root's y becomes the sum of the products of all ranks' rows, with these values, and x.
    template <class V> void multiply(const Array<V>& values, const V* x, Array<V>& y) const
    {
        const solver::Pattern<I> a = path_.rows.pattern();
        const solver::SystemMatrix<V, I> own{path_.whole.matrix_type,
                                             operation_of(path_.whole),
                                             a.n,
                                             path_.block(),
                                             a.start,
                                             a.column,
                                             values.data(),
                                             0};
        path_.ranks.together([&] { own.multiply(path_.nrhs, x, y.data()); });
        path_.ranks.sum_at(0, y.data(), std::ssize(y));
    }

    // Returns the norm of what is left.
    long double subtract_right_sides()
    {
        long double all = 0;
        for (i64 first = 0; first < std::ssize(r_); first += n_) {
            for (i64 i = first; i < first + n_; ++i) r_[i] -= path_.b[i];
            if (const long double norm = norm_of(&r_[first], n_); std::isfinite(norm))
                all = std::hypot(all, norm);
            else
                spoilt_ = true, std::fill_n(&r_[first], n_, T(0));
        }
        return all;
    }

    R worst_row() const
    {
        R error = 0;
        for (i64 i = 0; i < std::ssize(r_); ++i)
            if (r_[i] != T(0)) error = solver::worse(error, std::abs(r_[i]) / (bound_[i] + std::abs(path_.b[i])));
        return error;
    }

    const SpreadPath<T, I>& path_;
    const Array<T>& values_;
    const i64 n_;
    const bool by_rows_;
    Tracked<T> r_;
    Tracked<R> moduli_, x_moduli_, bound_;  // |A|, |x| and |op(A)| |x|, for the measure by rows
    long double unit_;                      // the norm of the residuals over this is Fit::residual
    bool spoilt_ = false;
};

}  // namespace

template <class T, class I> void SpreadPath<T, I>::solve(const Request<I>& request)
{
    auto& iparm = this->whole.iparm;
    slot_in_use = *request.call.mnum - 1;
    this->ranks.require(slot().valid ? status::ok : status::bad_argument);
    const solver::PhaseTimer timer = this->begin_phase("solve", request);
    iparm[VOK_PDS_STEPS_TAKEN] = 0;
    nrhs = *request.call.nrhs, phase = request.phases.solve, solve_step = steps_of(this->whole, phase);
    const bool tells_error = iparm[VOK_PDS_BACKWARD_ERROR] < 0;
    if (request.layout() != layout::on_root) iparm[VOK_PDS_SOLUTION_OVER_B] = 0;
    if (nrhs > 0)
        with_whole_vectors<T>(this->ranks, request, [&](T* whole_b, T* whole_x) {
            b = whole_b, x = whole_x;
            const i32 error = status_of_failures([&] { solve_whole_vectors(); });
            b = x = nullptr, work = {};
            this->ranks.require(error);
        });
    request.call.iparm[VOK_PDS_STEPS_TAKEN] = iparm[VOK_PDS_STEPS_TAKEN];
    if (tells_error) request.call.iparm[VOK_PDS_BACKWARD_ERROR] = iparm[VOK_PDS_BACKWARD_ERROR];
}

template <class T, class I> void SpreadPath<T, I>::solve_whole_vectors()
{
    auto& iparm = this->whole.iparm;
    const bool refines = phase == 33 && iparm[VOK_PDS_PARTIAL_SOLVE] == 0 &&
                         (iparm[VOK_PDS_MOST_STEPS] > 0 || iparm[VOK_PDS_BACKWARD_ERROR] < 0);
    // The residuals need b, so a refined solution takes its place only in the end.
    const bool over_b_at_last = refines && iparm[VOK_PDS_SOLUTION_OVER_B] != 0;
    if (over_b_at_last) iparm[VOK_PDS_SOLUTION_OVER_B] = 0;
    permute_right_sides();
    nrhs == 1 ? sweep_one() : sweep_all();
    permute_solutions();
    if (!refines) return;
    refine_by(Measure::rows);
    if (over_b_at_last && this->ranks.is_root()) std::copy_n(x, work.size(), b);
}

template <class T, class I> void SpreadPath<T, I>::require_vectors(bool in_work)
{
    const bool there = (!this->ranks.is_root() || (b && x)) && this->has(Step::maps) &&
                       (!in_work || std::ssize(work) == this->whole.symbolic.order() * nrhs);
    this->ranks.require(there ? status::ok : status::bad_argument);
}

// The sweeps deal the rows out from the root.
template <class T, class I> void SpreadPath<T, I>::permute_right_sides()
{
    require_vectors(false);
    const i64 n = this->whole.symbolic.order();
    work = this->team().template obtain<T>(n * nrhs);
    if (this->ranks.is_root())
        solver::gather<T, I, T>(solver::unscaled_ends<T>(this->whole).in, {0, n}, {b, nrhs, n}, {work.data(), nrhs, n});
}

template <class T, class I> void SpreadPath<T, I>::sweep(i64 columns)
{
    require_vectors(true);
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
    T* const solution = this->whole.iparm[VOK_PDS_SOLUTION_OVER_B] != 0 ? b : x;
    if (this->ranks.is_root())
        solver::scatter<T, I, T>(solver::unscaled_ends<T>(this->whole).out, {0, n}, {work.data(), nrhs, n},
                                 {solution, nrhs, n});
}

template <class T, class I> void SpreadPath<T, I>::refine_by(Measure measure)
{
    require_vectors(false);
    auto& iparm = this->whole.iparm;
    this->ranks.require(!slot().valid                   ? status::bad_argument
                        : iparm[VOK_PDS_MOST_STEPS] < 0 ? negative_step_limit
                                                        : status::ok);
    const solver::Symbolic<I>& symbolic = this->whole.symbolic;
    const i64 n = symbolic.order(), count = this->ranks.is_root() ? n * nrhs : 0;
    Residuals<T, I> r(*this, slot().values, measure);
    Tracked<T> c = this->team().template obtain<T>(n * nrhs);  // the corrections, in the factor's order
    const solver::Plan plan =
        solver::Plan::whole(this->whole.kind(), operation_of(this->whole), solver::step::all, symbolic.supernodes);
    const auto rule = solver::StopRule::of(iparm.data(), solver::StopRule::Against::previous_step);

    i64 steps = 0;
    solver::Fit fit;
    bool stopped = false;
    while (steps < rule.most_steps) {
        const solver::Fit before = std::exchange(fit, r.fit(c.data()));
        if ((stopped = rule.stops(steps++, fit, before, {}))) break;
        for (i64 column = 0; column < count; column += n)
            for (i64 k = 0; k < n; ++k) c[column + k] = r.data()[column + symbolic.perm[k]];
        sweep(plan, c.data(), nrhs);
        for (i64 column = 0; column < count; column += n)
            for (i64 k = 0; k < n; ++k) x[column + symbolic.perm[k]] -= c[column + k];
    }
    if (iparm[VOK_PDS_BACKWARD_ERROR] < 0) {
        if (!stopped) fit = r.fit(c.data());
        iparm[VOK_PDS_BACKWARD_ERROR] = I(solver::error_bits(r.has_spoilt_column() ? NAN : fit.error));
    }
    iparm[VOK_PDS_STEPS_TAKEN] = I(steps);
}

#define VOK_COMPILE(T, I)                                     \
    template void SpreadPath<T, I>::solve(const Request<I>&); \
    template void SpreadPath<T, I>::permute_right_sides();    \
    template void SpreadPath<T, I>::sweep(i64);               \
    template void SpreadPath<T, I>::permute_solutions();      \
    template void SpreadPath<T, I>::refine_by(Measure);
VOK_EACH_VALUE_AND_INDEX(VOK_COMPILE)

}  // namespace vok::cluster
