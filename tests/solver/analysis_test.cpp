// The structure that the analysis finds, and its exported steps, against elimination in a dense pattern.
#include <vok/solver_analysis.h>

#include <numeric>
#include <set>

#include "core/solver/analysis/matching.hpp"
#include "core/testing.h"
#include "solver/problems.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

using solver::Analysis;
using solver::Symbolic;
using Indices = std::vector<i64>;
using Lists = std::vector<std::set<i64>>;

// Checks the analysis as a whole through the solver's call, and step by step through exported
// functions. Expected results are built from sets: pattern_of takes the passed entries, graph_of
// makes them symmetric, and fill_of eliminates them in a given order. Ordered bundles these for a
// shuffled order, Steps feeds them to a handle, and Storage lays out the places of L and U for the
// entry maps. The sets count from 0 while many tested functions count from 1, so numbers are
// shifted by this function or by the base of Rows.
Indices plus(Indices numbers, i64 amount)
{
    for (i64& number : numbers) number += amount;
    return numbers;
}

// Widens numbers of another type or container, so that 32-bit results can be compared with the
// expected lists.
template <class Numbers> Indices indices(const Numbers& numbers) { return {numbers.begin(), numbers.end()}; }

// Compressed rows, with starts and columns both counted from the base. The lists {0, 2} and {1}
// with base 1 give the starts 1, 3, 4 and the columns 1, 3, 2.
struct Rows {
    Indices start, column;

    Rows(const Lists& lists, i64 base) : start{base}
    {
        for (const auto& list : lists) {
            for (const i64 j : list) column.push_back(j + base);
            start.push_back(i64(column.size()) + base);
        }
    }
};

// As it is passed.
Lists pattern_of(const SparseMatrix& a)
{
    Lists lists(a.n());
    for (i64 i = 0; i < a.n(); ++i)
        for (const auto& [j, value] : a.rows[i])
            if (j >= i || !passes_triangle(a.type)) lists[i].insert(j);
    return lists;
}

// Enters each entry off the diagonal in both directions. The sets drop the duplicates that arise
// when a pattern holds both triangles.
Lists graph_of(const Lists& pattern)
{
    Lists graph(pattern.size());
    for (i64 i = 0; i < i64(pattern.size()); ++i)
        for (const i64 j : pattern[i])
            if (i != j) {
                graph[i].insert(j);
                graph[j].insert(i);
            }
    return graph;
}

// The rows below the diagonal in each column of L.
Lists fill_of(const Lists& graph, const Indices& iperm)
{
    Lists columns(graph.size());
    // Each edge goes to the column of whichever end is eliminated first, in the new numbers.
    for (size_t v = 0; v < graph.size(); ++v)
        for (const i64 w : graph[v])
            if (iperm[w] > iperm[v]) columns[iperm[v]].insert(iperm[w]);
    // Eliminating a column joins its remaining rows, and it is enough to hand them to the column
    // of its first row: {1, 2} in column 0 puts 2 into column 1. Columns must be taken in
    // ascending order, since each is complete only after the ones before it.
    for (const auto& column : columns)
        if (!column.empty()) columns[*column.begin()].insert(std::next(column.begin()), column.end());
    return columns;
}

