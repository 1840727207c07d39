// Gauss-Seidel and SOR sweeps on one thread, over rows with their entries in any order.
#pragma once

#include "common/array.hpp"
#include "core/sparse/products/symmetric_unit.hpp"
#include "core/sparse/triangular/split_rows.hpp"

namespace vok::sparse {

// The matrix that a form makes of stored rows, with the other unknowns of a row taken as they are at that moment.
template <class T, class I> class Relaxation {
public:
    // The mirror image of a stored triangle can't be read by rows. Its products with x are collected in `mirrored_`.
    Relaxation(const Csr<T, I>& a, const Form& form)
        : a_(a),
          unit_(form.unit),
          conjugated_(form.kind == Kind::hermitian),
          lower_(has_side(form, Side::lower)),
          upper_(has_side(form, Side::upper)),
          mirrored_(is_mirrored(form.kind) ? size_t(a.rows) : 0, T(0))
    {
    }

    // x = (1 - omega) x + omega (Gauss-Seidel's value), row by row. Not for mirrored forms.
    void forward_sor(T omega, const T* b, T* x) const
    {
        for (i64 row = 0; row < a_.rows; ++row)
            x[row] = product(T(1) - omega, x[row]) + product(omega, solved(row, b[row], x));
    }

    // A sweep forward and one backward. `from_zero` tells that x is 0.
    void symmetric_step(bool from_zero, const T* b, T* x)
    {
        if (mirrored_.empty()) {
            for (i64 row = 0; row < a_.rows; ++row) x[row] = solved(row, b[row], x);
            for (i64 row = a_.rows - 1; row >= 0; --row) x[row] = solved(row, b[row], x);
            return;
        }
        // A sweep hands its new values on where the mirror image lies behind it; else the old ones count.
        for (i64 row = 0; row < a_.rows && lower_ && !from_zero; ++row) hand_on(row, x[row]);
        for (i64 row = 0; row < a_.rows; ++row) {
            x[row] = solved(row, b[row] - mirrored_[row], x);
            if (lower_)
                mirrored_[row] = 0;
            else
                hand_on(row, x[row]);
        }
        for (i64 row = a_.rows - 1; row >= 0; --row) {
            x[row] = solved(row, b[row] - mirrored_[row], x);
            if (lower_) hand_on(row, x[row]);
        }
    }

private:
    bool counts(i64 row, i64 column) const { return column < row ? lower_ : column > row && upper_; }

    // Gauss-Seidel's value: (b[i] - the sum of a[i][j] x[j] over all j but i) / a[i][i], where `rest` starts as b[i].
    T solved(i64 row, T rest, const T* x) const
    {
        T pivot = 0;
        for (i64 p = a_.begin(row); p < a_.end(row); ++p) {
            const i64 column = a_.indices[p] - a_.base;
            if (column == row)
                pivot += a_.values[p];
            else if (counts(row, column))
                rest -= product(a_.values[p], x[column]);
        }
        return unit_ ? rest : product(rest, T(1) / pivot);  // so the next row needn't wait for the division
    }

    void hand_on(i64 row, T unknown)
    {
        a_.each(row, [&](i64 column, T value, int) {
            if (counts(row, column)) mirrored_[column] += product(conjugated_ ? conjugate(value) : value, unknown);
        });
    }

    const Csr<T, I> a_;
    const bool unit_, conjugated_;
    const bool lower_, upper_;  // the stored entries that count
    Array<T> mirrored_;
};

// The forward sweep of SOR from the upper triangle alone. `rests` starts as b; each new unknown is taken out of the
// rows below it.
template <class T, class I> void forward_sor(const SymmetricUnit<T, I>& matrix, T omega, T* rests, T* x)
{
    const Csr<T, I> upper = matrix.upper();
    size_t tail = 0;
    for (i64 row = 0; row < matrix.rows; ++row) {
        T sum = upper.times_vector(row, x);
        for (int left = matrix.tail_counts.empty() ? 0 : matrix.tail_counts[size_t(row)]; left > 0; --left, ++tail)
            sum += matrix.tail_values[tail] * x[matrix.rows + matrix.tail_col_offsets[tail]];
        const T unknown = x[row] = (1 - omega) * x[row] + omega * (rests[row] - sum);
        upper.each(row, [&](i64 column, T value, int) { rests[column] -= value * unknown; });
    }
}

}  // namespace vok::sparse
