// The solves that take a factor as single arrays, on factors that are made up.
#include "core/testing.h"
#include "made_up_factor.hpp"

namespace vok::test {
namespace {

// Solves with factors built from a known matrix, so that each result can be compared with the
// solution the right-hand side was made from. A Call says which driver, operation, step and range
// to use; solve() turns it into the long argument lists and picks one of four exported routines.
// expect_solves() makes the right-hand side, runs one or more calls on the same array and
// compares. The other tests call solve() themselves to look at exact bits, ranges, row swaps and
// failed allocations.
struct Call {
    i64 leaves = 0;  // of the tree for the threaded driver; 0 for the one that goes in turn
    i64 operation = 0, steps = 0;
    i64 first = 1, last = -1, widened = 0, diagonal_with_forward = 0;
    bool paths_follow_count = false;
};

template <class T, class I> i64 solve(const StoredFactor<T, I>& factor, const Call& call, std::vector<T>& x)
{
    const MadeUpFactor& made = factor.made;
    const FactorForm& form = made.form;
    const bool symmetric_pattern = form.unsymmetric() && form.type < VOK_PDS_REAL_GENERAL;
    // The number of columns follows from the length of x: 90 values for an order of 30 are 3
    // right-hand sides.
    const i64 nrhs = std::ssize(x) / made.order, kind = form.cholesky() ? 0 : symmetric_pattern ? 1 : 2;
    // A negative last stands for all supernodes. The range counts from 1 and includes its end.
    const i64 last = call.last < 0 ? made.supernodes : call.last;
    const I options[] = {0, I(call.widened)};
    std::vector<I> table = converted<I>(made.tree_table(call.leaves ? call.leaves : 1));
    std::vector<I> count{I(nrhs)}, marks(made.supernodes, 5);
    // Moves the end of the table behind the count and clears it in the table, with 777 in the
    // first mark. A solve that still read the paths from the table would find zeros there.
    if (call.paths_follow_count) {
        marks[0] = 777;
        count.assign(table.begin() + 16383, table.end());
        std::fill(table.begin() + 16383, table.end(), 0);
    }

    // The runs of arguments that the four routines have in common.
    I status = -1;
    const std::tuple sizes{Types<T, I>(), made.block(), made.nodes, nullptr};
    // These are mostly pointers into the factor and into x, so copying the tuples copies no
    // matrix, and the solution replaces the right-hand side in place.
    const std::tuple arrays{factor.sn_first.data(),
                            made.row_ptr.data(),
                            factor.rows.data(),
                            made.l_ptr.data(),
                            factor.l_val.data(),
                            form.unsymmetric() ? made.u_ptr.data() : nullptr,
                            factor.u_val.data(),
                            factor.piv.data(),
                            kind == 1 ? nullptr : factor.piv2.data(),
                            x.data(),
                            !form.two_by_two};
    const std::tuple words{kind, form.unsymmetric(), form.hermitian() ? -1 : 1, call.steps, call.operation};
    const std::tuple variable{made.vb_val.data(), nullptr, made.vb_row.data()};
    const auto in_turn =
        std::tuple_cat(sizes, std::tuple{nrhs, made.most_below, made.supernodes, call.first, last}, arrays,
                       std::tuple{&options[0]}, words, std::tuple{call.diagonal_with_forward, &status});
    // The threaded routines take the count as an array and have no range, options or
    // diagonal_with_forward. Those members of the call have no effect once leaves is set.
    const auto on_threads =
        std::tuple_cat(sizes, std::tuple{count.data(), made.most_below, made.supernodes}, arrays,
                       std::tuple{call.leaves, table.data(), marks.data()}, words, std::tuple{&status});

    // Exactly one of the four conditions holds. A block of 0 means blocks of varying size, whose
    // three extra arguments go at the end of the list.
    if (!call.leaves && form.block) std::apply([](auto... all) { blkslv_ll(all...); }, in_turn);
    if (!call.leaves && !form.block)
        std::apply([](auto... all) { blkslv_ll_vbsr(all...); }, std::tuple_cat(in_turn, variable));
    if (call.leaves && form.block) std::apply([](auto... all) { blkslv_omp_quv(all...); }, on_threads);
    if (call.leaves && !form.block)
        std::apply([](auto... all) { blkslv_omp_quv_vbsr(all...); }, std::tuple_cat(on_threads, variable));
    // The threaded driver overwrites every mark with -1 when there is one column. In all other
    // cases the marks must keep their 5.
    EXPECT_EQ(marks, std::vector<I>(made.supernodes, call.leaves && nrhs == 1 ? -1 : 5));
    return status;
}

// Solves for a known solution, with one call for each of `steps`.
template <class T, class I>
void expect_solves(const StoredFactor<T, I>& factor, Call call, i64 nrhs, const std::vector<i64>& steps = {0})
{
    SCOPED_TRACE(testing::Message() << factor.made.form << ", leaves " << call.leaves << ", operation "
                                    << call.operation << ", columns " << nrhs << ", calls " << steps.size());
    const Numbers solution = random_numbers<T>(factor.made.order * nrhs);
    std::vector<T> x = converted<T>(factor.made.times(solution, call.operation));
    // Each call goes on from what the one before left in x, so steps 1, 2 and 3 in this order must
    // add up to the whole solve.
    for (const i64 step : steps) {
        call.steps = step;
        ASSERT_EQ(solve(factor, call, x), 0);
    }
    expect_near(x, converted<T>(solution), tolerance<T>(64));
}

template <class Pair> class Substitution : public testing::Test {
};
TYPED_TEST_SUITE(Substitution, SolveTypes);

TYPED_TEST(Substitution, SolvesEveryKindAndStorageWholeAndStepByStep)
{
    using T = TypeParam::Value;
    i64 turn = 0;
    for (const FactorForm& form : FactorForm::all<T>()) {
        const MadeUpFactor made(form);
        const StoredFactor<T, typename TypeParam::Index> factor{made};
        for (const i64 operation : {0, 1, 2})
            for (const auto& [leaves, nrhs] : {std::pair{0, 1}, {0, 3}, {1, 1}, {2, 1}, {4, 1}, {4, 3}, {1, 11}}) {
                // Seven pairs and three thread counts have no common divisor, so each pair meets
                // every count over the three operations. The first pair, for example, gets turns
                // 0, 7 and 14, which are 0, 1 and 2 modulo 3.
                const ThreadCap cap(thread_counts[turn++ % 3]);
                expect_solves(factor, {leaves, operation}, nrhs);
                expect_solves(factor, {leaves, operation}, nrhs, {1, 2, 3});
            }
        expect_solves(factor, {.diagonal_with_forward = 1}, 2, {1, 7, 3});
        expect_solves(factor, {.leaves = 4, .paths_follow_count = true}, 1);
    }
}

// Panels that are large enough for the BLAS, and for threads to share the nodes near the root.
TYPED_TEST(Substitution, SolvesWithLargePanels)
{
    using T = TypeParam::Value;
    const bool real = !is_complex<T>;
    for (const FactorForm form : {FactorForm{real ? VOK_PDS_REAL_INDEFINITE : VOK_PDS_HERMITIAN_INDEFINITE, true, 1},
                                  {real ? VOK_PDS_REAL_GENERAL : VOK_PDS_COMPLEX_GENERAL, false, 0},
                                  {real ? VOK_PDS_REAL_DEFINITE : VOK_PDS_HERMITIAN_DEFINITE, false, 2}}) {
        // With blocks of 2, 60 block rows are as many plain rows as the 120 used with blocks of 1.
        const i64 wide = form.block == 1 ? 120 : 60;
        const MadeUpFactor made(form, {{{3, 9}, {wide, wide / 2}, {wide, wide, wide / 2, wide}}});
        const StoredFactor<T, typename TypeParam::Index> factor{made};
        for (const i64 operation : {0, 2}) {
            const ThreadCap cap(8);
            expect_solves(factor, {4, operation}, 1);
            expect_solves(factor, {0, operation}, 4);
        }
        const ThreadCap cap(1);
        expect_solves(factor, {1}, 19);
    }
}

TEST(Substitution, SharedNodesGiveTheSameBitsInEveryRun)
{
    const MadeUpFactor made({VOK_PDS_REAL_GENERAL, false, 1}, {{{3, 9}, {100, 100, 100}, {130, 90, 128, 2, 128, 70}}});
    const StoredFactor<double, i32> factor{made};
    const ThreadCap cap(8);
    std::vector<double> first;
    for (int run = 0; run < 40; ++run) {
        std::vector<double> x = random_values<double>(made.order);
        solve(factor, {4}, x);
        if (run == 0) first = x;
        // Compares without a tolerance. Threads finish in a different order from run to run, and
        // sums added in that order would differ in their last bits.
        ASSERT_EQ(x, first);
    }
}

// The last supernodes are enough for a right-hand side that is 0 before them, and for their part of the solution.
TEST(Substitution, KeepsToARangeUnlessASweepIsWidened)
{
    for (const FactorForm& form : FactorForm::all<double>({1, 0})) {
        const MadeUpFactor made(form);
        const StoredFactor<double, i64> factor{made};
        // The range holds the last five supernodes. With 12 of them first is 8, counted from 1,
        // and row is where the supernode with index 7, counted from 0, begins.
        const i64 first = made.supernodes - 4, row = made.first_row(first - 1);
        for (const i64 widened : {1, 2, 3}) {
            SCOPED_TRACE(testing::Message() << form << ", widened " << widened);
            std::vector<double> b = random_values<double>(made.order);
            // Leaving out the earlier supernodes in the forward sweep is only right if the
            // right-hand side is 0 there. Only the value 3 is tried without that.
            if (widened != 3) std::fill_n(b.begin(), row, 0);
            std::vector<double> whole = b, x = b;
            solve(factor, {}, whole);
            // Nothing is widened here, so the 7s before the range must neither change nor get into
            // the result.
            if (widened == 1) {
                std::fill_n(x.begin(), row, 7);
                std::fill_n(whole.begin(), row, 7);
            }
            solve(factor, {.first = first, .widened = widened}, x);
            // The solution before the range is not complete in this case, so only the rows from
            // there on are really compared.
            if (widened == 3) std::copy_n(x.begin(), row, whole.begin());
            expect_near(x, whole, 1e-13);
        }
    }
}

TEST(Substitution, ASingleStepSwapsTheRowsOfAllSupernodesUpToTheLast)
{
    const MadeUpFactor made({VOK_PDS_REAL_INDEFINITE, false, 1});
    const StoredFactor<double, i64> factor{made};
    const i64 last = made.supernodes - 1;
    std::vector<double> x = random_values<double>(made.order), expected = x;
    // The pivots count from 1 within their supernode: in one that begins at row 4, a pivot of 3 at
    // row 5 swaps rows 5 and 6. The swaps run in rising order, because a later one may move a row
    // again.
    for (i64 s = 0; s < last; ++s)
        for (i64 row = made.first_row(s); row < made.first_row(s + 1); ++row)
            std::swap(expected[row], expected[made.first_row(s) + made.piv[row] - 1]);
    ASSERT_NE(x, expected);
    // The range is empty, since first lies behind last, yet the swaps still cover all supernodes
    // up to last. The final supernode keeps its rows.
    solve(factor, {.steps = 3, .first = last + 1, .last = last}, x);
    EXPECT_EQ(x, expected);
}

TEST(Substitution, WithoutMemoryTheRightHandSidesStay)
{
    const MadeUpFactor made({VOK_PDS_REAL_INDEFINITE, true, 1});
    const StoredFactor<double, i32> factor{made};
    for (const auto& [leaves, nrhs] : {std::pair{0, 2}, {4, 1}, {1, 9}}) {
        const std::vector<double> b = random_values<double>(made.order * nrhs);
        i64 allowed = 0;
        // Status 2 means that memory ran out. Each turn allows one more allocation until the solve
        // gets through, and x may differ from b only in that last turn.
        for (i64 status = 2; status == 2; ++allowed) {
            std::vector<double> x = b;
            vok_core_test_fail_allocations_after(allowed);
            status = solve(factor, {leaves}, x);
            // Lifted right after the solve, so that the checks and the next copy of b can
            // allocate.
            vok_core_test_fail_allocations_after(-1);
            EXPECT_EQ(x == b, status == 2);
        }
        // The count goes up once more after the successful turn, so more than 1 means that at
        // least one turn really failed.
        EXPECT_GT(allowed, 1);
    }
}

}  // namespace
}  // namespace vok::test
