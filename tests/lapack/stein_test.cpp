// Inverse iteration: eigenvectors that fit their eigenvalues and are orthogonal, clusters included.
#include "core/testing.h"
#include "lapack/eigenvalues.hpp"
#include "layer/lapack/threaded.hpp"

namespace vok::test {
namespace {

// A tridiagonal matrix of several blocks, with the eigenvalues of each.
template <class R> struct SplitMatrix {
    // `w` is grouped by block, not sorted as a whole. `iblock` has the block number of each
    // eigenvalue, from 1, and `isplit` the row after each block's last, counted from 0.
    std::vector<R> d, e, w;
    std::vector<i64> iblock, isplit;

    i64 n() const { return i64(d.size()); }

    void append(std::vector<R> diagonal, std::vector<R> beside)
    {
        // The added 0 uncouples the block from the next one and keeps `e` as long as `d`. Callers
        // pass one entry fewer than the diagonal has.
        beside.push_back(0);
        const auto eigenvalues = tridiagonal_eigenvalues(diagonal, beside);
        d.insert(d.end(), diagonal.begin(), diagonal.end());
        e.insert(e.end(), beside.begin(), beside.end());
        w.insert(w.end(), eigenvalues.begin(), eigenvalues.end());
        // This comes after `d` has grown, as n() is the end of the new block. The resize then
        // numbers the new entries only: blocks of order 1 and 168 give `isplit` 1, 169 and
        // `iblock` a 1 followed by 168 twos.
        isplit.push_back(n());
        iblock.resize(d.size(), i64(isplit.size()));
    }
};

// Copies of one small matrix, held together by next to nothing: each eigenvalue comes `copies` times.
template <class R> void append_clusters(SplitMatrix<R>& blocks, i64 copies)
{
    std::vector<R> d, e;
    for (i64 copy = 0; copy < copies; ++copy)
        for (i64 i = 0; i < 21; ++i) {
            // The diagonal runs 10, 9, down to 0 and up to 10 again. Even a single copy has pairs
            // of eigenvalues that agree to many digits.
            d.push_back(R(std::abs(i - 10)));
            e.push_back(i < 20 ? R(1) : std::sqrt(std::numeric_limits<R>::epsilon()));
        }
    // The last copy has no neighbour, and append() adds the closing 0 itself.
    e.pop_back();
    blocks.append(d, e);
}

template <class T> class Stein : public testing::Test {
protected:
    using R = Real<T>;

    void check(const SplitMatrix<R>& t)
    {
        // The extra row, the NaN in `z`, the 7 in `ifail` and the 1 in `info` are there so that
        // results the routine fails to set can't pass for right ones.
        const i64 n = t.n(), ldz = n + 1;
        std::vector<T> z(size_t(ldz * n), nan_value<T>());
        std::vector<R> work(size_t(5 * n));
        std::vector<i64> iwork(static_cast<size_t>(n)), ifail(size_t(n), 7);
        i64 info = 1;
        threaded::stein(n, t.d.data(), t.e.data(), n, t.w.data(), t.iblock.data(), t.isplit.data(), z.data(), ldz,
                        work.data(), iwork.data(), ifail.data(), &info);
        ASSERT_EQ(info, 0);
        EXPECT_EQ(ifail, std::vector<i64>(size_t(n), 0));
        // About 9e-13 for double and 5e-4 for float. It is absolute, so it suits matrices whose
        // entries are of moderate size.
        const R allowed = 4000 * std::numeric_limits<R>::epsilon();
        for (i64 j = 0; j < n; ++j) {
            const T* const v = &z[size_t(j * ldz)];
            // Block 2 of `isplit` 1, 169 covers rows 1 to 168.
            const i64 block = t.iblock[size_t(j)], end = t.isplit[size_t(block - 1)];
            const i64 start = block == 1 ? 0 : t.isplit[size_t(block - 2)];
            for (i64 i = 0; i < n; ++i) {
                // Outside its own block a vector has to be exactly 0, not merely small.
                ASSERT_TRUE((i >= start && i < end) || v[i] == T(0));
                const T above = i > 0 ? t.e[size_t(i - 1)] * v[i - 1] : T(0);
                const T below = i < n - 1 ? t.e[size_t(i)] * v[i + 1] : T(0);
                ASSERT_LE(std::abs(above + below + (t.d[size_t(i)] - t.w[size_t(j)]) * v[i]), 10 * allowed);
            }
            for (i64 k = 0; k <= j; ++k) {
                T along = 0;
                // Nothing is conjugated: the matrix is real, so the vectors have to be real for
                // complex T too. A vector multiplied by i would give -1 here instead of 1.
                for (i64 i = 0; i < n; ++i) along += v[i] * z[size_t(i + k * ldz)];
                ASSERT_LE(std::abs(along - T(j == k)), allowed) << j << ' ' << k;
            }
            // The largest entry is positive; one of the other sign is no larger but for rounding.
            R highest = 0, lowest = 0;
            for (i64 i = 0; i < n; ++i) {
                highest = std::max(highest, std::real(v[i]));
                lowest = std::min(lowest, std::real(v[i]));
            }
            ASSERT_GE(highest * R(1.00001), -lowest);
        }
    }
};
TYPED_TEST_SUITE(Stein, ValueTypes);

TYPED_TEST(Stein, FindsOrthogonalVectors)
{
    using R = Real<TypeParam>;
    SplitMatrix<R> blocks;
    // A block of order 1 has no coupling, only the 0 that append() adds.
    blocks.append({R(3)}, {});
    append_clusters(blocks, 8);
    blocks.append({R(1), R(2)}, {R(1)});
    blocks.append(random_values<R>(90), random_values<R>(89, 2));
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        this->check(blocks);
    }
    const ThreadCap cap(8);
    // From here the library's allocations fail, and the vectors must still come out right. A
    // failed assertion only leaves check(), so the next line but one is reached and allocations
    // work again for later tests.
    vok_core_test_fail_allocations_after(0);
    this->check(blocks);
    vok_core_test_fail_allocations_after(-1);
}

// Most eigenvalues are next to 0 and to each other.
TYPED_TEST(Stein, GradedMatricesHaveOrthogonalVectors)
{
    using R = Real<TypeParam>;
    for (unsigned seed = 1; seed <= 20; ++seed) {
        auto d = random_values<R>(120, seed), e = random_values<R>(119, seed + 100);
        const auto exponents = random_values<R>(120, seed + 200);
        for (size_t i = 0; i < d.size(); ++i) {
            // Groups of five rows alternate between 1e-8 and a random power of 10, a milder range
            // than for double alone, since float runs here too.
            const R size = std::pow(R(10), i / 5 % 2 ? 4 * (exponents[i] - 1) : -8);
            d[i] *= size;
            // `e` is one entry shorter than `d`.
            if (i < e.size()) e[i] *= size;
        }
        SplitMatrix<R> blocks;
        blocks.append(d, e);
        this->check(blocks);
    }
}

// The shared run starts each vector from the random numbers that a run in order would have drawn.
TYPED_TEST(Stein, ThreadsDoNotChangeTheResult)
{
    using T = TypeParam;
    using R = Real<T>;
    SplitMatrix<R> blocks;
    blocks.append(random_values<R>(150), random_values<R>(149, 2));
    const i64 n = blocks.n();
    std::vector<T> z[2];
    for (const i32 threads : {1, 8}) {
        const ThreadCap cap(threads);
        std::vector<R> work(size_t(5 * n));
        std::vector<i64> iwork(static_cast<size_t>(n)), ifail(iwork);
        i64 info;
        auto& result = z[threads > 1];
        // Without extra rows every entry is a result, so the two matrices can be compared whole.
        result.resize(size_t(n * n));
        threaded::stein(n, blocks.d.data(), blocks.e.data(), n, blocks.w.data(), blocks.iblock.data(),
                        blocks.isplit.data(), result.data(), n, work.data(), iwork.data(), ifail.data(), &info);
    }
    // Equal to the last bit, not within a tolerance.
    EXPECT_EQ(z[0], z[1]);
}

TYPED_TEST(Stein, NamesTheWrongArgument)
{
    using T = TypeParam;
    struct Case {
        i64 n, m, ldz;
        std::vector<i64> iblock;
        std::vector<Real<T>> w;
        i64 info;
    };
    // `info` is minus the position of the argument: n is 1, m 4, w 5, iblock 6 and ldz 9. In the
    // last case w falls at its second entry and iblock at its third, and the earlier entry
    // decides.
    const std::vector<Case> cases = {
        {-1, 0, 1, {}, {}, -1},        {0, 2, 1, {1, 1}, {1, 2}, -4},       {1, 1, 0, {1}, {1}, -9},
        {3, 2, 3, {2, 1}, {1, 2}, -6}, {3, 3, 3, {1, 1, 0}, {2, 1, 0}, -5},
    };
    for (const Case& c : cases) {
        const std::vector<Real<T>> d(3, 1), e(3, 1);
        const std::vector<i64> isplit{3};
        std::vector<T> z(9, T(7));
        std::vector<i64> ifail(3, 7);
        i64 info = 1;
        // Without workspace, the call has to return before it computes anything. The cast gives
        // the null pointer a type to deduce from.
        threaded::stein(c.n, d.data(), e.data(), c.m, c.w.data(), c.iblock.data(), isplit.data(), z.data(), c.ldz,
                        static_cast<Real<T>*>(nullptr), nullptr, ifail.data(), &info);
        EXPECT_EQ(info, c.info);
        EXPECT_EQ(z, std::vector<T>(9, T(7)));
        // Even a refused call clears the first m entries of `ifail`.
        for (i64 j = 0; j < c.m; ++j) EXPECT_EQ(ifail[size_t(j)], 0);
    }
}

}  // namespace
}  // namespace vok::test
