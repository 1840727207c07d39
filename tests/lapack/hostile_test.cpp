// Inputs that the routines weren't written for: matrices that end with the memory or can't be written, entries
// at the ends of the range, NaNs.
#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include <array>
#include <chrono>
#include <functional>

#include "batch_calls.hpp"
#include "core/testing.h"
#include "guarded.hpp"
#include "layer/lapack/threaded.hpp"
#include "layer/parallel/crew.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Gives each test a workspace that is large enough for the reference calls, and an info that
// starts at 7, so that a routine which doesn't set it is noticed. The members depend on T, so the
// tests reach them through this.
template <class T> class Hostile : public testing::Test {
protected:
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }

    static constexpr bool single = std::is_same_v<Real<T>, float>;
    static constexpr i64 lwork = 100'000;
    std::vector<T> work = std::vector<T>(lwork);
    i64 info = 7;
};
TYPED_TEST_SUITE(Hostile, ValueTypes);

// Their rows reach the kernels for vectors from inside LAPACK.
TYPED_TEST(Hostile, NothingIsReadBeyondAMatrix)
{
    using T = TypeParam;
    for (const i64 n : {3, 4, 7, 40, 400}) {
        const auto values = random_values<T>(n * n);
        std::vector<Real<T>> d(size_t(n + 1)), e = d;
        std::vector<T> tau(d.size());
        // The guarded copy lives until the end of the statement, thus for the whole call. Its last
        // entry is the last of the readable memory, so one read too many ends the test.
        threaded::gelqf(n, n, Guarded<T>(values).data(), n, tau.data(), this->work.data(), this->lwork, &this->info);
        EXPECT_EQ(this->info, 0);
        // The reduction has n - 1 reflectors, and tau is guarded at exactly that length.
        tau.resize(size_t(n - 1));
        threaded::sytrd('U', n, Guarded<T>(values).data(), n, d.data(), e.data(), Guarded<T>(tau).data(),
                        this->work.data(), this->lwork, &this->info);
        EXPECT_EQ(this->info, 0);
        // The reduction keeps the trace.
        Real<T> trace = 0;
        // The tridiagonal matrix comes from a unitary similarity, so its diagonal d has the same
        // sum as that of the input. The differences are added up and must come to nearly zero.
        for (i64 j = 0; j < n; ++j) trace += std::real(values[size_t(j + j * n)]) - d[size_t(j)];
        EXPECT_NEAR(trace, 0, tolerance<T>(4 * n));
        // The random values are taken for a Cholesky factor. Its inverse isn't looked at, only
        // that the call succeeds within the memory.
        core::potri('U', n, Guarded<T>(values).data(), n, &this->info);
        EXPECT_EQ(this->info, 0);
    }
}

// Other threads of the program may be reading them.
TYPED_TEST(Hostile, ReflectorsAreOnlyRead)
{
    using T = TypeParam;
    using Factor = void(i64, i64, T*, i64, T*, T*, i64, i64*);
    using Apply = void(char, char, i64, i64, i64, const T*, i64, const T*, T*, i64, T*, i64, i64*);
    // Each factorization goes with the routine that applies its reflectors, once as tested and
    // once as the core's reference.
    const struct {
        Factor* factor;
        Apply *apply, *reference;
    } routines[] = {{core::geqrf, threaded::ormqr, core::ormqr},
                    {core::gelqf, threaded::ormlq, core::ormlq},
                    {core::geqlf, threaded::ormql, core::ormql},
                    {core::gerqf, threaded::ormrq, core::ormrq}};
    T* const work = this->work.data();
    for (const auto& routine : routines)
        for (const auto& [order, across] : {std::pair<i64, i64>{5, 9}, {41, 9}, {41, 3}})
            for (const char side : {'L', 'R'})
                for (const char trans : {'N', is_complex<T> ? 'C' : 'T'}) {
                    // Q has the size of the side that it is applied to, so the matrix is order x
                    // across from the left and across x order from the right.
                    const i64 m = side == 'L' ? order : across, n = side == 'L' ? across : order;
                    // The size of tau is simply taken from a and is more than needed. The matrix
                    // to multiply is made again from the same values for each run below.
                    auto a = random_values<T>(order * order), tau = a, expected = random_values<T>(m * n, 2);
                    routine.factor(order, order, a.data(), order, tau.data(), work, this->lwork, &this->info);
                    routine.reference(side, trans, m, n, order, a.data(), order, tau.data(), expected.data(), m, work,
                                      this->lwork, &this->info);
                    // Pairs of threads and allocations: one thread, eight threads, and one thread
                    // whose allocations fail.
                    for (const auto& [threads, allocations] : {std::pair{1, -1}, {8, -1}, {1, 0}}) {
                        const ThreadCap cap(threads);
                        auto c = random_values<T>(m * n, 2);
                        vok_core_test_fail_allocations_after(allocations);
                        // The frozen copy can't be written. A routine that puts a 1 on the
                        // diagonal for a while and restores it later, as LAPACK's unblocked ones
                        // used to, would fail here. The workspace is guarded too, at the least
                        // length allowed, which is across for either side.
                        routine.apply(side, trans, m, n, order, Guarded<T>(a).frozen(), order, tau.data(), c.data(), m,
                                      Guarded<T>(std::vector<T>(across)).data(), across, &this->info);
                        vok_core_test_fail_allocations_after(-1);
                        EXPECT_EQ(this->info, 0);
                        expect_near(c, expected, tolerance<T>(order));
                    }
                }
}

