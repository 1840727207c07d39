// A compact copy of a symmetric matrix with ones on its diagonal: the strict upper triangle of its square part,
// and the entries in the columns beyond that, its tail. Products and SOR read it.
#pragma once

#include "common/array.hpp"
#include "core/sparse/record_views.hpp"

namespace vok::sparse {

template <class T, class I> struct SymmetricUnit : StageData {
    static constexpr i64 widest_tail = 32766, longest_tail = 254;

    i64 rows = 0, cols = 0;
    Array<I> upper_row_ptr, upper_col_indx;  // counted from 0; each row in the order of the matrix
    Array<T> upper_values;
    Array<uint8_t> tail_counts;       // for each row; all three are empty for a square matrix
    Array<int16_t> tail_col_offsets;  // from column `rows`, row after row
    Array<T> tail_values;

    Csr<T, I> upper() const
    {
        return {rows, rows, upper_values.data(), upper_col_indx.data(), upper_row_ptr.data(), upper_row_ptr.data() + 1,
                0};
    }

    // False for a matrix that doesn't fit this form.
    bool fill(const Csr<T, I>& a)
    {
        rows = a.rows;
        cols = a.columns;
        if (cols < rows || cols - rows > widest_tail) return false;
        upper_row_ptr.assign(size_t(rows) + 1, 0);
        tail_counts.resize(cols > rows ? size_t(rows) : 0);
        size_t tails = 0;
        for (i64 row = 0; row < rows; ++row) {
            i64 above = 0, beyond = 0;
            each_kept(a, row, [&](i64 column, T) { ++(column < rows ? above : beyond); });
            if (beyond > longest_tail) return false;
            upper_row_ptr[size_t(row) + 1] = I(upper_row_ptr[size_t(row)] + above);
            if (cols > rows) {
                tail_counts[size_t(row)] = uint8_t(beyond);
                tails += beyond;
            }
        }
        upper_col_indx.reserve(size_t(upper_row_ptr.back()));
        upper_values.reserve(size_t(upper_row_ptr.back()));
        tail_col_offsets.reserve(tails);
        tail_values.reserve(tails);
        for (i64 row = 0; row < rows; ++row)
            each_kept(a, row, [&](i64 column, T value) {
                column < rows ? upper_col_indx.push_back(I(column))
                              : tail_col_offsets.push_back(int16_t(column - rows));
                (column < rows ? upper_values : tail_values).push_back(value);
            });
        return true;
    }

    // y = alpha A x + beta y. From the last row up, so that a row's entry of y is set before its mirror images come.
    void multiply(T alpha, const T* x, T beta, T* y) const
    {
        const Csr<T, I> a = upper();
        size_t tail = tail_values.size();
        for (i64 row = rows - 1; row >= 0; --row) {
            const T scaled = alpha * x[row];
            T sum = x[row];
            for (i64 p = a.begin(row), end = a.end(row); p < end; ++p) {
                sum += a.values[p] * x[a.indices[p]];
                y[a.indices[p]] += a.values[p] * scaled;
            }
            for (int left = tail ? tail_counts[size_t(row)] : 0; left > 0; --left) {
                --tail;
                sum += tail_values[tail] * x[rows + tail_col_offsets[tail]];
            }
            y[row] = core::sparse::updated(alpha * sum, beta, y[row]);
        }
    }

private:
    template <class F> void each_kept(const Csr<T, I>& a, i64 row, const F& f) const
    {
        a.each(row, [&](i64 column, T value, int) {
            if (column > row && column < cols) f(column, value);
        });
    }
};

template <class T, class I> const SymmetricUnit<T, I>* symmetric_unit_of(const FormatRecord<I>& record)
{
    return static_cast<const SymmetricUnit<T, I>*>(record.opt_data->sym_unit);
}

// Builds the copy of a real CSR record anew; a failure leaves the former one. "Not supported" says that the matrix
// doesn't fit. May throw std::bad_alloc.
template <class T, class I> i32 build_symmetric_unit(FormatRecord<I>& record)
{
    std::unique_ptr<SymmetricUnit<T, I>> copy(new SymmetricUnit<T, I>);
    if (!copy) return VOK_SPARSE_NO_MEMORY;
    if (!copy->fill(csr_view<T>(record))) return VOK_SPARSE_NOT_SUPPORTED;
    delete std::exchange(record.opt_data->sym_unit, copy.release());
    return VOK_SPARSE_SUCCESS;
}

}  // namespace vok::sparse
