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

// left * (u[j] - u[j - 1]) + right * (u[j] - u[j + 1]) + excess * u[j] = side
struct Row {
    Values left, right, excess, side;
    Values doubt;  // how large the rounding errors that `excess` came with may be

    Values diagonal() const { return left + right + excess; }
    Values rounding() const
    {
        return 4 * std::numeric_limits<double>::epsilon() * (left + right + magnitude(excess)) + doubt;
    }
};

// What solve_dominant remembers of each row: u[j] = next * u[j + 1] + fixed + wrapped * u[last]. Put into the row
// behind it, that gives
//
//   (diagonal - left * next) u[j + 1] = right * u[j + 2] + (side + left * fixed) + left * wrapped * u[last].
struct Eliminated {
    Values next, fixed, wrapped;
};

// Solves rows `first` to `last` into u, if all diagonals exceed the terms beside them, as every pivot does then. Else
// it returns false, with u as it was. In a ring the first row and the last one are neighbours.
template <class RowOf>
bool solve_dominant(i64 first, i64 last, bool ring, Eliminated* rows, Values* u, const RowOf& row_of)
{
    const Values none{}, one = none + 1;
    Eliminated before{none, none, ring ? one : none};
    for (i64 j = first; j <= last; ++j) {
        const Row row = row_of(j);
        const Mask dominant = row.excess > row.rounding();
        if (!(dominant[0] & dominant[1] & dominant[2] & dominant[3])) return false;
        const Values inverse = 1 / (row.diagonal() - row.left * before.next);
        before = {row.right * inverse, (row.side + row.left * before.fixed) * inverse,
                  row.left * before.wrapped * inverse};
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
        wrapped = u[last] = (before.fixed + before.next * fixed) / (1 - (before.wrapped + before.next * factor));
    }
    for (i64 j = last - 1; j >= first; --j) {
        const Eliminated& row = rows[j - first];
        u[j] = row.next * u[j + 1] + row.fixed + row.wrapped * wrapped;
    }
    return true;
}

// A line that is folded in its middle: ... last - 2, first + 1, last - 1, first, last. Neighbours stand at most two
// places apart then, in a ring too.
struct Fold {
    i64 first, last;
    bool ring;

    i64 size() const { return last - first + 1; }
    // The point beside an end that isn't in a ring has the place behind all others.
    i64 place(i64 j) const
    {
        if (j < first || j > last) return ring ? place(j < first ? last : first) : size();
        return size() - 1 - std::min(2 * (last - j), 2 * (j - first) + 1);
    }
    i64 point(i64 place) const
    {
        const i64 behind = size() - 1 - place;
        return behind % 2 ? first + behind / 2 : last - behind / 2;
    }
};

// A right side that has a part of every wave, at point j.
inline double probe_at(i64 j)
{
    const double phase = 0.618033988749895 * double(j) * double(j);
    return phase - std::floor(phase) - 0.5;
}

// A row of a folded line: the terms of five places, from that on which is eliminated next, and two right sides.
struct Equation {
    Values terms[5], side, probe;

    // Where the other one has the larger first term, they change places.
    void take_larger(Equation& other)
    {
        const Mask swapped = magnitude(other.terms[0]) > magnitude(terms[0]);
        const auto swap = [=](Values& x, Values& y) {
            const Values larger = swapped ? y : x;
            y = swapped ? x : y;
            x = larger;
        };
        for (int k = 0; k < 5; ++k) swap(terms[k], other.terms[k]);
        swap(side, other.side);
        swap(probe, other.probe);
    }
};

// What is known of a place after it: value = side - ratios[0] * (value of the next place) - ratios[1] * ...
struct Solved {
    Values ratios[4], side, probe, value;
};

