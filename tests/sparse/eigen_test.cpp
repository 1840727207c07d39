// Eigenvalues and singular values against closed forms, by both methods.
#include <sys/resource.h>
#include <vok/sparse_eigen.h>

#include <array>

#include "core/testing.h"
#include "sparse/matrices.hpp"
#include "sparse/spectra.hpp"

namespace vok::test {
namespace {

// Tests of a rule that holds for the three methods loop over this array, so a new method added
// here has to meet the same accuracy. FEAST still gets two exceptions in expect_pairs, for the
// reported outcome and for the length of a pencil's vectors.
constexpr i64 methods[] = {VOK_EV_AUTOMATIC, VOK_EV_KRYLOV, VOK_EV_FEAST};
// Written to k and to the outcome before each call. If it is still there afterwards, the solver
// left that output alone. It has to differ from the outcomes and counts that tests expect.
constexpr i64 untouched = 77;

// How Stored lays a matrix out. A mode other than 0 also makes the descriptor in solve_as
// symmetric. The base picks the block layout too, as layouts[base], so tests of blocks need both
// bases to meet both layouts.
struct Storage {
    i32 mode = 0;  // 0 for a general matrix
    i32 base = 0, block = 1;
};

// An aggregate that tests fill with designated initializers. These must follow the order of the
// fields, so moving a field breaks the callers. An empty one asks for the six smallest eigenvalues
// with their vectors, by Krylov, in double precision with 32-bit indices.
struct Call {
    char which = 'S';
    i64 k0 = 6, method = VOK_EV_KRYLOV;
    char side = 0;  // for singular values
    bool single = false, wide = false;
    Storage storage = {};
    std::map<int, i64> pm = {};  // besides the method, and with vectors unless it says otherwise
};

// Holds any variant's output widened to double and i64, so that checks need no templates. The
// vectors stand in x one after another. Arrays have room for the k0 values asked for, not for the
// k found, and entries the solver didn't write are still NaN.
struct Result {
    i32 status;
    i64 k;
    std::vector<double> e, x, res;
    std::vector<i64> pm;
};

// Keeps the arrays beside the handle made from them. The handle is declared last and is therefore
// destroyed first, so the arrays outlive it.
template <class T, class I> struct Stored {
    Rows<T, I> rows;
    Owned<I> handle;

    // The predicate passes one triangle for LOWER or UPPER, and the whole matrix for 0 and FULL.
    // Entry (3, 1) passes for LOWER since 1 <= 3, fails for UPPER since 1 >= 3 is false, and
    // passes for the other two.
    Stored(const Entries& a, Storage s)
        : rows(a, s.base,
               [&](i64 i, i64 j) { return s.mode == VOK_SPARSE_LOWER ? j <= i : s.mode != VOK_SPARSE_UPPER || j >= i; })
    {
        // An empty matrix leaves the handle null. solve_as relies on that: a null b means a plain
        // eigenproblem rather than a pencil.
        if (a.rows == 0) return;
        // Rows stand without gaps, so one array serves twice: row i begins at starts[i] and ends
        // at starts[i + 1]. The pointer to the ends is therefore the same array moved by one.
        handle = owned<I>([&](auto** made) {
            return api::create_csr(as<T>, made, s.base, I(a.rows), I(a.cols), &rows.starts[0], &rows.starts[1],
                                   rows.columns.data(), rows.values.data());
        });
        if (s.block == 1) return;
        // The lambda still reads the CSR handle. The assignment replaces it only after the
        // conversion has returned, so the source lives as long as it is needed.
        handle = owned<I>([&](auto** made) {
            return api::convert_bsr(handle.get(), I(s.block), layouts[s.base], VOK_SPARSE_NON_TRANSPOSE, made);
        });
    }
};

// The allocations of the solver's call that succeed; all if negative.
i64 allocations = -1;

// Runs one solver call for a fixed precision and index width. A side picks svd, and problem.b is
// then ignored. Otherwise a matrix b picks gv, and its absence picks ev. Outputs start as NaN or
// untouched, so that a refused call can be told from one that wrote something.
template <class T, class I, auto ev, auto gv, auto svd> Result solve_as(const Spectrum& problem, const Call& call)
{
    const Stored<T, I> a(problem.a, call.storage), b(problem.b, call.storage);
    // One descriptor serves both matrices of a pencil, which are stored in the same way. FULL
    // counts as symmetric although both triangles are there.
    const vok_sparse_descr descr{call.storage.mode ? VOK_SPARSE_SYMMETRIC : VOK_SPARSE_GENERAL, call.storage.mode,
                                 VOK_SPARSE_NON_UNIT};
    std::array<I, VOK_EV_PARAMETERS> pm{};
    pm[VOK_EV_METHOD] = I(call.method);
    pm[VOK_EV_VECTORS] = 1;
    pm[VOK_EV_OUTCOME] = untouched;
    // Single precision can't reach the accuracy that expect_pairs asks of double, so it gets a
    // goal of its own. This must come before the loop below, which lets a test replace it, for
    // instance by {VOK_EV_DIGITS, 0}.
    if (call.single) pm[VOK_EV_DIGITS] = 4;
    for (const auto& [place, value] : call.pm) pm[size_t(place)] = I(value);

    // At least one, so that a call with k0 = 0 still has a first entry in e. The test of refusals
    // reads it to see that it is NaN.
    const size_t count = size_t(std::max<i64>(call.k0, 1));
    std::vector<T> e(count, nan_value<T>()), res = e;
    // Right singular vectors have an entry for each column of A, left ones and eigenvectors one
    // for each row.
    std::vector<T> x(count * size_t(call.side == 'R' ? problem.a.cols : problem.a.rows), nan_value<T>());
    I k = untouched;
    const I k0 = I(call.k0);
    T *const left = call.side == 'L' ? x.data() : nullptr, *const right = call.side == 'R' ? x.data() : nullptr;
    // The limit is set after the matrices and buffers were made and is lifted before the result is
    // copied. So the failures hit the solver's own allocations and not those of the test.
    vok_core_test_fail_allocations_after(allocations);
    const i32 status =
        call.side
            ? svd(&call.which, &call.side, pm.data(), a.handle.get(), descr, k0, &k, e.data(), left, right, res.data())
        : b.handle ? gv(&call.which, pm.data(), a.handle.get(), descr, b.handle.get(), descr, k0, &k, e.data(),
                        x.data(), res.data())
                   : ev(&call.which, pm.data(), a.handle.get(), descr, k0, &k, e.data(), x.data(), res.data());
    vok_core_test_fail_allocations_after(-1);
    return {status, k, {e.begin(), e.end()}, {x.begin(), x.end()}, {res.begin(), res.end()}, {pm.begin(), pm.end()}};
}

// Turns the two flags of the call into template arguments. Behind it, the rest of the tests
// needn't know which of the four variants ran.
Result solve(const Spectrum& problem, const Call& call)
{
// Pastes the three entry points together from the letter of the precision and the width.
// SOLVE(double, d, i32, i4) takes vok_sparse_d_ev_i4, vok_sparse_d_gv_i4 and vok_sparse_d_svd_i4.
#define SOLVE(T, p, I, width)                                                                                       \
    solve_as<T, I, vok_sparse_##p##_ev_##width, vok_sparse_##p##_gv_##width, vok_sparse_##p##_svd_##width>(problem, \
                                                                                                           call)
    if (call.single) return call.wide ? SOLVE(float, s, i64, i8) : SOLVE(float, s, i32, i4);
    return call.wide ? SOLVE(double, d, i64, i8) : SOLVE(double, d, i32, i4);
}

// Reads as many entries of y as x has, so y must be at least as long. The initial 0.0 makes the
// sum a double; with 0 it would be cut to an integer at each step.
double dot(const std::vector<double>& x, const std::vector<double>& y)
{
    return std::inner_product(x.begin(), x.end(), y.begin(), 0.0);
}

// The values are the closed form's, and the vectors belong to them and are orthogonal.
void expect_pairs(const Spectrum& problem, const Call& call, const Result& result)
{
    SCOPED_TRACE(testing::Message() << call.which << call.k0 << " method " << call.method << " side "
                                    << (call.side ? call.side : '-') << " single " << call.single << " pencil "
                                    << (problem.b.rows > 0) << " mode " << call.storage.mode << " base "
                                    << call.storage.base << " block " << call.storage.block);
    ASSERT_EQ(result.status, VOK_SPARSE_SUCCESS);
    ASSERT_EQ(result.k, call.k0);
    // FEAST reports success by its status alone and leaves this parameter as it was. The other two
    // must say that they converged.
    EXPECT_EQ(result.pm[VOK_EV_OUTCOME], call.method == VOK_EV_FEAST ? untouched : i64(VOK_EV_CONVERGED));
    // The largest magnitude in the spectrum. Looking at the two ends suffices because
    // problem.values must be in ascending order here, which a test that scales or shifts them has
    // to preserve.
    const double norm = std::max(std::abs(problem.values.front()), std::abs(problem.values.back()));
    const double accuracy = call.single ? 5e-3 : 1e-7;
    // Both ends are reported in ascending order. With 10 values and k0 = 3, 'S' expects those at
    // 0, 1, 2 and 'L' those at 7, 8, 9, so the largest comes last. The tolerance is relative to
    // the norm, so small values are checked only as well as the largest one allows.
    const auto first = call.which == 'S' ? problem.values.begin() : problem.values.end() - call.k0;
    expect_near(result.e, {first, first + call.k0}, (call.single ? 1e-4 : 1e-8) * norm);

    const Entries& a = problem.a;
    // The length follows from the buffer that solve_as sized, so the lambda below serves left and
    // right vectors alike.
    const i64 n = i64(result.x.size()) / call.k0;
    const auto vector = [&](i64 i) {
        return std::vector<double>(result.x.begin() + i * n, result.x.begin() + (i + 1) * n);
    };
    for (i64 i = 0; i < call.k0; ++i) {
        // For a pencil, B x takes the place of x, both on the right side of A x = e B x and in the
        // orthogonality below.
        const std::vector<double> x = vector(i), weighted = problem.b.rows ? problem.b * x : x;
        std::vector<double> expected = weighted;
        // Singular vectors are checked through the squared matrix: A^T (A x), or A (A^T x) on the
        // left, must be e^2 x. A singular value of 3 expects 9 x, and the tolerance grows with the
        // square of the norm accordingly.
        for (double& entry : expected) entry *= std::pow(result.e[size_t(i)], call.side ? 2 : 1);
        const auto image = call.side == 'L' ? a * (a.transposed() * x) : call.side ? a.transposed() * (a * x) : a * x;
        expect_near(image, expected, accuracy * std::pow(norm, call.side ? 2 : 1));
        // FEAST scales the vectors of a pencil to x^T B x = 1, the other methods to x^T x = 1.
        // Without B the two are the same.
        EXPECT_NEAR(dot(x, call.method == VOK_EV_FEAST ? weighted : x), 1, accuracy);
        // The product is symmetric, so earlier vectors suffice: i = 2 is compared with 0 and 1.
        // Copies of a multiple value must be orthogonal too, and not just vectors of different
        // values.
        for (i64 j = 0; j < i; ++j) EXPECT_NEAR(dot(vector(j), weighted), 0, accuracy);
        // Residuals needn't stand in the order of the values, but one bound for all of them makes
        // the order irrelevant here.
        EXPECT_LE(result.res[size_t(i)], call.single ? 1e-3 : 1e-9);
    }
}

// Solves and compares with problem.values, which must therefore be filled and sorted. A fatal
// assertion leaves just expect_pairs, so the calling test goes on with its next case.
void check(const Spectrum& problem, const Call& call) { expect_pairs(problem, call, solve(problem, call)); }

// The entries keep the given order while the values are sorted. A test can thus place a value
// where it likes and still use check(). For singular values the entries must not be negative.
Spectrum diagonal(const std::vector<double>& values)
{
    Spectrum problem{{i64(values.size()), i64(values.size()), {}}, {}, values};
    for (i64 i = 0; i < problem.a.rows; ++i) problem.a.at[{i, i}] = values[size_t(i)];
    std::ranges::sort(problem.values);
    return problem;
}

// Sends the same problem through the pencil's entry point. B has 1 on its diagonal and 0 beside
// it, so the values stay valid as they are.
Spectrum with_identity(Spectrum problem)
{
    problem.b = tridiagonal(problem.a.rows, 0, 1);
    return problem;
}

TEST(Eigenvalues, SquareGridsByEveryMethodAndVariant)
{
    // Transposing keeps the singular values and swaps left and right vectors, so the longer side
    // is tested on either end.
    Spectrum wide = gradient(9, 9);
    wide.a = wide.a.transposed();
    const std::pair<Spectrum, char> problems[] = {{laplacian(12, 12), 0},
                                                  {finite_elements(10, 10), 0},
                                                  {gradient(9, 9), 'L'},
                                                  {gradient(9, 9), 'R'},
                                                  {wide, 'L'},
                                                  {wide, 'R'}};
    // The 64-bit variants go with 'L' and the 32-bit ones with 'S'. That covers both widths in 6 *
    // 3 * 2 * 2 = 72 checks instead of twice as many.
    for (const auto& [problem, side] : problems)
        for (const i64 method : methods)
            for (const char which : {'S', 'L'})
                for (const bool single : {false, true})
                    check(problem,
                          {.which = which, .method = method, .side = side, .single = single, .wide = which == 'L'});
}

TEST(Eigenvalues, EveryStorage)
{
    // Fields are mode, base, block. The grid of 6 by 8 has 48 rows, which blocks of 2 and of 3
    // both divide.
    const Storage storages[] = {{0, 1, 1},
                                {0, 0, 2},
                                {VOK_SPARSE_LOWER, 0, 1},
                                {VOK_SPARSE_UPPER, 1, 1},
                                {VOK_SPARSE_FULL, 0, 1},
                                {VOK_SPARSE_LOWER, 1, 3},
                                {VOK_SPARSE_UPPER, 0, 2}};
    for (const i64 method : methods) {
        for (const Spectrum& problem : {laplacian(6, 8), finite_elements(6, 8)})
            for (const Storage& storage : storages) check(problem, {.method = method, .storage = storage});
        // Singular values are tried with general storage alone, since a symmetric descriptor
        // doesn't fit a rectangular matrix.
        for (const i32 base : {0, 1}) check(gradient(6, 8), {.method = method, .side = 'R', .storage = {0, base, 2}});
    }
}

// Short runs in a large space, where rounding has no time to bring up a second copy.
TEST(Eigenvalues, AllCopiesOfMultipleValues)
{
    // Values from 10 to 11.99, of which 11 are replaced by clusters at either end. With k0 = 3,
    // 'S' wants three of the four ones, so it cuts through a cluster. With k0 = 5 it wants 1, 1,
    // 1, 1, 2, and 'L' wants 11.99, 20, 30, 30, 30: a lost copy would shift another value into its
    // place.
    std::vector<double> values(200);
    for (size_t i = 0; i < values.size(); ++i) values[i] = 10 + double(i) / 100;
    std::ranges::copy(std::array{1., 1., 1., 1., 2., 2., 3., 20., 30., 30., 30.}, values.begin() + 50);
    for (const Spectrum& problem : {diagonal(values), with_identity(diagonal(values))})
        for (const i64 method : methods)
            for (const i64 k0 : {1, 3, 5})
                for (const char which : {'S', 'L'}) check(problem, {.which = which, .k0 = k0, .method = method});
    for (const i64 method : methods) check(diagonal(values), {.k0 = 5, .method = method, .side = 'R'});

    // More than half of a basis holds.
    std::vector<double> zeros(400);
    // The first 200 entries stay 0 and the rest run from 4.00 to 5.99. The 205 smallest are then
    // all the zeros and 4.00 to 4.04, and the array is already sorted for the comparison.
    for (size_t i = 200; i < zeros.size(); ++i) zeros[i] = 2 + double(i) / 100;
    const Result result = solve(diagonal(zeros), {.k0 = 205, .side = 'R', .pm = {{VOK_EV_VECTORS, 0}}});
    ASSERT_EQ(result.status, VOK_SPARSE_SUCCESS);
    expect_near(result.e, {zeros.begin(), zeros.begin() + 205}, 1e-6);
}

// The estimated count leaps past the target at the end of the spectrum, and the interval ends inside the cluster.
TEST(Eigenvalues, ClusterMuchLargerThanTheWantedCount)
{
    for (const i64 n : {40, 83, 122}) {
        // Three clusters around 1, 2 and 3, each at most 2e-4 wide. For n = 40 the lowest holds 14
        // values (i = 0, 3, ..., 39), of which at most three are wanted.
        std::vector<double> values;
        for (i64 i = 0; i < n; ++i) values.push_back(double(1 + i % 3) + 1e-4 * std::sin(double(i)));
        for (const char which : {'S', 'L'})
            for (const i64 k0 : {1, 2, 3})
                for (const char side : {'\0', 'R'})
                    check(diagonal(values), {.which = which, .k0 = k0, .method = VOK_EV_FEAST, .side = side});
    }
}

TEST(Eigenvalues, InvariantSpacesAndWholeSpectra)
{
    for (const i64 method : methods)
        for (const char which : {'S', 'L'}) {
            // With a multiple of the identity each vector is an eigenvector, so a Krylov space
            // stops growing after its first vector. The solver must start anew to find the other
            // three copies.
            const Spectrum threes = diagonal(std::vector(40, 3.0));
            // For the zero matrix the norm in expect_pairs is 0 and so are its tolerances: the
            // values must be exactly 0.
            for (const Spectrum& problem : {threes, with_identity(threes), diagonal(std::vector(40, 0.0))})
                for (const bool single : {false, true})
                    check(problem, {.which = which, .k0 = 4, .method = method, .single = single});
            check(threes, {.which = which, .k0 = 4, .method = method, .side = 'L'});
            // The smallest problems: a single negative value, and below it spectra wanted as a
            // whole, where no unwanted values are left to filter out.
            check(diagonal({-2}), {.which = which, .k0 = 1, .method = method});
            check(laplacian(3, 3), {.which = which, .k0 = 9, .method = method});
            check(finite_elements(2, 2), {.which = which, .k0 = 4, .method = method});
            check(gradient(2, 2), {.which = which, .k0 = 4, .method = method, .side = 'L'});
            // 72 is half of the 144 values of the grid, many more than the other tests ask of this
            // method.
            if (method == VOK_EV_AUTOMATIC)
                for (const Spectrum& problem : {laplacian(12, 12), finite_elements(12, 12)})
                    check(problem, {.which = which, .k0 = 72, .method = method});
        }
}

// The run that bounds the spectrum loses its orthogonality before it has met the smallest value.
TEST(Eigenvalues, SmallestSingularValueOfASmallGradedMatrix)
{
    // The other six values are 30^(1/6) = 1.76 up to 30. The index is a double, as i / 6 would
    // otherwise be an integer division. In single precision the tolerance is 1e-4 * 30 = 0.003, so
    // returning 1.76 in place of a lost 0.1 fails.
    std::vector<double> values{0.1};
    for (double i = 1; i <= 6; ++i) values.push_back(std::pow(30, i / 6));
    for (const i64 k0 : {1, 3})
        check(diagonal(values), {.k0 = k0, .method = VOK_EV_FEAST, .side = 'R', .single = true});
}

TEST(Eigenvalues, AnyScale)
{
    for (const double scale : {1e-100, -1e100}) {
        // A negative scale turns the order around, so the values must be sorted again before
        // check() takes the lowest ones. Its tolerances are relative to the norm and follow the
        // scale on their own.
        Spectrum problem = laplacian(8, 8);
        for (auto& [place, value] : problem.a.at) value *= scale;
        for (double& value : problem.values) value *= scale;
        std::ranges::sort(problem.values);
        for (const i64 method : methods) check(problem, {.method = method});
    }
}

// Deflections and slopes of a beam differ like this.
TEST(Eigenvalues, PencilWithUnknownsInTwoUnits)
{
    Spectrum problem = finite_elements(8, 8);
    // Scales rows and columns of both matrices alike: entry (0, 1) by 1e-7 and entry (1, 1) by
    // 1e-14. This amounts to a change of variables, so the eigenvalues of the pencil stay as they
    // were, while its vectors don't. Hence only values are compared.
    const auto unit = [](i64 i) { return i % 2 ? 1e-7 : 1.0; };
    for (Entries* matrix : {&problem.a, &problem.b})
        for (auto& [place, value] : matrix->at) value *= unit(place.first) * unit(place.second);
    const std::vector<double> expected(problem.values.begin(), problem.values.begin() + 4);
    for (const i64 method : methods)
        for (const bool single : {false, true}) {
            const Result result = solve(problem, {.k0 = 4, .method = method, .single = single});
            ASSERT_EQ(result.status, VOK_SPARSE_SUCCESS);
            expect_near(result.e, expected, single ? 1e-4 : 1e-8);
        }
}

// Its negative has them at the upper end.
TEST(Eigenvalues, SmallValuesOfAStiffPencil)
{
    for (const double length : {1., 1e-4})
        for (const char which : {'S', 'L'}) {
            Spectrum beam = cantilever(40, length);
            // Negating A turns the values v0 < v1 < v2 into the three largest, which come back as
            // -v2, -v1, -v0. That is why the comparison below reads -e[2 - i] for 'L': for i = 0
            // it takes -e[2] = v0.
            for (auto& [place, value] : beam.a.at) value *= which == 'S' ? 1 : -1;
            for (const i64 method : methods)
                for (const bool single : {false, true})
                    for (const i64 vectors : {0, 1}) {
                        // The 0 for the digits replaces the 4 that solve_as sets in single
                        // precision.
                        const std::map<int, i64> pm{{VOK_EV_VECTORS, vectors}, {VOK_EV_DIGITS, 0}};
                        const Result result =
                            solve(beam, {.which = which, .k0 = 3, .method = method, .single = single, .pm = pm});
                        ASSERT_EQ(result.status, VOK_SPARSE_SUCCESS);
                        for (size_t i = 0; i < 3; ++i) {
                            const double value = which == 'S' ? result.e[i] : -result.e[2 - i];
                            // The error is relative to each value. With the norm of a stiff pencil
                            // as the scale, even a wrong small value would pass.
                            EXPECT_NEAR(value / beam.values[i], 1, single ? 1e-3 : 1e-5);
                        }
                    }
        }
}

// The other copies turn up beside pairs that are locked already, and whose values are far larger.
TEST(Eigenvalues, AllCopiesOfASmallValueOfAPencil)
{
    constexpr double smallest = 1e-5;
    for (const i64 n : {30, 35, 40, 60, 90}) {
        // A - smallest B is a diagonal with a zero in every sixth place.
        Spectrum pencil{tridiagonal(n, 0.9 * smallest, 3 * smallest), tridiagonal(n, 0.9, 3), {}};
        // A is now smallest * B plus a diagonal that isn't negative, so no value lies below
        // smallest. Its copies are as many as the zeros of that diagonal: for n = 30 these are at
        // 0, 6, 12, 18 and 24, just enough for k0 = 5. Thus each wanted value is the same.
        for (i64 i = 0; i < n; ++i) pencil.a.at[{i, i}] += double(i % 6);
        for (const bool single : {false, true})
            for (const i64 k0 : {2, 3, 4, 5}) {
                const Call call{.k0 = k0, .single = single, .pm = {{VOK_EV_VECTORS, 0}, {VOK_EV_DIGITS, 5}}};
                const Result result = solve(pencil, call);
                ASSERT_EQ(result.status, VOK_SPARSE_SUCCESS);
                EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
                for (const double value : result.e)
                    EXPECT_NEAR(value, smallest, (single ? 0.1 : 1e-3) * smallest) << n << " " << k0 << " " << single;
            }
    }
}

// The random start hardly meets the outermost value, so the run that bounds the spectrum misses it.
TEST(Eigenvalues, FeastFindsASingularValueBeyondItsBounds)
{
    for (const char which : {'S', 'L'})
        for (const double distance : {0.002, 0.02}) {
            std::vector<double> values(400);
            // These values stay within 1 and 2, and the first one is 2.
            for (size_t i = 0; i < values.size(); ++i) values[i] = 1.5 + 0.5 * std::cos(double(i));
            // One entry lies just outside. In single precision check() allows about 1e-4 * 2 =
            // 2e-4, well below the smaller distance of 0.002, so an answer from the edge of the
            // crowd fails.
            values[207] = which == 'L' ? 2 + distance : 1 - distance;
            for (const bool single : {false, true})
                check(diagonal(values),
                      {.which = which, .k0 = 1, .method = VOK_EV_FEAST, .side = 'R', .single = single});
        }
}

// The highest use of memory so far, in MB. It can't fall, so tests take the difference of two
// readings, which shows only what rises above the earlier peak.
i64 peak_of_memory()
{
#ifdef __SANITIZE_ADDRESS__
    // With a constant 0 the differences are 0 and the bounds on memory hold trivially.
    return 0;  // it keeps what was freed
#else
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    // Linux counts this field in KB.
    return usage.ru_maxrss >> 10;  // MB
#endif
}

// With the crowd in its interval, FEAST needs thousands of vectors and 300 MB.
TEST(Eigenvalues, FeastKeepsOutOfACrowd)
{
    // Both crowd towards 0: the squares go down to 2.5e-7, and the decades spread evenly over 12
    // powers of ten. The indices are doubles so that the divisions aren't cut to integers.
    std::vector<double> squares, decades;
    for (double i = 1; i <= 2000; ++i) squares.push_back(1 / (i * i));
    for (double i = 0; i < 4000; ++i) decades.push_back(std::pow(10, -i / 333));
    const i64 before = peak_of_memory();
    // The two smallest values lie within the crowd and the two largest at its thin end. Neither
    // may cost more than the bound on memory below.
    for (const auto& values : {squares, decades})
        for (const char which : {'S', 'L'}) check(diagonal(values), {.which = which, .k0 = 2, .method = VOK_EV_FEAST});
    EXPECT_LT(peak_of_memory() - before, 150);
}

// Its factors would take a multiple of that.
TEST(Eigenvalues, AutomaticMethodFactorsNoNetWithoutSmallSeparators)
{
    constexpr i64 n = 6007;
    // Each node is tied to three others at places that square, line and cube modulo n scatter over
    // the whole net, so no small set of nodes splits it. Ties add w to two diagonal entries and -w
    // beside them, with w from 1 down to 10^-4.5. Where other is i itself, all four go to the
    // diagonal.
    Spectrum net{{n, n, {}}, {}, {}};
    for (i64 i = 0; i < n; ++i)
        for (const i64 other : {(i * i + 1) % n, (3 * i + 1) % n, (i * i % n * i + 5) % n})
            for (const auto& [row, column] : {std::pair{i, i}, {i, other}, {other, i}, {other, other}})
                net.a.at[{row, column}] += (row == column ? 1 : -1) * std::pow(10, -double((i + other) % 37) / 8);
    const i64 before = peak_of_memory();
    // No closed form is known for this net, so only the outcome and the memory are checked.
    const Result result = solve(net, {.k0 = 6, .method = VOK_EV_AUTOMATIC});
    EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
    EXPECT_LT(peak_of_memory() - before, 150);
}

// Two entries are a million times as large as the other wanted values.
TEST(Eigenvalues, SinglePrecisionIsAccurateBesidePenalties)
{
    // The copy in matrix is taken before the loop adds the penalties, so both chains get them
    // once.
    Spectrum pencil{tridiagonal(57, -1, 2), tridiagonal(57, -1, 2 + 1. / 1024), {}}, matrix{pencil.a, {}, {}};
    for (Spectrum* const chain : {&pencil, &matrix}) {
        for (const i64 end : {0, 56}) chain->a.at[{end, end}] += 1e8;
        for (const auto& [which, method] :
             {std::pair{'S', VOK_EV_FEAST}, {'S', VOK_EV_AUTOMATIC}, {'L', VOK_EV_AUTOMATIC}}) {
            // The reference comes from double precision, since the penalties leave no closed form.
            // Its tolerance is the default one, as no digits are given.
            const Result expected = solve(*chain, {.which = which, .k0 = 50, .method = VOK_EV_AUTOMATIC});
            const Result result =
                solve(*chain, {.which = which, .k0 = 50, .method = method, .single = true, .pm = {{VOK_EV_DIGITS, 0}}});
            ASSERT_EQ(result.status, VOK_SPARSE_SUCCESS);
            // A relative error for each value: an absolute one on the scale of 1e8 would say
            // nothing about the small ones.
            for (size_t i = 0; i < 50; ++i) EXPECT_NEAR(result.e[i] / expected.e[i], 1, 1e-4);
        }
    }
}

// Vectors with thousands of entries have more rounding errors than short ones. A long strip, held at one end.
TEST(Eigenvalues, FeastIsContentWithTheRoundingErrorsOfLongVectors)
{
    constexpr i64 width = 4, length = 3000, n = width * length;
    Spectrum strip{{n, n, {}}, {n, n, {}}, {}};
    for (i64 i = 0; i < n; ++i) {
        // The neighbour in the same row and the one in the next, or i itself where there is none.
        // Node 3 ends its row, as 3 % 4 + 1 is not below 4, so it is tied to node 7 alone.
        for (const i64 other : {i % width + 1 < width ? i + 1 : i, i + width < n ? i + width : i})
            if (other != i)
                for (const auto& [row, column] : {std::pair{i, i}, {i, other}, {other, i}, {other, other}})
                    strip.a.at[{row, column}] += row == column ? 1 : -1;
        // The first row is held by springs so stiff that its nodes hardly move.
        if (i < width) strip.a.at[{i, i}] += 1e8;
        strip.b.at[{i, i}] = 1.0 / (length * length);
    }
    const Result result = solve(strip, {.k0 = 4, .method = VOK_EV_FEAST});
    ASSERT_EQ(result.status, VOK_SPARSE_SUCCESS);
    // The lowest mode is constant across the width, so the strip acts as a chain of 2999 free
    // nodes, fixed at one end. Its lowest value is 4 sin^2(pi / (4 * length - 2)), and dividing by
    // the mass multiplies it by length^2. This comes to about 2.467, near (pi / 2)^2.
    EXPECT_NEAR(result.e[0], std::pow(2 * length * std::sin(std::acos(-1.0) / (4 * length - 2)), 2), 1e-4);
}

// Of three wanted values, the lowest is lost beside the others. An interval as wide as theirs would excuse that.
TEST(Eigenvalues, FeastReportsAValueLostBesidePenalties)
{
    // The two huge entries give the two largest values, which FEAST must find. The third is at
    // most about 4, far below the rounding errors of 1e12 relative to single digits of interest,
    // so the method must return an error rather than a wrong value.
    Spectrum chain{tridiagonal(22, -1, 2), {}, {}};
    chain.a.at[{3, 3}] = 3e11;
    chain.a.at[{9, 9}] = 1e12;
    EXPECT_EQ(solve(chain, {.which = 'L', .k0 = 2, .method = VOK_EV_FEAST}).status, VOK_SPARSE_SUCCESS);
    EXPECT_EQ(solve(chain, {.which = 'L', .k0 = 3, .method = VOK_EV_FEAST}).status, VOK_SPARSE_INTERNAL_ERROR);
}

// Small problems are solved whatever their spectrum, and larger ones where Krylov-Schur isn't done soon.
TEST(Eigenvalues, AutomaticMethodOfStiffAndSingularProblems)
{
    for (const i64 elements : {5, 200, 350, 600}) {
        const Spectrum beam = cantilever(elements, 1);
        const Result result = solve(beam, {.k0 = 3, .method = VOK_EV_AUTOMATIC, .pm = {{VOK_EV_DIGITS, 0}}});
        EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
        for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(result.e[i] / beam.values[i], 1, elements == 5 ? 1e-2 : 1e-5);
    }
    // A chain without supports, and one whose supports are stiffer than rounding errors allow for.
    Spectrum chain{tridiagonal(57, -1, 2), {}, {}};
    for (const double end : {1., 1e16}) {
        // Assigned and not added, so the second round replaces the ends of the first.
        chain.a.at[{0, 0}] = chain.a.at[{56, 56}] = end;
        const Result result = solve(chain, {.k0 = 2, .method = VOK_EV_AUTOMATIC});
        EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
        // With ends of 1 the 57 nodes form a free chain with values 4 sin^2(k pi / 114), from k =
        // 0. With ends of 1e16 the two end nodes stand still and leave 55 between fixed supports,
        // with values 4 sin^2(k pi / 112), from k = 1.
        const double half = std::numbers::pi / (end == 1 ? 114 : 112);
        const double first = end == 1 ? 0 : 4 * std::pow(std::sin(half), 2), second = end == 1 ? 1 : 2;
        EXPECT_NEAR(result.e[0], first, 1e-13);
        EXPECT_NEAR(result.e[1], 4 * std::pow(std::sin(second * half), 2), 1e-13);
    }
    // A bar without supports, whose elements grow.
    Spectrum bar{{50, 50, {}}, {50, 50, {}}, {}};
    for (i64 i = 0; i + 1 < 50; ++i) {
        // Node i lies at (i / 49)^3, so the elements grow from 1 / 117649 to 7057 / 117649 and add
        // up to a length of 1.
        const double length = (std::pow(i + 1, 3) - std::pow(i, 3)) / std::pow(49, 3);
        for (const i64 node : {i, i + 1}) {
            bar.a.at[{node, node}] += 1 / length;
            // The column is the other node of the element: for node = i it is i + 1, and for i + 1
            // it is i.
            bar.a.at[{node, 2 * i + 1 - node}] -= 1 / length;
            bar.b.at[{node, node}] += length / 2;
        }
    }
    const Result result = solve(bar, {.k0 = 2, .method = VOK_EV_AUTOMATIC, .pm = {{VOK_EV_DIGITS, 0}}});
    EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
    // The zero is the free motion of the bar. The second value lies near pi^2 = 9.8696, that of a
    // continuous free bar.
    expect_near(result.e, {0, 9.85836}, 1e-5);
    // A chain without supports, with some stiff ties.
    Spectrum ties{{30, 30, {}}, {}, {}};
    // The ties at i = 3, 7, ..., 27 are stiff. These are seven, so 23 of the 30 values stay small
    // and the 20 wanted ones are all among them.
    for (i64 i = 0; i + 1 < 30; ++i)
        for (const auto& [row, column] : {std::pair{i, i}, {i, i + 1}, {i + 1, i}, {i + 1, i + 1}})
            ties.a.at[{row, column}] += (row == column ? 1 : -1) * (i % 4 == 3 ? 1e8 : 1);
    EXPECT_EQ(solve(ties, {.k0 = 20, .method = VOK_EV_AUTOMATIC}).pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
}

// Problems whose smallest values are lost beside the largest ones, unless an inverse finds them.
TEST(Eigenvalues, AutomaticMethodOfStructures)
{
    // Asks for at least five values even if fewer are known, and compares those that are. The
    // error is relative, with a floor: for an expected 0 it is 1e-6 * 1e-3 = 1e-9.
    const auto expect = [](const Spectrum& problem, const std::vector<double>& values, double accuracy = 1e-6) {
        const Result result = solve(problem, {.k0 = std::max<i64>(std::ssize(values), 5), .method = VOK_EV_AUTOMATIC});
        EXPECT_EQ(result.status, VOK_SPARSE_SUCCESS);
        EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
        for (size_t i = 0; i < values.size(); ++i)
            EXPECT_NEAR(result.e[i], values[i], accuracy * std::max(std::abs(values[i]), 1e-3)) << i;
    };
    // A beam with an end that weighs as much as 1000 beams, with a clamp that is a spring, and without a clamp.
    Spectrum beam = cantilever(300, 1);
    // The beam has two unknowns for each of its 300 elements; 598 is the deflection of the free
    // end. The expected value is that of a massless spring of stiffness 3 that carries the end's
    // weight and 33 / 140 of the beam's own.
    beam.b.at[{598, 598}] += 1000;
    expect(beam, {3 / (1000 + 33. / 140)}, 1e-3);
    beam.b.at[{598, 598}] -= 1000;
    Spectrum held{{602, 602, {}}, {602, 602, {}}, beam.values};
    // One element more of the same length. The springs below hold the two unknowns of its first
    // node, so what lies beyond is again a clamped beam of 300 elements and length 1, with the
    // values of the first beam.
    const Spectrum longer = cantilever(301, 301. / 300);
    held.a = longer.a;
    held.b = longer.b;
    held.a.at[{0, 0}] += 1e18;
    held.a.at[{1, 1}] += 1e18;
    expect(held, beam.values, 1e-4);

    // Chains without supports, and nodes that belong to none.
    Spectrum chains{{230, 230, {}}, {}, {}};
    // Each chain has 70 nodes, so the three fill the places 0 to 209 and leave 20 nodes without
    // entries.
    for (const i64 first : {0, 70, 140})
        for (i64 i = first; i < first + 69; ++i)
            for (const auto& [row, column] : {std::pair{i, i}, {i, i + 1}, {i + 1, i}, {i + 1, i + 1}})
                chains.a.at[{row, column}] += row == column ? 1e6 : -1e6;
    // One zero for each of the 3 chains and one for each of the 20 loose nodes. The next value of
    // a free chain of 70 nodes, 4e6 sin^2(pi / 140), follows three times. The values lost first
    // would be copies of either.
    std::vector<double> modes(23, 0.0);
    modes.resize(26, 4e6 * std::pow(std::sin(std::numbers::pi / 140), 2));
    expect(chains, modes);

    // A shaft whose nodes have no mass but for each third. Between them it is a spring of a third of the stiffness.
    for (const double mass : {1., 1e-20}) {
        Spectrum shaft{tridiagonal(95, -1, 2), {95, 95, {}}, {}};
        // Masses sit at 2, 5, ..., 92, which makes 31. Each is three springs away from the next
        // mass or support, so they form a chain of stiffness 1 / 3 with values 4 / (3 mass)
        // sin^2(i pi / 64). B is singular, as the other 64 nodes weigh nothing.
        for (i64 i = 2; i < 95; i += 3) shaft.b.at[{i, i}] = mass;
        std::vector<double> values;
        for (double i = 1; i <= 5; ++i)
            values.push_back(4. / 3 / mass * std::pow(std::sin(i * std::numbers::pi / 64), 2));
        expect(shaft, values);
    }

    // Values on both sides of 0, and far below it.
    for (const double shift : {-1., -1e6}) {
        Spectrum grid = laplacian(30, 29);
        // Adding a multiple of the identity moves each value by the same amount and keeps the
        // order, so no sorting is needed.
        for (i64 i = 0; i < grid.a.rows; ++i) grid.a.at[{i, i}] += shift;
        for (double& value : grid.values) value += shift;
        expect(grid, {grid.values.begin(), grid.values.begin() + 8}, 1e-9);
        expect(with_identity(grid), {grid.values.begin(), grid.values.begin() + 8}, 1e-9);
    }
}

// Rounding lets the factorization of a singular matrix succeed, and two shifts may give the same vector of a pair.
TEST(Eigenvalues, AutomaticMethodFindsAllCopiesInAFreeNet)
{
    struct Net {
        i64 side, wanted, digits;
        double tie;
    };
    for (const auto& [side, wanted, digits, tie] :
         {Net{33, 20, 3, 1}, {8, 15, 10, 0.7}, {8, 19, 10, 1}, {10, 15, 10, 3}}) {
        Spectrum net{{side * side, side * side, {}}, {}, {}};
        for (i64 i = 0; i < side * side; ++i) {
            // The neighbour before i in its row and the one in the row above, or i itself at the
            // border, which the next line skips.
            for (const i64 other : {i % side == 0 ? i : i - 1, i < side ? i : i - side})
                if (other != i)
                    for (const auto& [row, column] : {std::pair{i, i}, {i, other}, {other, i}, {other, other}})
                        net.a.at[{row, column}] += row == column ? tie : -tie;
            // The values of a free chain of this length. Those of the net are the sums of one for
            // each direction, so waves (1, 0) and (0, 1) give the same value: these are the pairs
            // that the solver must find in full.
            const auto part = [&](i64 wave) {
                return 4 * tie * std::pow(std::sin(double(wave) * std::numbers::pi / double(2 * side)), 2);
            };
            net.values.push_back(part(i % side) + part(i / side));
        }
        std::ranges::sort(net.values);
        const Result result = solve(net, {.k0 = wanted, .method = VOK_EV_AUTOMATIC, .pm = {{VOK_EV_DIGITS, digits}}});
        EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
        expect_near(result.e, {net.values.begin(), net.values.begin() + wanted}, std::pow(10, -double(digits)));
        const auto vector = [&](i64 i) {
            return std::vector(result.x.begin() + i * net.a.rows, result.x.begin() + (i + 1) * net.a.rows);
        };
        // Copies of one value must not be the same vector twice, which the values alone wouldn't
        // show.
        for (i64 i = 0; i < wanted; ++i)
            for (i64 j = 0; j < i; ++j)
                EXPECT_NEAR(dot(vector(i), vector(j)), 0, 1e-10) << side << " " << i << " " << j;
    }
}

// A chain with three stiff supports, whose values drown the other wanted ones.
TEST(Eigenvalues, AutomaticMethodFindsWantedValuesThatSpreadOverDecades)
{
    for (const i64 n : {12, 57, 150})
        for (const double support : {1e4, 1e6, 1e8}) {
            Spectrum chain{tridiagonal(n, -1, 2), {}, {}};
            // Dividing by the place makes the three supports differ. For n = 12 they stand at 3, 4
            // and 6.
            for (const i64 at : {n / 4, n / 3, n / 2}) chain.a.at[{at, at}] += support / double(at);
            for (const Spectrum& problem : {chain, with_identity(chain)}) {
                // The whole spectrum serves as the reference. Its last k0 values must agree with
                // those found alone: with n = 57 and k0 = 4 the first one is compared with
                // all.e[53].
                const Result all = solve(problem, {.k0 = n, .method = VOK_EV_AUTOMATIC});
                for (const i64 k0 : {4, 8, 12}) {
                    const Result result = solve(problem, {.which = 'L', .k0 = k0, .method = VOK_EV_AUTOMATIC});
                    EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED) << n << " " << support << " " << k0;
                    for (i64 i = 0; i < k0; ++i) EXPECT_NEAR(result.e[size_t(i)] / all.e[size_t(n - k0 + i)], 1, 1e-7);
                }
            }
        }
}

// How many values of a pencil of tridiagonal matrices lie below x: so many pivots of A - x B are negative.
i64 values_below(const Spectrum& pencil, double x)
{
    // An entry of A - x B. Entries that aren't stored count as 0, and a pencil without B gets the
    // identity.
    const auto entry = [&](i64 i, i64 j) {
        const auto of = [&](const Entries& matrix, double otherwise) {
            const auto found = matrix.at.find({i, j});
            return found == matrix.at.end() ? otherwise : found->second;
        };
        return of(pencil.a, 0) - x * of(pencil.b, pencil.b.rows == 0 && i == j);
    };
    // Elimination of a symmetric tridiagonal matrix needs just the previous pivot. By Sylvester's
    // law of inertia the negative pivots count the values below x, provided that B is positive
    // definite. The matrix with 2 on the diagonal and -1 beside it has the values 1 and 3: for n =
    // 2 and x = 2.5 the pivots are -0.5 and -0.5 + 1 / 0.5 = 1.5, so one value lies below.
    i64 count = 0;
    double pivot = 1;
    for (i64 i = 0; i < pencil.a.rows; ++i) {
        pivot = entry(i, i) - (i == 0 ? 0 : entry(i, i - 1) * entry(i, i - 1) / pivot);
        count += pivot < 0;
    }
    return count;
}

// From beyond the values far outside, the others look alike. A shift behind them finds these within few restarts.
TEST(Eigenvalues, AutomaticMethodFindsACrowdBehindValuesFarOutside)
{
    constexpr i64 n = 2000;
    // The supports map a place in the chain to the stiffness added there. Positive ones push
    // values beyond the upper end, negative ones below the lower.
    struct Case {
        char which;
        i64 k0;
        std::map<i64, double> supports;
    };
    const Case cases[] = {{'L', 5, {{700, 10}}},
                          {'L', 10, {{100, 1e3}, {300, 1e3}, {500, 1e6}, {700, 2e6}, {900, 1e9}}},
                          {'S', 10, {{995, -3}, {996, -3}, {997, -3}, {998, -3}, {999, -3}}},
                          {'S', 8, {{200, -1e2}, {201, -1e2}, {1500, -1e5}}},
                          {'S', 30, {{400, -3e7}, {800, -3.9e7}, {1200, -4.8e7}}}};
    for (const auto& [which, k0, supports] : cases)
        for (const bool has_b : {false, true}) {
            // This B has 1 on its diagonal and 0.25 beside it, so it is positive definite, as
            // values_below needs.
            Spectrum chain{tridiagonal(n, -1, 2), has_b ? tridiagonal(n, 0.25, 1) : Entries{}, {}};
            for (const auto& [at, stiffness] : supports) chain.a.at[{at, at}] += stiffness;
            // The limit of 64 is part of the test: a method that converges slowly on the crowd
            // doesn't pass.
            const Result result =
                solve(chain, {.which = which, .k0 = k0, .method = VOK_EV_AUTOMATIC, .pm = {{VOK_EV_LIMIT, 64}}});
            SCOPED_TRACE(testing::Message() << which << k0 << " " << supports.begin()->second << " " << has_b);
            EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
            for (i64 i = 0; i < k0; ++i) {
                const double value = result.e[size_t(i)], error = 1e-9 * std::abs(value) + 1e-14;
                // How many values must lie below this one: i from the lower end, or n - k0 + i
                // from the upper. With n = 2000, 'L' and k0 = 5 the first has 1995 below it. The
                // two counts then enclose it: at most that many lie below value - error, and more
                // than that below value + error. So no closed form is needed.
                const i64 before = which == 'S' ? i : n - k0 + i;
                EXPECT_LE(values_below(chain, value - error), before) << value;
                EXPECT_GT(values_below(chain, value + error), before) << value;
            }
        }
}

// The ends of a free star move against each other, also if some are tied in pairs.
TEST(Eigenvalues, AutomaticMethodIsAccurateBesideAZero)
{
    constexpr i64 n = 1500;
    Spectrum star{{n, n, {}}, {}, {}};
    const auto tie = [&](i64 i, i64 j) {
        for (const auto& [row, column] : {std::pair{i, i}, {i, j}, {j, i}, {j, j}})
            star.a.at[{row, column}] += row == column ? 1 : -1;
    };
    // A free star has the value 0 once and n once, and 1 for the rest. Ends moving in step within
    // a tied pair keep the value 1, so the second loop leaves many copies of it, and 0, 1, 1 stay
    // the lowest.
    for (i64 i = 1; i < n; ++i) tie(0, i);
    for (i64 i = 1; i < n / 4; ++i) tie(i, i + n / 3);
    const Result result = solve(star, {.k0 = 3, .method = VOK_EV_AUTOMATIC});
    EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
    expect_near(result.e, {0, 1, 1}, 1e-9);
}

// A chain whose springs take turns being soft and stiff. Its free end hardly vibrates, at 0 but for rounding, although
// the matrix can be factored; a gap lies between that and all others.
TEST(Eigenvalues, AutomaticMethodFindsTheOthersBehindAZero)
{
    for (const double ratio : {1.5, 3., 10.})
        for (const i64 n : {16, 100, 400}) {
            Spectrum chain{tridiagonal(n, ratio, 1 + ratio * ratio), {}, {}};
            // Now the matrix is L L^T, where L has 1 on its diagonal and ratio below it.
            // Elimination gives a pivot of 1 at each step, for instance 1 + ratio^2 - ratio^2 / 1,
            // so the factors show no sign of the tiny lowest value.
            chain.a.at[{0, 0}] = 1;
            const Result result = solve(chain, {.k0 = 4, .method = VOK_EV_AUTOMATIC});
            EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED) << ratio << " " << n;
            for (i64 i = 0; i < 4; ++i) {
                // The error is on the scale of the entries and not of the value, since the first
                // value is close to 0.
                const double value = result.e[size_t(i)], error = 1e-9 * ratio * ratio;
                EXPECT_LE(values_below(chain, value - error), i) << ratio << " " << n << " " << value;
                EXPECT_GT(values_below(chain, value + error), i) << ratio << " " << n << " " << value;
            }
        }
}

