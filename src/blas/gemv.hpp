// Matrix-vector products: y is cut into ranges, and the core's kernel computes each from all of x.
#pragma once

#include <vok/core_blas.h>
#include <vok/service.h>

#include "blas/letters.hpp"
#include "blas/vector.hpp"
#include "common/parallel.hpp"
#include "common/split.hpp"

namespace vok::blas {

// Below these sizes starting threads costs more than it saves.
constexpr i64 gemv_shared_from = 200;       // elements of y
constexpr i64 gemv_least_per_piece = 2500;  // elements of A

template <class T>
void gemv(char trans, i64 m, i64 n, T alpha, const T* a, i64 lda, const T* x, i64 incx, T beta, T* y, i64 incy)
{
    const i64 length = as_stored(trans) ? m : n;
    if (length < gemv_shared_from) return core::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);

    // The machine's cores count here, whatever the calling thread's cap.
    i64 pieces = i64(vok_serv_get_ncpus()) * vok_serv_get_ncorespercpu();
    if (m * n < pieces * gemv_least_per_piece) pieces = std::max<i64>(m * n / gemv_least_per_piece, 1);
    run_parallel(pieces, [=](i64 piece) {
        const Slice s = slice_even(length, pieces, piece);
        T* const part = part_of(y, incy, length, s);
        if (as_stored(trans))
            core::gemv(trans, s.size, n, alpha, a + s.first, lda, x, incx, beta, part, incy);
        else
            core::gemv(trans, m, s.size, alpha, a + s.first * lda, lda, x, incx, beta, part, incy);
    });
}

}  // namespace vok::blas
