// The cluster solver through its entry, by both paths.
#include "cluster_solver/caller.hpp"
#include "layer/cluster_solver/central/central_path.hpp"

namespace vok::test {
namespace {

// A Caller on central keeps the path it starts with, spread switches by choose_spread_path, and
// on_disk only turns on VOK_PDS_OUT_OF_CORE. The values also index callers in
// SolveAllTypesAndOperations, so the road number in its trace is one of these.
enum Road { central, spread, on_disk };
using ClusterEntry = testing::TestWithParam<Road>;
INSTANTIATE_TEST_SUITE_P(Paths, ClusterEntry, testing::Values(central, spread, on_disk));

struct Caller : ClusterCaller {
    // The default road is read from the running TEST_P each time a Caller is made. GetParam fails
    // in a plain TEST, so code there has to pass the road itself, as SolveAllTypesAndOperations
    // does, or use ClusterCaller.
    explicit Caller(bool single = false, bool wide = false, Road road = ClusterEntry::GetParam())
        : ClusterCaller(single, wide)
    {
        if (road == spread) choose_spread_path();
        iparm[VOK_PDS_OUT_OF_CORE] = road == on_disk;
    }
};

// The systems take longer to make than to solve, so each goes down all roads.
TEST(AllPaths, SolveAllTypesAndOperations)
{
    int turn = 0;
    for (const int type : matrix_types)
        for (const auto& [single, wide] : {std::pair{false, false}, {false, true}, {true, false}, {true, true}}) {
            // turn % 4 is the place of the single and wide pair and turn / 4 that of the type, so
            // each type gets one large matrix, with another pair than the type before. Turn 5 is
            // the second pair of the second type, 1 == 1, and large; turn 6 gives 2 against 1 and
            // a grid.
            const bool large = turn % 4 == turn / 4 % 4;
            const SparseMatrix a = large ? wide_separator(type) : grid_matrix(type, 9, 7, 5);
            ++turn;
            Caller callers[] = {Caller(single, wide, central), Caller(single, wide, spread),
                                Caller(single, wide, on_disk)};
            // Only the first caller converts the matrix. The others copy its arrays, which fits
            // because the three differ in nothing but the road, so type and n have to be set by
            // hand for them.
            callers[0].pass(a);
            for (Caller& c : callers) {
                c.mtype = type;
                c.n = a.n();
                c.ia = callers[0].ia;
                c.ja = callers[0].ja;
                c.a = callers[0].a;
                ASSERT_EQ(c.call(12), 0) << type;
            }
            // The solves below run with the matrix arrays emptied, so phase 33 has to get by with
            // what phase 12 kept.
            for (Caller& c : callers) {
                c.ia.clear();
                c.ja.clear();
                c.a.clear();
            }
            for (const int operation : {0, 1, 2}) {
                // The second argument changes with type, flags and operation, to mix single and
                // many right sides. turn was already raised, so the first matrix has turn 1 and
                // its operations 0, 1 and 2 take places 1, 2 and 3: 3, 1 and 6.
                const Numbers x = right_sides(a, std::array{1, 3, 1, 6, 17}[(operation + turn) % 5]);
                // The right side is made from a chosen x with the same operation that the solver
                // is asked to undo, so x is the answer to compare with on each road.
                const Numbers b = a.times(x, operation);
                for (Caller& c : callers) {
                    SCOPED_TRACE(testing::Message() << "road " << &c - callers << ", type " << type << ", single "
                                                    << single << ", wide " << wide << ", operation " << operation);
                    c.iparm[VOK_PDS_TRANSPOSITION] = operation;
                    c.pass(b);
                    EXPECT_EQ(c.call(33), 0);
                    EXPECT_LE(c.distance_from(x), allowed_distance(c));
                }
            }
        }
}

TEST_P(ClusterEntry, TakesAllLayoutsAndBlocks)
{
    // Four layouts with five cuts make 20 turns. The other settings follow turn with different
    // periods, 2, 3, 4, 6, 7 and 9, so they mix without a loop for each. A new setting should get
    // its own period too, or it will only be seen together with another one.
    int turn = 0;
    for (const i64 layout : {0, 1, 2, 3})
        for (const Cut cut : {Cut::in_order, Cut::reversed, Cut::overlapping, Cut::copies, Cut::none_on_root}) {
            const int type = matrix_types[turn % 9];
            const i64 blocks = std::array{0, 3, -60}[turn % 3];
            SCOPED_TRACE(testing::Message() << "layout " << layout << ", cut " << int(cut) << ", type " << type);
            Caller c(turn % 4 == 3, turn % 2);
            c.cut = cut;
            c.iparm[VOK_PDS_LAYOUT] = layout;
            c.iparm[VOK_PDS_BLOCKS] = blocks;
            c.iparm[VOK_PDS_ZERO_BASED] = turn / 3 % 2;
            // Only layouts 0 and 2 take the solution over b; layout 3 with it is refused, as the
            // table of faults further down expects. Here that leaves turns 1, 3, 11 and 13.
            c.iparm[VOK_PDS_SOLUTION_OVER_B] = layout % 2 == 0 && turn % 2;
            c.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
            c.iparm[VOK_PDS_PIVOTING] = turn % 2;
            const System system(
                turn % 7 == 2 ? wide_separator(type, 3, 300) : grid_matrix(type, 7, 6, 2, blocks ? 3 : 1), 2);
            c.pass(system.a);
            c.a.clear();  // without scaling, the analysis needs no values
            EXPECT_EQ(c.call(11), 0);
            expect_solved(c, system, 23);
            ++turn;
        }
}

TEST_P(ClusterEntry, SolvesSystemsWithFewerRowsThanRanks)
{
    for (const i64 n : {1, 2, 5})
        for (const Cut cut : {Cut::reversed, Cut::copies}) {
            Caller c;
            c.cut = cut;
            c.iparm[VOK_PDS_LAYOUT] = 2;
            // For copies, the matrix has no edges, so its rows are independent of each other. The
            // reversed cut gets a chain of n rows instead, where neighbours on different ranks
            // depend on each other.
            expect_solved(c, System(cut == Cut::copies ? matrix_on(VOK_PDS_REAL_INDEFINITE, n, {})
                                                       : grid_matrix(VOK_PDS_REAL_GENERAL, n, 1)));
        }
    // Nothing is passed to this caller, neither a matrix nor a right side, and a full run still
    // has to return 0.
    Caller empty;
    empty.mtype = VOK_PDS_REAL_DEFINITE;
    EXPECT_EQ(empty.call(13), 0);
}

TEST_P(ClusterEntry, PivotsLikeOneProcessAndRefines)
{
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_HERMITIAN_INDEFINITE, VOK_PDS_COMPLEX_SYMMETRIC}) {
        // Nothing on the diagonal of the separator: its panels travel with 2x2 pivots.
        SparseMatrix a = wide_separator(type, 1, 300);
        // i ^ 1 pairs the rows 0 and 1, 2 and 3, up to 298 and 299, so the count has to stay even.
        // With a zero diagonal and 1000 between partners, neither row of a pair offers a pivot of
        // its own at first.
        for (i64 i = 0; i < 300; ++i) {
            a.set(i, i, 0);
            a.set(i, i ^ 1, 1000);
        }
        const System system(a);
        Caller c;
        // This caller goes through the solver without the cluster entry. Its pivot counts are the
        // reference: sharing the work among ranks must not change how many pivots are replaced,
        // positive or negative.
        SolverCaller alone;
        alone.pass(a);
        alone.call(12);
        c.pass(a);
        c.pass(system.b);
        EXPECT_EQ(c.call(13), 0);
        EXPECT_LE(c.distance_from(system.x), GetParam() == central ? 1e-12 : 1e-9);  // only that path has a matching
        for (const int place : {VOK_PDS_REPLACED_PIVOTS, VOK_PDS_POSITIVE_PIVOTS, VOK_PDS_NEGATIVE_PIVOTS})
            EXPECT_EQ(c.iparm[place], alone.iparm[place]) << type;

        // Steps don't refine.
        c.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
        EXPECT_EQ(c.call(33), 0);
        const Numbers whole = c.x;
        // The three partial solves have to give what one phase 33 gives. Each takes the x of the
        // one before as its b, so their order matters and x must be copied after each call.
        for (const i64 phase : {331, 332, 333}) {
            EXPECT_EQ(c.call(phase), 0);
            c.b = c.x;
        }
        EXPECT_LE(largest_difference(c.x, whole), 1e-13) << type;
    }

