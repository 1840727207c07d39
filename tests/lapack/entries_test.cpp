// Entries that run on one thread: the right kernel with the right arguments, and checks of their own.
#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include <cstring>
#include <string>

#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Standard error is captured around each test, and anything still unread at the end fails it. A
// test that provokes a report therefore has to fetch it with reports(), while the others check in
// passing that nothing is printed.
template <class T> class LapackEntries : public testing::Test {
protected:
    void SetUp() override { testing::internal::CaptureStderr(); }
    void TearDown() override { EXPECT_EQ(testing::internal::GetCapturedStderr(), ""); }

    // What has been reported since the last call.
    static std::string reports()
    {
        // Fetching the text ends the capture, so a new one has to start at once. Otherwise later
        // reports would escape and TearDown would have nothing to fetch.
        std::string text = testing::internal::GetCapturedStderr();
        testing::internal::CaptureStderr();
        return text;
    }
};
TYPED_TEST_SUITE(LapackEntries, ValueTypes);

// One matrix with 4 on its diagonal and 1 beside it, in all the ways to store it. It is symmetric,
// Hermitian, positive definite and banded, so every solver can take it.
template <class T> struct Tridiagonal {
    static constexpr i64 n = 6;

    // band has 4 rows per column: one for the fill-in of row interchanges, then the diagonal
    // above, the main diagonal and the one below. upper_band has only the last diagonal above and
    // the main one. packed starts empty and is appended to by the constructor.
    std::vector<T> full = std::vector<T>(n * n), packed, band = std::vector<T>(4 * n),
                   upper_band = std::vector<T>(2 * n);
    // other and second are copies of off, so they have to be declared after it. These vectors have
    // n entries where a diagonal beside the main one needs only n - 1.
    std::vector<T> off = std::vector<T>(n, T(1)), middle = std::vector<T>(n, T(4)), other = off, second = off;
    std::vector<Real<T>> diagonal = std::vector<Real<T>>(n, 4), beside = std::vector<Real<T>>(n, 1);
    std::vector<i64> ipiv = std::vector<i64>(n);
    i64 info = -1;

    Tridiagonal()
    {
        for (i64 j = 0; j < n; ++j) {
            for (i64 i = 0; i < n; ++i) full[size_t(i + j * n)] = i == j ? T(4) : std::abs(i - j) == 1 ? T(1) : T(0);
            // Column j of the upper triangle adds its first j + 1 entries, 21 in all for n = 6.
            packed.insert(packed.end(), &full[size_t(j * n)], &full[size_t(j * n)] + j + 1);
            // The main diagonal goes to row 2 of the band, so the entry at i = 2, j = 3 lands at 2
            // - 1 + 12 = 13. Row 0 stays zero for the factorization to use.
            for (i64 i = std::max<i64>(j - 1, 0); i < std::min(j + 2, n); ++i)
                band[size_t(2 + i - j + j * 4)] = full[size_t(i + j * n)];
            // The first column has nothing above its diagonal and gets 0 there. This line also
            // writes to the diagonal's place, so the 4 has to follow it.
            upper_band[size_t(2 * j)] = upper_band[size_t(2 * j + 1)] = j > 0 ? T(1) : T(0);
            upper_band[size_t(2 * j + 1)] = T(4);
        }
    }

    // Solves with a right-hand side whose solution is 1, 2, .. n.
    template <class Solve> void expect_solves(const char* name, bool triangle, const Solve& solve)
    {
        // The right-hand side is the matrix times 1, 2, .. n, taken from full whichever storage
        // the solver reads. With `triangle` only the entries from the diagonal on count: row 1
        // gives 4 * 2 + 3 = 11 instead of 1 + 8 + 3 = 12.
        std::vector<T> x(n), expected(n);
        for (i64 i = 0; i < n; ++i) {
            expected[size_t(i)] = T(Real<T>(i + 1));
            for (i64 j = triangle ? i : 0; j < n; ++j) x[size_t(i)] += full[size_t(i + j * n)] * T(Real<T>(j + 1));
        }
        // Some solvers factor full in place, and the next call builds its right-hand side from it,
        // so it is put back. The other arrays are not restored: a caller must copy them or be the
        // last to need them.
        const auto before = full;
        solve(x.data());
        full = before;
        EXPECT_EQ(info, 0) << name;
        for (i64 i = 0; i < n; ++i) EXPECT_NEAR(std::abs(x[size_t(i)] - expected[size_t(i)]), 0, 1e-4) << name;
    }
};

