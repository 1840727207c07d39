// Arithmetic on the square blocks of a BSR matrix, whole blocks at once. The usual orders are constants, so that a
// block's product is straight code whose sums stay in registers.
#pragma once

#include <bit>
#include <limits>

#include "core/sparse/register_packs.hpp"
#include "core/sparse/views.hpp"

namespace vok::core::sparse {

// Stands for the orders that are known only at run time.
constexpr int any_order = 0;

// Complex blocks have four times the work, and so have less to gain.
template <class T> constexpr int largest_fixed_order = is_complex<T> ? 6 : 8;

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

// Calls f(0), f(1) ... for the rows or columns of a block.
template <int fixed, class F> void up_to_order(i64 order, const F& f)
{
    if constexpr (fixed)
        unrolled<fixed>(f);
    else
        for (i64 j = 0; j < order; ++j) f(j);
}

// Cuts the rows of a block into tiles whose sums fit into the registers, and calls f(top, rows) for each with a
// constant height. A block of a fixed order is one tile.
template <int fixed, int highest, class F> void in_tiles(i64 order, const F& f)
{
    if constexpr (fixed) {
        f(0, std::integral_constant<int, fixed>());
    } else {
        i64 top = 0;
        for (; top + highest <= order; top += highest) f(top, std::integral_constant<int, highest>());
        [&]<int... k>(std::integer_sequence<int, k...>)
        {
            ((order - top == k + 1 ? f(top, std::integral_constant<int, k + 1>()) : void()), ...);
        }
        (std::make_integer_sequence<int, highest - 1>());
    }
}

// Sums for some rows of blocks times parts of a vector: in packs that run down the columns of blocks that are stored
// so, else number by number. A block by columns is the transpose of the same numbers by rows.
template <class T, int rows, bool by_columns> class ColumnSums {
    static constexpr int width = by_columns ? std::bit_floor(std::min<unsigned>(rows, 32 / sizeof(T))) : 1;

public:
    // `block` starts with the first of the rows.
    template <int fixed> void add_block(i64 order, const T* block, const T* x)
    {
        up_to_order<fixed>(order, [&](i64 j) { add_column(order, block + (by_columns ? j * order : j), x[j]); });
    }

    void add_column(i64 order, const T* column, T x)
    {
        first_.add(x, column);
        if constexpr (rows > width) rest_.add_column(order, column + (by_columns ? width : order), x);
    }

    void add(const ColumnSums& other)
    {
        first_.add(other.first_);
        if constexpr (rows > width) rest_.add(other.rest_);
    }

    void add_to(T* y, T factor, bool blocks_conjugated) const
    {
        RegisterPack<T, width> sum, result;
        first_.total(blocks_conjugated, sum);
        if constexpr (is_complex<T>) sum.conjugate(blocks_conjugated);
        result.load(y);
        result.add_product(factor, sum);
        result.store(y);
        if constexpr (rows > width) rest_.add_to(y + width, factor, blocks_conjugated);
    }

private:
    PackSum<T, width> first_;
    ColumnSums<T, rows - width, by_columns> rest_;
};

template <class T, bool by_columns> class ColumnSums<T, 0, by_columns> {
};

// Adds products of blocks with parts of a vector, each times a factor, to a part of the result: at finish() where the
// order is fixed, else one by one.
template <class T, int order, bool by_columns> class BlockSum {
public:
    BlockSum(i64, T factor, bool conjugated, T* y) : factor_(factor), conjugated_(conjugated), y_(y) {}

    [[gnu::always_inline, VOK_FLATTEN]] void add(const T* block, const T* x)
    {
        // Summed apart first, so that a block needn't wait for more than one addition of the block before it.
        ColumnSums<T, order, by_columns> part;
        part.template add_block<order>(order, block, x);
        sums_.add(part);
    }

    [[gnu::always_inline, VOK_FLATTEN]] void finish() { sums_.add_to(y_, factor_, conjugated_); }

private:
    ColumnSums<T, order, by_columns> sums_;
    T factor_;
    bool conjugated_;
    T* y_;
};

template <class T, bool by_columns> class BlockSum<T, any_order, by_columns> {
public:
    BlockSum(i64 order, T factor, bool conjugated, T* y)
        : order_(order), factor_(factor), conjugated_(conjugated), y_(y)
    {
    }

    [[VOK_FLATTEN]] void add(const T* block, const T* x)
    {
        in_tiles<any_order, 4>(order_, [&](i64 top, auto rows) {
            ColumnSums<T, rows(), by_columns> sums;
            sums.template add_block<any_order>(order_, block + (by_columns ? top : top * order_), x);
            sums.add_to(y_ + top, factor_, conjugated_);
        });
    }

    void finish() {}

private:
    i64 order_;
    T factor_;
    bool conjugated_;
    T* y_;
};

// Blocks of a row of blocks: those at the positions from `begin` up to `end` whose columns lie from `first` up to
// `last`.
struct BlockChoice {
    static constexpr i64 no_limit = std::numeric_limits<i64>::max();
    i64 begin, end, first = 0, last = no_limit;

    bool has_all_columns() const { return first == 0 && last == no_limit; }
    bool has(i64 column) const { return uint64_t(column - first) < uint64_t(last - first); }
};

// Those strictly on one side of the diagonal.
template <class T, class I> BlockChoice blocks_beside(const Bsr<T, I>& a, i64 block_row, bool lower)
{
    BlockChoice choice{a.begin(block_row), a.end(block_row)};
    if (a.known.lower_end)
        (lower ? choice.end : choice.begin) = (lower ? a.known.lower_end : a.known.upper_start)[block_row];
    else
        lower ? choice.last = block_row : choice.first = block_row + 1;
    return choice;
}

// Calls f(position, column) for each of them.
template <class T, class I, class F>
[[gnu::always_inline]] inline void each_block_beside(const Bsr<T, I>& a, i64 block_row, bool lower, const F& f)
{
    const BlockChoice choice = blocks_beside(a, block_row, lower);
    for (i64 p = choice.begin; p < choice.end; ++p)
        if (const i64 column = a.indices[p] - a.base; choice.has(column)) f(p, column);
}

// Calls run(begin, end) for the runs of neighbours among the chosen blocks, a single one where the row is sorted, and
// other(position, column) for the blocks that are left out for their column.
template <class T, class I, class Run, class Other>
void each_run(const Bsr<T, I>& a, const BlockChoice choice, const Run& run, const Other& other)
{
    const auto column = [&](i64 p) { return a.indices[p] - a.base; };
    for (i64 p = choice.begin; p < choice.end;) {
        const i64 first = p;
        if (choice.has_all_columns()) p = choice.end;
        while (p < choice.end && choice.has(column(p))) ++p;
        if (p > first) run(first, p);
        for (; p < choice.end && !choice.has(column(p)); ++p) other(p, column(p));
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