    // Pivots that were replaced make a poor solution.
    SparseMatrix a = grid_matrix(VOK_PDS_REAL_INDEFINITE, 12, 12);
    // The grid has rows 0 to 143. The two new rows hold nothing but the 1 that ties them together,
    // so both of their diagonal entries are zero, and with VOK_PDS_PIVOTING at 0 the factorization
    // has to replace pivots there.
    a.rows.resize(a.n() + 2);
    a.set(144, 145, 1);
    Caller c;
    c.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
    c.iparm[VOK_PDS_PIVOTING] = 0;
    c.iparm[VOK_PDS_SMALL_PIVOTS] = 5;
    c.iparm[VOK_PDS_MOST_STEPS] = -9;
    c.iparm[VOK_PDS_BACKWARD_ERROR] = -1;
    c.iparm[VOK_PDS_LAYOUT] = 3;
    expect_solved(c, System(a));
    EXPECT_GT(c.iparm[VOK_PDS_REPLACED_PIVOTS], 0);
    EXPECT_GT(c.iparm[VOK_PDS_STEPS_TAKEN], 1);
    // The error comes back as the bits of a float in an integer place. The -1 put there before the
    // call reads as a NaN, which is less than nothing, so a place that was left alone fails this
    // check.
    EXPECT_LT(std::bit_cast<float>(int32_t(c.iparm[VOK_PDS_BACKWARD_ERROR])), 1e-15);
    EXPECT_TRUE(same_everywhere(c.iparm[VOK_PDS_STEPS_TAKEN]));

