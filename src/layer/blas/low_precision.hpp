// Products of short numbers and of integers: C is cut into tiles, and the core's kernel computes each. Integers add up
// exactly, so that their depth may be cut as well.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_packed.h>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "core/blas/products.hpp"
#include "core/blas/results.hpp"
#include "layer/blas/gemm.hpp"
#include "layer/blas/tiles.hpp"
#include "layer/blas/vector.hpp"

namespace vok::blas {

// The address of the first row, or column, of an operand's part.
template <class T> const T* row_of_a(char transa, const T* a, i64 lda, i64 row)
{
    return a + (as_stored(transa) ? row : row * lda);
}
template <class T> const T* column_of_b(char transb, const T* b, i64 ldb, i64 column)
{
    return b + (as_stored(transb) ? column * ldb : column);
}

// Products with a vector: ranges of the result, at the most as many as the machine has cores, whatever the thread's
// cap. Smaller ones aren't worth a thread.
constexpr i64 vector_least_range = 32;       // elements of the result
constexpr i64 vector_least_piece = 100'000;  // elements of the matrix

template <class Compute> void for_each_range(i64 length, i64 depth, const Compute& compute)
{
    const i64 cores = i64(vok_serv_get_ncpus()) * vok_serv_get_ncorespercpu();
    const i64 most = std::min(ceil_div(length, vector_least_range), cores);
    const i64 pieces = std::min(std::max<i64>(length * depth / vector_least_piece, 1), most);
    run_parallel(pieces, [&](i64 piece) {
        const Slice range = slice_ceil(length, pieces, piece);
        if (range.size > 0) compute(range);
    });
}

inline void gemv(char trans, i64 m, i64 n, float alpha, const vok_bfloat16* a, i64 lda, const vok_bfloat16* x, i64 incx,
                 float beta, float* y, i64 incy)
{
    const i64 length = as_stored(trans) ? m : n;
    for_each_range(length, as_stored(trans) ? n : m, [=](Slice s) {
        core::gemv(trans, as_stored(trans) ? s.size : m, as_stored(trans) ? n : s.size, alpha,
                   as_stored(trans) ? a + s.first : a + s.first * lda, lda, x, incx, beta, part_of(y, incy, length, s),
                   incy);
    });
}

// Calls compute(rows, columns) for parts of C that suit the core's kernels.
template <class W, class Compute> void for_each_part(i64 m, i64 n, i64 k, const Compute& compute)
{
    if (n == 1) return for_each_range(m, k, [&](Slice rows) { compute(rows, Slice{0, 1}); });
    if (m == 1) return for_each_range(n, k, [&](Slice columns) { compute(Slice{0, 1}, columns); });
    for_each_tile(m, n, panel_work<W>(m, n, k), compute);
}

// The element types and scalars that this serves are those of the core's kernels.
template <class T, class C, class Scalar>
void multiply(char transa, char transb, i64 m, i64 n, i64 k, Scalar alpha, const T* a, i64 lda, const T* b, i64 ldb,
              Scalar beta, C* c, i64 ldc)
{
    if (m < 1 || n < 1) return;
    if constexpr (std::is_same_v<T, vok_bfloat16>) {
        if (k != 0 && n == 1) {
            const i64 incx = as_stored(transb) ? 1 : ldb;
            if (as_stored(transa)) return gemv('N', m, k, alpha, a, lda, b, incx, beta, c, 1);
            return gemv('T', k, m, alpha, a, lda, b, incx, beta, c, 1);
        }
        if (k != 0 && m == 1) {
            const i64 incx = as_stored(transa) ? lda : 1;
            if (as_stored(transb)) return gemv('T', k, n, alpha, b, ldb, a, incx, beta, c, ldc);
            return gemv('N', n, k, alpha, b, ldb, a, incx, beta, c, ldc);
        }
    }
    for_each_part<float>(m, n, k, [=](Slice rows, Slice columns) {
        core::gemm(transa, transb, rows.size, columns.size, k, alpha, row_of_a(transa, a, lda, rows.first), lda,
                   column_of_b(transb, b, ldb, columns.first), ldb, beta, c + rows.first + columns.first * ldc, ldc);
    });
}

// The arguments of an integer product, C := alpha * (op(A) + ao) * (op(B) + bo) + beta * C + co.
template <class A, class B> struct IntegerProduct {
    char transa, transb;
    const char* offsetc;
    i64 m, n, k;
    float alpha;
    const A* a;
    i64 lda;
    A ao;
    const B* b;
    i64 ldb;
    A bo;
    float beta;
    i32* c;
    i64 ldc;
    const i32* co;

    double a_at(i64 row, i64 l) const { return a[as_stored(transa) ? row + l * lda : l + row * lda] + ao; }
    double b_at(i64 l, i64 column) const { return b[as_stored(transb) ? l + column * ldb : column + l * ldb] + bo; }
    core::IntegerResult result() const { return {alpha, beta, c, ldc, core::ResultOffset(offsetc, co)}; }
};

template <class A> constexpr const char* integer_gemm_name = sizeof(A) == 1 ? "GEMM_S8U8S32" : "GEMM_S16S16S32";

// Reading the operands takes longer than multiplying them when C is small, unless both adjoin along the depth.
template <class A, class B> double chunks_work(const IntegerProduct<A, B>& p)
{
    const bool adjoin = (!as_stored(p.transa) || p.lda == 1) && (as_stored(p.transb) || p.ldb == 1);
    return (adjoin ? 1 : 2) * work_of<products::Exact<A>>(p.m, p.n, p.k);
}

// Chunks of k pay when C hasn't a tile for each thread.
template <class A, class B> bool worth_chunks(const IntegerProduct<A, B>& p)
{
    constexpr i64 exact = 1 << 21;  // sums of so many products of 16-bit numbers with their offsets fit into a double
    const i64 threads = threads_worth(chunks_work(p));
    return most_tiles(p.m, p.n) < threads && p.k / threads >= least_chunk && (p.k <= exact || !strictly_reproducible());
}

// False without memory for the sums; C is untouched then.
template <class A, class B> bool multiply_chunks(const IntegerProduct<A, B>& p, i64 threads)
{
    const i64 pieces = chunks_of(p.k, threads), size = p.m * p.n;
    const Buffer<double> sums(pieces * size);
    if (!sums) return false;

    run_parallel(pieces, [&](i64 piece) {
        const Slice depth = slice_ceil(p.k, pieces, piece);
        const A* const a = p.a + depth.first * (as_stored(p.transa) ? p.lda : 1);
        const B* const b = p.b + depth.first * (as_stored(p.transb) ? 1 : p.ldb);
        core::sum_products(p.transa, p.transb, p.m, p.n, depth.size, a, p.lda, p.ao, b, p.ldb, p.bo,
                           &sums[piece * size]);
    });
    add_chunks(p.n, pieces * size, threads, [&](Slice columns) {
        double* const total = &sums[columns.first * p.m];
        for (i64 other = 1; other < pieces; ++other)
            for (i64 i = 0; i < columns.size * p.m; ++i) total[i] += total[other * size + i];
        const core::IntegerResult result = p.result();
        for (i64 j = 0; j < columns.size; ++j) result.column(0, columns.first + j, p.m, total + j * p.m);
    });
    return true;
}

template <class A, class B> void multiply_integers(const IntegerProduct<A, B>& p)
{
    const core::ResultOffset offset(p.offsetc, p.co);
    const auto compute = [&](Slice rows, Slice columns) {
        core::gemm(p.transa, p.transb, p.offsetc, rows.size, columns.size, p.k, p.alpha,
                   row_of_a(p.transa, p.a, p.lda, rows.first), p.lda, p.ao,
                   column_of_b(p.transb, p.b, p.ldb, columns.first), p.ldb, p.bo, p.beta,
                   p.c + rows.first + columns.first * p.ldc, p.ldc, offset.from(rows.first, columns.first));
    };
    if (!worth_chunks(p)) return for_each_part<products::Exact<A>>(p.m, p.n, p.k, compute);
    const Crew crew = crew_for(chunks_work(p));
    if (crew.threads() == 1 || !multiply_chunks(p, crew.threads())) compute(Slice{0, p.m}, Slice{0, p.n});
}

// For a core without a kernel for integers; ours has one, so that only tests come here. The operands become doubles,
// whose products are exact. False when there is no memory for them; C is untouched then.
template <class A, class B> bool multiply_as_doubles(const IntegerProduct<A, B>& p)
{
    constexpr i32 page = 4096;
    const auto room_for = [](i64 rows) { return ceil_div(rows, 64) * 64 + 8; };  // columns in different cache sets
    const i64 ldw_m = room_for(p.m), ldw_k = room_for(std::max<i64>(p.k, 0));
    const char* const name = integer_gemm_name<A>;
    const Buffer<double> a(std::max<i64>(p.k, 0) * ldw_m, page);
    if (!a.or_warn(name)) return false;
    const Buffer<double> b(p.n * ldw_k, page);
    if (!b.or_warn(name)) return false;
    const Buffer<double> sums(p.n * ldw_m, page);
    if (!sums.or_warn(name)) return false;

    for_each_tile(p.m, p.k, double(p.m) * double(p.k), [&](Slice rows, Slice depth) {
        for (i64 l = depth.first; l < depth.first + depth.size; ++l)
            for (i64 i = rows.first; i < rows.first + rows.size; ++i) a[i + l * ldw_m] = p.a_at(i, l);
    });
    for_each_tile(p.k, p.n, double(p.k) * double(p.n), [&](Slice depth, Slice columns) {
        for (i64 j = columns.first; j < columns.first + columns.size; ++j)
            for (i64 l = depth.first; l < depth.first + depth.size; ++l) b[l + j * ldw_k] = p.b_at(l, j);
    });
    for_each_tile(p.m, p.n, double(p.m) * double(p.n) * double(p.k), [&](Slice rows, Slice columns) {
        core::gemm('N', 'N', rows.size, columns.size, std::max<i64>(p.k, 0), 1.0, &a[rows.first], ldw_m,
                   &b[columns.first * ldw_k], ldw_k, 0.0, &sums[rows.first + columns.first * ldw_m], ldw_m);
        const core::IntegerResult result = p.result();
        for (i64 j = columns.first; j < columns.first + columns.size; ++j)
            for (i64 i = rows.first; i < rows.first + rows.size; ++i) result(i, j, sums[i + j * ldw_m]);
    });
    return true;
}

// The last resort, which needs no memory.
template <class A, class B> void multiply_one_by_one(const IntegerProduct<A, B>& p)
{
    const core::IntegerResult result = p.result();
    for (i64 j = 0; j < p.n; ++j)
        for (i64 i = 0; i < p.m; ++i) {
            double sum = 0;
            for (i64 l = 0; l < p.k; ++l) sum += p.a_at(i, l) * p.b_at(l, j);
            result(i, j, sum);
        }
}

template <class A, class B>
void multiply(char transa, char transb, const char* offsetc, i64 m, i64 n, i64 k, float alpha, const A* a, i64 lda,
              A ao, const B* b, i64 ldb, A bo, float beta, i32* c, i64 ldc, const i32* co)
{
    if (m < 1 || n < 1) return;
    if (alpha == 0) k = 0;  // A and B aren't read
    const IntegerProduct<A, B> p{transa, transb, offsetc, m, n, k, alpha, a, lda, ao, b, ldb, bo, beta, c, ldc, co};
    constexpr i32 no_integer_kernel = 1;
    if (vok_blas_get_ikernel_api_version() != no_integer_kernel)
        multiply_integers(p);
    else if (!multiply_as_doubles(p))
        multiply_one_by_one(p);
}

}  // namespace vok::blas
