/*
 * Measures how well solutions fit their systems: for each asked column the largest residual and
 * the largest ratio of a row's residual to a divisor for that row. Threads first form partial
 * products from slices of the stored matrix, then add these up row by row and compare them with b.
 * With many columns the threads share out the columns instead. The strict and the lenient measure
 * run through the same code and differ only in the divisor.
 */
#include "layer/solver/solve/column_fits.hpp"

#include <vok/service.h>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/solver/solve/matrix_view.hpp"

namespace vok::solver {
namespace {

// Like std::abs, which takes its time with complex numbers.
template <class R> R modulus(R value) { return std::abs(value); }
// Takes the plain root where the square can be relied on: 3 + 4i gives 25, then 5. Squares that
// overflow, are so small that digits may be lost, or are NaN go to std::abs.
template <class R> R modulus(std::complex<R> value)
{
    using Limits = std::numeric_limits<R>;
    const R square = std::norm(value);
    return square > Limits::min() / Limits::epsilon() && square <= Limits::max() ? std::sqrt(square) : std::abs(value);
}

// What some rows of the stored matrix add to op(A) x and to |op(A)| |x|, in the rows from `first` on. The image has the
// precision W.
template <class W, class R> struct Products {
    // image[0] and sizes[0] belong to this row of the result.
    i64 first = 0;
    Array<W> image;
    Array<R> sizes;

    i64 end() const { return first + std::ssize(image); }

    template <class T, class I> void compute(const SystemMatrix<T, I>& a, Slice rows, const T* x)
    {
        const core::sparse::Form form = form_of(a);
        // A slice can add to rows outside itself. For rows 20 to 29 of 100, a plain general matrix
        // touches just these, a mirrored triangle rows 20 to 99, and a transposed general matrix
        // all 100.
        first = form.transpose && !is_triangle_type(a.type) ? 0 : rows.first;
        const i64 last = core::sparse::is_mirrored(form.kind) || form.transpose ? a.order() : rows.first + rows.size;
        image.assign(last - first, W(0));
        sizes.assign(last - first, R(0));
        with_view(a, [&](const auto& view) {
            for_entries(view, form, rows, [&](i64 row, i64 column, T value) {
                // Both factors are widened before they are multiplied, so the product isn't
                // rounded to T first. The sizes only scale the error and stay in the lower
                // precision.
                image[row - first] += product(W(value), W(x[column]));
                sizes[row - first] += modulus(value) * modulus(x[column]);
            });
        });
    }
};

// Of one solution; `parts` has one piece of work for each thread.
template <class W, class T, class I, class Divisor>
Fit fit_of(const SystemMatrix<T, I>& a, const T* x, const T* b, std::span<Products<W, Real<T>>> parts,
           const Divisor& divisor)
{
    const i64 pieces = std::ssize(parts);
    run_parallel(pieces, [&](i64 piece) {
        // Sliced by block rows and then multiplied by the block size, so that no block is cut in
        // two.
        const Slice rows = slice_even(a.block_rows, pieces, piece);
        parts[piece].compute(a, {rows.first * a.block, rows.size * a.block}, x);
    });
    Array<Fit> fits(pieces);
    // A second run, because any part may add to any row, so all parts must be complete first. Each
    // piece writes only its own entry of `fits`, which needs no lock.
    run_parallel(pieces, [&](i64 piece) {
        const auto [first, size] = slice_even(a.order(), pieces, piece);
        for (i64 i = first; i < first + size; ++i) {
            // Starting from -b makes r the residual op(A) x - b, summed in the precision W
            // throughout.
            W r = -W(b[i]);
            Real<T> products = 0;
            for (const auto& part : parts) {
                if (i < part.first || i >= part.end()) continue;
                r += part.image[i - part.first];
                products += part.sizes[i - part.first];
            }
            const double own = double(modulus(r));
            fits[piece].residual = worse(fits[piece].residual, own);
            // Rows that fit exactly are skipped, which also avoids 0 / 0 in an empty row with a
            // zero right side.
            if (own != 0) fits[piece].error = worse(fits[piece].error, double(own / divisor(i, products, b[i])));
        }
    });
    Fit fit;
    for (const Fit& own : fits) fit = {worse(fit.residual, own.residual), worse(fit.error, own.error)};
    return fit;
}

// divisor_for(x) gives what the rows of one solution are measured by.
template <class W, class T, class I, class DivisorFor>
void fit_columns(const SystemMatrix<T, I>& a, std::span<const i64> columns, const T* x, const T* b, Fit* fits,
                 const DivisorFor& divisor_for)
{
    constexpr double nanoseconds_per_entry = 2;
    using Work = Products<W, Real<T>>;
    const i64 n = a.order(), count = std::ssize(columns), threads = vok_serv_get_max_threads();
    // An estimate in nanoseconds for one column: a million entries and rows together make 2 ms. It
    // limits how many pieces are worth starting.
    const double time = nanoseconds_per_entry * double(a.value_count() + n);
    const auto fit = [&](i64 k, std::span<Work> parts) {
        // `columns` holds the places in x and b, while the result goes to the place k in the list:
        // columns {4, 7} fill fits[0] and fits[1].
        const i64 start = columns[k] * n;
        fits[k] = fit_of<W>(a, x + start, b + start, parts, divisor_for(x + start));
    };
    // Each thread takes whole columns, or else all take one after the other.
    if (count >= threads) {
        const i64 pieces = pieces_lasting(time * double(count), count, threads);
        // One workspace for each runner, not for each piece, so its memory is reused from column
        // to column.
        Array<Work> works(runners_for(pieces));
        return run_parallel(pieces, std::ssize(works), [&](i64 piece, i64 runner) {
            const Slice share = slice_even(count, pieces, piece);
            for (i64 k = share.first; k < share.first + share.size; ++k) fit(k, {&works[runner], 1});
        });
    }
    Array<Work> parts(std::min(threads, pieces_lasting(time, a.block_rows, threads)));
    for (i64 k = 0; k < count; ++k) fit(k, parts);
}

}  // namespace

template <class T, class I>
void ColumnFits<T, I>::measure(std::span<const i64> columns, const T* x, const T* b, Fit* fits)
{
    // Divides by |op(A)| |x| + |b|. A row 2, -1 with x = 1, 2 and b = 0.5 has residual 0.5 and
    // divisor 4.5, so its error is about 0.11.
    const auto plain = [](const T*) {
        return [](i64, Real<T> products, T given) { return products + modulus(given); };
    };
    extended_ ? fit_columns<Wide<T>>(a_, columns, x, b, fits, plain) : fit_columns<T>(a_, columns, x, b, fits, plain);
}

template <class T, class I>
void ColumnFits<T, I>::measure_leniently(std::span<const i64> columns, const T* x, const T* b, Fit* fits)
{
    using W = WideReal<T>;
    // The row sizes depend only on the matrix, so they are found once and kept for later calls.
    if (row_sizes_.empty()) measure_rows();
    const i64 n = a_.order();
    // For double and n = 1000 this is about 2.2e-10.
    const W vanishing = W(1000) * W(n) * std::numeric_limits<Real<T>>::epsilon();
    const auto lenient = [&](const T* x) {
        W largest = 0;
        // x is divided by the scaling and the row sizes are multiplied by it, so size below bounds
        // each single product in its row.
        for (i64 j = 0; j < n; ++j) largest = worse(largest, W(modulus(x[j])) / (scaling_ ? scaling_[j] : 1));
        return [&, largest](i64 i, Real<T> products, T value) {
            const W size = row_sizes_[i] * largest, given = modulus(value);
            // Where products and b nearly vanish beside the size of the row, that size replaces
            // |b|. With size 1, b = 0 and products of 1e-12 the divisor is about 1, so rounding
            // errors don't look like a large error.
            return products + (products + given <= vanishing * (size + given) ? size : given);
        };
    };
    extended_ ? fit_columns<Wide<T>>(a_, columns, x, b, fits, lenient)
              : fit_columns<T>(a_, columns, x, b, fits, lenient);
}

template <class T, class I> void ColumnFits<T, I>::measure_rows()
{
    row_sizes_.assign(a_.order(), 0);
    with_view(a_, [&](const auto& view) {
        // Goes through the entries as op(A) has them, so for a transposed solve these are the rows
        // of the transposed matrix. A row without entries keeps 0.
        for_entries(view, form_of(a_), {0, a_.order()}, [&](i64 row, i64 column, T value) {
            const WideReal<T> size = WideReal<T>(modulus(value)) * (scaling_ ? scaling_[column] : 1);
            row_sizes_[row] = std::max(row_sizes_[row], size);
        });
    });
}

#define VOK_COMPILE(T, I) template class ColumnFits<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_COMPILE)

}  // namespace vok::solver
