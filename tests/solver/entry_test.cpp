// The direct solver from end to end.
#include <vok/core_lapack.h>

#include <functional>
#include <numeric>
#include <thread>

#include "core/testing.h"
#include "solver/problems.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Phase 13 on two right-hand sides.
void expect_solved(SolverCaller& solver, const SparseMatrix& a)
{
    solver.pass(a);
    solver.pass(right_sides(a, 2));
    // The two digits name the first and the last step to run: 1 analyses, 2 factors, 3 solves. So
    // 13 does everything, 12 stops at the factor and 33 only solves.
    ASSERT_EQ(solver.call(13), 0);
    EXPECT_LE(residual(a, solver.x, solver.b), solver.tolerance());
    // The second solve changes the number of right-hand sides and runs phase 33 alone, so it has
    // to work from the factor that phase 13 left in the solver.
    solver.pass(right_sides(a, 1));
    ASSERT_EQ(solver.call(33), 0);
    EXPECT_LE(residual(a, solver.x, solver.b), solver.tolerance());
}

// The parameter is an mtype. Each TEST_P below runs once for each value in matrix_types, and the
// ones that treat some types differently branch on GetParam().
class EveryType : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Problem, EveryType, testing::ValuesIn(matrix_types));

TEST_P(EveryType, SolvesInEachPrecisionAndWidth)
{
    const int type = GetParam();
    // The sizes run from a single unknown up to a 13 by 13 by 13 grid with 2197, so that
    // degenerate shapes take the same path as real ones.
    const SparseMatrix matrices[] = {grid_matrix(type, 1, 1), random_matrix(type, 40, 0), grid_matrix(type, 21, 19),
                                     grid_matrix(type, 13, 13, 13), random_matrix(type, 700, 2500)};
    // Bit 0 of the variant chooses single precision and bit 1 the wide integers. Variants 1 and 2
    // count from zero, so each precision and each integer width is met with both bases: 0 is
    // double, narrow, from one; 1 is single, narrow, from zero; 2 is double, wide, from zero; 3 is
    // single, wide, from one.
    for (const SparseMatrix& a : matrices)
        for (int variant = 0; variant < 4; ++variant) {
            SCOPED_TRACE(testing::Message() << "n " << a.n() << ", variant " << variant);
            const ThreadCap cap(thread_counts[variant % 3]);
            SolverCaller solver(variant & 1, variant & 2);
            solver.iparm[VOK_PDS_ZERO_BASED] = variant == 1 || variant == 2;
            expect_solved(solver, a);
            // These matrices can all be factored without help, so a replaced pivot would mean a
            // worse elimination even where the residual is still small enough.
            EXPECT_EQ(solver.iparm[VOK_PDS_REPLACED_PIVOTS], 0);
        }
}

TEST_P(EveryType, SolvesWithBlocks)
{
    const SparseMatrix a = grid_matrix(GetParam(), 8, 8, 7, 3);
    // A positive value is the size of the blocks, here the 3 unknowns of each grid point. A
    // negative one is a percentage that tells how alike rows must be to be joined. At 60 and at
    // 100 per cent that has to find the same 448 blocks as the explicit 3.
    for (const i64 blocks : {3, -60, -100, -1})
        for (const bool wide : {false, true}) {
            SCOPED_TRACE(testing::Message() << "blocks " << blocks << ", wide " << wide);
            SolverCaller solver(false, wide);
            solver.iparm[VOK_PDS_ZERO_BASED] = wide;
            solver.iparm[VOK_PDS_BLOCKS] = blocks;
            expect_solved(solver, a);
            // At 1 per cent each line of the grid is a block.
            const i64 nodes = wide ? solver.handle<i64>().symbolic.nodes : solver.handle<i32>().symbolic.nodes;
            EXPECT_EQ(nodes, blocks == -1 ? 8 * 7 : 8 * 8 * 7);
        }
}

