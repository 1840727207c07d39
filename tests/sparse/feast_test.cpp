// FEAST by its own entries, for intervals inside the spectrum. Its ends are eigen_test's.
#include <vok/feast.h>

#include "sparse/spectra.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// What one search gives back: the status, the count m, the first m values, and x whole, with all
// m0 columns of n entries. Only its first m columns belong to e.
struct Found {
    i64 info = 77, m = 77;
    std::vector<double> e, x;
};

// The two entries are template arguments, so float and double share one body. A problem whose b
// has no rows goes to the first, without a right-hand matrix; the other kind goes to the second.
template <class T, auto of_matrix, auto of_pencil>
Found search_as(const Spectrum& problem, char uplo, T emin, T emax, i64 m0)
{
    // Any letter but 'U' keeps the lower triangle, so the arrays are well formed even for 'X' and
    // a refusal can come from the letter alone.
    const auto keep = [&](i64 i, i64 j) { return uplo == 'U' ? j >= i : j <= i; };
    const Rows<T, i64> a(problem.a, 1, keep), b(problem.b, 1, keep);
    const i64 n = problem.a.rows;
    i64 fpm[VOK_FEAST_PARAMETERS], loop, m, info;
    // The array is uninitialised until this call, so it has to come before either entry reads fpm.
    vok_feast_feastinit(fpm);
    // Filled with NaN, so an output the entry forgets to write can't pass for a number in a later
    // comparison.
    std::vector<T> e(size_t(m0), nan_value<T>()), x(size_t(n * m0), nan_value<T>()), res(e);
    T epsout;
    if (problem.b.rows == 0)
        of_matrix(&uplo, &n, a.values.data(), a.starts.data(), a.columns.data(), fpm, &epsout, &loop, &emin, &emax, &m0,
                  e.data(), x.data(), &m, res.data(), &info);
    else
        of_pencil(&uplo, &n, a.values.data(), a.starts.data(), a.columns.data(), b.values.data(), b.starts.data(),
                  b.columns.data(), fpm, &epsout, &loop, &emin, &emax, &m0, e.data(), x.data(), &m, res.data(), &info);
    // Takes m as the entry set it, so refused calls too must leave it between 0 and m0.
    return {info, m, {e.begin(), e.begin() + m}, {x.begin(), x.end()}};
}

// Chooses the precision at run time. The ends are rounded to float for a single search, and the
// results come back as double either way.
Found search(const Spectrum& problem, char uplo, double emin, double emax, i64 m0, bool single = false)
{
    if (single)
        return search_as<float, vok_feast_sfeast_scsrev, vok_feast_sfeast_scsrgv>(problem, uplo, float(emin),
                                                                                  float(emax), m0);
    return search_as<double, vok_feast_dfeast_scsrev, vok_feast_dfeast_scsrgv>(problem, uplo, emin, emax, m0);
}

// The Laplacian's spectrum is symmetric about 4, so the last vector of an odd surplus mixes both sides of that
// interval for ever, and has a value inside.
TEST(Feast, FindsExactlyTheValuesInside)
{
    for (const Spectrum& problem : {laplacian(12, 11), finite_elements(10, 10)})
        for (const auto& [emin, emax] : {std::pair{3.8, 4.2}, {1.0, 2.0}})
            for (const i64 surplus : {7, 9, 40}) {
                std::vector<double> expected = problem.values;
                // Both ends count as inside, and the number left over fixes m0: with 4 expected
                // values and a surplus of 7 the search gets 11 vectors.
                std::erase_if(expected, [&](double value) { return value < emin || value > emax; });
                const Found found =
                    search(problem, surplus == 9 ? 'L' : 'U', emin, emax, i64(expected.size()) + surplus);
                ASSERT_EQ(found.info, VOK_FEAST_SUCCESS);
                expect_near(found.e, expected, 1e-12);
                // Vectors lie one after another, n numbers each, so vector i starts at i * n. Each
                // is checked by its residual: A x against the value times B x, or times x where
                // there is no B.
                for (i64 i = 0, n = problem.a.rows; i < found.m; ++i) {
                    const std::vector<double> x(found.x.begin() + i * n, found.x.begin() + (i + 1) * n);
                    std::vector<double> scaled = problem.b.rows ? problem.b * x : x;
                    for (double& entry : scaled) entry *= found.e[size_t(i)];
                    expect_near(problem.a * x, scaled, 1e-10);
                }
            }
}

