/*
 * Compares products of a sparse and a dense matrix with products computed from a reference.
 * check_call goes through descriptors and asks is_offered whether a call must succeed or be
 * refused with C unchanged, while check_general expects success for general matrices. The tests
 * feed them small matrices in all storages, then many column counts, threads and large sizes. The
 * last two check wrong arguments and distances between lines that are too short.
 */
#include "sparse/stored.hpp"

namespace vok::test {
namespace {

constexpr i32 plain = VOK_SPARSE_NON_TRANSPOSE;

template <class P> struct SparseMm : testing::Test {
};
TYPED_TEST_SUITE(SparseMm, Pairs);

// Tells which calls must succeed; check_call expects the others to be refused as not supported. A
// layout suits when base 1 meets columns or base 0 meets rows. CSR takes both layouts, other
// storage without blocks only the one that suits.
bool is_offered(const Storage& storage, i32 operation, const Descr& descr, i32 layout, bool complex, bool prepared,
                bool square)
{
    const bool suits = (storage.base == 1) == (layout == VOK_SPARSE_COLUMN_MAJOR);
    if (storage.format != sparse::bsr) return suits || storage.format == sparse::csr;
    if (storage.by_columns != (storage.base == 1)) return false;
    // General blocks take either layout, untransposed if there are no gaps and transposed once
    // prepared. A call that fails this test may still pass the last return, such as blocks with
    // gaps in a layout that suits.
    if (descr.type == VOK_SPARSE_GENERAL && (operation == plain ? !storage.gaps : prepared)) return true;
    if (prepared && square && !storage.gaps && descr.type == VOK_SPARSE_SYMMETRIC &&
        descr.diag == VOK_SPARSE_NON_UNIT && operation != 12)
        return true;
    return suits && descr.type <= VOK_SPARSE_DIAGONAL &&
           !(complex && descr.type == VOK_SPARSE_TRIANGULAR && operation == 12);
}

template <class T, class I>
void check_call(const Stored<T, I>& a, i32 operation, Descr descr, i32 layout, bool prepared)
{
    const Reference<T> matrix = a.described(descr).with(operation);
    // Zero for prepared calls by rows and unprepared ones by columns, otherwise factor(0.5), so
    // each layout meets both kinds of beta over its two calls.
    const T alpha = factor<T>(1.5), beta = prepared == (layout == VOK_SPARSE_ROW_MAJOR) ? T(0) : factor<T>(0.5);
    const bool offered = is_offered(a.storage, operation, descr, layout, is_complex<T>, prepared, a.rows == a.cols);
    Operand<T> b(matrix.cols, 5, layout, 1), c(matrix.rows, 5, layout, 2);
    if (offered) c.spoil_for(beta);
    const Operand<T> want = offered ? expected_product(matrix, alpha, b, beta, c) : c;
    ASSERT_EQ(
        api::mm(as<T>, operation, alpha, a.get(), descr, layout, b.data(), I(b.n), I(b.ld), beta, c.data(), I(c.ld)),
        offered ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NOT_SUPPORTED);
    expect_near(c.values, want.values, tolerance<T>(60));
}

TYPED_TEST(SparseMm, EveryStorageDescriptorOperationAndLayout)
{
    TYPES;
    for (const Storage& storage : all_storages())
        for (const i64 more : {0, 2}) {
            const i64 order = storage.block > 5 ? 2 : storage.block > 1 ? 4 : 13;
            // When more is 2, base 1 gets extra rows and base 0 extra columns: blocks of 2 with
            // base 1 make 6 by 4 blocks. The square case is needed for the symmetric branch of
            // is_offered.
            const i64 m = order + more * storage.base, n = order + more * !storage.base;
            for (const Descr& descr : all_descriptors())
                for (const i32 operation : operations) {
                    // Made anew for each operation, so no earlier hint helps it. Both layouts
                    // share it, though: the unprepared call of the second comes after preparing
                    // for the first, and must still be refused where is_offered says so.
                    const Stored<T, I> a(storage, m, n, untidy(m, n));
                    for (const i32 layout : layouts) {
                        SCOPED_TRACE(call_name(storage, operation, descr) + ", layout " + std::to_string(layout));
                        ASSERT_NO_FATAL_FAILURE(check_call(a, operation, descr, layout, false));
                        ASSERT_EQ(api::set_mm_hint(a.get(), operation, descr, layout, I(5), I(100)),
                                  VOK_SPARSE_SUCCESS);
                        ASSERT_EQ(api::optimize(a.get()), VOK_SPARSE_SUCCESS);
                        ASSERT_NO_FATAL_FAILURE(check_call(a, operation, descr, layout, true)) << "prepared";
                    }
                }
        }
}

template <class T, class I>
void check_general(const Stored<T, I>& a, i64 columns, i32 layout, i64 spare, T beta, i32 operation = plain)
{
    const bool turned = operation != plain;
    Operand<T> b(turned ? a.rows : a.cols, columns, layout, spare), c(turned ? a.cols : a.rows, columns, layout, spare);
    c.spoil_for(beta);
    const T alpha = factor<T>(-2);
    const Operand<T> want = expected_product(a, operation, alpha, b, beta, c);
    ASSERT_EQ(api::mm(as<T>, operation, alpha, a.get(), general, layout, b.data(), I(columns), I(b.ld), beta, c.data(),
                      I(c.ld)),
              VOK_SPARSE_SUCCESS);
    // Longer sums round more, so the mean number of entries in a row is added, by integer
    // division: 139,999 entries in 70,000 rows add 1.
    expect_near(c.values, want.values, tolerance<T>(60 + i64(a.entries.size()) / a.rows));
}

TYPED_TEST(SparseMm, AnyNumberOfColumnsOnThreads)
{
    TYPES;
    for (const Storage storage :
         {Storage{sparse::csr, 1}, {sparse::csr, 0, 1, false, true}, {sparse::bsr, 0, 3}, {sparse::bsr, 1, 2, true}}) {
        // Sizes count blocks, so each storage covers 300 by 900 numbers; blocks of 3 give 100 by
        // 300.
        const i64 m = 300 / storage.block, n = 900 / storage.block;
        const Stored<T, I> a(storage, m, n, scattered(m, n, 0, 9));
        // Goes one by one up to 18, then 25, 32 and so on up to 67.
        for (i64 columns = 1; columns <= 70; columns += columns < 18 ? 1 : 7)
            for (const i32 threads : thread_counts) {
                SCOPED_TRACE(testing::Message() << storage << "; " << columns << " columns, " << threads << " threads");
                const ThreadCap cap(threads);
                const NarrowVectors narrow(threads == 3);
                const T beta = (columns + threads) % 2 ? T(0) : factor<T>(0.5);
                ASSERT_NO_FATAL_FAILURE(check_general(a, columns, VOK_SPARSE_ROW_MAJOR, threads == 8, beta));
                if (columns < 10 || columns > 32) check_general(a, columns, VOK_SPARSE_COLUMN_MAJOR, 1, beta);
            }
    }
}

TEST(SparseMmLarge, ResultsPassTheCache)
{
    // C takes 115,000 * 37 * 4 bytes, about 17 MB, while B has just 100 rows.
    constexpr i64 columns = 37, m = 115'000;
    const Stored<float, i32> a({}, m, 100, scattered(m, 100, 0, 2));
    for (const i32 layout : layouts) check_general(a, columns, layout, 0, 0.f);
}

TEST(SparseMmLarge, ThreadsShareCopiesOfScatteredRows)
{
    constexpr i64 n = 40'000;
    const Stored<double, i32> a({}, n, n, scattered(n, n, 2, 4));
    for (const i32 threads : {1, 3}) {
        const ThreadCap cap(threads);
        check_general(a, 33, VOK_SPARSE_COLUMN_MAJOR, 1, 0.5);
    }
}

// Copies of B by rows would be too large, or wouldn't pay.
TEST(SparseMmLarge, ColumnsThatStayAsTheyAre)
{
    // Untransposed, B holds 1,100,000 * 9 floats, about 40 MB; transposed, C is the long one.
    constexpr i64 few = 2'000, many = 1'100'000;
    const Stored<float, i32> wide({}, few, many, scattered(few, many, 560, 570));
    for (const i32 operation : {VOK_SPARSE_NON_TRANSPOSE, VOK_SPARSE_TRANSPOSE})
        check_general(wide, 9, VOK_SPARSE_COLUMN_MAJOR, 0, 0.f, operation);
    check_general(Stored<double, i32>({}, 70'000, 70'000, band(70'000, 70'000, {0, 1})), 9, VOK_SPARSE_COLUMN_MAJOR, 0,
                  0.5);
}

TEST(SparseMmRefusals, LeaveTheResult)
{
    const Stored<double, i32> a({}, 2, 2, untidy(2, 2));
    const double b[2] = {1, 2};
    std::vector<double> c(2, 7);
    const auto call = [&](i32 operation, Descr descr, i32 layout, const double* from, i32 columns, i32 ld) {
        return api::mm(as<double>, operation, 1, a.get(), descr, layout, from, columns, 1, 0, c.data(), ld);
    };
    // Operation 9 is wrong as well, so the null pointer has to be noticed first; with b given, the
    // same call is an invalid value.
    EXPECT_EQ(call(9, general, 101, nullptr, 1, 1), VOK_SPARSE_NOT_INITIALISED);
    for (const i32 status :
         {call(9, general, 101, b, 1, 1), call(10, {24, 40, 52}, 101, b, 1, 1), call(10, general, 103, b, 1, 1),
          call(10, general, 101, b, 0, 1), call(10, general, 101, b, 1, -1)})
        EXPECT_EQ(status, VOK_SPARSE_INVALID_VALUE);
    // beta is 0, so a call that had started to work would have changed the 7s.
    EXPECT_EQ(c, std::vector<double>(2, 7));
}

// As when matrices by rows are said to lie by columns.
TEST(SparseMmRefusals, LinesThatOverlap)
{
    for (const Storage& storage : {Storage{sparse::csr}, {sparse::csc, 1}, {sparse::bsr, 0, 2}})
        for (const i32 operation : operations)
            for (const i32 layout : layouts)
                for (const i64 columns : {1, 3}) {
                    SCOPED_TRACE(call_name(storage, operation, general) + ", layout " + std::to_string(layout));
                    // Here the layout would be refused whatever the distances are, as in
                    // is_offered.
                    if (storage.format != sparse::csr && (storage.base == 1) != (layout == VOK_SPARSE_COLUMN_MAJOR))
                        continue;
                    const Stored<double, i32> a(storage, 4, 5, untidy(4, 5));
                    const Reference<double> m = a.dense().with(operation);
                    Operand<double> b(m.cols, columns, layout), c(m.rows, columns, layout);
                    const auto call = [&](i64 ldb, i64 ldc) {
                        return api::mm(as<double>, operation, 1, a.get(), general, layout, b.data(), i32(columns),
                                       i32(ldb), 0, c.data(), i32(ldc));
                    };
                    // A single column needs no distance.
                    const bool matters = columns > 1 || layout == VOK_SPARSE_ROW_MAJOR;
                    // By rows with 3 columns, a distance of 2 would start row 1 on the last number
                    // of row 0. With one column by rows the distance becomes 0, which is refused
                    // too.
                    const i32 expected = matters ? VOK_SPARSE_INVALID_VALUE : VOK_SPARSE_SUCCESS;
                    EXPECT_EQ(call(b.ld - 1, c.ld), expected);
                    EXPECT_EQ(call(b.ld, c.ld - 1), expected);
                    EXPECT_EQ(call(b.ld, c.ld), VOK_SPARSE_SUCCESS);
                }
}

}  // namespace
}  // namespace vok::test
