// Symmetric test matrices, and eigenvalues to compare by.
#pragma once

#include <vok/core_lapack.h>

#include "support.hpp"

namespace vok::test {

// A full Hermitian matrix whose entries further than `band` from the diagonal are zero.
template <class T> std::vector<T> hermitian_matrix(i64 n, i64 band, unsigned seed = 1)
{
    auto a = random_values<T>(n * n, seed);
    for (i64 j = 0; j < n; ++j)
        for (i64 i = j; i < n; ++i) {
            T& below = a[size_t(i + j * n)];
            if (i == j) below = std::real(below);
            if (i - j > band) below = 0;
            a[size_t(j + i * n)] = conjugate(below);
        }
    return a;
}

// Eigenvalues of the tridiagonal matrix with the diagonal d and e beside it, in ascending order.
template <class R> std::vector<R> tridiagonal_eigenvalues(std::vector<R> d, std::vector<R> e)
{
    i64 info;
    core::sterf(i64(d.size()), d.data(), e.data(), &info);
    EXPECT_EQ(info, 0);
    return d;
}

template <class T> std::vector<Real<T>> hermitian_eigenvalues(i64 n, std::vector<T> a)
{
    std::vector<Real<T>> d(static_cast<size_t>(n)), e(d);
    std::vector<T> tau(static_cast<size_t>(n)), work(static_cast<size_t>(64 * n));
    i64 info;
    core::sytrd('L', n, a.data(), n, d.data(), e.data(), tau.data(), work.data(), 64 * n, &info);
    EXPECT_EQ(info, 0);
    return tridiagonal_eigenvalues(d, e);
}

}  // namespace vok::test
