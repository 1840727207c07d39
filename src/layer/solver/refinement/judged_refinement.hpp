// How the solvers' entries end a solve. All right-hand sides are refined plainly, and those whose solution the judge
// accepts are done. The others are in doubt, and corrected with exact residuals by one means after another: a factor
// with pivots from anywhere if that is cheap, the factor at hand if it replaced no pivot, GMRES with it, and for those
// that aren't good yet the dear factor with pivots from anywhere.
//
// A column is done once x is exact to rounding, or once the corrections by a factor have died out and the judge takes
// the result. Other solutions are kept where they are better than the last, and fair ones will do in the end. If a
// solution stays bad, or b contradicts a singular matrix, the solve ends in `singular`.
#pragma once

#include "layer/parallel/runner.hpp"
#include "layer/solver/refinement/gmres.hpp"
#include "layer/solver/refinement/judge.hpp"
#include "layer/solver/refinement/request.hpp"

namespace vok::solver {

template <class T> class JudgedRefinement {
public:
    JudgedRefinement(MeasuredSystem<T>& system, i64 columns, const RefinementRequest& request)
        : system_(system),
          n_(system.n),
          request_(request),
          judge_(system, request.tolerance),
          residual_(n_ * columns),
          size_(residual_.size()),
          columns_(columns)
    {
    }

    // The status is that of a correction that has failed, or else `singular` if a solution isn't good enough, unless
    // no steps were asked for.
    Refined run(T* x, const T* b)
    {
        Refined result;
        refine_plainly(x, b, result);
        if (result.status == status::ok && request_.most_steps > 0) settle_doubts(x, b, result);
        for (const Column& column : columns_) result.error = worse(result.error, column.error);
        return result;
    }

private:
    struct Column {
        double error = 0;          // see Measures
        bool is_done = false;      // or has failed
        bool goes_on = true;       // with plain refinement
        double change = INFINITY;  // of x by its last correction, with extended residuals
        Grade grade = Grade::bad;  // known for columns in doubt
        i64 steps = 0;             // that it took to settle the doubt
        i32 status = status::ok;
    };

    void refine_plainly(T* x, const T* b, Refined& result)
    {
        const auto take = [&](Column& column, const Fit& fit) {
            column.error = fit.error;
            column.is_done = judge_.accepts(fit);
        };
        const Array<Fit> first = measure(x, b);
        for (i64 c = 0; c < std::ssize(columns_); ++c) take(columns_[c], first[c]);
        while (result.steps < request_.most_steps) {
            ++result.steps;
            if (!choose_columns()) return;
            correction_.resize(residual_.size());
            result.status = system_.correct(std::ssize(columns_), residual_.data(), correction_.data());
            if (result.status != status::ok) return;
            for (i64 i = 0; i < std::ssize(correction_); ++i) correction_[i] = x[i] - correction_[i];
            const Array<Fit> fits = measure(correction_.data(), b);
            for (i64 c = 0; c < std::ssize(columns_); ++c) {
                Column& column = columns_[c];
                const T* const corrected = correction_.data() + c * n_;
                if (!column.goes_on || !takes_correction(column, fits[c].error, x + c * n_, corrected)) continue;
                take(column, fits[c]);
                std::copy_n(corrected, n_, x + c * n_);
            }
        }
    }

    // Whether the corrected x takes the place of x. Also decides whether the column goes on.
    bool takes_correction(Column& column, double error, const T* x, const T* corrected) const
    {
        if (!request_.extended) {
            constexpr double least_gain = 8;  // what settles doubts gets further with as many solves
            column.goes_on = error <= column.error / least_gain;
            return error < column.error;
        }
        // Extended residuals make x better even after its error has come down to rounding, as long as each correction
        // is less than half of the one before.
        double change = 0;
        for (i64 i = 0; i < n_; ++i) change = worse<double>(change, std::abs(corrected[i] - x[i]));
        const bool shrinks = change < std::exchange(column.change, change) / 2;
        column.goes_on = shrinks && !is_rounding(change, {x, size_t(n_)});
        return shrinks;
    }

    Array<Fit> measure(const T* x, const T* b)
    {
        const i64 columns = std::ssize(columns_);
        system_.measure(columns, x, b, residual_.data(), size_.data(), request_.extended);
        return fit_columns(n_, columns, size_.data(), b, residual_.data(), std::numeric_limits<Real<T>>::min());
    }

    // The others get no correction, and must not spoil that of their neighbours. False if there are none.
    bool choose_columns()
    {
        bool any = false;
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            const bool is_finished = column.is_done && column.error <= request_.tolerance;
            column.goes_on = column.goes_on && std::isfinite(column.error) && !is_finished;
            if (!column.goes_on) std::fill_n(residual_.begin() + c * n_, n_, T(0));
            any |= column.goes_on;
        }
        return any;
    }

