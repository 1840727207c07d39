// Cholesky factorization of a packed triangle: that of a full copy, which has its columns where the kernels want them.
#pragma once

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/split.hpp"
#include "layer/lapack/potrf.hpp"
#include "layer/lapack/triangular_pack.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

constexpr i64 pptrf_copied_from = 100;  // from this order on the two copies pay

template <class T> void pptrf(char uplo, i64 n, T* ap, i64* info)
{
    const bool upper = blas::is(uplo, 'U'), copied = n >= pptrf_copied_from && (upper || blas::is(uplo, 'L'));
    const Buffer<T> full(copied ? n * n : 0);
    if (!copied || !full) return core::pptrf(uplo, n, ap, info);

    constexpr i64 strip = 64;  // columns that one piece copies
    const auto in_strips = [&](const auto& copy) {
        run_parallel(ceil_div(n, strip), [&](i64 piece) {
            const i64 column = piece * strip, row = upper ? 0 : column;
            i64 ignored;
            copy(uplo, 'N', n, ap, row + 1, column + 1, n - row, std::min(strip, n - column),
                 full.data() + row + column * n, n, &ignored);
        });
    };
    in_strips([](auto... arguments) { tpunpack<T>(arguments...); });
    potrf(uplo, n, full.data(), n, info);
    in_strips([](auto... arguments) { tppack<T>(arguments...); });
}

}  // namespace vok::lapack