    // A first column that is huge and needs no refinement, or is spoilt, doesn't keep the second from its own.
    for (const double factor : {1e20, double(NAN)}) {
        System system(a, 2);
        // Only the first column, the first 146 numbers, is changed. Its rows 144 and 145 become 0,
        // so the replaced pivots have nothing to spoil there, while the second column still needs
        // its steps.
        for (i64 i = 0; i < a.n(); ++i) system.b[i] *= i < 144 ? factor : 0;
        c.pass(system.b);
        c.iparm[VOK_PDS_TOLERANCE] = 14;
        c.iparm[VOK_PDS_BACKWARD_ERROR] = -1;
        EXPECT_EQ(c.call(33), 0);
        // The first column of x is overwritten with the expected one, whatever it was, so that the
        // distance below judges the second column alone.
        std::copy_n(system.x.begin(), a.n(), c.x.begin());
        EXPECT_LE(c.distance_from(system.x), 1e-12) << factor;
        EXPECT_LT(c.iparm[VOK_PDS_STEPS_TAKEN], 9);
        const float error = std::bit_cast<float>(int32_t(c.iparm[VOK_PDS_BACKWARD_ERROR]));
        EXPECT_TRUE(std::isnan(factor) ? std::isnan(error) : error <= 1e-14) << error;
    }
}

// Where replaced pivots leave a solution in doubt, the root factors alone, with pivots from anywhere.
TEST_P(ClusterEntry, SmallPivotsMayBeRight)
{
    // Both callers analyse the first matrix and factor the second, so whatever the analysis drew
    // from the values belongs to other numbers than those being factored.
    const SparseMatrix before = diode_matrix(200, 1e17, -5), a = diode_matrix(200, 1e16, 0.3);
    Numbers b(a.n());
    b[140] = 1;
    SolverCaller alone;
    Caller c;
    c.iparm[VOK_PDS_MOST_STEPS] = 10;
    const auto analyse_and_pass = [&](auto& caller) {
        caller.pass(before);
        EXPECT_EQ(caller.call(11), 0);
        caller.pass(a);
        caller.pass(b);
    };
    analyse_and_pass(alone);
    analyse_and_pass(c);
    EXPECT_EQ(alone.call(23), 0);
    // The difference from a vector of zeros is the largest magnitude in x, which makes the bound
    // below a relative one.
    const double size = largest_difference(alone.x, Numbers(a.n()));
    // Each 33 has to find the factor that the 23 before it left, and the second 23 has to replace
    // a factor that was already used.
    for (const i64 phase : {23, 33, 23, 33}) {
        EXPECT_EQ(c.call(phase), 0) << phase;
        EXPECT_LE(c.distance_from(alone.x), 1e-5 * size) << phase;
        EXPECT_GT(c.iparm[VOK_PDS_REPLACED_PIVOTS], 0);
    }
}