    void settle_doubts(T* x, const T* b, Refined& result)
    {
        // Nothing solves for a right-hand side that isn't finite.
        const auto is_finite = [](T value) { return std::isfinite(std::abs(value)); };
        Array<i64> doubtful;
        for (i64 c = 0; c < std::ssize(columns_); ++c)
            if (!columns_[c].is_done && std::all_of(b + c * n_, b + (c + 1) * n_, is_finite)) doubtful.push_back(c);
        if (doubtful.empty()) return;
        judge_.measure_rows();

        const auto drop_up_to = [&](Grade grade) {
            std::erase_if(doubtful, [&](i64 c) { return columns_[c].grade <= grade; });
        };
        const auto settle = [&](Means means) {
            const i64 count = std::ssize(doubtful);
            run_parallel(count, system_.solves_in_threads ? runners_for(count) : 1, [&](i64 k) {
                const i64 first = doubtful[k] * n_;
                settle_column(columns_[doubtful[k]], means, x + first, b + first);
            });
            std::erase_if(doubtful, [&](i64 c) { return columns_[c].is_done; });
        };
        if ((pivoting_ = system_.pivoting_factor(false))) settle(Means::pivoting_factor);
        if (system_.is_faithful) settle(Means::factor_at_hand);
        settle(Means::gmres);
        drop_up_to(Grade::good);
        if (!doubtful.empty() && !pivoting_ && (pivoting_ = system_.pivoting_factor(true)))
            settle(Means::pivoting_factor);

        i64 most_steps = 0;
        for (const Column& column : columns_) {
            most_steps = std::max(most_steps, column.steps);
            if (column.status != status::ok) result.status = column.status;
        }
        result.steps += most_steps;
        drop_up_to(Grade::fair);
        if (result.status == status::ok && !doubtful.empty()) result.status = status::singular;
    }

    enum class Means { pivoting_factor, factor_at_hand, gmres };

    // A solution that is being corrected.
    struct Trial {
        Array<T> x, residual;
        Array<Real<T>> size;  // of each row's terms
        Measures measures;
    };
    void measure(Trial& trial, const T* b) const
    {
        trial.measures = judge_.measure(trial.x.data(), b, trial.residual.data(), trial.size.data());
    }

