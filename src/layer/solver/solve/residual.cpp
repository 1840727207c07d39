/*
 * Computes the residual op(A) x - b for several columns and, from it, the largest componentwise
 * backward error. The residual comes either from a plain parallel product or, when the caller
 * passes wide sums, from extended arithmetic one column at a time. The backward error repeats the
 * product with moduli in place of the matrix values and of x, which gives each row its own
 * yardstick. It needs a residual that was already computed for the same x and b.
 */
#include "layer/solver/solve/residual.hpp"

#include <vok/service.h>

#include <numeric>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/solver/solve/matrix_view.hpp"
#include "layer/spblas/drivers.hpp"

namespace vok::solver {
namespace {

// Values that a thread takes at a time in the loops over whole vectors.
constexpr i64 slice_values = 32768;

// The worst of what body(slice) returns for the slices of so many values.
double worst_of_slices(i64 count, FunctionRef<double(Slice)> body)
{
    const i64 pieces = ceil_div(count, slice_values);
    // Each runner keeps its own worst value, so the slices need no lock, and these are merged
    // after the loop.
    Array<double> worst(runners_for(pieces), 0.0);
    run_parallel(pieces, std::ssize(worst), [&](i64 piece, i64 runner) {
        worst[runner] = worse(worst[runner], body(slice_even(count, pieces, piece)));
    });
    return std::accumulate(worst.begin(), worst.end(), 0.0, worse<double>);
}

template <class T> void take_moduli(i64 count, const T* values, Real<T>* moduli)
{
    const i64 pieces = ceil_div(count, slice_values);
    run_parallel(pieces, [&](i64 piece) {
        const auto [first, size] = slice_even(count, pieces, piece);
        for (i64 i = first; i < first + size; ++i) moduli[i] = std::abs(values[i]);
    });
}

// One column of op(A) x - b, with every product and sum extended.
template <class View, class T>
void extended_residual(const View& a, const core::sparse::Form& form, const T* x, const T* b, T* r, Wide<T>* sums)
{
    // Starting from -b lets the products cancel against it in wide precision; the result is
    // rounded to T just once, at the end.
    for (i64 row = 0; row < a.rows; ++row) sums[row] = -Wide<T>(b[row]);
    // A mirrored or transposed entry adds to a row other than the one it is stored in, so sums
    // must span all rows.
    for_entries(a, form, {0, a.rows},
                [&](i64 row, i64 column, T value) { sums[row] += product(Wide<T>(value), Wide<T>(x[column])); });
    for (i64 row = 0; row < a.rows; ++row) r[row] = T(sums[row]);
}

}  // namespace

template <class T, class I> void SystemMatrix<T, I>::multiply(i64 columns, const T* x, T* y) const
{
    const i64 n = order();
    if (n < 1 || columns < 1) return;
    // Threads share whole columns. With 10000 values and unknowns together, four columns make up a
    // slice's worth of work.
    const i64 pieces = pieces_for(columns, ceil_div(slice_values, value_count() + n), vok_serv_get_max_threads());
    run_parallel(pieces, [&](i64 piece) {
        const Slice share = slice_even(columns, pieces, piece);
        with_view(*this, [&](const auto& view) {
            spblas::multiply(view, form_of(*this), false, share.size, T(1), x + share.first * n, n, T(0),
                             y + share.first * n, n);
        });
    });
}

template <class T, class I>
Real<T> SystemMatrix<T, I>::residual(i64 columns, const T* x, const T* b, T* r, Wide<T>* sums) const
{
    const i64 n = order();
    if (!sums) multiply(columns, x, r);
    for (i64 at = 0; sums && at < columns * n; at += n)
        with_view(*this,
                  [&](const auto& view) { extended_residual(view, form_of(*this), x + at, b + at, r + at, sums); });
    return Real<T>(worst_of_slices(n * columns, [&](Slice slice) {
        Real<T> largest = 0;
        for (i64 i = slice.first; i < slice.first + slice.size; ++i) {
            // The plain product left op(A) x in r; the extended path has already subtracted b.
            if (!sums) r[i] -= b[i];
            largest = worse(largest, std::abs(r[i]));
        }
        return largest;
    }));
}

template <class T, class I>
BackwardError<T, I>::BackwardError(const SystemMatrix<T, I>& a, i64 columns)
    : columns_(columns),
      moduli_(a.value_count()),
      x_(a.order() * columns),
      bound_(a.order() * columns),
      a_{a.type, a.operation, a.block_rows, a.block, a.starts, a.indices, moduli_.data(), a.base, a.blocks_by_columns}
{
    // The moduli are taken once, here, so later changes to the values of A don't reach the bound.
    take_moduli(a.value_count(), a.values, moduli_.data());
}

template <class T, class I> Real<T> BackwardError<T, I>::operator()(const T* x, const T* b, const T* r)
{
    take_moduli(std::ssize(x_), x, x_.data());
    a_.multiply(columns_, x_.data(), bound_.data());
    return Real<T>(worst_of_slices(std::ssize(x_), [&](Slice slice) {
        Real<T> error = 0;
        // A row with bound 3, |b| 1 and |r| 2 gives 0.5. Rows with a zero divisor or residual are
        // passed over, which avoids 0 / 0.
        for (i64 i = slice.first; i < slice.first + slice.size; ++i)
            if (const Real<T> divisor = bound_[i] + std::abs(b[i]); divisor != 0 && r[i] != T(0))
                error = worse(error, std::abs(r[i]) / divisor);
        return error;
    }));
}

#define VOK_COMPILE(T, I)               \
    template struct SystemMatrix<T, I>; \
    template class BackwardError<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_COMPILE)

}  // namespace vok::solver
