// The panel step of the reduction of a symmetric or Hermitian matrix to tridiagonal form. Nearly all of its
// time goes into the product of the matrix with each reflector, which all threads share.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>
#include <vok/service.h>

#include <oneapi/tbb/partitioner.h>

#include <algorithm>
#include <cmath>

#include "blas/letters.hpp"
#include "common/buffer.hpp"
#include "common/parallel.hpp"
#include "lapack/eigen_symmetric.hpp"

namespace vok::lapack {

// From this order on several threads are faster than one.
template <class T> constexpr i64 latrd_shared_from = 300;

// Products of one matrix's trailing blocks with vectors. The pieces are about equal, and each goes to the
// thread that had it for the column before, whose cache still holds much of it.
template <class T> class SharedProduct {
public:
    SharedProduct(bool upper, i64 n, i64 pieces)
        : upper(upper), n(n), pieces(pieces), memory((pieces + 1) * vectors * n, 128)
    {
    }
    explicit operator bool() const { return bool(memory); }

    // y := A x for the block of the given order.
    void multiply(i64 order, const T* a, i64 lda, T* x, T* y)
    {
        const core::Turned<T> turned{x, is_complex<T> ? memory.data() : nullptr};
        turned.turn(order);
        run_parallel(pieces, placement, [&](i64 piece) {
            const Slice columns = columns_of(order, piece), rows = rows_of(order, piece);
            const core::Collected<T> share = share_of(piece);
            share.from(rows.first).clear(rows.size);
            core::multiply_triangle(upper, order, a, lda, columns, turned, share);
            share.from(rows.first).finish(rows.size);
        });
        std::fill_n(y, order, T(0));
        for (i64 piece = 0; piece < pieces; ++piece) {
            const Slice rows = rows_of(order, piece);
            const T* const share = share_of(piece).sum.x;
            for (i64 i = rows.first; i < rows.first + rows.size; ++i) y[i] += share[i];
        }
    }

private:
    static constexpr i64 vectors = is_complex<T> ? 2 : 1;

    // Each piece has about the same number of entries of the triangle.
    Slice columns_of(i64 order, i64 piece) const
    {
        const auto start = [&](i64 p) {
            const double part = double(p) / double(pieces);
            return i64(double(order) * (upper ? std::sqrt(part) : 1 - std::sqrt(1 - part)));
        };
        return {start(piece), start(piece + 1) - start(piece)};
    }
    Slice rows_of(i64 order, i64 piece) const
    {
        const Slice columns = columns_of(order, piece);
        return upper ? Slice{0, columns.first + columns.size} : Slice{columns.first, order - columns.first};
    }
    core::Collected<T> share_of(i64 piece) const
    {
        T* const start = &memory[(piece + 1) * vectors * n];
        return {{start, is_complex<T> ? start + n : nullptr}};
    }

    bool upper;
    i64 n, pieces;
    Buffer<T> memory;
    tbb::affinity_partitioner placement;
};

// y -= A conj(x), with x a row of a matrix.
template <class T> void subtract_row_product(i64 m, i64 n, const T* a, i64 lda, const T* x, i64 ldx, T* y, T* scratch)
{
    for (i64 j = 0; j < n; ++j) scratch[j] = conjugate(x[j * ldx]);
    core::gemv('N', m, n, T(-1), a, lda, scratch, 1, T(1), y, 1);
}

template <class T> void latrd(char uplo, i64 n, i64 nb, T* a, i64 lda, Real<T>* e, T* tau, T* w, i64 ldw)
{
    using R = Real<T>;
    if (n < 1) return;
    const bool upper = blas::is(uplo, 'U');
    const i64 threads = vok_serv_get_max_threads();
    if (threads < 2 || n < latrd_shared_from<T>) return core::latrd(uplo, n, nb, a, lda, e, tau, w, ldw);
    SharedProduct<T> shared(upper, n, threads);
    const Buffer<T> coefficients(std::max<i64>(nb, 1), 128);
    if (!shared || !coefficients) return core::latrd(uplo, n, nb, a, lda, e, tau, w, ldw);

    for (i64 done = 0; done < nb; ++done) {
        // Columns are done from the left, or for an upper triangle from the right.
        const i64 i = upper ? n - 1 - done : done, i_w = upper ? nb - 1 - done : done;
        T *const done_a = upper ? a + (i + 1) * lda : a, *const done_w = upper ? w + (i_w + 1) * ldw : w;
        T *const column = a + i * lda, *const column_w = w + i_w * ldw;

        // What the earlier reflectors do to this column.
        const i64 first = upper ? 0 : i, rows = upper ? i + 1 : n - i;
        if (done > 0 || !upper) column[i] = std::real(column[i]);
        if (done > 0) {
            subtract_row_product(rows, done, done_a + first, lda, done_w + i, ldw, column + first, coefficients.data());
            subtract_row_product(rows, done, done_w + first, ldw, done_a + i, lda, column + first, coefficients.data());
            column[i] = std::real(column[i]);
        }

        // Its own reflector.
        const i64 start = upper ? 0 : i + 1, order = rows - 1;
        if (order < 1) continue;
        T *const v = column + start, *const result = column_w + start;
        T* const top = upper ? v + order - 1 : v;
        const i64 position = upper ? i - 1 : i;
        core::larfg(order, top, upper ? v : v + 1, 1, tau + position);
        e[position] = std::real(*top);
        *top = 1;

        // w = tau (A - V W' - W V') v, less its part along v.
        shared.multiply(order, a + start + start * lda, lda, v, result);
        if (done > 0) {
            // One of the two small products stays in w beside the column's own rows, as callers know it.
            T* const beside = column_w + (upper ? i + 1 : 0);
            T *const of_w = upper ? beside : coefficients.data(), *const of_a = upper ? coefficients.data() : beside;
            core::gemv('C', order, done, T(1), done_w + start, ldw, v, 1, T(0), of_w, 1);
            core::gemv('C', order, done, T(1), done_a + start, lda, v, 1, T(0), of_a, 1);
            core::gemv('N', order, done, T(-1), done_a + start, lda, of_w, 1, T(1), result, 1);
            core::gemv('N', order, done, T(-1), done_w + start, ldw, of_a, 1, T(1), result, 1);
        }
        core::scal(order, tau[position], result, 1);
        T along;
        if constexpr (is_complex<T>)
            along = core::dotc(order, result, 1, v, 1);
        else
            along = core::dot(order, result, 1, v, 1);
        core::axpy(order, R(-0.5) * tau[position] * along, v, 1, result, 1);
    }
}

}  // namespace vok::lapack
