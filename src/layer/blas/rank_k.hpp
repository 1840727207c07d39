// Updates of one triangle of C by a product: rank-k, rank-2k and the triangle of a general product. The
// triangle is cut into square tiles, or k into chunks when C is small and k is long.
#pragma once

#include <vok/core_blas.h>

#include <cmath>
#include <type_traits>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/names.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"
#include "layer/blas/gemm.hpp"
#include "layer/blas/work.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::blas {

// op(A) as it enters the product: n rows, k columns.
template <class T> struct Factor {
    char trans;
    const T* data;
    i64 ld;

    const T* at(i64 row, i64 depth) const
    {
        return as_stored(trans) ? data + row + depth * ld : data + depth + row * ld;
    }
    bool fits(i64 rows, i64 depth) const { return ld >= (as_stored(trans) ? rows : depth); }
};

// Each update knows two ways to compute a part of C from some of k: `triangle` does a block on the
// diagonal, `rectangle` a block beside it. The Hermitian updates are those with a real beta.
template <class T, class Beta> constexpr char mirror_of(char trans)
{
    return !as_stored(trans) ? 'N' : std::is_same_v<T, Beta> ? 'T' : 'C';
}

// Complex symmetric updates know no conjugation, and Hermitian ones no plain transposition.
template <class T, class Beta> constexpr bool suits_update(char trans)
{
    if (!is_complex<T> || as_stored(trans)) return is_operation(trans);
    return is(trans, std::is_same_v<T, Beta> ? 'T' : 'C');
}

template <class T, class S> struct RankK {  // C = alpha * A * A' + beta * C
    char uplo;
    i64 n, k;
    S alpha;
    Factor<T> a;
    S beta;
    T* c;
    i64 ldc;

    bool fits() const { return suits_update<T, S>(a.trans) && a.fits(n, k) && ldc >= n; }
    void triangle(Slice rows, Slice depth, S beta, T* c, i64 ldc) const
    {
        const T* const part = a.at(rows.first, depth.first);
        if constexpr (std::is_same_v<T, S>)
            core::syrk(uplo, a.trans, rows.size, depth.size, alpha, part, a.ld, beta, c, ldc);
        else
            core::herk(uplo, a.trans, rows.size, depth.size, alpha, part, a.ld, beta, c, ldc);
    }
    void rectangle(Slice rows, Slice columns, T* c) const
    {
        core::gemm(a.trans, mirror_of<T, S>(a.trans), rows.size, columns.size, k, T(alpha), a.at(rows.first, 0), a.ld,
                   a.at(columns.first, 0), a.ld, T(beta), c, ldc);
    }
};

template <class T, class S> struct Rank2K {  // C = alpha * A * B' + alpha' * B * A' + beta * C
    char uplo;
    i64 n, k;
    T alpha;
    Factor<T> a, b;
    S beta;
    T* c;
    i64 ldc;

    bool fits() const { return suits_update<T, S>(a.trans) && a.fits(n, k) && b.fits(n, k) && ldc >= n; }
    void triangle(Slice rows, Slice depth, S beta, T* c, i64 ldc) const
    {
        const T *const a_part = a.at(rows.first, depth.first), *const b_part = b.at(rows.first, depth.first);
        if constexpr (std::is_same_v<T, S>)
            core::syr2k(uplo, a.trans, rows.size, depth.size, alpha, a_part, a.ld, b_part, b.ld, beta, c, ldc);
        else
            core::her2k(uplo, a.trans, rows.size, depth.size, alpha, a_part, a.ld, b_part, b.ld, beta, c, ldc);
    }
    void rectangle(Slice rows, Slice columns, T* c) const
    {
        const char mirror = mirror_of<T, S>(a.trans);
        const T second_alpha = std::is_same_v<T, S> ? alpha : conjugate(alpha);
        core::gemm(a.trans, mirror, rows.size, columns.size, k, alpha, a.at(rows.first, 0), a.ld,
                   b.at(columns.first, 0), b.ld, T(beta), c, ldc);
        core::gemm(a.trans, mirror, rows.size, columns.size, k, second_alpha, b.at(rows.first, 0), b.ld,
                   a.at(columns.first, 0), a.ld, T(1), c, ldc);
    }
};

