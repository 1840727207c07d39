// Sparse least squares: solutions against the normal equations, in every shape that fronts take.
#include <vok/sparse_qr.h>

#include <fstream>
#include <numeric>
#include <thread>

#include "core/testing.h"
#include "support.hpp"

namespace vok::test {
namespace {

constexpr i32 plain = VOK_SPARSE_NON_TRANSPOSE, by_columns = VOK_SPARSE_COLUMN_MAJOR;
constexpr vok_sparse_descr general = {VOK_SPARSE_GENERAL, 0, 0};

using Row = std::vector<std::pair<i64, double>>;
struct Matrix {
    i64 width;
    std::vector<Row> rows = {};
};

// A diagonal, and rows with entries at random places: unsorted, sometimes twice at one place.
Matrix scattered(i64 height, i64 width, i64 in_row, unsigned seed = 1)
{
    std::mt19937 bits(seed);
    Matrix a{width, std::vector<Row>(height)};
    for (i64 i = 0; i < height; ++i) {
        if (i < width) a.rows[i].push_back({i, 2 + std::sqrt(in_row)});
        for (const double value : random_values<double>(in_row, bits())) a.rows[i].push_back({bits() % width, value});
    }
    return a;
}

// Differences of neighbours in a grid, which a constant doesn't change, and `weight` times each point.
Matrix gradient(i64 side, double weight)
{
    Matrix a{side * side};
    for (i64 j = 0; j < a.width; ++j) {
        for (const i64 step : {i64(1), side})
            if (j / step % side < side - 1) a.rows.push_back({{j, -1}, {j + step, 1}});
        if (weight != 0) a.rows.push_back({{j, weight}});
    }
    return a;
}

// Appends a multiple of every so many columns; the factor leaves rounding errors.
Matrix with_multiples(Matrix a, i64 every)
{
    for (Row& row : a.rows)
        for (const auto& [j, value] : Row(row))
            if (j % every == 0) row.push_back({a.width + j / every, value * 0.3});
    a.width += (a.width + every - 1) / every;
    return a;
}

Matrix with_row_of_ones(Matrix a)
{
    a.rows.emplace_back();
    for (i64 j = 0; j < a.width; ++j) a.rows.back().push_back({j, 1});
    return a;
}

// A constant beside the indicators of the even and of the odd rows.
Matrix constant_and_parity(i64 height)
{
    Matrix a{3};
    for (i64 i = 0; i < height; ++i) a.rows.push_back({{0, 1}, {1 + i % 2, 1}});
    return a;
}

// A constant and the indicators of 20 ages, 20 periods and 39 cohorts. One of each depends on the others, and then
// another one, as a cohort is a period less an age.
Matrix by_age_period_and_cohort(i64 height)
{
    std::mt19937 bits(1);
    Matrix a{80};
    for (i64 i = 0; i < height; ++i) {
        const i64 age = bits() % 20, period = bits() % 20;
        a.rows.push_back({{0, 1}, {1 + age, 1}, {21 + period, 1}, {60 + period - age, 1}});
    }
    return a;
}

// Distances between the neighbours of a shaken grid, by the coordinates of the points: the whole can move and turn.
Matrix distances(i64 side)
{
    const auto shifts = random_values<double>(2 * side * side);
    Matrix a{2 * side * side};
    for (i64 i = 0; i < side * side; ++i)
        for (const auto& [right, down] : {std::pair<i64, i64>{1, 0}, {0, 1}, {1, 1}}) {
            const i64 j = i + right + down * side;
            if (i % side + right == side || i / side + down == side) continue;
            const double x = double(right) + 0.2 * (shifts[2 * j] - shifts[2 * i]);
            const double y = double(down) + 0.2 * (shifts[2 * j + 1] - shifts[2 * i + 1]);
            const double length = std::hypot(x, y);
            a.rows.push_back(
                {{2 * i, -x / length}, {2 * i + 1, -y / length}, {2 * j, x / length}, {2 * j + 1, y / length}});
        }
    return a;
}

// The routines of one value type and index width.
template <class T, class I> struct Routines;
#define ROUTINES(T, I, p, width)                                                 \
    template <> struct Routines<T, I> {                                          \
        using Value = T;                                                         \
        using Index = I;                                                         \
        static constexpr auto create = vok_sparse_##p##_create_csr_##width;      \
        static constexpr auto destroy = vok_sparse_destroy_##width;              \
        static constexpr auto hint = vok_sparse_set_qr_hint_##width;             \
        static constexpr auto reorder = vok_sparse_qr_reorder_##width;           \
        static constexpr auto factorize = vok_sparse_##p##_qr_factorize_##width; \
        static constexpr auto solve = vok_sparse_##p##_qr_solve_##width;         \
        static constexpr auto qmult = vok_sparse_##p##_qr_qmult_##width;         \
        static constexpr auto rsolve = vok_sparse_##p##_qr_rsolve_##width;       \
        static constexpr auto qr = vok_sparse_##p##_qr_##width;                  \
    };
ROUTINES(double, i32, d, i4)
ROUTINES(double, i64, d, i8)
ROUTINES(float, i32, s, i4)
ROUTINES(float, i64, s, i8)

// A handle on arrays with a gap before each row.
template <class R> struct Problem {
    using T = R::Value;
    using I = R::Index;

    const Matrix a;
    std::vector<I> starts, ends, columns;
    std::vector<T> values, b, x;
    sparse::Handle<I>* handle = nullptr;

    explicit Problem(const Matrix& matrix, I base = 0) : a(matrix), b(random_values<T>(i64(a.rows.size()) + 1))
    {
        for (const Row& row : a.rows) {
            columns.push_back(-7);
            values.push_back(nan_value<T>());
            starts.push_back(I(columns.size()) + base);
            for (const auto& [j, value] : row) {
                columns.push_back(I(j) + base);
                values.push_back(T(value));
            }
            ends.push_back(I(columns.size()) + base);
        }
        EXPECT_EQ(R::create(&handle, i32(base), I(a.rows.size()), I(a.width), starts.data(), ends.data(),
                            columns.data(), values.data()),
                  0);
    }
    ~Problem() { R::destroy(handle); }

    // One more than x needs, which must stay.
    T* fresh_x() { return (x = std::vector<T>(a.width + 1, nan_value<T>())).data(); }
    i32 solve() { return R::solve(plain, handle, nullptr, by_columns, 1, fresh_x(), 0, b.data(), 0); }
    i32 all_steps() { return R::qr(plain, handle, &general, VOK_SPARSE_ROW_MAJOR, 1, fresh_x(), 1, b.data(), 1); }
    std::vector<T> solution() const { return {x.begin(), x.end() - 1}; }

    // The residual is orthogonal to each column.
    void expect_least_squares() const
    {
        std::vector<double> products(a.width), sizes(a.width, 1e-300);
        for (size_t i = 0; i < a.rows.size(); ++i) {
            double residual = -b[i];
            for (const auto& [j, value] : a.rows[i]) residual += value * x[j];
            for (const auto& [j, value] : a.rows[i]) {
                products[j] += value * residual;
                sizes[j] += std::abs(value);
            }
        }
        for (i64 j = 0; j < a.width; ++j)
            ASSERT_LE(std::abs(products[j]) / sizes[j], tolerance<T>(100)) << "column " << j;
        EXPECT_TRUE(std::isnan(x.back()));
    }
};

template <class R> class SparseQr : public testing::Test {
};
using AllRoutines =
    testing::Types<Routines<double, i32>, Routines<double, i64>, Routines<float, i32>, Routines<float, i64>>;
TYPED_TEST_SUITE(SparseQr, AllRoutines);

TYPED_TEST(SparseQr, MinimizesTheResidualWithTheSameFactorOnAnyThreads)
{
    const std::pair<const char*, Matrix> cases[] = {
        {"nothing", {0}},
        {"no entries", {2, {{}, {}, {}}}},
        {"one entry", {1, {{{0, 2}}}}},
        {"no columns meet", {2, {{{0, 1}}, {{1, 2}}, {{0, 3}}}}},
        {"an empty row and column", {3, {{{2, 1}, {0, 2}}, {}, {{0, 3}}, {{2, -1}}}}},
        {"one front of 24 + 24 + 1 pivots", scattered(90, 49, 60)},
        {"square", scattered(300, 300, 2)},
        {"nearly square", scattered(330, 300, 3)},
        {"tall", scattered(2000, 200, 2)},
        {"panels too high for their place", scattered(2500, 60, 12)},
        {"grid", gradient(60, 0.5)},
        {"a dense row", with_row_of_ones(gradient(12, 0.5))},
    };
    for (const auto& [name, a] : cases)
        for (const i32 hint : {0, 1}) {
            SCOPED_TRACE(testing::Message() << name << ", hint " << hint);
            Problem<TypeParam> p(a, hint);
            ASSERT_EQ(TypeParam::hint(p.handle, hint), 0);
            std::vector<typename TypeParam::Value> first;
            for (const i32 threads : thread_counts) {
                {
                    const ThreadCap cap(threads);
                    ASSERT_EQ(p.all_steps(), 0);
                    p.expect_least_squares();
                }
                const ThreadCap one(1);
                ASSERT_EQ(p.solve(), 0);
                if (first.empty()) first = p.solution();
                EXPECT_EQ(p.solution(), first);
            }
        }
}

TYPED_TEST(SparseQr, QmultAndRsolveAreTheHalvesOfSolve)
{
    using T = TypeParam::Value;
    Problem<TypeParam> p(scattered(200, 80, 3));
    ASSERT_EQ(p.all_steps(), 0);
    const std::vector<T> x = p.solution();
    std::vector<T> y(200, nan_value<T>());
    ASSERT_EQ(TypeParam::qmult(plain, p.handle, by_columns, 1, y.data(), 200, p.b.data(), 200), 0);
    ASSERT_EQ(TypeParam::rsolve(plain, p.handle, by_columns, 1, p.fresh_x(), 80, y.data(), 200), 0);
    expect_near(p.solution(), x, tolerance<T>(1));

    // Q keeps lengths, so that y is as long as A x.
    double squares = 0;
    for (const Row& row : p.a.rows) {
        double sum = 0;
        for (const auto& [j, value] : row) sum += value * x[j];
        squares += sum * sum;
    }
    EXPECT_NEAR(std::inner_product(y.begin(), y.end(), y.begin(), 0.) / squares, 1, tolerance<T>(20));
    EXPECT_EQ(std::ranges::count(y, 0), 200 - 80);
}

TYPED_TEST(SparseQr, DependentColumnsGetZeros)
{
    Matrix zero_column = scattered(60, 30, 3);
    for (Row& row : zero_column.rows)
        for (auto& [j, value] : row) value *= j != 7;
    const std::tuple<const char*, Matrix, i64> cases[] = {
        {"only zeros", {2, {{{0, 0}}, {{1, 0}}}}, 2},
        {"a column of zeros", zero_column, 1},
        {"more columns than rows with entries", {3, {{{0, 1}, {1, 2}, {2, 3}}, {}, {}}}, 2},
        {"the constant of a grid", gradient(9, 0), 1},
        {"inside the panels of one front", with_multiples(scattered(150, 70, 80), 7), 10},
        {"in all fronts", with_multiples(gradient(30, 0.5), 3), 300},
        {"in fronts with few rows", with_multiples(scattered(260, 200, 2), 4), 50},
        {"in a hundred thousand rows", constant_and_parity(100000), 1},
        {"a regression", by_age_period_and_cohort(2000), 4},
        {"a network", distances(32), 3},
    };
    for (const auto& [name, a, dependent] : cases)
        for (const i32 threads : thread_counts) {
            SCOPED_TRACE(name);
            const ThreadCap cap(threads);
            Problem<TypeParam> p(a);
            ASSERT_EQ(TypeParam::reorder(p.handle, &general), 0);
            ASSERT_EQ(TypeParam::hint(p.handle, 90), 0);
            ASSERT_EQ(TypeParam::factorize(p.handle, nullptr), 0);
            ASSERT_EQ(p.solve(), 0);
            p.expect_least_squares();
            EXPECT_EQ(std::ranges::count(p.x, 0), dependent);
        }
}

using D = Routines<double, i32>;

// The line 1 + 2 t through points at t = 0 and 1, in single precision.
TEST(SparseQrRounding, StaysSmallInAMillionRows)
{
    Matrix a{2, std::vector<Row>(1000000, Row{{0, 1}})};
    for (size_t i = 1; i < a.rows.size(); i += 2) a.rows[i].push_back({1, 1});
    Problem<Routines<float, i32>> p(a);
    for (size_t i = 0; i < a.rows.size(); ++i) p.b[i] = i % 2 ? 3 : 1;
    ASSERT_EQ(p.all_steps(), 0);
    expect_near(p.solution(), {1, 2}, 1e-5f);
}

// Rounding leaves more of a column, the more columns it depends on.
TEST(SparseQrTolerant, TheConstantOfALargeGrid)
{
    Problem<D> p(gradient(150, 0));
    D::hint(p.handle, 1);
    ASSERT_EQ(p.all_steps(), 0);
    p.expect_least_squares();
    EXPECT_EQ(std::ranges::count(p.x, 0), 1);
}

// A bent beam, held at both ends. It needs all columns, though little is left of the last ones.
TEST(SparseQrTolerant, KeepsTheColumnsOfALongBeam)
{
    constexpr double row[] = {1, -4, 6, -4, 1};
    Matrix beam{4500, std::vector<Row>(4500)};
    for (i64 i = 0; i < beam.width; ++i)
        for (i64 j = std::max<i64>(i - 2, 0); j < std::min(i + 3, beam.width); ++j)
            beam.rows[i].push_back({j, row[j - i + 2]});
    Problem<D> p(beam);
    D::hint(p.handle, 1);
    ASSERT_EQ(p.all_steps(), 0);
    EXPECT_EQ(std::ranges::count(p.x, 0), 0);
}

// Any column might turn out dependent, but room for that is only taken when one does: here it would be 30 GB.
TEST(SparseQrTolerant, TakesNoMemoryInAdvance)
{
    const auto gigabytes = [] {
        double pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        return pages * 4096 / 1e9;
    };
    Problem<D> p(scattered(20000, 20000, 2));
    D::hint(p.handle, 1);
    const double before = gigabytes();
    ASSERT_EQ(D::reorder(p.handle, &general), 0);
    EXPECT_LT(gigabytes() - before, 5);
}

TEST(SparseQrTolerant, SortingDropsTheFactorButNotTheHint)
{
    Problem<D> p(with_multiples(scattered(60, 30, 3), 10));
    D::hint(p.handle, 1);
    ASSERT_EQ(p.all_steps(), 0);
    ASSERT_EQ(vok_sparse_order_i4(p.handle), 0);
    EXPECT_EQ(p.solve(), VOK_SPARSE_NOT_INITIALISED);
    ASSERT_EQ(p.all_steps(), 0);
    p.expect_least_squares();
    EXPECT_EQ(std::ranges::count(p.x, 0), 3);
}

// Patterns of any rank: dead pivots change which fronts are reduced, and how many rows their parents get.
TEST(SparseQrTolerant, RandomPatterns)
{
    std::mt19937 bits(3);
    for (int trial = 0; trial < 400; ++trial) {
        Matrix a{1 + i64(bits() % 60)};
        a.rows.resize(a.width + bits() % 20);
        for (Row& row : a.rows)
            for (i64 k = bits() % (2 + trial % 7); k > 0; --k) {
                const i64 j = bits() % a.width;
                row.push_back({j, j % 4 == trial % 5 ? 0 : 1 + double(bits() % 2)});
            }
        SCOPED_TRACE(trial);
        Problem<D> p(a);
        D::hint(p.handle, 1);
        ASSERT_EQ(p.all_steps(), 0);
        const double largest = std::ranges::max(p.solution(), {}, [](double v) { return std::abs(v); });
        if (std::abs(largest) < 50) p.expect_least_squares();
        EXPECT_LT(std::abs(largest), 1e6);
    }
}

TEST(SparseQrScales, ColumnsOfAnySizeStayAlive)
{
    for (const i32 hint : {0, 1}) {
        Matrix a = scattered(120, 60, 4);
        for (Row& row : a.rows)
            for (auto& [j, value] : row) value *= j % 3 == 0 ? 1e200 : j % 3 == 1 ? 1 : hint ? 1e-12 : 1e-200;
        Problem<D> p(a);
        D::hint(p.handle, hint);
        ASSERT_EQ(p.all_steps(), 0);
        p.expect_least_squares();
    }
}

// The unit that a matrix is in doesn't change which columns depend on others.
TYPED_TEST(SparseQr, DependentColumnsAreFoundInTinyMatrices)
{
    using T = TypeParam::Value;
    Matrix a = with_multiples(scattered(60, 30, 3), 10);
    for (Row& row : a.rows)
        for (auto& [j, value] : row) value *= std::is_same_v<T, float> ? 1e-25 : 1e-200;
    Problem<TypeParam> p(a);
    TypeParam::hint(p.handle, 1);
    for (T& b : p.b) b *= T(1e-10);
    ASSERT_EQ(p.all_steps(), 0);
    p.expect_least_squares();
    EXPECT_EQ(std::ranges::count(p.x, 0), 3);
}

TEST(SparseQrSteps, NewValuesAndHintsUseTheOldAnalysis)
{
    Problem<D> p(gradient(10, 0.5));
    ASSERT_EQ(p.all_steps(), 0);
    std::vector<double> x = p.solution(), doubled = p.values, zeros(p.values.size());
    for (double& value : doubled) value *= 2;
    for (double& value : x) value /= 2;

    ASSERT_EQ(D::factorize(p.handle, zeros.data()), 0);
    EXPECT_EQ(p.solve(), VOK_SPARSE_INTERNAL_ERROR);
    EXPECT_TRUE(std::isnan(p.x[0]));
    for (const i32 hint : {1, 0, 0}) {
        D::hint(p.handle, hint);
        ASSERT_EQ(D::factorize(p.handle, zeros.data()), 0);
        EXPECT_EQ(p.solve(), hint ? 0 : VOK_SPARSE_INTERNAL_ERROR);
        ASSERT_EQ(D::factorize(p.handle, doubled.data()), 0);
        ASSERT_EQ(p.solve(), 0);
        expect_near(p.solution(), x, 1e-14);
    }
    ASSERT_EQ(D::factorize(p.handle, nullptr), 0);
    ASSERT_EQ(p.solve(), 0);
    p.expect_least_squares();
}

// The handle then has a sorted copy of the caller's arrays.
TEST(SparseQrSteps, APreparedHandleIsReadAsTheCallerHasIt)
{
    Problem<D> p(scattered(60, 60, 3));
    ASSERT_EQ(p.all_steps(), 0);
    std::vector<double> halves = p.solution();
    for (double& value : halves) value /= 2;
    const vok_sparse_descr lower{VOK_SPARSE_TRIANGULAR, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    ASSERT_EQ(vok_sparse_set_trsv_hint_i4(p.handle, plain, lower, 100), 0);
    ASSERT_EQ(vok_sparse_optimize_i4(p.handle), 0);
    std::vector<double> doubled = p.values;
    for (double& value : doubled) value *= 2;

    ASSERT_EQ(p.all_steps(), 0);
    ASSERT_EQ(D::factorize(p.handle, doubled.data()), 0);
    ASSERT_EQ(p.solve(), 0);
    expect_near(p.solution(), halves, 1e-13);
    p.values = doubled;
    ASSERT_EQ(p.all_steps(), 0);
    expect_near(p.solution(), halves, 1e-13);

    // Other values stand where an export tells, also when that has changed.
    ASSERT_EQ(vok_sparse_d_convert_to_3_arrays_in_place_i4(p.handle), 0);
    i32 base, rows, cols, *starts, *ends, *columns;
    double* told;
    ASSERT_EQ(vok_sparse_d_export_csr_i4(p.handle, &base, &rows, &cols, &starts, &ends, &columns, &told), 0);
    std::vector<double> twice_that(told, told + ends[rows - 1] - base);
    for (double& value : twice_that) value *= 2;
    for (double& value : halves) value /= 2;
    ASSERT_EQ(p.all_steps(), 0);
    ASSERT_EQ(D::factorize(p.handle, twice_that.data()), 0);
    ASSERT_EQ(p.solve(), 0);
    expect_near(p.solution(), halves, 1e-13);
}

TEST(SparseQrSteps, ThreadsShareAFactor)
{
    Problem<D> p(gradient(40, 0.5));
    ASSERT_EQ(p.all_steps(), 0);
    std::vector<std::jthread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            for (int i = 0; i < 10; ++i) {
                std::vector<double> y = p.b;
                EXPECT_EQ(D::solve(plain, p.handle, nullptr, by_columns, 1, y.data(), 0, y.data(), 0), 0);
                y.resize(p.a.width);
                expect_near(y, p.solution(), 1e-13);
            }
        });
}

TEST(SparseQrStatuses, ArgumentsAndOrderOfCalls)
{
    Problem<D> p(scattered(6, 4, 2));
    double* const x = p.fresh_x();
    const double* const b = p.b.data();
    const auto solve = [&](i32 operation, i32 layout, i32 columns, i32 ldx) {
        return D::solve(operation, p.handle, nullptr, layout, columns, x, ldx, b, 6);
    };
    EXPECT_EQ(D::factorize(p.handle, nullptr), VOK_SPARSE_NOT_INITIALISED);
    EXPECT_EQ(solve(VOK_SPARSE_TRANSPOSE, by_columns, 0, 4), VOK_SPARSE_INVALID_VALUE);
    EXPECT_EQ(solve(plain, by_columns, 1, -1), VOK_SPARSE_INVALID_VALUE);
    EXPECT_EQ(solve(VOK_SPARSE_TRANSPOSE, by_columns, 1, 4), VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(solve(plain, by_columns, 2, 4), VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(solve(plain, VOK_SPARSE_ROW_MAJOR, 2, 1), VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(solve(plain, VOK_SPARSE_ROW_MAJOR, 1, 2), VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(D::qmult(plain, p.handle, by_columns, 1, nullptr, 6, b, 6), VOK_SPARSE_NOT_INITIALISED);
    EXPECT_EQ(D::hint(nullptr, 1), VOK_SPARSE_NOT_INITIALISED);
    EXPECT_EQ(D::reorder(nullptr, &general), VOK_SPARSE_NOT_INITIALISED);
    const vok_sparse_descr symmetric = {VOK_SPARSE_SYMMETRIC, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    EXPECT_EQ(D::reorder(p.handle, &symmetric), VOK_SPARSE_NOT_SUPPORTED);

    ASSERT_EQ(p.all_steps(), 0);
    EXPECT_EQ(vok_sparse_s_qr_factorize_i4(p.handle, nullptr), VOK_SPARSE_INTERNAL_ERROR);
    ASSERT_EQ(D::reorder(p.handle, &general), 0);
    EXPECT_EQ(p.solve(), VOK_SPARSE_NOT_INITIALISED);
    p.columns.back() = 4;
    EXPECT_EQ(D::reorder(p.handle, &general), VOK_SPARSE_INVALID_VALUE);
    EXPECT_EQ(D::factorize(p.handle, nullptr), VOK_SPARSE_NOT_INITIALISED);
}

TEST(SparseQrStatuses, OtherMatrices)
{
    EXPECT_EQ(Problem<D>(scattered(3, 5, 2)).all_steps(), VOK_SPARSE_NOT_SUPPORTED);
    i32 starts[] = {0, 1}, index = 0;
    double real = 1;
    std::complex<double> complex = 1;
    vok_sparse_handle_i4 *by_coordinates = nullptr, *of_complex = nullptr;
    ASSERT_EQ(vok_sparse_d_create_coo_i4(&by_coordinates, 0, 1, 1, 1, &index, &index, &real), 0);
    ASSERT_EQ(vok_sparse_z_create_csr_i4(&of_complex, 0, 1, 1, starts, starts + 1, &index, &complex), 0);
    EXPECT_EQ(D::reorder(by_coordinates, &general), VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(D::reorder(of_complex, &general), VOK_SPARSE_INTERNAL_ERROR);
    D::destroy(by_coordinates);
    D::destroy(of_complex);
}

TEST(SparseQrStatuses, EachAllocationMayFail)
{
    Problem<D> p(with_multiples(gradient(7, 0.5), 3));
    D::hint(p.handle, 1);
    for (i64 granted = 0;; ++granted) {
        vok_core_test_fail_allocations_after(granted);
        i32 status = D::reorder(p.handle, &general);
        if (status == 0) status = D::factorize(p.handle, nullptr);
        const i32 solved = p.solve();
        vok_core_test_fail_allocations_after(-1);
        if (solved == 0) break;
        ASSERT_EQ(status ? status : solved, VOK_SPARSE_NO_MEMORY);
        ASSERT_EQ(solved, status ? VOK_SPARSE_NOT_INITIALISED : VOK_SPARSE_NO_MEMORY);
        ASSERT_TRUE(std::isnan(p.x[0]));
    }
    p.expect_least_squares();
}

}  // namespace
}  // namespace vok::test