// Far below the others, one value leaves its rounding errors in them; and A is definite where B isn't.
TEST(Eigenvalues, AutomaticMethodAgreesWithKrylov)
{
    Spectrum grid = laplacian(60, 60);
    for (i64 i = 0; i < grid.a.rows; ++i) grid.a.at[{i, i}] -= 0.003;
    // One value far below the others, whose size sets the scale of the rounding errors for all of
    // them.
    grid.a.at[{62, 62}] -= 1e5;
    Spectrum indefinite = with_identity(laplacian(30, 30));
    // A single negative mass makes B indefinite while A stays definite.
    indefinite.b.at[{123, 123}] = -0.01;
    for (const auto& [problem, k0] : {std::pair{grid, 30}, {indefinite, 2}}) {
        // The default method is Krylov, so it serves as the reference. The comparison is relative,
        // which tests the small values as strictly as the large one.
        const Result expected = solve(problem, {.k0 = k0});
        const Result result = solve(problem, {.k0 = k0, .method = VOK_EV_AUTOMATIC});
        EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
        for (size_t i = 0; i < size_t(k0); ++i) EXPECT_NEAR(result.e[i] / expected.e[i], 1, 1e-6);
    }
}

// Both have residuals as small as the rounding errors of A. But only one has the values.
TEST(Eigenvalues, KrylovTellsAZeroFromAValueLostBesideHugeEntries)
{
    Spectrum chain{tridiagonal(300, -1, 2), {}, {}};
    for (const auto& [end, outcome] :
         {std::pair{1., VOK_EV_CONVERGED}, {1e8, VOK_EV_STAGNATED}, {1e16, VOK_EV_STAGNATED}})
        for (const i64 vectors : {0, 1}) {
            // With ends of 1 the chain is free and its lowest value a true 0. Stiff ends leave 298
            // nodes between supports, whose lowest value is about 4 sin^2(pi / 598) = 1.1e-4. That
            // is tiny beside 1e8 or 1e16, yet it isn't 0, and the method must admit that it can't
            // tell.
            chain.a.at[{0, 0}] = chain.a.at[{299, 299}] = end;
            EXPECT_EQ(solve(chain, {.k0 = 2, .pm = {{VOK_EV_VECTORS, vectors}}}).pm[VOK_EV_OUTCOME], outcome);
        }
}

