// The refinement of the solvers' entries. All right-hand sides are refined together, each for as long as a step gains
// much. One whose solution isn't good then goes on by GMRES, for as long as that lowers its residual. If a solution
// still isn't good, the call ends in `singular`, with the best that was found.
#pragma once

#include "layer/parallel/runner.hpp"
#include "layer/solver/refinement/hard_column.hpp"
#include "layer/solver/refinement/refinement.hpp"

namespace vok::solver {

template <class T> class JudgedRefinement {
public:
    // A second try, with another factor, knows the system's parts from the first.
    JudgedRefinement(MeasuredSystem<T>& system, i64 columns, const StopRule& rule,
                     const SystemParts<T>* parts = nullptr)
        : system_(system),
          n_(system.n),
          rule_(rule),
          parts_of_first_try_(parts),
          residual_(n_ * columns),
          bound_(residual_.size()),
          columns_(columns),
          limits_{std::max<double>(8 * std::numeric_limits<Real<T>>::epsilon(), rule.tolerance),
                  std::max<double>(128 * std::numeric_limits<Real<T>>::epsilon(), rule.tolerance)}
    {
    }

    i64 vector_bytes() const
    {
        const i64 values = std::ssize(residual_) + std::ssize(correction_) + std::ssize(best_);
        return values * i64(sizeof(T)) + std::ssize(bound_) * i64(sizeof(Real<T>)) + hard_bytes_;
    }

    // A correction that fails ends the refinement with its status. Else the status is `singular` if a solution isn't
    // good enough, unless no steps were asked for.
    Refined run(T* x, const T* b)
    {
        Refined result;
        refine_plainly(x, b, result);
        if (result.status == status::ok && rule_.most_steps > 0) finish_hard_columns(x, b, result);
        for (const Column& column : columns_) result.error = worse(result.error, column.now.error);
        return result;
    }

private:
    struct Column {
        Fit now, previous, best{INFINITY, INFINITY};
        bool goes_on = true;
        bool is_sure = true;
        Array<char> refuted_parts;  // 1 where the last factor asked tells that b contradicts the equations
        i32 status = status::ok;
    };

    void measure(const T* x, const T* b)
    {
        const i64 columns = std::ssize(columns_);
        system_.measure(columns, x, b, residual_.data(), bound_.data(), rule_.extended);
        // Where a solution underflows, its residual does so, too.
        const Array<Fit> fits =
            fit_columns(n_, columns, bound_.data(), b, residual_.data(), std::numeric_limits<Real<T>>::min());
        for (i64 c = 0; c < columns; ++c) {
            Column& column = columns_[c];
            column.previous = column.now;
            column.now = fits[c];
        }
    }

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
        constexpr double least_gain = 8;  // GMRES gets further with as many solves
        bool any = false;
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            const bool is_slow =
                step > 0 && column.now.error > limits_.good && column.now.error > column.previous.error / least_gain;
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

    // Nothing solves for a right-hand side that isn't finite.
    bool is_hard(i64 c, const T* b) const
    {
        const auto is_finite = [](T value) { return std::isfinite(std::abs(value)); };
        return (is_doubtful(c, b) || !(columns_[c].now.error <= limits_.sure)) &&
               std::all_of(b + c * n_, b + (c + 1) * n_, is_finite);
    }

    bool is_doubtful(i64 c, const T* b) const
    {
        // Beside a huge x, any residual looks small. The x of a long chain is large, too, and still mostly right where
        // b is not quite one rounding error.
        const auto is_huge = [](double size, double right_side) {
            constexpr double share_of_a_rounding_error = 1.0 / 8;
            return right_side < share_of_a_rounding_error * std::numeric_limits<Real<T>>::epsilon() * size;
        };
        const auto leaves_much = [](double residual, double right_side) {
            return !(residual <= HardColumn<T>::half_of_digits * right_side);
        };
        if (!parts_of_first_try_) {
            const Fit& fit = columns_[c].now;
            return is_huge(fit.size, fit.right_side) ||
                   (!system_.is_faithful && leaves_much(fit.residual, fit.right_side));
        }
        // In one part, b may be far smaller than in the others.
        const Array<Real<T>> largest = parts_of_first_try_->largest_beside(b + c * n_);
        for (i64 i = 0; i < n_; ++i) {
            const i64 at = c * n_ + i;
            if (largest[i] > 0 && (is_huge(bound_[at], largest[i]) || leaves_much(std::abs(residual_[at]), largest[i])))
                return true;
        }
        return false;
    }

    void finish_hard_columns(T* x, const T* b, Refined& result)
    {
        // Each part counts now, and the steps have cleared residuals. Plain sums of a huge x may lose all that it
        // leaves. In single precision they rather raise a doubt too many, which brings a factor in double.
        constexpr bool is_double = sizeof(Real<T>) == sizeof(double);
        if (parts_of_first_try_)
            system_.measure(std::ssize(columns_), x, b, residual_.data(), bound_.data(), is_double || rule_.extended);
        Array<i64> hard;
        for (i64 c = 0; c < std::ssize(columns_); ++c)
            if (is_hard(c, b)) hard.push_back(c);
        if (hard.empty()) return;
        if (parts_of_first_try_) {
            finish(hard, *parts_of_first_try_, x, b, result);
        } else {
            const SystemParts<T> parts(system_);
            finish_by_all_means(hard, parts, x, b, result);
        }
        // That a system has no solution is only known if nothing failed.
        for (const Column& column : columns_)
            if (has_solution(result.status) && column.status != status::ok) result.status = column.status;
    }

    void finish_by_all_means(std::span<const i64> hard, const SystemParts<T>& parts, T* x, const T* b, Refined& result)
    {
        const auto try_faithful_factor = [&] {
            return try_again(parts, b, result, [&](auto visit) { return system_.with_faithful_factor(visit); });
        };
        finish(hard.first(1), parts, x, b, result);
        Array<i64> others(hard.begin() + 1, hard.end());
        std::optional<Trial> trial;
        // GMRES takes many solves for each of them. Where it leaves doubt about the first, another factor had better
        // try them before.
        if (!columns_[hard[0]].is_sure) {
            for (const i64 c : others) {
                columns_[c].is_sure = false;
                columns_[c].status = status::singular;
            }
            trial = try_faithful_factor();
            take(*trial, true, x);
            std::erase_if(others, [&](i64 c) { return columns_[c].is_sure; });
        }
        finish(others, parts, x, b, result);

        // Most often, the first of the two is enough, and takes less time.
        take(trial ? *trial : try_faithful_factor(), false, x);
        const bool is_refused = std::ranges::any_of(columns_, [](const Column& c) { return c.status != status::ok; });
        take(try_again(parts, b, result, [&](auto visit) { return system_.with_pivoting_factor(is_refused, visit); }),
             false, x);
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            if (!column.refuted_parts.empty() && column.status == status::ok &&
                is_refuted(parts, column.refuted_parts, x + c * n_, b + c * n_))
                column.status = status::singular;
        }
    }