// Compares each supernode with the exact fill, rebuilds the links between supernodes from the
// lists, and then replays the schedule to see that it keeps to them. Numbers inside the lists,
// parents and links count from 1, while s and j here count from 0.
void expect_lists_and_links(const Symbolic<i64>& symbolic, const Lists& fill)
{
    const auto structure = symbolic.structure();
    double needed = 0, stored = 0;
    std::vector<std::vector<std::pair<i64, i64>>> links(symbolic.supernodes);
    for (i64 s = 0; s < symbolic.supernodes; ++s) {
        const i64 first = structure.first_node(s), end = structure.first_node(s + 1);
        const auto below = structure.list_below(s);
        ASSERT_LE(end - first, 129);
        for (i64 j = first; j < end; ++j) {
            ASSERT_EQ(structure.list(s)[j - first], j + 1);
            // The list may hold more rows than the column needs, because the columns of a
            // supernode share one list, but none may be missing.
            ASSERT_TRUE(std::ranges::includes(structure.list(s), plus(indices(fill[j]), 1))) << "column " << j;
            needed += double(fill[j].size() + 1);
            // Column j stores its part of the triangle inside the supernode, end - j entries, and
            // each row below it.
            stored += double(end - j + i64(below.size()));
        }
        // The parent is the supernode that holds the first row below, and 0 marks a root.
        ASSERT_EQ(symbolic.parent[s], below.empty() ? 0 : symbolic.sn_of_col[below[0] - 1]);
        // Each run of rows that lie in one supernode makes a link to it, with the number of rows
        // from there to the end. If rows 5 and 6 lie in supernode 3 and row 9 in supernode 4,
        // supernode 3 gets a link with 3 rows and supernode 4 one with 1.
        for (size_t k = 0; k < below.size(); ++k)
            if (k == 0 || symbolic.sn_of_col[below[k] - 1] != symbolic.sn_of_col[below[k - 1] - 1])
                links[symbolic.sn_of_col[below[k] - 1] - 1].emplace_back(s + 1, below.size() - k);
    }
    // Merging columns may store zeros, but at most a fifth more than needed and two entries per
    // column.
    EXPECT_LE(stored, 1.2 * needed + 2 * double(fill.size()));

    // Marks the supernodes that the schedule has passed. Each must come once, and after all the
    // sources of its links, since it takes their updates.
    std::vector<bool> taken(symbolic.supernodes);
    ASSERT_EQ(i64(symbolic.schedule.size()), symbolic.supernodes);
    for (const i64 entry : symbolic.schedule) {
        const i64 s = solver::scheduled_supernode(entry);
        ASSERT_EQ(symbolic.link_start[s + 1] - symbolic.link_start[s], i64(links[s].size()));
        for (i64 slot = symbolic.link_start[s]; const auto& link : links[s]) {
            ASSERT_EQ(link, std::pair(symbolic.link_source[slot], symbolic.link_rows[slot]));
            ASSERT_TRUE(taken[symbolic.link_source[slot++] - 1]);
        }
        ASSERT_FALSE(taken[s]);
        taken[s] = true;
    }
}

// The nodes follow each other level by level, and a supernode's parent lies in its node or above it.
void expect_tree(const Symbolic<i64>& symbolic)
{
    const auto tree = symbolic.tree();
    i64 next = 0;
    for (i64 level = 0; level < tree.levels(); ++level) {
        // Everything above the leaves is the top, which starts where level 0 ends and reaches to
        // the last supernode.
        EXPECT_TRUE(level != 1 || (tree.top().first == next && tree.top().end == symbolic.supernodes));
        // Each level has half the nodes of the one below it.
        for (i64 node = 0; node < tree.leaves >> level; ++node) {
            const solver::Range range = tree.range(level, node);
            ASSERT_EQ(range.first, std::exchange(next, range.end));
            for (i64 s = range.first; s < range.end; ++s) {
                bool found = symbolic.parent[s] == 0;
                for (i64 above = level; above < tree.levels(); ++above) {
                    // Shifting the node by its level gives a leaf beneath it, whose path leads
                    // through the node itself and those above: node 1 of level 1 is reached from
                    // leaf 2. Parents count from 1, so one lies in a range if it is above first
                    // and at most end.
                    const solver::Range path = tree.on_path(node << level, above);
                    found |= symbolic.parent[s] > path.first && symbolic.parent[s] <= path.end;
                }
                ASSERT_TRUE(found) << "supernode " << s;
            }
        }
    }
    EXPECT_EQ(next, symbolic.supernodes);
}

TEST(Analysis, FindsTheStructureOfTheFactor)
{
    // The star joins row 0 to all others. The forest has two parts that don't touch, the second
    // moved up by 50, which leaves rows between and after them without neighbours.
    Edges star, forest = grid_edges(40, 1);
    for (i64 i = 1; i < 300; ++i) star.emplace_back(0, i);
    for (const auto& [v, w] : grid_edges(9, 9)) forest.emplace_back(v + 50, w + 50);
    const SparseMatrix matrices[] = {
        grid_matrix(VOK_PDS_REAL_DEFINITE, 14, 13, 13),       random_matrix(VOK_PDS_REAL_GENERAL, 600, 2000),
        saddle_point_matrix(VOK_PDS_REAL_INDEFINITE, 70, 60), matrix_on(VOK_PDS_REAL_DEFINITE, 300, star),
        matrix_on(VOK_PDS_REAL_DEFINITE, 140, forest),        matrix_on(VOK_PDS_REAL_DEFINITE, 1, {}, 300)};
    for (const SparseMatrix& a : matrices)
        for (const bool marks : {false, true}) {
            SCOPED_TRACE(testing::Message() << "n " << a.n() << ", marks " << marks);
            SolverCaller caller(false, true);
            caller.pass(a);
            caller.iparm[VOK_PDS_PARTIAL_SOLVE] = marks;
            // Marks rows 5, 102, 199 and so on. They are passed in both rounds, and without the
            // parameter above they must have no effect.
            for (i64 i = 0; i < a.n(); ++i) caller.perm.push_back(i % 97 == 5);
            ASSERT_EQ(caller.call(11), 0);
            const Symbolic<i64>& symbolic = caller.handle<i64>().symbolic;
            for (i64 k = 0; k < a.n(); ++k) {
                // Marked rows must end up in the supernodes behind the first marked one, and no
                // other row may be there.
                ASSERT_EQ(symbolic.iperm[symbolic.perm[k]], k);
                ASSERT_EQ(marks && caller.perm[symbolic.perm[k]],
                          symbolic.sn_of_col[k] > symbolic.first_marked_supernode());
            }
            expect_lists_and_links(symbolic, fill_of(graph_of(pattern_of(a)), indices(symbolic.iperm)));
            expect_tree(symbolic);
            // Makes sure that large matrices get a tree with several leaves, without which the
            // check of the tree would show little.
            EXPECT_TRUE(a.n() < 2000 || symbolic.leaves > 1);
        }
}

