// Lines of complex numbers in memory: how they get into registers and back, and the transform of whole
// sets of them.
#pragma once

#include "core/transforms/copies.hpp"
#include "core/transforms/fft.hpp"

namespace vok::core::fft {

// `step` lies between the points of a line, `distance` between neighbouring lines.
template <class R> struct Lines {
    std::complex<R>* x;
    i64 step, distance;

    Lines from(i64 line) const { return {x + line * distance, step, distance}; }
};

template <class R, int... i> Point<R> split_pairs(Lanes<R> a, Lanes<R> b, std::integer_sequence<int, i...>)
{
    return {__builtin_shufflevector(a, b, 2 * i...), __builtin_shufflevector(a, b, (2 * i + 1)...)};
}

template <class R, int... i> void join_pairs(Point<R> point, Lanes<R>* pairs, std::integer_sequence<int, i...>)
{
    constexpr int count = lanes<R>;
    pairs[0] = __builtin_shufflevector(point.re, point.im, (i / 2 + i % 2 * count)...);
    pairs[1] = __builtin_shufflevector(point.re, point.im, (i / 2 + count / 2 + i % 2 * count)...);
}

template <class R> using EachLane = std::make_integer_sequence<int, int(lanes<R>)>;

// Loads the first `count` lines, n points each; lanes without a line become 0.
template <class R> void load(i64 n, Lines<R> lines, i64 count, Point<R>* points)
{
    using InMemory [[gnu::aligned(alignof(R)), gnu::may_alias]] = Lanes<R>;
    R* const values = reinterpret_cast<R*>(points);
    if (count == lanes<R> && lines.step == 1) {
        trans::transpose(2 * n, count, reinterpret_cast<const R*>(lines.x), 2 * lines.distance, values, count);
    } else if (count == lanes<R> && lines.distance == 1) {
        for (i64 k = 0; k < n; ++k) {
            const InMemory* pairs = reinterpret_cast<const InMemory*>(lines.x + k * lines.step);
            points[k] = split_pairs<R>(pairs[0], pairs[1], EachLane<R>());
        }
    } else {
        std::fill_n(points, n, Point<R>{});
        for (i64 line = 0; line < count; ++line)
            for (i64 k = 0; k < n; ++k) {
                const std::complex<R> value = lines.x[k * lines.step + line * lines.distance];
                points[k].re[line] = value.real();
                points[k].im[line] = value.imag();
            }
    }
}

template <class R> void store(i64 n, const Point<R>* points, Lines<R> lines, i64 count)
{
    using InMemory [[gnu::aligned(alignof(R)), gnu::may_alias]] = Lanes<R>;
    const R* const values = reinterpret_cast<const R*>(points);
    if (count == lanes<R> && lines.step == 1) {
        trans::transpose(count, 2 * n, values, count, reinterpret_cast<R*>(lines.x), 2 * lines.distance);
    } else if (count == lanes<R> && lines.distance == 1) {
        for (i64 k = 0; k < n; ++k) {
            Lanes<R> pairs[2];
            join_pairs<R>(points[k], pairs, EachLane<R>());
            InMemory* target = reinterpret_cast<InMemory*>(lines.x + k * lines.step);
            target[0] = pairs[0];
            target[1] = pairs[1];
        }
    } else {
        for (i64 line = 0; line < count; ++line)
            for (i64 k = 0; k < n; ++k)
                lines.x[k * lines.step + line * lines.distance] = {points[k].re[line], points[k].im[line]};
    }
}

// The same for real lines: the real and the imaginary lanes carry one each. A line's values are `step`
// apart, neighbouring lines `distance`.
template <class R> void load_real(i64 n, const R* x, i64 step, i64 distance, i64 count, Point<R>* points)
{
    constexpr i64 width = 2 * lanes<R>;
    R* const values = reinterpret_cast<R*>(points);
    if (count == width && step == 1) return trans::transpose(n, width, x, distance, values, width);
    if (count == width && distance == 1) {
        for (i64 k = 0; k < n; ++k) std::copy_n(x + k * step, width, values + k * width);
        return;
    }
    for (i64 k = 0; k < n; ++k) {
        for (i64 line = 0; line < count; ++line) values[line + k * width] = x[k * step + line * distance];
        std::fill(values + count + k * width, values + (k + 1) * width, R(0));
    }
}

template <class R> void store_real(i64 n, const Point<R>* points, R* x, i64 step, i64 distance, i64 count)
{
    constexpr i64 width = 2 * lanes<R>;
    const R* const values = reinterpret_cast<const R*>(points);
    if (count == width && step == 1) return trans::transpose(width, n, values, width, x, distance);
    if (count == width && distance == 1) {
        for (i64 k = 0; k < n; ++k) std::copy_n(values + k * width, width, x + k * step);
        return;
    }
    for (i64 k = 0; k < n; ++k)
        for (i64 line = 0; line < count; ++line) x[k * step + line * distance] = values[line + k * width];
}

// All powers of a root of unity out of two short tables.
template <class R> class Roots {
public:
    explicit Roots(i64 order) : fine_(1)
    {
        while (fine_ * fine_ < order) fine_ *= 2;
        for (i64 i = 0; i < fine_; ++i) low_.push_back(root_of_unity(i, order));
        for (i64 i = 0; i < order; i += fine_) high_.push_back(root_of_unity(i, order));
    }
    std::complex<double> operator[](i64 power) const
    {
        return product(low_[size_t(power % fine_)], high_[size_t(power / fine_)]);
    }

    // Multiplies point k of line j by the power j * k, for lines first, first + 1, ...; j * k stays below
    // the order for the lines that exist.
    void turn(i64 first, i64 count, i64 n, Direction direction, Point<R>* points) const
    {
        // Powers within a run of points are made once; each run starts from a power of its own.
        constexpr i64 run = 16;
        Point<R> within[run];
        const auto power = [&](i64 k) {
            Point<R> result{};
            for (i64 line = 0; line < count; ++line) {
                const std::complex<double> root = (*this)[(first + line) * k];
                result.re[line] = R(root.real());
                result.im[line] = R(direction == Direction::forward ? root.imag() : -root.imag());
            }
            return result;
        };
        const auto times = [](Point<R> a, Point<R> b) {
            return Point<R>{a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
        };
        for (i64 k = 0; k < std::min(run, n); ++k) within[k] = power(k);
        for (i64 start = 0; start < n; start += run) {
            const Point<R> base = power(start);
            for (i64 k = start; k < std::min(start + run, n); ++k)
                points[k] = times(points[k], times(base, within[k - start]));
        }
    }

private:
    i64 fine_;
    std::vector<std::complex<double>> low_, high_;
};

// One sweep over a set of lines: load, transform, scale, store.
template <class R> struct Sweep {
    const Plan<R>& plan;
    Direction direction;
    R scale = 1;
    const Roots<R>* roots = nullptr;  // for the sweep between the halves of a long transform

    // How many lines run() takes at once. Where the points of a line lie far apart, its neighbours share the
    // way there: this many are copied to and from a place in the cache.
    i64 width() const
    {
        constexpr i64 row_bytes = 512, cached_bytes = 1 << 20, size = sizeof(std::complex<R>);
        const i64 lines = std::min(row_bytes / size, cached_bytes / size / plan.length());
        return std::max(lines / lanes<R> * lanes<R>, lanes<R>);
    }

    // How many points the workspace of run() holds.
    i64 workspace() const { return 2 * plan.room() + plan.length() * width() / lanes<R>; }

    // Transforms `count` lines from `first` on.
    void run(Lines<R> from, Lines<R> to, i64 first, i64 count, Point<R>* workspace) const
    {
        const Lines<R> near{reinterpret_cast<std::complex<R>*>(workspace + 2 * plan.room()), count, 1};
        const auto is_far = [count](Lines<R> lines) {
            return count > lanes<R> && lines.distance == 1 && lines.step > count;
        };
        const auto copy = [&](Lines<R> x, Lines<R> y) {
            for (i64 k = 0; k < plan.length(); ++k) std::copy_n(x.x + k * x.step, count, y.x + k * y.step);
        };
        const Lines<R> source = from.from(first), target = to.from(first);
        if (is_far(source)) copy(source, near);
        for (i64 line = 0; line < count; line += lanes<R>)
            run_lanes((is_far(source) ? near : source).from(line), (is_far(target) ? near : target).from(line),
                      first + line, std::min(lanes<R>, count - line), workspace);
        if (is_far(target)) copy(near, target);
    }

private:
    void run_lanes(Lines<R> from, Lines<R> to, i64 number, i64 count, Point<R>* workspace) const
    {
        const i64 n = plan.length();
        load(n, from, count, workspace);
        Point<R>* const result = plan.run(direction, workspace, workspace + plan.room());
        if (roots) roots->turn(number, count, n, direction, result);
        if (scale != R(1))
            for (i64 k = 0; k < n; ++k) result[k] = result[k] * scale;
        store(n, result, to, count);
    }
};

// A single line has no neighbours to fill the lanes with. It is cut into first * second points: the lines
// of a matrix are transformed down, turned, and then transformed across.
template <class R> struct SingleLine {
    explicit SingleLine(i64 length) : first(cut(length)), second(length / first.length()), roots(length) {}

    // How many points both sweeps need for one set of lanes.
    i64 workspace() const { return 2 * std::max(first.room(), second.room()); }

    // The largest factor that isn't above the square root.
    static i64 cut(i64 length)
    {
        i64 best = 1;
        for (i64 factor = 1; factor * factor <= length; ++factor)
            if (length % factor == 0) best = factor;
        return best;
    }

    // Calls run(sweep, from, to, lines) for both halves and returns its first status above 0. `between` has
    // room for the whole line.
    template <class Run>
    i32 transform(Direction direction, R scale, Lines<R> from, Lines<R> to, std::complex<R>* between,
                  const Run& run) const
    {
        const i64 n1 = first.length(), n2 = second.length();
        const i32 status = run(Sweep<R>{first, direction, 1, &roots}, Lines<R>{from.x, n2 * from.step, from.step},
                               Lines<R>{between, n2, 1}, n2);
        if (status) return status;
        return run(Sweep<R>{second, direction, scale}, Lines<R>{between, 1, n2}, Lines<R>{to.x, n1 * to.step, to.step},
                   n1);
    }

    Plan<R> first, second;
    Roots<R> roots;
};

}  // namespace vok::core::fft
