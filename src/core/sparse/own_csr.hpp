// CSR matrices with memory of their own, made from entries in any order.
#pragma once

#include "common/buffer.hpp"
#include "core/sparse/dense.hpp"
#include "core/sparse/views.hpp"

namespace vok::core::sparse {

// Counts from 0. Each row keeps its entries in the order in which they came.
template <class T, class I> class OwnCsr {
public:
    OwnCsr() = default;

    // each(f) calls f(row, column, value) for all entries, twice in the same order. Entries outside the
    // matrix are left out. Without memory the matrix tests as false.
    template <class Each>
    OwnCsr(i64 rows, i64 columns, i64 count, const Each& each)
        : rows_(rows), columns_(columns), starts_(rows + 2), indices_(count), values_(count)
    {
        if (!*this) return;
        const auto inside = [&](i64 row, i64 column) {
            return row >= 0 && row < rows && column >= 0 && column < columns;
        };
        // Two places ahead, so that filling the rows moves each start to where it belongs.
        std::fill_n(starts_.data(), rows + 2, I(0));
        each([&](i64 row, i64 column, T) {
            if (inside(row, column)) ++starts_[row + 2];
        });
        for (i64 row = 2; row < rows + 2; ++row) starts_[row] += starts_[row - 1];
        each([&](i64 row, i64 column, T value) {
            if (!inside(row, column)) return;
            const i64 place = starts_[row + 1]++;
            indices_[place] = I(column);
            values_[place] = value;
        });
    }

    explicit operator bool() const { return starts_ && indices_ && values_; }

    Csr<T, I> view() const
    {
        return {rows_, columns_, values_.data(), indices_.data(), starts_.data(), starts_.data() + 1, 0};
    }

private:
    i64 rows_ = 0, columns_ = 0;
    Buffer<I> starts_, indices_;
    Buffer<T> values_;
};

template <class T, class I> OwnCsr<T, I> by_rows(const Coo<T, I>& a)
{
    return {a.rows, a.columns, a.count, [&](const auto& take) {
                for (i64 p = 0; p < a.count; ++p)
                    take(a.row_indices[p] - a.base, a.column_indices[p] - a.base, a.values[p]);
            }};
}

// The transpose, with sorted rows.
template <class T, class I> OwnCsr<T, I> transposed(const Csr<T, I>& a, bool conjugated = false)
{
    i64 count = 0;
    for (i64 row = 0; row < a.rows; ++row) count += a.end(row) - a.begin(row);
    return {a.columns, a.rows, count, [&](const auto& take) {
                for (i64 row = 0; row < a.rows; ++row)
                    a.each(row, [&](i64 column, T value, int) { take(column, row, conjugate(value, conjugated)); });
            }};
}

}  // namespace vok::core::sparse
