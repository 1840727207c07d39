// The solve that a descriptor steers, its gather and scatter, and the CGS method on top of it.
#include "core/testing.h"
#include "made_up_factor.hpp"

namespace vok::test {
namespace {

// A made-up factor as that of a matrix whose nodes were permuted and whose rows were matched and scaled.
template <class T, class I> struct Described {
    // Held by reference, so the MadeUpFactor must outlive this object. It also has to be declared
    // before factor and tree, whose initializers read it and run in declaration order.
    const MadeUpFactor& made;
    bool scaled;
    StoredFactor<T, I> factor{made};
    // These tables hold one-based numbers, hence the 1 that opens block_start; the code here takes
    // off 1 before it indexes a C++ array with them.
    std::vector<I> perm, block_start{1}, match, tree = converted<I>(made.tree_table(4));
    std::vector<Real<T>> scaling;
    std::vector<i64> row_of;  // the matrix's row for each of the factor's
    std::array<i64, 128> words{}, options{};

    Described(const MadeUpFactor& made, bool scaled) : made(made), scaled(scaled), perm(made.nodes), match(made.order)
    {
        // The generator keeps its default seed, so each run gets the same permutations and scaling
        // and a failure can be repeated.
        std::mt19937 bits;
        std::iota(perm.begin(), perm.end(), 1);
        std::iota(match.begin(), match.end(), 1);
        std::ranges::shuffle(perm, bits);
        std::ranges::shuffle(match, bits);
        std::vector<i64> widths(made.nodes);
        // perm[k] is the matrix's node for the factor's node k, so the width moves from place k to
        // place perm[k]. With factor widths 2, 1, 3 and perm 3, 1, 2 the matrix's widths are 1, 3,
        // 2, block_start becomes 1, 2, 5, 7 and row_of 4, 5, 0, 1, 2, 3.
        for (i64 k = 0; k < made.nodes; ++k) widths[perm[k] - 1] = made.vb_row[k + 1] - made.vb_row[k];
        for (const i64 width : widths) block_start.push_back(I(block_start.back() + width));
        for (const I node : perm)
            for (i64 row = block_start[node - 1]; row < block_start[node]; ++row) row_of.push_back(row - 1);
        // Multiples of a quarter from 0.25 to 2, which floating point holds exactly. The first
        // half is indexed by the matrix's columns; the second half serves the rows, but only when
        // they are matched.
        for (i64 i = 0; i < 2 * made.order; ++i) scaling.push_back(Real<T>(1 + bits() % 8) / 4);

        words[0] = made.nodes;
        words[4] = 1 + is_complex<T>;
        words[11] = made.form.type;
        words[14] = 8;
        words[22] = made.most_below;
        words[30] = made.supernodes;
        words[50] = made.form.two_by_two ? 1 : 2;
        words[59] = 4;
        words[66] = scaled;
        words[104] = made.block();
        words[106] = made.form.block == 0;
    }

    // What the factor stands for is B(i, j) = r[q(i)] A(q(i), p(j)) c[p(j)].
    Numbers times(const Numbers& x, i64 operation = 0) const
    {
        const i64 n = made.order;
        Triplets columns{n, {}}, rows{n, {}};
        for (i64 i = 0; i < n; ++i) {
            // Without matching, rows and columns share both the permutation and the first half of
            // scaling, which keeps a symmetric matrix symmetric. With it, row i of the factor is
            // row match[p] of the matrix and its factor comes from the second half.
            const bool matched = scaled && made.form.type > 10;
            const i64 p = row_of[i], q = matched ? match[p] - 1 : p;
            columns.entries.push_back({i, p, scaled ? 1 / double(scaling[p]) : 1});
            rows.entries.push_back({i, q, scaled ? 1 / double(scaling[matched ? n + q : q]) : 1});
        }
        // Transposing the product reverses it, so the row side is then applied first and the
        // column side last.
        if (operation) std::swap(rows, columns);
        // The final 1 applies the triplets transposed: entry (i, q) takes value i of the factor's
        // order to row q of the matrix.
        return rows.times(made.times(columns.times(x), operation), 1);
    }

    // Returns the result from where word 7 has it.
    std::vector<T> solve(std::vector<T> b, i64 steps = 0)
    {
        // Both start as NaN, so a value that is read before it is written, or an entry of the
        // solution that is never written, spoils the comparison with the expected numbers.
        std::vector<T> x(b.size(), nan_value<T>()), work(made.order, nan_value<T>());
        words[54] = steps;
        // A value the tests never expect, so finding 0 or an error there proves that this very
        // call wrote it.
        words[49] = 99;
        sssslv_thr_vavoviv(Types<Real<T>, I>(), I(std::ssize(b) / made.order), x.data(), b.data(), perm.data(), nullptr,
                           factor.sn_first.data(), made.row_ptr.data(), factor.rows.data(), made.l_ptr.data(),
                           factor.l_val.data(), made.u_ptr.data(), factor.u_val.data(), factor.node_supernode.data(),
                           factor.piv.data(), factor.piv2.data(), words.data(), options.data(), work.data(),
                           match.data(), scaling.data(), tree.data(), nullptr, made.vb_val.data(), nullptr,
                           made.vb_row.data(), block_start.data());
        return words[7] ? b : x;
    }
};

template <class Pair> class Descriptor : public testing::Test {
};
TYPED_TEST_SUITE(Descriptor, SolveTypes);

TYPED_TEST(Descriptor, SolvesWholeStepByStepAndAroundASchurComplement)
{
    using T = TypeParam::Value;
    // Varies the number of columns and the place of the result without two more loops. Turns 0 to
    // 5 use 1, 2, 3, 1, 2, 3 columns and word 7 as 0, 0, 1, 1, 0, 0; each of the six combinations
    // comes up twice in twelve turns.
    i64 turn = 0;
    for (const FactorForm& form : FactorForm::all<T>())
        for (const bool scaled : {false, true}) {
            const MadeUpFactor made(form);
            Described<T, typename TypeParam::Index> system(made, scaled);
            for (const i64 operation : {0, 1, 2})
                for (const bool schur : {false, true}) {
                    SCOPED_TRACE(testing::Message() << form << ", scaled " << scaled << ", operation " << operation
                                                    << ", Schur " << schur);
                    const Numbers solution = random_numbers<T>(made.order * (turn % 3 + 1));
                    const std::vector<T> b = converted<T>(system.times(solution, operation));
                    // The increment belongs here, after the column count has used turn. Halving
                    // gives both values of schur the same word 7, and as three operations make an
                    // odd number of pairs, each operation meets the other value once scaled
                    // changes.
                    system.words[7] = turn++ / 2 % 2;
                    system.words[67] = operation;
                    system.words[91] = schur;
                    system.words[95] = 7;
                    expect_near(system.solve(b), converted<T>(solution), tolerance<T>(256));
                    // Steps 1, 2 and 3 must run in this order, each taking the result of the one
                    // before as its right-hand side; together they have to equal the whole solve.
                    expect_near(system.solve(system.solve(system.solve(b, 1), 2), 3), converted<T>(solution),
                                tolerance<T>(256));
                    EXPECT_EQ(system.words[49], 0);
                    EXPECT_EQ(system.words[47], 0);
                    // Step 2 alone must return its input bit for bit when there is neither a D nor
                    // a Schur complement, and must change it otherwise.
                    EXPECT_EQ(system.solve(b, 2) == b, !schur && !form.has_d());
                }
        }
}

TEST(Descriptor, PartialSolvesReadAndWriteOnlyTheLastRows)
{
    for (const FactorForm& form : FactorForm::all<double>({1, 3}))
        for (const i64 mode : {1, 2, 3}) {
            SCOPED_TRACE(testing::Message() << form << ", mode " << mode);
            const MadeUpFactor made(form);
            Described<double, i32> system(made, false);
            // The matrix's rows for all but the last 9 blocks of the factor's order; with blocks
            // of 3 that leaves out 27 rows. Option 60 below gives the same 9.
            const std::span leading(system.row_of.data(), made.order - 9 * form.block);  // cuts through a supernode
            system.words[7] = 1;
            std::vector<double> b = random_values<double>(made.order);
            // Multiplies by 0 in modes 1 and 2 and by 1 in mode 3. Modes 1 and 2 must act as if
            // the leading right-hand sides were 0, so the full solve that gives the expected
            // values needs real zeros there.
            for (const i64 row : leading) b[row] *= mode == 3;
            std::vector<double> expected = system.solve(b);
            for (const i64 row : leading) {
                // The 7 is bait: a mode that wrongly read the leading rows would no longer match
                // the result computed from zeros.
                if (mode != 3) b[row] = 7;
                // Modes 1 and 3 must leave the leading rows as they came in, while mode 2 writes
                // the whole solution.
                if (mode != 2) expected[row] = b[row];
            }
            // Set only now, because the expected values above need a full solve with the options
            // still 0.
            system.options[59] = mode;
            system.options[60] = 9;
            expect_near(system.solve(b), expected, 1e-13);
        }
}

// A table whose leaves are empty shows whether the tree was walked.
TEST(Descriptor, WalksTheTreeForOneRealColumnOfALargeSystem)
{
    const MadeUpFactor made({VOK_PDS_REAL_INDEFINITE, true, 1}, {{std::vector<i64>(100, 5), {3, 7}, {5, 1, 6}}});
    Described<double, i64> system(made, true);
    const Numbers solution = random_numbers<double>(made.order);
    const std::vector<double> b = converted<double>(system.times(solution));
    expect_near(system.solve(b), converted<double>(solution), 1e-12);

    // Each pair of entries becomes the range from 1 to 0, which holds nothing, so a solve that
    // walks the tree skips the work of those leaves.
    for (size_t last = 16384; last < system.tree.size(); last += 2) {
        system.tree[last] = 0;
        system.tree[last - 1] = 1;
    }
    // The unknown of the factor's first row must now be wrong, which proves that the table was
    // used.
    EXPECT_GT(std::abs(system.solve(b)[system.row_of[0]] - solution[system.row_of[0]]), 1e-3);
    // Each of these words on its own must turn the walk off: the answer is right again although
    // the table is still spoiled. The old value is put back so that the next word is tried alone.
    for (const auto& [word, value] : {std::pair{14, 3}, {55, 1}, {90, 1}}) {
        const i64 before = std::exchange(system.words[word], value);
        expect_near(system.solve(b), converted<double>(solution), 1e-12);
        system.words[word] = before;
    }
}

TEST(Descriptor, FailuresLeaveTheRightHandSides)
{
    const MadeUpFactor made({VOK_PDS_REAL_DEFINITE, false, 3});
    const std::vector<double> b = random_values<double>(made.order);
    // The first case asks a real solve to take a complex type, with -1 letting all allocations
    // succeed; the others make allocation fail at once or after one success.
    for (const auto& [type, allocations, error] :
         {std::tuple{VOK_PDS_COMPLEX_GENERAL, -1, 2}, {VOK_PDS_REAL_DEFINITE, 0, 1}, {VOK_PDS_REAL_DEFINITE, 1, 1}}) {
        Described<double, i32> system(made, true);
        // With the result in b, the comparison below shows that a failed solve has not touched the
        // right-hand sides.
        system.words[7] = 1;
        system.words[11] = type;
        vok_core_test_fail_allocations_after(allocations);
        EXPECT_EQ(system.solve(b), b);
        vok_core_test_fail_allocations_after(-1);
        EXPECT_EQ(system.words[49], error);
        EXPECT_EQ(system.words[47], -1);
    }
}

TEST(Descriptor, GatherAndScatterChooseMapAndFactorsByTypeAndOperation)
{
    using Column = std::vector<double>;
    const Types<double, i32> types;
    // No case can compute -1 from these positive numbers, so it marks the entries that must stay
    // unwritten.
    const i32 perm[] = {3, 1, 2}, match[] = {2, 3, 1}, most_threads = 2;
    const double scaling[] = {2, 4, 8, 10, 20, 40}, kept = -1;
    // In the fourth case the first gathered value takes perm 3, then match 1, so it is 1 * 10 from
    // the second half of scaling; the scatter uses perm and the first half, as in 2 * 2 = 4. A
    // transposed operation swaps the two roles. In the fifth case divide affects only the second
    // half: the gather still gives 3 * 8 = 24, the scatter 1 / 10. Positions before first are
    // skipped, and a first of 4 skips all three.
    const struct {
        i32 type, scaled, divide, first, operation;
        Column gathered, scattered;
    } cases[] = {{VOK_PDS_REAL_GENERAL, 0, 0, 1, 0, {3, 1, 2}, {2, 3, 1}},
                 {VOK_PDS_REAL_INDEFINITE, 1, 0, 1, 1, {24, 2, 8}, {4, 12, 8}},
                 {VOK_PDS_REAL_INDEFINITE, 1, 1, 2, 0, {kept, 0.5, 0.5}, {1, 0.75, kept}},
                 {VOK_PDS_REAL_GENERAL, 1, 0, 1, 0, {10, 40, 120}, {4, 12, 8}},
                 {VOK_PDS_REAL_GENERAL, 1, 1, 1, 2, {24, 2, 8}, {0.1, 0.1, 0.075}},
                 {VOK_PDS_REAL_GENERAL, 1, 0, 3, 1, {kept, kept, 8}, {kept, kept, 120}},
                 {VOK_PDS_REAL_DEFINITE, 0, 0, 4, 0, {kept, kept, kept}, {kept, kept, kept}}};
    for (const auto& [type, scaled, divide, first, operation, gathered, scattered] : cases) {
        Column from{1, 2, 3}, to(3, kept), work(3);
        psol_fwgath_vavoviv_quv(types, nullptr, 3, type, 1, to.data(), from.data(), perm, match, scaling, scaled,
                                divide, first, operation);
        EXPECT_EQ(to, gathered);
        to.assign(3, kept);
        psol_fwgath_vavoviv(types, nullptr, 3, type, 1, to.data(), from.data(), perm, match, scaling, scaled, divide,
                            first, operation);
        EXPECT_EQ(to, gathered);

        to.assign(3, kept);
        // Goes in as 8 and must come back as 1, which is below the limit of 2 as well.
        i32 threads = 8;
        psol_bwscat_vavoviv(types, 1, &threads, 3, type, 1, from.data(), to.data(), nullptr, perm, scaling, match,
                            &most_threads, scaled, divide, first, operation);
        EXPECT_EQ(to, scattered);
        EXPECT_EQ(threads, 1);

        // Here the result arrives in from, by way of work, so this call has to be the last to use
        // from in a case. Entries that are not scattered keep their input, i + 1.
        psol_bwscat_vavoviv_quv(types, 0, nullptr, 3, type, 1, from.data(), nullptr, work.data(), perm, scaling, match,
                                nullptr, scaled, divide, first, operation);
        for (int i = 0; i < 3; ++i) EXPECT_EQ(from[i], scattered[i] == kept ? i + 1 : scattered[i]);
    }
}

// The matrix is the factor's with a changed diagonal; the middle one of three columns is 0.
struct CgsProblem {
    MadeUpFactor made{{VOK_PDS_COMPLEX_GENERAL, false, 1}};
    // Refers to the made of this same object, so a copied CgsProblem would still point into the
    // one it was copied from.
    Described<Number, i32> system{made, true};
    i64 n = made.order;
    std::vector<i32> ia{1}, ja;
    Numbers a, solution = random_numbers<Number>(3 * n), x, shadow;
    i32 status = 99, iterations = 99;