// Against all permutations. A third of the entries are zeros, so some matrices have no full matching.
TEST(Matching, HasTheLargestProductAndExponentsThatProveIt)
{
    constexpr i64 n = 6;
    // The pattern is full, and a missing entry is shown by an infinite cost instead.
    const Rows rows(Lists(n, {0, 1, 2, 3, 4, 5}), 0);
    std::mt19937 bits(1);
    for (int trial = 0; trial < 300; ++trial) {
        std::vector<double> cost(n * n);
        // Depending on the trial, 3 to 7 of ten entries are missing. The other costs are whole
        // numbers from -10 to 9, so their sums are exact and can be compared for equality.
        for (double& c : cost) c = i64(bits() % 10) < 3 + trial % 5 ? INFINITY : double(bits() % 20) - 10;
        double least = INFINITY;
        i64 most_matched = 0;
        // Starts in ascending order, because next_permutation reports the end when it comes back
        // to that order. All 720 permutations are visited.
        Indices column = {0, 1, 2, 3, 4, 5};
        do {
            double sum = 0;
            i64 matched = 0;
            for (i64 i = 0; i < n; ++i) {
                sum += cost[i * n + column[i]];
                matched += cost[i * n + column[i]] != INFINITY;
            }
            least = std::min(least, sum);
            most_matched = std::max(most_matched, matched);
        } while (std::ranges::next_permutation(column).found);

        const solver::Matching<i64> matching({{n, rows.start.data(), rows.column.data()}, cost.data()});
        // Unmatched rows hold -1. Even without a full matching, as many rows as possible must be
        // matched.
        ASSERT_EQ(n - std::ranges::count(matching.column_of, -1), most_matched);
        if (most_matched < n) continue;
        double sum = 0;
        for (i64 i = 0; i < n; ++i) {
            sum += cost[i * n + matching.column_of[i]];
            for (i64 j = 0; j < n; ++j) {
                // The exponents prove the matching: the slack is zero at matched entries and not
                // negative elsewhere, so no permutation can cost less than the sum of the
                // exponents, which this matching reaches. Missing entries have infinite slack and
                // pass.
                const double slack = cost[i * n + j] - matching.exponents.row[i] - matching.exponents.column[j];
                ASSERT_TRUE(j == matching.column_of[i] ? std::abs(slack) < 1e-12 : slack > -1e-12);
            }
        }
        ASSERT_EQ(sum, least);
    }
}

// A pattern in a random order, with its factor.
struct Ordered {
    i64 n;
    Lists pattern, graph, fill;
    // perm gives the old number at each new place and iperm the reverse. Parents and counts are in
    // the new numbers.
    Indices perm, iperm, parent, counts;

    explicit Ordered(const SparseMatrix& a)
        : n(a.n()), pattern(pattern_of(a)), graph(graph_of(pattern)), perm(n), iperm(n)
    {
        std::iota(perm.begin(), perm.end(), 0);
        std::ranges::shuffle(perm, std::mt19937(3));
        for (i64 k = 0; k < n; ++k) iperm[perm[k]] = k;
        fill = fill_of(graph, iperm);
        for (const auto& column : fill) {
            // The parent in the elimination tree is the first row below the diagonal, or -1 for a
            // root. The counts include the diagonal, which the fill leaves out.
            parent.push_back(column.empty() ? -1 : *column.begin());
            counts.push_back(i64(column.size()) + 1);
        }
    }

    // Both triangles and the diagonal, in the old numbers.
    Lists whole() const
    {
        Lists lists = graph;
        for (i64 i = 0; i < n; ++i) lists[i].insert(i);
        return lists;
    }
};

// A handle with 32-bit indices.
struct Steps {
    // The handle points into these arrays, so they must live as long as it does and a copy would
    // still point to the first object.
    std::vector<i32> ia, ja;
    Analysis<i32> handle;

