// The exported drivers for a factor on disk, on the entry's analysis.
#include <dlfcn.h>
#include <vok/core_service.h>

#include "core/solver/single_steps/disk_record.hpp"
#include "core/testing.h"
#include "layer/solver/factor/tasks.hpp"
#include "solver/disk.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

using namespace solver;

using Addresses = std::vector<const void*>;

// The left list is taken by value and grows in place, so chained sums build an argument list from
// left to right and leave the right operand as it was.
Addresses operator+(Addresses head, const Addresses& tail)
{
    head.insert(head.end(), tail.begin(), tail.end());
    return head;
}

// All arguments are addresses, so one signature serves: a driver doesn't see those behind its own.
void call_by_name(const std::string& name, Addresses arguments)
{
    // Missing places become null pointers. Sixty is exactly the longest list that factor() builds:
    // with complete pivots it has 36 + 5 + 6 + 13 addresses. A longer list would be cut here
    // without notice, so this number and the one in the index sequence below must grow with it.
    arguments.resize(60);
    // A name that isn't exported ends this function alone. The caller goes on, and factor() then
    // returns the 99 its error started with.
    void* const driver = dlsym(RTLD_DEFAULT, name.c_str());
    ASSERT_TRUE(driver) << name;
    // The indexes 0 to 59 are expanded twice: the comma in decltype drops k and leaves const
    // void*, which gives the function type sixty pointer parameters, and arguments[k] fills them
    // in order.
    [&]<size_t... k>(std::index_sequence<k...>)
    {
        reinterpret_cast<void (*)(decltype(k, static_cast<const void*>(nullptr))...)>(driver)(arguments[k]...);
    }
    (std::make_index_sequence<60>());
}

// The names of a type's factorization and solve.
std::pair<std::string, std::string> names_of(int type)
{
    // The tests for single types must come first, since the last statement divides what is left by
    // number alone: types below VOK_PDS_REAL_GENERAL get the plain LU names, the others those with
    // _unsym.
    const std::string c = has_complex_values(type) ? "c_" : "";
    if (type == VOK_PDS_REAL_DEFINITE) return {"blkl", "blkslvs"};
    if (type == VOK_PDS_REAL_INDEFINITE) return {"blkldl", "blkldlslvs"};
    if (type == VOK_PDS_HERMITIAN_DEFINITE) return {"ch_blkl", "ch_blkslvs"};
    if (type == VOK_PDS_HERMITIAN_INDEFINITE) return {"ch_blkldl", "ch_blkldlslvs"};
    if (type == VOK_PDS_COMPLEX_SYMMETRIC) return {"c_blkl", "c_blkslvs"};
    return type < VOK_PDS_REAL_GENERAL ? std::pair(c + "blklu", c + "blkslv")
                                       : std::pair(c + "blklu_unsym", c + "blkslv_unsym");
}