// Eliminates all places but the last, each by that of three equations whose term is the largest. Returns what is left.
template <class RowOf> Equation eliminate(const Fold& line, Solved* solved, const RowOf& row_of)
{
    const auto equation = [&](i64 place, i64 from) {
        Equation terms{};
        if (place >= line.size()) return terms;
        const i64 j = line.point(place);
        const Row row = row_of(j);
        terms.terms[place - from] += row.diagonal();
        terms.terms[line.place(j - 1) - from] -= row.left;
        terms.terms[line.place(j + 1) - from] -= row.right;
        terms.side = row.side;
        terms.probe += probe_at(j);
        return terms;
    };
    Equation open[] = {equation(0, 0), equation(1, 0), {}};
    for (i64 place = 0;; ++place) {
        open[2] = equation(place + 2, place);
        open[0].take_larger(open[1]);
        open[0].take_larger(open[2]);
        if (place == line.size() - 1) return open[0];
        const Values pivot = open[0].terms[0], inverse = 1 / (pivot == 0 ? Values{} + 1 : pivot);
        Solved& known = solved[place];
        for (int k = 0; k < 4; ++k) known.ratios[k] = open[0].terms[k + 1] * inverse;
        known.side = open[0].side * inverse;
        known.probe = open[0].probe * inverse;
        for (int i = 1; i < 3; ++i) {
            const Values factor = open[i].terms[0];
            for (int k = 0; k < 4; ++k) open[i - 1].terms[k] = open[i].terms[k + 1] - factor * known.ratios[k];
            open[i - 1].terms[4] = Values{};
            open[i - 1].side = open[i].side - factor * known.side;
            open[i - 1].probe = open[i].probe - factor * known.probe;
        }
    }
}

// Puts the value of the last place into those before it, for one of the two right sides.
inline void substitute(i64 last, Values value, Values Solved::*side, Solved* solved)
{
    for (i64 place = last; place < last + 5; ++place) solved[place].value = Values{};
    solved[last].value = value;
    for (i64 place = last - 1; place >= 0; --place) {
        Solved& known = solved[place];
        known.value = known.*side;
        for (int k = 0; k < 4; ++k) known.value -= known.ratios[k] * solved[place + k + 1].value;
    }
}

// Whether a singular line is an error even where its right side fits, so that any free constant does.
enum class Singular { fails, may_fit };

// Solves any lines, such as those of waves. The free constant of a singular one becomes 0, which is an error unless it
// is `pinned`. Returns the lines that failed; their values mean nothing.
template <class RowOf>
Mask solve_with_pivots(const Fold& line, Singular rule, Mask pinned, Values* u, const RowOf& row_of)
{
    const Buffer<Solved> solved(line.size() + 4);
    if (!solved) return ~Mask{};
    const i64 last = line.size() - 1;
    const Equation left_over = eliminate(line, solved.data(), row_of);
    const Values pivot = left_over.terms[0];

    // On a singular line any right side but a few leads to a huge x, which is all but a solution without a right side.
    // As an eigenvalue, x^T A x / x^T x tells that: it is 0 but for rounding.
    substitute(last, left_over.probe / (pivot == 0 ? Values{} + 1e-30 : pivot), &Solved::probe, solved.data());
    Values energy{}, doubt{}, sum{}, size{};
    for (i64 j = line.first; j <= line.last; ++j) {
        const Row row = row_of(j);
        const Values x = solved[line.place(j)].value;
        energy += x * probe_at(j);
        doubt += x * x * row.rounding();
        sum += x * row.side;
        size += magnitude(x * row.side);
    }
    const Mask singular = magnitude(energy) <= doubt;
    const Mask fits = magnitude(sum) <= 4 * std::numeric_limits<double>::epsilon() * size;

    const Values value = singular ? Values{} : left_over.side / (singular ? Values{} + 1 : pivot);
    substitute(last, value, &Solved::side, solved.data());
    for (i64 j = line.first; j <= line.last; ++j) u[j] = solved[line.place(j)].value;
    return singular & ~pinned & (rule == Singular::fails ? ~Mask{} : ~fits);
}

