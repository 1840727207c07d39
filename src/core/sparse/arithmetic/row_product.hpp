// A product of sparse matrices, row after row: counting a row, listing its columns, and its values.
#pragma once

#include "common/array.hpp"
#include "core/sparse/arithmetic/product_pattern.hpp"
#include "core/sparse/arithmetic/product_values.hpp"

namespace vok::core::sparse {

// What goes with the patterns of Factors.
template <class T, class I> struct FactorValues {
    BlockValues<const T> left, right, middle = {};
    const I* unit_diagonal = nullptr;  // positions of M's diagonal, if that is taken as ones
};

// What the threads of a product need besides their markers, a share for each. Counting X Y needs nothing.
template <class I> class ProductMemory {
    using Sorter = ColumnSorter<I>;

public:
    ProductMemory(const Factors<I>& factors, i64 shares, bool lists_columns)
        : width_(factors.widest()),
          bit_words_(lists_columns || factors.middle ? padded(Sorter::bit_words_for(width_)) : 0),
          list_length_(bit_words_ ? padded(Sorter::list_length_for(width_)) : 0),
          inner_(factors.upper || factors.middle ? padded(factors.inner) : 0),
          bits_(size_t(shares * bit_words_), 0),
          lists_(size_t(shares * list_length_)),
          inner_lists_(size_t(shares * inner_))
    {
    }

    Sorter sorter(i64 share)
    {
        return {width_, bits_.data() + share * bit_words_, lists_.data() + share * list_length_};
    }

    // Room for the cursors, or for the columns of a row of X M.
    I* inner_list(i64 share) { return inner_lists_.data() + share * inner_; }

private:
    // Shares don't meet in a cache line.
    static i64 padded(i64 length) { return length + 32; }

    i64 width_, bit_words_, list_length_, inner_;
    Array<uint64_t> bits_;
    Array<I> lists_, inner_lists_;
};

// One thread's way through the rows from `first` up to `last`. Whatever the product, the row that it has moved to is
// one sparse row times one matrix.
template <class I> class RowProduct {
public:
    // There is a marker for each of the widest() columns.
    RowProduct(const Factors<I>& factors, i64 first, i64 last, I* markers, ProductMemory<I>& memory, i64 share)
        : factors_(factors),
          first_(first),
          last_(last),
          markers_(markers),
          sorter_(memory.sorter(share)),
          inner_list_(memory.inner_list(share)),
          cursors_(factors.right, inner_list_),
          right_(factors.right)
    {
        if (factors.upper) cursors_.start(factors.left, first, last);
    }

    // Rows must come one after the other, and all be counted, or all listed, or none.
    void move_to(i64 row)
    {
        row_ = row;
        const Row<I> own = factors_.left[row];
        left_follows_ = row > first_ && follows(factors_.left, row);
        prefetch_next(factors_.second().indices);
        if (factors_.upper) right_ = cursors_.from_diagonal(row, own);
        if (!factors_.middle) {
            left_ = own;
            return;
        }
        left_follows_ = left_follows_ && all_follow(own, *factors_.middle);
        left_ = left_follows_ ? moved_right(left_, inner_list_)
                              : Row<I>{inner_list_, sorter_.list(own, *factors_.middle, 0, inner_list_), 0};
    }

    i64 terms() const
    {
        return count_terms(left_, right_) + (factors_.middle ? count_terms(factors_.left[row_], *factors_.middle) : 0);
    }

    // The markers must be -1, or as the counting of other rows has left them.
    i64 count()
    {
        if (!result_follows()) made_.size = count_columns(left_, right_, I(row_), markers_);
        return made_.size;
    }

    // Writes the columns in ascending order and returns how many they are. Those of the row before must still be there.
    i64 list(i64 base, I* columns)
    {
        made_ = result_follows() ? moved_right(made_, columns)
                                 : Row<I>{columns, sorter_.list(left_, right_, base, columns), base};
        return made_.size;
    }

    // `scratch` has room for a row of X M, if there is an M.
    template <class T>
    void sum(const FactorValues<T, I>& values, const Row<I>& result, BlockValues<T> sums, T* scratch) const
    {
        if (sums.order == 1) prefetch_next(factors_.middle ? values.middle.values : values.right.values);
        BlockValues<const T> left = values.left.from(factors_.left.begin(row_));
        if (factors_.middle) {
            sum_values<T, I>(factors_.left[row_], left, {*factors_.middle, values.middle}, values.unit_diagonal, left_,
                             {scratch, sums.order, sums.by_columns}, markers_);
            left = {scratch, sums.order, sums.by_columns};
        }
        sum_values<T, I>(left_, left, {right_, values.right}, nullptr, result, sums, markers_);
    }

    // Adds alpha times the row of X Y to its rows of a dense matrix.
    template <class T> void add_to(T alpha, const FactorValues<T, I>& values, const Strided<T>& c) const
    {
        add_to_dense<T, I>(alpha, left_, values.left.from(factors_.left.begin(row_)), {right_, values.right},
                           {&c(row_ * values.left.order, 0), c.row_step, c.column_step});
    }

private:
    // If all rows that make a row of the product follow those before them, so does that, and its upper part too.
    bool result_follows() const { return left_follows_ && all_follow(left_, factors_.right); }

    static Row<I> moved_right(const Row<I>& row, I* columns)
    {
        for (i64 entry = 0; entry < row.size; ++entry) columns[entry] = row.indices[entry] + 1;
        return {columns, row.size, row.base};
    }

    // Rows that follow each other read on where the last one stopped, which the processor foresees.
    template <class X> void prefetch_next(const X* array) const
    {
        if (!left_follows_ && row_ + 1 < last_) prefetch_rows(factors_.left[row_ + 1], factors_.second(), array);
    }

    const Factors<I>& factors_;
    i64 first_, last_, row_ = 0;
    bool left_follows_ = false;  // left_ is that of the row before, moved right by one
    Row<I> made_ = {};           // the row that was last counted or listed
    I* markers_;
    ColumnSorter<I> sorter_;
    I* inner_list_;
    Cursors<I> cursors_;
    Row<I> left_ = {};
    Pattern<I> right_;
};

}  // namespace vok::core::sparse
