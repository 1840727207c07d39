// The refinement of the solvers' entries. Each right-hand side is refined for as long as it gains, gets the best of its
// solutions, and is judged by that.
#pragma once

#include "layer/solver/solve/refinement.hpp"

namespace vok::solver {

// op(A) X = B as a refinement sees it, wherever the rows of A lie. All vectors are whole.
template <class T> struct MeasuredSystem {
    i64 n, columns;

    MeasuredSystem(i64 n, i64 columns) : n(n), columns(columns) {}

    virtual void measure(const T* x, const T* b, T* r, Real<T>* sizes) = 0;  // r = op(A) x - b, sizes = |op(A)| |x|
    virtual void lower_costs(const Exponents& e, Exponents& least) = 0;      // for equilibrate()
    // Joins what the entries of A connect, and the row and the unknown of each pivot: a replaced one mixes the two.
    virtual void join(Parts& parts) = 0;
    virtual i32 correct(const T* r, T* c) = 0;  // op(A) c = r, as well as the factor does it

protected:
    ~MeasuredSystem() = default;
};

template <class T> class JudgedRefinement {
public:
    JudgedRefinement(MeasuredSystem<T>& system, const StopRule& rule)
        : system_(system),
          n_(system.n),
          rule_(rule),
          residual_(n_ * system.columns),
          bound_(residual_.size()),
          columns_(system.columns)
    {
    }

    i64 vector_bytes() const { return i64(residual_.size() * (3 * sizeof(T) + sizeof(Real<T>))); }

    // A correction that fails ends the refinement with its status. Else the status is `singular` if a solution isn't
    // good enough, unless no steps were asked for.
    Refined run(T* x, const T* b)
    {
        Refined result;
        for (measure(x, b); result.steps < rule_.most_steps; measure(x, b)) {
            if (!choose_columns(result.steps++)) break;
            // A first solution that is good enough needs neither of the two.
            best_.resize(residual_.size());
            correction_.resize(residual_.size());
            keep_better_solutions(x);
            result.status = system_.correct(residual_.data(), correction_.data());
            if (result.status != status::ok) break;
            for_chosen_columns([&](Column&, i64 first, i64 end) {
                for (i64 i = first; i < end; ++i) x[i] -= correction_[i];
            });
        }
        take_best_solutions(x);
        for (const Column& column : columns_) result.error = worse(result.error, column.now.error);
        if (result.status == status::ok && rule_.most_steps > 0 && !are_good(x, b)) result.status = status::singular;
        return result;
    }

private:
    struct Column {
        Fit now, previous, best{INFINITY, INFINITY};
        bool goes_on = true;
    };

    using W = WideReal<T>;
    // Factors for rows and columns, whose products are about the sizes of the largest entries.
    struct Units {
        Array<W> row, column;
    };

    // Up to this error a solution is good.
    double limit() const { return std::max<double>(sizeof(Real<T>) == 4 ? 3e-3 : 1e-7, rule_.tolerance); }

    void measure(const T* x, const T* b)
    {
        // Where a solution underflows, its residual does so, too.
        constexpr Real<T> underflow = std::numeric_limits<Real<T>>::min();
        system_.measure(x, b, residual_.data(), bound_.data());
        const Array<Fit> fits = fit_columns(n_, std::ssize(columns_), bound_.data(), b, residual_.data(), underflow);
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            column.previous = column.now;
            column.now = fits[c];
        }
    }

    // The lenient measure only judges. It would stop a refinement that still mends the small parts of a solution.
    bool are_good(const T* x, const T* b)
    {
        const auto is_good = [&](const Column& column) { return column.now.error <= limit(); };
        if (std::ranges::all_of(columns_, is_good)) return true;
        measure(x, b);
        for (i64 c = 0; c < std::ssize(columns_); ++c)
            if (!is_good(columns_[c]) && !(lenient_error(c * n_, x, b) <= limit())) return false;
        return true;
    }

