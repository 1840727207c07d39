// Inputs that the routines weren't written for: operands at the end of memory, refused arguments, ties and NaNs.
#include <vok/blas_batch.h>
#include <vok/core_blas.h>

#include "guarded.hpp"
#include "layer/blas/threaded.hpp"
#include "narrow_vectors.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Runs threaded BLAS routines and batch entry points on inputs at the edge of what they take, and
// checks them against plain loops, fixed values or an untouched copy. Operands whose bounds matter
// sit in Guarded memory, and null pointers stand where nothing may be read. The dot products and
// gemv get a rounding tolerance; the other checks are exact. ThreadCap and NarrowVectors objects
// are held in scope around the calls they are meant for.
template <class T> class HostileComplex : public testing::Test {
};
using ComplexTypes = testing::Types<std::complex<float>, std::complex<double>>;
TYPED_TEST_SUITE(HostileComplex, ComplexTypes);

TYPED_TEST(HostileComplex, NothingIsReadBeyondAVector)
{
    using T = TypeParam;
    for (const i64 n : {1, 2, 7, 66})
        for (const i64 inc : {1, 3, -2}) {
            // The vector ends with its last used element: n = 7 with a step of 3 takes 6 * 3 + 1 =
            // 19 elements, with no gap behind them.
            const Guarded<T> x(random_values<T>((n - 1) * std::abs(inc) + 1, 1), inc > 0);
            // With a negative step, element 0 has the highest address, as BLAS lays it out: for n
            // = 7 and inc = -2 it has index (0 - 6) * -2 = 12, and element 6 has index 0.
            const auto element = [&](i64 i) { return x.data()[inc > 0 ? i * inc : (i - n + 1) * inc]; };
            const Guarded<T> y(random_values<T>(n, 2));
            std::vector<T> dots(2);
            for (i64 i = 0; i < n; ++i) {
                dots[0] += element(i) * y.data()[i];
                // dotc conjugates its first vector, which is why the call below passes y first.
                dots[1] += std::conj(y.data()[i]) * element(i);
            }
            expect_near({threaded::dotu(n, x.data(), inc, y.data(), 1), threaded::dotc(n, y.data(), 1, x.data(), inc)},
                        dots, tolerance<T>(n));

            for (i64 m = 1; m <= 8; ++m) {
                const Guarded<T> a(random_values<T>(m * n, 3));
                const T alpha(2, -1);
                // The result is written with step 2, so the entries at odd indices must still be 5
                // afterwards.
                std::vector<T> result(size_t(2 * m), T(5)), expected = result;
                for (i64 i = 0; i < m; ++i)
                    for (i64 j = 0; j < n; ++j) expected[size_t(2 * i)] += alpha * a.data()[i + j * m] * element(j);
                threaded::gemv('N', m, n, alpha, a.data(), m, x.data(), inc, T(1), result.data(), 2);
                expect_near(result, expected, 4 * tolerance<T>(n));
            }
        }
}

TYPED_TEST(HostileComplex, ZeroClearsAVectorAndANanSpoilsIt)
{
    using T = TypeParam;
    using R = Real<T>;
    const auto count = [](i64 n, auto factor, R value, auto&& is_right) {
        const Guarded<T> x(std::vector<T>(size_t(n), T(value, 1)));
        threaded::scal(n, factor, x.data(), 1);
        return std::count_if(x.data(), x.data() + n, is_right);
    };
    const R nan = std::numeric_limits<R>::quiet_NaN();
    const auto is_zero = [](T x) { return x == T(0); };
    const auto is_nan = [](T x) { return std::isnan(x.real()) && std::isnan(x.imag()); };
    for (const i64 n : {5, 16, 64}) {
        // An ordinary product of NaN and 0 is NaN, so a zero factor has to store zeros instead of
        // multiplying.
        EXPECT_EQ(count(n, T(0), nan, is_zero), n);
        EXPECT_EQ(count(n, R(0), nan, is_zero), n);
        // (NaN + 0i)(1 + i) is NaN in both parts, since each part adds a product with NaN.
        EXPECT_EQ(count(n, T(nan), 1, is_nan), n);
        EXPECT_EQ(count(n, nan, 1, is_nan), n);
    }
}

// x times its conjugate is real only if both products of the imaginary part are rounded.
TYPED_TEST(HostileComplex, DiagonalProductsAreNotFused)
{
    using T = TypeParam;
    const auto dgmm = [](auto... arguments) {
        if constexpr (sizeof(T) == 8)
            vok_blas_cdgmm_batch_strided(arguments...);
        else
            vok_blas_zdgmm_batch_strided(arguments...);
    };
    const i64 n = 37, one = 1, zero = 0;
    const auto x = random_values<T>(n);
    // NaN compares unequal to 0, so an entry of c that is never written fails the check as well.
    std::vector<T> a(n), c(n, nan_value<T>());
    std::transform(x.begin(), x.end(), a.begin(), conjugate<T>);
    dgmm("L", &n, &one, a.data(), &n, &n, x.data(), &one, &n, c.data(), &n, &n, &one);
    for (const T& product : c) EXPECT_EQ(product.imag(), 0);

    T* const nothing = nullptr;
    // With zero rows no pointer may be followed. There is nothing to assert; the call only has to
    // return.
    dgmm("R", &zero, &n, nothing, &one, &zero, nothing, &one, &zero, nothing, &one, &zero, &one);
}