TYPED_TEST(LapackEntries, SolveInEveryStorage)
{
    using T = TypeParam;
    using A = Tridiagonal<T>;
    constexpr i64 n = A::n;
    std::vector<T> work(64 * n);
    A a;
    // The packed upper triangle is used here as a triangular matrix in its own right, without a
    // factorization.
    a.expect_solves("tptrs", true, [&](T* x) { threaded::tptrs('U', 'N', 'N', n, 1, a.packed.data(), x, n, &a.info); });
    // This has to come before pbtrs, whose factorization overwrites upper_band.
    a.expect_solves("tbtrs", true,
                    [&](T* x) { threaded::tbtrs('U', 'N', 'N', n, 1, 1, a.upper_band.data(), 2, x, n, &a.info); });
    a.expect_solves("gbtrs", false, [&](T* x) {
        threaded::gbtrf(n, n, 1, 1, a.band.data(), 4, a.ipiv.data(), &a.info);
        threaded::gbtrs('N', n, 1, 1, 1, a.band.data(), 4, a.ipiv.data(), x, n, &a.info);
    });
    a.expect_solves("pbtrs", false, [&](T* x) {
        core::pbtrf('U', n, 1, a.upper_band.data(), 2, &a.info);
        threaded::pbtrs('U', n, 1, 1, a.upper_band.data(), 2, x, n, &a.info);
    });
    a.expect_solves("pptrs", false, [&](T* x) {
        // packed is needed again by the solvers below, so a copy is factored.
        auto factor = a.packed;
        threaded::pptrf('U', n, factor.data(), &a.info);
        threaded::pptrs('U', n, 1, factor.data(), x, n, &a.info);
    });
    a.expect_solves("sptrs", false, [&](T* x) {
        auto factor = a.packed;
        core::sptrf('U', n, factor.data(), a.ipiv.data(), &a.info);
        threaded::sptrs('U', n, 1, factor.data(), a.ipiv.data(), x, n, &a.info);
    });
    a.expect_solves("sytrs", false, [&](T* x) {
        core::sytrf('L', n, a.full.data(), n, a.ipiv.data(), work.data(), i64(work.size()), &a.info);
        threaded::sytrs('L', n, 1, a.full.data(), n, a.ipiv.data(), x, n, &a.info);
    });
    // With a block as wide as the matrix, lasyf has to factor all of it in one call. Its result
    // can then go straight to sytrs, and the count of finished columns has to be n.
    i64 factored = 0;
    a.expect_solves("lasyf", false, [&](T* x) {
        threaded::lasyf('L', n, n, &factored, a.full.data(), n, a.ipiv.data(), work.data(), n, &a.info);
        threaded::sytrs('L', n, 1, a.full.data(), n, a.ipiv.data(), x, n, &a.info);
    });
    EXPECT_EQ(factored, n);
    a.expect_solves("pttrs", false, [&](T* x) {
        // The diagonal is real for complex types too. Their pttrs takes one more argument, which
        // says on which side of the diagonal the other vector lies.
        core::pttrf(n, a.diagonal.data(), a.other.data(), &a.info);
        if constexpr (is_complex<T>)
            threaded::pttrs('U', n, 1, a.diagonal.data(), a.other.data(), x, n, &a.info);
        else
            threaded::pttrs(n, 1, a.diagonal.data(), a.other.data(), x, n, &a.info);
    });
    // The matrix is real and symmetric, so the Hermitian solvers have to find the same solution.
    if constexpr (is_complex<T>) {
        a.expect_solves("hptrs", false, [&](T* x) {
            auto factor = a.packed;
            core::hptrf('U', n, factor.data(), a.ipiv.data(), &a.info);
            threaded::hptrs('U', n, 1, factor.data(), a.ipiv.data(), x, n, &a.info);
        });
        a.expect_solves("hetrs", false, [&](T* x) {
            core::hetrf('L', n, a.full.data(), n, a.ipiv.data(), work.data(), i64(work.size()), &a.info);
            threaded::hetrs('L', n, 1, a.full.data(), n, a.ipiv.data(), x, n, &a.info);
        });
        a.expect_solves("lahef", false, [&](T* x) {
            threaded::lahef('L', n, n, &factored, a.full.data(), n, a.ipiv.data(), work.data(), n, &a.info);
            threaded::hetrs('L', n, 1, a.full.data(), n, a.ipiv.data(), x, n, &a.info);
        });
    }
    a.expect_solves("gttrs", false, [&](T* x) {
        // gttrf overwrites the diagonals on both sides, so they can't share one vector. second
        // receives the second diagonal above, which interchanges fill.
        auto upper = a.off;
        core::gttrf(n, a.off.data(), a.middle.data(), upper.data(), a.second.data(), a.ipiv.data(), &a.info);
        threaded::gttrs('N', n, 1, a.off.data(), a.middle.data(), upper.data(), a.second.data(), a.ipiv.data(), x, n,
                        &a.info);
    });
}