// Its neighbours' rounding errors reach a node that is hardly tied to them, or not at all.
TEST(Eigenvalues, KrylovFindsTheZerosOfANetWithWeakTies)
{
    constexpr i64 n = 40, parts = 3;  // and a node of its own
    Spectrum net{{n, n, {}}, {}, {}};
    // Node i is tied to i + 3, so the nodes 0 to 38 form three interleaved chains and node 39 has
    // no entries at all. Each part has one zero, four in total, which is the k0 asked for.
    for (i64 i = 0; i + parts < n - 1; ++i)
        for (const auto& [row, column] : {std::pair{i, i}, {i, i + parts}, {i + parts, i}, {i + parts, i + parts}})
            net.a.at[{row, column}] += (row == column ? 1 : -1) * std::pow(10, -double(i % 5));
    const Result result = solve(net, {.k0 = parts + 1});
    EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
    expect_near(result.e, std::vector(parts + 1, 0.0), 1e-14);
}

// The wanted zeros are part of many.
TEST(Eigenvalues, MatrixOfLowRank)
{
    for (const i64 n : {20, 41})
        for (const i64 rank : {1, 7, 13}) {
            Spectrum problem{{n, n, {}}, {}, {}};
            const std::vector<double> samples = random_values<double>(n * rank, 3);
            // One index runs over three loops, and the result is G G^T with G of n rows and rank
            // columns. For n = 20, rank = 7 and i = 1000 the row is 142 / 20 = 7, the column 142 %
            // 20 = 2 and the column of G 1000 % 7 = 6. As the rank is at most 13, at least 7
            // values are 0 and two of them are wanted.
            for (i64 i = 0; i < n * n * rank; ++i)
                problem.a.at[{i / rank / n, i / rank % n}] +=
                    samples[size_t(i / rank / n * rank + i % rank)] * samples[size_t(i / rank % n * rank + i % rank)];
            for (const i64 method : methods) {
                const Result result = solve(problem, {.k0 = 2, .method = method});
                ASSERT_EQ(result.status, VOK_SPARSE_SUCCESS) << n << " " << rank << " " << method;
                expect_near(result.e, {0, 0}, 1e-12);
            }
        }
}