TYPED_TEST(Hostile, TallFactorsAreOnlyRead)
{
    using T = TypeParam;
    constexpr i64 m = 12'000, n = 20;
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        auto a = random_values<T>(m * n);
        // Keeps the first column of A before the factorization overwrites it.
        std::vector<T> t(10'000), column(a.begin(), a.begin() + m), expected(m);
        threaded::getsqr(m, n, a.data(), m, t.data(), i64(t.size()), this->work.data(), this->lwork, &this->info);
        threaded::gemtsqr('L', is_complex<T> ? 'C' : 'T', m, 1, n, Guarded<T>(a).frozen(), m, t.data(), i64(t.size()),
                          column.data(), m, this->work.data(), this->lwork, &this->info);
        // Q' times the first column of A is the first column of R, which has one entry only. By
        // now a[0] holds that entry.
        expected[0] = a[0];
        expect_near(column, expected, tolerance<T>(m));
    }
}

// With several threads it is made up for, whether the machine is free or other calls have taken it.
TYPED_TEST(Hostile, AWorkspaceOfOneEntryIsNeverOverrun)
{
    using T = TypeParam;
    const ThreadCap cap(8);
    for (const i64 n : {7, 50, 120, 360}) {
        const auto a = random_values<T>(n * n);
        auto r = a, expected_q = a;
        std::vector<T> tau(n), expected_tau(n);
        // The reference runs in the core with the large workspace. Its result is kept as
        // expected_r before orgqr turns the same array into Q.
        core::geqrf(n, n, expected_q.data(), n, expected_tau.data(), this->work.data(), this->lwork, &this->info);
        const auto expected_r = expected_q;
        core::orgqr(n, n, n, expected_q.data(), n, expected_tau.data(), this->work.data(), this->lwork, &this->info);
        for (const bool busy : {false, true}) {
            SCOPED_TRACE(testing::Message() << "order " << n << (busy ? ", busy" : ""));
            // While it lives, the crew occupies eight threads in the busy round, so the call under
            // test may not get the threads it wants.
            const Crew others(busy ? 8 : 1, 1e12);
            // A second entry would lie beyond the memory, so writing one can't go unnoticed.
            const Guarded<T> one_entry(std::vector<T>(1));
            if (n >= 350) {  // smaller ones always run on one thread, where the kernel refuses it
                r = a;
                threaded::geqrf(n, n, r.data(), n, tau.data(), one_entry.data(), 1, &this->info);
                EXPECT_EQ(this->info, 0);
                expect_near(r, expected_r, tolerance<T>(10 * n));
            }
            // Each round starts from the reference factors, not from r, so that a failure of geqrf
            // doesn't spread to orgqr.
            auto q = expected_r;
            threaded::orgqr(n, n, n, q.data(), n, expected_tau.data(), one_entry.data(), 1, &this->info);
            EXPECT_EQ(this->info, 0);
            expect_near(q, expected_q, tolerance<T>(10 * n));
        }
    }
}

