// Prepares a handle for the calls that were announced.
#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/triangular/stages.hpp"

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
    if (!matrix || !matrix->matrix) return VOK_SPARSE_NOT_INITIALISED;
    i32 status = VOK_SPARSE_SUCCESS;
    // The stages that may sort come first: sorting undoes what was prepared.
    prepare(matrix, matrix->symgs_hints, prepare_symgs<I>, status);
    prepare(matrix, matrix->trsv_hints, prepare_trsv<I>, status);
    prepare(matrix, matrix->sorv_hints, prepare_sorv<I>, status);
    return status;
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_optimize.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
