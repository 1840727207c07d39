// The values at one end of the spectrum, by the inverse of A - s B for a shift s just beyond that end.
#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/eigen/shifted_factor.hpp"

namespace vok::sparse::eigen {

namespace {

// Restarts that a good shift needs at most.
constexpr i64 usual_restarts_of_inverse = 5;
constexpr int most_moves = 5;
// The best distance of the shift from the first value, as a share of the spread of the wanted ones; and that from which
// a nearer shift pays.
constexpr double best_distance = 0.1, most_distance = 10;
// The spread counts as so much of the distance at least.
constexpr double least_spread = 0.01;
// The first shift where A isn't definite, in its rows' usual size, and the factor between it and the next.
constexpr double first_distance = 1e-8, next_distance = 100;

template <class T> class Inverse {
public:
    Inverse(Operator<T>& op, const Request& request)
        : op_(op),
          request_(request),
          sign_(request.largest ? -1 : 1),
          factor_(op.a.triangle(), op.b ? op.b->triangle() : Triangle<T>(), sign_),
          to_invert_(op, factor_)
    {
    }

    Pairs<T> solve()
    {
        begin();
        Request request = request_;
        request.largest = request.vectors = true;
        request.absolute = request.true_residuals = false;
        request.limit = std::min(request_.limit, usual_restarts_of_inverse);
        for (int move = 0;; ++move) {
            Pairs<T> found = solve_by_krylov(to_invert_, request);
            const T nearest = 1 / found.values.back(), farthest = 1 / found.values.front();
            const T spread = std::max(farthest - nearest, T(least_spread) * nearest);
            const bool converged = found.outcome == VOK_EV_CONVERGED;
            Pairs<T> pairs = pairs_of(std::move(found));
            if (converged && pairs.outcome == VOK_EV_CONVERGED) return pairs;
            if (move == most_moves) return pairs;
            const bool too_near = converged && nearest < T(best_distance) * spread;
            const bool too_far = !converged && nearest > T(most_distance) * spread;
            if (too_near || too_far) {
                move_to(shift_ + nearest, T(best_distance) * spread);
            } else if (request.limit < request_.limit) {
                request.limit = request_.limit;
            } else {
                return pairs;
            }
        }
    }

private:
    void begin()
    {
        if (factor_.factor(shift_ = 0)) return;
        const T* const sizes = op_.row_sizes();
        const T usual = *std::min_element(sizes, sizes + op_.order());
        T distance = T(first_distance) * (usual > 0 ? usual : 1);
        for (; !factor_.factor(shift_ = -distance); distance *= T(next_distance)) require(std::isfinite(distance));
    }

    void move_to(T first_value, T distance)
    {
        for (; !factor_.factor(shift_ = first_value - distance); distance *= 10) require(std::isfinite(distance));
    }

    Pairs<T> pairs_of(Pairs<T> found)
    {
        const i64 n = op_.order(), count = i64(found.values.size());
        reverse_columns(found.vectors.data(), n, count);
        std::ranges::reverse(found.values);
        for (T& value : found.values) value = sign_ * (shift_ + 1 / value);
        factor_.solve_upper(found.vectors.data(), count);
        found.outcome = VOK_EV_CONVERGED;
        report_like_krylov(op_, request_, found);
        return found;
    }

    Operator<T>& op_;
    const Request& request_;
    const T sign_;
    ShiftedFactor<T> factor_;
    Operator<T> to_invert_;
    T shift_ = 0;
};

}  // namespace

template <class T> Pairs<T> solve_by_inverse(Operator<T>& op, const Request& request)
{
    return Inverse<T>(op, request).solve();
}

template Pairs<float> solve_by_inverse(Operator<float>&, const Request&);
template Pairs<double> solve_by_inverse(Operator<double>&, const Request&);

}  // namespace vok::sparse::eigen
