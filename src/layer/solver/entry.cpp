// The entry of the direct solver: it checks a call, keeps the state behind `pt`, and runs the phases.
#include "layer/solver/entry.hpp"

#include <vok/solver.h>

#include <memory>

#include "layer/solver/analysis/matrix_faults.hpp"
#include "layer/solver/factor/slot.hpp"
#include "layer/solver/fused/fused.hpp"
#include "layer/solver/phases/analysis.hpp"
#include "layer/solver/phases/factor.hpp"
#include "layer/solver/phases/phase_timer.hpp"
#include "layer/solver/phases/solve.hpp"

namespace vok::solver {

namespace {

// One call that has passed the checks which need no value type.
template <class T, class I> class Run {
public:
    // `analysed` is null when the call analyses; problem_ is then set by analysis(). Otherwise the
    // cast holds only if the record was made for this same T.
    Run(const Call<I>& call, Phases phases, const Parameters<I>& iparm, Record* analysed)
        : call_(call), phases_(phases), iparm_(iparm), problem_(static_cast<Problem<T, I>*>(analysed))
    {
    }

    // The analysis goes first because it makes the record that the other phases use. The record
    // then takes this call's parameters, also when it comes from an earlier call. An error in one
    // phase keeps the later ones from running.
    i32 go(AnalysisPartners<I>* with)
    {
        partners_ = with;
        i32 error = status::ok;
        if (phases_.analyse) error = timed("analysis", &Run::analysis);
        if (error != status::ok) return error;
        problem_->iparm = iparm_;
        problem_->message_level = *call_.msglvl;
        if (phases_.factor) error = timed("factorization", &Run::factorization);
        if (phases_.solve && error == status::ok) error = timed("solve", &Run::solution);
        return error;
    }

private:
    i32 timed(const char* name, i32 (Run::*phase)())
    {
        const PhaseTimer timer(name, *call_.msglvl != 0);
        return (this->*phase)();
    }

    Pattern<I> callers_pattern() const
    {
        // Any setting but 1 means that the caller's arrays count from 1.
        return {*call_.n, call_.ia, call_.ja, iparm_[VOK_PDS_ZERO_BASED] == 1 ? 0 : 1};
    }

    // Throws the reason why the matrix couldn't be copied, unless its caller has meanwhile changed it.
    i32 refuse_matrix(const Problem<T, I>& into) const
    {
        // The order matters: the row starts are checked first because all later loops walk by
        // them, and the columns before they are looked up in the analysed pattern.
        const Pattern<I> a = callers_pattern(), own = pattern_of(into.start, into.column);
        // The messages count from 0 if told_from_zero is set, whatever the base of the arrays.
        const Numbering names{call_.told_from_zero ? 0 : a.base};
        require_starts(a, names);
        require_columns(a, a.n, names);
        for_entries(a, {0, a.n}, [&](i64 i, i64 j, i64) {
            // Kinds without an upper factor of their own take the upper triangle only: entry (1,
            // 3) passes, (3, 1) is refused.
            if (j < i && !into.kind().has_upper()) throw names.below_diagonal(i, *call_.mtype);
        });
        for_entries(a, {0, a.n}, [&](i64 i, i64 j, i64) {
            if (own.find(i, j) < 0) throw names.not_analysed(i, j);
        });
        const i64 block = std::max<i64>(iparm_[VOK_PDS_BLOCKS], 1);
        require_finite_values(a, static_cast<const T*>(call_.a), block, names);
        require_finite_values(own, values_.data(), block, names);  // a sum that overflows
        // All checks passed this time, but the copy had failed, so the call is refused all the
        // same.
        return status::bad_argument;
    }

    bool read_values(const Problem<T, I>& into)
    {
        // The values land in values_ in the order of the record's own pattern, not the caller's.
        // So the pattern must have been copied first, and the result fits only this record.
        const CallerValues<T> from{static_cast<const T*>(call_.a), std::max<i64>(iparm_[VOK_PDS_BLOCKS], 1),
                                   iparm_[VOK_PDS_ZERO_BASED] == 1, true, into.kind().hermitian};
        return copy_values(callers_pattern(), from, pattern_of(into.start, into.column), values_);
    }

    // What was behind `pt` stays until the new analysis is complete.
    i32 analysis()
    {
        auto fresh = std::make_unique<Problem<T, I>>();
        fresh->matrix_type = *call_.mtype;
        fresh->iparm = iparm_;
        fresh->partners = partners_;
        // A missing or zero count is taken as 1.
        fresh->nrhs = call_.nrhs ? std::max<i64>(*call_.nrhs, 1) : 1;
        if (asks_for_marks(iparm_)) fresh->row_select = call_.perm;
        if (!copy_pattern(callers_pattern(), !fresh->kind().has_upper(), fresh->start, fresh->column))
            return refuse_matrix(*fresh);
        // If a factorization follows in the same call, the values read here serve it too;
        // read_new_values() then doesn't read them again.
        if ((phases_.factor || analysis_reads_values(*fresh)) && !read_values(*fresh)) return refuse_matrix(*fresh);
        // True only if neither this call nor an announced next one factors.
        const bool may_lack_values = !phases_.factor && !call_.factors_next;
        // A negative result means that every row found its pivot. A row is counted from 0 here and
        // reported from 1, so 4 becomes 5. On this return `fresh` is dropped and the record behind
        // `pt` stays.
        if (const i64 unmatched = analyse(*fresh, values_.data(), may_lack_values); unmatched >= 0) {
            call_.iparm[VOK_PDS_FAILING_ROW] = I(unmatched + 1);
            if (call_.prints())
                std::printf("%-25s : the places of the entries leave no pivot for row %lld\n", "Error -4",
                            (long long)unmatched + 1);
            return status::singular;
        }
        // From here on the record belongs to `pt`, and problem_ only points to it. All that can
        // refuse the matrix has to come before this line.
        replace_record(call_.pt, problem_ = fresh.release());
        return status::ok;
    }

    // False if the values are refused; the old factor then stays.
    bool read_new_values()
    {
        // The slots only grow here, so the factors under other numbers are kept.
        if (std::ssize(problem_->slots) < *call_.mnum) problem_->slots.resize(*call_.mnum);
        if (phases_.analyse) return true;
        // Reading may run out of memory. That ends the call, and must leave no factor that passes for the new one.
        bool& valid = problem_->slots[*call_.mnum - 1].valid;
        const bool was_valid = std::exchange(valid, false), sound = read_values(*problem_);
        // Reached for sound and refused values alike; only an exception skips it and leaves the
        // slot without a valid factor.
        valid = was_valid;
        return sound;
    }

    i32 factorization()
    {
        // The short way needs an earlier analysis to build on, so a call that also analyses
        // factors in full, as does one with partners.
        if (iparm_[VOK_PDS_CHANGED_ROWS] == 1 && !phases_.analyse && !problem_->partners)
            return changed_factorization();
        if (!read_new_values()) return refuse_matrix(*problem_);
        // The slot takes the values over; values_ must not be read after this.
        const Real<T> largest = load_slot(*problem_, *call_.mnum, std::move(values_)).largest;
        // The threshold depends on the largest entry of the values just loaded, so it has to be
        // set anew before each factorization.
        problem_->small_pivots = small_pivots_of(largest, iparm_[VOK_PDS_SMALL_PIVOTS]);
        if (problem_->partners) return report(Partners<T, I>::of(*problem_).factor(*problem_));
        // If a Schur complement is asked for, x is the place for it rather than for a solution.
        return report(factor_phase(*problem_, iparm_[VOK_PDS_SCHUR] != 0 ? static_cast<T*>(call_.x) : nullptr));
    }

    // If the call also solves, that is done along with the factorization, and solution() only has to refine.
    i32 changed_factorization()
    {
        FusedCall<T, I> fused{.number = *call_.mnum, .changed = {call_.perm}};
        // `perm` holds a count and then that many rows, always from 0: for n = 10 they may be 0 to
        // 9. They are checked before anything uses them as an index.
        if (!fused.changed.are_within(*call_.n))
            throw Refusal("perm must hold the number of changed rows, and rows from 0 to ", *call_.n - 1);
        // Without changed rows the values are not even read, so the factor must be there already.
        if (fused.changed.count() == 0) require_factor();
        if (fused.changed.count() > 0) {
            if (!read_new_values()) return refuse_matrix(*problem_);
            fused.values = &values_;
        }
        // Tells solution() that the sweeps are done; without it the solve phase would run a second
        // time.
        solved_ = phases_.solve;
        if (solved_) {
            fused.columns = *call_.nrhs;
            fused.b = static_cast<T*>(call_.b);
            fused.x = static_cast<T*>(call_.x);
            fused.operation = operation_of_parameter(iparm_[VOK_PDS_TRANSPOSITION]);
        }
        return report(factor_and_solve(*problem_, fused).status);
    }

    i32 report(i32 error)
    {
        const FactorSlot<T, I>* const slot =
            std::ssize(problem_->slots) < *call_.mnum ? nullptr : &problem_->slots[*call_.mnum - 1];
        // The failing row is known in the solver's order and is told in the caller's, from 1: with
        // failing_row = 2 and perm = 4, 0, 3 the caller gets 4. A 0 says that no single row can be
        // named.
        if (error == status::singular)
            call_.iparm[VOK_PDS_FAILING_ROW] =
                slot->failing_row >= 0 ? problem_->symbolic.perm[slot->failing_row] + 1 : 0;
        // After a failure that leaves no factor, the caller's earlier pivot counts stay as they
        // are.
        if (problem_->has_factor(*call_.mnum)) report_pivots(slot->counts, *call_.mtype, call_.iparm);
        return error;
    }

    void require_factor() const
    {
        if (!problem_->has_factor(*call_.mnum)) throw missing_factor(*call_.mnum);
    }

    i32 solution()
    {
        require_factor();
        problem_->slot_in_use = *call_.mnum - 1;
        // Cleared first, so that the steps of an earlier solve can't be reported for this one.
        problem_->iparm[VOK_PDS_STEPS_TAKEN] = 0;
        T *const b = static_cast<T*>(call_.b), *const x = static_cast<T*>(call_.x);
        // No right-hand sides still need a factor, but are then done at once. A solution made
        // along with the factorization is only finished; otherwise the steps named by
        // phases_.solve are run.
        const i32 error = *call_.nrhs == 0 ? status::ok
                          : solved_        ? finish_solve(*problem_, *call_.nrhs, b, x)
                                           : solve_phase(*problem_, phases_.solve, *call_.nrhs, b, x);
        // Here the failure belongs to no row, and a row left from an earlier call would mislead.
        if (error == status::singular) call_.iparm[VOK_PDS_FAILING_ROW] = 0;
        // Some errors still come with a solution; for the rest the results below would mean
        // nothing.
        if (!has_solution(error)) return error;
        call_.iparm[VOK_PDS_STEPS_TAKEN] = problem_->iparm[VOK_PDS_STEPS_TAKEN];
        // A negative setting is the request for the backward error, and the result replaces it.
        // Any other value is left alone.
        if (iparm_[VOK_PDS_BACKWARD_ERROR] < 0)
            call_.iparm[VOK_PDS_BACKWARD_ERROR] = problem_->iparm[VOK_PDS_BACKWARD_ERROR];
        return error;
    }

    // Both references reach into the frame of enter(), so a Run must not outlive the call.
    const Call<I>& call_;
    const Phases phases_;
    const Parameters<I>& iparm_;
    // Not owned: it is the record behind `pt`, or null until analysis() has made one.
    Problem<T, I>* problem_;
    AnalysisPartners<I>* partners_ = nullptr;
    // In the order of the analysed pattern, from read_values() until the slot takes them over.
    Array<T> values_;
    bool solved_ = false;  // with the factorization
};

// The arrays that the phases need must be there, and go with the parameters.
template <class I> void require_arrays(const Call<I>& call, Phases phases, const Parameters<I>& iparm)
{
    // `ia` has to be checked before its ends are compared. If they are equal, as in 1, 1, 1, 1 for
    // n = 3, the matrix has no entries, and `ja` and `a` may be null.
    if (phases.analyse || phases.factor) {
        require_pointer(call.ia, "ia");
        // An analysis alone needs values only for scaling or matching.
        const bool values = phases.factor || iparm[VOK_PDS_SCALING] != 0 || iparm[VOK_PDS_MATCHING] != 0;
        const bool entries = call.ia[*call.n] != call.ia[0];
        if (entries) require_pointer(call.ja, "ja");
        if (entries && values) require_pointer(call.a, "a");
    }
    if (phases.analyse && asks_for_marks(iparm)) require_marks(call.perm, *call.n);
    if (phases.factor && (iparm[VOK_PDS_SCHUR] == 1 || iparm[VOK_PDS_SCHUR] == 2)) require_place_for_schur(call.x);
    // With no right-hand sides b and x are never touched, so they may be null.
    if (!phases.solve || *call.nrhs == 0) return;
    require_pointer(call.b, "b");
    require_pointer(call.x, "x");
    require_two_arrays(call.b, call.x);
}

// A system without rows leaves nothing behind `pt`, and has nothing to count.
template <class I> i32 run_empty(const Call<I>& call, Phases phases)
{
    require_no_analysis(call, phases);
    // An earlier record goes as well, so a later call can't take it for the analysis of the empty
    // system.
    release(call.pt);
    if (phases.factor) report_pivots(PivotCounts{}, *call.mtype, call.iparm);
    if (phases.solve) call.iparm[VOK_PDS_STEPS_TAKEN] = 0;
    return status::ok;
}

}  // namespace

// Release is handled before all other checks, so such a call needs only `pt` and `phase`. The rest
// goes from cheap checks to costly ones: phases, analysis, parameters, arrays, and last the run
// for the right value type. Refusals thrown on the way, also from within a phase, become
// bad_argument here.
template <class I> i32 enter(const Call<I>& call, AnalysisPartners<I>* partners)
try {
    if (call.phase && *call.phase == VOK_PDS_RELEASE) return release(call.pt);
    const Phases phases = phases_of(call);
    if (*call.n == 0) return run_empty(call, phases);

    // Null also if it was made with the other index width.
    Analysis<I>* const analysed =
        phases.analyse ? nullptr : dynamic_cast<Analysis<I>*>(static_cast<Record*>(call.pt[0]));
    if (!phases.analyse) require_analysis(call, analysed);
    Parameters<I> iparm;
    // The phases read the settled copy; the caller's own iparm is from here on the place for
    // results.
    settle_parameters(call.iparm, *call.mtype, phases, analysed, iparm);
    require_arrays(call, phases, iparm);

    if (!blocks_can_be_counted(*call.n, iparm)) return status::no_memory;

    // The argument is there only for its type, which picks the Run to build.
    const auto run = [&]<class T>(T) { return Run<T, I>{call, phases, iparm, analysed}.go(partners); };
    return with_value_type(*call.mtype, iparm[VOK_PDS_SINGLE_PRECISION] == 1, run);
} catch (const Refusal& refusal) {
    if (call.prints()) refusal.print();
    return status::bad_argument;
} catch (const NoMemory&) {
    return status::no_memory;
}

namespace {

template <class I> i32 find_schur_rows(void** pt, const i64** start, const I** column, const void** values)
{
    // `pt` must be found sound before its first entry is used. The cast gives null for a record of
    // the other index width, which is refused like a missing one.
    auto* const handle = pt && is_sound(pt) ? dynamic_cast<Analysis<I>*>(static_cast<Record*>(pt[0])) : nullptr;
    if (!handle || !start || !column || !values) return status::bad_argument;
    const bool single = handle->iparm[VOK_PDS_SINGLE_PRECISION] == 1;
    // The type and precision stored in the record choose T, so the cast to Problem<T, I> fits what
    // was analysed.
    return with_value_type(handle->matrix_type, single, [&]<class T>(T) {
        const CompressedSchur<T, I>& rows = static_cast<Problem<T, I>*>(handle)->compressed_schur;
        // No rows were kept; the caller's three pointers stay unset. Otherwise they point into the
        // record and are good only as long as it keeps these arrays.
        if (rows.start.empty()) return status::bad_argument;
        *start = rows.start.data();
        *column = rows.column.data();
        *values = rows.values.data();
        return status::ok;
    });
}

}  // namespace

template i32 enter(const Call<i32>&, AnalysisPartners<i32>*);
template i32 enter(const Call<i64>&, AnalysisPartners<i64>*);

}  // namespace vok::solver

// Defines one public routine for each row of the file below and each index type I. The arguments
// fill Call by position, so their order must match its fields. `error` may be null, and the answer
// is then lost.
#define ROUTINE(names, result, name, ...)                                                                           \
    result VOK_INDEXED_##names(name)(VOK_LIST(VALUES, __VA_ARGS__))                                                 \
    {                                                                                                               \
        const auto answer =                                                                                         \
            vok::solver::enter<I>({pt, maxfct, mnum, mtype, phase, n, a, ia, ja, perm, nrhs, iparm, msglvl, b, x}); \
        if (error) *error = answer;                                                                                 \
    }
// Must be set before the include, which reads the rows from the file named here.
#define VOK_INDEX_FILE <vok/rows/solver_entry.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE

// As above, but only looks up the rows of the Schur complement and runs no phase.
#define ROUTINE(names, result, name, ...)                                               \
    result VOK_INDEXED_##names(name)(VOK_LIST(VALUES, __VA_ARGS__))                     \
    {                                                                                   \
        const auto answer = vok::solver::find_schur_rows<I>(pt, start, column, values); \
        if (error) *error = answer;                                                     \
    }
#define VOK_INDEX_FILE <vok/rows/solver_schur.inc>
#include <vok/rows/each_index.h>