TEST_P(ClusterEntry, HandsOutABadSolutionWithAnError)
{
    // The last equation is 0 x = b.
    SparseMatrix a = grid_matrix(VOK_PDS_REAL_INDEFINITE, 12, 12);
    a.rows.push_back({{144, 0}});
    const System system(a, 2);
    // There are 145 rows and two right sides, so place 144 is the last row of the first column and
    // 289 that of the second. The 1 makes the last equation of the first column 0 x = 1, which has
    // no solution; the second column stays solvable.
    Numbers contradiction = system.b;
    contradiction[144] = 1;
    for (const auto& [layout, over_b] : {std::pair{0, 0}, {0, 1}, {1, 0}, {2, 0}, {2, 1}, {3, 0}}) {
        SCOPED_TRACE(testing::Message() << "layout " << layout << ", over b " << over_b);
        Caller c;
        SolverCaller alone;
        // Both callers start from the same values, the 77 included, so the comparison below also
        // notices when only one of them writes the failing row.
        for (SolverCaller* const caller : {static_cast<SolverCaller*>(&c), &alone}) {
            caller->iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
            caller->iparm[VOK_PDS_MOST_STEPS] = 5;
            caller->iparm[VOK_PDS_BACKWARD_ERROR] = -1;
            caller->iparm[VOK_PDS_FAILING_ROW] = 77;
        }
        c.iparm[VOK_PDS_LAYOUT] = layout;
        c.iparm[VOK_PDS_SOLUTION_OVER_B] = over_b;
        c.pass(a);
        c.pass(contradiction);
        alone.pass(a);
        alone.pass(contradiction);
        EXPECT_EQ(alone.call(13), VOK_PDS_SINGULAR);
        EXPECT_EQ(c.call(13), VOK_PDS_SINGULAR);
        EXPECT_LE(c.distance_from(alone.x), 1e-12);
        for (const int place : {VOK_PDS_REPLACED_PIVOTS, VOK_PDS_FAILING_ROW})
            EXPECT_EQ(c.iparm[place], alone.iparm[place]) << place;
        EXPECT_TRUE(same_everywhere(c.iparm[VOK_PDS_STEPS_TAKEN]));
        const auto error = [](const SolverCaller& caller) {
            return std::bit_cast<float>(int32_t(caller.iparm[VOK_PDS_BACKWARD_ERROR]));
        };
        EXPECT_NEAR(error(c), error(alone), 1e-6);

        // The factor stays.
        Numbers x = system.x;
        // With system.b the last equation is 0 x = 0 and any value would do. The solver is
        // expected to give 0 for that unknown in both columns, not the number from which b was
        // made.
        for (const i64 i : {144, 289}) x[i] = 0;
        c.pass(system.b);
        EXPECT_EQ(c.call(33), 0);
        EXPECT_LE(c.distance_from(x), 1e-12);
    }
}

// Where pivots that count were replaced, GMRES goes on across the ranks; and new values get their own scaling.
TEST_P(ClusterEntry, SolvesCircuitsAndValuesThatChange)
{
    for (const int type : {VOK_PDS_REAL_GENERAL, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_HERMITIAN_INDEFINITE}) {
        const SparseMatrix circuit = weakly_tied_islands(type, 200, 21, 23);
        const Numbers ones(circuit.n(), 1), b = circuit.times(ones);
        Caller c;
        c.iparm[VOK_PDS_LAYOUT] = 3;
        c.iparm[VOK_PDS_MOST_STEPS] = 10;
        c.pass(circuit);
        c.pass(b);
        EXPECT_EQ(c.call(13), 0) << type;
        EXPECT_LT(largest_difference(c.x, ones), 0.05) << type;
        EXPECT_GT(c.iparm[VOK_PDS_STEPS_TAKEN], 0);

        const SparseMatrix mild = shifted_laplacian(type, 12, 12, 0);
        SparseMatrix held = mild;
        // Every twelfth row, 0, 12 and so on up to 132, gets a diagonal of 1e30. The analysis and
        // first factor come from mild, so phase 23 meets held, and then mild again, with scaling
        // that must follow the new values.
        for (i64 i = 0; i < held.n(); i += 12) held.set(i, i, 1e30);
        const Numbers loads = right_sides(mild);
        Caller later;
        later.iparm[VOK_PDS_LAYOUT] = 3;
        later.iparm[VOK_PDS_MOST_STEPS] = 10;
        later.pass(mild);
        EXPECT_EQ(later.call(12), 0);
        for (const bool is_held : {true, false}) {
            const SparseMatrix& a = is_held ? held : mild;
            later.pass(a);
            later.pass(loads);
            const i64 error = later.call(23);
            // A refusal is accepted only for held and only off the central path. The loop then
            // goes on to mild, which has to be solved even after that failure.
            if (GetParam() != central && is_held && error == VOK_PDS_SINGULAR) continue;  // these don't scale
            EXPECT_EQ(error, 0) << type;
            EXPECT_LT(backward_error(a, later.x, loads), 1e-13) << type;
        }
    }
}

TEST_P(ClusterEntry, JudgesRowsByTheirUnits)
{
    // Solutions that fade until they underflow, in the rows of each rank, and a poor one beside larger unknowns.
    SparseMatrix chain = grid_matrix(VOK_PDS_REAL_GENERAL, 3000, 1);
    for (auto& row : chain.rows)
        for (auto& [j, value] : row) value *= 1e100;  // so that the residuals of these rows don't underflow too
    const SparseMatrix waves = waves_in_two_units();
    Numbers units(10 * chain.n());
    // Each of the ten columns has one load, 300 rows further down than in the column before:
    // column 2 has it at 2 * 3000 + 600, its row 600. So the solutions fade from sources spread
    // over the chain. The load is 1e100 to match the scaled rows.
    for (i64 c = 0; c < 10; ++c) units[c * chain.n() + c * 300] = 1e100;
    for (const auto& [a, b] : {std::pair{chain, units}, {waves, right_sides(waves)}}) {
        Caller c;
        c.iparm[VOK_PDS_PARAMETERS_GIVEN] = c.iparm[VOK_PDS_PIVOTING] = 1;
        c.iparm[VOK_PDS_MOST_STEPS] = 10;
        c.iparm[VOK_PDS_SMALL_PIVOTS] = 16;
        c.iparm[VOK_PDS_LAYOUT] = 3;
        c.pass(a);
        c.pass(b);
        EXPECT_EQ(c.call(13), 0);
        // A matrix of type VOK_PDS_REAL_GENERAL, as chain is, is judged by the return value of the
        // call alone.
        EXPECT_LT(a.type == VOK_PDS_REAL_GENERAL ? 0 : backward_error(a, c.x, b), 1e-7);
    }
}

