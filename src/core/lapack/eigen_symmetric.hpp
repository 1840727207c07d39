// Shares of a symmetric or Hermitian matrix's product with a vector. Fetching
// the matrix takes longer than the arithmetic, so each stored entry serves for
// itself and for its mirror image at once.
#pragma once

#include <algorithm>

#include "common/split.hpp"
#include "core/lapack/eigen_vectors.hpp"

namespace vok::core {

// y += x[k] a[k] for some columns a[k] of the same rows, and sums[k] = their
// products with x, conj(x)' a[k].
template <class T, i64 count>
void multiply_columns(i64 rows, const T* a, i64 lda, Turned<T> x, const T* factors, Collected<T> y, T* sums)
{
    using R = Real<T>;
    static_assert(count == (is_complex<T> ? 2 : 4));
    const R *const direct = reals(x.x), *const a0 = reals(a), *const a1 = reals(a + lda);
    R* const sum = reals(y.x);
    if constexpr (is_complex<T>) {
        const R* const turned = reals(x.ix);
        R* const sum_of_im = reals(y.ix);
        const R re_factor0 = factors[0].real(), im_factor0 = factors[0].imag();
        const R re_factor1 = factors[1].real(), im_factor1 = factors[1].imag();
        R re0 = 0, im0 = 0, re1 = 0, im1 = 0;
#pragma omp simd reduction(+ : re0, im0, re1, im1)
        for (i64 i = 0; i < 2 * rows; ++i) {
            re0 += direct[i] * a0[i];
            im0 += turned[i] * a0[i];
            re1 += direct[i] * a1[i];
            im1 += turned[i] * a1[i];
            sum[i] += re_factor0 * a0[i] + re_factor1 * a1[i];
            sum_of_im[i] += im_factor0 * a0[i] + im_factor1 * a1[i];
        }
        sums[0] = {re0, im0};
        sums[1] = {re1, im1};
    } else {
        const R *const a2 = a + 2 * lda, *const a3 = a + 3 * lda;
        const R factor0 = factors[0], factor1 = factors[1], factor2 = factors[2], factor3 = factors[3];
        R sum0 = 0, sum1 = 0, sum2 = 0, sum3 = 0;
#pragma omp simd reduction(+ : sum0, sum1, sum2, sum3)
        for (i64 i = 0; i < rows; ++i) {
            sum0 += direct[i] * a0[i];
            sum1 += direct[i] * a1[i];
            sum2 += direct[i] * a2[i];
            sum3 += direct[i] * a3[i];
            sum[i] += factor0 * a0[i] + factor1 * a1[i] + factor2 * a2[i] + factor3 * a3[i];
        }
        sums[0] = sum0;
        sums[1] = sum1;
        sums[2] = sum2;
        sums[3] = sum3;
    }
}

// y += what the given columns of A's stored triangle contribute to A x.
template <class T>
void multiply_triangle(bool upper, i64 n, const T* a, i64 lda, Slice columns, Turned<T> x, Collected<T> y)
{
    constexpr i64 together = is_complex<T> ? 2 : 4;
    const i64 end = columns.first + columns.size;
    for (i64 j = columns.first; j < end; j += together) {
        const i64 next = std::min(j + together, end);
        // The square on the diagonal.
        for (i64 k = j; k < next; ++k) {
            const T* const column = a + k * lda;
            T sum = std::real(column[k]) * x.x[k];
            for (i64 i = upper ? j : k + 1; i < (upper ? k : next); ++i) {
                sum += product(conjugate(column[i]), x.x[i]);
                y.x[i] += product(column[i], x.x[k]);
            }
            y.x[k] += sum;
        }
        // The rows that all of these columns have.
        const i64 first = upper ? 0 : next, rows = upper ? j : n - next;
        const T* const start = a + first + j * lda;
        T sums[together];
        const bool all = next - j == together && (!is_complex<T> || x.ix);
        if (all) multiply_columns<T, together>(rows, start, lda, x.from(first), x.x + j, y.from(first), sums);
        for (i64 k = 0; !all && k < next - j; ++k) {
            sums[k] = dot(rows, x.from(first), start + k * lda);
            y.from(first).add(rows, x.x[j + k], start + k * lda);
        }
        for (i64 k = 0; k < next - j; ++k) y.x[j + k] += conjugate(sums[k]);
    }
}

}  // namespace vok::core
