// The search for an interval at one end of the spectrum that holds the wanted eigenvalues.
#pragma once

#include <optional>

#include "layer/sparse/eigen/chebyshev.hpp"

namespace vok::sparse::eigen {

template <class T> struct Interval {
    T low, high;
};

template <class T> class IntervalSearch {
public:
    // Finds an interval for so many values and a margin. Where they can be counted it holds no fewer than wanted.
    IntervalSearch(Operator<T>& op, bool largest, i64 wanted);

    // Holds all eigenvalues.
    Interval<T> enclosure() const { return enclosure_; }
    Interval<T> interval() const { return ordered(outer_end_); }
    // What residuals are measured by.
    T scale() const { return std::max(std::abs(outer_end_), std::abs(inner_end_)); }
    // The largest size of any eigenvalue, or a little more.
    T norm() const { return std::max(std::abs(enclosure_.low), std::abs(enclosure_.high)); }
    // The eigenvalues in the interval. Those of a Gram operator aren't counted.
    i64 count() const { return count_; }

    // Moves the inner end inwards; false if there is nothing more to gain.
    bool widen();

private:
    void enclose();
    void estimate_counts();
    void place_inner_end();
    void adjust_by_counts();
    i64 beyond(T point) const;

    T wanted_end() const { return largest_ ? enclosure_.high : enclosure_.low; }
    Interval<T> ordered(T outer) const
    {
        return largest_ ? Interval<T>{inner_end_, outer} : Interval<T>{outer, inner_end_};
    }

    Operator<T>& op_;
    const bool largest_;
    i64 wanted_, target_, count_ = 0;
    Interval<T> enclosure_{};
    Mapping mapping_{};
    T outer_end_ = 0, inner_end_ = 0;

    std::optional<core::sparse::CountSeries> series_;
    Array<std::complex<double>> table_;
};

extern template class IntervalSearch<float>;
extern template class IntervalSearch<double>;

}  // namespace vok::sparse::eigen
