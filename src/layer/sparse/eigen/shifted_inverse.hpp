// The values at one end of the spectrum of A x = e B x, by the inverse of A - s B for a shift s next to them.
//
// Here the wanted values are always the lowest, because A is scaled by a negative number where they are the largest.
// The shift mostly lies below all of them. Where some lie so far out that it suits only these, another one lies behind
// them.
#pragma once

#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/eigen/shifted_factor.hpp"

namespace vok::sparse::eigen {

template <class T> class ShiftedInverse {
public:
    ShiftedInverse(Operator<T>& op, const Request& request)
        : op_(op),
          request_(request),
          n_(op.order()),
          count_(request.count),
          factor_(op.a.triangle(), op.b ? op.b->triangle() : Triangle<T>(), scale_for(op, request.largest)),
          to_invert_(op, factor_)
    {
    }

    const ShiftedFactor<T>& factor() const { return factor_; }

    // `known` may have approximate pairs.
    Pairs<T> solve(const Pairs<T>& known)
    {
        place_shift(known);
        pairs_.values.resize(size_t(count_));
        pairs_.residuals.resize(size_t(count_));
        pairs_.vectors.resize(size_t(n_ * count_));
        pairs_.outcome = search();
        if (pairs_.outcome != VOK_EV_CONVERGED && best_good_ > good_) pairs_ = std::move(best_);
        if (request_.largest) pairs_.reverse();
        return std::move(pairs_);
    }

private:
    static constexpr int most_moves = 8;
    static constexpr i64 spare_digits = 1;  // that estimates must have before the residuals are computed
    // The best distance of the shift from the first value, as a share of the spread of the wanted ones, which counts as
    // so much of the distance at least. Another shift only pays if it is so many times nearer, or further off.
    static constexpr double best_distance = 0.1, least_spread = 0.01, worth_a_move = 4;
    static constexpr i64 restarts_in_a_crowd = 2, restarts_with_a_basis = 50;
    static constexpr i64 most_numbers = 50'000'000;  // in a basis that grew
    // Eigenvalues of the inverse below so many epsilons of the largest are nothing but rounding errors.
    static constexpr double rounding = 10;
    // Below so many, copies of a value may be missing.
    static constexpr double blurred = 1e6;
    // Values that differ by less than this share come from one shift.
    static constexpr double close_share = 0.5;
    // The first shift where A isn't definite, as a share of its usual row, and the factor between it and the next.
    static constexpr double first_distance = 1e-8, next_distance = 100;
    // A shift where B outweighs A, and shows whether it is definite, but for parts below the inverse of this.
    static constexpr double far_distance = 1e6;

    // Brings the usual row near 1.
    static T scale_for(Operator<T>& op, bool largest)
    {
        const T* const sizes = op.row_sizes();
        const T usual = *std::min_element(sizes, sizes + op.order());
        return std::ldexp(T(largest ? -1 : 1), std::isnormal(usual) ? -std::ilogb(usual) : 0);
    }

    T scaled(const Pairs<T>& pairs, i64 i) const { return factor_.scale * pairs.values[size_t(i)]; }

    // Shifts beyond the end of the spectrum.
    void place_shift(const Pairs<T>& known)
    {
        T first = 0, last = 0;
        if (!known.values.empty()) {
            first = scaled(known, request_.largest ? count_ - 1 : 0);
            last = scaled(known, request_.largest ? 0 : count_ - 1);
        }
        // A - s B may be definite near 0 although B isn't, and values lie further out.
        if (op_.b) factor_beyond(std::min(first, T(0)), T(far_distance), T(next_distance));
        if (first >= 0 && factor_.factor(0)) return;
        if (first < 0)
            factor_beyond(first, T(best_distance) * std::max(last - first, -T(least_spread) * first), 10);
        else
            factor_beyond(0, T(first_distance), T(next_distance));
    }

    // Steps back from the first value until nothing lies beyond the shift.
    void factor_beyond(T first, T distance, T step)
    {
        for (;; distance *= step) {
            // B isn't definite, or has so little that a wanted value is infinite.
            require(distance * epsilon<T> < 1 / epsilon<T>, VOK_SPARSE_NOT_SUPPORTED);
            if (factor_.factor(first - distance)) return;
        }
    }

    // Leaves the pairs in pairs_ and returns the outcome.
    i64 search()
    {
        Request request = request_;
        request.largest = request.vectors = true;
        request.true_residuals = false;
        request.digits += spare_digits;
        request.restarts_in_a_crowd = restarts_in_a_crowd;
        request.limit = std::min(request_.limit, restarts_with_a_basis);
        i64 done = 0;  // the pairs before this one are final
        for (int move = 0;; ++move) {
            Pairs<T> found = solve_by_krylov(to_invert_, request);
            const Array<T> inverses = found.values;
            const bool converged = found.outcome == VOK_EV_CONVERGED;
            factor_.solve_upper(found.vectors.data(), count_);
            replace_from(done, std::move(found), factor_.shift);
            i64 good = count_good();
            while (good > 0 && inverses[size_t(count_ - good)] <= T(blurred) * epsilon<T> * inverses.back()) --good;
            if (converged && good == count_) return VOK_EV_CONVERGED;
            const i64 outcome = converged ? VOK_EV_STAGNATED : VOK_EV_LIMIT_REACHED;
            if (move == most_moves) return outcome;
            if (good > best_good_) {
                best_good_ = good;
                best_ = pairs_;
                best_.outcome = outcome;
            }
            if (move_shift(inverses, good, converged ? &done : nullptr)) {
                while (done > 0 && are_close(pairs_.values[size_t(done)], pairs_.values[size_t(done - 1)])) --done;
                continue;
            }
            if (good > done && solve_behind(good)) return VOK_EV_CONVERGED;
            // If no better shift is left, a larger basis takes its place.
            const i64 columns = request.basis_size(n_);
            const bool may_go_on = request_.limit > restarts_with_a_basis && 2 * columns * n_ <= most_numbers;
            if (converged || columns == n_ || !may_go_on) return outcome;
            if (request.restarts_in_a_crowd == request.limit) request.basis = 2 * columns;
            request.restarts_in_a_crowd = request.limit;
        }
    }

    // A shift suits values of about its distance. True if it moved, to suit the first pair that isn't good yet; where
    // it moved away from good ones, those are done.
    bool move_shift(const Array<T>& inverses, i64 good, i64* done)
    {
        const T largest = inverses.back(), nearest = 1 / largest, before = factor_.shift;
        const i64 suited = good > 0 ? std::min(good, count_ - 1) : count_ - 1;
        const T inverse = std::max(inverses[size_t(count_ - 1 - suited)], T(rounding) * epsilon<T> * largest);
        const T distance = T(best_distance) * std::max(1 / inverse - nearest, T(least_spread) * nearest);
        const double ratio = double(nearest / distance);
        if (ratio < worth_a_move && ratio > 1 / worth_a_move) return false;
        factor_beyond(before + nearest, distance, 10);
        if (std::abs(factor_.shift - before) < nearest / 2) return false;
        if (done && ratio < 1) *done = good;
        return true;
    }

    static bool are_close(T a, T b) { return std::abs(a - b) < T(close_share) * std::abs(a); }

    // Finds the pairs behind the last gap among the good ones that has room for a shift. As A - s B is indefinite
    // there, Krylov-Schur takes it for the B of a pencil. Its pivots tell whether as many values lie below the shift.
    bool solve_behind(i64 known)
    {
        const auto gap = [&](i64 i) { return scaled(pairs_, i) - scaled(pairs_, i - 1); };
        const auto best = [&](i64 i) {
            return T(best_distance) * std::max(scaled(pairs_, count_ - 1) - scaled(pairs_, i), epsilon<T> * gap(i));
        };
        i64 first = std::min(known, count_ - 1);
        // If all look good and only copies may be missing, most are behind the widest gap.
        for (i64 i = first; known == count_ && i > 0; --i)
            if (gap(i) > gap(first)) first = i;
        while (first > 0 && best(first) >= gap(first) / 2) --first;
        if (first == 0) return false;

        const T after = scaled(pairs_, first), room = gap(first) / 2;
        for (T distance = best(first); distance < room; distance *= 10) {
            const T shift = after - distance;
            Factors<T> factor(factor_.matrix(shift));
            if (factor.is_singular() || factor.positive_eigenvalues() != n_ - first) continue;
            const Triangle<T> weights = factor_.weights();
            const auto a = matrix_of(weights), b = matrix_of(factor.triangle());
            Operator<T> op(Kind::pencil, *a, b.get(), &factor);
            Request request = request_;
            request.count = count_ - first;
            request.largest = request.vectors = true;
            request.absolute = request.true_residuals = false;
            request.limit = std::min(request_.limit, restarts_with_a_basis);
            Pairs<T> found = solve_by_krylov(op, request);
            const bool converged = found.outcome == VOK_EV_CONVERGED;
            replace_from(first, found, shift);
            i64 good = count_good();
            if (good < count_) {  // another step takes out what is left of far larger values
                const Array<T> vectors = found.vectors;
                op.apply(vectors.data(), found.vectors.data(), request.count);
                replace_from(first, std::move(found), shift);
                good = count_good();
            }
            return good == count_ ? converged : good > known && solve_behind(good);
        }
        return false;
    }

    static auto matrix_of(const Triangle<T>& t)
    {
        return eigen::matrix_of(t.order(), t.a.data(), t.ia.data(), t.ja.data(), VOK_SPARSE_UPPER);
    }

    // The last of those found by an inverse take the place of the pairs from this one on, the lowest first.
    void replace_from(i64 first, Pairs<T> found, T shift)
    {
        const i64 all = std::ssize(found.values), skipped = first + all - count_;
        const T error = factor_.error_of(1, epsilon<T> * found.values.back());
        Array<i64> order(static_cast<size_t>(all));
        std::iota(order.begin(), order.end(), 0);
        for (i64 i = 0; i < all; ++i) {
            T& value = found.values[size_t(i)];
            value = more_accurate((shift + 1 / value) / factor_.scale, error / value / value,
                                  found.vectors.data() + i * n_);
        }
        std::ranges::sort(order, {}, [&](i64 i) { return scaled(found, i); });
        // What is done must come before the rest.
        if (first > 0 && scaled(found, order[size_t(skipped)]) < scaled(pairs_, first - 1)) first = count_ - all;
        for (i64 i = first; i < count_; ++i) {
            const i64 from = order[size_t(i - count_ + all)];
            pairs_.values[size_t(i)] = found.values[size_t(from)];
            std::copy_n(found.vectors.data() + from * n_, n_, pairs_.vectors.data() + i * n_);
        }
    }

    // Far from the shift, Rayleigh's quotient has smaller errors than the inverse.
    T more_accurate(T value, T error, const T* x)
    {
        Array<T> image(static_cast<size_t>(n_));
        op_.a.multiply(VOK_SPARSE_NON_TRANSPOSE, x, image.data());
        const T energy = core::dot(n_, x, 1, image.data(), 1);
        T size = 0;
        for (i64 i = 0; i < n_; ++i) size += op_.row_sizes()[i] * x[i] * x[i];
        if (op_.b) op_.b->multiply(VOK_SPARSE_NON_TRANSPOSE, x, image.data());
        const T weight = core::dot(n_, x, 1, op_.b ? image.data() : x, 1);
        return epsilon<T> * size / weight < error ? energy / weight : value;
    }

    // How many pairs are good before the first that isn't.
    i64 count_good()
    {
        T* const x = pairs_.vectors.data();
        // What a vector gets of others matters beside a small value, so those of large ones come last.
        const bool backwards = std::abs(pairs_.values.front()) > std::abs(pairs_.values.back());
        if (backwards) reverse_columns(x, n_, count_);
        orthogonalize(op_, x, count_);
        if (backwards) reverse_columns(x, n_, count_);
        for (i64 i = 0; i < count_; ++i) normalize(x + i * n_, n_);
        return good_ = compute_residuals(op_, request_, pairs_);
    }

    Operator<T>& op_;
    const Request& request_;
    const i64 n_, count_;
    ShiftedFactor<T> factor_;
    Operator<T> to_invert_;
    Pairs<T> pairs_;  // the lowest first
    i64 good_ = 0;    // of them, by the latest count

    Pairs<T> best_;  // of several shifts
    i64 best_good_ = -1;
};

}  // namespace vok::sparse::eigen
