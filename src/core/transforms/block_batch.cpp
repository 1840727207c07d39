#include "core/transforms/block_batch.hpp"

#include "common/scalar.hpp"
#include "core/transforms/axes.hpp"
#include "core/transforms/lanes.hpp"

namespace vok::core::fft {

namespace {

// Complex rows of adjoining values that are multiples of the lanes fill these by themselves. Larger blocks of them only
// go side by side where they use clearly more than half of all lanes.
constexpr double least_filled = 0.6;

}  // namespace

Lengths lengths_of(const vok_dft_node& top)
{
    Lengths lengths;
    for (const vok_dft_node* node = &top; node; node = next_dimension(*node)) lengths.push_back(node->length);
    return lengths;
}

i64 kept_points(const vok_dft_node& top, bool real)
{
    return real && top.length > 1 ? top.length / 2 + 1 : first_dimension(top, false).length;
}

BlockRows::BlockRows(const vok_dft_node& top, i64 length, i64 vok_dft_node::*stride, i64 distance, bool joined)
    : length(length), step(first_dimension(top, false).*stride), distance(distance)
{
    for (const vok_dft_node* node = next_dimension(first_dimension(top, false)); node; node = next_dimension(*node)) {
        const size_t inner = starts.size();
        if (joined && inner == 1 && node->*stride == this->length * step)
            this->length *= node->length;
        else
            for (size_t i = inner; i < inner * size_t(node->length); ++i)
                starts.push_back(starts[i - inner] + node->*stride);
    }
    adjoining = step == 1;
    for (size_t row = 0; row < starts.size(); ++row) adjoining &= starts[row] == i64(row) * this->length;
}

template <class R> bool BlockBatch<R>::suits(const vok_dft_node& top, bool real, i64 lanes)
{
    if (!next_dimension(top) || top.count < lanes / 2) return false;
    // The blocks of all lanes together stay in the second cache.
    const i64 most_points = second_cache_bytes / (2 * lanes * i64(sizeof(R)));
    i64 points = 1;
    for (const vok_dft_node* node = &top; node; node = next_dimension(*node)) {
        if (node->length > most_points / points || has_large_factor(node->length)) return false;
        points *= node->length;
    }
    const bool rows_fill = !real && top.length % lanes == 0 && top.in_stride == 1 && top.out_stride == 1;
    const double filled = double(top.count) / double(round_up(top.count, lanes));
    if (rows_fill && points > lanes * lanes && filled < least_filled) return false;
    return (top.in_stride == 1 || top.in_distance == 1) && (top.out_stride == 1 || top.out_distance == 1);
}

template <class R>
BlockBatch<R>::BlockBatch(const vok_dft_node& top, bool real, i64 lanes)
    : lanes_(lanes),
      in_(top, kept_points(top, false), &vok_dft_node::in_stride, top.in_distance, true),
      out_(top, kept_points(top, real), &vok_dft_node::out_stride, top.out_distance, true)
{
    const Lengths lengths = lengths_of(top);
    for (const i64 length : lengths) points_ *= length;
    real ? void(real_plan_.emplace(lengths, lanes)) : void(plan_.emplace(1, lengths, lanes));
}

template <class R>
template <class From, class To>
const i64* BlockBatch<R>::transform(Direction direction, R* points) const
{
    if constexpr (std::is_same_v<From, To>) {
        plan_->run(points);
        return plan_->order(direction);
    } else if constexpr (is_complex<To>) {
        real_plan_->forward(points);
        return real_plan_->point_order();
    } else {
        real_plan_->backward(points);
        return real_plan_->value_order();
    }
}

template <class R>
template <class From, class To>
void BlockBatch<R>::run(TransformTeam team, Direction direction, R scale, From* x, To* y, i64 count) const
{
    const bool forward = direction == Direction::forward;
    const bool replaced = std::is_same_v<From, To> && static_cast<const void*>(x) == y;
    const BlockRows &from = forward || replaced ? in_ : out_, &to = forward && !replaced ? out_ : in_;
    const i64 room = plan_ ? plan_->room() : real_plan_->room();
    const i64 start = is_complex<To> ? 0 : real_plan_->spectra(), row_size = from.length * lanes_ * values_each<From>;
    team.share(ceil_div(count, lanes_), lanes_ * points_, [&](i64 first, i64 last) {
        TransformWorkspace<R> workspace(room);
        R* const points = workspace.data();
        for (i64 block = first * lanes_; block < std::min(last * lanes_, count); block += lanes_) {
            const i64 taken = std::min(lanes_, count - block);
            for (size_t row = 0; row < from.starts.size(); ++row)
                LaneGroups<R>{points + start + i64(row) * row_size, lanes_}.load(from.length,
                                                                                 from.lines(x, row).from(block), taken);
            const i64* const order = transform<From, To>(direction, points);
            for (size_t row = 0; row < to.starts.size(); ++row)
                LaneGroups<R>{points, lanes_}.store(to.length, order + i64(row) * to.length, scale,
                                                    to.lines(y, row).from(block), taken);
        }
    });
}

#define RUN(R, From, To) template void BlockBatch<R>::run(TransformTeam, Direction, R, From*, To*, i64) const;
#define BLOCKS(R)                 \
    template class BlockBatch<R>; \
    RUN(R, Complex<R>, Complex<R>) RUN(R, R, Complex<R>) RUN(R, Complex<R>, R)
BLOCKS(float)
BLOCKS(double)

}  // namespace vok::core::fft