    Steps(const Lists& pattern, bool unsym)
    {
        const Rows rows(pattern, 0);
        ia.assign(rows.start.begin(), rows.start.end());
        ja.assign(rows.column.begin(), rows.column.end());
        handle.n = i64(pattern.size());
        handle.ia = ia.data();
        handle.ja = ja.data();
        handle.unsym = unsym;
    }

    // Fails each of its allocations first.
    void run(i32 (*step)(void*))
    {
        // Allows one more allocation at each try until the step succeeds, so every failure point
        // is met once. The same handle is used again, so a failed step must leave it fit for
        // another try. Both -2 and -1 count as failures.
        i32 status = -2;
        for (i64 allowed = 0; status == -2 || status == -1; ++allowed) {
            vok_core_test_fail_allocations_after(allowed);
            status = step(&handle);
            vok_core_test_fail_allocations_after(-1);
            // With no allocation allowed a step must answer -2, which also shows that it needs
            // memory at all.
            ASSERT_TRUE(allowed > 0 || status == -2);
        }
        ASSERT_EQ(status, 0);
    }
};

TEST(HandleSteps, MakeTheGraphTheWholeRowsAndTheCounts)
{
    for (const SparseMatrix& a :
         {grid_matrix(VOK_PDS_REAL_DEFINITE, 1, 1), grid_matrix(VOK_PDS_REAL_DEFINITE, 9, 7),
          random_matrix(VOK_PDS_REAL_DEFINITE, 60, 400), random_matrix(VOK_PDS_REAL_GENERAL, 60, 400)}) {
        const Ordered o(a);
        Steps steps(o.pattern, a.type == VOK_PDS_REAL_GENERAL);
        Analysis<i32>& h = steps.handle;
        steps.run(vok_pds_lp64_pds_create_pattern_for_metis_omp);
        EXPECT_EQ(indices(h.xadj), Rows(o.graph, 0).start);
        EXPECT_EQ(indices(h.adjncy), Rows(o.graph, 0).column);
        // A whole pattern counts its entries without the n on the diagonal. A triangle counts the
        // neighbours in both directions.
        EXPECT_EQ(h.graph_nnz, h.unsym ? i64(steps.ja.size()) - o.n : i64(h.adjncy.size()));
        const i64 held = h.memory.current;
        // What is kept is three arrays of n + 1 numbers, one as long as ja and one for the
        // neighbours, at 4 bytes a number.
        EXPECT_EQ(held, i64(4 * (3 * (o.n + 1) + steps.ja.size() + h.adjncy.size())));

        // Puts in the order and the tree by hand, so the counting step is tested without the steps
        // that would find them. The counts only get their size, since they are the result.
        h.new_to_old.assign(o.perm.begin(), o.perm.end());
        h.old_to_new.assign(o.iperm.begin(), o.iperm.end());
        h.etree_parent.assign(o.parent.begin(), o.parent.end());
        h.col_counts.resize(o.n);
        steps.run(vok_pds_lp64_sp_pds_nnz_count_omp);
        EXPECT_EQ(indices(h.col_counts), o.counts);
        // Working memory has been used, which the peak shows, and is given back at the end.
        EXPECT_TRUE(h.memory.current == held && h.memory.peak > held);

        h.iparm[VOK_PDS_BLOCKS] = -50;
        steps.run(vok_pds_lp64_pds_create_vbsr_omp);
        h.row_order = h.new_to_old;
        steps.run(vok_pds_lp64_pds_create_full_ja_omp);
        Lists moved;
        // The rows come in the new order but keep their old column numbers. A triangle is expected
        // to be completed first.
        for (const Lists whole = h.unsym ? o.pattern : o.whole(); const i64 row : o.perm) moved.push_back(whole[row]);
        EXPECT_EQ(indices(h.full_ja), Rows(moved, 0).column);
    }
}

