// Vector routines against plain loops, on lengths below and above the one that is shared.
#include <vok/core_blas.h>

#include <array>
#include <string>

#include "layer/blas/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Checks vector routines and rank-one and rank-two updates of the threaded layer against
// references built element by element. Level1::compare applies a routine to whole vectors and a
// lambda to each pair of elements, then compares the vectors in full. Level2::check does the same
// for a matrix or a triangle, and reads the vectors and steps stored in the fixture, so
// set_vectors has to run before it. Both find their elements through at().
constexpr i64 lengths[] = {0, 1, 9, 100'001};
constexpr std::pair<i64, i64> steps[] = {{1, 1}, {-1, 2}, {2, -1}};

// Element i of an n-element vector, as the increment places it.
template <class Vector> auto& at(Vector& x, i64 i, i64 n, i64 inc)
{
    // With n = 3 and inc = -2, elements 0, 1 and 2 have the indices 4, 2 and 0, so a negative step
    // walks the same memory backwards.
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
                    // The largest step is 2, so the last index used is 2n - 2. The elements beyond
                    // it and those in the gaps are compared too, which shows stray writes, and
                    // with n = 0 there is still one element to point to.
                    auto x = random_values<T>(2 * n + 1, 1), y = random_values<T>(2 * n + 1, 2);
                    auto expected_x = x, expected_y = y;
                    for (i64 i = 0; i < n; ++i) one(at(expected_x, i, n, incx), at(expected_y, i, n, incy));
                    call(n, x.data(), incx, y.data(), incy);
                    // x is compared even for routines that only read it, since they must leave it
                    // as it was.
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
    // 0.6 and 0.8 make a true rotation, as their squares add up to 1.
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
    // scal gets the absolute step. That touches the same elements as the reference, which only
    // visits them in the opposite order when incy is negative.
    this->compare(
        "scal", [=](i64 n, T*, i64, T* y, i64 incy) { threaded::scal(n, alpha, y, std::abs(incy)); },
        [=](T&, T& y) { y *= alpha; });
    this->compare(
        "rot", [=](i64 n, T* x, i64 incx, T* y, i64 incy) { threaded::rot(n, x, incx, y, incy, c, s); },
        [=](T& x, T& y) {
            // The second line needs the old x, which the first one overwrites.
            const T before = x;
            x = c * x + s * y;
            y = c * y - s * before;
        });
    if constexpr (is_complex<T>) {
        this->compare(
            "scal by a real number", [=](i64 n, T*, i64, T* y, i64 incy) { threaded::scal(n, c, y, std::abs(incy)); },
            [=](T&, T& y) { y *= c; });
    } else {
        // The flag -1 says that all four entries count. They are h11, h21, h12 and h22, so x
        // becomes 0.5x + 2y and y becomes -0.25x + y.
        const T param[] = {-1, T(0.5), T(-0.25), 2, 1};  // the whole matrix, column by column
        this->compare(
            "rotm", [&](i64 n, T* x, i64 incx, T* y, i64 incy) { threaded::rotm(n, x, incx, y, incy, param); },
            [&](T& x, T& y) {
                const T before = x;
                x = param[1] * x + param[3] * y;
                y = param[2] * before + param[4] * y;
            });
    }
}

TYPED_TEST(Level1, ReductionsAddUpAllElements)
{
    using T = TypeParam;
    for (const i32 threads : thread_counts)
        for (const i64 n : lengths)
            for (const i64 inc : {1, 2}) {
                const ThreadCap cap(threads);
                // y is walked with the opposite step of x, so the dot product pairs the first
                // element of one with the far end of the other.
                const auto x = random_values<T>(2 * n + 1, 1), y = random_values<T>(2 * n + 1, 2);
                double sum = 0, squares = 0;
                std::complex<double> dot = 0, found;
                for (i64 i = 0; i < n; ++i) {
                    // Widening to complex double lets one loop serve all value types; for real
                    // ones the imaginary part is 0 and conj changes nothing.
                    const std::complex<double> xi = at(x, i, n, inc), yi = at(y, i, n, -inc);
                    // For complex elements asum adds the absolute values of both parts, not the
                    // modulus: 3 + 4i counts 7, while nrm2 below uses 25 as its square.
                    sum += std::abs(xi.real()) + std::abs(xi.imag());
                    squares += std::norm(xi);
                    dot += std::conj(xi) * yi;
                }
                if constexpr (is_complex<T>)
                    found = threaded::dotc(n, x.data(), inc, y.data(), -inc);
                else
                    found = threaded::dot(n, x.data(), inc, y.data(), -inc);
                // The bound grows with the length. For n = 0 it is 0, so empty vectors must give
                // exactly 0.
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
            // Positions count from 1, like the results of amax and amin.
            const auto put = [&](i64 position, T v) { x[size_t((position - 1) * inc)] = v; };
            // All elements are equal here, so the first has to win.
            EXPECT_EQ(threaded::amax(n, x.data(), inc), 1);
            put(n, value<T>(-5, 5));
            EXPECT_EQ(threaded::amax(n, x.data(), inc), n);
            // For n = 20 this is position 11. For n = 2 it is position 2 and replaces the -5 put
            // there before, which doesn't matter to amin.
            put(n / 2 + 1, value<T>(0.5, 0));
            EXPECT_EQ(threaded::amin(n, x.data(), inc), n / 2 + 1);
            // A NaN counts as both the smallest and the largest element.
            put(n / 2 + 1, nan_value<T>());
            EXPECT_EQ(threaded::amin(n, x.data(), inc), n / 2 + 1);
            EXPECT_EQ(threaded::amax(n, x.data(), inc), n / 2 + 1);
            // A step of 0 is answered with 0, which is no valid position.
            EXPECT_EQ(threaded::amax(n, x.data(), 0), 0);
        }
}

TEST(Level1, MixedPrecisionAddsTheConstantOnce)
{
    const i64 n = 100'001;
    const std::vector<float> x(size_t(n), 0.1f), y(size_t(n), 3.f);
    // The float nearest to 0.1 is widened before it is multiplied, so its own rounding error is
    // part of the exact value.
    const double exact = double(0.1f) * 3 * double(n);
    // The sum is about 30,000, where neighbouring floats lie about 0.002 apart, so a sum kept in
    // single precision would miss this bound.
    EXPECT_NEAR(threaded::dsdot(n, x.data(), 1, y.data(), 1), exact, 1e-6);
    // The constant must enter once, however many parts the sum is split into, and only the final
    // value is rounded to float.
    EXPECT_EQ(threaded::sdsdot(n, 1000.f, x.data(), 1, y.data(), 1), float(exact + 1000));
    EXPECT_EQ(threaded::sdsdot(0, 7.f, x.data(), 1, y.data(), 1), 7.f);
}

TEST(Level1, TakesIntegersWith32Bits)
{
    const i32 n = 3, incx = -1, incy = 2;
    const double alpha = 10;
    const std::vector<double> x{1, 2, 3};
    std::vector<double> y{1, 7, 2, 7, 3};
    vok_blas_lp64_daxpy(&n, &alpha, x.data(), &incx, y.data(), &incy);
    // Step -1 starts at the end of x: 1 + 10 * 3 = 31, 2 + 10 * 2 = 22 and 3 + 10 * 1 = 13. The
    // sevens lie in the gaps of y.
    EXPECT_EQ(y, (std::vector<double>{31, 7, 22, 7, 13}));
}

// Updates of a whole matrix, of one triangle ('U' or 'L') and of a packed triangle ('u' or 'l') by one or two vectors.
template <class T> class Level2 : public testing::Test {
protected:
    // check() finds elements with these, so they must equal the order and steps that the tested
    // call is given.
    i64 n, incx, incy;
    std::vector<T> x, y;

    void set_vectors(i64 order, i64 step_x, i64 step_y)
    {
        n = order, incx = step_x, incy = step_y;
        x = random_values<T>(2 * n, 1), y = random_values<T>(2 * n, 2);
    }

    // added(x_i, x_j, y_i, y_j) is what element (i, j) gains.
    template <class Call, class Added>
    void check(const char* name, const std::string& parts, const Call& call, const Added& added)
    {
        for (const char part : parts) {
            const bool packed = part == 'u' || part == 'l', lower = part == 'L' || part == 'l';
            std::vector<T> before = random_values<T>(n * n, 3), a, expected;
            // Hermitian updates take the diagonal as real, so the random one, which may have
            // imaginary parts, is replaced.
            for (i64 i = 0; i < n; ++i) before[size_t(i * (n + 1))] = T(2);
            for (i64 j = 0; j < n; ++j)
                for (i64 i = 0; i < n; ++i) {
                    // Off the diagonal, i > j means below it, so the comparison picks the lower
                    // part for 'L' and 'l' and the upper part for 'U' and 'u'.
                    const bool updated = part == 'A' || i == j || lower == (i > j);
                    // Dropping the other triangle while going column by column gives the packed
                    // layout. For order 3 and 'l' that is a00, a10, a20, a11, a21, a22. A full
                    // matrix keeps its other triangle, with a gain of 0, to show that it isn't
                    // written.
                    if (packed && !updated) continue;
                    a.push_back(before[size_t(i + j * n)]);
                    const T gain = added(at(x, i, n, incx), at(x, j, n, incx), at(y, i, n, incy), at(y, j, n, incy));
                    expected.push_back(a.back() + (updated ? gain : T(0)));
                }
            SCOPED_TRACE(testing::Message() << name << ' ' << part << ", order " << n);
            call(part, a.data());
            expect_near(a, expected, tolerance<T>(8));
        }
    }
};
TYPED_TEST_SUITE(Level2, ValueTypes);

TYPED_TEST(Level2, UpdatesAddProductsOfVectors)
{
    using T = TypeParam;
    using R = Real<T>;
    const T alpha = value<T>(0.5, -2);
    const R real = 3;
    const auto one = [&](T xi, T xj, T, T) { return real * xi * conjugate(xj); };
    // Swapping i and j gives the conjugate of this sum, which is what keeps the updated matrix
    // Hermitian.
    const auto two = [&](T xi, T xj, T yi, T yj) {
        return alpha * xi * conjugate(yj) + conjugate(alpha) * yi * conjugate(xj);
    };
    for (const auto& [order, step_x, step_y] : {std::array<i64, 3>{7, 1, 1}, {601, 1, 1}, {601, -2, 2}}) {
        this->set_vectors(order, step_x, step_y);
        const i64 n = order, incx = step_x, incy = step_y;
        const T *const x = this->x.data(), *const y = this->y.data();
        if constexpr (is_complex<T>) {
            this->check(
                "geru", "A", [&](char, T* a) { threaded::geru(n, n, alpha, x, incx, y, incy, a, n); },
                [&](T xi, T, T, T yj) { return alpha * xi * yj; });
            this->check(
                "gerc", "A", [&](char, T* a) { threaded::gerc(n, n, alpha, x, incx, y, incy, a, n); },
                [&](T xi, T, T, T yj) { return alpha * xi * conjugate(yj); });
            this->check(
                "her", "UL", [&](char uplo, T* a) { threaded::her(uplo, n, real, x, incx, a, n); }, one);
            this->check(
                "her2", "UL", [&](char uplo, T* a) { threaded::her2(uplo, n, alpha, x, incx, y, incy, a, n); }, two);
            this->check(
                "hpr", "ul", [&](char uplo, T* a) { threaded::hpr(uplo, n, real, x, incx, a); }, one);
            this->check(
                "hpr2", "ul", [&](char uplo, T* a) { threaded::hpr2(uplo, n, alpha, x, incx, y, incy, a); }, two);
        } else {
            this->check(
                "ger", "A", [&](char, T* a) { threaded::ger(n, n, alpha, x, incx, y, incy, a, n); },
                [&](T xi, T, T, T yj) { return alpha * xi * yj; });
            this->check(
                "syr", "UL", [&](char uplo, T* a) { threaded::syr(uplo, n, real, x, incx, a, n); }, one);
            this->check(
                "syr2", "UL", [&](char uplo, T* a) { threaded::syr2(uplo, n, alpha, x, incx, y, incy, a, n); }, two);
            this->check(
                "spr", "ul", [&](char uplo, T* a) { threaded::spr(uplo, n, real, x, incx, a); }, one);
            this->check(
                "spr2", "ul", [&](char uplo, T* a) { threaded::spr2(uplo, n, alpha, x, incx, y, incy, a); }, two);
        }
    }
}

// Columns that belong to a zero of y must not meet the infinity in x. Of a tall matrix, threads take rows.
TEST(Level2, RankOneUpdateSkipsZeros)
{
    const double infinity = std::numeric_limits<double>::infinity();
    for (const i64 m : {2, 70'001})
        for (const i64 incy : {1, -1}) {
            // The zero is in the middle, so the same column is skipped whether y is walked
            // forwards or backwards.
            std::vector<double> x(size_t(m), 1), y{2, 0, 1}, a(size_t(3 * m), 5), expected = a;
            x.back() = infinity;
            for (i64 j = 0; j < 3; ++j)
                for (i64 i = 0; i < m; ++i)
                    if (const double entry = at(y, j, 3, incy); entry != 0)
                        expected[size_t(i + j * m)] += 10 * x[size_t(i)] * entry;
            threaded::ger(m, 3, 10.0, x.data(), 1, y.data(), incy, a.data(), m);
            // The finite entries are 25, 15 and 5, all exact. A column of zero that was multiplied
            // after all would end in infinity times 0, a NaN, and NaN never compares equal.
            EXPECT_EQ(a, expected);
        }
}

}  // namespace
}  // namespace vok::test
