#include "sweep_systems.hpp"

namespace vok::test {
namespace {

constexpr i32 symmetric = VOK_SPARSE_SYMMETRIC, forward = VOK_SPARSE_SOR_FORWARD;
constexpr Descr both_triangles{symmetric, full, non_unit}, unit_symmetric{symmetric, full, unit};

// A step and the product behind it, from starts that are scaled by 0, 1 and something else.
template <class T> class Steps {
public:
    explicit Steps(const System& matrix)
        : b_(random_vector<T>(matrix.size(), 2)), start_(random_vector<T>(matrix.cols, 3))
    {
        for (const T alpha : {T(0), T(1), value<T>(0.5, 1)}) {
            const ExactVector x = matrix.relaxed(b_, Exact(alpha) * start_);
            cases_.push_back({alpha, x, matrix.times(x)});
        }
    }

    template <class I> void expect_of(const sparse::Handle<I>* handle, const Descr& descr) const
    {
        const std::vector<T> b = rounded<T>(b_);
        for (const Case& c : cases_) {
            SCOPED_TRACE(testing::Message()
                         << descr.type << ' ' << descr.mode << ' ' << descr.diag << ", alpha " << c.alpha);
            const auto start = [&] { return c.alpha == T(0) ? spoilt<T>(i64(start_.size())) : rounded<T>(start_); };
            std::vector<T> alone = start(), x = start(), y = spoilt<T>(i64(b.size()));
            ASSERT_EQ(api::symgs(as<T>, as_is, handle, descr, c.alpha, b.data(), alone.data()), 0);
            ASSERT_EQ(api::symgs_mv(as<T>, as_is, handle, descr, c.alpha, b.data(), x.data(), y.data()), 0);
            expect_exact(alone, c.x);
            expect_exact(x, c.x);
            expect_exact(y, c.y);
        }
    }

private:
    struct Case {
        T alpha;
        ExactVector x, y;
    };
    ExactVector b_, start_;
    std::vector<Case> cases_;
};

template <class Pair> struct Relax : testing::Test {
};
TYPED_TEST_SUITE(Relax, SweepTypes);

TYPED_TEST(Relax, UnpreparedStepsFollowTheDescriptorAndLeaveTheMatrixAlone)
{
    using T = typename TypeParam::Value;
    System system = random_pattern(70, 70, 6);
    system.give_values(is_complex<T>);
    for (const bool tidy : {true, false}) {
        const SystemHandle<T, typename TypeParam::Index> a(system, tidy);
        const auto columns = a.columns;
        for (i32 type = VOK_SPARSE_GENERAL; type <= VOK_SPARSE_BLOCK_DIAGONAL; ++type)
            for (const i32 fill : {lower, upper, full})
                for (const i32 diag : {non_unit, unit})
                    Steps<T>(system.as(as_is, {type, fill, diag})).expect_of(a.get(), {type, fill, diag});
        EXPECT_TRUE(a.columns == columns && a.handle->matrix->col_indx == a.columns.data());
        EXPECT_FALSE(a.handle->lower_part || a.handle->upper_part);
    }
}

TYPED_TEST(Relax, PreparedStepsRunOnEveryLayout)
{
    using T = typename TypeParam::Value;
    using I = typename TypeParam::Index;
    using enum sparse::ChunkLayout;
    const std::vector<Sample> all = samples(is_complex<T>);
    for (const Sample& sample : all)
        for (const i32 fill : {lower, upper, full}) {
            const Descr descr{symmetric, fill, non_unit};
            const Steps<T> steps(sample.system.as(as_is, descr));
            for (const i32 threads : thread_counts)
                for (const uint32_t family : {narrow_family, wide_family}) {
                    SCOPED_TRACE(testing::Message() << sample.name << ", " << threads << " threads, family " << family);
                    const ThreadCap cap(threads);
                    const SystemHandle<T, I> a(sample.system, threads != 3, family);
                    api::set_symgs_hint(a.get(), as_is, descr, I(1));
                    ASSERT_EQ(api::optimize(a.get()), 0);
                    ASSERT_TRUE(a.analysis(fill));
                    const sparse::ChunkLayout layout = a.analysis(fill)->layout();
                    EXPECT_EQ(layout == narrow, family == narrow_family);
                    if (family == wide_family && threads == 8 && sample.for_threads) {
                        EXPECT_EQ(layout, &sample == &all.front() ? regular : wide);
                    }
                    EXPECT_EQ(a.analysis(fill)->schedule().gains_from_threads(), sample.for_threads && threads > 1);
                    steps.expect_of(a.get(), descr);
                }
        }
}

// As a process has them that owns some rows of a larger matrix.
TYPED_TEST(Relax, ColumnsBeyondTheRowsAreOnlyScaled)
{
    using T = typename TypeParam::Value;
    using I = typename TypeParam::Index;
    System system = grid(48, 18, 11, false);
    system.rows.resize(48 * 18 * 10 - 5);
    system.give_values(is_complex<T>);
    const Steps<T> steps(system);
    const SystemHandle<T, I> a(system, false);
    steps.expect_of(a.get(), both_triangles);
    api::set_symgs_hint(a.get(), as_is, both_triangles, I(many_calls));
    ASSERT_EQ(api::optimize(a.get()), 0);
    ASSERT_TRUE(a.analysis(full));
    steps.expect_of(a.get(), both_triangles);
}

TYPED_TEST(Relax, SorSweepsForward)
{
    using T = typename TypeParam::Value;
    using I = typename TypeParam::Index;
    for (const i64 rows : {80, 67, 0}) {
        System system = random_pattern(80, 80, 6);
        system.give_values(is_complex<T>);
        system = system.as(as_is, {symmetric, upper, non_unit});
        system.rows.resize(size_t(rows));
        const ExactVector b = random_vector<T>(rows, 2), start = random_vector<T>(80, 3);
        const SystemHandle<T, I> a(system, false);
        const T omega = value<T>(1.25, 0.25);
        for (const bool prepared : {false, true})
            for (const Descr descr : {Descr{VOK_SPARSE_GENERAL, full, unit}, unit_symmetric}) {
                if (prepared) api::set_sorv_hint(a.get(), forward, descr, I(many_calls));
                ASSERT_EQ(api::optimize(a.get()), 0);
                for (const T alpha : {T(0), value<T>(0.5, 1)}) {
                    ExactVector expected = Exact(alpha) * start;
                    system.as(as_is, descr).sweep(true, omega, b, expected);
                    std::vector<T> rhs = rounded<T>(b), x = alpha == T(0) ? spoilt<T>(80) : rounded<T>(start);
                    ASSERT_EQ(api::sorv(as<T>, forward, descr, a.get(), omega, alpha, x.data(), rhs.data()), 0);
                    expect_exact(x, expected);
                    EXPECT_EQ(rhs, rounded<T>(b));
                }
            }
        EXPECT_EQ(a.handle->matrix->opt_data->sor_work != nullptr, !is_complex<T>);
    }
}

// The arrays are spoilt once the handle has its slices: only a product that reads these is right.
TYPED_TEST(Relax, ProductsReadTheSlices)
{
    using T = typename TypeParam::Value;
    using I = typename TypeParam::Index;
    constexpr Descr triangle_below{VOK_SPARSE_TRIANGULAR, lower, non_unit},
        triangle_above{VOK_SPARSE_TRIANGULAR, upper, non_unit};
    constexpr Descr stored_below{symmetric, lower, non_unit};
    const struct {
        i32 operation;
        Descr descr;
        Real<T> alpha, beta;
        bool from_slices;
    } cases[] = {{as_is, both_triangles, 1, 0, true},
                 {as_is, unit_symmetric, 1, 0, true},
                 {as_is, stored_below, 1, 0, true},
                 {as_is, triangle_below, 1, 1, true},
                 {as_is, triangle_above, 1, 0, true},
                 {as_is, triangle_below, 1, 0, false},
                 {as_is, triangle_above, 1, 1, false},
                 {as_is, both_triangles, 2, 0, false},
                 {as_is, {VOK_SPARSE_HERMITIAN, lower, non_unit}, 1, 0, false},
                 {as_is, {symmetric, lower, unit}, 1, 0, true},
                 {VOK_SPARSE_TRANSPOSE, triangle_above, 1, 0, false}};
    System system = ragged_grid();
    system.give_values(is_complex<T>);
    const ExactVector x = random_vector<T>(system.size(), 2), start = random_vector<T>(system.size(), 3);
    for (const uint32_t family : {narrow_family, wide_family})
        for (const auto& c : cases) {
            SCOPED_TRACE(&c - cases);
            SystemHandle<T, I> a(system, true, family);
            for (const Descr& descr :
                 {both_triangles, c.descr.type == VOK_SPARSE_TRIANGULAR ? both_triangles : c.descr, stored_below})
                for (const i32 operation : {as_is, c.operation})
                    api::set_symgs_hint(a.get(), operation, descr, I(many_calls));
            ASSERT_EQ(api::optimize(a.get()), 0);
            if (c.from_slices) std::ranges::fill(a.values, nan_value<T>());
            ExactVector expected = system.as(c.operation, c.descr).times(Exact(c.alpha) * x);
            Exact sum = 0;
            for (size_t i = 0; i < x.size(); ++i) sum += std::conj(x[i]) * (expected[i] += Exact(c.beta) * start[i]);
            std::vector<T> y = c.beta ? rounded<T>(start) : spoilt<T>(system.size()), fused = y;
            T dot = nan_value<T>();
            ASSERT_EQ(api::mv(as<T>, c.operation, c.alpha, a.get(), c.descr, rounded<T>(x).data(), c.beta, y.data()),
                      0);
            ASSERT_EQ(api::dotmv(as<T>, c.operation, c.alpha, a.get(), c.descr, rounded<T>(x).data(), c.beta,
                                 fused.data(), &dot),
                      0);
            expect_exact(y, expected);
            expect_exact(fused, expected);
            EXPECT_LE(std::abs(Exact(dot) - sum), tolerance<T>(30) * std::abs(sum));
        }
}

// One handle for all that a preconditioned iteration does. Its unsorted rows are sorted on the way.
TEST(RelaxHints, ShareTheFullMatrixAndItsAnalysis)
{
    System system = ragged_grid();
    system.give_values(false);
    const Descr descr{symmetric, lower, non_unit}, triangle{VOK_SPARSE_TRIANGULAR, lower, non_unit};
    const SystemHandle<double, i32> a(system, false);
    api::set_mv_hint(a.get(), as_is, descr, many_calls);
    ASSERT_EQ(api::optimize(a.get()), 0);
    api::set_symgs_hint(a.get(), as_is, descr, many_calls);
    api::set_trsv_hint(a.get(), VOK_SPARSE_TRANSPOSE, triangle, 1);
    ASSERT_EQ(api::optimize(a.get()), 0);
    const auto* const analysis = a.analysis(lower);
    ASSERT_EQ(api::optimize(a.get()), 0);
    EXPECT_TRUE(analysis && analysis == a.analysis(lower));

    Steps<double>(system.as(as_is, descr)).expect_of(a.get(), descr);
    const ExactVector x = random_vector<double>(system.size(), 2);
    std::vector<double> y = rounded<double>(system.as(VOK_SPARSE_TRANSPOSE, triangle).times(x));
    ASSERT_EQ(api::trsv(as<double>, VOK_SPARSE_TRANSPOSE, 1, a.get(), triangle, y.data(), y.data()), 0);
    expect_exact(y, x);
    for (const Descr& multiplied : {descr, Descr{VOK_SPARSE_TRIANGULAR, upper, non_unit}}) {
        ASSERT_EQ(api::mv(as<double>, as_is, 1, a.get(), multiplied, rounded<double>(x).data(), 0, y.data()), 0);
        expect_exact(y, system.as(as_is, multiplied).times(x));
    }
}

TEST(RelaxStatus, TellsTheFirstThingThatIsWrong)
{
    System narrow = random_pattern(4, 4, 1);
    narrow.rows.emplace_back();
    const SystemHandle<double, i32> square(random_pattern(4, 4, 1), true), wide(random_pattern(4, 5, 1), true),
        tall(narrow, true);
    const SystemHandle<float, i32> single(random_pattern(4, 4, 1), true);
    const auto csc = owned<i32>([&](auto** to) { return api::convert_csc(square.get(), as_is, to); });
    const struct {
        const sparse::Handle<i32>* matrix;
        i32 operation, sor_type;
        Descr descr;
        i32 of_symgs, of_sorv;
    } cases[] = {{nullptr, 11, 113, general, 6, 3},           {nullptr, 10, 110, {27, 0, 0}, 1, 3},
                 {nullptr, 10, 111, general, 1, 1},           {square.get(), 9, 112, general, 6, 6},
                 {csc.get(), 10, 110, {19, 0, 0}, 6, 3},      {csc.get(), 10, 110, general, 6, 6},
                 {square.get(), 10, 110, {21, 43, 50}, 3, 3}, {wide.get(), 10, 110, {21, 40, 51}, 5, 6},
                 {tall.get(), 10, 110, general, 3, 3},        {single.get(), 10, 110, general, 6, 6}};
    std::vector<double> b(5, 1.0), x(5, 7.0), y(5, 7.0);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(api::symgs(as<double>, c.operation, c.matrix, c.descr, 2, b.data(), x.data()), c.of_symgs);
        EXPECT_EQ(api::symgs_mv(as<double>, c.operation, c.matrix, c.descr, 2, b.data(), x.data(), y.data()),
                  c.of_symgs);
        EXPECT_EQ(api::sorv(as<double>, c.sor_type, c.descr, c.matrix, 1, 2, x.data(), b.data()), c.of_sorv);
        EXPECT_TRUE(x == y && y == std::vector<double>(5, 7.0));
    }
    EXPECT_EQ(api::symgs_mv(as<double>, as_is, square.get(), general, 1, b.data(), x.data(), nullptr), 1);
    for (const Descr descr : {general, unit_symmetric}) {
        api::set_symgs_hint(square.get(), as_is, descr, many_calls);
        EXPECT_EQ(api::optimize_csr_symgs(square.get(), square.handle->symgs_hints), 6);
    }
    api::set_sorv_hint(square.get(), VOK_SPARSE_SOR_BACKWARD, general, many_calls);
    EXPECT_EQ(api::optimize_csr_sorv(square.get(), square.handle->sorv_hints), 6);
}

}  // namespace
}  // namespace vok::test