TEST(Entry, IgnoresAHintThatWouldMakeABandDense)
{
    SolverCaller solver;
    solver.iparm[VOK_PDS_BLOCKS] = -50;
    expect_solved(solver, grid_matrix(VOK_PDS_REAL_GENERAL, 1000, 1));
    // That is ten units of work for each of the 1000 rows. The work of a dense elimination grows
    // with the cube of n, so joining the rows of the chain into large blocks would exceed this by
    // orders of magnitude.
    EXPECT_LT(solver.handle<i32>().symbolic.total_work, 10'000);
}

TEST_P(EveryType, FollowsEachChoiceOfScalingMatchingAndPivots)
{
    const SparseMatrix a = grid_matrix(GetParam(), 15, 14);
    // Each bit of the choice is one switch: bit 0 scaling, bit 1 matching, bit 2 pivoting. Choice
    // 6, for example, is 110 in binary and gives matching and pivoting without scaling. The
    // switches count only because VOK_PDS_PARAMETERS_GIVEN is 1.
    for (int choice = 0; choice < 8; ++choice) {
        SolverCaller solver;
        solver.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
        solver.iparm[VOK_PDS_SCALING] = choice & 1;
        solver.iparm[VOK_PDS_MATCHING] = choice >> 1 & 1;
        solver.iparm[VOK_PDS_PIVOTING] = choice >> 2;
        expect_solved(solver, a);
    }
}

// Each entry is passed as two halves, in reverse order.
TEST_P(EveryType, SumsRepeatedEntriesInAnyOrder)
{
    const SparseMatrix a = random_matrix(GetParam(), 90, 300);
    // The plain caller is never run. It only holds the arrays in their usual form while those of
    // the solver are rebuilt from them.
    SolverCaller solver, plain;
    plain.pass(a);
    solver.pass(a);
    solver.ja.clear();
    solver.a.clear();
    for (i64 i = 0; i < a.n(); ++i) {
        // The starts count from one, so row i lies at the positions ia[i] - 1 to ia[i + 1] - 2.
        // With starts 1 and 4 the loop visits 2, 1, 0 and then 2, 1, 0 again, which makes six
        // entries, and the next start becomes 7. Halving only lowers the exponent, so two halves
        // add up to the original value without rounding.
        for (int half = 0; half < 2; ++half)
            for (i64 p = plain.ia[i + 1] - 2; p >= plain.ia[i] - 1; --p) {
                solver.ja.push_back(plain.ja[p]);
                solver.a.push_back(plain.a[p] / 2.0);
            }
        solver.ia[i + 1] = i64(solver.ja.size()) + 1;
    }
    solver.pass(right_sides(a));
    ASSERT_EQ(solver.call(11), 0);
    ASSERT_EQ(solver.call(23), 0);
    EXPECT_LE(residual(a, solver.x, solver.b), solver.tolerance());
}

// One analysis serves all factors, and each lies in the slot that mnum names, out of maxfct slots.
TEST_P(EveryType, KeepsSeveralFactorsOfOnePattern)
{
    const SparseMatrix first = grid_matrix(GetParam(), 12, 11);
    SparseMatrix second = first;
    // The diagonal grows by the factors 2, 3 and 4 in turn. The pattern stays the same, as phase
    // 22 requires, and a definite matrix stays definite when its diagonal grows.
    for (i64 i = 0; i < second.n(); ++i) second.set(i, i, second.rows[i][i] * double(2 + i % 3));
    SolverCaller solver;
    solver.maxfct = 3;
    solver.pass(first);
    ASSERT_EQ(solver.call(12), 0);
    // Slot 2 is skipped on purpose, to leave a gap between two slots that hold factors.
    solver.mnum = 3;
    solver.pass(second);
    ASSERT_EQ(solver.call(22), 0);

    // From here on the solver gets null pointers for the matrix, so a solve can use nothing but
    // what it has kept.
    solver.ia = solver.ja = {};
    solver.a = {};
    solver.pass(right_sides(first));
    for (solver.mnum = 1; solver.mnum <= 3; ++solver.mnum) {
        ASSERT_EQ(solver.call(33), solver.mnum == 2 ? VOK_PDS_BAD_ARGUMENT : 0);
        // For the empty slot 2 the call is refused, and x must still hold the solution from slot
        // 1. That is why it is compared with the first matrix again.
        EXPECT_LE(residual(solver.mnum == 3 ? second : first, solver.x, solver.b), solver.tolerance());
    }
    solver.mnum = 1;
    solver.pass(first);
    // A new analysis drops every factor made under the old one. So slot 1 can't be solved with any
    // more, even though the matrix is the same as before.
    ASSERT_EQ(solver.call(11), 0);
    EXPECT_EQ(solver.call(33), VOK_PDS_BAD_ARGUMENT);
}

// A solve on one thread shows any difference in the order or the factor.
TEST_P(EveryType, FactorsToTheSameBitsOnAnyNumberOfThreads)
{
    const int type = GetParam();
    // The saddle point matrix makes the indefinite factorization choose its pivots with care,
    // which gives the threads more chances to differ than a grid would.
    const SparseMatrix a =
        type == VOK_PDS_REAL_INDEFINITE ? saddle_point_matrix(type, 90, 80) : grid_matrix(type, 18, 17, 16);
    Numbers first;
    for (const i32 threads : thread_counts) {
        SolverCaller solver;
        solver.pass(a);
        solver.pass(right_sides(a));
        const ThreadCap cap(threads);
        ASSERT_EQ(solver.call(12), 0);
        const ThreadCap one(1);
        ASSERT_EQ(solver.call(33), 0);
        if (first.empty()) first = solver.x;
        // The difference must be exactly zero. Sums of rounded numbers depend on their order, so
        // any tolerance would hide an order that varies with the threads. The first round compares
        // x with itself and only sets the reference.
        EXPECT_EQ(largest_difference(solver.x, first), 0) << threads << " threads";
    }
}

// Pipes with their branches, of which no end is better than another to start from.
TEST(Entry, ThreadsCanShareAChainOrATree)
{
    constexpr i64 n = 20'000;
    std::mt19937 bits(1);
    for (const i64 reach : {1, 3}) {
        Edges edges;
        // Vertex i hangs on one of the few before it. With a reach of 1 the remainder is 0, so it
        // is i - 1 and the result is a chain. With a reach of 3 it is i - 1, i - 2 or i - 3, and
        // min(i, reach) keeps vertices 1 and 2 from reaching below 0.
        for (i64 i = 1; i < n; ++i) edges.emplace_back(i, i - 1 - i64(bits() % std::min(i, reach)));
        SolverCaller solver;
        expect_solved(solver, matrix_on(VOK_PDS_REAL_GENERAL, n, edges));
        const solver::Symbolic<i32>& symbolic = solver.handle<i32>().symbolic;
        std::vector<i64> depth(symbolic.supernodes + 1);  // below the root
        // Parents are numbered from 1, and 0 marks a root. A parent has a higher number than its
        // children, so going down from the last supernode finds the depth of each parent before it
        // is needed.
        for (i64 s = symbolic.supernodes; s > 0; --s)
            if (const i64 parent = symbolic.parent[s - 1]; parent > 0) depth[s] = depth[parent] + 1;
        // Supernodes on one path to the root have to wait for each other. Eliminating a chain from
        // one end would make the depth equal to their number and leave nothing to share out, so
        // the order must start in many places at once.
        EXPECT_LT(std::ranges::max(depth), symbolic.supernodes / 10);
        // Starting in many places costs some fill, and this keeps it to a small constant for each
        // vertex: at most 140,000 units for the 20,000 vertices.
        EXPECT_LT(symbolic.total_work, 7 * n);
    }
}

// By elimination without pivots in the dense matrix.
Numbers schur_complement(const SparseMatrix& matrix, const std::vector<i64>& marks)
{
    // Only unmarked k are eliminated, and each updates the rows and columns that come later or are
    // marked. With three rows and only row 1 marked, k = 0 updates 1 and 2, k = 1 is skipped, and
    // k = 2 updates only 1. Row k and column k are never written during their own step, so the
    // update can be done in place. An unmarked k must have a nonzero diagonal when its turn comes.
    const i64 n = matrix.n();
    Numbers a = matrix.dense(), s;
    for (i64 k = 0; k < n; ++k)
        for (i64 j = 0; j < n && !marks[k]; ++j)
            for (i64 i = 0; i < n && (j > k || marks[j]); ++i)
                if (i > k || marks[i]) a[i + j * n] -= a[i + k * n] / a[k + k * n] * a[k + j * n];
    // The matrix is stored by columns, but the complement is put out by rows, since that is how it
    // is compared with what the solver writes to x.
    for (i64 i = 0; i < n; ++i)
        for (i64 j = 0; j < n; ++j)
            if (marks[i] && marks[j]) s.push_back(a[i + j * n]);
    return s;
}

TEST_P(EveryType, WritesTheSchurComplement)
{
    const SparseMatrix a = grid_matrix(GetParam(), 9, 8, 1, 2);
    // The matrix has 144 rows. Steps of 1 mark all of them, so that nothing is eliminated and the
    // complement is the matrix itself. Steps of 7 mark 21 rows, and steps of 1000 only the last
    // one.
    for (const i64 every : {1, 7, 1000}) {
        std::vector<i64> marks(a.n());
        for (i64 i = 0; i < a.n(); i += every) marks[a.n() - 1 - i] = 1;
        const Numbers expected = schur_complement(a, marks);
        // Mode 1 gives only the complement, while mode 2 also keeps a factor that can solve the
        // whole system. Each is tried without blocks and with rows joined at 70 per cent.
        for (const auto& [mode, blocks] : {std::pair(1, 0), {2, 0}, {1, -70}, {2, -70}}) {
            SCOPED_TRACE(testing::Message() << "every " << every << ", mode " << mode << ", blocks " << blocks);
            SolverCaller solver;
            solver.iparm[VOK_PDS_SCHUR] = mode;
            solver.iparm[VOK_PDS_BLOCKS] = blocks;
            solver.perm = marks;
            solver.pass(a);
            // In phase 12 x receives the complement, one value for each pair of marked rows. It
            // starts as NaN so that an entry that is never written can't look like a plausible
            // zero.
            solver.x.assign(expected.size(), nan_value<Number>());
            ASSERT_EQ(solver.call(12), 0);
            EXPECT_LE(largest_difference(solver.x, expected), 1e-12);
            solver.pass(right_sides(a));
            // The complement and the solution would both go to x, so no single call may factor and
            // solve. The refusal must leave the factor of phase 12 alone, because the next call
            // uses it.
            EXPECT_EQ(solver.call(23), VOK_PDS_BAD_ARGUMENT);
            ASSERT_EQ(solver.call(33), mode == 2 ? 0 : VOK_PDS_BAD_ARGUMENT);
            // In mode 1 there is no solution to look at, so the residual isn't computed.
            EXPECT_TRUE(mode == 1 || residual(a, solver.x, solver.b) <= solver.tolerance());
        }
    }
}

// Rows and columns of very different sizes; an unsymmetric matrix also has its rows shuffled.
TEST_P(EveryType, SolvesBadlyScaledSystems)
{
    const int type = GetParam();
    const SparseMatrix good = type == VOK_PDS_REAL_INDEFINITE || type == VOK_PDS_COMPLEX_SYMMETRIC
                                  ? saddle_point_matrix(type, 20, 20)
                                  : grid_matrix(type, 20, 20);
    const i64 n = good.n();
    for (const bool single : {false, true}) {
        std::mt19937 bits(5);
        std::vector<double> left(n), right(n);
        // The exponents go from -30 to 30 in single precision and from -300 to 300 in double. An
        // entry is multiplied by two such factors, so it changes by at most 2^60 or 2^600, which
        // either format can hold. Powers of two add no rounding of their own.
        for (double& factor : left) factor = std::ldexp(1, (int(bits() % 61) - 30) * (single ? 1 : 10));
        // The same factors on both sides keep a symmetric matrix symmetric. Where only a triangle
        // is passed, the rows must keep their places too, so the shuffles are left to the
        // unsymmetric types.
        right = left;
        std::vector<i64> row(n);
        std::iota(row.begin(), row.end(), 0);
        if (!passes_triangle(type)) {
            std::ranges::shuffle(row, bits);
            std::ranges::shuffle(right, bits);
        }

        SparseMatrix bad{type, decltype(good.rows)(n)};
        const Numbers good_b = right_sides(good);
        Numbers b(n);
        for (i64 i = 0; i < n; ++i) {
            // Row i of the good matrix becomes row[i] of the bad one, and its right-hand side
            // moves and is scaled with it. What remains between the two solutions is the scaling
            // of the columns.
            for (const auto& [j, value] : good.rows[i]) bad.rows[row[i]][j] = left[i] * value * right[j];
            b[row[i]] = left[i] * good_b[i];
        }
        SolverCaller solver(single), reference(single);
        solver.pass(bad);
        solver.pass(b);
        ASSERT_EQ(solver.call(13), 0);
        // If y solves the bad system, then right[j] * y[j] solves the good one. The residual is
        // taken there, since in the bad system the largest rows would drown all others.
        for (i64 j = 0; j < n; ++j) solver.x[j] *= right[j];
        EXPECT_LE(residual(good, solver.x, good_b), solver.tolerance());
        EXPECT_EQ(solver.iparm[VOK_PDS_REPLACED_PIVOTS], 0);

        // The shuffle costs no fill.
        reference.pass(good);
        // The analysis alone is enough for the reference, because total_work is known before any
        // factorization.
        ASSERT_EQ(reference.call(11), 0);
        EXPECT_LE(solver.handle<i32>().symbolic.total_work, 1.3 * double(reference.handle<i32>().symbolic.total_work));
    }
}

// The matching's own scaling would double from row to row.
TEST(Entry, ScalingStaysInRangeAlongAChain)
{
    // Each diagonal entry is 1 and its right neighbour 2. Doubling over 3000 rows would reach
    // 2^2999, while a double ends near 2^1024.
    SparseMatrix a{VOK_PDS_REAL_GENERAL, decltype(a.rows)(3000)};
    for (i64 i = 0; i < a.n(); ++i) {
        a.set(i, i, 1);
        if (i > 0) a.set(i - 1, i, 2);
    }
    Numbers x(a.n());
    // Back substitution computes x[i] = b[i] - 2 * x[i + 1], so an error doubles with each row on
    // the way up. With the ones at 0 and 3 it can grow only by 8 before it reaches the top, and x
    // can be compared directly with a tight bound.
    x[0] = x[3] = 1;
    SolverCaller solver;
    solver.pass(a);
    solver.pass(a.times(x));
    ASSERT_EQ(solver.call(13), 0);
    EXPECT_LE(largest_difference(solver.x, x), 1e-13);
}

i64 negative_eigenvalues(const SparseMatrix& matrix)
{
    const i64 n = matrix.n();
    Numbers a = matrix.dense(), tau(n), work(64 * n);
    std::vector<double> d(n), e(n);
    i64 info = 0;
    // The dense matrix is first reduced to a tridiagonal one with the same eigenvalues, with its
    // diagonal in d and the entries beside it in e. Then sterf overwrites d with the eigenvalues.
    // Nothing of the sparse solver is used, so the count is an independent reference.
    core::sytrd('L', n, a.data(), n, d.data(), e.data(), tau.data(), work.data(), i64(work.size()), &info);
    core::sterf(n, d.data(), e.data(), &info);
    return std::ranges::count_if(d, [](double value) { return value < 0; });
}

// Nothing is stored of the diagonal.
SparseMatrix hollow_matrix(int type, i64 n, const Edges& edges)
{
    SparseMatrix a = matrix_on(type, n, edges);
    // The entries are taken out of the pattern and not just set to zero. A symmetric elimination
    // can't begin such a matrix with a single pivot and needs pairs of rows.
    for (i64 i = 0; i < n; ++i) a.rows[i].erase(i);
    return a;
}

TEST(Entry, CountsTheSignsOfTheEigenvalues)
{
    Edges rings;  // of 3, 4, 5 and 6 vertices
    // The rings start at 0, 3, 7 and 12 and use 18 vertices in all, as first grows by the old
    // length before the length goes up. In a ring of odd length the vertices can't all be paired,
    // so one is left over after the pairs.
    for (i64 length = 3, first = 0; length <= 6; first += length++)
        for (i64 k = 0; k < length; ++k) rings.emplace_back(first + k, first + (k + 1) % length);
    for (const int type :
         {VOK_PDS_REAL_DEFINITE, VOK_PDS_HERMITIAN_DEFINITE, VOK_PDS_REAL_INDEFINITE, VOK_PDS_HERMITIAN_INDEFINITE}) {
        std::vector<SparseMatrix> matrices = {grid_matrix(type, 14, 13)};
        // The negative types are the indefinite ones. A matrix with a zero on its diagonal can't
        // be definite, so the hollow ones are left to them.
        if (type < 0)
            matrices.insert(matrices.end(), {saddle_point_matrix(type, 14, 13), hollow_matrix(type, 18, rings),
                                             hollow_matrix(type, 240, grid_edges(16, 15)),
                                             hollow_matrix(type, 301, random_edges(301, 2500))});
        for (const SparseMatrix& a : matrices) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", n " << a.n());
            SolverCaller solver;
            solver.pass(a);
            solver.pass(right_sides(a));
            ASSERT_EQ(solver.call(13), 0);
            const i64 negative = negative_eigenvalues(a);
            EXPECT_EQ(solver.iparm[VOK_PDS_REPLACED_PIVOTS], 0);
            // By Sylvester's law of inertia the pivots of a symmetric elimination have as many
            // positive and negative signs as the eigenvalues. This holds only if no pivot was
            // replaced, which is checked first. For the definite types the negative count is 0.
            EXPECT_EQ(solver.iparm[VOK_PDS_POSITIVE_PIVOTS], a.n() - negative);
            EXPECT_EQ(solver.iparm[VOK_PDS_NEGATIVE_PIVOTS], negative);
            EXPECT_LE(residual(a, solver.x, solver.b), 1e-10);
        }
    }
}

