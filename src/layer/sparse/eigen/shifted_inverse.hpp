// The values at one end of the spectrum of A x = e B x, by the inverse of A - s B for a shift s just beyond that end.
#pragma once

#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/eigen/shifted_factor.hpp"

namespace vok::sparse::eigen {

template <class T> class ShiftedInverse {
public:
    ShiftedInverse(Operator<T>& op, const Request& request)
        : op_(op),
          request_(request),
          factor_(op.a.triangle(), op.b ? op.b->triangle() : Triangle<T>(), scale_for(op, request.largest)),
          to_invert_(op, factor_)
    {
    }

    const ShiftedFactor<T>& factor() const { return factor_; }

    // `known` may have approximate pairs.
    Pairs<T> solve(const Pairs<T>& known)
    {
        place_shift(known);
        Request request = request_;
        request.largest = request.vectors = true;
        request.true_residuals = false;
        request.restarts_in_a_crowd = restarts_in_a_crowd;
        request.limit = std::min(request_.limit, restarts_with_a_basis);
        Pairs<T> pairs;
        i64 done = 0;  // the pairs before this one are final
        for (int move = 0;; ++move) {
            const Pairs<T> found = solve_by_krylov(to_invert_, request);
            replace_from(done, found, pairs);
            orthogonalize(op_, pairs.vectors.data(), request_.count);
            for (i64 i = 0; i < request_.count; ++i) normalize(pairs.vectors.data() + i * op_.order(), op_.order());
            const i64 good = compute_residuals(op_, request_, pairs);
            const bool converged = found.outcome == VOK_EV_CONVERGED;
            pairs.outcome = !converged              ? VOK_EV_LIMIT_REACHED
                            : good < request_.count ? VOK_EV_STAGNATED
                                                    : VOK_EV_CONVERGED;
            if (pairs.outcome == VOK_EV_CONVERGED || move == most_moves) break;
            if (move_shift(found, good, converged ? &done : nullptr)) {
                while (done > 0 && are_close(pairs.values[size_t(done)], pairs.values[size_t(done - 1)])) --done;
                continue;
            }
            // If no better shift is left, a larger basis takes its place.
            const i64 columns = request.basis_size(op_.order());
            if (converged || columns == op_.order() || 2 * columns * op_.order() > most_numbers) break;
            if (request.restarts_in_a_crowd == request.limit) request.basis = 2 * columns;
            request.restarts_in_a_crowd = request.limit;
        }
        if (request_.largest) pairs.reverse();
        return pairs;
    }

private:
    static constexpr int most_moves = 8;
    // The best distance of the shift from the first value, as a share of the spread of the wanted ones, which counts as
    // so much of the distance at least. Another shift only pays if it is so many times nearer, or further off.
    static constexpr double best_distance = 0.1, least_spread = 0.01, worth_a_move = 4;
    static constexpr i64 most_numbers = 50'000'000;  // in a basis that grew
    static constexpr i64 restarts_in_a_crowd = 2, restarts_with_a_basis = 50;
    // Eigenvalues of the inverse below so many epsilons of the largest are nothing but rounding errors.
    static constexpr double rounding = 10;
    // Values that differ by less than this share come from one shift.
    static constexpr double close_share = 0.5;
    // The first shift where A isn't definite, as a share of its usual row, and the factor between it and the next.
    static constexpr double first_distance = 1e-8, next_distance = 100;

    // Brings the usual row near 1, and the wanted end to the bottom.
    static T scale_for(Operator<T>& op, bool largest)
    {
        const T* const sizes = op.row_sizes();
        const T usual = *std::min_element(sizes, sizes + op.order());
        return std::ldexp(T(largest ? -1 : 1), std::isnormal(usual) ? -std::ilogb(usual) : 0);
    }

    // Shifts beyond the end of the spectrum.
    void place_shift(const Pairs<T>& known)
    {
        T first = 0, last = 0;
        if (!known.values.empty()) {
            first = factor_.scale * known.values.front(), last = factor_.scale * known.values.back();
            if (request_.largest) std::swap(first, last);
        }
        if (first >= 0 && factor_.factor(0)) return;
        if (first < 0)
            factor_beyond(first, T(best_distance) * std::max(last - first, -T(least_spread) * first), 10);
        else
            factor_beyond(0, T(first_distance), T(next_distance));
    }

    // Steps back from the first value until nothing lies beyond the shift.
    void factor_beyond(T first, T distance, T step)
    {
        for (; !factor_.factor(first - distance); distance *= step)
            require(distance * epsilon<T> < 1 / epsilon<T>, VOK_SPARSE_NOT_SUPPORTED);  // B isn't definite
    }

    // A shift suits values of about its distance. True if it moved, to suit the first pair that isn't good yet; where
    // it moved away from good ones, those are done.
    bool move_shift(const Pairs<T>& found, i64 good, i64* done)
    {
        const T largest = found.values.back();
        const auto distance_of = [&](i64 i) {
            return 1 / std::max(found.values[found.values.size() - 1 - size_t(i)], T(rounding) * epsilon<T> * largest);
        };
        const T nearest = 1 / largest, before = factor_.shift;
        const i64 last = request_.count - 1;
        T distance = distance_of(good > 0 ? std::min(good, last) : last) - nearest;
        distance = T(best_distance) * std::max(distance, T(least_spread) * nearest);
        const double ratio = double(nearest / distance);
        if (ratio < worth_a_move && ratio > 1 / worth_a_move) return false;
        factor_beyond(before + nearest, distance, 10);
        if (std::abs(factor_.shift - before) < nearest / 2) return false;
        if (done && ratio < 1) *done = good;
        return true;
    }

    static bool are_close(T a, T b) { return std::abs(a - b) < T(close_share) * std::abs(a); }

    // Puts the pairs of the inverse, as the caller's, in the place of those that aren't done. The outermost come first.
    void replace_from(i64 done, Pairs<T> found, Pairs<T>& pairs)
    {
        const i64 n = op_.order(), count = i64(found.values.size());
        const T error = epsilon<T> * found.values.back();
        factor_.solve_upper(found.vectors.data(), count);
        Array<i64> order(static_cast<size_t>(count));
        for (i64 i = 0; i < count; ++i) {
            T &value = found.values[size_t(i)], *const x = found.vectors.data() + i * n;
            value = more_accurate(factor_.value_of(value), factor_.error_of(value, error), x);
            order[size_t(i)] = i;
        }
        std::ranges::sort(order, {}, [&](i64 i) { return factor_.scale * found.values[size_t(i)]; });
        // What is done must come before the rest.
        const auto depth = [&](T value) { return factor_.scale * value; };
        if (done > 0 && depth(found.values[size_t(order[size_t(done)])]) < depth(pairs.values[size_t(done - 1)]))
            done = 0;
        pairs.values.resize(size_t(count));
        pairs.residuals.resize(size_t(count));
        pairs.vectors.resize(size_t(n * count));
        for (i64 i = done; i < count; ++i) {
            pairs.values[size_t(i)] = found.values[size_t(order[size_t(i)])];
            std::copy_n(found.vectors.data() + order[size_t(i)] * n, n, pairs.vectors.data() + i * n);
        }
    }

    // Far from the shift, Rayleigh's quotient has smaller errors than the inverse.
    T more_accurate(T value, T error, const T* x)
    {
        const i64 n = op_.order();
        Array<T> image(static_cast<size_t>(n));
        op_.a.multiply(VOK_SPARSE_NON_TRANSPOSE, x, image.data());
        const T energy = core::dot(n, x, 1, image.data(), 1);
        T size = 0;
        for (i64 i = 0; i < n; ++i) size += op_.row_sizes()[i] * x[i] * x[i];
        if (op_.b) op_.b->multiply(VOK_SPARSE_NON_TRANSPOSE, x, image.data());
        const T weight = core::dot(n, x, 1, op_.b ? image.data() : x, 1), square = core::dot(n, x, 1, x, 1);
        require(!(weight < epsilon<T> * square), VOK_SPARSE_NOT_SUPPORTED);  // without mass, a value is infinite
        return epsilon<T> * size / weight < error ? energy / weight : value;
    }

    Operator<T>& op_;
    const Request& request_;
    ShiftedFactor<T> factor_;
    Operator<T> to_invert_;
};

}  // namespace vok::sparse::eigen
