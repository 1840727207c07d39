// Copies of rectangular blocks between an ordinary array and a matrix's packed triangle.
#pragma once

#include <algorithm>

#include "common/letters.hpp"
#include "common/scalar.hpp"

namespace vok::lapack {

using blas::is;

// A block of rows x cols entries from (i, j) on, counted from 1. It may reach across the diagonal; then
// only its part inside the stored triangle is copied.
struct TriangularBlock {
    char uplo, trans;
    i64 n, i, j, rows, cols, lda;

    bool upper() const { return is(uplo, 'U'); }
    bool transposed() const { return !is(trans, 'N'); }

    // 0, or minus the position of the first wrong argument.
    i64 check() const
    {
        if (!upper() && !is(uplo, 'L')) return -1;
        if (transposed() && !is(trans, 'T') && !is(trans, 'C')) return -2;
        if (n < 0) return -3;
        if (i < 1 || i > n) return -5;
        if (upper() ? j < i || j > n : j < 1 || j > i) return -6;
        if (rows < 0 || rows > n - i + 1) return -7;
        if (cols < 0 || cols > n - j + 1) return -8;
        if (lda < std::max<i64>(transposed() ? cols : rows, 1)) return -10;
        return 0;
    }

    // Calls copy(packed position, array position, step in the array, count) for each piece of a column.
    template <class Copy> void each_piece(const Copy& copy) const
    {
        // A transposed copy goes tile by tile, so that the lines of its array stay in the cache.
        const i64 tile = transposed() ? 24 : std::max<i64>(rows, 1);
        for (i64 across = 0; across < cols; across += 24)
            for (i64 down = 0; down < rows; down += tile)
                for (i64 c = across; c < std::min(across + 24, cols); ++c) {
                    // Row and column of the whole matrix, from 0.
                    const i64 column = j - 1 + c;
                    const i64 first = std::max(i - 1 + down, upper() ? 0 : column);
                    const i64 last = std::min(i - 1 + std::min(down + tile, rows), upper() ? column + 1 : n);
                    if (first >= last) continue;
                    const i64 start = upper() ? column * (column + 1) / 2 : column * (2 * n - column - 1) / 2;
                    const i64 r = first - (i - 1);
                    copy(start + first, transposed() ? c + r * lda : r + c * lda, transposed() ? lda : 1, last - first);
                }
    }
};

template <class T>
void tppack(char uplo, char trans, i64 n, T* ap, i64 i, i64 j, i64 rows, i64 cols, const T* a, i64 lda, i64* info)
{
    const TriangularBlock block{uplo, trans, n, i, j, rows, cols, lda};
    if ((*info = block.check()) != 0) return;
    const bool conjugated = is(trans, 'C');
    block.each_piece([&](i64 packed, i64 full, i64 step, i64 count) {
        for (i64 k = 0; k < count; ++k) {
            const T value = a[full + k * step];
            ap[packed + k] = conjugated ? conjugate(value) : value;
        }
    });
}

template <class T>
void tpunpack(char uplo, char trans, i64 n, const T* ap, i64 i, i64 j, i64 rows, i64 cols, T* a, i64 lda, i64* info)
{
    const TriangularBlock block{uplo, trans, n, i, j, rows, cols, lda};
    if ((*info = block.check()) != 0) return;
    const bool conjugated = is(trans, 'C');
    block.each_piece([&](i64 packed, i64 full, i64 step, i64 count) {
        for (i64 k = 0; k < count; ++k) {
            const T value = ap[packed + k];
            a[full + k * step] = conjugated ? conjugate(value) : value;
        }
    });
}

}  // namespace vok::lapack