TEST(HandleSteps, GroupRowsThatAreAlike)
{
    // Two triangles that share row 2, then three rows without neighbours.
    const Lists pattern = {{0, 1, 2}, {1, 2}, {2, 3, 4}, {3, 4}, {4}, {5}, {6}, {7}};
    // Row 2 has five columns in the whole pattern and shares three with rows 0 and 3: too few at
    // 80 percent, enough at 50, where rows 0 to 4 become one block. Rows 5 to 7 form a block
    // although they share no column. A marked row stands alone and splits the rows around it, so
    // marking 6 gives the starts 0, 5, 6, 7, 8.
    const struct {
        i32 percent, marked;
        Indices block_start;
        Lists graph;
    } cases[] = {{80, -1, {0, 2, 3, 5, 8}, {{1}, {0, 2}, {1}, {}}},
                 {50, -1, {0, 5, 8}, {{}, {}}},
                 {50, 6, {0, 5, 6, 7, 8}, {{}, {}, {}, {}}},
                 {50, 1, {0, 1, 2, 5, 8}, {{1, 2}, {0, 2}, {0, 1}, {}}}};
    for (const auto& c : cases)
        for (const i64 threads : {1, 2, 8}) {
            Steps steps(pattern, threads == 8);
            Analysis<i32>& h = steps.handle;
            std::vector<i32> marks(8);
            // One assignment marks the row and turns the marks on. Without it both stay 0.
            if (c.marked >= 0) marks[c.marked] = h.iparm[VOK_PDS_SCHUR] = 1;
            h.row_select = marks.data();
            h.iparm[VOK_PDS_BLOCKS] = -c.percent;
            h.step_threads = threads;
            // The graph of the rows has to be there first. The next step replaces it by the graph
            // of the blocks and sets n to their number, while orig_n keeps the number of rows.
            steps.run(vok_pds_lp64_sp_pds_create_pattern_for_metis_omp);
            steps.run(vok_pds_lp64_sp_pds_create_vbsr_omp);
            EXPECT_EQ(indices(h.block_start), c.block_start);
            EXPECT_EQ(indices(h.xadj), Rows(c.graph, 0).start);
            EXPECT_EQ(indices(h.adjncy), Rows(c.graph, 0).column);

            Lists blocks(h.n);
            for (i64 i = 0; i < h.orig_n; ++i) {
                const i64 block = h.row_to_block[i];
                EXPECT_TRUE(h.block_start[block] <= i && i < h.block_start[block + 1]);
                // Builds the expected blocks from the entries. A triangle stands for both
                // directions, while a whole pattern is taken as it is passed.
                for (const i64 j : pattern[i]) {
                    blocks[block].insert(h.row_to_block[j]);
                    if (!h.unsym) blocks[h.row_to_block[j]].insert(block);
                }
            }
            const Rows expected(blocks, 0);
            EXPECT_EQ(indices(h.full_ptr), expected.start);
            // The separate block pattern is made for whole patterns and stays empty for triangles.
            EXPECT_EQ(indices(h.block_ia), h.unsym ? expected.start : Indices());
            EXPECT_EQ(indices(h.block_ja), h.unsym ? expected.column : Indices());
        }
}

TEST(Adjacency, ComesFromATriangleOrAWholePattern)
{
    for (const i64 n : {0, 1, 10, 20000}) {
        const Lists triangle = pattern_of(random_matrix(VOK_PDS_REAL_DEFINITE, n, 3 * n)), graph = graph_of(triangle);
        const Rows expected(graph, 1);
        // Mode 1 reads a triangle, with and without the single pass, and mode 2 a whole pattern.
        // Both must give the same graph, so the two matrices are made with the same size and
        // number of edges.
        for (const auto& [mode, one_pass] : {std::pair<i64, i64>(1, 0), {1, 1}, {2, 0}}) {
            const Rows a(mode == 1 ? triangle : pattern_of(random_matrix(VOK_PDS_REAL_SYMMETRIC_PATTERN, n, 3 * n)), 1);
            Indices start(n + 1), neighbours(expected.column.size()), work(2 * n + 2);
            vok_pds_ladj_mod_vavoviv(&n, 0, 0, 0, &one_pass, a.start.data(), a.column.data(), 0, start.data(),
                                     neighbours.data(), work.data(), &mode);
            EXPECT_EQ(start, expected.start);
            EXPECT_EQ(neighbours, expected.column);
        }
    }
}

TEST(Counts, OfRowsAndColumnsWidenPanelsWhereColumnsAreLong)
{
    const Ordered o(random_matrix(VOK_PDS_REAL_DEFINITE, 200, 500));
    const Rows a(o.whole(), 1);
    // Entries in each row of L without the diagonal, unlike the column counts, which include it.
    Indices expected_rows(o.n);
    for (const auto& column : o.fill)
        for (const i64 i : column) ++expected_rows[i];
    // The width grows from 64 to 256 just in the third case, with many threads and large entries.
    // It stays with one thread, with small entries, or with a width of 1. The last case runs out
    // of memory at its fourth allocation.
    const struct {
        i64 block, width, entry_size, new_width, threads, allocations;
    } cases[] = {{-1, 64, 1 << 30, 64, 1, -1},
                 {0, 64, 1, 64, 3, -1},
                 {0, 64, 1 << 30, 256, 8, -1},
                 {0, 1, 1 << 30, 1, 8, -1},
                 {0, 64, 1, 64, 8, 3}};
    // A copy, because the call writes the new width into it.
    for (auto c : cases) {
        const ThreadCap cap(i32(c.threads));
        Indices rows(o.n, -1), columns(o.n, 0);
        i64 n = 0, largest = 0, block = c.block, single = 0, status = 1;
        vok_core_test_fail_allocations_after(c.allocations);
        // Adding 1 to the parents turns the -1 of a root into 0.
        vok_pds_lnnt_vavoviv(&o.n, a.start.data(), a.column.data(), plus(o.perm, 1).data(), plus(o.iperm, 1).data(),
                             plus(o.parent, 1).data(), &n, rows.data(), columns.data(), &largest, 0, &c.width, &block,
                             &single, &c.entry_size, &status);
        vok_core_test_fail_allocations_after(-1);
        ASSERT_EQ(status, c.allocations < 0 ? 0 : VOK_PDS_NO_MEMORY);
        if (status != 0) continue;
        EXPECT_EQ(rows, expected_rows);
        EXPECT_EQ(columns, o.counts);
        EXPECT_TRUE(n == o.n && largest == std::ranges::max(o.counts) && c.width == c.new_width);
        // A block of -1 stays as it was passed. Otherwise the call chooses a size of at least 512
        // * 1024.
        EXPECT_TRUE(c.block < 0 ? block == -1 : block >= 512 * 1024);
    }
}

