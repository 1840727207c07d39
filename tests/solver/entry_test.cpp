// The direct solver from end to end.
#include "solver/problems.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Phase 13 on two right-hand sides.
void expect_solved(SolverCaller& solver, const SparseMatrix& a)
{
    solver.pass(a);
    solver.pass(right_sides(a, 2));
    ASSERT_EQ(solver.call(13), 0);
    EXPECT_LE(residual(a, solver.x, solver.b), solver.tolerance());
    solver.pass(right_sides(a, 1));
    ASSERT_EQ(solver.call(33), 0);
    EXPECT_LE(residual(a, solver.x, solver.b), solver.tolerance());
}

class EveryType : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Solver, EveryType, testing::ValuesIn(matrix_types));

TEST_P(EveryType, SolvesInEachPrecisionAndWidth)
{
    const int type = GetParam();
    const SparseMatrix matrices[] = {grid_matrix(type, 1, 1), random_matrix(type, 40, 0), grid_matrix(type, 21, 19),
                                     grid_matrix(type, 13, 13, 13), random_matrix(type, 700, 2500)};
    for (const SparseMatrix& a : matrices)
        for (int variant = 0; variant < 4; ++variant) {
            SCOPED_TRACE(testing::Message() << "n " << a.n() << ", variant " << variant);
            const ThreadCap cap(thread_counts[variant % 3]);
            SolverCaller solver(variant & 1, variant & 2);
            solver.iparm[34] = variant == 1 || variant == 2;
            expect_solved(solver, a);
            EXPECT_EQ(solver.iparm[13], 0);
        }
}

TEST_P(EveryType, SolvesWithBlocks)
{
    const SparseMatrix a = grid_matrix(GetParam(), 7, 7, 6, 3);
    for (const i64 blocks : {3, -60, -100})
        for (const bool zero_based : {false, true}) {
            SCOPED_TRACE(testing::Message() << "blocks " << blocks << ", from 0: " << zero_based);
            SolverCaller solver(false, zero_based);
            solver.iparm[34] = zero_based;
            solver.iparm[36] = blocks;
            expect_solved(solver, a);
        }
}

}  // namespace
}  // namespace vok::test
