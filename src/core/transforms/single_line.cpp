#include "core/transforms/single_line.hpp"

#include "core/transforms/lanes.hpp"

namespace vok::core::fft {

namespace {

// A pass over a line is shared in runs of so many points, which take as long as a transform of a quarter of them.
constexpr i64 run_length = 1024;

// Rows from this length on are padded, or the points of a column could all fall into one set of the cache.
constexpr i64 padded_from = 128;

// The largest factor that isn't above the square root.
i64 cut(i64 length)
{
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
    return down >= lanes / 2 && length / down <= longest_convolved_in_lanes ? length : convolution_length(length);
}

// Calls body(first, last) for shares of n points.
template <class Body> void share_points(Team team, i64 n, const Body& body)
{
    team.share(ceil_div(n, run_length), run_length / 4,
               [&](i64 first, i64 last) { body(first * run_length, std::min(last * run_length, n)); });
}

template <class Body> void each_index(Team team, i64 n, const Body& body)
{
    share_points(team, n, [&](i64 first, i64 last) {
        for (i64 k = first; k < last; ++k) body(k);
    });
}

// Calls body(no point, k, count) for the points k to k + count - 1 that fill a register, up to n.
template <class R, class Body> void each_register(Team team, i64 lanes, i64 n, const Body& body)
{
    share_points(team, n, [&](i64 first, i64 last) {
        with_lanes<R>(lanes, [=]<class P>(P* type) {
            i64 k = first;
            for (; k + P::lanes <= last; k += P::lanes) body(type, k, P::lanes);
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

template <class R>
SingleLine<R>::SingleLine(i64 length, i64 size, i64 lanes)
    : length_(length),
      down_(cut(size), lanes),
      across_(size / down_.length(), lanes),
      turns_(down_, across_.length()),
      row_(round_up(across_.length(), lanes / 2) + (across_.length() >= padded_from ? lanes / 2 : 0))
{
    if (size == length) return;
    chirp_ = chirp_of<R>(length);
    kernel_.assign(size, 0);
    for (i64 j = 0; j < length; ++j) kernel_[j] = kernel_[j ? size - j : 0] = std::conj(chirp_[j]);
    Array<Complex<R>> workspace(matrix_room());
    run_matrix({}, Direction::forward, R(1 / double(size)), {kernel_.data(), 1}, {kernel_.data(), 1}, workspace.data());
}

template <class R>
void SingleLine<R>::run_matrix(Team team, Direction direction, R scale, const Complexes& from, const Complexes& to,
                               Complex<R>* workspace) const
{
    const i64 rows = down_.length(), columns = across_.length();
    Sweep<R>{down_, direction, 1, &turns_}.run(team, {from.x, columns * from.step, from.step}, {workspace, row_, 1},
                                               columns);
    Sweep<R>{across_, direction, scale}.run(team, {workspace, 1, row_}, {to.x, rows * to.step, to.step}, rows);
}

template <class R>
void SingleLine<R>::run(Team team, Direction direction, R scale, const Complexes& from, const Complexes& to,
                        Complex<R>* workspace) const
{
    if (kernel_.empty()) return run_matrix(team, direction, scale, from, to, workspace);
    const auto multiply = [&](Complexes x, const Array<Complex<R>>& table, Complexes y) {
        each_register<R>(team, lanes(), i64(table.size()), [=, factors = table.data()]<class P>(P*, i64 k, i64 count) {
            const P product =
                P::read(x.x + k * x.step, x.step, count) * read_directed<P>(direction, factors + k, count);
            product.write(y.x + k * y.step, y.step, count);
        });
    };
    const Complexes padded{workspace + matrix_room(), 1};
    multiply(from, chirp_, padded);
    each_index(team, i64(kernel_.size()) - length_, [zeros = padded.x + length_](i64 k) { zeros[k] = 0; });
    run_matrix(team, Direction::forward, 1, padded, padded, workspace);
    multiply(padded, kernel_, padded);
    run_matrix(team, Direction::backward, scale, padded, padded, workspace);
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
void SingleRealLine<R>::untangle_line(Team team, Direction direction, const Complexes& from, const Complexes& to) const
{
    const i64 half = length_ / 2;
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
void SingleRealLine<R>::run(Team team, R scale, const Lines<R>& from, const Complexes& to, Complex<R>* workspace) const
{
    const i64 n = length_, half = n / 2;
    const Complexes copy{workspace + line_.room(), 1};
    if (n % 2) {
        each_index(team, n, [=](i64 k) { copy.x[k] = from.x[k * from.step]; });
        line_.run(team, Direction::forward, scale, copy, copy, workspace);
        each_index(team, half + 1, [=](i64 k) { to.x[k * to.step] = copy.x[k]; });
        to.x[0].imag(0);
        return;
    }
    R* const values = from.step == 1 ? from.x : reinterpret_cast<R*>(copy.x);
    if (from.step != 1) each_index(team, n, [=](i64 k) { values[k] = from.x[k * from.step]; });
    line_.run(team, Direction::forward, scale / 2, {reinterpret_cast<Complex<R>*>(values), 1}, to, workspace);
    const Complex<R> first = to.x[0];
    to.x[0] = 2 * (first.real() + first.imag());
    to.x[half * to.step] = 2 * (first.real() - first.imag());
    untangle_line(team, Direction::forward, to, to);
}

template <class R>
void SingleRealLine<R>::run(Team team, R scale, const Complexes& from, const Lines<R>& to, Complex<R>* workspace) const
{
    const i64 n = length_, half = n / 2;
    const Complexes copy{workspace + line_.room(), 1};
    const R first = from.x[0].real(), last = from.x[half * from.step].real();
    if (n % 2) {
        each_index(team, n, [=](i64 k) {
            copy.x[k] = k <= half ? from.x[k * from.step] : std::conj(from.x[(n - k) * from.step]);
        });
        copy.x[0] = first;
        line_.run(team, Direction::backward, scale, copy, copy, workspace);
        return each_index(team, n, [=](i64 k) { to.x[k * to.step] = copy.x[k].real(); });
    }
    copy.x[0] = {first + last, first - last};
    untangle_line(team, Direction::backward, from, copy);
    R* const values = to.step == 1 ? to.x : reinterpret_cast<R*>(copy.x);
    line_.run(team, Direction::backward, scale, copy, {reinterpret_cast<Complex<R>*>(values), 1}, workspace);
    if (to.step != 1) each_index(team, n, [=](i64 k) { to.x[k * to.step] = values[k]; });
}

template class SingleLine<float>;
template class SingleLine<double>;
template class SingleRealLine<float>;
template class SingleRealLine<double>;

}  // namespace vok::core::fft
