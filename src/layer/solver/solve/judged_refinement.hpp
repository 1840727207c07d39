// The refinement of the solvers' entries. Each right-hand side is refined for as long as it gains, gets the best of its
// solutions, and is judged by that.
#pragma once

#include "layer/solver/solve/gmres.hpp"
#include "layer/solver/solve/refinement.hpp"

namespace vok::solver {

template <class T> class JudgedRefinement {
public:
    JudgedRefinement(MeasuredSystem<T>& system, i64 columns, const StopRule& rule)
        : system_(system),
          n_(system.n),
          rule_(rule),
          residual_(n_ * columns),
          bound_(residual_.size()),
          columns_(columns),
          limit_(std::max<double>(128 * epsilon, rule.tolerance)),
          goal_(system.replaced == 0 ? limit_ : std::max<double>(32 * epsilon, rule.tolerance))
    {
    }

    i64 vector_bytes() const
    {
        const i64 values = std::ssize(residual_) + std::ssize(correction_) + std::ssize(best_);
        return values * i64(sizeof(T)) + std::ssize(bound_) * i64(sizeof(Real<T>)) + krylov_bytes_;
    }

    // A correction that fails ends the refinement with its status. Else the status is `singular` if a solution isn't
    // good enough, unless no steps were asked for.
    Refined run(T* x, const T* b)
    {
        Refined result;
        refine_plainly(x, b, result);
        if (result.status == status::ok && rule_.most_steps > 0) mend_and_judge(x, b, result);
        for (const Column& column : columns_) result.error = worse(result.error, column.now.error);
        return result;
    }

private:
    struct Column {
        Fit now, previous, best{INFINITY, INFINITY};
        bool goes_on = true;
    };

    static constexpr Real<T> epsilon = std::numeric_limits<Real<T>>::epsilon();
    static constexpr bool is_single = sizeof(Real<T>) == 4;
    static constexpr Real<T> rounding_errors = 100 * epsilon;  // that a right solution may have
    // Where a solution underflows, its residual does so, too.
    static constexpr Real<T> underflow = std::numeric_limits<Real<T>>::min();

    void measure(const T* x, const T* b)
    {
        const i64 columns = std::ssize(columns_);
        system_.measure(columns, x, b, residual_.data(), bound_.data(), rule_.extended);
        const Array<Fit> fits = fit_columns(n_, columns, bound_.data(), b, residual_.data(), underflow);
        for (i64 c = 0; c < columns; ++c) {
            Column& column = columns_[c];
            column.previous = column.now;
            column.now = fits[c];
        }
    }

    // All columns together.
    void refine_plainly(T* x, const T* b, Refined& result)
    {
        for (measure(x, b); result.steps < rule_.most_steps; measure(x, b)) {
            if (!choose_columns(result.steps++)) break;
            // A first solution that is good enough needs neither of the two.
            best_.resize(residual_.size());
            correction_.resize(residual_.size());
            keep_better_solutions(x);
            result.status = system_.correct(std::ssize(columns_), residual_.data(), correction_.data());
            if (result.status != status::ok) break;
            for_chosen_columns([&](Column&, i64 first, i64 end) {
                for (i64 i = first; i < end; ++i) x[i] -= correction_[i];
            });
        }
        take_best_solutions(x);
    }

    // The others get no correction, and must not spoil that of their neighbours. False if there are none.
    bool choose_columns(i64 step)
    {
        bool any = false;
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            // GMRES undoes a few replaced pivots in fewer steps. In single precision it needs the best start there is.
            const bool is_slow = !is_single && system_.replaced > 0 && system_.replaced < Gmres<T>::most_steps &&
                                 step > 0 && column.now.error > column.previous.error / 8;
            if (!std::isfinite(column.now.residual) || is_slow || rule_.stops(step, column.now, column.previous, {}))
                column.goes_on = false;
            if (!column.goes_on) std::fill_n(residual_.begin() + c * n_, n_, T(0));
            any |= column.goes_on;
        }
        return any;
    }

    // body(column, first, end), with the places of its values.
    template <class Body> void for_chosen_columns(const Body& body)
    {
        for (i64 c = 0; c < std::ssize(columns_); ++c)
            if (columns_[c].goes_on) body(columns_[c], c * n_, (c + 1) * n_);
    }

    void keep_better_solutions(const T* x)
    {
        for_chosen_columns([&](Column& column, i64 first, i64 end) {
            if (!(column.now.error < column.best.error)) return;
            column.best = column.now;
            std::copy(x + first, x + end, best_.begin() + first);
        });
    }

