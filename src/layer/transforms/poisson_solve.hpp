// Tridiagonal systems along all grid lines of one direction, four lines side by side. Both precisions
// are solved in double.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "layer/transforms/poisson.hpp"

namespace vok::poisson {

constexpr i64 width = 4;
using Values [[gnu::vector_size(32)]] = double;
using Mask [[gnu::vector_size(32)]] = int64_t;  // all bits set where it holds

inline Values magnitude(Values x) { return x < 0 ? -x : x; }

// -left * u[j - 1] + diagonal * u[j] - right * u[j + 1] = side
struct Row {
    Values left, diagonal, right, side;
};

// What solve_lines remembers of each row: u[j] = next * u[j + 1] + fixed + wrapped * u[last]. Put into the row behind
// it, that gives
//
//   (diagonal - left * next) u[j + 1] = right * u[j + 2] + (side + left * fixed) + left * wrapped * u[last].
struct Eliminated {
    Values next, fixed, wrapped;
};

// Whether a last pivot of exactly 0 is an error even where the right side is 0, too, so that any value fits.
enum class Singular { fails, fits_zero };

// The lines whose rows all add up to 0, so that any constant may be added to a solution. The last pivot can't tell:
// where the coefficients vary, it holds the rounding errors of the largest of them. `doubt` is how large the caller's
// own rounding errors in the diagonals may be.
template <class RowOf> Mask leave_constant_free(i64 first, i64 last, bool ring, Values doubt, const RowOf& row_of)
{
    constexpr double rounding = 4 * std::numeric_limits<double>::epsilon();
    Mask lines = ~Mask{};
    const auto any = [&] { return lines[0] | lines[1] | lines[2] | lines[3]; };
    for (i64 j = first; j <= last && any(); ++j) {
        const Row row = row_of(j);
        const Values beside = (j > first || ring ? row.left : Values{}) + (j < last || ring ? row.right : Values{});
        lines &= magnitude(row.diagonal - beside) <= rounding * magnitude(row.diagonal) + doubt;
    }
    return lines;
}

// Solves rows `first` to `last` into u. In a ring those two are neighbours. The free constant of a singular line
// becomes 0, which is an error unless the line is `pinned` or its right side is 0. Returns the lines that failed;
// their values mean nothing.
template <class RowOf>
Mask solve_lines(i64 first, i64 last, bool ring, Singular rule, Mask pinned, Values doubt, Eliminated* rows, Values* u,
                 const RowOf& row_of)
{
    Mask failed{};
    if (last < first) return failed;
    const Values none{}, one = none + 1;
    const Mask free = leave_constant_free(first, last, ring, doubt, row_of);
    const auto unsolvable = [&](Mask no_pivot, Values side) {
        const Mask anyway = rule == Singular::fails ? no_pivot : Mask{};
        return ~pinned & (anyway | ((free | no_pivot) & (side != none)));
    };
    Eliminated before{none, none, ring ? one : none};
    for (i64 j = first; j <= last; ++j) {
        const Row row = row_of(j);
        Values pivot = row.diagonal - row.left * before.next, side = row.side + row.left * before.fixed;
        if (j == last && !ring) {
            const Mask singular = free | (pivot == none);
            failed |= unsolvable(pivot == none, side);
            side = singular ? none : side;
            pivot = singular ? one : pivot;
        } else {
            const Mask singular = pivot == none;
            failed |= singular;
            pivot = singular ? one : pivot;
        }
        const Values inverse = 1 / pivot;
        before = {row.right * inverse, side * inverse, row.left * before.wrapped * inverse};
        rows[j - first] = before;
    }
    Values wrapped = none;
    u[last] = before.fixed;
    if (ring) {
        // In the last row u[last + 1] is u[first]. With all rows put into each other that is fixed + factor * u[last].
        Values fixed = none, factor = one;
        for (i64 j = last - 1; j >= first; --j) {
            const Eliminated& row = rows[j - first];
            fixed = row.next * fixed + row.fixed;
            factor = row.next * factor + row.wrapped;
        }
        const Values pivot = 1 - (before.wrapped + before.next * factor), side = before.fixed + before.next * fixed;
        const Mask singular = free | (pivot == none);
        failed |= unsolvable(pivot == none, side);
        wrapped = u[last] = singular ? none : side / (singular ? one : pivot);
    }
    for (i64 j = last - 1; j >= first; --j) {
        const Eliminated& row = rows[j - first];
        u[j] = row.next * u[j + 1] + row.fixed + row.wrapped * wrapped;
    }
    return failed;
}

// `count` lines, n points each; lanes without a line are 0.
template <class T> void load(i64 n, const T* x, i64 step, i64 distance, i64 count, Values* values)
{
    if (count == width && distance == 1) {
        for (i64 k = 0; k < n; ++k)
            for (i64 line = 0; line < width; ++line) values[k][line] = double(x[k * step + line]);
        return;
    }
    for (i64 k = 0; k < n; ++k) {
        values[k] = Values{};
        for (i64 line = 0; line < count; ++line) values[k][line] = double(x[k * step + line * distance]);
    }
}

template <class T> void store(i64 n, const Values* values, T* x, i64 step, i64 distance, i64 count)
{
    if (count == width && distance == 1) {
        for (i64 k = 0; k < n; ++k)
            for (i64 line = 0; line < width; ++line) x[k * step + line] = T(values[k][line]);
        return;
    }
    for (i64 k = 0; k < n; ++k)
        for (i64 line = 0; line < count; ++line) x[k * step + line * distance] = T(values[k][line]);
}

// Loads groups of lines out of the items from `first` to `last`, lets solve(line, count, u, rows) replace
// them, and stores them. Lanes without a line hold zeros and can't fail.
template <class T, class Solve> bool solve_items(const Lines& lines, T* f, i64 first, i64 last, const Solve& solve)
{
    const i64 points = lines.n + 1;
    const Buffer<Values> u(points);
    const Buffer<Eliminated> rows(points);
    if (!u || !rows) return false;
    bool solved = true;
    const auto solve_group = [&](i64 line, T* x, i64 step, i64 distance, i64 count) {
        load(points, x, step, distance, count, u.data());
        const Mask failed = solve(line, count, u.data(), rows.data());
        for (i64 lane = 0; lane < count; ++lane) solved &= !failed[lane];
        store(points, u.data(), x, step, distance, count);
    };
    return lines.each_group(f, first, last, width, solve_group) && solved;
}

// The rows that a line solves; `edge` takes Dirichlet ends in.
struct Range {
    i64 first, last;

