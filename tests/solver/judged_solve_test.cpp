// A solve is good, or it says that it isn't.
#include <gtest/gtest.h>

#include <malloc.h>

#include <numeric>

#include "solver/problems.hpp"

namespace vok::test {
namespace {

// Convection and diffusion in a wind that turns around the centre, by central differences.
SparseMatrix wind_matrix(int type, i64 side, double strength = 1)
{
    // Unknowns are numbered line by line, so the neighbours of i are i - 1 and i + 1 along x, and
    // i - side and i + side along y. A side of 64 gives 4096 rows.
    SparseMatrix a{type, decltype(a.rows)(side * side)};
    // Maps 0 .. side - 1 evenly into the open interval (-1, 1), mirrored around 0. With side = 64,
    // k = 0 gives 2 / 65 - 1 = -0.969 and k = 63 gives 0.969.
    const auto place = [&](i64 k) { return 2 * double(k + 1) / double(side + 1) - 1; };
    // The wind is added to one entry and taken from its mirror image, so that the pair sums up to
    // -2 whatever the wind. At strength 1 and side 64 it reaches 9.69, which makes the entries
    // 8.69 and -10.69 beside a diagonal of 4. The values aren't symmetric, so one triangle
    // wouldn't describe this matrix.
    const auto join = [&](i64 i, i64 j, double wind) {
        a.rows[i][j] = -1 + wind;
        a.rows[j][i] = -1 - wind;
    };
    for (i64 y = 0; y < side; ++y)
        for (i64 x = 0; x < side; ++x) {
            const i64 i = y * side + x;
            a.rows[i][i] = 4;
            // The wind along x depends on y alone, and the one along y on x alone with the
            // opposite sign, which makes it a rotation. In an inner row the wind to the left and
            // to the right cancels, as it does up and down, so that the row sums up to 4 - 4 = 0.
            if (x + 1 < side) join(i, i + 1, strength * 10 * place(y));
            if (y + 1 < side) join(i, i + side, -strength * 10 * place(x));
        }
    return a;
}

// Permutes the rows but not the columns, which moves the large entries off the diagonal and keeps
// a regular matrix regular. The fixed seed gives the same order in each run. A right side has to
// be made from the shuffled matrix, or be shuffled likewise.
SparseMatrix shuffled(SparseMatrix a)
{
    std::ranges::shuffle(a.rows, std::mt19937(3));
    return a;
}

// Relabels a copy and leaves its stored entries as they are. Tests use it to build a symmetric
// matrix once and then pass the same numbers under another type.
SparseMatrix of_type(int type, SparseMatrix a)
{
    a.type = type;
    return a;
}

// Adds a link of the given strength between two unknowns, value * [1 -1; -1 1], in both triangles.
// Row and column sums don't change. So a matrix made of ties alone maps constants to 0: it is
// singular, and has a solution only for right sides that sum up to 0. Entries that don't exist yet
// start from 0: a first tie(a, 0, 1, 3) gives [3 -3; -3 3].
void tie(SparseMatrix& a, i64 i, i64 j, double value)
{
    a.rows[i][j] -= value;
    a.rows[j][i] -= value;
    a.rows[i][i] += value;
    a.rows[j][j] += value;
}

// The off-diagonal entries are more than twice as large as the diagonal, and still no pivot may be
// replaced and the backward error has to stay within the tolerance of the precision. That is asked
// for again after rows and columns got units of their own.
TEST(JudgedSolve, AFlowInCirclesKeepsItsDiagonal)
{
    for (const bool single : {false, true})
        for (const int type : {VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL, VOK_PDS_COMPLEX_SYMMETRIC_PATTERN,
                               VOK_PDS_COMPLEX_GENERAL})
            for (const bool in_units : {false, true}) {
                SparseMatrix a = wind_matrix(type, 64);
                // Row i is scaled by 2^(i * 37 % 40 - 20) and column j by 2^(j * 53 % 40 - 20),
                // exponents from -20 to 19. Together they stay between 2^-40 and 2^38, which
                // single precision can hold, and powers of two add no rounding. Row i and column i
                // mostly get different units, so this isn't a symmetric scaling. Without in_units
                // the loop ends before its first step.
                for (i64 i = 0; in_units && i < a.n(); ++i)
                    for (auto& [j, value] : a.rows[i])
                        value *= std::exp2(i * 37 % 40 - 20) * std::exp2(j * 53 % 40 - 20);
                SolverCaller solver(single);
                solver.pass(a);
                solver.pass(right_sides(a));
                ASSERT_EQ(solver.call(13), 0) << "type " << type << (in_units ? " in units" : "");
                EXPECT_EQ(solver.iparm[VOK_PDS_REPLACED_PIVOTS], 0);
                EXPECT_LT(backward_error(a, solver.x, solver.b), solver.tolerance()) << "type " << type;
            }
}

// Regular systems whose pivots would have to come from afar. `solved` says which must be solved nevertheless.
const struct {
    // Goes into the trace, so that a failure names its system.
    const char* name;
    SparseMatrix matrix;
    bool solved;
} hard_systems[] = {
    {"a flow with shuffled rows", shuffled(wind_matrix(VOK_PDS_REAL_GENERAL, 64)), true},
    {"a weaker one, whose factor overflows", shuffled(wind_matrix(VOK_PDS_COMPLEX_GENERAL, 128, 0.5)), false},
    {"waves", shifted_laplacian(VOK_PDS_REAL_INDEFINITE, 200, 202, 1), true},
    {"waves near resonance", shifted_laplacian(VOK_PDS_REAL_INDEFINITE, 100, 100, 1 + 1e-11), true},
    {"a grid without a diagonal", of_type(VOK_PDS_REAL_GENERAL, shifted_laplacian(VOK_PDS_REAL_INDEFINITE, 10, 13, 4)),
     true},
    {"the same in pairs", shifted_laplacian(VOK_PDS_REAL_INDEFINITE, 10, 13, 4), true}};

TEST(JudgedSolve, ASolutionIsGoodOrAnError)
{
    for (const bool single : {false, true})
        for (const auto& [name, a, is_solved] : hard_systems) {
            SCOPED_TRACE(testing::Message() << name << (single ? " in single precision" : ""));
            SolverCaller solver(single);
            // A value that the solver wouldn't report by itself here. Where the solve is refused
            // below, finding 0 shows that it was written and not just left over.
            solver.iparm[VOK_PDS_FAILING_ROW] = 77;
            solver.pass(a);
            solver.pass(right_sides(a, 2));
            // Factorisation and solve are separate calls, so that the test can tell which of them
            // refused. The first variable is complete before the second one is computed; if the
            // factorisation fails, its error stands for both and nothing is solved.
            const i64 factored = solver.call(12), error = factored == 0 ? solver.call(33) : factored;
            // Two outcomes pass: success, or VOK_PDS_SINGULAR for a system that isn't marked as
            // solved. Another error code fails the test for both kinds.
            EXPECT_TRUE(error == 0 || (error == VOK_PDS_SINGULAR && !is_solved)) << error;
            if (error == 0) {
                // Success has to be earned even by the systems that may be refused: whenever 0 is
                // returned, the residual of both right sides is checked.
                EXPECT_LT(residual(a, solver.x, solver.b), single ? 3e-3 : 1e-7);
            } else if (factored == 0) {
                // The factorisation went well and only the solution was refused, so there is no
                // row to blame.
                EXPECT_EQ(solver.iparm[VOK_PDS_FAILING_ROW], 0);
                // The factor stays, and whoever wants its solution as it is gets it.
                solver.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
                // Phase 33 doesn't factor again, so this is the same factor whose solution was
                // refused a moment ago. Now it comes back with 0, and the next check wants it
                // without a step of refinement.
                EXPECT_EQ(solver.call(33), 0);
                EXPECT_EQ(solver.iparm[VOK_PDS_STEPS_TAKEN], 0);
            }
        }
}

// Sends one contradictory system through six ways of solving, each switched on by one entry of
// iparm. Each has to return VOK_PDS_SINGULAR, to leave the solution where it belongs, and to
// report the same backward error as the test computes.
TEST(JudgedSolve, EveryRoadIsJudged)
{
    // A grid with closed ends, and a source without a sink.
    const SparseMatrix a = of_type(VOK_PDS_REAL_GENERAL, shifted_laplacian(VOK_PDS_REAL_INDEFINITE, 20, 21, 0, true));
    // Stays unchanged while the solver gets a copy. The road that writes x over b destroys that
    // copy, and the error below has to be measured against the original.
    Numbers b(a.n());
    // The columns of a closed grid sum up to 0, so that A x sums up to 0 for whatever x. This
    // right side sums up to 1, and so nothing solves it.
    b.back() = 1;
    const struct {
        const char* name;
        i64 place, value;
    } roads[] = {{"in memory", VOK_PDS_PARAMETERS_GIVEN, 0},
                 {"on disk", VOK_PDS_OUT_OF_CORE, 1},
                 {"over b", VOK_PDS_SOLUTION_OVER_B, 1},
                 {"transposed", VOK_PDS_TRANSPOSITION, 2},
                 {"with extended residuals", VOK_PDS_MOST_STEPS, -10},
                 {"with changed rows", VOK_PDS_CHANGED_ROWS, 1}};
    for (const auto& [name, place, value] : roads) {
        SCOPED_TRACE(name);
        SolverCaller solver;
        solver.pass(a);
        ASSERT_EQ(solver.call(12), 0);
        // The list of changed rows: their number, then a pair per row that begins with its index.
        // Here it is one row, number 7. Its values are the same as before, so that the answer
        // doesn't depend on the road.
        solver.perm = {1, 7, 0};
        solver.iparm[place] = value;
        // Has to come after the road's own value, since the first road names this very entry. The
        // road with -10 steps gets 1, so that its number of steps is read, and the other five get
        // 0.
        solver.iparm[VOK_PDS_PARAMETERS_GIVEN] = place == VOK_PDS_MOST_STEPS;
        // No backward error is negative, so the comparison at the end fails if the solver doesn't
        // write this entry.
        solver.iparm[VOK_PDS_BACKWARD_ERROR] = -1;
        solver.pass(b);
        // A factor on disk can't continue from the one that call(12) left in memory, so this road
        // runs through the phases from the analysis on. The others keep the analysis and begin at
        // the factorisation.
        ASSERT_EQ(solver.call(place == VOK_PDS_OUT_OF_CORE ? 13 : 23), VOK_PDS_SINGULAR);
        const Numbers& x = place == VOK_PDS_SOLUTION_OVER_B ? solver.b : solver.x;
        const double error = backward_error(a, x, b, place == VOK_PDS_TRANSPOSITION ? 2 : 0);
        // Shows that the refusal was right: the solution really is bad.
        EXPECT_GT(error, 1e-10);
        // The entry holds the bits of a float in an integer. It is cut to 32 bits and
        // reinterpreted, not converted. A float has about seven digits, hence a relative bound of
        // 1e-5 and no test for equality.
        EXPECT_NEAR(std::bit_cast<float>(i32(solver.iparm[VOK_PDS_BACKWARD_ERROR])), error, 1e-5 * error);
    }
}

// A pivot that counts is as small as the rounding errors of its neighbours. Every node has the voltage 1.
TEST(JudgedSolve, SmallPivotsThatCountAreMadeUpFor)
{
    for (const bool single : {false, true})
        for (const int type : matrix_types)
            for (const i64 islands : {1, 20, 500}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", islands " << islands << ", single " << single);
                const SparseMatrix a = weakly_tied_islands(type, islands, single ? 10 : 24, single ? 10 : 23);
                // A current of 1 into the first node is the whole load. The matrix is built so
                // that this lifts the voltage of each node to 1, which is what x is compared with.
                Numbers b(a.n());
                b[0] = 1;
                SolverCaller solver(single);
                solver.pass(a);
                solver.pass(b);
                EXPECT_EQ(solver.call(13), 0);
                EXPECT_LT(largest_difference(solver.x, Numbers(a.n(), 1)), 0.2);  // what rounding alone may do
                // A definite factor replaces no pivots. For the other types, both checks make sure
                // that the case is what it claims to be: pivots were replaced, and refinement had
                // to make up for it.
                if (is_definite(type)) continue;
                EXPECT_GT(solver.iparm[VOK_PDS_REPLACED_PIVOTS], 0);
                EXPECT_GT(solver.iparm[VOK_PDS_STEPS_TAKEN], 0);
            }
}

// Grids with closed ends have a free constant, so that nothing solves for a source without a sink. An equation that has
// nothing to do with them hides that no more than the small ones do, though its numbers are far larger.
TEST(JudgedSolve, ASystemWithoutASolutionIsAnError)
{
    // Counts the solves in which pivots were replaced. The loop skips the others, and without a
    // lower bound at the end it could pass without having checked a thing.
    int noticed = 0;
    for (const bool single : {false, true})
        for (const int type : matrix_types)
            for (const i64 side : {2, 3, 5, 8, 12, 17}) {
                SparseMatrix a = shifted_laplacian(VOK_PDS_REAL_INDEFINITE, side, side + 1, 0, true);
                a.type = type;
                // The vectors are sized for the extra equation before it exists. Neither has a
                // solution: on the closed grid, source sums up to 1 and even sums up to the number
                // of grid points, and neither sum is 0.
                Numbers source(a.n() + 1), even(a.n() + 1, 1);
                // The last point of the grid, since a.n() doesn't count the extra equation yet.
                // Moved below the push_back, this line would write to that equation instead.
                source[a.n() - 1] = 1;
                // The equation of its own gets a far larger number, so that an error measured
                // against the largest entry of b or x would look small on the grid.
                source.back() = single ? 1e2 : 1e6;
                // The index a.n() is read before the row is added, so the new entry 1 stands on
                // the diagonal, in a column that no other row uses.
                a.rows.push_back({{a.n(), 1}});
                for (const Numbers& b : {source, even}) {
                    SolverCaller solver(single);
                    solver.pass(a);
                    solver.pass(b);
                    const i64 error = solver.call(13);
                    // Where rounding left a pivot large enough to be kept, this test makes no
                    // claim.
                    if (solver.iparm[VOK_PDS_REPLACED_PIVOTS] == 0) continue;
                    ++noticed;
                    EXPECT_EQ(error, VOK_PDS_SINGULAR) << "type " << type << ", side " << side << ", single " << single;
                }
            }
    // Guards against an empty test: if too few solves replaced a pivot, the check in the loop
    // proved little.
    EXPECT_GT(noticed, 50);
}

// Nothing holds the block. With no pivot replaced, its solution leaves no more of the force than rounding may.
TEST(JudgedSolve, ABlockWithoutSupportsIsAnError)
{
    constexpr i64 side = 14;
    SparseMatrix a{VOK_PDS_REAL_INDEFINITE, decltype(a.rows)(side * side * side)};
    // i / step % side is the coordinate of i along one direction, and a value above 0 means that
    // there is a neighbour one step lower. With side = 14, i = 200 has the coordinates 4, 0 and 1,
    // so it is tied to 199 and to 4, but not to 186. Each link is thus made once. Nothing is added
    // to the diagonal beyond the ties, which leaves the block free to move.
    for (i64 i = 0; i < a.n(); ++i)
        for (const i64 step : {i64(1), side, side * side})
            if (i / step % side > 0) tie(a, i, i - step, 1);
    Numbers force(a.n());
    // A single force with nothing to balance it. The entries of b sum up to 1, while those of A x
    // sum up to 0.
    force[7] = 1;
    SolverCaller solver;
    solver.pass(a);
    solver.pass(force);
    EXPECT_EQ(solver.call(13), VOK_PDS_SINGULAR);
}

// A closed grid is judged as well beside islands, whose tiny pivots get replaced.
TEST(JudgedSolve, EquationsThatAreNotConnectedExcuseNothing)
{
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_GENERAL})
        for (i64 side = 3; side < 20; ++side) {
            // Built under the symmetric type and relabelled afterwards, so that both types see the
            // same entries.
            SparseMatrix closed = shifted_laplacian(VOK_PDS_REAL_INDEFINITE, side, side, 0, true);
            closed.type = type;
            // The source sits at the first point or at the one with index side. Either way the
            // closed grid gets an inflow of 1 and no outflow.
            for (const i64 place : {i64(0), side}) {
                SparseMatrix a = beside_islands(closed, 3);
                Numbers source(a.n());
                // A second source goes to the index right behind the size of the closed grid. The
                // islands thus have a solution of their own to find, whose size mustn't make the
                // contradiction in the grid look small.
                source[place] = source[closed.n()] = 1;
                SolverCaller solver;
                solver.pass(a);
                solver.pass(source);
                EXPECT_EQ(solver.call(13), VOK_PDS_SINGULAR) << "type " << type << ", side " << side;
            }
        }
}

