// Factorizations of many small matrices at once, in the compact format. What depends on a value is
// decided for each matrix of a pack by itself.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/blas/compact.hpp"

namespace vok::core {

template <class T, i64 lanes> using CompactMatrix = Strided<GroupEntry<T, lanes>>;

// Keeps in `info` the first position that any of the matrices reports.
inline void note_position(i64* info, bool bad, i64 position)
{
    if (bad && (*info == 0 || position < *info)) *info = position;
}

// L U without interchanges. info names the first zero pivot.
template <class T, i64 lanes>
void compact_getrfnp(const CompactMatrix<T, lanes>& a, i64 m, i64 n, i64 matrices, i64* info)
{
    for (i64 k = 0; k < std::min(m, n); ++k) {
        const auto pivot = a.at(k, k);
        const Divisor<T, lanes> divisor(pivot);
        for (i64 l = 0; l < matrices; ++l) note_position(info, pivot.get(l) == T(0), k + 1);
        for (i64 i = k + 1; i < m; ++i) a.at(i, k) = divisor.divide(a.at(i, k));
        for (i64 j = k + 1; j < n; ++j) {
            const auto factor = a.at(k, j);
            for (i64 i = k + 1; i < m; ++i) a.at(i, j) = a.at(i, j) - a.at(i, k) * factor;
        }
    }
}

// The inverse out of L and U: both are inverted in place, and then multiplied. The product's entries that
// lie in row or column s need only what lies there or beyond, so it can replace its factors.
template <class T, i64 lanes> void compact_getrinp(const CompactMatrix<T, lanes>& a, i64 n, i64 matrices, i64* info)
{
    using Entry = GroupEntry<T, lanes>;
    const Entry zero = Entry::all(T(0));
    // The sum of a(i, k) a(k, j) for k from `first` on.
    const auto add_products = [&](Entry sum, i64 i, i64 j, i64 first, i64 last) {
        for (i64 k = first; k < last; ++k) sum = sum + a.at(i, k) * a.at(k, j);
        return sum;
    };
    // X = U^-1: x_jj = 1 / u_jj, x_ij = -(sum of x_ik u_kj for i <= k < j) / u_jj
    for (i64 j = 0; j < n; ++j) {
        const Entry diagonal = a.at(j, j);
        const Divisor<T, lanes> divisor(diagonal);
        for (i64 l = 0; l < matrices; ++l) note_position(info, diagonal.get(l) == T(0), j + 1);
        for (i64 i = 0; i < j; ++i) a.at(i, j) = zero - divisor.divide(add_products(zero, i, j, i, j));
        a.at(j, j) = divisor.divide(Entry::all(T(1)));
    }
    // Y = L^-1: y_ij = -(l_ij + sum of y_ik l_kj for j < k < i)
    for (i64 j = n - 1; j >= 0; --j)
        for (i64 i = n - 1; i > j; --i) a.at(i, j) = zero - add_products(a.at(i, j), i, j, j + 1, i);
    for (i64 s = 0; s < n; ++s) {
        for (i64 j = 0; j < s; ++j) a.at(s, j) = add_products(zero, s, j, s, n);
        for (i64 i = 0; i <= s; ++i) a.at(i, s) = add_products(a.at(i, s), i, s, s + 1, n);
    }
}

// Square roots in one register. The compiler takes them from a loop one by one, for the sake of errno.
template <class V> V root_of(V x)
{
    using R = std::remove_cvref_t<decltype(x[0])>;
    if constexpr (sizeof(V) == 32 && sizeof(R) == 4)
        return _mm256_sqrt_ps(x);
    else if constexpr (sizeof(V) == 32)
        return _mm256_sqrt_pd(x);
    else if constexpr (sizeof(V) == 16 && sizeof(R) == 4)
        return _mm_sqrt_ps(x);
    else if constexpr (sizeof(V) == 16)
        return _mm_sqrt_pd(x);
    else
        return V{std::sqrt(x[0])};
}

// L L^H in the lower triangle. info names the first minor that isn't positive definite.
template <class T, i64 lanes> void compact_potrf(const CompactMatrix<T, lanes>& a, i64 n, i64 matrices, i64* info)
{
    using Entry = GroupEntry<T, lanes>;
    for (i64 k = 0; k < n; ++k) {
        const auto rows = a.from(k, 0);  // those from k on
        for_products<4, 1>(n - k, 1, k, rows, rows.with(VOK_COMPACT_CONJUGATE_TRANSPOSE),
                           [&](i64 i, i64, int r, const auto& sum) {
                               Entry& entry = rows.at(i, k);
                               entry.set_slice(r, entry.slice(r) - sum);
                           });
        Entry& diagonal = a.at(k, k);
        for (i64 l = 0; l < matrices; ++l) note_position(info, !(std::real(diagonal.get(l)) > 0), k + 1);
        GroupEntry<Real<T>, lanes> reciprocal;  // of a root, which is never so small that this overflows
        unrolled<int(Entry::registers)>([&](int r) {
            const auto root = root_of(diagonal.part[0][r]);
            diagonal.part[0][r] = root;
            if constexpr (is_complex<T>) diagonal.part[1][r] = typename Entry::Register();
            reciprocal.part[0][r] = 1 / root;
        });
        for (i64 i = k + 1; i < n; ++i) a.at(i, k) = scaled(a.at(i, k), reciprocal);
    }
}

// Makes the reflector that takes column k below the diagonal to 0, and leaves R's entry and the reflector there. For a
// column (alpha, x) that is
//
//     H = I - tau v v',  v = (1, x / (alpha - beta)),  tau = (beta - alpha) / beta,  |beta| = |(alpha, x)|
template <class T, i64 lanes>
void compact_reflector(const CompactMatrix<T, lanes>& a, i64 m, i64 k, GroupEntry<T, lanes>& tau)
{
    using R = Real<T>;
    // Measured against the largest entry, so that no square overflows and none that counts vanishes.
    GroupEntry<T, lanes>& diagonal = a.at(k, k);
    GroupEntry<R, lanes> below = GroupEntry<R, lanes>::all(0);
    for (i64 i = k + 1; i < m; ++i) below = size_of(a.at(i, k), below);
    const auto largest = size_of(diagonal, size_of(below, GroupEntry<R, lanes>::all(std::numeric_limits<R>::min())));
    const Divisor<R, lanes> by_largest(largest);
    R square[lanes] = {};
    for (i64 i = k + 1; i < m; ++i) {
        const auto entry = by_largest.divide(a.at(i, k));
        for (i64 l = 0; l < lanes; ++l) square[l] += std::norm(entry.get(l));
    }
    // A reflector with the few digits of denormal numbers wouldn't be unitary.
    const auto& scale = by_largest.scale;
    const auto first = by_largest.divide(diagonal), alphas = scaled(diagonal, scale);
    auto differences = GroupEntry<T, lanes>::all(T(1));
    tau = GroupEntry<T, lanes>::all(T(0));
    for (i64 l = 0; l < lanes; ++l) {
        const T alpha = alphas.get(l);
        // A column that is done as it is. A small entry may be missing in the sum of squares, a NaN in the maximum.
        if (below.get(l) == 0 && square[l] == 0 && std::imag(alpha) == 0) continue;
        const R length = largest.get(l) * scale.get(l) * std::sqrt(square[l] + std::norm(first.get(l)));
        const R beta = std::real(alpha) < 0 ? length : -length;
        diagonal.set(l, T(beta / scale.get(l)));
        tau.set(l, (beta - alpha) / beta);
        differences.set(l, alpha - beta);
    }
    const Divisor<T, lanes> divisor(differences);
    for (i64 i = k + 1; i < m; ++i) a.at(i, k) = divisor.divide(scaled(a.at(i, k), scale));
}

// R and the reflectors as geqrf leaves them.
template <class T, i64 lanes>
void compact_geqrf(const CompactMatrix<T, lanes>& a, i64 m, i64 n, GroupEntry<T, lanes>* tau)
{
    using Entry = GroupEntry<T, lanes>;
    for (i64 k = 0; k < std::min(m, n); ++k) {
        compact_reflector(a, m, k, tau[k]);
        for (i64 j = k + 1; j < n; ++j) {
            Entry sum = a.at(k, j);
            for (i64 i = k + 1; i < m; ++i) sum = sum + conjugate(a.at(i, k)) * a.at(i, j);
            sum = sum * conjugate(tau[k]);
            a.at(k, j) = a.at(k, j) - sum;
            for (i64 i = k + 1; i < m; ++i) a.at(i, j) = a.at(i, j) - a.at(i, k) * sum;
        }
    }
}

}  // namespace vok::core