TEST_P(ClusterEntry, AFactorThatOverflowsIsAnError)
{
    SparseMatrix star{VOK_PDS_REAL_GENERAL, decltype(star.rows)(200)};
    for (i64 i = 0; i < star.n(); ++i) {
        // Eliminating any other row i takes 1e302 / 1e292 * 1e302 = 1e312 from the entry of row 0,
        // beyond the largest double of about 1.8e308. The diagonal is set after the border, since
        // for i = 0 both write the same entry and 1e292 must win.
        star.rows[i][0] = star.rows[0][i] = 1e302;
        star.rows[i][i] = 1e292;
    }
    for (const SparseMatrix& a : {star, overflowing_hubs(VOK_PDS_REAL_INDEFINITE, false)}) {
        Caller c;
        c.iparm[VOK_PDS_PARAMETERS_GIVEN] = c.iparm[VOK_PDS_PIVOTING] = 1;
        c.pass(a);
        EXPECT_EQ(c.call(12), VOK_PDS_SINGULAR);
        EXPECT_GT(c.iparm[VOK_PDS_FAILING_ROW], 0);
    }
}

TEST_P(ClusterEntry, KeepsSeveralFactorsAndTakesANewMatrix)
{
    const System first(matrix_on(VOK_PDS_REAL_SYMMETRIC_PATTERN, 400, grid_edges(20, 20), 1, 1)),
        second(matrix_on(VOK_PDS_REAL_SYMMETRIC_PATTERN, 400, grid_edges(20, 20), 1, 2));
    Caller c;
    c.maxfct = 2;
    c.iparm[VOK_PDS_LAYOUT] = 1;
    expect_solved(c, first);
    c.mnum = 2;
    // maxfct leaves room for a second factor, but none was made yet, so solving with it is
    // refused. The phase 23 that follows makes it from the analysis done for the first, and must
    // leave the first factor usable for the 33 after it.
    EXPECT_EQ(c.call(33), VOK_PDS_BAD_ARGUMENT);
    expect_solved(c, second, 23);
    c.mnum = 1;
    expect_solved(c, first, 33);
    expect_solved(c, second, 23);
    expect_solved(c, System(grid_matrix(VOK_PDS_HERMITIAN_INDEFINITE, 11, 6)));
    EXPECT_EQ(c.call(VOK_PDS_RELEASE), 0);
    EXPECT_EQ(c.pt[0], nullptr);
}

TEST_P(ClusterEntry, ATriangleMayGetItsDiagonalAfterTheAnalysis)
{
    const System system(grid_matrix(VOK_PDS_REAL_INDEFINITE, 7, 7));
    SparseMatrix hollow = system.a;
    // The 49 rows lose their diagonal entry in rows 0, 2 and so on up to 48. Phase 23 then brings
    // entries that the analysis never saw in the pattern, and has to take them.
    for (i64 i = 0; i < hollow.n(); i += 2) hollow.rows[i].erase(i);
    Caller c;
    c.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
    c.iparm[VOK_PDS_LAYOUT] = 2;
    c.pass(hollow);
    EXPECT_EQ(c.call(11), 0);
    expect_solved(c, system, 23);
}

TEST_P(ClusterEntry, ValuesMayBeMissingUntilTheFactorization)
{
    const System system(grid_matrix(VOK_PDS_REAL_GENERAL, 7, 7));
    SparseMatrix blank = system.a;
    for (auto& [j, value] : blank.rows[20]) value = 0;
    for (const i64 layout : {0, 1}) {
        Caller c;
        c.iparm[VOK_PDS_LAYOUT] = layout;
        c.pass(blank);
        // Only that path has a matching.
        EXPECT_EQ(c.call(12), GetParam() == central ? VOK_PDS_SINGULAR : 0);
        // An analysis alone must accept the row of zeros on each road, also right after a phase 12
        // that failed. The true values arrive only with phase 23.
        EXPECT_EQ(c.call(11), 0);
        expect_solved(c, system, 23);
    }
}

