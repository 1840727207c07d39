// Matrices without entries, whose arrays are null as data() of an empty vector is; some have no rows or no columns.
#include "sparse/arithmetic.hpp"

namespace vok::test {
namespace {

// The fixture holds no state: each test builds its matrices itself, and the template parameter
// only makes every test run once for each type listed in Pairs.
template <class P> struct SparseEmpty : testing::Test {
};
TYPED_TEST_SUITE(SparseEmpty, Pairs);

constexpr i32 plain = VOK_SPARSE_NON_TRANSPOSE;
constexpr Descr unit_lower{VOK_SPARSE_TRIANGULAR, VOK_SPARSE_LOWER, VOK_SPARSE_UNIT};

// Calls check(storage, rows, columns), both in blocks.
template <class Check> void for_each_matrix(const Check& check)
{
    // The first element is spelled std::pair because the list's element type is deduced from it;
    // the bare braces after it could not supply one.
    for (const Storage& storage : all_storages())
        for (const auto& [m, n] : {std::pair(3, 2), {2, 2}, {0, 2}, {2, 0}, {0, 0}}) {
            if (storage.gaps) continue;
            SCOPED_TRACE(testing::Message() << storage << "; " << m << " x " << n);
            // The checks are lambdas, so a return inside one, their way of skipping an unsupported
            // combination, ends only that combination and the loop goes on with the next.
            check(storage, m, n);
        }
}

// Each conversion gets a source without entries and must still deliver a matrix of the right shape
// that reads back as zeros. The steps that work on the source itself come last, and its contents
// are compared once more after them.
TYPED_TEST(SparseEmpty, CopiesConversionsAndTransposes)
{
    TYPES;
    for_each_matrix([](const Storage& storage, i64 m, i64 n) {
        const Stored<T, I> a(storage, m, n, {});
        // The expected shape comes from applying the operation to the dense reference, so with
        // single entries a 3 x 2 source must give a 2 x 3 result when transposed. A failed
        // ASSERT_TRUE leaves only this lambda, and the remaining conversions still run.
        const auto expect_copy = [&](const char* name, i32 operation, const auto& make) {
            SCOPED_TRACE(testing::Message() << name << ", operation " << operation);
            const auto made = owned<I>([&](auto dest) { return make(a.get(), dest); });
            ASSERT_TRUE(made);
            const Reference<T> zeros = a.dense().with(operation);
            EXPECT_EQ((dense<T>(made.get(), zeros.rows, zeros.cols)), zeros);
        };
        // A copy takes no operation, hence plain, which leaves the reference unturned.
        expect_copy("copy", plain, [](auto from, auto to) { return api::copy(from, general, to); });
        for (const i32 operation : operations) {
            expect_copy("rows", operation, [&](auto from, auto to) { return api::convert_csr(from, operation, to); });
            expect_copy("columns", operation,
                        [&](auto from, auto to) { return api::convert_csc(from, operation, to); });
            expect_copy("entries", operation,
                        [&](auto from, auto to) { return api::convert_coo(from, operation, to); });
            for (const i32 layout : layouts)
                expect_copy("blocks", operation, [&](auto from, auto to) {
                    return api::convert_bsr(from, I(storage.block), layout, operation, to);
                });
            // Only the status is checked here. The final comparison expects the source in its
            // original shape, so this call must not turn it.
            EXPECT_EQ(api::transposeMatrix(a.get(), operation),
                      storage.format == sparse::coo ? VOK_SPARSE_NOT_SUPPORTED : VOK_SPARSE_SUCCESS);
        }
        if (storage.format == sparse::coo) return;
        EXPECT_EQ(api::order(a.get()), VOK_SPARSE_SUCCESS);
        EXPECT_EQ(api::convert_to_3_arrays_in_place(as<T>, a.get()), VOK_SPARSE_SUCCESS);
        EXPECT_EQ(api::copy_sparse_matrix(a.get()), VOK_SPARSE_SUCCESS);
        EXPECT_EQ((dense<T>(a.get(), a.rows, a.cols)), a.dense());
    });
}

// Announced and prepared, or not.
TYPED_TEST(SparseEmpty, ProductsWithVectorsAndDenseMatrices)
{
    TYPES;
    for_each_matrix([](const Storage& storage, i64 m, i64 n) {
        // The index base, 0 or 1, doubles as the index into layouts, so both layouts are covered
        // without another loop.
        const i32 layout = layouts[storage.base];
        // Block matrices count as classic when their blocks are stored by columns with base 1 or
        // by rows with base 0; the other formats always do. The calls to dotmv and mm are made for
        // classic storage only.
        const bool classic = storage.format != sparse::bsr || storage.by_columns == (storage.base == 1);
        const T beta = factor<T>(0.5);
        for (const i32 operation : operations)
            for (const bool prepared : {false, true}) {
                SCOPED_TRACE(testing::Message() << "operation " << operation << (prepared ? ", prepared" : ""));
                // Built anew for each pass, so that hints from one pass cannot reach another that
                // is meant to run unprepared.
                const Stored<T, I> a(storage, m, n, {});
                if (prepared) {
                    EXPECT_EQ(api::set_mv_hint(a.get(), operation, general, I(100)), VOK_SPARSE_SUCCESS);
                    EXPECT_EQ(api::set_dotmv_hint(a.get(), operation, general, I(100)), VOK_SPARSE_SUCCESS);
                    EXPECT_EQ(api::set_mm_hint(a.get(), operation, general, layout, I(3), I(100)), VOK_SPARSE_SUCCESS);
                    EXPECT_EQ(api::optimize(a.get()), VOK_SPARSE_SUCCESS);
                }
                const Reference<T> zeros = a.dense().with(operation);
                // A 3 x 2 matrix is therefore left out as it stands but takes part when
                // transposed, as 2 x 3.
                if (zeros.rows <= zeros.cols && classic) {
                    Operand<T> x(zeros.cols, 1), y(zeros.rows, 1);
                    // NaN compares unequal to everything, so the check for zero passes only if the
                    // call writes the result, even when there are no rows to sum over.
                    T dot = nan_value<T>();
                    EXPECT_EQ(api::dotmv(as<T>, operation, T(1), a.get(), general, x.data(), T(0), y.data(), &dot),
                              VOK_SPARSE_SUCCESS);
                    EXPECT_EQ(dot, T(0));
                }
                for (const i64 columns : {1, 3}) {
                    Operand<T> b(zeros.cols, columns, layout), c(zeros.rows, columns, layout);
                    // Computed before the call, which overwrites c. With no entries the product
                    // adds nothing and beta * c is left, so a routine that returns early without
                    // scaling c would fail.
                    const Operand<T> want = expected_product(zeros, T(1), b, beta, c);
                    if (columns == 1)
                        EXPECT_EQ(api::mv(as<T>, operation, T(1), a.get(), general, b.data(), beta, c.data()),
                                  VOK_SPARSE_SUCCESS);
                    else if (classic)
                        EXPECT_EQ(api::mm(as<T>, operation, T(1), a.get(), general, layout, b.data(), I(columns),
                                          I(b.ld), beta, c.data(), I(c.ld)),
                                  VOK_SPARSE_SUCCESS);
                    else
                        continue;
                    expect_near(c.values, want.values, tolerance<T>(1));
                }
            }
    });
}

// With an implied unit diagonal and nothing stored, the triangle is the identity, so each solve
// has to return its right-hand side.
TYPED_TEST(SparseEmpty, SolvesWithAUnitDiagonal)
{
    TYPES;
    for_each_matrix([](const Storage& storage, i64 m, i64 n) {
        const i32 layout = layouts[storage.base];
        // Of the shapes supplied, 2 x 2 and 0 x 0 pass this test.
        if (m != n || (storage.format == sparse::bsr && storage.by_columns != (storage.base == 1))) return;
        for (const bool prepared : {false, true}) {
            SCOPED_TRACE(prepared ? "prepared" : "unprepared");
            const Stored<T, I> a(storage, m, n, {});
            if (prepared) {
                EXPECT_EQ(api::set_trsv_hint(a.get(), plain, unit_lower, I(100)), VOK_SPARSE_SUCCESS);
                EXPECT_EQ(api::set_trsm_hint(a.get(), plain, unit_lower, layout, I(3), I(100)), VOK_SPARSE_SUCCESS);
                EXPECT_EQ(api::optimize(a.get()), VOK_SPARSE_SUCCESS);
            }
            Operand<T> x(a.rows, 1), y(a.rows, 1), xs(a.rows, 3, layout), ys(a.rows, 3, layout);
            y.spoil_for(0), ys.spoil_for(0);
            EXPECT_EQ(api::trsv(as<T>, plain, T(1), a.get(), unit_lower, x.data(), y.data()), VOK_SPARSE_SUCCESS);
            EXPECT_EQ(api::trsm(as<T>, plain, T(1), a.get(), unit_lower, layout, xs.data(), I(3), I(xs.ld), ys.data(),
                                I(ys.ld)),
                      VOK_SPARSE_SUCCESS);
            // The tolerance is zero because a solve with the identity and a factor of one involves
            // no rounding.
            expect_near(y.values, x.values, 0);
            expect_near(ys.values, xs.values, 0);
        }
    });
}

// Of two matrices, one or both of which have no entries.
TYPED_TEST(SparseEmpty, SumsAndProductsOfTwoMatrices)
{
    TYPES;
    constexpr Descr whole{VOK_SPARSE_GENERAL, 0, VOK_SPARSE_NON_UNIT};
    for_each_matrix([&](const Storage& storage, i64 m, i64 n) {
        const bool classic = storage.format != sparse::bsr || storage.by_columns == (storage.base == 1);
        if (storage.format == sparse::coo || !classic) return;
        // Sizes are in blocks, like those handed to the check.
        const auto filled = [&](i64 rows, i64 cols, bool with_entries) {
            return Stored<T, I>(storage, rows, cols, with_entries ? band(rows, cols, {0, 1}) : Places());
        };
        // Both having entries is left out: with at least one side empty, the product is always
        // zero and the sum is just the other operand.
        for (const auto& [left, right] : {std::pair(false, false), {true, false}, {false, true}})
            for (const i32 operation : operations) {
                SCOPED_TRACE(testing::Message()
                             << left << " with " << right << " have entries, operation " << operation);
                const bool turned = operation != plain;
                // The shapes are chosen so that a, once the operation is applied, is m x n. For m
                // = 3, n = 2 and a transposing operation, a is 2 x 3, same is 3 x 2 and next is 2
                // x 4, so the product is 3 x 4.
                const Stored<T, I> a = filled(turned ? n : m, turned ? m : n, left), same = filled(m, n, right),
                                   next = filled(n, 4, right);
                if (storage.format != sparse::csc) {
                    const auto sum = owned<I>(
                        [&](auto dest) { return api::add(as<T>, operation, a.get(), T(1), same.get(), dest); });
                    // The operation applies to the left operand only. If neither side has entries,
                    // same is used, whose zeros already have the shape of the sum.
                    Reference<T> expected = (left ? a : same).dense();
                    if (left) expected = expected.with(operation);
                    ASSERT_TRUE(sum);
                    EXPECT_EQ((dense<T>(sum.get(), same.rows, same.cols)), expected);
                }
                Operand<T> c(same.rows, next.cols, VOK_SPARSE_ROW_MAJOR);
                c.spoil_for(0);
                EXPECT_EQ(api::sp2md(as<T>, operation, whole, a.get(), plain, whole, next.get(), T(1), T(0), c.data(),
                                     VOK_SPARSE_ROW_MAJOR, I(c.ld)),
                          VOK_SPARSE_SUCCESS);
                EXPECT_EQ(c.values, std::vector<T>(c.values.size()));
            }
    });
}

TYPED_TEST(SparseEmpty, ProductsWithTheTranspose)
{
    TYPES;
    for_each_matrix([](const Storage& storage, i64 m, i64 n) {
        if (storage.format != sparse::csr) return;
        const Stored<T, I> a(storage, m, n, {});
        for (const i32 operation : operations)
            for (const i32 layout : layouts) {
                // The result is square with the side that the operation leaves outside, and b has
                // the other one: 3 and 2 for a plain 3 x 2 matrix, 2 and 3 for its transpose.
                const i64 order = operation == plain ? m : n, inner = m + n - order;
                Operand<T> b(inner, inner, layout), c(order, order, layout);
                const std::vector<T> before = c.values;
                // Beta is one here, so adding an empty product must leave c exactly as it was.
                // This has to precede the next call, whose beta of zero clears c.
                EXPECT_EQ(api::syrkd(as<T>, operation, a.get(), T(1), T(1), c.data(), layout, I(c.ld)),
                          VOK_SPARSE_SUCCESS);
                EXPECT_EQ(c.values, before);
                EXPECT_EQ(api::syprd(as<T>, operation, a.get(), b.data(), layout, I(b.ld), T(1), T(0), c.data(), layout,
                                     I(c.ld)),
                          VOK_SPARSE_SUCCESS);
                EXPECT_EQ(c.values, std::vector<T>(before.size()));
            }
    });
}

}  // namespace
}  // namespace vok::test
