// The values at one end of the spectrum of A x = e B x, by the inverse of A - s B for a shift s next to them.
//
// The first shift is 0, or the next one below at which the matrix is definite. If the pairs that it gives aren't all
// good after a few restarts, they still tell where the wanted values lie, and the shift moves close to them, where the
// inverse sets them further apart from the others. Mostly that is a place below all values. But where some lie so far
// out that the others look alike from there, or are so small that a shift which suits the others spoils them, it is the
// place behind these. There A - s B isn't definite, and its pivots tell whether any values are missing among those
// below.
//
// An example: wanted are the lowest four of 1e-12, 0.001, 1, 1.001, 1.002 and so on, a thousand values. For each shift,
// this is how many of the four lie below it, stand out clearly in the inverse, and are good up to the first that isn't:
//
//     shift   below   clear   good
//     0         0       1       1     The inverse has 1e12, and its rounding errors spoil the others: 1000, 1 and 1.
//    -0.001     0       4       2     Below all values, 0.001 is fine. But 1 and 1.001 look alike from here.
//     0.999     2       4       4     Behind the two good ones, they don't.
//
// The next shift depends on the first pair that isn't good. After the first shift, that is 0.001: it and the others
// spread wider than its distance from the lowest value, so a shift below all will do. After the second it is 1: from
// there on they spread by 0.001 only, so the shift goes between.
//
// Here the wanted values are always the lowest, because A is scaled by a negative number where they are the largest.
#pragma once

#include <numeric>
#include <optional>

#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/eigen/shift_between.hpp"

