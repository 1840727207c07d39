// The records of handles as operands of sums and products.
#pragma once

#include "core/sparse/arithmetic/operands.hpp"
#include "core/sparse/record_views.hpp"
#include "core/sparse/relabel.hpp"
#include "layer/sparse/exported.hpp"

namespace vok::sparse {

using core::sparse::Operand, core::sparse::Pattern, core::sparse::Result;

template <class I> Pattern<I> pattern_of(const FormatRecord<I>& record)
{
    return {record.rows_start, record.rows_end, record.col_indx, record.index_base};
}

template <class T, class I> Operand<T, I> operand_of(const FormatRecord<I>& record, bool conjugated = false)
{
    return {pattern_of(record),
            {values_of<T>(record, conjugated), record.block_size, record.block_layout == column_major}};
}

// Has the handle ready for an operation. A transpose that nobody has prepared is made in a `clone`, which takes the
// handle's place for this call: by the next one, the caller's values may be others.
template <class I> i32 prepare_operation(Handle<I>*& handle, i32 operation, std::unique_ptr<Handle<I>>& clone)
{
    if (operation == VOK_SPARSE_NON_TRANSPOSE) return VOK_SPARSE_SUCCESS;
    if (!handle->transpose) {
        clone = shallow_clone(*handle);
        if (!clone) return VOK_SPARSE_NO_MEMORY;
        handle = clone.get();
    }
    return exported::transposeMatrix(handle, operation);
}

// op(A), once it has been prepared.
template <class I> const FormatRecord<I>& record_of(const Handle<I>& handle, i32 operation)
{
    return operation == VOK_SPARSE_NON_TRANSPOSE ? *handle.matrix : *handle.transpose;
}

template <class T, class I> Operand<T, I> operand_of(const Handle<I>& handle, i32 operation)
{
    return operand_of<T>(record_of(handle, operation), operation == VOK_SPARSE_CONJUGATE_TRANSPOSE);
}

}  // namespace vok::sparse
