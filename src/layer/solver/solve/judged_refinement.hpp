// The refinement of the solver's entry. Each right-hand side is refined for as long as it gains, gets the best of its
// solutions, and is judged by that.
#pragma once

#include "layer/solver/solve/refinement.hpp"

namespace vok::solver {

template <class T, class I> class JudgedRefinement {
public:
    // `scaling` is that of the columns of op(A), or null.
    JudgedRefinement(const SystemMatrix<T, I>& a, const Real<T>* scaling, i64 columns, const StopRule& rule)
        : a_(a),
          scaling_(scaling),
          rule_(rule),
          backward_error_(a, columns),
          residual_(a.order() * columns),
          correction_(residual_.size()),
          best_(residual_.size()),
          sums_(rule.extended ? a.order() : 0),
          columns_(columns)
    {
    }

    i64 vector_bytes() const { return i64((residual_.size() + correction_.size() + best_.size()) * sizeof(T)); }

    // solve(r, c) makes the corrections and returns its status; one that fails ends the refinement. The status is
    // `singular` if a solution isn't good enough, unless no steps were asked for.
    Refined run(T* x, const T* b, FunctionRef<i32(T* r, T* c)> solve)
    {
        Refined result;
        for (measure(x, b); result.steps < rule_.most_steps; measure(x, b)) {
            if (!choose_columns(result.steps++)) break;
            keep_better_solutions(x);
            result.status = solve(residual_.data(), correction_.data());
            if (result.status != status::ok) break;
            for_chosen_columns([&](Column&, i64 first, i64 end) {
                for (i64 i = first; i < end; ++i) x[i] -= correction_[i];
            });
        }
        take_best_solutions(x);
        for (const Column& column : columns_) {
            result.error = worse(result.error, column.now.plain_error);
            const bool is_good = column.now.error <= limit() || rule_.most_steps == 0;
            if (!is_good && result.status == status::ok) result.status = status::singular;
        }
        return result;
    }

private:
    struct Quality : Fit {  // its error is the one that decides
        double plain_error = 0;
    };
    struct Column {
        Quality now, previous, best{{INFINITY, INFINITY}, INFINITY};
        bool goes_on = true;
    };

    // Up to this error a solution is good.
    double limit() const { return std::max<double>(sizeof(Real<T>) == 4 ? 3e-3 : 1e-7, rule_.tolerance); }

    void measure(const T* x, const T* b)
    {
        a_.residual(std::ssize(columns_), x, b, residual_.data(), sums_.empty() ? nullptr : sums_.data());
        Array<Fit> fits(columns_.size());
        backward_error_.fit_columns(x, b, residual_.data(), fits.data());
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            column.previous = column.now;
            column.now = {fits[c], fits[c].error};
            if (!(fits[c].error <= limit())) column.now.error = lenient_error(c, b);
        }
    }

    // Nothing solves for a right-hand side that isn't finite.
    double lenient_error(i64 column, const T* b)
    {
        const std::span<const T> own(b + column * a_.order(), a_.order());
        if (!std::ranges::all_of(own, [](T value) { return std::isfinite(std::abs(value)); })) return 0;
        const double error = backward_error_.lenient_error(column, b, residual_.data(), scaling_);
        return std::isnan(error) ? INFINITY : error;
    }

    // The others get no correction, and must not spoil that of their neighbours. False if there are none.
    bool choose_columns(i64 step)
    {
        bool any = false;
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            if (!std::isfinite(column.now.residual) || rule_.stops(step, column.now, column.previous, {}))
                column.goes_on = false;
            if (!column.goes_on) std::fill_n(residual_.begin() + c * a_.order(), a_.order(), T(0));
            any |= column.goes_on;
        }
        return any;
    }

    // body(column, first, end), with the places of its values.
    template <class Body> void for_chosen_columns(const Body& body)
    {
        const i64 n = a_.order();
        for (i64 c = 0; c < std::ssize(columns_); ++c)
            if (columns_[c].goes_on) body(columns_[c], c * n, c * n + n);
    }

    void keep_better_solutions(const T* x)
    {
        for_chosen_columns([&](Column& column, i64 first, i64 end) {
            if (column.now.error >= column.best.error) return;
            column.best = column.now;
            std::copy(x + first, x + end, best_.begin() + first);
        });
    }

    void take_best_solutions(T* x)
    {
        for (i64 c = 0, n = a_.order(); c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            if (column.now.error <= column.best.error) continue;
            column.now = column.best;
            std::copy_n(best_.begin() + c * n, n, x + c * n);
        }
    }

    const SystemMatrix<T, I> a_;
    const Real<T>* const scaling_;
    const StopRule rule_;
    BackwardError<T, I> backward_error_;
    Array<T> residual_, correction_, best_;
    Array<Wide<T>> sums_;
    Array<Column> columns_;
};

}  // namespace vok::solver