TEST(Eigenvalues, SmallSingularValueKeepsItsVectorOnTheLongerSide)
{
    std::vector<double> values{0.002};
    for (i64 i = 0; i < 49; ++i) values.push_back(0.51 + 0.01 * double(i));
    Spectrum problem = diagonal(values);
    // Adds 30 empty rows. Left vectors for 0 exist there, but they belong to none of the 50
    // singular values and must not take the place of the vector of 0.002.
    problem.a.rows = 80;
    for (const bool single : {false, true}) {
        const Result result = solve(problem, {.k0 = 2, .side = 'L', .single = single, .pm = {{VOK_EV_DIGITS, 4}}});
        ASSERT_EQ(result.status, VOK_SPARSE_SUCCESS);
        // The matrix is diagonal, so the first vector is a unit vector at 0 and the second one at
        // 1. With 80 entries in each, the latter stands at x[81]. The sign is free.
        EXPECT_NEAR(std::abs(result.x[0]), 1, 1e-3);
        EXPECT_NEAR(std::abs(result.x[81]), 1, 1e-3);
    }
}

// Pairs of rows and of columns are turned, so that no entry shows a value.
Spectrum turned(const std::vector<double>& values, bool tall)
{
    // Values i and i + half share a block of two rows and two columns, so the number of values
    // must be even.
    const i64 n = i64(values.size()), half = n / 2;
    Spectrum problem{{tall ? 2 * n : n, n, {}}, {}, values};
    for (i64 i = 0; i < half; ++i)
        for (const i64 row : {i, i + half})
            for (const i64 column : {i, i + half}) {
                // The block is the product of a rotation by i, the two values, and a rotation by 3
                // i + 1. A quarter turn more gives the second row or column. Rotations keep the
                // singular values, while the entries mix the two.
                const double rows = double(i) + (row == i ? 0 : std::numbers::pi / 2);
                const double columns = double(3 * i + 1) + (column == i ? 0 : std::numbers::pi / 2);
                const double entry = values[size_t(i)] * std::cos(rows) * std::cos(columns) +
                                     values[size_t(i + half)] * std::sin(rows) * std::sin(columns);
                // Stacks two copies of the matrix. As 0.36 + 0.64 = 1, the columns keep their
                // lengths and products, and the singular values stay the same.
                problem.a.at[{row, column}] = tall ? 0.6 * entry : entry;
                if (tall) problem.a.at[{row + n, column}] = 0.8 * entry;
            }
    return problem;
}

