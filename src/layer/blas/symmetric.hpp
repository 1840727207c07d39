// Products with a symmetric or Hermitian matrix: C is cut into tiles. A tile needs a band of A, whose
// parts beside the diagonal come from the stored triangle, as they are or mirrored.
#pragma once

#include <vok/core_blas.h>

#include "common/letters.hpp"
#include "common/split.hpp"
#include "layer/blas/gemm.hpp"
#include "layer/blas/tiles.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::blas {

template <class T> struct SymmetricProduct {
    char side, uplo;
    i64 m, n;
    T alpha;
    const T* a;
    i64 lda;
    const T* b;
    i64 ldb;
    T beta;
    T* c;
    i64 ldc;

    bool left() const { return is(side, 'L'); }
    i64 order() const { return left() ? m : n; }
};

struct Symmetric {
    static constexpr char mirrored = 'T';
    template <class T> static void multiply(const SymmetricProduct<T>& p)
    {
        core::symm(p.side, p.uplo, p.m, p.n, p.alpha, p.a, p.lda, p.b, p.ldb, p.beta, p.c, p.ldc);
    }
};

struct Hermitian {
    static constexpr char mirrored = 'C';
    template <class T> static void multiply(const SymmetricProduct<T>& p)
    {
        core::hemm(p.side, p.uplo, p.m, p.n, p.alpha, p.a, p.lda, p.b, p.ldb, p.beta, p.c, p.ldc);
    }
};

// A tile takes the band of A that belongs to its rows (from the left) or columns (from the right):
// the part before the diagonal block, that block, and the part after it.
template <class Kind, class T> void multiply_symmetric_tile(const SymmetricProduct<T>& p, Slice rows, Slice columns)
{
    const Slice band = p.left() ? rows : columns;
    T* const c = p.c + rows.first + columns.first * p.ldc;
    T beta = p.beta;
    const auto add_beside_diagonal = [&](i64 first, i64 size) {
        if (size < 1) return;
        const i64 row = p.left() ? band.first : first, column = p.left() ? first : band.first;
        const bool stored = is(p.uplo, 'L') == (row > column);
        const T* const a = stored ? p.a + row + column * p.lda : p.a + column + row * p.lda;
        const char letter = stored ? 'N' : Kind::mirrored;
        if (p.left())
            core::gemm(letter, 'N', rows.size, columns.size, size, p.alpha, a, p.lda,
                       p.b + first + columns.first * p.ldb, p.ldb, beta, c, p.ldc);
        else
            core::gemm('N', letter, rows.size, columns.size, size, p.alpha, p.b + rows.first + first * p.ldb, p.ldb, a,
                       p.lda, beta, c, p.ldc);
        beta = T(1);
    };
    add_beside_diagonal(0, band.first);
    Kind::multiply(SymmetricProduct<T>{p.side, p.uplo, rows.size, columns.size, p.alpha, p.a + band.first * (p.lda + 1),
                                       p.lda, p.b + rows.first + columns.first * p.ldb, p.ldb, beta, c, p.ldc});
    beta = T(1);
    const i64 after = band.first + band.size;
    add_beside_diagonal(after, p.order() - after);
}

template <class Kind, class T> void multiply_symmetric(const SymmetricProduct<T>& p)
{
    // Unknown letters and sizes that don't fit are for the kernel to refuse.
    const bool known = (p.left() || is(p.side, 'R')) && (is(p.uplo, 'L') || is(p.uplo, 'U'));
    const bool fits = p.m > 0 && p.n > 0 && p.lda >= p.order() && p.ldb >= p.m && p.ldc >= p.m;
    const double work = work_of<T>(p.m, p.n, p.order());
    if (threads_worth(work) == 1 || !known || !fits) return Kind::multiply(p);
    const Crew crew = crew_for(work);
    if (crew.threads() == 1) return Kind::multiply(p);

    const auto compute = [&](Slice rows, Slice columns) { multiply_symmetric_tile<Kind>(p, rows, columns); };
    if (!strictly_reproducible()) return run_tiles(p.m, p.n, crew.threads(), compute);
    // Bands of A change the order of the sums, so the strict mode does without them.
    const i64 pieces = crew.threads();
    run_parallel(pieces, [&](i64 piece) {
        const Slice rows = p.left() ? Slice{0, p.m} : slice_even(p.m, pieces, piece);
        const Slice columns = p.left() ? slice_even(p.n, pieces, piece) : Slice{0, p.n};
        if (rows.size > 0 && columns.size > 0) compute(rows, columns);
    });
}

template <class T>
void symm(char side, char uplo, i64 m, i64 n, T alpha, const T* a, i64 lda, const T* b, i64 ldb, T beta, T* c, i64 ldc)
{
    multiply_symmetric<Symmetric>(SymmetricProduct<T>{side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc});
}

template <class T>
void hemm(char side, char uplo, i64 m, i64 n, T alpha, const T* a, i64 lda, const T* b, i64 ldb, T beta, T* c, i64 ldc)
{
    multiply_symmetric<Hermitian>(SymmetricProduct<T>{side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc});
}

}  // namespace vok::blas