TEST_P(EveryType, TellsOfSingularMatrices)
{
    const int type = GetParam();
    SparseMatrix a = grid_matrix(type, 20, 15);
    constexpr i64 row = 123;
    // The loop walks over a copy of the row, because set writes to the row itself.
    for (const auto& [j, value] : std::map(a.rows[row])) a.set(row, j, 0);
    SolverCaller solver;
    solver.pass(a);
    // With symmetric pivoting the one zero pivot is replaced and the call succeeds. It counts
    // neither as positive nor as negative, so 299 signs remain of 300 rows. Complex symmetric
    // pivots have no sign, and both counts stay 0.
    if (passes_triangle(type) && !is_definite(type)) {
        ASSERT_EQ(solver.call(12), 0);
        EXPECT_EQ(solver.iparm[VOK_PDS_REPLACED_PIVOTS], 1);
        EXPECT_EQ(solver.iparm[VOK_PDS_POSITIVE_PIVOTS] + solver.iparm[VOK_PDS_NEGATIVE_PIVOTS],
                  type == VOK_PDS_COMPLEX_SYMMETRIC ? 0 : a.n() - 1);
        return;
    }
    EXPECT_EQ(solver.call(12), VOK_PDS_SINGULAR);
    // The row is reported counting from 1, so row 123 comes back as 124. The failed call leaves no
    // factor behind, and the solve after it is refused.
    EXPECT_EQ(solver.iparm[VOK_PDS_FAILING_ROW], row + 1);
    solver.pass(right_sides(a));
    EXPECT_EQ(solver.call(33), VOK_PDS_BAD_ARGUMENT);
}