// A random symmetric matrix, one row and column of which is there twice. Rounding errors hide that in few of them.
TEST(JudgedSolve, EquationsThatContradictEachOtherAreAnError)
{
    int unnoticed = 0;
    for (const int type : {VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL, VOK_PDS_REAL_INDEFINITE})
        for (unsigned seed = 1; seed <= 100; ++seed) {
            // Sizes run from 4 to 23, and the same seed gives the same size and matrix each time.
            const i64 n = 4 + seed % 20;
            std::mt19937 bits(seed);
            // Uniform in [-0.5, 0.5): 32 random bits times 2^-32, less one half.
            const auto random = [&] { return std::ldexp(double(bits()), -32) - 0.5; };
            std::vector<double> once(n * n);
            for (i64 i = 0; i < n; ++i) {
                // A sign plus a number in [-0.5, 0.5) puts the diagonal between 0.5 and 1.5 in
                // size, with either sign. That keeps it away from 0 without making the matrix
                // definite.
                once[i * n + i] = std::copysign(1, random()) + random();
                // Up to two partners per row, each written to both triangles at once so that the
                // matrix stays symmetric. A later draw may overwrite an earlier one, which does no
                // harm, and a draw that hits the diagonal is dropped.
                for (const i64 j : {i64(bits() % n), i64(bits() % n)})
                    if (j != i) once[i * n + j] = once[j * n + i] = random();
            }
            // One row and column more than in once. The indices below wrap around, n % n = 0, so
            // that the last row and column repeat the first. With n = 4, the entry (4, 2) is
            // once[0 * 4 + 2].
            SparseMatrix a{type, decltype(a.rows)(n + 1)};
            for (i64 i = 0; i <= n; ++i)
                for (i64 j = type < 0 ? i : 0; j <= n; ++j)
                    if (const double value = once[i % n * n + j % n]; value != 0) a.rows[i][j] = value;
            Numbers b = right_sides(a);
            // The last equation has the same left side as the first, but a right side that is
            // larger by a tenth. No x can satisfy both.
            b[n] = 1.1 * b[0];
            SolverCaller solver;
            solver.pass(a);
            solver.pass(b);
            // Counts what isn't refused, since rounding may turn the repeated row into one that
            // looks independent.
            unnoticed += solver.call(13) != VOK_PDS_SINGULAR;
        }
    // At most 6 of the 300 systems, 100 for each of three types.
    EXPECT_LE(unnoticed, 6);
}

// Substances that pass between four closed compartments. What flows in can't leave, and beside the fast exchanges that
// is as small as rounding errors. In other such systems x is so large that its own rounding errors hide it; those pass.
TEST(JudgedSolve, AClosedSystemWithAnInflowHasNoSteadyState)
{
    const struct {
        bool single;
        // The index of the compartment that gets an inflow of 1.
        i64 inflow;
        double rates[4][4];  // from one to the other
    } systems[] = {{true, 1, {{0, 1e-7, 0, 0}, {0, 0, 1e-7, 0}, {0, 0, 0, 1e-5}, {1e-5, 0, 1, 0}}},
                   {true, 2, {{0, 1e-3, 1e-9, 0}, {1e-5, 0, 1e-10, 1e-6}, {1e-10, 0, 0, 1e-10}, {1e-9, 0.1, 0, 0}}},
                   {false, 2, {{0, 1e-9, 0, 1e-11}, {0, 0, 1e-16, 1e-9}, {1e-16, 0, 0, 1e-17}, {0.01, 1, 1e-18, 0}}}};
    for (const auto& [single, inflow, rates] : systems) {
        SparseMatrix a{VOK_PDS_REAL_GENERAL, decltype(a.rows)(4)};
        for (i64 from = 0; from < 4; ++from)
            for (i64 to = 0; to < 4; ++to)
                if (const double rate = rates[from][to]; rate != 0) {
                    // What leaves a compartment stands on its diagonal, and the same amount
                    // arrives with a negative sign in the row of the other one. So each column
                    // sums up to 0 but for rounding, and the right side would have to do the same.
                    // With its single entry 1 it doesn't.
                    a.rows[from][from] += rate;
                    a.rows[to][from] -= rate;
                }
        Numbers b(a.n());
        b[inflow] = 1;
        SolverCaller solver(single);
        solver.pass(a);
        solver.pass(b);
        EXPECT_EQ(solver.call(13), VOK_PDS_SINGULAR) << (single ? "single" : "double") << ", into " << inflow;
    }
}

// Three nodes on springs, and rigid links between all of them, one of which follows from the others. Memory that was
// used before isn't 0.
TEST(JudgedSolve, ARedundantLinkDoesNoHarm)
{
    // Unknowns 0 to 2 are the nodes, and 3 to 5 the forces in the links.
    SparseMatrix a{VOK_PDS_REAL_SYMMETRIC_PATTERN, decltype(a.rows)(6)};
    // A spring ties its node to the ground, so it is on the diagonal alone. The stiffnesses 3, 1
    // and 2 sum up to 6.
    for (const auto& [node, spring] : {std::pair(0, 3), {1, 1}, {2, 2}}) a.set(node, node, spring);
    // Each link demands that its two ends move alike. The third, between 0 and 2, is the sum of
    // the first two, so the matrix is singular. It has solutions all the same, since the right
    // side asks for 0 in all three links.
    for (const auto& [link, from, to] : {std::tuple(3, 0, 1), {4, 1, 2}, {5, 0, 2}})
        for (const auto& [node, sign] : {std::pair(from, 1), {to, -1}}) {
            a.set(link, node, sign);
            a.set(node, link, sign);
        }
    for (const i64 transposed : {0, 1, 2}) {
        Numbers b(6);
        b[0] = 12;
        SolverCaller solver;
        solver.iparm[VOK_PDS_TRANSPOSITION] = transposed;
        solver.pass(a);
        solver.pass(b);
        // With glibc, new memory from malloc is now filled with the complement of this byte, 0x7f,
        // which read as doubles gives numbers near 1e306. A solver that takes fresh memory for
        // zeros then fails at once.
        mallopt(M_PERTURB, 0x80);
        // Expected and not asserted: an assertion would leave the test here, and the setting,
        // which holds for the whole process, would stay on for the tests after it.
        EXPECT_EQ(solver.call(13), 0) << transposed;
        mallopt(M_PERTURB, 0);
        // The rigid links make all nodes move together: 12 / (3 + 1 + 2) = 2. The forces in the
        // links aren't unique, so they are checked only through A x = b in the next line.
        for (i64 node = 0; node < 3; ++node) EXPECT_LT(std::abs(solver.x[node] - 2.0), 1e-12) << transposed;
        EXPECT_LT(largest_difference(a.times(solver.x), b), 1e-12) << transposed;
    }
}

// One pivot is replaced here, and the solution must be accurate all the same. The test follows one
// solver on: a second solve has to repeat the result, and new values under the old analysis have
// to get an accurate solution of their own.
TEST(JudgedSolve, SmallPivotsMayBeRight)
{
    const SparseMatrix a = diode_matrix(200);
    SparseMatrix changed = a;
    // Doubling each third column, beginning with the first, halves the unknowns that belong to it
    // and leaves the others alone. This gives a second system whose solution is known from the
    // first.
    for (auto& row : changed.rows)
        for (auto& [j, value] : row) value *= j % 3 == 0 ? 2 : 1;
    Numbers b(a.n());
    b[0] = 1;
    for (const bool on_disk : {false, true}) {
        SolverCaller solver;
        solver.iparm[VOK_PDS_OUT_OF_CORE] = on_disk;
        solver.pass(a);
        solver.pass(b);
        EXPECT_EQ(solver.call(13), 0);
        // Exactly one: were it 0, the test would no longer be about replaced pivots.
        EXPECT_EQ(solver.iparm[VOK_PDS_REPLACED_PIVOTS], 1);
        EXPECT_LT(backward_error(a, solver.x, b), 1e-9);
        const Numbers first = solver.x;
        EXPECT_EQ(solver.call(33), 0);
        // Equal to the last bit. Solving twice with the same factor mustn't depend on what the
        // first solve left behind.
        EXPECT_EQ(solver.x, first);

        solver.pass(changed);
        EXPECT_EQ(solver.call(23), 0);
        EXPECT_LT(backward_error(changed, solver.x, b), 1e-9);
        // Column 0 was doubled, so x[0] is half of what it is in the original system, which is 1.
        EXPECT_NEAR(solver.x[0].real(), 0.5, 1e-12);
    }
}