// The filter takes some loops to bring the Ritz value of such an eigenvalue into the interval.
TEST(Feast, DoesNotMissAValueBesideTheEnd)
{
    Spectrum problem = laplacian(50, 50);
    // Moves values[0] to -0.0057, just inside the upper end 0 of the interval searched below.
    const double shift = problem.values[0] + 0.0057;
    for (i64 i = 0; i < problem.a.rows; ++i) problem.a.at[{i, i}] -= shift;
    const Found found = search(problem, 'U', -8, 0, 10);
    // Ten vectors may turn out too few, but calling the interval empty would lose the value at
    // -0.0057.
    EXPECT_TRUE(found.info == VOK_FEAST_SUCCESS || found.info == VOK_FEAST_TOO_FEW_VECTORS) << found.info;

    // A single vector may settle on the neighbour outside first, which the filter keeps nearly as well.
    const i64 n = 100;
    for (i64 i = 0; i + 1 < n; ++i) {
        // All entries are 1000 but for a 0 inside the interval and a 1 outside it, beyond the end
        // 0.5. The pair moves along the whole diagonal, so the outcome can't hang on one lucky
        // place.
        Spectrum diagonal{tridiagonal(n, 0, 1000), {}, {}};
        diagonal.a.at[{i, i}] = 0;
        diagonal.a.at[{i + 1, i + 1}] = 1;
        EXPECT_EQ(search(diagonal, 'U', -100, 0.5, 1).info, VOK_FEAST_TOO_FEW_VECTORS) << i;
    }
}

// The filter leaves hardly more than rounding errors of any vector.
TEST(Feast, KnowsANarrowIntervalInAGap)
{
    const Spectrum line{tridiagonal(200, -1, 2), {}, {}};
    // The eigenvalues of this matrix are value(1) to value(200), so 10.5 falls between the tenth
    // and the eleventh. A half of 0.05 searches from value(10.45) to value(10.55).
    const auto value = [](double i) { return 2 - 2 * std::cos(i * std::numbers::pi / 201); };
    for (const double half : {0.05, 0.005, 5e-4, 5e-5})
        for (const i64 m0 : {1, 2, 5})
            EXPECT_EQ(search(line, 'U', value(10.5 - half), value(10.5 + half), m0).info, VOK_FEAST_NO_EIGENVALUE)
                << half << " " << m0;
}

// Beside a node almost without mass, rounding errors are larger than the interval.
TEST(Feast, KnowsAnEmptyIntervalFarBelowTheNorm)
{
    Spectrum beam{tridiagonal(6, -4, 6), tridiagonal(6, 0, 1), {}};
    for (i64 i = 0; i + 2 < 6; ++i) beam.a.at[{i, i + 2}] = beam.a.at[{i + 2, i}] = 1;
    // The first diagonal entries now have the ratio 6 / 1e-12 = 6e12, while the intervals below
    // end near 2.56.
    beam.b.at[{0, 0}] = 1e-12;
    double low = 0.05;
    for (int i = 0; i < 15; ++i, low *= 1.3) {
        // Six vectors span the whole space of this 6 by 6 pencil, so the double search decides
        // which intervals are empty. Where it finds one, a single vector in single precision must
        // agree; the others are passed over.
        if (search(beam, 'U', low, 1.3 * low, 6).info != VOK_FEAST_NO_EIGENVALUE) continue;
        EXPECT_EQ(search(beam, 'U', low, 1.3 * low, 1, true).info, VOK_FEAST_NO_EIGENVALUE) << low;
    }
}

// Its ends cut through two crowds, whose vectors mix.
TEST(Feast, DoesNotTakeAnIntervalBetweenCrowdsForEmpty)
{
    Spectrum crowds{{10, 10, {}}, {}, {}};
    for (i64 i = 0; i < 10; ++i) {
        // For i / 2 from 0 to 4 this is -1e-4, 1e-4, 3e-4, 5e-4 and 7e-4. Only the first pair
        // falls inside, at 1e-4 and 0.9999; four values crowd behind each end.
        const double beyond = 2e-4 * (double(i / 2) - 0.5);
        crowds.a.at[{i, i}] = i % 2 ? 1 + beyond : -beyond;
    }
    for (const i64 m0 : {3, 5, 6, 7, 8}) EXPECT_EQ(search(crowds, 'U', 0, 1, m0).info, VOK_FEAST_TOO_FEW_VECTORS) << m0;
}

// Rounding leaves fewer digits of the lowest value than are asked for.
TEST(Feast, FindsTheLowestValueOfAStiffPencil)
{
    for (const i64 elements : {20, 60, 200}) {
        const Found found = search(cantilever(elements, 1), 'U', 5, 20, 4);
        ASSERT_EQ(found.info, VOK_FEAST_SUCCESS) << elements;
        expect_near(found.e, {12.36236}, 1e-4);
    }
}

