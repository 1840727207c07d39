// Sums and products of sparse matrices, a row at a time and in the order of the columns.
#pragma once

#include <vok/types.h>

#include <algorithm>
#include <limits>

#include "core/sparse/own_csr.hpp"

namespace vok::core::sparse {

// Takes the rows of a result one after the other into CSR arrays that count from 1 and may be too small.
// Without values it only counts.
template <class T, class I> class RowWriter {
public:
    RowWriter(I* starts, I* indices, T* values, i64 room)
        : starts_(starts),
          indices_(indices),
          values_(values),
          room_(std::min<i64>(room, std::numeric_limits<I>::max() - 1))
    {
        starts_[0] = 1;
    }

    // Columns come in ascending order; values for the same column are added up.
    void put(i64 column, T value)
    {
        const bool again = next_ > row_start_ && column == last_column_;
        last_column_ = column;
        if (!again) ++next_;
        if (!values_ || next_ > room_) return;
        indices_[next_ - 1] = I(column + 1);
        values_[next_ - 1] = again ? values_[next_ - 1] + value : value;
    }

    // False when the row didn't fit. It is left out then, and so must be all that follow.
    bool end_row()
    {
        const bool fits = next_ <= room_;
        if (!fits) next_ = row_start_;
        row_start_ = next_;
        starts_[++rows_] = I(next_ + 1);
        return fits;
    }

private:
    I *starts_, *indices_;
    T* values_;
    i64 room_, rows_ = 0, next_ = 0, row_start_ = 0, last_column_ = 0;
};

template <class T, class I> bool is_sorted(const Csr<T, I>& a)
{
    for (i64 row = 0; row < a.rows; ++row)
        if (!std::is_sorted(a.indices + a.begin(row), a.indices + a.end(row))) return false;
    return true;
}

// Writes row `row` of A + beta B. Both must be sorted.
template <class T, class I> void add_row(const Csr<T, I>& a, T beta, const Csr<T, I>& b, i64 row, RowWriter<T, I>& c)
{
    i64 p = a.begin(row), q = b.begin(row);
    const i64 a_end = a.end(row), b_end = b.end(row);
    while (p < a_end || q < b_end) {
        const i64 from_a = p < a_end ? a.indices[p] - a.base : std::numeric_limits<i64>::max();
        const i64 from_b = q < b_end ? b.indices[q] - b.base : std::numeric_limits<i64>::max();
        if (from_a <= from_b)
            c.put(from_a, a.values[p++]);
        else
            c.put(from_b, times(beta, b.values[q++]));
    }
}

// A row of a product as it adds up, with room for every column that it may touch.
template <class T, class I> class RowSum {
public:
    explicit RowSum(i64 columns) : values_(columns), rows_(columns), touched_(columns)
    {
        if (*this) std::fill_n(rows_.data(), columns, i64(-1));
    }

    explicit operator bool() const { return values_ && rows_ && touched_; }

    // Row numbers must differ from one use to the next.
    void start(i64 row)
    {
        row_ = row;
        count_ = 0;
    }

    void add(i64 column, T value)
    {
        if (rows_[column] == row_) {
            values_[column] += value;
            return;
        }
        rows_[column] = row_;
        values_[column] = value;
        touched_[count_++] = I(column);
    }

    void write(RowWriter<T, I>& c)
    {
        std::sort(touched_.data(), touched_.data() + count_);
        for (i64 i = 0; i < count_; ++i) c.put(touched_[i], values_[touched_[i]]);
    }

private:
    Buffer<T> values_;
    Buffer<i64> rows_;
    Buffer<I> touched_;
    i64 row_ = 0, count_ = 0;
};

// Writes row `row` of A B.
template <class T, class I>
void multiply_row(const Csr<T, I>& a, const Csr<T, I>& b, i64 row, RowSum<T, I>& sum, RowWriter<T, I>& c)
{
    sum.start(row);
    a.each(row, [&](i64 inner, T left, int) {
        b.each(inner, [&](i64 column, T right, int) { sum.add(column, times(left, right)); });
    });
    sum.write(c);
}

// Puts the rows of a CSR matrix in the order of their columns, in place.
template <class T, class I> void sort_rows(i64 rows, const I* starts, I* indices, T* values)
{
    struct Entry {
        I column;
        T value;
    };
    const Csr<T, I> a{rows, 0, values, indices, starts, starts + 1, 1};
    i64 longest = 0;
    for (i64 row = 0; row < rows; ++row) longest = std::max(longest, a.end(row) - a.begin(row));
    const Buffer<Entry> entries(longest);
    for (i64 row = 0; row < rows; ++row) {
        const i64 begin = a.begin(row), size = a.end(row) - begin;
        if (size < 1 || std::is_sorted(indices + begin, indices + begin + size)) continue;
        if (!entries) {
            // Slow on long rows, but it needs no memory.
            for (i64 p = begin + 1; p < begin + size; ++p)
                for (i64 q = p; q > begin && indices[q - 1] > indices[q]; --q) {
                    std::swap(indices[q - 1], indices[q]);
                    std::swap(values[q - 1], values[q]);
                }
            continue;
        }
        for (i64 i = 0; i < size; ++i) entries[i] = {indices[begin + i], values[begin + i]};
        std::stable_sort(entries.data(), entries.data() + size,
                         [](const Entry& one, const Entry& other) { return one.column < other.column; });
        for (i64 i = 0; i < size; ++i) {
            indices[begin + i] = entries[i].column;
            values[begin + i] = entries[i].value;
        }
    }
}

}  // namespace vok::core::sparse