// Before the values are assembled, or while an equation is still empty. Without a diagonal, the matching counts.
TEST_P(EveryType, AnalysesWhileValuesAreMissing)
{
    const ThreadCap cap(1);
    const NoTrap no_trap;
    const int type = GetParam();
    std::vector<SparseMatrix> matrices = {grid_matrix(type, 12, 11)};
    if (!is_definite(type)) {
        const int symmetric = has_complex_values(type) ? VOK_PDS_COMPLEX_SYMMETRIC : VOK_PDS_REAL_INDEFINITE;
        // The saddle point matrix is built as a symmetric one even for the unsymmetric types and
        // then relabelled, so these also meet a matrix whose diagonal can't supply all the pivots.
        matrices.push_back(saddle_point_matrix(passes_triangle(type) ? type : symmetric, 9, 8));
        matrices[1].type = type;
    }
    // First all rows are blank, then only row 0. The analysis sees the zeros, and the
    // factorization then gets the real values, so no decision of the analysis may rest on the
    // zeros.
    for (const SparseMatrix& a : matrices)
        for (const i64 blank_rows : {a.n(), i64(1)}) {
            SCOPED_TRACE(testing::Message() << "n " << a.n() << ", blank rows " << blank_rows);
            SparseMatrix seen = a;
            for (i64 i = 0; i < blank_rows; ++i)
                for (const auto& [j, value] : std::map(seen.rows[i])) seen.set(i, j, 0);
            SolverCaller solver;
            solver.pass(seen);
            ASSERT_EQ(solver.call(11), 0);
            solver.pass(a);
            solver.pass(right_sides(a));
            ASSERT_EQ(solver.call(23), 0);
            EXPECT_LE(residual(a, solver.x, solver.b), 1e-12);
        }
    if (passes_triangle(type)) return;
    // No value can help two equations that have the same single unknown.
    SparseMatrix singular = matrices[0];
    // Rows 3 and 5 have only column 4, which can be the pivot of just one of them. The pattern
    // alone shows this, so phase 11 can already report it. Types that pass a triangle have
    // returned before, as changing single rows would break their symmetry.
    singular.rows[3] = singular.rows[5] = {{4, 0}};
    SolverCaller solver;
    solver.msglvl = 1;
    solver.pass(singular);
    testing::internal::CaptureStdout();
    EXPECT_EQ(solver.call(11), VOK_PDS_SINGULAR);
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "leave no pivot for row", testing::internal::GetCapturedStdout());
}

