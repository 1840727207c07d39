// A right-hand side that plain refinement didn't solve: GMRES goes on, and the result is judged.
#pragma once

#include <optional>
#include <random>

#include "layer/solver/refinement/gmres.hpp"
#include "layer/solver/refinement/system_parts.hpp"

namespace vok::solver {

// Backward errors of a solution that nobody doubts, and of a good one.
struct ErrorLimits {
    double sure, good;
};

template <class T> class HardColumn {
    static constexpr bool is_single = sizeof(Real<T>) == 4;

public:
    static constexpr Real<T> half_of_digits = is_single ? 3.4e-4 : 1.5e-8;
    // Of b, by a good solution of equations that contradict each other.
    static constexpr Real<T> most_left = is_single ? 3e-3 : 1e-5;

    struct Outcome {
        i32 status = status::ok;
        bool is_sure = true;        // else another factor should be asked
        Array<char> refuted_parts;  // 1 where a faithful factor tells that b contradicts the equations
        i64 steps = 0;
        double error = 0;
    };

    // A factor without replaced pivots leaves so little that the rounding errors of plain sums over long rows would
    // outweigh it.
    HardColumn(MeasuredSystem<T>& system, const SystemParts<T>& parts, const ErrorLimits& limits, bool exact_sums)
        : system_(system),
          n_(system.n),
          parts_(parts),
          limits_(limits),
          exact_sums_(exact_sums || is_single || system.is_faithful),
          residual_(n_),
          bound_(n_)
    {
    }

    // x becomes the best solution that is found. The status is `singular` if that isn't good.
    Outcome finish(T* x, const T* b, bool tries_gmres)
    {
        failure_ = status::ok;
        clear_and_measure(x, b);
        accept(x, b);
        Outcome outcome;
        if (tries_gmres && !is_exact(b) && has_gmres()) {
            const Array<T> first = is_solution(b) ? Array<T>(x, x + n_) : Array<T>();
            iterate(x, b, outcome);
            // It may have traded the rounding errors of one row for those of others.
            if (!first.empty() && !is_solution(b)) {
                std::ranges::copy(first, x);
                clear_and_measure(x, b);
                accept(x, b);
            }
        }
        outcome.error = error_;
        const bool is_solved = is_solution(b);
        outcome.is_sure =
            is_solved && (system_.is_faithful ? answers_well_ && error_ <= limits_.sure : judge_by_rows(b, false));
        outcome.refuted_parts = refuted_parts_;
        if (!is_solved) outcome.status = failure_ != status::ok ? failure_ : status::singular;
        return outcome;
    }

    i64 vector_bytes() const { return gmres_ ? gmres_->vector_bytes() : 0; }

private:
    static constexpr Real<T> epsilon = std::numeric_limits<Real<T>>::epsilon();
    static constexpr Real<T> rounding_errors = 100 * epsilon;  // that a right solution may have
    // Where a solution underflows, its residual does so, too.
    static constexpr Real<T> underflow = std::numeric_limits<Real<T>>::min();

    void clear_and_measure(T* x, const T* b)
    {
        parts_.clear_idle(x, b);
        system_.measure(1, x, b, residual_.data(), bound_.data(), exact_sums_);
    }
    void accept(const T* x, const T* b)
    {
        x_ = x;
        error_ = fit_columns(n_, 1, bound_.data(), b, residual_.data(), underflow)[0].error;
        for (std::optional<Array<Real<T>>>& sizes : row_sizes_) sizes.reset();
        verdict_.reset();
        refuted_parts_.clear();
    }
    const Array<Real<T>>& row_sizes(bool capped)
    {
        std::optional<Array<Real<T>>>& sizes = row_sizes_[capped];
        if (!sizes) sizes = parts_.row_sizes(x_, capped);
        return *sizes;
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

    void iterate(T* x, const T* b, Outcome& outcome)
    {
        constexpr int most_cycles = 10;
        Array<T> trial(n_);
        for (int cycle = 0; cycle < most_cycles && !is_exact(b); ++cycle) {
            const Array<Real<T>> sizes = sizes_of_rows(b);
            const Norms before = norms(sizes);
            const i64 steps = gmres_->run_cycle(residual_.data(), sizes.data(), epsilon);
            if (gmres_->failure() != status::ok) failure_ = gmres_->failure();
            outcome.steps += steps;
            const auto gains = [&](i64 of_steps, double factor) {
                if (of_steps == 0) return false;
                std::copy_n(x, n_, trial.begin());
                gmres_->correct(of_steps, trial.data());
                clear_and_measure(trial.data(), b);
                if (!norms(sizes).are_below(before, factor)) return false;
                std::ranges::copy(trial, x);
                accept(x, b);
                return true;
            };
            const bool in_doubt = gmres_->ends_in_doubt();
            if ((in_doubt && gains(steps, 0.01)) || gains(steps - in_doubt, 0.5)) continue;
            return clear_and_measure(x, b);
        }
    }

    // By which the equations are measured during a cycle.
    Array<Real<T>> sizes_of_rows(const T* b)
    {
        const Array<Real<T>>& row_size = row_sizes(true);
        Array<Real<T>> sizes(n_);
        for (i64 i = 0; i < n_; ++i) {
            sizes[i] = std::max(bound_[i] + std::abs(b[i]), std::sqrt(epsilon) * row_size[i]);
            if (sizes[i] < underflow) sizes[i] = 1 / underflow;  // idle, so that nothing is to be gained there
        }
        return sizes;
    }

    // A solution that only grows looks ever better beside its own size. So a cycle counts if it lowers the residual by
    // a measure from before it: neither the sizes that the rows had nor the units of the scaling suit all systems. But
    // an x that leaves as much as it takes away is nowhere near a solution, whatever its units say.
    struct Norms {
        double by_size = 0, by_unit = 0;

        bool are_below(const Norms& before, double factor) const
        {
            return by_size < factor * before.by_size || (by_size < 1 && by_unit < factor * before.by_unit);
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

    // What follows is about x as it was measured last.
    bool is_exact(const T* b)
    {
        return error_ <= limits_.good &&
               (system_.is_faithful ? is_solution(b) : parts_.outweighs_rounding(b, row_sizes(false)));
    }

    bool is_solution(const T* b)
    {
        if (!verdict_) verdict_ = system_.is_faithful ? judge_by_factor(b) : judge_by_rows(b, true);
        return *verdict_;
    }

    // For each part, what x leaves of b beside the largest b, or what rounding errors could hide of it.
    Array<Real<T>> shares_left(const T* b) const
    {
        const Array<Real<T>> largest = parts_.largest_beside(b);
        Array<Real<T>> left(parts_.count(), 0);
        for (i64 i = 0; i < n_; ++i)
            if (largest[i] > 0) {
                Real<T>& share = left[parts_.of_row(i)];
                share = worse(share, worse(std::abs(residual_[i]), epsilon * bound_[i]) / largest[i]);
            }
        return left;
    }

    // A faithful factor tells how far x is from the solution, and how far rounding errors in the entries of A may move
    // that. Where they move it anywhere, b contradicts what follows from the equations, and x is good if its own error
    // is small and it leaves little of b.
    bool judge_by_factor(const T* b)
    {
        const Array<Real<T>> left = shares_left(b);
        const Real<T> forgiven = error_ <= limits_.good ? most_left : Real<T>(0);
        const auto leaves_little = [&](Real<T> share) { return share <= forgiven; };
        answers_well_ = true;
        if (std::ranges::all_of(left, leaves_little)) return true;

        // The factor answers to what x leaves, and to rounding errors of the size that it has.
        constexpr i64 samples = 4;
        Array<T> errors((1 + samples) * n_), moves(errors.size());
        std::minstd_rand bits;
        std::uniform_real_distribution<Real<T>> share(-1, 1);
        std::ranges::copy(residual_, errors.begin());
        for (i64 i = 0; i < samples * n_; ++i) errors[n_ + i] = epsilon * bound_[i % n_] * share(bits);
        if (!solves(1 + samples, errors, moves)) return false;
        // Where pivots have grown out of nothing, no answer of the factor is worth anything.
        Array<T> rest(n_);
        Array<Real<T>> size_of_answer(n_);
        system_.measure(1, moves.data(), residual_.data(), rest.data(), size_of_answer.data(), exact_sums_);
        const Array<double> from = largest_values(residual_), to = largest_values(rest);
        const Fit answer = fit_columns(n_, 1, size_of_answer.data(), residual_.data(), rest.data(), underflow)[0];
        // No other factor does better than to rounding, but for one in double precision where this is in single.
        answers_well_ = is_single || answer.error <= limits_.sure;
        // In the units of the scaling, the largest unknowns may look small. So next to nothing is allowed there.
        const auto is_close = [&](const Real<T>* units, Real<T> allowed) {
            const Array<Real<T>> size = parts_.largest_unknowns(x_, units),
                                 off = parts_.largest_unknowns(moves.data(), units);
            Array<Real<T>> unsure(parts_.count(), 0);
            for (i64 k = 1; k <= samples; ++k)
                std::ranges::transform(unsure, parts_.largest_unknowns(moves.data() + k * n_, units), unsure.begin(),
                                       worse<Real<T>>);
            for (i64 part = 0; part < parts_.count(); ++part) {
                const bool is_tiny = off[part] < rounding_errors * size[part];
                const bool is_answer = is_tiny || to[part] <= from[part] / 2;
                answers_well_ &= !is_single || is_tiny || to[part] <= from[part] / 100;
                if (!leaves_little(left[part]) &&
                    !(is_answer && std::isfinite(size[part]) && off[part] < allowed * size[part] &&
                      unsure[part] < 10 * allowed * size[part]))
                    return false;
            }
            return true;
        };
        if (is_close(nullptr, Real<T>(0.1)) || (system_.units && is_close(system_.units, rounding_errors))) return true;

        // Where b contradicts what follows from the equations, x has grown along what A takes to almost 0. Then the
        // factor answers to what x leaves by another x as large.
        const Array<Real<T>> own = parts_.largest_unknowns(x_, nullptr),
                             change = parts_.largest_unknowns(moves.data(), nullptr);
        refuted_parts_.resize(parts_.count());
        for (i64 part = 0; part < parts_.count(); ++part)
            refuted_parts_[part] = answer.error <= limits_.sure && !leaves_little(left[part]) &&
                                   change[part] > own[part] / 2 && change[part] < 2 * own[part];
        return false;
    }

    bool solves(i64 columns, const Array<T>& r, Array<T>& c)
    {
        const i32 solved = system_.correct(columns, r.data(), c.data());
        if (solved != status::ok) failure_ = solved;
        return solved == status::ok;
    }

    // The largest of each part's values for its rows, in the units of the scaling.
    template <class V> Array<double> largest_values(const Array<V>& values) const
    {
        Array<double> largest(parts_.count(), 0.0);
        for (i64 i = 0; i < n_; ++i) {
            double& own = largest[parts_.of_row(i)];
            own = worse(own, std::abs(values[i]) * weight(i));
        }
        return largest;
    }

    // A factor with replaced pivots can't tell how far x is off. So what x leaves must look like rounding errors: those
    // of each row itself, or, if lenient, also those of the largest unknowns where x is 0.
    bool judge_by_rows(const T* b, bool is_lenient)
    {
        const auto is_too_much = [](Real<T> share) { return !(share <= half_of_digits); };
        if (is_lenient ? !parts_.outweighs_rounding(b, row_sizes(false))
                       : std::ranges::any_of(shares_left(b), is_too_much))
            return false;
        // Without a scaling, units may hide what replaced pivots did. Then only what is far below a rounding error is
        // forgiven: the noise where x is 0.
        const Real<T> forgiven = is_lenient && system_.units ? rounding_errors : epsilon / 100;
        const Array<Real<T>> largest = parts_.largest_beside(b);
        const Array<Real<T>>& row_size = row_sizes(true);
        Array<T> contradiction;
        for (i64 i = 0; i < n_; ++i) {
            const Real<T> r = std::abs(residual_[i]), size = bound_[i] + std::abs(b[i]);
            if (!std::isfinite(r)) return false;
            if (r <= (is_lenient ? limits_.good : limits_.sure) * size || r <= underflow || r <= forgiven * row_size[i])
                continue;
            // Rounding may have made equations that follow from each other contradict each other. b may have come from
            // numbers that were far larger.
            if (r > half_of_digits * std::min(largest[i], size)) return false;
            contradiction.resize(n_, T(0));
            contradiction[i] = residual_[i];
        }
        return contradiction.empty() || comes_from_singular_parts(contradiction);
    }

    // Whether rounding errors in the entries of A could be all that keeps the parts with a contradiction from being
    // singular. The factor, whose tiny pivots were replaced, answers it by a c along what A takes to almost 0. But A c
    // is mostly due to the rounding errors of c. So the factor answers to A c as well, by d, and c - d is judged.
    bool comes_from_singular_parts(const Array<T>& contradiction)
    {
        const Array<T> zeros(n_, T(0));
        Array<T> c(n_), d(n_), image(n_), rest(n_);
        Array<Real<T>> size(n_);
        if (!solves(1, contradiction, c)) return false;
        system_.measure(1, c.data(), zeros.data(), image.data(), size.data(), true);
        if (!solves(1, image, d)) return false;
        system_.measure(1, d.data(), image.data(), rest.data(), size.data(), false);  // A (d - c)
        for (i64 i = 0; i < n_; ++i) c[i] -= d[i];
        system_.measure(1, c.data(), zeros.data(), image.data(), size.data(), false);
        constexpr double margin = 4;  // of many small parts, some are off by more than usual
        const Array<double> left = largest_values(rest), sizes = largest_values(size);
        for (i64 i = 0; i < n_; ++i) {
            const i64 part = parts_.of_row(i);
            if (contradiction[i] != T(0) && !(left[part] < margin * epsilon * sizes[part])) return false;
        }
        return true;
    }

    MeasuredSystem<T>& system_;
    const i64 n_;
    const SystemParts<T>& parts_;
    const ErrorLimits limits_;
    const bool exact_sums_;
    Array<T> residual_;
    Array<Real<T>> bound_;                        // |op(A)| |x|
    std::optional<Array<Real<T>>> row_sizes_[2];  // what the parts make of x, once that was asked: not capped, capped
    const T* x_ = nullptr;
    std::optional<bool> verdict_;  // whether x is a solution, once that was asked
    bool answers_well_ = true;     // whether the faithful factor that told so can be relied on
    Array<char> refuted_parts_;    // 1 where it is none because b contradicts the equations
    double error_ = 0;             // the largest |r| / (|op(A)| |x| + |b|)
    std::optional<Gmres<T>> gmres_;
    i32 failure_ = status::ok;  // of a solve, after which a poor solution says nothing about the matrix
};

}  // namespace vok::solver