// A caller of the drivers: it has put the lists of an analysis on disk. The matrix is passed with rows and columns
// divided by factors that the scaling drivers multiply them with again.
template <class T, class I> struct Caller {
    using R = Real<T>;

    // Without 2x2 pivots both the kind and pivot_mode change: the kind steers the comparison in
    // memory, pivot_mode the drivers, and the two must agree.
    explicit Caller(const SparseMatrix& matrix, bool two_by_two = true)
        : a(matrix), kind(kind_of_type(a.type, two_by_two)), pivot_mode(!two_by_two), n(I(a.n()))
    {
        // Both parameters must stand before the analysis, which also makes the disk plan that
        // choose() reads. The result stays in the entry's handle, and the drivers get pointers
        // into it.
        entry.iparm[VOK_PDS_PARAMETERS_GIVEN] = entry.iparm[VOK_PDS_OUT_OF_CORE] = 1;
        entry.pass(a);
        EXPECT_EQ(entry.call(11), 0);
        supernodes = I(symbolic().supernodes);
        total_work = symbolic().total_work;
        for (size_t stream = 0; stream < size_t(Stream::count); ++stream) store.create(Stream(stream));
        put(Stream::rows, symbolic().rows);
        list_entries();
        list_links();
        // This copy counts from one, so its readers in this class subtract one.
        for (const I column : symbolic().perm) perm.push_back(column + 1);
        // The record carries these two members as addresses in integers. A copied or moved Caller
        // would still point to the old ones, so change their contents in place, as choose() does
        // with the arrays.
        record[disk_word::store] = i64(&store);
        record[disk_word::arrays] = i64(&arrays);
        arrays.diagonal = diagonal.data();
    }

    const Symbolic<I>& symbolic() { return entry.handle<I>().symbolic; }
    // Writes the whole list at the start of its stream, so a second put to the same stream would
    // replace the first.
    template <class List> void put(Stream stream, const List& list)
    {
        store.write(stream, 0, list.size(), list.data());
    }

    // Goes through the matrix row by row and fills the values, their divided copies, rows and
    // columns side by side. Then it writes three streams of equal length for each triangle: the
    // position in the factor, the number of the value counted from one, and the row.
    void list_entries()
    {
        const Problem<T, I>& state = entry.state<T, I>();
        scaled = kind.has_d() || kind.method == Method::complete_pivots;
        // The remainder binds tighter than the shift, so the factors are powers of two from 1 to
        // 64: i = 9 gives 1 << 2 = 4. Multiplying by them again is exact. Without an upper factor
        // the second half repeats the first, which keeps the divided matrix symmetric. With one
        // the halves may differ: for n = 720, row 0 has 1 << 6 = 64 and column 0 has 1.
        for (I i = 0; i < 2 * n; ++i) scaling.push_back(scaled ? R(1 << (kind.has_upper() ? i : i % n) % 7) : 1);
        std::vector<I> value_row;
        for (I i = 0; i < n; ++i)
            for (I p = state.start[i]; p < state.start[i + 1]; ++p) {
                const I j = state.column[p];
                const Number v = a.rows[i].at(j);
                values.push_back(value<T>(v.real(), v.imag()));
                // The factor of the row lies in the second half of the list, that of the column in
                // the first.
                unscaled.push_back(values.back() / scaling[n + i] / scaling[j]);
                value_row.push_back(i + 1);
                value_column.push_back(j + 1);
            }
        // This pointer runs on through both turns of the loop: the sources of the lower entries
        // come first, those of the upper entries follow. Hence the sources are copied before the
        // inner loop moves it.
        const I* source = symbolic().entry_source.data();
        for (const bool upper : {false, true}) {
            const auto& positions = upper ? symbolic().u_entry_pos : symbolic().l_entry_pos;
            std::vector<I> sources(source, source + positions.size()), rows;
            // For a negative position the entry's column serves as its row in the factor.
            for (const i64 position : positions)
                rows.push_back((position < 0 ? value_column : value_row)[*source++ - 1]);
            put(upper ? Stream::u_positions : Stream::l_positions, positions);
            put(upper ? Stream::u_sources : Stream::l_sources, sources);
            put(upper ? Stream::u_rows : Stream::l_rows, rows);
        }
        record[disk_word::upper_entries] = i64(values.size());
    }

    // Turns the links of the analysis around. It lists the sources of each target, while the
    // drivers are also given the targets of each source. Targets are visited in rising order, so
    // the links of one source rise as well.
    void list_links()
    {
        const Symbolic<I>& s = symbolic();
        std::vector<std::vector<std::pair<I, I>>> outgoing(supernodes);
        for (I target = 0; target < supernodes; ++target) {
            incoming_start.push_back(s.link_start[target] + 1);
            update_count.push_back(I(s.link_start[target + 1] - s.link_start[target]));
            // Slots count from zero, but the sources in them from one. A target is named by its
            // last column, the one before the next supernode begins.
            for (i64 slot = s.link_start[target]; slot < s.link_start[target + 1]; ++slot)
                outgoing[s.link_source[slot] - 1].emplace_back(s.sn_first[target + 1] - 1, s.link_rows[slot]);
        }
        std::vector<I> columns, rows;
        for (const auto& links : outgoing) {
            for (const auto& [column, count] : links) {
                columns.push_back(column);
                rows.push_back(count);
            }
            // With the 1 that the list starts with, it gets one entry more than there are
            // supernodes. Sources with 2, 0 and 1 links give 1, 3, 3, 4, so two equal starts mean
            // no links.
            outgoing_start.push_back(i64(columns.size()) + 1);
        }
        put(Stream::link_columns, columns);
        put(Stream::link_rows, rows);
    }

    // Schedule 2 gets room for two panels, the others for an eighth of the factor and two panels.
    void choose(i64 schedule)
    {
        // The greatest width times the greatest height bounds the values of a single panel, even
        // if no panel has both.
        const i64 panel = symbolic().widest * symbolic().tallest;
        const DiskPlan<I>& plan = entry.handle<I>().disk;
        record[disk_word::schedule] = schedule;
        record[disk_word::source_values] = panel;
        record[disk_word::source_rows] = symbolic().tallest;
        record[disk_word::value_capacity] = panel + (schedule == 2 ? panel : plan.resident);
        // Outside schedule 2 the rows get as many places as the values, which is enough because a
        // panel has at least one value for each of its rows.
        record[disk_word::row_capacity] = schedule == 2 ? 2 * symbolic().tallest : record[disk_word::value_capacity];
        // NaN makes a value show that is used before the driver has put one there, and -1 does so
        // for rows. It also wipes out what an earlier schedule left, so that one can't help the
        // next.
        l_buffer.assign(record[disk_word::value_capacity], nan_value<T>());
        u_buffer = l_buffer;
        row_buffer.assign(record[disk_word::row_capacity], -1);
        tables = plan.branches.value().tables();
        record[disk_word::depth] = tables.depth;
        record[disk_word::levels] = tables.levels;
        // The whole struct is replaced, so the diagonal set by the constructor must be named
        // again. Its address stays the same and the record needs no change.
        arrays = {tables.level_bounds, tables.path, tables.finished, tables.first_leaf, tables.height, diagonal.data()};
    }

    // Index width and precision choose the front of the name: i32 with float gives
    // vok_pds_lp64_sp_, i64 with double just vok_pds_. A full name is then
    // vok_pds_lp64_sp_blkl_ooc_omp_vavoviv.
    std::string prefix() const
    {
        return std::string("vok_pds_") + (sizeof(I) == 4 ? "lp64_" : "") + (sizeof(R) == 4 ? "sp_" : "");
    }

    // Needs choose() before it for the buffers and tables, and pass() as well when the phase
    // includes the forward step, because x is handed over too. The factor goes to the streams,
    // while pivots, both diagonals and the counts come back in the members.
    I factor()
    {
        const Symbolic<I>& s = symbolic();
        const size_t entries = values.size(), links = s.link_source.size();
        // These go in holding zeros. The true positions, sources, rows and links were written to
        // the streams by the constructor.
        std::vector<i64> incoming_end(supernodes), l_positions(entries), u_positions(entries);
        std::vector<I> sources(2 * entries), rows(2 * entries), out_column(n), out_rows(n), in_column(links),
            in_rows(links);
        const I zero = 0, one = 1, type = a.type;
        const R threshold = R(1e-6);
        const void* const no = nullptr;
        // A driver that isn't found or doesn't set its error must not pass for a success.
        I error = 99;
        const Addresses head{no,
                             value_column.data(),
                             unscaled.data(),
                             &supernodes,
                             no,
                             &n,
                             &total_work,
                             no,
                             s.row_ptr.data(),
                             row_buffer.data(),
                             s.l_ptr.data(),
                             l_buffer.data(),
                             &trans,
                             no,
                             no,
                             no,
                             no,
                             update_count.data(),
                             incoming_end.data(),
                             s.sn_of_col.data(),
                             s.sn_first.data(),
                             piv.data(),
                             s.l_entry_start.data(),
                             l_positions.data(),
                             sources.data(),
                             perm.data(),
                             no,
                             tables.range,
                             no,
                             &zero,
                             &error,
                             no,
                             matrix_diagonal.data(),
                             factor_diagonal.data(),
                             &one,
                             &type};
        const Addresses upper{no, s.u_ptr.data(), u_buffer.data(), s.u_entry_start.data(), u_positions.data()};
        // The middle part depends on the kind: a single null with neither D nor an upper factor,
        // eight addresses with D, the upper factor and a null for LU, eleven addresses with
        // complete pivots. A wrong length would shift the whole tail.
        Addresses own{no};
        // The last count is passed before the middle one, because the array is kept in the order
        // replaced, positive, negative.
        if (kind.has_d())
            own = {&counts[0], &threshold, scaling.data(), &pivot_mode, &scaled, &counts[2], &counts[1], rows.data()};
        if (kind.method == Method::lu) own = upper + own;
        if (kind.method == Method::complete_pivots)
            own = upper + Addresses{piv2.data(), &counts[0], &threshold, scaling.data(), &scaled, rows.data()};
        const Addresses tail{incoming_start.data(),
                             no,
                             no,
                             outgoing_start.data(),
                             out_column.data(),
                             out_rows.data(),
                             in_column.data(),
                             in_rows.data(),
                             record,
                             no,
                             &nrhs,
                             x.data(),
                             no};
        call_by_name(prefix() + names_of(a.type).first + "_ooc_omp_vavoviv", head + own + tail);
        return error;
    }

    // Works in place on x, in the order of the factor's columns, and takes phase and schedule from
    // the record. The upper factor goes before the operation and pivots, the second pivots after
    // them, and the pivot mode follows x for kinds with D.
    void solve(i64 stage)
    {
        const Symbolic<I>& s = symbolic();
        const void* const no = nullptr;
        const Addresses head{&n,
                             &nrhs,
                             no,
                             no,
                             &supernodes,
                             no,
                             s.sn_first.data(),
                             s.row_ptr.data(),
                             row_buffer.data(),
                             s.l_ptr.data(),
                             l_buffer.data()};
        Addresses own{&trans, piv.data()};
        if (kind.has_upper()) own = Addresses{s.u_ptr.data(), u_buffer.data()} + own;
        if (kind.method == Method::complete_pivots) own.push_back(piv2.data());
        own = own + Addresses{x.data(), no};
        if (kind.has_d()) own.push_back(&pivot_mode);
        call_by_name(prefix() + names_of(a.type).second + "_ooc_vavoviv",
                     head + own + Addresses{no, no, &stage, record});
    }

    void pass(const Numbers& right_sides, I operation)
    {
        b = right_sides;
        trans = operation;
        nrhs = I(b.size() / n);
        x.clear();
        for (size_t i = 0; i < b.size(); ++i) {
            // The first term is the start of the right side that i falls in: with n = 720, i = 725
            // reads b[720 + perm[5] - 1]. expect_solved() uses the same index to put the solution
            // back.
            const Number v = b[i / n * n + perm[i % n] - 1];
            x.push_back(value<T>(v.real(), v.imag()));
        }
    }

    void expect_solved()
    {
        Numbers solution(b.size());
        for (size_t i = 0; i < b.size(); ++i) solution[i / n * n + perm[i % n] - 1] = x[i];
        // The drivers number the two transposed operations the other way round than residual()
        // does: 1 is checked as 2, and 2 as 1.
        EXPECT_LT(residual(a, solution, b, trans ? 3 - trans : 0), entry.tolerance()) << "trans " << trans;
        EXPECT_EQ(record[disk_word::error], 0);
    }

    // The files and the arrays hold what the same steps make in memory.
    void expect_factor_as_in_memory()
    {
        // Factors again in memory, one supernode after another, with the same analysis, threshold
        // and kind. It starts from the undivided values, so agreement also shows that the driver
        // applied the scaling.
        const Structure<I> structure = symbolic().structure();
        std::vector<T> l(structure.l_size()), u(structure.u_size()), l_read = l, u_read = u, d(n), a_diagonal(n);
        std::vector<I> own_piv = piv, own_piv2 = piv2;
        const Factorization<T, I> job{{kind, structure, l.data(), u.data(), own_piv.data(), own_piv2.data()},
                                      symbolic().links(),
                                      symbolic().entry_maps(),
                                      {values.data()},
                                      R(1e-6),
                                      nullptr,
                                      d.data()};
        SupernodeStep<T, I> step(kind, structure);
        Outcome outcome;
        for (i64 s = 0; s < supernodes; ++s) factor_supernode(job, {}, s, step, outcome, [](i64) { return true; });

        store.read(Stream::lower, 0, l.size(), l_read.data());
        store.read(Stream::upper, 0, u.size(), u_read.data());
        // Without an upper factor, column j of a panel has j places above the diagonal that don't
        // belong to the factor, for j = 2 the first two. They are cleared on both sides, so
        // leftovers there don't count as differences.
        for (i64 s = 0; s < supernodes && !kind.has_upper(); ++s) {
            const Shape shape = structure.shape(s);
            for (i64 j = 0; j < shape.width; ++j) {
                for (auto* values : {&l, &l_read})
                    std::fill_n(values->begin() + shape.l_start + j * shape.height, j, T(0));
                const I i = perm[shape.first + j] - 1;
                // The diagonal is expected as it was passed in, before scaling. Row and column
                // have the same factor here, hence the square, and with powers of two the result
                // is exact enough for the test of equality below.
                const Number entry = a.rows[i].at(i) / double(scaling[i] * scaling[i]);
                a_diagonal[shape.first + j] = value<T>(entry.real(), entry.imag());
            }
        }
        expect_near(l_read, l, tolerance<T>(100));
        expect_near(u_read, u, tolerance<T>(100));
        expect_near(factor_diagonal, d, tolerance<T>(100));
        EXPECT_EQ(matrix_diagonal, a_diagonal);
        // Pivots must be identical: another choice of swaps fails even if it would give a good
        // factor too.
        EXPECT_EQ(piv, own_piv);
        if (kind.method == Method::complete_pivots) {
            EXPECT_EQ(piv2, own_piv2);
        }
        const PivotCounts& c = outcome.counts;
        if (kind.has_d()) {
            EXPECT_EQ(counts, (std::array{I(c.replaced), I(c.positive), I(c.negative)}));
        }
    }

    SolverCaller entry{sizeof(R) == 4, sizeof(I) == 8};
    // Members are built in this order: the kind reads the matrix, and the vectors further down
    // take their length from n, so these must stay ahead of them.
    SparseMatrix a;
    Kind kind;
    I pivot_mode, n, supernodes, scaled, trans = 0, nrhs = 1;
    i64 total_work, record[disk_word::count] = {};
    Store store;
    DiskArrays<T, I> arrays{};
    BranchTables<I> tables;
    std::vector<T> values, unscaled, l_buffer, u_buffer, x;
    std::vector<T> diagonal = std::vector<T>(2 * n), matrix_diagonal = std::vector<T>(n),
                   factor_diagonal = matrix_diagonal;
    std::vector<I> piv = std::vector<I>(n), piv2 = piv, value_column, perm, update_count, row_buffer;
    std::vector<R> scaling;
    std::vector<i64> incoming_start, outgoing_start{1};
    std::array<I, 3> counts{};
    Numbers b;
};

