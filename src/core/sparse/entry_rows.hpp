// Single entries times whole rows of a dense matrix.
#pragma once

#include "core/sparse/dense.hpp"
#include "core/sparse/views.hpp"

namespace vok::core::sparse {

// Y += op(A) X for a general matrix and dense ones whose rows of n numbers adjoin.
template <class T, class I> void add_entries_times_rows(const Coo<T, I>& a, const Form& form, const T* x, T* y, i64 n)
{
    const I* const rows = form.transpose ? a.column_indices : a.row_indices;
    const I* const columns = form.transpose ? a.row_indices : a.column_indices;
    for (i64 entry = 0; entry < a.count; ++entry) {
        const T value = conjugate(a.values[entry], form.conjugate);
        const T* const from = x + (columns[entry] - a.base) * n;
        T* const to = y + (rows[entry] - a.base) * n;
#pragma omp simd
        for (i64 j = 0; j < n; ++j) to[j] += times(value, from[j]);
    }
}

}  // namespace vok::core::sparse
