// Updates of a matrix by one or two vectors. The time goes into fetching and storing the matrix, so each thread takes
// a part of it: some columns, or some rows of a tall one.
#pragma once

#include <vok/core_blas.h>

#include <type_traits>

#include "common/letters.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"
#include "layer/blas/gemv.hpp"
#include "layer/blas/rank_k.hpp"
#include "layer/blas/vector.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::blas {

// Rank-1 update. In double precision, columns that meet a zero of y keep their values, whatever x holds.
template <class T> void ger_here(i64 m, i64 n, T alpha, const T* x, i64 incx, const T* y, i64 incy, T* a, i64 lda)
{
    const T* const first = incy < 0 ? y + (1 - n) * incy : y;
    const auto skipped = [&] {
        for (i64 j = 0; j < n; ++j)
            if (first[j * incy] == T(0)) return true;
        return false;
    };
    const bool fits = m > 0 && n > 0 && incx != 0 && incy != 0 && lda >= m;
    if (std::is_same_v<T, float> || !fits || alpha == T(0) || !skipped())
        return core::ger(m, n, alpha, x, incx, y, incy, a, lda);
    for (i64 j = 0; j < n; ++j)
        if (const T entry = first[j * incy]; entry != T(0)) core::axpy(m, entry * alpha, x, incx, a + j * lda, 1);
}

// Small calls take little longer than their kernels, so what large ones need stands apart, here and below.
template <class T, class Update>
[[gnu::noinline]] void update_parts(i64 m, i64 n, T alpha, const T* x, i64 incx, const T* y, i64 incy, T* a, i64 lda,
                                    const Update& update)
{
    constexpr i64 least_columns = 8;  // of a piece, or they take rows
    // What the kernel refuses must reach it whole.
    const bool fits = m > 0 && n > 0 && incx != 0 && incy != 0 && lda >= m;
    if (!fits || alpha == T(0)) return update(m, n, alpha, x, incx, y, incy, a, lda);
    share_matrix(m * n * i64(sizeof(T)), [&](i64 pieces) {
        const bool by_rows = n < least_columns * pieces && n < m;
        run_parallel(pieces, [&](i64 piece) {
            const Slice rows = by_rows ? slice_in_units(m, 64 / sizeof(T), pieces, piece) : Slice{0, m};
            const Slice columns = by_rows ? Slice{0, n} : slice_even(n, pieces, piece);
            if (rows.size > 0 && columns.size > 0)
                update(rows.size, columns.size, alpha, part_of(x, incx, m, rows), incx, part_of(y, incy, n, columns),
                       incy, a + rows.first + columns.first * lda, lda);
        });
    });
}

// A column takes as long as so many entries on top of its own.
constexpr i64 entries_for_column = 16;

#define UPDATE(name, kernel)                                                                                       \
    template <class T> void name(i64 m, i64 n, T alpha, const T* x, i64 incx, const T* y, i64 incy, T* a, i64 lda) \
    {                                                                                                              \
        if ((m + entries_for_column) * n * i64(sizeof(T)) < update_least_bytes)                                    \
            return kernel(m, n, alpha, x, incx, y, incy, a, lda);                                                  \
        update_parts(m, n, alpha, x, incx, y, incy, a, lda, [](auto... arguments) { kernel(arguments...); });      \
    }
UPDATE(ger, ger_here)
UPDATE(geru, core::geru)
UPDATE(gerc, core::gerc)
#undef UPDATE

// One triangle of a symmetric or Hermitian matrix.
template <class T> struct StoredTriangle {
    char uplo;
    i64 n;
    T* a;
    i64 lda;
    bool packed;

    bool upper() const { return is(uplo, 'U'); }
    bool fits() const { return n > 0 && (upper() || is(uplo, 'L')) && (packed || lda >= n); }

    // Where column j has row 0, or would have it.
    T* column(i64 j) const { return a + (packed ? j * (upper() ? j + 1 : 2 * n - j - 1) / 2 : j * lda); }

    // Calls add(j, first, rows, part) for each column, whose stored part has so many rows from the first on.
    template <class Add> void update(i64 pieces, const Add& add) const
    {
        run_parallel(pieces, [&](i64 piece) {
            const Slice band = triangle_band(upper(), n, pieces, piece);
            for (i64 j = band.first; j < band.first + band.size; ++j) {
                const i64 first = upper() ? 0 : j, rows = upper() ? j + 1 : n - j;
                add(j, first, rows, column(j) + first);
                column(j)[j] = std::real(column(j)[j]);
            }
        });
    }
};

