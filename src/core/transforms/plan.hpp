// Fourier transforms of several lines at once. Each register holds one point of as many lines, so that the
// lines are transformed side by side without a single shuffle, and no line ever meets another. Any length works:
// factors up to 31 have their own step, lengths with larger ones go through a convolution of a good length.
#pragma once

#include <vok/types.h>

#include <complex>
#include <memory>
#include <optional>
#include <vector>

#include "common/array.hpp"

namespace vok::core::fft {

enum class Direction { forward = -1, backward = 1 };  // the sign of the exponent

constexpr i64 largest_factor = 31;

// Data that is soon used again takes no more than this of a core's first and second cache.
constexpr i64 first_cache_bytes = 32 << 10, second_cache_bytes = 512 << 10;

// Whether a prime factor is larger than largest_factor.
bool has_large_factor(i64 length);

// How many steps the plan of such a line has.
i64 step_count(i64 length);

// exp(-2 pi i * numerator / denominator), for any numerator that isn't negative.
std::complex<double> root_of_unity(i64 numerator, i64 denominator);

// With jk = (j^2 + k^2 - (k - j)^2) / 2 a transform is a convolution with the conjugate of this chirp,
// exp(-i pi j^2 / length), between two multiplications by it.
template <class R> Array<std::complex<R>> chirp_of(i64 length);

// The length at which that convolution is done.
i64 convolution_length(i64 length);

// The turns of untangle() for a real line of this even length, up to the middle of its spectrum.
template <class R> Array<std::complex<R>> untangling_turns(i64 length);

// Cuts transforms of radix * rest points into `radix` ones of `rest` points.
template <class R> struct Step {
    i64 radix, rest;
    i64 plain;                        // the first so many of the `rest` points need no twiddles
    Array<std::complex<R>> twiddles;  // radix - 1 for each of the `rest` points
    Array<std::complex<R>> roots;     // of order radix, for odd ones
};

// Of the dimensions of a block, beginning with the one whose neighbours adjoin.
using Lengths = std::vector<i64>;

// The arrays of the plans hold Points (lanes.hpp), and their sizes count real values.
template <class R> class Plan {
public:
    Plan(i64 length, i64 lanes) : Plan(1, {length}, lanes) {}
    // A block instead of a line, or so many columns of it side by side. Only lines may have large factors.
    Plan(i64 columns, const Lengths& lengths, i64 lanes);

    i64 length() const { return length_; }
    i64 lanes() const { return lanes_; }
    i64 room() const { return inner_ ? 2 * inner_->room() : 2 * lanes_ * length_; }

    // Transforms the lines in place, in groups that lie room() apart. Point k of the result is left at
    // order(direction)[k]: both directions are the same work, one result being the other read backward.
    void run(R* points, i64 groups = 1) const;
    const std::vector<Step<R>>& steps() const { return steps_; }
    const i64* order(Direction direction) const { return order_[direction == Direction::backward].data(); }

private:
    void add_dimension(i64 length, i64 apart);
    void add_places(Array<i64> places);
    void run_from(size_t step, R* points, i64 count) const;
    void prepare_convolution();
    void convolve(R* points) const;

    i64 length_, lanes_;
    std::vector<Step<R>> steps_;
    Array<i64> order_[2] = {{0}, {0}};
    std::unique_ptr<Plan> inner_;  // set when the length has a large prime factor
    Array<std::complex<R>> chirp_, kernel_;
};

// Real lines and the length / 2 + 1 points of their spectra. An even length costs half as much as a complex line. In a
// block, the spectra of its rows go through the other dimensions.
template <class R> class RealPlan {
public:
    RealPlan(i64 length, i64 lanes) : RealPlan(Lengths{length}, lanes) {}
    RealPlan(const Lengths& lengths, i64 lanes);

    i64 length() const { return length_; }
    i64 lanes() const { return plan_.lanes(); }
    i64 room() const { return spectra() + (others_ ? others_->room() : plan_.room() + 2 * lanes()); }

    // From one Vector for each value to the spectrum, whose point k is left at point_order()[k].
    void forward(R* values) const;
    const i64* point_order() const { return point_order_.data(); }
    // The same for the values of a packed spectrum, each of which is left in a Vector.
    const i64* packed_order() const { return packed_order_.data(); }

    // From the spectrum, which stands spectra() behind the start, to the values, of which number k is left in the
    // Vector at value_order()[k]. The points that are their own mirror image count as real.
    void backward(R* points) const;
    i64 spectra() const { return others_ ? rows_ * plan_.room() : 0; }
    const i64* value_order() const { return value_order_.data(); }

    // Of the complex line that a row is transformed as, and the turns of untangle() for an even row.
    const std::vector<Step<R>>& steps() const { return plan_.steps(); }
    const std::complex<R>* turns() const { return turns_.data(); }

private:
    void add_dimensions(const Lengths& others);

    i64 length_, rows_ = 1;  // of the rows, and how many there are
    Plan<R> plan_;
    std::optional<Plan<R>> others_;  // along the other dimensions
    Array<std::complex<R>> turns_;
    Array<i64> point_order_, packed_order_, value_order_;
};

}  // namespace vok::core::fft
