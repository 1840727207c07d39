// Triangular solves with many right-hand sides, each with its own shift on the diagonal and its own scale
// factor, which keeps every value on the way from overflowing. Only callers of the exported latrsm_uxny and nrmmax come
// here, with the triangle of a complex Schur form.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>
#include <vok/service.h>

#include <algorithm>
#include <limits>

#include "common/letters.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"
#include "core/lapack/eigen_vectors.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

template <class T> struct Triangle {
    using R = Real<T>;
    const T* a;
    i64 lda;
    const R* colnorm;
    R tfactor;

    const T* column(i64 j) const { return a + j * lda; }
};

// One right-hand side on its way. All of it is scaled together, the solved entries and the others.
template <class T> class ScaledColumn {
    using R = Real<T>;
    static constexpr R eps = std::numeric_limits<R>::epsilon();
    static constexpr R tiny = std::numeric_limits<R>::min() / eps, huge = 1 / tiny;

public:
    ScaledColumn() = default;

    // Scales the values down at once when they are close to overflow already.
    ScaledColumn(i64 order, T* v, R* scale, T shift, R diagmin)
        : order(order), v_(v), scale_(scale), shift_(shift), floor_(std::max(diagmin, eps * magnitude(shift)))
    {
        *scale = 1;
        for (i64 i = 0; i < order; ++i) {
            const R half = (std::abs(v[i].real()) + std::abs(v[i].imag())) * R(0.5);
            if (half > bound_) bound_ = half;
        }
        if (bound_ > huge * R(0.5)) {
            shrink(huge * R(0.5) / bound_);
            bound_ = huge;
        } else {
            bound_ *= 2;
        }
    }

    // But for the scaling: x_i := x_i / (a_ii - shift), and x_k := x_k - a_ki x_i for the entries k above it.
    void find(const Triangle<T>& triangle, i64 i)
    {
        const T* const column = triangle.column(i);
        const R growth = triangle.colnorm[i];
        divide(i, diagonal(column[i]) * triangle.tfactor, growth);
        const R size = magnitude(v_[i]);
        if (size > 1) {
            const R shrunk = 1 / size;
            if (growth > (huge - bound_) * shrunk) shrink(R(0.5) * shrunk);
        } else if (size * growth > huge - bound_) {
            shrink(R(0.5));
        }
        if (i == 0) return;
        core::axpy(i, -v_[i] * triangle.tfactor, column, 1, v_, 1);
        bound_ = core::largest_magnitude(i, v_);
    }

    // The same for the conjugate transpose, where entry k is found from those before it:
    // x_k := (x_k - sum_i conj(a_ik) x_i) / conj(a_kk - shift). The column's block starts at the triangle's row
    // `start`, but the column bounds are counted from the block's own start.
    void find_conjugate(const Triangle<T>& triangle, i64 start, i64 k)
    {
        const T* const column = triangle.column(start + k) + start;
        const T divisor = conjugate(diagonal(column[k])) * triangle.tfactor;
        T factor = triangle.tfactor;
        bool divided = false;
        R shrunk = 1 / std::max(bound_, R(1));
        if (triangle.colnorm[k] > (huge - magnitude(v_[k])) * shrunk) {
            shrunk *= R(0.5);
            if (const R size = magnitude(divisor); size > 1) {
                shrunk = std::min(R(1), shrunk * size);
                factor /= divisor;
                divided = true;
            }
            if (shrunk < 1) {
                shrink(shrunk);
                bound_ *= shrunk;
            }
        }
        // The factor comes first: it is what keeps the products from overflowing.
        T sum = 0;
        if (factor == T(1))
            sum = core::dotc(k, column, 1, v_, 1);
        else
            for (i64 i = 0; i < k; ++i) sum += product(product(conjugate(column[i]), factor), v_[i]);
        if (divided) {
            v_[k] = v_[k] / divisor - sum;
        } else {
            v_[k] -= sum;
            divide(k, divisor, 1);
        }
        bound_ = std::max(bound_, magnitude(v_[k]));
    }

    i64 order = 0;

private:
    void shrink(R factor)
    {
        core::scal(order, factor, v_, 1);
        *scale_ *= factor;
    }

    T diagonal(T entry) const
    {
        const T shifted = entry - shift_;
        return magnitude(shifted) < floor_ ? T(floor_) : shifted;
    }

    void divide(i64 i, T divisor, R growth)
    {
        const R size = magnitude(divisor), entry = magnitude(v_[i]);
        if (!(size > 0)) {
            // A singular system: from here on the column becomes a solution for the right-hand side 0.
            std::fill_n(v_, order, T(0));
            v_[i] = 1;
            *scale_ = bound_ = 0;
            return;
        }
        if (size < 1 && entry > size * huge) {
            R shrunk = size > tiny ? 1 / entry : size * huge / entry;
            if (size <= tiny && growth > 1) shrunk /= growth;
            shrink(shrunk);
            bound_ *= shrunk;
        }
        v_[i] = v_[i] / divisor;
    }

    T* v_ = nullptr;
    R* scale_ = nullptr;
    T shift_ = 0;
    R floor_ = 0, bound_ = 0;  // the least diagonal entry, and what no entry of v exceeds
};

