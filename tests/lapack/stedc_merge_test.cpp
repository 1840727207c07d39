// Divide and conquer: the levels' eigenvectors, multiplied together, must be those of the matrix.
#include <vok/core_blas.h>

#include "lapack/eigenvalues.hpp"
#include "layer/lapack/threaded.hpp"

namespace vok::test {
namespace {

using Vector = std::vector<double>;

// Q := Q times the blocks of one level.
void multiply_level(i64 n, i64 block, i64 least, const double* level, Vector& q)
{
    // gemm can't write into its own input, so the product is built in a second matrix that
    // replaces `q` at the end.
    Vector result(q.size());
    for (i64 first = 0; first < n; first += block) {
        // The last block is cut off at n. It starts `first * block` entries into the level,
        // because every block before it takes block times block of them.
        const i64 size = std::min(block, n - first);
        // A last block no larger than half had no partner to merge with, so its columns pass
        // through unchanged. With n 5 and nb 2, level 1 merges columns 0 to 3 and copies column 4.
        if (size > least)
            core::gemm('N', 'N', n, size, size, 1.0, &q[size_t(first * n)], n, level + first * block, block, 0.0,
                       &result[size_t(first * n)], n);
        else
            std::copy_n(&q[size_t(first * n)], n * size, &result[size_t(first * n)]);
    }
    q = result;
}

// The matrix is solved times `unit`, a power of 2.
void check(i64 nb, const Vector& diagonal, const Vector& beside, double unit = 1)
{
    const i64 n = i64(diagonal.size());
    SCOPED_TRACE(testing::Message() << "n " << n << " nb " << nb);
    // Levels are counted until one block covers the matrix: n 5 and nb 2 give blocks of 2, 4 and
    // 8, so 3 levels.
    i64 levels = 1;
    while (nb << (levels - 1) < n) ++levels;
    // The levels lie one after another, n times the block size each, which adds up to less than `n
    // * (nb << levels)`. NaN makes an entry that was never written spoil the product.
    Vector d = diagonal, e = beside, q(size_t(n * (nb << levels)), std::nan("")), whole(size_t(n * n), 0.0);
    for (i64 j = 0; j < n; ++j) whole[size_t(j * (n + 1))] = 1;
    for (double& x : d) x *= unit;
    for (double& x : e) x *= unit;
    const double* stored = q.data();
    // Levels must run upwards, since each merges the eigenvalues that the one below left in `d`.
    for (i64 level = 0; level < levels; ++level) {
        double size;
        // A length of -1 only asks for the size of the workspace.
        threaded::dstedc_merge(nullptr, level, n, nb, d.data(), e.data(), q.data(), &size, -1);
        Vector work(static_cast<size_t>(size));
        threaded::dstedc_merge(nullptr, level, n, nb, d.data(), e.data(), q.data(), work.data(), i64(size));
        const i64 block = nb << level;
        // Only the top block can exceed n, and its columns are then n long, except on level 0,
        // where they stay nb long. Half is taken of the uncut size: 8 gives 4, and 5 columns are
        // still a merge.
        multiply_level(n, level == 0 ? nb : std::min(block, n), level == 0 ? 0 : block / 2, stored, whole);
        stored += n * block;
    }
    for (double& x : d) x /= unit;
    expect_near(d, tridiagonal_eigenvalues(diagonal, beside), tolerance<double>(8 * n));
    for (i64 j = 0; j < n; ++j) {
        const double* const v = &whole[size_t(j * n)];
        for (i64 i = 0; i < n; ++i) {
            const double above = i > 0 ? beside[size_t(i - 1)] * v[i - 1] : 0;
            const double below = i < n - 1 ? beside[size_t(i)] * v[i + 1] : 0;
            // Row i of the matrix times v, against the eigenvalue times v, both without `unit`.
            ASSERT_NEAR(above + below + diagonal[size_t(i)] * v[i], d[size_t(j)] * v[i], 1e-13 * double(n)) << i << j;
        }
        for (i64 k = 0; k <= j; ++k)
            ASSERT_NEAR(core::dot(n, v, 1, &whole[size_t(k * n)], 1), double(j == k), 1e-14 * double(n)) << j << k;
    }
}

TEST(StedcMerge, FindsTheEigenvectors)
{
    // Where nb is at least n there is nothing to merge, and level 0 has to do it all.
    for (const i64 n : {1, 2, 3, 5, 16, 37, 100})
        for (const i64 nb : {1, 2, 5, 12, 100}) {
            check(nb, random_values<double>(n), random_values<double>(n, 2));
            check(nb, Vector(size_t(n), 2.0), Vector(size_t(n), -1.0));
        }
}

// Of such halves, LAPACK's search misses the largest eigenvalue.
TEST(StedcMerge, FindsTheLastRootBehindCloseOnes)
{
    // Order 8 in blocks of 4 makes a single merge, across the coupling 0.46.
    check(4,
          {0.99999999999999933, 0.99999999999999767, 0.99999999999999423, 1.0186869518261734, 0.76094144667130981,
           0.94768470448981568, 0.99999999999999611, 0.99999999999999756},
          {5.5551378767265995e-19, 1.1092524982797584e-15, 2.495405584687804e-08, 0.46296987105071441,
           0.19164243913588852, 1.3643690155724734e-17, 1.3120005543438065e-18, 0});
}

// Entries that are left out of the secular equation: equal ones, uncoupled ones, and long rows of both.
TEST(StedcMerge, DeflatesCloseAndUncoupledEntries)
{
    Vector d, e;
    for (i64 i = 0; i < 96; ++i) {
        // 24 equal groups of four, tied by 1e-15 or, after every 16 entries, by nothing. Blocks of
        // 4 and 16 cut between groups, while 6 also cuts through a coupling of 1.
        d.push_back(double(i % 4 == 1));
        e.push_back(i % 16 == 15 ? 0 : i % 4 == 3 ? 1e-15 : 1);
    }
    for (const i64 nb : {1, 4, 6, 16}) check(nb, d, e);
    check(3, Vector(40, 1.0), Vector(40, 0.0));
    check(3, Vector(40, 0.0), Vector(40, 0.0));
}

// Some roots lie much closer to a pole than the poles to each other.
TEST(StedcMerge, GradedMatricesHaveOrthogonalVectors)
{
    for (unsigned seed = 1; seed <= 100; ++seed) {
        Vector d = random_values<double>(55, seed), e = random_values<double>(55, seed + 1000);
        const auto exponents = random_values<double>(55, seed + 2000);
        for (size_t i = 0; i < d.size(); ++i) {
            // Groups of five rows alternate between 1e-16 and a random power of 10.
            const double size = std::pow(10, i / 5 % 2 ? 8 * (exponents[i] - 1) : -16);
            d[i] *= size;
            e[i] *= size;
        }
        // At these units, squares of the entries come close to overflow or vanish altogether, so
        // the routine can't do without scaling.
        check(4, d, e, seed % 4 == 0 ? 0x1p-500 : seed % 4 == 1 ? 0x1p500 : 1);
    }
}

}  // namespace
}  // namespace vok::test
