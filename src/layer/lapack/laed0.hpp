// Eigenvalues and eigenvectors of a symmetric tridiagonal matrix, by divide and conquer. The matrix is torn into leaves
// of a few rows. Then neighbours are joined in pairs, level by level: what couples them changes their eigenvalues by a
// matrix of rank one. On the lower levels the pairs go side by side, and on the upper ones the threads share each step.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>
#include <vok/service.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>

#include "common/scalar.hpp"
#include "common/split.hpp"
#include "layer/blas/threaded.hpp"
#include "layer/lapack/rank_one_change.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

constexpr i64 largest_leaf = 25;
constexpr double nanoseconds_per_difference = 20;  // of a root and a pole, in the search for the root

// Calls body(j), or body(j, runner), for all columns. There are four of them at least for each runner.
template <class Body> void for_columns(i64 columns, double nanoseconds_each, const Body& body)
{
    const i64 pieces = pieces_lasting(double(columns) * nanoseconds_each, columns / 4, most_runners());
    run_parallel(pieces, [&](i64 piece, [[maybe_unused]] i64 runner) {
        const Slice own = slice_even(columns, pieces, piece);
        for (i64 j = own.first; j < own.first + own.size; ++j)
            if constexpr (std::is_invocable_v<const Body&, i64>)
                body(j);
            else
                body(j, runner);
    });
}

