// Matrices as single entries (COO).
#include <vok/spblas.h>

#include "core/sparse/entry_rows.hpp"
#include "layer/spblas/drivers.hpp"
#include "layer/spblas/letters.hpp"

namespace vok::spblas {

template <class T, class I>
void coomv(char transa, i64 m, i64 k, T alpha, const char* matdescra, const T* val, const I* rowind, const I* colind,
           i64 nnz, const T* x, T beta, T* y)
{
    const Letters letters = product_letters(transa, matdescra);
    if (!letters.is_listed) return scale(letters.form.transpose ? k : m, 1, beta, ByColumns<T>{y, 0});
    multiply(Coo<T, I>{m, k, val, rowind, colind, nnz, !letters.zero_based}, letters.form, alpha, x, beta, y);
}

// A product of dense matrices by columns reads all entries once for every few columns. While the matrices stay in
// the cache, it is faster to turn them, so that each entry is read once and meets a whole row.
constexpr i64 most_scratch_bytes = 512 << 10, least_scratch_columns = 4, least_entries_per_row = 3;

// False when the product isn't worth it or there is no memory; C is untouched then.
template <class T, class I>
bool multiply_turned(const Coo<T, I>& a, const Form& form, i64 n, T alpha, const ByColumns<const T>& b, T beta,
                     const ByColumns<T>& c)
{
    const i64 longest = std::max(a.rows, a.columns);
    if (form.kind != Kind::general || n < least_scratch_columns ||
        longest > most_scratch_bytes / i64(2 * sizeof(T)) / n || a.count <= least_entries_per_row * longest)
        return false;
    const i64 rows = form.transpose ? a.columns : a.rows, depth = form.transpose ? a.rows : a.columns;
    const Buffer<T> scratch((rows + depth) * n);
    if (!scratch) return false;
    const ByRows<T> sums{scratch.data(), n}, turned{scratch.data() + rows * n, n};
    std::fill_n(sums.data, rows * n, T(0));
    each_entry(b, depth, n, [&](i64 i, i64 j) { turned(i, j) = b(i, j); });
    core::sparse::add_entries_times_rows(a, form, turned.data, sums.data, n);
    each_entry(c, rows, n, [&](i64 i, i64 j) {
        c(i, j) = core::sparse::updated(core::sparse::times(alpha, sums(i, j)), beta, c(i, j));
    });
    return true;
}

template <class T, class I>
void coomm(char transa, i64 m, i64 n, i64 k, T alpha, const char* matdescra, const T* val, const I* rowind,
           const I* colind, i64 nnz, const T* b, i64 ldb, T beta, T* c, i64 ldc)
{
    const Letters letters = product_letters(transa, matdescra);
    if (!letters.is_listed) return;
    const Coo<T, I> a{m, k, val, rowind, colind, nnz, !letters.zero_based};
    if (!letters.zero_based && multiply_turned(a, letters.form, n, alpha, {b, ldb}, beta, {c, ldc})) return;
    multiply(a, letters.form, letters.zero_based, n, alpha, b, ldb, beta, c, ldc);
}

template <class T, class I>
void coosv(char transa, i64 m, T alpha, const char* matdescra, const T* val, const I* rowind, const I* colind, i64 nnz,
           const T* x, T* y)
{
    const Letters letters = solve_letters(transa, matdescra);
    solve(Coo<T, I>{m, m, val, rowind, colind, nnz, !letters.zero_based}, letters.form, alpha, x, y);
}

template <class T, class I>
void coosm(char transa, i64 m, i64 n, T alpha, const char* matdescra, const T* val, const I* rowind, const I* colind,
           i64 nnz, const T* b, i64 ldb, T* c, i64 ldc)
{
    const Letters letters = solve_letters(transa, matdescra);
    solve(Coo<T, I>{m, m, val, rowind, colind, nnz, !letters.zero_based}, letters.form, letters.zero_based, n, alpha, b,
          ldb, c, ldc);
}

template <class T, class I>
void coogemv(i64 base, char transa, i64 m, const T* val, const I* rowind, const I* colind, i64 nnz, const T* x, T* y)
{
    multiply(Coo<T, I>{m, m, val, rowind, colind, nnz, base}, general(transa), T(1), x, T(0), y);
}

template <class T, class I>
void coosymv(i64 base, char uplo, i64 m, const T* val, const I* rowind, const I* colind, i64 nnz, const T* x, T* y)
{
    multiply(Coo<T, I>{m, m, val, rowind, colind, nnz, base}, symmetric(uplo), T(1), x, T(0), y);
}

template <class T, class I>
void cootrsv(i64 base, char uplo, char transa, char diag, i64 m, const T* val, const I* rowind, const I* colind,
             i64 nnz, const T* x, T* y)
{
    solve(Coo<T, I>{m, m, val, rowind, colind, nnz, base}, triangular(uplo, transa, diag), T(1), x, y);
}

}  // namespace vok::spblas

extern "C" {

#define VOK_FILE <vok/rows/spblas_coo.inc>
#include "layer/spblas/export_rows.h"

}  // extern "C"
