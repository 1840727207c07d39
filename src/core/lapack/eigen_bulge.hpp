// The step that all reductions of a band matrix to tridiagonal form are made
// of: a reflector clears a column below the first subdiagonal, and pushes a
// bulge out of the band one block further down.
#pragma once

#include <vok/core_lapack.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "core/lapack/eigen_symmetric.hpp"

namespace vok::core {

// LAPACK's larfg, without its care for numbers whose squares overflow or vanish
// where there are none. `squares` is the sum of the squares in x.
//
//     H = I - tau v v',  H' (alpha, x) = (beta, 0)
//     v = (1, x / (alpha - beta)),  tau = (beta - alpha) / beta
//
// beta is as long as (alpha, x), with the sign that keeps alpha - beta large.
template <class T> T make_reflector(i64 size, T& alpha, T* x, Real<T> squares)
{
    using R = Real<T>;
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

template <class T> T make_reflector(i64 size, T& alpha, T* x)
{
    Real<T> squares = 0;
    for (i64 i = 0; i < size - 1; ++i) squares += std::norm(x[i]);
    return make_reflector(size, alpha, x, squares);
}

// C := H' C for the reflector H with the vector v.
template <class T> void reflect_left(i64 rows, i64 columns, Turned<T> v, T tau, T* c, i64 ldc)
{
    for (i64 k = 0; k < columns; ++k) add(rows, -product(conjugate(tau), dot(rows, v, c + k * ldc)), v, c + k * ldc);
}

// C := C H.
template <class T> void reflect_right(i64 rows, i64 columns, const T* v, T tau, T* c, i64 ldc, Collected<T> scratch)
{
    scratch.clear(rows);
    for (i64 k = 0; k < columns; ++k) scratch.add(rows, v[k], c + k * ldc);
    scratch.finish(rows);
    const Turned<T> w = turn(rows, scratch.x, scratch.ix);
    for (i64 k = 0; k < columns; ++k) add(rows, -product(tau, conjugate(v[k])), w, c + k * ldc);
}

// D := H' D H for a Hermitian matrix, of which one triangle is stored.
template <class T> void reflect_both(bool upper, i64 n, Turned<T> v, T tau, T* d, i64 ldd, Collected<T> scratch)
{
    // With w = D v - tau / 2 (v' D v) v, D loses conj(tau) v w' + tau w v'.
    scratch.clear(n);
    multiply_triangle(upper, n, d, ldd, {0, n}, v, scratch);
    scratch.finish(n);
    add(n, Real<T>(-0.5) * product(conjugate(tau), dot(n, v, scratch.x)), v, scratch.x);
    const Turned<T> w = turn(n, scratch.x, scratch.ix);
    for (i64 k = 0; k < n; ++k) {
        const i64 first = upper ? 0 : k, rows = upper ? k + 1 : n - k;
        add(rows, -product(conjugate(tau), conjugate(w.x[k])), v.from(first), -product(tau, conjugate(v.x[k])),
            w.from(first), d + first + k * ldd);
        d[k + k * ldd] = std::real(d[k + k * ldd]);
    }
}

// The lower triangle of a band matrix of order n with kd subdiagonals, and room
// for the bulge below them. Entry (i, j), from 0, lies at i + j * step from the
// origin, so that any block within the band is an ordinary matrix with leading
// dimension `step`.
//
// A stored upper triangle is, read backwards from its last entry, the lower one
// of the matrix with its rows and columns in reverse. With `backwards` set it
// is used like that: blocks lie in memory with their rows and columns in
// reverse then, and so do the reflectors' vectors.
template <class T> class Band {
public:
    Band(T* origin, i64 step, i64 n, i64 kd, bool backwards = false)
        : n(n), kd(kd), origin_(origin), step_(step), backwards_(backwards)
    {
    }

    const i64 n, kd;

    T entry(i64 i, i64 j) const { return *block(i, 1, j, 1); }

    // Clears column j from row `first` + 1 on, with a reflector of up to kd rows,
    // and applies it to all the entries that it meets: the columns between j and
    // `first`, the diagonal block, the block below. v receives the reflector's
    // vector, and w is scratch for as many values. `turned` is scratch for 2 kd
    // values, which complex matrices are much slower without; real ones don't
    // want it.
    void push_bulge(i64 first, i64 j, T* v, T* tau, T* w, T* turned) const
    {
        const i64 rows = std::min(kd, n - first), below = std::min(kd, n - first - rows);
        T* const cleared = block(first, rows, j, 1);
        const i64 top = backwards_ ? rows - 1 : 0;
        *tau = make_reflector(rows, cleared[top], cleared + (backwards_ ? 0 : 1));
        for (i64 i = 0; i < rows; ++i) v[i] = i == top ? T(1) : std::exchange(cleared[i], T(0));
        if (*tau == T(0)) return;

        const Turned<T> reflector = turn(rows, v, turned);
        const Collected<T> scratch{w, turned ? turned + kd : nullptr};
        const i64 beside = first - j - 1;
        reflect_left(rows, beside, reflector, *tau, block(first, rows, j + 1, beside), step_);
        reflect_both(backwards_, rows, reflector, *tau, block(first, rows, first, rows), step_, scratch);
        reflect_right(below, rows, v, *tau, block(first + rows, below, first, rows), step_, scratch);
    }

private:
    // Where a block starts in memory.
    T* block(i64 i, i64 rows, i64 j, i64 columns) const
    {
        return backwards_ ? origin_ - (i + rows - 1 + (j + columns - 1) * step_) : origin_ + i + j * step_;
    }

    T* const origin_;
    const i64 step_;
    const bool backwards_;
};

}  // namespace vok::core