// One Caller serves three schedules in a row, so the analysis and the lists on disk are made once,
// and each schedule writes the factor anew over the last.
template <class T, class I> void factor_and_solve_every_kind()
{
    int turn = 0;
    for (const int type : matrix_types)
        for (const bool two_by_two : {true, false}) {
            // Skips types of the other value kind, and the turn without 2x2 pivots where there is
            // no D to which it would matter.
            if (has_complex_values(type) != is_complex<T> || (!two_by_two && !kind_of_type(type).has_d())) continue;
            Caller<T, I> caller(two_by_two ? matrix_that_needs_pivots(type, 30, 24) : grid_matrix(type, 30, 24, 1, 2),
                                two_by_two);
            for (const i64 schedule : {2, 0, 3}) {
                SCOPED_TRACE(testing::Message() << caller.prefix() << " type " << type << " 2x2 " << two_by_two
                                                << " schedule " << schedule);
                const ThreadCap cap(thread_counts[turn++ % 3]);
                caller.choose(schedule);

                // The forward step goes with the factorization.
                caller.record[disk_word::phase] = schedule == 2 ? 13 : 23;
                // Schedule 2 takes operation 1, schedule 0 takes 0 and schedule 3 takes 2, so the
                // three operations all occur.
                caller.pass(right_sides(caller.a), I(schedule ? schedule - 1 : 0));
                ASSERT_EQ(caller.factor(), 0);
                caller.expect_factor_as_in_memory();
                caller.solve(0);
                caller.expect_solved();

                caller.record[disk_word::phase] = 33;
                // A second solve from the factor already on disk, with more right sides and the
                // next operation, where 2 goes back to 0.
                caller.pass(right_sides(caller.a, 5), (caller.trans + 1) % 3);
                // Each stage continues on the x of the one before, so the order counts: 4 goes
                // before 3.
                for (const i64 stage : {1, 2, 4, 3}) caller.solve(stage);
                caller.expect_solved();
            }
            // Three schedules use up three turns, so without this step a schedule would meet the
            // same thread count for each matrix. With it, schedule 2 gets entry 0, then 1, then 2.
            ++turn;
        }
}

