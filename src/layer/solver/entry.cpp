// The entry of the direct solver: it checks a call, keeps the state behind `pt`, and runs the phases.
#include "layer/solver/entry.hpp"

#include <vok/solver.h>

#include <cstdio>
#include <memory>

#include "layer/solver/analysis/analysis.hpp"
#include "layer/solver/analysis/matrix_copy.hpp"
#include "layer/solver/factor/phase_driver.hpp"
#include "layer/solver/solve/phases.hpp"

namespace vok::solver {

namespace {

// No machine holds one block of this order; with larger ones the sizes would overflow.
constexpr i64 largest_block = 1 << 20;

// Scales the values for a factorization, where there is a scaling, and returns the largest of them.
template <class T, class I> Real<T> scale_values(const Solver<T, I>& solver, const Array<T>& values, Array<T>& scaled)
{
    const Pattern<I> a = pattern_of(solver.start, solver.column);
    const i64 size = solver.symbolic.block * solver.symbolic.block;
    const Real<T>* const scaling = solver.scaling.data();
    if (scaling) scaled.resize(values.size());
    std::atomic<Real<T>> largest = 0;
    for_slices(a.n, i64(values.size()), [&](i64 first, i64 end) {
        for (i64 i = first; scaling && i < end; ++i)
            for (i64 p = a.first(i); p < a.first(i + 1); ++p)
                scaled[p] = values[p] * scaling[a.n + i] * scaling[a.column[p]];
        const T* const result = scaling ? scaled.data() : values.data();
        Real<T> own = 0;
        for (i64 p = size * a.first(first); p < size * a.first(end); ++p)
            if (magnitude(result[p]) > own) own = std::max(own, std::abs(result[p]));
        for (Real<T> seen = largest; seen < own && !largest.compare_exchange_weak(seen, own);) {
        }
    });
    return largest;
}

// One call that has passed the checks which need no value type.
template <class T, class I> class Run {
public:
    Run(const Call<I>& call, Phases phases, const Parameters<I>& iparm, Record* analysed)
        : call(call), phases(phases), iparm(iparm), solver(static_cast<Solver<T, I>*>(analysed))
    {
    }

    i32 go(AnalysisPartners<I>* with)
    {
        partners = with;
        i32 error = status::ok;
        if (phases.analyse) error = timed("analysis", &Run::analysis);
        if (error != status::ok) return error;
        solver->iparm = iparm;
        solver->message_level = *call.msglvl;
        if (phases.factor) error = timed("factorization", &Run::factorization);
        if (phases.solve && error == status::ok) error = timed("solve", &Run::solution);
        return error;
    }

private:
    i32 timed(const char* name, i32 (Run::*phase)())
    {
        const double start = *call.msglvl ? vok_serv_dsecnd() : 0;
        const i32 error = (this->*phase)();
        if (*call.msglvl) std::printf("Time of the %-13s : %.6f sec\n", name, vok_serv_dsecnd() - start);
        return error;
    }

    Pattern<I> callers_pattern() const
    {
        return {*call.n, call.ia, call.ja, iparm[parameter::zero_based] == 1 ? 0 : 1};
    }

    bool read_values(const Solver<T, I>& into)
    {
        const CallerValues<T> from{static_cast<const T*>(call.a), std::max<i64>(iparm[parameter::blocks], 1),
                                   iparm[parameter::zero_based] == 1};
        return copy_values(callers_pattern(), from, pattern_of(into.start, into.column), values);
    }

    // What was behind `pt` stays until the new analysis is complete.
    i32 analysis()
    {
        auto fresh = std::make_unique<Solver<T, I>>();
        fresh->matrix_type = *call.mtype;
        fresh->iparm = iparm;
        fresh->partners = partners;
        if (asks_for_marks(iparm)) fresh->row_select = call.perm;
        if (!copy_pattern(callers_pattern(), !fresh->kind().has_upper(), fresh->start, fresh->column))
            return status::bad_argument;
        if ((phases.factor || analysis_reads_values(*fresh)) && !read_values(*fresh)) return status::bad_argument;
        if (const i64 unmatched = analyse(*fresh, values.data()); unmatched >= 0) {
            call.iparm[parameter::failing_row] = I(unmatched + 1);
            return status::singular;
        }
        release(call.pt);
        solver = fresh.release();
        call.pt[0] = call.pt[1] = solver;
        return status::ok;
    }

    // The arrays of an earlier factorization are used again.
    void size_factor(FactorSlot<T, I>& slot)
    {
        const Structure<I> structure = solver->symbolic.structure();
        const Kind kind = solver->kind();
        const auto provide = [&](auto& array, i64 count) {
            if (i64(array.size()) != count) solver->memory.obtain(array, count);
        };
        if (!solver->on_disk()) provide(slot.l_val, structure.l_size()), provide(slot.u_val, structure.u_size());
        if (kind.method != Method::cholesky) provide(slot.piv, structure.order());
        if (kind.has_upper()) provide(slot.piv2, structure.order());
    }

    i32 factorization()
    {
        if (solver->slots.size() < size_t(*call.mnum)) solver->slots.resize(*call.mnum);
        solver->slot_in_use = *call.mnum - 1;
        FactorSlot<T, I>& slot = solver->slot();
        // A call that fails loses the old factor, one that is refused doesn't.
        const bool was_valid = std::exchange(slot.valid, false);
        if (!phases.analyse && !read_values(*solver)) {
            slot.valid = was_valid;
            return status::bad_argument;
        }
        slot.loaded = false;
        solver->slot_of_entries = -1;
        slot.values = std::move(values);
        if (!solver->partners) size_factor(slot);

        const Real<T> largest = scale_values(*solver, slot.values, solver->scaled_values);
        solver->entries = {solver->scaling.empty() ? slot.values.data() : solver->scaled_values.data()};
        solver->slot_of_entries = solver->slot_in_use;
        solver->pivot_threshold = pivot_threshold(largest, iparm[parameter::small_pivots]);
        const i32 error = solver->partners
                              ? Partners<T, I>::of(*solver).factor(*solver)
                              : factor_phase(*solver, iparm[parameter::schur] != 0 ? static_cast<T*>(call.x) : nullptr);
        if (error == status::singular)
            call.iparm[parameter::failing_row] =
                slot.failing_row >= 0 ? solver->symbolic.perm[slot.failing_row] + 1 : 0;
        if (slot.valid) report_pivots(slot.counts, *call.mtype, call.iparm);
        return error;
    }

    i32 solution()
    {
        if (solver->slots.size() < size_t(*call.mnum) || !solver->slots[*call.mnum - 1].valid)
            return status::bad_argument;
        solver->slot_in_use = *call.mnum - 1;
        if (iparm[parameter::given] == 0)
            solver->iparm[parameter::most_steps] = solver->slot().counts.replaced > 0 ? steps_after_replaced_pivots : 0;
        solver->iparm[parameter::steps_taken] = 0;
        const i32 error = *call.nrhs > 0 ? solve_phase(*solver, phases.solve, *call.nrhs, static_cast<T*>(call.b),
                                                       static_cast<T*>(call.x))
                                         : status::ok;
        if (error != status::ok) return error;
        call.iparm[parameter::steps_taken] = solver->iparm[parameter::steps_taken];
        if (iparm[parameter::backward_error] < 0)
            call.iparm[parameter::backward_error] = solver->iparm[parameter::backward_error];
        return status::ok;
    }

    const Call<I>& call;
    const Phases phases;
    const Parameters<I>& iparm;
    Solver<T, I>* solver;
    AnalysisPartners<I>* partners = nullptr;
    Array<T> values;
};

// Whether the arrays that the phases need are there, and go with the parameters.
template <class I> bool has_arrays(const Call<I>& call, Phases phases, const Parameters<I>& iparm)
{
    if (phases.analyse || phases.factor) {
        if (!call.ia) return false;
        const bool entries = call.ia[*call.n] != call.ia[0];
        const bool values = phases.factor || iparm[parameter::scaling] != 0 || iparm[parameter::matching] != 0;
        if (entries && (!call.ja || (values && !call.a))) return false;
    }
    if (phases.analyse && asks_for_marks(iparm) && !(call.perm && are_marks<I>({call.perm, size_t(*call.n)})))
        return false;
    if (phases.factor && iparm[parameter::schur] != 0 && !call.x) return false;
    return !phases.solve || *call.nrhs == 0 || (call.b && call.x && call.b != call.x);
}

// A system without rows leaves nothing behind `pt`, and has nothing to count.
template <class I> i32 run_empty(const Call<I>& call, Phases phases)
{
    if (!phases.analyse && call.pt[0]) return status::bad_argument;
    release(call.pt);
    if (phases.factor) report_pivots(PivotCounts{}, *call.mtype, call.iparm);
    if (phases.solve) call.iparm[parameter::steps_taken] = 0;
    return status::ok;
}

}  // namespace

template <class I> i32 enter(const Call<I>& call, AnalysisPartners<I>* partners)
try {
    if (!call.pt || !call.phase) return status::bad_argument;
    if (*call.phase == VOK_PDS_RELEASE) return release(call.pt), status::ok;
    const Phases phases = phases_of(call);
    if (!phases.any()) return status::bad_argument;
    if (*call.n == 0) return run_empty(call, phases);

    // Null also if it was made with the other index width.
    Handle<I>* const analysed = phases.analyse ? nullptr : dynamic_cast<Handle<I>*>(static_cast<Record*>(call.pt[0]));
    if (!phases.analyse && (!analysed || analysed->matrix_type != *call.mtype || analysed->orig_n != *call.n))
        return status::bad_argument;
    Parameters<I> iparm;
    if (!settle_parameters(call.iparm, *call.mtype, phases, analysed, iparm) || !has_arrays(call, phases, iparm))
        return status::bad_argument;

    const I block = iparm[parameter::blocks];
    if (block > 1 && (block > largest_block || *call.n > std::numeric_limits<I>::max() / block))
        return status::no_memory;

    const auto run = [&]<class T>(T) { return Run<T, I>{call, phases, iparm, analysed}.go(partners); };
    return with_value_type(*call.mtype, iparm[parameter::single_precision] == 1, run);
} catch (const std::bad_alloc&) {
    return status::no_memory;
} catch (const std::length_error&) {
    return status::no_memory;
}

template i32 enter(const Call<i32>&, AnalysisPartners<i32>*);
template i32 enter(const Call<i64>&, AnalysisPartners<i64>*);

}  // namespace vok::solver

#define ROUTINE(names, result, name, ...)                                                                           \
    result VOK_INDEXED_##names(name)(VOK_LIST(VALUES, __VA_ARGS__))                                                 \
    {                                                                                                               \
        const auto answer =                                                                                         \
            vok::solver::enter<I>({pt, maxfct, mnum, mtype, phase, n, a, ia, ja, perm, nrhs, iparm, msglvl, b, x}); \
        if (error) *error = answer;                                                                                 \
    }
#define VOK_INDEX_FILE <vok/rows/solver_entry.inc>
#include <vok/rows/each_index.h>
