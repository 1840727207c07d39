// The step that all reductions of a band matrix to tridiagonal form are made of: a reflector clears a
// column below the first subdiagonal, and pushes a bulge out of the band one block further down.
#pragma once

#include <vok/core_lapack.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "lapack/eigen_vectors.hpp"

namespace vok::core {

// LAPACK's larfg, without its care for numbers whose squares overflow or vanish where there are none.
template <class T> T make_reflector(i64 size, T& alpha, T* x)
{
    using R = Real<T>;
    R squares = 0;
    for (i64 i = 0; i < size - 1; ++i) squares += std::norm(x[i]);
    const R whole = squares + std::norm(alpha),
            safe = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
    if (!(squares > safe && whole < 1 / safe)) {
        T tau;
        core::larfg(size, &alpha, x, 1, &tau);
        return tau;
    }
    const R beta = -std::copysign(std::sqrt(whole), std::real(alpha));
    const T tau = (beta - alpha) / beta, scale = R(1) / (alpha - beta);
    for (i64 i = 0; i < size - 1; ++i) x[i] = product(scale, x[i]);
    alpha = beta;
    return tau;
}

// The lower triangle of a band matrix of order n with kd subdiagonals, and room for the bulge below them.
// Entry (i, j), from 0, lies at i + j * step from the origin, so that any block within the band is an
// ordinary matrix with leading dimension `step`.
//
// A stored upper triangle is, read backwards from its last entry, the lower one of the matrix with its rows
// and columns in reverse. With `backwards` set it is used like that; only the order of the entries within a
// column differs then, and that of the reflectors' vectors.
template <class T> class Band {
public:
    Band(T* origin, i64 step, i64 n, i64 kd, bool backwards = false)
        : n(n), kd(kd), origin_(origin), step_(step), backwards_(backwards)
    {
    }

    const i64 n, kd;

    T entry(i64 i, i64 j) const { return *column(i, 1, j); }

    // Clears column j from row `first` + 1 on, with a reflector of up to kd rows, and applies it to all the
    // entries that it meets: the columns between j and `first`, the diagonal block, the block below.
    // v receives the reflector's vector, and w is scratch for as many values. `turned` is scratch for 2 kd
    // values, which complex matrices are much slower without; real ones don't want it.
    void push_bulge(i64 first, i64 j, T* v, T* tau, T* w, T* turned) const
    {
        const i64 rows = std::min(kd, n - first), below = std::min(kd, n - first - rows);
        T* const cleared = column(first, rows, j);
        const i64 top = place(0, rows);
        *tau = make_reflector(rows, cleared[top], cleared + (backwards_ ? 0 : 1));
        for (i64 i = 0; i < rows; ++i) v[i] = i == top ? T(1) : std::exchange(cleared[i], T(0));
        if (*tau == T(0)) return;

        const Turned<T> reflector = turn(rows, v, turned);
        const Collected<T> product_with_v{w, turned ? turned + kd : nullptr};
        for (i64 k = j + 1; k < first; ++k) {
            T* const beside = column(first, rows, k);
            add(rows, -product(conjugate(*tau), dot(rows, reflector, beside)), reflector, beside);
        }
        transform_diagonal(first, rows, reflector, *tau, product_with_v);
        if (below > 0) apply_right(first, rows, below, v, *tau, product_with_v);
    }

private:
    // The first address of the entries (i, j) to (i + rows - 1, j).
    T* column(i64 i, i64 rows, i64 j) const
    {
        return backwards_ ? origin_ - (i + rows - 1 + j * step_) : origin_ + i + j * step_;
    }

    // Where row k of a block lies within its part of a column, or within a vector.
    i64 place(i64 k, i64 size) const { return backwards_ ? size - 1 - k : k; }

    // D := H' D H for the diagonal block, of which only the lower triangle is stored.
    void transform_diagonal(i64 first, i64 size, Turned<T> v, T tau, const Collected<T>& collected) const
    {
        collected.clear(size);
        for (i64 k = 0; k < size; ++k) {
            const i64 self = place(k, size), below = size - k - 1, rest = backwards_ ? 0 : k + 1;
            const T* const d = column(first + k, size - k, first + k);
            const T* const others = d + (backwards_ ? 0 : 1);
            collected.x[self] +=
                std::real(d[place(0, size - k)]) * v.x[self] + conjugate(dot(below, v.from(rest), others));
            collected.from(rest).add(below, v.x[self], others);
        }
        collected.finish(size);
        add(size, Real<T>(-0.5) * product(conjugate(tau), dot(size, v, collected.x)), v, collected.x);
        const Turned<T> w = turn(size, collected.x, collected.ix);
        for (i64 k = 0; k < size; ++k) {
            const i64 self = place(k, size), start = backwards_ ? 0 : k;
            T* const d = column(first + k, size - k, first + k);
            add(size - k, -product(conjugate(tau), conjugate(w.x[self])), v.from(start), d);
            add(size - k, -product(tau, conjugate(v.x[self])), w.from(start), d);
            T& diagonal = d[place(0, size - k)];
            diagonal = std::real(diagonal);
        }
    }

    // C := C H for the rows below the diagonal block.
    void apply_right(i64 first, i64 size, i64 rows, const T* v, T tau, const Collected<T>& collected) const
    {
        collected.clear(rows);
        for (i64 k = 0; k < size; ++k) collected.add(rows, v[place(k, size)], column(first + size, rows, first + k));
        collected.finish(rows);
        const Turned<T> w = turn(rows, collected.x, collected.ix);
        for (i64 k = 0; k < size; ++k)
            add(rows, -product(tau, conjugate(v[place(k, size)])), w, column(first + size, rows, first + k));
    }

    T* const origin_;
    const i64 step_;
    const bool backwards_;
};

}  // namespace vok::core
