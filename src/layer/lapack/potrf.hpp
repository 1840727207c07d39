// Cholesky factorization.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include "common/letters.hpp"
#include "core/lapack/cholesky.hpp"
#include "layer/lapack/panel_graph.hpp"

namespace vok::lapack {

constexpr i64 potrf_threaded_from = 250;  // below, one thread is as fast
constexpr i64 potrf_nb(i64 order) { return order < 700 ? 48 : 64; }

// The rank-k update of a triangle, C := C - A A^H or C := C - A^H A.
template <class T> void subtract_square(char uplo, char trans, i64 n, i64 k, const T* a, i64 lda, T* c, i64 ldc)
{
    if constexpr (std::is_floating_point_v<T>)
        core::syrk(uplo, trans, n, k, T(-1), a, lda, T(1), c, ldc);
    else
        core::herk(uplo, trans, n, k, typename T::value_type(-1), a, lda, typename T::value_type(1), c, ldc);
}

// Block columns of L, or block rows of U.
template <class T> struct CholeskyBlocks {
    bool upper;
    i64 n;
    T* a;
    i64 lda;
    i64* info;
    i64 threads;
    BlockColumns columns;

    // An element of the lower triangle, or the one in its place in the upper triangle.
    T* at(i64 row, i64 column) const { return upper ? a + column + row * lda : a + row + column * lda; }

    // All panels at once: the kernels like a long inner dimension.
    void apply(Range panels, Range target, bool urgent) const
    {
        const i64 k = panels.first, depth = panels.last - k, c = target.first, below = target.last, width = below - c;
        subtract_square(upper ? 'U' : 'L', upper ? 'C' : 'N', width, depth, at(c, k), lda, at(c, c), lda);
        const auto multiply = [&](i64 first, i64 rows) {
            T *const left = at(below + first, k), *const right = at(c, k), *const product = at(below + first, c);
            if (upper)
                core::gemm('C', 'N', width, rows, depth, T(-1), right, lda, left, lda, T(1), product, lda);
            else
                core::gemm('N', 'C', rows, width, depth, T(-1), left, lda, right, lda, T(1), product, lda);
        };
        if (urgent)
            in_row_slices(n - below, multiply);
        else
            multiply(0, n - below);
    }

    bool factor_panel(i64 panel) const
    {
        const i64 c = columns.start(panel), width = columns.width(panel), below = c + width;
        const i64 bad_minor = core::cholesky(upper ? 'U' : 'L', width, at(c, c), lda);
        if (bad_minor > 0) *info = c + bad_minor;
        if (bad_minor != 0) return false;
        in_row_slices(n - below, [&](i64 first, i64 rows) {
            if (upper)
                core::trsm('L', 'U', 'C', 'N', width, rows, T(1), at(c, c), lda, at(below + first, c), lda);
            else
                core::trsm('R', 'L', 'C', 'N', rows, width, T(1), at(c, c), lda, at(below + first, c), lda);
        });
        return true;
    }

    // False when there was no memory for the schedule; the matrix is untouched then.
    bool factor() const
    {
        return PanelGraph(
                   columns, threads,
                   [this](Range panels, Range blocks) {
                       apply(columns.columns(panels), columns.columns(blocks), blocks.first == panels.last);
                   },
                   [this](i64 panel) { return factor_panel(panel); })
            .run();
    }
};

template <class T> void potrf(char uplo, i64 n, T* a, i64 lda, i64* info)
{
    *info = 0;
    const Crew crew(worthwhile_threads(potrf_threaded_from, n, n));
    if (crew.threads() < 2 ||
        !CholeskyBlocks<T>{blas::is(uplo, 'U'), n, a, lda, info, crew.threads(), {n, n, potrf_nb(n)}}.factor())
        *info = core::cholesky(uplo, n, a, lda);
}

}  // namespace vok::lapack