// The eigenvectors replace a unit matrix q. `work` has n (n + 4) values, and `integers` 5 n: the first n name the
// columns, from 1, in the order of their eigenvalues.
template <class R> class DivideAndConquer {
public:
    DivideAndConquer(i64 n, R* d, R* e, R* q, i64 ldq, R* work, i64* integers)
        : n_(n), d_(d), e_(e), q_(q), ldq_(ldq), work_(work), order_(integers), integers_(integers + n)
    {
    }

    // Returns 0, or the first of the rows and columns whose eigenvalues weren't found, times n + 1, plus the last one.
    i64 run()
    {
        i64 blocks = 1;
        while (n_ > blocks * largest_leaf) blocks *= 2;
        for (i64 b = 1; b < blocks; ++b) {
            const i64 row = start(blocks, b);
            d_[row - 1] -= std::abs(e_[row - 1]);
            d_[row] -= std::abs(e_[row - 1]);
        }
        run_parallel(blocks, [&](i64 b) { solve_leaf(start(blocks, b), start(blocks, b + 1)); });
        for (; blocks > 1 && failed_ == 0; blocks /= 2)
            run_parallel(blocks / 2, [&](i64 pair) {
                join(start(blocks, 2 * pair), start(blocks, 2 * pair + 1), start(blocks, 2 * pair + 2));
            });
        return failed_;
    }

private:
    // The row after a number of blocks. Each pair's first block isn't the longer one.
    i64 start(i64 blocks, i64 block) const
    {
        i64 first = 0, size = n_;
        if (block == blocks) return n_;
        for (i64 half = blocks / 2; half > 0; half /= 2) {
            const i64 rows = size / 2;
            first += block & half ? rows : 0;
            size = block & half ? size - rows : rows;
        }
        return first;
    }

    // Of several failures, the one with the first rows counts.
    void fail(i64 first, i64 end)
    {
        const i64 status = (first + 1) * (n_ + 1) + end;
        i64 known = failed_;
        while ((known == 0 || status < known) && !failed_.compare_exchange_weak(known, status)) {
        }
    }

    void solve_leaf(i64 first, i64 end)
    {
        i64 info;
        core::steqr('I', end - first, d_ + first, e_ + first, q_ + first * (ldq_ + 1), ldq_, work_ + first * (n_ + 4),
                    &info);
        if (info != 0) fail(first, end);
        std::iota(order_ + first, order_ + end, 1);
    }

    void join(i64 first, i64 middle, i64 end)
    {
        const i64 n = end - first, half = middle - first;
        R *const d = d_ + first, *const q = q_ + first * (ldq_ + 1);
        R *const z = work_ + first * (n_ + 4), *const poles = z + n, *const weights = poles + n;
        R* const parts = weights + n;  // of the eigenvectors so far, without the rows that are 0
        i64 *const order = order_ + first, *const integers = integers_ + 4 * first;
        i64 *const grouped = integers + n, *const counts = integers + 3 * n;

        core::copy(half, q + half - 1, ldq_, z, 1);
        core::copy(n - half, q + half + half * ldq_, ldq_, z + half, 1);
        R rho = e_[middle - 1];
        i64 kept, info;
        core::laed2(&kept, n, half, d, q, ldq_, order, &rho, z, poles, weights, parts, integers, grouped,
                    integers + 2 * n, counts, &info);
        if (kept > 0) {
            const i64 above = counts[0] + counts[1], below = counts[1] + counts[2];
            R *const parts_below = parts + half * above, *const factors = parts_below + (n - half) * below;
            if (!find_vectors(kept, rho, d, q, poles, weights, grouped, factors)) return fail(first, end);
            multiply(n - half, kept, below, parts_below, q + counts[0], factors, q + half);
            multiply(half, kept, above, parts, q, factors, q);
        }
        // The new eigenvalues ascend, and those that the coupling left alone descend behind them.
        std::iota(order, order + n, 1);
        std::stable_sort(order, order + n, [&](i64 i, i64 j) { return d[i - 1] < d[j - 1]; });
    }

    // The eigenvalues of diag(poles) + rho w w' for the weights w, and in q their eigenvectors, whose entries are
    // grouped as the parts are. False if an eigenvalue wasn't found.
    bool find_vectors(i64 k, R rho, R* d, R* q, const R* poles, R* weights, const i64* grouped, R* scratch) const
    {
        const RankOneChange<R> change(k, rho, poles, weights);
        const auto column = [=, this](i64 j) { return q + j * ldq_; };
        std::atomic<bool> found = true;
        for_columns(k, nanoseconds_per_difference * double(k), [&](i64 j) {
            if (!change.find_root(j, column(j), d + j)) found = false;
        });
        constexpr i64 strip = 64;
        run_parallel(ceil_div(k, strip), [&](i64 piece) {
            const i64 first = piece * strip;
            change.renew_weights(first, std::min(strip, k - first), column, scratch + first);
        });
        for_columns(k, double(k), [&](i64 j, i64 runner) {
            R* const vector = scratch + runner * k;
            change.form_vector(column(j), vector);
            for (i64 i = 0; i < k; ++i) column(j)[i] = vector[grouped[i] - 1];
        });
        return found;
    }

    // Rows of the new eigenvectors: the same rows of the parts, times some rows of the factors.
    void multiply(i64 rows, i64 columns, i64 depth, const R* parts, const R* rows_of_factors, R* copy, R* result) const
    {
        for_columns(columns, double(depth),
                    [&](i64 j) { std::copy_n(rows_of_factors + j * ldq_, depth, copy + j * depth); });
        threaded::gemm('N', 'N', rows, columns, depth, R(1), parts, std::max<i64>(rows, 1), copy,
                       std::max<i64>(depth, 1), R(0), result, ldq_);
    }

    const i64 n_;
    R *const d_, *const e_, *const q_;
    const i64 ldq_;
    R* const work_;
    i64 *const order_, *const integers_;
    std::atomic<i64> failed_ = 0;
};

// Calls solve(), which replaces d by the eigenvalues, for a matrix with entries near 1: small ones beside 1 would count
// as zeros, and squares of large ones overflow.
template <class R, class Solve> void solve_scaled(i64 n, R* d, R* e, const Solve& solve)
{
    const auto larger = [](R x, R y) { return std::max(x, std::abs(y)); };
    const R unit = binary_unit(std::accumulate(e, e + n - 1, std::accumulate(d, d + n, R(0), larger), larger));
    std::transform(d, d + n, d, [=](R x) { return x / unit; });
    std::transform(e, e + n - 1, e, [=](R x) { return x / unit; });
    solve();
    std::transform(d, d + n, d, [=](R x) { return x * unit; });
}

// All eigenvalues in ascending order, and their eigenvectors in the columns that the first n integers name.
template <class R> i64 divide_and_conquer(i64 n, R* d, R* e, R* q, i64 ldq, R* work, i64* integers)
{
    i64 status;
    solve_scaled(n, d, e, [&] { status = DivideAndConquer<R>(n, d, e, q, ldq, work, integers).run(); });
    std::transform(integers, integers + n, work, [=](i64 i) { return d[i - 1]; });
    std::copy_n(work, n, d);
    return status;
}