    // Whether x, of another factor, leaves much in the refuted parts.
    bool is_refuted(const SystemParts<T>& parts, const Array<char>& refuted_parts, const T* x, const T* b)
    {
        Array<T> residual(n_);
        Array<Real<T>> size(n_);
        system_.measure(1, x, b, residual.data(), size.data(), true);
        const Array<Real<T>> largest = parts.largest_beside(b);
        for (i64 i = 0; i < n_; ++i)
            if (refuted_parts[parts.of_row(i)] && std::abs(residual[i]) > HardColumn<T>::most_left * largest[i])
                return true;
        return false;
    }

    void finish(std::span<const i64> hard, const SystemParts<T>& parts, T* x, const T* b, Refined& result)
    {
        using Hard = HardColumn<T>;
        const i64 count = std::ssize(hard), runners = system_.shares_columns ? runners_for(count) : 1;
        std::vector<std::optional<Hard>> workspace(runners);
        std::vector<typename Hard::Outcome> outcomes(count);
        run_parallel(count, runners, [&](i64 k, i64 runner) {
            if (!workspace[runner]) workspace[runner].emplace(system_, parts, limits_, rule_.extended);
            outcomes[k] = workspace[runner]->finish(x + hard[k] * n_, b + hard[k] * n_, !parts_of_first_try_);
        });
        i64 bytes = 0, most_steps = 0;
        for (const auto& used : workspace) bytes += used ? used->vector_bytes() : 0;
        hard_bytes_ = std::max(hard_bytes_, bytes);

        for (i64 k = 0; k < count; ++k) {
            Column& column = columns_[hard[k]];
            column.now.error = outcomes[k].error;
            column.status = outcomes[k].status;
            column.is_sure = outcomes[k].is_sure;
            column.refuted_parts = std::move(outcomes[k].refuted_parts);
            most_steps = std::max(most_steps, outcomes[k].steps);
        }
        result.steps += most_steps;
    }

