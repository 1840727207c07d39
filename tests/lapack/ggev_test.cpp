// Eigenvalues and eigenvectors of pairs of matrices, checked by their residuals.
#include "core/testing.h"
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Two square matrices of order n, stored by columns without gaps.
template <class R> struct Pair {
    i64 n;
    std::vector<R> a, b;
};

// Solves the problem on construction, so that a test only has to compare. An info that is never
// set stays 1 and counts as a failure.
template <class R> struct Solution {
    std::vector<R> alphar, alphai, beta, vl, vr;
    i64 info = 1;

    // The sizes of alphai and beta are copied from alphar, which therefore has to be declared
    // before them.
    Solution(const Pair<R>& pair, char jobvl, char jobvr)
        : alphar(static_cast<size_t>(pair.n)), alphai(alphar), beta(alphar), vl(pair.a.size()), vr(pair.a.size())
    {
        // ggev overwrites its matrices, and the residuals need the originals, so it works on
        // copies.
        auto a = pair.a, b = pair.b;
        const i64 n = pair.n;
        R size;
        // The first call only asks for the workspace, the second one solves.
        call(jobvl, jobvr, n, a, b, &size, -1);
        std::vector<R> work(static_cast<size_t>(size));
        call(jobvl, jobvr, n, a, b, work.data(), i64(size));
    }

private:
    void call(char jobvl, char jobvr, i64 n, std::vector<R>& a, std::vector<R>& b, R* work, i64 lwork)
    {
        threaded::ggev(jobvl, jobvr, n, a.data(), n, b.data(), n, alphar.data(), alphai.data(), beta.data(), vl.data(),
                       n, vr.data(), n, work, lwork, &info);
    }
};

template <class R> class Ggev : public testing::Test {
protected:
    // beta A x = alpha B x for the right vectors, and the same with A' and B' for the left ones.
    static void check(const Pair<R>& pair, const Solution<R>& s, bool left, R scale)
    {
        using C = std::complex<R>;
        const i64 n = pair.n;
        const auto& v = left ? s.vl : s.vr;
        for (i64 j = 0; j < n; ++j) {
            // A complex pair shares two columns, the real part and then the imaginary part, and
            // its value with the positive imaginary part comes first. So a negative one finds its
            // vector a column earlier.
            const size_t at = size_t(j), first = s.alphai[at] < 0 ? at - 1 : at;
            const auto entry = [&](i64 i) {
                const R im = s.alphai[at] == 0 ? R(0) : v[size_t(i) + (first + 1) * size_t(n)];
                // The second value of a pair has the conjugate vector. Left vectors satisfy u' A =
                // lambda u' B, so with the transposed matrices it is the conjugate of u that
                // solves the equation, and the sign turns once more.
                return C(v[size_t(i) + first * size_t(n)], (s.alphai[at] < 0) != left ? -im : im);
            };
            R largest = 0;
            for (i64 i = 0; i < n; ++i) {
                C of_a = 0, of_b = 0;
                for (i64 k = 0; k < n; ++k) {
                    // For left vectors the row and column are exchanged, which multiplies by the
                    // transpose.
                    const size_t stored = size_t(left ? k + i * n : i + k * n);
                    of_a += pair.a[stored] / scale * entry(k);
                    of_b += pair.b[stored] * entry(k);
                }
                largest = std::max(largest, std::abs(std::real(entry(i))) + std::abs(std::imag(entry(i))));
                const C alpha = C(s.alphar[at], s.alphai[at]) / scale;
                // Multiplying by beta instead of dividing by it keeps the check valid for infinite
                // values, where beta is 0.
                ASSERT_LE(std::abs(s.beta[at] * of_a - alpha * of_b), tolerance<R>(20 * n)) << "value " << j;
            }
            // LAPACK scales each vector so that its largest entry has |re| + |im| = 1.
            ASSERT_NEAR(largest, 1, 1e-5);
        }
    }

    static Pair<R> random_pair(i64 n) { return {n, random_values<R>(n * n, 1), random_values<R>(n * n, 2)}; }
};
using RealTypes = testing::Types<float, double>;
TYPED_TEST_SUITE(Ggev, RealTypes);

