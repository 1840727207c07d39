// The exported steps on the only handle that a caller can have: the one that the entry leaves behind `pt`.
#include <vok/solver_analysis.h>
#include <vok/solver_factor.h>

#include "problems.hpp"
#include "solve_calls.hpp"

namespace vok::test {
namespace {

// Runs a real analysis through the entry, takes the handle it leaves in `pt`, and calls the
// exported steps on that handle directly. Steps that lack their input or belong to another kind of
// handle must answer with an error and leave the handle usable, which a later solve with a small
// residual proves. The analysis steps come in one table for each index width, and the graph step
// has to succeed before the others can be accepted.
struct AnalysisSteps {
    i32 (*graph)(void*);
    i32 (*rest[3])(void*);  // what needs the graph
};
constexpr AnalysisSteps narrow{
    vok_pds_lp64_pds_create_pattern_for_metis_omp,
    {vok_pds_lp64_pds_create_vbsr_omp, vok_pds_lp64_pds_create_full_ja_omp, vok_pds_lp64_pds_nnz_count_omp}};
constexpr AnalysisSteps wide{vok_pds_pds_create_pattern_for_metis_omp,
                             {vok_pds_pds_create_vbsr_omp, vok_pds_pds_create_full_ja_omp, vok_pds_pds_nnz_count_omp}};

template <class Types> void expect_solve_steps_refused(void* handle)
{
    // An empty tag that picks the overload for the value type and the index width.
    const Types types;
    EXPECT_EQ(pds_fwd_perm_sol(types, handle), VOK_PDS_BAD_ARGUMENT);
    EXPECT_EQ(pds_slv_omp_driver(types, handle), VOK_PDS_BAD_ARGUMENT);
    EXPECT_EQ(pds_slv_omp_driver_nrhs(types, handle), VOK_PDS_BAD_ARGUMENT);
    EXPECT_EQ(pds_bwd_perm_sol(types, handle), VOK_PDS_BAD_ARGUMENT);
    EXPECT_EQ(pds_refinement(types, handle), VOK_PDS_BAD_ARGUMENT);
}

template <class Types> class EntrysHandle : public testing::Test {
};
TYPED_TEST_SUITE(EntrysHandle, SolveTypes);

TYPED_TEST(EntrysHandle, OutlivesStepsThatItHasNoInputFor)
{
    using T = typename TypeParam::Value;
    const bool is_wide = sizeof(typename TypeParam::Index) == 8;
    const AnalysisSteps& steps = is_wide ? wide : narrow;
    const SparseMatrix a = grid_matrix(is_complex<T> ? VOK_PDS_HERMITIAN_INDEFINITE : VOK_PDS_REAL_GENERAL, 6, 5, 1, 3);
    // The last member is the answer expected from the first step after the graph. With grouping
    // asked for and marks set as well, it is -1 instead of 0.
    const struct {
        i64 grouped, marks;
        i32 grouping;
    } cases[] = {{0, 0, 0}, {-70, 0, 0}, {-70, 1, -1}};
    for (const auto& [grouped, marks, grouping] : cases)
        for (const i64 phase : {11, 13}) {
            SCOPED_TRACE(testing::Message() << "grouped " << grouped << ", marks " << marks << ", phase " << phase);
            SolverCaller caller(sizeof(Real<T>) == 4, is_wide);
            caller.pass(a);
            caller.pass(right_sides(a));
            caller.iparm[VOK_PDS_BLOCKS] = grouped;
            caller.iparm[VOK_PDS_PARTIAL_SOLVE] = marks;
            // Marks rows 3, 10, 17 and so on. They are passed in every case, also when the partial
            // solve is off.
            for (i64 i = 0; i < a.n(); ++i) caller.perm.push_back(i % 7 == 3);
            ASSERT_EQ(caller.call(phase), 0);

            void* const handle = caller.pt[0];
            // Before the graph exists all three steps are refused. Afterwards the first one gives
            // the answer of the case, while the other two are still refused.
            for (const auto step : steps.rest) EXPECT_EQ(step(handle), VOK_PDS_BAD_ARGUMENT);
            expect_solve_steps_refused<TypeParam>(handle);
            EXPECT_EQ(steps.graph(handle), 0);
            EXPECT_EQ(steps.rest[0](handle), grouping);
            EXPECT_EQ(steps.rest[1](handle), VOK_PDS_BAD_ARGUMENT);
            EXPECT_EQ(steps.rest[2](handle), VOK_PDS_BAD_ARGUMENT);
            // The graph step can be repeated on the same handle.
            EXPECT_EQ(steps.graph(handle), 0);

            // The residual needs the whole solution, so the partial solve is switched off before
            // the last call. After phase 11 there is no factor yet and the call goes on with 23;
            // after 13 the solve alone, 33, is enough.
            caller.iparm[VOK_PDS_PARTIAL_SOLVE] = 0;
            EXPECT_EQ(caller.call(phase == 11 ? 23 : 33), 0);
            EXPECT_LT(residual(a, caller.x, caller.b), caller.tolerance());
        }
}

TEST(HandleSteps, RefuseAHandleOfAnotherKind)
{
    const SparseMatrix a = grid_matrix(VOK_PDS_REAL_DEFINITE, 6, 5);
    SolverCaller caller;
    caller.pass(a);
    caller.pass(right_sides(a));
    ASSERT_EQ(caller.call(13), 0);
    // A null handle has to get the same answer as one of the wrong kind.
    for (void* const handle : {caller.pt[0], static_cast<void*>(nullptr)}) {
        expect_solve_steps_refused<Types<float, i32>>(handle);
        EXPECT_EQ(vok_pds_lp64_pds_fct_omp_driver_cmplx(handle), VOK_PDS_BAD_ARGUMENT);
        EXPECT_EQ(vok_pds_pds_copy_a2l_value_omp_real(handle), VOK_PDS_BAD_ARGUMENT);
        EXPECT_EQ(wide.graph(handle), VOK_PDS_BAD_ARGUMENT);
        for (const auto step : wide.rest) EXPECT_EQ(step(handle), VOK_PDS_BAD_ARGUMENT);
    }
    // Solves with the factor from the first call, so the refused steps cannot have damaged it.
    EXPECT_EQ(caller.call(33), 0);
    EXPECT_LT(residual(a, caller.x, caller.b), caller.tolerance());
}

}  // namespace
}  // namespace vok::test