TEST_P(ClusterEntry, AllHearOfABadPivotOrAStop)
{
    const System system(wide_separator(VOK_PDS_REAL_DEFINITE));
    Caller c;
    expect_solved(c, system);
    for (const i64 row : {0, 140, 280, 419, 420, 460, 500, 547}) {
        // In this layout the root holds the matrix, so only it flips the sign of the row's first
        // entry, the diagonal of the stored triangle. A negative diagonal can't belong to a
        // definite matrix. Yet each rank must report the row, counted from 1: 141 for row 140.
        if (own_rank() == 0) c.a[c.ia[row] - 1] *= -1;
        EXPECT_EQ(c.call(22), VOK_PDS_SINGULAR);
        if (own_rank() == 0) c.a[c.ia[row] - 1] *= -1;
        EXPECT_EQ(c.iparm[VOK_PDS_FAILING_ROW], row + 1);
    }
    EXPECT_EQ(c.call(33), VOK_PDS_BAD_ARGUMENT);
    // A progress function that returns something other than 0 stops the call; this one does so
    // once a text contains "Clusters". The setting outlives the call, so it has to be taken back
    // before the last solve.
    vok_serv_set_progress(
        [](int32_t, int32_t, const char* text) -> int32_t { return !!std::strstr(text, "Clusters"); });
    EXPECT_EQ(c.call(22), VOK_PDS_STOPPED);
    vok_serv_set_progress(nullptr);
    expect_solved(c, system, 23);
}

TEST_P(ClusterEntry, AllRefuseWhatIsWrongOnOneRankAndTheRootTellsWhy)
{
    // spoil changes one argument on the last rank only, and reason is a part of the message that
    // the root has to print. The numbers in it fit a matrix of 81 rows counted from 1.
    struct Fault {
        void (*spoil)(ClusterCaller&);
        const char* reason;
    };
    // A lone rank has no other to disagree with, so there the last fault has to be a value that is
    // wrong by itself.
    const bool alone = rank_count() == 1;
    const Fault faults[] = {
        {[](ClusterCaller& c) { --c.iparm[VOK_PDS_LAST_OWN_ROW]; }, "row 81, counted from 1, is between"},
        {[](ClusterCaller& c) { ++c.iparm[VOK_PDS_LAST_OWN_ROW]; }, " and 82, which is no range of the rows 1 to 81"},
        {[](ClusterCaller& c) { c.ja.back() = 82; }, "row 81 has an entry in column 82"},
        {[](ClusterCaller& c) { c.ja.back() = 1; }, "row 81 has an entry below the diagonal"},
        {[](ClusterCaller& c) { c.ia[1] = c.ia[2] + 1; }, "ends before it starts"},
        {[](ClusterCaller& c) { c.a.back() = NAN; }, "row 81 has a NaN or an infinity in column 81"},
        {[](ClusterCaller& c) { c.a = Numbers(); }, "a is a null pointer"},
        {[](ClusterCaller& c) { c.x = Numbers(); }, "x is a null pointer"},
        {[](ClusterCaller& c) { std::fill_n(c.pt, 64, &c); }, "pt was never set"},
        {[](ClusterCaller& c) { c.iparm[VOK_PDS_LAYOUT] = 4; }, "iparm[VOK_PDS_LAYOUT] is 4"},
        {[](ClusterCaller& c) {
             c.iparm[VOK_PDS_LAYOUT] = 3;
             c.iparm[VOK_PDS_SOLUTION_OVER_B] = 1;
         },
         "iparm[VOK_PDS_SOLUTION_OVER_B] needs"},
        {[](ClusterCaller& c) { c.nrhs = rank_count() > 1 ? 0 : -1; },
         alone ? "nrhs is -1" : "nrhs isn't the same as on rank 0"},
    };
    const System system(grid_matrix(VOK_PDS_REAL_DEFINITE, 9, 9));
    for (const auto& [spoil, reason] : faults) {
        Caller c;
        c.iparm[VOK_PDS_LAYOUT] = 2;
        c.msglvl = own_rank() == 0;
        c.pass(system.a);
        c.pass(system.b);
        if (own_rank() == rank_count() - 1) spoil(c);
        testing::internal::CaptureStdout();
        EXPECT_EQ(c.call(13), VOK_PDS_BAD_ARGUMENT) << reason;
        const std::string text = testing::internal::GetCapturedStdout();
        // This checks both directions: the root must print the reason, and the other ranks, the
        // spoilt one among them, must not.
        EXPECT_EQ(text.find(reason) != text.npos, own_rank() == 0) << text << reason;
        EXPECT_EQ(c.call(331), VOK_PDS_BAD_ARGUMENT) << reason;
    }
}

