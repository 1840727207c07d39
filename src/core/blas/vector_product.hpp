// Products of a matrix with a vector. They read each element once, so that packing would take longer than the sums:
// elements are widened on their way into the registers.
#pragma once

#include "common/vectors.hpp"
#include "core/blas/kept_memory.hpp"
#include "core/blas/panels.hpp"

namespace vok::core {

template <class W> struct Registers {
    typedef W Vector [[gnu::vector_size(32)]];
    typedef Vector Unaligned [[gnu::aligned(sizeof(W)), gnu::may_alias]];
    static constexpr i64 lanes = 32 / sizeof(W);
};

// Widens a run of so many elements and calls use(v, vector) for each vector of them.
template <i64 count, class W, class T, class Widen, class Use>
[[gnu::always_inline]] inline void each_vector(const T* x, const Widen& widen, const Use& use)
{
    using R = Registers<W>;
    W wide[count];
    convert_run(x, count, wide, widen);
#pragma GCC unroll 8
    for (i64 v = 0; v < count / R::lanes; ++v) use(v, reinterpret_cast<const typename R::Unaligned*>(wide)[v]);
}

constexpr i64 long_run = 32, short_run = 16;

template <class W, class T, class Widen> W dot(i64 n, const T* a, const W* x, const Widen& widen)
{
    using R = Registers<W>;
    // Of integers, the compiler makes vector code itself: it may change the order in which they are added.
    constexpr i64 shortest = std::is_integral_v<W> ? long_run : short_run;
    W sum = 0;
    for (i64 i = n / shortest * shortest; i < n; ++i) sum += x[i] * W(widen(a[i]));
    if (n < shortest) return sum;

    constexpr int vectors = long_run / R::lanes;
    typename R::Vector sums[vectors];
    unrolled<vectors>([&](int v) { sums[v] = typename R::Vector{}; });
    i64 i = 0;
    const auto add = [&](i64 v, auto vector) __attribute__((always_inline))
    {
        sums[v] += vector * reinterpret_cast<const typename R::Unaligned*>(x + i)[v];
    };
    for (; i + long_run <= n; i += long_run) each_vector<long_run, W>(a + i, widen, add);
    if (i + shortest <= n) each_vector<shortest, W>(a + i, widen, add);
    unrolled<vectors - 1>([&](int v) { sums[0] += sums[v + 1]; });
    for (i64 lane = 0; lane < R::lanes; ++lane) sum += sums[0][lane];
    return sum;
}

// y += a * x for a run of rows in a few columns.
template <int columns, i64 count, class W, class T, class Widen>
[[gnu::always_inline]] inline void add_run(const T* a, i64 lda, const W* x, W* y, const Widen& widen)
{
    using R = Registers<W>;
    typename R::Unaligned* const to = reinterpret_cast<typename R::Unaligned*>(y);
    typename R::Vector sums[count / R::lanes];
    for (i64 v = 0; v < count / R::lanes; ++v) sums[v] = to[v];
#pragma GCC unroll 4
    for (int j = 0; j < columns; ++j)
        each_vector<count, W>(
            a + j * lda, widen, [&](i64 v, auto vector) __attribute__((always_inline)) { sums[v] += vector * x[j]; });
    for (i64 v = 0; v < count / R::lanes; ++v) to[v] = sums[v];
}

template <int columns, class W, class T, class Widen>
void add_columns(i64 rows, const T* a, i64 lda, const W* x, W* y, const Widen& widen)
{
    i64 i = 0;
    for (; i + long_run <= rows; i += long_run) add_run<columns, long_run>(a + i, lda, x, y + i, widen);
    if (i + short_run <= rows) add_run<columns, short_run>(a + i, lda, x, y + i, widen), i += short_run;
    for (; i < rows; ++i)
        for (int j = 0; j < columns; ++j) y[i] += x[j] * W(widen(a[i + j * lda]));
}

// Hands the sums over l of a(i, l) * x[l * incx] to result(i, sum). Parts of them, of 16384 products at the most, are
// formed in W: an i32 holds so many of 8-bit values with their offsets.
template <class W, class Sum, class A, class X, class WidenA, class WidenX, class Result>
void multiply_vector(i64 length, i64 depth, Operand<A> a, const WidenA& widen_a, const X* x, i64 incx,
                     const WidenX& widen_x, const Result& result)
{
    // Memory is quickest when it is read from one end to the other, so rows and columns should stay whole.
    constexpr i64 whole = 16384, least = 512, few = 4;
    const bool by_columns = a.step == 1 && (length > 1 || a.depth_step != 1);
    i64 most_rows = std::min(length, by_columns ? whole : least);
    i64 most_steps = std::min(depth, by_columns ? least : whole);
    alignas(64) std::byte stack[least * (2 * sizeof(W) + sizeof(Sum))];
    std::byte* memory = kept_memory(most_rows * i64(sizeof(Sum) + sizeof(W)) + most_steps * i64(sizeof(W)));
    if (!memory) {
        most_rows = std::min(most_rows, least), most_steps = std::min(most_steps, least);
        memory = stack;
    }
    Sum* const sums = reinterpret_cast<Sum*>(memory);
    W* const part = reinterpret_cast<W*>(sums + most_rows);
    W* const factors = part + most_rows;

    for (i64 i = 0; i < length; i += most_rows) {
        const i64 rows = std::min(most_rows, length - i);
        std::fill_n(sums, rows, Sum(0));
        for (i64 l = 0; l < depth; l += most_steps) {
            const i64 steps = std::min(most_steps, depth - l);
            pack_strips(Operand<X>{x + l * incx, incx, 0}, steps, 1, steps, factors, widen_x);
            const Operand<A> block = a.from(i, l);
            if (by_columns) {
                std::fill_n(part, rows, W(0));
                i64 j = 0;
                for (; j + few <= steps; j += few)
                    add_columns<few>(rows, block.from(0, j).first, a.depth_step, factors + j, part, widen_a);
                for (; j < steps; ++j)
                    add_columns<1>(rows, block.from(0, j).first, a.depth_step, factors + j, part, widen_a);
            } else {
                for (i64 r = 0; r < rows; ++r) part[r] = dot(steps, block.from(r, 0).first, factors, widen_a);
            }
            for (i64 r = 0; r < rows; ++r) sums[r] += Sum(part[r]);
        }
        for (i64 r = 0; r < rows; ++r) result(i + r, sums[r]);
    }
}

}  // namespace vok::core
