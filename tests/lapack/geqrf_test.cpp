// QR, LQ and their panel forms: the reflectors applied to R have to give the matrix again.
#include <vok/core_lapack.h>

#include "core/testing.h"
#include "layer/lapack/geqrf.hpp"
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// H1 H2 .. Hk R, out of what geqrf leaves in place of the matrix.
template <class T>
std::vector<T> from_factors(i64 m, i64 n, const std::vector<T>& factors, i64 lda, const std::vector<T>& tau)
{
    // Works on a copy, because the reflectors are still read from below the diagonal of factors
    // while that part of the copy is cleared to leave R.
    std::vector<T> a = factors;
    for (i64 j = 0; j < n; ++j)
        for (i64 i = j + 1; i < m; ++i) a[size_t(i + j * lda)] = 0;
    // The last reflector stands next to R in the product, so it is applied first. For 7 x 5, k
    // runs from 4 down to 0.
    for (i64 k = std::min(m, n) - 1; k >= 0; --k) {
        const T* const v = &factors[size_t(k * lda)];
        // Columns left of k still hold zeros from row k downwards at this point, so the reflector
        // wouldn't change them.
        for (i64 j = k; j < n; ++j) {
            T* const column = &a[size_t(j * lda)];
            // The first entry of v is an implied 1. What is stored in its place is the diagonal of
            // R, so v[k] must not be used.
            T sum = column[k];
            for (i64 i = k + 1; i < m; ++i) sum += conjugate(v[i]) * column[i];
            sum *= tau[size_t(k)];
            column[k] -= sum;
            for (i64 i = k + 1; i < m; ++i) column[i] -= v[i] * sum;
        }
    }
    return a;
}

// The conjugate transpose for complex types, packed with leading dimension n. Rows of the input
// below m are dropped.
template <class T> std::vector<T> transposed(i64 m, i64 n, const std::vector<T>& a, i64 lda)
{
    std::vector<T> result(size_t(m * n));
    for (i64 j = 0; j < n; ++j)
        for (i64 i = 0; i < m; ++i) result[size_t(j + i * n)] = conjugate(a[size_t(i + j * lda)]);
    return result;
}

template <class T> class Geqrf : public testing::Test {
protected:
    // The setting outlives a test, so one that ends early must not leave failing allocations to
    // the next.
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }
};
TYPED_TEST_SUITE(Geqrf, ValueTypes);

constexpr std::pair<i64, i64> shapes[] = {{360, 360}, {60, 90}, {40, 700}, {2, 700}, {7, 5}};

TYPED_TEST(Geqrf, FactorsAnyShape)
{
    using T = TypeParam;
    for (const auto& [m, n] : shapes)
        for (const i32 threads : thread_counts)
            for (const i64 failing : {-1, 0, 1, 2}) {
                SCOPED_TRACE(testing::Message() << m << " x " << n << ", " << threads << " threads, " << failing);
                // The runs with failing allocations are made for eight threads only.
                if (failing >= 0 && threads != 8) continue;
                const ThreadCap cap(threads);
                // One row more than the matrix has, filled with random values that must come
                // through unchanged.
                const i64 lda = m + 1;
                const auto a = random_values<T>(lda * n);
                auto factors = a;
                // An entry of tau that is never written stays NaN and spoils the product below.
                std::vector<T> tau(size_t(std::min(m, n)), nan_value<T>()), work(1);
                i64 info = -1;
                // A length of -1 only asks for the workspace: the answer comes back in work[0], as
                // a number of type T.
                threaded::geqrf(m, n, factors.data(), lda, tau.data(), work.data(), -1, &info);
                EXPECT_EQ(info, 0);
                // With the workspace asked for, or the least that is allowed.
                work.resize(failing < 0 ? size_t(std::real(work[0])) : size_t(n));
                vok_core_test_fail_allocations_after(failing);
                threaded::geqrf(m, n, factors.data(), lda, tau.data(), work.data(), i64(work.size()), &info);
                vok_core_test_fail_allocations_after(-1);
                EXPECT_EQ(info, 0);
                auto again = from_factors(m, n, factors, lda, tau);
                // Row m isn't part of the product. It takes what geqrf left there, so that
                // comparing whole vectors also finds a write below the matrix.
                for (i64 j = 0; j < n; ++j) again[size_t(m + j * lda)] = factors[size_t(m + j * lda)];
                expect_near(again, a, 4 * tolerance<T>(m));
            }
}

