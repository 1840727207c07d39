// Factorization and solve in one call by residuals, and changed rows against a full factorization.
#include <vok/solver_fused.h>

#include "core/testing.h"
#include "solver/problems.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// The arguments that an exported driver has beside those of the entry.
struct Extra {
    i64 phase;
    double threshold = 1e-8;
};

// The element and index types come from the driver's own signature, and Rest takes what follows
// the matrix values, so one template serves them all. The caller's numbers are converted to those
// types for the call, and afterwards iparm and x alone are copied back. What the driver keeps
// between calls hangs on user.pt, which is passed as it is.
template <class T, class I, class... Rest>
i64 call_driver(void (*driver)(const I*, const I*, I*, const I*, const I*, const T*, Rest...), SolverCaller& user,
                Extra extra)
{
    const auto typed = [](const Numbers& numbers) {
        std::vector<T> values;
        for (const Number number : numbers) values.push_back(value<T>(number.real(), number.imag()));
        return values;
    };
    const auto narrow = [](const std::vector<i64>& numbers) { return std::vector<I>(numbers.begin(), numbers.end()); };
    // One small array holds three scalars that the driver wants by address: s[0] is mnum, s[1] the
    // phase and s[2] msglvl.
    const std::vector<I> s = narrow({user.mnum, extra.phase, user.msglvl});
    const Real<T> threshold = Real<T>(extra.threshold);
    std::vector<I> iparm = narrow(user.iparm);
    std::vector<T> x = typed(user.x);
    // Stays 99 if the driver returns without writing its error, which RefusalsAndEmptyLists checks
    // for.
    I error = 99;
    // The converted arrays are temporaries that live until the end of this statement. The driver
    // may read them during the call, but their pointers are dangling afterwards, so later calls
    // pass fresh ones. x needs a name because it is read back.
    driver(&s[0], &s[1], iparm.data(), narrow(user.ia).data(), narrow(user.ja).data(), typed(user.a).data(), &threshold,
           narrow(user.perm).data(), x.data(), typed(user.b).data(), user.pt, &s[2], &error);
    user.iparm.assign(iparm.begin(), iparm.end());
    user.x.assign(x.begin(), x.end());
    return error;
}

struct Driver {
    std::string name, kind, operation;
    bool complex, single, wide, many;
    // The lambdas in the table capture nothing and so convert to this plain pointer. It hides the
    // element and index types, which lets one loop run drivers of different signatures.
    i64 (*call)(SolverCaller&, Extra);

    // For general matrices `many` picks between two families of types, 1 and 3 or 11 and 13, so
    // that both get tested. The test for "pos" has to come before the one for "her", or a definite
    // Hermitian kind would get -4 instead of 4.
    int type() const
    {
        if (kind == "unsym") return complex ? (many ? 3 : 13) : (many ? 1 : 11);
        if (kind.ends_with("pos")) return complex ? 4 : 2;
        return kind.starts_with("her") ? -4 : complex ? 6 : -2;
    }
    int transposition() const { return operation == "plain" ? 0 : operation == "transpose" ? 2 : 1; }
};

const Driver drivers[] = {
#define FUSED(name, kind, operation, one_level, many, ...) \
    {#name,          #kind,                                \
     #operation,     is_complex<T>,                        \
     sizeof(R) == 4, sizeof(I) == 8,                       \
     many,           [](SolverCaller& user, Extra extra) { return call_driver(VOK_PDS_FIELD(name), user, extra); }},
#include <vok/rows/solver_fused_rows.h>
};

// Rows and columns of very different size; a general matrix has its rows out of order too.
SparseMatrix distorted(SparseMatrix a)
{
    // With both periods at 5 the factor is d[i] * d[j] for d[k] = 2^(k % 5), which keeps symmetry
    // and definiteness. Entry (7, 4) is multiplied by 2^(2 + 4) = 64 there, but by 2^(2 + 1) = 8
    // in a matrix passed whole, where columns have period 3. Powers of two add no rounding.
    for (i64 i = 0; i < a.n(); ++i)
        for (auto& [j, entry] : a.rows[i]) entry *= std::ldexp(1.0, int(i % 5 + j % (passes_triangle(a.type) ? 5 : 3)));
    // New row i is old row i + 7, which takes the old diagonal off the diagonal. Lower types keep
    // their order, since moving rows without their columns would spoil a symmetric pattern.
    if (a.type >= VOK_PDS_REAL_GENERAL) std::rotate(a.rows.begin(), a.rows.begin() + 7, a.rows.end());
    return a;
}