namespace vok::sparse::eigen {

// The `count` largest eigenvalues of a symmetric operator, by dense LAPACK.
template <class T> Pairs<T> solve_densely(Operator<T>& op, i64 count)
{
    const i64 n = op.order(), others = n - count;
    Array<T> identity(size_t(n * n), T(0));
    for (i64 i = 0; i < n; ++i) identity[size_t(i * (n + 1))] = 1;
    Pairs<T> pairs{Array<T>(size_t(n)), {}, Array<T>(identity.size())};
    op.apply(identity.data(), pairs.vectors.data(), n);
    require(solve_pair(n, pairs.vectors.data(), identity.data(), pairs.values.data()));
    pairs.values.erase(pairs.values.begin(), pairs.values.begin() + others);
    pairs.vectors.erase(pairs.vectors.begin(), pairs.vectors.begin() + others * n);
    return pairs;
}

template <class T> class ShiftedInverse {
public:
    ShiftedInverse(Operator<T>& op, const Request& request)
        : op_(op),
          request_(request),
          n_(op.order()),
          count_(request.count),
          factor_(op.a, op.b, scale_for(op, request.largest))
    {
    }

    const ShiftedFactor<T>& factor() const { return factor_; }

    // By dense LAPACK or by Krylov-Schur.
    Pairs<T> solve(bool densely)
    {
        pairs_.values.resize(size_t(count_));
        pairs_.residuals.resize(size_t(count_));
        pairs_.vectors.resize(size_t(n_ * count_));
        // A - s B may be definite near 0 although B isn't, and values lie further out.
        if (op_.b) factor_below(0, far_distance);
        if (!factor_.factor(0)) factor_below(0, first_distance);
        pairs_.outcome = search(densely);
        if (request_.largest) pairs_.reverse();
        return std::move(pairs_);
    }

private:
    // The first mostly suffice next to a good shift. With fewer, a large factor is computed more often; with more, a
    // bad shift stays for longer. They double after each shift that doesn't bring more good pairs than ever before.
    // Where the last don't suffice, more mostly don't either.
    static constexpr i64 first_restarts = 8, most_restarts = 256;
    // How far the next shift lies below the first pair that isn't good, as a share of the last wanted value's distance
    // from this shift. The smaller it is, the sooner a far shift arrives; but the errors of the last value grow with
    // its inverse.
    static constexpr double next_distance = 1e-3;
    // The first shift where A isn't definite, and the least step where the inverse doesn't show the last wanted value,
    // as shares of the usual row.
    static constexpr double first_distance = 1e-8;
    // A shift where B outweighs A. That shows whether B is definite, but for parts below the inverse of this, and gives
    // a shift between values the definite matrix that it needs.
    static constexpr double far_distance = 1e6;
    // The largest value of the inverse leaves its rounding errors in the others. Those that have less than this share
    // of it keep less than nine digits, and if it is infinite but for rounding, copies may be missing among them.
    static constexpr double clear_share = 2e-7;
    // Rounding errors: of the matrix, whose usual row is near 1, and of the inverse, as a share of its largest value.
    static constexpr T rounding = most_errors_of_zero * epsilon<T>;

    // Brings the usual row near 1.
    static T scale_for(Operator<T>& op, bool largest)
    {
        const T* const sizes = op.row_sizes();
        const T usual = *std::min_element(sizes, sizes + op.order());
        return std::ldexp(T(largest ? -1 : 1), std::isnormal(usual) ? -std::ilogb(usual) : 0);
    }

    // As the inverse sees it: the wanted ones are the lowest.
    T value(i64 i) const { return factor_.scale * pairs_.values[size_t(i)]; }

    // Steps down from a value until none lies below the shift.
    void factor_below(T value, T distance)
    {
        for (;; distance *= 10) {
            // B isn't definite, or a wanted value of the inverse is 0 or infinite.
            require(distance > 0 && distance * epsilon<T> < 1 / epsilon<T>, VOK_SPARSE_NOT_SUPPORTED);
            if (factor_.factor(value - distance)) return;
        }
    }

    // Places the shift that far below the first pair after so many good ones; where that is below all, midway between
    // it and the last good one. If others than good ones lie below it, it goes below all. Returns how many lie below
    // it.
    i64 move_shift(i64 good, T distance)
    {
        T shift = value(good) - distance;
        if (good > 0 && shift <= value(0)) shift = std::midpoint(value(good - 1), value(good));
        while (good > 0 && value(good - 1) >= shift) --good;
        if (good > 0 && fits_memory(2 * factor_.numbers())) {
            // The factor that this makes is used until a shift lies below all again.
            if (!between_) factor_below(value(0), far_distance);
            between_.emplace(factor_, op_.b, shift);
            if (between_->values_below() == good) return good;
        }
        between_.reset();
        factor_below(value(0), distance);
        return 0;
    }

    // Whether the next shift should lie between the good pairs and the first other one. The last shift has a value at
    // the distance `nearest`. It is stuck if just the pairs below it are good, as it added none and spoilt none.
    bool pays_between(i64 first, bool stuck, bool converged, T nearest) const
    {
        // The shift lies on the value, as rounding let the matrix be factored there. Copies of it may be missing.
        if (nearest < rounding) return false;
        // Below all values, a definite matrix is factored and solved in half the time. That will do for others that
        // spread wider than their distance from the lowest value.
        if (!converged) return value(first) - value(0) > value(count_ - 1) - value(first);
        // Where all have converged, rounding errors spoil the others. Another shift between is worth it, unless the
        // last one is stuck although it was already next to the value, at less than its size. Then the pair suffers
        // from those of other shifts, whose rounding errors differ, and all should come from one below.
        return !stuck || nearest > std::abs(value(first));
    }

    // Leaves the pairs in pairs_, the lowest first, and returns the outcome.
    i64 search(bool densely)
    {
        Request request = request_;
        request.largest = request.vectors = true;
        request.true_residuals = false;
        i64 below = 0, most_good = 0;  // those below the shift were good when it was placed
        for (i64 restarts = first_restarts;;) {
            Operator<T> inverse(op_, halves());
            request.count = count_ - below;
            request.limit = std::min(restarts, request_.limit);
            Pairs<T> found = densely ? solve_densely(inverse, request.count) : solve_by_krylov(inverse, request);
            const bool converged = found.outcome == VOK_EV_CONVERGED;
            const i64 clear = take_after(below, found), good = std::min(count_good(converged), clear);
            if (converged && good == count_) return VOK_EV_CONVERGED;
            if (restarts >= std::min(most_restarts, request_.limit))
                return converged && restarts < request_.limit ? VOK_EV_STAGNATED : VOK_EV_LIMIT_REACHED;
            restarts = good > most_good ? first_restarts : 2 * restarts;
            most_good = std::max(good, most_good);
            const i64 first = std::min(good, count_ - 1);
            const T largest = found.values.front(), last = found.values.back();
            const bool between = pays_between(first, good == below, converged, 1 / largest);
            // Rounding errors may leave a last value of 0 or less, so it counts as at least one unit of them. Where it
            // drowns in them, the step may come out too short to move the shift.
            const T distance = T(next_distance) / std::max(last, epsilon<T> * largest);
            const T least = last < rounding * largest ? first_distance : 0;
            below = move_shift(between ? first : 0, std::max(distance, least));
        }
    }

    Halves<T>& halves()
    {
        if (between_) return *between_;
        return factor_;
    }

    // Puts pairs of the inverse in the place of those that aren't below the shift. Returns how many stand out clearly.
    i64 take_after(i64 below, Pairs<T>& found)
    {
        found.reverse();
        halves().solve_upper(found.vectors.data(), count_ - below);
        if (between_) between_->improve(found.vectors.data(), count_ - below);
        std::ranges::copy(found.vectors, pairs_.vectors.begin() + below * n_);
        const T largest = found.values.front();
        i64 clear = below;
        for (i64 i = below; i < count_; ++i) {
            const T value = found.values[size_t(i - below)];
            // Nothing but rounding errors belong to an infinite value.
            pairs_.values[size_t(i)] = halves().value_of(std::max(value, epsilon<T> * largest));
            if (value > T(clear_share) * largest) clear = i + 1;
        }
        return clear;
    }

    // How many pairs come before the first that isn't good.
    i64 count_good(bool converged)
    {
        // Beside a small value, it matters what a vector has of others. So those of large values lose what they have of
        // it, unless it isn't finished.
        T* const x = pairs_.vectors.data();
        const bool backwards = converged && std::abs(pairs_.values.front()) > std::abs(pairs_.values.back());
        if (backwards) reverse_columns(x, n_, count_);
        const bool independent = orthogonalize(op_, x, count_);
        if (backwards) reverse_columns(x, n_, count_);
        for (i64 i = 0; i < count_; ++i) normalize(x + i * n_, n_);
        const i64 good = compute_residuals(op_, request_, pairs_);
        return independent ? good : 0;
    }

    Operator<T>& op_;
    const Request& request_;
    const i64 n_, count_;
    ShiftedFactor<T> factor_;
    std::optional<ShiftBetween<T>> between_;
    Pairs<T> pairs_;
};

}  // namespace vok::sparse::eigen