// Supernodes of three columns, and which place of the matrix each position stands for. Numbers count from 1.
struct Storage {
    using Place = std::pair<i64, i64>;
    // Starts and lists count from 1. lower and upper hold, for each position in the storage, the
    // row and column it stands for.
    Indices first{1}, list_start{1}, lists, l_start, u_start;
    std::vector<Place> lower, upper;  // in the numbers of the matrix that was ordered, from 0

    explicit Storage(const Ordered& o)
    {
        // Takes every three neighbouring columns as a supernode, whether they are alike or not,
        // and gives them the union of their rows. The last supernode may be narrower.
        for (i64 f = 0, end; f < o.n; f = end) {
            end = std::min(f + 3, o.n);
            std::set<i64> list;
            for (i64 j = f; j < end; ++j) {
                list.insert(j);
                list.insert(o.fill[j].begin(), o.fill[j].end());
            }
            for (i64 j = f; j < end; ++j) {
                l_start.push_back(i64(lower.size()) + 1);
                u_start.push_back(i64(upper.size()) + 1);
                // Each column stores the whole list, including the rows above the diagonal inside
                // the supernode, and U takes the rows beyond it. A supernode of columns 0 to 2
                // with the list {0, 1, 2, 7} gets 12 places in L and 3 in U.
                for (const i64 i : list) {
                    lower.emplace_back(o.perm[i], o.perm[j]);
                    if (i >= end) upper.emplace_back(o.perm[j], o.perm[i]);
                }
            }
            for (const i64 i : list) lists.push_back(i + 1);
            first.push_back(end + 1);
            list_start.push_back(i64(lists.size()) + 1);
        }
    }
};

// Short rows, a long one and a full one, since each is sorted in its own way.
SparseMatrix with_long_rows(int type)
{
    Edges edges = random_edges(150, 900);
    for (i64 i = 1; i < 150; ++i) {
        edges.emplace_back(0, i);
        // Row 7 gets neighbours up to 119 and stays long but not full. For the remaining i the
        // edge to row 0 is given once more.
        edges.emplace_back(i < 120 && i != 7 ? 7 : 0, i);
    }
    return matrix_on(type, 150, edges);
}

// The row is the last one that starts at or before the entry. With the starts 1, 3, 4, entry 3 is
// found in row 1, counted from 0. Taking the last such row also skips empty rows.
Storage::Place place_of_entry(const Rows& a, i64 entry)
{
    return {std::ranges::upper_bound(a.start, entry) - a.start.begin() - 1, a.column[entry - 1] - 1};
}

