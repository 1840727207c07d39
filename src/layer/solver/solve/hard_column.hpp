// A right-hand side that plain refinement didn't solve: GMRES goes on, and the result is judged.
#pragma once

#include <optional>

#include "layer/solver/solve/gmres.hpp"
#include "layer/solver/solve/system_parts.hpp"

namespace vok::solver {

template <class T> class HardColumn {
public:
    struct Outcome {
        i32 status = status::ok;
        i64 steps = 0;
        double error = 0;
    };

    // `limit` is the error of a good solution.
    HardColumn(MeasuredSystem<T>& system, const SystemParts<T>& parts, double limit, bool exact_sums)
        : system_(system),
          n_(system.n),
          parts_(parts),
          limit_(limit),
          exact_sums_(exact_sums || is_single),
          residual_(n_),
          bound_(n_)
    {
    }

    // x becomes the best solution that is found. The status is `singular` if that isn't good.
    Outcome finish(T* x, const T* b)
    {
        failure_ = status::ok;
        measure(x, b);
        Outcome outcome;
        if (!is_solution(b, false) && has_gmres()) outcome.steps = iterate(x, b);
        outcome.error = error_;
        if (!is_solution(b, true)) outcome.status = failure_ != status::ok ? failure_ : status::singular;
        return outcome;
    }

    i64 vector_bytes() const { return gmres_ ? gmres_->vector_bytes() : 0; }

private:
    static constexpr Real<T> epsilon = std::numeric_limits<Real<T>>::epsilon();
    static constexpr bool is_single = sizeof(Real<T>) == 4;
    static constexpr Real<T> rounding_errors = 100 * epsilon;  // that a right solution may have
    // Where a solution underflows, its residual does so, too.
    static constexpr Real<T> underflow = std::numeric_limits<Real<T>>::min();

    void measure(T* x, const T* b)
    {
        parts_.clear_idle(x, b);
        system_.measure(1, x, b, residual_.data(), bound_.data(), exact_sums_);
        error_ = fit_columns(n_, 1, bound_.data(), b, residual_.data(), underflow)[0].error;
        row_size_ = parts_.row_sizes(x);
    }

    // Its vectors are what memory may be short of. Some solutions are good without it.
    bool has_gmres()
    try {
        if (!gmres_) gmres_.emplace(system_);
        return true;
    } catch (const NoMemory&) {
        failure_ = status::no_memory;
        return false;
    }

    // Returns the steps.
    i64 iterate(T* x, const T* b)
    {
        constexpr int most_cycles = 10;
        Array<T> trial(n_);
        i64 steps = 0;
        for (int cycle = 0; cycle < most_cycles && !is_solution(b, false); ++cycle) {
            const Array<Real<T>> sizes = sizes_of_rows(b);
            const Norms before = norms(sizes);
            std::copy_n(x, n_, trial.begin());
            const i64 taken = gmres_->run_cycle(residual_.data(), sizes.data(), epsilon, trial.data());
            steps += taken;
            failure_ = gmres_->failure();
            if (taken == 0) break;
            measure(trial.data(), b);
            if (!norms(sizes).are_halved(before)) {
                measure(x, b);
                break;
            }
            std::ranges::copy(trial, x);
        }
        return steps;
    }

    // By which the equations are measured during a cycle.
    Array<Real<T>> sizes_of_rows(const T* b) const
    {
        Array<Real<T>> sizes(n_);
        for (i64 i = 0; i < n_; ++i) {
            sizes[i] = std::max(bound_[i] + std::abs(b[i]), std::sqrt(epsilon) * row_size_[i]);
            if (sizes[i] < underflow) sizes[i] = 1 / underflow;  // idle, so that nothing is to be gained there
        }
        return sizes;
    }

    // A solution that only grows looks ever better beside its own size. So a cycle counts if it halves the residual by
    // a measure from before it: neither the sizes that the rows had nor the units of the scaling suit all systems.
    struct Norms {
        double by_size = 0, by_unit = 0;

        bool are_halved(const Norms& before) const
        {
            return by_size < before.by_size / 2 || by_unit < before.by_unit / 2;
        }
    };
    Norms norms(const Array<Real<T>>& sizes) const
    {
        Norms squares;
        for (i64 i = 0; i < n_; ++i) {
            const double r = std::abs(residual_[i]), by_size = r / sizes[i], by_unit = r * weight(i);
            squares.by_size += by_size * by_size;
            squares.by_unit += by_unit * by_unit;
        }
        return {std::sqrt(squares.by_size), std::sqrt(squares.by_unit)};
    }

    double weight(i64 i) const { return system_.weights ? system_.weights[i] : 1; }

    // Whether x, as it was measured last, is good. Once nothing more is gained, rounding errors are forgiven.
    bool is_solution(const T* b, bool forgives) const
    {
        if (!parts_.counts(b, row_size_)) return false;
        Real<T> largest = 0;
        for (i64 i = 0; i < n_; ++i) largest = std::max(largest, std::abs(b[i]));
        // Without a scaling, units may hide what replaced pivots did.
        forgives = forgives && (system_.units || system_.replaced == 0);
        for (i64 i = 0; i < n_; ++i) {
            const Real<T> r = std::abs(residual_[i]), size = bound_[i] + std::abs(b[i]);
            if (!std::isfinite(r)) return false;
            if (r <= limit_ * size || r <= underflow) continue;
            const bool may_be_rounding = forgives && r <= rounding_errors * row_size_[i];
            // Of equations that depend on each other, rounding may have made some that contradict the others.
            const bool may_be_redundant = r <= rounding_errors * largest && r <= std::sqrt(epsilon) * size;
            if (!may_be_rounding && !may_be_redundant) return false;
        }
        return true;
    }

    MeasuredSystem<T>& system_;
    const i64 n_;
    const SystemParts<T>& parts_;
    const double limit_;
    const bool exact_sums_;
    Array<T> residual_;
    Array<Real<T>> bound_, row_size_;  // |op(A)| |x|, and what the parts make of x
    double error_ = 0;                 // the largest |r| / (|op(A)| |x| + |b|)
    std::optional<Gmres<T>> gmres_;
    i32 failure_ = status::ok;  // what kept GMRES from its work, so that a poor solution says nothing about the matrix
};

}  // namespace vok::solver
