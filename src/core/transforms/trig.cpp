// Sine and cosine transforms, as Fourier transforms of real lines side by side.
#include <vok/core_trig.h>

#include "core/transforms/lanes.hpp"
#include "core/transforms/lines.hpp"

namespace vok::core::fft {

namespace {

template <class R> class Trig {
public:
    Trig(i64 n, i64 kind, i64 lanes) : n_(n), kind_(kind), plan_(kind == VOK_TRIG_STAGGERED ? n : 2 * n, lanes)
    {
        const i64* const points = plan_.point_order();
        if (kind != VOK_TRIG_STAGGERED) {
            for (i64 k = 0; k <= n; ++k) from_spectrum_.push_back(2 * points[k] + (kind == VOK_TRIG_SINE));
            return;
        }
        for (i64 k = 0; k < n; ++k) {
            if (2 * k <= n) turns_.push_back(Complex<R>(root_of_unity(k, 4 * n)));
            from_spectrum_.push_back(2 * k <= n ? 2 * points[k] : 2 * points[n - k] + 1);
            from_values_.push_back(plan_.value_order()[folded(k)]);
        }
    }

    bool is(i64 n, i64 kind, i64 lanes) const { return n_ == n && kind_ == kind && plan_.lanes() == lanes; }
    i64 room() const { return plan_.room() + (kind_ == VOK_TRIG_STAGGERED ? n_ * plan_.lanes() : 0); }

    // For as many lines as there are lanes, at the most.
    void run(bool forward, SpacedLines<R> f, i64 count, R* workspace) const
    {
        if (kind_ != VOK_TRIG_STAGGERED)
            mirrored(f, count, forward ? R(1) / R(n_) : R(0.5), workspace);
        else
            staggered(forward, f, count, workspace);
    }

private:
    // The line and its mirror image make a period of 2 n values. With the sum over the j between 0 and n, its spectrum
    // is
    //
    //   f(0) + (-1)^k f(n) + 2 sum f(j) cos(pi jk / n), or -2 i sum f(j) sin(pi jk / n).
    void mirrored(SpacedLines<R> f, i64 count, R scale, R* workspace) const
    {
        const bool sine = kind_ == VOK_TRIG_SINE;
        const i64 lanes = plan_.lanes(), first = sine, values = sine ? n_ - 1 : n_ + 1;
        const R sign = sine ? -1 : 1;
        f.x += first * f.step;
        LaneGroups<R>{workspace + first * lanes, lanes}.load(values, f, count);
        with_points(lanes, workspace, [=, n = n_]<class P>(P* points) {
            auto* const x = reinterpret_cast<typename P::Vector*>(points);
            if (sine) x[0] = x[n] = P{}.re;
            for (i64 j = 1; j < n; ++j) x[2 * n - j] = x[j] * sign;
        });
        plan_.forward(workspace);
        LaneGroups<R>{workspace, lanes}.store(values, &from_spectrum_[first], sign * scale, f, count);
    }

    // With the even values in order and the odd ones behind them in reverse, n values are a period.
    i64 folded(i64 i) const { return i % 2 ? n_ - 1 - i / 2 : i / 2; }

    // With V for the spectrum of that period, exp(-i pi k / (2 n)) V(k) = C(k) - i C(n - k), where C(k) is the sum of
    // f(j) cos(pi (2 j + 1) k / (2 n)).
    void staggered(bool forward, SpacedLines<R> f, i64 count, R* workspace) const
    {
        const i64 lanes = plan_.lanes(), n = n_;
        R* const given = workspace + plan_.room();
        LaneGroups<R>{given, lanes}.load(n, f, count);
        with_points(lanes, workspace, [=, this]<class P>(P* x) {
            const auto* const values = reinterpret_cast<const typename P::Vector*>(given);
            if (forward) {
                x[0].re = values[0];
                for (i64 k = 1; 2 * k <= n; ++k) x[k] = conjugated(P{values[k], values[n - k]} * turns_[k]);
            } else {
                for (i64 i = 0; i < n; ++i) reinterpret_cast<typename P::Vector*>(x)[folded(i)] = values[i];
            }
        });
        const LaneGroups<R> result{workspace, lanes};
        if (forward) {
            plan_.backward(workspace);
            return result.store(n, from_values_.data(), R(1) / R(n), f, count);
        }
        plan_.forward(workspace);
        with_points(lanes, workspace, [=, this, order = plan_.point_order()](auto* x) {
            for (i64 k = 1; 2 * k <= n; ++k) x[order[k]] = conjugated(x[order[k]] * turns_[k]);
        });
        result.store(n, from_spectrum_.data(), 1, f, count);
    }

    i64 n_, kind_;
    RealPlan<R> plan_;
    Array<Complex<R>> turns_;                 // exp(-i pi k / (2 n))
    Array<i64> from_spectrum_, from_values_;  // the Vectors in which either direction of the plan leaves the results
};

// The tables of a kind and length. Each thread keeps its latest ones; a solve needs only a few.
template <class R> const Trig<R>& trig_of(i64 n, i64 kind, i64 lanes)
{
    constexpr size_t most = 8;
    thread_local std::vector<Trig<R>> known;
    for (const Trig<R>& trig : known)
        if (trig.is(n, kind, lanes)) return trig;
    if (known.size() == most) known.erase(known.begin());
    return known.emplace_back(n, kind, lanes);
}

// Returns the status.
template <class R> i64 transform(bool forward, SpacedLines<R> f, i64 count, i64 length, const i64* parameters)
try {
    constexpr i64 longest = i64(1) << 48;  // no memory holds it, and no size made from it overflows
    const i64 n = parameters[0], kind = parameters[1], lanes = lanes_of_processor<R>();
    if (n < 1 || n > longest || kind < VOK_TRIG_SINE || kind > VOK_TRIG_STAGGERED) return 1;
    if (n + (kind == VOK_TRIG_COSINE) > length) return 1;
    const Trig<R>& trig = trig_of<R>(n, kind, lanes);
    TransformWorkspace<R> workspace(trig.room());
    for (i64 line = 0; line < count; line += lanes)
        trig.run(forward, f.from(line), std::min(lanes, count - line), workspace.data());
    return 0;
} catch (const NoMemory&) {
    return 1;
}

}  // namespace

}  // namespace vok::core::fft

using namespace vok;

extern "C" {

#define TRIG_TRANSFORM(p, R, direction, forward)                                                                 \
    void vok_pdett_##p##_##direction##_trig_transform(R* f, void*, const i64* parameters, const R*, i64* status) \
    {                                                                                                            \
        *status = core::fft::transform<R>(forward, {f, 1}, 1, INT64_MAX, parameters);                            \
    }                                                                                                            \
    void vok_pdett_##p##_##direction##_trig_transform_lines(R* f, i64 count, i64 length, i64 step, void*,        \
                                                            const i64* parameters, const R*, i64* status)        \
    {                                                                                                            \
        *status = core::fft::transform<R>(forward, {f, step, 1}, count, length, parameters);                     \
    }
TRIG_TRANSFORM(d, double, forward, true)
TRIG_TRANSFORM(d, double, backward, false)
TRIG_TRANSFORM(s, float, forward, true)
TRIG_TRANSFORM(s, float, backward, false)

}  // extern "C"