// Slopes a million times as large as the deflections, whose rounding errors must excuse no other residual.
TEST(Feast, KnowsTheValuesOfABeamInAnyUnits)
{
    const auto search_from = [](double low, double high, i64 elements, double length, i64 m0, bool single) {
        const Spectrum beam = cantilever(elements, length);
        // Ends and results are multiples of the beam's lowest value, so the same numbers hold for
        // any length.
        Found found = search(beam, 'U', low * beam.values[0], high * beam.values[0], m0, single);
        for (double& value : found.e) value /= beam.values[0];
        return found;
    };
    EXPECT_EQ(search_from(350, 353, 37, 1e-4, 1, true).info, VOK_FEAST_NO_EIGENVALUE);
    for (const double length : {1., 1e-6})
        for (const bool single : {false, true}) {
            // From 30 to 400 leaves out the lowest value, which is 1 in this measure, and takes in
            // the next two.
            const Found found = search_from(30, 400, 20, length, 6, single);
            ASSERT_EQ(found.info, VOK_FEAST_SUCCESS);
            expect_near(found.e, {39.274, 307.92}, 0.01);
        }
}

// A diagonal matrix, whose filter is a function of its entries.
template <class T, class Iterate> void expect_own_filter_works(Iterate iterate)
{
    const i64 n = 60, m0 = 9;
    const T emin = T(10.5), emax = T(15.5);
    // The filter is 1 at 13, about 0.81 at the ends 10.5 and 15.5, one half at 10 and 16, and
    // about 0.09 at 17.
    const auto filter = [](T value) { return 1 / (1 + std::pow((value - 13) / 3, T(8))); };
    std::vector<T> e(m0), x(n * m0), work(n * m0), workc(2 * n * m0), aq(m0 * m0), sq(aq), res(m0), values(m0);
    i64 fpm[VOK_FEAST_PARAMETERS], loop, m, info, requests = 0;
    T epsout;
    vok_feast_feastinit(fpm);
    // The entry does no products itself: it returns with a request in ijob, the loop carries it
    // out on the shared arrays and calls again. The bound ends an exchange that never reaches DONE
    // after 199 calls.
    for (i64 ijob = VOK_FEAST_START; ijob != VOK_FEAST_DONE && ++requests < 200;) {
        iterate(&ijob, &n, nullptr, work.data(), workc.data(), aq.data(), sq.data(), fpm, &epsout, &loop, &emin, &emax,
                &m0, e.data(), x.data(), &m, res.data(), &info, values.data());
        for (i64 i = 0; i < n * m0; ++i) {
            // Here the numbers of one row lie together, m0 at a time, so i / m0 is the row and the
            // diagonal entry there is one more: 1 to 60.
            const T entry = T(i / m0 + 1);
            if (ijob == VOK_FEAST_MULTIPLY_A) work[i] = entry * x[i];
            if (ijob == VOK_FEAST_MULTIPLY_B) work[i] = x[i];
            // The filter goes the other way from the products, reading work and writing x.
            if (ijob == VOK_FEAST_APPLY_FILTER) x[i] = filter(entry) * work[i];
        }
        if (ijob == VOK_FEAST_EVALUATE_FILTER) std::ranges::transform(e, values.begin(), filter);
    }
    ASSERT_EQ(info, VOK_FEAST_SUCCESS);
    ASSERT_EQ(m, 5);
    const T rounding = 100 * std::numeric_limits<T>::epsilon();
    for (i64 i = 0; i < m; ++i) {
        EXPECT_NEAR(e[i], 11 + i, 15 * rounding);
        // The vector for the value 11 + i is the unit vector of row 10 + i. For i = 2 its 1 stands
        // at 12 * 9 + 2 = 110. Its sign is arbitrary, hence the absolute value.
        EXPECT_NEAR(std::abs(work[(10 + i) * m0 + i]), 1, rounding);
    }
}

TEST(Feast, TakesAFilterOfTheCallers)
{
    expect_own_filter_works<double>(vok_feast_dfeast_srci_pfilter);
    expect_own_filter_works<float>(vok_feast_sfeast_srci_pfilter);
}

// Each refused call departs from a usable one in a single respect: a right-hand matrix of -1s on
// the diagonal, a letter that names no triangle, ends in the wrong order, or 65 vectors for a
// matrix of order 64.
TEST(Feast, TellsWhyThereIsNoResult)
{
    const Spectrum grid = laplacian(8, 8), indefinite{grid.a, tridiagonal(64, 0, -1), {}};
    EXPECT_EQ(search(grid, 'U', 9, 10, 5).info, VOK_FEAST_NO_EIGENVALUE);
    EXPECT_EQ(search(grid, 'U', 2, 6, 5).info, VOK_FEAST_TOO_FEW_VECTORS);
    EXPECT_EQ(search(indefinite, 'U', 1, 2, 20).info, VOK_FEAST_NOT_DEFINITE);
    EXPECT_EQ(search(grid, 'X', 1, 2, 20).info, VOK_FEAST_WRONG_ARGUMENT);
    EXPECT_EQ(search(grid, 'U', 2, 1, 20).info, VOK_FEAST_WRONG_ARGUMENT);
    EXPECT_EQ(search(grid, 'U', 1, 2, 65).info, VOK_FEAST_WRONG_ARGUMENT);
}

}  // namespace
}  // namespace vok::test
