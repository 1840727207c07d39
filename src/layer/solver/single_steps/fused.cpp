// The exported names of the fused driver: what they accept, and the times that they print.
#include <vok/solver_fused.h>

#include <cstdio>

#include "layer/solver/analysis/matrix_copy.hpp"
#include "layer/solver/fused/fused.hpp"
#include "layer/solver/single_steps/solve_on_problem.hpp"

namespace vok::solver {
namespace {

// What a name stands for.
struct Variant {
    // The work goes by the kind of the problem behind the handle. This one only serves to turn
    // away a handle that belongs to another family of names.
    Kind kind;
    Operation operation;
    bool one_level, many;
};

constexpr Kind unsym{Method::lu}, sym_pos{Method::cholesky}, her_pos{Method::cholesky, true};
constexpr Kind sym_indef_diag{Method::diagonal_pivots}, her_indef_diag{Method::diagonal_pivots, true};
constexpr Kind sym_indef_bk{Method::bunch_kaufman}, her_indef_bk{Method::bunch_kaufman, true};

// Two kinds with a U match whatever their methods and hermitian flags are. Without one, both must
// agree, so a Cholesky problem is refused under a Bunch-Kaufman name, and a real symmetric one
// under a hermitian name.
bool are_alike(Kind a, Kind b)
{
    return a.has_upper() ? b.has_upper() : a.method == b.method && a.hermitian == b.hermitian;
}

// Phase 23 sets all three flags, 22 the first two and 33 only the last. Every phase but 33 counts
// as factoring, so the driver has to turn away 331 and 333 itself before any work starts.
struct Stages {
    explicit Stages(i64 phase)
        : saves(phase == 12 || phase == 13 || phase == 22 || phase == 23),
          factors(phase != 33),
          solves(phase == 13 || phase == 23 || phase == 33)
    {
    }
    bool saves, factors, solves;
};

void print_times(Stages stages, double start, double factored_at, double operations)
{
    // If nothing was factored, factored_at lies before start. The larger of the two is then start,
    // and the solve is given the whole time.
    const double end = vok_serv_dsecnd(), between = std::max(start, factored_at);
    if (stages.saves) std::printf("\nNumerical factorization time                    : %1.7f sec \n", between - start);
    if (stages.solves) std::printf("Time spent in direct solver at solve step (solve) : %1.7f sec\n", end - between);
    std::printf("Total time                                        : %1.7f sec \n", end - start);
    if (stages.saves) std::printf("Vavoviv FLOPS                                 : %lld\n", (long long)operations);
}

template <class T> bool has_nan(const Array<T>& values)
{
    // Only a NaN differs from itself.
    return std::ranges::any_of(values, [](T value) { return value != value; });
}

// False if the matrix isn't the one that was analysed.
template <class T, class I>
bool read_matrix(const Problem<T, I>& problem, const I* ia, const I* ja, const T* a, Array<T>& to)
{
    const Pattern<I> own = pattern_of(problem.start, problem.column);
    // Equal first and last row pointers mean a matrix without entries, for which ja and a may be
    // null.
    if (!ia || (ia[own.n] != ia[0] && (!ja || !a))) return false;
    const CallerValues<T> values{a, problem.symbolic.block, ia[0] == 0, false, problem.kind().hermitian};
    return copy_values({own.n, ia, ja, ia[0]}, values, own, to);
}

template <class T, class I>
[[gnu::noinline]] void fused_driver(Variant variant, i64 mnum, i64 phase, I* iparm, const I* ia, const I* ja,
                                    const T* a, const Real<T>* threshold, const I* changed_rows, T* x, const T* b,
                                    void** pt, i64 msglvl, I* error)
{
    const double start = vok_serv_dsecnd();
    const Stages stages(phase);
    auto* const problem = problem_behind<T, I>(pt);
    const i64 mode = iparm[VOK_PDS_CHANGED_ROWS];
    const ChangedRows<I> changed{mode == 1 && stages.factors ? changed_rows : nullptr};
    // With no changed rows, phase 22 has nothing to do. This return comes before the error word is
    // written, so the caller keeps its old value there.
    if (changed.list && changed.count() == 0 && phase == 22) return;

    *error = status::bad_argument;
    // The error word already holds bad_argument, so a bare return reports it. The null test has to
    // come first, because the later ones read through the handle. The list of changed rows is
    // checked only when it will be used, against the order, which is one less than the length of
    // start.
    if (!problem || problem->iparm[VOK_PDS_SCHUR] != 0 || !are_alike(problem->kind(), variant.kind) || mnum < 1 ||
        phase == 331 || phase == 333 || (stages.solves && (!b || !x)) ||
        (mode == 1 && stages.factors && !changed.are_within(std::ssize(problem->start) - 1)))
        return;

    FusedCall<T, I> call{.number = mnum,
                         .changed = changed,
                         .b = b,
                         .x = x,
                         .operation = variant.operation,
                         .one_level = variant.one_level};
    if (stages.solves) call.columns = variant.many ? problem->nrhs : 1;
    // In phase 23 an empty list of changed rows skips the factorization and goes straight to the
    // solve. The matrix and the threshold are then neither read nor checked.
    const bool factors = stages.factors && !(changed.list && changed.count() == 0);
    Array<T> values;
    if (factors) {
        *error = status_of(
            [&] { return threshold && read_matrix(*problem, ia, ja, a, values) ? status::ok : status::bad_argument; });
        if (*error != status::ok) return;
        // The call keeps a pointer, so values is declared outside this block to outlive the work
        // below.
        call.values = &values;
        call.small_pivots = *threshold;
    }
    const FusedResult result = factor_and_solve(*problem, call);
    *error = result.status;
    // Adds to the caller's count, which isn't reset here.
    iparm[VOK_PDS_REPLACED_PIVOTS] += I(result.replaced);
    if (result.factored_at > 0) {
        FactorSlot<T, I>& slot = problem->slot();
        // Values count as saved only after a saving phase in mode 0 or 1. The NaN test below looks
        // at saved values alone, and its status replaces that of the work.
        slot.values_unsaved = !stages.saves || (mode != 0 && mode != 1);
        if (!slot.values_unsaved && iparm[VOK_PDS_CHECK_INPUT] == 1 && has_nan(slot.values)) *error = status::stopped;
    }
    if (msglvl == 1 && *error != status::no_memory) print_times(stages, start, result.factored_at, problem->operations);
}

}  // namespace
}  // namespace vok::solver

extern "C" {

using namespace vok::solver;

#define FUSED(name, kind, operation, one_level, many, ...)                                            \
    void VOK_PDS_FIELD(name)(VOK_LIST(REFERENCES, __VA_ARGS__))                                       \
    {                                                                                                 \
        fused_driver({kind, Operation::operation, one_level, many}, VOK_LIST(CONTENTS, __VA_ARGS__)); \
    }
#include <vok/rows/solver_fused_rows.h>

}  // extern "C"