template <class T> class DiskDrivers : public testing::Test {
};
TYPED_TEST_SUITE(DiskDrivers, ValueTypes);

TYPED_TEST(DiskDrivers, EveryScheduleGivesTheFactorOfMemoryAndSolves)
{
    factor_and_solve_every_kind<TypeParam, i32>();
    factor_and_solve_every_kind<TypeParam, i64>();
}

using PlainCaller = Caller<double, i64>;

TEST(BranchSchedule, HasChainsAndWindowsAndFinishesEachSupernodeOnce)
{
    PlainCaller caller(grid_matrix(VOK_PDS_REAL_DEFINITE, 30, 24, 1, 2));
    caller.choose(0);
    // Counts how often a supernode is finished over all steps; less or more than once is an error.
    std::vector<int> finished(caller.supernodes);
    i64 waiting = 0, windows = 0;
    caller.tables.for_steps([&](const BranchStep& step) {
        for (const ChainNode& node : step.chain) {
            // Adds the supernodes of chain nodes that a step leaves unfinished.
            waiting += !node.finished * node.supernodes.size();
            for (i64 s = node.supernodes.first; s < node.supernodes.end; ++s) finished[s] += node.finished;
        }
        windows += !step.below[0].empty() && !step.below[1].empty();
    });
    EXPECT_EQ(finished, std::vector<int>(caller.supernodes, 1));
    // These two guard the example itself: without waiting supernodes and steps with two filled
    // parts below, the check above would prove little.
    EXPECT_GT(waiting, 0);
    EXPECT_GT(windows, 0);
}