template <class T> bool is_unit(i64 rows, i64 n, const T* q, i64 ldq)
{
    std::atomic<bool> unit = rows == n;
    for_columns(n, double(rows), [&](i64 j) {
        const T* const column = q + j * ldq;
        for (i64 i = 0; i < rows && unit.load(std::memory_order_relaxed); ++i)
            if (column[i] != T(i == j)) unit = false;
    });
    return unit;
}

// Q := Q V, with the eigenvectors V of the tridiagonal matrix. `work` has 2 n (n + 2) values.
template <class T>
i64 multiply_by_eigenvectors(i64 rows, i64 n, Real<T>* d, Real<T>* e, T* q, i64 ldq, T* product, i64 ldp, Real<T>* work,
                             i64* order)
{
    using R = Real<T>;
    for_columns(n, double(n), [&](i64 j) {
        std::fill_n(work + j * n, n, R(0));
        work[j + j * n] = R(1);
    });
    const i64 status = divide_and_conquer(n, d, e, work, n, work + n * n, order);
    if (status != 0) return status;
    const auto to_rows = [&](i64 first, i64 count, const auto* vectors, i64 ld) {
        for_columns(n, double(count),
                    [=](i64 j) { std::copy_n(vectors + (order[j] - 1) * ld, count, q + first + j * ldq); });
    };
    if (is_unit(rows, n, q, ldq)) {
        to_rows(0, n, work, n);
        return 0;
    }
    // There may be more rows than the product has room for.
    for (i64 first = 0; first < rows; first += ldp) {
        // A complex matrix times a real one is a real product with twice the rows.
        constexpr i64 parts = sizeof(T) / sizeof(R);
        const i64 count = std::min(ldp, rows - first);
        threaded::gemm('N', 'N', parts * count, n, n, R(1), reinterpret_cast<const R*>(q + first), parts * ldq, work, n,
                       R(0), reinterpret_cast<R*>(product), parts * ldp);
        to_rows(first, count, product, ldp);
    }
    return 0;
}

template <class R>
void laed0(i64 icompq, i64 qsiz, i64 n, R* d, R* e, R* q, i64 ldq, R* qstore, i64 ldqs, R* work, i64* iwork, i64* info)
{
    const auto in_core = [&] { core::laed0(icompq, qsiz, n, d, e, q, ldq, qstore, ldqs, work, iwork, info); };
    const bool with_q = icompq == 1, known = icompq == 0 || icompq == 2;
    const bool fits = n > 0 && ldq >= n && ldqs >= n && (with_q ? qsiz >= n : known);
    // What the core's routine refuses must reach it whole. It also finds eigenvalues alone, but for n = 1 it would
    // write beyond iwork, and d is the eigenvalue already.
    if (!fits) return in_core();
    *info = 0;
    if (icompq == 0) return n > 1 ? solve_scaled(n, d, e, in_core) : void();
    if (with_q) {
        *info = multiply_by_eigenvectors(qsiz, n, d, e, q, ldq, qstore, ldqs, work, iwork);
        return;
    }
    *info = divide_and_conquer(n, d, e, q, ldq, work, iwork);
    if (*info != 0 || std::is_sorted(iwork, iwork + n)) return;
    for_columns(n, double(n), [&](i64 j) { std::copy_n(q + (iwork[j] - 1) * ldq, n, work + j * n); });
    for_columns(n, double(n), [&](i64 j) { std::copy_n(work + j * n, n, q + j * ldq); });
}

template <class R>
void laed0(i64 qsiz, i64 n, R* d, R* e, std::complex<R>* q, i64 ldq, std::complex<R>* qstore, i64 ldqs, R* rwork,
           i64* iwork, i64* info)
{
    if (n < 1 || qsiz < n || ldq < n || ldqs < n)
        return core::laed0(qsiz, n, d, e, q, ldq, qstore, ldqs, rwork, iwork, info);
    *info = multiply_by_eigenvectors(qsiz, n, d, e, q, ldq, qstore, ldqs, rwork, iwork);
}

}  // namespace vok::lapack
