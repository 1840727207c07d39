// The cached diagonal of a matrix by rows (CSR or BSR): where it is, its values, and their inverses.
#pragma once

#include <vok/core_lapack.h>

#include "common/buffer.hpp"
#include "layer/sparse/pieces.hpp"

namespace vok::sparse {

template <class I> i32 find_diagonal(FormatRecord<I>& record)
{
    DiagData<I>& diag = *record.diag_data;
    if (diag.cache_bits & positions_built) return VOK_SPARSE_SUCCESS;
    if (!has_arrays(record, record.rows)) return VOK_SPARSE_NOT_INITIALISED;
    RowPositions<I>& at = *diag.row_positions;
    for (I** array : {&at.diag_pos, &at.lower_end, &at.upper_start})
        if (!*array && !(*array = new_array<I>(record.rows))) return VOK_SPARSE_NO_MEMORY;
    const Cuts cuts = cut_lines(record, record.rows);
    run_parallel(i64(cuts.size()) - 1, [&](i64 piece) {
        for (i64 row = cuts[size_t(piece)]; row < cuts[size_t(piece) + 1]; ++row) {
            const i64 base = record.index_base, end = record.rows_end[row] - base;
            i64 k = record.rows_start[row] - base;
            while (k < end && record.col_indx[k] - base < row) ++k;
            at.lower_end[row] = I(k);
            while (k < end && record.col_indx[k] - base == row) ++k;
            at.upper_start[row] = I(k);
            at.diag_pos[row] = at.lower_end[row] < k ? at.lower_end[row] : I(-1);
        }
    });
    diag.cache_bits |= positions_built;
    return VOK_SPARSE_SUCCESS;
}

// What is wrong with a diagonal; the solves that need it decide what to make of that.
struct DiagCounts {
    i64 missing = 0, zero = 0, singular = 0;
};

// The inverse of a missing number: dividing by it must show in the result.
template <class T> T missing_inverse()
{
    using R = Real<T>;
    if constexpr (is_complex<T>)
        return {std::numeric_limits<R>::quiet_NaN(), std::numeric_limits<R>::quiet_NaN()};
    else
        return std::numeric_limits<R>::infinity();
}

template <class T> T reciprocal(T x)
{
    if constexpr (is_complex<T>) {
        const Real<T> square = x.real() * x.real() + x.imag() * x.imag();
        if (!std::isnormal(square) && x != T(0)) return T(1) / x;  // which scales the parts first
        return {x.real() / square, -x.imag() / square};
    } else {
        return T(1) / x;
    }
}

// Copies the diagonal block of a row, and inverts its numbers or factors it.
template <class T, class I>
void invert_diagonal(const FormatRecord<I>& record, i64 row, bool factor, DiagCounts& counts)
{
    const DiagValues& to = *record.diag_data->inverse_block;
    const RowPositions<I>& at = *record.diag_data->row_positions;
    const i64 b = record.block_size, position = at.diag_pos[row];
    T* block = static_cast<T*>(to.diag_values) + row * b * b;
    std::fill_n(block, b * b, T(0));
    for (i64 p = at.lower_end[row]; p < at.upper_start[row]; ++p)  // repeated entries add up
        for (i64 i = 0; i < b * b; ++i) block[i] += static_cast<const T*>(record.values)[p * b * b + i];
    counts.missing += position < 0;

    if (!factor) {
        T* inverse = static_cast<T*>(to.diag_inverse) + row * b;
        for (i64 i = 0; i < b; ++i) {
            counts.zero += position >= 0 && block[i * b + i] == T(0);
            inverse[i] = position < 0 ? missing_inverse<T>() : reciprocal(block[i * b + i]);
        }
        return;
    }
    T* lu = static_cast<T*>(to.block_lu) + row * b * b;
    for (i64 i = 0; i < b; ++i)
        for (i64 j = 0; j < b; ++j)
            lu[i + j * b] = record.block_layout == row_major ? block[i * b + j] : block[i + j * b];
    i64 info = 0;
    core::getrf(b, b, lu, b, to.block_pivots + row * b, &info);
    counts.singular += info != 0;
}

// Fills what the descriptor needs of the record's diagonal cache: positions only for a unit diagonal or
// without `values`. The rows must be sorted.
template <class T, class I> i32 ensure_diag(FormatRecord<I>& record, Descr descr, bool values)
{
    if (descr.type < VOK_SPARSE_SYMMETRIC || descr.type > VOK_SPARSE_BLOCK_DIAGONAL) return VOK_SPARSE_NOT_SUPPORTED;
    const i32 status = find_diagonal(record);
    if (status != VOK_SPARSE_SUCCESS || !values || descr.diag != VOK_SPARSE_NON_UNIT) return status;
    if (!has_values(record, record.rows)) return VOK_SPARSE_NOT_INITIALISED;

    DiagData<I>& diag = *record.diag_data;
    DiagValues& to = *diag.inverse_block;
    const bool factor = record.block_size > 1 && descr.type >= VOK_SPARSE_DIAGONAL;
    if (!(diag.cache_bits & values_built)) {  // what may be there belongs to former entries
        vok_serv_free(std::exchange(to.block_lu, nullptr));
        vok_serv_free(std::exchange(to.diag_inverse, nullptr));
    }
    if (factor ? to.block_lu : to.diag_inverse) return VOK_SPARSE_SUCCESS;
    const i64 rows = record.rows, b = record.block_size;
    Buffer<T> diag_values(to.diag_values ? 0 : count_of(rows, b * b)), inverse(count_of(rows, factor ? b * b : b));
    Buffer<i64> pivots(factor ? count_of(rows, b) : 0);
    if (!diag_values || !inverse || !pivots) return VOK_SPARSE_NO_MEMORY;
    if (!to.diag_values) to.diag_values = diag_values.release();
    (factor ? to.block_lu : to.diag_inverse) = inverse.release();
    if (factor) {
        vok_serv_free(to.block_pivots);
        to.block_pivots = pivots.release();
    }

    const Cuts cuts = cut_evenly(rows, rows * b * b);
    std::vector<DiagCounts> counts(cuts.size());
    run_parallel(i64(cuts.size()) - 1, [&](i64 piece) {
        for (i64 row = cuts[size_t(piece)]; row < cuts[size_t(piece) + 1]; ++row)
            invert_diagonal<T>(record, row, factor, counts[size_t(piece)]);
    });
    DiagCounts total;
    for (const DiagCounts& piece : counts) {
        total.missing += piece.missing;
        total.zero += piece.zero;
        total.singular += piece.singular;
    }
    diag.missing_diag_count = I(total.missing);
    diag.zero_diag_count = I(total.zero);
    diag.singular_block_count = I(total.singular);
    diag.cache_bits |= values_built;
    return VOK_SPARSE_SUCCESS;
}

}  // namespace vok::sparse