// Globals, because the progress callback is a plain function pointer and its lambda can't capture.
i32 stop_at;
std::vector<i32> percentages;

TEST(DiskDriverFailures, ProgressAndStops)
{
    PlainCaller caller(grid_matrix(VOK_PDS_REAL_DEFINITE, 30, 30));
    vok_serv_set_progress([](i32, i32 percent, const char*) {
        percentages.push_back(percent);
        return i32(percent >= stop_at);
    });
    // A limit of 101 is out of reach, so those runs end without error, schedule 2 with 99 as its
    // last report and schedule 0 with 100. A stop at 0 or 100 gives -1, one at 99 gives -13.
    // Schedule 1 reports nothing, so even a limit of 0 doesn't stop it.
    const struct {
        i64 schedule;
        i32 stop_at, error, last;
    } cases[] = {{2, 101, 0, 99},  {0, 101, 0, 100}, {2, 0, -1, 0}, {0, 100, -1, 100},
                 {2, 99, -13, 99}, {0, 99, -13, 99}, {1, 0, 0, -1}};
    for (const auto& c : cases) {
        caller.choose(c.schedule);
        stop_at = c.stop_at;
        // The -1 stays last when no report comes, and keeps back() valid.
        percentages = {-1};
        EXPECT_EQ(caller.factor(), c.error) << c.schedule << ' ' << c.stop_at;
        EXPECT_TRUE(std::ranges::is_sorted(percentages));
        EXPECT_EQ(percentages.back(), c.last);
    }
    // The callback is global and would otherwise reach into later tests.
    vok_serv_set_progress(nullptr);
}