TYPED_TEST(Hostile, ReductionsOfPairsTakeAnyWorkspace)
{
    using T = TypeParam;
    // The calls here are for real types only, so the body is left out for complex ones.
    if constexpr (!is_complex<T>)
        for (const i64 n : {2, 33, 40, 128, 129})
            for (const i64 length : {i64(1), 76 * n, 6 * 32 * n}) {
                SCOPED_TRACE(testing::Message() << "order " << n << ", " << length);
                const auto before = random_values<T>(n * n, 1);
                // Most of these are copied from a only for their size. With 'I' the routine starts
                // q and z from the identity itself.
                auto a = before, b = random_values<T>(n * n, 2), q = a, z = a, qa = a, expected = a;
                // The reduction expects B to be upper triangular, so everything below the diagonal
                // is cleared.
                for (i64 j = 0; j < n; ++j) std::fill(&b[size_t(j * n)] + j + 1, b.data() + (j + 1) * n, T(0));
                core::gghd3('I', 'I', n, 1, n, a.data(), n, b.data(), n, q.data(), n, z.data(), n,
                            Guarded<T>(std::vector<T>(length)).data(), length, &this->info);
                EXPECT_EQ(this->info, 0);
                // A Hessenberg matrix has one diagonal below the main one. What lies further down
                // must be exactly zero, not just small.
                for (i64 j = 0; j < n; ++j)
                    for (i64 i = j + 2; i < n; ++i) EXPECT_EQ(a[size_t(i + j * n)], T(0));
                // Q H Z' has to be the matrix from before the reduction.
                core::gemm('N', 'N', n, n, n, T(1), q.data(), n, a.data(), n, T(0), qa.data(), n);
                core::gemm('N', 'T', n, n, n, T(1), qa.data(), n, z.data(), n, T(0), expected.data(), n);
                expect_near(expected, before, tolerance<T>(10 * n));
            }
}

TYPED_TEST(Hostile, TheWorkspaceAskedForIsEnoughWithNothingToDo)
{
    using T = TypeParam;
    T x[10] = {};
    i64 ipiv = 0, *const info = &this->info;
    const struct {
        const char* name;
        std::function<void(T* work, i64 lwork)> call;
    } cases[] = {
        {"geqlf", [&](T* work, i64 lwork) { core::geqlf(0, 5, x, 1, x, work, lwork, info); }},
        {"getri", [&](T* work, i64 lwork) { core::getri(0, x, 1, &ipiv, work, lwork, info); }},
        {"ormql", [&](T* work, i64 lwork) { threaded::ormql('L', 'N', 0, 5, 0, x, 1, x, x, 1, work, lwork, info); }},
        {"ormrq", [&](T* work, i64 lwork) { threaded::ormrq('R', 'N', 5, 0, 0, x, 1, x, x, 5, work, lwork, info); }},
        {"ormlq", [&](T* work, i64 lwork) { threaded::ormlq('R', 'N', 5, 2, 0, x, 1, x, x, 5, work, lwork, info); }},
    };
    for (const auto& [name, call] : cases)
        for (const i32 threads : thread_counts) {
            const ThreadCap cap(threads);
            // Uses exactly the length that the query answers. LAPACK wants at least 1, or the
            // length of the other side, even when there is nothing to do, so an answer of 0 would
            // then be refused by the routine itself.
            call(this->work.data(), -1);
            EXPECT_EQ(this->info, 0) << name;
            call(this->work.data(), i64(std::real(this->work[0])));
            EXPECT_EQ(this->info, 0) << name;
        }
}

TYPED_TEST(Hostile, NegativeSizesAreRefusedOnAnyNumberOfThreads)
{
    TypeParam x = 0;
    // The refusals are the negative positions of m, n and k in the argument list, after side and
    // trans.
    for (const i32 threads : thread_counts)
        for (const auto& [m, n, k, refusal] : {std::array<i64, 4>{-1, 1, 0, -3}, {1, -1, 0, -4}, {1, 1, -1, -5}}) {
            const ThreadCap cap(threads);
            threaded::ormqr('L', 'N', m, n, k, &x, 1, &x, &x, 1, this->work.data(), this->lwork, &this->info);
            EXPECT_EQ(this->info, refusal);
        }
}