// The analysis has seen other values, as in Newton's method. Each solution is compared with one whose factor replaces
// no pivots from the start.
TEST(JudgedSolve, ADiodeIsSolvedWhateverDrivesIt)
{
    const SparseMatrix hard = diode_matrix(200, 1e16, 0.3), small = diode_matrix(74, 1e17, -1);
    const SparseMatrix before_hard = diode_matrix(200, 1e17, -5);
    // Each case gives the precision, the matrix that the analysis sees and the one that is
    // factored. In double precision the two differ. In single precision they are the same, and the
    // smaller matrix is difficulty enough.
    for (const auto& [single, before, a] : {std::tuple(false, before_hard, hard), {true, small, small}}) {
        // The second solver works in double precision in both cases and serves as the reference.
        SolverCaller solver(single), faithful;
        // Takes effect through VOK_PDS_PARAMETERS_GIVEN, which the loop below sets. With this
        // threshold, the reference keeps its tiny pivots where the default might replace them.
        faithful.iparm[VOK_PDS_SMALL_PIVOTS] = 30;
        for (const int place : {VOK_PDS_PARAMETERS_GIVEN, VOK_PDS_SCALING, VOK_PDS_MATCHING, VOK_PDS_PIVOTING})
            faithful.iparm[place] = 1;
        faithful.iparm[VOK_PDS_MOST_STEPS] = 10;
        solver.pass(before);
        EXPECT_EQ(solver.call(11), 0);
        solver.pass(a);
        faithful.pass(a);
        // Factors alone, so that the analysis stays the one that saw the other values. The
        // reference analyses the matrix that it factors.
        EXPECT_EQ(solver.call(22), 0);
        EXPECT_EQ(faithful.call(12), 0);
        // Unit vectors at each fifth unknown, which makes 40 right sides for the larger matrix and
        // 15 for the smaller.
        for (i64 i = 0; i < a.n(); i += 5) {
            Numbers b(a.n());
            b[i] = 1;
            solver.pass(b);
            faithful.pass(b);
            EXPECT_EQ(solver.call(33), 0) << "single " << single << ", " << i;
            EXPECT_EQ(faithful.call(33), 0);
            // The difference from a vector of zeros is the largest entry of x. Many bounds in this
            // file are made relative in this way.
            const double size = largest_difference(faithful.x, Numbers(a.n()));
            EXPECT_LE(largest_difference(solver.x, faithful.x), 0.01 * size) << "single " << single << ", " << i;
        }
    }
}

// A least-squares fit of a cubic to quarters of years, as one system for what it leaves and for its coefficients:
// [w I, V; V^T, 0]. The values are those of (year - 2001)^3 and a fourth difference, which no cubic comes near.
TEST(JudgedSolve, AFitNeedsNoCentredYears)
{
    constexpr i64 terms = 4;
    // (year - 2001)^3 multiplied out, beginning with the constant: -2001^3, 3 * 2001^2 = 12012003,
    // -3 * 2001 = -6003, and 1.
    constexpr double cubic[terms] = {-2001.0 * 2001 * 2001, 3.0 * 2001 * 2001, -3.0 * 2001, 1};
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL})
        for (const i64 quarters : {6, 12, 30})
            for (const double weight : {1e-4, 1.0}) {
                SparseMatrix a{VOK_PDS_REAL_INDEFINITE, decltype(a.rows)(quarters + terms)};
                Numbers b(a.n());
                for (i64 i = 0; i < quarters; ++i) {
                    // Four points a year from 2000 on: i = 1 is 2000.25, and i = 4 is 2001, where
                    // the cubic is 0.
                    const double year = 2000 + double(i) / 4;
                    a.set(i, i, weight);
                    // The columns hold 1, year, year^2 and year^3. Over so few years they are
                    // nearly multiples of one another, and their sizes run from 1 to 8e9. That is
                    // what makes the system hard.
                    for (i64 j = 0; j < terms; ++j) a.set(i, quarters + j, std::pow(year, j));
                    b[i] = std::pow(year - 2001, 3);
                }
                // The weights 1, -4, 6, -4, 1 give 0 when applied to five evenly spaced values of
                // a cubic. So this part is orthogonal to the columns of V, and the fit leaves it
                // over without changing a coefficient. That holds for either weight, and therefore
                // the expected coefficients are known exactly.
                for (const auto& [i, difference] : {std::pair(0, 1), {1, -4}, {2, 6}, {3, -4}, {4, 1}})
                    b[i] += difference;
                SolverCaller solver;
                solver.pass(of_type(type, a));
                solver.pass(b);
                EXPECT_EQ(solver.call(13), 0) << "type " << type << ", quarters " << quarters << ", weight " << weight;
                // Each coefficient is compared relative to itself, as they range from 1 to 8e9 in
                // size.
                for (i64 j = 0; j < terms; ++j)
                    EXPECT_LT(std::abs(solver.x[quarters + j] / cubic[j] - 1.0), 0.01)
                        << "type " << type << ", quarters " << quarters << ", weight " << weight;
            }
}

// Pivots as small as rounding errors may stay. Beside an x that they made huge, any residual looks small.
TEST(JudgedSolve, AnAnswerToRoundingErrorsIsAnError)
{
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_GENERAL})
        for (i64 side = 2; side < 30; ++side) {
            SparseMatrix a = shifted_laplacian(VOK_PDS_REAL_INDEFINITE, side, side, 0, true);
            a.type = type;
            Numbers source(a.n());
            source.back() = 1;
            SolverCaller solver;
            // Scaling, matching and pivoting are switched on by hand, because with
            // VOK_PDS_PARAMETERS_GIVEN the solver takes the entries as they stand.
            for (const int place : {VOK_PDS_PARAMETERS_GIVEN, VOK_PDS_SCALING, VOK_PDS_MATCHING, VOK_PDS_PIVOTING})
                solver.iparm[place] = 1;
            solver.iparm[VOK_PDS_MOST_STEPS] = 10;
            solver.iparm[VOK_PDS_SMALL_PIVOTS] = 16;
            solver.pass(a);
            solver.pass(source);
            // The source has no sink, so a refusal is the right answer and there is nothing left
            // to check.
            if (solver.call(13) == VOK_PDS_SINGULAR) continue;
            // If a solution is returned, it mustn't be one that pivots from rounding errors blew
            // up: the limit is 1 / epsilon, about 4.5e15.
            EXPECT_LT(largest_difference(solver.x, Numbers(a.n())), 1 / std::numeric_limits<double>::epsilon())
                << "type " << type << ", side " << side;
        }
}

// In the units of the scaling, points that huge entries hold are large. That excuses no error around them. The analysis
// sees no diagonal yet, so that pivots are replaced.
TEST(JudgedSolve, PrescribedValuesExcuseNoOthers)
{
    for (const bool single : {false, true})
        for (const int type : {VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL})
            for (const double huge : {1e14, 1e22, 1e30}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", huge " << huge << ", single " << single);
                SparseMatrix a = shifted_laplacian(VOK_PDS_REAL_INDEFINITE, 7, 8, 4);
                a.type = type;
                SolverCaller solver(single);
                solver.pass(a);
                // The analysis alone, on the matrix before its diagonal is filled in. Call 23
                // below keeps it, so that the order of elimination was chosen without knowing the
                // values that are factored.
                ASSERT_EQ(solver.call(11), 0);
                // Among the 56 points, those with i % 9 == 0 are held by a huge entry: 0, 9, 18
                // and so on up to 54. The others get 4. Even 1e30 fits into single precision.
                for (i64 i = 0; i < a.n(); ++i) a.set(i, i, i % 9 == 0 ? huge : 4);
                const Numbers expected(a.n(), 1);
                solver.pass(a);
                // The right side is made from a solution of ones, so that the held points get a
                // huge b and each unknown has the same size. An error around the held points then
                // shows up in full.
                solver.pass(a.times(expected));
                EXPECT_EQ(solver.call(23), 0);
                EXPECT_LT(largest_difference(solver.x, expected), single ? 1e-4 : 1e-12);
            }
}

// It mustn't spoil the others, whether it comes before them or after.
TEST(JudgedSolve, ARightSideWithoutASolutionStandsAlone)
{
    SparseMatrix a = shifted_laplacian(VOK_PDS_REAL_INDEFINITE, 14, 15, 4);
    a.type = VOK_PDS_REAL_GENERAL;
    // Taken before rows are added: the index of the first of two new unknowns.
    const i64 first = a.n();
    // Both rows say x[first] + x[first + 1] = b, so that they agree or contradict each other
    // depending on b alone. The grid isn't connected with them.
    for (int row = 0; row < 2; ++row) a.rows.push_back({{first, 1}, {first + 1, 1}});
    // Must come after the rows were added, so that the vectors are long enough for them.
    Numbers good = right_sides(a), bad(a.n());
    // Two equal entries make the pair consistent. In bad, the pair asks the same sum to be both 1
    // and 0.
    good[first] = good[first + 1] = 0;
    bad[first] = 1;
    // The column in which the good right side stands.
    for (const size_t place : {0, 1}) {
        Numbers b = place == 0 ? good : bad;
        b.insert(b.end(), place == 0 ? bad.begin() : good.begin(), place == 0 ? bad.end() : good.end());
        SolverCaller solver;
        solver.pass(a);
        solver.pass(b);
        // One bad column is enough for an error from the whole call. The solution of the other one
        // still has to be in x and to be right.
        EXPECT_EQ(solver.call(13), VOK_PDS_SINGULAR);
        // Columns follow one another in x, a.n() entries each.
        const auto x = solver.x.begin() + i64(place) * a.n();
        EXPECT_LT(residual(a, Numbers(x, x + a.n()), good), 1e-12) << "column " << place;
    }
}

// Flows from suppliers to consumers, [-D A^T; A 0], late in an optimisation: a few ways are used, and D is large on the
// others. One balance follows from the rest, but for rounding errors of much larger flows.
TEST(JudgedSolve, ARedundantEquationMayBeOffByRounding)
{
    constexpr i64 side = 5, ways = side * side;
    for (unsigned seed = 0; seed < 100; ++seed) {
        std::mt19937 bits(seed);
        const auto random = [&] { return bits() / 4294967296.0; };
        // The unknowns are 25 flows, then 5 balances of suppliers and 5 of consumers.
        SparseMatrix a{VOK_PDS_REAL_INDEFINITE, decltype(a.rows)(ways + 2 * side)};
        Numbers b(a.n());
        std::vector<double> flow(a.n()), sum(a.n());
        for (i64 way = 0; way < ways; ++way) {
            // About three in ten ways are used. They get a D between 1e-8 and 1e-6, the others one
            // between 1e3 and 1e5, so that the diagonal spans up to 13 decades.
            const bool is_used = random() < 0.3;
            a.set(way, way, -std::pow(10, is_used ? -6 - 2 * random() : 3 + 2 * random()));
            b[way] = random() * (is_used ? 1e-6 : 10);
            const double before = is_used ? 100 * random() : 1e-7, change = is_used ? 1e-6 * random() : 0;
            // Each way touches one supplier and one consumer. Way 7 belongs to supplier 7 / 5 = 1
            // and consumer 7 % 5 = 2, which are the rows 26 and 32.
            for (const i64 node : {ways + way / side, ways + side + way % side}) {
                a.set(way, node, 1);
                flow[node] += before;
                sum[node] += before + change;
            }
        }
        for (i64 node = ways; node < a.n(); ++node) {
            // Stores a zero explicitly, so that the balances have a diagonal entry in the pattern
            // though they have no value there.
            a.set(node, node, 0);
            // In exact numbers this is the sum of the changes. As the difference of two sums that
            // can reach hundreds, it keeps their rounding errors, near 1e-14. Suppliers and
            // consumers therefore don't add up to quite the same, and the redundant balance is off
            // by that much.
            b[node] = sum[node] - flow[node];
        }
        SolverCaller solver;
        solver.pass(a);
        solver.pass(b);
        EXPECT_EQ(solver.call(13), 0) << "seed " << seed;
        EXPECT_LT(largest_difference(a.times(solver.x), b), 1e-8) << "seed " << seed;
    }
}