template <class RowOf>
Mask solve_lines(const Fold& line, Singular rule, Mask pinned, Eliminated* rows, Values* u, const RowOf& row_of)
{
    if (line.size() < 1 || solve_dominant(line.first, line.last, line.ring, rows, u, row_of)) return Mask{};
    return solve_with_pivots(line, rule, pinned, u, row_of);
}

// `count` lines, n points each; lanes without a line are 0.
template <class T> void load(i64 n, const T* x, i64 step, i64 distance, i64 count, Values* values)
{
    for (i64 k = 0; k < n; ++k) {
        values[k] = Values{};
        for (i64 line = 0; line < count; ++line) values[k][line] = double(x[k * step + line * distance]);
    }
}

template <class T> void store(i64 n, const Values* values, T* x, i64 step, i64 distance, i64 count)
{
    for (i64 k = 0; k < n; ++k)
        for (i64 line = 0; line < count; ++line) x[k * step + line * distance] = T(values[k][line]);
}

// Loads groups of lines out of the items from `first` to `last`, lets solve(line, count, u, rows) replace
// them, and stores them. Lanes without a line hold zeros and can't fail.
template <class T, class Solve> bool solve_items(const GridLines& lines, T* f, i64 first, i64 last, const Solve& solve)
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
    // Half as large as the terms that were summed to them, or more.
    double largest() const
    {
        double size = 0;
        for (i64 place = 0; place <= last; ++place)
            if (exists(place)) size = std::max(size, std::abs((*this)[place]));
        return size;
    }

    // Dirichlet ends and the last point of a periodic line, which repeats the first, have no mode.
    bool exists(i64 place) const
    {
        if (!transform) return true;
        const i64 n = transform[0], kind = transform[1];
        if (place == 0) return kind != VOK_TRIG_SINE || n != last;
        return place < last || kind == VOK_TRIG_COSINE || (n != last && 2 * n != last);
    }
};

