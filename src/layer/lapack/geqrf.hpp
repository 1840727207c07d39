// QR factorization, and the forms of it that factor one panel.
#pragma once

#include <vok/service.h>

#include <algorithm>
#include <type_traits>

#include "layer/lapack/orthogonal.hpp"
#include "layer/lapack/panel_graph.hpp"
#include "layer/lapack/qr_panel.hpp"
#include "layer/lapack/work_size.hpp"

namespace vok::lapack {

// Smaller ones are as fast on one thread.
template <class T> constexpr i64 geqrf_threaded_from = std::is_same_v<T, float> ? 350 : 250;
// Rows from which the threads share a panel. They leave shorter ones to one of them and go on with the other columns. A
// panel on its own has none, and is shared much earlier (qr_panel_shares).
constexpr i64 geqrf_panel_tall_from = 8000;

// One panel with m >= n: R, V and tau as from geqrf, and the triangular factor T of Q.
template <class T>
void factor_panel_qr(i64 m, i64 n, T* a, i64 lda, T* tau, T* t, i64 ldt, i64 threads, Real<T> smallest_square = 0)
{
    const i64 shares = qr_panel_shares(m, threads);
    if (QrPanel<T>(m, n, a, lda, t, ldt, shares, smallest_square).factor(tau)) return;
    i64 info;
    core::geqrt3(m, n, a, lda, t, ldt, &info);
    for (i64 j = 0; j < n; ++j) tau[j] = t[j + j * ldt];
}

template <class T> struct QrBlocks {
    i64 m, n;
    T* a;
    i64 lda;
    T* tau;
    T* t;  // the triangular factors of the panels, side by side
    i64 threads;
    BlockColumns columns;

    T* at(i64 row, i64 column) const { return a + row + column * lda; }

    // The work of a range of columns has its place where those columns would be in a matrix of nb rows.
    void apply(i64 panel, Range target, T* work) const
    {
        const i64 k = columns.start(panel), width = target.last - target.first;
        core::larfb('L', 'C', 'F', 'C', m - k, width, columns.width(panel), at(k, k), lda, t + k * columns.nb,
                    columns.nb, at(k, target.first), lda, work + target.first * columns.nb, width);
    }

    // False when there was no memory; the matrix is untouched then.
    bool factor() const
    {
        const Buffer<T> work(n * columns.nb);
        return work && PanelGraph(
                           columns, threads,
                           [&](Range panels, Range blocks) {
                               for (i64 panel = panels.first; panel < panels.last; ++panel)
                                   apply(panel, columns.columns(blocks), work.data());
                           },
                           [&](i64 panel) {
                               const i64 k = columns.start(panel);
                               factor_panel_qr(m - k, columns.width(panel), at(k, k), lda, tau + k, t + k * columns.nb,
                                               columns.nb, m - k < geqrf_panel_tall_from ? 1 : threads);
                               return true;
                           })
                           .run();
    }
};

// With few rows, nearly all work is in the columns behind the reflectors. These columns take all reflectors at once.
constexpr i64 most_flat_rows = 64, least_flat_work = 2000;

template <class T> bool is_flat(i64 m, i64 n)
{
    return m >= 2 && m <= most_flat_rows && n >= 4 * m && m * m * n >= least_flat_work;
}

template <class T> void factor_flat(i64 m, i64 n, T* a, i64 lda, T* tau, T* work, i64 lwork, i64* info)
{
    core::geqrf(m, m, a, lda, tau, work, lwork, info);
    ormqr('L', transposition<T>, m, n - m, m, a, lda, tau, a + m * lda, lda, work, lwork, info);
    core::geqrf(m, n, a, lda, tau, work, i64(-1), info);  // leaves the workspace's length
}

template <class T> void geqrf(i64 m, i64 n, T* a, i64 lda, T* tau, T* work, i64 lwork, i64* info)
{
    const i64 order = std::min(m, n);
    *info = 0;
    if (order == 0) {
        if (!has_no_entry(lwork)) work[0] = T(1);
        return;
    }
    if (has_no_entry(lwork)) return core::geqrf(m, n, a, lda, tau, work, lwork, info);
    if (is_flat<T>(m, n) && lda >= m && lwork >= n) return factor_flat(m, n, a, lda, tau, work, lwork, info);
    const i64 wanted = order < 0 || (lda < m && lwork != -1) ? 1 : worthwhile_threads(geqrf_threaded_from<T>, m, n);
    if (wanted < 2) return core::geqrf(m, n, a, lda, tau, work, lwork, info);

    // The load of the machine decides between the two roads, so the workspace has to suit both, and one that is too
    // short for both is made up for on both.
    const i64 nb = std::min(columns_of_panel(order), order), factors = nb * order;
    T for_one_thread = 0;
    core::geqrf(m, n, a, m, tau, &for_one_thread, -1, info);
    const auto on_threads = [&] {
        const Crew crew(wanted, factor_nanoseconds<T>(2.0 / 3, m, n));
        if (crew.threads() < 2) return false;
        const i64 width = std::min(panel_width(crew, nb), order);
        const LapackWork<T> t(work, lwork, width * order);
        return t && QrBlocks<T>{m, n, a, lda, tau, t.data(), crew.threads(), {order, n, width}}.factor();
    };
    const i64 room = i64(std::real(for_one_thread));
    if (lwork != -1 && !on_threads()) {
        const LapackWork<T> space(work, lwork, room);
        core::geqrf(m, n, a, lda, tau, space ? space.data() : work, space ? std::max(lwork, room) : lwork, info);
    }
    work[0] = work_size<T>(std::max(factors, room));
}

// One panel with its triangular factor. Entries of `t` below its diagonal are scratch.
template <class T>
void geqrf_pf(i64 m, i64 n, T* a, i64 lda, T* tau, T* t, i64 ldt, T*, const Real<T>* smallest_square, i64* info)
{
    *info = 0;
    const i64 order = std::min(m, n);
    if (order < 1) return;
    if (m >= n) {
        const bool short_panel = m <= 5000 && n <= 200;
        return factor_panel_qr(m, n, a, lda, tau, t, ldt, short_panel ? 1 : vok_serv_get_max_threads(),
                               *smallest_square);
    }
    core::geqr2(m, n, a, lda, tau, t + (order - 1) * ldt, info);
    core::larft('F', 'C', m, order, a, lda, tau, t, ldt);
}

// One panel without that factor.
template <class T> void geqrf_pfnr(i64 m, i64 n, T* a, i64 lda, T* tau, T* work)
{
    i64 info;
    if (std::min(m, n) > 0) core::geqr2(m, n, a, lda, tau, work, &info);
}

// What the panel forms of QL and LQ have in common. A workspace that is too short is made up for.
template <class T, class Factor>
void factor_other_panel(i64 m, i64 n, i64 lda, i64 wanted, T* work, i64 lwork, i64* info, const Factor& factor)
{
    *info = m < 0 ? -1 : n < 0 ? -2 : lda < std::max<i64>(1, m) ? -4 : 0;
    if (*info == 0 && lwork == -1) work[0] = work_size<T>(wanted);
    if (*info != 0 || lwork == -1 || m == 0 || n == 0) return;
    if (const LapackWork<T> space(work, lwork, wanted); space)
        factor(space.data());
    else
        *info = -9;
}

template <class T> void geqlf_pf(i64 m, i64 n, T* a, i64 lda, T* tau, T* t, i64 ldt, T* work, i64 lwork, i64* info)
{
    factor_other_panel(m, n, lda, n, work, lwork, info, [&](T* space) {
        const i64 order = std::min(m, n);
        core::geql2(m, n, a, lda, tau, space, info);
        core::larft('B', 'C', m, order, a + (n - order) * lda, lda, tau, t, ldt);
    });
}

template <class T> void gelqf_pf(i64 m, i64 n, T* a, i64 lda, T* tau, T* t, i64 ldt, T* work, i64 lwork, i64* info)
{
    factor_other_panel(m, n, lda, is_complex<T> ? m + n : m, work, lwork, info, [&](T* space) {
        core::gelq2(m, n, a, lda, tau, space, info);
        core::larft('F', 'R', n, std::min(m, n), a, lda, tau, t, ldt);
    });
}

}  // namespace vok::lapack