// The pressure in a closed box: what flows into its cells sums up to 0 but for rounding errors. b is what has changed
// since the last step, and these come from the whole flow. As that comes to rest, they stay.
TEST(JudgedSolve, AClosedBoxMayLeakByRounding)
{
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL})
        for (i64 side = 8; side < 52; ++side) {
            // On larger grids the changes are smaller by another four decades, which brings them
            // closer to the rounding errors of the flows.
            const double most_change = side < 30 ? 1e-6 : 1e-10;
            SparseMatrix a = shifted_laplacian(VOK_PDS_REAL_INDEFINITE, side, side, 0, true);
            a.type = type;
            std::mt19937 bits(side);
            Numbers before(a.n()), b(a.n());
            for (const auto& [from, to] : grid_edges(side, side)) {
                // Even sides get random strengths on top of those of the plain grid, odd sides
                // keep the plain ones. Ties leave the column sums at 0, so the box stays closed in
                // both cases.
                if (side % 2 == 0) tie(a, from, to, bits() / 4294967296.0);
                const double flow = bits() / 4294967296.0, change = most_change * (bits() / 4294967296.0);
                before[from] -= flow;
                before[to] += flow;
                // Flow and change are added first and the flow is subtracted after the loop. The
                // order matters: adding up the changes alone would give a b that balances far
                // better, and nothing would be tested.
                b[from] -= flow + change;
                b[to] += flow + change;
            }
            // Takes away flows of about 1, so that b keeps changes of at most 1e-6 or 1e-10 and
            // rounding errors of about 1e-16 per cell.
            for (i64 i = 0; i < a.n(); ++i) b[i] -= before[i];
            SolverCaller solver;
            solver.pass(a);
            solver.pass(b);
            EXPECT_EQ(solver.call(13), 0) << "type " << type << ", side " << side;
            EXPECT_LT(largest_difference(a.times(solver.x), b), 1e-13) << "type " << type << ", side " << side;
        }
}

// Nothing flows in one of two closed boxes, but for rounding errors.
TEST(JudgedSolve, AClosedBoxMayBeAtRest)
{
    constexpr i64 side = 10, cells = side * side;
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL})
        for (const double noise : {1e-17, 1e-14, 1e-10}) {
            SparseMatrix a{type, decltype(a.rows)(2 * cells)};
            // Two copies of the same grid that aren't connected, each with a free constant of its
            // own.
            for (const auto& [from, to] : grid_edges(side, side))
                for (const i64 box : {i64(0), cells}) tie(a, box + from, box + to, 1 + from % 3);
            Numbers b(a.n());
            // The first box has a source and a sink that balance. The second gets the noise alone,
            // which strictly has no solution, but is tiny beside the flow in the first box and so
            // has to be accepted.
            b[5] = 1, b[cells - 5] = -1, b[cells + 7] = noise;
            SolverCaller solver;
            solver.pass(a);
            solver.pass(b);
            EXPECT_EQ(solver.call(13), 0) << "type " << type << ", noise " << noise;
            // What the second box gets can't be balanced and stays in the residual. The bound
            // therefore lies above the largest noise, 1e-10.
            EXPECT_LT(largest_difference(a.times(solver.x), b), 1e-9) << "type " << type << ", noise " << noise;
        }
}

TEST(JudgedSolve, ManyClosedBoxesMayLeakByRounding)
{
    // Eight unknowns per box and 8000 in all. The links below stay within a box, so that the
    // matrix has 1000 free constants.
    constexpr i64 boxes = 1000, cells = 8;
    for (const unsigned seed : {1, 2, 3, 4}) {
        SparseMatrix a{VOK_PDS_REAL_INDEFINITE, decltype(a.rows)(boxes * cells)};
        std::mt19937 bits(seed);
        const auto random = [&] { return bits() / 4294967296.0; };
        Numbers before(a.n()), b(a.n());
        // Adds a link with a strength between 1 and 1000, and a flow through it with a small
        // change. As in AClosedBoxMayLeakByRounding, the flow is taken away afterwards and leaves
        // its rounding errors in b.
        const auto link = [&](i64 i, i64 j) {
            tie(a, i, j, std::pow(10, 3 * random()));
            const double flow = random() - 0.5, change = 1e-3 * (random() - 0.5);
            before[i] -= flow;
            before[j] += flow;
            b[i] -= flow + change;
            b[j] += flow + change;
        };
        for (i64 i = 0; i < a.n(); ++i) {
            // A chain through the box, which connects its cells whatever the random links do.
            if (i % cells > 0) link(i, i - 1);
            // A second link to a random earlier cell, but not to the one just before, which the
            // chain has already. For i = 13, the fifth place in its box, 13 - 5 = 8 is the first
            // cell and 13 % 8 - 1 = 4 the number of choices: cells 8 to 11.
            if (i % cells > 2) link(i, i - i % cells + i64(bits() % (i % cells - 1)));
        }
        for (i64 i = 0; i < a.n(); ++i) b[i] -= before[i];
        SolverCaller solver;
        solver.pass(a);
        solver.pass(b);
        EXPECT_EQ(solver.call(13), 0) << "seed " << seed;
        // Any pressure may be added in a box: x can be large, and its rounding errors with it.
        EXPECT_LT(residual(a, solver.x, b), 1e-14) << "seed " << seed;
    }
}

// Nets of four resistors that hardly touch the ground: pivots near the rounding errors are real. A definite factor
// replaces none, and so knows the voltages.
SparseMatrix floating_nets(i64 nets, double weak, std::mt19937& bits)
{
    // Four nodes form a ring. The weak link from the first node of a net goes to a random node of
    // the net before, so the nets form a chain.
    constexpr i64 size = 4;
    SparseMatrix a{VOK_PDS_REAL_DEFINITE, decltype(a.rows)(nets * size)};
    for (i64 i = 0; i < a.n(); ++i) {
        // Each node has this path to the ground, and the first node gets a strong one at the end.
        // A net far down the chain reaches the ground through weak links or through these.
        a.rows[i][i] += 1e-12;
        // i / size * size is the first node of the net, and (i + 1) % size closes the ring: node 7
        // is tied to 4 + 0 = 4. The strengths lie between 1 and 1000.
        tie(a, i, i / size * size + (i + 1) % size, std::pow(10, 3 * (bits() / 4294967296.0)));
        if (i % size == 0 && i > 0) tie(a, i - 1 - i64(bits() % size), i, weak);
    }
    a.rows[0][0] += 1;
    return a;
}

// The same net is solved under three types. The definite factor gives the voltages, and the other
// two have to come within 30 percent of its largest one, although their pivots are near the
// rounding errors.
TEST(JudgedSolve, FloatingNetsGetTheirVoltages)
{
    for (unsigned seed = 1; seed <= 10; ++seed) {
        std::mt19937 bits(seed);
        SparseMatrix a = floating_nets(300, 1e-9, bits);
        Numbers b(a.n()), expected;
        // Draws from the generator that built the matrix, so that the node depends on the seed as
        // well.
        b[bits() % a.n()] = 1e-3;
        // The definite type must come first, because it fills in the voltages that the next two
        // are compared with. Its own comparison is with itself.
        for (const int type : {VOK_PDS_REAL_DEFINITE, VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_GENERAL}) {
            a.type = type;
            SolverCaller solver;
            solver.pass(a);
            solver.pass(b);
            EXPECT_EQ(solver.call(13), 0) << "type " << type << ", seed " << seed;
            if (is_definite(type)) expected = solver.x;
            EXPECT_LT(largest_difference(solver.x, expected), 0.3 * largest_difference(expected, Numbers(a.n())))
                << "type " << type << ", seed " << seed;
        }
    }
}

// What flows into each net is a little more than what flows out. No rounding error may hide that, and no closed box
// beside them that really leaks by one.
TEST(JudgedSolve, FloatingNetsGetNoOtherVoltagesUnnoticed)
{
    for (unsigned seed = 1; seed <= 200; ++seed)
        for (const i64 nets : {2, 3, 6})
            for (const i64 cells : {0, 4}) {
                std::mt19937 bits(seed);
                SparseMatrix a = floating_nets(nets, 1e-11, bits);
                const i64 first = a.n();
                // Adds the unknowns of the closed box behind the nets, or nothing when cells is 0.
                a.rows.resize(first + cells);
                Numbers b(a.n());
                // In each net, 1 flows into the first node and a little less out of the third,
                // which leaves 1e-10 that has to find its way to the ground.
                for (i64 i = 0; i < first; i += 4) {
                    b[i] = 1;
                    b[i + 2] = -1 + 1e-10;
                }
                // A chain of ties without a way to the ground. With no cells, the loop has no
                // steps.
                for (i64 i = first + 1; i < a.n(); ++i) tie(a, i - 1, i, 1);
                if (cells > 0) {
                    b[first] = 1;
                    // The box gets 1e-9 more than it gives away. This is a real contradiction, and
                    // ten times what is left over in a net.
                    b.back() = -1 + 1e-9;
                }
                for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_GENERAL}) {
                    a.type = type;
                    SolverCaller solver;
                    solver.pass(a);
                    solver.pass(b);
                    // An error is an honest answer here. What is tested is that a solution
                    // returned without one fits the nets.
                    if (solver.call(13) != 0) continue;
                    const double size = largest_difference(a.times(solver.x, 0, true), Numbers(a.n()));
                    Numbers image = a.times(solver.x), given = b;
                    // Cuts the closed box off on both sides, as its rows can't be satisfied. What
                    // the nets have to fulfil is then compared alone.
                    image.resize(first);
                    given.resize(first);
                    EXPECT_LT(largest_difference(image, given), 1e-13 * size)
                        << "type " << type << ", seed " << seed << ", " << nets << " nets, " << cells << " cells";
                }
            }
}

// A soft net with a stiff part. In units of the stiff rows, a whole current looks like a rounding error.
TEST(JudgedSolve, StiffPartsLoseNoCurrent)
{
    constexpr i64 side = 7;
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL})
        for (unsigned seed = 1; seed <= 20; ++seed)
            for (const double stiffness : {1e10, 1e12, 1e14, 1e16}) {
                SparseMatrix a{type, decltype(a.rows)(side * side)};
                std::mt19937 bits(seed);
                const i64 first = i64(bits() % 5);
                // Three columns of the grid, from column first to first + 2, and in them the lines
                // from first down to the last. As first is at most 4, the columns stay within the
                // 7 of the grid.
                const auto is_stiff = [&](i64 i) {
                    return std::min(i % side, i / side) >= first && i % side < first + 3;
                };
                // A link is stiff if both of its ends are. The others have strengths between 1 and
                // 2, also those that lead from the stiff part to the soft one.
                for (const auto& [from, to] : grid_edges(side, side))
                    tie(a, from, to, (1 + bits() / 4294967296.0) * (is_stiff(from) && is_stiff(to) ? stiffness : 1));
                // The first line of the grid is grounded, with a strength of 1 at each point. That
                // makes the matrix regular and gives the check at the end its meaning.
                for (i64 i = 0; i < side; ++i) a.rows[i][i] += 1;
                Numbers current(a.n());
                current[bits() % a.n()] = 1;
                SolverCaller solver;
                solver.pass(a);
                solver.pass(current);
                const i64 error = solver.call(13);
                // Up to a stiffness of 1e12 the solver has to succeed. Beyond that it may refuse,
                // but a solution that it returns is still checked.
                EXPECT_TRUE(error == 0 || stiffness > 1e12) << "type " << type << ", stiffness " << stiffness;
                if (error != 0) continue;
                // The current of 1 can leave through the first line alone, where each point passes
                // 1 * x to the ground. So these voltages have to sum up to 1, wherever the current
                // came in.
                const double grounded = std::accumulate(solver.x.begin(), solver.x.begin() + side, Number()).real();
                EXPECT_NEAR(grounded, 1, 0.1) << "type " << type << ", stiffness " << stiffness << ", seed " << seed;
            }
}