// What the diagonals exceed the terms beside them by: the sum of a mode of either direction and a shift, where the
// modes may contain those terms. Line 0 has the zero mode of both.
template <class T> struct Diagonals {
    Modes<T> inner, outer;
    double shift, beside;
    bool pins_zero_mode;
    // Where the terms of a diagonal cancel, as in the zero mode and in waves that resonate, it keeps their rounding
    // errors.
    double summed = 4 * std::numeric_limits<double>::epsilon() * (inner.largest() + outer.largest() + std::abs(shift));

    struct Group {
        Values excess, doubt;
        Mask pinned;
    };
    // Lanes without a line get a diagonal that can be solved.
    Group group(i64 line, i64 count) const
    {
        constexpr double stored = std::numeric_limits<T>::epsilon() / 2;  // each part was rounded to be stored
        Group lanes{Values{} + 1, {}, {}};
        i64 i = line % (inner.last + 1), j = line / (inner.last + 1);
        for (i64 lane = 0; lane < count; ++lane) {
            lanes.excess[lane] = inner[i] + outer[j] + shift - beside;
            lanes.doubt[lane] = summed + stored * (std::abs(inner[i]) + std::abs(outer[j]) + std::abs(shift));
            const bool constant_is_free = i == 0 && j == 0 && std::abs(lanes.excess[lane]) <= lanes.doubt[lane];
            // Nothing reads the solution of a line without a mode.
            if ((pins_zero_mode && constant_is_free) || !inner.exists(i) || !outer.exists(j)) lanes.pinned[lane] = -1;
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
template <class T> bool mean_vanishes(const vok_pdepl_thread_params& grid, const GridLines& lines, bool with_last)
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
void solve_uniform(vok_pdepl_thread_params& grid, const GridLines& lines, Ends ends, i64 edge, Singular rule,
                   Modes<T> inner, Modes<T> outer)
{
    const bool neumann = ends.first == End::neumann && ends.last == End::neumann;
    const Range range(ends, lines.n, neumann || ends.periodic() ? 0 : edge);
    Diagonals<T> diagonals{inner, outer, 0, 2, grid.zero_mode_pin == 1 && (neumann || ends.periodic())};
    // A problem that has solutions needs no pin, but for Neumann ends whose last pivot is 0 to the bit.
    if ((neumann || ends.periodic()) && !diagonals.pins_zero_mode && grid.status >= 0 && lines.items > 0) {
        const auto [excess, doubt, pinned] = diagonals.group(0, 1);
        diagonals.pins_zero_mode = std::abs(excess[0]) <= doubt[0] && (ends.periodic() || excess[0] != 0) &&
                                   mean_vanishes<T>(grid, lines, !ends.periodic());
    }
    run_pass(grid, lines, [&](i64 first, i64 last) {
        return solve_items(
            lines, Arrays<T>{grid}.f, first, last, [&](i64 line, i64 count, Values* u, Eliminated* rows) {
                const auto [excess, doubt, pinned] = diagonals.group(line, count);
                const Values none{}, one = none + 1;
                const auto row_of = [&, excess = excess, doubt = doubt](i64 j) {
                    const bool start = j == 0 && ends.first == End::neumann,
                               end = j == lines.n && ends.last == End::neumann;
                    return Row{start ? none : one, end ? none : one, start || end ? excess / 2 : excess, u[j], doubt};
                };
                const Mask failed =
                    solve_lines({range.first, range.last, ends.periodic()}, rule, pinned, rows, u, row_of);
                if (ends.periodic()) u[lines.n] = u[0];
                return failed;
            });
    });
}

template <class T> void solve_2d(vok_pdepl_thread_params& grid, Ends ends)
{
    constexpr T none = 0;
    const bool half_open = ends.first == End::dirichlet && ends.last == End::neumann;
    solve_uniform<T>(grid, columns_2d(grid), ends, 0, half_open ? Singular::may_fit : Singular::fails,
                     {Arrays<T>{grid}.diag_2d, grid.nx, transform_of(grid, VOK_PDEPL_FIRST)}, {&none, 0, nullptr});
}

template <class T> void solve_3d(vok_pdepl_thread_params& grid, Ends ends)
{
    const Arrays<T> arrays{grid};
    solve_uniform<T>(grid, along_z(grid), ends, std::is_same_v<T, float> ? grid.edge_pad : 0,
                     ends.last == End::neumann ? Singular::may_fit : Singular::fails,
                     {arrays.diag_a, grid.nx, transform_of(grid, VOK_PDEPL_FIRST)},
                     {arrays.diag_b, grid.ny, transform_of(grid, VOK_PDEPL_SECOND)});
}

// Steps of different length along x. All lines share the steps; the constant part of the diagonal is
// each line's own. With the inverse steps g and h to the left and the right of a point, -u" is
//
//   2 g h / (g + h) * (g (u[i] - u[i - 1]) + h (u[i] - u[i + 1])),
//
// and a Neumann end sees its neighbour on both sides: 2 g^2 (u[0] - u[1]), which is halved as the right side is. Times
// the length of its cell, (1 / g + 1 / h) / 2, each row has the terms g and h, which it shares with its neighbours.
template <class T> void solve_nonuniform(vok_pdepl_thread_params& grid, Ends ends)
{
    const Arrays<T> arrays{grid};
    const GridLines lines = along_x(grid);
    const bool neumann = ends.first == End::neumann && ends.last == End::neumann;
    const i64 n = lines.n, edge = neumann ? 0 : grid.edge_pad;
    const Range range(ends, n, edge);
    const Diagonals<T> constants{{arrays.diag_b, grid.ny, transform_of(grid, VOK_PDEPL_SECOND)},
                                 {arrays.diag_a, grid.nz, transform_of(grid, VOK_PDEPL_FIRST)},
                                 double(arrays.param[3]),
                                 0,
                                 grid.zero_mode_pin == 1 && (neumann || ends.periodic())};
    // The inverse steps on either side of point i are step(i - 1) and step(i). A Dirichlet start that is taken
    // in has one more before it.
    const T* const steps = arrays.param + grid.param_int[VOK_PDEPL_STEPS] + (ends.first == End::dirichlet ? edge : 0);
    const auto step = [&, n = n](i64 i) { return double(steps[i < 0 && ends.periodic() ? n - 1 + edge : i]); };
    const double sign = grid.param_int[VOK_PDEPL_NEGATE] ? -1 : 1;
    const Singular rule = ends.last == End::neumann ? Singular::may_fit : Singular::fails;
    run_pass(grid, lines, [&](i64 first, i64 last) {
        return solve_items(lines, arrays.f, first, last, [&](i64 line, i64 count, Values* u, Eliminated* rows) {
            const auto [constant, doubt, pinned] = constants.group(line, count);
            const auto row_of = [&, constant = constant, doubt = doubt](i64 i) {
                const bool start = i == 0 && ends.first == End::neumann, end = i == n && ends.last == End::neumann;
                const double g = start ? 0 : step(i - 1), h = end ? 0 : step(i);
                const double cell = start || end ? 0.5 / (g + h) : (g + h) / (2 * g * h);
                return Row{Values{} + g, Values{} + h, constant * cell, u[i] * (start || end ? 2 * cell : cell),
                           doubt * cell};
            };
            const Mask failed = solve_lines({range.first, range.last, ends.periodic()}, rule, pinned, rows, u, row_of);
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
    const GridLines lines = columns_2d(grid);
    const i64 n = lines.n;
    const auto between = [=](i64 j) { return (double(weights[j]) + double(weights[j + 1])) / 2; };

    const auto solve_column = [&](i64 line, i64 count, Values* u, Eliminated* rows) {
        Values mode = Values{} + 1;
        for (i64 lane = 0; lane < count; ++lane) mode[lane] = double(arrays.diag_2d[line + lane]);
        return solve_lines({1, n - 1, false}, Singular::fails, Mask{}, rows, u, [&](i64 j) {
            const double weight = weights[j], left = weight * between(j - 1), right = weight * between(j);
            return Row{Values{} + left, Values{} + right, mode + shift * weight * weight, u[j] * weight, {}};
        });
    };
    // The rows of the poles are weighted so that they share their terms with their neighbours. A whole sphere without
    // shift is never reported, so its free constant is always pinned.
    const Mask pinned = std::abs(shift) < 1e-14 ? ~Mask{} : Mask{};
    const auto solve_axis = [&](i64, i64, Values* u, Eliminated* rows) {
        return solve_lines({0, n, false}, Singular::fails, pinned, rows, u, [&](i64 j) {
            const auto shared = [&](i64 k) { return k < 0 || k == n ? 0 : n == 1 ? 4 : between(k); };
            const double left = shared(j - 1), right = shared(j);
            const bool pole = j == 0 || j == n;
            const double weight = pole ? (left + right) / 4 : 1, length = pole ? weight : double(weights[j]);
            return Row{Values{} + left, Values{} + right, Values{} + shift * length, u[j] * weight, {}};
        });
    };
    const bool with_poles = ends.periodic();
    GridLines shared = lines;
    if (with_poles) --shared.items;  // the last column goes with the first
    run_pass(grid, shared, [&](i64 first, i64 last) {
        bool solved = true;
        if (with_poles && first == 0) {
            const GridLines both{n, lines.step, 2, grid.nx, 1, 0};
            solved = solve_items(both, arrays.f, 0, 0, solve_axis);
            first = 1;
        }
        return solve_items(lines, arrays.f, first, last, solve_column) && solved;
    });
}

}  // namespace vok::poisson
