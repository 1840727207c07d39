// Trigonometric transforms of all grid lines along one direction.
#pragma once

#include "core/transforms/lines.hpp"
#include "core/transforms/trig.hpp"
#include "layer/transforms/poisson.hpp"

namespace vok::poisson {

// Where a pass finds the parameters of its transforms.
struct Places {
    i64 own, even;
};
constexpr Places first_direction{VOK_PDEPL_FIRST, VOK_PDEPL_FIRST_EVEN},
    second_direction{VOK_PDEPL_SECOND, VOK_PDEPL_SECOND_EVEN};

template <class R> struct LineTransform {
    using Point = core::fft::Point<R>;
    using Trig = core::fft::Trig<R>;

    Ends ends;
    bool forward;
    i64 n, edge;
    // The ends of a line stay consistent after each pass: a Dirichlet end becomes 0, periodic ones are equal.
    // Single precision in three dimensions leaves that to the caller.
    bool settles_ends;
    const Trig &own, &even;

    // f holds points 0 to n; a and b have room for a transform each.
    void run(Point* f, Point* a, Point* b, Point* workspace) const
    {
        if (ends.periodic())
            run_periodic(f, a, b, workspace);
        else
            run_open(f, a, workspace);
    }

private:
    void run_open(Point* f, Point* a, Point* workspace) const
    {
        const bool dirichlet = ends.first == End::dirichlet && ends.last == End::dirichlet;
        const bool neumann = ends.first == End::neumann && ends.last == End::neumann;
        // Transforms start at a Neumann end, so that a line with the other order is read backwards.
        const bool reversed = ends.first == End::dirichlet && ends.last == End::neumann;
        const i64 offset = dirichlet, first = dirichlet ? 1 - edge : 0;
        const i64 count = dirichlet ? n - 1 + 2 * edge : neumann ? n + 1 : n + edge;
        for (i64 m = 0; m < count; ++m) a[m + offset] = f[reversed && forward ? n - m : m + first];
        if (forward && !dirichlet) a[0] = a[0] + a[0];
        if (forward && neumann) a[n] = a[n] + a[n];
        own.run(forward, a, workspace);
        for (i64 m = 0; m < count; ++m) f[reversed && !forward ? n - m : m + first] = a[m + offset];
        if (reversed && !forward && settles_ends) f[0] = Point{};
    }

    // An even and an odd half: the spectrum of the first lies in front, that of the second behind it in
    // reverse.
    void run_periodic(Point* f, Point* a, Point* b, Point* workspace) const
    {
        const i64 period = n + edge, half = period / 2;
        for (i64 k = 1; k < half; ++k) {
            a[k] = forward ? f[k] + f[period - k] : f[k];
            b[k] = forward ? f[k] - f[period - k] : f[period - k];
        }
        a[0] = forward ? f[0] + f[settles_ends ? n : 0] : f[0];
        a[half] = forward ? f[half] + f[half] : f[half];
        b[0] = b[half] = Point{};
        even.run(forward, a, workspace);
        own.run(forward, b, workspace);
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
void transform(vok_pdepl_thread_params& grid, const Lines& lines, Places places, Ends ends, bool forward, bool space)
{
    using namespace core::fft;
    const Arrays<R> arrays{grid};
    const bool padded = space && std::is_same_v<R, float>;
    const i64 n = lines.n, edge = padded ? grid.edge_pad : 0;
    const auto parameters = [&](i64 place) {
        return vok_trig_parameters{grid.param_int[place], grid.param_int[place + 1]};
    };
    run_pass(grid, lines.items, [&](i64 first, i64 last) {
        const vok_trig_parameters own = parameters(places.own), even = ends.periodic() ? parameters(places.even) : own;
        // A line whose period is odd has no point in its middle, where its halves meet.
        if (ends.periodic() && (n + edge) % 2) return false;
        if (!Trig<R>::exists(own.n, own.kind) || !Trig<R>::exists(even.n, even.kind)) return false;
        const std::shared_ptr<const Trig<R>> own_trig = trig_of<R>(own.n, own.kind),
                                             even_trig = trig_of<R>(even.n, even.kind);
        const LineTransform<R> line{ends, forward, n, edge, !padded, *own_trig, *even_trig};
        const i64 room = std::max({n + 2, own.n, even.n}) + 1;
        const Buffer<Point<R>> points(3 * room + std::max(own_trig->workspace(), even_trig->workspace()));
        if (!points) return false;
        std::fill_n(points.data(), 3 * room, Point<R>{});
        Point<R>*const f = points.data(), *const a = f + room, *const b = a + room;
        return lines.each_group(arrays.f, first, last, 2 * lanes<R>, [&](i64, R* x, i64 step, i64 distance, i64 count) {
            load_real(n + 1, x, step, distance, count, f);
            line.run(f, a, b, b + room);
            store_real(n + 1, f, x, step, distance, count);
        });
    });
}

}  // namespace vok::poisson
