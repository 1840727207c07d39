// What only the spread path has: its dissection, its blocks, marked rows, and its single steps.
#include <sys/resource.h>
#include <vok/cluster_steps.h>

#include <csignal>
#include <numeric>

#include "cluster_solver/caller.hpp"
#include "layer/cluster_solver/spread/spread_path.hpp"

namespace vok::test {
namespace {

// After phase 11, pt[0] holds the spread path's own record, which the tests read and alter between
// calls.
struct Caller : ClusterCaller {
    explicit Caller(bool single = false, bool wide = false) : ClusterCaller(single, wide) { choose_spread_path(); }

    template <class T = double, class I = i32> cluster::SpreadPath<T, I>& path()
    {
        return *static_cast<cluster::SpreadPath<T, I>*>(static_cast<solver::Record*>(pt[0]));
    }
    // Takes n from the matrix, so pass must come first. Rank 0 alone holds marks; elsewhere perm
    // is empty. With n = 16 and step 3 it marks 0, 3, 6, 9, 12 and 15.
    void mark_every(i64 step)
    {
        perm.assign(own_rank() == 0 ? n : 0, 0);
        for (size_t i = 0; i < perm.size(); i += step) perm[i] = 1;
    }
};

// Vertex 0 is the hub; its legs have two vertices each, so that no two vertices are alike.
Edges star(i64 n)
{
    // n = 7 puts 1, 2 and 3 beside the hub and 4, 5 and 6 behind them, as 4 - 3 = 1.
    Edges edges;
    for (i64 v = 1; v < n; ++v) edges.emplace_back(v, std::max<i64>(v - n / 2, 0));
    return edges;
}

// A vertex of the first half has its only neighbour n / 2 further on: 0-3, 1-4 and 2-5 for n = 6.
// Nothing links the pairs, so a dissection needs no separator.
Edges pairs(i64 n)
{
    Edges edges;
    for (i64 v = 0; v < n / 2; ++v) edges.emplace_back(v, v + n / 2);
    return edges;
}

// For n = 40 these are 40 * 39 / 2 = 780 edges, with the diagonal 820 entries. No order can change
// that, so the test's bound is exact.
Edges complete(i64 n)
{
    Edges edges;
    for (i64 v = 0; v < n; ++v)
        for (i64 u = 0; u < v; ++u) edges.emplace_back(u, v);
    return edges;
}

// The first and the last vertex are the neighbours of all others, which are alike.
Edges borders(i64 n)
{
    // For n = 3000, an order with the inner vertices first gives 2998 columns of three entries and
    // 2 + 1 for the borders, 8997 in all. A border vertex taken early would link all the inner
    // ones.
    Edges edges;
    for (i64 v = 1; v < n - 1; ++v) {
        edges.emplace_back(0, v);
        edges.emplace_back(v, n - 1);
    }
    return edges;
}

// Follows the sizes down the tree, and gives each position the path to its node. Returns the end of the node's
// positions.
i64 name_nodes(const std::vector<i32>& sizes, std::vector<std::string>& paths, i64 first = 0, i64 node = 0,
               const std::string& path = "")
{
    // A path has one letter for each level below the root, so its length gives the level. The
    // deepest level comes first in the sizes: of 8, the leaves are 0 to 3, their parents 4 and 5,
    // and the root is 6.
    const size_t level_size = size_t(1) << path.size();
    for (const int side : {0, 1})
        if (2 * level_size < sizes.size()) first = name_nodes(sizes, paths, first, 2 * node + side, path + "lr"[side]);
    // Both children have taken their positions by now, so a separator's positions follow those of
    // its two halves.
    const i64 size = sizes[sizes.size() - 2 * level_size + node];
    std::fill_n(paths.begin() + first, size, path);
    return first + size;
}

TEST(SpreadDissection, SeparatesAndKeepsTheFillLow)
{
    const struct {
        const char* name;
        i64 n;
        Edges edges;
        i64 most_at_root, most_entries;
    } graphs[] = {
        {"square", 6400, grid_edges(80, 80), 100, 175'000},  // a band has 512,000
        {"cube", 4096, grid_edges(16, 16, 16), 280, 400'000},
        {"path", 20'000, grid_edges(20'000, 1), 2, 70'000},
        {"star", 20'000, star(20'000), 1, 50'000},
        {"pairs", 20'000, pairs(20'000), 0, 30'000},
        {"borders", 3000, borders(3000), 2, 9000},
        {"small", 21, grid_edges(21, 1), 2, 60},
        {"no edges", 3000, {}, 3000, 3000},
        {"complete", 40, complete(40), 40, 820},
        {"nearly complete", 60, random_edges(60, 6000), 60, 1830},
        {"random", 1500, random_edges(1500, 1800), 200, 30'000},
    };
    for (const auto& graph : graphs) {
        SCOPED_TRACE(graph.name);
        Caller c;
        c.iparm[VOK_PDS_LAYOUT] = 1;
        // The sizes divisible by 3, which are 3000, 21, 60 and 1500, take the cut none_on_root,
        // the others in_order.
        c.cut = graph.n % 3 ? Cut::in_order : Cut::none_on_root;
        c.pass(matrix_on(VOK_PDS_REAL_DEFINITE, graph.n, graph.edges));
        ASSERT_EQ(c.call(11), 0);
        EXPECT_LE(std::reduce(c.path().whole.col_counts.begin(), c.path().whole.col_counts.end()), graph.most_entries);

        // The rank count is rounded up to a power of two, so 3 ranks give 8 entries. A -1 that the
        // call leaves in place spoils the sum, which must be n.
        std::vector<i32> sizes(2 * std::bit_ceil(unsigned(rank_count())), -1);
        ASSERT_EQ(vok_cpds_lp64_my_metis_omp(c.pt[0], sizes.data()), 0);
        const auto& position = c.path().dissection.position;
        std::vector<i32> sorted(position.begin(), position.end()), all(graph.n);
        // The positions must be a permutation of 0 to n - 1 before they may serve as indices into
        // paths.
        std::ranges::sort(sorted);
        std::iota(all.begin(), all.end(), 0);
        ASSERT_EQ(sorted, all);
        ASSERT_EQ(std::reduce(sizes.begin(), sizes.end()), graph.n);
        // The root is the last entry but one. On a single rank it is the only node and holds all
        // vertices.
        EXPECT_LE(sizes.end()[-2], rank_count() > 1 ? graph.most_at_root : graph.n);
        std::vector<std::string> paths(graph.n);
        name_nodes(sizes, paths);
        // The later end of an edge must lie in the earlier one's node or in one above it. "lr"
        // with "l" is fine; "l" with "r" would be an edge between halves that the separator should
        // part.
        EXPECT_TRUE(std::ranges::all_of(graph.edges, [&](auto edge) {
            const auto [early, late] = std::minmax(position[edge.first], position[edge.second]);
            return paths[early].starts_with(paths[late]);
        }));
    }
}

TEST(SpreadDissection, KeepsTwinsTogether)
{
    // On two to four ranks, some pairs lie across ranks.
    Caller c;
    c.pass(grid_matrix(VOK_PDS_REAL_DEFINITE, 11, 11, 1, 2));
    ASSERT_EQ(c.call(11), 0);
    // Unknowns 2m and 2m + 1 belong to the same grid point. An even one must have its twin right
    // behind it, as 6 has 7; only the last pair, 240 and 241, is exempt.
    const auto& order = c.path().dissection.order;
    for (size_t k = 0; k + 1 < order.size(); ++k)
        EXPECT_TRUE(order[k] % 2 == 1 || order[k] == c.n - 2 || order[k + 1] == order[k] + 1) << k;
}

TEST(SpreadPath, JoinsBlocksAcrossRanks)
{
    for (const int type : {VOK_PDS_HERMITIAN_INDEFINITE, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_COMPLEX_GENERAL}) {
        // The cuts between ranks fall within blocks, and one rank of four has the end of none.
        for (const System& system : {System(grid_matrix(type, 7, 5, 1, 5)), System(matrix_on(type, 3, {}, 4))}) {
            Caller c;
            c.iparm[VOK_PDS_BLOCKS] = -90;
            expect_solved(c, system);
            // The value type changes with the matrix type, so the cast stops at SpreadHandle,
            // which depends on the index type only.
            auto& handle = *static_cast<cluster::SpreadHandle<i32>*>(static_cast<solver::Record*>(c.pt[0]));
            // One node for each grid point: 7 * 5 = 35 for 175 unknowns, and 3 for 12.
            EXPECT_EQ(handle.whole.symbolic.nodes, c.n == 12 ? 3 : 35) << type;
        }
    }
}

// A22 - A21 A11^-1 A12 by rows; the diagonal dominates, so nothing is swapped.
Numbers schur_complement(const SparseMatrix& matrix, i64 step)
{
    const i64 n = matrix.n();
    Numbers a = matrix.dense(), complement;
    // A marked k is no pivot: the second condition ends its loop at once.
    for (i64 k = 0; k < n; ++k)
        for (i64 j = 0; j < n && k % step; ++j) {
            // Every pivot updates the marked columns, also those before k. Unmarked ones before k
            // are done with, and k itself must stay whole, as the later columns are still to be
            // updated from it.
            if ((j <= k && j % step) || a[k + j * n] == 0.0) continue;
            const Number factor = a[k + j * n] / a[k + k * n];
            for (i64 i = 0; i < n; ++i) a[i + j * n] -= a[i + k * n] * factor;
        }
    // For n = 5 and step 2, this picks rows and columns 0, 2 and 4.
    for (i64 i = 0; i < n; i += step)
        for (i64 j = 0; j < n; j += step) complement.push_back(a[i + j * n]);
    return complement;
}

TEST(SpreadPath, GathersTheSchurComplementAndSolvesAroundIt)
{
    int turn = 0;
    for (const int type : matrix_types)
        for (const bool on_disk : {false, true}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", on disk " << on_disk);
            // The turn goes up before wide reads it. The divisors 3, 4, 5 and 7 mix blocks, the
            // number of marks, the index width and the mode without a run for each combination.
            const bool blocks = ++turn % 3 == 0, wide = turn % 4 < 2;
            const i64 step = wide ? 2 : 13;
            const System system(blocks ? grid_matrix(type, 9, 8, 1, 4) : grid_matrix(type, 10, 10, 3), 2);
            Caller c(false, turn % 5 == 0);
            c.iparm[VOK_PDS_SCHUR] = turn % 7 ? 2 : 1;
            c.iparm[VOK_PDS_BLOCKS] = blocks ? -80 : 0;
            c.iparm[VOK_PDS_OUT_OF_CORE] = on_disk;
            c.pass(system.a);
            c.mark_every(step);
            // Only rank 0 gets the complement, so on the others x is empty as well.
            const Numbers expected = own_rank() == 0 ? schur_complement(system.a, step) : Numbers();
            c.x.assign(expected.size(), nan_value<Number>());
            const Numbers values = std::exchange(c.a, {});
            c.iparm[VOK_PDS_SCALING] = 1;
            ASSERT_EQ(c.call(11), 0);  // which neither scales nor needs values
            c.a = values;
            ASSERT_EQ(c.call(22), 0);
            EXPECT_LE(largest_difference(c.x, expected), 1e-12);

            c.pass(system.b);
            // Mode 2 allows a solve after the complement; mode 1 gives the complement only, and a
            // solve must be refused.
            EXPECT_EQ(c.call(33), c.iparm[VOK_PDS_SCHUR] == 2 ? 0 : VOK_PDS_BAD_ARGUMENT);
            if (c.iparm[VOK_PDS_SCHUR] != 2) continue;
            EXPECT_LE(c.distance_from(system.x), 1e-12);
            // Each step's result is the right-hand side of the next, so that the three together
            // must give what phase 33 gives.
            for (const i64 phase : {331, 332, 333}) {
                EXPECT_EQ(c.call(phase), 0);
                c.b = c.x;
            }
            EXPECT_LE(c.distance_from(system.x), 1e-12);
        }
}

TEST(SpreadPath, ASchurComplementThatOverflowsIsAnError)
{
    for (const i64 mode : {1, 2}) {
        Caller c;
        c.iparm[VOK_PDS_SCHUR] = mode;
        // Unknown 0 is marked, so the pivot is 1e300 and the complement 1 - 1e305 * 1e305 / 1e300,
        // about -1e310. That is beyond the range of a double, though every entry of the matrix is
        // finite.
        c.pass(SparseMatrix{VOK_PDS_REAL_GENERAL, {{{0, 1}, {1, 1e305}}, {{0, 1e305}, {1, 1e300}}}});
        c.mark_every(2);
        c.x.resize(1);
        EXPECT_EQ(c.call(12), VOK_PDS_SINGULAR);
    }
}

TEST(SpreadPath, ImaginaryPartsOnAHermitianDiagonalCountAsZero)
{
    for (const i64 layout : {0, 1}) {
        const System system(grid_matrix(VOK_PDS_HERMITIAN_INDEFINITE, 12, 11));
        Caller c;
        c.iparm[VOK_PDS_LAYOUT] = layout;
        // Refinement multiplies by the matrix again, so it must drop the imaginary parts, too, or
        // it would lead x away from the solution.
        c.iparm[VOK_PDS_MOST_STEPS] = 10;
        c.pass(with_imaginary_diagonal(system.a));
        c.pass(system.b);
        EXPECT_EQ(c.call(13), 0);
        EXPECT_LE(c.distance_from(system.x), 1e-12);
    }
}

TEST(SpreadPath, KeepsNoSchurComplementAsRows)
{
    for (const i64 mode : {3, 4}) {
        Caller c;
        c.iparm[VOK_PDS_SCHUR] = mode;
        c.pass(grid_matrix(VOK_PDS_REAL_DEFINITE, 4, 4));
        c.mark_every(3);
        // Of 16 unknowns 6 are marked, so x has the 6 * 6 entries of a complement, and the mode is
        // what must be refused.
        c.x.resize(36);
        EXPECT_EQ(c.call(12), VOK_PDS_BAD_ARGUMENT);
    }
}

TEST(SpreadPath, SolvesPartiallyLikeOneProcess)
{
    for (const int type : {VOK_PDS_REAL_DEFINITE, VOK_PDS_HERMITIAN_INDEFINITE, VOK_PDS_REAL_GENERAL}) {
        const System system(grid_matrix(type, 11, 9, 2), 2);
        Caller c;
        SolverCaller alone;
        c.iparm[VOK_PDS_PARTIAL_SOLVE] = alone.iparm[VOK_PDS_PARTIAL_SOLVE] = 1;
        c.iparm[VOK_PDS_OUT_OF_CORE] = type == VOK_PDS_REAL_GENERAL;
        c.pass(system.a);
        alone.pass(system.a);
        c.mark_every(7);
        // Only rank 0 has marks to hand over.
        alone.perm = c.perm;
        ASSERT_EQ(c.call(12), 0);
        alone.call(12);
        // All modes use the one factor from phase 12.
        for (const i64 mode : {1, 2, 3, 0}) {
            c.iparm[VOK_PDS_PARTIAL_SOLVE] = alone.iparm[VOK_PDS_PARTIAL_SOLVE] = mode;
            c.pass(system.b);
            alone.pass(system.b);
            // Entries that neither solver writes stay 7 in both and compare equal; one that only
            // one of them writes stands out.
            std::ranges::fill(c.x, 7);
            std::ranges::fill(alone.x, 7);
            EXPECT_EQ(c.call(33), 0);
            alone.call(33);
            EXPECT_LE(c.distance_from(alone.x), 1e-12) << type << ", mode " << mode;
        }
    }
}

TEST(SpreadPath, RanksHoldTheirShareOnly)
{
    const System system(grid_matrix(VOK_PDS_REAL_SYMMETRIC_PATTERN, 18, 18, 18));
    Caller c, disk;
    disk.iparm[VOK_PDS_OUT_OF_CORE] = 1;
    expect_solved(c, system);
    expect_solved(disk, system);
    auto& path = c.path();
    // The bound is looser than an even split: 0.7 on two ranks, and 0.5 on four or more.
    const double most[] = {1, 0.7, 0.6, 0.5}, share = most[std::min(rank_count(), 4) - 1];
    const i64 own = std::ssize(path.slots[0].l_val), whole = path.whole.symbolic.structure().l_size();
    EXPECT_EQ(over_ranks(MPI_SUM, own), whole);
    EXPECT_LE(own, share * double(whole));
    const double entries = double(over_ranks(MPI_SUM, std::ssize(path.rows.column)));
    EXPECT_LE(path.rows.column.size(), share * entries);
    EXPECT_LE(path.held.column.size(), share * entries);
    // On every rank, entry_source has a place for each entry of the whole matrix, and is non-zero
    // just for those that the rank holds.
    EXPECT_EQ(path.entry_source.size(), entries);
    EXPECT_EQ(std::ranges::count_if(path.entry_source, std::identity()), std::ssize(path.held.column));
    // The factor's values are doubles of 8 bytes. With the factor on disk, at least these must be
    // gone from memory.
    EXPECT_GE(path.whole.memory.current, 8 * own);
    EXPECT_LE(disk.path().whole.memory.current, path.whole.memory.current - 8 * own);
}

TEST(SpreadPath, AllHearThatOneRankHasNoDisk)
{
    const System system(grid_matrix(VOK_PDS_REAL_INDEFINITE, 20, 20));
    Caller c;
    c.iparm[VOK_PDS_OUT_OF_CORE] = 1;
    c.pass(system.a);
    const char* const before = std::getenv("TMPDIR");
    // A copy, since setenv may invalidate what getenv returned.
    const std::string folder = before ? before : "";
    const bool last = own_rank() == rank_count() - 1;
    if (last) setenv("TMPDIR", "/no/such/folder", true);
    EXPECT_EQ(c.call(12), VOK_PDS_FILES_FAILED);
    setenv("TMPDIR", folder.c_str(), true);

    rlimit limit, small;
    getrlimit(RLIMIT_FSIZE, &limit);
    small = limit;
    // Only the soft limit falls: an ordinary process could not raise the hard one again.
    small.rlim_cur = 2000;
    // A write beyond the limit raises SIGXFSZ, which by default ends the program. Ignored, it lets
    // the write fail with an error instead.
    std::signal(SIGXFSZ, SIG_IGN);
    if (last) setrlimit(RLIMIT_FSIZE, &small);
    const i64 error = c.call(22);
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(error, VOK_PDS_FILES_FAILED);
    // Phase 23 without a new phase 11: the analysis must have outlived both failures.
    expect_solved(c, system, 23);
}

TEST(SpreadPath, ASolveThatOneRankCannotReadKeepsTheFactorAndB)
{
    for (const i64 columns : {1, 3, 17}) {
        const System system(grid_matrix(VOK_PDS_REAL_INDEFINITE, 20, 20), columns);
        Caller c;
        c.iparm[VOK_PDS_OUT_OF_CORE] = 1;
        c.iparm[VOK_PDS_SOLUTION_OVER_B] = 1;
        c.iparm[VOK_PDS_MOST_STEPS] = columns == 3;
        expect_solved(c, system);

        solver::Store away;
        // The first swap gives the last rank an empty store, the second brings its own back, so
        // the calls must come in pairs.
        const auto swap_files = [&] {
            if (own_rank() == rank_count() - 1) std::swap(c.path().slots[0].store, away);
        };
        swap_files();
        c.pass(system.b);
        // The solution goes over b, so a solve that fails halfway could spoil it.
        const Numbers b = c.b;
        for (const i64 phase : {33, 331, 332, 333}) EXPECT_EQ(c.call(phase), VOK_PDS_FILES_FAILED) << phase;
        EXPECT_EQ(c.b, b);
        swap_files();
        expect_solved(c, system, 33);
    }
}

TEST(SpreadPath, TheRootTellsOfMemoryAndTime)
{
    Caller c;
    c.msglvl = 1;
    c.pass(grid_matrix(VOK_PDS_REAL_DEFINITE, 5, 5));
    testing::internal::CaptureStdout();
    // The last rank may make 0, 7, 14 and so on allocations until phase 12 succeeds. The failures
    // print the first of the lines below, the success the others.
    starve(
        rank_count() - 1, [&] { return c.call(12); }, 7);
    const std::string text = testing::internal::GetCapturedStdout(), last = std::to_string(rank_count() - 1);
    for (const std::string& line :
         {"RANK #  " + last + " failed to allocate 0.0000 Gb (",
          "Memory allocated on phase  22 on Rank # " + last + "\t0.00",
          "Peak of memory until phase  22 on Rank # " + last + "\t0.0", std::string("Time of the factorization")})
        EXPECT_EQ(text.find(line) != text.npos, own_rank() == 0) << line;
}

TEST(SpreadSteps, GrowTheTreeForTwoRangesOfColumns)
{
    Caller c;
    c.pass(matrix_on(VOK_PDS_REAL_DEFINITE, 6, {{0, 1}, {0, 4}, {1, 2}, {2, 3}, {3, 4}, {4, 5}}));
    ASSERT_EQ(c.call(11), 0);
    auto& path = c.path();
    // The identity replaces the dissection's order, so that the expected tree can be worked out by
    // hand.
    std::iota(path.dissection.order.begin(), path.dissection.order.end(), 0);
    std::iota(path.dissection.position.begin(), path.dissection.position.end(), 0);
    // The ranges exclude their ends, so columns 0, 1 and 4 count. Column 1 meets 0, which gives
    // parent[0] = 1. Column 4 meets 0, climbs to 1 and sets parent[1] = 4, then meets 3 and sets
    // parent[3] = 4. The edges 1-2, 2-3 and 4-5 belong to columns left out.
    path.tree_ranges = {{{0, 2}, {4, 5}}};
    EXPECT_EQ(vok_cpds_lp64_parent_omp(c.pt[0]), 0);
    EXPECT_EQ(path.whole.etree_parent, (Array<i32>{1, 4, -1, 4, -1, -1}));
}

TEST(SpreadSteps, RunOneByOne)
{
    using Z = std::complex<double>;
    for (const bool on_disk : {false, true}) {
        const System system(grid_matrix(on_disk ? VOK_PDS_HERMITIAN_INDEFINITE : VOK_PDS_COMPLEX_GENERAL, 9, 8, 1, 2),
                            2);
        Caller c(false, true);
        c.iparm[VOK_PDS_BLOCKS] = -50;
        c.iparm[VOK_PDS_OUT_OF_CORE] = on_disk;
        c.pass(system.a);
        ASSERT_EQ(c.call(12), 0);
        void* const handle = c.pt[0];
        // The handle has 64-bit indices and complex values, so it must refuse the lp64 step and
        // the real one.
        EXPECT_EQ(vok_cpds_lp64_parent_omp(handle), VOK_PDS_BAD_ARGUMENT);
        EXPECT_EQ(vok_cpds_fct_omp_driver_real(handle), VOK_PDS_BAD_ARGUMENT);
        // A new pattern makes the later results stale: the steps that need them, and phase 22,
        // must refuse until those between have run again in order.
        EXPECT_EQ(vok_cpds_create_pattern_for_metis_omp(handle), 0);
        EXPECT_EQ(vok_cpds_symfct_omp(handle), VOK_PDS_BAD_ARGUMENT);
        EXPECT_EQ(vok_cpds_copy_a2l_value_cmplx(handle), VOK_PDS_BAD_ARGUMENT);
        EXPECT_EQ(c.call(22), VOK_PDS_BAD_ARGUMENT);
        EXPECT_EQ(vok_cpds_create_vbsr_omp(handle), 0);
        EXPECT_EQ(vok_cpds_my_metis_omp(handle, nullptr), 0);
        for (const auto step : {vok_cpds_parent_omp, vok_cpds_nnz_count_omp, vok_cpds_sp_symfct_omp, vok_cpds_nmod_omp,
                                vok_cpds_for_parallel_fct_omp, vok_cpds_create_full_ja_omp,
                                on_disk ? vok_cpds_matrix2factor_omp : vok_cpds_matrix2factor_nonsym_omp})
            EXPECT_EQ(step(handle), 0);
        ASSERT_EQ(c.call(22), 0);

        // Twice the matrix, and so half the solution.
        auto& path = c.path<Z, i64>();
        for (Z& value : path.slots[0].values) value *= 2;
        EXPECT_EQ(vok_cpds_copy_a2l_value_cmplx(handle), 0);
        EXPECT_EQ(vok_cpds_fct_omp_driver_cmplx(handle), 0);
        EXPECT_EQ(vok_cpds_fct_omp_driver_cmplx(handle), 0);
        // The permutation takes b and x from the path, where they are not set yet.
        EXPECT_EQ(vok_cpds_fwd_perm_sol_cmplx(handle), VOK_PDS_BAD_ARGUMENT);
        Numbers b = system.b, x(b.size());
        // Twice the matrix with twice b has system.x as its solution again.
        for (Z& value : b) value *= 2;
        path.b = b.data();
        path.x = x.data();
        path.nrhs = 2;
        for (const auto step :
             {vok_cpds_fwd_perm_sol_cmplx, vok_cpds_slv_omp_driver_nrhs_cmplx, vok_cpds_bwd_perm_sol_cmplx})
            EXPECT_EQ(step(handle), 0);
        EXPECT_LE(own_rank() == 0 ? largest_difference(x, system.x) : 0, 1e-12);

        // One driver solves the first column only; the refinement mends the other.
        for (const auto step :
             {vok_cpds_fwd_perm_sol_cmplx, vok_cpds_slv_omp_driver_cmplx, vok_cpds_bwd_perm_sol_cmplx})
            EXPECT_EQ(step(handle), 0);
        // On rank 0 the second column went through both permutations unsolved, so it equals b. On
        // the others x is still zero.
        EXPECT_EQ(x.back() == b.back(), own_rank() == 0);
        auto& iparm = path.whole.iparm;
        iparm[VOK_PDS_MOST_STEPS] = -1;
        EXPECT_EQ(vok_cpds_refinement_cmplx(handle), VOK_PDS_SINGULAR);
        iparm[VOK_PDS_MOST_STEPS] = 0;
        iparm[VOK_PDS_BACKWARD_ERROR] = -1;
        EXPECT_EQ(vok_cpds_refinement_cmplx(handle), 0);
        // The factored matrix is twice system.a, so the residual is twice this product less b.
        const Numbers half_product = system.a.times(x);
        double squares = 0, of_first_b = 0;
        for (size_t i = 0; i < b.size(); ++i) squares += std::norm(2.0 * half_product[i] - b[i]);
        for (i64 i = 0; i < c.n; ++i) of_first_b += std::norm(b[i]);
        // The root mean square of the residual over both columns, divided by the norm of b's first
        // column.
        const double estimate = std::sqrt(squares / double(b.size()) / of_first_b);
        EXPECT_NEAR(own_rank() == 0 ? std::bit_cast<float>(i32(iparm[VOK_PDS_BACKWARD_ERROR])) / estimate : 1, 1, 1e-6);
        iparm[VOK_PDS_MOST_STEPS] = 9;
        iparm[VOK_PDS_TOLERANCE] = 12;
        // The last estimate has overwritten the -1 that asks for one.
        iparm[VOK_PDS_BACKWARD_ERROR] = -1;
        EXPECT_EQ(vok_cpds_refinement_cmplx(handle), 0);
        EXPECT_LE(own_rank() == 0 ? largest_difference(x, system.x) : 0, 1e-12);
        EXPECT_EQ(iparm[VOK_PDS_STEPS_TAKEN], 2);
        const float error = std::bit_cast<float>(i32(iparm[VOK_PDS_BACKWARD_ERROR]));
        EXPECT_TRUE(error > 0 && error < 1e-12) << error;
        iparm[VOK_PDS_TOLERANCE] = 0;
        EXPECT_EQ(vok_cpds_refinement_cmplx(handle), 0);
        EXPECT_LT(iparm[VOK_PDS_STEPS_TAKEN], 9);
    }
}

}  // namespace
}  // namespace vok::test
