// The refinement of the solver's entry. Each right-hand side is refined for as long as it gains, gets the best of its
// solutions, and is judged by that.
#pragma once

#include <numeric>

#include "layer/solver/solve/refinement.hpp"

namespace vok::solver {

template <class T, class I> class JudgedRefinement {
public:
    // `scaling` is that of the columns of op(A), or null.
    JudgedRefinement(const SystemMatrix<T, I>& a, const Real<T>* scaling, i64 columns, const StopRule& rule)
        : a_(a), rule_(rule), fits_(a, scaling, rule.extended), columns_(columns)
    {
    }

    // solve(r, c, columns) makes so many corrections and returns its status; one that fails ends the refinement. The
    // status is `singular` if a solution isn't good enough, unless no steps were asked for.
    Refined run(T* x, const T* b, FunctionRef<i32(T* r, T* c, i64 columns)> solve)
    {
        Refined result;
        for (measure(x, b); result.steps < rule_.most_steps; measure(x, b)) {
            const Array<i64> chosen = choose_columns(result.steps++);
            if (chosen.empty()) break;
            for (const i64 c : chosen) keep_if_better(columns_[c], x + c * a_.order());
            result.status = correct(chosen, x, b, solve);
            if (result.status != status::ok) break;
        }
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            take_best(columns_[c], x + c * a_.order());
            const Quality& quality = columns_[c].now;
            result.error = worse(result.error, quality.plain_error);
            const bool is_good = quality.error <= limit() || rule_.most_steps == 0;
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
        Array<T> best_x;
        bool goes_on = true;
    };

    // Up to this error a solution is good.
    double limit() const { return std::max<double>(sizeof(Real<T>) == 4 ? 3e-3 : 1e-7, rule_.tolerance); }

    void measure(const T* x, const T* b)
    {
        Array<i64> all(columns_.size()), doubtful;
        std::iota(all.begin(), all.end(), 0);
        Array<Fit> fits(all.size());
        fits_.measure(all, x, b, fits.data());
        for (const i64 c : all) {
            columns_[c].previous = columns_[c].now;
            columns_[c].now = {fits[c], fits[c].error};
            if (fits[c].error <= limit()) continue;
            // Nothing solves for a right-hand side that isn't finite.
            if (is_finite({b + c * a_.order(), size_t(a_.order())}))
                doubtful.push_back(c);
            else
                columns_[c].now.error = 0;
        }
        if (doubtful.empty()) return;
        fits_.measure_leniently(doubtful, x, b, fits.data());
        for (size_t k = 0; k < doubtful.size(); ++k)
            columns_[doubtful[k]].now.error = std::isnan(fits[k].error) ? INFINITY : fits[k].error;
    }

    static bool is_finite(std::span<const T> values)
    {
        return std::ranges::all_of(values, [](T value) { return std::isfinite(std::abs(value)); });
    }

    // Those that another correction may serve.
    Array<i64> choose_columns(i64 step)
    {
        Array<i64> chosen;
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            if (!std::isfinite(column.now.residual) || rule_.stops(step, column.now, column.previous, {}))
                column.goes_on = false;
            if (column.goes_on) chosen.push_back(c);
        }
        return chosen;
    }

    i32 correct(const Array<i64>& chosen, T* x, const T* b, FunctionRef<i32(T* r, T* c, i64 columns)> solve)
    {
        const i64 n = a_.order(), count = std::ssize(chosen);
        Array<T> r(n * count), correction(n * count);
        Array<Wide<T>> sums(rule_.extended ? n : 0);
        for (i64 k = 0; k < count; ++k)
            a_.residual(1, x + chosen[k] * n, b + chosen[k] * n, &r[k * n], sums.empty() ? nullptr : sums.data());
        const i32 status = solve(r.data(), correction.data(), count);
        for (i64 k = 0; k < count && status == status::ok; ++k)
            for (i64 i = 0; i < n; ++i) x[chosen[k] * n + i] -= correction[k * n + i];
        return status;
    }

    void keep_if_better(Column& column, const T* x)
    {
        if (column.now.error >= column.best.error) return;
        column.best = column.now;
        column.best_x.assign(x, x + a_.order());
    }

    void take_best(Column& column, T* x) const
    {
        if (column.now.error <= column.best.error) return;
        column.now = column.best;
        std::ranges::copy(column.best_x, x);
    }

    const SystemMatrix<T, I> a_;
    const StopRule rule_;
    ColumnFits<T, I> fits_;
    Array<Column> columns_;
};

}  // namespace vok::solver
