// A pencil whose unknowns have one unit.
#pragma once

#include <cmath>

#include "layer/sparse/eigen/matrix.hpp"

namespace vok::sparse::eigen {

// Unknowns in different units make B^-1 A far from symmetric in the Euclidean product, where its small eigenvalues
// drown. These powers of 2 bring the diagonal of B near 1.
template <class T> Array<int> balancing_powers(const Triangle<T>& b)
{
    Array<int> powers(size_t(b.order()), 0);
    for (size_t i = 0; i < powers.size(); ++i) {
        T diagonal = 0;
        for (i64 p = b.ia[i] - 1; p < b.ia[i + 1] - 1; ++p)
            if (b.ja[size_t(p)] == i64(i) + 1) diagonal += b.a[size_t(p)];
        if (diagonal > 0 && std::isfinite(diagonal)) powers[i] = -std::ilogb(diagonal) / 2;
    }
    return powers;
}

template <class T> struct ScaledPencil {
    const Array<int> powers;
    const std::unique_ptr<Matrix<T>> a, b;

    ScaledPencil(const Matrix<T>& left, const Matrix<T>& right)
        : powers(balancing_powers(right.triangle())), a(left.scaled(powers)), b(right.scaled(powers))
    {
    }

    // Turns so many vectors into those of the caller's pencil. Their lengths in the product of B stay as they are.
    void scale_back(T* vectors, i64 count) const
    {
        const i64 n = i64(powers.size());
        for (i64 i = 0; i < count; ++i)
            for (i64 j = 0; j < n; ++j) vectors[i * n + j] = std::ldexp(vectors[i * n + j], powers[size_t(j)]);
    }
};

}  // namespace vok::sparse::eigen