// Singular values are as accurate as the entries of A, and A takes their vectors to that length.
void expect_lengths(const Spectrum& problem, char which, const std::vector<double>& expected)
{
    for (const char side : {'L', 'R'}) {
        SCOPED_TRACE(side);
        const i64 k0 = i64(expected.size());
        const Result result = solve(problem, {.which = which, .k0 = k0, .method = VOK_EV_AUTOMATIC, .side = side});
        ASSERT_EQ(result.status, VOK_SPARSE_SUCCESS);
        EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
        // A^T takes a left vector to the length of its singular value, as A does with a right one.
        // After the swap both sides are checked by the same lines.
        const Entries a = side == 'L' ? problem.a.transposed() : problem.a;
        for (i64 i = 0; i < k0; ++i) {
            // Relative to the value, with a floor for zeros. For 1e-9 it is about 1e-14. Values
            // taken as roots from the squared matrix would miss this by far, as a rounding error
            // of 1e-16 there becomes 1e-8.
            const double accuracy = 1e-14 + 1e-9 * expected[size_t(i)];
            EXPECT_NEAR(result.e[size_t(i)], expected[size_t(i)], accuracy);
            const std::vector<double> x(result.x.begin() + i * a.cols, result.x.begin() + (i + 1) * a.cols);
            const std::vector<double> image = a * x;
            EXPECT_NEAR(std::sqrt(dot(image, image)), expected[size_t(i)], accuracy);
            EXPECT_NEAR(dot(x, x), 1, 1e-12);
        }
    }
}

