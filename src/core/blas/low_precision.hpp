// Products of short numbers and of integers: blocks of the operands are widened while they are packed,
// multiplied in float or double, and rounded once.
#pragma once

#include <vok/core_packed.h>

#include <type_traits>

#include "core/blas/integer_products.hpp"
#include "core/blas/panels.hpp"
#include "core/blas/products.hpp"
#include "core/blas/results.hpp"
#include "core/blas/vector_product.hpp"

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

// Hands the sums over k of a(i, l) * b(l, j) to result.column(i, j, rows, sums). The products are added up in W over at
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
                    tile.each_column([&](i64 r, i64 c, const W* sum) {
                        if (first && last) return result.column(i + r, j + c, tile.rows, sum);
                        Sum* const kept = sums + r + c * block.rows;
                        if (first)
                            std::copy_n(sum, tile.rows, kept);
                        else
                            for (i64 p = 0; p < tile.rows; ++p) kept[p] += sum[p];
                        if (last) result.column(i + r, j + c, tile.rows, kept);
                    });
                });
            }
}

// The same for all sizes. A few columns or rows of C are computed one by one, as packing only pays when more of them
// share it: from 3 on, and from 5 on where it has to transpose. Of short ones, fewer do, but at least 3 rows: a strip
// of A has room for far more.
template <class W, class Sum, class A, class B, class WidenA, class WidenB, class Result>
void multiply(i64 m, i64 n, i64 k, i64 depth, Operand<A> a, const WidenA& widen_a, Operand<B> b, const WidenB& widen_b,
              const Result& result)
{
    const i64 few = std::min<i64>(1 + k / short_run, 4);
    // Long sums of integers don't fit into a float.
    using Exact = std::conditional_t<std::is_same_v<W, float> && !std::is_same_v<Sum, float>, i32, W>;
    const bool few_columns = n <= (a.step == 1 ? std::min<i64>(few, 2) : few);
    const bool few_rows = m <= (b.step == 1 ? 2 : std::max<i64>(few, 2));
    // The operand that adjoins along the depth is read as it stands.
    if (few_columns && (!few_rows || a.step != 1 || b.step == 1))
        for (i64 j = 0; j < n; ++j)
            multiply_vector<Exact, Sum>(m, k, a, widen_a, b.from(j, 0).first, b.depth_step, widen_b,
                                        [&](i64 i, Sum sum) { result(i, j, sum); });
    else if (few_rows)
        for (i64 i = 0; i < m; ++i)
            multiply_vector<Exact, Sum>(n, k, b, widen_b, a.from(i, 0).first, a.depth_step, widen_a,
                                        [&](i64 j, Sum sum) { result(i, j, sum); });
    else
        multiply_widened<W, Sum>(m, n, k, depth, a, widen_a, b, widen_b, result);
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

// So many products of 8-bit values with their offsets add up exactly in a float: none is above 256 * 382.
template <class A> constexpr i64 exact_depth = sizeof(A) == 1 ? 168 : usual_blocks.depth;

namespace own {

template <class T, class C, class Scalar>
void gemm(char transa, char transb, i64 m, i64 n, i64 k, Scalar alpha, const T* a, i64 lda, const T* b, i64 ldb,
          Scalar beta, C* c, i64 ldc)
{
    const RealResult<C, float, scale_of<T> * scale_of<T>> result{widen(alpha), widen(beta), c, ldc};
    constexpr Widen to_float;
    multiply<float, float>(m, n, result.alpha == 0 ? 0 : k, usual_blocks.depth, rows_of_a(transa, a, lda), to_float,
                           columns_of_b(transb, b, ldb), to_float, result);
}

// Whether integers are multiplied in pairs, by kernels that take whole strips of the longer side of C. Each call
// prepares something first, which tiny products don't repay. Few elements of C are computed faster one by one if the
// longer operand adjoins along the depth, and a single row or column nearly always: it has to be long, and not too
// deep.
template <class A, class B> bool suits_pairs(i64 m, i64 n, i64 k, Operand<A> a, Operand<B> b)
{
    constexpr i64 least_products = 256, least_elements = 32, short_side = 4, vector_length = 256, vector_depth = 128;
    if (std::min(m, n) == 1) return std::max(m, n) >= vector_length && k > 0 && k <= vector_depth;
    const bool adjoins = (n <= short_side && a.step != 1) || (m <= short_side && b.step != 1);
    return m * n * k >= least_products && (m * n >= least_elements || !adjoins);
}

template <class A, class B, class Result>
void multiply_integers(i64 m, i64 n, i64 k, Operand<A> a, A ao, Operand<B> b, A bo, const Result& result)
{
    if (suits_pairs(m, n, k, a, b) && integers::multiply(m, n, k, a, ao, b, bo, result)) return;
    multiply<products::Exact<A>, double>(
        m, n, k, exact_depth<A>, a, [=](A x) { return x + ao; }, b, [=](B x) { return x + bo; }, result);
}

template <class A, class B>
void gemm(char transa, char transb, const char* offsetc, i64 m, i64 n, i64 k, float alpha, const A* a, i64 lda, A ao,
          const B* b, i64 ldb, A bo, float beta, i32* c, i64 ldc, const i32* co)
{
    multiply_integers(m, n, alpha == 0 ? 0 : k, rows_of_a(transa, a, lda), ao, columns_of_b(transb, b, ldb), bo,
                      IntegerResult{alpha, beta, c, ldc, ResultOffset(offsetc, co)});
}

template <class A, class B>
void sum_products(char transa, char transb, i64 m, i64 n, i64 k, const A* a, i64 lda, A ao, const B* b, i64 ldb, A bo,
                  double* sums)
{
    multiply_integers(m, n, k, rows_of_a(transa, a, lda), ao, columns_of_b(transb, b, ldb), bo,
                      RealResult<double, double>{1, 0, sums, m});
}

// y := alpha * op(A) * x + beta * y
inline void gemv(char trans, i64 m, i64 n, float alpha, const vok_bfloat16* a, i64 lda, const vok_bfloat16* x, i64 incx,
                 float beta, float* y, i64 incy)
{
    const i64 length = as_stored(trans) ? m : n, depth = as_stored(trans) ? n : m;
    const RealResult<float, float> result{alpha, beta, incy < 0 ? y - (length - 1) * incy : y, incy};
    multiply_vector<float, float>(length, alpha == 0 ? 0 : depth, rows_of_a(trans, a, lda), Widen(),
                                  incx < 0 ? x - (depth - 1) * incx : x, incx, Widen(),
                                  [&](i64 i, float sum) { result(0, i, sum); });
}

}  // namespace own
}  // namespace vok::core