TYPED_TEST(Ggev, FindsValuesAndVectors)
{
    using R = TypeParam;
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        for (const i64 n : {1, 2, 7, 60}) {
            const auto pair = this->random_pair(n);
            // Both cases of the job letters are used, and each side is also asked for alone.
            const Solution<R> both(pair, 'V', 'v'), left(pair, 'V', 'N'), right(pair, 'N', 'V'), none(pair, 'n', 'N');
            ASSERT_EQ(both.info, 0);
            this->check(pair, both, true, 1);
            this->check(pair, both, false, 1);
            this->check(pair, left, true, 1);
            this->check(pair, right, false, 1);
            // Without vectors only the pattern of real and complex values is compared, not the
            // values themselves.
            for (size_t j = 0; j < size_t(n); ++j) ASSERT_EQ(both.alphai[j] == 0, none.alphai[j] == 0);
        }
    }
}

TYPED_TEST(Ggev, ScalesExtremeMatricesAndIsolatedValues)
{
    using R = TypeParam;
    auto pair = this->random_pair(8);
    // The last row of both has one entry only, so that one eigenvalue is known at once.
    for (size_t j = 0; j < 7; ++j) pair.a[7 + j * 8] = pair.b[7 + j * 8] = 0;
    // Only A is scaled, so the eigenvalues shrink with it and check is given the same factor.
    const R tiny = std::numeric_limits<R>::min() * 100;
    for (R& entry : pair.a) entry *= tiny;
    vok_core_test_fail_allocations_after(0);  // the reduction has a slower road without workspace
    const Solution<R> s(pair, 'V', 'V');
    vok_core_test_fail_allocations_after(-1);
    ASSERT_EQ(s.info, 0);
    this->check(pair, s, true, tiny);
    this->check(pair, s, false, tiny);
}

TYPED_TEST(Ggev, NamesTheWrongArgument)
{
    using R = TypeParam;
    struct Case {
        char jobvl, jobvr;
        i64 n, lda, ldb, ldvl, ldvr, lwork, info;
    };
    // For n = 2 this is 78, the workspace that a query answers.
    const R best = 2 * (7 + 32);
    // A wrong argument takes precedence over a query, as the case with ldb 1 shows. Without
    // vectors a leading dimension of 1 is enough but 0 isn't; with them it has to be n. A
    // workspace of 15 is one short of 8 n.
    for (const Case& c : {Case{'X', 'N', 2, 2, 2, 2, 2, 16, -1},
                          {'N', 'X', 2, 2, 2, 2, 2, 16, -2},
                          {'N', 'N', -1, 2, 2, 2, 2, 16, -3},
                          {'N', 'N', 2, 1, 2, 2, 2, 16, -5},
                          {'N', 'N', 2, 2, 1, 2, 2, -1, -7},
                          {'N', 'N', 2, 2, 2, 0, 2, 16, -12},
                          {'V', 'N', 2, 2, 2, 1, 2, 16, -12},
                          {'N', 'V', 2, 2, 2, 1, 1, 16, -14},
                          {'N', 'N', 2, 2, 2, 1, 1, 15, -16},
                          {'N', 'N', 2, 2, 2, 1, 1, -1, 0}}) {
        std::vector<R> a(4, 7), values(2, 7), work(16, 7);
        i64 info = 1;
        // One array stands for all four matrices, which is possible because none of these calls
        // may touch them.
        threaded::ggev(c.jobvl, c.jobvr, c.n, a.data(), c.lda, a.data(), c.ldb, values.data(), values.data(),
                       values.data(), a.data(), c.ldvl, a.data(), c.ldvr, work.data(), c.lwork, &info);
        EXPECT_EQ(info, c.info);
        EXPECT_EQ(a, std::vector<R>(4, 7));
        // The best size is stored once all arguments before lwork are right, so also when lwork
        // itself is refused. Otherwise the 7 stays.
        EXPECT_EQ(work[0], c.info < -14 || c.info == 0 ? best : R(7));
    }
}

}  // namespace
}  // namespace vok::test
