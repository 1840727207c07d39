// The panel step of the reduction of a symmetric or Hermitian matrix to tridiagonal form. Nearly all of its
// time goes into the product of the matrix with each reflector, which all threads share.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>
#include <vok/service.h>

#include <algorithm>
#include <cmath>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/split.hpp"
#include "core/lapack/eigen_symmetric.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

// From this order on several threads are faster than one.
template <class T> constexpr i64 latrd_shared_from = 600;
template <> inline constexpr i64 latrd_shared_from<std::complex<float>> = 450;
template <> inline constexpr i64 latrd_shared_from<std::complex<double>> = 250;

// The triangle is read once for each column.
constexpr double latrd_bytes_per_nanosecond = 40;

// The columns that are done: their reflectors' vectors V, and W. Of the matrix A, they have taken
// V W' + W V'.
template <class T> struct DoneColumns {
    i64 count;
    const T* v;
    i64 ldv;
    const T* w;
    i64 ldw;

    DoneColumns from(i64 row) const { return {count, v + row, ldv, w + row, ldw}; }
};

// The work that a column takes. Each piece goes to the thread that had it for the column before, whose
// cache still holds much of it.
template <class T> class PanelWork {
public:
    PanelWork(bool upper, i64 n, i64 nb, i64 pieces)
        : pieces_(pieces), upper_(upper), n_(n), nb_(nb), memory_(n + pieces * vectors * n + (1 + pieces) * 2 * nb, 128)
    {
        if (!memory_) return;
        turned_ = memory_.data();
        shares_ = turned_ + n;
        coefficients_ = shares_ + pieces * vectors * n;
    }
    explicit operator bool() const { return bool(memory_); }

    // column -= V conj(W(i, :)) + W conj(V(i, :)), where `row` starts in row i.
    void update(i64 rows, const DoneColumns<T>& done, const DoneColumns<T>& row, T* column) const
    {
        for (i64 j = 0; j < done.count; ++j) {
            coefficients_[j] = conjugate(row.w[j * done.ldw]);
            coefficients_[nb_ + j] = conjugate(row.v[j * done.ldv]);
        }
        subtract(rows, done, column);
    }

    // result := (A - V W' - W V') x for what is left of the matrix. Leaves W' x and V' x in the coefficients.
    void multiply(i64 order, const T* a, i64 lda, const DoneColumns<T>& done, T* x, T* result)
    {
        const core::Turned<T> both = core::turn(order, x, is_complex<T> ? turned_ : nullptr);
        run_parallel(pieces_, [&](i64 piece) {
            const Slice touched = rows_of(order, piece), own = slice_even(order, pieces_, piece);
            const core::Collected<T> share = share_of(piece);
            share.from(touched.first).clear(touched.size);
            core::multiply_triangle(upper_, order, a, lda, columns_of(order, piece), both, share);
            share.from(touched.first).finish(touched.size);

            const DoneColumns<T> part = done.from(own.first);
            T* const sums = coefficients_ + (1 + piece) * 2 * nb_;
            std::fill_n(sums, 2 * nb_, T(0));  // a piece without rows leaves them alone
            core::gemv('C', own.size, done.count, T(1), part.w, done.ldw, x + own.first, 1, T(0), sums, 1);
            core::gemv('C', own.size, done.count, T(1), part.v, done.ldv, x + own.first, 1, T(0), sums + nb_, 1);
        });
        std::fill_n(coefficients_, 2 * nb_, T(0));
        std::fill_n(result, order, T(0));
        for (i64 piece = 0; piece < pieces_; ++piece) {
            for (i64 j = 0; j < 2 * nb_; ++j) coefficients_[j] += coefficients_[(1 + piece) * 2 * nb_ + j];
            const Slice touched = rows_of(order, piece);
            const T* const share = share_of(piece).x;
            for (i64 i = touched.first; i < touched.first + touched.size; ++i) result[i] += share[i];
        }
        subtract(order, done, result);
    }

    // W' x and V' x.
    const T* of_w() const { return coefficients_; }
    const T* of_v() const { return coefficients_ + nb_; }

private:
    static constexpr i64 vectors = is_complex<T> ? 2 : 1;

    // y -= V of_w + W of_v. Sharing this out as well costs more than it saves.
    void subtract(i64 rows, const DoneColumns<T>& done, T* y) const
    {
        core::gemv('N', rows, done.count, T(-1), done.v, done.ldv, of_w(), 1, T(1), y, 1);
        core::gemv('N', rows, done.count, T(-1), done.w, done.ldw, of_v(), 1, T(1), y, 1);
    }

    // The pieces have about the same number of entries of the triangle, and reach its last or first row. The first k of
    // n columns hold the share (k / n)^2 of an upper triangle, and 1 - (1 - k / n)^2 of a lower one.
    Slice columns_of(i64 order, i64 piece) const
    {
        const auto start = [&](i64 p) {
            const double part = double(p) / double(pieces_);
            return i64(double(order) * (upper_ ? std::sqrt(part) : 1 - std::sqrt(1 - part)));
        };
        return {start(piece), start(piece + 1) - start(piece)};
    }
    Slice rows_of(i64 order, i64 piece) const
    {
        const Slice columns = columns_of(order, piece);
        return upper_ ? Slice{0, columns.first + columns.size} : Slice{columns.first, order - columns.first};
    }

    core::Collected<T> share_of(i64 piece) const
    {
        T* const start = shares_ + piece * vectors * n_;
        return {start, is_complex<T> ? start + n_ : nullptr};
    }

    const i64 pieces_;
    const bool upper_;
    const i64 n_, nb_;
    Buffer<T> memory_;
    T *turned_ = nullptr, *shares_ = nullptr, *coefficients_ = nullptr;
};