TEST(Eigenvalues, SmallSingularValuesBesideLargeOnes)
{
    const std::vector<double> cases[] = {
        {1e-12, 1e-9, 1e-6, 1e-3}, {0, 0, 0, 1e-4}, {1e-7, 1e-7, 1e-7, 1}, {0, 0, 0, 0, 0, 0, 0, 0}};
    for (const std::vector<double>& smallest : cases)
        for (const bool tall : {false, true})
            for (const bool wide : {false, true}) {
                SCOPED_TRACE(testing::Message() << smallest[3] << " " << tall << wide);
                std::vector<double> values(smallest);
                // Values from 1 to 2.099 follow the small ones. As turned() pairs each value with
                // the one half the array away, each small value shares its entries with a large
                // one.
                for (double i = 0; i < 1100; ++i) values.push_back(1 + i / 1000);
                Spectrum problem = turned(values, tall);
                if (wide) problem.a = problem.a.transposed();
                expect_lengths(problem, 'S', {smallest.begin(), smallest.begin() + 4});
            }
}

// Their zeros are exact: no search has to tell them from small values.
TEST(Eigenvalues, EmptyColumnsAmongSingularValues)
{
    constexpr i64 half = 150, zeros = 8;
    std::vector<double> values(2 * half), sorted(zeros);
    // The first four values of either half stay 0. Partners in turned() are half an array apart,
    // so both values of such a pair are 0 and their block is empty. The others rise with i, so
    // sorted stays in order behind its eight zeros.
    for (i64 i = 0; i < 2 * half; ++i)
        if (i % half >= zeros / 2) sorted.push_back(values[size_t(i)] = 0.5 + 0.001 * double(i));
    for (const bool tall : {false, true})
        for (const bool wide : {false, true}) {
            Spectrum problem = turned(values, tall);
            // The entries of those blocks are stored as zeros; erasing them makes the rows and
            // columns truly empty.
            std::erase_if(problem.a.at, [](const auto& entry) { return entry.second == 0; });
            if (wide) problem.a = problem.a.transposed();
            for (const i64 k0 : {zeros - 3, zeros, zeros + 4, 2 * half}) {
                SCOPED_TRACE(testing::Message() << tall << wide << k0);
                expect_lengths(problem, 'S', {sorted.begin(), sorted.begin() + k0});
                expect_lengths(problem, 'L', {sorted.end() - k0, sorted.end()});
                const Result result = solve(problem, {.k0 = k0, .method = VOK_EV_AUTOMATIC, .side = 'R'});
                // Compared without a tolerance. For k0 = 5, 8, 12 and 300 the counts are 5, 8, 8
                // and 8.
                EXPECT_EQ(std::ranges::count(result.e, 0.0), std::min(k0, zeros));
            }
        }
    expect_lengths({{5, 4, {}}, {}, {}}, 'S', {0, 0, 0});
}

TEST(Eigenvalues, LargestSingularValuesDownToSmallOnes)
{
    std::vector<double> values;
    // Rises from 1e-19 to 1, and the last 12 values reach down to 1e-11.
    for (int i = 19; i >= 0; --i) values.push_back(std::pow(10, -i));
    for (const bool tall : {false, true}) expect_lengths(turned(values, tall), 'L', {values.end() - 12, values.end()});

    const Trapping trapping;
    expect_lengths({{5, 4, {{{2, 1}, 1}}}, {}, {}}, 'L', {0, 0, 1});
    std::vector<double> half(300);
    // 150 ones among 150 zeros. The 200 largest then include 50 zeros, which stand at the places
    // 100 to 149 of the sorted values.
    for (size_t i = 0; i < half.size(); i += 2) half[i] = 1;
    const Call call{.which = 'L', .k0 = 200, .method = VOK_EV_AUTOMATIC, .side = 'R', .single = true};
    const Spectrum problem = diagonal(half);
    expect_near(solve(problem, call).e, {problem.values.begin() + 100, problem.values.end()}, 1e-6);
}

// A full matrix has no more room for its squares than others.
TEST(Eigenvalues, SmallestSingularValuesOfAFullMatrix)
{
    constexpr i64 n = 900;
    Spectrum problem{{n, n, {}}, {}, {}};
    // Identity minus 2 / n is a reflection and thus orthogonal. Scaling its columns makes the
    // factors the singular values: 1e-9, 0.5 and otherwise 1, although no entry is 0.
    for (i64 i = 0; i < n; ++i)
        for (i64 j = 0; j < n; ++j) problem.a.at[{i, j}] = ((i == j) - 2. / n) * (j == 3 ? 1e-9 : j == 5 ? 0.5 : 1);
    expect_lengths(problem, 'S', {1e-9, 0.5});
}

// One dummy for each person and one for each firm: both sum up to ones, so a single value is 0. R takes gigabytes.
TEST(Eigenvalues, SmallestSingularValuesOfTwoKindsOfDummies)
{
    constexpr i64 rows = 100000, persons = 10000, firms = 2000;
    const std::vector<double> places = random_values<double>(2 * rows, 5);
    Spectrum problem{{rows, persons + firms, {}}, {}, {}};
    for (i64 i = 0; i < rows; ++i) {
        // Assigned and not added, so a row has exactly one 1 among the persons and one among the
        // firms. A vector of 1 for persons and -1 for firms is therefore taken to 0, whatever the
        // places are.
        problem.a.at[{i, i64(std::abs(places[size_t(2 * i)]) * (persons - 1))}] = 1;
        problem.a.at[{i, persons + i64(std::abs(places[size_t(2 * i + 1)]) * (firms - 1))}] = 1;
    }
    const i64 before = peak_of_memory();
    const Result result = solve(problem, {.k0 = 4, .method = VOK_EV_AUTOMATIC, .side = 'R'});
    EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
    EXPECT_LT(result.e[0], 1e-12);
    EXPECT_LT(peak_of_memory() - before, 500);
}

