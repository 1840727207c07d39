// Sine and cosine transforms of many lines at once. They are linear, so that a complex line carries two
// real ones through each.
#pragma once

#include <vok/core_trig.h>

#include "core/transforms/fft.hpp"

namespace vok::core::fft {

template <class R> class Trig {
public:
    Trig(i64 n, i64 kind) : n_(n), kind_(kind), plan_(kind == VOK_TRIG_STAGGERED ? n : 2 * n)
    {
        if (kind == VOK_TRIG_STAGGERED)
            for (i64 k = 0; k <= n; ++k) turns_.emplace_back(root_of_unity(k, 4 * n));
    }

    static bool exists(i64 n, i64 kind) { return n > 0 && kind >= VOK_TRIG_SINE && kind <= VOK_TRIG_STAGGERED; }

    bool is(i64 n, i64 kind) const { return n_ == n && kind_ == kind; }
    i64 workspace() const { return 2 * plan_.room(); }

    void run(bool forward, Point<R>* f, Point<R>* workspace) const
    {
        Point<R>*const x = workspace, *const y = workspace + plan_.room();
        if (kind_ == VOK_TRIG_SINE)
            sine(f, forward ? R(1) / R(n_) : R(0.5), x, y);
        else if (kind_ == VOK_TRIG_COSINE)
            cosine(f, forward ? R(1) / R(n_) : R(0.5), x, y);
        else if (forward)
            staggered_forward(f, x, y);
        else
            staggered_backward(f, x, y);
    }

private:
    // The line and its mirror image make a period of 2 n points.
    void sine(Point<R>* f, R scale, Point<R>* x, Point<R>* y) const
    {
        x[0] = x[n_] = Point<R>{};
        for (i64 j = 1; j < n_; ++j) {
            x[j] = f[j];
            x[2 * n_ - j] = Point<R>{} - f[j];
        }
        const Point<R>* result = plan_.template run<Direction::forward>(x, y);
        for (i64 k = 1; k < n_; ++k) f[k] = quarter_turn<Direction::backward>(result[k]) * scale;
    }

    void cosine(Point<R>* f, R scale, Point<R>* x, Point<R>* y) const
    {
        x[0] = f[0];
        for (i64 j = 1; j <= n_; ++j) x[j] = x[2 * n_ - j] = f[j];
        const Point<R>* result = plan_.template run<Direction::forward>(x, y);
        for (i64 k = 0; k <= n_; ++k) f[k] = result[k] * scale;
    }

    // With the even points in order and the odd ones behind them in reverse, n points are a period.
    i64 folded(i64 i) const { return i % 2 ? n_ - 1 - i / 2 : i / 2; }

    void staggered_forward(Point<R>* f, Point<R>* x, Point<R>* y) const
    {
        x[0] = f[0];
        for (i64 i = 1; i < n_; ++i)
            x[i] = (f[i] + quarter_turn<Direction::forward>(f[n_ - i])) * std::conj(turns_[size_t(i)]);
        const Point<R>* result = plan_.template run<Direction::backward>(x, y);
        for (i64 k = 0; k < n_; ++k) f[k] = result[folded(k)] * (R(1) / R(n_));
    }

    void staggered_backward(Point<R>* f, Point<R>* x, Point<R>* y) const
    {
        for (i64 i = 0; i < n_; ++i) x[folded(i)] = f[i];
        const Point<R>* result = plan_.template run<Direction::forward>(x, y);
        f[0] = result[0];
        for (i64 k = 1; k < n_; ++k) {
            const std::complex<R> turn = turns_[size_t(k)];
            f[k] = (result[k] * turn + result[n_ - k] * std::conj(turn)) * R(0.5);
        }
    }

    i64 n_, kind_;
    Plan<R> plan_;
    std::vector<std::complex<R>> turns_;  // exp(-i pi k / (2 n))
};

// The tables of a kind and length. Each thread keeps its latest ones; a solve needs only a few.
template <class R> std::shared_ptr<const Trig<R>> trig_of(i64 n, i64 kind)
{
    constexpr size_t most = 8;
    thread_local std::vector<std::shared_ptr<const Trig<R>>> known;
    for (const auto& trig : known)
        if (trig->is(n, kind)) return trig;
    if (known.size() == most) known.erase(known.begin());
    return known.emplace_back(std::make_shared<Trig<R>>(n, kind));
}

}  // namespace vok::core::fft