// A := alpha * x * x^H + A. What suits one thread, or is to be refused, is left to update_here, which calls the kernel.
template <class T, class Update>
[[gnu::noinline]] void add_square(const StoredTriangle<T>& a, Real<T> alpha, const T* x, i64 incx,
                                  const Update& update_here)
{
    if (!a.fits() || alpha == 0 || incx == 0) return update_here();
    share_matrix(triangle_bytes<T>(a.n), [&](i64 pieces) {
        if (pieces == 1) return update_here();
        const PlainVector<T> plain(a.n, x, incx);
        if (!plain) return update_here();
        const core::Turned<T> v = plain.turned();
        a.update(pieces, [&](i64 j, i64 first, i64 rows, T* part) {
            // Like the kernels: real columns that belong to a zero keep their values, whatever x holds.
            if (is_complex<T> || v.x[j] != T(0)) core::add(rows, alpha * conjugate(v.x[j]), v.from(first), part);
        });
    });
}

// A := alpha * x * y^H + conj(alpha) * y * x^H + A, in the same way.
template <class T, class Update>
[[gnu::noinline]] void add_products(const StoredTriangle<T>& a, T alpha, const T* x, i64 incx, const T* y, i64 incy,
                                    const Update& update_here)
{
    if (!a.fits() || alpha == T(0) || incx == 0 || incy == 0) return update_here();
    share_matrix(triangle_bytes<T>(a.n), [&](i64 pieces) {
        if (pieces == 1) return update_here();
        const PlainVector<T> plain_x(a.n, x, incx), plain_y(a.n, y, incy);
        if (!plain_x || !plain_y) return update_here();
        const core::Turned<T> v = plain_x.turned(), w = plain_y.turned();
        a.update(pieces, [&](i64 j, i64 first, i64 rows, T* part) {
            core::add(rows, product(alpha, conjugate(w.x[j])), v.from(first),
                      product(conjugate(alpha), conjugate(v.x[j])), w.from(first), part);
        });
    });
}

#define UPDATES(one, two, packed_one, packed_two)                                                                     \
    template <class T> void one(char uplo, i64 n, Real<T> alpha, const T* x, i64 incx, T* a, i64 lda)                 \
    {                                                                                                                 \
        const auto update_here = [&] { core::one(uplo, n, alpha, x, incx, a, lda); };                                 \
        if (is_small_triangle<T>(n)) return update_here();                                                            \
        add_square<T>({uplo, n, a, lda, false}, alpha, x, incx, update_here);                                         \
    }                                                                                                                 \
    template <class T> void two(char uplo, i64 n, T alpha, const T* x, i64 incx, const T* y, i64 incy, T* a, i64 lda) \
    {                                                                                                                 \
        const auto update_here = [&] { core::two(uplo, n, alpha, x, incx, y, incy, a, lda); };                        \
        if (is_small_triangle<T>(n, 2)) return update_here();                                                         \
        add_products<T>({uplo, n, a, lda, false}, alpha, x, incx, y, incy, update_here);                              \
    }                                                                                                                 \
    template <class T> void packed_one(char uplo, i64 n, Real<T> alpha, const T* x, i64 incx, T* ap)                  \
    {                                                                                                                 \
        const auto update_here = [&] { core::packed_one(uplo, n, alpha, x, incx, ap); };                              \
        if (is_small_triangle<T>(n)) return update_here();                                                            \
        add_square<T>({uplo, n, ap, 0, true}, alpha, x, incx, update_here);                                           \
    }                                                                                                                 \
    template <class T> void packed_two(char uplo, i64 n, T alpha, const T* x, i64 incx, const T* y, i64 incy, T* ap)  \
    {                                                                                                                 \
        const auto update_here = [&] { core::packed_two(uplo, n, alpha, x, incx, y, incy, ap); };                     \
        if (is_small_triangle<T>(n, 2)) return update_here();                                                         \
        add_products<T>({uplo, n, ap, 0, true}, alpha, x, incx, y, incy, update_here);                                \
    }
UPDATES(syr, syr2, spr, spr2)
UPDATES(her, her2, hpr, hpr2)
#undef UPDATES

}  // namespace vok::blas
