// Prepares a handle for the calls that were announced.
#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/exported.hpp"

namespace vok::sparse {

namespace {

// Has a stage prepare the handle for each hint. A combination that it has nothing for isn't a failure: the
// operation runs all the same.
template <class I, class Stage> void prepare(Handle<I>* matrix, OpHint<I>* hints, const Stage& stage, i32& status)
{
    for (OpHint<I>* hint = hints; hint; hint = hint->next) {
        const i32 result = stage(matrix, hint);
        if (status == VOK_SPARSE_SUCCESS && result != VOK_SPARSE_NOT_SUPPORTED) status = result;
    }
}

// Gauss-Seidel steps first: a solve takes the analysis that they leave.
template <class I> void prepare_sweeps(Handle<I>* matrix, i32& status)
{
    using namespace exported;
    const auto symgs = [](Handle<I>* a, OpHint<I>* hint) { return optimize_csr_symgs(a, hint); };
    const auto sorv = [](Handle<I>* a, OpHint<I>* hint) { return optimize_csr_sorv(a, hint); };
    const auto trsv = [](Handle<I>* a, OpHint<I>* hint) {
        return a->format == bsr ? optimize_bsr_trsv(a) : optimize_csr_trsv(a, hint, nullptr);
    };
    prepare(matrix, matrix->symgs_hints, symgs, status);
    prepare(matrix, matrix->trsv_hints, trsv, status);
    prepare(matrix, matrix->sorv_hints, sorv, status);
}

// The stages of the products know which hints need the transpose, and fail while it is missing.
template <class I, i32 (*stage)(Handle<I>*, void*)> i32 with_transpose(Handle<I>* matrix, OpHint<I>* hint)
{
    const i32 status = stage(matrix, hint);
    if (status != VOK_SPARSE_INTERNAL_ERROR || hint->operation == VOK_SPARSE_NON_TRANSPOSE) return status;
    const i32 built = exported::transposeMatrix(matrix, hint->operation);
    return built == VOK_SPARSE_SUCCESS ? stage(matrix, hint) : built;
}

template <class I> void prepare_products(Handle<I>* matrix, i32& status)
{
    using namespace exported;
    if (matrix->format == csr) {
        prepare(matrix, matrix->lu_smoother_hints, with_transpose<I, optimize_csr_lu_smoother>, status);
        prepare(matrix, matrix->mv_hints, with_transpose<I, optimize_csr_mv>, status);
        prepare(matrix, matrix->dotmv_hints, with_transpose<I, optimize_csr_dotmv>, status);
        prepare(matrix, matrix->mm_hints, with_transpose<I, optimize_csr_mm>, status);
    } else if (matrix->format == bsr) {
        prepare(matrix, matrix->trsm_hints, with_transpose<I, optimize_bsr_trsm>, status);  // first: it may sort
        prepare(matrix, matrix->lu_smoother_hints, with_transpose<I, optimize_bsr_lu_smoother>, status);
        prepare(matrix, matrix->mv_hints, with_transpose<I, optimize_bsr_mv>, status);
        prepare(matrix, matrix->mm_hints, with_transpose<I, optimize_bsr_mm>, status);
    }
}

template <class I> i32 optimize(Handle<I>* matrix)
{
    if (!matrix || !matrix->matrix) return VOK_SPARSE_NOT_INITIALISED;
    if (!matrix->to_prepare) return VOK_SPARSE_SUCCESS;
    // All of it, from the present values: what hints share would otherwise have some old ones.
    matrix->forget_prepared();
    i32 status = VOK_SPARSE_SUCCESS;
    // The stages that may sort come first: sorting undoes what was prepared.
    prepare_sweeps(matrix, status);
    prepare_products(matrix, status);
    matrix->former_sweeps.reset();
    matrix->to_prepare = status != VOK_SPARSE_SUCCESS;
    return status;
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_optimize.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
