// The factorization phase on the handle that the entry has made.
#include <vok/solver_factor.h>

#include "core/testing.h"
#include "solver/problems.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

using solver::Problem;

// With [0] = 1 nothing is scaled or matched: the factor is that of the permuted matrix.
void prepare(SolverCaller& caller, const SparseMatrix& a)
{
    caller.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
    caller.iparm[VOK_PDS_PIVOTING] = 1;
    caller.pass(a);
    caller.pass(right_sides(a));
}

// Runs phase 33 alone, so the factor that the handle holds for the current mnum has to serve. The
// assertion leaves only this helper: after a failed solve the calling test goes on.
void expect_solves(SolverCaller& caller, const SparseMatrix& a)
{
    ASSERT_EQ(caller.call(33), 0);
    EXPECT_LE(residual(a, caller.x, caller.b), caller.tolerance());
}

TEST(FactorPhase, FactorsTheValuesThatWereGivenLast)
{
    const SparseMatrix first = grid_matrix(VOK_PDS_REAL_INDEFINITE, 12, 12),
                       second = matrix_on(VOK_PDS_REAL_INDEFINITE, 144, grid_edges(12, 12), 1, 5);
    SolverCaller caller;
    // Two factors live side by side in the handle, picked by mnum. Both matrices have the edges of
    // one grid, so a single phase 11 serves them.
    caller.maxfct = 2;
    prepare(caller, first);
    ASSERT_EQ(caller.call(11), 0);
    // Only phase 11 has run so far, so the driver must refuse rather than factor.
    EXPECT_EQ(vok_pds_lp64_pds_fct_omp_driver_real(caller.pt[0]), VOK_PDS_BAD_ARGUMENT);
    ASSERT_EQ(caller.call(22), 0);
    caller.mnum = 2;
    caller.pass(second);
    ASSERT_EQ(caller.call(22), 0);
    // The count belongs to the second matrix; the direct driver call below has to arrive at it
    // again.
    const i64 negative = caller.iparm[VOK_PDS_NEGATIVE_PIVOTS];

    // A solve with the first factor comes in between. It must not change which matrix the driver
    // takes: still the second one, which was factored last.
    caller.mnum = 1;
    caller.pass(first);
    expect_solves(caller, first);
    Problem<double, i32>& state = caller.state<double, i32>();
    // mnum 2 is slots[1]. With NaN in its old panels, the last solve of this test can pass only if
    // the driver writes them anew.
    std::ranges::fill(state.slots[1].l_val, NAN);
    state.message_level = 1;
    testing::internal::CaptureStdout();
    EXPECT_EQ(vok_pds_lp64_pds_fct_omp_driver_real(caller.pt[0]), 0);
    const std::string printed = testing::internal::GetCapturedStdout();
    EXPECT_TRUE(printed.starts_with("Memory allocated on phase  22 \t") && printed.ends_with(" 100%\n")) << printed;
    EXPECT_EQ(state.iparm[VOK_PDS_NEGATIVE_PIVOTS], negative);
    // Each of the 12 * 12 = 144 pivots is counted on one side or the other.
    EXPECT_EQ(state.iparm[VOK_PDS_POSITIVE_PIVOTS], 144 - negative);

    // mnum is still 1 here: the first factor must have come through the driver call unharmed.
    expect_solves(caller, first);
    caller.mnum = 2;
    caller.pass(second);
    expect_solves(caller, second);
}

TEST(FactorPhase, CountsThePivotThatIsNotPositive)
{
    SparseMatrix a = grid_matrix(VOK_PDS_HERMITIAN_DEFINITE, 6, 6);
    // One negative diagonal entry makes the matrix indefinite, so Cholesky meets a pivot that
    // isn't positive under any permutation.
    a.set(20, 20, -1);
    SolverCaller caller(true, true);
    prepare(caller, a);
    ASSERT_EQ(caller.call(12), VOK_PDS_SINGULAR);
    EXPECT_EQ(vok_pds_sp_pds_fct_omp_driver_cmplx(caller.pt[0]), VOK_PDS_SINGULAR);
    EXPECT_EQ(caller.handle<i64>().iparm[VOK_PDS_REPLACED_PIVOTS], 1);
}