TYPED_TEST(LapackEntries, FillCopyAndInterchange)
{
    using T = TypeParam;
    std::vector<T> a(9), upper(9, T(7));
    threaded::laset('A', 3, 3, T(1), T(5), a.data(), 3);
    EXPECT_EQ(a, (std::vector<T>{5, 1, 1, 1, 5, 1, 1, 1, 5}));
    // The 7s below the diagonal show that only the upper triangle is copied.
    threaded::lacpy('U', 3, 3, a.data(), 3, upper.data(), 3);
    EXPECT_EQ(upper, (std::vector<T>{5, 7, 7, 1, 5, 7, 1, 1, 5}));
    // Positions count from 1 and the interchanges go in order: row 1 with 2, then row 2 with 3.
    // The first column 5, 7, 7 becomes 7, 5, 7 and then 7, 7, 5.
    const i64 ipiv[] = {2, 3};
    threaded::laswp(3, upper.data(), 3, 1, 2, ipiv, 1);
    EXPECT_EQ(upper, (std::vector<T>{7, 7, 5, 5, 7, 1, 1, 5, 1}));
}

TYPED_TEST(LapackEntries, MeasureMatrices)
{
    using T = TypeParam;
    using A = Tridiagonal<T>;
    A a;
    std::vector<Real<T>> work(A::n);
    // An inner column adds up to 1 + 4 + 1 = 6, and so does an inner row, which is why the 'I'
    // norm below is 6 as well. 'M' takes the largest entry, 4.
    EXPECT_EQ(threaded::lange('1', A::n, A::n, a.full.data(), A::n, work.data()), 6);
    EXPECT_EQ(threaded::lansy('M', 'U', A::n, a.full.data(), A::n, work.data()), 4);
    if constexpr (is_complex<T>) {
        EXPECT_EQ(threaded::lanhe('I', 'L', A::n, a.full.data(), A::n, work.data()), 6);
    }
}

