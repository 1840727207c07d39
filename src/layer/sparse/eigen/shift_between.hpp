// A shift s with values e on both sides, where  K = scale A - s B  isn't definite.
//
// Krylov-Schur needs a symmetric operator all the same. It gets one by the halves of a definite matrix K + d B, which
// is L L^T:  inv(L) (B + d B inv(K) B) inv(L)^T  has the eigenvalues 1 / (e - s). The definite matrix should lie far
// out, where it is little but d B: near a value, L is nearly singular and spoils all others.
#pragma once

#include "layer/sparse/eigen/factors.hpp"
#include "layer/sparse/eigen/shifted_factor.hpp"

namespace vok::sparse::eigen {

template <class T> class ShiftBetween final : public Halves<T> {
public:
    ShiftBetween(ShiftedFactor<T>& definite, const Matrix<T>* b, T shift)
        : definite_(definite), b_(b), distance_(shift - definite.shift), factors_(definite.matrix(shift))
    {
        this->scale = definite.scale;
        this->shift = shift;
    }

    i64 values_below() const
    {
        return factors_.is_singular() ? -1 : factors_.triangle().order() - factors_.positive_eigenvalues();
    }

    // A step of inverse iteration, x := inv(K) B x, takes out what L has left of other vectors.
    void improve(T* columns, i64 count)
    {
        Array<T> x(columns, columns + count * factors_.triangle().order());
        weigh(x, count);
        factors_.solve(x.data(), count);
        std::ranges::copy(x, columns);
    }

    void solve_lower(T* columns, i64 count) override
    {
        Array<T> x(columns, columns + count * factors_.triangle().order());
        factors_.solve(x.data(), count);
        weigh(x, count);
        core::axpy(i64(x.size()), distance_, x.data(), 1, columns, 1);
        definite_.solve_lower(columns, count);
    }
    void solve_upper(T* columns, i64 count) override { definite_.solve_upper(columns, count); }

private:
    void weigh(Array<T>& x, i64 count)
    {
        if (!b_) return;
        Array<T> image(x.size());
        b_->multiply(VOK_SPARSE_NON_TRANSPOSE, x.data(), image.data(), count, VOK_SPARSE_COLUMN_MAJOR);
        x.swap(image);
    }

    ShiftedFactor<T>& definite_;
    const Matrix<T>* const b_;
    const T distance_;
    Factors<T> factors_;
};

}  // namespace vok::sparse::eigen
