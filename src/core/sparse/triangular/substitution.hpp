// Solves on one thread, from the rows of a matrix as they are.
#pragma once

#include "core/sparse/triangular/split_rows.hpp"

namespace vok::sparse {

// Not a product for 1: that would make NaN of a complex infinity.
template <class T> T scaled(T alpha, T x) { return alpha == T(1) ? x : product(alpha, x); }

// Shorter rows overlap in the processor, so that one sum for each is enough.
constexpr i64 long_row = 16;

// After three rows on end that needed the one before them, a branch that expects a fourth is mostly guessed right.
// Grids take 1.6 to 2 times as long without the register that it leads to, and random patterns a tenth less.
constexpr unsigned steady_chain = 0b111;

// y = alpha inv(side + diagonal) x, with the `inverse` of the diagonal or null for ones. x may be y.
template <Side side, class T, class I>
void substitute(const SplitRows<I> a, const T* values, const T* inverse, T alpha, const T* x, T* y)
{
    constexpr i64 direction = direction_of(side), ahead = 256 * direction;
    const T* const unknowns = y - a.base;
    const auto term = [&](i64 p) { return product(values[p], unknowns[a.indices[p]]); };
    T before = 0;
    unsigned chained = 0;  // a bit for each of the latest rows
    for (i64 step = 0; step < a.rows; ++step) {
        const i64 row = in_sweep_order(side, a.rows, step);
        const Run run = a.entries(row, side);
        T rest = scaled(alpha, x[row]);
        // Towards the diagonal, so that the row waits for the latest unknowns last. The very latest comes in a
        // register: on a grid, the way from one row's result to the next one's is all that counts. Without prefetching,
        // grids larger than the cache take 1.3 times as long.
        if (i64 left = run.size()) {
            i64 p = side == Side::lower ? run.begin : run.end - 1;
            __builtin_prefetch(values + p + ahead);
            __builtin_prefetch(a.indices + p + ahead);
            for (; left > long_row; left -= 4, p += 4 * direction)
                rest -= (term(p) + term(p + direction)) + (term(p + 2 * direction) + term(p + 3 * direction));
            for (; left > 1; --left, p += direction) rest -= term(p);
            chained = chained << 1 | (a.column(p) == row - direction);
            if ((chained & steady_chain) == steady_chain)
                rest -= product(values[p], before);
            else
                rest -= term(p);
        }
        y[row] = before = inverse ? product(rest, inverse[row]) : rest;
    }
}

}  // namespace vok::sparse
