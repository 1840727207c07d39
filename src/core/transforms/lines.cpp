#include "core/transforms/lines.hpp"

#include "common/scalar.hpp"
#include "core/transforms/lanes.hpp"
#include "core/transforms/short_lines.hpp"
#include "core/transforms/tile.hpp"

namespace vok::core::fft {

namespace {

// A line is far when it spreads over more memory than this: it doesn't stay in the cache until its neighbour's turn.
constexpr i64 far_bytes = 64 << 10;

// Far neighbours share the way: so many bytes are fetched from each place. Half as many are where all of these wouldn't
// fit into the first cache, as long as they fit into the second one.
constexpr i64 band_bytes = 512;
template <class T> constexpr i64 band_lines = band_bytes / i64(sizeof(T));

// No processor foresees steps across pages: each place is asked for so many steps before its turn.
constexpr i64 steps_ahead = 12;

// Single groups, such as one of blocks, and most real lines only gain by that where their places aren't in the third
// cache.
constexpr i64 shared_cache_bytes = 4 << 20;

// What holds one value of each line of a group.
template <class P, class T> using Register = std::conditional_t<is_complex<T>, P, typename P::Vector>;

template <class T> bool is_far(i64 n, const SpacedLines<T>& lines, i64 near_bytes = far_bytes)
{
    return lines.distance == 1 && n * std::abs(lines.step) * i64(sizeof(T)) > near_bytes;
}

// Places that lie a multiple of this apart crowd into few sets of the caches, which hold them for a shorter time.
template <class T> bool is_crowded(const SpacedLines<T>& lines) { return lines.step * i64(sizeof(T)) % 1024 == 0; }

// Inline, or the compiler takes out the calls: they have no result.
template <class T> [[gnu::always_inline]] inline void prefetch(const T* x, i64 count)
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
template <class P, class R> void load_tiles(i64 n, const R* x, i64 distance, i64 count, void* registers)
{
    auto* const vectors = static_cast<typename P::Vector*>(registers);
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
template <class P, class T, class Move> void each_point(i64 n, const SpacedLines<T>& lines, i64 count, const Move& move)
{
    if (!is_far(n, lines, (is_complex<T> || is_crowded(lines)) && count > P::lanes ? far_bytes : shared_cache_bytes)) {
        for (i64 line = 0; line < count; line += P::lanes) {
            const i64 group = line / P::lanes, filled = std::min(P::lanes, count - line);
            const SpacedLines<T> own = lines.from(line);
            if (own.distance != 1)
                for (i64 k = 0; k < n; ++k) move(k, group, own.x + k * own.step, own.distance, filled);
            else if (filled == P::lanes)
                for (i64 k = 0; k < n; ++k) move(k, group, own.x + k * own.step, 1, P::lanes);
            else
                for (i64 k = 0; k < n; ++k) move(k, group, own.x + k * own.step, 1, filled);
        }
        return;
    }
    const i64 band = std::min(band_lines<T>, count);
    // Where a short line ends, the way goes on in the next band.
    const T* ahead = lines.x + steps_ahead / n * band;
    i64 next = steps_ahead % n;
    for (i64 first = 0; first < count; first += band) {
        const i64 last = std::min(first + band, count), whole = last - (last - first) % P::lanes;
        for (i64 k = 0; k < n; ++k) {
            T* const x = lines.x + k * lines.step;
            prefetch(ahead + next * lines.step, band);
            if (++next == n) {
                next = 0;
                ahead += band;
            }
            for (i64 line = first; line < whole; line += P::lanes) move(k, line / P::lanes, x + line, 1, P::lanes);
            if (whole < last) move(k, whole / P::lanes, x + whole, 1, last - whole);
        }
    }
}

}  // namespace

template <class R, class From, class To>
i64 groups_at_once(i64 n, i64 lanes, i64 room, const SpacedLines<From>& from, const SpacedLines<To>& to, i64 count,
                   TransformTeam team)
{
    if (count <= lanes) return 1;
    const i64 bytes = room * i64(sizeof(R)), fitting = stack_bytes / bytes, band = band_lines<From> / lanes;
    const bool soon = (is_complex<From> && is_complex<To>) || is_crowded(from);
    const i64 near_bytes = soon ? far_bytes : shared_cache_bytes;
    const bool far = is_far(n, from, near_bytes) || is_far(n, to, near_bytes);
    if (!far) return std::max<i64>(1, fitting);
    const i64 most = band <= fitting ? band : std::min(band / 2, second_cache_bytes / bytes);
    return std::max<i64>(1, std::min(most, count / lanes / team.threads()));
}

template <class R> template <class T> void LaneGroups<R>::load(i64 n, const SpacedLines<T>& lines, i64 count) const
{
    with_points(lanes, points, [=, room = room]<class P>(P* x) {
        auto* registers = reinterpret_cast<Register<P, T>*>(x);
        const i64 apart = room / (P::lanes * values_each<T>);
        if (lines.step != 1)
            return each_point<P>(n, lines, count, [=](i64 k, i64 group, const T* place, i64 distance, i64 filled) {
                registers[k + group * apart] = P::read(place, distance, filled);
            });
        for (i64 line = 0; line < count; line += P::lanes, registers += apart)
            load_tiles<P>(values_each<T> * n, reinterpret_cast<const R*>(lines.from(line).x),
                          values_each<T> * lines.distance, std::min(P::lanes, count - line), registers);
    });
}

template <class R>
template <class T>
void LaneGroups<R>::store(i64 n, const i64* order, R scale, const SpacedLines<T>& lines, i64 count) const
{
    with_points(lanes, points, [=, room = room]<class P>(const P* x) {
        auto* registers = reinterpret_cast<const Register<P, T>*>(x);
        const i64 apart = room / (P::lanes * values_each<T>);
        if (lines.step != 1)
            return each_point<P>(n, lines, count, [=](i64 k, i64 group, T* place, i64 distance, i64 filled) {
                P::write(registers[order[k] + group * apart] * scale, place, distance, filled);
            });
        for (i64 line = 0; line < count; line += P::lanes, registers += apart) {
            const auto vector = [=](i64 first, i64 k) {
                if constexpr (is_complex<T>) {
                    const P& point = registers[order[first / 2 + k / 2]];
                    return (k % 2 ? point.im : point.re) * scale;
                } else {
                    return registers[order[first + k]] * scale;
                }
            };
            store_tiles<P>(values_each<T> * n, vector, reinterpret_cast<R*>(lines.from(line).x),
                           values_each<T> * lines.distance, std::min(P::lanes, count - line));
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

template <class R>
i64 LineSweep<R>::width(const Complexes& from, const Complexes& to, i64 lines, TransformTeam team) const
{
    return groups_at_once<R>(plan.length(), plan.lanes(), plan.room(), from, to, lines, team) * plan.lanes();
}

template <class R> i64 LineSweep<R>::room(i64 width) const { return width / plan.lanes() * plan.room(); }

template <class R>
void LineSweep<R>::run(const Complexes& from, const Complexes& to, i64 first, i64 count, R* workspace) const
{
    if (!turns && run_short_lines(plan, direction, scale, from.from(first), to.from(first), count)) return;
    const LaneGroups<R> groups{workspace, plan.lanes(), plan.room()};
    groups.load(plan.length(), from.from(first), count);
    plan.run(workspace, ceil_div(count, groups.lanes));
    for (i64 line = 0; turns && line < count; line += groups.lanes, workspace += groups.room)
        turns->apply(plan, direction, first + line, workspace);
    groups.store(plan.length(), plan.order(direction), scale, to.from(first), count);
}

template <class R>
void LineSweep<R>::run(TransformTeam team, const Complexes& from, const Complexes& to, i64 lines) const
{
    const i64 at_once = width(from, to, lines, team);
    team.share(ceil_div(lines, at_once), at_once * plan.length(), [&](i64 first, i64 last) {
        TransformWorkspace<R> workspace(room(at_once));
        for (i64 line = first * at_once; line < last * at_once; line += at_once)
            run(from, to, line, std::min(at_once, lines - line), workspace.data());
    });
}

#define LINES(R, T)                                                           \
    template void LaneGroups<R>::load(i64, const SpacedLines<T>&, i64) const; \
    template void LaneGroups<R>::store(i64, const i64*, R, const SpacedLines<T>&, i64) const;
LINES(float, float)
LINES(float, Complex<float>)
LINES(double, double)
LINES(double, Complex<double>)
#define AT_ONCE(R, From, To) \
    template i64 groups_at_once<R>(i64, i64, i64, const SpacedLines<From>&, const SpacedLines<To>&, i64, TransformTeam);
AT_ONCE(float, float, float)
AT_ONCE(float, float, Complex<float>)
AT_ONCE(float, Complex<float>, float)
AT_ONCE(double, double, double)
AT_ONCE(double, double, Complex<double>)
AT_ONCE(double, Complex<double>, double)
template class Turns<float>;
template class Turns<double>;
template struct LineSweep<float>;
template struct LineSweep<double>;

}  // namespace vok::core::fft
