#include "core/transforms/single_block.hpp"

#include "common/scalar.hpp"
#include "core/transforms/axes.hpp"
#include "core/transforms/lanes.hpp"

namespace vok::core::fft {

namespace {

// Above this, the ways for long lines and many lines are as quick; in two dimensions already above half of it.
constexpr i64 most_points = 512;

// Lines of a single step that have more points together are quicker side by side.
constexpr i64 few_points = 64;

// Room for a block without gaps.
template <class T> struct Room {
    T* values() { return reinterpret_cast<T*>(memory); }

    alignas(64) char memory[most_points * sizeof(T)];
};

}  // namespace

template <class R> bool SingleBlock<R>::suits(const vok_dft_node& top, bool real, i64 lanes)
{
    const Lengths lengths = lengths_of(first_dimension(top, false));
    const i64 most = lengths.size() == 2 ? most_points / 2 : most_points;
    i64 points = 1;
    for (const i64 length : lengths) {
        if (length > most / points || has_large_factor(length)) return false;
        points *= length;
    }
    // More complex blocks than these are worth a second thread, which only the other ways have.
    if (lengths.size() > 1) return top.count < lanes / 2 || (!real && top.count <= least_points / points);
    // Side by side, more lines are quicker than these: the more points a line has, the fewer it takes, as measured.
    // Long ones have no neighbours there either.
    const bool alone = (real && top.length % 2 == 0 ? points / 2 : points) > largest_factor;
    const i64 few = step_count(points) <= 1 ? few_points / points : points <= 32 ? 5 : 2;
    return top.count < lanes / 2 && (alone || top.count <= few);
}

template <class R>
SingleBlock<R>::SingleBlock(const vok_dft_node& top, bool real)
    : length_(kept_points(top, false)),
      kept_(kept_points(top, real)),
      matrix_(lengths_of(first_dimension(top, false)), kept_),
      in_(top, length_, &vok_dft_node::in_stride, top.in_distance, false),
      out_(top, kept_, &vok_dft_node::out_stride, top.out_distance, false),
      mirrored_{0}
{
    for (const vok_dft_node* node = next_dimension(first_dimension(top, false)); node; node = next_dimension(*node)) {
        const i64 inner = i64(mirrored_.size());
        for (i64 k = node->length - 1; k > 0; --k)
            for (i64 i = 0; i < inner; ++i) mirrored_.push_back(mirrored_[i] + k * inner);
    }
}

template <class R> void SingleBlock<R>::transform_back(R scale, const C* x, R* y) const
{
    if (mirrored_.size() == 1 && kept_ == length_ / 2 + 1)
        return transform_line_back(scale, x->real(), reinterpret_cast<const R*>(x + 1), y);
    const i64 n = length_, half = n / 2;
    Room<C> whole;
    C* near = whole.values();
    for (const i64 mirrored : mirrored_) {
        C* const far = whole.values() + mirrored * n;
        std::copy_n(x, kept_, near);
        for (i64 k = 1; k <= n - kept_; ++k) far[n - k] = std::conj(x[k]);
        if (near == far) {  // points that are their own mirror image count as real
            near[0].imag(0);
            if (n % 2 == 0) near[half].imag(0);
        }
        x += kept_;
        near += n;
    }
    matrix_.run(Direction::backward, scale, whole.values(), y);
}

template <class R> void SingleBlock<R>::transform_line_back(R scale, R first, const R* others, R* y) const
{
    if (matrix_.is_short()) return matrix_.run_back(scale, first, others, y);
    const i64 n = length_;
    Room<C> whole;
    C* const line = whole.values();
    line[0] = first;
    for (i64 k = 1; 2 * k < n; ++k, others += 2) {
        line[k] = {others[0], others[1]};
        line[n - k] = {others[0], -others[1]};
    }
    if (n % 2 == 0) line[n / 2] = others[0];
    matrix_.run(Direction::backward, scale, line, y);
}

// All values of a packed spectrum but the first stand one place before those of the points.
template <class R> void SingleBlock<R>::transform_packed(Direction direction, R scale, const R* x, R* y) const
{
    if (direction == Direction::backward) return transform_line_back(scale, x[0], x + 1, y);
    Room<C> spectrum;
    matrix_.run(direction, scale, x, spectrum.values());
    const R* const parts = reinterpret_cast<const R*>(spectrum.values());
    y[0] = parts[0];
    std::copy_n(parts + 2, length_ - 1, y + 1);
}

template <class R>
template <class From, class To>
void SingleBlock<R>::run(Direction direction, R scale, const From* x, To* y, i64 count) const
{
    constexpr bool packed = std::is_same_v<From, R> && std::is_same_v<To, R>;
    const bool forward = direction == Direction::forward;
    const bool replaced = packed || (std::is_same_v<From, To> && static_cast<const void*>(x) == y);
    const BlockRows &from = forward || replaced ? in_ : out_, &to = forward && !replaced ? out_ : in_;
    Room<From> given;
    Room<To> result;
    for (; count > 0; --count, x += from.distance, y += to.distance) {
        if (!from.adjoining) {
            From* next = given.values();
            for (const i64 start : from.starts)
                for (i64 k = 0; k < from.length; ++k) *next++ = x[start + k * from.step];
        }
        const From* const values = from.adjoining ? x : given.values();
        To* const results = to.adjoining ? y : result.values();
        if constexpr (packed)
            transform_packed(direction, scale, values, results);
        else if constexpr (is_complex<To>)
            matrix_.run(direction, scale, values, results);
        else
            transform_back(scale, values, results);
        if (!to.adjoining) {
            const To* next = results;
            for (const i64 start : to.starts)
                for (i64 k = 0; k < to.length; ++k) y[start + k * to.step] = *next++;
        }
    }
}

#define RUN(R, From, To) template void SingleBlock<R>::run(Direction, R, const From*, To*, i64) const;
#define SINGLE_BLOCK(R)            \
    template class SingleBlock<R>; \
    RUN(R, Complex<R>, Complex<R>) RUN(R, R, Complex<R>) RUN(R, Complex<R>, R) RUN(R, R, R)
SINGLE_BLOCK(float)
SINGLE_BLOCK(double)

}  // namespace vok::core::fft