// The threaded road by itself, which small matrices don't take otherwise.
TYPED_TEST(Geqrf, FactorsInBlocksOfAnyShape)
{
    using T = TypeParam;
    for (const auto& [m, n] : {std::pair<i64, i64>{100, 100}, {200, 70}, {70, 200}, {9000, 30}, {10, 900}}) {
        SCOPED_TRACE(testing::Message() << m << " x " << n);
        // None of the orders here is a multiple of 16: 100 is 6 * 16 + 4, and 10 is less than one
        // block.
        const i64 order = std::min(m, n), nb = 16;
        const auto a = random_values<T>(m * n);
        auto factors = a;
        // As with tau, the NaNs in t show up in the result if a part is used before it is set.
        std::vector<T> tau(size_t(order), nan_value<T>()), t(size_t(nb * order), nan_value<T>());
        EXPECT_TRUE((lapack::QrBlocks<T>{m, n, factors.data(), m, tau.data(), t.data(), 8, {order, n, nb}}.factor()));
        expect_near(from_factors(m, n, factors, m, tau), a, 4 * tolerance<T>(m));
    }
}

TYPED_TEST(Geqrf, FactorsFromTheRight)
{
    using T = TypeParam;
    // The shape 0 x 5 has a leading dimension of 1, so its five entries all lie below the matrix
    // and none may change.
    for (const auto& [m, n] : {std::pair<i64, i64>{200, 200}, {61, 400}, {300, 70}, {20, 30}, {0, 5}})
        for (const bool memory : {true, false}) {
            const i64 lda = m + 1;
            const auto a = random_values<T>(lda * n);
            auto factors = a;
            std::vector<T> tau(size_t(std::min(m, n)), nan_value<T>()), work(1);
            i64 info = -1;
            threaded::gelqf(m, n, factors.data(), lda, tau.data(), work.data(), -1, &info);
            work.resize(size_t(std::real(work[0])));
            vok_core_test_fail_allocations_after(memory ? -1 : 0);
            threaded::gelqf(m, n, factors.data(), lda, tau.data(), work.data(), i64(work.size()), &info);
            vok_core_test_fail_allocations_after(-1);
            EXPECT_EQ(info, 0);
            // If A = L Q, then A' = Q' L', which is a QR factorization. Transposing turns the
            // reflectors stored in rows into columns, and from_factors can check them with m and n
            // exchanged.
            expect_near(from_factors(n, m, transposed(m, n, factors, lda), n, tau), transposed(m, n, a, lda),
                        4 * tolerance<T>(n));
            for (i64 j = 0; j < n; ++j) EXPECT_EQ(factors[size_t(m + j * lda)], a[size_t(m + j * lda)]);
        }
}

