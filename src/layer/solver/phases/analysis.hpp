// The first phase of the entry: matching and scaling, the order, the structure of the factor.
#pragma once

#include "core/solver/problem.hpp"

namespace vok::solver {

// Whether the analysis needs the values of the matrix.
template <class I> bool analysis_reads_values(const Analysis<I>& handle)
{
    return handle.iparm[VOK_PDS_SCALING] != 0 || handle.iparm[VOK_PDS_MATCHING] != 0;
}

// Fills `symbolic`, `match` and `scaling` of a fresh problem that has matrix_type, iparm, start and column, and
// row_select if iparm asks for marks. Neither marks nor fixed blocks go with scaling or matching. `values` lie in the
// places of `column`; if some may still be missing, zeros stand for them. Returns -1, or a row that shows an
// unsymmetric matrix to have no full matching. Throws std::bad_alloc.
template <class T, class I> i64 analyse(Problem<T, I>& problem, const T* values, bool may_lack_values);

}  // namespace vok::solver
