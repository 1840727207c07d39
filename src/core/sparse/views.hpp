// Sparse storage as the kernels see it. A view lists the entries of a row, counted from 0 whatever the
// arrays count from, and copies nothing.
//
// Each view has:
//   rows, columns            the matrix
//   lines, row_of(line)      the portions that it is read in: its rows, or its single entries
//   each(line, f)            calls f(column, value, lane) for the line's entries. Neighbouring entries
//                            differ in lane where long sums gain from not waiting for each other.
//   same_block(row, column)  whether a diagonal matrix has the entry
// and Part<View> lists what a line has strictly below or above the diagonal.
#pragma once

#include <vok/types.h>

#include <algorithm>
#include <complex>

#include "core/sparse/dense.hpp"

namespace vok::core::sparse {

// Of a matrix of blocks, `diagonal` and `block_triangular` take whole blocks, where `triangular` and the symmetric
// kinds cut through those on the diagonal. `whole` is a general matrix whose diagonal may be taken as ones.
enum class Kind { general, symmetric, hermitian, antisymmetric, triangular, diagonal, block_triangular, whole };

constexpr bool is_mirrored(Kind kind)
{
    return kind == Kind::symmetric || kind == Kind::hermitian || kind == Kind::antisymmetric;
}

// What a call makes of the stored entries.
struct Form {
    Kind kind = Kind::general;
    bool lower = false;  // the triangle that defines the matrix, unless it's general
    bool unit = false;   // the diagonal is all ones, whatever is stored
    bool transpose = false, conjugate = false;
};

// The same matrix, described for arrays that hold its transpose: CSC arrays are the transpose's CSR arrays.
constexpr Form through_transpose(Form form)
{
    form.lower = !form.lower;
    form.transpose = !form.transpose;
    return form;
}

// Whether a solve takes the rows from first to last.
constexpr bool runs_forward(const Form& form) { return form.lower != form.transpose; }

constexpr int lanes = 4;

// Compressed rows. Row i lies from starts[i] to ends[i].
template <class T, class I> struct Csr {
    using Value = T;
    static constexpr bool whole_rows = true;

    i64 rows, columns;
    const T* values;
    const I *indices, *starts, *ends;
    i64 base;
    i64 origin = rows > 0 ? starts[0] : 0;  // what starts and ends call the first place of the arrays

    i64 lines() const { return rows; }
    i64 row_of(i64 line) const { return line; }
    bool same_block(i64 row, i64 column) const { return row == column; }
    i64 begin(i64 row) const { return starts[row] - origin; }
    i64 end(i64 row) const { return ends[row] - origin; }

    template <class F> void each(i64 row, const F& f) const { run(begin(row), end(row), f); }

    // A row times a vector; the product that is asked for most.
    [[gnu::always_inline]] T times_vector(i64 row, const T* x) const
    {
        constexpr i64 ahead = 512;     // as in run()
        constexpr i64 short_row = 12;  // where a single loop ends sooner than one in four sums and one for the rest
        i64 p = begin(row);
        const i64 end = this->end(row);
        x -= base;
        T a = 0, b = 0, c = 0, d = 0;  // not an array: that would become gather instructions, which are slower
        const auto add_four = [&](i64 q) __attribute__((always_inline))
        {
            a += times(values[q], x[indices[q]]);
            b += times(values[q + 1], x[indices[q + 1]]);
            c += times(values[q + 2], x[indices[q + 2]]);
            d += times(values[q + 3], x[indices[q + 3]]);
        };
        __builtin_prefetch(values + p + ahead);
        __builtin_prefetch(indices + p + ahead);
        if (end - p > short_row) {
            for (; p + 8 <= end; p += 8) {
                __builtin_prefetch(values + p + 8 + ahead);
                __builtin_prefetch(indices + p + 8 + ahead);
                add_four(p);
                add_four(p + 4);
            }
            if (p + 4 <= end) {
                add_four(p);
                p += 4;
            }
        }
        for (; p < end; ++p) a += times(values[p], x[indices[p]]);
        return (a + b) + (c + d);
    }

    template <class F> void run(i64 p, i64 end, const F& f) const
    {
        // The processor's own prefetching stops at every page, and short rows don't hide that.
        constexpr i64 ahead = 512;
        for (; p + lanes <= end; p += lanes) {
            __builtin_prefetch(values + p + ahead);
            __builtin_prefetch(indices + p + ahead);
            f(indices[p] - base, values[p], 0);
            f(indices[p + 1] - base, values[p + 1], 1);
            f(indices[p + 2] - base, values[p + 2], 2);
            f(indices[p + 3] - base, values[p + 3], 3);
        }
        for (; p < end; ++p) f(indices[p] - base, values[p], 0);
    }
};

template <class View> constexpr bool is_csr = false;
template <class T, class I> constexpr bool is_csr<Csr<T, I>> = true;

// What is known in advance about the diagonal of a matrix with sorted rows; null where it isn't.
template <class T, class I> struct KnownDiagonal {
    const I *lower_end = nullptr, *upper_start = nullptr;  // positions in each line, counted from 0
    const T* inverses = nullptr;                           // of the diagonal's numbers
    const T* factors = nullptr;                            // of its blocks, as getrf leaves them
    const i64* pivots = nullptr;
};

// Compressed rows of square blocks. Rows and columns are those of single values; begin() and end() count blocks.
template <class T, class I> struct Bsr {
    using Value = T;
    static constexpr bool whole_rows = true;

    i64 rows, columns, block;
    const T* values;
    const I *indices, *starts, *ends;
    i64 base;
    bool by_columns;  // how each block is stored
    i64 origin = rows > 0 ? starts[0] : 0;
    KnownDiagonal<T, I> known = {};

    i64 lines() const { return rows; }
    i64 row_of(i64 line) const { return line; }
    bool same_block(i64 row, i64 column) const { return row / block == column / block; }
    i64 begin(i64 block_row) const { return starts[block_row] - origin; }
    i64 end(i64 block_row) const { return ends[block_row] - origin; }

    // The number in a row and column of the block at position p.
    T at(i64 p, i64 row, i64 column) const
    {
        return values[p * block * block + (by_columns ? row + column * block : row * block + column)];
    }

    template <class F> void each(i64 row, const F& f) const
    {
        const i64 block_row = row / block, inner = row % block;
        const i64 step = by_columns ? block : 1;
        for (i64 p = begin(block_row), last = end(block_row); p < last; ++p) {
            const T* entry = values + p * block * block + inner * (by_columns ? 1 : block);
            const i64 first = (indices[p] - base) * block;
            for (i64 c = 0; c < block; ++c) f(first + c, entry[c * step], 0);
        }
    }
};

template <class View> constexpr bool is_bsr = false;
template <class T, class I> constexpr bool is_bsr<Bsr<T, I>> = true;

// Single entries in any order; some may be repeated, and then add up.
template <class T, class I> struct Coo {
    using Value = T;
    using Index = I;
    static constexpr bool whole_rows = false;

    i64 rows, columns;
    const T* values;
    const I *row_indices, *column_indices;
    i64 count, base;

    i64 lines() const { return count; }
    i64 row_of(i64 line) const { return row_indices[line] - base; }
    bool same_block(i64 row, i64 column) const { return row == column; }

    template <class F> void each(i64 line, const F& f) const { f(column_indices[line] - base, values[line], 0); }
};

// Whole diagonals: entry (i, i + distances[d]) is values[i + d * ld].
template <class T, class I> struct Dia {
    using Value = T;
    static constexpr bool whole_rows = true;

    i64 rows, columns;
    const T* values;
    i64 ld;
    const I* distances;
    i64 count;

    i64 lines() const { return rows; }
    i64 row_of(i64 line) const { return line; }
    bool same_block(i64 row, i64 column) const { return row == column; }

    template <class F> void each(i64 row, const F& f) const
    {
        for (i64 d = 0; d < count; ++d) {
            const i64 column = row + distances[d];
            if (column >= 0 && column < columns) f(column, values[row + d * ld], 0);
        }
    }
};

// The rows of a lower triangle, each from its first entry to the diagonal without gaps. An upper triangle
// is stored by columns, which are the rows of its transpose.
template <class T, class I> struct Skyline {
    using Value = T;
    static constexpr bool whole_rows = true;

    i64 rows, columns;
    const T* values;
    const I* starts;

    i64 lines() const { return rows; }
    i64 row_of(i64 line) const { return line; }
    bool same_block(i64 row, i64 column) const { return row == column; }
    i64 begin(i64 row) const { return i64(starts[row]) - starts[0]; }

    template <class F> void each(i64 row, const F& f) const { run(row, begin(row + 1), f); }

    template <class F> void run(i64 row, i64 end, const F& f) const
    {
        const i64 to_column = row + 1 - begin(row + 1);
        i64 p = begin(row);
        for (; p + lanes <= end; p += lanes)
            for (int lane = 0; lane < lanes; ++lane) f(p + lane + to_column, values[p + lane], lane);
        for (; p < end; ++p) f(p + to_column, values[p], 0);
    }
};

// A matrix without what lies off its diagonal.
template <class View> struct DiagonalOf : View {
    template <class F> void each(i64 line, const F& f) const
    {
        const i64 row = this->row_of(line);
        View::each(line, [&](i64 column, typename View::Value value, int lane) {
            if (this->same_block(row, column)) f(column, value, lane);
        });
    }
};

template <class T, class I> struct DiagonalOf<Skyline<T, I>> : Skyline<T, I> {
    template <class F> void each(i64 row, const F& f) const
    {
        const i64 end = this->begin(row + 1);
        if (end > this->begin(row)) f(row, this->values[end - 1], 0);
    }
};

// What a line has strictly below the diagonal (lower) or above it, and the diagonal's entry.
template <class View> class Part {
    using T = typename View::Value;

public:
    Part(const View& a, i64 line, bool lower) : a_(a), line_(line), lower_(lower) {}

    // Calls f for what lies beside the diagonal, and returns the diagonal's entry.
    template <class F> T each(const F& f) const
    {
        const i64 row = a_.row_of(line_);
        T diagonal = 0;
        a_.each(line_, [&](i64 column, T value, int lane) {
            if (lower_ ? column < row : column > row)
                f(column, value, lane);
            else if (column == row)
                diagonal += value;
        });
        return diagonal;
    }

    // For those who need it first.
    T diagonal() const
    {
        return each([](i64, T, int) {});
    }

    // Whether there may be entries in other lanes than the first.
    static constexpr bool is_long() { return true; }

private:
    const View& a_;
    i64 line_;
    bool lower_;
};

// A short row is read in one loop: the processor doesn't foresee where it ends, and each further loop costs more than
// the entries do. Where the row is long, or the diagonal is needed first, the part is looked for before. In a sorted
// row it is one run, which is read without a test for each entry.
template <class T, class I> class Part<Csr<T, I>> {
public:
    Part(const Csr<T, I>& a, i64 row, bool lower)
        : a_(a), begin_(a.begin(row)), end_(a.end(row)), diagonal_index_(I(row + a.base)), lower_(lower)
    {
        if (is_long()) find_run();
    }

    template <class F> T each(const F& f) const
    {
        if (is_run_ && is_long()) {
            a_.run(begin_, end_, f);
            return beyond_run_;
        }
        T diagonal = beyond_run_;
        for (i64 p = begin_; p < end_; ++p)
            if (is_run_ || has(p)) [[likely]]
                f(a_.indices[p] - a_.base, a_.values[p], 0);
            else
                add_diagonal(p, diagonal);
        return diagonal;
    }

    T diagonal()
    {
        if (!is_run_) find_run();
        T sum = beyond_run_;
        for (i64 p = begin_; p < end_ && !is_run_; ++p) add_diagonal(p, sum);
        return sum;
    }

    bool is_long() const { return end_ - begin_ >= 16; }

private:
    bool has(i64 p) const { return lower_ ? a_.indices[p] < diagonal_index_ : a_.indices[p] > diagonal_index_; }
    void add_diagonal(i64 p, T& sum) const
    {
        if (a_.indices[p] == diagonal_index_) sum += a_.values[p];
    }

    void find_run()
    {
        i64 begin = begin_, end = end_;
        T diagonal = 0;
        if (lower_)
            while (begin < end && !has(end - 1)) add_diagonal(--end, diagonal);
        else
            while (begin < end && !has(begin)) add_diagonal(begin++, diagonal);
        I others = 0;  // without an early way out, the loop becomes vector code
        for (i64 p = begin; p < end; ++p) others |= I(!has(p));
        if (others) return;
        is_run_ = true;
        beyond_run_ = diagonal;
        begin_ = begin;
        end_ = end;
    }

    const Csr<T, I>& a_;
    i64 begin_, end_;
    I diagonal_index_;
    bool lower_, is_run_ = false;
    T beyond_run_ = 0;  // the diagonal, once the part is a run
};

template <class T, class I> class Part<Skyline<T, I>> {
public:
    Part(const Skyline<T, I>& a, i64 row, bool) : a_(a), row_(row) {}
    template <class F> T each(const F& f) const
    {
        a_.run(row_, a_.begin(row_ + 1) - 1, f);
        return diagonal();
    }
    T diagonal() const { return a_.values[a_.begin(row_ + 1) - 1]; }
    static constexpr bool is_long() { return true; }

private:
    const Skyline<T, I>& a_;
    i64 row_;
};

}  // namespace vok::core::sparse
