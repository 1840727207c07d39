// The stages that prepare a handle for a hint of trsv, symgs or sorv.
#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/mirror.hpp"
#include "layer/sparse/triangular/relax.hpp"
#include "layer/sparse/triangular/trsv.hpp"

namespace vok::sparse {

namespace {

// An analysis takes as long as many solves.
constexpr i64 least_calls_for_analysis = 4;

constexpr ChunkLayout layout_for(uint32_t kernel_family)
{
    return kernel_family == 2 || kernel_family == 3 ? ChunkLayout::wide : ChunkLayout::narrow;
}

// Sorts the rows, and caches what the descriptor needs of the diagonal.
template <class T, class I> i32 ensure_split_rows(Handle<I>& matrix, const Descr& descr)
{
    if (const i32 status = ensure_sorted<T>(matrix)) return status;
    return ensure_diag<T>(*matrix.matrix, descr, true);
}

template <class T, class I> i32 ensure_two_sided(Handle<I>& matrix, i32 fill)
{
    return fill == VOK_SPARSE_FULL ? VOK_SPARSE_SUCCESS : ensure_mirror<T>(matrix, fill);
}

enum class Keep { always, if_threads_gain };

template <class T, class I> i32 ensure_analysis(Handle<I>& matrix, i32 fill, Keep keep)
{
    if (const i32 status = ensure_two_sided<T>(matrix, fill)) return status;
    const FormatRecord<I>& record = *two_sided(matrix, fill);
    if (analysis_of<T>(&record)) return VOK_SPARSE_SUCCESS;
    const ChunkLayout layout = layout_for(matrix.kernel_family);
    const auto schedule_for = [&](i64 threads) {
        return Schedule(SplitRows<I>(record), fill != VOK_SPARSE_FULL, chunk_rows(layout), threads);
    };
    const i64 threads = vok_serv_get_max_threads();
    Schedule schedule = schedule_for(threads);
    if (!schedule.gains_from_threads()) {
        if (keep == Keep::if_threads_gain) return VOK_SPARSE_SUCCESS;
        if (threads > 1) schedule = schedule_for(1);  // with long blocks, in the order of the rows
    }
    record.opt_data->tri_analysis = new Analysis<T, I>(record, std::move(schedule), layout);
    return analysis_of<T>(&record) ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NO_MEMORY;
}

// Whatever goes wrong in building a full matrix or an analysis, callers know it as an internal error.
template <class Build> i32 as_internal_error(const Build& build)
{
    return without_exceptions(build) == VOK_SPARSE_SUCCESS ? VOK_SPARSE_SUCCESS : VOK_SPARSE_INTERNAL_ERROR;
}

// Where the rows of a transpose vary in length, as those of a random triangle do, they may be slower than its columns.
template <class T, class I> TrsvEntry<T, I>* triangle_entry(const Handle<I>& matrix, i32 operation, const Descr& descr)
{
    const FormatRecord<I>* const full = two_sided(matrix, descr.mode);
    if (analysis_of<T>(full)) return trsv_scheduled<T, I>;
    if (operation == VOK_SPARSE_NON_TRANSPOSE || has_steady_rows(SplitRows<I>(*full), solved_side(operation, descr)))
        return trsv_sequential<T, I>;
    return trsv_by_columns<T, I>;
}

template <class T, class I> i32 trsv_stage(Handle<I>& matrix, OpHint<I>& hint)
{
    const Descr& descr = hint.descr;
    if (descr.type == VOK_SPARSE_GENERAL || descr.mode == VOK_SPARSE_FULL || matrix.rows != matrix.cols)
        return VOK_SPARSE_NOT_SUPPORTED;
    if (hint.operation == VOK_SPARSE_CONJUGATE_TRANSPOSE && !(is_diagonal(descr) && is_complex<T>))
        return ensure_sorted<T>(matrix);
    if (const i32 status = ensure_split_rows<T>(matrix, descr)) return status;
    if (is_diagonal(descr)) {
        store_entry<TrsvEntry<T, I>>(hint, trsv_diagonal<T, I>);
        return VOK_SPARSE_SUCCESS;
    }
    const bool analyse = matrix.memory_hint != VOK_SPARSE_MEMORY_NONE && vok_serv_get_max_threads() > 1 &&
                         hint.expected_calls >= least_calls_for_analysis;
    const i32 status = as_internal_error([&]() -> i32 {
        if (analyse) return ensure_analysis<T>(matrix, descr.mode, Keep::if_threads_gain);
        return hint.operation == VOK_SPARSE_NON_TRANSPOSE ? VOK_SPARSE_SUCCESS
                                                          : ensure_two_sided<T>(matrix, descr.mode);
    });
    if (status != VOK_SPARSE_SUCCESS) return status;
    store_entry(hint, triangle_entry<T>(matrix, hint.operation, descr));
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I> i32 symgs_stage(Handle<I>& matrix, OpHint<I>& hint)
{
    const Descr& descr = hint.descr;
    if (descr.type != VOK_SPARSE_SYMMETRIC || descr.diag != VOK_SPARSE_NON_UNIT ||
        hint.operation != VOK_SPARSE_NON_TRANSPOSE)
        return VOK_SPARSE_NOT_SUPPORTED;
    if (const i32 status = check_relaxed<T>(matrix, descr)) return status;
    if (const i32 status = ensure_split_rows<T>(matrix, descr)) return status;
    if (const i32 status = as_internal_error([&] { return ensure_analysis<T>(matrix, descr.mode, Keep::always); }))
        return status;
    store_entry<SymgsEntry<T, I>>(hint, symgs_scheduled<T, I>);
    hint.second_entry = reinterpret_cast<void (*)()>(symgs_mv_scheduled<T, I>);
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I> i32 sorv_stage(Handle<I>& matrix, OpHint<I>& hint)
{
    if constexpr (is_complex<T>) {
        return VOK_SPARSE_NOT_SUPPORTED;
    } else {
        if (hint.sor_type != VOK_SPARSE_SOR_FORWARD) return VOK_SPARSE_NOT_SUPPORTED;
        const bool compact = is_full_unit_symmetric(hint.descr);
        if (compact) {
            if (const i32 status = build_symmetric_unit<T>(*matrix.matrix)) return status;
            OptData<I>& data = *matrix.matrix->opt_data;
            if (!data.sor_work) data.sor_work = new Workspace<T>(matrix.rows);
            if (!data.sor_work) return VOK_SPARSE_NO_MEMORY;
        }
        store_entry<SorvEntry<T, I>>(hint, compact ? sorv_compact<T, I> : sorv_by_rows<T, I>);
        return VOK_SPARSE_SUCCESS;
    }
}

// Calls stage<T>() for a handle of this format that has a matrix.
template <class I, class Stage> i32 run_stage(const Handle<I>* matrix, Format format, const Stage& stage)
{
    if (!matrix) return VOK_SPARSE_NOT_INITIALISED;
    return for_value_type(matrix->value_type, VOK_SPARSE_NOT_SUPPORTED, [&]<class T>() -> i32 {
        if (matrix->format != format) return VOK_SPARSE_NOT_SUPPORTED;
        if (const i32 status = check_matrix<T>(*matrix)) return status;
        return stage.template operator()<T>();
    });
}

template <class I> i32 optimize_csr_trsv(Handle<I>* matrix, void* hint, void*)
{
    if (!hint) return VOK_SPARSE_NOT_INITIALISED;
    return run_stage(matrix, csr, [&]<class T>() { return trsv_stage<T>(*matrix, *static_cast<OpHint<I>*>(hint)); });
}

// Blocks that may not be sorted are solved as they are.
template <class I> i32 optimize_bsr_trsv(Handle<I>* matrix)
{
    return run_stage(matrix, bsr, [&]<class T>() -> i32 {
        ensure_sorted<T>(*matrix);
        return VOK_SPARSE_SUCCESS;
    });
}

template <class I> i32 optimize_csr_symgs(Handle<I>* matrix, void* hint)
{
    if (!hint) return VOK_SPARSE_NOT_INITIALISED;
    return run_stage(matrix, csr, [&]<class T>() { return symgs_stage<T>(*matrix, *static_cast<OpHint<I>*>(hint)); });
}

template <class I> i32 optimize_csr_sorv(Handle<I>* matrix, void* hint)
{
    if (!hint) return VOK_SPARSE_NOT_INITIALISED;
    return run_stage(matrix, csr, [&]<class T>() { return sorv_stage<T>(*matrix, *static_cast<OpHint<I>*>(hint)); });
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_triangular_stages.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