// The sum of conj(x[i]) y[i].
template <class T> T dot(i64 size, const T* x, const T* y)
{
    if constexpr (is_complex<T>)
        return core::dotc(size, x, 1, y, 1);
    else
        return core::dot(size, x, 1, y, 1);
}

template <class T>
void reduce_panel(bool upper, i64 n, i64 nb, T* a, i64 lda, Real<T>* e, T* tau, T* w, i64 ldw, PanelWork<T>& work)
{
    for (i64 count = 0; count < nb; ++count) {
        // Columns are done from the left, or for an upper triangle from the right.
        const i64 i = upper ? n - 1 - count : count, i_w = upper ? nb - 1 - count : count;
        const DoneColumns<T> done{count, upper ? a + (i + 1) * lda : a, lda, upper ? w + (i_w + 1) * ldw : w, ldw};
        T *const column = a + i * lda, *const column_w = w + i_w * ldw;

        const i64 first = upper ? 0 : i, rows = upper ? i + 1 : n - i;
        if (count > 0 || !upper) column[i] = std::real(column[i]);
        if (count > 0) {
            work.update(rows, done.from(first), done.from(i), column + first);
            column[i] = std::real(column[i]);
        }

        // The column's own reflector, whose first entry lies beside the diagonal.
        const i64 start = upper ? 0 : i + 1, order = rows - 1, position = upper ? i - 1 : i;
        if (order < 1) continue;
        T *const v = column + start, *const top = upper ? v + order - 1 : v, *const result = column_w + start;
        core::larfg(order, top, upper ? v : v + 1, 1, tau + position);
        e[position] = std::real(*top);
        *top = 1;

        // w = tau A v, less half its part along v: w := w - tau / 2 (w' v) v.
        work.multiply(order, a + start + start * lda, lda, done.from(start), v, result);
        core::scal(order, tau[position], result, 1);
        core::axpy(order, Real<T>(-0.5) * tau[position] * dot(order, result, v), v, 1, result, 1);
        // Callers find one of the small products in the rows of w that the column has no use for.
        std::copy_n(upper ? work.of_w() : work.of_v(), count, column_w + (upper ? i + 1 : 0));
    }
}

template <class T> void latrd(char uplo, i64 n, i64 nb, T* a, i64 lda, Real<T>* e, T* tau, T* w, i64 ldw)
{
    if (n < 1) return;
    const bool upper = blas::is(uplo, 'U');
    const double nanoseconds = double(nb) * double(n) * double(n) / 2 * sizeof(T) / latrd_bytes_per_nanosecond;
    const Crew crew(n < latrd_shared_from<T> ? 1 : vok_serv_get_max_threads(), nanoseconds);
    if (crew.threads() > 1 && nb > 0) {
        PanelWork<T> work(upper, n, nb, crew.threads());
        if (work) return reduce_panel(upper, n, nb, a, lda, e, tau, w, ldw, work);
    }
    core::latrd(uplo, n, nb, a, lda, e, tau, w, ldw);
}

}  // namespace vok::lapack