// Gets one Schur complement twice, dense and as compressed rows, and compares the two place by
// place after unpacking. T has to match the matrix type, since the values come back through an
// untyped pointer.
template <class T> void expect_compressed_like_dense(int type, i64 on_disk)
{
    SCOPED_TRACE(type);
    // The marked rows of two separate grids: several supernodes, and a complement that isn't full.
    Edges edges = grid_edges(20, 15);
    // The 6 * 5 = 30 nodes of the second grid follow the 300 of the first, which gives the order
    // 330.
    for (const auto& [v, w] : grid_edges(6, 5)) edges.emplace_back(300 + v, 300 + w);
    SparseMatrix a = matrix_on(type, 330, edges);
    // A boundary condition by penalty, which the scaling has to even out.
    for (i64 i = 0; i < 20; ++i) a.rows[i][i] *= 1e30;
    // The odd rows are marked below, so the complement has 330 / 2 = 165 rows, and x needs m * m
    // places for the dense form.
    const i64 m = 165;
    SolverCaller caller;
    caller.pass(a);
    for (i64 i = 0; i < a.n(); ++i) caller.perm.push_back(i % 2);
    caller.iparm[VOK_PDS_SCHUR] = 1;
    caller.iparm[VOK_PDS_OUT_OF_CORE] = on_disk;
    caller.x.resize(m * m);
    ASSERT_EQ(caller.call(12), 0);

    struct {
        const i64* start;
        const i32* column;
        const void* values;
    } rows;
    i32 error;
    const auto find_rows = [&] { vok_pds_lp64_schur_rows(caller.pt, &rows.start, &rows.column, &rows.values, &error); };
    // Only the dense form has been asked for at this point, so there are no compressed rows to
    // hand out.
    find_rows();
    EXPECT_EQ(error, VOK_PDS_BAD_ARGUMENT);
    const Numbers dense = std::exchange(caller.x, {});
    caller.iparm[VOK_PDS_SCHUR] = 4;
    ASSERT_EQ(caller.call(12), 0);
    find_rows();
    ASSERT_EQ(error, 0);
    // The row starts count from 0, so the one past the last row is the number of stored entries.
    EXPECT_LT(rows.start[m], passes_triangle(type) ? m * (m + 1) / 2 : m * m);
    Numbers unpacked(m * m), expected = dense;
    for (i64 i = 0; i < m; ++i) {
        const i32 *const first = rows.column + rows.start[i], *const end = rows.column + rows.start[i + 1];
        // The columns of a row must strictly ascend: the search stops at a neighbour that is equal
        // or smaller.
        EXPECT_EQ(std::adjacent_find(first, end, std::greater_equal()), end);
        for (i64 p = rows.start[i]; p < rows.start[i + 1]; ++p)
            unpacked[i * m + rows.column[p]] = static_cast<const T*>(rows.values)[p];
        // These types store a row only up to its diagonal, so the dense row is cleared behind it:
        // row 2 from column 3 on.
        if (passes_triangle(type)) std::fill(&expected[i * m + i] + 1, &expected[i * m] + m, 0);
    }
    double size = 1;
    for (const Number value : expected) size = std::max(size, std::abs(value));
    EXPECT_LE(largest_difference(unpacked, expected), 1e-13 * size);

    // The complement is factored too.
    caller.pass(right_sides(a));
    expect_solves(caller, a);
}

TEST(FactorPhase, ExportsTheSchurComplementAsCompressedRows)
{
    for (const i64 on_disk : {0, 1}) {
        for (const int type : {VOK_PDS_REAL_DEFINITE, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL})
            expect_compressed_like_dense<double>(type, on_disk);
        for (const int type : {VOK_PDS_HERMITIAN_INDEFINITE, VOK_PDS_COMPLEX_SYMMETRIC_PATTERN})
            expect_compressed_like_dense<Number>(type, on_disk);
    }
}