    Range(Ends ends, i64 n, i64 edge)
        : first(ends.first == End::dirichlet ? 1 - edge : 0), last(ends.last == End::neumann ? n : n - 1 + edge)
    {
    }
};

// What a transformed direction adds to the diagonals, from place 0 to `last`: 2 r (1 - cos t) for a mode with the angle
// t, where r depends on the steps.
template <class T> struct Modes {
    const T* values;
    i64 last;
    const i64* transform;  // its parameters, if there is one

    double operator[](i64 place) const { return double(values[place]); }
    // About 2 r or more.
    double middle() const { return std::abs((*this)[last / 2]); }

    // Dirichlet ends and the last point of a periodic line, which repeats the first, have no mode.
    bool exists(i64 place) const
    {
        if (!transform) return true;
        const i64 n = transform[0], kind = transform[1];
        if (place == 0) return kind != VOK_TRIG_SINE || n != last;
        return place < last || kind == VOK_TRIG_COSINE || (n != last && 2 * n != last);
    }
};

// The part of the diagonals that is a line's own: the sum of a mode of either direction and a shift. Line 0 has the
// zero mode of both.
template <class T> struct Diagonals {
    Modes<T> inner, outer;
    double shift;
    bool pins_zero_mode;

    struct Group {
        Values own, doubt;
        Mask pinned;
    };
    // Lanes without a line get a diagonal that can be solved.
    Group group(i64 line, i64 count) const
    {
        // Written as 2 r - 2 r cos t, the zero mode keeps the rounding errors of 2 r. Others come from storing each
        // part.
        const double summed = 2 * std::numeric_limits<double>::epsilon() *
                              (inner.middle() + outer.middle() + std::abs(shift)),
                     stored = std::numeric_limits<T>::epsilon() / 2;
        Group lanes{Values{} + 3, {}, {}};
        i64 i = line % (inner.last + 1), j = line / (inner.last + 1);
        for (i64 lane = 0; lane < count; ++lane) {
            lanes.own[lane] = inner[i] + outer[j] + shift;
            lanes.doubt[lane] = summed + stored * (std::abs(inner[i]) + std::abs(outer[j]) + std::abs(shift));
            // Nothing reads the solution of a line without a mode.
            if ((pins_zero_mode && i == 0 && j == 0) || !inner.exists(i) || !outer.exists(j)) lanes.pinned[lane] = -1;
            if (++i > inner.last) {
                i = 0;
                ++j;
            }
        }
        return lanes;
    }
};

// Whether line 0, which holds the means of the other directions, has itself a mean of 0. Values that a program has
// centred keep one of 1e-9 of the largest, if there are millions that were all positive.
template <class T> bool mean_vanishes(const vok_pdepl_thread_params& grid, const Lines& lines, bool with_last)
{
    constexpr double rounding = std::is_same_v<T, float> ? 1e-6 : 1e-8;
    const T* const f = Arrays<T>{grid}.f;
    double sum = 0;
    for (i64 k = 0; k < lines.n + with_last; ++k) sum += double(f[k * lines.step]);
    const double least = std::abs(sum) / double(lines.n) / rounding;
    return std::any_of(f, f + (lines.n + 1) * lines.step, [=](T value) { return std::abs(double(value)) >= least; });
}

inline const i64* transform_of(const vok_pdepl_thread_params& grid, i64 place)
{
    return grid.param_int ? grid.param_int + place : nullptr;
}

template <class T>
void solve_uniform(vok_pdepl_thread_params& grid, const Lines& lines, Ends ends, i64 edge, Singular rule,
                   Modes<T> inner, Modes<T> outer)
{
    const bool neumann = ends.first == End::neumann && ends.last == End::neumann;
    const Range range(ends, lines.n, neumann || ends.periodic() ? 0 : edge);
    Diagonals<T> diagonals{inner, outer, 0, grid.zero_mode_pin == 1 && (neumann || ends.periodic())};
    // A problem that has solutions needs no pin, but for Neumann ends whose last pivot is 0 to the bit.
    if ((neumann || ends.periodic()) && !diagonals.pins_zero_mode && grid.status >= 0 && lines.items > 0) {
        const auto [whole, doubt, pinned] = diagonals.group(0, 1);
        const Row row{Values{} + 1, whole, Values{} + 1, {}};
        const Mask singular = leave_constant_free(0, 0, true, doubt, [&](i64) { return row; });
        diagonals.pins_zero_mode =
            singular[0] && (ends.periodic() || whole[0] != 2) && mean_vanishes<T>(grid, lines, !ends.periodic());
    }
    run_pass(grid, lines.items, [&](i64 first, i64 last) {
        return solve_items(
            lines, Arrays<T>{grid}.f, first, last, [&](i64 line, i64 count, Values* u, Eliminated* rows) {
                const auto [whole, doubt, pinned] = diagonals.group(line, count);
                const Values one = Values{} + 1;
                const auto row_of = [&, whole = whole](i64 j) {
                    const bool half =
                        (j == 0 && ends.first == End::neumann) || (j == lines.n && ends.last == End::neumann);
                    return Row{one, half ? whole / 2 : whole, one, u[j]};
                };
                const Mask failed =
                    solve_lines(range.first, range.last, ends.periodic(), rule, pinned, doubt, rows, u, row_of);
                if (ends.periodic()) u[lines.n] = u[0];
                return failed;
            });
    });
}

template <class T> void solve_2d(vok_pdepl_thread_params& grid, Ends ends)
{
    constexpr T none = 0;
    const bool half_open = ends.first == End::dirichlet && ends.last == End::neumann;
    solve_uniform<T>(grid, columns_2d(grid), ends, 0, half_open ? Singular::fits_zero : Singular::fails,
                     {Arrays<T>{grid}.diag_2d, grid.nx, transform_of(grid, VOK_PDEPL_FIRST)}, {&none, 0, nullptr});
}

template <class T> void solve_3d(vok_pdepl_thread_params& grid, Ends ends)
{
    const Arrays<T> arrays{grid};
    solve_uniform<T>(grid, along_z(grid), ends, std::is_same_v<T, float> ? grid.edge_pad : 0,
                     ends.last == End::neumann ? Singular::fits_zero : Singular::fails,
                     {arrays.diag_a, grid.nx, transform_of(grid, VOK_PDEPL_FIRST)},
                     {arrays.diag_b, grid.ny, transform_of(grid, VOK_PDEPL_SECOND)});
}

// Steps of different length along x. All lines share the steps; the constant part of the diagonal is
// each line's own. With the inverse steps g and h to the left and the right of a point, -u" is
//
//   2 g h / (g + h) * (g (u[i] - u[i - 1]) + h (u[i] - u[i + 1])),
//
// and a Neumann end sees its neighbour on both sides: 2 g^2 (u[0] - u[1]), which is halved as the right side is.
template <class T> void solve_nonuniform(vok_pdepl_thread_params& grid, Ends ends)
{
    const Arrays<T> arrays{grid};
    const Lines lines = along_x(grid);
    const bool neumann = ends.first == End::neumann && ends.last == End::neumann;
    const i64 n = lines.n, edge = neumann ? 0 : grid.edge_pad;
    const Range range(ends, n, edge);
    const Diagonals<T> constants{{arrays.diag_b, grid.ny, transform_of(grid, VOK_PDEPL_SECOND)},
                                 {arrays.diag_a, grid.nz, transform_of(grid, VOK_PDEPL_FIRST)},
                                 double(arrays.param[3]),
                                 grid.zero_mode_pin == 1 && (neumann || ends.periodic())};
    // The inverse steps on either side of point i are step(i - 1) and step(i). A Dirichlet start that is taken
    // in has one more before it.
    const T* const steps = arrays.param + grid.param_int[VOK_PDEPL_STEPS] + (ends.first == End::dirichlet ? edge : 0);
    const auto step = [&, n = n](i64 i) { return double(steps[i < 0 && ends.periodic() ? n - 1 + edge : i]); };
    const double sign = grid.param_int[VOK_PDEPL_NEGATE] ? -1 : 1;
    const Singular rule = ends.last == End::neumann ? Singular::fits_zero : Singular::fails;
    run_pass(grid, lines.items, [&](i64 first, i64 last) {
        return solve_items(lines, arrays.f, first, last, [&](i64 line, i64 count, Values* u, Eliminated* rows) {
            const auto [constant, doubt, pinned] = constants.group(line, count);
            const auto row_of = [&, constant = constant](i64 i) {
                const bool start = i == 0 && ends.first == End::neumann, end = i == n && ends.last == End::neumann;
                if (start || end) {
                    const double square = step(start ? 0 : n - 1) * step(start ? 0 : n - 1);
                    const Values beside = Values{} + square;
                    return Row{beside, beside + constant / 2, beside, u[i]};
                }
                const double left = step(i - 1), right = step(i), mean = 2 * left * right / (left + right);
                const Values beside_left = Values{} + left * mean, beside_right = Values{} + right * mean;
                return Row{beside_left, beside_left + beside_right + constant, beside_right, u[i]};
            };
            const Mask failed =
                solve_lines(range.first, range.last, ends.periodic(), rule, pinned, doubt, rows, u, row_of);
            for (i64 i = range.first; i <= range.last; ++i) u[i] *= sign;
            if (ends.periodic() && !edge) u[n] = u[0];
            return failed;
        });
    });
}

// Longitudes run along x, latitudes along y, where circles of different length give each row its weight w, the sine of
// the angle t from the pole. For a mode m of the longitude the system is
//
//   -(w u')' + (m / w + shift * w) u = side,
//
// which is multiplied by w, so that no weight needs to be divided by. With the poles in the grid, the first and the
// last column hold the mean around the axis: they are solved from pole to pole, where -laplace(u) is 4 (u[0] - u[1]).
template <class T> void solve_sphere(vok_pdepl_thread_params& grid, Ends ends)
{
    const Arrays<T> arrays{grid};
    const T* const weights = arrays.weights;
    const double shift = arrays.shift;
    const Lines lines = columns_2d(grid);
    const i64 n = lines.n;
    const auto between = [=](i64 j) { return (double(weights[j]) + double(weights[j + 1])) / 2; };

    const auto solve_column = [&](i64 line, i64 count, Values* u, Eliminated* rows) {
        Values mode = Values{} + 1;
        for (i64 lane = 0; lane < count; ++lane) mode[lane] = double(arrays.diag_2d[line + lane]);
        return solve_lines(1, n - 1, false, Singular::fails, Mask{}, Values{}, rows, u, [&](i64 j) {
            const double weight = weights[j], left = weight * between(j - 1), right = weight * between(j);
            return Row{Values{} + left, mode + (left + right + shift * weight * weight), Values{} + right,
                       u[j] * weight};
        });
    };
    // A whole sphere without shift is never reported, so its free constant is always pinned.
    const auto solve_axis = [&](i64, i64, Values* u, Eliminated* rows) {
        return solve_lines(0, n, false, Singular::fails, ~Mask{}, Values{}, rows, u, [&](i64 j) {
            const bool pole = j == 0 || j == n;
            const double left = pole ? 4 : between(j - 1), right = pole ? 4 : between(j);
            const double diagonal = pole ? shift + 4 : left + right + shift * double(weights[j]);
            return Row{Values{} + left, Values{} + diagonal, Values{} + right, u[j]};
        });
    };
    const bool with_poles = ends.periodic();
    run_pass(grid, with_poles ? grid.nx : grid.nx + 1, [&](i64 first, i64 last) {
        bool solved = true;
        if (with_poles && first == 0) {
            const Lines both{n, lines.step, 2, grid.nx, 1, 0};
            solved = solve_items(both, arrays.f, 0, 0, solve_axis);
            first = 1;
        }
        return solve_items(lines, arrays.f, first, last, solve_column) && solved;
    });
}

}  // namespace vok::poisson