// A steel plate that nothing holds, beside a temperature. Its forces are as small beside its stiffness as rounding
// errors are beside the temperature. They must balance all the same.
TEST(JudgedSolve, OtherUnitsExcuseNoContradiction)
{
    constexpr i64 side = 8, plate = side * side;
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL})
        for (const i64 transposition : {0, 2})
            for (const double stiffness : {1e7, 1e11}) {
                SparseMatrix a{type, decltype(a.rows)(plate + 1)};
                // Ties alone, so the plate can move freely and its loads must sum up to 0.
                for (const auto& [from, to] : grid_edges(side, side)) tie(a, from, to, stiffness * double(1 + to % 3));
                a.rows[plate][plate] = 1;
                for (const bool balances : {false, true}) {
                    Numbers load(a.n());
                    // The loads on the plate are 1 and -1, or 1 and -0.99, which leaves 0.01 with
                    // nothing to bear it. The temperature of 300 in the same right side must not
                    // make that look small.
                    load[5] = 1, load[plate - 3] = balances ? -1 : -0.99, load[plate] = 300;
                    SolverCaller solver;
                    solver.iparm[VOK_PDS_TRANSPOSITION] = transposition;
                    solver.pass(a);
                    solver.pass(load);
                    EXPECT_EQ(solver.call(13), balances ? 0 : VOK_PDS_SINGULAR)
                        << "type " << type << ", transposition " << transposition << ", stiffness " << stiffness;
                }
            }
}

// Heat that flows away. The solution of a time step is the next one's right side, until it underflows.
TEST(JudgedSolve, HeatMayFadeToNothing)
{
    for (const bool single : {false, true}) {
        const double unit = single ? 1e6 : 1e20;
        // The matrix is unit * (11 I + ties), and each right side below is multiplied by unit,
        // which cancels. A step therefore shrinks the heat at least by a factor of 11.
        SparseMatrix a{VOK_PDS_REAL_GENERAL, decltype(a.rows)(20)};
        for (i64 i = 0; i < a.n(); ++i) {
            a.rows[i][i] += 11 * unit;
            if (i > 0) tie(a, i - 1, i, 0.7 * unit);
        }
        SolverCaller solver(single);
        solver.pass(a);
        ASSERT_EQ(solver.call(12), 0);
        Numbers heat(a.n(), single ? 1e-30 : 1e-290);
        // Runs until x has underflowed to 0 everywhere. From 1e-30 in single precision that takes
        // some fifteen steps, from 1e-290 in double precision some thirty.
        for (int step = 0; largest_difference(heat, Numbers(a.n())) > 0; ++step) {
            // Lifts the right side far above the range where numbers underflow, so that it is the
            // solution which fades and not b.
            for (Number& h : heat) h *= unit;
            solver.pass(heat);
            // An assertion ends the test at the first failure. Going on would feed a bad solution
            // back in as the next right side.
            ASSERT_EQ(solver.call(33), 0) << "single " << single << ", step " << step;
            heat = solver.x;
        }
    }
}

// A steel cantilever, clamped by multipliers, one of which comes twice.
SparseMatrix beam_with_a_support_too_many(i64 elements, double length, double stretching, double bending)
{
    // Each node has three unknowns: its shift along the beam, its deflection and its rotation. The
    // four multipliers come after those of all nodes.
    const i64 first = 3 * (elements + 1);  // of the multipliers
    SparseMatrix a{VOK_PDS_REAL_INDEFINITE, decltype(a.rows)(first + 4)};
    const double l = length, k = bending / (l * l * l);
    // The usual stiffness of a beam element with cubic deflection, for deflection and rotation at
    // both ends, still without the factor bending / length^3.
    const double stiffness[4][4] = {{12, 6 * l, -12, 6 * l},
                                    {6 * l, 4 * l * l, -6 * l, 2 * l * l},
                                    {-12, -6 * l, 12, -6 * l},
                                    {6 * l, 2 * l * l, -6 * l, 4 * l * l}};
    for (i64 at = 0; at < 3 * elements; at += 3) {
        // Stretching doesn't depend on bending, so it is a plain tie between the shifts of both
        // nodes.
        tie(a, at, at + 3, stretching / l);
        const i64 places[] = {at + 1, at + 2, at + 4, at + 5};
        for (int i = 0; i < 4; ++i)
            for (int j = 0; j < 4; ++j) a.rows[places[i]][places[j]] += k * stiffness[i][j];
    }
    // support % 3 gives 0, 1, 2 and 0 again: the shift of the first node is held twice. Both
    // multipliers do the same work, so the matrix is singular, but the displacements are still
    // unique.
    for (const i64 support : {0, 1, 2, 3}) a.set(support % 3, first + support, 1);
    return a;
}

// The shared support leaves the multipliers undetermined, and the displacements have to be right
// nevertheless, for beams of 5 to 100 in length.
TEST(JudgedSolve, ASupportMayComeTwice)
{
    constexpr double length = 0.1, bending = 2.1e6, force = 1e3;
    for (const i64 elements : {50, 400, 1000}) {
        const SparseMatrix a = beam_with_a_support_too_many(elements, length, 2.1e9, bending);
        Numbers load(a.n());
        load[3 * elements + 1] = force;
        SolverCaller solver;
        solver.pass(a);
        solver.pass(load);
        EXPECT_EQ(solver.call(13), 0) << elements << " elements";
        // The textbook deflection of a cantilever under a load at its tip, F L^3 / (3 E I), which
        // these elements meet exactly at their nodes. For 50 elements: 1000 * 5^3 / (3 * 2.1e6) =
        // 0.0198.
        const double deflection = force * std::pow(double(elements) * length, 3) / (3 * bending);
        EXPECT_NEAR(solver.x[3 * elements + 1].real() / deflection, 1, 1e-5) << elements << " elements";
    }
}

// Flows on a grid between weak springs, [d, B; B^T, -d]. With no pivot replaced, corrections by the same factor come to
// a halt far from the solution.
TEST(JudgedSolve, AStalledRefinementIsNoSolution)
{
    constexpr i64 side = 60, nodes = side * side;
    constexpr double d = 1e-9;
    const auto edges = grid_edges(side, side);
    SparseMatrix a{VOK_PDS_REAL_INDEFINITE, decltype(a.rows)(nodes + std::ssize(edges))};
    // The nodes come first with -d, then the edges with d. An edge sees the difference of its two
    // nodes, so the same value in all nodes gives 0 on the edges and -1e-9 times itself on the
    // nodes. That direction is barely held, and errors along it hardly show in the residual.
    for (i64 k = 0; k < a.n(); ++k) a.set(k, k, k < nodes ? -d : d);
    for (i64 e = 0; e < std::ssize(edges); ++e) {
        a.set(edges[e].first, nodes + e, 1);
        a.set(edges[e].second, nodes + e, -1);
    }
    std::mt19937 bits(9);
    Numbers expected(a.n());
    for (Number& x : expected) x = bits() / 4294967296.0 - 0.5;
    SolverCaller solver;
    solver.pass(a);
    // The right side comes from a known random solution, because a small residual alone would not
    // show how far x is from it.
    solver.pass(a.times(expected));
    ASSERT_EQ(solver.call(13), 0);
    EXPECT_LT(largest_difference(solver.x, expected), 1e-4);
}

// A chain that hangs on its softest spring. Where the first two springs bear nothing, their nodes stay at 0.
TEST(JudgedSolve, ExtendedResidualsGiveTheLastDigits)
{
    constexpr i64 n = 40;
    std::mt19937 bits(5);
    for (int chain = 0; chain < 100; ++chain)
        for (const bool single : {false, true})
            for (const int type : matrix_types) {
                // The softest spring has a power of 40, or 8 in single precision, which sets how
                // much the small digits of the others matter.
                const int softest = single ? 8 : 40;
                std::vector<double> pull(n + 1);
                // Whole numbers from -4 to 4. The extra entry at the end stays 0, as nothing pulls
                // beyond the last node. Odd chains begin at 2, so that the first two springs bear
                // nothing.
                for (i64 i = chain % 2 ? 2 : 0; i < n; ++i) pull[i] = int(bits() % 9) - 4;
                SparseMatrix a{type, decltype(a.rows)(n)};
                Numbers force(n), expected(n);
                long double place = 0;
                for (i64 i = 0; i < n; ++i) {
                    // The other springs have powers below half of the softest one's. Even with the
                    // largest factor, 15 * 2^-40 stays below 2^-19, so that the first spring
                    // really is the softest.
                    const int power = i == 0 ? softest : int(bits() % (softest / 2));
                    const double stiffness = std::ldexp(1 + int(bits() % 15), -power);
                    // The first spring hangs on the wall and so is on the diagonal alone. It
                    // assigns its value, which is right only because the tie of the second spring
                    // adds to the same entry later.
                    if (i == 0)
                        a.set(0, 0, stiffness);
                    else
                        tie(a, i - 1, i, stiffness);
                    // The force on a node is the difference of the pulls in the springs on both
                    // sides of it. These are small whole numbers, so that b is exact.
                    force[i] = pull[i] - pull[i + 1];
                    // The place of a node is the sum of how far the springs before it are
                    // stretched. It is summed up in long double and rounded once per node, so that
                    // the reference is better than what it judges.
                    expected[i] = double(place += pull[i] / (long double)stiffness);
                }
                SolverCaller solver(single);
                solver.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
                // A negative number asks for residuals in extended precision, as in the road with
                // extended residuals above, with up to 20 steps.
                solver.iparm[VOK_PDS_MOST_STEPS] = -20;
                solver.pass(a);
                solver.pass(force);
                EXPECT_EQ(solver.call(13), 0);
                // The residuals of doubles have 64 bits, which isn't enough for all digits of these chains.
                const double largest = largest_difference(expected, Numbers(n));
                EXPECT_LT(largest_difference(solver.x, expected) / largest, single ? 1e-7 : 1e-5)
                    << "type " << type << ", chain " << chain;
            }
}

// Flow through a closed porous box from one corner to the opposite one. The pressure is free but for a constant, and
// what rounding leaves of this must be no pivot. Beside pressures of 1e12, some boxes can't be told from leaking ones.
TEST(JudgedSolve, AClosedReservoirKeepsItsFlows)
{
    constexpr double flow = 1e-4;
    int refused = 0;
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_GENERAL})
        for (const i64 side : {3, 7, 14, 20})
            for (unsigned seed = 1; seed <= 50; ++seed) {
                const Edges faces = grid_edges(side, side);
                // The flows through the faces between cells come first, 2 * side * (side - 1) of
                // them, and then the pressures.
                const i64 first = std::ssize(faces);  // of the cells
                SparseMatrix a{type, decltype(a.rows)(first + side * side)};
                std::mt19937 bits(seed);
                for (i64 face = 0; face < first; ++face) {
                    // Resistances from 1e12 to 1e16, beside entries of 1 and -1 that link flows
                    // and pressures.
                    a.set(face, face, 1e12 * std::pow(10, 4 * (bits() / 4294967296.0)));
                    for (const auto& [cell, sign] : {std::pair(faces[face].first, -1), {faces[face].second, 1}}) {
                        a.set(face, first + cell, sign);
                        a.set(first + cell, face, sign);
                    }
                }
                Numbers wells(a.n());
                // What goes in at one corner comes out at the other, so that b sums up to 0 and a
                // solution exists, though its pressure is free by a constant.
                wells[first] = -flow;
                wells.back() = flow;
                SolverCaller solver;
                solver.pass(a);
                solver.pass(wells);
                // A refusal is counted and tolerated up to a limit: 30 of the 400 boxes.
                if (solver.call(13) != 0) {
                    ++refused;
                    continue;
                }
                const Numbers left = a.times(solver.x);
                // The rows of the cells say whether the flows balance. They have to do so within
                // one percent of what the wells move. The rows of the faces are in units of
                // pressure and aren't checked.
                for (i64 cell = first; cell < a.n(); ++cell)
                    EXPECT_NEAR(left[cell].real(), wells[cell].real(), 0.01 * flow) << "side " << side;
            }
    EXPECT_LE(refused, 30);
}

