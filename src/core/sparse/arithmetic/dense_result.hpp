// Kernels of the products of a sparse matrix with itself that have a dense result.
#pragma once

#include <algorithm>
#include <atomic>

#include "common/scalar.hpp"
#include "common/split.hpp"
#include "core/sparse/arithmetic/operands.hpp"

namespace vok::core::sparse {

// Multiplies the rows from `first` up to `last` by beta, whole or from the diagonal on, in the order of the storage.
// With beta = 0 they aren't read.
template <class T> void scale_rows(i64 first, i64 last, i64 columns, bool upper, T beta, const Strided<T>& c)
{
    if (beta == T(1)) return;
    const auto scale_run = [beta](T* run, i64 length) {
        if (beta == T(0))
            std::fill_n(run, length, T(0));
        else
            for (i64 i = 0; i < length; ++i) run[i] = times(beta, run[i]);
    };
    if (c.column_step == 1)
        for (i64 i = first; i < last; ++i) scale_run(&c(i, upper ? i : 0), columns - (upper ? i : 0));
    else
        for (i64 j = upper ? first : 0; j < columns; ++j)
            scale_run(&c(first, j), (upper ? std::min(last, j + 1) : last) - first);
}

// The parts of a complex number are added one after the other.
template <class T> void add_atomically(T& sum, T term)
{
    Real<T>* const parts = reinterpret_cast<Real<T>*>(&sum);
    std::atomic_ref(parts[0]).fetch_add(std::real(term), std::memory_order_relaxed);
    if constexpr (is_complex<T>) std::atomic_ref(parts[1]).fetch_add(term.imag(), std::memory_order_relaxed);
}

// What other threads add to at the same time: nothing of C, other rows of it, or any of its numbers.
enum class Sharing { none, rows, numbers };

// Adds to the upper triangle of alpha A^H A what some rows of A give: the products of their pairs of entries. If C is
// shared by rows, only `own` ones get theirs.
template <Sharing sharing, class T, class I>
void add_pairs(T alpha, const Operand<T, I>& a, Slice rows, Strided<T> c, Slice own = {})
{
    const T* const values = a.blocks.values;
    for (i64 row = rows.first; row < rows.first + rows.size; ++row)
        for (i64 begin = a.begin(row), end = a.end(row), p = begin; p < end; ++p) {
            const i64 i = a.column(p);
            if (sharing == Sharing::rows && uint64_t(i - own.first) >= uint64_t(own.size)) continue;
            const T factor = times(alpha, conjugate(values[p], true));
            for (i64 q = begin; q < end; ++q) {
                const i64 j = a.column(q);
                if (j < i) continue;
                if constexpr (sharing == Sharing::numbers)
                    add_atomically(c(i, j), times(factor, values[q]));
                else
                    c(i, j) += times(factor, values[q]);
            }
        }
}

// C := alpha M B M^H + beta C for a sparse M and dense B and C, both by rows. For matrices by columns the same loops
// make the transpose, conj(M) B^T M^T.
template <class T, class I> struct DenseTriple {
    // Rows of C that are made together, so that M is read once for all of them.
    static constexpr i64 together = 8;

    i64 rows, inner;
    Operand<T, I> m;
    bool transposed;
    T alpha, beta;
    ByRows<const T> b;
    ByRows<T> c;

    i64 work_length() const { return (together + 1) * inner; }

    // Makes the rows of C from `first` on, `together` of them or up to the last.
    void make_rows(i64 first, T* work) const
    {
        const i64 count = std::min(together, rows - first);
        T* const line = work + together * inner;
        for (i64 i = 0; i < together; ++i) {
            std::fill_n(line, inner, T(0));
            if (i < count) add_row_times_b(first + i, line);
            for (i64 k = 0; k < inner; ++k) work[k * together + i] = line[k];
        }
        for (i64 j = 0; j < rows; ++j) {
            T sum[together] = {};
            for (i64 p = m.begin(j), end = m.end(j); p < end; ++p) {
                const T factor = conjugate(m.blocks.values[p], !transposed);
                const T* const left = work + m.column(p) * together;
                for (i64 i = 0; i < together; ++i) sum[i] += times(left[i], factor);
            }
            for (i64 i = 0; i < count; ++i) c(first + i, j) = updated(times(alpha, sum[i]), beta, c(first + i, j));
        }
    }

    void add_row_times_b(i64 row, T* __restrict line) const
    {
        for (i64 p = m.begin(row), end = m.end(row); p < end; ++p) {
            const T factor = conjugate(m.blocks.values[p], transposed);
            const T* const right = &b(m.column(p), 0);
            for (i64 k = 0; k < inner; ++k) line[k] += times(factor, right[k]);
        }
    }
};

}  // namespace vok::core::sparse