TEST(Fused, EveryNameFactorsAndSolves)
{
    for (const Driver& driver : drivers) {
        SCOPED_TRACE(testing::Message() << driver.name << " single " << driver.single << " wide " << driver.wide);
        const SparseMatrix a = distorted(grid_matrix(driver.type(), 12, 11));
        SolverCaller user(driver.single, driver.wide);
        user.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
        // Definite matrices go without scaling and matching; the others need them for the sizes
        // and the row order that distorted() gives them.
        user.iparm[VOK_PDS_SCALING] = user.iparm[VOK_PDS_MATCHING] = !is_definite(a.type);
        user.iparm[VOK_PDS_PIVOTING] = driver.kind.ends_with("bk");
        user.pass(a);
        user.nrhs = driver.many ? 3 : 1;  // the analysis keeps it for drivers that have no such argument
        ASSERT_EQ(user.call(11), 0);
        // Phase 13 factors and solves. Phase 33 then gets new right sides and has to work from the
        // factor that the first round left behind.
        for (const i64 phase : {13, 33}) {
            user.pass(right_sides(a, user.nrhs, unsigned(phase)));
            ASSERT_EQ(driver.call(user, {phase}), 0);
            EXPECT_LT(residual(a, user.x, user.b, driver.transposition()), user.tolerance()) << phase;
        }
    }
}

TEST(Fused, ARefinementSeesTheHermitianDiagonalThatWasFactored)
{
    const SparseMatrix a = grid_matrix(VOK_PDS_HERMITIAN_INDEFINITE, 12, 11);
    SolverCaller user;
    user.pass(a);
    ASSERT_EQ(user.call(11), 0);
    // The analysis saw the real diagonal; from here on the solver is given the same matrix with
    // imaginary parts on it.
    user.pass(with_imaginary_diagonal(a));
    user.pass(right_sides(a));
    ASSERT_EQ(call_driver(vok_pds_lp64_pds_her_indef_bk_fct_slv_cmplx, user, {12}), 0);
    EXPECT_EQ(user.call(33), 0);
    // The residual is taken with `a` itself, so it is small only if the imaginary parts counted
    // neither in the factorization nor in the solve.
    EXPECT_LT(residual(a, user.x, user.b), user.tolerance());
}

// The first system overflows in its factorization, the second has the infinities itself.
TEST(Fused, AnInfiniteCornerOfAPairIsAnErrorOnEveryRoad)
{
    for (const Driver& driver : drivers)
        for (const i64 on_disk : {0, 1}) {
            if (!driver.kind.ends_with("bk")) continue;
            SCOPED_TRACE(testing::Message() << driver.name << " single " << driver.single << " on disk " << on_disk);
            const SparseMatrix overflows = overflowing_hubs(driver.type(), driver.single);
            // Both diagonal entries are zero and the infinity stands beside them, so the two rows
            // can only be eliminated together, as a pair.
            const SparseMatrix infinite{driver.type(), {{{0, 0}, {1, INFINITY}}, {{0, INFINITY}, {1, 0}}}};
            for (const SparseMatrix& a : {overflows, infinite}) {
                SolverCaller user(driver.single, driver.wide);
                user.iparm[VOK_PDS_PARAMETERS_GIVEN] = user.iparm[VOK_PDS_PIVOTING] = 1;
                user.iparm[VOK_PDS_OUT_OF_CORE] = on_disk;
                user.pass(a);
                user.pass(right_sides(a));
                ASSERT_EQ(user.call(11), 0);
                EXPECT_EQ(driver.call(user, {13}), VOK_PDS_SINGULAR);
                // The general entry is checked with the larger system alone.
                if (a.n() == 2) continue;
                EXPECT_EQ(user.call(22), VOK_PDS_SINGULAR);
                // Failing rows are counted from 1, so n - 1 and n mean the last two rows, either
                // of which may be reported.
                EXPECT_GE(user.iparm[VOK_PDS_FAILING_ROW], a.n() - 1);
            }
        }
}

