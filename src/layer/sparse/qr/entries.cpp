// The exported routines of the sparse QR factorization: their checks and statuses.
#include <vok/sparse_qr.h>

#include "common/array.hpp"
#include "core/sparse/record_lines.hpp"
#include "layer/sparse/qr/analysis.hpp"
#include "layer/sparse/qr/factorization.hpp"

namespace vok::sparse::qr {

namespace {

// Analyses the pattern and wraps the result. Both instances have the same signature, so qr_reorder
// can choose one by the handle's value type at run time.
template <class T> StageData* new_factorization(Rows a) { return new Factorization<T>(analyse(std::move(a))); }

template <class I> i32 qr_reorder(Handle<I>* matrix, const Descr* descr)
{
    if (!matrix || !descr) return VOK_SPARSE_NOT_INITIALISED;
    if (descr->type != VOK_SPARSE_GENERAL) return VOK_SPARSE_NOT_SUPPORTED;
    if (matrix->value_type != double_real && matrix->value_type != single_real) return VOK_SPARSE_INTERNAL_ERROR;
    if (matrix->format != csr) return VOK_SPARSE_NOT_SUPPORTED;
    // From here on the old factorization is gone: if a later check fails, the handle has none, and
    // the other steps return VOK_SPARSE_NOT_INITIALISED. The pointer is cleared before the delete,
    // so no early return or exception leaves it dangling.
    delete std::exchange(matrix->qr_data, nullptr);

    const FormatRecord<I>* const a = matrix->matrix;
    if (!a || !has_arrays(*a, a->rows)) return VOK_SPARSE_INTERNAL_ERROR;
    const i64 entries = count_valid_entries(*a, 0, a->rows, a->cols);
    // Only a matrix without entries may lack values. A negative count, the sign of an invalid
    // pattern, isn't 0 either, so without values such a matrix returns here and not two lines
    // below.
    if (entries != 0 && !a->values) return VOK_SPARSE_INTERNAL_ERROR;
    if (a->rows < a->cols) return VOK_SPARSE_NOT_SUPPORTED;
    if (entries < 0) return VOK_SPARSE_INVALID_VALUE;
    const auto make = matrix->value_type == double_real ? new_factorization<double> : new_factorization<float>;
    matrix->qr_data = make(rows_of(*a, entries));
    return matrix->qr_data ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NO_MEMORY;
}

// Returns step(factorization) for a handle of this value type that has been analysed.
template <class T, class I, class Step> i32 with_factorization(Handle<I>* matrix, const Step& step)
{
    if (!matrix || !matrix->qr_data) return VOK_SPARSE_NOT_INITIALISED;
    if (matrix->value_type != value_type_of<T>) return VOK_SPARSE_INTERNAL_ERROR;
    // The cast relies on qr_reorder having built the Factorization for the handle's value type,
    // which the line above compares with T.
    return step(static_cast<Factorization<T>&>(*matrix->qr_data));
}

// Needs qr_reorder first. A singular R still gives success here; use_factor reports it once a
// solve needs R.
template <class T, class I> i32 qr_factorize(Handle<I>* matrix, const T* other_values)
{
    return with_factorization<T>(matrix, [&](Factorization<T>& factorization) {
        const T* const values = other_values ? other_values : static_cast<const T*>(matrix->matrix->values);
        // Null values do no harm if the pattern is empty, as there is nothing to read.
        if (!values && factorization.has_entries()) return VOK_SPARSE_NOT_INITIALISED;
        factorization.factorize(values, matrix->qr_tolerant);
        return VOK_SPARSE_SUCCESS;
    });
}

enum class Use { q, r, both };

template <class T, class I>
i32 check_vectors(Use use, i32 operation, const Handle<I>* matrix, i32 layout, I columns, const T* x, I ldx, const T* b,
                  I ldb)
{
    // For Q alone x takes a number for each row, otherwise one for each column: with a 5 x 3
    // matrix 5 or 3. b has one for each row in either case.
    if (!matrix || is_missing(x, use == Use::q ? matrix->rows : matrix->cols) || is_missing(b, matrix->rows))
        return VOK_SPARSE_NOT_INITIALISED;
    if (ldx < 0 || ldb < 0 || columns < 1) return VOK_SPARSE_INVALID_VALUE;
    // A single column by rows has its numbers ldx apart, and the solves write x without gaps. So
    // ldx = 3 passes by columns but not by rows.
    const bool one_vector = columns == 1 && (layout != VOK_SPARSE_ROW_MAJOR || ldx <= 1);
    return operation == VOK_SPARSE_NON_TRANSPOSE && one_vector ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NOT_SUPPORTED;
}

template <class T, class I>
i32 use_factor(Use use, i32 operation, Handle<I>* matrix, i32 layout, I columns, T* x, I ldx, const T* b, I ldb)
{
    // This form of test counts on VOK_SPARSE_SUCCESS being 0.
    if (const i32 status = check_vectors(use, operation, matrix, layout, columns, x, ldx, b, ldb)) return status;
    return with_factorization<T>(matrix, [&](const Factorization<T>& factorization) {
        if (!factorization.is_factored()) return VOK_SPARSE_NOT_INITIALISED;
        // Multiplying by Q' doesn't divide by the diagonal of R, so it is allowed even if R is
        // singular.
        if (use != Use::q && factorization.is_singular()) return VOK_SPARSE_INTERNAL_ERROR;
        if (use == Use::q) factorization.qmult(b, x);
        if (use == Use::r) factorization.rsolve(b, x);
        if (use == Use::both) factorization.solve(b, x);
        return VOK_SPARSE_SUCCESS;
    });
}

i32 qr_qmult(auto... arguments) { return use_factor(Use::q, arguments...); }
i32 qr_rsolve(auto... arguments) { return use_factor(Use::r, arguments...); }
// The pointer after the handle is accepted but ignored, which leaves the arguments that use_factor
// takes.
i32 qr_solve(i32 operation, auto* matrix, const void*, auto... vectors)
{
    return use_factor(Use::both, operation, matrix, vectors...);
}

template <class T, class I>
i32 qr(i32 operation, Handle<I>* matrix, const Descr* descr, i32 layout, I columns, T* x, I ldx, const T* b, I ldb)
{
    // The vectors are checked before qr_reorder runs, so that a call refused for them leaves the
    // handle's earlier factorization in place. After a success the new one stays in the handle for
    // further solves.
    if (const i32 status = check_vectors(Use::both, operation, matrix, layout, columns, x, ldx, b, ldb)) return status;
    if (const i32 status = qr_reorder(matrix, descr)) return status;
    if (const i32 status = qr_factorize<T>(matrix, nullptr)) return status;
    return use_factor(Use::both, operation, matrix, layout, columns, x, ldx, b, ldb);
}

}  // namespace

}  // namespace vok::sparse::qr

extern "C" {

#define HANDLE VOK_SPARSE_PLAIN(handle)
// Defines one exported function that forwards its arguments to the function of the same name
// above. Its whole body is a try block, which turns NoMemory into a status for callers in C.
#define ROUTINE(letters, result, name, ...)                          \
    result VOK_SPARSE_##letters(name)(VOK_LIST(VALUES, __VA_ARGS__)) \
    try {                                                            \
        return vok::sparse::qr::name(VOK_LIST(NAMES, __VA_ARGS__));  \
    } catch (const vok::NoMemory&) {                                 \
        return VOK_SPARSE_NO_MEMORY;                                 \
    }
#define VOK_INDEX_FILE <vok/rows/sparse_qr.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