TEST(Entry, ImaginaryPartsOnAHermitianDiagonalCountAsZero)
{
    for (const int type : {VOK_PDS_HERMITIAN_DEFINITE, VOK_PDS_HERMITIAN_INDEFINITE})
        for (const i64 blocks : {0, 3}) {
            const SparseMatrix a = grid_matrix(type, 12, 11, 1, 3);
            SolverCaller plain, solver;
            for (SolverCaller* caller : {&plain, &solver}) {
                caller->iparm[VOK_PDS_BLOCKS] = blocks;
                caller->pass(caller == &solver ? with_imaginary_diagonal(a) : a);
                caller->pass(right_sides(a));
                EXPECT_EQ(caller->call(13), 0);
            }
            // The solutions must be equal to the last bit: the imaginary parts are to be ignored,
            // not merely to have little effect. Blocks of 3 are tried as well, because diagonal
            // entries then lie inside dense blocks.
            EXPECT_EQ(solver.x, plain.x) << "type " << type << ", blocks " << blocks;
        }
}

// However many pivots fail, and whichever thread meets the first of them.
TEST(Entry, NamesOneRowOfSeveralThatFail)
{
    for (const int type : {VOK_PDS_REAL_DEFINITE, VOK_PDS_HERMITIAN_DEFINITE})
        for (const i64 on_disk : {0, 1}) {
            SparseMatrix a = grid_matrix(type, 70, 70);
            SolverCaller solver;
            solver.iparm[VOK_PDS_OUT_OF_CORE] = on_disk;
            solver.pass(a);
            ASSERT_EQ(solver.call(12), 0);
            // For the changed rows, perm holds their count and then two numbers for each, the
            // first being the row counted from 0. All rows are listed here, so an update by
            // changed rows has to meet the same bad pivots as a full factorization.
            solver.perm = {a.n()};
            for (i64 i = 0; i < a.n(); ++i) {
                // Ten of the 4900 rows, 7, 498 and so on up to 4426, get a negative diagonal
                // entry, which no definite matrix can have.
                if (i % 491 == 7) a.set(i, i, -1);
                solver.perm.insert(solver.perm.end(), {i, 0});
            }
            solver.pass(a);
            solver.pass(right_sides(a));
            i64 first = 0;
            // The first round, on one thread and with a full factorization, sets the row that all
            // later rounds must name. Using 8 threads twice gives them another chance to meet the
            // rows in a different order.
            for (const i32 threads : {1, 8, 3, 8})
                for (const auto& [phase, by_changed_rows] : {std::pair{22, 0}, {22, 1}, {23, 1}}) {
                    const ThreadCap cap(threads);
                    solver.iparm[VOK_PDS_CHANGED_ROWS] = by_changed_rows;
                    EXPECT_EQ(solver.call(phase), VOK_PDS_SINGULAR);
                    if (first == 0) first = solver.iparm[VOK_PDS_FAILING_ROW];
                    EXPECT_EQ(solver.iparm[VOK_PDS_FAILING_ROW], first) << threads << " threads, phase " << phase;
                }
            // Rows are reported from 1, so a spoiled row leaves the remainder 8 and not 7. Row
            // 498, for example, is reported as 499 = 491 + 8.
            EXPECT_EQ(first % 491, 8);
        }
}

TEST(Entry, ASchurComplementThatOverflowsIsAnError)
{
    // All entries are finite, but the complement of the second row is 1 - 1e305 * 1e305 / 1e300,
    // about -1e310, and a double ends near 1.8e308.
    const SparseMatrix a{VOK_PDS_REAL_GENERAL, {{{0, 1e300}, {1, 1e305}}, {{0, 1e305}, {1, 1}}}};
    for (const i64 mode : {1, 2, 3, 4})
        for (const i64 on_disk : {0, 1}) {
            SolverCaller solver;
            solver.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
            solver.iparm[VOK_PDS_SCHUR] = mode;
            solver.iparm[VOK_PDS_OUT_OF_CORE] = on_disk;
            solver.perm = {0, 1};
            solver.pass(a);
            // One marked row gives a complement of a single value, so x needs room for just one.
            solver.x = Numbers(1);
            EXPECT_EQ(solver.call(12), VOK_PDS_SINGULAR) << "mode " << mode;
        }
}

TEST(Entry, AMatrixWithoutEntriesHasAllPivotsReplaced)
{
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_GENERAL}) {
        const SparseMatrix zero{type, decltype(zero.rows)(5)};
        SolverCaller solver;
        solver.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
        solver.iparm[VOK_PDS_SCALING] = 1;
        // Scaling has to cope with rows that have no largest entry to divide by, and for the
        // indefinite type the matching finds no entry to choose from.
        solver.iparm[VOK_PDS_MATCHING] = type < 0;
        solver.pass(zero);
        ASSERT_EQ(solver.call(12), 0);
        EXPECT_EQ(solver.iparm[VOK_PDS_REPLACED_PIVOTS], 5);
    }
}

TEST(Entry, EmptySystemsAreNoError)
{
    SolverCaller solver;
    solver.mtype = VOK_PDS_REAL_GENERAL;
    // No matrix has been passed, so the steps run on an empty system, first one at a time and then
    // all at once.
    for (const i64 phase : {11, 22, 33, 13}) EXPECT_EQ(solver.call(phase), 0);
    solver.pass(grid_matrix(VOK_PDS_REAL_GENERAL, 3, 3));
    solver.nrhs = 0;
    EXPECT_EQ(solver.call(13), 0);
}

TEST(Entry, WritesOnlyTheResultsToItsParameters)
{
    const SparseMatrix a = grid_matrix(VOK_PDS_REAL_INDEFINITE, 5, 5);
    SolverCaller solver;
    // Every parameter starts with 77, a value that most switches refuse. The ones set to 0 below
    // are read by the solver. The others must be ignored, as VOK_PDS_PARAMETERS_GIVEN is 0, and
    // must come back unchanged.
    solver.iparm.assign(64, 77);
    for (const int place : {VOK_PDS_PARAMETERS_GIVEN, VOK_PDS_OWN_ORDER, VOK_PDS_SOLUTION_OVER_B, VOK_PDS_TRANSPOSITION,
                            VOK_PDS_SINGLE_PRECISION, VOK_PDS_PARTIAL_SOLVE, VOK_PDS_SCHUR, VOK_PDS_BLOCKS,
                            VOK_PDS_CHANGED_ROWS, VOK_PDS_OUT_OF_CORE})
        solver.iparm[place] = 0;
    std::vector<i64> expected = solver.iparm;
    expect_solved(solver, a);
    // Only these four results may differ. VOK_PDS_FAILING_ROW isn't among them, so after a success
    // it must still hold 77.
    for (const int place :
         {VOK_PDS_STEPS_TAKEN, VOK_PDS_REPLACED_PIVOTS, VOK_PDS_POSITIVE_PIVOTS, VOK_PDS_NEGATIVE_PIVOTS})
        expected[place] = solver.iparm[place];
    EXPECT_EQ(solver.iparm, expected);
}

