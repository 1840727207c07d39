// Products of a sparse matrix with a dense one, and what a handle prepares for them.
#include "layer/sparse/sharing.hpp"
#include "layer/sparse/stages.hpp"

namespace vok::sparse {

namespace {

// Returns nothing, so mm has to make all its checks before it calls a stored product.
template <class T, class I> using DenseProduct = void(const Handle<I>&, const OpHint<I>&, const Operands<T>&);

template <class T, class I> void multiply_record(const Handle<I>& a, const OpHint<I>& hint, const Operands<T>& to)
{
    // The lambda is generic because the view's type may depend on what was prepared for the hint.
    with_prepared_view<T>(a, hint, [&](const auto& view) { multiply_shared(view, to); });
}

// What an unprepared matrix of blocks offers.
template <class T, class I> bool blocks_offer(const Handle<I>& a, i32 operation, const Descr& descr, i32 layout)
{
    // A plain product with three arrays works for either layout of the dense matrices, so
    // suits_layout isn't asked.
    if (descr.type == VOK_SPARSE_GENERAL && operation == VOK_SPARSE_NON_TRANSPOSE && a.matrix->three_array) return true;
    // For real values the conjugate transpose is the plain transpose, so a real triangle passes
    // where a complex one is refused.
    const bool conjugated = is_complex<T> && operation == VOK_SPARSE_CONJUGATE_TRANSPOSE;
    return suits_layout(a, layout) && descr.type < VOK_SPARSE_BLOCK_TRIANGULAR &&
           !(descr.type == VOK_SPARSE_TRIANGULAR && conjugated);
}

template <class T, class I>
i32 mm(i32 operation, T alpha, const Handle<I>* a, Descr descr, i32 layout, const T* b, I columns, I ldb, T beta, T* c,
       I ldc)
{
    if (!a) return VOK_SPARSE_NOT_INITIALISED;
    // After the operation, `rows` counts the lines of c and `depth` those of b, so the checks of
    // pointers and leading dimensions use these and not the handle's own shape.
    const auto [rows, depth] = shape_of(*a, operation);
    if (is_missing(b, depth) || is_missing(c, rows)) return VOK_SPARSE_NOT_INITIALISED;
    if (!is_operation(operation) || !is_valid(descr) || !is_layout(layout) || columns < 1 ||
        !lines_fit(layout, depth, columns, ldb) || !lines_fit(layout, rows, columns, ldc))
        return VOK_SPARSE_INVALID_VALUE;
    // A handle without a matrix passes this test, which would otherwise read through null, and is
    // left to check_matrix.
    if (a->matrix && !(a->format == bsr ? has_classic_blocks(*a) : suits_layout(*a, layout)))
        return VOK_SPARSE_NOT_SUPPORTED;
    show_output();
    if (const i32 status = check_matrix<T>(*a)) return status;

    const Operands<T> to{layout == VOK_SPARSE_ROW_MAJOR, columns, alpha, never_null(b), ldb, beta, c, ldc};
    // The hint comes first because a prepared matrix of blocks isn't bound by blocks_offer:
    // preparing can open cases that are refused below.
    if (const OpHint<I>* hint = find_hint(a->mm_hints, operation, descr, layout))
        stored_entry<DenseProduct<T, I>> (*hint)(*a, *hint, to);
    else if (a->format != bsr || blocks_offer<T>(*a, operation, descr, layout))
        multiply_unprepared(*a, form_of(operation, descr, a->format), to);
    else
        return VOK_SPARSE_NOT_SUPPORTED;
    return VOK_SPARSE_SUCCESS;
}

// `otherwise` is the answer to a hint that no plain product serves.
template <class I> i32 prepare(Handle<I>* matrix, void* hint, i32 otherwise)
{
    return run_stage(matrix, hint, [&]<class T>(Handle<I>& a, OpHint<I>& use) {
        if (use.descr.type != VOK_SPARSE_GENERAL && !is_symmetric_with_diagonal(use)) return otherwise;
        const i32 status = ensure_record<T>(a, use);
        // multiply_record reads the prepared record, so it is stored only once that exists. After
        // a failure the status goes back and no entry is stored.
        if (status == VOK_SPARSE_SUCCESS) store_entry(use, multiply_record<T, I>);
        return status;
    });
}

template <class I> i32 optimize_csr_mm(Handle<I>* matrix, void* hint)
{
    // Success is right for CSR even when nothing was prepared, since mm multiplies that format
    // unprepared in every form.
    return prepare(matrix, hint, VOK_SPARSE_SUCCESS);
}
template <class I> i32 optimize_bsr_mm(Handle<I>* matrix, void* hint)
{
    // For blocks the caller is told, because mm may refuse the same use without a prepared record.
    return prepare(matrix, hint, VOK_SPARSE_NOT_SUPPORTED);
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_mm.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
