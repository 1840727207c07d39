// Prepares a handle for the calls that were announced.
#include "layer/sparse/dispatch.hpp"

namespace vok::sparse {

namespace {

// Has a stage prepare the handle for each hint. A combination that it has nothing for isn't a failure: the
// operation runs all the same.
template <class I> void prepare(Handle<I>* matrix, OpHint<I>* hints, i32 (*stage)(Handle<I>*, OpHint<I>*), i32& status)
{
    for (OpHint<I>* hint = hints; hint; hint = hint->next) {
        const i32 result = stage(matrix, hint);
        if (status == VOK_SPARSE_SUCCESS && result != VOK_SPARSE_NOT_SUPPORTED) status = result;
    }
}

template <class I> i32 optimize(Handle<I>* matrix)
{
    return matrix && matrix->matrix ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NOT_INITIALISED;
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_optimize.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