// Its factor would take gigabytes, but that of the transposed matrix doesn't.
TEST(Eigenvalues, SmallestSingularValuesOfAMatrixWithOneLongRow)
{
    constexpr i64 n = 20000;
    Spectrum problem{tridiagonal(n, -1, 2), {}, {}};
    // Row 6666 reaches across all columns, which fills the product A^T A but adds just one dense
    // row to A A^T.
    for (i64 j = 0; j < n; ++j) problem.a.at[{n / 3, j}] += 0.01 * double(j % 7);
    Spectrum transposed = problem;
    transposed.a = problem.a.transposed();
    const i64 before = peak_of_memory();
    const Result result = solve(problem, {.k0 = 3, .method = VOK_EV_AUTOMATIC, .side = 'R'});
    // A matrix and its transpose have the same singular values, so the two runs check each other
    // where no closed form is at hand.
    const Result other = solve(transposed, {.k0 = 3, .method = VOK_EV_AUTOMATIC, .side = 'R'});
    EXPECT_LT(peak_of_memory() - before, 300);
    for (const Result* found : {&result, &other}) EXPECT_EQ(found->pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
    for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(result.e[i] / other.e[i], 1, 1e-6);
}

// Its rows join columns far apart, so that a factor would take gigabytes, or minutes. Products are done soon, and
// obey the limit.
TEST(Eigenvalues, SmallestSingularValuesOfAScatteredMatrix)
{
    constexpr i64 n = 20000;
    Spectrum problem{{3 * n, n, {}}, {}, {}};
    const std::vector<double> places = random_values<double>(2 * problem.a.rows, 5);
    for (i64 i = 0; i < problem.a.rows; ++i) {
        // Each column gets a 5 from three rows, and each row two ones at random places. They are
        // added, so places that coincide sum up.
        problem.a.at[{i, i % n}] += 5;
        for (const i64 k : {2 * i, 2 * i + 1}) problem.a.at[{i, i64(std::abs(places[size_t(k)]) * (n - 1))}] += 1;
    }
    const i64 before = peak_of_memory();
    const Result result = solve(problem, {.k0 = 3, .method = VOK_EV_AUTOMATIC, .side = 'R'});
    EXPECT_EQ(result.status, VOK_SPARSE_SUCCESS);
    EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
    const Call short_call{.k0 = 3, .method = VOK_EV_AUTOMATIC, .side = 'R', .pm = {{VOK_EV_LIMIT, 2}}};
    EXPECT_EQ(solve(problem, short_call).pm[VOK_EV_OUTCOME], VOK_EV_LIMIT_REACHED);

    // A column that has only a row of its own.
    std::erase_if(problem.a.at, [](const auto& entry) { return entry.first.second == 7; });
    for (auto& [place, value] : problem.a.at) value /= 10;
    // The new row has its single entry in the emptied column. Nothing else touches either, so that
    // entry is itself a singular value, below those of the rest. The loop replaces it for each
    // case.
    ++problem.a.rows;
    for (const double value : {0.0, 1e-11, 1e-6}) {
        problem.a.at[{3 * n, 7}] = value;
        expect_lengths(problem, 'S', {value});
    }
    EXPECT_LT(peak_of_memory() - before, 300);
}

// Products don't tell the tiny ones apart, and R is dense.
TEST(Eigenvalues, TinySingularValuesBesideAScatteredMatrix)
{
    constexpr i64 n = 2500;
    Entries scattered{3 * n, n, {}};
    const std::vector<double> places = random_values<double>(2 * scattered.rows, 5);
    for (i64 i = 0; i < scattered.rows; ++i) {
        scattered.at[{i, i % n}] += 0.5;
        for (const i64 k : {2 * i, 2 * i + 1}) scattered.at[{i, i64(std::abs(places[size_t(k)]) * (n - 1))}] += 0.1;
    }
    const std::vector<double> cases[] = {
        {1e-9, 1e-9, 2e-9},
        {0, 1e-12, 1e-9, 1e-7, 1e-6, 1e-5, 1e-3},
        {0, 0, 0, 0, 0},
        std::vector<double>(12, 3e-8),
    };
    for (const std::vector<double>& tiny : cases)
        for (const size_t wanted : {size_t(3), tiny.size()}) {
            Spectrum problem{scattered, {}, {}};
            // Each has a column of its own, with two entries.
            for (const double value : tiny) {
                // The column keeps its index over both lines and moves on only after the second,
                // while each line adds a row. Its length is value, as 0.36 + 0.64 = 1, and it is
                // orthogonal to the others, so value is a singular value.
                problem.a.at[{problem.a.rows++, problem.a.cols}] = 0.6 * value;
                problem.a.at[{problem.a.rows++, problem.a.cols++}] = 0.8 * value;
            }
            expect_lengths(problem, 'S', {tiny.begin(), tiny.begin() + i64(wanted)});
        }

    // Small ones whose columns stand there twice: zeros, which products don't find beside them.
    Spectrum doubled{scattered, {}, {}};
    // Runs through 18 values, from 1e-5 to just below 1e-2. Each makes two equal columns, whose
    // difference A takes to 0, so there are 18 zeros for the 5 wanted. The other value of each
    // pair is sqrt(2) * value.
    for (double value = 1e-5; value < 1e-2; value *= 1.5) {
        for (const i64 copy : {0, 1}) {
            doubled.a.at[{doubled.a.rows, doubled.a.cols + copy}] = 0.6 * value;
            doubled.a.at[{doubled.a.rows + 1, doubled.a.cols + copy}] = 0.8 * value;
        }
        doubled.a.rows += 2;
        doubled.a.cols += 2;
    }
    expect_lengths(doubled, 'S', std::vector<double>(5, 0));
}

TEST(Eigenvalues, SingularValuesWhoseSquaresLeaveTheRange)
{
    // The values themselves fit, but not their squares: 2.5e-39 is below the normal range of float
    // and 1e50 above it, and the same goes for 1e-320 and 1e400 with double.
    for (const auto& [scale, single] : {std::pair{5e-20, true}, {1e25, true}, {1e-160, false}, {1e200, false}})
        for (const i64 method : methods) {
            Spectrum problem = gradient(6, 6);
            for (auto& [place, value] : problem.a.at) value *= scale;
            Result result = solve(problem, {.k0 = 4, .method = method, .side = 'L', .single = single});
            ASSERT_EQ(result.status, VOK_SPARSE_SUCCESS);
            // The result is held in double, so dividing by the scale brings even the float cases
            // back to the known values.
            for (double& value : result.e) value /= scale;
            expect_near(result.e, {problem.values.begin(), problem.values.begin() + 4}, single ? 1e-4 : 1e-8);
        }
}

TEST(Eigenvalues, SingularValueZeroHasAVectorOnTheLongerSide)
{
    Spectrum problem = gradient(7, 7);
    // An empty column adds the singular value 0, which goes to the front to keep the values
    // sorted.
    ++problem.a.cols;
    problem.values.insert(problem.values.begin(), 0);
    for (const i64 method : methods) {
        const Call call{.k0 = 4, .method = method, .side = 'L', .pm = {{VOK_EV_ABSOLUTE, 1}}};
        Result result = solve(problem, call);
        EXPECT_LT(result.e[0], 1e-7);
        // The zero has its own bound of 1e-7. expect_pairs would hold it to 1e-8 of the norm, so
        // it gets the exact value here, and its vector is still checked.
        result.e[0] = 0;
        expect_pairs(problem, call, result);
    }
}

TEST(Eigenvalues, SameBitsOnAnyNumberOfThreads)
{
    const Spectrum problem = laplacian(90, 90);
    const Call call{.which = 'L', .k0 = 3};
    const Result usual = solve(problem, call);
    expect_pairs(problem, call, usual);
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        // Compared without a tolerance: splitting the sums differently among threads would show in
        // the last bits.
        EXPECT_EQ(solve(problem, call).x, usual.x);
        check(finite_elements(14, 14), {.which = 'L', .k0 = 30, .method = VOK_EV_FEAST});
        check(gradient(140, 140), {.k0 = 3, .method = VOK_EV_AUTOMATIC, .side = 'R'});  // shares the solves
    }
}

TEST(Eigenvalues, SmallBasisAndShortFilter)
{
    // The first basis is as small as k0 itself, the least that is accepted; the test of refusals
    // has one below it.
    check(laplacian(8, 8), {.which = 'L', .k0 = 3, .pm = {{VOK_EV_BASIS, 3}}});
    check(finite_elements(8, 8), {.which = 'L', .k0 = 3, .pm = {{VOK_EV_BASIS, 8}}});
    for (const i64 terms : {-1, 16})
        check(gradient(6, 6), {.method = VOK_EV_FEAST, .side = 'R', .pm = {{VOK_EV_FILTER_TERMS, terms}}});
}

// Each restart of a small basis takes few steps, and the automatic method makes few restarts.
TEST(Eigenvalues, SmallBasisAmongManyCopies)
{
    constexpr i64 copies = 8, nodes = 275, k0 = 18;
    Spectrum trees{{nodes * copies, nodes * copies, {}}, {}, {}};
    // The same samples serve each copy, so the eight trees are equal and each value comes eight
    // times. The 18 wanted are eight zeros, eight copies of the next value and two of the one
    // after.
    const std::vector<double> samples = random_values<double>(2 * nodes, 3);
    for (i64 first = 0; first < trees.a.rows; first += nodes)
        for (i64 node = 1; node < nodes; ++node) {
            const i64 i = first + node, j = first + i64(std::abs(samples[size_t(2 * node)]) * double(node));
            const double spring = std::pow(10, samples[size_t(2 * node + 1)]);
            trees.a.at[{i, i}] += spring;
            trees.a.at[{j, j}] += spring;
            trees.a.at[{i, j}] = trees.a.at[{j, i}] = -spring;
        }
    const Result usual = solve(trees, {.k0 = k0, .method = VOK_EV_AUTOMATIC});
    // Three more vectors than wanted: hardly any room for new directions in each restart, while a
    // run with the default basis gives the reference.
    const Result result = solve(trees, {.k0 = k0, .method = VOK_EV_AUTOMATIC, .pm = {{VOK_EV_BASIS, k0 + 3}}});
    EXPECT_EQ(result.pm[VOK_EV_OUTCOME], VOK_EV_CONVERGED);
    expect_near(result.e, usual.e, 1e-12);
}

TEST(Eigenvalues, DefaultToleranceOfSmallSingularValuesCanBeMet)
{
    // Zero digits replace the 4 of solve_as, so the solver's default goal applies in single
    // precision.
    check(gradient(30, 30), {.k0 = 3, .method = VOK_EV_FEAST, .side = 'R', .single = true, .pm = {{VOK_EV_DIGITS, 0}}});
}

TEST(Eigenvalues, ReportsWhatDidNotConverge)
{
    struct Case {
        std::map<int, i64> pm;
        i64 outcome;
    };
    // 18 digits are more than a double holds, so those residuals can't be met and the outcome
    // tells why the run ended. With 2 for the vectors the same goal still counts as converged. A
    // basis of 144 spans the whole space of the grid.
    const Case cases[] = {{{{VOK_EV_LIMIT, 1}}, VOK_EV_LIMIT_REACHED},
                          {{{VOK_EV_LIMIT, -1}}, VOK_EV_LIMIT_REACHED},
                          {{{VOK_EV_LIMIT, 60}, {VOK_EV_DIGITS, 18}}, VOK_EV_RESIDUALS_TOO_LARGE},
                          {{{VOK_EV_DIGITS, 18}}, VOK_EV_STAGNATED},
                          {{{VOK_EV_BASIS, 144}, {VOK_EV_DIGITS, 18}}, VOK_EV_STAGNATED},
                          {{{VOK_EV_DIGITS, 18}, {VOK_EV_VECTORS, 2}}, VOK_EV_CONVERGED}};
    for (const Spectrum& problem : {laplacian(12, 12), finite_elements(12, 12)}) {
        for (const auto& [pm, outcome] : cases) {
            const Result result = solve(problem, {.pm = pm});
            EXPECT_EQ(result.status, VOK_SPARSE_SUCCESS);
            EXPECT_EQ(result.k, 6);
            EXPECT_EQ(result.pm[VOK_EV_OUTCOME], outcome);
            // Holds for each outcome: even a run that was cut short returns sorted values and
            // finite vectors.
            EXPECT_TRUE(std::ranges::is_sorted(result.e) && std::isfinite(dot(result.x, result.x)));
            // After one round the values may still be far off. In the other cases they are
            // accurate even though the residuals missed their goal.
            if (outcome == VOK_EV_LIMIT_REACHED) continue;
            expect_near(result.e, {problem.values.begin(), problem.values.begin() + 6}, 1e-10);
        }
        const Result none = solve(problem, {.method = VOK_EV_AUTOMATIC, .pm = {{VOK_EV_LIMIT, -1}}});
        EXPECT_EQ(none.pm[VOK_EV_OUTCOME], VOK_EV_LIMIT_REACHED);
        // A limit of -1 allows no work, and the automatic method then returns exact zeros with a
        // successful outcome parameter rather than leaving NaN.
        expect_near(none.e, std::vector(6, 0.0), 0);
        const Result result = solve(problem, {.method = VOK_EV_FEAST, .pm = {{VOK_EV_LIMIT, 3}, {VOK_EV_DIGITS, 18}}});
        EXPECT_EQ(result.status, VOK_SPARSE_INTERNAL_ERROR);
        // FEAST fails instead, and then writes none of k, values and vectors.
        EXPECT_TRUE(result.k == untouched && std::isnan(result.e[0]) && std::isnan(result.x[0]));
    }
}

