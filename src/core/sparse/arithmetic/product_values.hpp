// The values of a row of a product of sparse matrices. Terms are added in the order of the left row, so the bits
// depend neither on threads nor on the stages in which the product is made.
#pragma once

#include <algorithm>
#include <utility>

#include "core/sparse/arithmetic/operands.hpp"

namespace vok::core::sparse {

template <class T> Strided<T> turned(const Strided<T>& block)
{
    return {block.data, block.column_step, block.row_step};
}

// c += alpha a b for blocks that fit into registers.
template <int order, class T>
void add_small_product(T alpha, const Strided<const T>& a, const Strided<const T>& b, const Strided<T>& c)
{
    T right[order][order];
    for (int k = 0; k < order; ++k)
        for (int j = 0; j < order; ++j) right[k][j] = b(k, j);
    for (int i = 0; i < order; ++i) {
        T sum[order] = {};
        for (int k = 0; k < order; ++k)
            for (int j = 0; j < order; ++j) sum[j] += times(a(i, k), right[k][j]);
        for (int j = 0; j < order; ++j) c(i, j) += times(alpha, sum[j]);
    }
}

// The same for any blocks. With `unit`, b has ones on its diagonal, whatever is stored there.
template <class T>
[[gnu::noinline]] void add_block_product(i64 order, T alpha, Strided<const T> a, Strided<const T> b, bool unit,
                                         Strided<T> c)
{
    if (!unit) {
        if (order == 2) return add_small_product<2>(alpha, a, b, c);
        if (order == 3) return add_small_product<3>(alpha, a, b, c);
        if (order == 4) return add_small_product<4>(alpha, a, b, c);
        if (c.row_step == 1 && a.row_step == 1) {
            // The transposed product runs along the storage.
            b = turned(std::exchange(a, turned(b)));
            c = turned(c);
        }
    }
    const bool along_rows = !unit && b.column_step == 1 && c.column_step == 1;
    for (i64 i = 0; i < order; ++i)
        for (i64 k = 0; k < order; ++k) {
            const T factor = times(alpha, a(i, k));
            T* const __restrict sum = &c(i, 0);
            const T* const row = &b(k, 0);
            if (along_rows)
                for (i64 j = 0; j < order; ++j) sum[j] += times(factor, row[j]);
            else
                for (i64 j = 0; j < order; ++j)
                    sum[j * c.column_step] += unit && j == k ? factor : times(factor, row[j * b.column_step]);
        }
}

// Adds alpha times the row `left`, whose values are `factors`, times a matrix to the blocks that target(column)
// names. `unit_diagonal` is null, or has for each row of the matrix the position of an entry that has ones on its
// diagonal.
template <class T, class I, class Target>
void add_terms(T alpha, Row<I> left, BlockValues<const T> factors, Operand<T, I> right, const I* unit_diagonal,
               const Target& target)
{
    for (i64 entry = 0; entry < left.size; ++entry) {
        const i64 k = left.column(entry), end = right.end(k), unit_at = unit_diagonal ? unit_diagonal[k] : -1;
        if (factors.order > 1) {
            for (i64 q = right.begin(k); q < end; ++q)
                add_block_product(factors.order, alpha, factors[entry], right.blocks[q], q == unit_at,
                                  target(right.column(q), factors.order));
            continue;
        }
        const T factor = alpha == T(1) ? factors.values[entry] : times(alpha, factors.values[entry]);
        const auto add_run = [&](i64 first, i64 last) {
            for (i64 q = first; q < last; ++q)
                *target(right.column(q), 1).data += times(factor, right.blocks.values[q]);
        };
        add_run(right.begin(k), unit_at < 0 ? end : unit_at);
        if (unit_at < 0) continue;
        *target(k, 1).data += factor;
        add_run(unit_at + 1, end);
    }
}

// The values of a sparse row that has all columns of the product, in any order. Markers need no start values.
template <class T, class I>
void sum_values(const Row<I>& left, const BlockValues<const T>& factors, const Operand<T, I>& right,
                const I* unit_diagonal, Row<I> result, BlockValues<T> sums, I* markers)
{
    for (i64 place = 0; place < result.size; ++place) markers[result.column(place)] = I(place);
    std::fill_n(sums.values, result.size * sums.order * sums.order, T(0));
    add_terms(T(1), left, factors, right, unit_diagonal, [=](i64 column, i64 order) {
        return BlockValues<T>{sums.values, order, sums.by_columns}[markers[column]];
    });
}

// Adds to the rows of a dense matrix that belong to this row of blocks.
template <class T, class I>
void add_to_dense(T alpha, const Row<I>& left, const BlockValues<const T>& factors, const Operand<T, I>& right,
                  Strided<T> rows)
{
    add_terms<T, I>(alpha, left, factors, right, nullptr, [=](i64 column, i64 order) {
        return Strided<T>{&rows(0, column * order), rows.row_step, rows.column_step};
    });
}

}  // namespace vok::core::sparse
