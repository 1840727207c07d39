// The values at one end of the spectrum of A x = e B x, by the inverse of A - s B for a shift s beyond that end.
//
// The first shift is 0, or the next one below at which the matrix is definite. If the pairs that it gives aren't all
// good after a few restarts, they still tell where the wanted values lie: the shift moves close to the first, where the
// inverse sets it further apart from the others, and the restarts double. The first pairs stay if they are good, for
// tiny values are only accurate next to a near shift, and the others next to a far one. But if the next shift gives one
// of their vectors again, or no further good pair, all come from the one after it. A value so far below the others that
// no shift suits both ends the search.
//
// Here the wanted values are always the lowest, because A is scaled by a negative number where they are the largest.
#pragma once

#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/eigen/shifted_factor.hpp"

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
          factor_(op.a, op.b, scale_for(op, request.largest)),
          inverse_(op, factor_)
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
    // bad shift stays for longer. Where the last don't suffice, more mostly don't either.
    static constexpr i64 first_restarts = 8, most_restarts = 256;
    // Of the next shift from the first value, as a share of the last one's from this shift. The smaller it is, the
    // sooner a far shift arrives; but the errors of the last value grow with its inverse.
    static constexpr double next_distance = 1e-3;
    // The first shift where A isn't definite, as a share of its usual row.
    static constexpr double first_distance = 1e-8;
    // A shift where B outweighs A, and shows whether it is definite, but for parts below the inverse of this.
    static constexpr double far_distance = 1e6;
    // Rounding may let a singular matrix be factored. Then the inverse has one huge value, and copies may be missing
    // among those that have less than this share of it.
    static constexpr double clear_share = 1e-10;

    // Brings the usual row near 1.
    static T scale_for(Operator<T>& op, bool largest)
    {
        const T* const sizes = op.row_sizes();
        const T usual = *std::min_element(sizes, sizes + op.order());
        return std::ldexp(T(largest ? -1 : 1), std::isnormal(usual) ? -std::ilogb(usual) : 0);
    }

    // Steps down from a value until none lies below the shift.
    void factor_below(T value, T distance)
    {
        for (;; distance *= 10) {
            // B isn't definite, or a wanted value of the inverse is 0 or infinite.
            require(distance > 0 && distance * epsilon<T> < 1 / epsilon<T>, VOK_SPARSE_NOT_SUPPORTED);
            if (factor_.factor(value - distance)) return;
        }
    }

    // Leaves the pairs in pairs_, the lowest first, and returns the outcome.
    i64 search(bool densely)
    {
        Request request = request_;
        request.largest = request.vectors = true;
        request.true_residuals = false;
        i64 known = 0;  // good pairs
        for (i64 restarts = first_restarts;; restarts *= 2) {
            request.limit = std::min(restarts, request_.limit);
            Pairs<T> found = densely ? solve_densely(inverse_, count_) : solve_by_krylov(inverse_, request);
            const bool converged = found.outcome == VOK_EV_CONVERGED;
            const i64 clear = take_after(known, found);
            const i64 good = std::min(count_good(), clear);
            if (converged && good == count_) return VOK_EV_CONVERGED;
            if (restarts >= std::min(most_restarts, request_.limit))
                return converged ? VOK_EV_STAGNATED : VOK_EV_LIMIT_REACHED;
            known = converged && good > known ? good : 0;
            const T last = std::max(found.values.back(), epsilon<T> * found.values.front());
            factor_below(factor_.scale * pairs_.values.front(), T(next_distance) / last);
        }
    }

    // Puts pairs of the inverse in the place of those after the known ones. Returns how many stand out clearly.
    i64 take_after(i64 known, Pairs<T>& found)
    {
        found.reverse();
        factor_.solve_upper(found.vectors.data(), count_);
        std::copy(found.vectors.begin() + known * n_, found.vectors.end(), pairs_.vectors.begin() + known * n_);
        const T largest = found.values.front();
        i64 clear = known;
        for (i64 i = known; i < count_; ++i) {
            const T value = found.values[size_t(i)];
            // Nothing but rounding errors belong to an infinite value.
            pairs_.values[size_t(i)] = factor_.value_of(std::max(value, epsilon<T> * largest));
            if (value > T(clear_share) * largest) clear = i + 1;
        }
        return clear;
    }

    // How many pairs come before the first that isn't good. None are if one vector came twice, from two shifts.
    i64 count_good()
    {
        const bool independent = orthogonalize(op_, pairs_.vectors.data(), count_);
        for (i64 i = 0; i < count_; ++i) normalize(pairs_.vectors.data() + i * n_, n_);
        const i64 good = compute_residuals(op_, request_, pairs_);
        return independent ? good : 0;
    }

    Operator<T>& op_;
    const Request& request_;
    const i64 n_, count_;
    ShiftedFactor<T> factor_;
    Operator<T> inverse_;
    Pairs<T> pairs_;
};

}  // namespace vok::sparse::eigen
