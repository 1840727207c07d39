// How well x solves op(A) x = b, and what is good enough.
//
// Rounding leaves each row a misfit of a few epsilons of its terms. But beside a huge x, any residual is a small
// misfit. So x must also leave little of b. The worse of the two makes it good, fair or bad. A bad one is still good
// enough if x is so large that its own rounding errors leave so much.
#pragma once

#include "layer/solver/refinement/measured_system.hpp"

namespace vok::solver {

enum class Grade { good, fair, bad };

struct Measures {
    double error = 0;   // the largest |r| / (|op(A)| |x| + |b|) of all rows, as the caller is told
    double misfit = 0;  // the same, where a row whose terms are noise counts with the size of that
    // The largest |r| as a share of the largest |b|: as they come, and with each row divided by its unit. The first
    // misses a gap in metres beside forces in newtons, and the second a whole current in a stiff row.
    double left = 0, left_in_units = 0;
    double given = 0;  // the largest |b| / (|op(A)| |x| + |b|) of all rows
};

template <class T> class Judge {
    static constexpr Real<T> epsilon = std::numeric_limits<Real<T>>::epsilon();
    static constexpr Real<T> underflow = std::numeric_limits<Real<T>>::min();

    // Of b as it comes: in rows with huge entries, rounding alone may leave so much of a small b.
    static constexpr double most_left = 0.01;
    // What b itself may be off by. In a closed box where a flow comes to rest, it should sum up to 0, but is hardly
    // more than rounding errors.
    static constexpr double usually_fair = 1e-4;
    // If all of b is smaller beside the terms, A may be singular, and x a product of its rounding errors.
    static constexpr double least_given = 10 * epsilon;

public:
    // The caller's tolerance may allow more.
    Judge(MeasuredSystem<T>& system, double tolerance)
        : system_(system),
          most_misfit_(std::max<double>(8 * epsilon, tolerance)),
          good_(std::max<double>(std::sqrt(epsilon), tolerance)),
          fair_(std::max(good_, usually_fair))
    {
    }

    double most_misfit() const { return most_misfit_; }

    // Of plain refinement, which knows no units.
    bool accepts(const Fit& fit) const { return fit.error <= most_misfit_ && fit.residual <= fair_ * fit.right_side; }

    Grade grade(const Measures& m) const
    {
        const double worst = worse(m.misfit, m.left_in_units);
        if (!(worst <= fair_ && m.left <= most_left)) return Grade::bad;
        return worst <= good_ ? Grade::good : Grade::fair;
    }

    // Each row fits to rounding, and little of b is left.
    bool fits(const Measures& m) const { return m.misfit <= most_misfit_ && m.left <= most_left; }
    bool is_exact(const Measures& m) const { return fits(m) && grade(m) == Grade::good; }

    // Of an x whose corrections have died out. In rows with small terms, the rounding errors of others may be a larger
    // misfit than usual. But if A is known to be singular, that may also be what contradicts the equations, which its
    // factor ignores. Then either each row must fit as well beside its own terms, or none may be off by more than one
    // rounding error.
    bool is_good_enough(const Measures& m, bool is_singular) const
    {
        if (grade(m) != Grade::bad) return true;
        const bool may_contradict = is_singular && m.error > good_ && m.misfit > epsilon;
        return m.misfit <= good_ && m.given > least_given && !may_contradict;
    }

    // Whether b contradicts a singular matrix, as its factor tells. That may have taken a pivot for noise, or noise for
    // a pivot: a solution that leaves next to nothing of b proves it wrong.
    bool is_contradicted(const PivotingFactor<T>& factor, const T* b, std::initializer_list<Measures> solutions) const
    {
        const auto solves = [&](const Measures& m) { return grade(m) == Grade::good && m.left <= good_; };
        return !factor.is_regular() && std::ranges::none_of(solutions, solves) && factor.contradiction(b) > fair_;
    }

    // Needed before the first measure(): the unit of a row is the sum of its moduli.
    void measure_rows()
    {
        const i64 n = system_.n;
        const Array<T> ones(n, T(1)), zeros(n, T(0));
        Array<T> unused(n);
        unit_.resize(n);
        system_.measure(1, ones.data(), zeros.data(), unused.data(), unit_.data(), false);
        for (Real<T>& unit : unit_) unit = std::max(unit, underflow);
    }

    // Also gives the residual r, and the size of each row's terms, |op(A)| |x| + |b|, but no less than noise.
    Measures measure(const T* x, const T* b, T* r, Real<T>* size) const
    {
        system_.measure(1, x, b, r, size, true);
        Measures m;
        double largest = 0, rest = 0, given = 0, rest_in_units = 0, given_in_units = 0;
        for (i64 i = 0; i < system_.n; ++i) {
            const double unit = unit_[i], own_given = std::abs(b[i]);
            // Where a solution underflows, that may be what it leaves.
            if (std::abs(r[i]) <= underflow * std::max(unit, 1.)) r[i] = 0;
            const double own_rest = std::abs(r[i]);
            size[i] += Real<T>(own_given);
            if (size[i] > 0) {
                m.error = worse(m.error, own_rest / size[i]);
                m.given = std::max(m.given, own_given / size[i]);
            }
            largest = std::max(largest, size[i] / unit);
            rest = worse(rest, own_rest);
            given = std::max(given, own_given);
            rest_in_units = worse(rest_in_units, own_rest / unit);
            given_in_units = std::max(given_in_units, own_given / unit);
        }
        m.left = rest / given;
        m.left_in_units = rest_in_units / given_in_units;
        // Rows whose terms are tiny beside those of others hold only noise: r is measured by the size of that.
        const double noise = std::sqrt(epsilon) * largest;
        for (i64 i = 0; i < system_.n; ++i) {
            size[i] = std::max({size[i], Real<T>(noise * unit_[i]), underflow});
            m.misfit = worse<double>(m.misfit, std::abs(r[i]) / size[i]);
        }
        return m;
    }

private:
    MeasuredSystem<T>& system_;
    const double most_misfit_;  // by rounding alone, in rows of usual length
    const double good_, fair_;  // half of all digits, and what b itself may be off by
    Array<Real<T>> unit_;
};

}  // namespace vok::solver
