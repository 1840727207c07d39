// Fourier transforms of several lines at once. Each register holds one point of as many lines, so that the
// lines are transformed side by side without a single shuffle. Any length works: factors up to 31 have
// their own step, lengths with larger ones go through a convolution of a good length.
#pragma once

#include <vok/types.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <memory>
#include <utility>
#include <vector>

namespace vok::core::fft {

enum class Direction { forward = -1, backward = 1 };  // the sign of the exponent

template <class R> struct Wide {
    using type [[gnu::vector_size(32)]] = R;
};
template <class R> using Lanes = typename Wide<R>::type;
template <class R> constexpr i64 lanes = 32 / sizeof(R);

// One complex point of every line.
template <class R> struct Point {
    Lanes<R> re, im;

    friend Point operator+(Point a, Point b) { return {a.re + b.re, a.im + b.im}; }
    friend Point operator-(Point a, Point b) { return {a.re - b.re, a.im - b.im}; }
    friend Point operator*(Point a, R factor) { return {a.re * factor, a.im * factor}; }
    friend Point operator*(Point a, std::complex<R> w)
    {
        return {a.re * w.real() - a.im * w.imag(), a.re * w.imag() + a.im * w.real()};
    }
};

// exp(-2 pi i * numerator / denominator), for any numerator that isn't negative.
inline std::complex<double> root_of_unity(i64 numerator, i64 denominator)
{
    // Reduced to an eighth of the circle, where sine and cosine are exact to the last bit or so.
    const i64 turn = numerator % denominator, eighth = 8 * turn / denominator;
    const i64 rest = 8 * turn - eighth * denominator;
    const double angle = double(eighth % 2 ? denominator - rest : rest) / double(denominator) * (M_PI / 4);
    double c = std::cos(angle), s = std::sin(angle);
    if ((eighth + 1) / 2 % 2) std::swap(c, s);
    if (eighth >= 2 && eighth < 6) c = -c;
    if (eighth >= 4) s = -s;
    return {c, -s};
}

template <Direction direction, class R> std::complex<R> directed(std::complex<R> w)
{
    return direction == Direction::forward ? w : std::conj(w);
}

// a * exp(direction * i * pi / 2)
template <Direction direction, class R> Point<R> quarter_turn(Point<R> a)
{
    return direction == Direction::forward ? Point<R>{a.im, -a.re} : Point<R>{-a.im, a.re};
}

constexpr i64 largest_factor = 31;

template <class R> class Plan {
public:
    explicit Plan(i64 length) : length_(length)
    {
        i64 rest = length;
        const auto take = [&](i64 radix) {
            while (rest % radix == 0) {
                add_step(radix, rest);
                rest /= radix;
            }
        };
        take(4);
        take(2);
        for (i64 radix = 3; radix <= largest_factor; radix += 2) take(radix);
        if (rest > 1) prepare_convolution();
    }

    i64 length() const { return length_; }

    // How many points each of the two arrays of run() must have room for.
    i64 room() const { return inner_ ? inner_->length_ : length_; }

    // Transforms the lines in x, with y as workspace, and returns the one of both that holds the result.
    template <Direction direction> Point<R>* run(Point<R>* x, Point<R>* y) const
    {
        if (inner_) return convolve<direction>(x, y);
        i64 before = 1;
        for (const Step& step : steps_) {
            run_step<direction>(step, before, x, y);
            before *= step.radix;
            std::swap(x, y);
        }
        return x;
    }

    Point<R>* run(Direction direction, Point<R>* x, Point<R>* y) const
    {
        return direction == Direction::forward ? run<Direction::forward>(x, y) : run<Direction::backward>(x, y);
    }

private:
    // Cuts transforms of radix * rest points into `radix` ones of `rest` points.
    struct Step {
        i64 radix, rest;
        std::vector<std::complex<R>> twiddles;  // radix - 1 for each of the `rest` points
        std::vector<std::complex<R>> roots;     // of order radix, for odd ones
    };

    void add_step(i64 radix, i64 length)
    {
        Step step{radix, length / radix, {}, {}};
        for (i64 p = 0; p < step.rest; ++p)
            for (i64 k = 1; k < radix; ++k) step.twiddles.emplace_back(root_of_unity(p * k, length));
        if (radix % 2)
            for (i64 k = 0; k < radix; ++k) step.roots.emplace_back(root_of_unity(k, radix));
        steps_.push_back(std::move(step));
    }

    template <Direction direction> static void run_step(const Step& step, i64 before, const Point<R>* x, Point<R>* y)
    {
        switch (step.radix) {
            case 2:
                return each_butterfly<direction, 2>(step, before, x, y, [](Point<R>* a) {
                    const Point<R> sum = a[0] + a[1];
                    a[1] = a[0] - a[1];
                    a[0] = sum;
                });
            case 4:
                return each_butterfly<direction, 4>(step, before, x, y, [](Point<R>* a) {
                    const Point<R> even = a[0] + a[2], odd = a[1] + a[3], difference = a[0] - a[2];
                    const Point<R> turned = quarter_turn<direction>(a[1] - a[3]);
                    a[0] = even + odd;
                    a[1] = difference + turned;
                    a[2] = even - odd;
                    a[3] = difference - turned;
                });
            case 3:
                return run_odd_step<direction, 3>(step, before, x, y);
            case 5:
                return run_odd_step<direction, 5>(step, before, x, y);
            case 7:
                return run_odd_step<direction, 7>(step, before, x, y);
            default:
                return run_odd_step<direction, 0>(step, before, x, y);
        }
    }

    template <Direction direction, i64 fixed_radix>
    static void run_odd_step(const Step& step, i64 before, const Point<R>* x, Point<R>* y)
    {
        const i64 radix = fixed_radix ? fixed_radix : step.radix;
        each_butterfly<direction, fixed_radix>(step, before, x, y, [radix, &step](Point<R>* a) {
            // Points k and radix - k share the products of their sums and differences.
            const i64 half = radix / 2;
            Point<R> sums[largest_factor / 2 + 1], differences[largest_factor / 2 + 1];
            Point<R> total = a[0];
#pragma GCC unroll 4
            for (i64 j = 1; j <= half; ++j) {
                sums[j] = a[j] + a[radix - j];
                differences[j] = quarter_turn<direction>(a[j] - a[radix - j]);
                total = total + sums[j];
            }
            const Point<R> first = a[0];
            a[0] = total;
#pragma GCC unroll 4
            for (i64 k = 1; k <= half; ++k) {
                Point<R> even = first, odd{};
#pragma GCC unroll 4
                for (i64 j = 1; j <= half; ++j) {
                    const std::complex<R> root = step.roots[size_t(j * k % radix)];
                    even = even + sums[j] * root.real();
                    odd = odd - differences[j] * root.imag();
                }
                a[k] = even + odd;
                a[radix - k] = even - odd;
            }
        });
    }

    // A radix known to the compiler makes loops that it unrolls; 0 stands for any.
    template <Direction direction, i64 fixed_radix, class Butterfly>
    static void each_butterfly(const Step& step, i64 before, const Point<R>* x, Point<R>* y, const Butterfly& butterfly)
    {
        const i64 radix = fixed_radix ? fixed_radix : step.radix;
        if (radix < 2) return;
        const std::complex<R>* twiddles = step.twiddles.data();
        for (i64 p = 0; p < step.rest; ++p, twiddles += radix - 1)
            for (i64 q = 0; q < before; ++q) {
                Point<R> a[largest_factor];
#pragma GCC unroll 8
                for (i64 k = 0; k < radix; ++k) a[k] = x[q + before * (p + step.rest * k)];
                butterfly(a);
                Point<R>* const target = y + q + before * radix * p;
                target[0] = a[0];
#pragma GCC unroll 8
                for (i64 k = 1; k < radix; ++k) target[before * k] = a[k] * directed<direction>(twiddles[k - 1]);
            }
    }

    // With jk = (j^2 + k^2 - (k - j)^2) / 2 the transform is a convolution with a chirp.
    void prepare_convolution()
    {
        steps_.clear();
        i64 size = 4;
        while (size < 2 * length_ - 1) size *= 2;
        inner_ = std::make_unique<Plan>(size);
        for (i64 j = 0; j < length_; ++j)
            chirp_.emplace_back(root_of_unity(i64(__int128(j) * j % (2 * length_)), 2 * length_));
        std::vector<Point<R>> x(static_cast<size_t>(size)), y(x.size());
        for (i64 j = 0; j < length_; ++j) {
            const std::complex<R> value = std::conj(chirp_[size_t(j)]);
            x[size_t(j)] = x[size_t(j ? size - j : 0)] = {value.real() + Lanes<R>{}, value.imag() + Lanes<R>{}};
        }
        const Point<R>* result = inner_->template run<Direction::forward>(x.data(), y.data());
        for (i64 j = 0; j < size; ++j) kernel_.emplace_back(result[j].re[0] / R(size), result[j].im[0] / R(size));
    }

    template <Direction direction> Point<R>* convolve(Point<R>* x, Point<R>* y) const
    {
        const i64 size = inner_->length_;
        for (i64 j = 0; j < length_; ++j) x[j] = x[j] * directed<direction>(chirp_[size_t(j)]);
        std::fill(x + length_, x + size, Point<R>{});
        Point<R>* const spectrum = inner_->template run<Direction::forward>(x, y);
        for (i64 j = 0; j < size; ++j) spectrum[j] = spectrum[j] * directed<direction>(kernel_[size_t(j)]);
        Point<R>* const result = inner_->template run<Direction::backward>(spectrum, spectrum == x ? y : x);
        for (i64 j = 0; j < length_; ++j) result[j] = result[j] * directed<direction>(chirp_[size_t(j)]);
        return result;
    }

    i64 length_;
    std::vector<Step> steps_;
    std::unique_ptr<Plan> inner_;  // set when the length has a large prime factor
    std::vector<std::complex<R>> chirp_, kernel_;
};

}  // namespace vok::core::fft