// One way to spoil a call that would otherwise succeed. The change is made to a fresh caller each
// time, so the cases don't depend on their order.
struct Refusal {
    const char* what;
    i64 phase;
    std::function<void(SolverCaller&)> spoil;
    const char* reason;  // as msglvl 1 prints it
};

// The change is used twice, as code in the lambda and as text that names the case when it fails. A
// change made of several assignments needs parentheses, or the preprocessor would split it at the
// commas.
#define REFUSAL(phase, change, reason)                                    \
    Refusal                                                               \
    {                                                                     \
#        change, phase, [](SolverCaller & c) { (void)c, change; }, reason \
    }

void count_from_zero(SolverCaller& c)
{
    for (i64& start : c.ia) --start;
    for (i64& column : c.ja) --column;
}

TEST(Entry, RefusesBadArgumentsTellsWhyAndKeepsItsFactor)
{
    // Many mistakes appear under both 11 and 22, since the matrix is passed anew to each phase.
    // The row and column numbers in the reasons follow from the 6 by 5 grid below with its 30
    // unknowns: ia[3], for instance, is where row 4 starts.
    const Refusal refusals[] = {
        REFUSAL(0, (void)0, "there is no phase 0"),
        REFUSAL(21, (void)0, "there is no phase 21"),
        REFUSAL(14, (void)0, "there is no phase 14"),
        REFUSAL(334, (void)0, "there is no phase 334"),
        REFUSAL(-11, (void)0, "there is no phase -11"),
        REFUSAL(11, c.mtype = 5, "there is no mtype 5"),
        REFUSAL(11, c.n = -1, "n is -1, but must not be negative"),
        REFUSAL(11, c.mnum = 0, "mnum is 0, but must lie between 1 and maxfct, which is 1"),
        REFUSAL(22, c.mnum = 2, "mnum is 2, but must lie between 1 and maxfct, which is 1"),
        REFUSAL(11, c.msglvl = 2, "msglvl is 2, but must lie between 0 and 1"),
        REFUSAL(33, c.nrhs = -1, "nrhs is -1, but must not be negative"),
        REFUSAL(11, c.ia = {}, "ia is a null pointer"),
        REFUSAL(11, c.ja = {}, "ja is a null pointer"),
        REFUSAL(11, c.a = {}, "a is a null pointer"),
        REFUSAL(22, c.a = {}, "a is a null pointer"),
        REFUSAL(13, c.b = {}, "b is a null pointer"),
        REFUSAL(33, c.x = {}, "x is a null pointer"),
        REFUSAL(11, count_from_zero(c),
                "ia starts with 0, not 1: if ia and ja count from 0, set iparm[VOK_PDS_ZERO_BASED] = 1"),
        REFUSAL(22, count_from_zero(c), "set iparm[VOK_PDS_ZERO_BASED] = 1 before the analysis"),
        REFUSAL(11, c.iparm[VOK_PDS_ZERO_BASED] = 1, "ia starts with 1, not 0, from which it counts with iparm"),
        REFUSAL(11, c.ia[0] = 3, "ia starts with 3, not 1\n"),
        REFUSAL(11, c.ia[3] = 1000, "row 4 ends before it starts: ia falls from 1000 to "),
        REFUSAL(22, c.ia[3] = 1000, "row 4 ends before it starts: ia falls from 1000 to "),
        REFUSAL(11, c.ia.back() = -5, "row 30 ends before it starts: ia falls from "),
        REFUSAL(11, c.ja[1] = 0, "row 1 has an entry in column 0, but columns count from 1 to 30"),
        REFUSAL(11, c.ja[1] = c.n + 1, "row 1 has an entry in column 31, but"),
        REFUSAL(22, c.ja[1] = INT32_MIN, "row 1 has an entry in column -2147483648, but"),
        REFUSAL(11, (c.wide = true, c.ja[1] = INT64_MIN), "row 1 has an entry in column -9223372036854775808, but"),
        REFUSAL(11, c.ja.back() = 1,
                "row 30 has an entry below the diagonal, but mtype -2 takes only the upper triangle"),
        REFUSAL(11, c.ja[5] = 1, "row 2 has an entry below the diagonal"),  // not its first one
        REFUSAL(11, (c.iparm[VOK_PDS_ZERO_BASED] = 1, count_from_zero(c), c.ja.back() = 1),
                "row 29 has an entry below"),
        REFUSAL(22, c.ja[1] = c.n, "row 1 has an entry in column 30 that wasn't there for the analysis"),
        REFUSAL(11, c.a[4] = NAN, "row 2 has a NaN or an infinity in column 3"),
        REFUSAL(22, c.a.back() = -INFINITY, "row 30 has a NaN or an infinity in column 30"),
        REFUSAL(22, (c.ja[1] = c.ja[0], c.a[0] = c.a[1] = 1e308), "row 1 has a NaN or an infinity in column 1"),
        REFUSAL(22, c.n -= 1, "n is 29, but was 30 for the analysis"),
        REFUSAL(33, c.n = 0, "n is 0, but wasn't for the analysis"),
        REFUSAL(33, c.mtype = VOK_PDS_REAL_DEFINITE, "mtype is 2, but was -2 for the analysis"),
        REFUSAL(33, c.wide = true, "pt holds the analysis of another routine"),
        REFUSAL(33, c.maxfct = c.mnum = 2, "mnum 2 has no factor"),
        REFUSAL(11, c.iparm[VOK_PDS_OWN_ORDER] = 1, "no order can be passed"),
        REFUSAL(11, c.iparm[VOK_PDS_SINGLE_PRECISION] = 2,
                "iparm[VOK_PDS_SINGLE_PRECISION] is 2, but must lie between 0 and 1"),
        REFUSAL(33, c.iparm[VOK_PDS_TRANSPOSITION] = 3, "iparm[VOK_PDS_TRANSPOSITION] is 3"),
        REFUSAL(11, (c.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1, c.iparm[VOK_PDS_SCALING] = 2),
                "iparm[VOK_PDS_SCALING] is 2"),
        REFUSAL(22, (c.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1, c.iparm[VOK_PDS_SMALL_PIVOTS] = -1),
                "iparm[VOK_PDS_SMALL_PIVOTS] is -1"),
        REFUSAL(11, c.iparm[VOK_PDS_BLOCKS] = 1, "iparm[VOK_PDS_BLOCKS] is 1"),
        REFUSAL(11, (c.iparm[VOK_PDS_BLOCKS] = 2, c.iparm[VOK_PDS_CHANGED_ROWS] = 1), "don't go together"),
        REFUSAL(22, (c.iparm[VOK_PDS_CHANGED_ROWS] = 1, c.perm = {1, 30}), "changed rows, and rows from 0 to 29"),
        REFUSAL(33, c.iparm[VOK_PDS_PARTIAL_SOLVE] = 1, "rows that were marked for the analysis"),
        REFUSAL(11, c.iparm[VOK_PDS_SCHUR] = 1, "perm is a null pointer"),
        REFUSAL(11, (c.iparm[VOK_PDS_PARTIAL_SOLVE] = 1, c.perm.assign(c.n, 0)),
                "perm must hold 1 for each marked row"),
        REFUSAL(11, (c.iparm[VOK_PDS_PARTIAL_SOLVE] = 1, c.perm.assign(c.n, 2)),
                "perm must hold 1 for each marked row"),
        REFUSAL(11, (c.iparm[VOK_PDS_SCHUR] = 5, c.perm.assign(c.n, 1)), "iparm[VOK_PDS_SCHUR] is 5"),
        REFUSAL(13, (c.iparm[VOK_PDS_SCHUR] = 1, c.perm.assign(c.n, 1)), "allows no solve"),
        REFUSAL(13, (c.iparm[VOK_PDS_SCHUR] = 2, c.perm.assign(c.n, 1)), "take two calls"),
        REFUSAL(12, (c.iparm[VOK_PDS_SCHUR] = 2, c.perm.assign(c.n, 1), c.x = {}), "receives the Schur complement"),
        REFUSAL(11, (c.iparm[VOK_PDS_PARTIAL_SOLVE] = c.iparm[VOK_PDS_CHANGED_ROWS] = 1, c.perm.assign(c.n, 1)),
                "don't go together"),
    };
    const SparseMatrix a = grid_matrix(VOK_PDS_REAL_INDEFINITE, 6, 5);
    SolverCaller good;
    good.pass(a);
    good.pass(right_sides(a));
    // Without an analysis there is nothing to factor by, so phase 22 can't come first.
    EXPECT_EQ(good.call(22), VOK_PDS_BAD_ARGUMENT);
    ASSERT_EQ(good.call(12), 0);
    for (const Refusal& refusal : refusals)
        for (const i64 msglvl : {0, 1}) {
            SolverCaller bad;
            bad.pass(a);
            bad.pass(right_sides(a));
            bad.msglvl = msglvl;
            refusal.spoil(bad);
            // The spoiled call runs on the handle of the good caller. That lets phases 22 and 33
            // get past the check for a missing analysis, and it puts a real factor at stake.
            std::swap(bad.pt, good.pt);
            testing::internal::CaptureStdout();
            const i64 error = bad.call(refusal.phase);
            const std::string text = testing::internal::GetCapturedStdout();
            std::swap(bad.pt, good.pt);
            EXPECT_EQ(error, VOK_PDS_BAD_ARGUMENT) << "phase " << refusal.phase << ": " << refusal.what;
            // This asks the caller and not the loop variable, because one of the cases sets msglvl
            // to 2 and must then explain itself in both rounds.
            if (bad.msglvl == 0)
                EXPECT_EQ(text, "") << refusal.what;
            else
                EXPECT_PRED_FORMAT2(testing::IsSubstring, refusal.reason, text) << refusal.what;
            good.pass(right_sides(a));
            // The factor must survive even a refused phase 11, which would replace it if its
            // arguments were good. So all arguments have to be checked before anything is
            // released.
            ASSERT_EQ(good.call(33), 0) << refusal.what;
            ASSERT_LE(residual(a, good.x, good.b), good.tolerance()) << refusal.what;
        }
}

