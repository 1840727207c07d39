#include "core/transforms/lines.hpp"

#include "core/transforms/lanes.hpp"
#include "core/transforms/tile.hpp"

namespace vok::core::fft {

namespace {

// A line is far when it spreads over more memory than this: it doesn't stay in the cache until its neighbour's turn.
constexpr i64 far_bytes = 64 << 10;

// Far neighbours share the way: so many bytes are fetched from each place, as long as all fit into the second cache.
constexpr i64 band_bytes = 256, cached_bytes = 512 << 10;

// No processor foresees steps across pages: each place is asked for so many steps before its turn.
constexpr i64 steps_ahead = 12;

template <class T> bool is_far(i64 n, const Lines<T>& lines)
{
    return lines.distance == 1 && n * std::abs(lines.step) * i64(sizeof(T)) > far_bytes;
}

template <class T> void prefetch(const T* x, i64 count)
{
    const char* const first = reinterpret_cast<const char*>(x);
    const i64 bytes = count * i64(sizeof(T));
    for (i64 offset = 0; offset < bytes; offset += 64) __builtin_prefetch(first + offset);
    __builtin_prefetch(first + bytes - 1);
}

// Calls tile(first, values, lines) for the tiles of `count` lines of n values, with constants for the whole ones.
template <i64 edge, class Tile> void each_tile(i64 n, i64 count, const Tile& tile)
{
    i64 first = 0;
    if (count == edge)
        for (; first + edge <= n; first += edge) tile(first, edge, edge);
    for (; first < n; first += edge) tile(first, std::min(edge, n - first), count);
}

// Lines of adjoining values go through the registers in square tiles.
template <class P, class R> void load_tiles(i64 n, const R* x, i64 distance, i64 count, P* points)
{
    auto* const vectors = reinterpret_cast<typename P::Vector*>(points);
    each_tile<P::lanes>(n, count, [=](i64 first, i64 values, i64 lines) {
        typename P::Vector rows[P::lanes] = {};
#pragma GCC unroll 16
        for (i64 line = 0; line < P::lanes; ++line)
            if (line < lines) rows[line] = P::read(x + first + line * distance, 1, values);
        trans::transpose_registers(rows);
#pragma GCC unroll 16
        for (i64 k = 0; k < P::lanes; ++k)
            if (k < values) vectors[first + k] = rows[k];
    });
}

// vector(first, k) gives value first + k of all lines.
template <class P, class R, class VectorOf>
void store_tiles(i64 n, const VectorOf& vector, R* x, i64 distance, i64 count)
{
    each_tile<P::lanes>(n, count, [=](i64 first, i64 values, i64 lines) {
        typename P::Vector rows[P::lanes] = {};
#pragma GCC unroll 16
        for (i64 k = 0; k < P::lanes; ++k)
            if (k < values) rows[k] = vector(first, k);
        trans::transpose_registers(rows);
#pragma GCC unroll 16
        for (i64 line = 0; line < P::lanes; ++line)
            if (line < lines) P::write(rows[line], x + first + line * distance, 1, values);
    });
}

// Calls move(k, group, place, distance, lines) for each point of each group, with constants in the usual cases.
template <class P, class T, class Move> void each_point(i64 n, const Lines<T>& lines, i64 count, const Move& move)
{
    const i64 whole = lines.distance == 1 ? count / P::lanes : 0;
    if (!is_far(n, lines)) {
        for (i64 group = 0; group < whole; ++group)
            for (i64 k = 0; k < n; ++k) move(k, group, lines.x + group * P::lanes + k * lines.step, 1, P::lanes);
        for (i64 line = whole * P::lanes; line < count; line += P::lanes)
            for (i64 k = 0; k < n; ++k)
                move(k, line / P::lanes, lines.from(line).x + k * lines.step, lines.distance,
                     std::min(P::lanes, count - line));
        return;
    }
    for (i64 k = 0; k < n; ++k) {
        T* const x = lines.x + k * lines.step;
        if (k + steps_ahead < n) prefetch(x + steps_ahead * lines.step, count);
        for (i64 group = 0; group < whole; ++group) move(k, group, x + group * P::lanes, 1, P::lanes);
        if (count % P::lanes) move(k, whole, x + whole * P::lanes, 1, count % P::lanes);
    }
}

}  // namespace

template <class R> void Groups<R>::load(i64 n, const Lines<R>& lines, i64 count) const
{
    with_points(lanes, points, [=]<class P>(P* x) {
        if (lines.step == 1) return load_tiles(n, lines.x, lines.distance, count, x);
        auto* const vectors = reinterpret_cast<typename P::Vector*>(x);
        for (i64 k = 0; k < n; ++k) vectors[k] = P::read(lines.x + k * lines.step, lines.distance, count);
    });
}

template <class R> void Groups<R>::load(i64 n, const Lines<Complex<R>>& lines, i64 count) const
{
    with_points(lanes, points, [=, room = room]<class P>(P* x) {
        const i64 apart = room / (2 * P::lanes);
        if (lines.step != 1)
            return each_point<P>(n, lines, count, [=](i64 k, i64 group, Complex<R>* place, i64 distance, i64 filled) {
                x[k + group * apart] = P::read(place, distance, filled);
            });
        for (i64 line = 0; line < count; line += P::lanes, x += apart)
            load_tiles(2 * n, reinterpret_cast<R*>(lines.from(line).x), 2 * lines.distance,
                       std::min(P::lanes, count - line), x);
    });
}

template <class R> void Groups<R>::store(i64 n, const i64* order, R scale, const Lines<R>& lines, i64 count) const
{
    with_points(lanes, points, [=]<class P>(const P* x) {
        const auto vector = [=](i64 first, i64 k) {
            return reinterpret_cast<const typename P::Vector*>(x)[order[first + k]] * scale;
        };
        if (lines.step == 1) return store_tiles<P>(n, vector, lines.x, lines.distance, count);
        for (i64 k = 0; k < n; ++k) P::write(vector(0, k), lines.x + k * lines.step, lines.distance, count);
    });
}

template <class R>
void Groups<R>::store(i64 n, const i64* order, R scale, const Lines<Complex<R>>& lines, i64 count) const
{
    with_points(lanes, points, [=, room = room]<class P>(const P* x) {
        const i64 apart = room / (2 * P::lanes);
        if (lines.step != 1)
            return each_point<P>(n, lines, count, [=](i64 k, i64 group, Complex<R>* place, i64 distance, i64 filled) {
                (x[order[k] + group * apart] * scale).write(place, distance, filled);
            });
        for (i64 line = 0; line < count; line += P::lanes, x += apart) {
            const auto part = [=](i64 first, i64 k) {
                const P& point = x[order[first / 2 + k / 2]];
                return (k % 2 ? point.im : point.re) * scale;
            };
            store_tiles<P>(2 * n, part, reinterpret_cast<R*>(lines.from(line).x), 2 * lines.distance,
                           std::min(P::lanes, count - line));
        }
    });
}

template <class R>
Turns<R>::Turns(const Plan<R>& plan, i64 lines)
    : of_groups_(ceil_div(lines, plan.lanes()) * plan.length()), of_lanes_(2 * plan.lanes() * plan.length())
{
    const i64 n = plan.length(), lanes = plan.lanes();
    for (i64 k = 0; k < n; ++k)
        for (i64 lane = 0; lane < lanes; ++lane) {
            const Complex<R> power(root_of_unity(lane * k, n * lines));
            of_lanes_[2 * k * lanes + lane] = power.real();
            of_lanes_[(2 * k + 1) * lanes + lane] = power.imag();
        }
    for (i64 first = 0; first < lines; first += lanes)
        for (i64 k = 0; k < n; ++k) of_groups_[first / lanes * n + k] = root_of_unity(first * k, n * lines);
}

template <class R> void Turns<R>::apply(const Plan<R>& plan, Direction direction, i64 first, R* points) const
{
    with_points(plan.lanes(), points, [=, this, n = plan.length(), order = plan.order(direction)]<class P>(P* x) {
        const Complex<R>* const of_group = &of_groups_[first / P::lanes * n];
        const P* const of_lanes = reinterpret_cast<const P*>(of_lanes_.data());
        for (i64 k = 1; k < n; ++k) {
            const P power = of_lanes[k] * of_group[k];
            P& point = x[order[k]];
            point = direction == Direction::forward ? point * power : point * conjugated(power);
        }
    });
}

template <class R> i64 Sweep<R>::width(const Complexes& from, const Complexes& to) const
{
    const bool far = is_far(plan.length(), from) || is_far(plan.length(), to);
    const i64 bytes = far ? std::min(band_bytes * plan.length(), cached_bytes) : stack_bytes;
    const i64 groups = bytes / i64(sizeof(R)) / plan.room();
    return std::max<i64>(groups, 1) * plan.lanes();
}

template <class R> i64 Sweep<R>::room(i64 width) const { return width / plan.lanes() * plan.room(); }

template <class R>
void Sweep<R>::run(const Complexes& from, const Complexes& to, i64 first, i64 count, R* workspace) const
{
    const Groups<R> groups{workspace, plan.lanes(), plan.room()};
    groups.load(plan.length(), from.from(first), count);
    plan.run(workspace, ceil_div(count, groups.lanes));
    for (i64 line = 0; turns && line < count; line += groups.lanes, workspace += groups.room)
        turns->apply(plan, direction, first + line, workspace);
    groups.store(plan.length(), plan.order(direction), scale, to.from(first), count);
}

template <class R> void Sweep<R>::run(Team team, const Complexes& from, const Complexes& to, i64 lines) const
{
    const i64 at_once = width(from, to);
    team.share(ceil_div(lines, at_once), at_once * plan.length(), [&](i64 first, i64 last) {
        Workspace<R> workspace(room(at_once));
        for (i64 line = first * at_once; line < last * at_once; line += at_once)
            run(from, to, line, std::min(at_once, lines - line), workspace.data());
    });
}

template struct Groups<float>;
template struct Groups<double>;
template class Turns<float>;
template class Turns<double>;
template struct Sweep<float>;
template struct Sweep<double>;

}  // namespace vok::core::fft
