// The product of two sparse matrices in two stages, in the caller's arrays and with a workspace that the caller holds.
#include <vok/sparse_arithmetic.h>

#include "layer/sparse/arithmetic/stages.hpp"
#include "layer/sparse/dispatch.hpp"

namespace vok::sparse {

namespace {

template <class I> i32 csr__g_n_spmm_set_workspace_len(I requested_threads, I cols, I, i64* length, I* threads)
{
    *threads = std::clamp<I>(requested_threads, 1, vok_serv_get_max_threads());
    *length = count_of(i64(cols) + 1, *threads);
    return VOK_SPARSE_SUCCESS;
}

template <class I> i32 csr__g_n_spmm_allocate_workspace(i64 length, I** workspace)
{
    I* const block = new_array<I>(length);
    if (!block) return VOK_SPARSE_NO_MEMORY;
    *workspace = block;
    return VOK_SPARSE_SUCCESS;
}

template <class I> i32 csr__g_n_spmm_deallocate_workspace(I** workspace)
{
    vok_serv_free(std::exchange(*workspace, nullptr));
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 csr__g_n_spmm_compute_nnz(I rows, I cols, I a_base, const T*, const I* a_columns, const I* a_starts,
                              const I* a_ends, I b_base, const T*, const I* b_columns, const I* b_starts,
                              const I* b_ends, I c_base, I* c_starts, I threads, I* workspace)
{
    const Factors<I> factors{rows, cols, {a_starts, a_ends, a_columns, a_base}, {b_starts, b_ends, b_columns, b_base}};
    if (!have_their_bases(factors)) return VOK_SPARSE_INVALID_VALUE;
    const ProductTeam<I> team(estimate_terms(factors, 1), threads, workspace);
    return count_rows(factors, team, c_base, c_starts, nullptr) ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NO_MEMORY;
}

template <class T, class I>
i32 bsr__g_n_spmm_finalize(I rows, I cols, I a_base, const T* a_values, const I* a_columns, const I* a_starts,
                           const I* a_ends, I b_base, const T* b_values, const I* b_columns, const I* b_starts,
                           const I* b_ends, I c_base, T* c_values, I* c_columns, const I* c_starts, I values_only,
                           I threads, I* workspace, i32 request, I a_by_columns, I b_by_columns, I block_size)
{
    const Factors<I> factors{rows, cols, {a_starts, a_ends, a_columns, a_base}, {b_starts, b_ends, b_columns, b_base}};
    const FactorValues<T, I> values{{a_values, block_size, a_by_columns != 0},
                                    {b_values, block_size, b_by_columns != 0}};
    const BlockValues<T> sums{c_values, block_size, a_by_columns && b_by_columns};
    const auto sum_row = [&](const RowProduct<I>& product, const Row<I>& result, i64 position, i64) {
        product.template sum<T>(values, result, sums.from(position), nullptr);
    };
    const SumRow<I> sum = sum_row;

    const i64 entries = c_starts[rows] - c_base;
    const ProductTeam<I> team(std::max(entries, estimate_terms(factors, block_size)), threads, workspace);
    const bool has_columns =
        values_only && (request == VOK_SPARSE_WHOLE_PRODUCT || request == VOK_SPARSE_FINALIZE_PRODUCT);
    fill_rows(factors, team, cut_by_work(rows, c_starts, team.pieces), {c_base, c_starts, c_columns, !has_columns},
              wants_values(request) ? &sum : nullptr);
    return VOK_SPARSE_SUCCESS;
}

template <class T> i32 csr__g_n_spmm_finalize(auto rows, auto... rest)
{
    return bsr__g_n_spmm_finalize<T, decltype(rows)>(rows, rest..., 0, 0, 1);
}

// Blocks make no difference to these.
i32 bsr__g_n_spmm_set_workspace_len(auto... all) { return csr__g_n_spmm_set_workspace_len(all...); }
i32 bsr__g_n_spmm_allocate_workspace(auto... all) { return csr__g_n_spmm_allocate_workspace(all...); }
i32 bsr__g_n_spmm_deallocate_workspace(auto... all) { return csr__g_n_spmm_deallocate_workspace(all...); }
template <class T> i32 bsr__g_n_spmm_compute_nnz(auto... all) { return csr__g_n_spmm_compute_nnz<T>(all...); }

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_spmm.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