// Applies the block reflector of a panel to the matrix that it came from: all but the triangle must vanish.
TYPED_TEST(Geqrf, FactorsPanels)
{
    using T = TypeParam;
    for (const auto& [m, n] : {std::pair<i64, i64>{6000, 45}, {2500, 300}, {100, 30}, {10, 25}, {1, 1}}) {
        SCOPED_TRACE(testing::Message() << m << " x " << n);
        const i64 order = std::min(m, n), ldt = n + 1;
        const auto a = random_values<T>(m * n);
        // Applying the reflector takes n * order entries from the left and m * order from the
        // right. As order is at most n, (m + n) * n holds either.
        std::vector<T> tau(static_cast<size_t>(order)), t(size_t(ldt * n)), work(size_t((m + n) * n));
        const Real<T> smallest_square = 0;
        i64 info = -1;

        // One copy is factored, while the other has the resulting block reflector applied to it.
        // Both must end with the same triangle.
        auto factors = a, triangle = a;
        threaded::geqrf_pf(m, n, factors.data(), m, tau.data(), t.data(), ldt, work.data(), &smallest_square, &info);
        EXPECT_EQ(info, 0);
        expect_near(from_factors(m, n, factors, m, tau), a, 4 * tolerance<T>(m));
        // From the left, Q' A = R. This tests t as well, which from_factors doesn't look at.
        core::larfb('L', 'C', 'F', 'C', m, n, order, factors.data(), m, t.data(), ldt, triangle.data(), m, work.data(),
                    n);
        // Clears the reflectors, so that R alone is left for the comparison. For 10 x 25 the range
        // is empty from column 9 on, since min(m, j + 1) is then m.
        for (i64 j = 0; j < n; ++j)
            std::fill(factors.begin() + j * m + std::min(m, j + 1), factors.begin() + (j + 1) * m, T(0));
        expect_near(triangle, factors, 4 * tolerance<T>(m));

        factors = triangle = a;
        // This panel and the next get no workspace at all and still have to succeed.
        threaded::geqlf_pf(m, n, factors.data(), m, tau.data(), t.data(), ldt, static_cast<T*>(nullptr), 0, &info);
        EXPECT_EQ(info, 0);
        // QL keeps its reflectors in the last columns. For 10 x 25 they begin at column 15; for
        // tall panels the offset is 0.
        core::larfb('L', 'C', 'B', 'C', m, n, order, &factors[size_t((n - order) * m)], m, t.data(), ldt,
                    triangle.data(), m, work.data(), n);
        // The triangle sits at the bottom right, so column j has m - n + j entries above it to
        // clear. For 100 x 30 that is 70 in column 0; for 10 x 25 it is none up to column 15 and
        // five in column 20.
        for (i64 j = 0; j < n; ++j) std::fill_n(&factors[size_t(j * m)], std::clamp<i64>(m - n + j, 0, m), T(0));
        expect_near(triangle, factors, 4 * tolerance<T>(m));

        factors = triangle = a;
        threaded::gelqf_pf(m, n, factors.data(), m, tau.data(), t.data(), ldt, static_cast<T*>(nullptr), 0, &info);
        EXPECT_EQ(info, 0);
        // A = L Q here, so the reflectors are applied from the right and lie in rows. What has to
        // vanish is the part above the diagonal.
        core::larfb('R', 'N', 'F', 'R', m, n, order, factors.data(), m, t.data(), ldt, triangle.data(), m, work.data(),
                    m);
        for (i64 j = 0; j < n; ++j) std::fill_n(&factors[size_t(j * m)], std::min(j, m), T(0));
        expect_near(triangle, factors, 4 * tolerance<T>(m));

        factors = a;
        // This form gives neither t nor info, so only the product of its factors is checked.
        threaded::geqrf_pfnr(m, n, factors.data(), m, tau.data(), work.data());
        expect_near(from_factors(m, n, factors, m, tau), a, 4 * tolerance<T>(m));
    }
}

TYPED_TEST(Geqrf, PanelsOfOtherFormsCheckTheirArguments)
{
    using T = TypeParam;
    T none, work = 0;
    i64 info;
    // The refused cases must come before the accepted ones, because work is never reset and is
    // expected to be still 0 after a refusal. Where several arguments are wrong, the first is
    // named, and lda has to be at least 1 even without rows.
    const struct {
        i64 m, n, lda, info;
    } cases[] = {{-1, -1, 1, -1}, {3, -1, 3, -2}, {3, 3, 2, -4}, {0, 3, 0, -4}, {0, 3, 1, 0}, {50, 20, 50, 0}};
    for (const auto& c : cases) {
        threaded::geqlf_pf(c.m, c.n, &none, c.lda, &none, &none, 1, &work, -1, &info);
        EXPECT_EQ(info, c.info);
        EXPECT_EQ(work, c.info == 0 ? T(Real<T>(c.n)) : T(0));
    }
    // For the 40 x 10 panel real types need 40 entries, and complex ones 10 more.
    threaded::gelqf_pf(40, 10, &none, 40, &none, &none, 1, &work, -1, &info);
    EXPECT_EQ(work, is_complex<T> ? T(50) : T(40));
}

// Columns of zeros, and columns whose squares overflow or vanish, which need another way to their length.
TYPED_TEST(Geqrf, QrPanelsTakeAnyScale)
{
    using T = TypeParam;
    constexpr i64 m = 300, n = 20;
    const Real<T> huge = std::numeric_limits<Real<T>>::max() / 1000, tiny = std::numeric_limits<Real<T>>::min() * 1000;
    for (const Real<T> scale : {huge, tiny}) {
        auto a = random_values<T>(m * n);
        // A column of zeros has no length to divide by, and scaling leaves it zero.
        std::fill_n(&a[5 * m], m, T(0));
        for (T& entry : a) entry *= scale;
        auto factors = a;
        std::vector<T> tau(n), t(n * n);
        EXPECT_TRUE(lapack::QrPanel<T>(m, n, factors.data(), m, t.data(), n, 3).factor(tau.data()));
        auto again = from_factors(m, n, factors, m, tau);
        // Both sides are divided by the scale again, so that entries of the original size are
        // compared at either end of the range.
        for (T& entry : again) entry /= scale;
        for (T& entry : a) entry /= scale;
        expect_near(again, a, 4 * tolerance<T>(m));
    }
}

}  // namespace
}  // namespace vok::test