    void settle_column(Column& column, Means means, T* x, const T* b)
    {
        Trial trial{Array<T>(x, x + n_), Array<T>(n_), Array<Real<T>>(n_), {}};
        measure(trial, b);
        const Measures at_hand = trial.measures, &now = trial.measures;
        column.grade = judge_.grade(at_hand);
        const bool pivots_anywhere = means == Means::pivoting_factor;
        if (pivots_anywhere) {  // it needs no start, and replaced pivots may have left a huge one
            std::ranges::fill(trial.x, T(0));
            measure(trial, b);
        }
        const bool has_settled = correct_while_it_pays(means, trial, b, column);
        // No other means finds a solution then. x stays as it was: those who iterate towards an eigenvector go on with
        // what rounding made of it.
        if (column.status == status::ok && pivots_anywhere && judge_.is_contradicted(*pivoting_, b, {at_hand, now}))
            column.status = status::singular;
        column.is_done = column.status != status::ok;
        if (column.is_done) return;

        // Where corrections have died out, x is final if they came from a factor of A. Those by the factor at hand
        // must also have brought it to rounding: with worse pivots, they may come to a halt far from the solution.
        const bool is_final =
            judge_.is_exact(now) ||
            (has_settled && (pivots_anywhere || (means == Means::factor_at_hand && judge_.fits(now))));
        const Grade grade = judge_.grade(now);
        if (grade > column.grade || (grade == column.grade && !is_final)) return;
        std::ranges::copy(trial.x, x);
        column.error = now.error;
        column.grade = grade;
        column.is_done = is_final && judge_.is_good_enough(now, pivoting_ && !pivoting_->is_regular());
    }

    // Until x is exact, or a correction isn't less than half of the one before. If that is next to nothing beside x,
    // then x has settled, and the correction still helps the small ones among the unknowns. Returns whether it has. Who
    // has asked for extended residuals gets an exact x corrected, too, until that changes no more than its last digit.
    bool correct_while_it_pays(Means means, Trial& trial, const T* b, Column& column)
    {
        constexpr double next_to_nothing = 1e-3;
        std::optional<Gmres<T>> gmres;
        if (means == Means::gmres) gmres.emplace(system_);
        const auto correct = [&](const T* r, T* c) {
            if (gmres) return gmres->correct(r, trial.size.data(), Real<T>(judge_.most_misfit()), c, column.steps);
            ++column.steps;
            if (means == Means::factor_at_hand) return system_.correct(1, r, c);
            pivoting_->solve(r, c);
            return status::ok;
        };
        Array<T> correction(n_);
        double before = INFINITY;
        const auto is_finished = [&] {
            return judge_.is_exact(trial.measures) && (!request_.extended || is_rounding(before, trial.x));
        };
        while (!is_finished()) {
            column.status = correct(trial.residual.data(), correction.data());
            if (column.status != status::ok) return false;
            const double change = largest_of(correction);
            const bool shrinks = change < before / 2, has_settled = change <= next_to_nothing * largest_of(trial.x);
            if (!shrinks && !has_settled) return false;
            for (i64 i = 0; i < n_; ++i) trial.x[i] -= correction[i];
            measure(trial, b);
            if (!shrinks) return true;
            before = change;
        }
        return true;
    }

    // Whether a change of x is no more than its last digit.
    static bool is_rounding(double change, std::span<const T> x)
    {
        return change <= std::numeric_limits<Real<T>>::epsilon() * largest_of(x);
    }

    static double largest_of(std::span<const T> values)
    {
        double largest = 0;
        for (const T value : values) largest = worse<double>(largest, std::abs(value));
        return largest;
    }

    MeasuredSystem<T>& system_;
    const i64 n_;
    const RefinementRequest request_;
    Judge<T> judge_;
    Array<T> residual_, correction_;
    Array<Real<T>> size_;  // |op(A)| |x|
    Array<Column> columns_;
    const PivotingFactor<T>* pivoting_ = nullptr;
};

// Refines and judges as the handle's iparm asks, and writes the steps and the backward error there.
template <class T, class I>
i32 refine_and_judge(Analysis<I>& handle, MeasuredSystem<T>& system, i64 columns, const T* b, T* x)
{
    auto& iparm = handle.iparm;
    const RefinementRequest request = RefinementRequest::of(iparm.data());
    const Refined refined = JudgedRefinement<T>(system, columns, request).run(x, b);
    iparm[VOK_PDS_STEPS_TAKEN] = I(refined.steps);
    if (iparm[VOK_PDS_BACKWARD_ERROR] < 0) iparm[VOK_PDS_BACKWARD_ERROR] = I(error_bits(refined.error));
    if (handle.message_level > 0) refined.print(request);
    return refined.status;
}

}  // namespace vok::solver
