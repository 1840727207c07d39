// The solve phases of the entry, and the steps that work on its record.
#include "core/testing.h"
#include "problems.hpp"
#include "solve_calls.hpp"

namespace vok::test {
namespace {

// With rows of very different size, and for the general types in another order than the columns, so that scaling and
// matching have work to do.
SparseMatrix uneven_matrix(int type, i64 nx, i64 ny, i64 nz = 1, bool reorder = true)
{
    // The diagonal of this matrix dominates, so its pivots are good where they stand, until the
    // loop below spoils that.
    const SparseMatrix even = grid_matrix(type, nx, ny, nz);
    SparseMatrix a{type, std::vector<std::map<i64, Number>>(even.n())};
    // Gives 1, 2, 4, 8 or 16. Powers of two keep the products exact, so scaling adds no rounding
    // error of its own.
    const auto size = [](i64 i) { return double(1 << (i % 5)); };
    // Types that pass a triangle scale rows and columns by the same factors, which keeps them
    // symmetric: (1, 6) and (6, 1) both grow by 2 * 2 = 4. The others use j / 2 for the columns,
    // so that (1, 6) grows by 2 * 8 = 16 and (6, 1) by 2 * 1 = 2. With `reorder`, a general matrix
    // has the large entry of row 0 in row 3, column 0, off the diagonal.
    for (i64 i = 0; i < a.n(); ++i)
        for (const auto& [j, value] : even.rows[i])
            a.rows[type >= VOK_PDS_REAL_GENERAL && reorder ? (i + 3) % a.n() : i][j] =
                value * size(i) * size(passes_triangle(type) ? j : j / 2);
    return a;
}

// The matrix must have been passed before, because nrhs is worked out from n. x starts full of
// NaN, so an entry that the phase doesn't write shows up in the result. A failing call is
// reported, but the test goes on.
Numbers solved(SolverCaller& caller, i64 phase, const Numbers& b)
{
    caller.pass(b);
    EXPECT_EQ(caller.call(phase), 0);
    return caller.x;
}

// Marks every seventh row.
void mark_rows(SolverCaller& caller)
{
    // Appends to perm, so it may run just once per caller, after the matrix is passed. The marked
    // rows are 3, 10, 17 and so on; the others get 0.
    for (i64 i = 0; i < caller.n; ++i) caller.perm.push_back(i % 7 == 3);
}

// The entry hands back the bits of a float in an integer parameter. The cast to 32 bits comes
// first, since bit_cast needs equal sizes. Tests put -1 there beforehand: its bits are a NaN,
// which fails every range check if nothing is written over it.
float reported_error(const SolverCaller& caller)
{
    return std::bit_cast<float>(i32(caller.iparm[VOK_PDS_BACKWARD_ERROR]));
}

class SolvePhases : public testing::TestWithParam<int> {};
// Runs each TEST_P below once per matrix type.
INSTANTIATE_TEST_SUITE_P(Types, SolvePhases, testing::ValuesIn(matrix_types));

TEST_P(SolvePhases, SolveWithEachOperationWholeAndInSteps)
{
    // The 2184 rows are meant to give the analysis several leaves, which the check below makes
    // sure of; with a single one, threads would have no separate subtrees to share.
    const SparseMatrix a = uneven_matrix(GetParam(), 14, 13, 12);
    SolverCaller caller;
    caller.pass(a);
    ASSERT_EQ(caller.call(12), 0);
    EXPECT_GT(caller.handle<i32>().symbolic.leaves, 1);
    // One factor serves the three operations: 0 is A, 1 its conjugate transpose and 2 its
    // transpose. The pairs mix few and many threads with few and many columns, including one
    // thread with many columns.
    for (const int operation : {0, 1, 2})
        for (const auto& [threads, columns] : {std::pair{8, 1}, {3, 2}, {1, 19}, {8, 37}}) {
            SCOPED_TRACE(testing::Message() << "operation " << operation << ", columns " << columns);
            const ThreadCap cap(threads);
            const Numbers b = right_sides(a, columns);
            caller.iparm[VOK_PDS_TRANSPOSITION] = operation;
            const Numbers x = solved(caller, 33, b);
            EXPECT_LT(residual(a, x, b, operation), caller.tolerance());
            // x and b are separate here, so the right sides must come back unchanged.
            EXPECT_EQ(caller.b, b);

            // Each partial phase takes the result of the one before as its right side.
            const Numbers forward = solved(caller, 331, b), diagonal = solved(caller, 332, forward);
            // The diagonal phase has work only for the indefinite and complex symmetric types. For
            // the definite types and those with both triangles it must hand its input through bit
            // for bit, hence the exact comparison.
            EXPECT_EQ(forward == diagonal, !passes_triangle(a.type) || is_definite(a.type));
            EXPECT_LT(largest_difference(solved(caller, 333, diagonal), x), 1e-13);
        }
}

TEST_P(SolvePhases, PartialSolvesReadAndWriteOnlyMarkedRows)
{
    const SparseMatrix a = uneven_matrix(GetParam(), 25, 24, 1, false);
    SolverCaller caller;
    caller.pass(a);
    mark_rows(caller);
    // Both this and the marks in perm must be set before phase 12, as the analysis has to know of
    // them. The later switches between modes reuse the same factor.
    caller.iparm[VOK_PDS_PARTIAL_SOLVE] = 1;
    ASSERT_EQ(caller.call(12), 0);
    // Mode 1 reads and writes the marked rows alone, mode 2 reads those but writes all rows, and
    // mode 3 reads all rows but writes the marked ones. The mode also serves as the number of
    // columns, so rows are found as i % n below.
    for (const int mode : {1, 2, 3}) {
        Numbers b = right_sides(a, mode), unread = b;
        for (size_t i = 0; i < b.size(); ++i)
            if (mode != 3 && !caller.perm[i % a.n()]) {
                // The reference solve sees 0 where the partial solve must not look, and the
                // partial solve sees NaN there. Reading such a row would spread the NaN into the
                // solution.
                b[i] = 0;
                unread[i] = NAN;
            }
        // Switched off for the reference, which is an ordinary solve with the same factor.
        caller.iparm[VOK_PDS_PARTIAL_SOLVE] = 0;
        const Numbers whole = solved(caller, 33, b);
        caller.iparm[VOK_PDS_PARTIAL_SOLVE] = mode;
        // Checks the solve in one call and in three. In modes 1 and 3, row 3 must agree with the
        // reference while row 4 must still hold the NaN that pass() put there.
        for (const Numbers& x :
             {solved(caller, 33, unread), solved(caller, 333, solved(caller, 332, solved(caller, 331, unread)))})
            for (size_t i = 0; i < x.size(); ++i)
                if (mode == 2 || caller.perm[i % a.n()])
                    ASSERT_LT(std::abs(x[i] - whole[i]), 1e-13) << "mode " << mode << ", row " << i;
                else
                    ASSERT_TRUE(std::isnan(x[i].real())) << "mode " << mode << ", row " << i;
    }
}

TEST_P(SolvePhases, TheStepsAroundASchurComplementLeaveItsSystemToWhoeverSolvesIt)
{
    const SparseMatrix a = uneven_matrix(GetParam(), 25, 24, 1, false);
    SolverCaller caller;
    caller.pass(a);
    mark_rows(caller);
    std::vector<i64> marked;
    for (i64 i = 0; i < a.n(); ++i)
        if (caller.perm[i]) marked.push_back(i);
    // The 600 rows have 86 marks, from row 3 to row 598.
    const i64 m = std::ssize(marked);
    caller.iparm[VOK_PDS_SCHUR] = 2;
    // Phase 12 writes the complement to x, so x needs room for m * m numbers before the call.
    caller.x.resize(m * m);
    ASSERT_EQ(caller.call(12), 0);
    // Copied out at once, because the next solve overwrites x. The entries come by rows: with m =
    // 86, number 87 belongs to row 1 and column 1. They are stored under the row numbers of the
    // whole matrix, so that the product below can take a whole solution.
    Triplets complement{a.n(), {}};
    for (i64 k = 0; k < m * m; ++k) complement.entries.push_back({marked[k / m], marked[k % m], caller.x[k]});

    for (const int operation : {0, 1, 2}) {
        caller.iparm[VOK_PDS_TRANSPOSITION] = operation;
        const Numbers b = right_sides(a, 1 + operation), x = solved(caller, 33, b);
        EXPECT_LT(residual(a, x, b, operation), caller.tolerance());

        // This product counts the two transposed operations the other way round, so 1 and 2 trade
        // places.
        const Numbers forward = solved(caller, 331, b), image = complement.times(x, operation ? 3 - operation : 0);
        // `reduced` has the complement times the solution in its marked rows, and `by_caller` has
        // the solution itself there. Elsewhere both equal the result of the forward phase.
        Numbers reduced = forward, by_caller = forward;
        for (size_t i = 0; i < b.size(); ++i)
            if (caller.perm[i % a.n()]) {
                reduced[i] = image[i];
                by_caller[i] = x[i];
            }
        // After the forward phase the marked rows hold the right side of the complement's system.
        EXPECT_LT(largest_difference(forward, reduced), 1e-12);
        // The middle phase solves that system and leaves the other rows as they are, so a caller
        // may put in a solution of its own instead and go on with phase 333.
        EXPECT_LT(largest_difference(solved(caller, 332, forward), by_caller), 1e-12);
        EXPECT_LT(largest_difference(solved(caller, 333, by_caller), x), 1e-12);
    }
}

// A caller whose factor is that of a matrix near `a`, though its record holds the values of `a`.
template <class T> struct Nearby : SolverCaller {
    explicit Nearby(const SparseMatrix& a, i64 block = 1, i64 zero_based = 0) : SolverCaller(sizeof(Real<T>) == 4)
    {
        // Blocks and base come before the first pass(), which lays out the arrays by them. A block
        // size of 1 is passed as 0.
        iparm[VOK_PDS_BLOCKS] = block > 1 ? block : 0;
        iparm[VOK_PDS_ZERO_BASED] = zero_based;
        SparseMatrix near = a;
        // A change of 1/256 in the diagonal leaves a plain solve with an error of some 1e-3, and
        // each refinement step shrinks it by a similar factor.
        for (i64 i = 0; i < a.n(); ++i) near.rows[i][i] *= 1 + 1.0 / 256;
        pass(a);
        EXPECT_EQ(call(12), 0);
        // Phase 22 replaces the values along with the factor, so those of `a` are kept aside and
        // put back after it. Residuals then belong to `a`, and corrections come from the factor of
        // `near`.
        const Array<T> values = record().slot().values;
        pass(near);
        EXPECT_EQ(call(22), 0);
        record().slot().values = values;
        pass(a);
        // Set after both factorizations, which thus ran with the default parameters. From here on
        // the settings of the tests count.
        iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
    }
    // T and the 32-bit index must match the entry that made the record, as the pointer is cast
    // without a check.
    solver::Problem<T, i32>& record() { return state<T, i32>(); }
};

template <class T> void expect_refined(int type)
{
    // Size 1 goes with one-based indices, and size 2 with zero-based ones and blocks stored by
    // rows.
    for (const i64 block : {1, 2}) {
        const SparseMatrix a = grid_matrix(type, 9, 8, 1, block);
        Nearby<T> caller(a, block, block - 1);
        for (const int operation : {0, 1, 2})
            for (const i64 most_steps : {20, -20}) {
                SCOPED_TRACE(testing::Message()
                             << "block " << block << ", operation " << operation << ", steps " << most_steps);
                const Numbers b = right_sides(a, 1 + operation);
                caller.iparm[VOK_PDS_TRANSPOSITION] = operation;
                caller.iparm[VOK_PDS_MOST_STEPS] = most_steps;
                caller.iparm[VOK_PDS_BACKWARD_ERROR] = -1;
                // For one operation the solution replaces the right sides, so the check below
                // takes it from b.
                caller.iparm[VOK_PDS_SOLUTION_OVER_B] = operation == 1;
                solved(caller, 33, b);
                const double rounding = std::numeric_limits<Real<T>>::epsilon();
                EXPECT_LT(residual(a, operation == 1 ? caller.b : caller.x, b, operation), 2 * rounding);
                EXPECT_TRUE(reported_error(caller) > 0 && reported_error(caller) < 4 * rounding)
                    << reported_error(caller);
                // Fewer than 20 steps show that refinement stopped by itself once the error no
                // longer fell.
                EXPECT_TRUE(caller.iparm[VOK_PDS_STEPS_TAKEN] > 2 && caller.iparm[VOK_PDS_STEPS_TAKEN] < 20);

                // The same from the caller's own arrays.
                std::vector<T> x(b.size(), T(0));
                // A copy, so the halved limit doesn't reach the next solve of the caller. The
                // start vector is 0, which leaves the whole solution to the corrections.
                std::vector<i32> iparm = converted<i32>(caller.iparm);
                i32 error = 9;
                iparm[VOK_PDS_MOST_STEPS] = i32(most_steps / 2);
                // The converted arrays are temporaries, which live until the call returns.
                iter_ref(Types<T, i32>(), 1, nullptr, iparm.data(), converted<i32>(caller.ia).data(),
                         converted<i32>(caller.ja).data(), converted<T>(caller.a).data(), nullptr, nullptr, x.data(),
                         converted<T>(b).data(), caller.pt, 0, &error);
                EXPECT_EQ(error, 0);
                EXPECT_EQ(iparm[VOK_PDS_STEPS_TAKEN], 10);  // it compares with the first step, so it never stagnates
                EXPECT_LT(residual(a, converted<Number>(x), b, operation), 2 * rounding);
            }
    }
}

TEST_P(SolvePhases, RefinementMakesUpForTheFactorOfAMatrixNearby)
{
    const int type = GetParam();
    // The value type must fit the matrix type, since Nearby reads the record as one of exactly
    // that type.
    if (!has_complex_values(type)) {
        expect_refined<double>(type);
        return expect_refined<float>(type);
    }
    expect_refined<std::complex<double>>(type);
    expect_refined<std::complex<float>>(type);
}

TEST(Refinement, StopsAtItsLimitItsToleranceAndANaN)
{
    const SparseMatrix a = grid_matrix(VOK_PDS_REAL_GENERAL, 9, 8);
    Nearby<double> caller(a);
    // With one step of refinement, a factor with pivots from anywhere does the rest.
    const struct {
        // The tolerance is 10^-digits. With errors near 1/256 = 4e-3, then 1.5e-5, then 6e-8, one
        // digit is met at the first count and six digits at the third.
        i64 most_steps, digits, least_steps, most_steps_taken;
        double least_error, most_error;
    } cases[] = {{0, 0, 0, 0, 1e-3, 1e-2}, {1, 0, 2, 9, 0, 1e-14}, {9, 1, 1, 1, 1e-3, 1e-2}, {9, 6, 3, 3, 1e-9, 1e-6}};
    Numbers b = right_sides(a);
    for (const auto& [most_steps, digits, least_steps, most_steps_taken, least_error, most_error] : cases) {
        caller.iparm[VOK_PDS_MOST_STEPS] = most_steps;
        caller.iparm[VOK_PDS_TOLERANCE] = digits;
        caller.iparm[VOK_PDS_BACKWARD_ERROR] = -1;
        caller.pass(b);
        EXPECT_EQ(caller.call(33), 0);
        // `sizes` is |A| |x|, so the loop below finds the largest error of a row relative to the
        // terms summed in it, which is what the solver should report.
        const Numbers x = caller.x, image = a.times(x), sizes = a.times(x, 0, true);
        double error = 0;
        for (i64 i = 0; i < a.n(); ++i)
            error = std::max(error, std::abs(image[i] - b[i]) / (sizes[i].real() + std::abs(b[i])));
        const i64 steps = caller.iparm[VOK_PDS_STEPS_TAKEN];
        EXPECT_TRUE(steps >= least_steps && steps <= most_steps_taken) << steps;
        EXPECT_NEAR(reported_error(caller), error, 1e-5 * error + 1e-15);  // sums have rounding errors
        EXPECT_TRUE(error > least_error && error < most_error) << error;
    }

    // The limit of 9 from the last case still holds, yet refinement must end at the first count,
    // as a NaN can't improve.
    b[5] = NAN;
    caller.iparm[VOK_PDS_BACKWARD_ERROR] = -1;
    solved(caller, 33, b);
    EXPECT_EQ(caller.iparm[VOK_PDS_STEPS_TAKEN], 1);
    EXPECT_TRUE(std::isnan(reported_error(caller)));
}

TEST(Refinement, GoesOnBesideAColumnThatIsNotFinite)
{
    const SparseMatrix a = grid_matrix(VOK_PDS_REAL_GENERAL, 9, 8);
    Nearby<double> caller(a);
    caller.iparm[VOK_PDS_MOST_STEPS] = 20;
    for (const double spoilt : {NAN, INFINITY}) {
        const Numbers sound = right_sides(a);
        // The first column is spoilt throughout and the second is sound. The second must still be
        // refined to the end, while the reported error, which covers both, is NaN.
        Numbers b(a.n(), spoilt);
        b.insert(b.end(), sound.begin(), sound.end());
        caller.iparm[VOK_PDS_BACKWARD_ERROR] = -1;
        const Numbers x = solved(caller, 33, b);
        EXPECT_LT(residual(a, Numbers(x.begin() + a.n(), x.end()), sound), 1e-15);
        EXPECT_LT(caller.iparm[VOK_PDS_STEPS_TAKEN], 20);
        EXPECT_TRUE(std::isnan(reported_error(caller)));
    }
}

// The solution is exact in single precision, but sums in single precision can't tell it from its neighbours.
TEST(Refinement, ExtendedResidualsReachTheSolutionOfAnIllConditionedSystem)
{
    // The condition number grows with n^2 and is about 37000 here, so rounding in single precision
    // costs several digits.
    const i64 n = 300;
    SparseMatrix a{VOK_PDS_REAL_DEFINITE, std::vector<std::map<i64, Number>>(n)};
    Numbers solution;
    for (i64 i = 0; i < n; ++i) {
        a.set(i, i, 6);
        if (i > 0) a.set(i, i - 1, -3);
        // Whole numbers from 1000 to 1976. The right sides are small whole numbers too, so the
        // conversion to single precision loses nothing and an exact comparison makes sense.
        solution.push_back(double(1000 + i * (n - i) % 977));
    }
    SolverCaller caller(true);
    caller.pass(a);
    caller.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
    caller.iparm[VOK_PDS_MOST_STEPS] = -10;
    EXPECT_EQ(solved(caller, 13, a.times(solution)), solution);
    // The same factor with ordinary residuals misses the exact solution, which shows that the
    // extended ones made the difference.
    caller.iparm[VOK_PDS_MOST_STEPS] = 10;
    EXPECT_NE(solved(caller, 33, a.times(solution)), solution);
}

TEST(Refinement, IsTheDefaultAndMendsReplacedPivots)
{
    const SparseMatrix a = saddle_point_matrix(VOK_PDS_REAL_INDEFINITE, 12, 12);
    SolverCaller caller;
    caller.pass(a);
    caller.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
    caller.iparm[VOK_PDS_SMALL_PIVOTS] = 8;
    ASSERT_EQ(caller.call(12), 0);
    // Without a replaced pivot there would be nothing to mend, and the checks below would prove
    // nothing.
    ASSERT_GT(caller.iparm[VOK_PDS_REPLACED_PIVOTS], 0);
    const Numbers b = right_sides(a);
    EXPECT_GT(residual(a, solved(caller, 33, b), b), 1e-12);
    // Back to the defaults for the solve alone; the factor with its replaced pivots stays.
    caller.iparm[VOK_PDS_PARAMETERS_GIVEN] = 0;
    EXPECT_LT(residual(a, solved(caller, 33, b), b), 1e-14);
    EXPECT_GT(caller.iparm[VOK_PDS_STEPS_TAKEN], 1);
}

TEST(Refinement, PrintsItsStatistics)
{
    const SparseMatrix a = grid_matrix(VOK_PDS_REAL_DEFINITE, 9, 8);
    Nearby<double> caller(a);
    caller.iparm[VOK_PDS_MOST_STEPS] = 9;
    caller.iparm[VOK_PDS_TOLERANCE] = 4;
    caller.msglvl = 1;
    testing::internal::CaptureStdout();
    solved(caller, 33, right_sides(a));
    // Four digits are reached at the second count, where the error is near 1.5e-5. The expected
    // text ends before the digits of the error, which depend on rounding.
    EXPECT_TRUE(testing::internal::GetCapturedStdout().starts_with(
        "Number of iterative refinement steps performed        2\n"
        "Tolerance level in the iterative refinement process   1.000000e-04\n"
        "Backward error after the iterative refinement process "));
}

TEST(Refinement, SurvivesEachFailingAllocation)
{
    const SparseMatrix a = grid_matrix(VOK_PDS_REAL_INDEFINITE, 9, 8);
    Nearby<double> caller(a);
    caller.iparm[VOK_PDS_MOST_STEPS] = -20;
    caller.iparm[VOK_PDS_SOLUTION_OVER_B] = 1;
    const Numbers b = right_sides(a, 2);
    // Lets one more allocation succeed in each round, until the solve gets all it needs. A round
    // that fails must return -2 and leave b alone, although the solution is to go over it.
    for (i64 allowed = 0, error = -2; error != 0; ++allowed) {
        caller.pass(b);
        vok_core_test_fail_allocations_after(allowed);
        error = caller.call(33);
        // Lifted before the checks, which may allocate themselves.
        vok_core_test_fail_allocations_after(-1);
        ASSERT_TRUE(error == 0 ? residual(a, caller.b, b) < 1e-15 : error == -2 && caller.b == b) << allowed;
    }
}

TEST(Products, MultiplyAndMeasureWithEachTypeOperationAndBlockOrder)
{
    const Types<Number, i64> types;
    for (const int type : {VOK_PDS_HERMITIAN_DEFINITE, VOK_PDS_COMPLEX_SYMMETRIC, VOK_PDS_COMPLEX_GENERAL})
        for (const auto& [block, by_rows] : {std::pair{1, 1}, {3, 0}, {3, 1}})
            for (const int operation : {0, 1, 2}) {
                SCOPED_TRACE(testing::Message()
                             << "type " << type << ", block " << block << ", operation " << operation);
                const SparseMatrix a = grid_matrix(type, 4, 3, 1, block);
                SolverCaller arrays;
                arrays.iparm[VOK_PDS_BLOCKS] = block;
                arrays.iparm[VOK_PDS_ZERO_BASED] = by_rows;
                arrays.pass(a);
                // Zero-based input is laid out with its blocks by rows. Adding 1 makes its indices
                // one-based again, so that just the order within the blocks differs.
                for (auto* numbers : {&arrays.ia, &arrays.ja})
                    for (i64& number : *numbers) number += by_rows;
                // These routines count 1 as the transpose and 2 as the conjugate transpose, the
                // reverse of times().
                const int as_iparm = operation ? 3 - operation : 0;
                // r is any vector, not the residual of x, as the norm merely measures what it is
                // given.
                const Numbers x = right_sides(a, 2), b = right_sides(a, 2, 8), r = right_sides(a, 2, 9);
                // The NaN shows whether the product overwrites y or adds to it.
                Numbers y(x.size(), nan_value<Number>());
                amuxy_vavoviv(types, operation, arrays.n, 2, type, by_rows, nullptr, arrays.ia.data(), arrays.ja.data(),
                              arrays.a.data(), x.data(), y.data(), block);
                EXPECT_LT(largest_difference(y, a.times(x, as_iparm)), 1e-13);
                // The norm takes no argument for the order within blocks, so it is tested with
                // blocks by columns, or with single entries, where the order doesn't matter.
                if (block > 1 && by_rows) continue;

                const Numbers sizes = a.times(x, as_iparm, true);
                double error = -1, expected = 0;
                for (size_t i = 0; i < r.size(); ++i)
                    expected = std::max(expected, std::abs(r[i]) / (sizes[i].real() + std::abs(b[i])));
                i64 bits = -1, failed = -1;
                pds_compute_scaled_norm(types, type, operation, 1, block, arrays.n, 2, arrays.ia.data(),
                                        arrays.ja.data(), arrays.a.data(), x.data(), b.data(), r.data(), &error, &bits,
                                        &failed);
                EXPECT_NEAR(error, expected, 1e-14);
                EXPECT_EQ(bits, std::bit_cast<i32>(float(error)));
                EXPECT_EQ(failed, 0);
            }
}

TEST(HandleSteps, PermuteSweepAndRefine)
{
    const Types<Number, i32> types;
    for (const int type :
         {VOK_PDS_HERMITIAN_DEFINITE, VOK_PDS_HERMITIAN_INDEFINITE, VOK_PDS_COMPLEX_SYMMETRIC, VOK_PDS_COMPLEX_GENERAL})
        for (const i64 columns : {1, 3}) {
            const SparseMatrix a = grid_matrix(type, 9, 8);
            SolverCaller caller;
            caller.pass(a);
            mark_rows(caller);
            caller.iparm[VOK_PDS_PARAMETERS_GIVEN] = caller.iparm[VOK_PDS_PIVOTING] = 1;  // without scaling
            caller.iparm[VOK_PDS_SCHUR] = 2;
            caller.x.resize(a.n() * a.n());
            ASSERT_EQ(caller.call(11), 0);
            auto& record = caller.state<Number, i32>();
            // After the analysis alone there is no factor yet, so both steps must refuse.
            EXPECT_EQ(pds_slv_omp_driver(types, &record), VOK_PDS_BAD_ARGUMENT);
            EXPECT_EQ(pds_refinement(types, &record), VOK_PDS_BAD_ARGUMENT);
            ASSERT_EQ(caller.call(22), 0);
            Numbers b = right_sides(a, columns), x(b.size()), work(b.size());
            // The steps take their vectors from the record, so the test fills in what they need.
            // The arrays must outlive the calls.
            record.nrhs = columns;
            record.b_user = b.data();
            record.x_user = x.data();
            record.x_work = work.data();
            record.iparm[VOK_PDS_TRANSPOSITION] = 2;

            using Steps = std::vector<std::pair<i64, i64>>;
            // The pairs are phase and solve step. With the complement switched on, the middle
            // phase goes with step 0 instead of 2.
            for (const auto& [schur, steps] : {std::pair{0, Steps{{33, 0}}},
                                               {0, {{331, 1}, {332, 2}, {333, 3}}},
                                               {2, {{331, 1}, {332, 0}, {333, 3}}}}) {
                record.iparm[VOK_PDS_SCHUR] = schur;
                std::ranges::fill(x, NAN);
                // The order matters: b is brought into the work vector, the sweeps run there, and
                // the last step writes x.
                EXPECT_EQ(pds_fwd_perm_sol(types, &record), 0);
                for (const auto& step : steps) {
                    std::tie(record.phase, record.solve_step) = step;
                    EXPECT_EQ(
                        columns == 1 ? pds_slv_omp_driver(types, &record) : pds_slv_omp_driver_nrhs(types, &record), 0);
                }
                EXPECT_EQ(pds_bwd_perm_sol(types, &record), 0);
                EXPECT_LT(residual(a, x, b, 2), 1e-14) << "type " << type << ", " << steps.size() << " steps";
            }

            // Only rank 0 has the caller's vectors.
            record.iparm[VOK_PDS_MOST_STEPS] = 3;
            // Rank 1 must return without an error and leave x at 0, whereas rank 0 copies the work
            // vector out and refines.
            for (const i32 rank : {1, 0}) {
                record.rank = rank;
                std::ranges::fill(x, 0);
                std::ranges::fill(work, 1);
                pds_bwd_perm_sol(types, &record);
                EXPECT_EQ(x[0], rank ? 0.0 : 1.0);
                EXPECT_EQ(pds_refinement(types, &record), 0);
                EXPECT_EQ(residual(a, x, b, 2) < 1e-14, rank == 0);
                EXPECT_EQ(work, x);
            }
        }
}

TEST(HandleSteps, SolveWithTheFactorOfAMatrixNumberWithAndWithoutMatchingAndScaling)
{
    const Types<Number, i64> types;
    for (const auto& [scaling, matching] : {std::pair{1, 1}, {1, 0}, {0, 1}}) {
        const SparseMatrix first =
            matching ? uneven_matrix(VOK_PDS_COMPLEX_GENERAL, 9, 8) : grid_matrix(VOK_PDS_COMPLEX_GENERAL, 9, 8);
        SparseMatrix second = first;
        // One value changes and the pattern stays, so the second matrix can use the analysis of
        // the first.
        second.rows[7].begin()->second *= 1.5;
        SolverCaller caller(false, true);
        caller.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
        caller.iparm[VOK_PDS_SCALING] = scaling;
        caller.iparm[VOK_PDS_MATCHING] = matching;
        // Room for three factors. Numbers 1 and 2 get one, and number 3 stays empty to test the
        // refusal.
        caller.maxfct = 3;
        caller.pass(first);
        ASSERT_EQ(caller.call(12), 0);
        caller.mnum = 2;
        caller.pass(second);
        const Numbers b = right_sides(first, 2);
        solved(caller, 23, b);

        for (const auto routine : {vok_pds_pds_slv_nrhs_par_cmplx, vok_pds_pds_slv_nrhs_seq_cmplx})
            for (const i64 mnum : {1, 2, 3}) {
                // Varies the operation with the matrix number: 1 and 2 are solved with operations
                // 0 and 1, or with 1 and 2 when there is scaling without matching.
                const i64 operation = caller.iparm[VOK_PDS_TRANSPOSITION] = mnum - 1 + scaling - matching * scaling,
                          silent = 0;
                Numbers x(b.size());
                i64 error = 9;
                routine(&mnum, nullptr, caller.iparm.data(), nullptr, nullptr, nullptr, nullptr, nullptr, x.data(),
                        b.data(), caller.pt, &silent, &error);
                EXPECT_EQ(error, mnum == 3 ? VOK_PDS_BAD_ARGUMENT : 0);
                EXPECT_TRUE(mnum == 3 || residual(mnum == 1 ? first : second, x, b, int(operation)) < 1e-14);
            }

        // A correction that fails is not applied.
        Numbers x(b.size(), 1);
        i64 error = 9;
        caller.iparm[VOK_PDS_MOST_STEPS] = 5;
        // Number 3 has no factor, so x must keep its ones.
        iter_ref(types, 3, nullptr, caller.iparm.data(), caller.ia.data(), caller.ja.data(), caller.a.data(), nullptr,
                 nullptr, x.data(), b.data(), caller.pt, 0, &error);
        EXPECT_EQ(error, VOK_PDS_BAD_ARGUMENT);
        EXPECT_EQ(x, Numbers(b.size(), 1));
    }
}

TEST(HandleSteps, SolveForOneColumnAtFirstAndRefuseWhatIsNoWholeFactor)
{
    const Types<Number, i64> types;
    const SparseMatrix a = grid_matrix(VOK_PDS_COMPLEX_GENERAL, 9, 8);
    const Numbers b = right_sides(a);
    // Each case prepares a record by one phase, then expects the same error from both routines.
    // Releasing at once leaves no analysis, and a factor in single precision doesn't fit the
    // double one asked for.
    const struct {
        const char* what;
        i64 phase, schur;
        bool single;
        i64 error;
    } cases[] = {{"no solve yet", 12, 0, false, 0},
                 {"no analysis", VOK_PDS_RELEASE, 0, false, -1},
                 {"another precision", 12, 0, true, -1},
                 {"a complement that isn't factored", 12, 1, false, -1}};
    for (const auto& [what, phase, schur, single, expected] : cases) {
        SCOPED_TRACE(what);
        SolverCaller caller(single, true);
        caller.pass(a);
        mark_rows(caller);
        caller.iparm[VOK_PDS_SCHUR] = schur;
        caller.iparm[VOK_PDS_MOST_STEPS] = 2;
        caller.x.resize(a.n() * a.n());
        ASSERT_EQ(caller.call(phase), 0);
        const auto expect = [&, expected = expected](auto call) {
            // Starts at 0, and a refused call must leave it so.
            Numbers x(b.size());
            i64 error = 9;
            call(types, 1, nullptr, caller.iparm.data(), caller.ia.data(), caller.ja.data(), caller.a.data(), nullptr,
                 nullptr, x.data(), b.data(), caller.pt, 0, &error);
            EXPECT_EQ(error, expected);
            EXPECT_TRUE(error ? x == Numbers(b.size()) : residual(a, x, b) < 1e-14);
        };
        // Wrapped in lambdas, because the name of an overloaded or template function can't be
        // passed where its type is to be deduced.
        expect([](auto... arguments) { pds_slv_nrhs_par(arguments...); });
        expect([](auto... arguments) { iter_ref(arguments...); });
    }
}

}  // namespace
}  // namespace vok::test
