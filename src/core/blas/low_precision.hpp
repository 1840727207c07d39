// Products of short numbers and of integers: blocks of the operands are widened while they are packed,
// multiplied in float or double, and rounded once.
#pragma once

#include <vok/core_packed.h>
#include <vok/core_service.h>

#include <memory>
#include <numeric>
#include <type_traits>

#include "core/blas/panels.hpp"
#include "core/blas/products.hpp"
#include "core/blas/results.hpp"

namespace vok::core {

struct BlockSizes {
    i64 rows, columns, depth;

    template <class W, class Sum> i64 bytes() const
    {
        return (rows + columns) * depth * i64(sizeof(W)) + rows * columns * i64(sizeof(Sum));
    }
};

// Fills a core's second-level cache.
constexpr BlockSizes usual_blocks{384, 384, 256};
// Needs so little memory that it fits on the stack.
constexpr BlockSizes least_blocks{32, 12, 64};

// Memory that a thread keeps: the kernels are called for small pieces, and fresh memory would cost more
// than their work. Null when there is none.
inline std::byte* kept_memory(i64 bytes)
{
    struct Free {
        void operator()(std::byte* block) const { vok_serv_free(block); }
    };
    thread_local std::unique_ptr<std::byte, Free> block;
    thread_local i64 size = 0;
    if (size < bytes) {
        block.reset();
        block.reset(static_cast<std::byte*>(vok_serv_malloc(size_t(bytes), 64)));
        size = block ? bytes : 0;
    }
    return block.get();
}

// Hands the sums over k of a(i, l) * b(l, j) to result(i, j, sum). The products are added up in W over at
// most `depth` steps, and then in Sum.
template <class W, class Sum, class A, class B, class WidenA, class WidenB, class Result>
void multiply_widened(i64 m, i64 n, i64 k, i64 depth, Operand<A> a, const WidenA& widen_a, Operand<B> b,
                      const WidenB& widen_b, const Result& result)
{
    const PanelKernel<W>& kernel = panel_kernel<W>();
    alignas(64) std::byte stack[least_blocks.bytes<W, Sum>()];
    BlockSizes block{std::min(usual_blocks.rows, round_up(m, kernel.height)),
                     std::min(usual_blocks.columns, round_up(n, kernel.width)), std::clamp<i64>(k, 1, depth)};
    std::byte* memory = kept_memory(block.bytes<W, Sum>());
    if (!memory) {
        block = {kernel.height, kernel.width, std::min(block.depth, least_blocks.depth)};
        memory = stack;
    }
    Sum* const sums = reinterpret_cast<Sum*>(memory);
    W* const a_panel = reinterpret_cast<W*>(sums + block.rows * block.columns);
    W* const b_panel = a_panel + block.rows * block.depth;

    for (i64 i = 0; i < m; i += block.rows)
        for (i64 j = 0; j < n; j += block.columns)
            for (i64 l = 0; l == 0 || l < k; l += block.depth) {
                const i64 rows = std::min(block.rows, m - i), columns = std::min(block.columns, n - j);
                const i64 steps = std::clamp<i64>(k - l, 0, block.depth);
                pack_strips(a.from(i, l), rows, steps, kernel.height, a_panel, widen_a);
                pack_strips(b.from(j, l), columns, steps, kernel.width, b_panel, widen_b);
                const bool first = l == 0, last = l + block.depth >= k;
                multiply_panels(rows, columns, steps, a_panel, b_panel, [&](const Tile<W>& tile) {
                    const auto finish = [=](i64 r, i64 c, Sum sum) { result(i + r, j + c, sum); };
                    Sum* const kept = sums;
                    const i64 step = block.rows;
                    if (first && last)
                        tile.each([=](i64 r, i64 c, W sum) { finish(r, c, sum); });
                    else if (first)
                        tile.each([=](i64 r, i64 c, W sum) { kept[r + c * step] = sum; });
                    else if (last)
                        tile.each([=](i64 r, i64 c, W sum) { finish(r, c, kept[r + c * step] + sum); });
                    else
                        tile.each([=](i64 r, i64 c, W sum) { kept[r + c * step] += sum; });
                });
            }
}

constexpr bool as_stored(char trans) { return trans == 'N' || trans == 'n'; }

template <class T> Operand<T> rows_of_a(char transa, const T* a, i64 lda)
{
    return as_stored(transa) ? Operand<T>{a, 1, lda} : Operand<T>{a, lda, 1};
}
template <class T> Operand<T> columns_of_b(char transb, const T* b, i64 ldb)
{
    return as_stored(transb) ? Operand<T>{b, ldb, 1} : Operand<T>{b, 1, ldb};
}

// So many products of 8-bit values with their offsets, each below 2^17, add up exactly in a float.
template <class A> constexpr i64 exact_depth = sizeof(A) == 1 ? 168 : usual_blocks.depth;

namespace own {

template <class T, class C, class Scalar>
void gemm(char transa, char transb, i64 m, i64 n, i64 k, Scalar alpha, const T* a, i64 lda, const T* b, i64 ldb,
          Scalar beta, C* c, i64 ldc)
{
    const RealResult<C, float> result{widen(alpha), widen(beta), c, ldc};
    constexpr Widen to_float;
    multiply_widened<float, float>(m, n, result.alpha == 0 ? 0 : k, usual_blocks.depth, rows_of_a(transa, a, lda),
                                   to_float, columns_of_b(transb, b, ldb), to_float, result);
}

template <class A, class B>
void gemm(char transa, char transb, const char* offsetc, i64 m, i64 n, i64 k, float alpha, const A* a, i64 lda, A ao,
          const B* b, i64 ldb, A bo, float beta, i32* c, i64 ldc, const i32* co)
{
    using W = products::Exact<A>;
    multiply_widened<W, double>(
        m, n, k, exact_depth<A>, rows_of_a(transa, a, lda), [=](A x) { return W(x + ao); },
        columns_of_b(transb, b, ldb), [=](B x) { return W(x + bo); },
        IntegerResult{alpha, beta, c, ldc, ResultOffset(offsetc, co)});
}

// The partial sums let the loop become vector code.
inline float dot(i64 n, const vok_bfloat16* a, const vok_bfloat16* x, i64 incx)
{
    constexpr i64 lanes = 32;
    float sums[lanes] = {};
    i64 i = 0;
    if (incx == 1)
        for (; i + lanes <= n; i += lanes)
            for (i64 lane = 0; lane < lanes; ++lane) sums[lane] += widen(a[i + lane]) * widen(x[i + lane]);
    for (; i < n; ++i) sums[i % lanes] += widen(a[i]) * widen(x[i * incx]);
    return std::accumulate(sums, sums + lanes, 0.0f);
}

// y := alpha * op(A) * x + beta * y. The sums of a range of y stay in the first-level cache.
inline void gemv(char trans, i64 m, i64 n, float alpha, const vok_bfloat16* a, i64 lda, const vok_bfloat16* x, i64 incx,
                 float beta, float* y, i64 incy)
{
    constexpr i64 range = 1024;
    float sums[range];
    const Operand<vok_bfloat16> op_a = rows_of_a(trans, a, lda);
    const i64 length = as_stored(trans) ? m : n, depth = as_stored(trans) ? n : m;
    const vok_bfloat16* const start = incx < 0 ? x - (depth - 1) * incx : x;
    float* const result = incy < 0 ? y - (length - 1) * incy : y;
    for (i64 first = 0; first < length; first += range) {
        const i64 count = std::min(range, length - first);
        std::fill(sums, sums + count, 0.0f);
        if (alpha == 0) {
            // The operands aren't read.
        } else if (op_a.step == 1) {
            for (i64 l = 0; l < depth; ++l) {
                const vok_bfloat16* const column = op_a.from(first, l).first;
                const float factor = widen(start[l * incx]);
                for (i64 i = 0; i < count; ++i) sums[i] += factor * widen(column[i]);
            }
        } else {
            for (i64 i = 0; i < count; ++i) sums[i] = dot(depth, op_a.from(first + i, 0).first, start, incx);
        }
        for (i64 i = 0; i < count; ++i) {
            float& entry = result[(first + i) * incy];
            entry = beta == 0 ? alpha * sums[i] : alpha * sums[i] + beta * entry;
        }
    }
}

}  // namespace own
}  // namespace vok::core