// Lists the rows in which the stored values of `after` differ, and passes them.
void pass_changed(SolverCaller& user, const SparseMatrix& after)
{
    // Must be copied before pass() replaces the values. The comparison below uses the new ia for
    // both arrays, so the old and new matrix need the same pattern.
    const Numbers before = user.a;
    user.pass(after);
    // The list starts with the number of changed rows, followed by two numbers for each: the row,
    // counted from 0 although ia counts from 1, and -1.
    user.perm = {0};
    for (i64 i = 0; i < user.n; ++i)
        if (!std::equal(&before[user.ia[i] - 1], &before[user.ia[i + 1] - 2] + 1, &user.a[user.ia[i] - 1])) {
            ++user.perm[0];
            user.perm.insert(user.perm.end(), {i, -1});
        }
    user.iparm[VOK_PDS_CHANGED_ROWS] = 1;
}

// Two solvers follow the same changing matrix: `user` refactors from the listed rows, `fresh`
// factors everything. Their pivot counts, solutions and pivot sequences must be equal without any
// tolerance, so an update has to repeat the arithmetic of a full factorization exactly.
template <class T> void check_changed_rows(int type, i64 side, i64 leaves, i64 grouping)
{
    SparseMatrix a = distorted(grid_matrix(type, side, side, 1, grouping ? 2 : 1));
    SolverCaller user, fresh;
    user.iparm[VOK_PDS_BLOCKS] = fresh.iparm[VOK_PDS_BLOCKS] = grouping;
    user.pass(a);
    fresh.pass(a);
    ASSERT_EQ(user.call(12), 0);
    ASSERT_EQ(fresh.call(11), 0);
    // Zero leaves means that the case doesn't fix their number.
    EXPECT_TRUE(leaves == 0 || user.handle<i32>().symbolic.leaves == leaves) << user.handle<i32>().symbolic.leaves;
    auto &state = user.state<T, i32>(), &expected = fresh.state<T, i32>();
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        // Moves the change around with the thread count: for 3 threads and n = 1225, row 2991 %
        // 1225 = 541. The second index is the last column stored in that row.
        const i64 row = threads * 997 % a.n(), other = std::prev(a.rows[row].end())->first;
        a.set(row, other, a.rows[row][other] * 0.75);
        // Turns the sign of a diagonal entry, which can change the counts of positive and negative
        // pivots. A definite matrix wouldn't survive it.
        if (!is_definite(type) && type < VOK_PDS_REAL_GENERAL) a.set(row, row, a.rows[row][row] * -3.0);
        pass_changed(user, a);
        user.iparm[VOK_PDS_TRANSPOSITION] = threads % 3;
        // With 3 threads the solution replaces the right sides, of which there are then two. That
        // is why the residual below reads user.b and compares with the separate copy `b`.
        user.iparm[VOK_PDS_SOLUTION_OVER_B] = threads == 3;
        const Numbers b = right_sides(a, threads == 3 ? 2 : 1);
        user.pass(b);
        ASSERT_EQ(user.call(23), 0);
        EXPECT_LT(residual(a, threads == 3 ? user.b : user.x, b, threads % 3), 1e-13) << threads;
        // Shows that part of the old factor was really kept; a silent full factorization would
        // pass the other checks. The symbolic count is multiplied by 4 for complex values.
        EXPECT_LT(state.operations, 0.8 * state.symbolic.operations * (is_complex<T> ? 4 : 1));

        fresh.pass(a);
        ASSERT_EQ(fresh.call(22), 0);
        for (const int counted : {VOK_PDS_REPLACED_PIVOTS, VOK_PDS_POSITIVE_PIVOTS, VOK_PDS_NEGATIVE_PIVOTS})
            EXPECT_EQ(user.iparm[counted], fresh.iparm[counted]);
        // The solve above may have overwritten b, and its options differed from those of `fresh`.
        // Both are put right before the solutions are compared.
        user.pass(b);
        fresh.pass(b);
        user.iparm[VOK_PDS_SOLUTION_OVER_B] = user.iparm[VOK_PDS_TRANSPOSITION] = 0;
        ASSERT_TRUE(user.call(33) == 0 && fresh.call(33) == 0);
        EXPECT_EQ(user.x, fresh.x) << threads;
        EXPECT_EQ(state.slot().piv, expected.slot().piv);
    }
}