// The sizes are worth threads. On one, the kernels answer themselves.
TYPED_TEST(Hostile, RefusedMatricesStayAsTheyAreOnAnyNumberOfThreads)
{
    using T = TypeParam;
    constexpr i64 n = 360;
    const auto q = random_values<T>(n * n, 1), before = random_values<T>(n * n, 2);
    // a is filled only in the loop below. The cases capture it by reference and ask for its data
    // when they are called, so they see the current contents.
    std::vector<T> a, tau(n);
    std::vector<i64> ipiv(n);
    T *const work = this->work.data(), *const none = nullptr;
    const i64 lwork = this->lwork;
    i64* const info = &this->info;
    // Each case has one wrong argument, and the refusal is its negated position. A workspace of
    // length 0 is refused although the matrix is fine, and a leading dimension of 0 even for an
    // empty matrix.
    const struct {
        std::function<void()> call;
        i64 refusal;
    } cases[] = {
        {[&] { threaded::getrf(-n, n, a.data(), n, ipiv.data(), info); }, -1},
        {[&] { threaded::getrf(n, n, a.data(), n - 1, ipiv.data(), info); }, -4},
        {[&] { threaded::potrf('X', n, a.data(), n, info); }, -1},
        {[&] { threaded::potrf('U', n, a.data(), n - 1, info); }, -4},
        {[&] { threaded::geqrf(n, n, a.data(), n - 1, tau.data(), work, lwork, info); }, -4},
        {[&] { threaded::gelqf(n, n, a.data(), n - 1, tau.data(), work, lwork, info); }, -4},
        {[&] { threaded::geqrf(n, n, a.data(), n, tau.data(), none, 0, info); }, -7},
        {[&] { threaded::gelqf(n, n, a.data(), n, tau.data(), none, 0, info); }, -7},
        {[&] { threaded::orgqr(n, n, n, a.data(), n, tau.data(), none, 0, info); }, -8},
        {[&] { threaded::ormqr('L', 'N', n, n, n, q.data(), n, tau.data(), a.data(), n, none, 0, info); }, -12},
        {[&] { threaded::orgqr(n, -n, 0, a.data(), n, tau.data(), work, lwork, info); }, -2},
        {[&] { threaded::orgqr(n, n, n, a.data(), n - 1, tau.data(), work, lwork, info); }, -5},
        {[&] { threaded::orgqr(0, 0, 0, a.data(), 0, tau.data(), work, lwork, info); }, -5},
        {[&] { threaded::ormqr('L', 'X', n, n, n, q.data(), n, tau.data(), a.data(), n, work, lwork, info); }, -2},
        {[&] { threaded::ormlq('L', 'N', n, n, n, q.data(), n, tau.data(), a.data(), n - 1, work, lwork, info); }, -10},
    };
    for (const i32 threads : thread_counts)
        for (size_t i = 0; i < std::size(cases); ++i) {
            SCOPED_TRACE(testing::Message() << "case " << i << ", " << threads << " threads");
            const ThreadCap cap(threads);
            // Restored before each case, so that one which writes to the matrix doesn't affect the
            // next.
            a = before;
            cases[i].call();
            EXPECT_EQ(*info, cases[i].refusal);
            EXPECT_TRUE(a == before);
        }
}

// Scaling a column of A scales that of R, and changes nothing else.
TYPED_TEST(Hostile, QrTakesColumnsOfAnySize)
{
    using T = TypeParam;
    constexpr i64 n = 360;
    const ThreadCap cap(8);
    // Factors the same random matrix with columns 1 and 2 scaled by powers of two, then takes the
    // scaling out of R again.
    const auto factor = [&](std::pair<int, int> exponents) {
        auto a = random_values<T>(n * n), tau = a;
        // Powers of two change only the exponents, so scaling there and back adds no rounding as
        // long as nothing leaves the range.
        const auto scale = [&](i64 j, i64 rows, int exponent) {
            for (i64 i = 0; i < rows; ++i) a[size_t(i + j * n)] *= std::ldexp(Real<T>(1), exponent);
        };
        scale(1, n, exponents.first);
        scale(2, n, exponents.second);
        threaded::geqrf(n, n, a.data(), n, tau.data(), this->work.data(), this->lwork, &this->info);
        // Column 1 of R has two entries and column 2 has three. The reflectors below them don't
        // depend on the scale and are left alone.
        scale(1, 2, -exponents.first);
        scale(2, 3, -exponents.second);
        a.resize(n * n / 2);  // the last columns are sensitive to rounding
        return a;
    };
    const auto expected = factor({0, 0});
    // In single precision the square of 2^100 overflows while that of 2^33 doesn't; in double
    // precision the same goes for 2^531 and 2^498.
    expect_near(factor(this->single ? std::pair{33, 100} : std::pair{498, 531}), expected, tolerance<T>(n));
    // At the other end the squares of 2^-95 and 2^-631 vanish, while those of 2^-50 and 2^-465 are
    // still normal numbers.
    expect_near(factor(this->single ? std::pair{-50, -95} : std::pair{-465, -631}), expected, tolerance<T>(n));
}