// The vector potential around a current loop on the edges of a cube's cells. One half of the cube is iron. Gradients
// are free, so that a third of all pivots is nothing but rounding errors.
TEST(JudgedSolve, AMagnetNeedsNoGauge)
{
    const struct {
        i64 cells, corner;
        double reluctivity, share_of_iron;
    } magnets[] = {{8, 1, 795774.7, 1e-3}, {4, 0, 2e3, 1e-5}, {4, 0, 5e2, 1e-5}, {4, 0, 3e8, 1e-6}};
    for (const auto& [cells, corner, reluctivity, share_of_iron] : magnets) {
        // step holds the distance between neighbouring nodes along x, y and z. node /
        // step[direction] % nodes is then the coordinate in that direction.
        const i64 nodes = cells + 1, step[] = {1, nodes, nodes * nodes};
        // Edges are numbered from 0 in the order in which they are found. Those that would leave
        // the cube are left out, which makes 3 * cells * nodes^2 of them: 300 for 4 cells.
        std::map<i64, i64> edge;  // by three times its first node, and its direction
        for (i64 node = 0; node < nodes * nodes * nodes; ++node)
            for (const i64 direction : {0, 1, 2})
                if (node / step[direction] % nodes < cells) edge.emplace(3 * node + direction, std::ssize(edge));
        for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL}) {
            SparseMatrix a{type, decltype(a.rows)(edge.size())};
            Numbers b(a.n());
            for (i64 node = 0; node < nodes * nodes * nodes; ++node)
                for (const i64 normal : {0, 1, 2}) {
                    const i64 u = (normal + 1) % 3, v = (normal + 2) % 3;
                    // Skips the faces that would reach out of the cube. It also means that the
                    // lookups below find existing edges. An unknown key would be added to the map
                    // with number 0 and spoil the matrix.
                    if (node / step[u] % nodes == cells || node / step[v] % nodes == cells) continue;
                    // The four edges around a face, with the sign telling whether the way around
                    // follows the edge or goes against it. A gradient sums up to 0 along such a
                    // loop, and so the matrix doesn't see it.
                    const std::pair<i64, int> loop[] = {{edge[3 * node + u], 1},
                                                        {edge[3 * (node + step[u]) + v], 1},
                                                        {edge[3 * (node + step[v]) + u], -1},
                                                        {edge[3 * node + v], -1}};
                    // The half with the smaller x is iron, whose reluctivity is smaller by the
                    // given share.
                    const double value = reluctivity * (node % nodes < cells / 2 ? share_of_iron : 1);
                    for (const auto& [i, sign] : loop) {
                        // The current is the sum of the loops around the three faces that begin at
                        // the node (corner, corner, corner). Being made of loops, it has no part
                        // along a gradient, and so the singular system has a solution.
                        if (node == corner * (step[0] + step[1] + step[2])) b[i] += sign;
                        // Adds value times the outer product of the loop with itself, which is
                        // symmetric and has no negative eigenvalue.
                        for (const auto& [j, other] : loop) a.rows[i][j] += value * sign * other;
                    }
                }
            SolverCaller solver;
            solver.pass(a);
            solver.pass(b);
            EXPECT_EQ(solver.call(13), 0) << "type " << type << ", " << cells << " cells, iron " << share_of_iron;
            EXPECT_LT(largest_difference(a.times(solver.x), b), 1e-7) << "type " << type << ", " << cells << " cells";
        }
    }
}

// A lattice girder with a load at its tip, whose other end is held by multipliers. Its solution leaves much of the load
// by rounding alone, which a second factor wouldn't change.
TEST(JudgedSolve, ASlenderGirderNeedsNoSecondFactor)
{
    // Two displacements per node, 12000 nodes, and one multiplier for each of the 12 displacements
    // at the held end.
    constexpr i64 length = 2000, height = 6, first = 2 * length * height;  // of the multipliers
    SparseMatrix a{VOK_PDS_REAL_INDEFINITE, decltype(a.rows)(first + 2 * height)};
    // A bar of stiffness 1 in the direction (x, y), which should have length 1. It resists only
    // the part of the displacement along itself, so what it adds is the outer product of (x, y,
    // -x, -y) with itself.
    const auto bar = [&](i64 from, i64 to, double x, double y) {
        const std::pair<i64, double> ends[] = {{2 * from, x}, {2 * from + 1, y}, {2 * to, -x}, {2 * to + 1, -y}};
        for (const auto& [i, one] : ends)
            for (const auto& [j, other] : ends) a.rows[i][j] += one * other;
    };
    // Nodes are numbered up each column and then along the girder, so that node + 1 is the one
    // above and node + height the one in the next column.
    for (i64 node = 0; node < length * height; ++node) {
        const bool has_next = node + height < length * height, has_upper = node % height + 1 < height;
        if (has_next) bar(node, node + height, 1, 0);
        if (has_upper) bar(node, node + 1, 0, 1);
        // Both diagonals of a panel, with the unit vectors (0.6, 0.8) and (0.6, -0.8).
        if (has_next && has_upper) {
            bar(node, node + height + 1, 0.6, 0.8);
            bar(node + 1, node + height, 0.6, -0.8);
        }
    }
    for (i64 held = 0; held < 2 * height; ++held) a.set(held, first + held, 1);
    Numbers load(a.n());
    // The last displacement before the multipliers: the vertical one of the topmost node at the
    // tip.
    load[first - 1] = 1;
    SolverCaller solver;
    solver.pass(a);
    solver.pass(load);
    EXPECT_EQ(solver.call(13), 0);
    // A wide bound, as rounding alone leaves this much of a load of 1 on so long a girder.
    EXPECT_LT(largest_difference(a.times(solver.x), load), 0.01);
    // The memory of the second factor, which is made with other pivoting. At 0, none was made.
    EXPECT_EQ((solver.state<double, i32>().slot().pivoting.bytes()), 0);
}

// A block that nothing holds: where A^T = A, or A^H = A, both share the factor that finds it out.
TEST(JudgedSolve, TheSameMatrixIsFactoredOnce)
{
    for (const int type : matrix_types) {
        // The second factor is for matrices whose first one can replace pivots, which a definite
        // one doesn't.
        if (is_definite(type)) continue;
        SparseMatrix a = shifted_laplacian(VOK_PDS_REAL_INDEFINITE, 9, 9, 0, true);
        a.type = type;
        Numbers b(a.n());
        // A source without a sink, so that each solve below fails and the solver has to look for a
        // better factor first.
        b[7] = 1;
        SolverCaller solver;
        solver.pass(a);
        solver.pass(b);
        ASSERT_EQ(solver.call(12), 0);
        i64 bytes[3];
        // The order matters, because the memory adds up: bytes[1] includes what was kept for A,
        // and bytes[2] also what was kept for A^H. Where a number doesn't grow, the factor was
        // shared.
        for (const i64 transposition : {0, 1, 2}) {
            solver.iparm[VOK_PDS_TRANSPOSITION] = transposition;
            EXPECT_EQ(solver.call(33), VOK_PDS_SINGULAR) << "type " << type;
            bytes[transposition] = solver::is_complex_type(type)
                                       ? solver.state<std::complex<double>, i32>().slot().pivoting.bytes()
                                       : solver.state<double, i32>().slot().pivoting.bytes();
        }
        const bool is_triangle = passes_triangle(type), is_complex = solver::is_complex_type(type);
        EXPECT_GT(bytes[0], 0) << "type " << type;
        // 1 asks for A^H. It is A itself for the real symmetric and the Hermitian types, but not
        // for the complex symmetric one. The type decides and not the values: these are symmetric
        // for the general types too, and a new factor is still expected.
        EXPECT_EQ(bytes[1] == bytes[0], is_triangle && type != VOK_PDS_COMPLEX_SYMMETRIC) << "type " << type;
        // 2 asks for A^T. For real types that is A^H, which has just been used, and for the
        // complex symmetric type it is A, which came first. For the Hermitian and the other
        // complex types it is a third matrix and needs a factor of its own.
        EXPECT_EQ(bytes[2] == bytes[1], !is_complex || type == VOK_PDS_COMPLEX_SYMMETRIC) << "type " << type;
    }
}

// A plate that loses its heat at one corner, and so slowly that rounding errors come near it. The sources are solved
// for together.
TEST(JudgedSolve, NoSourceKeepsAnotherFromItsSolution)
{
    constexpr i64 side = 9, sources = 4;
    constexpr double loss = 1e-11;
    for (const double conductivity : {150, 175, 200, 225, 250}) {
        SparseMatrix a{VOK_PDS_REAL_GENERAL, decltype(a.rows)(side * side)};
        for (i64 i = 0; i < a.n(); ++i) {
            if (i % side > 0) tie(a, i - 1, i, conductivity);
            if (i >= side) tie(a, i - side, i, conductivity);
        }
        // The only way out for the heat. Beside a diagonal of 300 or more it is just some hundred
        // times larger than the rounding error.
        a.rows[0][0] += loss;
        Numbers b(sources * a.n());
        // Four columns, with a source of 1 at the cells 40, 41, 42 and 43 in turn.
        for (i64 source = 0; source < sources; ++source) b[source * a.n() + a.n() / 2 + source] = 1;
        SolverCaller solver;
        solver.pass(a);
        solver.pass(b);
        EXPECT_EQ(solver.call(13), 0) << "conductivity " << conductivity;
        // All heat has to leave at cell 0, which loses loss * x[0]. So x[0] is 1e11 for each
        // source. The wide bound allows for rounding errors that come near the loss.
        for (i64 source = 0; source < sources; ++source)
            EXPECT_NEAR(solver.x[source * a.n()].real() * loss, 1, 0.3) << "source " << source;
    }
}

// Solutions that are as good as they can be, though their backward error looks bad in some rows.
TEST(JudgedSolve, RaisesNoFalseAlarm)
{
    SparseMatrix chain{VOK_PDS_REAL_GENERAL, decltype(chain.rows)(3000)};
    // With 4 on the diagonal and -1 beside it, the solution for a unit vector shrinks by 2 +
    // sqrt(3) = 3.73 per node. After about 570 of the 3000 nodes it is below the smallest double.
    for (i64 i = 0; i < chain.n(); ++i) {
        chain.set(i, i, 4);
        if (i > 0) {
            chain.set(i, i - 1, -1);
            chain.set(i - 1, i, -1);
        }
    }
    SparseMatrix star{VOK_PDS_REAL_GENERAL, decltype(star.rows)(30000)};
    // One node in the middle, linked to 29999 others: its row is full, and its diagonal is near
    // 30000 while the others are near 1.
    for (i64 i = 0; i < star.n(); ++i) {
        star.rows[i][i] += 0.01;
        if (i > 0) tie(star, i, 0, 1);
    }
    Numbers unit(chain.n()), ones(30 * 31, 1);
    unit[0] = 1;
    const SparseMatrix closed = shifted_laplacian(VOK_PDS_REAL_INDEFINITE, 30, 31, 0, true);
    // The last case multiplies a closed grid by a vector to get b. The matrix is singular, but
    // this b has a solution by construction.
    std::vector<std::tuple<const char*, SparseMatrix, Numbers>> cases = {
        {"x underflows", chain, unit},
        {"a long row", star, Numbers(star.n(), 1)},
        {"b is 0", wind_matrix(VOK_PDS_REAL_GENERAL, 20), Numbers(400)},
        {"singular, but consistent", closed, closed.times(right_sides(closed))},
    };
    for (const bool by_rows : {false, true}) {
        SparseMatrix a = wind_matrix(VOK_PDS_REAL_GENERAL, 20);
        Numbers b = right_sides(a);
        // The units 1, 1e100 and 1e-100 in turn.
        const auto size = [](i64 i) { return i % 3 == 1 ? 1e100 : i % 3 == 2 ? 1e-100 : 1; };
        for (i64 i = 0; i < a.n(); ++i) {
            for (auto& [j, value] : a.rows[i]) value *= size(by_rows ? i : j);
            // Scaling rows changes the equations, so b is scaled with them and x stays as it was.
            // Scaling columns changes the units of x and leaves b alone.
            if (by_rows) b[i] *= size(i);
        }
        cases.emplace_back(by_rows ? "rows in different units" : "columns in different units", a, b);
    }
    for (const auto& [name, a, b] : cases) {
        SolverCaller solver;
        solver.pass(a);
        solver.pass(b);
        EXPECT_EQ(solver.call(13), 0) << name;
    }

    // Two rods, held at one end and joined at each node. A gap between the free ends leaves all else at rest.
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_GENERAL})
        for (i64 nodes = 2; nodes <= 40; ++nodes) {
            // Three unknowns per node: the displacement of each rod and the force that joins them.
            SparseMatrix rods{type, decltype(rods.rows)(3 * nodes)};
            // The general type needs the mirrored entry as well, the symmetric one is given by its
            // upper triangle.
            const auto set = [&](i64 i, i64 j, double value) {
                rods.set(i, j, value);
                if (type == VOK_PDS_REAL_GENERAL) rods.set(j, i, value);
            };
            for (i64 node = 0; node < 3 * nodes; node += 3)
                for (const i64 rod : {0, 1}) {
                    // Rods of stiffness 1 and 3. Inner nodes have a spring on both sides, hence
                    // twice the stiffness on the diagonal, and the last node has one. The first
                    // node also has two, one of which leads to the support.
                    const double stiffness = rod == 0 ? 1 : 3;
                    set(node + rod, node + rod, node + 3 < 3 * nodes ? 2 * stiffness : stiffness);
                    if (node > 0) set(node + rod - 3, node + rod, -stiffness);
                    set(node + rod, node + 2, rod == 0 ? 1 : -1);
                }
            Numbers gap(rods.n());
            // The last equation asks the rods to end 1 apart, while at the other nodes they stay
            // together.
            gap.back() = 1;
            SolverCaller solver;
            solver.iparm[VOK_PDS_PARAMETERS_GIVEN] = solver.iparm[VOK_PDS_PIVOTING] = 1;
            solver.iparm[VOK_PDS_MOST_STEPS] = 10;
            solver.pass(rods);
            solver.pass(gap);
            EXPECT_EQ(solver.call(13), 0) << "type " << type << ", unscaled rods of " << nodes << " nodes";
            // At the last node the forces balance if u + 3 (u - 1) = 0, which gives u = 0.75 for
            // the soft rod and -0.25 for the stiff one. The node before feels no force then, so
            // the rest stays at 0.
            EXPECT_NEAR(solver.x[rods.n() - 3].real(), 0.75, 1e-10);
        }

    // What a unit vector reaches only by detours is tiny, in whatever units.
    for (unsigned seed = 1; seed <= 2000; ++seed) {
        const i64 n = 2 + seed % 31;
        SparseMatrix a = random_matrix(VOK_PDS_REAL_GENERAL, n, 2 * n, seed);
        std::mt19937 bits(seed);
        // Puts 1 or 2 on the whole diagonal of the random matrix.
        for (i64 i = 0; i < n; ++i) a.set(i, i, 1 + bits() % 2);
        // The first n are for rows, the rest for columns. Exponents from -200 to 199 give products
        // between 2^-400 and 2^398, well within the range of a double.
        std::vector<double> unit(2 * n);
        for (double& u : unit) u = std::ldexp(1, int(bits() % 400) - 200);
        for (i64 i = 0; i < n; ++i)
            for (auto& [j, value] : a.rows[i]) value *= unit[i] * unit[n + j];
        Numbers b(n);
        b[bits() % n] = 1;
        SolverCaller solver;
        solver.pass(a);
        solver.pass(b);
        EXPECT_EQ(solver.call(13), 0) << "seed " << seed;
    }

    const SparseMatrix a = wind_matrix(VOK_PDS_REAL_GENERAL, 20);
    Numbers b = right_sides(a, 3);
    // Stands in the second of three right sides. Nothing sensible can be solved for there, but
    // that comes from the input, and the call has to return 0.
    b[a.n() + 5] = NAN;
    SolverCaller solver;
    solver.pass(a);
    solver.pass(b);
    EXPECT_EQ(solver.call(13), 0);
}

