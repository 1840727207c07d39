/*
 * Adds stored sparse matrices through the exported routines and compares alpha * op(A) + B with
 * the same sum of dense matrices. expect_sum() does this for one pair and also checks the base,
 * the layout and the order of the result; two tests feed it with many storages, orders and thread
 * counts. The last two call the routine directly, for the number of entries kept and for operands
 * that must be refused.
 */
#include "sparse/arithmetic.hpp"

namespace vok::test {
namespace {

template <class Pair> struct Add : testing::Test {
};
TYPED_TEST_SUITE(Add, Pairs);

template <class T, class I> void expect_sum(i32 operation, const Stored<T, I>& a, const Stored<T, I>& b, bool sorted)
{
    const T alpha = factor<T>(1.5);
    const auto c = owned<I>([&](auto dest) { return api::add(as<T>, operation, a.get(), alpha, b.get(), dest); });
    ASSERT_TRUE(c);
    Reference<T> expected = a.dense().with(operation);
    const Reference<T> right = b.dense();
    for (size_t i = 0; i < right.values.size(); ++i) expected.values[i] = alpha * expected.values[i] + right.values[i];
    const sparse::FormatRecord<I>& sum = *c->matrix;
    // The sum takes its format and block size from A. It counts from 1, or stores blocks by
    // columns, only if both operands do: base 1 plus base 0 gives base 0.
    const Storage how{a.storage.format, a.storage.base && b.storage.base, a.storage.block,
                      a.storage.by_columns && b.storage.by_columns};
    // The helper ends a row where the next one starts, so the sum must have no gaps between rows
    // even when the operands do.
    expect_near(added_up(how, b.rows, b.cols, sum.rows_start, sum.col_indx, static_cast<T*>(sum.values)).values,
                expected.values, tolerance<T>(4));
    EXPECT_EQ(sum.index_base, how.base);
    EXPECT_EQ(sum.block_layout, how.by_columns);
    EXPECT_EQ(sum.sorted, sorted);
    // Shifted back by the base so that the row starts can be used as they are: with base 1 the
    // first start is 1 and leads to the first column index.
    const I* const columns = sum.col_indx - sum.index_base;
    for (i64 row = 0; row < sum.rows && sorted; ++row)
        EXPECT_TRUE(std::is_sorted(columns + sum.rows_start[row], columns + sum.rows_end[row]));
}

// In order, without repeats.
Places rising(Places places)
{
    std::ranges::sort(places);
    // Only neighbours are compared, so this needs the sort before it.
    places.erase(std::unique(places.begin(), places.end()), places.end());
    return places;
}

TYPED_TEST(Add, AgreesWithDenseMatricesInEveryStorage)
{
    TYPES;
    for (const auto& [left, right] : storage_pairs)
        for (const i32 operation : operations) {
            // A must be 7 by 9 after the operation to fit B. It is therefore stored as 9 by 7 when
            // it gets transposed.
            const i64 m = operation == VOK_SPARSE_NON_TRANSPOSE ? 7 : 9, n = 16 - m;
            const Places of_a = untidy(m, n), of_b = scattered(7, 9, 0, 6);
            const auto check = [&](const char* order, const Places& a, const Places& b, bool sorted) {
                SCOPED_TRACE(call_name(left, operation, general) + order);
                expect_sum(operation, Stored<T, I>(left, m, n, a), Stored<T, I>(right, 7, 9, b), sorted);
            };
            check(", in any order", of_a, of_b, false);
            check(", sorted", in_order(of_a), in_order(of_b), true);
            check(", rising", rising(of_a), rising(of_b), true);
        }
}

TEST(Add, SharesLargeSumsAmongThreads)
{
    for (const bool sorted : {true, false})
        for (const i32 threads : thread_counts) {
            const ThreadCap cap(threads);
            // Square, so that the matrix can be added to its own transpose.
            const Stored<double, i32> a({sparse::csr, 1}, 700, 700, in_order(scattered(700, 700, 0, 200), sorted));
            expect_sum(VOK_SPARSE_TRANSPOSE, a, a, sorted);
        }
}

TEST(Add, KeepsTheRepeatsOfAAndThoseThatBAdds)
{
    for (const Places& of_b : {Places{{0, 1}, {0, 1}, {0, 4}, {0, 4}}, Places{{0, 4}, {0, 1}, {0, 4}, {0, 1}}}) {
        const Stored<double, i32> a({}, 1, 5, {{0, 4}, {0, 4}}), b({}, 1, 5, of_b);
        const auto c = owned<i32>([&](auto dest) { return vok_sparse_d_add_i4(10, a.get(), 1, b.get(), dest); });
        // The two entries of A in column 4 stay apart and take in those of B, and the two of B in
        // column 1 are kept as well: 2 + 2. Merging all repeats would give 2, and merging none
        // would give 6.
        EXPECT_EQ(c->matrix->nnz, 4);
    }
}

TEST(Add, RefusesWhatDoesNotFitTogether)
{
    using Matrix = Stored<double, i32>;
    const Places one{{0, 0}};
    const Matrix a({}, 3, 4, one), turned({}, 4, 3, one), csc({sparse::csc}, 3, 4, one);
    const Matrix twos({sparse::bsr, 0, 2}, 3, 4, one), threes({sparse::bsr, 0, 3}, 3, 4, one);
    const Stored<float, i32> single({}, 3, 4, one);
    // Shapes and operations that do not fit are invalid values; 11 turns the 3 by 4 matrix, which
    // then no longer matches itself. Mixed formats, block sizes or value types, and a pair in csc,
    // are not supported.
    const struct {
        i32 operation;
        vok_sparse_handle_i4 *a, *b;
        i32 status;
    } calls[] = {
        {10, nullptr, a.get(), VOK_SPARSE_NOT_INITIALISED},       {13, a.get(), a.get(), VOK_SPARSE_INVALID_VALUE},
        {10, a.get(), turned.get(), VOK_SPARSE_INVALID_VALUE},    {11, a.get(), a.get(), VOK_SPARSE_INVALID_VALUE},
        {10, csc.get(), csc.get(), VOK_SPARSE_NOT_SUPPORTED},     {10, a.get(), twos.get(), VOK_SPARSE_NOT_SUPPORTED},
        {10, threes.get(), twos.get(), VOK_SPARSE_NOT_SUPPORTED}, {10, a.get(), single.get(), VOK_SPARSE_NOT_SUPPORTED},
    };
    // Taken by reference, because the message works out the number of the case from the address.
    for (const auto& call : calls) {
        // Starts as null for each case, so the check below shows that a refused call hands out no
        // matrix.
        vok_sparse_handle_i4* c = nullptr;
        EXPECT_EQ(vok_sparse_d_add_i4(call.operation, call.a, 1, call.b, &c), call.status) << &call - calls;
        EXPECT_EQ(c, nullptr);
    }
}

}  // namespace
}  // namespace vok::test
