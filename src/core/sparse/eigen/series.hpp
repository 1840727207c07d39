// Chebyshev series of functions that are 1 on an interval within [-1, 1] and 0 elsewhere.
#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <limits>
#include <numbers>
#include <utility>

#include "common/array.hpp"

namespace vok::core::sparse {

// Maps [centre - radius, centre + radius] onto [-1, 1].
struct Mapping {
    double centre, radius;

    double operator()(double value) const { return (value - centre) / radius; }
    double angle(double value) const { return std::acos(std::clamp((*this)(value), -1.0, 1.0)); }
};

// The filter of an interval.
class IndicatorSeries {
public:
    IndicatorSeries(Mapping mapping, double from, double to, i64 terms) : mapping_(mapping), factors_(size_t(terms))
    {
        using std::numbers::pi;
        const double alpha = mapping.angle(from), beta = mapping.angle(to);
        factors_[0] = (alpha - beta) / pi;
        for (double k = 1; k < double(terms); ++k)
            factors_[size_t(k)] = 2 * (std::sin(k * alpha) - std::sin(k * beta)) / (pi * k);
    }

    const Array<double>& factors() const { return factors_; }

    double operator()(double value) const
    {
        const double t = mapping_(value);
        double before = t, term = 1, sum = 0;  // the polynomials of the degrees -1 and 0
        for (const double factor : factors_) {
            sum += factor * term;
            before = std::exchange(term, 2 * t * term - before);
        }
        return sum;
    }

private:
    Mapping mapping_;
    Array<double> factors_;
};

// The number of eigenvalues between the wanted end of a spectrum and any point in it. That end is mapped to 0 and the
// other one to -1 (for the largest values) or 1. Of the intervals that are a quarter turn wide, one for each angle,
// the spectrum then meets only the part that counts, and their series is a Fourier series in that angle.
class CountSeries {
public:
    using Complex = std::complex<double>;
    static constexpr double quarter_turn = std::numbers::pi / 2;

    // Moment k is the trace of the mapped operator's Chebyshev polynomial k.
    CountSeries(Mapping mapping, bool largest, const Array<double>& moments)
        : mapping_(mapping), largest_(largest), coefficients_(moments.size())
    {
        constexpr double cosines[] = {1, 0, -1, 0};  // of k quarter turns
        coefficients_[0] = moments[0] / 2;
        for (size_t k = 1; k < moments.size(); ++k) {
            const double cosine = cosines[k % 4], sine = cosines[(k + 3) % 4];
            const Complex factor = largest ? Complex(sine, cosine - 1) : Complex(-sine, cosines[2 * k % 4] - cosine);
            coefficients_[k] = factor * (moments[k] * damping(k, moments.size()) / (quarter_turn * double(k)));
        }
    }

    // Their transform of four times the length, forward for the largest values and else backward, has the count at
    // grid_point(j) as the real part of entry j.
    const Array<Complex>& coefficients() const { return coefficients_; }

    double grid_point(i64 j) const
    {
        const double distance = mapping_.radius * std::sin(quarter_turn * double(j) / double(coefficients_.size()));
        return mapping_.centre + (largest_ ? -distance : distance);
    }

    double operator()(double point) const
    {
        const double phase = mapping_.angle(point) - quarter_turn;
        double sum = 0;
        for (size_t k = 0; k < coefficients_.size(); ++k)
            sum += (coefficients_[k] * std::polar(1.0, -double(k) * phase)).real();
        return sum;
    }

    // A point of the grid's cell j where the count's whole part is the target; the cell's far end if there is none.
    double locate(i64 j, i64 target) const { return locate(grid_point(j), grid_point(j + 1), target); }

    // The inner ends, ascending, of slices that cut [low, high] so that each holds an equal share of its `count`
    // eigenvalues; the top one has the rest too. For searches that go slice by slice: only the tests do.
    Array<double> slice_ends(double low, double high, i64 count, i64 slices) const
    {
        const i64 share = count / slices;
        Array<double> ends;
        for (i64 i = 1; i < slices; ++i) {
            const double last = ends.empty() ? low : ends.back();
            ends.push_back(largest_ ? locate(high, last, count - i * share) : locate(last, high, i * share));
        }
        return ends;
    }

private:
    // The same between a point with a smaller count and one with a larger.
    double locate(double below, double above, i64 target) const
    {
        if (!(std::trunc((*this)(above)) > double(target))) return above;
        // A cluster at the very end of the spectrum: the halving would leave an empty interval.
        if (!((*this)(below) < double(target))) return above;
        for (int halving = 0; halving < std::numeric_limits<double>::digits; ++halving) {
            const double middle = (below + above) / 2, count = std::trunc((*this)(middle));
            if (count == double(target)) return middle;
            (count > double(target) ? above : below) = middle;
        }
        return above;
    }

    // Lanczos's factors. Without them a crowd of eigenvalues makes the series swing all over the spectrum.
    static double damping(size_t k, size_t terms)
    {
        const double angle = std::numbers::pi * double(k) / double(terms);
        return std::sin(angle) / angle;
    }

    Mapping mapping_;
    bool largest_;
    Array<Complex> coefficients_;
};

}  // namespace vok::core::sparse