    void take_best_solutions(T* x)
    {
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            if (std::isinf(column.best.error) || column.now.error <= column.best.error) continue;
            column.now = column.best;
            std::copy_n(best_.begin() + c * n_, n_, x + c * n_);
        }
    }

    // Column by column, since few need it. Nothing solves for a right-hand side that isn't finite.
    void mend_and_judge(T* x, const T* b, Refined& result)
    {
        i64 most_steps = 0;
        for (i64 c = 0; c < std::ssize(columns_); ++c, x += n_, b += n_) {
            const auto is_finite = [](T value) { return std::isfinite(std::abs(value)); };
            if (columns_[c].now.error <= goal_ || !std::all_of(b, b + n_, is_finite)) continue;
            double error = judge(c, x, b);
            // A matrix that defeated one of them defeats the others.
            if (result.status == status::ok && (system_.replaced > 0 || error > limit_))
                most_steps = std::max(most_steps, run_gmres(c, x, b, error));
            if (!(error <= limit_)) result.status = failure_ != status::ok ? failure_ : status::singular;
        }
        result.steps += most_steps;
    }

    // Returns the steps, and lowers the error.
    i64 run_gmres(i64 c, T* x, const T* b, double& error)
    try {
        constexpr int most_cycles = 10;
        failure_ = status::ok;
        if (!gmres_) gmres_.emplace(system_);
        open_.resize(n_);
        size_.resize(n_);
        trial_.resize(n_);
        Array<T> correction(x, x + n_);
        i64 steps = 0;
        bool reuses = gmres_->has_corrections();
        for (int cycle = 0; cycle < most_cycles && columns_[c].now.error > goal_; ++cycle) {
            measure_rows(c, b);
            const double rest = open_residual(c), previous = error;
            std::copy_n(x, n_, trial_.begin());
            if (reuses) {
                gmres_->reuse_corrections(open_.data(), size_.data(), epsilon, trial_.data());
            } else {
                steps += gmres_->run_cycle(open_.data(), size_.data(), epsilon, trial_.data());
                failure_ = gmres_->failure();
            }
            error = judge(c, trial_.data(), b);
            const double new_rest = open_residual(c);
            const bool gains = error < previous || (error <= limit_ && new_rest < rest);
            if (gains)
                std::copy_n(trial_.begin(), n_, x);
            else
                error = judge(c, x, b);
            if (!std::exchange(reuses, false) && !(gains && (error <= previous / 2 || new_rest <= rest / 2))) break;
        }
        if (steps > 0) {
            for (i64 i = 0; i < n_; ++i) correction[i] -= x[i];
            gmres_->keep_correction(std::move(correction));
        }
        krylov_bytes_ = gmres_->vector_bytes();
        return steps;
    } catch (const NoMemory&) {
        failure_ = status::no_memory;
        return 0;
    }

    // The size by which each row is measured.
    void measure_rows(i64 c, const T* b)
    {
        for (i64 i = 0; i < n_; ++i) {
            size_[i] = std::max(bound_[c * n_ + i] + std::abs(b[i]), rounding_errors * row_size_[i]);
            if (size_[i] < underflow) size_[i] = 1 / underflow;  // idle, so that nothing is to be gained there
        }
    }

    // What is left to do: the residual without the rounding errors of rows that are done. Returns its measured norm.
    double open_residual(i64 c)
    {
        double sum = 0;
        for (i64 i = 0; i < n_; ++i) {
            const T own = residual_[c * n_ + i];
            const double measured = double(std::abs(own)) / double(size_[i]);
            const bool is_done = !is_single && measured <= 8 * epsilon;
            open_[i] = is_done ? T(0) : own;
            if (!is_done) sum += measured * measured;
        }
        return std::sqrt(sum);
    }

    // Measures a solution of column c. Returns its largest error in a row, but for rows whose residual may be rounding
    // errors of the unknowns that the row's equations connect: where x is 0 but for those, its own size says nothing.
    double judge(i64 c, T* x, const T* b)
    {
        if (part_of_unknown_.empty()) find_parts();
        clear_idle_parts(x, b);
        T* const residual = &residual_[c * n_];
        Real<T>* const bound = &bound_[c * n_];
        system_.measure(1, x, b, residual, bound, is_single || rule_.extended);
        columns_[c].now = fit_columns(n_, 1, bound, b, residual, underflow)[0];
        if (columns_[c].now.error <= goal_) return columns_[c].now.error;
        find_row_sizes(x);
        // Without a scaling, units may hide what replaced pivots did.
        const bool forgives = system_.units || system_.replaced == 0;
        double error = 0;
        for (i64 i = 0; i < n_; ++i) {
            const Real<T> own = std::abs(residual[i]);
            const bool may_be_rounding = (forgives && own <= rounding_errors * row_size_[i]) || own <= underflow;
            if (!may_be_rounding || std::isinf(own)) error = worse<double>(error, own / (bound[i] + std::abs(b[i])));
        }
        return std::isnan(error) ? INFINITY : error;
    }

    // Where b is 0 in all equations of a part, its solution is 0. Pivots that were replaced may link it to others,
    // whose rounding errors then arrive there.
    void clear_idle_parts(T* x, const T* b) const
    {
        Array<char> is_driven(parts_, 0);
        for (i64 i = 0; i < n_; ++i)
            if (b[i] != T(0)) is_driven[part_of_row_[i]] = 1;
        if (std::ranges::find(is_driven, 0) == is_driven.end()) return;
        for (i64 j = 0; j < n_; ++j)
            if (!is_driven[part_of_unknown_[j]]) x[j] = 0;
    }

    // What |op(A)| |x| would be if all unknowns were as large as the largest that they have to do with, in the units of
    // the scaling.
    void find_row_sizes(const T* x)
    {
        const auto unit = [&](i64 j) { return system_.units ? system_.units[j] : Real<T>(1); };
        Array<Real<T>> largest(parts_, 0);
        for (i64 j = 0; j < n_; ++j)
            if (is_used_[j])
                largest[part_of_unknown_[j]] = worse(largest[part_of_unknown_[j]], std::abs(x[j]) / unit(j));
        even_.resize(n_);
        unused_.resize(n_);
        for (i64 j = 0; j < n_; ++j) even_[j] = is_used_[j] ? largest[part_of_unknown_[j]] * unit(j) : 0;
        row_size_.resize(n_);
        system_.measure(1, even_.data(), even_.data(), unused_.data(), row_size_.data(), false);
    }

    // An unknown that is in no equation may have any size.
    void find_parts()
    {
        Parts parts(n_);
        system_.join(parts);
        is_used_.resize(n_);
        for (i64 j = 0; j < n_; ++j) is_used_[j] = parts.is_joined(j);
        for (i64 j = 0; j < n_; ++j) parts.join(system_.row_of_pivot(j), j);
        Array<i64> number(2 * n_, -1);
        part_of_unknown_.resize(n_);
        part_of_row_.resize(n_);
        for (i64 j = 0; j < n_; ++j) {
            i64& known = number[parts.of_unknown(j)];
            if (known < 0) known = parts_++;
            part_of_unknown_[j] = part_of_row_[system_.row_of_pivot(j)] = known;
        }
    }

    MeasuredSystem<T>& system_;
    const i64 n_;
    const StopRule rule_;
    Array<T> residual_, correction_, best_;
    Array<Real<T>> bound_;  // |op(A)| |x|
    Array<Column> columns_;
    const double limit_, goal_;  // the error of a good solution, and the one that is tried for

    // Once they were needed.
    i64 parts_ = 0;
    Array<i64> part_of_unknown_, part_of_row_;
    Array<char> is_used_;
    Array<Real<T>> row_size_, size_;
    Array<T> open_, trial_, even_, unused_;
    std::optional<Gmres<T>> gmres_;
    i64 krylov_bytes_ = 0;
    i32 failure_ = status::ok;  // what kept GMRES from its work, so that a poor solution says nothing about the matrix
};

// Refines and judges as the handle's iparm asks, and writes the steps and the backward error there.
template <class T, class I>
i32 refine_and_judge(Handle<I>& handle, MeasuredSystem<T>& system, i64 columns, const T* b, T* x)
{
    auto& iparm = handle.iparm;
    const StopRule rule = StopRule::of(iparm.data(), StopRule::Against::previous_step);
    JudgedRefinement<T> refinement(system, columns, rule);
    const Refined refined = refinement.run(x, b);
    handle.memory.peak = std::max(handle.memory.peak, handle.memory.current + refinement.vector_bytes());
    iparm[VOK_PDS_STEPS_TAKEN] = I(refined.steps);
    if (iparm[VOK_PDS_BACKWARD_ERROR] < 0) iparm[VOK_PDS_BACKWARD_ERROR] = I(error_bits(refined.error));
    if (handle.message_level > 0) refined.print(rule);
    return refined.status;
}

}  // namespace vok::solver
