// The solver's entry with the factor on disk.
#include "solver/disk.hpp"

#include <vok/core_service.h>

#include <atomic>

#include "core/testing.h"
#include "support.hpp"

namespace vok::test {
namespace {

using Settings = std::vector<std::pair<int, i64>>;

void prepare(SolverCaller& caller, const SparseMatrix& a, const Settings& settings, bool on_disk = true)
{
    // The settings go in before the choice of disk or memory, so they can't override it.
    for (const auto& [place, value] : settings) caller.iparm[place] = value;
    caller.iparm[VOK_PDS_OUT_OF_CORE] = on_disk;
    caller.pass(a);
}

// Every tenth row of the first thousands.
std::vector<i64> some_marks(i64 n)
{
    // With 1584 rows, as in the comparison with memory below, rows 0, 10, ... 1490 are marked: 150
    // in all.
    std::vector<i64> marks(n);
    for (i64 i = 0; i < std::min<i64>(n, 1500); i += 10) marks[i] = 1;
    return marks;
}

TEST(Disk, SolvesAllTypesWithBuffersFarSmallerThanTheFactor)
{
    int turn = 0;
    for (const int type : matrix_types)
        for (const bool single : {false, true})
            for (const bool wide : {false, true}) {
                SCOPED_TRACE(testing::Message() << "type " << type << " single " << single << " wide " << wide);
                // Four turns per type against three thread counts shift the pairing by one each
                // time, so a combination of precision and index width meets all three.
                const ThreadCap cap(thread_counts[turn++ % 3]);
                const SparseMatrix a = matrix_that_needs_pivots(type, 36, 30);
                SolverCaller caller(single, wide);
                prepare(caller, a, {});
                ASSERT_EQ(caller.call(12), 0);
                // Generic, because handles of the two index widths are different types. The
                // buffers must stay below a quarter of the factor, or the test wouldn't show that
                // it works from disk.
                const auto check_plan = [](const auto& handle) {
                    EXPECT_LT(4 * (handle.disk.resident + handle.disk.window), handle.symbolic.total_work);
                    EXPECT_TRUE(handle.disk.branches);
                };
                wide ? check_plan(caller.handle<i64>()) : check_plan(caller.handle<i32>());
                for (const int operation : {0, 1, 2}) {
                    // Operation 1 gets nine right sides, the others one. The factor is made once
                    // and must survive all three solves.
                    const Numbers b = right_sides(a, operation == 1 ? 9 : 1);
                    caller.iparm[VOK_PDS_TRANSPOSITION] = operation;
                    caller.pass(b);
                    ASSERT_EQ(caller.call(33), 0);
                    EXPECT_LT(residual(a, caller.x, b, operation), caller.tolerance());
                    // The expected count is 0 for definite types and 1 for the others.
                    EXPECT_EQ(caller.iparm[VOK_PDS_STEPS_TAKEN], !is_definite(type));  // the solution is good at once
                }
            }
}

// Each road writes what it writes in memory, to rounding.
TEST(Disk, GivesTheResultsOfTheFactorInMemory)
{
    // The block size divides the first side of the grid, so each road has 1584 rows: 12 / 3 * 12 *
    // 11 * 3 with blocks of three. An empty list of solves compares what the factorization
    // returns.
    struct Road {
        const char* name;
        i64 block;
        Settings settings;
        std::vector<i64> solves = {33};
    };
    const Road roads[] = {
        {"defaults, refined", 1, {{VOK_PDS_PARAMETERS_GIVEN, 1}, {VOK_PDS_MOST_STEPS, 2}, {VOK_PDS_PIVOTING, 1}}},
        {"1x1 pivots", 1, {{VOK_PDS_PARAMETERS_GIVEN, 1}, {VOK_PDS_PIVOTING, 0}}},
        {"step by step", 1, {}, {331, 332, 333}},
        {"fixed blocks", 3, {{VOK_PDS_BLOCKS, 3}}},
        {"variable blocks", 2, {{VOK_PDS_BLOCKS, -80}}},
        {"sparse right side", 1, {{VOK_PDS_PARTIAL_SOLVE, 2}}},
        {"part of the solution", 1, {{VOK_PDS_PARTIAL_SOLVE, 3}}},
        {"complement alone", 1, {{VOK_PDS_SCHUR, 1}}, {}},
        {"complement, solved", 1, {{VOK_PDS_SCHUR, 2}}},
        {"complement, step by step", 1, {{VOK_PDS_SCHUR, 2}}, {331, 332, 333}},
        {"inverted blocks", 1, {{VOK_PDS_INVERT_BLOCKS, 1}}},
    };
    int turn = 0;
    for (const Road& road : roads)
        for (const int type :
             {VOK_PDS_REAL_DEFINITE, VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL,
              VOK_PDS_HERMITIAN_INDEFINITE, VOK_PDS_COMPLEX_SYMMETRIC, VOK_PDS_COMPLEX_GENERAL}) {
            SCOPED_TRACE(testing::Message() << road.name << ", type " << type);
            const ThreadCap cap(thread_counts[turn++ % 3]);
            const SparseMatrix a = grid_matrix(type, 12 / road.block, 12, 11, road.block);
            std::vector<Numbers> results[2];
            // The run in memory fills results[0], the one on disk results[1], each with a fresh
            // caller.
            for (const bool on_disk : {false, true}) {
                SolverCaller caller;
                prepare(caller, a, road.settings, on_disk);
                caller.perm = some_marks(a.n());
                const i64 marked = std::ranges::count(caller.perm, 1);
                // Room for the complement of the marked rows, 150 * 150 = 22500 values. NaN keeps
                // a place that wasn't written from looking like a result.
                caller.x.assign(marked * marked, caller.iparm[VOK_PDS_SCHUR] ? nan_value<Number>() : 0);
                ASSERT_EQ(caller.call(12), 0);
                // The pivot counts are appended to x, so one comparison covers the complement and
                // the counts.
                results[on_disk] = {caller.x};
                for (const int count : {VOK_PDS_REPLACED_PIVOTS, VOK_PDS_POSITIVE_PIVOTS, VOK_PDS_NEGATIVE_PIVOTS})
                    results[on_disk][0].push_back(double(caller.iparm[count]));
                caller.x = right_sides(a, 2);
                for (const i64 phase : road.solves) {
                    // Each phase takes the x of the one before as its right side, which chains
                    // 331, 332 and 333. It is passed as a copy, since x is also where the solution
                    // goes.
                    caller.pass(Numbers(caller.x));
                    // Places that a partial solve leaves alone then hold zero instead of old
                    // values. This must come after pass().
                    if (caller.iparm[VOK_PDS_PARTIAL_SOLVE]) std::ranges::fill(caller.x, 0);
                    ASSERT_EQ(caller.call(phase), 0);
                }
                results[on_disk].push_back(caller.x);
            }
            for (size_t i = 0; i < results[0].size(); ++i)
                EXPECT_LT(largest_difference(results[0][i], results[1][i]), 1e-12) << "result " << i;
        }
}

// Trees of all shapes, forests among them, give chains and windows of all shapes.
TEST(Disk, SolvesOnIrregularGraphs)
{
    for (unsigned seed = 1; seed <= 60; ++seed) {
        const ThreadCap cap(seed % 4 ? 1 : 8);
        const i64 n = 200 + 20 * seed;
        // Odd seeds take a grid of n rows and add seed / 8 random edges, from 0 to 7. Even seeds
        // have random edges alone, from n / 2 to 7n / 6: seed 2 has 240 rows and 200 edges. With
        // fewer than n - 1 edges a graph can't be connected, which gives the forests.
        Edges edges = seed % 2 ? grid_edges(n / 10, 10) : Edges();
        for (const auto& edge : random_edges(n, seed % 2 ? seed / 8 : n * (3 + seed % 5) / 6, seed))
            edges.push_back(edge);
        const SparseMatrix a = matrix_on(seed % 3 ? VOK_PDS_REAL_INDEFINITE : VOK_PDS_REAL_GENERAL, n, edges);
        SolverCaller caller;
        prepare(caller, a, {});
        caller.pass(right_sides(a));
        ASSERT_EQ(caller.call(13), 0) << seed;
        EXPECT_LT(residual(a, caller.x, caller.b), caller.tolerance()) << seed;
    }
}

// A random graph fills in a root of several panels, and its children hang on any of them.
TEST(Disk, SolvesWhereTheChildrenOfARootReachDifferentPanels)
{
    for (unsigned seed = 1; seed <= 6; ++seed) {
        // Odd seeds give definite matrices, even seeds general ones.
        const SparseMatrix a = random_matrix(seed % 2 ? VOK_PDS_REAL_DEFINITE : VOK_PDS_REAL_GENERAL, 1000, 3000, seed);
        SolverCaller caller;
        prepare(caller, a, {});
        caller.pass(right_sides(a));
        ASSERT_EQ(caller.call(13), 0) << seed;
        EXPECT_LT(residual(a, caller.x, caller.b), caller.tolerance()) << seed;
    }
}

TEST(Disk, ADenseMatrixIsFactoredInRuns)
{
    for (const int type : {VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_GENERAL}) {
        // A single node with a block of 700 and no edges, so there is no tree to divide the work
        // by.
        const SparseMatrix a = matrix_on(type, 1, {}, 700);
        SolverCaller caller;
        prepare(caller, a, {});
        caller.pass(right_sides(a));
        ASSERT_EQ(caller.call(13), 0);
        // Less than half of the factor may stay in memory, so the one dense block has to be split.
        EXPECT_LT(2 * caller.handle<i32>().disk.resident, caller.handle<i32>().symbolic.total_work);
        EXPECT_LT(residual(a, caller.x, caller.b), caller.tolerance());
    }
}

TEST(Disk, SolvesTheSmallestSystemsAlsoWithAllRowsMarked)
{
    // The matrix with 40 rows and no edges falls apart into 40 separate trees, while the single
    // row is the smallest tree there is.
    for (const int type : {VOK_PDS_REAL_DEFINITE, VOK_PDS_HERMITIAN_INDEFINITE, VOK_PDS_REAL_GENERAL})
        for (const SparseMatrix& a : {grid_matrix(type, 1, 1), grid_matrix(type, 3, 1), matrix_on(type, 40, {})})
            for (const int schur : {0, 2}) {
                SolverCaller caller;
                prepare(caller, a, {{35, schur}});
                // With no unmarked row left, the complement is as large as the matrix, hence n * n
                // places in x.
                caller.perm.assign(a.n(), 1);
                caller.x.resize(a.n() * a.n());
                ASSERT_EQ(caller.call(12), 0);
                caller.pass(right_sides(a));
                ASSERT_EQ(caller.call(33), 0);
                EXPECT_LT(residual(a, caller.x, caller.b), caller.tolerance());
            }
}

TEST(Disk, EachFactorHasItsOwnFiles)
{
    const Edges edges = grid_edges(20, 20);
    // The three matrices share their edges and differ in the last argument, so the one analysis
    // below fits them all.
    const SparseMatrix matrices[] = {matrix_on(VOK_PDS_REAL_INDEFINITE, 400, edges, 1, 1),
                                     matrix_on(VOK_PDS_REAL_INDEFINITE, 400, edges, 1, 2),
                                     matrix_on(VOK_PDS_REAL_INDEFINITE, 400, edges, 1, 3)};
    SolverCaller caller;
    caller.maxfct = 2;
    prepare(caller, matrices[0], {});
    ASSERT_EQ(caller.call(11), 0);
    // The places used are 1, 2, 1: the third factor replaces the first, and the second must come
    // through unharmed.
    for (const int k : {0, 1, 2}) {
        caller.mnum = k % 2 + 1;
        caller.pass(matrices[k]);
        ASSERT_EQ(caller.call(22), 0);
    }
    // Matrix 1 is solved from place 2 and matrix 2 from place 1, so mixed-up files would show in
    // the residual.
    for (const int k : {1, 2}) {
        caller.mnum = k % 2 + 1;
        caller.pass(right_sides(matrices[k]));
        ASSERT_EQ(caller.call(33), 0);
        EXPECT_LT(residual(matrices[k], caller.x, caller.b), caller.tolerance());
    }
}

class DiskFailure : public testing::Test {
protected:
    void SetUp() override
    {
        prepare(caller, a, {});
        caller.pass(right_sides(a));
    }

