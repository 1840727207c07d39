// Views of matrices, through which the core's block kernels find their elements.
#pragma once

#include <vok/core_blocks.h>

#include "common/letters.hpp"
#include "common/split.hpp"

namespace vok::blas {

// Element (i, j) of op(X) when X is stored as it is used, and when X is stored transposed.
inline void* element_address(i64 i, i64 j, const vok_matrix_view* x)
{
    return static_cast<char*>(x->first) + (j * x->ld + i) * x->element_size;
}
inline void* element_address_transposed(i64 i, i64 j, const vok_matrix_view* x)
{
    return static_cast<char*>(x->first) + (i * x->ld + j) * x->element_size;
}

enum ViewMode : i32 { stored = 1, transposed = 2, conjugate_transposed = 4 };

// op(X) as a rows x columns matrix. The core's kernels only read through the views of operands.
inline vok_matrix_view view_of(char trans, const void* x, i64 rows, i64 columns, i64 ld, i64 element_size,
                               const void* offset = nullptr)
{
    const bool as_it_is = as_stored(trans);
    const i32 mode = as_it_is ? stored : is(trans, 'C') ? conjugate_transposed : transposed;
    return {const_cast<void*>(x),
            rows,
            columns,
            ld,
            {},
            rows,
            element_size,
            mode,
            as_it_is ? element_address : element_address_transposed,
            offset};
}

inline vok_matrix_view part_of(const vok_matrix_view& x, Slice rows, Slice columns)
{
    vok_matrix_view part = x;
    part.first = x.element(rows.first, columns.first, &x);
    part.rows = rows.size;
    part.columns = columns.size;
    return part;
}

}  // namespace vok::blas