// What the lenient measure forgives mustn't hide a solution that is no good.
TEST(JudgedSolve, UnitsDontHideABadSolution)
{
    SparseMatrix a = shuffled(wind_matrix(VOK_PDS_REAL_GENERAL, 64));
    // The odd and even columns differ by 100 decades, which makes the unknowns differ likewise.
    // The backward error is expected as small as without such units.
    for (auto& row : a.rows)
        for (auto& [j, value] : row) value *= j % 2 ? 1e50 : 1e-50;
    SolverCaller solver;
    solver.pass(a);
    solver.pass(right_sides(a));
    EXPECT_EQ(solver.call(13), 0);
    EXPECT_LT(backward_error(a, solver.x, solver.b), 1e-14);

    const SparseMatrix waves = waves_in_two_units();
    SolverCaller plain;
    // Scaling and matching stay off, so that the different units of the waves reach the factor as
    // they are.
    plain.iparm[VOK_PDS_PARAMETERS_GIVEN] = plain.iparm[VOK_PDS_PIVOTING] = 1;
    plain.iparm[VOK_PDS_MOST_STEPS] = 10;
    plain.iparm[VOK_PDS_SMALL_PIVOTS] = 16;
    plain.pass(waves);
    plain.pass(right_sides(waves));
    EXPECT_EQ(plain.call(13), 0);
    EXPECT_LT(backward_error(waves, plain.x, plain.b), 1e-7);

    // Without a scaling, the pivots beside a boundary by penalty look tiny, and are replaced.
    SparseMatrix penalty = shifted_laplacian(VOK_PDS_REAL_INDEFINITE, 12, 12, -1);
    for (i64 i = 0; i < 12; ++i) penalty.set(i, i, 1e30);
    SolverCaller blocks;
    blocks.iparm[VOK_PDS_BLOCKS] = 3;
    blocks.pass(penalty);
    // Made by multiplying a known vector with the matrix, so that the solution can be compared
    // itself. A residual would be dominated by the rows with 1e30.
    blocks.pass(penalty.times(right_sides(penalty)));
    EXPECT_EQ(blocks.call(13), 0);
    // Makes sure that the case is still the intended one, in which refinement had to make up for
    // replaced pivots.
    EXPECT_GT(blocks.iparm[VOK_PDS_REPLACED_PIVOTS], 0);
    EXPECT_LT(largest_difference(blocks.x, right_sides(penalty)), 1e-10);

    // Nor do blocks have one, so that units hide what replaced pivots did.
    for (unsigned seed = 1; seed <= 100; ++seed) {
        SparseMatrix a = grid_matrix(VOK_PDS_REAL_GENERAL, 6, 6, 1, 3);
        std::mt19937 bits(seed);
        const auto unit = [&] { return std::ldexp(1, int(bits() % 121) - 60); };
        Numbers x(a.n()), units(a.n());
        // The solution is the inverse of the unit of each column, so that x[j] * units[j] is 1 for
        // each unknown, however different they are in size.
        for (i64 j = 0; j < a.n(); ++j) x[j] = 1.0 / (units[j] = unit());
        for (auto& row : a.rows) {
            const double unit_of_row = unit();
            for (auto& [j, value] : row) value *= unit_of_row * units[j];
        }
        SolverCaller mixed;
        mixed.iparm[VOK_PDS_BLOCKS] = 3;
        mixed.pass(a);
        mixed.pass(a.times(x));
        // A refusal passes. A solution that is returned has to be right in each unknown by its own
        // measure, within one percent.
        if (mixed.call(13) != 0) continue;
        for (i64 j = 0; j < a.n(); ++j) EXPECT_LT(std::abs(mixed.x[j] * units[j] - 1.0), 0.01) << "seed " << seed;
    }

    // An equation of its own, with other units, says nothing about the others: wherever its row is, and whatever zeros
    // are stored beside it.
    SparseMatrix split = shuffled(wind_matrix(VOK_PDS_REAL_GENERAL, 64));
    Numbers loads = right_sides(split);
    // A row with a single entry in a new column. Together with the load of 1e-34 it gives x = 1e6,
    // from numbers that are far smaller than the others.
    split.rows.push_back({{split.n(), 1e-40}});
    loads.push_back(1e-34);
    SparseMatrix with_zeros = split, elsewhere = split;
    // Zeros that are stored connect the extra equation with the first one in the pattern, while
    // the values stay unconnected.
    with_zeros.set(0, split.n() - 1, 0);
    with_zeros.set(split.n() - 1, 0, 0);
    // Puts the extra row first, but its column stays last. The right side is swapped in the same
    // way.
    std::swap(elsewhere.rows.front(), elsewhere.rows.back());
    Numbers loads_elsewhere = loads;
    std::swap(loads_elsewhere.front(), loads_elsewhere.back());
    for (const auto& [matrix, b] : {std::pair(split, loads), {with_zeros, loads}, {elsewhere, loads_elsewhere}})
        for (const i64 transposed : {0, 2}) {
            SolverCaller beside;
            beside.iparm[VOK_PDS_TRANSPOSITION] = transposed;
            beside.pass(matrix);
            // The equations of A^T are the columns of A. These weren't swapped, so that the
            // transposed solve takes the loads in their old order.
            beside.pass(transposed ? loads : b);
            EXPECT_EQ(beside.call(13), 0);
            EXPECT_LT(backward_error(matrix, beside.x, beside.b, int(transposed)), 1e-14);
        }

    // Unknowns that are in no equation become huge.
    SparseMatrix hollow = shifted_laplacian(VOK_PDS_REAL_GENERAL, 12, 12, -1);
    // Removes the first 12 columns from each row. It relies on the entries of a row being sorted
    // by column. These unknowns are then in no equation, and the matrix is singular by its pattern
    // alone.
    for (auto& row : hollow.rows) row.erase(row.begin(), row.lower_bound(12));
    SolverCaller single(true);
    single.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
    single.iparm[VOK_PDS_MOST_STEPS] = 10;
    single.pass(hollow);
    single.pass(right_sides(hollow));
    EXPECT_EQ(single.call(13), VOK_PDS_SINGULAR);
}

// The first unknown is 1e30 / 1e-30 = 1e60, while single precision ends near 3.4e38. The input
// itself fits, so that the overflow happens in the solve and has to be reported there.
TEST(JudgedSolve, ASolutionThatOverflowsIsAnError)
{
    SolverCaller solver(true);
    solver.pass(SparseMatrix{VOK_PDS_REAL_GENERAL, {{{0, 1e-30}}, {{1, 1}}}});
    solver.pass(Numbers{1e30, 1});
    EXPECT_EQ(solver.call(13), VOK_PDS_SINGULAR);
}

// A boundary condition by penalty.
TEST(JudgedSolve, MarkedRowsKeepTheScaling)
{
    for (const int type : {VOK_PDS_REAL_GENERAL, VOK_PDS_REAL_INDEFINITE}) {
        SparseMatrix a = shifted_laplacian(type, 12, 12, -1);
        for (i64 i = 0; i < 12; ++i) a.set(i, i, 1e30);
        SolverCaller solver, whole;
        // Marks the last point of each group of 12, whose unknowns are the ones wanted from the
        // partial solve.
        for (i64 i = 0; i < a.n(); ++i) solver.perm.push_back(i % 12 == 11);
        solver.iparm[VOK_PDS_PARTIAL_SOLVE] = 3;
        // Both solvers get the same system, and the one without marks provides the reference.
        for (SolverCaller* caller : {&solver, &whole}) {
            caller->pass(a);
            caller->pass(right_sides(a));
            ASSERT_EQ(caller->call(13), 0);
            EXPECT_EQ(caller->iparm[VOK_PDS_REPLACED_PIVOTS], 0);
        }
        // Starts at 11 and goes on by 12, so it visits the marked unknowns alone. What the partial
        // solve leaves in the others isn't looked at.
        for (i64 i = 11; i < a.n(); i += 12) EXPECT_LT(std::abs(solver.x[i] - whole.x[i]), 1e-14);
    }
}