// Every road to tridiagonal form has to keep the eigenvalues, 4 + 2 cos(k pi / (n + 1)).
TYPED_TEST(LapackEntries, ReduceToTridiagonalForm)
{
    using T = TypeParam;
    using A = Tridiagonal<T>;
    constexpr i64 n = A::n;
    std::vector<T> tau(n), q(n * n), work(64 * n);
    // The status of the reduction has to be checked first, as sterf overwrites it. sterf sorts in
    // ascending order, which 4 - 2 cos follows as k grows; for k = 1 and n = 6 it is about 2.198.
    const auto expect_eigenvalues = [](A& a, const char* name) {
        EXPECT_EQ(a.info, 0) << name;
        core::sterf(n, a.diagonal.data(), a.beside.data(), &a.info);
        for (i64 k = 0; k < n; ++k)
            EXPECT_NEAR(a.diagonal[size_t(k)], 4 - 2 * std::cos(double(k + 1) * M_PI / double(n + 1)), 1e-5) << name;
    };
    {
        A a;
        threaded::sytrd('U', n, a.full.data(), n, a.diagonal.data(), a.beside.data(), tau.data(), work.data(),
                        i64(work.size()), &a.info);
        expect_eigenvalues(a, "sytrd");
    }
    {
        A a;
        threaded::sptrd('u', n, a.packed.data(), a.diagonal.data(), a.beside.data(), tau.data(), &a.info);
        expect_eigenvalues(a, "sptrd");
    }
    {
        A a;
        // The query with length -1 has to leave the matrix alone, because the second call reduces
        // it with exactly the workspace asked for.
        threaded::sbrdbm('V', 'U', n, 1, a.upper_band.data(), 2, a.diagonal.data(), a.beside.data(), q.data(), n,
                         work.data(), -1, &a.info);
        EXPECT_EQ(work[0], T(Real<T>(n)));
        threaded::sbrdbm('V', 'U', n, 1, a.upper_band.data(), 2, a.diagonal.data(), a.beside.data(), q.data(), n,
                         work.data(), n, &a.info);
        expect_eigenvalues(a, "sbrdbm");
    }
    // An empty matrix accepts a workspace of the length that it asks for.
    i64 info = 0;
    // The null pointers are allowed because a matrix of order 0 has no diagonal to write.
    threaded::sytrd('U', 0, q.data(), 1, nullptr, nullptr, tau.data(), work.data(), -1, &info);
    threaded::sytrd('U', 0, q.data(), 1, nullptr, nullptr, tau.data(), work.data(), i64(std::real(work[0])), &info);
    EXPECT_EQ(info, 0);
    // Both the letter and the order are wrong, and the first of them has to be named.
    threaded::sptrd('x', -1, q.data(), nullptr, nullptr, tau.data(), &info);
    EXPECT_EQ(info, -1);
    EXPECT_NE(this->reports().find("argument 1"), std::string::npos);
}

// The bidiagonal form B has the singular values of the matrix, so B^T B has their squares.
TYPED_TEST(LapackEntries, ReduceToBidiagonalForm)
{
    using T = TypeParam;
    using R = Real<T>;
    using A = Tridiagonal<T>;
    constexpr i64 n = A::n;
    A a;
    std::vector<T> tauq(n), taup(n), x(n * n), y(n * n);
    // A block of n columns makes labrd reduce the whole matrix in one call.
    threaded::labrd(n, n, n, a.full.data(), n, a.diagonal.data(), a.beside.data(), tauq.data(), taup.data(), x.data(),
                    n, y.data(), n);
    std::vector<R> d(n), e(n);
    // B is upper bidiagonal, so B^T B has d[i]^2 + e[i-1]^2 on its diagonal and d[i] * e[i] beside
    // it. The matrix is positive definite, so its singular values are its eigenvalues, and the
    // square roots can be compared with the formula.
    for (size_t i = 0; i < n; ++i) {
        const R above = i > 0 ? a.beside[i - 1] : R(0);
        d[i] = a.diagonal[i] * a.diagonal[i] + above * above;
        e[i] = a.diagonal[i] * a.beside[i];
    }
    core::sterf(n, d.data(), e.data(), &a.info);
    for (i64 k = 0; k < n; ++k)
        EXPECT_NEAR(std::sqrt(d[size_t(k)]), 4 - 2 * std::cos(double(k + 1) * M_PI / double(n + 1)), 1e-4);
}