TEST(EntryMaps, PlaceEachEntryOfATriangle)
{
    for (const SparseMatrix& matrix :
         {grid_matrix(VOK_PDS_REAL_DEFINITE, 1, 1), with_long_rows(VOK_PDS_REAL_DEFINITE)}) {
        const Ordered o(matrix);
        const Storage storage(o);
        const Rows a(o.pattern, 1);
        const i64 n = o.n, entries = i64(a.column.size()), supernodes = i64(storage.first.size()) - 1, yes = 1;
        Indices source(entries), position(entries), row(entries), start(n + 1), work1(n), work2(n);
        // Each entry off the diagonal comes twice in the whole pattern and the n on the diagonal
        // once, which makes 2 * entries - n.
        Indices pat_ptr(n + 1), pat_col(2 * entries - n), pat_src(2 * entries - n);
        vok_pds_invs_perm_mod_vavoviv(&n, a.start.data(), a.column.data(), plus(o.perm, 1).data(),
                                      plus(o.iperm, 1).data(), &supernodes, storage.first.data(), 0,
                                      storage.list_start.data(), storage.lists.data(), storage.l_start.data(),
                                      source.data(), pat_ptr.data(), pat_col.data(), pat_src.data(), work1.data(),
                                      work2.data(), 0, start.data(), position.data(), row.data(), &yes);
        ASSERT_EQ(start[n], entries + 1);
        // As many different sources as entries means that each entry is placed exactly once.
        ASSERT_EQ(i64(std::set(source.begin(), source.end()).size()), entries);
        for (i64 k = 0; k < n; ++k)
            for (i64 record = start[k] - 1; record < start[k + 1] - 1; ++record) {
                const auto [i, j] = storage.lower[std::abs(position[record]) - 1];
                ASSERT_TRUE(o.iperm[j] == k && o.iperm[i] >= k && row[record] == i + 1);
                // A negative position marks an entry that lies in L transposed. Entry (2, 5) keeps
                // its place if 5 is eliminated before 2. If 2 comes first, it goes to place (5, 2)
                // with a minus sign. The diagonal is always positive.
                ASSERT_EQ(place_of_entry(a, source[record]), position[record] > 0 ? std::pair(i, j) : std::pair(j, i));
                ASSERT_TRUE(i != j || position[record] > 0);
            }
    }
}

TEST(EntryMaps, PlaceEachEntryOfAWholeMatrixInLOrInU)
{
    for (const auto& [pattern_type, type, moved] :
         {std::tuple<int, i64, bool>(VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_SYMMETRIC_PATTERN, false),
          {VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL, false},
          {VOK_PDS_REAL_GENERAL, VOK_PDS_REAL_GENERAL, false},
          {VOK_PDS_REAL_GENERAL, VOK_PDS_COMPLEX_GENERAL, true}}) {
        const Ordered o(with_long_rows(pattern_type));
        const Storage storage(o);
        const i64 n = o.n, supernodes_and_1 = i64(storage.first.size()), yes = 1;
        Indices match(n), composed(n, 0);
        Lists pattern(n);
        // Row k of the ordered pattern is passed as row match[k], moved by 9 in the last case, so
        // the function has to undo the shift.
        for (i64 k = 0; k < n; ++k) pattern[match[k] = moved ? (k + 9) % n : k] = o.pattern[k];
        const Rows a(pattern, 1);
        Rows pat(o.graph, 1);
        // The graph comes without its diagonal, and n places more are left free behind it.
        const i64 entries = i64(a.column.size()), room = i64(pat.column.size()) + n;
        pat.column.resize(room);
        Indices pat_src(room), u_start(n + 1), u_position(room), l_start(n + 1), l_position(entries), source(entries),
            row(entries), sizes(32);
        i64 status = 0;
        vok_pds_inv_perm_mod_mod_vavoviv(
            &n, &type, a.start.data(), a.column.data(), plus(o.perm, 1).data(), plus(o.iperm, 1).data(),
            plus(match, 1).data(), 0, composed.data(), pat.start.data(), pat.column.data(), pat_src.data(),
            &supernodes_and_1, storage.first.data(), storage.u_start.data(), storage.l_start.data(),
            storage.list_start.data(), storage.lists.data(), &yes, u_start.data(), u_position.data(), l_start.data(),
            l_position.data(), source.data(), row.data(), sizes.data(), &status);
        ASSERT_EQ(status, 0);
        const i64 in_lower = l_start[n] - 1;
        // The last two sizes are the number of records in L, rounded up to an even number, and the
        // number in U. Together the records cover every entry.
        ASSERT_TRUE(sizes[30] == in_lower + in_lower % 2 && sizes[31] == entries - in_lower &&
                    sizes[31] == u_start[n] - 1);
        ASSERT_EQ(i64(std::set(source.begin(), source.end()).size()), entries);
        // Sources and rows hold the records of L first and those of U behind them, while the
        // positions are in two separate arrays.
        for (i64 record = 0; record < entries; ++record) {
            const auto [i, j] = record < in_lower ? storage.lower[l_position[record] - 1]
                                                  : storage.upper[u_position[record - in_lower] - 1];
            // Rows of the storage are in the numbers that were ordered, so the passed row is found
            // through match. Columns aren't moved.
            ASSERT_EQ(place_of_entry(a, source[record]), std::pair(match[i], j));
            ASSERT_EQ(row[record], match[i] + 1);
        }
        // The composed order is written for a pattern that isn't symmetric. For a symmetric one
        // the zeros stay, even in the second case, where the type says general.
        for (i64 k = 0; k < n; ++k)
            ASSERT_EQ(composed[k], pattern_type == VOK_PDS_REAL_GENERAL ? match[o.perm[k]] + 1 : 0);
    }
}