    bool is_in_doubt(i64 c) const { return !columns_[c].is_sure && has_solution(columns_[c].status); }

    // What another factor finds for the columns in doubt.
    struct Trial {
        Array<i64> chosen;
        Array<T> x;
        Array<Column> columns;
        i32 status = status::ok;
    };

    Trial try_again(const SystemParts<T>& parts, const T* b, Refined& result,
                    FunctionRef<i32(typename MeasuredSystem<T>::Visit)> with_other_factor)
    {
        Trial trial;
        for (i64 c = 0; c < std::ssize(columns_); ++c)
            if (is_in_doubt(c)) trial.chosen.push_back(c);
        if (trial.chosen.empty()) return trial;
        trial.status = status_of([&] {
            const i64 count = std::ssize(trial.chosen);
            Array<T> own_b(count * n_);
            trial.x.resize(own_b.size());
            for (i64 k = 0; k < count; ++k) std::copy_n(b + trial.chosen[k] * n_, n_, own_b.begin() + k * n_);
            return with_other_factor([&](MeasuredSystem<T>& system) {
                if (const i32 failure = system.correct(count, own_b.data(), trial.x.data()); failure != status::ok)
                    return failure;
                JudgedRefinement refinement(system, count, rule_, &parts);
                const Refined refined = refinement.run(trial.x.data(), own_b.data());
                result.steps += refined.steps;
                hard_bytes_ += refinement.vector_bytes();
                if (!has_solution(refined.status)) return refined.status;
                trial.columns = std::move(refinement.columns_);
                return status::ok;
            });
        });
        return trial;
    }

    // Takes what is better than before. If something kept the other factor from its work, nobody knows whether the
    // solutions in doubt are good.
    void take(const Trial& trial, bool only_sure, T* x)
    {
        for (i64 k = 0; k < std::ssize(trial.chosen); ++k) {
            const i64 c = trial.chosen[k];
            Column& first = columns_[c];
            if (!is_in_doubt(c)) continue;
            if (trial.columns.empty()) {
                if (!only_sure && !has_solution(trial.status)) first.status = trial.status;
                continue;
            }
            const Column& second = trial.columns[k];
            first.refuted_parts = second.refuted_parts;
            if (second.status != status::ok || (only_sure && !second.is_sure)) continue;
            if (first.status == status::ok && first.now.error < second.now.error) {
                first.is_sure = second.is_sure;
                continue;
            }
            first = second;
            std::copy_n(trial.x.begin() + k * n_, n_, x + c * n_);
        }
    }

    MeasuredSystem<T>& system_;
    const i64 n_;
    const StopRule rule_;
    const SystemParts<T>* const parts_of_first_try_;  // null if this is the first
    Array<T> residual_, correction_, best_;
    Array<Real<T>> bound_;  // |op(A)| |x|
    Array<Column> columns_;
    const ErrorLimits limits_;
    i64 hard_bytes_ = 0;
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
