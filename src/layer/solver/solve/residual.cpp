#include "layer/solver/solve/residual.hpp"

#include <vok/service.h>

#include <numeric>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/spblas/drivers.hpp"

namespace vok::solver {
namespace {

using core::sparse::Form;

// Values that a thread takes at a time in the loops over whole vectors.
constexpr i64 slice_values = 32768;

// The worst of what body(slice) returns for the slices of so many values.
double worst_of_slices(i64 count, FunctionRef<double(Slice)> body)
{
    const i64 pieces = ceil_div(count, slice_values);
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

template <class T, class I> Form form_of(const SystemMatrix<T, I>& a)
{
    using enum core::sparse::Kind;
    return {.kind = !is_triangle_type(a.type)   ? general
                    : is_hermitian_type(a.type) ? hermitian
                                                : symmetric,
            .transpose = a.operation != Operation::plain,
            .conjugate = a.operation == Operation::conjugate_transpose};
}

template <class T, class I, class Body> void with_view(const SystemMatrix<T, I>& a, const Body& body)
{
    const i64 n = a.order();
    if (a.block == 1) return body(core::sparse::Csr<T, I>{n, n, a.values, a.indices, a.starts, a.starts + 1, a.base});
    body(core::sparse::Bsr<T, I>{n, n, a.block, a.values, a.indices, a.starts, a.starts + 1, a.base,
                                 a.blocks_by_columns});
}

// One column of op(A) x - b, with every product and sum extended.
template <class View, class T>
void extended_residual(const View& a, const Form& form, const T* x, const T* b, T* r, Wide<T>* sums)
{
    const bool mirrored = core::sparse::is_mirrored(form.kind), hermitian = form.kind == core::sparse::Kind::hermitian;
    const auto add = [&](i64 row, i64 column, T value) {
        if (form.transpose) std::swap(row, column);
        sums[row] += product(Wide<T>(conjugate_if(form.conjugate, value)), Wide<T>(x[column]));
    };
    for (i64 row = 0; row < a.rows; ++row) sums[row] = -Wide<T>(b[row]);
    for (i64 row = 0; row < a.rows; ++row)
        a.each(row, [&](i64 column, T value, int) {
            // Blocks on the diagonal are stored whole.
            if (mirrored && column < row && a.same_block(row, column)) return;
            add(row, column, value);
            if (mirrored && column != row) add(column, row, conjugate_if(hermitian, value));
        });
    for (i64 row = 0; row < a.rows; ++row) r[row] = T(sums[row]);
}

}  // namespace

template <class T, class I> void SystemMatrix<T, I>::multiply(i64 columns, const T* x, T* y) const
{
    const i64 n = order();
    if (n < 1 || columns < 1) return;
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
    take_moduli(a.value_count(), a.values, moduli_.data());
}

template <class T, class I> Real<T> BackwardError<T, I>::operator()(const T* x, const T* b, const T* r)
{
    Array<Fit> fits(columns_);
    fit_columns(x, b, r, fits.data());
    double error = 0;
    for (const Fit& fit : fits) error = worse(error, fit.error);
    return Real<T>(error);
}

template <class T, class I> void BackwardError<T, I>::fit_columns(const T* x, const T* b, const T* r, Fit* fits)
{
    take_moduli(std::ssize(x_), x, x_.data());
    a_.multiply(columns_, x_.data(), bound_.data());
    const i64 n = a_.order(), parts = ceil_div(n, slice_values);
    Array<Fit> partial(parts * columns_);
    run_parallel(std::ssize(partial), [&](i64 piece) {
        const auto [first, size] = slice_even(n, parts, piece % parts);
        const i64 start = piece / parts * n + first;
        Real<T> residual = 0, error = 0;
        for (i64 i = start; i < start + size; ++i) {
            const Real<T> own = std::abs(r[i]), divisor = bound_[i] + std::abs(b[i]);
            residual = worse(residual, own);
            if (divisor != 0 && own != 0) error = worse(error, own / divisor);
        }
        partial[piece] = {residual, error};
    });
    for (i64 piece = 0; piece < std::ssize(partial); ++piece) {
        Fit& fit = fits[piece / parts];
        if (piece % parts == 0) fit = {};
        fit = {worse(fit.residual, partial[piece].residual), worse(fit.error, partial[piece].error)};
    }
}

template <class T, class I> void BackwardError<T, I>::measure_rows(const Real<T>* scaling)
{
    row_sizes_.assign(a_.order(), 0);
    const bool transposed = a_.operation != Operation::plain, mirrored = is_triangle_type(a_.type);
    const auto take = [&](i64 row, i64 column, Real<T> size) {
        const WideReal<T> scaled = WideReal<T>(size) * (scaling ? scaling[column] : 1);
        row_sizes_[row] = std::max(row_sizes_[row], scaled);
    };
    with_view(a_, [&](const auto& view) {
        for (i64 row = 0; row < view.rows; ++row)
            view.each(row, [&](i64 column, Real<T> size, int) {
                if (!transposed || mirrored) take(row, column, size);
                if (transposed || mirrored) take(column, row, size);
            });
    });
}

template <class T, class I>
double BackwardError<T, I>::lenient_error(i64 column, const T* b, const T* r, const Real<T>* scaling)
{
    using W = WideReal<T>;
    if (row_sizes_.empty()) measure_rows(scaling);
    const i64 n = a_.order(), start = column * n;
    const W vanishing = W(1000) * W(n) * std::numeric_limits<Real<T>>::epsilon();
    W largest = 0, error = 0;
    for (i64 i = 0; i < n; ++i) largest = worse(largest, W(x_[start + i]) / (scaling ? scaling[i] : 1));
    for (i64 i = 0; i < n; ++i) {
        const W own = std::abs(r[start + i]), given = std::abs(b[start + i]), products = bound_[start + i];
        const W size = row_sizes_[i] * largest;
        const bool vanishes = products + given <= vanishing * (size + given);
        if (own != 0) error = worse(error, own / (products + (vanishes ? size : given)));
    }
    return double(error);
}

#define VOK_COMPILE(T, I)               \
    template struct SystemMatrix<T, I>; \
    template class BackwardError<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_COMPILE)

}  // namespace vok::solver
