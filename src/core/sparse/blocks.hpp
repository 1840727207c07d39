// Arithmetic on the square blocks of a BSR matrix, whole blocks at once. The usual orders are constants, so that a
// block's product is straight code whose sums stay in registers.
#pragma once

#include <utility>

#include "common/scalar.hpp"
#include "core/sparse/views.hpp"

namespace vok::core::sparse {

// Stands for the orders that are known only at run time.
constexpr int any_order = 0;

// Complex blocks have four times the work, and so have less to gain.
template <class T> constexpr int largest_fixed_order = is_complex<T> ? 4 : 6;

// Calls use(order) with a constant.
template <class T, int fixed = largest_fixed_order<T>, class Use> void with_block_order(i64 order, const Use& use)
{
    if constexpr (fixed < 2)
        use(std::integral_constant<int, any_order>());
    else if (order == fixed)
        use(std::integral_constant<int, fixed>());
    else
        with_block_order<T, fixed - 1>(order, use);
}

// Calls use(order, by_columns) with both as constants.
template <class T, class Use> void with_block_shape(i64 order, bool by_columns, const Use& use)
{
    with_block_order<T>(order,
                        [&](auto fixed) { by_columns ? use(fixed, std::true_type()) : use(fixed, std::false_type()); });
}

// The numbers of a column that belong to one block.
template <class T> struct Segment {
    T* data;
    i64 step;
    T& operator[](i64 i) const { return data[i * step]; }
};

template <class T> Segment<T> segment(const Strided<T>& dense, i64 row, i64 column)
{
    return {&dense(row, column), dense.row_step};
}

// Adds products of blocks, each times a factor, to a segment of the result: at finish() where the order is fixed,
// else one by one. A block by columns is the transpose of the same numbers by rows.
template <class T, int order, bool by_columns> class BlockSum {
public:
    BlockSum(i64, T factor, bool conjugated, Segment<T> y) : factor_(factor), conjugated_(conjugated), y_(y) {}

    template <class X> [[gnu::always_inline]] void add(const T* block, Segment<X> x)
    {
        // Summed apart first, so that a block needn't wait for more than one addition of the block before it.
#pragma GCC unroll 8
        for (int i = 0; i < order; ++i) {
            const T* const row = block + (by_columns ? i : i * order);
            T part = times(conjugate(row[0], conjugated_), x[0]);
#pragma GCC unroll 8
            for (int j = 1; j < order; ++j)
                part += times(conjugate(row[by_columns ? j * order : j], conjugated_), x[j]);
            sum_[i] += part;
        }
    }

    [[gnu::always_inline]] void finish()
    {
        for (int i = 0; i < order; ++i) y_[i] += times(factor_, sum_[i]);
    }

private:
    T sum_[order] = {}, factor_;
    bool conjugated_;
    Segment<T> y_;
};

template <class T, bool by_columns> class BlockSum<T, any_order, by_columns> {
public:
    BlockSum(i64 order, T factor, bool conjugated, Segment<T> y)
        : order_(order), factor_(factor), conjugated_(conjugated), y_(y)
    {
    }

    template <class X> void add(const T* block, Segment<X> x)
    {
        i64 top = 0;
        for (; top + 8 <= order_; top += 8) add_rows<8>(block, top, x);
        if (top + 4 <= order_) add_rows<4>(block, std::exchange(top, top + 4), x);
        for (; top < order_; ++top) add_rows<1>(block, top, x);
    }

    void finish() {}

private:
    template <int rows, class X> void add_rows(const T* block, i64 top, Segment<X> x)
    {
        T sum[rows] = {};
        for (i64 j = 0; j < order_; ++j)
#pragma GCC unroll 8
            for (int i = 0; i < rows; ++i) {
                const T value = block[by_columns ? top + i + j * order_ : (top + i) * order_ + j];
                sum[i] += times(conjugate(value, conjugated_), x[j]);
            }
        for (int i = 0; i < rows; ++i) y_[top + i] += times(factor_, sum[i]);
    }

    i64 order_;
    T factor_;
    bool conjugated_;
    Segment<T> y_;
};

// Calls f(position, column) for the blocks of a row of blocks that lie strictly on one side of the diagonal.
template <class T, class I, class F>
[[gnu::always_inline]] inline void each_block_beside(const Bsr<T, I>& a, i64 block_row, bool lower, const F& f)
{
    i64 p = a.begin(block_row), end = a.end(block_row);
    if (a.known.lower_end) (lower ? end : p) = (lower ? a.known.lower_end : a.known.upper_start)[block_row];
    for (; p < end; ++p) {
        const i64 column = a.indices[p] - a.base;
        if (lower ? column < block_row : column > block_row) f(p, column);
    }
}

// The positions of the blocks on the diagonal: `first` is one, and others may lie before `end`.
struct DiagonalBlocks {
    i64 first, end;
};

template <class T, class I> DiagonalBlocks diagonal_blocks(const Bsr<T, I>& a, i64 block_row)
{
    if (a.known.lower_end) return {a.known.lower_end[block_row], a.known.upper_start[block_row]};
    DiagonalBlocks found{a.begin(block_row), a.end(block_row)};
    while (found.first < found.end && a.indices[found.first] - a.base != block_row) ++found.first;
    while (found.first < found.end && a.indices[found.end - 1] - a.base != block_row) --found.end;
    return found;
}

}  // namespace vok::core::sparse
