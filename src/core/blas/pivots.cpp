// The LU factorization behind the core doesn't take tiny pivots. Some versions skip a denormal one without a word, and
// others multiply the column below it by its reciprocal, which can be infinite and makes NaNs of zeros. It halves a
// matrix until a few columns are left, and the linker leads it here for these.
#include <vok/types.h>

#include <algorithm>
#include <utility>

#include "core/blas/extremes.hpp"
#include "core/lapack/small_factor.hpp"

namespace vok::core {
namespace {

// Takes the next `width` columns of L off a column of A, whose elements there become those of U. The products are
// summed up first. Else the compiler would fuse each with its subtraction, without rounding it, and where a small
// singular matrix of whole numbers has a pivot of 0, the rounding error of a multiplier would be left.
template <int width, class T> void subtract(i64 m, const T* l, i64 ld, T* x)
{
    T known[width];
    for (int k = 0; k < width; ++k) {
        T sum = T(0);
        for (int before = 0; before < k; ++before) sum += product(l[k + before * ld], known[before]);
        x[k] = known[k] = x[k] - sum;
    }
    for (i64 i = width; i < m; ++i) {
        T sum = T(0);
        for (int k = 0; k < width; ++k) sum += product(l[i + k * ld], known[k]);
        x[i] -= sum;
    }
}

// Rows are counted from 1 in ipiv. Returns the position of the first zero pivot, or 0.
template <class T> i64 factor_columns(i64 m, i64 n, T* a, i64 lda, i64* ipiv)
{
    i64 zero = 0;
    with_widest_vectors([&](auto) {
        for (i64 j = 0; j < n; ++j) {
            T* const x = a + j * lda;
            const i64 before = std::min(j, m);
            for (i64 i = 0; i < before; ++i) std::swap(x[i], x[ipiv[i] - 1]);
            i64 k = 0;  // several columns of L at once, which saves passes over x
            for (; k + 4 <= before; k += 4) subtract<4>(m - k, a + k * (lda + 1), lda, x + k);
            const T* const last = a + k * (lda + 1);
            if (before - k == 3) subtract<3>(m - k, last, lda, x + k);
            if (before - k == 2) subtract<2>(m - k, last, lda, x + k);
            if (before - k == 1) subtract<1>(m - k, last, lda, x + k);
            if (j >= m) continue;

            ipiv[j] = j + own::amax(m - j, x + j, 1);
            const i64 pivot = ipiv[j] - 1;
            if (x[pivot] == T(0)) {
                if (!zero) zero = j + 1;
                continue;
            }
            if (pivot != j)
                for (i64 l = 0; l <= j; ++l) std::swap(a[j + l * lda], a[pivot + l * lda]);
            small::divide(m - j - 1, x + j + 1, x[j]);
        }
    });
    return zero;
}

// The beginning of the record in which that BLAS passes arguments.
template <class T> struct Panel {
    T* a;
    const void* unused;
    i64* ipiv;
    const void* more_unused[3];
    i64 m, n, k, lda;
};

// `columns` are the first one and the end of a diagonal block, whose rows go on to the last one; null for all.
template <class T> i64 factor(const Panel<T>& panel, const i64* columns)
{
    const i64 first = columns ? columns[0] : 0, last = columns ? columns[1] : panel.n;
    i64* const ipiv = panel.ipiv + first;
    const i64 zero = factor_columns(panel.m - first, last - first, panel.a + first * (panel.lda + 1), panel.lda, ipiv);
    for (i64 j = 0; j < std::min(panel.m, last) - first; ++j) ipiv[j] += first;
    return zero;
}

}  // namespace

// CMakeLists.txt names the same functions to the linker.
extern "C" {

#define FACTORIZATION(p, T)                                                                     \
    i64 __wrap_##p##getf2_k(const Panel<T>* panel, const i64*, const i64* columns, T*, T*, i64) \
    {                                                                                           \
        return factor(*panel, columns);                                                         \
    }
FACTORIZATION(s, float)
FACTORIZATION(d, double)
FACTORIZATION(c, vok_complex8)
FACTORIZATION(z, vok_complex16)
}

}  // namespace vok::core
