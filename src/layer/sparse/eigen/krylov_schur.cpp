// Krylov-Schur: the basis is expanded, the projected problem solved, and the basis cut back to its best vectors.
//
// One starting vector meets only one eigenvector of a multiple value. So converged pairs are locked, and the search
// goes on from a fresh vector orthogonal to them, until no new value enters.
#include <optional>

#include "layer/sparse/eigen/basis.hpp"
#include "layer/sparse/eigen/residuals.hpp"

namespace vok::sparse::eigen {

namespace {

// Residuals that change by less than this share, so many times in a row, have stagnated.
template <class T> constexpr double stagnant_share = std::is_same_v<T, float> ? 1e-10 : 1e-14;
constexpr i64 most_stagnant_checks = 100;
// A value of which rounding may take a larger share is 0 but for that, or small beside huge entries and wrong.
constexpr double doubtful_share = 1e-9;
// A Ritz vector has at most residual / distance of any eigenvector whose value lies so far away. A missing one would
// have grown faster than those that it is made of, so from this share on there is none.
constexpr double overlooked_share = 1e-3;
// Locked vectors never improve, and those of a pencil are part of all that come later: they need accuracy to spare.
constexpr double spare_accuracy_of_pencil = 1e-3;
// Rounding moves a locked value by less than so many times its errors.
constexpr double drift = 50;

template <class T> class KrylovSchur {
public:
    KrylovSchur(Operator<T>& op, const Request& request)
        : op_(op),
          request_(request),
          n_(op.order()),
          k_(request.count),
          columns_(request.basis_size(n_)),
          tolerance_(request.tolerance()),
          basis_(op, columns_, request.largest, Random::uniform()),
          previous_(size_t(k_), T(0))
    {
        pairs_.values = pairs_.residuals = previous_;
        if (request.vectors) pairs_.vectors.assign(size_t(n_ * k_), T(0));
    }

    Pairs<T> solve()
    {
        pairs_.outcome = iterate();
        pairs_.norm = basis_.norm();
        if (request_.largest) pairs_.reverse();
        return std::move(pairs_);
    }

private:
    // pairs_ holds the latest result, in the order of the projected problem.
    i64 iterate()
    {
        for (i64 cycle = 1; cycle <= request_.limit; ++cycle) {
            expand();
            require(op_.is_pencil() ? basis_.h.triangularize(k_) : basis_.h.diagonalize(cycle == 1));
            i64 converged = 0;
            for (i64 i = 0; i < k_; ++i) converged += has_converged(i);
            const bool complete = columns_ == n_, last = cycle == request_.limit;

            if (converged < k_) {
                if (!searching_ && (last || complete)) take_pairs(false);
                if (complete) break;
            } else if (searching_ && !has_new_value()) {
                if (next_pair_is_settled()) return VOK_EV_CONVERGED;
            } else if (!is_polishing() && !accept_pairs()) {
                if (complete || has_stagnated()) return VOK_EV_STAGNATED;
                if (last) return VOK_EV_RESIDUALS_TOO_LARGE;
            } else if (complete) {
                return VOK_EV_CONVERGED;
            } else if (lock()) {
                continue;
            }
            restart(converged);
        }
        return VOK_EV_LIMIT_REACHED;
    }

    void expand()
    {
        for (i64 j = kept_; j < columns_; ++j) {
            const bool goes_on = op_.is_pencil() ? basis_.arnoldi_step(j) : basis_.lanczos_step(j, j > kept_, true);
            if (!goes_on && j + 1 < n_) basis_.start_afresh(j + 1);
        }
    }

    void restart(i64 converged)
    {
        // All wanted pairs stay: the locked ones are known by their place.
        kept_ = std::min(std::max({columns_ / 2, converged, k_}) + std::max<i64>(converged / 2, 1), columns_ - 2);
        if (op_.is_pencil()) require(basis_.h.bring_forward(kept_));
        kept_ += basis_.h.is_pair(kept_);
        basis_.compress(kept_, false);
    }

    // Rounding splits a multiple value of a pencil into a complex pair; a B that isn't definite does so in earnest.
    T absolute_estimate(i64 i) const
    {
        const T imaginary = basis_.h.imaginary(i);
        return imaginary > std::sqrt(epsilon<T>) * basis_.norm() ? imaginary
                                                                 : basis_.h.residual_share(i) * basis_.beta();
    }
    T estimate(i64 i) const { return absolute_estimate(i) / unit_of(basis_.h.value(i)); }

    // What residuals are measured by. An inverse is judged by the values that it belongs to, which a 0 has none of. Nor
    // has one whose square leaves the range.
    T unit_of(T value) const
    {
        if (op_.kind != Kind::inverse || !std::isnormal(value * value)) return divisor(value, request_);
        return divisor(op_.halves->value_of(value), request_) / op_.halves->error_of(value, 1);
    }

    // Of the projected problem, and of the solves of an inverse.
    T rounding_errors(T value) const
    {
        return epsilon<T> * basis_.norm() + (op_.halves ? op_.halves->rounding_errors(value) : 0);
    }

    // Estimates don't fall below these.
    bool is_at_its_best(i64 i) const { return absolute_estimate(i) <= rounding_errors(basis_.h.value(i)); }
    bool has_converged(i64 i) const { return estimate(i) < tolerance_ || is_at_its_best(i); }

    // False if computed residuals won't do.
    bool take_pairs(bool true_residuals)
    {
        for (i64 i = 0; i < k_; ++i) {
            pairs_.values[size_t(i)] = basis_.h.value(i);
            pairs_.residuals[size_t(i)] = estimate(i);
        }
        if (request_.vectors || true_residuals) form_vectors();
        return !true_residuals || compute_residuals(op_, request_, pairs_) == k_;
    }

    // The roots of doubtful squares may still be good.
    bool is_doubtful(T value) const
    {
        return !op_.is_gram() && op_.kind != Kind::inverse &&
               epsilon<T> * basis_.norm() > std::max(doubtful_share, tolerance_) * divisor(value, request_);
    }

    // Whether the pairs whose estimates have converged stand the test that was asked for, or that they need.
    bool accept_pairs()
    {
        bool tested = request_.true_residuals;
        for (i64 i = 0; i < k_; ++i) tested |= is_doubtful(basis_.h.value(i));
        // Estimates know nothing of a locked pair's residual.
        return take_pairs(tested || searching_) || !tested;
    }

    void form_vectors()
    {
        pairs_.vectors.resize(size_t(n_ * k_));
        T* const x = pairs_.vectors.data();
        basis_.combine(basis_.h.schur_vectors(), k_, x);
        if (op_.kind == Kind::inverse) basis_.improve(k_, x);
        if (!op_.is_pencil()) return;
        // Leading Schur vectors span the leading eigenvectors, which are orthogonal in the product of B: so this turns
        // the ones into the others, also for multiple values.
        if (!orthogonalize(op_, x, k_)) basis_.combine(basis_.h.eigenvectors(), k_, x);
        run_parallel(k_, [&](i64 i) { normalize(x + i * n_, n_); });
    }

    bool has_stagnated()
    {
        double sum = 0, change = 0;
        for (size_t i = 0; i < previous_.size(); ++i) {
            sum += pairs_.residuals[i];
            change += std::abs(pairs_.residuals[i] - previous_[i]);
        }
        previous_ = pairs_.residuals;
        // Rounding alone keeps the residuals of finished pairs moving.
        bool finished = true;
        for (i64 i = 0; i < k_; ++i) finished &= pairs_.residuals[size_t(i)] <= tolerance_ || is_at_its_best(i);
        stagnant_checks_ = finished || stagnant_share<T> * sum > change ? stagnant_checks_ + 1 : 0;
        return stagnant_checks_ == most_stagnant_checks;
    }

    // What locking would drop of the wanted pairs' residuals.
    T coupling() const
    {
        T largest = 0;
        for (i64 i = 0; i < k_; ++i) largest = std::max(largest, std::abs(basis_.h.coupling(i, basis_.beta())));
        return largest;
    }

    bool is_polishing() const { return lock_below_ && coupling() > *lock_below_; }

    // False while the accepted pairs are still being polished.
    bool lock()
    {
        if (op_.is_pencil() && !lock_below_)
            lock_below_ = std::max(T(spare_accuracy_of_pencil) * coupling(), epsilon<T> * basis_.norm());
        if (is_polishing()) return false;
        lock_below_.reset();
        locked_.resize(size_t(k_));
        for (i64 i = 0; i < k_; ++i) locked_[size_t(i)] = basis_.h.value(i);
        searching_ = true;
        kept_ = k_;
        basis_.compress(kept_, true);
        return true;
    }

    bool has_new_value() const
    {
        for (i64 i = 0; i < k_; ++i) {
            const T locked = locked_[size_t(i)];
            const double unknown = tolerance_ * unit_of(locked) + drift * rounding_errors(locked);
            if (basis_.h.rank(locked) - basis_.h.rank(basis_.h.value(i)) > unknown) return true;
        }
        return false;
    }

    // Whether the best pair after the wanted ones is known well enough to rule out a better one.
    bool next_pair_is_settled() const
    {
        const T distance = std::abs(basis_.h.value(k_) - basis_.h.value(k_ - 1));
        return has_converged(k_) || absolute_estimate(k_) < overlooked_share * distance;
    }

    Operator<T>& op_;
    const Request& request_;
    const i64 n_, k_, columns_;
    const double tolerance_;
    Basis<T> basis_;
    i64 kept_ = 0;
    Pairs<T> pairs_;

    Array<T> previous_;  // the residuals of the check before
    i64 stagnant_checks_ = 0;

    std::optional<T> lock_below_;  // set while accepted pairs are being polished
    bool searching_ = false;       // for further copies, beside the locked values
    Array<T> locked_;
};

}  // namespace

template <class T> Pairs<T> solve_by_krylov(Operator<T>& op, const Request& request)
{
    if (op.kind != Kind::inverse)
        op.a.prepare(op.is_gram());
    else if (op.b)
        op.b->prepare(false);
    return KrylovSchur<T>(op, request).solve();
}

template Pairs<float> solve_by_krylov(Operator<float>&, const Request&);
template Pairs<double> solve_by_krylov(Operator<double>&, const Request&);

}  // namespace vok::sparse::eigen
