// A short Krylov run bounds the spectrum. Random vectors give the moments of a series that estimates how many
// eigenvalues lie beyond any point. From there on the inertia of shifted matrices gives exact counts, which move the
// ends of the interval to where the filter can tell its values from the others.
#include "layer/sparse/eigen/interval.hpp"

#include <vok/transforms.h>

#include "layer/sparse/eigen/basis.hpp"

namespace vok::sparse::eigen {

namespace {

constexpr i64 most_bounding_steps = 100;
constexpr int most_enclosures = 10;

// The dearer a product is, the shorter the series.
struct Plan {
    double margin;   // of the enclosure, on each side
    i64 spare_part;  // of the wanted count, to aim beyond it
    i64 probes, terms;
};

template <class T> Plan plan_for(const Operator<T>& op)
{
    return op.is_gram()     ? Plan{0.0005, 10, 50, 768}
           : op.is_pencil() ? Plan{0.025, 10, 100, 128}
                            : Plan{0.05, 3, 100, 1024};
}

// So many vectors more cost less than a factorization.
constexpr i64 cheap_surplus = 10;
// Values that are closer together than this share of the interval pass the filter together.
constexpr double least_gap = 0.01;
constexpr double outer_margin = 0.1;
// Rounding blurs the counts at points closer to a value than so many epsilons of the norm.
constexpr double blurred = 1000;

bool is_crowded(i64 count, i64 wanted) { return count > wanted + wanted / 2 + cheap_surplus; }

// The extreme Ritz values. A Gram operator gets no second opinion by inertia, and a polynomial explodes outside its
// interval: so the symmetric ones are moved outwards by their residuals.
template <class T> Interval<T> bounds_of(Operator<T>& op)
{
    Basis<T> basis(op, std::min(op.order(), most_bounding_steps), false, Random::normal());
    // A run through the whole space ends without residuals, which is true only of an orthogonal basis.
    const bool with_pass = basis.h.order() == op.order();
    i64 steps = 0;
    for (bool goes_on = true; goes_on && steps < basis.h.order(); ++steps)
        goes_on = op.is_pencil() ? basis.arnoldi_step(steps) : basis.lanczos_step(steps, steps > 0, with_pass);
    if (op.is_pencil()) {
        const Array<T> values = basis.h.hessenberg_values(steps);
        require(!values.empty());
        return {std::ranges::min(values), std::ranges::max(values)};
    }
    core::sparse::Projection<T> h(steps, false);
    for (i64 j = 0; j < steps; ++j)
        for (i64 i = std::max<i64>(j - 1, 0); i <= j; ++i) h(i, j) = basis.h(i, j);
    require(h.diagonalize(true));
    const T low = h.value(0) - h.residual_share(0) * basis.beta();
    return {op.is_gram() ? std::max(low, T(0)) : low, h.value(steps - 1) + h.residual_share(steps - 1) * basis.beta()};
}

void transform(Array<std::complex<double>>& values, bool forward)
{
    const i64 length = i64(values.size());
    const std::unique_ptr<vok_dft_descriptor, decltype(&vok_dft_free_descriptor)> dft(
        vok_dft_create_descriptor(1, &length, 0, VOK_DFT_IN_PLACE, vok_dft_bless_node_thr), vok_dft_free_descriptor);
    const auto compute = forward ? vok_dft_compute_forward_z_par : vok_dft_compute_backward_z_par;
    // With such a length only memory can be missing.
    require(dft && vok_dft_commit_node_d_c2c_1d_omp(dft->node) == 0 && compute(dft.get(), values.data(), nullptr) == 0,
            VOK_SPARSE_NO_MEMORY);
}

}  // namespace

template <class T>
IntervalSearch<T>::IntervalSearch(Operator<T>& op, bool largest, i64 wanted)
    : op_(op),
      largest_(largest),
      wanted_(wanted),
      target_(std::min(wanted + wanted / plan_for(op).spare_part, op.order()))
{
    enclose();
    outer_end_ = wanted_end();
    estimate_counts();
    place_inner_end();
    if (!op.is_gram()) adjust_by_counts();
}

template <class T> bool IntervalSearch<T>::widen()
{
    if (target_ == op_.order()) return false;
    target_ = std::min(target_ + target_ / 2 + 1, op_.order());
    if (op_.is_gram()) {
        place_inner_end();
    } else {
        wanted_ = target_ = std::min(std::max(target_, count_ + 1), op_.order());
        adjust_by_counts();
    }
    return true;
}

template <class T> void IntervalSearch<T>::adjust_by_counts()
{
    const T finest = T(blurred) * epsilon<T> * norm();
    const auto width = [&] { return std::abs(inner_end_ - outer_end_); };
    T few = outer_end_;  // the innermost point that is known to leave too few values
    T distance = std::max(std::abs(inner_end_ - wanted_end()), finest);
    while (count_ < wanted_ && distance < 2 * (enclosure_.high - enclosure_.low)) {
        few = inner_end_;
        if (count_ == 0) outer_end_ = few;
        distance *= 2;
        inner_end_ = wanted_end() + (largest_ ? -distance : distance);
        count_ = beyond(inner_end_);
    }
    while (is_crowded(count_, wanted_) && std::abs(inner_end_ - few) > std::max(finest, T(least_gap) * width())) {
        const T middle = (few + inner_end_) / 2;
        const i64 count = beyond(middle);
        if (count >= wanted_) {
            inner_end_ = middle;
            count_ = count;
        } else {
            few = middle;
            if (count == 0) outer_end_ = middle;
        }
    }
    while (width() > finest) {
        const T middle = (outer_end_ + inner_end_) / 2;
        if (beyond(middle) > 0) break;
        outer_end_ = middle;
    }
    // A value may lie just inside.
    outer_end_ += T(outer_margin) * (outer_end_ - inner_end_);
}

template <class T> void IntervalSearch<T>::enclose()
{
    const auto [low, high] = bounds_of(op_);
    // Equal bounds get some room too.
    const T size = std::max(std::abs(low), std::abs(high));
    const T width = size > 0 ? std::max(high - low, std::cbrt(epsilon<T>) * size) : 1;
    T radius = width * T(0.5 + plan_for(op_).margin);
    for (int attempt = 1;; ++attempt, radius *= 2) {
        enclosure_ = {(low + high) / 2 - radius, (low + high) / 2 + radius};
        mapping_ = {largest_ ? enclosure_.high : enclosure_.low, 2 * double(radius)};
        if (op_.is_gram() || beyond(T(mapping_.centre)) == 0) return;
        require(attempt < most_enclosures);
    }
}

template <class T> void IntervalSearch<T>::estimate_counts()
{
    const Plan plan = plan_for(op_);
    const i64 size = op_.order() * plan.probes;
    Array<T> probes(static_cast<size_t>(size));
    Random::normal().fill(probes.data(), size);
    const auto overlap = [&](Slice places, const T* term) {
        return core::dot(places.size, probes.data() + places.first, 1, term, 1) / double(plan.probes);
    };
    Chebyshev<T> recurrence(op_, mapping_, plan.probes);
    recurrence.start(probes.data());
    Array<double> moments{Strips(size, 1).reduce([&](Slice s) { return overlap(s, probes.data() + s.first); })};
    while (i64(moments.size()) < plan.terms) moments.push_back(recurrence.advance(overlap));

    series_.emplace(mapping_, largest_, moments);
    table_.assign(4 * moments.size(), 0.0);
    std::ranges::copy(series_->coefficients(), table_.begin());
    transform(table_, largest_);
}

template <class T> void IntervalSearch<T>::place_inner_end()
{
    // The series swings about the count: the last cell that begins below the target is the safe one.
    i64 cell = i64(table_.size()) / 4 - 1;
    while (cell > 0 && !(table_[size_t(cell)].real() < double(target_))) --cell;
    const T far_end = largest_ ? enclosure_.low : enclosure_.high;
    inner_end_ = target_ == op_.order() ? far_end : T(series_->locate(cell, target_));
    if (!op_.is_gram()) count_ = beyond(inner_end_);
}

// The exact number of eigenvalues between the point and the wanted end.
template <class T> i64 IntervalSearch<T>::beyond(T point) const
{
    const i64 above = Factors<T>(op_.a.shifted_triangle(point, op_.b)).positive_eigenvalues();
    return largest_ ? above : op_.order() - above;
}

template class IntervalSearch<float>;
template class IntervalSearch<double>;

}  // namespace vok::sparse::eigen
