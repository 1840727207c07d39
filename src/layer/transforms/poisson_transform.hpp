// Trigonometric transforms of all grid lines along one direction.
#pragma once

#include "core/transforms/copies.hpp"
#include "layer/transforms/poisson.hpp"

namespace vok::poisson {

// Where in param_int a pass finds the parameters of a transform, and the place of its real ones.
struct Place {
    i64 integers, reals;
};
struct Places {
    Place own, even;
};
constexpr Places first_direction{{VOK_PDEPL_FIRST, VOK_PDEPL_FIRST_REALS},
                                 {VOK_PDEPL_FIRST_EVEN, VOK_PDEPL_FIRST_EVEN_REALS}},
    second_direction{{VOK_PDEPL_SECOND, VOK_PDEPL_SECOND_REALS}, {VOK_PDEPL_SECOND_EVEN, VOK_PDEPL_SECOND_EVEN_REALS}};

// One point of as many lines as fill the core's widest registers.
template <class R> struct Across {
    static constexpr i64 width = 64 / sizeof(R);
    using Half [[gnu::vector_size(32)]] = R;

    Half low, high;

    friend Across operator+(Across a, Across b) { return {a.low + b.low, a.high + b.high}; }
    friend Across operator-(Across a, Across b) { return {a.low - b.low, a.high - b.high}; }
    friend Across operator*(Across a, R factor) { return {a.low * factor, a.high * factor}; }

    // n points of `count` lines, whose points or whose neighbours adjoin.
    static void load(i64 n, const R* x, i64 step, i64 distance, i64 count, Across* points)
    {
        R* const values = reinterpret_cast<R*>(points);
        if (distance != 1) return core::trans::transpose(n, count, x, distance, values, width);
        copy_rows(n, count, x, step, values, width);
    }
    static void store(i64 n, const Across* points, R* x, i64 step, i64 distance, i64 count)
    {
        const R* const values = reinterpret_cast<const R*>(points);
        if (distance != 1) return core::trans::transpose(count, n, values, width, x, distance);
        copy_rows(n, count, values, width, x, step);
    }

private:
    static void copy_rows(i64 n, i64 count, const R* x, i64 from, R* y, i64 to)
    {
        for (i64 k = 0; k < n; ++k)
            if (count == width)
                std::memcpy(y + k * to, x + k * from, sizeof(Across));
            else
                std::copy_n(x + k * from, count, y + k * to);
    }
};

// The core's transforms as the record describes them.
template <class R> struct CoreTransforms {
    const vok_pdepl_thread_params& grid;
    void* handle;
    i64 length;  // of the arrays that they get
    bool failed = false;

    void run(Place place, bool forward, Across<R>* f, i64 count)
    {
        const R* const reals = Arrays<R>{grid}.param;
        i64 status = 0;
        routine(forward)(reinterpret_cast<R*>(f), count, length, Across<R>::width, &handle,
                         grid.param_int + place.integers, reals ? reals + grid.param_int[place.reals] - 1 : nullptr,
                         &status);
        failed |= status != 0;
    }

private:
    static auto routine(bool forward)
    {
        if constexpr (std::is_same_v<R, double>)
            return forward ? vok_pdett_d_forward_trig_transform_lines : vok_pdett_d_backward_trig_transform_lines;
        else
            return forward ? vok_pdett_s_forward_trig_transform_lines : vok_pdett_s_backward_trig_transform_lines;
    }
};

template <class R> struct LineTransform {
    using Point = Across<R>;

    Ends ends;
    bool forward;
    i64 n, edge;
    // The ends of a line stay consistent after each pass: a Dirichlet end becomes 0, periodic ones are equal.
    // Single precision in three dimensions leaves that to the caller.
    bool settles_ends;
    Places places;
    CoreTransforms<R>& transforms;

    // f holds points 0 to n of `lines` lines; a and b have room for a transform each.
    void run(Point* f, Point* a, Point* b, i64 lines) const
    {
        if (ends.periodic())
            run_periodic(f, a, b, lines);
        else
            run_open(f, a, lines);
    }

private:
    void run_open(Point* f, Point* a, i64 lines) const
    {
        const bool dirichlet = ends.first == End::dirichlet && ends.last == End::dirichlet;
        const bool neumann = ends.first == End::neumann && ends.last == End::neumann;
        // Transforms start at a Neumann end, so that a line with the other order is read backwards.
        const bool reversed = ends.first == End::dirichlet && ends.last == End::neumann;
        const i64 offset = dirichlet, first = dirichlet ? 1 - edge : 0;
        const i64 count = dirichlet ? n - 1 + 2 * edge : neumann ? n + 1 : n + edge;
        for (i64 m = 0; m < count; ++m) a[m + offset] = f[reversed && forward ? n - m : m + first];
        // The right side is halved at Neumann ends, for the sake of the systems that are solved.
        if (forward && !dirichlet) a[0] = a[0] + a[0];
        if (forward && neumann) a[n] = a[n] + a[n];
        transforms.run(places.own, forward, a, lines);
        for (i64 m = 0; m < count; ++m) f[reversed && !forward ? n - m : m + first] = a[m + offset];
        if (reversed && !forward && settles_ends) f[0] = Point{};
    }

    // With h = period / 2, f(j) is the sum over k of a(k) cos(pi jk / h) + b(k) sin(pi jk / h), and f(period - j) the
    // same with a minus: half their sum has the cosine transform a, half their difference the sine transform b. a lies
    // in front, b behind it in reverse.
    void run_periodic(Point* f, Point* a, Point* b, i64 lines) const
    {
        const i64 period = n + edge, half = period / 2;
        for (i64 k = 1; k < half; ++k) {
            a[k] = forward ? f[k] + f[period - k] : f[k];
            b[k] = forward ? f[k] - f[period - k] : f[period - k];
        }
        a[0] = forward ? f[0] + f[settles_ends ? n : 0] : f[0];
        a[half] = forward ? f[half] + f[half] : f[half];
        b[0] = b[half] = Point{};
        transforms.run(places.even, forward, a, lines);
        transforms.run(places.own, forward, b, lines);
        if (forward) {
            for (i64 k = 1; k < half; ++k) {
                f[k] = a[k] * R(0.5);
                f[period - k] = b[k] * R(0.5);
            }
            f[0] = a[0] * R(0.5);
            f[half] = a[half] * R(0.5);
            if (settles_ends) f[n] = f[0];
        } else {
            for (i64 k = 1; k < half; ++k) {
                f[k] = a[k] + b[k];
                f[period - k] = a[k] - b[k];
            }
            f[0] = a[0];
            f[half] = a[half];
            if (!edge) f[n] = f[0];
        }
    }
};

template <class R>
void transform(vok_pdepl_thread_params& grid, const GridLines& lines, Places places, void* handle, Ends ends,
               bool forward, bool space)
{
    using Point = Across<R>;
    const bool padded = space && std::is_same_v<R, float>;
    const i64 n = lines.n, edge = padded ? grid.edge_pad : 0, room = n + 3;
    run_pass(grid, lines, [&](i64 first, i64 last) {
        // A line whose period is odd has no point in its middle, where its halves meet.
        if (ends.periodic() && (n + edge) % 2) return false;
        CoreTransforms<R> transforms{grid, handle, room};
        const LineTransform<R> line{ends, forward, n, edge, !padded, places, transforms};
        const i64 size = (ends.periodic() ? 3 : 2) * room;
        const Buffer<Point> points(size);
        if (!points) return false;
        Point* const f = points.data();
        std::fill_n(f, size, Point{});
        const auto run_group = [&](i64, R* x, i64 step, i64 distance, i64 count) {
            Point::load(n + 1, x, step, distance, count, f);
            line.run(f, f + room, f + 2 * room, count);
            Point::store(n + 1, f, x, step, distance, count);
        };
        return lines.each_group(Arrays<R>{grid}.f, first, last, Point::width, run_group) && !transforms.failed;
    });
}

}  // namespace vok::poisson