// The call may find the machine busy, and then takes the core's road.
TYPED_TEST(Hostile, TheWorkspaceOfWideQrSuitsOneThreadToo)
{
    // A query has no need of the matrix or of tau, so both are null.
    TypeParam *const none = nullptr, shared, alone;
    const ThreadCap cap(8);
    threaded::geqrf(100, 8000, none, 100, none, &shared, -1, &this->info);
    core::geqrf(100, 8000, none, 100, none, &alone, -1, &this->info);
    EXPECT_GE(std::real(shared), std::real(alone));
}

TYPED_TEST(Hostile, LeastSquaresLeaveTheResidualBelowTheSolution)
{
    using T = TypeParam;
    const i64 one = 1;
    for (const auto& [m, n] : {std::pair<i64, i64>{3, 1}, {7, 5}, {20, 9}}) {
        auto a = random_values<T>(m * n, 1), b = random_values<T>(m, 2), a_again = a, expected = b;
        const i64 stride = m * n;
        core::gels('N', m, n, 1, a_again.data(), m, expected.data(), m, this->work.data(), this->lwork, &this->info);
        // The batch has one matrix, so the stride is never used to reach a second.
        batch::gels_batch_strided("N", &m, &n, &one, a.data(), &m, &stride, b.data(), &m, &m, &one, &this->info, 0);
        // Compares all m entries: the first n are the solution, and those below have to agree with
        // the core's as well.
        expect_near(b, expected, 10 * tolerance<T>(m));
    }
}

TYPED_TEST(Hostile, SmallSolvesOverflowNoSoonerThanDivisions)
{
    using T = TypeParam;
    using R = Real<T>;
    // The reciprocal of the first number overflows, and so does the square of the second.
    const R denormal = std::numeric_limits<R>::min() / 1024, big = std::ldexp(R(1), this->single ? 70 : 600);
    // Each u is a 2 x 2 upper triangle by columns. In the first system 1 / denormal would
    // overflow, though the quotient is 2. In the second, big - big * 1 = 0 has to come before the
    // division by 1 / big. In the third, dividing the row by its pivot first would give infinity
    // times 0, a NaN.
    const struct {
        std::vector<T> u, b, x;
    } systems[] = {{{denormal, 0, 0, 1}, {2 * denormal, 3}, {2, 3}},
                   {{1 / big, 0, big, 1}, {big, 1}, {0, 1}},
                   {{1 / big, 0, big, 1}, {1 / big, 0}, {1, 0}}};
    const i64 n = 2, stride = 4, one = 1;
    i64* const info = &this->info;
    for (auto [u, b, x] : systems) {
        auto of_packed = b, of_band = b;
        // The entry below the diagonal is 0, so the unit lower factor is the identity and only the
        // upper solve matters.
        batch::getrsnp_batch_strided("N", &n, &one, u.data(), &n, &stride, b.data(), &n, &n, &one, info, 0);
        EXPECT_EQ(b, x);
        // The same triangle in the other two storages. The first entry of the band is the unused
        // corner above the diagonal.
        const T packed[] = {u[0], u[2], u[3]}, band[] = {0, u[0], u[2], u[3]};
        core::tptrs('U', 'N', 'N', n, 1, packed, of_packed.data(), n, info);
        EXPECT_EQ(of_packed, x);
        core::tbtrs('U', 'N', 'N', n, 1, 1, band, 2, of_band.data(), n, info);
        EXPECT_EQ(of_band, x);
    }
}

