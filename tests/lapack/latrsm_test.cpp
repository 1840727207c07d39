// Scaled triangular solves: the residual must be small even where a plain solve would overflow.
#include <vok/core_blas.h>

#include "common/scalar.hpp"
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

using Wide = std::complex<long double>;

// Builds a random upper triangle with one shift for each right-hand side, solves through
// threaded::latrsm_uxny and multiplies each solution back. No reference solution is involved: the
// residual against scale times the right-hand side decides, so a scale that was lowered to avoid
// overflow is judged by the same rule as a scale of 1.
template <class T> class Latrsm : public testing::Test {
protected:
    using R = Real<T>;

    // A diagonal of 1 is a switch as well as a factor: it adds 4 to each diagonal entry and keeps
    // the shifts, while another value multiplies the diagonal and turns the shifts off.
    struct System {
        i64 n, nrhs;
        R tfactor = 1, diagonal = 1, size = 1;
    };

    static void check(char trans, const System& system)
    {
        const auto [n, nrhs, tfactor, diagonal, size] = system;
        SCOPED_TRACE(testing::Message() << trans << " n " << n << " nrhs " << nrhs << " tfactor " << tfactor
                                        << " diagonal " << diagonal << " size " << size);
        const i64 lda = n + 2, ldx = n + 1;
        const R diagmin = std::numeric_limits<R>::min();
        auto a = random_values<T>(lda * n, 1), b = random_values<T>(ldx * nrhs, 2);
        const auto shift = random_values<T>(nrhs, 3);
        std::vector<T> no_shift(size_t(nrhs), T(0));
        // A shift is subtracted from the diagonal, so beside pivots near 1e-3 it would decide
        // their size by itself.
        const auto& shifts = diagonal == 1 ? shift : no_shift;
        for (T& value : b) value *= size;
        // NaN makes a scale that the solve leaves unwritten fail the checks below, also for an
        // empty system.
        std::vector<R> colnorm(static_cast<size_t>(n)), scale(size_t(nrhs), std::numeric_limits<R>::quiet_NaN());
        for (i64 j = 0; j < n; ++j) {
            T& entry = a[size_t(j * (lda + 1))];
            entry = diagonal == 1 ? entry + T(R(4)) : entry * diagonal;
            for (i64 i = 0; i < j; ++i) colnorm[size_t(j)] += magnitude(a[size_t(i + j * lda)]);
        }
        // The sums cover the entries above the diagonal. Raising them to at least the last one
        // turns them into upper bounds, so the solve must do with norms that may be too large.
        for (R& norm : colnorm) norm = std::max(norm, colnorm.back());
        auto x = b;
        threaded::latrsm_uxny(trans, n, nrhs, a.data(), lda, x.data(), ldx, scale.data(), colnorm.data(), shifts.data(),
                              diagmin, tfactor);

        // What is not N is checked as the conjugate transpose, T included.
        const bool plain = trans == 'N' || trans == 'n';
        for (i64 c = 0; c < nrhs; ++c) {
            // The system's rows and columns, and the factor that the conjugate form leaves out.
            const i64 order = plain ? n - (nrhs - 1 - c) : n - c, start = plain ? 0 : c;
            // Each column has its own order. With n 5 and nrhs 3 the plain form solves the leading
            // 3, 4 and 5 rows, the conjugate form rows 0 to 4, 1 to 4 and 2 to 4. The rows outside
            // must keep their values.
            const T *const v = &x[size_t(c * ldx)], *const before = &b[size_t(c * ldx)];
            for (i64 i = 0; i < n; ++i) ASSERT_TRUE((i >= start && i < start + order) || v[i] == before[i]) << c;
            // With n 2 and nrhs 3 the order is 0 for c 0 in the plain form and for c 2 in the
            // conjugate form, where a tfactor of 0.5 asks for the scale 2.
            if (order < 1) {
                ASSERT_EQ(scale[size_t(c)], plain ? R(1) : 1 / tfactor);
                continue;
            }
            // A scale of 0 is accepted for the reduced diagonals alone, where a pivot may count as
            // zero.
            ASSERT_TRUE(std::isfinite(scale[size_t(c)]) && (scale[size_t(c)] > 0 || diagonal < 1));
            // amax counts from 1, hence the - 1.
            const long double largest = magnitude(v[start + core::amax(order, v + start, 1) - 1]);
            for (i64 i = start; i < start + order; ++i) {
                Wide sum = 0;
                long double row = 0;
                for (i64 k = start; k < start + order; ++k) {
                    if (plain ? k < i : k > i) continue;
                    T entry = plain ? a[size_t(i + k * lda)] : conjugate(a[size_t(k + i * lda)]);
                    if (k == i) entry -= plain ? shifts[size_t(c)] : conjugate(shifts[size_t(c)]);
                    const Wide factor = Wide(entry) * (plain ? (long double)(tfactor) : 1.0L);
                    sum += factor * Wide(v[k]);
                    row += std::abs(factor);
                }
                const Wide wanted = Wide(before[i]) * (long double)(scale[size_t(c)]);
                // The bound is relative to the row's absolute sum times the largest solution
                // entry. With a scale of 0 the wanted side is 0 and that term alone remains.
                ASSERT_LE(std::abs(sum - wanted), tolerance<T>(4 * n) * (row * largest + std::abs(wanted)))
                    << c << ' ' << i;
            }
        }
    }
};
using ComplexTypes = testing::Types<std::complex<float>, std::complex<double>>;
TYPED_TEST_SUITE(Latrsm, ComplexTypes);

