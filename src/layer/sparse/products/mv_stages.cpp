// Prepares a handle for products with vectors: chooses what holds the matrix, builds it, and stores the function
// that multiplies with it.
#include "core/sparse/products/symmetric_unit.hpp"
#include "layer/sparse/dot.hpp"
#include "layer/sparse/products/mv.hpp"
#include "layer/sparse/products/packing.hpp"
#include "layer/sparse/stages.hpp"

namespace vok::sparse {

namespace {

// Numbers of expected calls that name a storage instead.
constexpr i64 calls_by_place = 199, calls_by_diagonal = 299, calls_by_rows = 399;

template <class T, class I>
void multiply_record(const Handle<I>& a, const OpHint<I>& hint, const Operands<T>& to, T* dot)
{
    with_prepared_view<T>(a, hint, [&](const auto& view) { multiply_shared(view, to, dot); });
}

template <class T, class I, Runs runs>
void multiply_slices(const Handle<I>& a, const OpHint<I>& hint, const Operands<T>& to, T* dot)
{
    static_assert(rows_of_portion <= Slices<T, I, runs>::most_at_once * slice_height);
    constexpr double run_time = (runs == Runs::by_place ? 0.2 : 0.1) * sizeof(T);
    const auto& copy = *slices_of<T, I, runs>(*record_of(a, hint));
    share_product<T>(
        lines_of_slices(copy.starts, copy.rows, run_time),
        [&](i64 slice) { return work_before_slice(copy.starts, slice); },
        [&](i64 first, i64 last, const Operands<T>& part) { copy.multiply(conjugates<T>(hint), first, last, part); },
        to, dot);
}

// Lines that are longer or shorter than the one before them.
template <class I> i64 uneven_lines(const FormatRecord<I>& a)
{
    i64 count = 0;
    for (i64 line = 1; line < a.rows; ++line)
        count += a.rows_end[line] - a.rows_start[line] != a.rows_end[line - 1] - a.rows_start[line - 1];
    return count;
}

// Whether one thread should rather scatter the rows of a matrix than read those of its transpose. That takes longer for
// each entry, but the processor foresees where even rows end, and not where the columns of a random graph do.
template <class I> bool is_better_scattered(const Handle<I>& a, const OpHint<I>& hint)
{
    constexpr i64 remembered_rows = 10000;    // it learns so many lengths by heart
    constexpr i64 entries_for_surprise = 25;  // one end that it didn't foresee costs what so many entries gain
    if (hint.descr.type != VOK_SPARSE_GENERAL || hint.operation == VOK_SPARSE_NON_TRANSPOSE || a.cols < remembered_rows)
        return false;
    return (uneven_lines(*a.transpose) - uneven_lines(*a.matrix)) * entries_for_surprise > a.transpose->nnz;
}

template <class T, class I> void scatter_rows(const Handle<I>& a, const OpHint<I>& hint, const Operands<T>& to, T* dot)
{
    if (vok_serv_get_max_threads() > 1) return multiply_record(a, hint, to, dot);
    multiply_unprepared(a, form_of(hint.operation, hint.descr, csr), to);
}

template <class T, class I>
void multiply_symmetric_unit(const Handle<I>& a, const OpHint<I>&, const Operands<T>& to, T* dot)
{
    symmetric_unit_of<T>(*a.matrix)->multiply(to.alpha, to.b, to.beta, to.c);
    if (dot) *dot = dot_product(a.rows, to.b, to.c);
}

// A triangle of the kept transpose: its rows are read as they lie, where the matrix's own would be scattered.
template <class T, class I> void multiply_triangle(const Handle<I>& a, const OpHint<I>& hint, const Operands<T>& to, T*)
{
    spblas::multiply(bsr_view<T>(*a.transpose, conjugates<T>(hint)), form_of_record(hint, hint.descr, bsr), to.alpha,
                     to.b, to.beta, to.c);
}

// A copy only makes products faster: without memory for one, or with too small a matrix, the rows serve.
template <class T, class I> VectorProduct<T, I>* pack(FormatRecord<I>& record, const OpHint<I>& hint, bool with_dot)
try {
    const bool conjugated = conjugates<T>(hint);
    const Storage storage = hint.expected_calls == calls_by_place      ? Storage::by_place
                            : hint.expected_calls == calls_by_diagonal ? Storage::by_diagonal
                            : hint.expected_calls == calls_by_rows     ? Storage::rows
                                                                   : choose_storage(csr_view<T>(record, conjugated));
    if (storage == Storage::by_place && ensure_slices<Runs::by_place, T>(record, conjugated))
        return multiply_slices<T, I, Runs::by_place>;
    if (storage == Storage::by_diagonal && !with_dot && ensure_slices<Runs::by_diagonal, T>(record, conjugated))
        return multiply_slices<T, I, Runs::by_diagonal>;
    return multiply_record<T, I>;
} catch (const NoMemory&) {
    return multiply_record<T, I>;
}

template <class I> bool is_symmetric_unit(const Handle<I>& a, const OpHint<I>& hint)
{
    return same_use(hint.descr, {VOK_SPARSE_SYMMETRIC, VOK_SPARSE_FULL, VOK_SPARSE_UNIT}) &&
           hint.operation == VOK_SPARSE_NON_TRANSPOSE && a.rows <= a.cols && a.matrix->three_array;
}

template <class T, class I> i32 prepare_csr(Handle<I>& a, OpHint<I>& hint, bool with_dot)
{
    show_output();
    if (a.format != csr || hint.descr.type > VOK_SPARSE_SYMMETRIC) return VOK_SPARSE_NOT_SUPPORTED;
    if constexpr (!is_complex<T>)
        if (is_symmetric_unit(a, hint)) {
            const i32 status = build_symmetric_unit<T>(*a.matrix);
            if (status == VOK_SPARSE_SUCCESS) store_entry(hint, multiply_symmetric_unit<T, I>);
            return status;
        }
    if (const i32 status = ensure_record<T>(a, hint)) return status;
    const bool may_copy = a.memory_hint == VOK_SPARSE_MEMORY_AGGRESSIVE;
    VectorProduct<T, I>* multiply = may_copy ? pack<T>(*record_of(a, hint), hint, with_dot) : multiply_record<T, I>;
    if (multiply == multiply_record<T, I> && !with_dot && is_better_scattered(a, hint)) multiply = scatter_rows<T, I>;
    store_entry(hint, multiply);
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I> i32 prepare_bsr(Handle<I>& a, OpHint<I>& hint)
{
    const i32 type = hint.descr.type;
    if (a.format != bsr) return VOK_SPARSE_NOT_SUPPORTED;
    if (type == VOK_SPARSE_TRIANGULAR || type == VOK_SPARSE_BLOCK_TRIANGULAR) {
        const bool transposed = type == VOK_SPARSE_BLOCK_TRIANGULAR
                                    ? hint.operation != VOK_SPARSE_NON_TRANSPOSE
                                    : hint.operation == VOK_SPARSE_TRANSPOSE && hint.descr.diag == VOK_SPARSE_NON_UNIT;
        // The other cases run as they do unprepared.
        if (!transposed && hint.operation != VOK_SPARSE_NON_TRANSPOSE) return VOK_SPARSE_SUCCESS;
        const i32 status = ensure_record<T>(a, hint);
        if (status == VOK_SPARSE_SUCCESS && transposed) store_entry(hint, multiply_triangle<T, I>);
        return status;
    }
    if (type != VOK_SPARSE_GENERAL && (type != VOK_SPARSE_SYMMETRIC || !has_classic_blocks(a)))
        return VOK_SPARSE_NOT_SUPPORTED;
    const i32 status = ensure_record<T>(a, hint);
    if (status == VOK_SPARSE_SUCCESS) store_entry(hint, multiply_record<T, I>);
    return status;
}

template <class I> i32 optimize_csr_mv(Handle<I>* matrix, void* hint)
{
    return run_stage(matrix, hint, []<class T>(Handle<I>& a, OpHint<I>& use) { return prepare_csr<T>(a, use, false); });
}

template <class I> i32 optimize_csr_dotmv(Handle<I>* matrix, void* hint)
{
    return run_stage(matrix, hint, []<class T>(Handle<I>& a, OpHint<I>& use) { return prepare_csr<T>(a, use, true); });
}

template <class I> i32 optimize_bsr_mv(Handle<I>* matrix, void* hint)
{
    return run_stage(matrix, hint, []<class T>(Handle<I>& a, OpHint<I>& use) { return prepare_bsr<T>(a, use); });
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_mv_stages.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