// Right-hand sides that walk through the triangle together, so that each of its columns is fetched once
// for all of them.
constexpr i64 columns_together = 8;

// Entries of the triangle that a thread must have before it, over all its right-hand sides.
constexpr i64 latrsm_least_per_piece = 20000;
constexpr double latrsm_nanoseconds_per_entry = 0.15;

template <class T>
void latrsm_uxny(char trans, i64 n, i64 nrhs, const T* a, i64 lda, T* x, i64 ldx, Real<T>* scale,
                 const Real<T>* colnorm, const T* shift, Real<T> diagmin, Real<T> tfactor)
{
    if (n == 0 || nrhs < 1) return;
    const Triangle<T> triangle{a, lda, colnorm, tfactor};
    const bool conjugated = !blas::is(trans, 'N');

    // System j has the order n - j: the leading part of the triangle for the j-th column from the right,
    // or the trailing part for the j-th from the left.
    const auto solve = [&](Slice systems) {
        ScaledColumn<T> columns[columns_together];
        const i64 first = systems.first;
        for (i64 s = 0; s < systems.size; ++s) {
            const i64 j = first + s, c = conjugated ? j : nrhs - 1 - j;
            T* const start = x + c * ldx + (conjugated ? j : 0);
            columns[s] = ScaledColumn<T>(std::max<i64>(n - j, 0), start, scale + c, shift[c], diagmin);
        }
        if (!conjugated) {
            for (i64 row = n - first - 1; row >= 0; --row)
                for (i64 s = 0; s < systems.size && row < columns[s].order; ++s) columns[s].find(triangle, row);
            return;
        }
        for (i64 row = first; row < n; ++row)
            for (i64 s = 0; s < systems.size && first + s <= row; ++s)
                columns[s].find_conjugate(triangle, first + s, row - first - s);
        for (i64 s = 0; s < systems.size; ++s) scale[first + s] /= tfactor;
    };

    const double entries = n > 0 ? double(nrhs) * double(n) * double(n) / 2 : 0;
    const i64 worth = std::clamp<i64>(i64(entries / latrsm_least_per_piece), 1, nrhs);
    const Crew crew(std::min<i64>(worth, vok_serv_get_max_threads()), entries * latrsm_nanoseconds_per_entry);
    const i64 pieces = crew.threads() > 1 ? std::min(worth, 4 * crew.threads()) : 1;
    run_parallel(pieces, [&](i64 piece) {
        const Slice share = slice_even(nrhs, pieces, piece);
        for (i64 done = 0; done < share.size; done += columns_together)
            solve({share.first + done, std::min(columns_together, share.size - done)});
    });
}

// Entries that are worth a thread when only their size is asked for.
constexpr i64 nrmmax_least_per_piece = 32768;
constexpr double nrmmax_nanoseconds_per_entry = 0.3;

// The largest |re| + |im| of a complex matrix. With room for a value for each column, `work` receives the
// largest of each, and the columns are shared out.
template <class T> Real<T> nrmmax(i64 m, i64 n, const T* a, i64 lda, Real<T>* work, i64 lwork)
{
    if (m == 0 || n == 0) return 0;
    if (lwork < n) {
        Real<T> largest = 0;
        for (i64 j = 0; j < n && !std::isnan(largest); ++j) {
            const Real<T> column = core::largest_magnitude(m, a + j * lda);
            if (!(column <= largest)) largest = column;
        }
        return largest;
    }
    const i64 worth = ceil_div(n, ceil_div(nrmmax_least_per_piece, std::max<i64>(m, 1)));
    const Crew crew(std::min<i64>(worth, vok_serv_get_max_threads()),
                    double(m) * double(n) * nrmmax_nanoseconds_per_entry);
    const i64 pieces = crew.threads() > 1 ? std::min(worth, 4 * crew.threads()) : 1;
    run_parallel(pieces, [=](i64 piece) {
        const Slice columns = slice_even(n, pieces, piece);
        for (i64 j = columns.first; j < columns.first + columns.size; ++j)
            work[j] = core::largest_magnitude(m, a + j * lda);
    });
    return core::lange('M', n, 1, work, std::max<i64>(n, 1), static_cast<Real<T>*>(nullptr));
}

}  // namespace vok::lapack
