// The stages that prepare a handle for a hint of trsv, symgs or sorv.
#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/mirror.hpp"
#include "layer/sparse/triangular/relax.hpp"
#include "layer/sparse/triangular/trsv.hpp"

namespace vok::sparse {

namespace {

// An analysis takes as long as many solves.
constexpr i64 least_calls_for_analysis = 4;

// The layout goes two ways in analyse(): through chunk_rows() into the cut of the schedule's
// blocks, and to the analysis itself. Both must get the same one, so that the blocks suit the
// chunks.
constexpr ChunkLayout layout_for(uint32_t kernel_family)
{
    return kernel_family == 2 || kernel_family == 3 ? ChunkLayout::wide : ChunkLayout::narrow;
}

// Sorts the rows, and caches what the descriptor needs of the diagonal.
template <class T, class I> i32 ensure_split_rows(Handle<I>& matrix, const Descr& descr)
{
    // Sorting comes first, because the diagonal is taken from sorted_lines().
    if (const i32 status = ensure_sorted<T>(matrix)) return status;
    return ensure_diag<T>(matrix.sorted_lines(), descr, true);
}

// The two kinds of hints that an analysis serves.
template <class I> bool solves_with_triangle(const OpHint<I>& hint)
{
    // This must stay in step with trsv_stage(), which refuses general matrices and gives diagonals
    // and conjugate transposes entries that get no analysis prepared. A hint left out here adds
    // nothing to the demand.
    return hint.descr.type != VOK_SPARSE_GENERAL && !is_diagonal(hint.descr) &&
           hint.operation != VOK_SPARSE_CONJUGATE_TRANSPOSE;
}

// demand_of() and symgs_stage() share this test, so a hint that the stage refuses adds nothing to
// the demand either.
template <class I> bool relaxes(const OpHint<I>& hint)
{
    return hint.descr.type == VOK_SPARSE_SYMMETRIC && hint.descr.diag == VOK_SPARSE_NON_UNIT &&
           hint.operation == VOK_SPARSE_NON_TRANSPOSE;
}

// The hints for one fill share one analysis, so their wishes are joined: sides add up, and a
// single hint is enough to ask for threads or to set `always`.
template <class I> Demand demand_of(const Handle<I>& matrix, i32 fill)
{
    Demand demand;
    for (const OpHint<I>* hint = matrix.trsv_hints; hint; hint = hint->next) {
        if (hint->descr.mode != fill || !solves_with_triangle(*hint)) continue;
        (solved_side(hint->operation, hint->descr) == Side::lower ? demand.sides.lower : demand.sides.upper) = true;
        // The side is noted before this test, since a hint that stops here would still solve with
        // an analysis made for another hint. With 3 expected calls a hint adds only its side; from
        // 4 on, unless the memory hint forbids it, it asks for threads too.
        if (matrix.memory_hint == VOK_SPARSE_MEMORY_NONE || hint->expected_calls < least_calls_for_analysis) continue;
        demand.threads = vok_serv_get_max_threads();
        // On one thread, too, a transpose is faster by rows of its own than by the columns that are stored.
        demand.always |= hint->operation != VOK_SPARSE_NON_TRANSPOSE;
    }
    // Relaxing needs both sides in one analysis, whatever the calls expected or the memory hint.
    // Replacing the whole demand loses nothing, as the trsv hints can't ask for more than this.
    for (const OpHint<I>* hint = matrix.symgs_hints; hint; hint = hint->next)
        if (hint->descr.mode == fill && relaxes(*hint)) demand = {{true, true}, true, vok_serv_get_max_threads()};
    return demand;
}

// Of the handle's pattern: those that it has, or had before its values changed, or new ones.
template <class T, class I> Sweeps<T, I>* sweeps_of(Handle<I>& matrix)
{
    const FormatRecord<I>& rows = matrix.sorted_lines();
    if (!matrix.sweeps && matrix.former_sweeps) {
        // Former sweeps get one chance: moving them out empties the handle's pointer, and if their
        // pattern differs they are freed at the end of this block.
        std::unique_ptr<StageData> former = std::move(matrix.former_sweeps);
        // The cast checks nothing: former sweeps must have been made for the same T and I.
        auto& sweeps = static_cast<Sweeps<T, I>&>(*former);
        if (sweeps.pattern.is_of(rows)) {
            for (const i32 fill : {VOK_SPARSE_LOWER, VOK_SPARSE_UPPER, VOK_SPARSE_FULL}) {
                auto& kept = sweeps.of(fill);
                // Clearing resets `made_for` too, so ensure_analysis() won't take the old decision
                // for a current one. If the demand is the same, a null analysis stays as well:
                // whether threads pay depends on the pattern, not on the values.
                if (kept.made_for != demand_of(matrix, fill))
                    kept = {};  // a solve takes what is here, so it must have all sides that the hints name now
                else if (kept.analysis)
                    kept.analysis->take_values(values_of<T>(rows));
            }
            matrix.sweeps = std::move(former);
        }
    }
    if (!matrix.sweeps) matrix.sweeps.reset(new Sweeps<T, I>(rows));
    return static_cast<Sweeps<T, I>*>(matrix.sweeps.get());
}

// Leaves `analysis` null if none pays.
template <class T, class I>
i32 analyse(const Handle<I>& matrix, i32 fill, const Demand& demand, std::unique_ptr<Analysis<T, I>>& analysis)
{
    const FormatRecord<I>& rows = matrix.sorted_lines();
    std::unique_ptr<FormatRecord<I>> full;  // of a stored triangle
    // A sweep needs the rows of both sides, so a stored triangle is completed by its mirror image.
    // The values of that record are i64 origins, not numbers; the numbers still come from the
    // stored rows.
    if (fill != VOK_SPARSE_FULL) {
        full = new_record<FormatRecord<I>>();
        if (!full) return VOK_SPARSE_NO_MEMORY;
        i32 status = list_origins(rows, fill == VOK_SPARSE_LOWER, *full);
        if (status == VOK_SPARSE_SUCCESS) status = find_diagonal(*full);
        if (status != VOK_SPARSE_SUCCESS) return status;
    }
    const SplitRows<I> swept(full ? *full : rows);
    const ChunkLayout layout = layout_for(matrix.kernel_family);
    // A completed triangle has a symmetric pattern, so the schedule finds its links from the upper
    // entries alone. For a full matrix it must look at both sides.
    const auto schedule_for = [&](i64 threads) {
        return Schedule(swept, full != nullptr, chunk_rows(layout), threads);
    };
    Schedule schedule = schedule_for(demand.threads);
    // Null with success is a result like any other: ensure_analysis() keeps it with its demand, so
    // the same demand doesn't bring the search back.
    if (!schedule.gains_from_threads()) {
        if (!demand.always) return VOK_SPARSE_SUCCESS;
        // For one thread, blocks end only at 4096 rows or at the last row: 10000 rows give blocks
        // of 4096, 4096 and 1808.
        if (demand.threads > 1) schedule = schedule_for(1);  // with long blocks, in the order of the rows
    }
    const i64* const origins = full ? static_cast<const i64*>(full->values) : nullptr;
    analysis.reset(new Analysis<T, I>(swept, origins, demand.sides, std::move(schedule), layout));
    if (!analysis) return VOK_SPARSE_NO_MEMORY;
    analysis->take_values(values_of<T>(rows));
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I> i32 ensure_analysis(Handle<I>& matrix, i32 fill)
{
    const Demand demand = demand_of(matrix, fill);
    if (demand.threads == 1 && !demand.always) return VOK_SPARSE_SUCCESS;
    Sweeps<T, I>* const sweeps = sweeps_of<T>(matrix);
    if (!sweeps) return VOK_SPARSE_NO_MEMORY;
    // These names refer to the stored slot itself, so the assignments below change what solves
    // will find.
    auto& [made_for, kept] = sweeps->of(fill);
    if (made_for == demand) return VOK_SPARSE_SUCCESS;
    // Built aside, so that a failure or an exception leaves the slot's old analysis and its
    // `made_for` together as they were.
    std::unique_ptr<Analysis<T, I>> analysis;
    const i32 status = analyse(matrix, fill, demand, analysis);
    if (status != VOK_SPARSE_SUCCESS) return status;
    kept = std::move(analysis);
    made_for = demand;
    return VOK_SPARSE_SUCCESS;
}

// Whatever goes wrong in building an analysis, callers know it as an internal error.
template <class T, class I> i32 prepare_analysis(Handle<I>& matrix, i32 fill)
{
    const i32 status = without_exceptions([&] { return ensure_analysis<T>(matrix, fill); });
    return status == VOK_SPARSE_SUCCESS ? VOK_SPARSE_SUCCESS : VOK_SPARSE_INTERNAL_ERROR;
}

template <class T, class I> i32 trsv_stage(Handle<I>& matrix, OpHint<I>& hint)
{
    const Descr& descr = hint.descr;
    if (descr.type == VOK_SPARSE_GENERAL || descr.mode == VOK_SPARSE_FULL || matrix.rows != matrix.cols)
        return VOK_SPARSE_NOT_SUPPORTED;
    // Only a complex diagonal goes on from here with a conjugate transpose. For the others,
    // success may also mean that can_solve() said no and the hint got no entry.
    if (hint.operation == VOK_SPARSE_CONJUGATE_TRANSPOSE && !(is_diagonal(descr) && is_complex<T>)) {
        const i32 status = ensure_sorted<T>(matrix);
        if (status == VOK_SPARSE_SUCCESS && can_solve(matrix, matrix.sorted_lines(), hint.operation, descr))
            store_entry<TrsvEntry<T, I>>(hint, trsv_sorted<T, I>);
        return status;
    }
    if (const i32 status = ensure_split_rows<T>(matrix, descr)) return status;
    // With a diagonal no row waits for another, so this leaves before an analysis is made.
    if (is_diagonal(descr)) {
        store_entry<TrsvEntry<T, I>>(hint, trsv_diagonal<T, I>);
        return VOK_SPARSE_SUCCESS;
    }
    if (const i32 status = prepare_analysis<T>(matrix, descr.mode)) return status;
    // This entry is stored even if no analysis paid, so it must cope with a null one.
    store_entry<TrsvEntry<T, I>>(hint, trsv_prepared<T, I>);
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I> i32 symgs_stage(Handle<I>& matrix, OpHint<I>& hint)
{
    const Descr& descr = hint.descr;
    if (!relaxes(hint)) return VOK_SPARSE_NOT_SUPPORTED;
    if (const i32 status = check_relaxed<T>(matrix, descr)) return status;
    if (const i32 status = ensure_split_rows<T>(matrix, descr)) return status;
    if (const i32 status = prepare_analysis<T>(matrix, descr.mode)) return status;
    store_entry<SymgsEntry<T, I>>(hint, symgs_scheduled<T, I>);
    // The pointer's type is erased for storage; a caller must cast it back to exactly the type of
    // symgs_mv_scheduled<T, I> before the call.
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
            // The work memory belongs to the matrix's data, so later hints find it there and don't
            // allocate again.
            if (!data.sor_work) data.sor_work = new KeptMemory<T>(matrix.rows);
            if (!data.sor_work) return VOK_SPARSE_NO_MEMORY;
        }
        store_entry<SorvEntry<T, I>>(hint, compact ? sorv_compact<T, I> : sorv_by_rows<T, I>);
        return VOK_SPARSE_SUCCESS;
    }
}

// Calls stage<T>() for a handle of this format that has a matrix.
template <class I, class Stage> i32 run_stage(const Handle<I>* matrix, Format format, const Stage& stage)
{
    // This must come before the value type is read through the pointer.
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
        // Failing to sort isn't an error here: the hints just get no entry from this stage.
        // Otherwise one call serves the handle's whole list of trsv hints, which is why no hint is
        // passed in.
        if (ensure_sorted<T>(*matrix) != VOK_SPARSE_SUCCESS) return VOK_SPARSE_SUCCESS;
        for (OpHint<I>* hint = matrix->trsv_hints; hint; hint = hint->next)
            if (can_solve(*matrix, matrix->sorted_lines(), hint->operation, hint->descr))
                store_entry<TrsvEntry<T, I>>(*hint, trsv_sorted<T, I>);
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
    // The stage takes the hint by reference, so null has to be turned away before that.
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