// A product of factors whose sums are exact, so that each routine has to find the factors again. Every ninth pivot has
// a reciprocal that overflows.
TYPED_TEST(Hostile, FactorizationsTakeTinyPivots)
{
    using T = TypeParam;
    constexpr i64 n = 260, one = 1, stride = n * n;
    std::vector<T> lu(stride), a(stride);
    // Builds L and U in one array and adds up their product column by column.
    for (i64 j = 0; j < n; ++j) {
        const bool tiny = j % 9 == 4;
        // The multipliers are 0, 1/4 or 1/2, so the diagonal entry is the largest of its column
        // and no rows are interchanged. Routines with and without pivoting must therefore agree.
        // Above a tiny pivot the column is zero, or sums with ordinary numbers would swallow it.
        for (i64 i = 0; i < n; ++i) lu[size_t(i + j * n)] = i > j ? T(Real<T>(i % 3) / 4) : T(!tiny && i % 2);
        // An eighth of the smallest normal number has a reciprocal of 2^129 in single and 2^1025
        // in double precision, both out of range.
        lu[size_t(j + j * n)] = value<T>(1, 1) * (tiny ? std::numeric_limits<Real<T>>::min() / 8 : 1);
        for (i64 k = 0; k <= j; ++k)
            for (i64 i = k; i < n; ++i)
                a[size_t(i + j * n)] += (i == k ? T(1) : lu[size_t(i + k * n)]) * lu[size_t(k + j * n)];
    }
    std::vector<i64> ipiv(n);
    i64* const info = &this->info;
    const struct {
        const char* name;
        std::function<void(T*)> factor;
    } routines[] = {
        {"getrf", [&](T* x) { threaded::getrf(n, n, x, n, ipiv.data(), info); }},
        {"getf2", [&](T* x) { core::getf2(n, n, x, n, ipiv.data(), info); }},
        {"getrfnpi", [&](T* x) { threaded::getrfnpi(n, n, n, x, n, info); }},
        {"batch", [&](T* x) { batch::getrf_batch_strided(&n, &n, x, &n, &stride, ipiv.data(), &n, &one, info, 0); }},
        {"band",
         [&](T* x) {
             // The band is as wide as the whole matrix. gbtrf needs k further rows on top for fill
             // from interchanges, which makes 3 k + 1, or 778 here.
             constexpr i64 k = n - 1, ld = 3 * k + 1;
             std::vector<T> band(ld * n);
             // Entry i of column j belongs in row 2 k + i - j of the band, so a whole column can
             // be copied to the place of its first entry.
             for (i64 j = 0; j < n; ++j) std::copy_n(x + j * n, n, &band[size_t(2 * k - j + j * ld)]);
             core::gbtrf(n, n, k, k, band.data(), ld, ipiv.data(), info);
             for (i64 j = 0; j < n; ++j) std::copy_n(&band[size_t(2 * k - j + j * ld)], n, x + j * n);
         }},
    };
    for (const auto& [name, factor] : routines)
        for (const i32 threads : thread_counts) {
            const ThreadCap cap(threads);
            auto x = a;
            factor(x.data());
            EXPECT_EQ(this->info, 0) << name;
            // All sums are exact, so the factors have to be equal, not just near.
            EXPECT_TRUE(x == lu) << name << ", " << threads << " threads";
        }
}

