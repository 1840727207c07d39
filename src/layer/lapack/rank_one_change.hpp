// The step of divide and conquer that finds eigenvalues and eigenvectors: those of two halves are known, and what
// couples them is a change of rank one.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace vok::lapack {

// A power of 2 near x, which numbers can be divided by without an error; 1 if there is none.
template <class R> R binary_unit(R x) { return x > 0 && std::isfinite(x) ? std::exp2(std::logb(x)) : R(1); }

// The matrix diag(p) + rho w w', for at least one pole p_i, in ascending order, and the weights w. Its eigenvalues are
// the roots lambda_j of the secular equation
//
//     f(lambda) = 1 + rho sum_i w_i^2 / (p_i - lambda) = 0.
//
// First all roots are found, then all weights renewed, and then all vectors formed. Each of these steps can be cut. In
// between, column j of an array of the caller's belongs to root j.
template <class R> class RankOneChange {
public:
    RankOneChange(i64 size, R rho, const R* poles, R* weights)
        : size_(size), rho_(rho), poles_(poles), weights_(weights)
    {
    }

    // False if the root wasn't found.
    bool find_root(i64 j, R* column, R* root) const
    {
        i64 info;
        core::laed4(size_, j + 1, poles_, weights_, column, rho_, root, &info);
        if (has_differences()) *root = renew_differences(j, column);
        return info == 0;
    }

    // The weights for which the roots as they were found are exact, which makes the eigenvectors orthogonal:
    //
    //     -rho w_i^2 = prod_j (p_i - lambda_j) / prod_(j != i) (p_i - p_j)
    //
    // The factor rho makes no difference to the eigenvectors. This renews `count` weights from `first` on, and has a
    // product for each.
    template <class Column> void renew_weights(i64 first, i64 count, const Column& column, R* products) const
    {
        if (!has_differences()) return;
        std::fill_n(products, count, R(1));
        for (i64 j = 0; j < size_; ++j) {
            const R* const difference = column(j) + first;
            const i64 own = j - first;  // its pole, if that is among them
            const auto divide = [&](i64 from, i64 to) {
                for (i64 i = from; i < to; ++i) products[i] *= difference[i] / (poles_[first + i] - poles_[j]);
            };
            divide(0, std::clamp<i64>(own, 0, count));
            if (own >= 0 && own < count) products[own] *= difference[own];
            divide(std::clamp<i64>(own + 1, 0, count), count);
        }
        for (i64 i = 0; i < count; ++i)
            weights_[first + i] = std::copysign(std::sqrt(-products[i]), weights_[first + i]);
    }

    // Eigenvector j is w_i / (p_i - lambda_j), brought to unit length.
    void form_vector(const R* column, R* vector) const
    {
        if (!has_differences()) {
            std::copy_n(column, size_, vector);
            return;
        }
        for (i64 i = 0; i < size_; ++i) vector[i] = weights_[i] / column[i];
        core::scal(size_, 1 / core::nrm2(size_, vector, 1), vector, 1);
    }

private:
    // A column holds the differences p_i - lambda_j until it becomes a vector. For one or two poles the root finder
    // returns the eigenvector at once.
    bool has_differences() const { return size_ > 2; }

    // In each of its steps the root finder corrects all differences, and those that end small have lost digits by then.
    // So they are formed anew from the one to the nearest pole, a neighbour of the root. With them f isn't quite 0, and
    // Newton's steps, by f / f', correct that one difference. Returns the root.
    R renew_differences(i64 j, R* difference) const
    {
        constexpr int most_steps = 4;
        const i64 nearest = j + 1 < size_ && std::abs(difference[j + 1]) < std::abs(difference[j]) ? j + 1 : j;
        R from_nearest = difference[nearest], correction = 0;
        for (int step = 0; step < most_steps; ++step) {
            from_nearest += correction;
            R f = 1, slope = 0;
#pragma omp simd reduction(+ : f, slope)
            for (i64 i = 0; i < size_; ++i) {
                difference[i] = poles_[i] - poles_[nearest] + from_nearest;
                const R quotient = weights_[i] / difference[i];
                f += rho_ * weights_[i] * quotient;
                slope += rho_ * quotient * quotient;
            }
            correction = f / slope;
            const R change = std::abs(correction / from_nearest);
            if (!(change > 4 * std::numeric_limits<R>::epsilon() && change < R(0.5))) break;
        }
        return poles_[nearest] - from_nearest;
    }

    const i64 size_;
    const R rho_;
    const R* const poles_;
    R* const weights_;
};

}  // namespace vok::lapack
