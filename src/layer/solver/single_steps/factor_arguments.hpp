// From the long lists of arguments of the exported factorization drivers to the records of tasks.hpp.
#pragma once

#include <vok/solver_factor.h>

#include "core/solver/single_steps/words.hpp"
#include "layer/solver/factor/tasks.hpp"

namespace vok::solver {

// Callers pass a `u_ptr` for kinds without U too, and may give a block below 1 for single rows.
template <class I>
Structure<I> structure_of(const Kind& kind, i64 nodes, i64 supernodes, const I* sn_first, const i64* row_ptr,
                          const I* rows, const i64* l_ptr, const i64* u_ptr, i64 block, const i64* vb_row,
                          const i64* vb_val)
{
    if (!kind.has_upper()) u_ptr = nullptr;
    return {nodes, supernodes, sn_first, row_ptr, rows, l_ptr, u_ptr, std::max<i64>(block, 1), vb_row, vb_val};
}

// All families of drivers have these parameters, under the same names and in different places.
#define VOK_FACTOR_JOB                                                                                              \
    in(I, n), in(I, supernodes), in(I, sn_first), in(int64_t, row_ptr), in(I, rows), in(int64_t, l_ptr),            \
        in(int64_t, u_ptr), in(I, block), VOK_VARIABLE_BLOCKS, out(T, l_val), out(T, u_val), out(I, piv),           \
        out(I, piv2), in(int64_t, link_start), in(I, link_source), in(I, link_rows), in(I, link_count),             \
        in(I, l_entry_start), in(int64_t, l_entry_pos), in(I, u_entry_start), in(int64_t, u_entry_pos),             \
        in(I, entry_source), in(I, entry_row), in(T, a), in(I, a_column), in(I, perm), in(R, scale), in(I, scaled), \
        in(I, unsymmetric), in(I, factor_mode), in(I, sign), in(I, pivot_mode), in(R, threshold), in(I, done)

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"
template <class T, class I, class R = Real<T>>
Factorization<T, I> factorization_of(VOK_LONG_LIST(REFERENCES, VOK_FACTOR_JOB))
{
    const Kind kind = kind_of_words(*unsymmetric, *factor_mode, *sign, *pivot_mode);
    const Structure<I> structure =
        structure_of(kind, *n, *supernodes, sn_first, row_ptr, rows, l_ptr, u_ptr, *block, vb_row, vb_val);
    const bool by_rows = *supernodes > 0 && done[0] != 0 && (kind.has_upper() || !structure.variable());
    return {.factor = {kind, structure, l_val, u_val, piv, piv2},
            .links = {link_start, link_source, link_rows, link_count},
            .maps = {l_entry_start, l_entry_pos, u_entry_start, u_entry_pos, entry_source, entry_row},
            .entries = {a, by_rows, *block > 1 ? a_block_start : nullptr,
                        *factor_mode == 2 && *scaled > 0 ? scale : nullptr, a_column, perm},
            .small_pivots = *threshold};
}
#pragma GCC diagnostic pop

// The column of A that the node of this scalar row stands for.
template <class T, class I> I column_of_row(const Factorization<T, I>& job, i64 row)
{
    i64 node = 0;
    while (job.factor.structure.row_of(node + 1) <= row) ++node;
    return job.entries.perm[node];
}

}  // namespace vok::solver