TEST_P(ClusterEntry, TheRootNamesThePlaceAsTheCallersCount)
{
    const bool last = own_rank() == rank_count() - 1;
    Caller c;
    c.iparm[VOK_PDS_LAYOUT] = 2;
    c.iparm[VOK_PDS_ZERO_BASED] = 1;
    c.maxfct = 2;
    c.msglvl = 1;
    expect_solved(c, System(grid_matrix(VOK_PDS_REAL_DEFINITE, 9, 9)));
    const auto expect_refusal = [&](i64 phase, const char* reason) {
        testing::internal::CaptureStdout();
        EXPECT_EQ(c.call(phase), VOK_PDS_BAD_ARGUMENT) << reason;
        const std::string text = testing::internal::GetCapturedStdout();
        EXPECT_EQ(text.find(reason) != text.npos, own_rank() == 0) << text << reason;
    };
    if (last) c.a.back() = NAN;
    expect_refusal(22, "row 80 has a NaN or an infinity in column 80");
    // The value is mended before the column is spoilt, so that the second refusal can only come
    // from the column. That column stays wrong for phase 33 below, which has to complain about
    // mnum instead.
    if (last) c.a.back() = 1;
    if (last) c.ja.back() = 0;
    expect_refusal(22, "row 80 has an entry ");  // below the diagonal
    c.mnum = 2;
    expect_refusal(33, "mnum 2 has no factor");
}

TEST_P(ClusterEntry, ARefusedCallKeepsTheFactorAndAFailedOneLosesIt)
{
    const System system(grid_matrix(VOK_PDS_REAL_DEFINITE, 6, 6));
    const bool last = own_rank() == rank_count() - 1;
    Caller c;
    c.cut = Cut::reversed;
    c.iparm[VOK_PDS_LAYOUT] = 2;
    c.maxfct = 2;
    expect_solved(c, system);
    for (const i64 phase : {12, 13, 22}) {
        // expect_solved puts the right values back, so each round has to spoil them again. That
        // the solve with phase 33 works shows that the refused call left the old factor alone,
        // even when it asked for a new analysis.
        if (last) c.a[0] = INFINITY;
        EXPECT_EQ(c.call(phase), VOK_PDS_BAD_ARGUMENT);
        expect_solved(c, system, 33);
    }
    c.iparm[VOK_PDS_BLOCKS] = 1 << 30;
    // This analysis fails after its arguments were accepted, and still the old one remains: the
    // rounds below factor from it with phase 23, and the last line solves with the factor of mnum
    // 1.
    EXPECT_EQ(c.call(12), VOK_PDS_NO_MEMORY);

    c.iparm[VOK_PDS_BLOCKS] = 0;
    c.mnum = 2;
    for (const i64 allowed : {0, 1, 3, 8}) {
        expect_solved(c, system, 23);
        // The last rank gets this many allocations before one fails, so the failure strikes at
        // several depths of the factorization. The -1 after the call turns this off again. The
        // factor of mnum 2 is then gone, and the next round makes it anew.
        if (last) vok_core_test_fail_allocations_after(allowed);
        EXPECT_EQ(c.call(22), VOK_PDS_NO_MEMORY);
        vok_core_test_fail_allocations_after(-1);
        EXPECT_EQ(c.call(33), VOK_PDS_BAD_ARGUMENT) << allowed;
    }
    c.mnum = 1;
    expect_solved(c, system, 33);
}

TEST_P(ClusterEntry, AllHearThatOneRankHasNoMemory)
{
    const System system(grid_matrix(VOK_PDS_REAL_GENERAL, 8, 8), 2);
    const SparseMatrix circuit = weakly_tied_islands(VOK_PDS_REAL_GENERAL, 30, 21, 23);  // which needs GMRES
    const Numbers ones(circuit.n(), 1), currents = circuit.times(ones);
    for (const int rank : {0, rank_count() - 1}) {
        Caller c;
        c.cut = Cut::overlapping;
        c.iparm[VOK_PDS_LAYOUT] = 2;
        c.iparm[VOK_PDS_BACKWARD_ERROR] = -1;
        c.pass(system.a);
        c.pass(system.b);
        for (const i64 phase : {11, 22, 33}) EXPECT_GT(starve(rank, [&] { return c.call(phase); }), 0) << phase;
        EXPECT_LE(c.distance_from(system.x), allowed_distance(c));

        c.iparm[VOK_PDS_MOST_STEPS] = 10;
        c.pass(circuit);
        c.pass(currents);
        EXPECT_EQ(c.call(12), 0);
        // Only the solve is starved here, as phase 12 ran with enough memory, so that the failures
        // reach the allocations of GMRES too.
        EXPECT_GT(starve(rank, [&] { return c.call(33); }), 0);
        EXPECT_LT(c.distance_from(ones), 0.05);
        // With one rank, 0 and rank_count() - 1 are the same, and a second round would repeat the
        // first.
        if (rank_count() == 1) break;
    }
}