    // Whatever went wrong, the next call works, and no file stays open.
    void TearDown() override
    {
        // The causes of failure are removed first, since the call below has to succeed.
        vok_core_test_fail_allocations_after(-1);
        vok_serv_set_progress(nullptr);
        unsetenv("TMPDIR");
        // This phase leaves out the analysis, so the one made in the test must have outlasted the
        // failure.
        EXPECT_EQ(caller.call(23), 0);
        EXPECT_LT(residual(a, caller.x, caller.b), caller.tolerance());
        // The factor's files stay open until the release, so counting has to wait for it.
        caller.call(VOK_PDS_RELEASE);
        EXPECT_EQ(open_files(), files);
    }

    // Declared ahead of the caller, so it is counted before the caller exists. The count includes
    // the descriptor that reads the directory, which does no harm as long as counts are compared
    // with each other.
    const i64 files = open_files();
    const SparseMatrix a = grid_matrix(VOK_PDS_REAL_GENERAL, 9, 9, 9);
    SolverCaller caller;
};

TEST_F(DiskFailure, FilesLieUnlinkedInTmpdir)
{
    const auto directory = std::filesystem::temp_directory_path() / ("vok_disk_test_" + std::to_string(getpid()));
    // The directory doesn't exist yet, so the first call fails. The second finds it, which shows
    // that the variable is read when files are made and that the analysis was kept.
    setenv("TMPDIR", directory.c_str(), 1);
    EXPECT_EQ(caller.call(12), VOK_PDS_FILES_FAILED);
    std::filesystem::create_directory(directory);
    EXPECT_EQ(caller.call(22), 0);
    // The two files are open although the directory is empty: they lost their names while in use,
    // so nothing is left behind if the process dies.
    EXPECT_EQ(open_files(), files + 2);
    EXPECT_TRUE(std::filesystem::is_empty(directory));
    std::filesystem::remove_all(directory);
}

TEST_F(DiskFailure, AFullDiskLosesTheFactor)
{
    ASSERT_EQ(caller.call(11), 0);
    // Eight bytes for each double. The limit applies to a single file, and even one byte less than
    // this must make the factorization fail.
    const i64 bytes = 8 * caller.handle<i32>().symbolic.total_work;
    for (const i32 threads : thread_counts)
        for (const i64 room : {i64(0), bytes / 3, bytes - 1}) {
            const ThreadCap cap(threads);
            // The limit ends with this expression, before the checks below.
            const i64 error = (FullDisk(room), caller.call(22));
            EXPECT_EQ(error, VOK_PDS_FILES_FAILED);
            EXPECT_EQ(open_files(), files);
            // A factor written in part must not be used: the solve refuses instead of reading it.
            EXPECT_EQ(caller.call(33), VOK_PDS_BAD_ARGUMENT);
        }
}

TEST_F(DiskFailure, ASolveNoticesThatAFileHasShrunk)
{
    ASSERT_EQ(caller.call(12), 0);
    // Relies on the store beginning with its descriptors as ints in the order of the streams. A
    // change of its layout must be followed here.
    const int* const descriptors = reinterpret_cast<const int*>(&caller.state<double, i32>().slot().store);
    // Four bytes per value cut the file to half of its doubles.
    ASSERT_EQ(ftruncate(descriptors[int(solver::Stream::lower)], 4 * caller.handle<i32>().symbolic.total_work), 0);
    EXPECT_EQ(caller.call(33), VOK_PDS_FILES_FAILED);
}

TEST_F(DiskFailure, EachFailingAllocationIsReported)
{
    ASSERT_EQ(caller.call(11), 0);
    i64 allowed = 0;
    // Tries each number up to 16, then takes growing steps: 16 is followed by 18, and 32 by 35.
    // The loop ends with the first number that lets the call finish.
    for (;; allowed += 1 + allowed / 16) {
        vok_core_test_fail_allocations_after(allowed);
        const i64 error = caller.call(23);
        if (error == 0) break;
        ASSERT_EQ(error, VOK_PDS_NO_MEMORY);
    }
    // Shows that many failures were really met before the call got through.
    EXPECT_GT(allowed, 20);
    EXPECT_LT(residual(a, caller.x, caller.b), caller.tolerance());
}

TEST_F(DiskFailure, AStopLetsAllWorkersLeave)
{
    // A nonzero return asks for a stop, here from 40 percent on, when part of the factor is done.
    vok_serv_set_progress([](i32, i32 percent, const char*) { return i32(percent >= 40); });
    EXPECT_EQ(caller.call(12), VOK_PDS_STOPPED);
}

TEST(Disk, NamesTheRowThatIsNotDefinite)
{
    SparseMatrix a = grid_matrix(VOK_PDS_REAL_DEFINITE, 10, 10, 10);
    a.set(555, 555, -1);
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        SolverCaller caller;
        prepare(caller, a, {});
        EXPECT_EQ(caller.call(12), VOK_PDS_SINGULAR);
        // Row 555 counts from zero, the parameter from one. It must be the same row for each
        // thread count.
        EXPECT_EQ(caller.iparm[VOK_PDS_FAILING_ROW], 556);
    }
}

}  // namespace
}  // namespace vok::test