TEST(Fused, ChangedRowsGiveTheFullFactorization)
{
    const struct {
        int type;
        i64 side, leaves, grouping;
    } cases[] = {{VOK_PDS_REAL_DEFINITE, 35, 1, 0},     {VOK_PDS_REAL_DEFINITE, 55, 2, 0},
                 {VOK_PDS_REAL_DEFINITE, 75, 4, 0},     {VOK_PDS_REAL_INDEFINITE, 70, 0, 0},
                 {VOK_PDS_REAL_GENERAL, 70, 0, 0},      {VOK_PDS_COMPLEX_GENERAL, 60, 0, 0},
                 {VOK_PDS_COMPLEX_SYMMETRIC, 70, 0, 0}, {VOK_PDS_HERMITIAN_INDEFINITE, 70, 0, 0},
                 {VOK_PDS_REAL_DEFINITE, 40, 0, -80}};
    for (const auto& [type, side, leaves, grouping] : cases) {
        SCOPED_TRACE(testing::Message() << "type " << type << ", side " << side);
        has_complex_values(type) ? check_changed_rows<Number>(type, side, leaves, grouping)
                                 : check_changed_rows<double>(type, side, leaves, grouping);
    }
}

// A larger entry raises the threshold, and so replaces a pivot in a part of the matrix that hasn't changed.
TEST(Fused, ChangedRowsFollowTheThreshold)
{
    SparseMatrix a = matrix_on(VOK_PDS_REAL_INDEFINITE, 400, {});
    a.set(0, 0, 1e-6);
    SolverCaller user;
    user.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
    user.iparm[VOK_PDS_SMALL_PIVOTS] = 8;
    user.pass(a);
    ASSERT_EQ(user.call(12), 0);
    // The pivot 1e-6 in row 0 is replaced while the last entry is 1e3 and kept once it is 2.0,
    // though only row 399 is ever listed. The second round also shows that a replacement is
    // undone.
    for (const auto& [largest, replaced] : {std::pair{1e3, 1}, {2.0, 0}}) {
        a.set(399, 399, largest);
        pass_changed(user, a);
        ASSERT_EQ(user.call(22), 0);
        EXPECT_EQ(user.iparm[VOK_PDS_REPLACED_PIVOTS], replaced);
        // A replaced pivot is counted under neither sign.
        EXPECT_EQ(user.iparm[VOK_PDS_POSITIVE_PIVOTS] + user.iparm[VOK_PDS_NEGATIVE_PIVOTS], 400 - replaced);
    }
}

class FusedCalls : public testing::Test {
protected:
    // Stops after the analysis, so a test starts without a factor. ASSERT_EQ can't be used here,
    // because it returns a value-less result that constructors don't allow.
    FusedCalls()
    {
        user.pass(a);
        user.pass(right_sides(a));
        EXPECT_EQ(user.call(11), 0);
    }
    i64 fused(i64 phase) { return call_driver(vok_pds_lp64_pds_sym_pos_fct_slv_real, user, {phase}); }
    // `entry` chooses the general entry instead of the fused driver. The mode and the list stay
    // set in `user` for later calls.
    i64 with(i64 mode, std::vector<i64> rows, i64 phase, bool entry = false)
    {
        user.iparm[VOK_PDS_CHANGED_ROWS] = mode;
        user.perm = rows;
        return entry ? user.call(phase) : fused(phase);
    }
    // Passes the new value but lists nothing; a test names the changed rows itself, or leaves one
    // out on purpose.
    void set_diagonal(i64 row, double entry)
    {
        a.set(row, row, entry);
        user.pass(a);
    }
    bool solves(const SparseMatrix& matrix) { return residual(matrix, user.x, user.b) < 1e-13; }

    SparseMatrix a = grid_matrix(VOK_PDS_REAL_DEFINITE, 20, 20);
    SolverCaller user;
};

TEST_F(FusedCalls, RefusalsAndEmptyLists)
{
    EXPECT_EQ(fused(33), VOK_PDS_BAD_ARGUMENT) << "no factor";
    EXPECT_EQ(call_driver(vok_pds_lp64_pds_unsym_fct_slv_real, user, {13}), VOK_PDS_BAD_ARGUMENT) << "another kind";
    EXPECT_EQ(fused(331), VOK_PDS_BAD_ARGUMENT);
    EXPECT_EQ(with(1, {0}, 22), 99) << "not written";
    for (const bool entry : {false, true}) {
        EXPECT_EQ(with(1, {0}, 23, entry), VOK_PDS_BAD_ARGUMENT) << "no factor to keep";
        // In turn: no list, a negative count, row 400 where the last is 399, and a second row of
        // -1.
        for (const std::vector<i64>& rows : {std::vector<i64>{}, {-1}, {1, 400}, {2, 0, 0, -1}})
            EXPECT_EQ(with(1, rows, 23, entry), VOK_PDS_BAD_ARGUMENT);
    }
    EXPECT_TRUE(with(1, {1, 5}, 23, true) == 0 && solves(a)) << "without a factor, all is factored";
    const SparseMatrix before = a;
    set_diagonal(3, 50);
    // Row 3 has changed but isn't listed, so both roads must keep the old factor, and x solves the
    // matrix from before the change.
    for (const bool entry : {false, true}) EXPECT_TRUE(with(1, {0}, 23, entry) == 0 && solves(before));
}

