// Products of sparse matrices with a dense result.
#include "sparse/arithmetic.hpp"

namespace vok::test {
namespace {

// Sparse products with a dense result are compared with the same products of dense matrices.
// expect_update lays out c, works out alpha P + beta C from the reference and hands the arguments
// to a lambda that makes the call under test. expect_sp2md and expect_syrkd_and_syprd supply the
// reference product and the lambda for their functions. The remaining tests look at threads,
// values changed between calls, empty or single lines, and refusals.
constexpr Descr plain{VOK_SPARSE_GENERAL, 0, VOK_SPARSE_NON_UNIT};

template <class Pair> struct DenseProducts : testing::Test {
};
TYPED_TEST_SUITE(DenseProducts, Pairs);

// call(alpha, beta, c, layout, ldc) must make alpha P + beta C of C or of its upper triangle and touch nothing else.
template <class T, class Call> void expect_update(const Reference<T>& p, bool upper, const Call& call)
{
    const std::pair<T, T> factors[] = {{1, 0}, {factor<T>(1.5), factor<T>(-0.5)}, {2, 1}};
    for (const i32 layout : layouts)
        for (const auto& [alpha, beta] : factors) {
            SCOPED_TRACE(testing::Message() << "layout " << layout << ", beta " << beta);
            // expected is copied while c still has its values, so entries outside the updated
            // part, such as those below the diagonal for upper, are expected to stay. The whole of
            // c.values is compared at the end.
            Operand<T> c(p.rows, p.cols, layout, beta == T(1) ? 0 : 3), expected = c;
            for (i64 i = 0; i < p.rows; ++i)
                for (i64 j = upper ? i : 0; j < p.cols; ++j) {
                    // With beta 0 the old contents must not be read: c becomes NaN once expected
                    // has its value, and 0 times NaN would stay NaN in the result.
                    expected(i, j) = product(alpha, p(i, j)) + product(beta, c(i, j));
                    if (beta == T(0)) c(i, j) = nan_value<T>();
                }
            ASSERT_EQ(call(alpha, beta, c.data(), layout, i32(c.ld)), VOK_SPARSE_SUCCESS);
            expect_near(c.values, expected.values, tolerance<T>(200));
        }
}

template <class T, class I>
void expect_sp2md(i32 operation_a, const Stored<T, I>& a, i32 operation_b, const Stored<T, I>& b)
{
    expect_update(a.dense().with(operation_a) * b.dense().with(operation_b), false, [&](auto... rest) {
        return api::sp2md(as<T>, operation_a, plain, a.get(), operation_b, plain, b.get(), rest...);
    });
}

template <class T, class I> void expect_syrkd_and_syprd(i32 operation, const Stored<T, I>& a)
{
    // Operations other than VOK_SPARSE_NON_TRANSPOSE are computed with 12, so VOK_SPARSE_TRANSPOSE
    // has to give the same product, for complex values too. For a of 11 by 6, x * y is 11 by 11,
    // or 6 by 6 with x turned.
    const Reference<T> x = a.dense().with(operation == VOK_SPARSE_NON_TRANSPOSE ? 10 : 12), y = x.with(12);
    expect_update(x * y, true, [&](auto... rest) { return api::syrkd(as<T>, operation, a.get(), rest...); });

    // A random b isn't symmetric, so x * b * y differs on the two sides of the diagonal. syprd is
    // therefore expected to fill all of c, where syrkd fills the upper triangle.
    Reference<T> b(x.cols, x.cols);
    b.values = random_values<T>(b.rows * b.cols);
    expect_update(x * b * y, false, [&](T alpha, T beta, T* c, i32 layout, I ldc) {
        // b takes the layout of c, because syprd refuses two different ones, as
        // RefusedCallsLeaveTheResultAlone shows. So it is laid out anew for each call.
        Operand<T> laid_out(b.rows, b.cols, layout, 2);
        for (i64 i = 0; i < b.rows; ++i)
            for (i64 j = 0; j < b.cols; ++j) laid_out(i, j) = b(i, j);
        return api::syprd(as<T>, operation, a.get(), laid_out.data(), layout, I(laid_out.ld), alpha, beta, c, layout,
                          ldc);
    });
}

TYPED_TEST(DenseProducts, SpmmdAgreesWithDenseMatricesInEveryStorage)
{
    TYPES;
    for (const auto& [left, right] : storage_pairs)
        for (const I rows : {7, 1}) {
            SCOPED_TRACE(testing::Message() << left << " times " << right);
            const Stored<T, I> a(left, rows, 5, untidy(rows, 5)), b(right, 5, 9, untidy(5, 9));
            expect_update(a.dense() * b.dense(), false, [&](T alpha, T beta, T* c, i32 layout, I ldc) {
                // These functions take arrays and no handle, so sizes, block layouts and block
                // size go along as arguments. For BSR, rows and 9 count blocks, while the
                // reference has single rows.
                if (a.storage.format == sparse::csr)
                    return api::csr_ng_n_spmmd(as<T>, rows, I(9), ARRAYS(a), ARRAYS(b), c, layout, ldc, alpha, beta);
                return api::bsr_ng_n_spmmd(as<T>, rows, I(9), ARRAYS(a), ARRAYS(b), c, layout, ldc, alpha, beta,
                                           a.storage.by_columns, b.storage.by_columns, I(a.storage.block));
            });
        }
}

TYPED_TEST(DenseProducts, Sp2mdTakesEveryFormatAndOperation)
{
    TYPES;
    // The two of a pair share format and block size, since sp2md refuses CSR with BSR and blocks
    // of 2 with blocks of 3.
    const std::pair<Storage, Storage> storages[] = {{{sparse::csr, 0}, {sparse::csr, 1, 1, false, true}},
                                                    {{sparse::csc, 1, 1, false, true}, {sparse::csc, 0}},
                                                    {{sparse::bsr, 0, 3, false}, {sparse::bsr, 1, 3, true}}};
    const auto stored = [](const Storage& how, i32 operation, i64 m, i64 n) {
        // The sizes asked for are those after the operation, so a transposed factor of 7 by 5 is
        // stored as 5 by 7. The product is then 7 by 9 for each pair of operations, counted in
        // blocks for BSR.
        if (operation != VOK_SPARSE_NON_TRANSPOSE) std::swap(m, n);
        return Stored<T, I>(how, m, n, untidy(m, n));
    };
    for (const auto& [left, right] : storages)
        for (const i32 operation_a : operations)
            for (const i32 operation_b : operations) {
                SCOPED_TRACE(testing::Message() << left << ", operations " << operation_a << " " << operation_b);
                expect_sp2md(operation_a, stored(left, operation_a, 7, 5), operation_b,
                             stored(right, operation_b, 5, 9));
            }
}

TYPED_TEST(DenseProducts, SyrkdAndSyprdAgreeWithDenseMatrices)
{
    TYPES;
    for (const Storage& how : {Storage{sparse::csr, 0}, Storage{sparse::csr, 1, 1, false, true}})
        for (const i32 operation : operations) {
            SCOPED_TRACE(call_name(how, operation, general));
            expect_syrkd_and_syprd(operation, Stored<T, I>(how, 11, 6, untidy(11, 6)));
        }
}

TEST(DenseProducts, LargeProductsAreSharedAmongThreads)
{
    using T = std::complex<double>;
    const Stored<T, i32> a({}, 210, 190, scattered(210, 190, 0, 40));
    const Stored<T, i32> blocks({sparse::bsr, 0, 2}, 100, 100, scattered(100, 100, 0, 20));
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        expect_sp2md(VOK_SPARSE_NON_TRANSPOSE, a, VOK_SPARSE_TRANSPOSE, a);
        expect_sp2md(VOK_SPARSE_NON_TRANSPOSE, blocks, VOK_SPARSE_NON_TRANSPOSE, blocks);
        for (const i32 operation : {VOK_SPARSE_NON_TRANSPOSE, VOK_SPARSE_TRANSPOSE})
            expect_syrkd_and_syprd(operation, a);
    }
}

// A few columns, many with long rows, and thousands with short ones: threads share each in a way of its own.
TEST(DenseProducts, SyrkdOfTheColumnsHasTheSameBitsOnAnyThreadsInStrictMode)
{
    const struct {
        i64 rows, cols, least, most;
        bool strict;
    } cases[] = {
        {30'000, 7, 3, 5, true}, {3'000, 300, 20, 30, true}, {40'000, 4'100, 1, 1, true}, {40'000, 4'100, 1, 1, false}};
    for (const auto& [rows, cols, least, most, strict] : cases) {
        SCOPED_TRACE(testing::Message() << rows << " x " << cols << ", strict " << strict);
        const Stored<float, i32> a({}, rows, cols, scattered(rows, cols, least, most));
        const auto product_on = [&](i32 threads) {
            const ThreadCap cap(threads);
            std::vector<float> c(size_t(cols * cols), nan_value<float>());
            EXPECT_EQ(
                api::syrkd(as<float>, VOK_SPARSE_TRANSPOSE, a.get(), 1, 0, c.data(), VOK_SPARSE_ROW_MAJOR, i32(cols)),
                VOK_SPARSE_SUCCESS);
            // syrkd leaves the entries below the diagonal as NaN, and NaN is unequal to itself, so
            // even equal results would differ there. Row i has i of them at its front: for i = 2
            // the first two are cleared.
            for (i64 i = 0; i < cols; ++i) std::fill_n(c.begin() + i * cols, i, 0.f);
            return c;
        };
        // The mode outlasts the calls, so it is put back at the end of the round. The checks
        // between are EXPECT, as a failed ASSERT would return before the reset.
        vok_serv_cbwr_set(strict ? VOK_CBWR_STRICT : 0);
        const std::vector<float> expected = product_on(1);
        for (const i32 threads : {3, 8}) {
            // Strict mode has to give equal results whatever the number of threads. Without it the
            // sums may be split in another way and round differently, hence the tolerance.
            if (strict)
                EXPECT_TRUE(product_on(threads) == expected) << threads;
            else
                expect_near(product_on(threads), expected, tolerance<float>(100));
        }
        vok_serv_cbwr_set(0);
    }
}

TEST(DenseProducts, TransposesHaveTheValuesOfTheMoment)
{
    constexpr i32 n = 6, transposed = VOK_SPARSE_TRANSPOSE, by_rows = VOK_SPARSE_ROW_MAJOR;
    Stored<double, i32> a({}, n, n, untidy(n, n));
    const std::vector<double> b(n * n, 1.0);
    const auto results = [&] {
        // One array holds the three results of n * n one behind the other. The zeros matter for
        // syrkd, which leaves its lower triangle as it was: times four they are still zero.
        std::vector<double> c(3 * n * n, 0.0);
        double *const of_sp2md = c.data(), *const of_syrkd = of_sp2md + n * n, *const of_syprd = of_syrkd + n * n;
        EXPECT_EQ(api::sp2md(as<double>, transposed, plain, a.get(), VOK_SPARSE_NON_TRANSPOSE, plain, a.get(), 1, 0,
                             of_sp2md, by_rows, n),
                  VOK_SPARSE_SUCCESS);
        EXPECT_EQ(api::syrkd(as<double>, VOK_SPARSE_NON_TRANSPOSE, a.get(), 1, 0, of_syrkd, by_rows, n),
                  VOK_SPARSE_SUCCESS);
        EXPECT_EQ(api::syprd(as<double>, transposed, a.get(), b.data(), by_rows, n, 1, 0, of_syprd, by_rows, n),
                  VOK_SPARSE_SUCCESS);
        return c;
    };
    const auto sum = [&] {
        const auto c = owned<i32>([&](auto** to) { return api::add(as<double>, transposed, a.get(), 1, a.get(), to); });
        return dense<double>(c.get(), n, n).values;
    };
    std::vector<double> products = results(), added = sum();
    for (double& value : a.values) value *= 2;
    // Each product takes a twice, so doubling a makes it four times as large: 3 * 5 = 15 becomes 6
    // * 10 = 60, while a transpose kept from the first calls would give 6 * 5 = 30. The sum just
    // doubles. Factors of two are exact in binary floating point, so no tolerance is needed.
    for (double& value : products) value *= 4;
    for (double& value : added) value *= 2;
    EXPECT_EQ(results(), products);
    EXPECT_EQ(sum(), added);
}

TEST(DenseProducts, SyrkdOfTheColumnsKeepsNoTranspose)
{
    const Stored<double, i32> a({}, 4, 3, untidy(4, 3));
    double c[9];
    EXPECT_EQ(vok_sparse_d_syrkd_i4(VOK_SPARSE_TRANSPOSE, a.get(), 1, 0, c, VOK_SPARSE_ROW_MAJOR, 3),
              VOK_SPARSE_SUCCESS);
    EXPECT_EQ(a.get()->transpose, nullptr);
}

// The other matrix may then have no rows, and no arrays.
TEST(DenseProducts, EmptyRowsStartAnywhere)
{
    // The same array serves as starts and ends, so row 1 begins and ends at 3 although there are
    // no entries at all. An empty row must not lead to a read at its position.
    i32 places[] = {0, 3}, *const none = nullptr;
    double *const no_values = nullptr, c[8];
    const auto make = [&](i32 rows, i32 cols, i32* starts) {
        return owned<i32>([&](auto dest) {
            return api::create_csr(as<double>, dest, 0, rows, cols, starts, starts, none, no_values);
        });
    };
    const auto a = make(2, 0, places), b = make(0, 4, none);
    const auto expect_zeros = [&](const auto& call) {
        // A product of 2 by 0 and 0 by 4 is 2 by 4 zeros. With beta 0 these have to be written
        // over the nines, though there is nothing to add up.
        std::ranges::fill(c, 9);
        EXPECT_EQ(call(), VOK_SPARSE_SUCCESS);
        EXPECT_EQ(std::ranges::count(c, 0), 8);
    };
    expect_zeros([&] {
        return api::sp2md(as<double>, 10, plain, a.get(), 10, plain, b.get(), 1, 0, c, VOK_SPARSE_ROW_MAJOR, 4);
    });
    expect_zeros([&] {
        return api::csr_ng_n_spmmd(as<double>, 2, 4, 0, no_values, none, places, places, 0, no_values, none, none, none,
                                   c, VOK_SPARSE_ROW_MAJOR, 4, 1, 0);
    });
}

TEST(DenseProducts, ASingleLineNeedsNoLeadingDimension)
{
    const Stored<double, i32> a({}, 3, 2, untidy(3, 2)), column({}, 2, 1, untidy(2, 1)), row({}, 1, 3, untidy(1, 3));
    double c[3], b[9] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    const Descr type_only{VOK_SPARSE_GENERAL, 0, 0};
    // The result is a single column of 3, so no step between columns is taken and an ldc of 1 will
    // do. The same goes for the single row below with its ldc of 0.
    EXPECT_EQ(api::sp2md(as<double>, 10, type_only, a.get(), 10, type_only, column.get(), 1, 0, c,
                         VOK_SPARSE_COLUMN_MAJOR, 1),
              VOK_SPARSE_SUCCESS);
    expect_near(std::vector<double>(c, c + 3), (a.dense() * column.dense()).values, tolerance<double>(9));
    EXPECT_EQ(api::syprd(as<double>, 10, row.get(), b, VOK_SPARSE_ROW_MAJOR, 3, 1, 0, c, VOK_SPARSE_ROW_MAJOR, 0),
              VOK_SPARSE_SUCCESS);
}

TEST(DenseProducts, RefusedCallsLeaveTheResultAlone)
{
    using Matrix = Stored<double, i32>;
    const Places one{{0, 0}};
    const Matrix wide({}, 3, 4, one), tall({}, 4, 3, one), coo({sparse::coo}, 3, 3, one);
    const Matrix twos({sparse::bsr, 0, 2}, 1, 1, one), threes({sparse::bsr, 0, 3}, 1, 1, one);
    const Matrix odd({sparse::bsr, 0, 2, true}, 1, 1, one);
    const Stored<float, i32> single({}, 4, 3, one);
    std::vector<double> b(16, 1), c(16, 1);
    const auto sp2md = [&](const auto& x, const auto& y, i32 layout = VOK_SPARSE_ROW_MAJOR, i32 ldc = 4,
                           Descr descr = plain) {
        return vok_sparse_d_sp2md_i4(10, plain, x.get(), 10, descr, y.get(), 1, 0, c.data(), layout, ldc);
    };
    const auto syrkd = [&](i32 operation, const auto& x, i32 ldc) {
        return vok_sparse_d_syrkd_i4(operation, x.get(), 1, 0, c.data(), VOK_SPARSE_ROW_MAJOR, ldc);
    };
    const auto syprd = [&](i32 operation, const auto& x, i32 ldb, i32 ldc, i32 layout = VOK_SPARSE_ROW_MAJOR) {
        return vok_sparse_d_syprd_i4(operation, x.get(), b.data(), VOK_SPARSE_ROW_MAJOR, ldb, 1, 0, c.data(), layout,
                                     ldc);
    };
    // In wide times wide, 4 columns meet 3 rows. Wide times tall is 3 by 3 and needs an ldc of 3,
    // tall times its transpose is 4 by 4 and needs 4. For syrkd of twos, the unknown operation 13
    // is reported before the format.
    const std::vector<i32> invalid{sp2md(wide, wide),
                                   sp2md(wide, tall, 103, 4, {21, 40, 50}),
                                   sp2md(wide, tall, VOK_SPARSE_ROW_MAJOR, 2),
                                   syrkd(13, twos, 4),
                                   syrkd(10, tall, 3),
                                   syrkd(11, wide, 3),
                                   syprd(9, wide, 4, 4),
                                   syprd(10, wide, 3, 4),
                                   syprd(11, wide, 4, 3)};
    EXPECT_EQ(invalid, std::vector<i32>(invalid.size(), VOK_SPARSE_INVALID_VALUE));
    const std::vector<i32> unsupported{sp2md(coo, coo),       sp2md(wide, twos),
                                       sp2md(twos, threes),   sp2md(twos, odd),
                                       sp2md(wide, single),   sp2md(wide, tall, VOK_SPARSE_ROW_MAJOR, 4, {20, 40, 51}),
                                       syrkd(10, twos, 4),    syrkd(11, single, 4),
                                       syprd(10, twos, 4, 4), syprd(10, wide, 4, 4, VOK_SPARSE_COLUMN_MAJOR)};
    EXPECT_EQ(unsupported, std::vector<i32>(unsupported.size(), VOK_SPARSE_NOT_SUPPORTED));
    // A null handle is reported even before the unknown operation.
    EXPECT_EQ(vok_sparse_d_syrkd_i4(13, nullptr, 1, 0, c.data(), VOK_SPARSE_ROW_MAJOR, 4), VOK_SPARSE_NOT_INITIALISED);
    // b and c began with the same values and b is an input, so equality shows that c is unchanged.
    EXPECT_EQ(c, b);
}

}  // namespace
}  // namespace vok::test
