#include "core/transforms/plan.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <numeric>

#include "core/transforms/butterflies.hpp"

namespace vok::core::fft {

namespace {

// One step for all transforms in an array of `length` points. With w = exp(-2 pi i / n) for n = radix * rest, point
// k + radix * q of a transform is the sum over p < rest of
//
//   w^(radix pq) * w^(pk) * (sum of x(p + rest * j) w^(rest jk) over j < radix),
//
// which leaves a transform of `rest` points p for each k.
template <i64 fixed_radix, class R> void run_step(const Step<R>& step, i64 length, i64 lanes, R* points)
{
    with_points(lanes, points, [&step, length]<class P>(P* x) {
        const i64 radix = fixed_radix ? fixed_radix : step.radix, rest = step.rest, plain = step.plain;
        const Complex<R>*const twiddles = step.twiddles.data(), *const roots = step.roots.data();
        const auto run = [=](P* first, auto turn) {
            P a[fixed_radix ? fixed_radix : largest_factor];
            a[0] = first[0];
#pragma GCC unroll 8
            for (i64 k = 1; k < radix; ++k) a[k] = first[rest * k];
            butterfly<fixed_radix>(radix, roots, a);
            first[0] = a[0];
#pragma GCC unroll 8
            for (i64 k = 1; k < radix; ++k) first[rest * k] = turn(a[k], k);
        };
        for (const P* const end = x + length; x != end; x += radix * rest) {
            const auto same = [](const P& a, i64) { return a; };
            run(x, same);
            for (i64 p = 1; p < plain; ++p) run(x + p, same);  // in blocks only
            for (i64 p = plain; p < rest; ++p)
                run(x + p, [=](const P& a, i64 k) { return a * twiddles[p * (radix - 1) + k - 1]; });
        }
    });
}

template <class R> void run_step(const Step<R>& step, i64 length, i64 lanes, R* points)
{
    with_radix(step.radix, [&](auto fixed_radix) { run_step<fixed_radix>(step, length, lanes, points); });
}

// Each point of an order becomes so many, which stand at these places behind it.
void refine(Array<i64>& order, const Array<i64>& places)
{
    Array<i64> refined;
    refined.reserve(order.size() * places.size());
    for (const i64 outer : order)
        for (const i64 place : places) refined.push_back(outer + place);
    order = std::move(refined);
}

}  // namespace

bool has_large_factor(i64 length)
{
    length >>= std::countr_zero(uint64_t(length));
    for (i64 factor = 3; factor <= largest_factor; factor += 2)
        while (length % factor == 0) length /= factor;
    return length > 1;
}

i64 step_count(i64 length)
{
    i64 count = 0;
    for (; length > 1; length /= next_radix(length)) ++count;
    return count;
}

std::complex<double> root_of_unity(i64 numerator, i64 denominator)
{
    // Reduced to an eighth of the circle, where sine and cosine are exact to the last bit or so.
    const i64 turn = numerator % denominator, eighth = 8 * turn / denominator;
    const i64 rest = 8 * turn - eighth * denominator;
    // The angle is rounded only once: the sine of M_PI / 6 is a little less than 1 / 2.
    const long double part = eighth % 2 ? denominator - rest : rest;
    const double angle = double(part / denominator * (std::numbers::pi_v<long double> / 4));
    double c = std::cos(angle), s = std::sin(angle);
    if ((eighth + 1) / 2 % 2) std::swap(c, s);
    if (eighth >= 2 && eighth < 6) c = -c;
    if (eighth >= 4) s = -s;
    return {c, -s};
}

template <class R> Array<Complex<R>> chirp_of(i64 length)
{
    Array<Complex<R>> chirp(length);
    for (i64 j = 0; j < length; ++j) chirp[j] = root_of_unity(i64(__int128(j) * j % (2 * length)), 2 * length);
    return chirp;
}

i64 convolution_length(i64 length)
{
    const auto shortest = [=](i64 odd) { return odd * i64(std::bit_ceil(uint64_t((2 * length - 2) / odd + 1))); };
    return std::min({shortest(1), shortest(3), shortest(5), shortest(7)});
}

template <class R> Array<Complex<R>> untangling_turns(i64 length)
{
    Array<Complex<R>> turns(length / 4 + 1);
    for (i64 k = 0; k <= length / 4; ++k) turns[k] = root_of_unity(4 * k + length, 4 * length);
    return turns;
}

template <class R> Plan<R>::Plan(i64 columns, const Lengths& lengths, i64 lanes) : length_(columns), lanes_(lanes)
{
    for (const i64 length : lengths) length_ *= length;
    if (has_large_factor(lengths[0])) {
        prepare_convolution();
        return;
    }
    // The last dimension comes first, so that each step leaves transforms whose points adjoin.
    i64 apart = length_;
    for (size_t i = lengths.size(); i-- > 0;) add_dimension(lengths[i], apart /= lengths[i]);
    Array<i64> places(columns);
    std::iota(places.begin(), places.end(), 0);
    for (Array<i64>& order : order_) refine(order, places);
}

// The steps along a dimension whose neighbours lie `apart`.
template <class R> void Plan<R>::add_dimension(i64 length, i64 apart)
{
    Array<i64> places{0};
    while (length > 1) {
        const i64 radix = next_radix(length), rest = length / radix;
        Step<R>& step = steps_.emplace_back(radix, rest * apart, apart);
        step.twiddles.reserve(step.rest * (radix - 1));
        for (i64 p = 0; p < step.rest; ++p)
            for (i64 k = 1; k < radix; ++k) step.twiddles.push_back(Complex<R>(root_of_unity(p / apart * k, length)));
        if (radix % 2)
            for (i64 k = 0; k < radix; ++k) step.roots.push_back(Complex<R>(root_of_unity(k, radix)));
        // Each step sorts the points by one more digit of their number, the lowest first.
        for (i64 k = 0, done = i64(places.size()); k < done * (radix - 1); ++k) places.push_back(places[k] + step.rest);
        length = rest;
    }
    add_places(std::move(places));
}

// Backward, point k of n stands where the forward transform leaves point n - k.
template <class R> void Plan<R>::add_places(Array<i64> places)
{
    refine(order_[0], places);
    std::reverse(places.begin() + 1, places.end());
    refine(order_[1], places);
}

template <class R> void Plan<R>::run(R* points, i64 groups) const
{
    if (inner_)
        for (i64 group = 0; group < groups; ++group) convolve(points + group * room());
    else if (!steps_.empty())
        run_from(0, points, groups);
}

// The steps from `first` on, for `count` transforms that lie one behind the other. Those that fit into the first cache
// go through all their steps before the next one begins.
template <class R> void Plan<R>::run_from(size_t first, R* points, i64 count) const
{
    const Step<R>& step = steps_[first];
    const i64 length = step.radix * step.rest, size = 2 * lanes_ * length;
    if (count * size * i64(sizeof(R)) <= first_cache_bytes || &step == &steps_.back()) {
        for (size_t next = first; next < steps_.size(); ++next) run_step(steps_[next], count * length, lanes_, points);
    } else if (count > 1) {
        for (i64 k = 0; k < count; ++k) run_from(first, points + k * size, 1);
    } else {
        run_step(step, length, lanes_, points);
        run_from(first + 1, points, step.radix);
    }
}

template <class R> void Plan<R>::prepare_convolution()
{
    const i64 size = convolution_length(length_);
    inner_ = std::make_unique<Plan>(size, lanes_);
    chirp_ = chirp_of<R>(length_);
    Array<R> points(inner_->room(), 0);
    for (i64 j = 0; j < length_; ++j)
        for (const i64 at : {j, (size - j) % size}) {
            points[2 * at * lanes_] = chirp_[j].real();
            points[(2 * at + 1) * lanes_] = -chirp_[j].imag();
        }
    inner_->run(points.data());
    kernel_.resize(size);
    for (i64 j = 0; j < size; ++j) {
        const i64 at = inner_->order(Direction::forward)[j];
        kernel_[j] = Complex<R>(points[2 * at * lanes_], points[(2 * at + 1) * lanes_]) / R(size);
    }
    Array<i64> places;
    for (i64 k = 0; k < length_; ++k) places.push_back(size + inner_->order(Direction::backward)[k]);
    add_places(std::move(places));
}

// With the chirp c, point k is c(k) * (sum of x(j) c(j) / c(k - j) over j). The transform of 1 / c stands in kernel_,
// and a second forward one, read in the order of the backward ones, leads back.
template <class R> void Plan<R>::convolve(R* points) const
{
    const i64 size = inner_->length_;
    with_points(lanes_, points, [this, size]<class P>(P* x) {
        for (i64 j = 0; j < length_; ++j) x[j] = x[j] * chirp_[j];
        std::fill(x + length_, x + size, P{});
    });
    inner_->run(points);
    with_points(lanes_, points, [this, size, order = inner_->order(Direction::forward)](auto* x) {
        for (i64 j = 0; j < size; ++j) x[size + j] = x[order[j]] * kernel_[j];
    });
    inner_->run(points + inner_->room());
    with_points(lanes_, points, [this, order = order(Direction::forward)](auto* x) {
        for (i64 k = 0; k < length_; ++k) x[order[k]] = x[order[k]] * chirp_[k];
    });
}

template <class R>
RealPlan<R>::RealPlan(const Lengths& lengths, i64 lanes)
    : length_(lengths[0]), plan_(length_ % 2 ? length_ : length_ / 2, lanes)
{
    const i64 *const forward = plan_.order(Direction::forward), *const backward = plan_.order(Direction::backward);
    for (i64 k = 0; 2 * k < length_; ++k) point_order_.push_back(forward[k]);
    if (length_ % 2 == 0) {
        turns_ = untangling_turns<R>(length_);
        point_order_.push_back(plan_.room() / (2 * lanes));
    }
    for (i64 k = 0; k < length_; ++k) {
        packed_order_.push_back(2 * point_order_[(k + 1) / 2] + (k && k % 2 == 0));
        value_order_.push_back(length_ % 2 ? 2 * backward[k] : 2 * backward[k / 2] + k % 2);
    }
    if (lengths.size() > 1) add_dimensions({lengths.begin() + 1, lengths.end()});
}

template <class R> void RealPlan<R>::add_dimensions(const Lengths& others)
{
    const i64 columns = length_ / 2 + 1;
    others_.emplace(columns, others, lanes());
    rows_ = others_->length() / columns;
    Array<i64> points, values;
    for (i64 row = 0; row < rows_; ++row) {
        const i64 spectrum = spectra() / (2 * lanes()) + others_->order(Direction::forward)[row * columns];
        const i64 line = others_->order(Direction::backward)[row * columns] / columns * plan_.length();
        for (i64 k = 0; k < columns; ++k) points.push_back(spectrum + (length_ % 2 ? k : point_order_[k]));
        for (i64 k = 0; k < length_; ++k) values.push_back(2 * line + value_order_[k]);
    }
    point_order_ = std::move(points);
    value_order_ = std::move(values);
}

template <class R> void RealPlan<R>::forward(R* values) const
{
    const i64 n = length_, half = n / 2, rows = rows_, width = plan_.length(), last = plan_.room() / (2 * lanes());
    if (n % 2)
        with_points(lanes(), values, [=]<class P>(P* x) {
            for (i64 k = n * rows - 1; k >= 0; --k) x[k] = P::real(k % 2 ? x[k / 2].im : x[k / 2].re);
        });
    plan_.run(values, rows);
    if (n % 2 && !others_) return;
    const i64* const order = plan_.order(Direction::forward);
    with_points(lanes(), values, [=, spectra = spectra(), turns = turns_.data()]<class P>(P* x) {
        if (!spectra) return untangle_line(half, order, last, turns, x, x);  // quicker when it's known to be one place
        P* spectrum = x + spectra / (2 * P::lanes);
        for (i64 row = 0; row < rows; ++row, x += width, spectrum += half + 1)
            if (n % 2)
                for (i64 k = 0; k <= half; ++k) spectrum[k] = x[order[k]];
            else
                untangle_line(half, order, last, turns, x, spectrum);
    });
    if (others_) others_->run(values + spectra());
}

template <class R> void RealPlan<R>::backward(R* points) const
{
    if (others_) others_->run(points + spectra());
    const i64 n = length_, half = n / 2, rows = rows_, width = plan_.length();
    with_points(lanes(), points, [=, spectra = spectra(), turns = turns_.data()]<class P>(P* x) {
        if (!spectra) return n % 2 ? mirror_line(n, x, x) : tangle_line(half, turns, x, x);
        const P* spectrum = x + spectra / (2 * P::lanes);
        for (i64 row = 0; row < rows; ++row, x += width, spectrum += half + 1)
            n % 2 ? mirror_line(n, spectrum, x) : tangle_line(half, turns, spectrum, x);
    });
    plan_.run(points, rows);
}

template Array<Complex<float>> chirp_of(i64);
template Array<Complex<double>> chirp_of(i64);
template Array<Complex<float>> untangling_turns(i64);
template Array<Complex<double>> untangling_turns(i64);
template class Plan<float>;
template class Plan<double>;
template class RealPlan<float>;
template class RealPlan<double>;

}  // namespace vok::core::fft