// Comparisons with NaN are false, so a check for pivots that are zero or less wouldn't stop at
// one. Each storage has to name it all the same.
TYPED_TEST(Hostile, CholeskyNamesAPivotThatIsNotANumber)
{
    using T = TypeParam;
    i64* const info = &this->info;
    // Shared by the routines that store the matrix in another form, and cleared to n * n entries
    // before each call.
    std::vector<T> packed;
    const struct {
        const char* name;
        std::function<void(char uplo, i64 n, T* a)> factor;
    } routines[] = {
        {"potrf", [&](char uplo, i64 n, T* a) { threaded::potrf(uplo, n, a, n, info); }},
        {"potf2", [&](char uplo, i64 n, T* a) { core::potf2(uplo, n, a, n, info); }},
        {"packed",
         [&](char uplo, i64 n, T* a) {
             threaded::tppack(uplo, 'N', n, packed.data(), 1, 1, n, n, a, n, info);
             threaded::pptrf(uplo, n, packed.data(), info);
         }},
        {"band",
         [&](char uplo, i64 n, T* a) {
             // With n - 1 diagonals beside the main one the band holds the full triangle. Upper
             // columns end in the last row of the band, and column j starts at n - 1 - j; lower
             // columns start in the first row.
             for (i64 j = 0; j < n; ++j)
                 if (uplo == 'U')
                     std::copy_n(a + j * n, j + 1, &packed[size_t((j + 1) * (n - 1))]);
                 else
                     std::copy_n(a + j * (n + 1), n - j, &packed[size_t(j * n)]);
             core::pbtrf(uplo, n, n - 1, packed.data(), n, info);
         }},
        {"tridiagonal",
         [&](char, i64 n, T* a) {
             // Takes only the diagonal and the one below it, whatever the triangle asked for.
             std::vector<Real<T>> d;
             for (i64 j = 0; j < n; ++j) d.push_back(std::real(a[j * (n + 1)]));
             for (i64 j = 0; j < n - 1; ++j) packed[size_t(j)] = a[j * (n + 1) + 1];
             core::pttrf(n, d.data(), packed.data(), info);
         }},
    };
    for (const auto& [name, factor] : routines)
        for (const i32 threads : thread_counts)
            for (const char uplo : {'U', 'L'})
                for (const auto& [n, row, column] : {std::array<i64, 3>{1, 0, 0}, {9, 4, 4}, {300, 176, 175}}) {
                    const ThreadCap cap(threads);
                    std::vector<T> a(size_t(n * n), T(1));
                    // The large diagonal makes the matrix positive definite, so no other pivot can
                    // fail first.
                    for (i64 j = 0; j < n; ++j) a[size_t(j + j * n)] = T(Real<T>(n + 1));
                    // Set on both sides of the diagonal, so that either triangle contains it.
                    a[size_t(row + column * n)] = a[size_t(column + row * n)] = nan_value<T>();
                    packed.assign(a.size(), T(0));
                    factor(uplo, n, a.data());
                    EXPECT_EQ(this->info, row + 1) << name << " of order " << n;
                }
}