    // The error of the column that starts there, but for what may be the rounding errors of a row's size: where x is 0
    // but for those, its size says nothing. Nothing solves for a right-hand side that isn't finite.
    double lenient_error(i64 start, const T* x, const T* b)
    {
        if (!std::all_of(b + start, b + start + n_, [](T value) { return std::isfinite(std::abs(value)); })) return 0;
        // Refined solutions leave up to 10 times the precision, and useless ones 1000 times and more.
        constexpr W rounding_errors = 100 * W(std::numeric_limits<Real<T>>::epsilon());
        const Array<W> sizes = sizes_of_rows(x + start);
        W error = 0;
        for (i64 i = 0; i < n_; ++i) {
            const W own = std::abs(residual_[start + i]), divisor = W(bound_[start + i]) + std::abs(b[start + i]);
            if (!(own <= rounding_errors * sizes[i]) || std::isinf(own)) error = worse(error, own / divisor);
        }
        return std::isnan(error) ? INFINITY : double(error);
    }

    // What the largest products of each row would be if all unknowns were as large as the largest of its part: no
    // rounding errors come from others. Unknowns may be in different units, and only in common ones can the largest
    // stand for all. But beside a few huge entries the common units make other rows look large. So the smaller of the
    // two sizes counts.
    Array<W> sizes_of_rows(const T* x)
    {
        if (units_.empty()) find_units();
        Array<W> sizes(n_, INFINITY);
        for (const Units& units : units_) {
            Array<W> largest(2 * n_, 0);  // at one member of each part
            for (i64 j = 0; j < n_; ++j) {
                W& of_part = largest[part_of_unknown_[j]];
                of_part = std::max(of_part, W(std::abs(x[j])) * units.column[j]);
            }
            for (i64 i = 0; i < n_; ++i) sizes[i] = std::min(sizes[i], units.row[i] * largest[part_of_row_[i]]);
        }
        return sizes;
    }

    void find_units()
    {
        const auto lower = [&](const Exponents& e, Exponents& least) { system_.lower_costs(e, least); };
        const Exponents none{Array<double>(n_, 0.0), Array<double>(n_, 0.0)};
        Exponents least{Array<double>(n_, INFINITY), Array<double>(n_, INFINITY)};
        lower(none, least);
        for (const Exponents& e : {Exponents{least.row, none.column}, equilibrate(n_, lower)}) {
            Units units{Array<W>(n_), Array<W>(n_)};
            for (i64 i = 0; i < n_; ++i) {
                units.row[i] = std::exp2(-W(e.row[i]));
                // An unknown that is in no equation stands for nothing.
                units.column[i] = least.column[i] == INFINITY ? 0 : std::exp2(-W(e.column[i]));
            }
            units_.push_back(std::move(units));
        }
        Parts parts(n_);
        system_.join(parts);
        part_of_row_.resize(n_);
        part_of_unknown_.resize(n_);
        for (i64 i = 0; i < n_; ++i) {
            part_of_row_[i] = parts.of_row(i);
            part_of_unknown_[i] = parts.of_unknown(i);
        }
    }

    // The others get no correction, and must not spoil that of their neighbours. False if there are none.
    bool choose_columns(i64 step)
    {
        bool any = false;
        for (i64 c = 0; c < std::ssize(columns_); ++c) {
            Column& column = columns_[c];
            if (!std::isfinite(column.now.residual) || rule_.stops(step, column.now, column.previous, {}))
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

    MeasuredSystem<T>& system_;
    const i64 n_;
    const StopRule rule_;
    Array<T> residual_, correction_, best_;
    Array<Real<T>> bound_;  // |op(A)| |x|
    Array<Units> units_;    // the caller's and the common ones, once they were needed, and the parts
    Array<i64> part_of_row_, part_of_unknown_;
    Array<Column> columns_;
};

// Refines and judges as the handle's iparm asks, and writes the steps and the backward error there.
template <class T, class I> i32 refine_and_judge(Handle<I>& handle, MeasuredSystem<T>& system, const T* b, T* x)
{
    auto& iparm = handle.iparm;
    const StopRule rule = StopRule::of(iparm.data(), StopRule::Against::previous_step);
    JudgedRefinement<T> refinement(system, rule);
    handle.memory.peak = std::max(handle.memory.peak, handle.memory.current + refinement.vector_bytes());
    const Refined refined = refinement.run(x, b);
    iparm[VOK_PDS_STEPS_TAKEN] = I(refined.steps);
    if (iparm[VOK_PDS_BACKWARD_ERROR] < 0) iparm[VOK_PDS_BACKWARD_ERROR] = I(error_bits(refined.error));
    if (handle.message_level > 0) refined.print(rule);
    return refined.status;
}

}  // namespace vok::solver
