// The exported factorization drivers: their long lists of arguments become the records of tasks.hpp.
#include <vok/solver_factor.h>

#include "core/solver/single_steps/diagonal_system.hpp"
#include "layer/solver/phases/factor.hpp"
#include "layer/solver/single_steps/factor_arguments.hpp"
#include "layer/solver/single_steps/factor_by_levels.hpp"
#include "layer/solver/single_steps/on_handle.hpp"

// The functions below have the parameters of their rows, the unused ones too.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace vok::solver {
namespace {

// Gives the drivers one way to report. Running out of memory becomes a status, and the counts are
// then those of a fresh Outcome; other exceptions pass through.
template <class T, class I, class Run>
void run_and_report(const Factorization<T, I>& job, I* done, I* replaced, I* positive, I* negative, I* error,
                    const Run& run)
{
    const Structure<I>& structure = job.factor.structure;
    // The flags are cleared before the run, so they are zero even if the arguments are then
    // refused.
    std::fill_n(done, structure.supernodes, 0);
    Outcome outcome;
    try {
        outcome = run();
    } catch (const NoMemory&) {
        outcome.status = status::no_memory;
    }
    *replaced = I(outcome.counts.replaced);
    *positive = I(outcome.counts.positive);
    *negative = I(outcome.counts.negative);
    *error = I(outcome.error_of_driver(job.factor.kind, [&](i64 row) { return column_of_row(job, row); }));
}

// Whether each supernode comes once and behind its sources, whose numbers are lower. Else workers would wait for ever.
template <class I> bool is_feasible(std::span<const I> schedule, const Links<I>& links)
{
    // As there are as many flags as entries, a schedule in range and without repeats holds each
    // supernode exactly once.
    Array<char> taken(schedule.size(), 0);
    for (const I entry : schedule) {
        const i64 s = scheduled_supernode(entry);
        if (s < 0 || s >= i64(schedule.size()) || taken[s]) return false;
        // Sources count from 1 and s from 0, so for s = 2 just sources 1 and 2 pass. This test
        // also keeps the index into taken below its end. If supernode 3 needs 1, the order 1, 3, 2
        // is accepted and 3, 1, 2 is not.
        for (i64 slot = links.start[s], end = links.end(s); slot < end; ++slot)
            if (links.source[slot] > s || !taken[links.source[slot] - 1]) return false;
        taken[s] = 1;
    }
    return true;
}

// The first supernode of a Schur complement of so many rows, or -1 if they aren't single rows that start one.
template <class I> i64 first_trailing(const Structure<I>& structure, const I* sn_of_node, i64 rows)
{
    if (rows < 0 || rows > structure.nodes) return -1;
    // No complement means that the trailing part begins behind the last supernode, which differs
    // from the -1 of a bad request.
    if (rows == 0) return structure.supernodes;
    const i64 node = structure.nodes - rows, s = sn_of_node[node] - 1;
    // With 10 nodes and 3 rows, node 7 must begin a supernode. The second test fails if blocks
    // behind it hold more than one row each, as the rows would then outnumber the nodes.
    return structure.first_node(s) == node && structure.order() - structure.row_of(node) == rows ? s : -1;
}

template <class T, class I, class R = Real<T>>
void blkl_ll_vbsr(VOK_LONG_LIST(REFERENCES, VOK_TASK_DRIVER, in(void, unused_56), VOK_VARIABLE_BLOCKS))
{
    Factorization<T, I> job = factorization_of<T, I>(VOK_LONG_LIST(NAMES, VOK_FACTOR_JOB));
    // The pointers for the diagonals are passed on just when the caller asks for them.
    if (*report_diagonals == 1) {
        job.matrix_diagonal = a_diagonal;
        job.factor_diagonal = factor_diagonal;
    }
    run_and_report(job, done, replaced, positive, negative, error, [&]() -> Outcome {
        // A negative number of supernodes gives an empty queue.
        const std::span<const I> queue(schedule, std::max<I>(*supernodes, 0));
        const i64 trailing = first_trailing(job.factor.structure, sn_of_node, *schur_mode != 0 ? *schur_order : 0);
        if (trailing < 0 || !is_feasible(queue, job.links)) return {status::bad_argument};

        Progress progress(*total_work);
        Outcome outcome = factor_by_tasks(job, {trailing, false}, queue, done, progress);
        if (outcome.ok() && trailing < *supernodes) {
            // The complement has to be copied out before the second pass, which factors the same
            // trailing panels in place. In modes other than 2 they stay unfactored.
            export_dense_schur(job.factor, trailing, schur);
            if (*schur_mode == 2) outcome += factor_by_tasks(job, {trailing, true}, queue, done, progress);
        }
        // After a stop the flags are set for all supernodes, so they don't tell which ones were
        // really factored.
        if (outcome.status == status::stopped) std::fill_n(done, *supernodes, 1);
        return outcome;
    });
}

// Goes by levels over the ranges folded into parts, with parent and order in place of a schedule,
// and has no Schur complement.
template <class T, class I, class R = Real<T>>
void blkl_omp_quv_vbsr(VOK_LONG_LIST(REFERENCES, VOK_LEVEL_DRIVER, VOK_VARIABLE_BLOCKS))
{
    const Factorization<T, I> job = factorization_of<T, I>(VOK_LONG_LIST(NAMES, VOK_FACTOR_JOB));
    run_and_report(job, done, replaced, positive, negative, error, [&]() -> Outcome {
        if (*parts < 1) return {status::bad_argument};
        Progress progress(*total_work, *print != 0);
        return factor_by_levels(job, fold_plan(ranges, *parts), parent, order, done, progress);
    });
}

template <class T, class I> void blkl_ll(auto... arguments)
{
    // One null stands for unused_56 and four for the variable blocks, which a matrix with fixed
    // blocks doesn't have.
    blkl_ll_vbsr<T, I>(arguments..., nullptr, nullptr, nullptr, nullptr, nullptr);
}
template <class T, class I> void blkl_omp_quv(auto... arguments)
{
    blkl_omp_quv_vbsr<T, I>(arguments..., nullptr, nullptr, nullptr, nullptr);
}

// With variable blocks, gives the slot in use fresh panels that hold the entries of A; the next factorization
// starts from them. Without memory the slot stays as it was.
template <class T, class I> i32 copy_values_into_factor(Problem<T, I>& problem)
try {
    // This copy still points at the panels of the slot. Its value pointers are turned to new
    // arrays below, so the assembly leaves the old panels alone.
    Factor<T, I> fresh = problem.factor();
    const Structure<I>& structure = fresh.structure;
    // Fixed blocks and a factor on disk need no copy, and the call succeeds without doing
    // anything.
    if (!structure.variable() || problem.on_disk()) return status::ok;

    Array<T> lower(structure.l_size()), upper(structure.u_size());
    fresh.l_val = lower.data();
    fresh.u_val = upper.data();
    SupernodeStep<T, I> step(fresh.kind, structure);
    for (i64 s = 0; s < structure.supernodes; ++s) {
        step.aim(s, fresh.panel(s), structure.list(s));
        step.assemble(problem.symbolic.entry_maps(), problem.entries);
    }

    FactorSlot<T, I>& slot = problem.slot();
    problem.memory.replace(slot.l_val, lower);
    problem.memory.replace(slot.u_val, upper);
    // The panels now hold A and not a factor, so a solve mustn't take them for one.
    slot.valid = false;
    slot.holds_matrix = true;
    return status::ok;
} catch (const NoMemory&) {
    return status::no_memory;
}

// The steps on a handle work on the factor whose values were given last.
template <class T, class I, class Step> i32 on_latest_values(void* handle, const Step& step)
{
    return on_handle<Problem<T, I>>(handle, [&](Problem<T, I>& problem) {
        // A negative number means that no values have been given yet. Otherwise the choice of slot
        // stays in force after the step.
        if (problem.slot_of_entries < 0) return status::bad_argument;
        problem.slot_in_use = problem.slot_of_entries;
        return step(problem);
    });
}
template <class T, class I> i32 pds_fct_omp_driver(void* handle)
{
    return on_latest_values<T, I>(handle, [](Problem<T, I>& problem) { return factor_phase<T, I>(problem, nullptr); });
}
template <class T, class I> i32 pds_copy_a2l_value_omp(void* handle)
{
    return on_latest_values<T, I>(handle, copy_values_into_factor<T, I>);
}

// The complex form.
template <class T, class I>
void diag_vavoviv(const I* n, const I* nrhs, const void*, const void*, const T* d, T* b, T* x, I* error,
                  const I* copy_to_b, const I* solve, const I* parts, const I* conjugated)
{
    // The error is the negative place of the first zero, counted from 1: for 2, 5, 0, 3 there are
    // 2 leading nonzeros and the error is -3. Nothing is divided then.
    const i64 rows = *n, nonzeros = leading_nonzeros(rows, d);
    *error = nonzeros < rows ? I(-(nonzeros + 1)) : 0;
    if (*error != 0 || *solve != 1 || rows < 1) return;
    if (*parts >= 1) divide_rows(rows, *nrhs, d, *conjugated == 1, b, x);
    // When b and x are the same array the result is already in place. A negative nrhs copies
    // nothing.
    if (*copy_to_b == 1 && b != x) std::copy_n(x, rows * std::max<i64>(*nrhs, 0), b);
}

// The real one.
template <class T, class I>
void diag_vavoviv(const I* n, const I* nrhs, const void*, const void*, const T* d, T* b, T* x, I* error,
                  const I* copy_to_b, const I* solve, const I* parts, I* positive, I* negative)
{
    // Signs are counted up to the first zero: 2, -5, 0, 3 gives one positive and one negative, and
    // the 3 isn't counted.
    const i64 nonzeros = leading_nonzeros(*n, d);
    *positive = I(std::count_if(d, d + nonzeros, [](T value) { return value > 0; }));
    *negative = I(nonzeros - *positive);
    const I plain = 0;
    // The twelve arguments select the complex form above, with conjugation off since real values
    // have none.
    diag_vavoviv<T, I>(n, nrhs, nullptr, nullptr, d, b, x, error, copy_to_b, solve, parts, &plain);
}

}  // namespace
}  // namespace vok::solver

extern "C" {
// Where a name has two forms, such as diag_vavoviv, the number of arguments in the row decides
// which one is called.
#define ROUTINE(form, result, name, ...)                                   \
    result VOK_PDS_##form(name)(VOK_LONG_LIST(REFERENCES, __VA_ARGS__))    \
    {                                                                      \
        return vok::solver::name<T, I>(VOK_LONG_LIST(NAMES, __VA_ARGS__)); \
    }
#include <vok/rows/solver_factor_rows.h>
}
