// Solves with the diagonal of a block matrix.
#pragma once

#include <vok/core_lapack.h>

#include <limits>

#include "common/buffer.hpp"
#include "core/sparse/solve.hpp"

namespace vok::core::sparse {

// The diagonal of a block matrix is made of its whole diagonal blocks. The routines that solve have no way to
// report a lack of memory, so the result is NaN then.
template <class T, class I, class Y> void solve_diagonal(const Bsr<T, I>& a, const Form& form, const Y& y, i64 n)
{
    if (form.unit) return;
    const i64 size = a.block;
    const Buffer<T> block(size * size), solved(size);
    const Buffer<i64> pivots(size);
    if (!block || !solved || !pivots) return scale(a.rows, n, T(std::numeric_limits<double>::quiet_NaN()), y);

    const char trans = !form.transpose ? 'N' : form.conjugate ? 'C' : 'T';
    for (i64 top = 0; top < a.rows; top += size) {
        std::fill_n(block.data(), size * size, T(0));
        for (i64 row = 0; row < size; ++row)
            DiagonalOf<Bsr<T, I>>{a}.each(
                top + row, [&](i64 column, T value, int) { block[row + (column - top) * size] += value; });
        i64 info;
        core::getrf(size, size, block.data(), size, pivots.data(), &info);
        for (i64 column = 0; column < n; ++column) {
            for (i64 row = 0; row < size; ++row) solved[row] = y(top + row, column);
            core::getrs(trans, size, 1, block.data(), size, pivots.data(), solved.data(), size, &info);
            for (i64 row = 0; row < size; ++row) y(top + row, column) = solved[row];
        }
    }
}

}  // namespace vok::core::sparse
