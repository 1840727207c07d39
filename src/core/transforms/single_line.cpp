/*
 * Transforms a single line by treating it as a matrix, so that its columns and rows can be swept
 * as lines side by side. Lengths that don't suit this are padded and convolved with a chirp,
 * through a matrix of another size that is transformed in place. Real lines of even length are
 * packed into a complex line of half the length, whose spectrum is then untangled; odd ones run as
 * full complex lines. The objects hold just tables, and callers bring a workspace of the size that
 * room() or packed_room() tells.
 */
#include "core/transforms/single_line.hpp"

#include "core/transforms/lanes.hpp"

namespace vok::core::fft {

namespace {

// A pass over a line is shared in runs of so many points, which take as long as a transform of a quarter of them.
constexpr i64 run_length = 1024;

// Columns from this length on are padded, or the points of a row could all fall into one set of the cache.
constexpr i64 padded_from = 128;

// The largest factor that isn't above the square root.
i64 cut(i64 length)
{
    // A prime gives 1, 12 gives 3 and 4096 gives 64.
    i64 best = 1;
    for (i64 factor = 2; factor * factor <= length; ++factor)
        if (length % factor == 0) best = factor;
    return best;
}

// The points of the matrix: the line's own, or those of its convolution.
i64 matrix_size(i64 length, i64 lanes)
{
    if (!has_large_factor(length)) return length;
    const i64 down = cut(length);
    // A large factor is tolerated if there are enough rows and the columns' count is small enough
    // to transform beside others. A prime has a single row, so with 4 lanes or more it is
    // convolved if its factor counts as large.
    return down >= lanes / 2 && length / down <= longest_convolved_in_lanes ? length : convolution_length(length);
}

// Calls body(first, last) for shares of n points.
template <class Body> void share_points(TransformTeam team, i64 n, const Body& body)
{
    // 2500 points make three runs, the last one cut off at 2500. Threads join in only from 128
    // runs on, as 128 * 256 / least_points is 2.
    team.share(ceil_div(n, run_length), run_length / 4,
               [&](i64 first, i64 last) { body(first * run_length, std::min(last * run_length, n)); });
}

template <class Body> void each_index(TransformTeam team, i64 n, const Body& body)
{
    share_points(team, n, [&](i64 first, i64 last) {
        for (i64 k = first; k < last; ++k) body(k);
    });
}

// Calls body(type, k, count) for each register of points, k to k + count - 1, up to n; see with_lanes for the type.
template <class R, class Body> void each_register(TransformTeam team, i64 lanes, i64 n, const Body& body)
{
    share_points(team, n, [&](i64 first, i64 last) {
        with_lanes<R>(lanes, [=]<class P>(P* type) {
            i64 k = first;
            for (; k + P::lanes <= last; k += P::lanes) body(type, k, P::lanes);
            // A share that ends between registers leaves a shorter one, so bodies must heed the
            // count and not rely on P::lanes.
            if (k < last) body(type, k, last - k);
        });
    });
}

// The tables are made for the forward direction.
template <class P, class R> P read_directed(Direction direction, const Complex<R>* table, i64 count)
{
    const P factors = P::read(table, 1, count);
    return direction == Direction::forward ? factors : conjugated(factors);
}

}  // namespace

template <class R>
SingleLine<R>::SingleLine(i64 length, i64 lanes) : SingleLine(length, matrix_size(length, lanes), lanes)
{
}

// Members are initialised in the order of their declaration, and across_, turns_ and column_ all
// need down_ before them. With 16 lanes, 100 rows make a column of 104, and 128 rows one of 136.
template <class R>
SingleLine<R>::SingleLine(i64 length, i64 size, i64 lanes)
    : length_(length),
      down_(cut(size), lanes),
      across_(size / down_.length(), lanes),
      turns_(down_, across_.length()),
      column_(round_up(down_.length(), lanes / 2) + (down_.length() >= padded_from ? lanes / 2 : 0))
{
    // Without a convolution turns_back_ stays empty, which is how run() and room() tell the two
    // ways apart.
    if (size == length) return;
    turns_back_.emplace(across_, down_.length());
    chirp_ = chirp_of<R>(length);
    kernel_.assign(size, 0);
    // The kernel is symmetric around 0, with negative places wrapped to the end; j = 0 has no
    // partner, as size - 0 would be out of range. Both tails fit without overlap only if size is
    // at least 2 * length - 1.
    for (i64 j = 0; j < length; ++j) kernel_[j] = kernel_[j ? size - j : 0] = std::conj(chirp_[j]);
    // The factor 1 / size makes up for the unscaled pair of transforms in convolve(). The kernel's
    // spectrum comes out transposed, just like the one it is multiplied with there.
    run_in_place({}, Direction::forward, R(1 / double(size)), kernel_.data());
}

template <class R>
void SingleLine<R>::run(TransformTeam team, Direction direction, R scale, const Complexes& from, const Complexes& to,
                        Complex<R>* workspace) const
{
    if (turns_back_) return convolve(team, direction, scale, from, to, workspace);
    const i64 rows = down_.length(), columns = across_.length();
    // An output of its own can hold the matrix, which leaves more of the cache.
    const bool direct = from.x != to.x && to.step == 1;
    // Otherwise the matrix goes to the workspace, so that the first sweep can't overwrite input
    // that it has yet to read.
    Complex<R>* const matrix = direct ? to.x : workspace;
    const i64 column = direct ? rows : column_;
    // Each column is written without gaps, which turns the matrix. With 2 rows and 3 columns,
    // column 1 is read from x[1] and x[4] and, unpadded, lands in places 2 and 3.
    LineSweep<R>{down_, direction, 1, &turns_}.run(team, {from.x, columns * from.step, from.step}, {matrix, 1, column},
                                                   columns);
    // Row p ends at the places p + rows * q. For a direct output these are the places it is read
    // from, so a column there must not be padded.
    LineSweep<R>{across_, direction, scale}.run(team, {matrix, column, 1}, {to.x, rows * to.step, to.step}, rows);
}

// Forward leaves the spectrum transposed, and backward expects it so: to a convolution its order is all the same.
template <class R>
void SingleLine<R>::run_in_place(TransformTeam team, Direction direction, R scale, Complex<R>* x) const
{
    // Row p and column q stay at p * columns + q. Forward, with 2 rows and 3 columns, point 1 + 2
    // * 1 = 3 ends in place 4.
    const Complexes down{x, across_.length(), 1}, across{x, 1, across_.length()};
    if (direction == Direction::forward) {
        LineSweep<R>{down_, direction, 1, &turns_}.run(team, down, down, across_.length());
        LineSweep<R>{across_, direction, scale}.run(team, across, across, down_.length());
    } else {
        // The sweeps go in reverse order to start from the transposed spectrum. This needs
        // turns_back_, which exists for convolved lengths alone.
        LineSweep<R>{across_, direction, 1, &*turns_back_}.run(team, across, across, down_.length());
        LineSweep<R>{down_, direction, scale}.run(team, down, down, across_.length());
    }
}

template <class R>
void SingleLine<R>::convolve(TransformTeam team, Direction direction, R scale, const Complexes& from,
                             const Complexes& to, Complex<R>* workspace) const
{
    // The direction only conjugates the tables, while the two inner transforms stay as they are.
    // For the kernel's spectrum this works because the kernel is symmetric.
    const auto multiply = [&](Complexes x, const Array<Complex<R>>& table, Complexes y) {
        each_register<R>(team, lanes(), i64(table.size()), [=, factors = table.data()]<class P>(P*, i64 k, i64 count) {
            const P product =
                P::read(x.x + k * x.step, x.step, count) * read_directed<P>(direction, factors + k, count);
            product.write(y.x + k * y.step, y.step, count);
        });
    };
    const Complexes padded{workspace, 1};
    multiply(from, chirp_, padded);
    // The workspace may hold anything, and what is left behind the line would be convolved with
    // it.
    each_index(team, i64(kernel_.size()) - length_, [zeros = padded.x + length_](i64 k) { zeros[k] = 0; });
    run_in_place(team, Direction::forward, 1, workspace);
    multiply(padded, kernel_, padded);
    run_in_place(team, Direction::backward, scale, workspace);
    // Only the first length_ points count. The output is first touched here, long after the input
    // was read, so both may start at the same place.
    multiply(padded, chirp_, to);
}

template <class R>
SingleRealLine<R>::SingleRealLine(i64 length, i64 lanes)
    : length_(length), line_(length % 2 ? length : length / 2, lanes)
{
    if (length % 2 == 0) turns_ = untangling_turns<R>(length);
}

// All points but the first and the last.
template <class R>
void SingleRealLine<R>::untangle_line(TransformTeam team, Direction direction, const Complexes& from,
                                      const Complexes& to) const
{
    const i64 half = length_ / 2;
    // Point k is paired with half - k: for 16 values these are 1 and 7, 2 and 6, 3 and 5, and 4
    // with itself. Both are read before either is written, so it also works in place.
    each_register<R>(team, line_.lanes(), half / 2, [=, turns = turns_.data()]<class P>(P*, i64 first, i64 count) {
        const i64 k = first + 1;
        P low = P::read(from.x + k * from.step, from.step, count);
        P high = P::read_down(from.x + (half - k) * from.step, from.step, count);
        untangle(low, high, read_directed<P>(direction, turns + k, count));
        low.write(to.x + k * to.step, to.step, count);
        high.write_down(to.x + (half - k) * to.step, to.step, count);
    });
}

template <class R>
void SingleRealLine<R>::run(TransformTeam team, R scale, const SpacedLines<R>& from, const Complexes& to,
                            Complex<R>* workspace) const
{
    const i64 n = length_, half = n / 2;
    // The front of the workspace belongs to line_.run().
    const Complexes copy{workspace + line_.room(), 1};
    if (n % 2) {
        each_index(team, n, [=](i64 k) { copy.x[k] = from.x[k * from.step]; });
        // The full transform has n points but the output room for only half + 1, hence the way
        // through the copy.
        line_.run(team, Direction::forward, scale, copy, copy, workspace);
        each_index(team, half + 1, [=](i64 k) { to.x[k * to.step] = copy.x[k]; });
        to.x[0].imag(0);
        return;
    }
    R* const values = from.step == 1 ? from.x : reinterpret_cast<R*>(copy.x);
    if (from.step != 1) each_index(team, n, [=](i64 k) { values[k] = from.x[k * from.step]; });
    // Neighbouring values serve as real and imaginary parts. The halved scale is made up for by
    // the factor 2 below: values 1 and 2 give 0.5 + i, and from it the points 3 and -1.
    line_.run(team, Direction::forward, scale / 2, {reinterpret_cast<Complex<R>*>(values), 1}, to, workspace);
    const Complex<R> first = to.x[0];
    to.x[0] = 2 * (first.real() + first.imag());
    to.x[half * to.step] = 2 * (first.real() - first.imag());
    untangle_line(team, Direction::forward, to, to);
}

template <class R>
void SingleRealLine<R>::run(TransformTeam team, R scale, const Complexes& from, const SpacedLines<R>& to,
                            Complex<R>* workspace) const
{
    const i64 n = length_, half = n / 2;
    const Complexes copy{workspace + line_.room(), 1};
    const R first = from.x[0].real(), last = from.x[half * from.step].real();
    if (n % 2) {
        each_index(team, n, [=](i64 k) {
            copy.x[k] = k <= half ? from.x[k * from.step] : std::conj(from.x[(n - k) * from.step]);
        });
        // This has to follow the loop, which also copies the imaginary part of point 0.
        copy.x[0] = first;
        line_.run(team, Direction::backward, scale, copy, copy, workspace);
        return each_index(team, n, [=](i64 k) { to.x[k * to.step] = copy.x[k].real(); });
    }
    // The points 3 and -1 give 2 and 4, which is n times the values 1 and 2, as usual for an
    // unscaled backward transform.
    copy.x[0] = {first + last, first - last};
    untangle_line(team, Direction::backward, from, copy);
    R* const values = to.step == 1 ? to.x : reinterpret_cast<R*>(copy.x);
    line_.run(team, Direction::backward, scale, copy, {reinterpret_cast<Complex<R>*>(values), 1}, workspace);
    if (to.step != 1) each_index(team, n, [=](i64 k) { to.x[k * to.step] = values[k]; });
}

// All values of a packed spectrum but the first stand one place before those of the points.
template <class R>
void SingleRealLine<R>::run_packed(TransformTeam team, Direction direction, R scale, const SpacedLines<R>& from,
                                   const SpacedLines<R>& to, Complex<R>* workspace) const
{
    const Complexes spectrum{workspace + room(), 1};
    R* const parts = reinterpret_cast<R*>(spectrum.x);
    if (direction == Direction::forward) {
        run(team, scale, from, spectrum, workspace);
        to.x[0] = parts[0];
        // parts[1], the imaginary part of point 0, is skipped, and for an even length so is that
        // of the last point.
        each_index(team, length_ - 1, [=](i64 k) { to.x[(k + 1) * to.step] = parts[k + 2]; });
    } else {
        parts[0] = from.x[0];
        // Those skipped parts stay unset here, as the backward run ignores them.
        each_index(team, length_ - 1, [=](i64 k) { parts[k + 2] = from.x[(k + 1) * from.step]; });
        run(team, scale, spectrum, to, workspace);
    }
}

template class SingleLine<float>;
template class SingleLine<double>;
template class SingleRealLine<float>;
template class SingleRealLine<double>;

}  // namespace vok::core::fft