template <class R, class I> struct Converted {
    // Negative numbers and null pointers show that a conversion has not yet delivered anything.
    I blocks = -1, widest = -1, count = -1;
    R* values = nullptr;
    I *start = nullptr, *column = nullptr, *part = nullptr;

    // Can be called again on the same object: the converter then gets the arrays of the last call
    // and may fill them anew.
    template <class Convert> void run(Convert convert, const Lists& pattern, const std::vector<R>& a, I percent, I kind)
    {
        const Rows rows(pattern, 1);
        const std::vector<I> ia(rows.start.begin(), rows.start.end()), ja(rows.column.begin(), rows.column.end());
        const I n = I(pattern.size());
        convert(&n, a.data(), ia.data(), ja.data(), &blocks, &values, &start, &column, &part, &widest, percent, &count,
                kind);
    }
    // The converter allocates the four arrays with the library's allocator and the caller frees
    // them, so a copy of this object would free them twice.
    ~Converted()
    {
        for (void* array : std::initializer_list<void*>{values, start, column, part}) vok_serv_free(array);
    }
};

TEST(VariableBlocks, HoldTheValuesOfAMatrix)
{
    const Lists pattern = {{0, 1}, {0, 1}, {2, 3}, {0, 2, 3}};
    Converted<double, i64> c;
    for (i64 allowed = 0; c.blocks < 0; ++allowed) {
        // After each failure nothing may have been delivered, neither an array nor a number.
        ASSERT_TRUE(!c.values && !c.start && !c.column && !c.part && c.count < 0 && c.widest < 0);
        vok_core_test_fail_allocations_after(allowed);
        c.run(vok_pds_convert_to_vbsr, pattern, {9, 9, 9, 9, 9, 9, 9, 9, 9}, 40, 1);
        vok_core_test_fail_allocations_after(-1);
    }
    const double* const first_values = c.values;
    // The second conversion writes the true values over the nines and must keep the same array.
    // Rows 0 and 1 form one block and rows 2 and 3 another. Three blocks of 2 by 2 are filled,
    // which makes 12 values.
    c.run(vok_pds_convert_to_vbsr, pattern, {1, 2, 3, 4, 5, 6, 7, 8, 9}, 40, 1);
    ASSERT_TRUE(c.values == first_values && c.blocks == 2 && c.widest == 2 && c.count == 12);
    EXPECT_EQ(Indices(c.part, c.part + 3), Indices({1, 3, 5}));
    EXPECT_EQ(Indices(c.start, c.start + 3), Indices({1, 2, 4}));
    EXPECT_EQ(Indices(c.column, c.column + 3), Indices({1, 1, 2}));
    // Blocks are stored by columns, with zeros for entries the matrix lacks: rows (1, 2) and (3,
    // 4) become 1, 3, 2, 4. The 7 in row 3 fills the second block as 0, 7, 0, 0.
    EXPECT_EQ(std::vector(c.values, c.values + 12), std::vector<double>({1, 3, 2, 4, 0, 7, 0, 0, 5, 8, 6, 9}));

    Converted<float, i32> complex;
    // Kind 2 takes two numbers for each value, so the count of 4 stands for 8 floats.
    complex.run(vok_pds_lp64_sp_convert_to_vbsr, {{0, 1}, {1}}, {1, 2, 3, 4, 5, 6}, 100, 2);
    ASSERT_EQ(complex.count, 4);
    EXPECT_EQ(std::vector(complex.values, complex.values + 8), std::vector<float>({1, 2, 0, 0, 3, 4, 5, 6}));
}

TEST(VariableBlocks, FollowTheThresholdInItsOwnPrecisionAcrossChunks)
{
    // Rows 0 and 1 have ten columns and share nine; the other rows are there for symmetry.
    Lists pattern(11);
    // Nine of ten columns are exactly the 90 percent asked for, so rounding decides. In double the
    // two rows stay apart, in float they join.
    pattern[0] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
    pattern[1] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 10};
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        Converted<double, i32> wide;
        Converted<float, i64> single;
        wide.run(vok_pds_lp64_convert_to_vbsr, pattern, std::vector<double>(20), 90, 1);
        single.run(vok_pds_sp_convert_to_vbsr, pattern, std::vector<float>(20), 90, 1);
        // Counted from 1, rows 3 to 9 form one block in both cases, and rows 10 and 11 stand
        // alone. The number of threads must not change this.
        EXPECT_EQ(Indices(wide.part, wide.part + wide.blocks + 1), Indices({1, 2, 3, 10, 11, 12}));
        EXPECT_EQ(Indices(single.part, single.part + single.blocks + 1), Indices({1, 3, 10, 11, 12}));
    }
}

}  // namespace
}  // namespace vok::test
