// LU factorization with partial pivoting.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include "layer/lapack/panel_graph.hpp"

namespace vok::lapack {

constexpr i64 getrf_threaded_from = 250;  // below, one thread is as fast
constexpr i64 getrf_nb(i64 order) { return order < 700 ? 48 : order < 2000 ? 64 : 96; }

// From this order on the panels are factored in blocks themselves, so that idle threads can help.
constexpr i64 getrf_large = 5000, getrf_inner_nb = 16;

template <class T> struct LuBlocks {
    i64 m, n;
    T* a;
    i64 lda;
    i64* ipiv;
    i64* info;
    i64 threads;
    i64 inner_nb;  // the width of the blocks within a panel, 0 for none
    BlockColumns columns;

    T* at(i64 row, i64 column) const { return a + row + column * lda; }

    void apply(i64 panel, Range target, bool urgent) const
    {
        const i64 k = columns.start(panel), depth = columns.width(panel), below = k + depth;
        const i64 c = target.first, width = target.last - c;
        core::laswp(width, at(0, c), lda, k + 1, below, ipiv, 1);
        core::trsm('L', 'L', 'N', 'U', depth, width, T(1), at(k, k), lda, at(k, c), lda);
        const auto multiply = [&](i64 first, i64 rows) {
            core::gemm('N', 'N', rows, width, depth, T(-1), at(below + first, k), lda, at(k, c), lda, T(1),
                       at(below + first, c), lda);
        };
        if (urgent)
            in_row_slices(m - below, multiply);
        else
            multiply(0, m - below);
    }

    void factor_panel(i64 panel) const
    {
        const i64 k = columns.start(panel), width = columns.width(panel);
        i64 zero_pivot = 0;
        const bool in_blocks = inner_nb > 0 && inner_nb < width;
        if (!in_blocks ||
            !LuBlocks{m - k, width, at(k, k), lda, ipiv + k, &zero_pivot, threads, 0, {width, width, inner_nb}}
                 .factor())
            core::getrf(m - k, width, at(k, k), lda, ipiv + k, &zero_pivot);
        if (*info == 0 && zero_pivot > 0) *info = k + zero_pivot;
        for (i64 i = k; i < k + width; ++i) ipiv[i] += k;
    }

    // The interchanges of all later panels, in the columns of this one.
    void interchange_left(i64 panel) const
    {
        const i64 c = columns.start(panel), next = columns.start(panel + 1);
        if (next < columns.factored) core::laswp(next - c, at(0, c), lda, next + 1, columns.factored, ipiv, 1);
    }

    // False when there was no memory for the schedule; the matrix is untouched then.
    bool factor() const
    {
        PanelGraph graph(
            columns, threads,
            [this](Range panels, Range blocks) {
                for (i64 panel = panels.first; panel < panels.last; ++panel)
                    apply(panel, columns.columns(blocks), blocks.first == panels.last);
            },
            [this](i64 panel) {
                factor_panel(panel);
                return true;
            });
        if (!graph.run()) return false;
        run_parallel(columns.panels(), [this](i64 panel) { interchange_left(panel); });
        return true;
    }
};

template <class T> void getrf(i64 m, i64 n, T* a, i64 lda, i64* ipiv, i64* info)
{
    *info = 0;
    if (m < 1 || n < 1) return;
    const Crew crew(worthwhile_threads(getrf_threaded_from, m, n));
    const i64 order = std::min(m, n), inner_nb = order >= getrf_large ? getrf_inner_nb : 0;
    if (crew.threads() < 2 ||
        !LuBlocks<T>{m, n, a, lda, ipiv, info, crew.threads(), inner_nb, {order, n, getrf_nb(order)}}.factor())
        core::getrf(m, n, a, lda, ipiv, info);
}

}  // namespace vok::lapack