TEST(Entry, RefusesAPtThatWasNeverSet)
{
    using Word = uintptr_t (*)(const SolverCaller& c, i64 k);
    // The four fillings are small numbers, all bits set, the address of each word itself, and two
    // words of set bits followed by zeros. The third is readable memory, so a handle can't be
    // recognized just by whether its address can be read.
    const Word contents[] = {[](const SolverCaller&, i64 k) { return uintptr_t(k + 1); },
                             [](const SolverCaller&, i64) { return ~uintptr_t(0); },
                             [](const SolverCaller& c, i64 k) { return uintptr_t(&c.pt[k]); },
                             [](const SolverCaller&, i64 k) { return uintptr_t(k < 2 ? -1 : 0); }};
    const SparseMatrix a = grid_matrix(VOK_PDS_REAL_GENERAL, 3, 3);
    for (const Word& word : contents) {
        SolverCaller solver;
        solver.msglvl = 1;
        solver.pass(a);
        solver.pass(right_sides(a));
        for (i64 k = 0; k < 64; ++k) solver.pt[k] = reinterpret_cast<void*>(word(solver, k));
        for (const i64 phase : {11, 13, 22, 33}) {
            testing::internal::CaptureStdout();
            EXPECT_EQ(solver.call(phase), VOK_PDS_BAD_ARGUMENT) << phase;
            EXPECT_PRED_FORMAT2(testing::IsSubstring, "pt was never set", testing::internal::GetCapturedStdout());
        }
        const i64* start;
        const i32* column;
        const void* values;
        i32 error = 0;
        vok_pds_lp64_schur_rows(solver.pt, &start, &column, &values, &error);
        EXPECT_EQ(error, VOK_PDS_BAD_ARGUMENT);

        // It holds nothing, so there is nothing to free.
        EXPECT_EQ(solver.call(VOK_PDS_RELEASE), 0);
        solver.msglvl = 0;
        expect_solved(solver, a);
    }

    SolverCaller solver;
    // Only the first two words tell whether pt holds something. Here they are left as the caller
    // set them up, and what the other 62 hold must not matter.
    std::fill(solver.pt + 2, solver.pt + 64, &solver);
    expect_solved(solver, a);
}