// Long enough to be divided; its eigenvalues are 4 - 2 cos(k pi / (n + 1)).
TYPED_TEST(LapackEntries, DivideTridiagonalMatrices)
{
    using T = TypeParam;
    using R = Real<T>;
    constexpr i64 n = 60;
    std::vector<R> d(n, 4), e(n, 1), real_work(20 * n + 4 * n * n);
    std::vector<T> q(n * n), stored(n * n);
    std::vector<i64> integers(50 * n);
    // Starting from the identity makes the resulting vectors those of the tridiagonal matrix
    // itself.
    for (i64 i = 0; i < n; ++i) q[size_t(i * (n + 1))] = T(1);
    i64 info = -1;
    if constexpr (is_complex<T>)
        threaded::laed0(n, n, d.data(), e.data(), q.data(), n, stored.data(), n, real_work.data(), integers.data(),
                        &info);
    else
        threaded::laed0(2, n, n, d.data(), e.data(), q.data(), n, stored.data(), n, real_work.data(), integers.data(),
                        &info);
    ASSERT_EQ(info, 0);
    for (i64 k = 0; k < n; ++k) {
        const R eigenvalue = R(4 - 2 * std::cos(double(k + 1) * M_PI / double(n + 1)));
        EXPECT_NEAR(d[size_t(k)], eigenvalue, 1e-5);
        const T* const vector = &q[size_t(k * n)];
        // This is the first row of the equation for eigenvectors, 4 v0 + v1 = lambda v0. It also
        // shows that column k belongs to d[k].
        EXPECT_NEAR(std::abs(T(4) * vector[0] + vector[1] - eigenvalue * vector[0]), 0, 1e-5);
    }
}

// [4 1; 1 5] as two matrices of order 1 and what joins them.
TEST(DivideAndConquer, MergesTwoEigenvalues)
{
    using T = double;
    // Taking rho = 1 from both diagonal entries leaves 3 and 4, and rho * z * z^T with z = (1, 1)
    // puts back the 1s everywhere. Each half has order 1, so its vectors are the identity and its
    // sorting permutation is just 1.
    T d[] = {3, 4}, q[] = {1, 0, 0, 1}, rho = 1, z[] = {1, 1}, lambda[2], w[2], q2[4], s[4];
    i64 k = 0, sorted[] = {1, 1}, index[2], grouped[2], deflated[2], types[4], info = -1;
    threaded::laed2(&k, 2, 1, d, q, 2, sorted, &rho, z, lambda, w, q2, index, grouped, deflated, types, &info);
    EXPECT_EQ(info, 0);
    ASSERT_EQ(k, 2);
    // laed3 works on what laed2 has left in lambda, q2, grouped, types and w, and on the rho that
    // was passed by address. The eigenvalues have the sum 9 and the product 19, hence 4.5 -+
    // sqrt(20.25 - 19).
    threaded::laed3(k, 2, 1, d, q, 2, rho, lambda, q2, grouped, types, w, s, &info);
    EXPECT_EQ(info, 0);
    EXPECT_NEAR(d[0], 4.5 - std::sqrt(1.25), 1e-5);
    EXPECT_NEAR(d[1], 4.5 + std::sqrt(1.25), 1e-5);
    EXPECT_NEAR(4 * q[0] + q[1], d[0] * q[0], 1e-5);
}