// Two full blocks: each is a supernode that nothing updates.
TEST(FactorPhase, InvertsTheDiagonalBlocks)
{
    for (const int type :
         {VOK_PDS_REAL_DEFINITE, VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL}) {
        SparseMatrix a = matrix_on(type, 2, {}, 9);
        // Zeros in the first four diagonal places give the pivoting something to do. The definite
        // type must keep its diagonal.
        for (i64 i = 0; type != VOK_PDS_REAL_DEFINITE && i < 4; ++i) a.set(i, i, 0);
        SolverCaller caller;
        prepare(caller, a);
        caller.iparm[VOK_PDS_INVERT_BLOCKS] = 1;
        ASSERT_EQ(caller.call(12), 0);
        Problem<double, i32>& state = caller.state<double, i32>();
        // Each block has 9 * 9 = 81 values; the last number is the end of the second one.
        ASSERT_EQ(state.slot().inverse_start, (Array<i64>{0, 81, 162}));
        for (i64 j = 0; j < 18; ++j) {
            Numbers column(18), unit(18);
            // Puts column j of an inverse back into the numbering of a. For j = 10 the block
            // starts at row 9 and the values at 90, which is 81 for the first block and 9 for one
            // column.
            for (i64 i = 0; i < 9; ++i) column[state.symbolic.perm[j / 9 * 9 + i]] = state.slot().inverses[j * 9 + i];
            unit[state.symbolic.perm[j]] = 1;
            EXPECT_LE(largest_difference(a.times(column), unit), 1e-11) << "type " << type;
        }
    }
}

TEST(FactorPhase, CopiesTheValuesIntoFreshPanelsAndFactorsThose)
{
    for (const int type : {VOK_PDS_REAL_DEFINITE, VOK_PDS_REAL_GENERAL}) {
        const SparseMatrix a = grid_matrix(type, 7, 6, 1, 3);
        SolverCaller plain, caller(false, true);
        prepare(plain, a);
        ASSERT_EQ(plain.call(12), 0);
        EXPECT_EQ(vok_pds_lp64_pds_copy_a2l_value_omp_real(plain.pt[0]), 0);
        expect_solves(plain, a);

        caller.iparm[VOK_PDS_BLOCKS] = -60;
        prepare(caller, a);
        ASSERT_EQ(caller.call(12), 0);
        // One allocation succeeds and the next one fails. The solve that follows shows that the
        // old factor is not given up before the copy has succeeded.
        vok_core_test_fail_allocations_after(1);
        EXPECT_EQ(vok_pds_pds_copy_a2l_value_omp_real(caller.pt[0]), VOK_PDS_NO_MEMORY);
        vok_core_test_fail_allocations_after(-1);
        expect_solves(caller, a);

        Problem<double, i64>& state = caller.state<double, i64>();
        const i64 held = state.memory.current;
        ASSERT_EQ(vok_pds_pds_copy_a2l_value_omp_real(caller.pt[0]), 0);
        // The fresh panels take the place of the old ones and are not held beside them.
        EXPECT_EQ(state.memory.current, held);
        // The panels hold the matrix now and no factor, so a solve is refused until the driver has
        // run.
        EXPECT_EQ(caller.call(33), VOK_PDS_BAD_ARGUMENT);
        const solver::Factor<double, i64> factor = state.factor();
        const Numbers dense = a.dense();
        for (i64 s = 0; s < factor.structure.supernodes; ++s) {
            const solver::Shape shape = factor.structure.shape(s);
            factor.structure.for_rows(factor.structure.list(s), [&](i64 i, i64 row) {
                // Compares up to the diagonal only: row 2 of a panel has three columns to check, a
                // row below the diagonal block has the full width.
                for (i64 j = 0; j < std::min(i + 1, shape.width); ++j)
                    EXPECT_EQ(factor.panel(s).lower[i + j * shape.height],
                              dense[state.symbolic.perm[row] + state.symbolic.perm[shape.first + j] * a.n()]);
            });
        }

        // With NaN in the gathered values, only a driver that starts from the panels as they stand
        // can give a good solution.
        std::ranges::fill(state.slot().values, NAN);
        ASSERT_EQ(vok_pds_pds_fct_omp_driver_real(caller.pt[0]), 0);
        expect_solves(caller, a);
    }
}

}  // namespace
}  // namespace vok::test