// A grid whose points are held by penalties, and a step of an optimisation: analysed with mild values, then factored
// with others.
TEST(JudgedSolve, NewValuesGetAScalingOfTheirOwn)
{
    // Each twelfth point, beginning with the first, has the penalty on its diagonal. With 4 there,
    // it is much like the others.
    const auto grid = [](int type, double penalty) {
        SparseMatrix a = shifted_laplacian(type, 12, 12, 0);
        for (i64 i = 0; i < a.n(); i += 12) a.set(i, i, penalty);
        return a;
    };
    const auto step = [](int type, double decades) {
        SparseMatrix a = saddle_point_matrix(type, 12, 12);
        // The first 144 entries are 10^(decades * e) with e from -8 to 8: 0 decades makes them all
        // 1, and 1 decade spreads them from 1e-8 to 1e8. The rest of the diagonal is slightly
        // negative, which makes the matrix indefinite.
        for (i64 i = 0; i < a.n(); ++i) a.set(i, i, i < 144 ? std::pow(10, decades * double(i * 37 % 17 - 8)) : -1e-8);
        return a;
    };
    for (const int type : matrix_types)
        for (const bool on_grid : {true, false}) {
            if (!on_grid && is_definite(type)) continue;
            SCOPED_TRACE(testing::Message() << "type " << type << (on_grid ? ", penalties" : ", optimisation"));
            const SparseMatrix mild = on_grid ? grid(type, 4) : step(type, 0),
                               hard = on_grid ? grid(type, 1e30) : step(type, 1);
            const Numbers b = right_sides(mild);
            SolverCaller solver, changed, fresh, schur[2];
            // Room for two factors at once, which mnum tells apart.
            solver.maxfct = 2;
            for (SolverCaller* const caller : {&solver, &changed}) {
                caller->pass(mild);
                ASSERT_EQ(caller->call(12), 0);
            }
            fresh.pass(hard);
            fresh.pass(b);
            ASSERT_EQ(fresh.call(13), 0);

            // Each factor keeps its scaling while another one has a different one.
            for (const auto& [number, a] : {std::pair(1, &hard), {2, &mild}, {1, &hard}, {1, &mild}, {1, &hard}}) {
                // The list gives factor 1 the hard values, then others, then the hard ones again,
                // with a factor 2 of the mild ones in between. At the end, 1 belongs to hard and 2
                // to mild.
                solver.mnum = number;
                solver.pass(*a);
                solver.pass(b);
                ASSERT_EQ(solver.call(23), 0);
                EXPECT_LT(backward_error(*a, solver.x, b), 1e-13);
            }
            const Numbers x = solver.x;
            // A solver that has gone through all these changes ends up where a new one gets at
            // once.
            EXPECT_LT(largest_difference(x, fresh.x), 1e-7 * largest_difference(x, Numbers(x.size())));
            // The values passed last are those of hard, while factor 2 was made from mild. Its
            // solution has to fit mild.
            solver.mnum = 2;
            ASSERT_EQ(solver.call(33), 0);
            EXPECT_LT(backward_error(mild, solver.x, b), 1e-13);

            // All rows change, then a few: the factor is the same to the bit.
            changed.iparm[VOK_PDS_CHANGED_ROWS] = 1;
            // The number of rows, then a pair for each of them: here all rows are announced as
            // changed, since the analysis saw mild and hard follows.
            changed.perm = {hard.n()};
            for (i64 i = 0; i < hard.n(); ++i) changed.perm.insert(changed.perm.end(), {i, 0});
            for (const double factor : {1.0, 1.25}) {
                SparseMatrix a = hard;
                // With the factor 1.0 this is hard itself. With 1.25, one entry in row 30 changes,
                // which is what the short list at the end of the loop announces for the second
                // round.
                a.set(30, 30, a.rows[30][30] * factor);
                changed.pass(a);
                changed.pass(b);
                ASSERT_EQ(changed.call(23), 0);
                // Back to the first factor, after the check above had switched to the second.
                solver.mnum = 1;
                solver.pass(a);
                solver.pass(b);
                ASSERT_EQ(solver.call(23), 0);
                EXPECT_EQ(changed.x, solver.x);
                changed.perm = {1, 30, 0};
            }

            for (SolverCaller& caller : schur) {
                caller.iparm[VOK_PDS_SCHUR] = 1;
                for (i64 i = 0; i < hard.n(); ++i) caller.perm.push_back(i % 12 == 11);
                // The first of the pair is analysed with the mild values and the second with the
                // hard ones. Both then factor the hard ones, so their complements have to agree.
                caller.pass(&caller == schur ? mild : hard);
                ASSERT_EQ(caller.call(11), 0);
                caller.pass(hard);
                // Room for the complement, which the factorisation writes to x: one row and column
                // for each marked unknown, and there are n / 12 of them.
                caller.x = Numbers(hard.n() / 12 * (hard.n() / 12));
                ASSERT_EQ(caller.call(22), 0);
            }
            const double size = largest_difference(schur[1].x, Numbers(schur[1].x.size()));
            EXPECT_LT(largest_difference(schur[0].x, schur[1].x), 1e-9 * size);
        }
}

// The factor of a matrix whose rows and columns come in other units than at its analysis needs no refinement.
TEST(JudgedSolve, NewValuesMayComeInOtherUnits)
{
    using Exponent = i64 (*)(i64 line, i64 range);  // of the unit of a row or column
    const Exponent none = [](i64, i64) -> i64 { return 0; },
                   of_rows = [](i64 i, i64 range) { return i * 37 % range - range / 2; },
                   of_columns = [](i64 j, i64 range) { return j * 53 % range - range / 2; },
                   one_large = [](i64 i, i64 range) { return i == 7 ? range : 0; },
                   one_small = [](i64 i, i64 range) { return i == 7 ? -range : 0; };
    const struct {
        const char* name;
        // Exponents of the units: those of the rows at the analysis, then those of rows and
        // columns at the factorisation.
        Exponent analysed, rows, columns;
        i64 range, range_in_single;
    } cases[] = {{"units of their own", none, of_rows, of_columns, 200, 40},
                 {"units that hardly differ", none, of_rows, none, 21, 21},
                 {"a row that underflows in the old units", one_large, one_small, none, 900, 90}};
    struct Kind {
        bool single;
        int type;
        bool constrained;
    };
    std::vector<Kind> kinds;
    for (const bool single : {false, true})
        for (const int type : matrix_types) {
            kinds.push_back({single, type, false});
            // Symmetric types that aren't definite are also tested on a saddle point matrix.
            if (passes_triangle(type) && !is_definite(type)) kinds.push_back({single, type, true});
        }
    for (const auto& [name, analysed, rows, columns, range, range_in_single] : cases)
        for (const auto [single, type, constrained] : kinds) {
            // A symmetric matrix gets the unit of a row on its column as well, so that its
            // exponents count twice. Half the range makes up for that: of 900, a symmetric type
            // takes 450, and the diagonal entry of row 7 changes by 2^(2 * 450) = 2^900, as in a
            // general matrix.
            const i64 both = single ? range_in_single : range, most = passes_triangle(type) ? (both + 1) / 2 : both;
            const SparseMatrix plain =
                constrained ? saddle_point_matrix(type, 12, 12) : shifted_laplacian(type, 12, 12, 0);
            const auto in_units = [&](Exponent of_row, Exponent of_column) {
                SparseMatrix a = plain;
                for (i64 i = 0; i < a.n(); ++i)
                    for (auto& [j, value] : a.rows[i])
                        value *= std::exp2(of_row(i, most) + (passes_triangle(type) ? of_row : of_column)(j, most));
                return a;
            };
            SCOPED_TRACE(testing::Message()
                         << name << ", type " << type << ", single " << single << ", constrained " << constrained);
            SolverCaller solver(single);
            solver.iparm[VOK_PDS_PARAMETERS_GIVEN] = solver.iparm[VOK_PDS_SCALING] = 1;
            solver.iparm[VOK_PDS_MATCHING] = constrained;  // for pivots that the zeros on the diagonal can't be
            // Analysis and first factor see the old units, and call 23 below keeps the analysis
            // for the new ones.
            solver.pass(in_units(analysed, none));
            ASSERT_EQ(solver.call(12), 0);
            const SparseMatrix a = in_units(rows, columns);
            Numbers expected(a.n(), 1);
            // The solution is the inverse of the unit of each column. In a symmetric matrix, that
            // is the unit of the row with the same number.
            for (i64 j = 0; j < a.n(); ++j) expected[j] /= std::exp2((passes_triangle(type) ? rows : columns)(j, most));
            solver.pass(a);
            solver.pass(a.times(expected));
            ASSERT_EQ(solver.call(23), 0);
            EXPECT_EQ(solver.iparm[VOK_PDS_REPLACED_PIVOTS], 0);
            // Brings each unknown back to 1, so that one bound can serve for them all.
            for (i64 j = 0; j < a.n(); ++j) solver.x[j] /= expected[j];
            EXPECT_LT(largest_difference(solver.x, Numbers(a.n(), 1)), single ? 1e-3 : 1e-12);
        }
}

// A slow flow, [m + viscosity, G; G^T, 0] on a staggered grid, where 1 / m is the length of a time step. The scaling of
// short steps leaves tiny pivots in long ones, though all rows and columns look even.
TEST(JudgedSolve, NewValuesKeepTheMatchedPivotsLarge)
{
    // Each of the two directions has 11 * 12 = 132 velocities on the faces between cells, and
    // there are 144 pressures.
    constexpr i64 cells = 12, half = (cells - 1) * cells;
    const auto flow = [](int type, double m) {
        SparseMatrix a{VOK_PDS_REAL_INDEFINITE, decltype(a.rows)(2 * half + cells * cells)};
        for (i64 k = 0; k < 2 * half; ++k) {  // those along x, then those along y
            // Position of a velocity along its own direction, 0 to 10, and across it, 0 to 11. The
            // same formula serves both directions, and only the cells that it touches differ.
            const i64 along = k % half % (cells - 1), across = k % half / (cells - 1);
            a.set(k, k, m + 4 * cells * cells);
            if (along + 2 < cells) a.set(k, k + 1, -cells * cells);
            if (across + 1 < cells) a.set(k, k + cells - 1, -cells * cells);
            for (const i64 side : {0, 1}) {
                // The two cells on both sides of the face. For k = 0, the first velocity along x,
                // they are 0 and 1. For k = 132, the first along y, they are 0 and 12.
                const i64 cell = k < half ? along + side + across * cells : across + (along + side) * cells;
                a.set(k, 2 * half + cell, (2 * side - 1) * cells);
            }
        }
        // The velocities see only differences of pressures, which leaves a constant free. This
        // entry fixes it and makes the matrix regular.
        a.set(2 * half, 2 * half, -1);
        a.type = type;
        return a;
    };
    for (const int type : {VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL})
        for (const std::vector<double>& masses : {std::vector{1e10, 1.}, {1., 1e10, 1e2, 1.}}) {
            SolverCaller solver(true);
            // The analysis sees the first mass alone. In one list it is 1e10, the short time step,
            // and in the other 1, and the later masses have to do with what was chosen for it.
            solver.pass(flow(type, masses[0]));
            ASSERT_EQ(solver.call(11), 0);
            for (const double m : masses) {
                const SparseMatrix a = flow(type, m);
                solver.pass(a);
                solver.pass(a.times(Numbers(a.n(), 1)));
                EXPECT_EQ(solver.call(23), 0) << "type " << type << ", m " << m;
                // One replaced pivot is tolerated, but not the many that an old scaling would
                // bring.
                EXPECT_LE(solver.iparm[VOK_PDS_REPLACED_PIVOTS], 1) << "type " << type << ", m " << m;
            }
        }
}

// S = A22 - A21 inv(A11) A12 has the units of the rows and columns of A22.
TEST(JudgedSolve, MarkedRowsMayHaveUnitsOfTheirOwn)
{
    for (const int type : {VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL, VOK_PDS_COMPLEX_SYMMETRIC_PATTERN,
                           VOK_PDS_COMPLEX_GENERAL}) {
        SparseMatrix a = grid_matrix(type, 9, 8);
        const auto unit_of_row = [](i64 i) { return std::ldexp(1.0, int(i * 37 % 200 - 100)); };
        const auto unit_of_column = [](i64 j) { return std::ldexp(1.0, int(j * 53 % 200 - 100)); };
        // The first is computed from the plain matrix and the second from the same one in other
        // units, because the end of the loop rescales it for the next round.
        Numbers complements[2];
        for (Numbers& complement : complements) {
            SolverCaller solver;
            // Marks the last of each 9 unknowns, 8 of 72, so that the complement has 8 * 8
            // entries.
            for (i64 i = 0; i < a.n(); ++i) solver.perm.push_back(i % 9 == 8);
            solver.iparm[VOK_PDS_SCHUR] = 1;
            solver.pass(a);
            solver.x = Numbers(8 * 8);
            ASSERT_EQ(solver.call(12), 0);
            EXPECT_EQ(solver.iparm[VOK_PDS_REPLACED_PIVOTS], 0) << "type " << type;
            complement = solver.x;
            for (i64 i = 0; i < a.n(); ++i)
                for (auto& [j, value] : a.rows[i]) value *= unit_of_row(i) * unit_of_column(j);
        }
        // Takes the units out again. Entry (i, j) of the complement belongs to row 9 * i + 8 and
        // column 9 * j + 8 of the matrix, and it is stored row by row. Powers of two make both
        // steps exact, so that a tight bound can follow.
        for (i64 i = 0; i < 8; ++i)
            for (i64 j = 0; j < 8; ++j) complements[1][i * 8 + j] /= unit_of_row(9 * i + 8) * unit_of_column(9 * j + 8);
        EXPECT_LT(largest_difference(complements[0], complements[1]), 1e-12) << "type " << type;
    }
}

}  // namespace
}  // namespace vok::test
