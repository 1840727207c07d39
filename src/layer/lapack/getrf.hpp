// LU factorization with partial pivoting.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include <atomic>
#include <memory>

#include "core/lapack/packed_multipliers.hpp"
#include "layer/lapack/panel_graph.hpp"

namespace vok::lapack {

constexpr i64 getrf_threaded_from = 250;  // below, one thread is as fast

// From this order on the panels are factored in blocks themselves, so that idle threads can help.
constexpr i64 getrf_large = 5000, getrf_inner_nb = 16;

// From this order on, a panel's multipliers are packed once for all products of its step.
constexpr i64 getrf_packed_from = 3000;
// Far blocks lag behind, so nearly all packed panels are held at once. Only the first ones, which serve the most
// products, are packed: as many as fill this.
constexpr i64 getrf_packed_bytes = i64(1) << 30;

// They live until the last of these products is done.
template <class T> struct LuStep {
    core::PackedMultipliers<T> multipliers;
    std::atomic<i64> columns_left;
};

template <class T> struct LuBlocks {
    i64 m, n;
    T* a;
    i64 lda;
    i64* ipiv;
    i64* info;
    i64 threads;
    i64 inner_nb;  // the width of the blocks within a panel, 0 for none
    BlockColumns columns;
    LuStep<T>* steps = nullptr;  // one for each panel, or none: nothing is packed then

    T* at(i64 row, i64 column) const { return a + row + column * lda; }

    void apply(i64 panel, Range target, bool urgent) const
    {
        const i64 k = columns.start(panel), depth = columns.width(panel), below = k + depth;
        const i64 c = target.first, width = target.last - c;
        core::laswp(width, at(0, c), lda, k + 1, below, ipiv, 1);
        core::trsm('L', 'L', 'N', 'U', depth, width, T(1), at(k, k), lda, at(k, c), lda);
        const auto multiply = [&](i64 first, i64 rows) {
            T* const product = at(below + first, c);
            if (steps && steps[panel].multipliers.subtract_product(first, rows, width, at(k, c), lda, product, lda))
                return;
            core::gemm('N', 'N', rows, width, depth, T(-1), at(below + first, k), lda, at(k, c), lda, T(1), product,
                       lda);
        };
        if (urgent)
            in_row_slices(m - below, multiply, core::PackedMultipliers<T>::row_unit);
        else
            multiply(0, m - below);
        if (!steps) return;
        // Only one thread sees it become 0, and frees them.
        const i64 left = steps[panel].columns_left -= width;
        if (left == 0) steps[panel].multipliers = {};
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
        if (const i64 next = k + width; steps && next < n) {
            if (m * next <= getrf_packed_bytes / i64(sizeof(T)))
                steps[panel].multipliers = {m - next, width, at(next, k), lda};
            steps[panel].columns_left = n - next;
        }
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
    if (std::min(m, n) == 0) return;
    // What the kernel refuses must reach it whole.
    const Crew crew(lda < m ? 1 : worthwhile_threads(getrf_threaded_from, m, n), factor_nanoseconds<T>(1.0 / 3, m, n));
    const i64 order = std::min(m, n), inner_nb = order >= getrf_large ? getrf_inner_nb : 0;
    if (crew.threads() < 2) return core::getrf(m, n, a, lda, ipiv, info);
    const BlockColumns columns{order, n, panel_width(crew, columns_of_panel(order))};
    const std::unique_ptr<LuStep<T>[]> steps(order >= getrf_packed_from ? new (std::nothrow) LuStep<T>[columns.panels()]
                                                                        : nullptr);
    if (!LuBlocks<T>{m, n, a, lda, ipiv, info, crew.threads(), inner_nb, columns, steps.get()}.factor())
        core::getrf(m, n, a, lda, ipiv, info);
}

// The row interchanges alone, for right-hand sides: each thread takes some of the columns.
template <class T> void laswp(i64 n, T* a, i64 lda, i64 k1, i64 k2, const i64* ipiv, i64 incx)
{
    constexpr double nanoseconds_per_exchange = 0.6, least_nanoseconds = 10e3;
    const double nanoseconds = double(n) * double(k2 - k1 + 1) * nanoseconds_per_exchange;
    const i64 worth = i64(std::min(nanoseconds / least_nanoseconds, double(n)));
    if (worth < 2) return core::laswp(n, a, lda, k1, k2, ipiv, incx);
    const Crew crew(std::min<i64>(worth, vok_serv_get_max_threads()), nanoseconds, Crew::InARow{});
    const i64 pieces = crew.threads() == 1 ? 1 : 2 * crew.threads();  // so that fast cores can take more
    run_parallel(pieces, crew.threads(), [&](i64 piece) {
        const Slice columns = slice_even(n, pieces, piece);
        core::laswp(columns.size, a + columns.first * lda, lda, k1, k2, ipiv, incx);
    });
}

}  // namespace vok::lapack
