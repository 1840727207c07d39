// Blocks of reflectors that are much longer than anything they act on, as QR factorizations of tall matrices leave
// them. The threads share the rows.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include <algorithm>

#include "common/buffer.hpp"
#include "common/split.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

// Measured against panels of columns for each thread.
constexpr bool shares_rows(i64 rows, i64 reflectors, i64 columns, i64 threads)
{
    return threads > 1 && rows >= 500 * threads && rows >= 10 * (reflectors + columns);
}

// k reflectors on m rows, in the columns of V below a triangle. Their product is I - V T V^H.
template <class T> class TallReflectors {
public:
    // For products with matrices of up to `columns` columns. Tests as false when there is no memory.
    TallReflectors(i64 m, i64 k, i64 columns, i64 shares)
        : m_(m), k_(k), shares_(shares), room_(k * (k + columns)), space_((shares + 1) * room_ + 2 * k * k)
    {
    }
    explicit operator bool() const { return bool(space_); }

    // Applies a block of the reflectors to n columns of C. Both v and c point to the block's first row.
    void apply(Slice block, char trans, const T* v, i64 ldv, const T* tau, i64 n, T* c, i64 ldc) const
    {
        const i64 k = block.size;
        form(block, v, ldv, tau, n, c, ldc);
        T* const w = total() + k * k;
        core::trmm('L', 'U', trans, 'N', k, n, T(1), factor(), k, w, k);
        core::gemm('N', 'N', k, n, k, T(-1), triangle(), k, w, k, T(1), c, ldc);
        in_shares(block, [&](i64 first, i64 rows, i64) {
            core::gemm('N', 'N', rows, n, k, T(-1), v + first, ldv, w, k, T(1), c + first, ldc);
        });
    }

    // Replaces the reflectors that were applied last by the columns of their product.
    void replace(Slice block, T* v, i64 ldv) const
    {
        const i64 k = block.size;
        T* const w = factor();  // T V^H for the triangle of V
        core::trmm('R', 'L', 'C', 'U', k, k, T(1), triangle(), k, w, k);
        core::laset('A', k, k, T(0), T(1), v, ldv);
        core::gemm('N', 'N', k, k, k, T(-1), triangle(), k, w, k, T(1), v, ldv);
        in_shares(block, [&](i64 first, i64 rows, i64) {
            core::trmm('R', 'U', 'N', 'N', rows, k, T(-1), w, k, v + first, ldv);
        });
    }

private:
    // So many rows stay in the cache between the products that need them.
    static constexpr i64 rows_at_once = 512;

    T* sums(i64 share) const { return space_.data() + share * room_; }
    T* total() const { return sums(shares_); }
    T* triangle() const { return sums(shares_ + 1); }
    T* factor() const { return triangle() + k_ * k_; }

    // Calls body(first row, rows, share) for the rows below the triangle.
    template <class Body> void in_shares(Slice block, const Body& body) const
    {
        run_parallel(shares_, [&](i64 share) {
            const Slice own = slice_even(m_ - block.first - block.size, shares_, share);
            const i64 end = block.size + own.first + own.size;
            for (i64 first = block.size + own.first; first < end; first += rows_at_once)
                body(first, std::min(rows_at_once, end - first), share);
        });
    }

    // V^H V and V^H C, and T out of the first. Sums are added in the order of the shares, so that the timing can't
    // change the result.
    void form(Slice block, const T* v, i64 ldv, const T* tau, i64 n, const T* c, i64 ldc) const
    {
        const i64 k = block.size;
        core::laset('U', k, k, T(0), T(1), triangle(), k);
        if (k > 1) core::lacpy('L', k - 1, k - 1, v + 1, ldv, triangle() + 1, k);
        std::fill_n(space_.data(), shares_ * room_, T(0));
        in_shares(block, [&](i64 first, i64 rows, i64 share) {
            core::gemm('C', 'N', k, k, rows, T(1), v + first, ldv, v + first, ldv, T(1), sums(share), k);
            if (n > 0)
                core::gemm('C', 'N', k, n, rows, T(1), v + first, ldv, c + first, ldc, T(1), sums(share) + k * k, k);
        });
        core::gemm('C', 'N', k, k, k, T(1), triangle(), k, triangle(), k, T(0), total(), k);
        if (n > 0) core::gemm('C', 'N', k, n, k, T(1), triangle(), k, c, ldc, T(0), total() + k * k, k);
        for (i64 share = 0; share < shares_; ++share)
            for (i64 i = 0; i < k * (k + n); ++i) total()[i] += sums(share)[i];

        // A reflector's column of T is -tau T V^H v for the reflectors before it.
        for (i64 j = 0; j < k; ++j) {
            T* const column = factor() + j * k;
            for (i64 i = 0; i < j; ++i) column[i] = -tau[j] * total()[i + j * k];
            core::trmv('U', 'N', 'N', j, factor(), k, column, 1);
            column[j] = tau[j];
            std::fill(column + j + 1, column + k, T(0));
        }
    }

    const i64 m_, k_, shares_, room_;
    const Buffer<T> space_;  // the sums of each share and their total, the triangle and T
};

}  // namespace vok::lapack