    explicit CgsProblem(i64 operation)
    {
        Triplets matrix{n, {}};
        // Every row is stored in full, and ia gets its one-based end after each: 1, 5, 9, 13, 17
        // for an order of 4.
        for (i64 i = 0; i < n; ++i, ia.push_back(i32(a.size() + 1))) {
            Numbers unit(n);
            unit[i] = 1;
            // The transposed product with unit vector i is row i of the matrix.
            Numbers row = system.times(unit, 1);
            // Keeps the factor from being exact for this matrix; otherwise the first solve would
            // already give the answer and leave nothing to iterate on.
            row[i] += Number(0.02, 0.01);
            for (i64 j = 0; j < n; ++j) {
                ja.push_back(i32(j + 1));
                a.push_back(row[j]);
                matrix.entries.push_back({i, j, row[j]});
            }
        }
        std::fill_n(solution.begin() + n, n, 0);
        system.words[67] = operation;
        // Words 39 to 41 are limits, wide enough here for the method to converge. TellsWhyItEnded
        // lowers them one at a time.
        system.words[39] = 1000;
        system.words[40] = 30;
        system.words[41] = 30;
        // The method is handed right-hand sides already solved with the factor, not the plain
        // ones. Word 67 must be set before this, as the solve reads it.
        shadow = x = system.solve(matrix.times(solution, operation));
    }