// Takes all communicators that MPI has for this rank.
struct TakenCommunicators {
    // MPI's default handler ends the program on an error, but take_all goes on until a call fails.
    // So this member comes first: it is made before the constructor takes anything and goes after
    // the destructor has given it all back.
    const ReturnedErrors errors;
    std::vector<MPI_Comm> taken;

    TakenCommunicators() { take_all(); }
    ~TakenCommunicators() { give_back(std::ssize(taken)); }
    i64 take_all()
    {
        const i64 before = std::ssize(taken);
        // Duplicating MPI_COMM_SELF involves no other rank, so ranks may take different numbers
        // without waiting for each other. The failing call ends the loop, and the result counts
        // only what this call added.
        for (MPI_Comm made; MPI_Comm_dup(MPI_COMM_SELF, &made) == MPI_SUCCESS;) taken.push_back(made);
        return std::ssize(taken) - before;
    }
    // Frees the newest first. count must not be larger than the number taken, since nothing here
    // checks for an empty vector.
    void give_back(i64 count)
    {
        for (; count > 0; --count, taken.pop_back()) MPI_Comm_free(&taken.back());
    }
};

TEST_P(ClusterEntry, AllHearThatThereIsNoCommunicatorLeft)
{
    const System system(grid_matrix(VOK_PDS_REAL_DEFINITE, 9, 9, 2));
    constexpr i64 enough = 20;
    TakenCommunicators communicators;
    for (const bool on_all : {true, false}) {
        const bool runs_out = on_all || own_rank() == 0;
        // The first round leaves each rank with none to spare, so in the second the others get 20
        // back and only the root stays short.
        if (!runs_out) communicators.give_back(enough);
        i64 given = 0;
        Caller c;
        c.pass(system.a);
        c.pass(system.b);
        for (const i64 phase : {11, 22, 33}) {
            i64 error = c.call(phase);
            for (; error != 0 && given < enough; ++given, error = c.call(phase)) {
                EXPECT_EQ(error, VOK_PDS_NO_MEMORY) << phase;
                // Repeating the call with nothing given back must fail in the same way. Then one
                // more is freed, until the phase succeeds. Each rank counts in given, also those
                // that free nothing, because they see the same errors.
                EXPECT_EQ(c.call(phase), VOK_PDS_NO_MEMORY) << phase;
                if (runs_out) communicators.give_back(1);
            }
            EXPECT_EQ(error, 0) << phase;
        }
        EXPECT_LE(c.distance_from(system.x), 1e-12);
        // One rank alone needs no communicator and so succeeds at once; with more, at least one
        // has to be given.
        EXPECT_EQ(given > 0, rank_count() > 1);
        c.call(VOK_PDS_RELEASE);
        // After the release, as many must be free as were given back, or the solver kept some. If
        // the root had to give 3 in the second round, it takes 3 again and the others their 20.
        // This also sets up the next round.
        EXPECT_EQ(communicators.take_all(), runs_out ? given : enough);
    }
}

TEST(CentralPath, RanksShareTheFactorAndItsWideSeparator)
{
    const auto replica_of = [](ClusterCaller& c) -> const cluster::Replica<double, i32>& {
        // pt holds a plain pointer to the Record, so the way to the derived class leads over that
        // type. The cast is unchecked: it holds only for a caller on the central path with double
        // values and 32-bit indices, which is what ClusterCaller gives by default.
        return static_cast<cluster::CentralPath<double, i32>*>(static_cast<solver::Record*>(c.pt[0]))->replica;
    };
    ClusterCaller c;
    expect_solved(c, System(grid_matrix(VOK_PDS_REAL_DEFINITE, 18, 18, 18)));
    const i64 own = std::ssize(replica_of(c).shares[0].l_val), whole = replica_of(c).structure.l_size();
    // The shares add up to exactly the whole factor, so no part is missing or stored twice.
    EXPECT_EQ(over_ranks(MPI_SUM, own), whole);
    const double most[] = {1, 0.65, 0.5, 0.4};
    // The bound depends on the number of ranks: two may hold up to 0.65 of the factor each, three
    // 0.5, and four or more 0.4.
    EXPECT_LE(own, most[std::min(rank_count(), 4) - 1] * double(whole));

    expect_solved(c, System(wide_separator(VOK_PDS_REAL_DEFINITE)));
    // Counts the ranks that own something in the last level. Up to three ranks each must have a
    // part of it; with more, three are enough.
    EXPECT_GE(over_ranks(MPI_SUM, !replica_of(c).levels.back().own().empty()), std::min(rank_count(), 3));
}

}  // namespace
}  // namespace vok::test
