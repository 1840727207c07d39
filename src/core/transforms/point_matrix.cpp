/*
 * Lays a line or block out as a matrix, transforms down its columns, transposes, and transforms
 * across its rows; a line also needs a multiplication by turns in between. The constructor settles
 * shape, plans, orders and turns once, and run() only reads them to pick one of three ways:
 * registers for short lines, one tile for small matrices, or many tiles in a workspace. The steps
 * only go forward, and the way back conjugates both ends.
 */
#include "core/transforms/point_matrix.hpp"

#include <cstring>

#include "common/scalar.hpp"
#include "core/transforms/butterflies.hpp"
#include "core/transforms/team.hpp"
#include "core/transforms/tile.hpp"

namespace vok::core::fft {

namespace {

// Sides up to this length can stay in the registers.
constexpr i64 longest_side = 8;

// Lines of two steps are quicker as tiles from this length on, unless half of a spectrum has to be mirrored first.
constexpr i64 tiles_from = 12;

// A complex number in a register of its own, with what the butterflies ask of a Point.
template <class R> struct Single {
    typedef R Vector [[gnu::vector_size(2 * sizeof(R))]];

    // The real part, then the imaginary one, as in a Complex<R>, so that run_short can copy a
    // number straight in.
    Vector parts;

    friend Single operator+(const Single& a, const Single& b) { return {a.parts + b.parts}; }
    friend Single operator-(const Single& a, const Single& b) { return {a.parts - b.parts}; }
    friend Single operator*(const Single& a, R factor) { return {a.parts * factor}; }
    friend Single operator*(const Single& a, const Complex<R>& w)
    {
        // The swapped parts supply the cross terms. For (1 + 2i) * (3 + 4i) that is {3, 6} + {2,
        // 1} * {-4, 4} = {-5, 10}.
        return {a.parts * w.real() + __builtin_shufflevector(a.parts, a.parts, 1, 0) * Vector{-w.imag(), w.imag()}};
    }
    friend Single times_minus_i(const Single& a)
    {
        return {__builtin_shufflevector(a.parts, a.parts, 1, 0) * Vector{1, -1}};
    }
};

// Takes the points of a line that fits into the registers from load(k, n), and hands their transforms to
// store(k, point). Lines longer than `longest` don't come here.
template <i64 longest, class P, class R, class Load, class Store>
void run_registers(const Plan<R>& plan, const Load& load, const Store& store)
{
    const i64 n = plan.length();
    const Step<R>* const steps = plan.steps().data();
    const bool known = with_short_length(n, [&](auto constant) {
        constexpr i64 length = constant;
        if constexpr (length <= longest) {
            P a[length];
#pragma GCC unroll 16
            // All points are loaded before the first one is stored, so store() may write where
            // load() reads. The second pass of run_tile and results that replace their input
            // depend on this.
            for (i64 k = 0; k < length; ++k) a[k] = load(k, length);
            short_line<length>(steps, a);
#pragma GCC unroll 16
            for (i64 k = 0; k < length; ++k) store(k, a[k]);
        }
    });
    // This fallback is a single butterfly over the whole line with the roots of the first step, so
    // n has to be the radix of a lone step.
    if constexpr (longest >= largest_factor) {
        if (known) return;
        P a[largest_factor];
        for (i64 k = 0; k < n; ++k) a[k] = load(k, n);
        butterfly<0>(n, steps->roots.data(), a);
        for (i64 k = 0; k < n; ++k) store(k, a[k]);
    }
}

// A square of as many points as there are lanes.
template <class P> void transpose(P* tile)
{
    typename P::Vector re[P::lanes], im[P::lanes];
#pragma GCC unroll 16
    for (i64 k = 0; k < P::lanes; ++k) {
        re[k] = tile[k].re;
        im[k] = tile[k].im;
    }
    // Both parts are transposed as squares of their own: lane j of point k changes places with
    // lane k of point j.
    trans::transpose_registers(re);
    trans::transpose_registers(im);
#pragma GCC unroll 16
    for (i64 k = 0; k < P::lanes; ++k) tile[k] = {re[k], im[k]};
}

// Turns groups of lines with n points each into groups of n lines. Whole tiles move: what is too much is overwritten by
// the next one, or stands behind the end.
template <class P, class Turn>
void transpose(i64 lines, i64 n, const P* from, const i64* order, P* to, const Turn& turn)
{
    for (i64 first = 0; first < n; first += P::lanes, to += lines)
        for (i64 line = 0; line < lines; line += P::lanes) {
            const i64 group = line / P::lanes * n;
            P tile[P::lanes];
#pragma GCC unroll 16
            // In the last tile, first + k can pass n - 1. The zeros behind the order then lead to
            // point 0, and the turn comes from the next group or the padding of turns_. These
            // surplus lanes are never written out.
            for (i64 k = 0; k < P::lanes; ++k) tile[k] = turn(from[group + order[first + k]], group + first + k);
            transpose(tile);
#pragma GCC unroll 16
            for (i64 k = 0; k < P::lanes; ++k) to[line + k] = tile[k];
        }
}

// What the matrix reads and writes. Backward, both ends are conjugated.
template <class P, class R, class From, class To> struct Ends {
    // The sign is 1 forward and -1 backward. Conjugating input and result makes a forward
    // transform a backward one, so the same plans and turns serve both directions.
    R sign, scale;
    const From* x;
    To* y;

    P read(i64 place, i64 count) const
    {
        if constexpr (is_complex<From>) {
            const P point = P::read(x + place, 1, count);
            return {point.re, point.im * sign};
        } else {
            return P::real(P::read(x + place, 1, count));
        }
    }
    void write(const P& point, i64 place, i64 count) const
    {
        if constexpr (is_complex<To>)
            P{point.re * scale, point.im * (sign * scale)}.write(y + place, 1, count);
        else
            P::write(point.re * scale, y + place, 1, count);
    }
    // The same for a line of which so many points are kept.
    void write(const P& point, i64 place, i64 count, i64 kept) const
    {
        // With 12 real values, 4 rows and 7 points kept, places 0, 4 and 8 get counts of 4, 3 and
        // -1, so P::write has to take a count below one as nothing to do.
        write(point, place, is_complex<From> ? count : std::min(count, kept - place));
    }
};

}  // namespace

// The shape with the least work, counted in points that go through a step or a transposition.
template <class R> typename PointMatrix<R>::Shape PointMatrix<R>::shape_of(const Lengths& lengths)
{
    const bool is_line = lengths.size() == 1;
    i64 n = 1, least = INT64_MAX;
    for (const i64 length : lengths) n *= length;
    Shape best{};
    for (const i64 lanes : {i64(32 / sizeof(R)), lanes_of_processor<R>()})
        for (i64 columns = 1; columns <= n; ++columns) {
            // A line may be cut at any divisor, while the columns of a block are its first
            // dimension, which leaves only the lanes to choose.
            if (is_line ? n % columns != 0 : columns != lengths[0]) continue;
            const i64 rows = n / columns, wide = ceil_div(columns, lanes), high = ceil_div(rows, lanes);
            // Partly filled registers cost as much as full ones, hence the rounding up. A line of
            // 15 with 4 lanes costs 1 * 5 + 2 * 3 + 8 = 19 with 3 columns, and 2 * 3 + 1 * 5 + 8 =
            // 19 with 5.
            const i64 work =
                wide * rows * step_count(rows) + high * columns * step_count(columns) + wide * high * lanes;
            // On a tie the shape tried first stays, which is the one with fewer columns for the
            // same lanes.
            if (work >= least) continue;
            least = work;
            best = {is_line, {rows}, columns, lanes};
        }
    if (!is_line) best.rows.assign(lengths.begin() + 1, lengths.end());
    return best;
}

template <class R>
PointMatrix<R>::PointMatrix(const Shape& shape, i64 kept)
    : down_(1, shape.rows, shape.lanes), across_(shape.columns, shape.lanes), kept_(kept)
{
    const i64 lanes = shape.lanes, rows = down_.length(), columns = shape.columns, n = rows * columns;
    // The empty lambda only asks whether n is a known length. Lengths that run() hands to the
    // tiles keep their short_ too, because run_back works with it.
    if (shape.is_line && (step_count(n) <= 1 || with_short_length(n, [](auto) {}))) short_.emplace(n, 1);
    is_tile_ = std::max(rows, columns) <= std::min(lanes, longest_side) &&
               std::max(down_.steps().size(), across_.steps().size()) <= 1;
    down_order_.assign(down_.order(Direction::forward), down_.order(Direction::forward) + rows);
    down_order_.resize(rows + lanes, 0);
    across_order_.assign(across_.order(Direction::forward), across_.order(Direction::forward) + columns);
    across_order_.resize(columns + lanes, 0);
    // The dimensions of a block are independent and need no turns. The tile methods take a null
    // turns_.data() as the sign of a block.
    if (!shape.is_line) return;
    for (i64 first = 0; first < columns; first += lanes)
        for (i64 k = 0; k < rows; ++k)
            for (const bool im : {false, true})
                for (i64 lane = 0; lane < lanes; ++lane) {
                    // Row k of column j turns by jk / n of the circle: with 12 points in 3 rows,
                    // row 2 of column 3 gets 6 / 12, which is -1. The real parts of all lanes
                    // precede the imaginary ones, as in a Point.
                    const Complex<double> turn = root_of_unity((first + lane) * k, n);
                    turns_.push_back(R(im ? turn.imag() : turn.real()));
                }
    // Room for as many Points as there are lanes, since the last tile of a transposition reads
    // turns past the end.
    turns_.resize(i64(turns_.size()) + 2 * lanes * lanes, 0);
}

template <class R>
template <class From, class To>
void PointMatrix<R>::run(Direction direction, R scale, const From* x, To* y) const
{
    const i64 lanes = down_.lanes();
    const R sign = R(-int(direction));
    // A single step stays in the registers at any length, such as 13; two or more steps do so only
    // below tiles_from.
    if (short_ && (short_->length() < tiles_from || short_->steps().size() <= 1)) return run_short(sign, scale, x, y);
    if (is_tile_) return with_lanes<R>(lanes, [=, this]<class P>(P*) { run_tile<P>(sign, scale, x, y); });
    const i64 rows = down_.length(), columns = across_.length();
    // Room for both halves of run_tiles, each with spare points for what a transposition writes
    // too much.
    TransformWorkspace<R> workspace(2 * lanes *
                                    (ceil_div(columns, lanes) * rows + ceil_div(rows, lanes) * columns + 2 * lanes));
    with_points(lanes, workspace.data(), [=, this](auto* points) { run_tiles(sign, scale, x, y, points); });
}

// A short line isn't worth the transpositions: its points go through registers of their own.
template <class R>
template <class From, class To>
[[gnu::flatten]] void PointMatrix<R>::run_short(R sign, R scale, const From* x, To* y) const
{
    using P = Single<R>;
    const typename P::Vector signs{1, sign}, factors{scale, sign * scale};
    const i64 kept = is_complex<From> ? short_->length() : kept_;
    const auto load = [=](i64 k, i64) {
        if constexpr (is_complex<From>) {
            P point;
            std::memcpy(&point, x + k, sizeof(P));
            return P{point.parts * signs};
        } else {
            return P{{x[k], 0}};
        }
    };
    run_registers<largest_factor, P>(*short_, load, [=](i64 k, P point) {
        if (k >= kept) return;
        point.parts *= factors;
        // For a real To this copies just the first part of the register, the real one.
        std::memcpy(static_cast<void*>(y + k), &point, sizeof(To));
    });
}

// The points behind the middle mirror those before it, and real values are the same forward from their conjugates.
template <class R> [[gnu::flatten]] void PointMatrix<R>::run_back(R scale, R first, const R* others, R* y) const
{
    using P = Single<R>;
    const auto load = [=](i64 k, i64 n) {
        // `others` holds n - 1 values, because the middle point of an even line has only a real
        // part: re1, im1, re2 for n = 4.
        const i64 near = std::min(k, n - k);
        if (near == 0) return P{{first, 0}};
        const R* const parts = others + 2 * (near - 1);
        if (2 * near == n) return P{{parts[0], 0}};
        // The line is loaded conjugated. Point n - near is already the conjugate of point near, so
        // only the first half changes its sign: with n = 5, k = 1 loads {re1, -im1} and k = 4
        // loads {re1, im1}.
        return P{{parts[0], k == near ? -parts[1] : parts[1]}};
    };
    run_registers<largest_factor, P>(*short_, load, [=](i64 k, const P& point) { y[k] = point.parts[0] * scale; });
}

// Whole sides go through the registers, without a loop that takes its time to prepare.
template <class R>
template <class P, class From, class To>
void PointMatrix<R>::run_tile(R sign, R scale, const From* x, To* y) const
{
    constexpr i64 side = std::min(P::lanes, longest_side);
    const Ends<P, R, From, To> ends{sign, scale, x, y};
    const i64 rows = down_.length(), columns = across_.length(), kept = is_complex<From> ? columns : kept_;
    const P* const turns = reinterpret_cast<const P*>(turns_.data());
    P tile[P::lanes];
#pragma GCC unroll 16
    // There may be fewer rows than lanes, yet the transposition reads the whole tile, so the other
    // points need a value.
    for (P& point : tile) point = P{};  // not by the slow instruction that clears an array
    run_registers<side, P>(
        down_, [=](i64 i, i64) { return ends.read(i * columns, columns); },
        [&](i64 i, const P& point) { tile[i] = turns ? point * turns[i] : point; });
    transpose(tile);
    const auto load = [&](i64 k, i64) { return tile[k]; };
    // Point i + k * rows of a line comes from row i and column k. Each register now holds one k
    // for all rows, so it can be written as it is, without a second transposition.
    if (turns)
        return run_registers<side, P>(across_, load,
                                      [=](i64 k, const P& point) { ends.write(point, k * rows, rows, kept); });
    run_registers<side, P>(across_, load, [&](i64 k, const P& point) { tile[k] = point; });
    transpose(tile);
    for (i64 i = 0; i < rows; ++i) ends.write(tile[i], i * kept, kept);
}

template <class R>
template <class P, class From, class To>
void PointMatrix<R>::run_tiles(R sign, R scale, const From* x, To* y, P* left) const
{
    const Ends<P, R, From, To> ends{sign, scale, x, y};
    const i64 rows = down_.length(), columns = across_.length(), kept = is_complex<From> ? columns : kept_;
    const i64 wide = ceil_div(columns, P::lanes), high = ceil_div(rows, P::lanes);
    const i64 *const down = down_order_.data(), *const across = across_order_.data();
    // The spare points between the halves matter when a block is transposed back: that writes past
    // the end of `left` while `right` is still being read.
    P *const right = left + wide * rows + P::lanes, *next = left;
    for (i64 j = 0; j < columns; j += P::lanes)
        for (i64 i = 0; i < rows; ++i) *next++ = ends.read(i * columns + j, std::min(P::lanes, columns - j));
    // The groups lie `rows` points apart, which matches room() only for a plan without a
    // convolution, so no side may have a prime factor above largest_factor.
    down_.run(reinterpret_cast<R*>(left), wide);
    const auto same = [](const P& point, i64) { return point; };
    if (const P* const turns = reinterpret_cast<const P*>(turns_.data())) {
        // The transposition looks up `down` first, so k counts the rows in natural order, just as
        // turns_ was filled.
        transpose(columns, rows, left, down, right, [=](const P& point, i64 k) { return point * turns[k]; });
        across_.run(reinterpret_cast<R*>(right), high);
        const P* group = right;
        for (i64 i = 0; i < rows; i += P::lanes, group += columns)
            for (i64 k = 0; k < columns; ++k)
                ends.write(group[across[k]], k * rows + i, std::min(P::lanes, rows - i), kept);
    } else {
        transpose(columns, rows, left, down, right, same);
        across_.run(reinterpret_cast<R*>(right), high);
        // This also puts the columns in order, so the loop below writes without a look-up. All
        // columns are transformed, but those from `kept` on are dropped there.
        transpose(rows, columns, right, across, left, same);
        const P* group = left;
        for (i64 j = 0; j < kept; j += P::lanes, group += rows)
            for (i64 i = 0; i < rows; ++i) ends.write(group[i], i * kept + j, std::min(P::lanes, kept - j));
    }
}

// Instantiating the class doesn't cover its member templates, so each pair of types that run() is
// called with needs a line here. There is none from real to real.
#define RUN(R, From, To) template void PointMatrix<R>::run(Direction, R, const From*, To*) const;
#define POINT_MATRIX(R)            \
    template class PointMatrix<R>; \
    RUN(R, Complex<R>, Complex<R>) RUN(R, R, Complex<R>) RUN(R, Complex<R>, R)
POINT_MATRIX(float)
POINT_MATRIX(double)

}  // namespace vok::core::fft