// LAPACK's own searches take seconds here, and some never end.
TYPED_TEST(Hostile, SearchesForEigenvaluesRefuseWhatIsNotFinite)
{
    using T = TypeParam;
    using R = Real<T>;
    constexpr i64 n = 300;
    const auto start = std::chrono::steady_clock::now();
    for (const R bad : {std::numeric_limits<R>::quiet_NaN(), std::numeric_limits<R>::infinity()}) {
        auto a = random_values<T>(n * n, 1), b = random_values<T>(n * n, 2);
        a[7 + n * 150] = bad;
        std::vector<T> alpha(n), beta(n), q(n * n), z(n * n);
        std::vector<R> d(n, R(1)), e(n, R(1)), of_values(n);
        T *const work = this->work.data(), *const h = a.data(), *const t = b.data();
        const i64 lwork = this->lwork;
        i64* const info = &this->info;
        // A refusal means a positive info and NaN among the values. It sets info back to 0, so
        // that the next routine has to report for itself.
        const auto refuses = [&](const char* name, const auto& value) {
            EXPECT_GT(*info, 0) << name;
            EXPECT_TRUE(std::isnan(std::real(value))) << name;
            *info = 0;
        };
        if constexpr (is_complex<T>) {
            core::hgeqz('S', 'I', 'I', n, 1, n, h, n, t, n, alpha.data(), beta.data(), q.data(), n, z.data(), n, work,
                        lwork, of_values.data(), info);
            refuses("hgeqz", alpha[0]);
        } else {
            std::vector<T> im(n);
            core::hgeqz('S', 'I', 'I', n, 1, n, h, n, t, n, alpha.data(), im.data(), beta.data(), q.data(), n, z.data(),
                        n, work, lwork, info);
            refuses("hgeqz", alpha[0]);
            core::hseqr('S', 'I', n, 1, n, h, n, alpha.data(), im.data(), z.data(), n, work, lwork, info);
            refuses("hseqr", alpha[n - 1]);
            // The off-diagonal entry alone is bad here, and the eigenvalues have to show it.
            e[3] = bad;
            core::steqr('I', n, d.data(), e.data(), z.data(), n, work, info);
            refuses("steqr", d[0]);
            for (T* const matrix : {h, t}) {
                // The searches before have overwritten both matrices, so they are filled again,
                // and then the bad entry goes into the last place of A in one round and of B in
                // the other.
                std::copy_n(random_values<T>(n * n, 3).data(), n * n, h);
                std::copy_n(random_values<T>(n * n, 4).data(), n * n, t);
                matrix[n * n - 1] = bad;
                threaded::ggev('N', 'V', n, h, n, t, n, alpha.data(), im.data(), beta.data(), q.data(), n, z.data(), n,
                               work, lwork, info);
                refuses("ggev", beta[0]);
            }
            // Balancing takes a triangular pair apart, and leaves nothing to search.
            std::vector<T> one{T(bad)}, other{T(1)};
            threaded::ggev('N', 'V', 1, one.data(), 1, other.data(), 1, alpha.data(), im.data(), beta.data(), q.data(),
                           1, z.data(), 1, work, lwork, info);
            refuses("ggev of one row", beta[0]);
        }
    }
    // One limit for all searches with both bad values, so that one which goes on iterating fails
    // the test.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

// The entry above the diagonal times the first unknown overflows, unless tfactor comes first.
TEST(HostileSolve, TheTriangleIsScaledBeforeItMultiplies)
{
    using T = std::complex<double>;
    // Multiplied by tfactor, the entries of the triangle become 1. Then x is 2^200 and -2^200, and
    // scale tells that the system was solved for 2^900 times the right side. Unscaled, the product
    // would be 2^1100, beyond double precision.
    const double big = 0x1p900, tfactor = 1 / big, colnorm[] = {0, 1};
    const T a[] = {big, 0, big, big}, shift = 0;
    std::vector<T> x{0x1p200, 0};
    double scale = 0;
    threaded::latrsm_uxny('C', 2, 1, a, 2, x.data(), 2, &scale, colnorm, &shift, 1e-300, tfactor);
    EXPECT_EQ(scale, big);
    EXPECT_EQ(x, (std::vector<T>{0x1p200, -0x1p200}));
}

TEST(HostileRotations, RefusedMatricesStayAsTheyAre)
{
    constexpr i64 n = 200, k = 8;
    // Every rotation turns by 45 degrees, so a matrix that was worked on wouldn't stay as it is.
    const std::vector<double> cs(2 * k * n, std::sqrt(0.5));
    const auto before = random_values<double>(n * n);
    auto a = before;
    // The leading dimension is one less than the number of rows, which has to be refused before
    // anything is written.
    threaded::lasr3('R', 'V', 'F', n, n, k, cs.data(), n, a.data(), n - 1, static_cast<double*>(nullptr), nullptr,
                    nullptr);
    EXPECT_TRUE(a == before);
}

TEST(HostileRotations, AnInfinityStaysWhereNothingTurnsIt)
{
    for (const auto& [m, n, k] : {std::array<i64, 3>{9, 12, 5}, {6000, 20, 96}})
        for (const char direct : {'F', 'B'}) {
            std::vector<double> cs(size_t(2 * k * n), 0.0);
            // Each of the k sequences has 2 n entries, n ones and then n zeros: cosines of 1 and
            // sines of 0, which turn nothing.
            for (i64 j = 0; j < k; ++j) std::fill_n(&cs[size_t(2 * j * n)], n, 1.0);
            auto before = random_values<double>(m * n);
            // Computing c x + s y for such a rotation would multiply infinity by 0 and leave a NaN
            // in the neighbouring column. The entries are in the first column, in column 5 and in
            // the last.
            before[size_t(3 + 5 * m)] = before[1] = before.back() = std::numeric_limits<double>::infinity();
            auto a = before;
            threaded::lasr3('R', 'V', direct, m, n, k, cs.data(), n, a.data(), m, static_cast<double*>(nullptr),
                            nullptr, nullptr);
            // NaN is unequal to everything, so a single one makes this fail.
            EXPECT_TRUE(a == before);
        }
}

}  // namespace
}  // namespace vok::test
