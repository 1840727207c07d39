/*
 * Makes sure that the record behind a hint can be used: symmetric hints have their full matrix
 * built by ensure_mirror, others have the matrix or kept transpose looked up.
 */
#include "layer/sparse/stages.hpp"

#include "common/instances.hpp"
#include "layer/sparse/mirror.hpp"

namespace vok::sparse {

template <class T, class I> i32 ensure_record(Handle<I>& handle, const OpHint<I>& hint)
{
    if (hint.descr.type == VOK_SPARSE_SYMMETRIC)
        return is_symmetric_with_diagonal(hint) && handle.matrix->three_array
                   ? ensure_mirror<T>(handle, hint.descr.mode)
                   : VOK_SPARSE_NOT_SUPPORTED;
    const FormatRecord<I>* record = record_of(handle, hint);
    // A matrix without values passes as a pattern; otherwise the record must have the array, plain
    // or conjugated, that the hint's operation takes.
    if (!record || (handle.matrix->values && !values_of<T>(*record, conjugates<T>(hint))))
        return VOK_SPARSE_INTERNAL_ERROR;
    return record->three_array ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NOT_SUPPORTED;
}

#define VOK_INSTANCE(T, I) template i32 ensure_record<T>(Handle<I>&, const OpHint<I>&);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::sparse
