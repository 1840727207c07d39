// The solve phase and its refinement. Right-hand sides and solutions are whole on the root.
#include "common/instances.hpp"
#include "layer/cluster_solver/level_solve.hpp"
#include "layer/cluster_solver/spread/handle.hpp"
#include "layer/cluster_solver/vectors.hpp"
#include "layer/solver/solve/handle_plan.hpp"
#include "layer/solver/solve/residual.hpp"

namespace vok::cluster {
namespace {

// A step of the refinement has to bring the error below this share of the one before.
constexpr double least_gain = 0.9;

constexpr i32 negative_step_limit = -4;

template <class T> long double norm_of(const T* values, i64 count)
{
    long double sum = 0;
    for (const T value : std::span(values, count)) sum += std::norm(std::complex<long double>(value));
    return std::sqrt(sum);
}

// The root's y becomes the sum of the products of all ranks' rows with its x, which the others get.
template <class T, class I>
void multiply(const Communicator& ranks, const solver::SystemMatrix<T, I>& a, i64 columns, T* x, T* y)
{
    ranks.broadcast(x, a.order() * columns);
    ranks.together([&] { a.multiply(columns, x, y); });
    ranks.sum_at(0, y, a.order() * columns);
}

template <class T, class I, class V>
solver::SystemMatrix<V, I> own_rows(const SpreadPath<T, I>& path, const Array<V>& values)
{
    const solver::Pattern<I> a = path.rows.pattern();
    return {path.whole.matrix_type, operation_of(path.whole), a.n, path.block(), a.start, a.column, values.data(), 0};
}

}  // namespace

template <class T, class I> void SpreadPath<T, I>::solve(const Request<I>& request)
{
    auto& iparm = this->whole.iparm;
    slot_in_use = *request.call.mnum - 1;
    this->ranks.require(slot().valid ? status::ok : status::bad_argument);
    const solver::PhaseTimer timer = this->begin_phase("solve", request);
    if (iparm[parameter::given] == 0)
        iparm[parameter::most_steps] = slot().counts.replaced > 0 ? solver::steps_after_replaced_pivots : 0;
    iparm[parameter::steps_taken] = 0;
    nrhs = *request.call.nrhs, phase = request.phases.solve, solve_step = steps_of(this->whole, phase);
    const bool tells_error = iparm[parameter::backward_error] < 0;
    if (request.layout() != layout::on_root) iparm[parameter::solution_over_b] = 0;
    if (nrhs > 0)
        with_whole_vectors<T>(this->ranks, request, [&](T* whole_b, T* whole_x) {
            b = whole_b, x = whole_x;
            const i32 error = status_of_failures([&] { solve_whole_vectors(); });
            b = x = nullptr, work = {};
            this->ranks.require(error);
        });
    request.call.iparm[parameter::steps_taken] = iparm[parameter::steps_taken];
    if (tells_error) request.call.iparm[parameter::backward_error] = iparm[parameter::backward_error];
}

template <class T, class I> void SpreadPath<T, I>::solve_whole_vectors()
{
    auto& iparm = this->whole.iparm;
    const bool tells_error = iparm[parameter::backward_error] < 0;
    const bool refines =
        phase == 33 && iparm[parameter::partial] == 0 && (iparm[parameter::most_steps] > 0 || tells_error);
    const bool over_b_at_last = refines && std::exchange(iparm[parameter::solution_over_b], 0) != 0;
    permute_right_sides();
    nrhs == 1 ? sweep_one() : sweep_all();
    permute_solutions();
    if (!refines) return;
    // The entry tells the error row by row, as that of the shared-memory solver does.
    if (tells_error) iparm[parameter::backward_error] = 0;
    refine();
    if (tells_error) iparm[parameter::backward_error] = I(solver::error_bits(componentwise_error()));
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
    T* const solution = this->whole.iparm[parameter::solution_over_b] != 0 ? b : x;
    if (this->ranks.is_root())
        solver::scatter<T, I, T>(solver::unscaled_ends<T>(this->whole).out, {0, n}, {work.data(), nrhs, n},
                                 {solution, nrhs, n});
}

// The root's r becomes op(A) x - b; `room` is where the other ranks keep x.
template <class T, class I> void SpreadPath<T, I>::residual(T* r, T* room)
{
    const bool root = this->ranks.is_root();
    multiply(this->ranks, own_rows(*this, slot().values), nrhs, root ? x : room, r);
    for (i64 i = 0, count = this->whole.symbolic.order() * nrhs; root && i < count; ++i) r[i] -= b[i];
}

template <class T, class I> void SpreadPath<T, I>::refine()
{
    require_vectors(false);
    auto& iparm = this->whole.iparm;
    this->ranks.require(!slot().valid                      ? status::bad_argument
                        : iparm[parameter::most_steps] < 0 ? negative_step_limit
                                                           : status::ok);
    const solver::Symbolic<I>& symbolic = this->whole.symbolic;
    const i64 n = symbolic.order(), count = this->ranks.is_root() ? n * nrhs : 0;
    Tracked<T> r = this->team().template obtain<T>(n * nrhs), c = this->team().template obtain<T>(n * nrhs);
    const long double size_of_b = norm_of(b, count);
    const auto estimate = [&] {
        residual(r.data(), c.data());
        return this->ranks.broadcast_value(float(norm_of(r.data(), count) / (size_of_b > 0 ? size_of_b : 1)));
    };
    const solver::Plan plan =
        solver::Plan::whole(this->whole.kind(), operation_of(this->whole), solver::step::all, symbolic.supernodes);
    const float tolerance = iparm[parameter::tolerance] ? std::pow(10.0f, -float(iparm[parameter::tolerance])) : 0;

    i64 steps = 0;
    float error = 0;
    bool stopped = false;
    while (steps < iparm[parameter::most_steps]) {
        const double before = std::exchange(error, estimate());
        stopped = (steps++ > 0 && error >= least_gain * before) || !(error > tolerance);
        if (stopped) break;
        for (i64 column = 0; column < count; column += n)
            for (i64 k = 0; k < n; ++k) c[column + k] = r[column + symbolic.perm[k]];
        sweep(plan, c.data(), nrhs);
        for (i64 column = 0; column < count; column += n)
            for (i64 k = 0; k < n; ++k) x[column + symbolic.perm[k]] -= c[column + k];
    }
    if (iparm[parameter::backward_error] < 0)
        iparm[parameter::backward_error] = I(solver::error_bits(stopped ? error : estimate()));
    iparm[parameter::steps_taken] = I(steps);
}

template <class T, class I> double SpreadPath<T, I>::componentwise_error()
{
    using R = Real<T>;
    const Team team = this->team();
    const i64 size = this->whole.symbolic.order() * nrhs, count = this->ranks.is_root() ? size : 0;
    Tracked<T> r = team.obtain<T>(size);
    residual(r.data(), work.data());
    Tracked<R> moduli = team.obtain<R>(std::ssize(slot().values)), of_x = team.obtain<R>(size),
               bound = team.obtain<R>(size);
    const auto modulus = [](T value) { return std::abs(value); };
    std::ranges::transform(slot().values, moduli.begin(), modulus);
    std::transform(x, x + count, of_x.begin(), modulus);
    multiply(this->ranks, own_rows(*this, moduli), nrhs, of_x.data(), bound.data());
    R error = 0;
    for (i64 i = 0; i < count; ++i)
        if (const R divisor = bound[i] + std::abs(b[i]); divisor != 0)
            error = solver::worse(error, std::abs(r[i]) / divisor);
    return this->ranks.broadcast_value(error);
}

#define VOK_COMPILE(T, I)                                     \
    template void SpreadPath<T, I>::solve(const Request<I>&); \
    template void SpreadPath<T, I>::permute_right_sides();    \
    template void SpreadPath<T, I>::sweep(i64);               \
    template void SpreadPath<T, I>::permute_solutions();      \
    template void SpreadPath<T, I>::refine();
VOK_EACH_VALUE_AND_INDEX(VOK_COMPILE)

}  // namespace vok::cluster
