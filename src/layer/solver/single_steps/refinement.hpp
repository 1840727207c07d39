// Iterative refinement: r = op(A) x - b, op(A) c = r, x -= c, for all right-hand sides together. Only exported steps
// use it; the entry refines and judges by refinement/judged_refinement.hpp.
#pragma once

#include <optional>

#include "common/function_ref.hpp"
#include "layer/solver/refinement/request.hpp"
#include "layer/solver/refinement/residual.hpp"

namespace vok::solver {

// Which earlier step each one is compared with. It has to gain a tenth on one of the two measures. A tie ends the
// refinement or goes on, as the callers of each exported step count on.
enum class Against { previous_step, first_step };

inline bool has_done_enough(const RefinementRequest& request, Against against, i64 step, const Fit& now,
                            const Fit& earlier)
{
    constexpr double gain = 0.9;
    const auto reaches = [&](double value, double limit) {
        return value > limit || (value == limit && against == Against::previous_step);
    };
    return std::isnan(now.error) || reaches(request.tolerance, now.error) ||
           (step > 0 && reaches(now.error, gain * earlier.error) && reaches(now.residual, gain * earlier.residual));
}

template <class T, class I> class Refinement {
public:
    Refinement(const SystemMatrix<T, I>& a, i64 columns, const RefinementRequest& request, Against against)
        : a_(a),
          columns_(columns),
          request_(request),
          against_(against),
          residual_(a.order() * columns),
          correction_(a.order() * columns),
          sums_(request.extended ? a.order() : 0),
          backward_error_(a, columns)
    {
    }

    Fit fit(const T* x, const T* b)
    {
        const double largest = a_.residual(columns_, x, b, residual_.data(), sums_.empty() ? nullptr : sums_.data());
        return {largest, backward_error_(x, b, residual_.data())};
    }

    // solve(r, c) makes a correction and returns its status; one that fails ends the refinement and is not applied.
    // A process that doesn't hold the solution only takes part in the solves.
    Refined run(T* x, const T* b, FunctionRef<i32(T* r, T* c)> solve, bool holds_solution = true)
    {
        Refined result;
        Fit earlier;
        while (result.steps < request_.most_steps) {
            const i64 step = result.steps++;
            Fit now = fit(x, b);
            result.error = now.error;
            if (std::isnan(now.error)) now = give_up_spoilt_columns(x, b);
            result.corrected_since = false;
            if (has_done_enough(request_, against_, step, now, earlier)) break;
            result.status = solve(residual_.data(), correction_.data());
            if (result.status != status::ok) break;
            for (size_t i = 0; holds_solution && i < correction_.size(); ++i) x[i] -= correction_[i];
            result.corrected_since = true;
            if (step == 0 || against_ == Against::previous_step) earlier = now;
        }
        return result;
    }

private:
    // A column whose residual isn't finite gets no correction, and mustn't keep the others from theirs. Returns how
    // well those fit: NaN if there are none.
    Fit give_up_spoilt_columns(const T* x, const T* b)
    {
        const i64 n = a_.order();
        std::optional<double> largest;
        for (T* r = residual_.data(); r < residual_.data() + n * columns_; r += n) {
            double own = 0;
            for (const T value : std::span(r, n)) own = worse<double>(own, std::abs(value));
            if (std::isfinite(own))
                largest = std::max(largest.value_or(0), own);
            else
                std::fill_n(r, n, T(0));
        }
        return largest ? Fit{*largest, backward_error_(x, b, residual_.data())} : Fit{NAN, NAN};
    }

    SystemMatrix<T, I> a_;
    i64 columns_;
    RefinementRequest request_;
    Against against_;
    Array<T> residual_, correction_;
    Array<Wide<T>> sums_;
    BackwardError<T, I> backward_error_;
};

}  // namespace vok::solver
