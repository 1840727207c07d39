// LQ factorization: the QR factorization of a transposed copy, which has its columns where the kernels
// want them.
#pragma once

#include <vok/core_lapack.h>
#include <vok/core_trans.h>

#include "common/buffer.hpp"
#include "layer/lapack/geqrf.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

// From so many columns on the two copies pay. A single row is quickly done.
constexpr i64 gelqf_copied_from = 60;

// Columns a power of two apart would fight for the same places in the cache.
constexpr i64 spread_leading_dimension(i64 rows) { return rows + 64 + (rows % 512 == 0 ? 256 : 0); }

template <class T> void gelqf(i64 m, i64 n, T* a, i64 lda, T* tau, T* work, i64 lwork, i64* info)
{
    T unused;
    if (has_no_entry(lwork)) return core::gelqf(m, n, a, lda, tau, &unused, lwork, info);
    const i64 ldw = spread_leading_dimension(n);
    const bool large = m > 1 && n >= gelqf_copied_from && lda >= m;
    if (large && lwork == -1) return geqrf<T>(n, m, nullptr, ldw, tau, work, lwork, info);
    const Buffer<T> copy(large ? m * ldw : 0);
    if (!large || !copy) return core::gelqf(m, n, a, lda, tau, work, lwork, info);

    constexpr i64 strip = 32;  // rows of A that one piece copies
    const auto in_strips = [&](const auto& transpose) {
        run_parallel(ceil_div(m, strip), [&](i64 piece) {
            const i64 row = piece * strip;
            transpose(a + row, copy.data() + row * ldw, std::min(strip, m - row));
        });
    };
    in_strips(
        [&](T* rows, T* columns, i64 count) { core::omatcopy('C', 'C', count, n, T(1), rows, lda, columns, ldw); });
    geqrf(n, m, copy.data(), ldw, tau, work, lwork, info);
    in_strips(
        [&](T* rows, T* columns, i64 count) { core::omatcopy('C', 'C', n, count, T(1), columns, ldw, rows, lda); });
}

}  // namespace vok::lapack