TEST(DiskDriverFailures, EachHasItsError)
{
    // The error is what factor() returns, the word what it leaves in the record. In the first case
    // the first value of row 77, counted from zero, becomes -1, and the driver names row 78.
    const struct {
        const char* name;
        int type;
        void (*spoil)(PlainCaller&);
        i64 error, word;
    } cases[] = {
        {"not definite", VOK_PDS_REAL_DEFINITE,
         [](PlainCaller& c) { c.unscaled[c.entry.state<double, i64>().start[77]] = -1; }, 78, 0},
        {"singular", VOK_PDS_REAL_SYMMETRIC_PATTERN, [](PlainCaller& c) { std::ranges::fill(c.unscaled, 0); }, -1, 0},
        {"a source too few", VOK_PDS_REAL_DEFINITE, [](PlainCaller& c) { ++c.update_count.back(); }, -1, 0},
        {"a source too many", VOK_PDS_REAL_DEFINITE, [](PlainCaller& c) { --c.update_count.back(); }, -1, 0},
        {"no room for rows", VOK_PDS_REAL_DEFINITE, [](PlainCaller& c) { c.record[disk_word::row_capacity] = 1; }, -35,
         -11},
        {"no room for values", VOK_PDS_REAL_GENERAL, [](PlainCaller& c) { c.record[disk_word::value_capacity] = 1; },
         -36, -11},
        {"no files", VOK_PDS_REAL_GENERAL, [](PlainCaller& c) { c.store = Store(); }, -22, -11},
        {"no memory", VOK_PDS_REAL_INDEFINITE, [](PlainCaller&) { vok_core_test_fail_allocations_after(9); }, -2, 0},
    };
    for (const auto& c : cases)
        for (const i64 schedule : {2, 0}) {
            PlainCaller caller(grid_matrix(c.type, 30, 30));
            caller.choose(schedule);
            // Must follow choose(), which would set the spoiled capacities right again.
            c.spoil(caller);
            EXPECT_EQ(caller.factor(), c.error) << c.name << ", schedule " << schedule;
            // Ends the failing of allocations before the next Caller is built.
            vok_core_test_fail_allocations_after(-1);
            EXPECT_EQ(caller.record[disk_word::error], c.word) << c.name;
        }
}

TEST(DiskDriverFailures, AFullDiskAndASolveWithoutItsFactor)
{
    PlainCaller caller(grid_matrix(VOK_PDS_REAL_GENERAL, 30, 30));
    caller.choose(0);
    // The temporary lives until the end of the full expression, so the limit holds during factor()
    // and is lifted before the next line. It must stay in the same expression.
    const i64 error = (FullDisk(4 * caller.total_work), caller.factor());
    EXPECT_EQ(error, StoreError::cannot_write);
    // Clears the word as well, so that the check at the end sees what the solve itself reports.
    EXPECT_EQ(std::exchange(caller.record[disk_word::error], 0), VOK_PDS_FILES_FAILED);
    caller.pass(right_sides(caller.a), 0);
    caller.solve(0);
    EXPECT_EQ(caller.record[disk_word::error], VOK_PDS_FILES_FAILED);
}

}  // namespace
}  // namespace vok::test
