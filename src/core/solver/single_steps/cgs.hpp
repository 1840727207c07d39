// The vector steps of the conjugate gradient squared method, which only exported drivers use. Each column has its own
// scalars. With B the preconditioned matrix and s the shadow residual:
//
//   rho = s^H r,  beta = rho / rho',  u = r + beta q,  p = u + beta (q + beta p)       turn
//   v = B p,  alpha = rho / s^H v,  q = u - alpha v,  x += alpha (u + q)               advance
//
// u is never stored. The caller multiplies by B, and renews r.
#pragma once

#include <algorithm>

#include "common/scalar.hpp"

namespace vok::solver {

template <class T> struct CgsScalars {
    T rho, previous_rho, beta, alpha, used_beta, used_alpha, sigma;
};

// One column. turn() and advance() return 0, or the number of the breakdown.
template <class T> struct CgsColumn {
    static constexpr double largest_quotient = 1e15, least_beta = 1e-45, least_alpha = 1e-10;

    i64 n;
    const T* r;
    T *x, *q, *p, *v;
    const T* shadow;
    CgsScalars<T>* scalars;

    CgsColumn next(i64 columns) const
    {
        const auto moved = [&](auto* vector) { return vector ? vector + columns * n : nullptr; };
        return {n, moved(r), moved(x), moved(q), moved(p), moved(v), moved(shadow), scalars + columns};
    }

    void start() const
    {
        std::fill_n(q, n, T(0));
        std::fill_n(p, n, T(0));
        scalars->previous_rho = 1;
    }

    void measure_rho() const { scalars->rho = times_shadow(r); }

    // The new direction p, once rho is measured.
    int turn(bool is_first) const
    {
        CgsScalars<T>& s = *scalars;
        if (is_first) {
            std::copy_n(r, n, p);
            s.beta = s.rho;
            return 0;
        }
        if (modulus(s.rho) > largest_quotient * modulus(s.previous_rho)) return 1;
        const T beta = s.beta = s.rho / s.previous_rho;
        if (modulus(beta) < least_beta) return 2;
        for (i64 i = 0; i < n; ++i) p[i] = r[i] + product(beta, q[i] + q[i] + product(beta, p[i]));
        return 0;
    }

    // With v = B p: the new q, and the increment, which is added to x and stays in v.
    int advance(bool is_first) const
    {
        CgsScalars<T>& s = *scalars;
        s.sigma = times_shadow(v);
        if (!is_first && modulus(s.rho) > largest_quotient * modulus(s.sigma)) return 3;
        const T alpha = s.alpha = s.rho / s.sigma, beta = s.beta;
        if (!is_first && modulus(alpha) < least_alpha) return 4;
        s.previous_rho = s.rho;
        for (i64 i = 0; i < n; ++i) {
            const T u = r[i] + product(beta, q[i]), step = product(alpha, v[i]);
            q[i] = u - step;
            v[i] = product(alpha, u + u - step);
            x[i] += v[i];
        }
        s.used_beta = beta;
        s.used_alpha = alpha;
        return 0;
    }

private:
    static long double modulus(T value) { return std::abs(value); }

    T times_shadow(const T* vector) const
    {
        T sum = 0;
        for (i64 i = 0; i < n; ++i) sum += product(vector[i], conjugate(shadow[i]));
        return sum;
    }
};

// The steps on all columns; a breakdown ends them at its column. Where `norms` is given, columns whose norm is 0 are
// left alone: they have their solution, and would divide 0 by 0.
template <class T> struct Cgs {
    CgsColumn<T> first;
    i64 columns;
    const Real<T>* norms = nullptr;

    template <class Step> int each(const Step& step) const
    {
        for (i64 c = 0; c < columns; ++c)
            if (!norms || norms[c] != 0)
                if (const int breakdown = step(first.next(c))) return breakdown;
        return 0;
    }

    void start() const
    {
        for (i64 c = 0; c < columns; ++c) first.next(c).start();
    }
    int turn(i64 iteration) const
    {
        for (i64 c = 0; c < columns; ++c) first.next(c).measure_rho();
        return each([&](const CgsColumn<T>& column) { return column.turn(iteration == 1); });
    }
    int advance(i64 iteration) const
    {
        return each([&](const CgsColumn<T>& column) { return column.advance(iteration <= 1); });
    }
};

}  // namespace vok::solver
