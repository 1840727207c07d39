// FEAST by its own entries, for intervals inside the spectrum. Its ends are eigen_test's.
#include <vok/feast.h>

#include "sparse/spectra.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

struct Found {
    i64 info = 77, m = 77;
    std::vector<double> e, x;
};

Found search(const Spectrum& problem, char uplo, double emin, double emax, i64 m0)
{
    const auto keep = [&](i64 i, i64 j) { return uplo == 'U' ? j >= i : j <= i; };
    const Rows<double, i64> a(problem.a, 1, keep), b(problem.b, 1, keep);
    const i64 n = problem.a.rows;
    i64 fpm[VOK_FEAST_PARAMETERS], loop;
    vok_feast_feastinit(fpm);
    Found found{.e = std::vector(size_t(m0), nan_value<double>()),
                .x = std::vector(size_t(n * m0), nan_value<double>())};
    std::vector<double> res(found.e);
    double epsout;
    if (problem.b.rows == 0)
        vok_feast_dfeast_scsrev(&uplo, &n, a.values.data(), a.starts.data(), a.columns.data(), fpm, &epsout, &loop,
                                &emin, &emax, &m0, found.e.data(), found.x.data(), &found.m, res.data(), &found.info);
    else
        vok_feast_dfeast_scsrgv(&uplo, &n, a.values.data(), a.starts.data(), a.columns.data(), b.values.data(),
                                b.starts.data(), b.columns.data(), fpm, &epsout, &loop, &emin, &emax, &m0,
                                found.e.data(), found.x.data(), &found.m, res.data(), &found.info);
    found.e.resize(size_t(found.m));
    return found;
}

// The Laplacian's spectrum is symmetric about 4, so the last vector of an odd surplus mixes both sides of that
// interval for ever, and has a value inside.
TEST(Feast, FindsExactlyTheValuesInside)
{
    for (const Spectrum& problem : {laplacian(12, 11), finite_elements(10, 10)})
        for (const auto& [emin, emax] : {std::pair{3.8, 4.2}, {1.0, 2.0}})
            for (const i64 surplus : {7, 9, 40}) {
                std::vector<double> expected = problem.values;
                std::erase_if(expected, [&](double value) { return value < emin || value > emax; });
                const Found found =
                    search(problem, surplus == 9 ? 'L' : 'U', emin, emax, i64(expected.size()) + surplus);
                ASSERT_EQ(found.info, VOK_FEAST_SUCCESS);
                expect_near(found.e, expected, 1e-12);
                for (i64 i = 0, n = problem.a.rows; i < found.m; ++i) {
                    const std::vector<double> x(found.x.begin() + i * n, found.x.begin() + (i + 1) * n);
                    std::vector<double> scaled = problem.b.rows ? problem.b * x : x;
                    for (double& entry : scaled) entry *= found.e[size_t(i)];
                    expect_near(problem.a * x, scaled, 1e-10);
                }
            }
}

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
