// Products of a sparse matrix with a vector, alone or with the dot product that iterative solvers need next.
#include "layer/sparse/products/mv.hpp"

#include "layer/sparse/dot.hpp"
#include "layer/sparse/stages.hpp"
#include "layer/sparse/triangular/sliced_product.hpp"

namespace vok::sparse {

namespace {

template <class T, class I> Form vector_form(const Handle<I>& a, i32 operation, const Descr& descr)
{
    Form form = form_of(operation, descr, a.format);
    if (!is_mirrored(form.kind) || a.format == coo) return form;
    // A real square matrix of a mirrored kind equals its transpose, so both flags can go. Complex
    // values keep them, as conjugation still changes the result.
    if (!is_complex<T> && a.rows == a.cols) form.transpose = form.conjugate = false;
    // In full mode the entries on both sides are used as stored; mirroring one side as well would
    // count them twice.
    if (descr.mode == VOK_SPARSE_FULL) form.kind = form.unit ? Kind::whole : Kind::general;
    return form;
}

// With `d` it is dotmv.
template <class T, class I>
i32 multiply_vector(i32 operation, T alpha, const Handle<I>* a, Descr descr, const T* x, T beta, T* y, T* d)
{
    if (!a) return VOK_SPARSE_NOT_INITIALISED;
    const auto [rows, cols] = shape_of(*a, operation);
    // The dot product runs over `rows` elements of x as well as y. For 5 rows and 3 columns the
    // product reads 3 elements of x, but dotmv reads 5.
    if (is_missing(x, d ? std::max(rows, cols) : cols) || is_missing(y, rows)) return VOK_SPARSE_NOT_INITIALISED;
    if (!is_operation(operation) || !is_valid(descr)) return VOK_SPARSE_INVALID_VALUE;
    if (d && a->matrix && !has_classic_blocks(*a)) return VOK_SPARSE_NOT_SUPPORTED;
    if (const i32 status = check_matrix<T>(*a)) return status;

    const Operands<T> to = vectors(alpha, never_null(x), beta, y);
    if (const OpHint<I>* hint = find_hint(d ? a->dotmv_hints : a->mv_hints, operation, descr)) {
        // A stored function also computes the dot product when d isn't null, so nothing is left to
        // do after it.
        stored_entry<VectorProduct<T, I>> (*hint)(*a, *hint, to, d);
        return VOK_SPARSE_SUCCESS;
    }
    // True means that the product, and the dot product if asked for, are done; otherwise the
    // general path follows.
    if (multiply_from_slices(*a, operation, alpha, descr, x, beta, y, d)) return VOK_SPARSE_SUCCESS;
    multiply_unprepared(*a, vector_form<T>(*a, operation, descr), to);
    // This has to follow the product, since it uses the new y.
    if (d) *d = dot_product(rows, x, y);
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I> i32 mv(i32 operation, T alpha, const Handle<I>* a, Descr descr, const T* x, T beta, T* y)
{
    return multiply_vector<T>(operation, alpha, a, descr, x, beta, y, nullptr);
}

template <class T, class I>
i32 dotmv(i32 operation, T alpha, const Handle<I>* a, Descr descr, const T* x, T beta, T* y, T* d)
{
    // Null is refused here because multiply_vector would take it for a plain mv and report success
    // without a dot product.
    return d ? multiply_vector(operation, alpha, a, descr, x, beta, y, d) : VOK_SPARSE_NOT_INITIALISED;
}

template <class T> i32 dot(i64 n, const T* x, const T* y, T* d)
{
    // Null vectors are accepted when n is 0, but d is always needed, as a result is written even
    // then.
    if (!d || (n > 0 && (!x || !y))) return VOK_SPARSE_NOT_INITIALISED;
    *d = dot_product(n, x, y);
    return VOK_SPARSE_SUCCESS;
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_mv.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