TEST(Entry, RefusesNullScalarsAndReleasesWithoutThem)
{
    const i64 one = 1, zero = 0, type = VOK_PDS_REAL_DEFINITE, all = 13, release = VOK_PDS_RELEASE, ia[] = {1, 2};
    const double a = 4;
    double b = 2, x = 0;
    void* pt[64] = {};
    i64 iparm[64] = {}, error = 0;
    // Each round passes a null pointer for one parameter, the one whose number is missing. No
    // parameter has the number 9, so the last round is complete and solves 4 * x = 2.
    for (int missing = 0; missing <= 9; ++missing) {
        const auto unless = [&](int k, auto* pointer) { return k == missing ? nullptr : pointer; };
        vok_pds_vavoviv(unless(0, pt), unless(1, &one), unless(2, &one), unless(3, &type), unless(4, &all),
                        unless(5, &one), &a, ia, &one, nullptr, unless(6, &one), unless(7, iparm), unless(8, &zero), &b,
                        &x, &error);
        EXPECT_EQ(error, missing < 9 ? VOK_PDS_BAD_ARGUMENT : 0) << missing;
    }
    EXPECT_EQ(x, 0.5);
    // Here b and x are the same array while iparm doesn't ask for the solution to be written over
    // b, so the call is refused.
    vok_pds_vavoviv(pt, &one, &one, &type, &all, &one, &a, ia, &one, nullptr, &one, iparm, &zero, &b, &b, &error);
    EXPECT_EQ(error, VOK_PDS_BAD_ARGUMENT);
    // A release reads only pt and the phase, and reports through error. Afterwards all 64 words of
    // pt are null again.
    vok_pds_vavoviv(pt, 0, 0, 0, &release, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, &error);
    EXPECT_EQ(error, 0);
    EXPECT_EQ(std::ranges::count(pt, nullptr), 64);
}

// The sanitizers watch for leaks.
TEST(Entry, ReportsEachFailingAllocation)
{
    SparseMatrix shuffled = grid_matrix(VOK_PDS_COMPLEX_GENERAL, 16, 15);
    // Reversing the rows moves the diagonal away from its place, so the allocations made for an
    // unsymmetric matching and its row order are reached too.
    std::ranges::reverse(shuffled.rows);
    const std::tuple<SparseMatrix, int, i64> cases[] = {
        {saddle_point_matrix(VOK_PDS_REAL_INDEFINITE, 16, 15), 0, 0},
        {shuffled, 0, 0},
        {grid_matrix(VOK_PDS_REAL_GENERAL, 6, 5, 1, 2), VOK_PDS_BLOCKS, -80},
        {grid_matrix(VOK_PDS_REAL_DEFINITE, 6, 5), VOK_PDS_PARTIAL_SOLVE, 2}};
    for (const auto& [a, place, value] : cases) {
        SolverCaller solver;
        solver.iparm[place] = value;
        solver.perm.assign(a.n(), 0);
        solver.perm[3] = 1;
        solver.pass(a);
        Numbers b(a.n());
        // The right-hand side is zero except in the marked row, so the same vector also suits the
        // case with a partial solve.
        b[3] = 1;
        solver.pass(b);
        i64 error = VOK_PDS_NO_MEMORY;
        // One more allocation is allowed in each round until the call gets through, so each
        // allocation fails once. The solver is the same throughout, and every failure must leave
        // it fit for the next call. The limit is lifted with -1 before anything else allocates.
        for (i64 allowed = 0; error == VOK_PDS_NO_MEMORY; ++allowed) {
            vok_core_test_fail_allocations_after(allowed);
            error = solver.call(13);
            vok_core_test_fail_allocations_after(-1);
        }
        ASSERT_EQ(error, 0);
        EXPECT_LE(residual(a, solver.x, b), solver.tolerance());
    }
}

TEST(Entry, WithoutMemoryAFactorizationLeavesNoStaleFactor)
{
    const SparseMatrix a = grid_matrix(VOK_PDS_REAL_DEFINITE, 4, 4);
    SolverCaller solver;
    solver.pass(a);
    solver.pass(right_sides(a));
    ASSERT_EQ(solver.call(12), 0);
    vok_core_test_fail_allocations_after(0);
    const i64 error = solver.call(22);
    vok_core_test_fail_allocations_after(-1);
    EXPECT_EQ(error, VOK_PDS_NO_MEMORY);
    // The old factor no longer belongs to the values last passed, so a solve after the failed
    // phase 22 must be refused and not answered from it.
    EXPECT_EQ(solver.call(33), VOK_PDS_BAD_ARGUMENT);

    // This block size is a valid argument, but the blocks would be far too large to store. Sizes
    // computed from it must end in an error for lack of memory and not wrap around to something
    // small.
    solver.iparm[VOK_PDS_BLOCKS] = INT32_MAX;
    EXPECT_EQ(solver.call(11), VOK_PDS_NO_MEMORY);
}

TEST(Entry, AStopLosesOnlyThatFactor)
{
    const SparseMatrix a = grid_matrix(VOK_PDS_REAL_DEFINITE, 12, 12, 12);
    SolverCaller solver;
    solver.maxfct = 2;
    solver.pass(a);
    solver.pass(right_sides(a));
    ASSERT_EQ(solver.call(12), 0);
    solver.mnum = 2;
    ASSERT_EQ(solver.call(22), 0);
    // A progress function that returns a nonzero value asks the solver to stop. It isn't tied to
    // one solver, so it is removed right after the call, or it would stop the later ones as well.
    vok_serv_set_progress([](i32, i32, const char*) { return 1; });
    EXPECT_EQ(solver.call(23), VOK_PDS_STOPPED);
    vok_serv_set_progress(nullptr);
    // Slot 2 held a complete factor before the stop, but it was being overwritten and is lost.
    // Slot 1 wasn't touched and still solves.
    EXPECT_EQ(solver.call(33), VOK_PDS_BAD_ARGUMENT);
    solver.mnum = 1;
    ASSERT_EQ(solver.call(33), 0);
    EXPECT_LE(residual(a, solver.x, solver.b), solver.tolerance());
}

TEST(Entry, ServesSeveralCallersAtOnce)
{
    // The threads are joined when the vector is destroyed at the end of the test. Each has its own
    // solver and its own copy of the type, so the only state they could share is inside the
    // library.
    std::vector<std::jthread> callers;
    for (const int type : matrix_types)
        callers.emplace_back([type] {
            SolverCaller solver;
            expect_solved(solver, grid_matrix(type, 14, 13, 12));
        });
}

}  // namespace
}  // namespace vok::test
