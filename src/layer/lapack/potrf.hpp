// Cholesky factorization.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include "common/letters.hpp"
#include "layer/lapack/panel_graph.hpp"

namespace vok::lapack {

constexpr i64 potrf_threaded_from = 250;  // below, one thread is as fast

// By block rows of L, the next panel waits for less; by block columns, the products are larger. That counts as long as
// others keep the threads busy. In the upper triangle, where a block row's columns adjoin in memory, rows always win.
inline bool potrf_by_rows(bool upper, i64 order, const Crew& crew)
{
    return upper || (order < 1200 && crew.complete());
}

// The rank-k update of a triangle, C := C - A A^H or C := C - A^H A.
template <class T> void subtract_square(char uplo, char trans, i64 n, i64 k, const T* a, i64 lda, T* c, i64 ldc)
{
    if constexpr (std::is_floating_point_v<T>)
        core::syrk(uplo, trans, n, k, T(-1), a, lda, T(1), c, ldc);
    else
        core::herk(uplo, trans, n, k, typename T::value_type(-1), a, lda, typename T::value_type(1), c, ldc);
}

// The graph's blocks are block columns of L, or block rows of it; and what lies in their place in U.
template <class T> struct CholeskyBlocks {
    bool upper, by_rows;
    i64 n;
    T* a;
    i64 lda;
    i64* info;
    i64 threads;
    BlockColumns columns;

    // An element of the lower triangle, or the one in its place in the upper triangle.
    T* at(i64 row, i64 column) const { return upper ? a + column + row * lda : a + row + column * lda; }

    // L(rows, target) -= L(rows, depth) L(target, depth)^H
    void subtract(Range rows, Range target, Range depth) const
    {
        const i64 m = rows.last - rows.first, width = target.last - target.first, k = depth.last - depth.first;
        T *const left = at(rows.first, depth.first), *const right = at(target.first, depth.first);
        T* const product = at(rows.first, target.first);
        if (upper)
            core::gemm('C', 'N', width, m, k, T(-1), right, lda, left, lda, T(1), product, lda);
        else
            core::gemm('N', 'C', m, width, k, T(-1), left, lda, right, lda, T(1), product, lda);
    }

    // The same for a block on the diagonal.
    void subtract_on_diagonal(Range target, Range depth) const
    {
        subtract_square(upper ? 'U' : 'L', upper ? 'C' : 'N', target.last - target.first, depth.last - depth.first,
                        at(target.first, depth.first), lda, at(target.first, target.first), lda);
    }

    // L(rows, target) := L(rows, target) L(target, target)^-H
    void solve(Range rows, Range target) const
    {
        const i64 m = rows.last - rows.first, c = target.first, width = target.last - c;
        if (upper)
            core::trsm('L', 'U', 'C', 'N', width, m, T(1), at(c, c), lda, at(rows.first, c), lda);
        else
            core::trsm('R', 'L', 'C', 'N', m, width, T(1), at(c, c), lda, at(rows.first, c), lda);
    }

    // Calls body(rows) for the rows below a block column.
    template <class Body> void below(Range block, bool urgent, const Body& body) const
    {
        if (!urgent) return body(Range{block.last, n});
        in_row_slices(n - block.last, [&](i64 first, i64 rows) {
            body(Range{block.last + first, block.last + first + rows});
        });
    }

    // All panels at once: the kernels like a long inner dimension.
    void update_columns(Range panels, Range target, bool urgent) const
    {
        subtract_on_diagonal(target, panels);
        below(target, urgent, [&](Range rows) { subtract(rows, target, panels); });
    }

    // Finishes what the block rows have in the panels' columns.
    void update_rows(Range panels, Range blocks) const
    {
        subtract(columns.columns(blocks), panels, {0, panels.first});
        solve(columns.columns(blocks), panels);
        for (i64 block = blocks.first; block < blocks.last; ++block)
            subtract_on_diagonal(columns.columns({block, block + 1}), panels);
    }

    bool factor_panel(i64 panel) const
    {
        const Range own = columns.columns({panel, panel + 1});
        i64 bad_minor;
        core::potrf(upper ? 'U' : 'L', own.last - own.first, at(own.first, own.first), lda, &bad_minor);
        if (bad_minor > 0) *info = own.first + bad_minor;
        if (bad_minor == 0 && !by_rows) below(own, true, [&](Range rows) { solve(rows, own); });
        return bad_minor == 0;
    }

    // False when there was no memory for the schedule; the matrix is untouched then.
    bool factor() const
    {
        return PanelGraph(
                   columns, threads,
                   [this](Range panels, Range blocks) {
                       if (by_rows) return update_rows(columns.columns(panels), blocks);
                       update_columns(columns.columns(panels), columns.columns(blocks), blocks.first == panels.last);
                   },
                   [this](i64 panel) { return factor_panel(panel); })
            .run();
    }
};

template <class T> void potrf(char uplo, i64 n, T* a, i64 lda, i64* info)
{
    *info = 0;
    const bool upper = blas::is(uplo, 'U');
    // What the kernel refuses must reach it whole.
    const bool fits = lda >= n && (upper || blas::is(uplo, 'L'));
    const Crew crew(fits ? worthwhile_threads(potrf_threaded_from, n, n) : 1, factor_nanoseconds<T>(1.0 / 6, n, n));
    const bool by_rows = potrf_by_rows(upper, n, crew);
    const i64 nb = panel_width(crew, columns_of_panel(n));
    if (crew.threads() < 2 || !CholeskyBlocks<T>{upper, by_rows, n, a, lda, info, crew.threads(), {n, n, nb}}.factor())
        core::potrf(uplo, n, a, lda, info);
}

}  // namespace vok::lapack