TEST(Eigenvalues, ResidualsOfKrylovAreInTheOrderFound)
{
    const Spectrum problem = laplacian(20, 15);
    // One round leaves residuals large enough to tell apart, and the absolute ones can be compared
    // with the defect as it is.
    const Result result = solve(problem, {.which = 'L', .k0 = 4, .pm = {{VOK_EV_LIMIT, 1}, {VOK_EV_ABSOLUTE, 1}}});
    for (i64 i = 0; i < 4; ++i) {
        const std::vector<double> x(result.x.begin() + i * 300, result.x.begin() + (i + 1) * 300);
        std::vector<double> defect = problem.a * x;
        for (size_t j = 0; j < x.size(); ++j) defect[j] -= result.e[size_t(i)] * x[j];
        // Values are sorted upwards, but the largest is found first. So the smallest of the four,
        // i = 0, has its residual at res[3].
        EXPECT_NEAR(result.res[size_t(3 - i)], std::sqrt(dot(defect, defect)), 1e-12);
    }
}

TEST(Eigenvalues, MethodAndDefaults)
{
    // Method, end of the spectrum, and the limit that the solver writes back as its default. The
    // methods are plain numbers so that one outside the known range is covered too.
    const std::tuple<i64, char, i64> cases[] = {{0, 'L', 10000}, {2, 'S', 10000}, {2, 'L', 60}, {-5, 'S', 60}};
    for (const auto& [method, which, limit] : cases) {
        const Result result = solve(laplacian(6, 6), {.which = which, .method = method, .pm = {{VOK_EV_VECTORS, 0}}});
        EXPECT_EQ(result.pm[VOK_EV_LIMIT], limit);
        // No vectors are asked for, so x stays NaN in the cases with the limit of 10000. Those
        // with 60 use the buffer all the same, so callers must provide it.
        EXPECT_EQ(std::isnan(result.x[0]), limit != 60);
    }
}

TEST(Eigenvalues, Refusals)
{
    const Spectrum grid = laplacian(4, 4);
    Spectrum unequal = grid, spoilt = grid;
    // B has 15 rows where A has 16.
    unequal.b = tridiagonal(15, 0, 1);
    spoilt.a.at[{3, 3}] = nan_value<double>();
    Spectrum massless = with_identity(grid);
    // A node without mass makes B singular. Below, the two methods named explicitly must refuse
    // that.
    massless.b.at[{5, 5}] = 0;
    // With mass at just one node the pencil has a single finite value, too few for the two that
    // are wanted.
    Spectrum single_mass{grid.a, {16, 16, {{{5, 5}, 1}}}, {}};
    // Only one triangle is stored.
    Spectrum lower = grid, upper = grid, pencil = with_identity(grid);
    std::erase_if(lower.a.at, [](const auto& entry) { return entry.first.first < entry.first.second; });
    std::erase_if(upper.a.at, [](const auto& entry) { return entry.first.first > entry.first.second; });
    pencil.a = lower.a;
    const std::tuple<Spectrum, Call, i32> cases[] = {
        {lower, {.storage = {VOK_SPARSE_FULL}}, VOK_SPARSE_INVALID_VALUE},
        {lower, {.method = VOK_EV_FEAST}, VOK_SPARSE_INVALID_VALUE},
        {upper, {}, VOK_SPARSE_INVALID_VALUE},
        {pencil, {}, VOK_SPARSE_INVALID_VALUE},
        {grid, {.which = 's'}, VOK_SPARSE_INVALID_VALUE},
        {grid, {.side = 'X'}, VOK_SPARSE_INVALID_VALUE},
        {grid, {.k0 = 0}, VOK_SPARSE_INVALID_VALUE},
        {grid, {.k0 = 17}, VOK_SPARSE_INVALID_VALUE},
        {grid, {.pm = {{VOK_EV_BASIS, 5}}}, VOK_SPARSE_INVALID_VALUE},
        {gradient(2, 2), {.k0 = 5, .side = 'L'}, VOK_SPARSE_INVALID_VALUE},
        {gradient(3, 3), {}, VOK_SPARSE_INVALID_VALUE},
        {unequal, {}, VOK_SPARSE_INVALID_VALUE},
        {spoilt, {}, VOK_SPARSE_INTERNAL_ERROR},
        {spoilt, {.method = VOK_EV_FEAST}, VOK_SPARSE_INTERNAL_ERROR},
        {spoilt, {.method = VOK_EV_AUTOMATIC, .side = 'R'}, VOK_SPARSE_INTERNAL_ERROR},
        {massless, {}, VOK_SPARSE_NOT_SUPPORTED},
        {massless, {.method = VOK_EV_FEAST}, VOK_SPARSE_NOT_SUPPORTED},
        {single_mass, {.k0 = 2, .method = VOK_EV_AUTOMATIC}, VOK_SPARSE_NOT_SUPPORTED},
        {{grid.a, spoilt.a, {}}, {}, VOK_SPARSE_NOT_SUPPORTED}};
    for (const auto& [problem, call, status] : cases) {
        const Result result = solve(problem, call);
        EXPECT_EQ(result.status, status);
        // A refused call must leave its outputs alone, and not only return the right status.
        EXPECT_TRUE(result.k == untouched && result.pm[VOK_EV_OUTCOME] == untouched && std::isnan(result.e[0]));
    }
}

TEST(Eigenvalues, HandlesThatDoNotSuit)
{
    const Stored<double, i32> a(laplacian(4, 4).a, {});
    const Stored<float, i32> single(laplacian(4, 4).a, {});
    const auto columns = owned<i32>([&](auto** made) { return api::convert_csc(a.handle.get(), operations[0], made); });
    // Pairs base 0 with layouts[1], while Stored goes by layouts[base]. The solver must turn this
    // pair down.
    const auto blocks =
        owned<i32>([&](auto** made) { return api::convert_bsr(a.handle.get(), 2, layouts[1], operations[0], made); });
    // Asks for one value and passes null for the vectors, so that the handle and the descriptor
    // alone decide on the status.
    const auto status = [](vok_sparse_handle_i4* handle, vok_sparse_descr descr) {
        i32 pm[VOK_EV_PARAMETERS] = {0, 0, VOK_EV_FEAST}, k;
        double e, res;
        return vok_sparse_d_ev_i4("S", pm, handle, descr, 1, &k, &e, nullptr, &res);
    };
    EXPECT_EQ(status(a.handle.get(), general), VOK_SPARSE_SUCCESS);
    EXPECT_EQ(status(nullptr, general), VOK_SPARSE_NOT_INITIALISED);
    for (auto* handle : {single.handle.get(), columns.get(), blocks.get()})
        EXPECT_EQ(status(handle, general), VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(status(a.handle.get(), {VOK_SPARSE_SYMMETRIC, VOK_SPARSE_LOWER, VOK_SPARSE_UNIT}),
              VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(status(a.handle.get(), {VOK_SPARSE_TRIANGULAR, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT}),
              VOK_SPARSE_NOT_SUPPORTED);
}

TEST(Eigenvalues, BlocksWhoseRowsHaveAGapBetweenThem)
{
    // Rows hold the blocks 1, 3 and 5, counted from 1. Blocks 2 and 4 belong to no row; they have
    // a column out of range and sevens as entries, so a solver that reads on to the next start
    // goes wrong.
    std::vector<i32> starts{1, 3, 5}, ends{2, 4, 6}, columns{1, 9, 2, 9, 3};
    std::vector<double> values{2, 1, 1, 2, 7, 7, 7, 7, 5, 1, 1, 5, 7, 7, 7, 7, 8, 1, 1, 8};
    const auto blocks = owned<i32>([&](auto** made) {
        return api::create_bsr(as<double>, made, 1, layouts[1], 3, 3, 2, starts.data(), ends.data(), columns.data(),
                               values.data());
    });
    for (const i64 method : methods) {
        i32 pm[VOK_EV_PARAMETERS] = {0, 0, i32(method)}, k;
        std::vector<double> e(2), res(2);
        EXPECT_EQ(
            vok_sparse_d_ev_i4("L", pm, blocks.get(), {VOK_SPARSE_SYMMETRIC, VOK_SPARSE_UPPER, VOK_SPARSE_NON_UNIT}, 2,
                               &k, e.data(), nullptr, res.data()),
            VOK_SPARSE_SUCCESS);
        // The blocks stand on the diagonal, with d on theirs and 1 beside it, so each has the
        // values d - 1 and d + 1. For d = 2, 5, 8 these are 1, 3, 4, 6, 7, 9.
        expect_near(e, {7, 9}, 1e-8);
    }
}

TEST(Eigenvalues, WithoutMemory)
{
    // With one thread the allocations come in a fixed order, so a given count fails at the same
    // place each time.
    const ThreadCap cap(1);
    const std::pair<Spectrum, char> problems[] = {
        {laplacian(6, 6), 0}, {finite_elements(6, 6), 0}, {gradient(4, 4), 'L'}};
    for (const auto& [problem, side] : problems)
        for (const i64 method : methods)
            for (allocations = 0;; allocations += 1 + allocations / 4) {
                // The loop lets 0, 1, 2, 3, 4, 6, 8, 11, ... allocations succeed: each one early
                // on, then in growing steps to keep the number of runs small.
                const Call call{.k0 = 3, .method = method, .side = side};
                const Result result = solve(problem, call);
                if (result.status == VOK_SPARSE_NO_MEMORY) continue;
                // The first status other than a lack of memory must come with a full and correct
                // result. A failure that was swallowed on the way would show here.
                expect_pairs(problem, call, result);
                break;
            }
    // The variable outlives the test, and solve_as applies it to each call, so later tests would
    // run with the last limit.
    allocations = -1;
}

}  // namespace
}  // namespace vok::test
