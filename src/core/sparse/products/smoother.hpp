// A step of the LU smoother for A = L + D + U, where D is the caller's and a stored diagonal is passed over:
//
//   r = rhs - A x;   (L + D) z = r;   (D + U) d = D z;   x += d
//
// Columns beyond the square part count in r only. With single numbers on the diagonal that is a Gauss-Seidel sweep
// there and back, which needs no workspace.
#pragma once

#include "common/array.hpp"
#include "core/sparse/blocks.hpp"
#include "core/sparse/kept_memory.hpp"
#include "core/sparse/record_views.hpp"

namespace vok::sparse {

// A row's new number of x from the entries begin to end, whose columns are distance(p) away from the diagonal. The
// numbers that the sweep has just written are summed apart and come last, so that the rest needn't wait for them.
template <bool forward, class T, class Distance>
[[gnu::always_inline]] inline void relax(const T* values, i64 begin, i64 end, const Distance& distance, T rhs,
                                         T diagonal, T* x_row)
{
    const T inverse = T(1) / diagonal;
    T fresh = 0;
    for (i64 k = 0; k < end - begin; ++k) {
        const i64 p = forward ? begin + k : end - 1 - k, away = distance(p);
        if (forward ? away < 0 : away > 0)
            fresh += values[p] * x_row[away];
        else if (away != 0)
            rhs -= values[p] * x_row[away];
    }
    *x_row = (rhs - fresh) * inverse;
}

template <class T, class I> void smooth(const Csr<T, I> a, const T* diag, T* x, const T* rhs)
{
    const auto visit = [&](auto forward, i64 row) {
        relax<forward()>(
            a.values, a.begin(row), a.end(row), [&](i64 p) { return a.indices[p] - a.base - row; }, rhs[row], diag[row],
            x + row);
    };
    for (i64 row = 0; row < a.rows; ++row) visit(std::true_type(), row);
    for (i64 row = a.rows - 1; row >= 0; --row) visit(std::false_type(), row);
}

// A copy with fewer bytes to read. Each row has a leading list of entries whose columns count from the diagonal, and
// behind it, in reverse order, a trailing list of those from the last column of the square part on, which count
// from its end.
template <class T> class CompactRows : public StageData {
public:
    // False for a matrix that doesn't fit this form, such as one that stores its diagonal.
    template <class I> bool fill(const Csr<T, I>& a)
    {
        rows_ = a.rows;
        i64 entries = 0;
        for (i64 row = 0; row < rows_; ++row) entries += std::max<i64>(a.end(row) - a.begin(row), 0);
        if (entries / rows_ > longest_list + 1 || a.columns - rows_ > farthest + 1) return false;
        leading_.assign(size_t(rows_), 0);
        trailing_.assign(size_t(rows_), 0);
        offsets_.resize(size_t(entries));
        values_.resize(size_t(entries));
        for (i64 row = 0, start = 0; row < rows_; ++row) {
            const i64 end = start + std::max<i64>(a.end(row) - a.begin(row), 0);
            for (i64 p = a.begin(row); p < a.end(row); ++p) {
                const i64 column = a.indices[p] - a.base;
                const bool leads = column < rows_ - 1;
                const i64 offset = column - (leads ? row : rows_);
                uint8_t& count = (leads ? leading_ : trailing_)[size_t(row)];
                if ((leads && offset == 0) || offset < -farthest - 1 || offset > farthest || count == longest_list)
                    return false;
                const size_t place = size_t(leads ? start + count : end - 1 - count);
                offsets_[place] = int16_t(offset);
                values_[place] = a.values[p];
                ++count;
            }
            start = end;
        }
        return true;
    }

    void smooth(const T* diag, T* x, const T* rhs) const
    {
        const T* const values = values_.data();
        const int16_t* const offsets = offsets_.data();
        const auto length = [&](i64 row) { return leading_[size_t(row)] + trailing_[size_t(row)]; };
        const auto visit = [&](auto forward, i64 row, i64 start) {
            const i64 middle = start + leading_[size_t(row)];
            T rest = rhs[row];
            for (i64 p = middle; p < start + length(row); ++p)
                if (rows_ + offsets[p] != row) rest -= values[p] * x[rows_ + offsets[p]];
            relax<forward()>(
                values, start, middle, [&](i64 p) { return offsets[p]; }, rest, diag[row], x + row);
        };
        i64 start = 0;
        for (i64 row = 0; row < rows_; start += length(row++)) visit(std::true_type(), row, start);
        for (i64 row = rows_ - 1; row >= 0; --row) {
            start -= length(row);
            visit(std::false_type(), row, start);
        }
    }

private:
    static constexpr i64 longest_list = 254, farthest = 32766;

    i64 rows_ = 0;
    Array<uint8_t> leading_, trailing_;  // the lengths of each row's lists
    Array<int16_t> offsets_;
    Array<T> values_;
};

// The steps for blocks, which are stored by rows, as are those of the caller's diagonal and of its inverse. The
// order is `fixed`, or any.
template <class T, int fixed> class BlockSmoother {
    using Sum = core::sparse::BlockSum<T, fixed, false>;

public:
    BlockSmoother(i64 order, const T* diag, const T* inv_diag) : order_(order), diag_(diag), inv_diag_(inv_diag) {}

    template <class I> void residual(const Bsr<T, I>& a, i64 first, i64 last, const T* x, const T* rhs, T* r) const
    {
        std::copy(rhs + first * order(), rhs + last * order(), r + first * order());
        for (i64 row = first; row < last; ++row) {
            Sum sum(order(), T(-1), false, r + row * order());
            sum.add(block(diag_, row), part(x, row));
            for (i64 p = a.begin(row), end = a.end(row); p < end; ++p)
                if (a.indices[p] - a.base != row) sum.add(block(a.values, p), part(x, a.indices[p] - a.base));
            sum.finish();
        }
    }

    // z = inv(L + D) r, which uses r up. each(row, f) calls f(block, column) for the row's blocks of L.
    template <class Each> void solve_lower(i64 rows, const Each& each, T* r, T* z) const
    {
        for (i64 row = 0; row < rows; ++row) {
            std::fill_n(z + row * order(), order(), T(0));
            solve_row(row, each, r + row * order(), z);
        }
    }

    // z = inv(D + U) D z and x += z; `rest` has room for one row of blocks.
    template <class Each> void solve_upper(i64 rows, const Each& each, T* rest, T* z, T* x) const
    {
        for (i64 row = rows - 1; row >= 0; --row) {
            std::fill_n(rest, order(), T(0));
            solve_row(row, each, rest, z);
            for (i64 i = row * order(); i < (row + 1) * order(); ++i) x[i] += z[i];
        }
    }

private:
    i64 order() const { return fixed ? fixed : order_; }
    const T* block(const T* values, i64 p) const { return values + p * order() * order(); }
    const T* part(const T* vector, i64 row) const { return vector + row * order(); }

    // The row's part of z gains inv(D) (rest - its blocks times z).
    template <class Each> [[gnu::always_inline]] void solve_row(i64 row, const Each& each, T* rest, T* z) const
    {
        Sum known(order(), T(-1), false, rest);
        each(row, [&](const T* values, i64 column) { known.add(values, part(z, column)); });
        known.finish();
        Sum solved(order(), T(1), false, z + row * order());
        solved.add(block(inv_diag_, row), part(rest, 0));
        solved.finish();
    }

    i64 order_;
    const T *diag_, *inv_diag_;
};

// The blocks on one side of the diagonal within the square part, in the order in which a solve reads them: the
// upper ones from the last row to the first.
template <class T, class I> struct BlockTriangle {
    Array<I> counts, columns;
    Array<T> values;

    BlockTriangle(const Bsr<T, I>& a, bool lower) : counts(size_t(a.rows / a.block), 0)
    {
        const i64 rows = a.rows / a.block, numbers = a.block * a.block;
        const auto each = [&](const auto& f) {
            for (i64 step = 0; step < rows; ++step) {
                const i64 row = lower ? step : rows - 1 - step;
                each_block_beside(a, row, lower, [&](i64 p, i64 column) {
                    if (column < rows) f(row, p, column);
                });
            }
        };
        i64 blocks = 0;
        each([&](i64 row, i64, i64) {
            ++counts[size_t(row)];
            ++blocks;
        });
        columns.resize(size_t(blocks));
        values.resize(size_t(blocks * numbers));
        i64 place = 0;
        each([&](i64, i64 p, i64 column) {
            columns[size_t(place)] = I(column);
            std::copy_n(a.values + p * numbers, numbers, values.data() + place++ * numbers);
        });
    }
};

template <class T, class I> struct SplitBlocks : StageData {
    BlockTriangle<T, I> lower, upper;
    KeptMemory<T> work;  // r and z

    explicit SplitBlocks(const Bsr<T, I>& a) : lower(a, true), upper(a, false), work(2 * a.rows) {}
};

}  // namespace vok::sparse