// The eigenvalues of a pair add up to the trace of inv(B) * A.
TEST(ComplexPairs, KeepTheirEigenvaluesInTriangularForm)
{
    using T = vok_complex16;
    constexpr i64 n = 7;
    auto a = random_values<T>(n * n, 1), b = random_values<T>(n * n, 2), quotient = a;
    for (i64 j = 0; j < n; ++j) {
        // gghrd needs a triangular B, so everything below the diagonal is cleared. The 4s on the
        // diagonal keep B invertible.
        b[size_t(j * (n + 1))] = T(4);
        std::fill_n(&b[size_t(j * (n + 1))] + 1, n - 1 - j, T(0));
    }
    // The quotient has to be formed now, as the reduction below overwrites both a and b.
    core::trsm('L', 'U', 'N', 'N', n, n, T(1), b.data(), n, quotient.data(), n);
    std::vector<T> alpha(n), beta(n), work(64 * n);
    std::vector<Real<T>> real_work(n);
    T unused;
    i64 info = -1;
    threaded::gghrd('N', 'N', n, 1, n, a.data(), n, b.data(), n, &unused, 1, &unused, 1, &info);
    ASSERT_EQ(info, 0);
    threaded::hgeqz('E', 'N', 'N', n, 1, n, a.data(), n, b.data(), n, alpha.data(), beta.data(), &unused, 1, &unused, 1,
                    work.data(), i64(work.size()), real_work.data(), &info);
    ASSERT_EQ(info, 0);
    T difference = 0;
    // The eigenvalues come in no particular order, so a single term means nothing; only the whole
    // sum has to vanish.
    for (size_t i = 0; i < n; ++i) difference += alpha[i] / beta[i] - quotient[i * (n + 1)];
    EXPECT_NEAR(std::abs(difference), 0, 1e-5);
}

TYPED_TEST(LapackEntries, InvertTriangles)
{
    using T = TypeParam;
    // The larger one is inverted in blocks.
    for (const i64 n : {9, 300})
        for (const char uplo : {'u', 'L'})
            for (const char diag : {'n', 'U'}) {
                auto a = random_values<T>(n * n);
                // Small entries beside a diagonal of 3 keep the triangle well away from singular.
                // With diag 'U' the stored 3 must be ignored and taken for 1.
                for (T& entry : a) entry /= Real<T>(n);
                for (i64 i = 0; i < n; ++i) a[size_t(i * (n + 1))] = T(3);
                const auto before = a;
                std::vector<T> x = random_values<T>(n, 5), expected = x;
                i64 info = -1;
                threaded::trtri(uplo, diag, n, a.data(), n, &info);
                EXPECT_EQ(info, 0);
                // a now holds the inverse, so multiplying by it and then by the original has to
                // give x back.
                core::trmv(uplo, 'N', diag, n, a.data(), n, x.data(), 1);
                core::trmv(uplo, 'N', diag, n, before.data(), n, x.data(), 1);
                expect_near(x, expected, tolerance<T>(n));
            }

    constexpr i64 n = 9;
    auto a = random_values<T>(n * n);
    // Position 4 is the first zero, as -0.0 counts as one, and position 7 comes later. The NaN at
    // position 2 is not a zero and must not be reported.
    a[3 * (n + 1)] = T(-0.0);
    a[6 * (n + 1)] = T(0);
    a[1 * (n + 1)] = nan_value<T>();
    const auto before = a;
    i64 info = -1;
    threaded::trtri('U', 'N', n, a.data(), n, &info);
    EXPECT_EQ(info, 4);
    // Nothing may be written before the zero is found. The bytes are compared because NaN differs
    // from itself and -0.0 equals 0.
    EXPECT_EQ(std::memcmp(a.data(), before.data(), sizeof(T) * n * n), 0);

    // The first three rows have several bad arguments, and the first one in the list has to be
    // reported. In the last row the order 0 is valid, but the leading dimension has to be at least
    // 1.
    const struct {
        char uplo, diag;
        i64 n, lda, info;
    } wrong[] = {{'x', 'x', -1, 0, -1}, {'L', 'x', -1, 0, -2}, {'L', 'N', -1, 0, -3}, {'L', 'N', 0, 0, -5}};
    for (const auto& w : wrong) {
        threaded::trtri(w.uplo, w.diag, w.n, a.data(), w.lda, &info);
        EXPECT_EQ(info, w.info);
        EXPECT_NE(this->reports().find("argument " + std::to_string(-w.info)), std::string::npos);
    }
}

