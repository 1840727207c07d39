/*
 * Multiplies by op(A) and tells how well x solves op(A) x = b, by residuals, the sizes of their
 * rows' terms, and backward errors. The matrix is viewed as rows of entries or of blocks, and a
 * stored triangle stands for both halves. measure() gives r and |op(A)| |x| in one pass, and
 * fit_columns() turns such a pair into one Fit per column. BackwardError gets the same bound from
 * a second matrix that holds the moduli. Long loops are cut into slices for threads.
 */
#include "layer/solver/refinement/residual.hpp"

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

// Calls body(part) for so many parts of equal size. A thread takes several at a time if they are small.
template <class Body> void run_parts(i64 parts, i64 values, const Body& body)
{
    // A piece takes as many parts as fit into a slice, but at least one: of parts with 1000
    // values, 32 fit, so 100 parts make 4 pieces. Parts of 40000 go one by one. values must not be
    // 0.
    const i64 pieces = ceil_div(parts, std::max<i64>(slice_values / values, 1));
    run_parallel(pieces, [&](i64 piece) {
        const Slice share = slice_even(parts, pieces, piece);
        for (i64 part = share.first; part < share.first + share.size; ++part) body(part);
    });
}

// The worst of what body(slice) returns for the slices of so many values.
double worst_of_slices(i64 count, FunctionRef<double(Slice)> body)
{
    const i64 pieces = ceil_div(count, slice_values);
    // Each runner has an entry of its own, so the threads need no lock, and the entries are joined
    // after the loop.
    Array<double> worst(runners_for(pieces), 0.0);
    run_parallel(pieces, std::ssize(worst), [&](i64 piece, i64 runner) {
        worst[runner] = worse(worst[runner], body(slice_even(count, pieces, piece)));
    });
    return std::accumulate(worst.begin(), worst.end(), 0.0, worse<double>);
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

// body is compiled for both kinds of view, so it must take either. Row i ends where row i + 1
// starts, so one array serves for both bounds.
template <class T, class I, class Body> void with_view(const SystemMatrix<T, I>& a, const Body& body)
{
    const i64 n = a.order();
    if (a.block == 1) return body(core::sparse::Csr<T, I>{n, n, a.values, a.indices, a.starts, a.starts + 1, a.base});
    body(core::sparse::Bsr<T, I>{n, n, a.block, a.values, a.indices, a.starts, a.starts + 1, a.base,
                                 a.blocks_by_columns});
}

// Calls body(row, column, value) for those of op(A), with both of its triangles.
template <class View, class Body> void each_entry_of(const View& a, const Form& form, const Body& body)
{
    const bool mirrored = core::sparse::is_mirrored(form.kind), hermitian = form.kind == core::sparse::Kind::hermitian;
    for (i64 i = 0; i < a.rows; ++i)
        a.each(i, [&](i64 j, auto value, int) {
            // Blocks on the diagonal are stored whole.
            if (mirrored && j < i && a.same_block(i, j)) return;
            value = conjugate_if(form.conjugate, value);
            const auto [row, column] = form.transpose ? std::pair(j, i) : std::pair(i, j);
            body(row, column, value);
            // A Hermitian entry 2+i at (0, 1) is passed on as it is, and as 2-i at (1, 0). The
            // conjugate transpose makes it 2-i at (1, 0) first, and the mirror 2+i at (0, 1): the
            // same matrix again.
            if (mirrored && j != i) body(column, row, conjugate_if(hermitian, value));
        });
}

// One column of op(A) x - b, with every product and sum extended.
template <class View, class T>
void extended_residual(const View& a, const Form& form, const T* x, const T* b, T* r, Wide<T>* sums)
{
    // Starting from -b brings the subtraction into the extended sum. Near a solution the terms
    // almost cancel, so rounding them any earlier would spoil the digits that remain.
    for (i64 row = 0; row < a.rows; ++row) sums[row] = -Wide<T>(b[row]);
    each_entry_of(a, form,
                  [&](i64 row, i64 column, T value) { sums[row] += product(Wide<T>(value), Wide<T>(x[column])); });
    for (i64 row = 0; row < a.rows; ++row) r[row] = T(sums[row]);
}

// Like std::abs, which takes its time with complex numbers.
template <class R> R modulus(R value) { return std::abs(value); }
template <class R> R modulus(std::complex<R> value)
{
    using Limits = std::numeric_limits<R>;
    // The square leaves the range of R long before the modulus does: that of 1e20 is infinite in
    // float. Such values, tiny ones and NaN fail the test and take the slow way.
    const R square = std::norm(value);
    return square > Limits::min() / Limits::epsilon() && square <= Limits::max() ? std::sqrt(square) : std::abs(value);
}

// Adds what some rows of the stored matrix have of op(A) x and |op(A)| |x|. Those of a transposed or mirrored one reach
// other rows, too.
template <class View, class T>
void add_products(const View& a, const Form& form, Slice rows, const T* x, T* image, Real<T>* sizes)
{
    const bool mirrored = core::sparse::is_mirrored(form.kind), hermitian = form.kind == core::sparse::Kind::hermitian;
    // A stored row is a row of op(A), but a column of it if a general matrix is transposed. A
    // mirrored matrix needs both: entries off the diagonal are gathered for their row and
    // scattered to their column.
    const bool gathers = mirrored || !form.transpose;
    for (i64 row = rows.first; row < rows.first + rows.size; ++row) {
        T sum = 0;
        Real<T> size = 0;
        a.each(row, [&](i64 column, T value, int) {
            // Blocks on the diagonal are stored whole.
            if (mirrored && column < row && a.same_block(row, column)) return;
            value = conjugate_if(form.conjugate, value);
            if (gathers) {
                // The transpose of a Hermitian matrix is its conjugate, so the gathered half is
                // conjugated then, and otherwise the scattered one. For the conjugate transpose,
                // this undoes the conjugation above.
                const T term = product(conjugate_if(hermitian && form.transpose, value), x[column]);
                sum += term;
                size += modulus(term);
            }
            if (!gathers || (mirrored && column != row)) {
                const T term = product(conjugate_if(hermitian && !form.transpose, value), x[row]);
                image[column] += term;
                sizes[column] += modulus(term);
            }
        });
        // Added, not assigned, as other rows may have scattered into this one. So the caller must
        // zero both arrays first.
        image[row] += sum;
        sizes[row] += size;
    }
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
    // Without sums, b is subtracted in the last loop. With them, r is already complete by then,
    // and the columns go one after another, as they share the same n sums.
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
void SystemMatrix<T, I>::measure(i64 columns, const T* x, const T* b, T* r, Real<T>* sizes) const
{
    const Form form = form_of(*this);
    const bool scatters = form.transpose || core::sparse::is_mirrored(form.kind);
    // Rows that scatter would write into each other's parts, so such a column stays whole.
    // Otherwise 90000 values in 10000 rows make 100000 / 32768, rounded up to 4 parts of 2500
    // rows. Of several columns, part 6 is then in column 6 / 4 = 1 and has its rows from 5000 on.
    const i64 n = order(), work = value_count() + n, parts = scatters ? 1 : ceil_div(work, slice_values);
    run_parts(parts * columns, work / parts, [&](i64 part) {
        const Slice rows = slice_even(n, parts, part % parts);
        const i64 start = part / parts * n, first = start + rows.first;
        std::fill_n(r + first, rows.size, T(0));
        std::fill_n(sizes + first, rows.size, Real<T>(0));
        with_view(*this,
                  [&](const auto& view) { add_products(view, form, rows, x + start, r + start, sizes + start); });
        for (i64 i = first; i < first + rows.size; ++i) r[i] -= b[i];
    });
}

template <class T, class I>
void SystemMatrix<T, I>::each_entry(FunctionRef<void(i64 row, i64 column, T value)> body) const
{
    with_view(*this, [&](const auto& view) { each_entry_of(view, form_of(*this), body); });
}

template <class T> void take_moduli(i64 count, const T* values, Real<T>* moduli)
{
    const i64 pieces = ceil_div(count, slice_values);
    run_parallel(pieces, [&](i64 piece) {
        const auto [first, size] = slice_even(count, pieces, piece);
        for (i64 i = first; i < first + size; ++i) moduli[i] = std::abs(values[i]);
    });
}

template <class T>
Array<Fit> fit_columns(i64 n, i64 columns, const Real<T>* bound, const T* b, const T* r, Real<T> negligible)
{
    const i64 parts = ceil_div(n, slice_values);
    Array<Fit> partial(parts * columns), fits(columns);
    run_parts(std::ssize(partial), ceil_div(n, parts), [&](i64 part) {
        const auto [first, size] = slice_even(n, parts, part % parts);
        const i64 start = part / parts * n + first;
        Real<T> residual = 0, error = 0, right_side = 0;
        for (i64 i = start; i < start + size; ++i) {
            const Real<T> own = std::abs(r[i]), wanted = std::abs(b[i]), divisor = bound[i] + wanted;
            residual = worse(residual, own);
            right_side = std::max(right_side, wanted);
            // A divisor of 0 is left out, and so is a residual that is negligible. The test is
            // negated so that a NaN residual still counts. With |r| = 1e-9, a bound of 3 and |b| =
            // 1, the error is 2.5e-10.
            if (divisor != 0 && !(own <= negligible)) error = worse(error, own / divisor);
        }
        partial[part] = {residual, error, right_side};
    });
    for (i64 part = 0; part < std::ssize(partial); ++part) {
        Fit& fit = fits[part / parts];
        const Fit& more = partial[part];
        fit = {worse(fit.residual, more.residual), worse(fit.error, more.error),
               std::max(fit.right_side, more.right_side)};
    }
    return fits;
}

// a_ borrows the structure of a, whose arrays must stay alive, but has moduli_ for values. These
// are taken once, so later changes of a's values go unnoticed. moduli_ must be a member before a_,
// which is given its pointer.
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

// Conjugation doesn't change moduli, so the product of both moduli is |op(A)| |x|. x needs as many
// columns as the constructor was told, and r must already be the residual. Calls share the
// buffers, so they must not overlap.
template <class T, class I> Real<T> BackwardError<T, I>::operator()(const T* x, const T* b, const T* r)
{
    take_moduli(std::ssize(x_), x, x_.data());
    a_.multiply(columns_, x_.data(), bound_.data());
    double error = 0;
    for (const Fit& fit : fit_columns(a_.order(), columns_, bound_.data(), b, r)) error = worse(error, fit.error);
    return Real<T>(error);
}

// The templates are defined here, so users elsewhere link to these instances.
#define VOK_INSTANCE(T, I)              \
    template struct SystemMatrix<T, I>; \
    template class BackwardError<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)
#undef VOK_INSTANCE

#define VOK_INSTANCE(T)                                 \
    template void take_moduli(i64, const T*, Real<T>*); \
    template Array<Fit> fit_columns(i64, i64, const Real<T>*, const T*, const T*, Real<T>);
VOK_INSTANCE(float)
VOK_INSTANCE(double)
VOK_INSTANCE(std::complex<float>)
VOK_INSTANCE(std::complex<double>)

}  // namespace vok::solver
