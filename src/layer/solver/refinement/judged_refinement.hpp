// How the solvers' entries end a solve. All right-hand sides are refined plainly; a solution that fits to rounding and
// leaves little of b is done. The others are in doubt, and corrected with exact residuals: by a factor with pivots from
// anywhere if that is cheap, by the one at hand if it replaced no pivot, then by GMRES with it, and by the dear factor
// for those that aren't good yet.
//
// What is left of b makes a solution good, fair or bad, and none replaces a better one. It counts once it fits, or once
// the corrections by a factor with pivots from anywhere have shrunk to a thousandth of it. Bad ones end in `singular`,
// unless x is so large that its own rounding errors leave that much; and so does a b that contradicts the equations of
// a singular matrix, as that factor tells.
#pragma once

#include "layer/parallel/runner.hpp"
#include "layer/solver/refinement/gmres.hpp"
#include "layer/solver/refinement/stop_rule.hpp"

namespace vok::solver {

template <class T> class JudgedRefinement {
    static constexpr Real<T> epsilon = std::numeric_limits<Real<T>>::epsilon();
    static constexpr Real<T> underflow = std::numeric_limits<Real<T>>::min();
    static constexpr double settled = 1e-3;  // the last correction, as a share of x
    // Of b beside |op(A)| |x|, whose own rounding errors come near one epsilon: below that, they may have made x.
    static constexpr double least_given = 10 * epsilon;

public:
    JudgedRefinement(MeasuredSystem<T>& system, i64 columns, const StopRule& rule)
        : system_(system),
          n_(system.n),
          rule_(rule),
          most_error_(std::max<double>(8 * epsilon, rule.tolerance)),
          good_(std::max<double>(std::sqrt(epsilon), rule.tolerance)),
          fair_(std::max(good_, 1e-4)),
          residual_(n_ * columns),
          size_(residual_.size()),
          columns_(columns)
    {
    }

    // A correction that fails ends the refinement with its status. Else the status is `singular` if a solution isn't
    // good enough, unless no steps were asked for.
    Refined run(T* x, const T* b)
    {
        Refined result;
        refine_plainly(x, b, result);
        if (result.status == status::ok && rule_.most_steps > 0) settle_doubts(x, b, result);
        for (const Column& column : columns_) result.error = worse(result.error, column.error);
        return result;
    }

private:
    struct Column {
        double error = 0;      // the largest |r| / (|op(A)| |x| + |b|) of its rows
        bool is_done = false;  // or has failed
        bool goes_on = true;
        double left = 0;  // see Trial; known for columns in doubt
        i64 steps = 0;    // that it took to settle the doubt
        i32 status = status::ok;
    };

    void refine_plainly(T* x, const T* b, Refined& result)
    {
        constexpr double least_gain = 8;  // what settles doubts gets further with as many solves
        const auto take = [&](Column& column, const Fit& fit) {
            column.error = fit.error;
            column.is_done = fit.error <= most_error_ && fit.residual <= fair_ * fit.right_side;
        };
        const Array<Fit> first = measure(x, b);
        for (i64 c = 0; c < std::ssize(columns_); ++c) take(columns_[c], first[c]);
        while (result.steps < rule_.most_steps) {
            ++result.steps;
            if (!choose_columns()) return;
            correction_.resize(residual_.size());
            result.status = system_.correct(std::ssize(columns_), residual_.data(), correction_.data());
            if (result.status != status::ok) return;
            for (i64 i = 0; i < std::ssize(correction_); ++i) correction_[i] = x[i] - correction_[i];
            const Array<Fit> fits = measure(correction_.data(), b);
            for (i64 c = 0; c < std::ssize(columns_); ++c) {
                Column& column = columns_[c];
                if (!column.goes_on) continue;
                column.goes_on = fits[c].error <= column.error / least_gain;
                if (!(fits[c].error < column.error)) continue;
                take(column, fits[c]);
                std::copy_n(correction_.begin() + c * n_, n_, x + c * n_);
            }
        }
    }

    Array<Fit> measure(const T* x, const T* b)
    {
        const i64 columns = std::ssize(columns_);
        system_.measure(columns, x, b, residual_.data(), size_.data(), rule_.extended);
        return fit_columns(n_, columns, size_.data(), b, residual_.data(), underflow);
    }

    // The others get no correction, and must not spoil that of their neighbours. False if there are none.
    bool choose_columns()
    {
        bool any = false;
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            const bool is_exact = column.is_done && column.error <= rule_.tolerance;
            column.goes_on = column.goes_on && std::isfinite(column.error) && !is_exact;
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
        measure_rows();

        const auto drop_up_to = [&](double left) {
            std::erase_if(doubtful, [&](i64 c) { return columns_[c].left <= left; });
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
        drop_up_to(good_);
        if (!doubtful.empty() && !pivoting_ && (pivoting_ = system_.pivoting_factor(true)))
            settle(Means::pivoting_factor);

        i64 most_steps = 0;
        for (const Column& column : columns_) {
            most_steps = std::max(most_steps, column.steps);
            if (column.status != status::ok) result.status = column.status;
        }
        result.steps += most_steps;
        drop_up_to(fair_);
        if (result.status == status::ok && !doubtful.empty()) result.status = status::singular;
    }

    // The unit of a row is the sum of its moduli.
    void measure_rows()
    {
        const Array<T> ones(n_, T(1)), zeros(n_, T(0));
        Array<T> unused(n_);
        unit_.resize(n_);
        system_.measure(1, ones.data(), zeros.data(), unused.data(), unit_.data(), false);
        for (Real<T>& unit : unit_) unit = std::max(unit, underflow);
    }

    enum class Means { pivoting_factor, factor_at_hand, gmres };

    // A solution in doubt.
    struct Trial {
        Array<T> x, residual;
        Array<Real<T>> size;     // |op(A)| |x| + |b|, but no less than noise
        double error = 0;        // see Column
        double misfit = 0;       // the largest |r| / size
        double share_given = 0;  // the largest |b| / (|op(A)| |x| + |b|)
        double as_it_comes = 0;  // the largest |r| / the largest |b|
        double left = 0;         // of b: the worst share, by each measure
    };
    bool fits(const Trial& trial) const { return trial.left <= good_ && trial.misfit <= most_error_; }

    void judge(Trial& trial, const T* b) const
    {
        auto& [x, r, size, error, misfit, share_given, as_it_comes, left] = trial;
        system_.measure(1, x.data(), b, r.data(), size.data(), true);
        error = misfit = share_given = 0;
        double largest = 0;
        // What is left of b, and b, in units of the rows and as they come.
        double left_in_units = 0, given_in_units = 0, most_left = 0, most_given = 0;
        for (i64 i = 0; i < n_; ++i) {
            const double unit = unit_[i], given = std::abs(b[i]);
            // Where a solution underflows, that may be what it leaves.
            if (std::abs(r[i]) <= underflow * std::max(unit, 1.)) r[i] = 0;
            const double rest = std::abs(r[i]);
            size[i] += Real<T>(given);
            if (size[i] > 0) {
                error = worse(error, rest / size[i]);
                share_given = std::max(share_given, given / size[i]);
            }
            largest = std::max(largest, size[i] / unit);
            left_in_units = worse(left_in_units, rest / unit);
            given_in_units = std::max(given_in_units, given / unit);
            most_left = worse(most_left, rest);
            most_given = std::max(most_given, given);
        }
        // Where x is 0 but for noise, so is the residual: far below the size of other rows, it counts as none.
        const double noise = std::sqrt(epsilon) * largest;
        for (i64 i = 0; i < n_; ++i) {
            size[i] = std::max({size[i], Real<T>(noise * unit_[i]), underflow});
            misfit = worse<double>(misfit, std::abs(r[i]) / size[i]);
        }
        // In units of the rows alone, a stiff row would hide a whole current; as it comes, forces hide a gap in metres.
        // As it comes, a hundredth is nothing: beside huge entries, rounding alone may leave that much of a small b.
        left = worse(misfit, left_in_units / given_in_units);
        as_it_comes = most_left / most_given;
        if (!(as_it_comes <= 0.01)) left = worse(left, as_it_comes);
    }

    enum class Grade { good, fair, bad };
    Grade grade_of(double left) const { return left <= good_ ? Grade::good : left <= fair_ ? Grade::fair : Grade::bad; }

    void settle_column(Column& column, Means means, T* x, const T* b)
    {
        Trial trial{Array<T>(x, x + n_), Array<T>(n_), Array<Real<T>>(n_)};
        judge(trial, b);
        column.left = trial.left;
        const bool pivots_anywhere = means == Means::pivoting_factor;
        if (pivots_anywhere) {
            std::ranges::fill(trial.x, T(0));
            judge(trial, b);
        }
        std::optional<Gmres<T>> gmres;
        if (means == Means::gmres) gmres.emplace(system_);
        const auto correct = [&](const T* r, T* c) {
            if (gmres) return gmres->correct(r, trial.size.data(), Real<T>(most_error_), c, column.steps);
            ++column.steps;
            if (means == Means::factor_at_hand) return system_.correct(1, r, c);
            pivoting_->solve(r, c);
            return status::ok;
        };

        const double change = correct_while_it_shrinks(trial, b, correct, column.status);
        // Where the matrix is singular and b contradicts it, no other means finds a solution. But a closed part may be
        // at rest, with a b of nothing but rounding errors. x stays as it was: those who iterate towards an eigenvector
        // go on with what rounding made of it.
        const bool is_singular = pivots_anywhere && !pivoting_->is_regular();
        if (is_singular && trial.as_it_comes > good_ && pivoting_->contradiction(b) > fair_)
            column.status = status::singular;
        column.is_done = column.status != status::ok;
        if (column.is_done) return;
        const bool has_settled = pivots_anywhere && change <= settled * largest_of(trial.x);
        const bool counts = fits(trial) || has_settled;
        const Grade grade = grade_of(trial.left), old = grade_of(column.left);
        if (grade > old || (grade == old && !counts)) return;
        std::ranges::copy(trial.x, x);
        column.error = trial.error;
        column.left = trial.left;
        // A huge x leaves much of b by its own rounding errors. That is no fault, unless those of A may have made x.
        // The factor of a singular matrix ignores what in b contradicts the equations: there, nothing else may be left.
        const double most_rounding = is_singular ? epsilon : std::sqrt(epsilon);
        const bool leaves_rounding = trial.misfit <= most_rounding && trial.share_given > least_given;
        column.is_done = counts && (grade == Grade::good || leaves_rounding);
    }

    // Returns the size of the last correction.
    double correct_while_it_shrinks(Trial& trial, const T* b, FunctionRef<i32(const T* r, T* c)> correct, i32& failure)
    {
        constexpr double least_shrinking = 0.6;
        Array<T> correction(n_);
        double change = INFINITY;
        while (!fits(trial)) {
            failure = correct(trial.residual.data(), correction.data());
            if (failure != status::ok) return INFINITY;
            const double before = std::exchange(change, largest_of(correction));
            if (!(change < least_shrinking * before)) break;
            for (i64 i = 0; i < n_; ++i) trial.x[i] -= correction[i];
            judge(trial, b);
        }
        return change;
    }

    static double largest_of(const Array<T>& values)
    {
        double largest = 0;
        for (const T value : values) largest = worse<double>(largest, std::abs(value));
        return largest;
    }

    MeasuredSystem<T>& system_;
    const i64 n_;
    const StopRule rule_;
    const double most_error_;  // of a solution that fits
    // What a solution may leave of b. Hardly any leave more than is good. But a flow that comes to rest in a closed box
    // has a b of hardly more than rounding errors, which needn't sum up to 0.
    const double good_, fair_;
    Array<T> residual_, correction_;
    Array<Real<T>> size_;  // |op(A)| |x|
    Array<Real<T>> unit_;  // of each row
    Array<Column> columns_;
    const PivotingFactor<T>* pivoting_ = nullptr;  // that takes pivots from anywhere
};

// Refines and judges as the handle's iparm asks, and writes the steps and the backward error there.
template <class T, class I>
i32 refine_and_judge(Analysis<I>& handle, MeasuredSystem<T>& system, i64 columns, const T* b, T* x)
{
    auto& iparm = handle.iparm;
    const StopRule rule = StopRule::of(iparm.data());
    const Refined refined = JudgedRefinement<T>(system, columns, rule).run(x, b);
    iparm[VOK_PDS_STEPS_TAKEN] = I(refined.steps);
    if (iparm[VOK_PDS_BACKWARD_ERROR] < 0) iparm[VOK_PDS_BACKWARD_ERROR] = I(error_bits(refined.error));
    if (handle.message_level > 0) refined.print(rule);
    return refined.status;
}

}  // namespace vok::solver
