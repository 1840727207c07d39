// Vector routines against plain loops, on lengths below and above the one that is shared.
#include "layer/blas/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

constexpr i64 lengths[] = {0, 1, 9, 100'001};
constexpr std::pair<i64, i64> steps[] = {{1, 1}, {-1, 2}, {2, -1}};

// Element i of an n-element vector, as the increment places it.
template <class Vector> auto& at(Vector& x, i64 i, i64 n, i64 inc)
{
    return x[size_t(inc < 0 ? (i + 1 - n) * inc : i * inc)];
}

template <class T> class Level1 : public testing::Test {
protected:
    // Runs call(n, x, incx, y, incy) for all lengths, steps and thread counts, and one(x_i, y_i) on each pair of
    // elements by itself; both vectors must come out alike.
    template <class Call, class One> void compare(const char* name, const Call& call, const One& one)
    {
        for (const i32 threads : thread_counts)
            for (const i64 n : lengths)
                for (const auto& [incx, incy] : steps) {
                    SCOPED_TRACE(testing::Message() << name << ": " << n << " elements, steps " << incx << ' ' << incy);
                    const ThreadCap cap(threads);
                    auto x = random_values<T>(2 * n + 1, 1), y = random_values<T>(2 * n + 1, 2);
                    auto expected_x = x, expected_y = y;
                    for (i64 i = 0; i < n; ++i) one(at(expected_x, i, n, incx), at(expected_y, i, n, incy));
                    call(n, x.data(), incx, y.data(), incy);
                    expect_near(x, expected_x, tolerance<T>(4));
                    expect_near(y, expected_y, tolerance<T>(4));
                }
    }
};
TYPED_TEST_SUITE(Level1, ValueTypes);

TYPED_TEST(Level1, ElementsAreUpdatedOneByOne)
{
    using T = TypeParam;
    using R = Real<T>;
    const T alpha = value<T>(0.5, -2), beta = value<T>(-1, 0.25);
    const R c = R(0.6), s = R(0.8);
    this->compare(
        "axpy", [=](i64 n, T* x, i64 incx, T* y, i64 incy) { threaded::axpy(n, alpha, x, incx, y, incy); },
        [=](T& x, T& y) { y += alpha * x; });
    this->compare(
        "axpby", [=](i64 n, T* x, i64 incx, T* y, i64 incy) { threaded::axpby(n, alpha, x, incx, beta, y, incy); },
        [=](T& x, T& y) { y = alpha * x + beta * y; });
    this->compare(
        "copy", [](i64 n, T* x, i64 incx, T* y, i64 incy) { threaded::copy(n, x, incx, y, incy); },
        [](T& x, T& y) { y = x; });
    this->compare(
        "swap", [](i64 n, T* x, i64 incx, T* y, i64 incy) { threaded::swap(n, x, incx, y, incy); },
        [](T& x, T& y) { std::swap(x, y); });
    this->compare(
        "scal", [=](i64 n, T*, i64, T* y, i64 incy) { threaded::scal(n, alpha, y, std::abs(incy)); },
        [=](T&, T& y) { y *= alpha; });
    this->compare(
        "rot", [=](i64 n, T* x, i64 incx, T* y, i64 incy) { threaded::rot(n, x, incx, y, incy, c, s); },
        [=](T& x, T& y) {
            const T before = x;
            x = c * x + s * y;
            y = c * y - s * before;
        });
}

TYPED_TEST(Level1, ReductionsAddUpAllElements)
{
    using T = TypeParam;
    for (const i32 threads : thread_counts)
        for (const i64 n : lengths)
            for (const i64 inc : {1, 2}) {
                const ThreadCap cap(threads);
                const auto x = random_values<T>(2 * n + 1, 1), y = random_values<T>(2 * n + 1, 2);
                double sum = 0, squares = 0;
                std::complex<double> dot = 0, found;
                for (i64 i = 0; i < n; ++i) {
                    const std::complex<double> xi = at(x, i, n, inc), yi = at(y, i, n, -inc);
                    sum += std::abs(xi.real()) + std::abs(xi.imag());
                    squares += std::norm(xi);
                    dot += std::conj(xi) * yi;
                }
                if constexpr (is_complex<T>)
                    found = threaded::dotc(n, x.data(), inc, y.data(), -inc);
                else
                    found = threaded::dot(n, x.data(), inc, y.data(), -inc);
                const double error = 400 * std::numeric_limits<Real<T>>::epsilon() * double(n);
                EXPECT_NEAR(threaded::asum(n, x.data(), inc), sum, error);
                EXPECT_NEAR(threaded::nrm2(n, x.data(), inc), std::sqrt(squares), error);
                EXPECT_LE(std::abs(found - dot), error);
            }
}

TYPED_TEST(Level1, ExtremeElementIsTheFirstOfItsSizeOrTheFirstNaN)
{
    using T = TypeParam;
    for (const i64 n : {2, 20, 21, 5000})
        for (const i64 inc : {1, 3}) {
            std::vector<T> x(size_t(n * inc), value<T>(1, -2));
            const auto put = [&](i64 position, T v) { x[size_t((position - 1) * inc)] = v; };
            EXPECT_EQ(threaded::amax(n, x.data(), inc), 1);
            put(n, value<T>(-5, 5));
            EXPECT_EQ(threaded::amax(n, x.data(), inc), n);
            put(n / 2 + 1, value<T>(0.5, 0));
            EXPECT_EQ(threaded::amin(n, x.data(), inc), n / 2 + 1);
            put(n / 2 + 1, nan_value<T>());
            EXPECT_EQ(threaded::amin(n, x.data(), inc), n / 2 + 1);
            EXPECT_EQ(threaded::amax(n, x.data(), inc), n / 2 + 1);
            EXPECT_EQ(threaded::amax(n, x.data(), 0), 0);
        }
}

TEST(Level1, MixedPrecisionAddsTheConstantOnce)
{
    const i64 n = 100'001;
    const std::vector<float> x(size_t(n), 0.1f), y(size_t(n), 3.f);
    const double exact = double(0.1f) * 3 * double(n);
    EXPECT_NEAR(threaded::dsdot(n, x.data(), 1, y.data(), 1), exact, 1e-6);
    EXPECT_EQ(threaded::sdsdot(n, 1000.f, x.data(), 1, y.data(), 1), float(exact + 1000));
    EXPECT_EQ(threaded::sdsdot(0, 7.f, x.data(), 1, y.data(), 1), 7.f);
}

// Columns that belong to a zero of y must not meet the infinity in x.
TEST(Level2, RankOneUpdateSkipsZeros)
{
    const double infinity = std::numeric_limits<double>::infinity();
    const std::vector<double> x{1, infinity}, y{2, 0, 1};
    for (const i64 incy : {1, -1}) {
        std::vector<double> a{1, 1, 2, 2, 3, 3};
        threaded::ger(2, 3, 10.0, x.data(), 1, y.data(), incy, a.data(), 2);
        const double first = incy > 0 ? 21 : 11, last = incy > 0 ? 13 : 23;
        EXPECT_EQ(a, (std::vector<double>{first, infinity, 2, 2, last, infinity}));
    }
}

}  // namespace
}  // namespace vok::test