template <class T> struct GeneralTriangle {  // C = alpha * A * B + beta * C; b is B transposed
    char uplo, transb;
    i64 n, k;
    T alpha;
    Factor<T> a, b;
    T beta;
    T* c;
    i64 ldc;

    bool fits() const
    {
        return is_operation(a.trans) && is_operation(transb) && a.fits(n, k) && b.fits(n, k) && ldc >= n;
    }
    void triangle(Slice rows, Slice depth, T beta, T* c, i64 ldc) const
    {
        core::gemmt(uplo, a.trans, transb, rows.size, depth.size, alpha, a.at(rows.first, depth.first), a.ld,
                    b.at(rows.first, depth.first), b.ld, beta, c, ldc);
    }
    void rectangle(Slice rows, Slice columns, T* c) const
    {
        core::gemm(a.trans, transb, rows.size, columns.size, k, alpha, a.at(rows.first, 0), a.ld,
                   b.at(columns.first, 0), b.ld, beta, c, ldc);
    }
};

// Columns of a triangle that hold an equal share of its elements.
inline Slice triangle_band(bool upper, i64 n, i64 pieces, i64 piece)
{
    const double share = double(n * (n + 1) / 2 / pieces);
    const auto columns_holding = [&](i64 shares) {
        return shares == pieces ? n : i64(std::sqrt(8 * share * double(shares) + 1) * 0.5 - 0.5);
    };
    if (upper) return {columns_holding(piece), columns_holding(piece + 1) - columns_holding(piece)};
    const i64 first = n - columns_holding(pieces - piece);
    return {first, n - columns_holding(pieces - piece - 1) - first};
}

// C is small and k is long: each piece does a chunk of k, the first into C and the others into a matrix of
// their own, and then adds a band of those matrices to C.
template <class Update, class T> void update_chunk(const Update& u, T* partial, i64 pieces, i64 piece)
{
    const Slice depth = slice_even(u.k, pieces, piece);
    if (piece == 0) return u.triangle({0, u.n}, depth, u.beta, u.c, u.ldc);
    u.triangle({0, u.n}, depth, 0, partial + (piece - 1) * u.n * u.n, u.n);
}

template <class Update, class T> void add_chunks(const Update& u, const T* partial, i64 pieces, i64 piece)
{
    const bool upper = is(u.uplo, 'U');
    const i64 n = u.n;
    const Slice columns = triangle_band(upper, n, pieces, piece);
    for (i64 j = columns.first; j < columns.first + columns.size; ++j)
        for (i64 i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) {
            T sum = partial[i + j * n];
            for (i64 other = 1; other < pieces - 1; ++other) sum += partial[other * n * n + i + j * n];
            u.c[i + j * u.ldc] += sum;
        }
}

// False when there is no memory for the workspace; C is untouched then.
template <class Update> bool update_by_chunks(const Update& u, i64 pieces, const char* routine)
{
    using T = std::remove_pointer_t<decltype(u.c)>;
    const Buffer<T> partial((pieces - 1) * u.n * u.n);
    if (!partial.or_warn(routine_name<T>(routine).c_str())) return false;

    run_parallel(pieces, [&](i64 piece) { update_chunk(u, partial.data(), pieces, piece); });
    run_parallel(pieces, [&](i64 piece) { add_chunks(u, partial.data(), pieces, piece); });
    return true;
}

constexpr i64 tile_step = 16;

// One of the parts of a side; they start where it suits the kernels.
constexpr Slice tile_side(i64 n, i64 edge, i64 place) { return slice_in_units(n, tile_step, edge, place); }