TEST(Hostile, RefusedTrianglesChangeNothing)
{
    constexpr i64 m = 600, n = 40;
    const auto a = random_values<double>(m * m, 1), before = random_values<double>(m * n, 2);
    for (const i32 threads : thread_counts)
        for (const char* letters : {"XUNN", "LXNN", "LUXN", "LUNX"}) {
            SCOPED_TRACE(letters);
            const ThreadCap cap(threads);
            const char side = letters[0], uplo = letters[1], trans = letters[2], diag = letters[3];
            auto b = before;
            // The factor 2 exposes a routine that scales b before it has looked at the letters.
            threaded::trsm(side, uplo, trans, diag, m, n, 2.0, a.data(), m, b.data(), m);
            threaded::trmm(side, uplo, trans, diag, m, n, 2.0, a.data(), m, b.data(), m);
            threaded::trsm_oop(side, uplo, trans, diag, m, n, 2.0, a.data(), m, a.data(), m, 0.0, b.data(), m);
            EXPECT_TRUE(b == before);
        }
}

// The zero in y leads to the road that goes column by column.
TEST(Hostile, RefusedRankOneUpdatesChangeNothing)
{
    const double x[] = {1, 2, 3}, y[] = {0, 1, 2};
    // In turn: a zero step, a leading dimension below the 3 rows, and a negative leading
    // dimension.
    for (const auto& [incx, incy, lda] : {std::array<i64, 3>{0, 1, 3}, {1, 1, 2}, {1, 1, -3}}) {
        // The matrix starts in the middle, so that columns placed by a leading dimension of -3, at
        // 9, 6 and 3, would still fall into the buffer and be noticed.
        std::vector<double> a(18, 7);
        threaded::ger(3, 3, 1.0, x, incx, y, incy, a.data() + 9, lda);
        EXPECT_EQ(a, std::vector<double>(18, 7));
    }
}

TEST(Hostile, BitsOfABatchDontDependOnTheCap)
{
    const i64 batch = 400;
    const double alpha = 0.7, beta = 0.3;
    for (const i64 n : {8, 9, 32}) {
        const i64 stride = n * n;
        const auto a = random_values<double>(stride * batch, 1);
        std::vector<double> first;
        for (const i32 threads : thread_counts) {
            const ThreadCap cap(threads);
            auto c = a;
            vok_blas_dgemm_batch_strided("N", "T", &n, &n, &n, &alpha, a.data(), &n, &stride, a.data(), &n, &stride,
                                         &beta, c.data(), &n, &stride, &batch);
            // The first cap gives the reference, and all later ones must match it bit for bit.
            if (first.empty()) first = c;
            EXPECT_TRUE(c == first) << "order " << n << ", " << threads << " threads";
        }
    }
}

template <class T> class HostileSearch : public testing::Test {
};
TYPED_TEST_SUITE(HostileSearch, ValueTypes);

TYPED_TEST(HostileSearch, TheFirstOfEqualsWinsAndANanBeatsAll)
{
    using T = TypeParam;
    constexpr i64 n = 1100;
    const T infinity = value<T>(-std::numeric_limits<double>::infinity(), 1);
    for (const i64 place : {0, 1, 63, 255, 256, 700, 1023, 1090}) {
        const NarrowVectors narrow(place % 2);
        const auto with = [&](T first, T later) {
            std::vector<T> x(n, value<T>(1, -1));
            // The largest place is 1090, so place + 8 is at most 1098 and these three positions
            // stay distinct and behind place.
            for (const i64 i : {place + 1, place + 8, n - 1}) x[size_t(i)] = later;
            x[size_t(place)] = first;
            return x;
        };
        const auto amax = [](const std::vector<T>& x) { return threaded::amax(n, Guarded<T>(x).data(), 1); };
        const auto amin = [](const std::vector<T>& x) { return threaded::amin(n, Guarded<T>(x).data(), 1); };
        EXPECT_EQ(amax(with(value<T>(-3, 1), value<T>(3, -1))), place + 1);
        EXPECT_EQ(amax(with(infinity, infinity)), place + 1);
        // The NaN sits right behind the infinity, at the one-based position place + 2, and must
        // win although it comes later.
        EXPECT_EQ(amax(with(infinity, nan_value<T>())), place + 2);
        EXPECT_EQ(amin(with(value<T>(-0.5, 0), value<T>(0.5, 0))), place + 1);
        EXPECT_EQ(amin(with(T(0), nan_value<T>())), place + 2);
    }
    // The answer for a single element is known without its value, so the pointer must not be
    // followed.
    const T* const unreadable = nullptr;
    EXPECT_EQ(threaded::amax(1, unreadable, 1), 1);
    EXPECT_EQ(threaded::amin(1, unreadable, 1), 1);
}

}  // namespace
}  // namespace vok::test