    void run(i64 more_space = 0)
    {
        double parameters[13] = {};
        parameters[12] = 1e-11;
        const i32 copy = 1;
        // The size has to fit: with word 14 at 8 it is 30 * n + 150, and a single double more is
        // refused with status -4.
        std::vector<double> space(30 * n + 54 + 12 * system.words[14] + more_space, nan_value<double>());
        Numbers work(n);
        const auto& factor = system.factor;
        pre_cgs_vavoviv(Types<Number, i32>(), i32(n), 3, a.data(), ia.data(), ja.data(), shadow.data(), x.data(),
                        system.perm.data(), nullptr, factor.sn_first.data(), made.row_ptr.data(), factor.rows.data(),
                        made.l_ptr.data(), factor.l_val.data(), made.u_ptr.data(), factor.u_val.data(), nullptr,
                        factor.piv.data(), factor.piv2.data(), &status, system.words.data(), parameters, nullptr,
                        space.data(), i32(space.size()), &iterations, &copy, work.data(), system.match.data(),
                        system.scaling.data(), nullptr, nullptr, nullptr, nullptr);
    }
    std::array<i64, 3> outcome() const { return {status, system.words[42], system.words[49]}; }
};

TEST(Cgs, ConvergesWithTheFactorOfAMatrixNearby)
{
    for (const i64 operation : {0, 1, 2}) {
        CgsProblem problem(operation);
        problem.run();
        EXPECT_EQ(problem.outcome(), (std::array<i64, 3>{0, 0, 0}));
        // The lower bound shows that the first solve was not enough, the upper one that the factor
        // speeds up convergence.
        EXPECT_TRUE(problem.iterations > 2 && problem.iterations < 15) << problem.iterations;
        expect_near(problem.x, problem.solution, 1e-10);
        EXPECT_EQ(problem.shadow, problem.x);
    }
}

TEST(Cgs, TellsWhyItEnded)
{
    // The words change after the constructor, whose own solve needs them intact. In the fourth
    // case word 40 keeps its 30 and only the space differs; the iteration count stays 99 because
    // the call gives up before writing it.
    const struct {
        int word;
        i64 value, more_space, iterations;
        std::array<i64, 3> outcome;
    } cases[] = {{39, 0, 0, 1, {-1, 1, 0}},
                 {41, 2, 0, 2, {-2, 1, 0}},
                 {40, 2, 0, 2, {-3, 1, 0}},
                 {40, 30, 1, 99, {-4, 1, -2}},
                 {11, 7, 0, 1, {0, 1, -3}}};
    for (const auto& [word, value, more_space, iterations, outcome] : cases) {
        CgsProblem problem(0);
        problem.system.words[word] = value;
        problem.run(more_space);
        EXPECT_EQ(problem.outcome(), outcome);
        EXPECT_EQ(problem.iterations, iterations);
    }
}

// With three different eigenvalues the method ends after three iterations, and then breaks down.
TEST(Cgs, TheStepsServeAnyOperator)
{
    const std::vector<double> diagonal{1, 2, 4, 2}, b{1, 1, 1, 3, -2, 1, 5, 1};
    // The nines in q, p, status and iteration must be replaced by the first step. As x starts at
    // 0, r = b is the true residual.
    std::vector<double> r = b, x(8), q(8, 9), p(8, 9), v(8), scalars(14);
    i64 status = 9, iteration = 9;
    const i64 nrhs = 2, n = 4;
    const auto step = [&](auto routine) {
        routine(&nrhs, &n, r.data(), x.data(), q.data(), p.data(), v.data(), b.data(), &status, &iteration,
                scalars.data());
        return status;
    };
    ASSERT_EQ(step(vok_pds_cgs_i), 0);
    // The steps advance iteration themselves. Had the first one not reset the 9, the loop would be
    // skipped and x would stay 0.
    while (iteration < 3) {
        ASSERT_EQ(step(vok_pds_cgs_a), 0);
        // The caller supplies the operator: after step a, v must become the matrix times p.
        for (int i = 0; i < 8; ++i) v[i] = diagonal[i % 4] * p[i];
        ASSERT_EQ(step(vok_pds_cgs_b), 0);
        // Step b leaves in v the vector whose product with the matrix is to come off the residual.
        for (int i = 0; i < 8; ++i) r[i] -= diagonal[i % 4] * v[i];
    }
    for (int i = 0; i < 8; ++i) EXPECT_NEAR(x[i], b[i] / diagonal[i % 4], 1e-13);

    const struct {
        double r, v;
        i64 turned, advanced;
    } breakdowns[] = {{1e20, 1, 1, 3}, {0, 1, 2, 4}};
    // Carries on with the scalars of the finished solve. A residual of 1e20 must give status 1 and
    // then 3, a residual of 0 gives 2 and then 4.
    for (const auto& expected : breakdowns) {
        r.assign(8, expected.r);
        v.assign(8, expected.v);
        EXPECT_EQ(step(vok_pds_cgs_a), expected.turned);
        EXPECT_EQ(step(vok_pds_cgs_b), expected.advanced);
    }
}

}  // namespace
}  // namespace vok::test