TYPED_TEST(Latrsm, SolvesEachSystemToItsScale)
{
    using R = Real<TypeParam>;
    const R huge = std::numeric_limits<R>::max() / 100, tiny = std::numeric_limits<R>::min();
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        for (const char trans : {'N', 'n', 'C', 'T'}) {
            this->check(trans, {1, 1});
            this->check(trans, {3, 3});
            this->check(trans, {5, 3, 2});
            this->check(trans, {2, 3, R(0.5)});
            this->check(trans, {120, 70});
            this->check(trans, {20, 20, 1, 1, huge});
            // A right-hand side near max / 100 over a pivot near 1e-3 would be about 10 times max,
            // so the scale has to come down.
            this->check(trans, {12, 12, 1, R(1e-3), huge});
            this->check(trans, {12, 12, 1, std::sqrt(tiny), huge});
            this->check(trans, {6, 4, 1, tiny * 1000, 1});
        }
    }
}

// A zero on the diagonal: the column becomes a solution for the right-hand side 0, and its scale 0.
TYPED_TEST(Latrsm, SolvesSingularSystemsForZero)
{
    using T = TypeParam;
    using R = Real<T>;
    // By columns this is [1 2; 0 0]. It maps (-2, 1) to 1 * -2 + 2 * 1 = 0, and its transpose [1
    // 0; 2 0] maps (0, 1) to 0.
    const std::vector<T> a{T(1), T(0), T(2), T(0)}, shift{T(0)};
    const std::vector<R> colnorm{0, 2};
    for (const char trans : {'N', 'C'}) {
        std::vector<T> x{T(3), T(5)};
        R scale = 1;
        threaded::latrsm_uxny(trans, 2, 1, a.data(), 2, x.data(), 2, &scale, colnorm.data(), shift.data(), R(0), R(1));
        EXPECT_EQ(scale, 0);
        EXPECT_EQ(x, (trans == 'N' ? std::vector<T>{T(-2), T(1)} : std::vector<T>{T(0), T(1)}));
    }
}

TYPED_TEST(Latrsm, FindsTheLargestEntryOfEachColumn)
{
    using T = TypeParam;
    using R = Real<T>;
    const i64 m = 700, n = 90, lda = m + 1;
    auto a = random_values<T>(lda * n);
    // The magnitude is |-3| + |4| = 7; the modulus would be 5 and fail the comparison below.
    a[size_t(300 + 40 * lda)] = value<T>(-3, 4);
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        std::vector<R> work(n, -1);
        EXPECT_EQ(threaded::nrmmax(m, n, a.data(), lda, work.data(), n), R(7));
        for (i64 j = 0; j < n; ++j)
            EXPECT_EQ(work[size_t(j)], magnitude(a[size_t(core::amax(m, &a[size_t(j * lda)], 1) - 1 + j * lda)]));
        // A workspace one entry short of n must still give the right maximum, though the norms of
        // the columns are no longer checked.
        EXPECT_EQ(threaded::nrmmax(m, n, a.data(), lda, work.data(), n - 1), R(7));
    }
    EXPECT_EQ(threaded::nrmmax(0, n, a.data(), lda, static_cast<R*>(nullptr), n), R(0));
    // A NaN in the first column has to survive the comparisons with all later columns, with a
    // workspace and without.
    a[5] = nan_value<T>();
    std::vector<R> work(n);
    EXPECT_TRUE(std::isnan(threaded::nrmmax(m, n, a.data(), lda, work.data(), n)));
    EXPECT_TRUE(std::isnan(threaded::nrmmax(m, n, a.data(), lda, work.data(), i64(0))));
}

}  // namespace
}  // namespace vok::test
