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
        using Entry = GroupEntry<T, lanes>;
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

// One matrix of packs after another, so many entries apart.
template <class Entry> struct PackedMatrices {
    Strided<Entry> matrix;
    i64 distance;

    // Made of its numbers: a copy of the whole would wait for what has just been written.
    Strided<Entry> at(i64 group) const
    {
        return {matrix.first + group * distance, matrix.row_step, matrix.column_step, matrix.conjugated};
    }
};

// C := alpha A B + beta C. Each size of tiles has a function of its own, whose loops then have all registers.
template <int rows, int columns, class T, i64 lanes>
[[gnu::noinline]] void multiply_groups(i64 count, i64 m, i64 n, i64 k, T alpha,
                                       const PackedMatrices<const GroupEntry<T, lanes>>& a,
                                       const PackedMatrices<const GroupEntry<T, lanes>>& b, T beta,
                                       const PackedMatrices<GroupEntry<T, lanes>>& c)
{
    using Slice = typename GroupEntry<T, lanes>::Slice;
    const Slice all_alpha = Slice::all(alpha), all_beta = Slice::all(beta);
    const bool adds = beta != T(0);
    for (i64 group = 0; group < count; ++group) {
        const auto result = c.at(group);
        for_products<rows, columns>(m, n, k, a.at(group), b.at(group), [&](i64 i, i64 j, int r, const Slice& sum) {
            auto& entry = result.at(i, j);
            const Slice product = all_alpha * sum;
            entry.set_slice(r, adds ? product + all_beta * entry.slice(r) : product);
        });
    }
}

template <class T>
void gemm_compact(i32 layout, i32 transa, i32 transb, i64 m, i64 n, i64 k, T alpha, const Real<T>* a, i64 lda,
                  const Real<T>* b, i64 ldb, T beta, Real<T>* c, i64 ldc, i32 format, i64 nm)
{
    const bool a_stored = transa == VOK_COMPACT_NON_TRANSPOSE, b_stored = transb == VOK_COMPACT_NON_TRANSPOSE;
    const i64 products = alpha == T(0) ? 0 : k;  // A and B aren't read for nothing
    with_group_size<T>(format, [&](auto lanes) {
        using Entry = GroupEntry<T, lanes>;
        const PackedMatrices<const Entry> left{matrix(layout, reinterpret_cast<const Entry*>(a), lda).with(transa),
                                               a_stored ? extent(layout, m, k, lda) : extent(layout, k, m, lda)};
        const PackedMatrices<const Entry> right{matrix(layout, reinterpret_cast<const Entry*>(b), ldb).with(transb),
                                                b_stored ? extent(layout, k, n, ldb) : extent(layout, n, k, ldb)};
        const PackedMatrices<Entry> result{matrix(layout, reinterpret_cast<Entry*>(c), ldc), extent(layout, m, n, ldc)};
        const i64 groups = (nm + lanes - 1) / lanes;
        if constexpr (is_complex<T>)
            multiply_groups<2, 2>(groups, m, n, products, alpha, left, right, beta, result);
        else if (m < 4)  // no tile of 4 rows
            multiply_groups<1, 2>(groups, m, n, products, alpha, left, right, beta, result);
        else
            multiply_groups<4, 2>(groups, m, n, products, alpha, left, right, beta, result);
    });
}

// Up to so many systems, dividing each is faster than a product with the pivot's reciprocal.
constexpr i64 most_divisions = 2;

// X op(A) = alpha B is op(A)' X' = alpha B', so the right side is the left one with both transposed.
template <class T>
void trsm_compact(i32 layout, i32 side, i32 uplo, i32 transa, i32 diag, i64 m, i64 n, T alpha, const Real<T>* a,
                  i64 lda, Real<T>* b, i64 ldb, i32 format, i64 nm)
{
    if (m < 1 || n < 1) return;
    if (alpha == T(0)) {  // A isn't read
        constexpr i32 plain = VOK_COMPACT_NON_TRANSPOSE;
        return gemm_compact<T>(layout, plain, plain, m, n, 0, T(0), b, ldb, b, ldb, T(0), b, ldb, format, nm);
    }
    const i64 order = side == VOK_COMPACT_LEFT ? m : n, systems = side == VOK_COMPACT_LEFT ? n : m;
    const bool first_row_first =
        (uplo == VOK_COMPACT_LOWER) == ((transa == VOK_COMPACT_NON_TRANSPOSE) == (side == VOK_COMPACT_LEFT));
    with_group_size<T>(format, [&](auto lanes) {
        using Entry = GroupEntry<T, lanes>;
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
        using Slice = typename Entry::Slice;
        const Slice all_alpha = Slice::all(alpha);
        for (i64 first = 0; first < nm; first += lanes) {
            for (i64 i = 0; i < order; ++i) {
                const auto solve = [&](const auto& divide) {
                    for_products<1, 4>(1, systems, i, factor.from(i, 0), x,
                                       [&](i64, i64 system, int r, const Slice& sum) {
                                           Entry& entry = x.at(i, system);
                                           entry.set_slice(r, divide(r, all_alpha * entry.slice(r) - sum));
                                       });
                };
                if (diag == VOK_COMPACT_UNIT) {
                    solve([](int, const Slice& value) { return value; });
                    continue;
                }
                const Entry pivot = factor.value(i, i);
                if constexpr (!is_complex<T>)
                    if (systems <= most_divisions) {
                        solve([&](int r, const Slice& value) { return value / pivot.slice(r); });
                        continue;
                    }
                solve([divisor = Divisor(pivot)](int r, const Slice& value) { return divisor.slice(r).divide(value); });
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