// The triangle in tiles. A side has two places for each level. A tile beside the diagonal takes both places of a level,
// as far as they lie in the triangle: tall tiles need less packing. The small ones on the diagonal come last and fill
// the gaps.
template <class Update> void update_by_tiles(const Update& u, i64 levels, i64 threads)
{
    const i64 edge = 2 * levels, beside_diagonal = levels * levels;
    const auto place = [&](i64 i) { return tile_side(u.n, edge, is(u.uplo, 'U') ? edge - 1 - i : i); };
    run_parallel(beside_diagonal + edge, threads, [&](i64 piece) {
        if (piece >= beside_diagonal) {
            const Slice rows = place(piece - beside_diagonal);
            return u.triangle(rows, {0, u.k}, u.beta, u.c + rows.first * (u.ldc + 1), u.ldc);
        }
        // The longest level comes first. Level l has 2 l + 1 tiles, one for each column that reaches it.
        const i64 left = beside_diagonal - 1 - piece, level = i64(std::sqrt(left)), column = left - level * level;
        const Slice columns = place(column), near = place(std::max(2 * level, column + 1)), far = place(2 * level + 1);
        const i64 top = std::min(near.first, far.first);
        const Slice rows{top, std::max(near.first + near.size, far.first + far.size) - top};
        u.rectangle(rows, columns, u.c + rows.first + columns.first * u.ldc);
    });
}

// Narrower tiles keep the kernel from its full speed.
constexpr i64 least_tile_edge = 32;

template <class Update> void update_triangle(const Update& u, double work, const char* routine)
{
    const auto update_here = [&] { u.triangle({0, u.n}, {0, u.k}, u.beta, u.c, u.ldc); };
    const bool known = is(u.uplo, 'U') || is(u.uplo, 'L');
    if (threads_worth(work) == 1 || !known || !u.fits()) return update_here();  // the kernel refuses what doesn't fit
    const Crew crew = crew_for(work);
    const i64 threads = crew.threads();
    if (threads == 1) return update_here();

    // Adding the chunks up pays when C is small and they are longer than its side.
    if (u.n <= longest_side_for_chunks && u.k / threads >= u.n && update_by_chunks(u, threads, routine)) return;
    // So a thread's share is about four places.
    const i64 levels = std::min(i64(std::ceil(std::sqrt(2 * threads))), u.n / (2 * least_tile_edge));
    if (levels < 1) return update_here();
    update_by_tiles(u, levels, threads);
}

template <class T> void syrk(char uplo, char trans, i64 n, i64 k, T alpha, const T* a, i64 lda, T beta, T* c, i64 ldc)
{
    update_triangle(RankK<T, T>{uplo, n, k, alpha, {trans, a, lda}, beta, c, ldc}, work_of<T>(n, n, k) / 2, "SYRK");
}

template <class T>
void herk(char uplo, char trans, i64 n, i64 k, Real<T> alpha, const T* a, i64 lda, Real<T> beta, T* c, i64 ldc)
{
    update_triangle(RankK<T, Real<T>>{uplo, n, k, alpha, {trans, a, lda}, beta, c, ldc}, work_of<T>(n, n, k) / 2,
                    "HERK");
}

template <class T>
void syr2k(char uplo, char trans, i64 n, i64 k, T alpha, const T* a, i64 lda, const T* b, i64 ldb, T beta, T* c,
           i64 ldc)
{
    update_triangle(Rank2K<T, T>{uplo, n, k, alpha, {trans, a, lda}, {trans, b, ldb}, beta, c, ldc},
                    work_of<T>(n, n, k), "SYR2K");
}

template <class T>
void her2k(char uplo, char trans, i64 n, i64 k, T alpha, const T* a, i64 lda, const T* b, i64 ldb, Real<T> beta, T* c,
           i64 ldc)
{
    update_triangle(Rank2K<T, Real<T>>{uplo, n, k, alpha, {trans, a, lda}, {trans, b, ldb}, beta, c, ldc},
                    work_of<T>(n, n, k), "HER2K");
}

template <class T>
void gemmt(char uplo, char transa, char transb, i64 n, i64 k, T alpha, const T* a, i64 lda, const T* b, i64 ldb, T beta,
           T* c, i64 ldc)
{
    const Factor<T> b_transposed{as_stored(transb) ? 'T' : 'N', b, ldb};
    update_triangle(GeneralTriangle<T>{uplo, transb, n, k, alpha, {transa, a, lda}, b_transposed, beta, c, ldc},
                    work_of<T>(n, n, k) / 2, "GEMMT");
}

}  // namespace vok::blas