TEST_F(FusedCalls, WhatCannotBeTrustedIsFactoredAgain)
{
    ASSERT_EQ(fused(12), 0);
    set_diagonal(3, -1);
    EXPECT_EQ(with(1, {1, 3}, 23, true), VOK_PDS_SINGULAR);
    EXPECT_EQ(user.iparm[VOK_PDS_FAILING_ROW], 4);
    set_diagonal(3, 50);
    // Row 3 changed as well but only row 399 is listed, so a correct x proves that everything was
    // factored again.
    EXPECT_TRUE(with(1, {1, 399}, 23) == 0 && solves(a)) << "after a failure";
    for (const auto& [mode, phase] : {std::pair{2, 22}, {0, 7}}) {
        ASSERT_EQ(with(mode, {}, phase), 0);
        // Gives 62 and then 60, both new to row 3, which the list below again leaves out.
        set_diagonal(3, 60 + mode);
        EXPECT_TRUE(with(1, {1, 399}, 23) == 0 && solves(a)) << "after values that weren't saved";
    }
    user.a[5] = NAN;
    user.iparm[VOK_PDS_CHECK_INPUT] = 1;
    EXPECT_EQ(with(0, {}, 22), VOK_PDS_STOPPED);
}

TEST_F(FusedCalls, ChangedRowsOnDiskAndWithoutMemory)
{
    for (const i64 on_disk : {0, 1}) {
        user.iparm[VOK_PDS_OUT_OF_CORE] = on_disk;
        ASSERT_EQ(with(0, {}, 11, true), 0);
        i64 error = -2;
        // Allows one more allocation in each round until the update succeeds, so that each
        // allocation gets its turn to fail. The full factorization at the start of a round
        // restores a good factor.
        for (i64 allowed = 0; error == -2; ++allowed) {
            ASSERT_EQ(with(0, {}, 22, true), 0);
            set_diagonal(3, double(50 + allowed));
            vok_core_test_fail_allocations_after(allowed);
            error = with(1, {1, 3}, 23, true);
            vok_core_test_fail_allocations_after(-1);
            // After a failed update a solve must either report an error or solve the new matrix. A
            // solution from the old values would pass unnoticed otherwise.
            EXPECT_TRUE(error == 0 || user.call(33) == -1 || solves(a)) << "the old factor outlived " << allowed;
        }
        EXPECT_TRUE(error == 0 && solves(a)) << error;
    }
}

TEST_F(FusedCalls, PrintsTheLinesOfItsPhase)
{
    user.msglvl = 1;
    for (const auto& [phase, lines] : {std::pair{22, "NTV"}, {23, "NTTV"}, {33, "TT"}, {7, "T"}}) {
        testing::internal::CaptureStdout();
        EXPECT_EQ(fused(phase), 0);
        std::istringstream printed(testing::internal::GetCapturedStdout());
        std::string initials;
        // An empty line adds nothing, since substr(0, 1) of it is empty.
        for (std::string line; std::getline(printed, line);) initials += line.substr(0, 1);
        EXPECT_EQ(initials, lines);
    }
    i64 error = VOK_PDS_NO_MEMORY;
    for (i64 allowed = 0; error == VOK_PDS_NO_MEMORY; ++allowed) {
        testing::internal::CaptureStdout();
        vok_core_test_fail_allocations_after(allowed);
        error = fused(23);
        vok_core_test_fail_allocations_after(-1);
        // Output must be missing exactly when memory ran out, so a failed call may not leave some
        // of its lines behind.
        EXPECT_EQ(testing::internal::GetCapturedStdout().empty(), error == VOK_PDS_NO_MEMORY) << allowed;
    }
    EXPECT_EQ(error, 0);
    user.msglvl = 0;
}

}  // namespace
}  // namespace vok::test