// Some steps, and then the rest on what they leave, have to give what all steps give.
TYPED_TEST(LapackEntries, FactorWithoutInterchangesInSteps)
{
    using T = TypeParam;
    constexpr i64 m = 50, n = 45, k = 13;
    auto a = random_values<T>(m * n);
    // Without interchanges the pivots have to be large by themselves.
    for (i64 i = 0; i < n; ++i) a[size_t(i * (m + 1))] = T(100);
    auto whole = a, steps = a;
    i64 info = -1;
    threaded::getrfnpi(m, n, n, whole.data(), m, &info);
    EXPECT_EQ(info, 0);
    threaded::getrfnpi(m, n, k, steps.data(), m, &info);
    // The rest starts at row and column 13 and keeps the leading dimension m. It has only 32
    // columns, so the 45 steps asked for have to stop there.
    threaded::getrfnpi(m - k, n - k, n, &steps[k * (m + 1)], m, &info);
    expect_near(steps, whole, 100 * tolerance<T>(n));
    threaded::getrfnpi(m, n, 0, a.data(), m, &info);
    EXPECT_EQ(info, 0);
}

TYPED_TEST(LapackEntries, SayWhenThereIsNoKernel)
{
    using T = TypeParam;
    T a = 0, work = 0;
    i64 info = 0;
    // info is reset so that the next check can't pass on an old status, and reports() empties the
    // text for the same reason.
    const auto expect_report = [&](const char* routine) {
        EXPECT_EQ(info, -1003) << routine;
        EXPECT_NE(this->reports().find(routine), std::string::npos);
        info = 0;
    };
    threaded::dttrsb('c', 1, 1, &a, &a, &a, &a, 1, &info);
    expect_report("DTTRSB");
    threaded::laspf('U', nullptr, nullptr, nullptr, &a, nullptr, nullptr, nullptr, &info);
    expect_report("LASPF");
    threaded::laspf('t', nullptr, nullptr, nullptr, &a, nullptr, nullptr, nullptr, &info);
    EXPECT_EQ(info, 1);

    // The query answers 37 or 27, but a length of 26 still gets as far as the missing kernel,
    // while 25 is refused as a bad argument.
    const auto gbbrdm = [&](i64 lwork) {
        threaded::gbbrdm('N', nullptr, 10, 8, 0, 2, 1, &a, 10, &a, 1, &a, 1, &a, 1, &work, lwork, &info);
    };
    gbbrdm(-1);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(work, is_complex<T> ? T(37) : T(27));
    gbbrdm(26);
    expect_report("GBBRDM");
    gbbrdm(25);
    EXPECT_EQ(info, -16);
    EXPECT_NE(this->reports().find("argument 16"), std::string::npos);

    // These have no status.
    const auto expect_mention = [&](const char* routine) {
        EXPECT_NE(this->reports().find(routine), std::string::npos) << routine;
    };
    threaded::spffrt2(&a);
    expect_mention("SPFFRT2");
    threaded::spffrtx(&a);
    expect_mention("SPFFRTX");
    threaded::laeh2(&a);
    expect_mention("LAEH2");
    if constexpr (is_complex<T>) {
        threaded::lahpf('U', nullptr, nullptr, nullptr, &a, nullptr, nullptr, nullptr, &info);
        expect_report("LAHPF");
        threaded::gghrd_applycr(&a);
        expect_mention("GGHRD_APPLYCR");
        threaded::hgeqz_applycr(&a);
        expect_mention("HGEQZ_APPLYCR");
    } else {
        const auto lasinc = [&](i64 size) {
            threaded::lasinc(nullptr, nullptr, 1, 1, 1, size, &a, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                             nullptr, nullptr, nullptr, nullptr);
        };
        // Size 0 leaves nothing to do, so no kernel is missed and nothing may be printed.
        lasinc(0);
        EXPECT_EQ(this->reports(), "");
        lasinc(1);
        expect_mention("LASINC");
        threaded::lasr3_csd('L', 'V', 'F', 2, 1, 1, &a, 1, &a, 2, &a, nullptr, nullptr);
        expect_mention("LASR3_CSD");
    }
}

}  // namespace
}  // namespace vok::test
