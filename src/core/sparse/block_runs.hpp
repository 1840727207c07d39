// Runs of neighbouring blocks in a row of blocks, times the columns of a dense matrix: what products and solves with
// blocks are made of. A kernel has
//
//   gather(row, begin, end)    the row's part of Y gains alpha times the blocks times their columns' parts of X
//   scatter(row, begin, end)   the columns' parts of Y gain turned_alpha times the transposed blocks times the row's
//                              part of X
//   add_row(factor, i, j)      row j of Y gains a multiple of row i of X
#pragma once

#include "core/sparse/blocks.hpp"

namespace vok::core::sparse {

template <class T, class I> struct BlockProduct {
    Bsr<T, I> a;
    Strided<const T> x;
    Strided<T> y;
    i64 n;
    T alpha, turned_alpha = alpha;
    bool conjugates = false, conjugates_turned = conjugates;
    T beta = 1;             // of the rows that gather() adds to; only AlongRows takes another
    bool backward = false;  // whether the rows of blocks come from last to first

    // Whether the numbers of each column of X and Y adjoin; else those of each row do.
    bool has_whole_columns() const { return x.row_step == 1 && y.row_step == 1; }

    // How far from a block the numbers lie that are asked for with it: the processor's own prefetching stops at every
    // page.
    i64 ahead() const { return (backward ? -4096 : 4096) / i64(sizeof(T)); }
};

template <class T> [[gnu::always_inline]] inline void prefetch_block(const T* block, i64 order)
{
    for (i64 k = 0; k < order * order; k += 64 / sizeof(T)) __builtin_prefetch(block + k);
}

// Some rows of a run's blocks, from `top` on, with the columns of X and Y from `column` on: `count` packs of `width`.
// The last pack ends with the columns, and may overlap the one before it. The order of a block's numbers, X (`from`)
// and Y (`into`) are passed beside the product, so that a caller can give constants without copying all of it.
template <class T, class I, int fixed, int rows, int width, int count> class RunTile {
    using Numbers = RegisterPack<T, width>;

public:
    RunTile(const BlockProduct<T, I>& to, bool by_columns, i64 top, i64 column, i64 columns)
        : to_(to),
          order_(fixed ? fixed : to.a.block),
          down_(by_columns ? 1 : order_),
          across_(by_columns ? order_ : 1),
          top_(top),
          column_(column),
          last_(columns - width)
    {
    }

    void gather(i64 row, i64 begin, i64 end, const Strided<const T>& from, const Strided<T>& into) const
    {
        // Too few sums would wait for their own last step, so two sets of them take turns.
        constexpr bool take_turns = rows * count * (1 + is_complex<T>) < 6;
        PackSum<T, width> sums[rows][count], others[rows][count];
        each_column(begin, end, from, [&](const T(&numbers)[rows], const T* x_row) {
            each_pack([&](int i, int k) {
                sums[i][k].add(numbers[i], x_row + place(k));
                if (take_turns) std::swap(sums[i][k], others[i][k]);
            });
        });
        T* const y = own_rows(into, row);
        const i64 step = into.row_step;
        Numbers results[rows][count];
        each_pack([&](int i, int k) {
            if (take_turns) sums[i][k].add(others[i][k]);
            sums[i][k].updated(to_.conjugates, to_.alpha, to_.beta, y + i * step + place(k), results[i][k]);
        });
        each_pack([&](int i, int k) { results[i][k].store(y + i * step + place(k)); });
    }

    void scatter(i64 row, i64 begin, i64 end, const Strided<const T>& from, const Strided<T>& into) const
    {
        Multiplicand<T, width> x[rows][count];
        each_pack([&](int i, int k) {
            x[i][k].load(to_.turned_alpha, own_rows(from, row) + i * from.row_step + place(k), to_.conjugates_turned);
        });
        each_column(begin, end, into, [&](const T(&numbers)[rows], T* y_row) {
            Numbers y[count];
            unrolled<count>([&](int k) { y[k].load(y_row + place(k)); });
            each_pack([&](int i, int k) { x[i][k].add_multiple_to(numbers[i], y[k]); });
            unrolled<count>([&](int k) { y[k].store(y_row + place(k)); });
        });
    }

private:
    template <class F> static void each_pack(const F& f)
    {
        unrolled<rows>([&](int i) { unrolled<count>([&](int k) { f(i, k); }); });
    }

    i64 place(int k) const { return k > 0 && k == count - 1 ? last_ : k * width; }

    template <class V> V* own_rows(const Strided<V>& dense, i64 row) const
    {
        return dense.data + (row * order_ + top_) * dense.row_step + column_;
    }

    // Calls f(the tile's numbers, the dense row that they meet) for all columns of the blocks.
    template <class V, class F> void each_column(i64 begin, i64 end, const Strided<V>& dense, const F& f) const
    {
        // Read once: the compiler must expect any store to change them.
        const i64 step = dense.row_step, numbers_in_block = order_ * order_, ahead = to_.ahead();
        V* const origin = dense.data + column_ - to_.a.base * order_ * step;
        const I* const indices = to_.a.indices;
        const T* block = to_.a.values + begin * numbers_in_block + top_ * down_;
        for (i64 p = begin; p < end; ++p, block += numbers_in_block) {
            // Single entries are too many to ask for each.
            if (top_ == 0 && fixed != 1) prefetch_block(block + ahead, order_);
            V* const first = origin + indices[p] * (order_ * step);
            up_to_order<fixed>(order_, [&](i64 j) {
                T numbers[rows];
                unrolled<rows>([&](int i) { numbers[i] = block[i * down_ + j * across_]; });
                f(numbers, first + j * step);
            });
        }
    }

    const BlockProduct<T, I>& to_;
    const i64 order_, down_, across_, top_, column_, last_;
};

// The kernel for X and Y by columns, whose vectors run down those columns.
template <class T, class I, int fixed_order, bool by_columns> struct DownColumns {
    static constexpr int fixed = fixed_order;
    BlockProduct<T, I> to;

    i64 order() const { return fixed ? fixed : to.a.block; }

    void gather(i64 row, i64 begin, i64 end) const
    {
        i64 c = 0;
        // With so little work in a block, it pays that several columns share the loop.
        if constexpr (fixed == 2 || fixed == 3)
            for (; c + 4 <= to.n; c += 4) gather_columns(row, begin, end, c, c + 1, c + 2, c + 3);
        for (; c < to.n; ++c) gather_columns(row, begin, end, c);
    }

    void scatter(i64 row, i64 begin, i64 end) const
    {
        for (i64 c = 0; c < to.n; ++c) {
            const T* const x = to.x.data + c * to.x.column_step;
            T* const y = to.y.data + c * to.y.column_step;
            if constexpr (by_columns)
                scatter_numbers(row, begin, end, x, y);
            else
                scatter_packs(row, begin, end, x, y);
        }
    }

    void add_row(T factor, i64 from, i64 into) const
    {
        for (i64 c = 0; c < to.n; ++c)
            to.y.data[c * to.y.column_step + into] += times(factor, to.x.data[c * to.x.column_step + from]);
    }

private:
    void gather_columns(i64 row, i64 begin, i64 end, auto... c) const
    {
        const T* const x[] = {to.x.data + c * to.x.column_step - to.a.base * order()...};
        BlockSum<T, fixed, by_columns> sums[] = {
            {order(), to.alpha, to.conjugates, to.y.data + c * to.y.column_step + row * order()}...};
        for (i64 p = begin; p < end; ++p) {
            prefetch_block(block(p) + to.ahead(), order());
            unrolled<sizeof...(c)>([&](int k) { sums[k].add(block(p), x[k] + to.a.indices[p] * order()); });
        }
        unrolled<sizeof...(c)>([&](int k) { sums[k].finish(); });
    }

    // The rows of a block are the columns of its transpose.
    void scatter_packs(i64 row, i64 begin, i64 end, const T* x, T* y) const
    {
        // A copy stays in registers, where X would be read again after every store.
        T copy[std::max(fixed, 1)];
        unrolled<fixed>([&](int i) { copy[i] = x[row * fixed + i]; });
        for (i64 p = begin; p < end; ++p) {
            prefetch_block(block(p) + to.ahead(), order());
            BlockSum<T, fixed, true> sum(order(), to.turned_alpha, to.conjugates_turned,
                                         y + (to.a.indices[p] - to.a.base) * order());
            sum.add(block(p), fixed ? copy : x + row * order());
            sum.finish();
        }
    }

    // A column is a matrix by rows, too.
    void scatter_numbers(i64 row, i64 begin, i64 end, const T* x, T* y) const
    {
        in_tiles<fixed, 4>(order(), [&](i64 top, auto rows) {
            RunTile<T, I, fixed, rows(), 1, 1>(to, by_columns, top, 0, 1)
                .scatter(row, begin, end, {x, 1, 0}, {y, 1, 0});
        });
    }

    const T* block(i64 p) const { return to.a.values + p * order() * order(); }
};

// The kernel for X and Y by rows, whose vectors run along those rows. Its code is chosen once: for the groups of
// columns that fill several of the widest vectors, and for the rest.
template <class T, class I> class AlongRows {
public:
    static constexpr int fixed = any_order;
    BlockProduct<T, I> to;

    explicit AlongRows(const BlockProduct<T, I>& product);

    i64 order() const { return to.a.block; }
    void gather(i64 row, i64 begin, i64 end) const { run(&Code::gather, row, begin, end); }
    void scatter(i64 row, i64 begin, i64 end) const { run(&Code::scatter, row, begin, end); }

    void add_row(T factor, i64 from, i64 into) const
    {
        const T* const x = &to.x(from, 0);
        T* const y = &to.y(into, 0);
#pragma omp simd
        for (i64 c = 0; c < to.n; ++c) y[c] += times(factor, x[c]);
    }

private:
    // A tile's sums must fit into the registers: four packs for a low one, else two.
    static constexpr int low = 2, highest = is_complex<T> ? 3 : 4;

    using Function = void (*)(const BlockProduct<T, I>&, i64 row, i64 begin, i64 end, i64 column, i64 columns);
    struct Code {
        Function gather, scatter;
    };

    void run(Function Code::*way, i64 row, i64 begin, i64 end) const
    {
        i64 column = 0;
        for (; column + group_ <= to.n; column += group_) (whole_.*way)(to, row, begin, end, column, group_);
        if (column < to.n) (rest_.*way)(to, row, begin, end, column, to.n - column);
    }

    template <bool gathers, int order, int width, int count>
    [[VOK_FLATTEN]] static void multiply(const BlockProduct<T, I>& to, i64 row, i64 begin, i64 end, i64 column,
                                         i64 columns)
    {
        with_vectors_of<width * sizeof(T)>([&](auto) {
            in_tiles<order, highest>(to.a.block, [&](i64 top, auto rows) {
                const RunTile<T, I, order, rows(), width, count> tile(to, to.a.by_columns, top, column, columns);
                if constexpr (gathers)
                    tile.gather(row, begin, end, to.x, to.y);
                else
                    tile.scatter(row, begin, end, to.x, to.y);
            });
        });
    }

    // Blocks that are a single tile have their order as a constant.
    template <int width, int count, int order = (count > 2 ? low : highest)> Code code_for_packs() const
    {
        if constexpr (order != (count > 2 ? 1 : any_order))
            if (to.a.block != order) return code_for_packs<width, count, order - 1>();
        return {multiply<true, order, width, count>, multiply<false, order, width, count>};
    }

    // The widest packs that the columns fill, and as few as cover them.
    template <int width = 64 / sizeof(T)> Code code_for(i64 columns) const
    {
        if constexpr (width > 1)
            if (columns < width || width > widest_) return code_for<width / 2>(columns);
        if constexpr (width * sizeof(T) >= 32) {
            if (columns > 3 * width) return code_for_packs<width, 4>();
            if (columns > 2 * width) return code_for_packs<width, 3>();
        }
        if constexpr (width > 1)
            if (columns > width) return code_for_packs<width, 2>();
        return code_for_packs<width, 1>();
    }

    i64 widest_, group_;  // the columns of a vector, and of a whole group
    Code whole_, rest_;
};

template <class T, class I>
AlongRows<T, I>::AlongRows(const BlockProduct<T, I>& product)
    : to(product),
      widest_(widest_vector_bytes() / i64(sizeof(T))),
      group_((to.a.block > low ? 2 : 4) * widest_),
      whole_(code_for(group_)),
      rest_(code_for(to.n % group_))
{
}

// Calls use(kernel) with the one that suits the product.
template <class T, class I, class Use> void with_block_kernel(const BlockProduct<T, I>& product, const Use& use)
{
    if (!product.has_whole_columns()) return use(AlongRows<T, I>(product));
    with_block_shape<T>(product.a.block, product.a.by_columns,
                        [&](auto order, auto by_columns) { use(DownColumns<T, I, order(), by_columns()>{product}); });
}

}  // namespace vok::core::sparse
