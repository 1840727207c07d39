// Packing, products and triangular solves in the compact format.
#include "core/blas/compact.hpp"

#include <algorithm>

namespace vok::core {

namespace {

// Entries from one line of a matrix to the next, times the number of lines.
i64 extent(i32 layout, i64 rows, i64 columns, i64 ld)
{
    return ld * (layout == VOK_COMPACT_ROW_MAJOR ? rows : columns);
}

// Copies between plain matrices and packs. The last group is filled up with its last matrix, which keeps
// solves from dividing by zero there.
template <class T, class Move>
void for_packed_entries(i32 layout, i64 rows, i64 columns, T* const* a, i64 lda, const Real<T>* ap, i64 ldap,
                        i32 format, i64 nm, const Move& move)
{
    with_group_size<T>(format, [&](auto lanes) {
        using Entry = Pack<T, lanes>;
        Entry* group = reinterpret_cast<Entry*>(const_cast<Real<T>*>(ap));
        for (i64 first = 0; first < nm; first += lanes, group += extent(layout, rows, columns, ldap))
            for (i64 lane = 0; lane < lanes; ++lane) {
                const auto plain = matrix(layout, a[std::min(first + lane, nm - 1)], lda);
                const auto packed = matrix(layout, group, ldap);
                for (i64 j = 0; j < columns; ++j)
                    for (i64 i = 0; i < rows; ++i) move(plain.at(i, j), packed.at(i, j), lane, first + lane < nm);
            }
    });
}

template <class T>
void gemm_compact(i32 layout, i32 transa, i32 transb, i64 m, i64 n, i64 k, T alpha, const Real<T>* a, i64 lda,
                  const Real<T>* b, i64 ldb, T beta, Real<T>* c, i64 ldc, i32 format, i64 nm)
{
    const bool a_stored = transa == VOK_COMPACT_NON_TRANSPOSE, b_stored = transb == VOK_COMPACT_NON_TRANSPOSE;
    const i64 products = alpha == T(0) ? 0 : k;  // A and B aren't read for nothing
    with_group_size<T>(format, [&](auto lanes) {
        using Entry = Pack<T, lanes>;
        auto left_side = matrix(layout, reinterpret_cast<const Entry*>(a), lda).with(transa);
        auto right_side = matrix(layout, reinterpret_cast<const Entry*>(b), ldb).with(transb);
        auto result = matrix(layout, reinterpret_cast<Entry*>(c), ldc);
        const i64 a_extent = a_stored ? extent(layout, m, k, lda) : extent(layout, k, m, lda),
                  b_extent = b_stored ? extent(layout, k, n, ldb) : extent(layout, n, k, ldb),
                  c_extent = extent(layout, m, n, ldc);
        const Entry all_alpha = Entry::all(alpha), all_beta = Entry::all(beta);
        for (i64 first = 0; first < nm; first += lanes) {
            for_products<is_complex<T> ? 2 : 4, 2>(
                m, n, products, left_side, right_side, [&](i64 i, i64 j, const Entry& sum) {
                    Entry& entry = result.at(i, j);
                    entry = beta == T(0) ? all_alpha * sum : all_alpha * sum + all_beta * entry;
                });
            left_side.first += a_extent;
            right_side.first += b_extent;
            result.first += c_extent;
        }
    });
}

// X op(A) = alpha B is op(A)' X' = alpha B', so the right side is the left one with both transposed.
template <class T>
void trsm_compact(i32 layout, i32 side, i32 uplo, i32 transa, i32 diag, i64 m, i64 n, T alpha, const Real<T>* a,
                  i64 lda, Real<T>* b, i64 ldb, i32 format, i64 nm)
{
    if (m < 1 || n < 1) return;
    const i64 order = side == VOK_COMPACT_LEFT ? m : n, systems = side == VOK_COMPACT_LEFT ? n : m;
    const bool first_row_first =
        (uplo == VOK_COMPACT_LOWER) == ((transa == VOK_COMPACT_NON_TRANSPOSE) == (side == VOK_COMPACT_LEFT));
    with_group_size<T>(format, [&](auto lanes) {
        using Entry = Pack<T, lanes>;
        auto factor = matrix(layout, reinterpret_cast<const Entry*>(a), lda).with(transa);
        auto x = matrix(layout, reinterpret_cast<Entry*>(b), ldb);
        if (side == VOK_COMPACT_RIGHT) {
            std::swap(factor.row_step, factor.column_step);
            std::swap(x.row_step, x.column_step);
        }
        if (!first_row_first) {
            factor = factor.reversed(order, order);
            x = x.reversed(order, systems);
        }
        const i64 b_extent = extent(layout, m, n, ldb);
        const Entry all_alpha = Entry::all(alpha);
        for (i64 first = 0; first < nm; first += lanes) {
            for (i64 i = 0; i < order; ++i) {
                const bool divides = alpha != T(0) && diag != VOK_COMPACT_UNIT;
                const Divisor divisor(divides ? factor.value(i, i) : Entry::all(T(1)));
                const auto solve = [&](i64, i64 system, const Entry& sum) {
                    Entry& entry = x.at(i, system);
                    entry = alpha == T(0) ? Entry::all(T(0)) : all_alpha * entry - sum;
                    if (divides) entry = divisor.divide(entry);
                };
                for_products<1, 4>(1, systems, alpha == T(0) ? 0 : i, factor.from(i, 0), x, solve);
            }
            factor.first += lda * order;
            x.first += b_extent;
        }
    });
}

}  // namespace

}  // namespace vok::core

extern "C" {

#define VOK_NAME(p, name) vok_blas_x##p##name
#define VOK_FILE "core/blas/compact_kernels.inc"
#include <vok/rows/each_sdcz.h>

}  // extern "C"
