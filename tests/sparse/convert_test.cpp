// Conversions between all storage formats, against the dense matrix they started from.
#include "core/sparse/handle.hpp"
#include "core/testing.h"
#include "sparse/matrices.hpp"

namespace vok::test {
namespace {

using sparse::Handle;

// Sparse matrices are built from dense samples or hand-written arrays, converted, expanded again
// and compared with what they came from. The typed tests share from_dense, convert and
// check_record of the fixture, with a row of the storages table as source or target. Handles come
// out of owned, which takes the call as a lambda over the place for its result. Comparisons are
// exact, since a conversion moves values and does no rounding. The status tests check which calls
// are refused and that these leave their outputs as they were.
template <class T, class I> struct Types {
    using Value = T;
    using Index = I;
};
using AllTypes = testing::Types<Types<float, i32>, Types<double, i32>, Types<std::complex<float>, i32>,
                                Types<std::complex<double>, i32>, Types<float, i64>, Types<double, i64>,
                                Types<std::complex<float>, i64>, Types<std::complex<double>, i64>>;

// The formats as targets and as sources; BSR with two sizes of blocks.
struct Storage {
    const char* name;
    sparse::Format format;
    // The edge of the square blocks, which must divide both sizes of the matrix. It is 1 for the
    // other formats, and check_record expects the same number in the record.
    i64 block;
    i32 layout;
};
// The order counts: RepeatedBlocksMakeUnsortedRows picks CSR and CSC by their positions 1 and 2.
constexpr Storage storages[] = {
    {"COO", sparse::coo, 1, 0},
    {"CSR", sparse::csr, 1, 0},
    {"CSC", sparse::csc, 1, 0},
    {"BSR of 2 by rows", sparse::bsr, 2, VOK_SPARSE_ROW_MAJOR},
    {"BSR of 2 by columns", sparse::bsr, 2, VOK_SPARSE_COLUMN_MAJOR},
    {"BSR of 6 by columns", sparse::bsr, 6, VOK_SPARSE_COLUMN_MAJOR},
};

template <class Pair> class SparseConvert : public testing::Test {
public:
    using T = typename Pair::Value;
    using I = typename Pair::Index;

    static i32 from_dense(const Reference<T>& a, i32 layout, i32 base, const Storage& to, Handle<I>** dest)
    {
        const bool by_rows = layout == VOK_SPARSE_ROW_MAJOR;
        // A transpose read by columns gives the same sequence as the matrix read by rows. For 6 by
        // 12 that goes with an ld of 12, otherwise 6. The copy must live until the call returns,
        // because values may point into it.
        const Reference<T> turned = a.with(VOK_SPARSE_TRANSPOSE);
        const T* values = (by_rows ? turned : a).values.data();
        const I rows = I(a.rows), cols = I(a.cols), ld = by_rows ? cols : rows;
        switch (to.format) {
            case sparse::coo:
                return api::dense2coo(as<T>, rows, cols, layout, ld, values, base, general, dest);
            case sparse::csr:
                return api::dense2csr(as<T>, rows, cols, layout, ld, values, base, general, dest);
            case sparse::csc:
                return api::dense2csc(as<T>, rows, cols, layout, ld, values, base, general, dest);
            default:
                return api::dense2bsr(as<T>, rows, cols, layout, ld, values, base, I(to.block), to.layout, general,
                                      dest);
        }
    }

    // By the names for any value type with 32-bit indices, by those for one with 64-bit indices.
    static i32 convert(const Handle<I>* from, i32 operation, const Storage& to, Handle<I>** dest)
    {
        // This is a plain if, so both switches are compiled for both index types. With 64-bit
        // indices each case returns here and the second switch isn't reached.
        if (std::is_same_v<I, i64>) switch (to.format) {
                case sparse::coo:
                    return api::convert_any_to_coo(as<T>, from, operation, dest);
                case sparse::csr:
                    return api::convert_any_to_csr(as<T>, from, operation, dest);
                case sparse::csc:
                    return api::convert_any_to_csc(as<T>, from, operation, dest);
                default:
                    return api::convert_any_to_bsr(as<T>, from, I(to.block), to.layout, operation, dest);
            }
        switch (to.format) {
            case sparse::coo:
                return api::convert_coo(from, operation, dest);
            case sparse::csr:
                return api::convert_csr(from, operation, dest);
            case sparse::csc:
                return api::convert_csc(from, operation, dest);
            default:
                return api::convert_bsr(from, I(to.block), to.layout, operation, dest);
        }
    }

    // Sizes, base and ownership of a result, and that a record claims to be sorted only when it is.
    static void check_record(const Handle<I>& handle, const Storage& storage, i32 base)
    {
        ASSERT_EQ(handle.format, storage.format);
        if (handle.format == sparse::coo) {
            const auto& record = *handle.coo_matrix;
            ASSERT_TRUE(record.owns_arrays && record.index_base == base && record.rows == handle.rows);
            // The comparison is strict, so a COO record that claims to be sorted can't hold one
            // place twice: (0, 3) after (0, 3) fails. Without the claim the loop doesn't run and
            // the order is left open.
            for (i64 k = 1; record.sorted && k < record.nnz; ++k)
                ASSERT_TRUE(std::pair(record.row_indx[k - 1], record.col_indx[k - 1]) <
                            std::pair(record.row_indx[k], record.col_indx[k]));
            return;
        }
        const auto& record = *handle.matrix;
        const i64 lines = extent(record, handle.format).lines;
        ASSERT_TRUE(record.owns_arrays && record.three_array && record.index_base == base);
        ASSERT_EQ(record.rows_end, record.rows_start + 1);
        ASSERT_EQ(record.rows_start[0], base);
        // For BSR nnz counts blocks, as the offsets do: with base 1 and 4 blocks the last offset
        // is 5.
        ASSERT_EQ(record.rows_start[lines] - base, record.nnz);
        ASSERT_EQ(record.block_size, storage.block);
        // Offsets include the base, so with base 1 the first line starts at offset 1, which is
        // col_indx + 0. Equal neighbours pass is_sorted, so unlike in COO a sorted line may repeat
        // a column.
        for (i64 line = 0; record.sorted && line < lines; ++line)
            ASSERT_TRUE(std::is_sorted(record.col_indx + record.rows_start[line] - base,
                                       record.col_indx + record.rows_end[line] - base));
    }
};
TYPED_TEST_SUITE(SparseConvert, AllTypes);

TYPED_TEST(SparseConvert, EveryFormatToEveryFormat)
{
    using T = typename TestFixture::T;
    using I = typename TestFixture::I;
    // Both 6 and 12 are multiples of the block sizes 1, 2 and 6, so the matrix and its transpose
    // fit every storage in the table. With blocks of 6 it is one row of two blocks, and transposed
    // two rows of one.
    const Reference<T> a = sample<T>(6, 12);
    for (const i32 dense_layout : layouts)
        for (const i32 base : {0, 1})
            for (const Storage& source : storages) {
                const auto from =
                    owned<I>([&](auto dest) { return this->from_dense(a, dense_layout, base, source, dest); });
                this->check_record(*from, source, base);
                for (const Storage& target : storages)
                    for (const i32 operation : operations) {
                        SCOPED_TRACE(testing::Message() << source.name << " to " << target.name << ", operation "
                                                        << operation << ", base " << base);
                        const auto to =
                            owned<I>([&](auto dest) { return this->convert(from.get(), operation, target, dest); });
                        // A conversion takes no base as an argument; the result has to keep that
                        // of its source.
                        this->check_record(*to, target, base);
                        const Reference<T> expected = a.with(operation);
                        ASSERT_EQ((dense<T>(to.get(), expected.rows, expected.cols)), expected);
                    }
                // Reading the source again after its conversions shows whether one of them wrote
                // to the arrays it was given.
                ASSERT_EQ((dense<T>(from.get(), a.rows, a.cols)), a) << source.name << " was changed";
            }
}

// Blocks of one entry are what CSR has already.
TYPED_TEST(SparseConvert, BlocksOfOneEntryMakeCsr)
{
    using T = typename TestFixture::T;
    using I = typename TestFixture::I;
    const Reference<T> a = sample<T>(6, 12);
    for (const Storage& source : storages) {
        const auto from =
            owned<I>([&](auto dest) { return this->from_dense(a, VOK_SPARSE_ROW_MAJOR, 0, source, dest); });
        const auto to =
            owned<I>([&](auto dest) { return api::convert_bsr(from.get(), I(1), VOK_SPARSE_ROW_MAJOR, 10, dest); });
        // A BSR source stays BSR even with blocks of one, while COO, CSR and CSC give a CSR
        // handle. A caller has to look at the format before reading the result.
        EXPECT_EQ(to->format, source.format == sparse::bsr ? sparse::bsr : sparse::csr) << source.name;
        EXPECT_EQ((dense<T>(to.get(), a.rows, a.cols)), a) << source.name;
    }
}

// Blocks of any order go into larger ones and out again.
TYPED_TEST(SparseConvert, BlocksOfBlocks)
{
    using T = typename TestFixture::T;
    using I = typename TestFixture::I;
    for (const i64 order : {3, 4, 5})
        for (const i32 layout : layouts) {
            // The sizes make two by four small blocks and one by two large ones. For order 3 that
            // is 6 by 12 entries, and each block of 6 gathers four blocks of 3.
            const Reference<T> a = sample<T>(2 * order, 4 * order);
            const Storage small{"", sparse::bsr, order, layout}, large{"", sparse::bsr, 2 * order, layouts[0]};
            const auto first = owned<I>([&](auto dest) { return this->from_dense(a, layouts[0], 0, small, dest); });
            const auto merged = owned<I>([&](auto dest) { return this->convert(first.get(), 10, large, dest); });
            const auto split = owned<I>([&](auto dest) { return this->convert(merged.get(), 10, small, dest); });
            // The merged matrix is checked as well, since two errors that undo each other would
            // leave split correct.
            for (const auto* matrix : {merged.get(), split.get()})
                EXPECT_EQ((dense<T>(matrix, a.rows, a.cols)), a) << "order " << order << ", layout " << layout;
        }
}

// Two blocks at one place are in order, but the columns in their rows come in turns.
TYPED_TEST(SparseConvert, RepeatedBlocksMakeUnsortedRows)
{
    using T = typename TestFixture::T;
    using I = typename TestFixture::I;
    // One block row holds two blocks of 2, both in block column 0. Written out as CSR, each row
    // has the columns 0, 1, 0, 1, and in CSC the rows repeat in the same way.
    I starts[] = {0, 2}, columns[] = {0, 0};
    T values[] = {1, 2, 3, 4, 5, 6, 7, 8};
    const auto from = owned<I>([&](auto dest) {
        return api::create_bsr(as<T>, dest, 0, layouts[0], I(1), I(1), I(2), starts, starts + 1, columns, values);
    });
    // Equal block columns pass for ordered, so the source may count as sorted from here on. That
    // can't be carried over to single rows, and check_record fails if a result claims it.
    ASSERT_EQ(api::order(from.get()), VOK_SPARSE_SUCCESS);
    for (const Storage& target : {storages[1], storages[2]})
        for (const i32 operation : operations) {
            const auto to = owned<I>([&](auto dest) { return this->convert(from.get(), operation, target, dest); });
            ASSERT_NO_FATAL_FAILURE(this->check_record(*to, target, 0)) << target.name << ", operation " << operation;
        }
}

// Rows stored in any order, with gaps between them that hold no valid index, unsorted, one place twice.
TYPED_TEST(SparseConvert, FourArraysWithGaps)
{
    using T = typename TestFixture::T;
    using I = typename TestFixture::I;
    constexpr I gap = std::numeric_limits<I>::max();
    // With base 1, row 0 is at positions 5 to 7 with columns 3, 1, 3, and row 2 at positions 2 and
    // 3 with columns 4, 1. Rows 1 and 3 are empty, as start equals end. Positions 1, 4 and 8
    // belong to no row, so a conversion that walks the array from end to end meets an index out of
    // range there.
    std::vector<I> starts{5, 4, 2, 1}, ends{8, 4, 4, 1}, columns{gap, 4, 1, gap, 3, 1, 3, gap};
    std::vector<T> values = random_values<T>(8);
    Reference<T> expected(4, 4);
    expected(0, 0) = values[5];
    // Column 3 of row 0 occurs twice, with values[4] and values[6]. The later one stands and
    // nothing is summed, so conversions have to keep the order of repeated entries, also through a
    // transpose and into blocks.
    expected(0, 2) = values[6];
    expected(2, 0) = values[2];
    expected(2, 3) = values[1];
    const auto before = columns;
    const auto from = owned<I>([&](auto dest) {
        return api::create_csr(as<T>, dest, 1, I(4), I(4), starts.data(), ends.data(), columns.data(), values.data());
    });
    for (const i32 operation : operations)
        for (const Storage& target : storages) {
            if (target.block > 4) continue;
            const auto to = owned<I>([&](auto dest) { return this->convert(from.get(), operation, target, dest); });
            EXPECT_EQ((dense<T>(to.get(), 4, 4)), expected.with(operation)) << target.name << ' ' << operation;
        }
    // The handle stays the same and changes to three arrays, while the caller's columns must keep
    // their content, gaps included.
    ASSERT_EQ(api::convert_to_3_arrays_in_place(as<T>, from.get()), VOK_SPARSE_SUCCESS);
    EXPECT_EQ(from->matrix->rows_end, from->matrix->rows_start + 1);
    EXPECT_EQ((dense<T>(from.get(), 4, 4)), expected);
    EXPECT_EQ(columns, before);
}

// The defaulted comparison goes by row, column and value, so repeated places with different values
// also come out of sort in one order whatever the storage was.
struct Place {
    i64 row, column;
    double value;
    auto operator<=>(const Place&) const = default;
};

// Reduces a matrix to a sorted list by way of COO, with no dense matrix between. Values are read
// as double, so the handle must hold doubles. Indices keep their base, and lists with different
// bases don't match.
template <class I> std::vector<Place> nonzeros(const Handle<I>* matrix)
{
    const auto list = owned<I>([&](auto dest) { return api::convert_coo(matrix, 10, dest); });
    const auto& record = *list->coo_matrix;
    std::vector<Place> places;
    // Stored zeros are left out, since a block brings zeros for the places its entries don't fill.
    // One entry in a block of 2 would otherwise count as four.
    for (i64 k = 0; k < record.nnz; ++k)
        if (const double value = static_cast<const double*>(record.values)[k])
            places.push_back({record.row_indx[k], record.col_indx[k], value});
    std::sort(places.begin(), places.end());
    return places;
}

// A network: most rows short, a few long, the entries listed in no order; large enough for several threads.
class SparseConvertNetwork : public testing::TestWithParam<i32> {};

// The route is COO to CSR, by operation to the middle format, then by the same operation to CSC.
// Two transposes cancel, so the list at the end must equal that of the start.
TEST_P(SparseConvertNetwork, ThroughAllFormatsAndBack)
{
    // The order must be a multiple of 6 for the blocks. It also has no factor in common with the
    // steps 7, 101 and 1201, which keeps the columns within a row distinct.
    const i32 n = GetParam();
    std::mt19937 bits(1);
    std::vector<i32> rows, columns;
    for (i32 i = 0; i < n; ++i) {
        const i32 first = i32(bits() % n), step = std::array{1, 7, 101, 1201}[bits() % 4];
        for (i32 k = 0; k < (i % 500 == 3 ? n / 3 : 2 + i % 40); ++k) {
            rows.push_back(i);
            columns.push_back((first + k * step) % n);
        }
    }
    // Row and column are swapped with the same partner, which keeps the pairs intact. The values
    // are drawn afterwards and need no swaps.
    for (size_t k = rows.size(); k > 1; --k) {
        const size_t other = bits() % k;
        std::swap(rows[k - 1], rows[other]);
        std::swap(columns[k - 1], columns[other]);
    }
    std::vector<double> values = random_values<double>(i64(rows.size()));
    const auto start = owned<i32>([&](auto dest) {
        return api::create_coo(as<double>, dest, 0, n, n, i32(rows.size()), rows.data(), columns.data(), values.data());
    });
    const auto expected = nonzeros(start.get());
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        for (const i32 operation : {VOK_SPARSE_NON_TRANSPOSE, VOK_SPARSE_TRANSPOSE})
            for (const Storage& middle : storages) {
                const auto first = owned<i32>(
                    [&](auto dest) { return api::convert_csr(start.get(), VOK_SPARSE_NON_TRANSPOSE, dest); });
                const auto second = owned<i32>([&](auto dest) {
                    return SparseConvert<Types<double, i32>>::convert(first.get(), operation, middle, dest);
                });
                const auto third =
                    owned<i32>([&](auto dest) { return api::convert_csc(second.get(), operation, dest); });
                ASSERT_TRUE(nonzeros(third.get()) == expected) << middle.name << ", " << threads << " threads";
            }
    }
}

// Fewer lines are written to side by side, more of them in groups.
INSTANTIATE_TEST_SUITE_P(Orders, SparseConvertNetwork, testing::Values(1920, 2400));

// Memory and time go by the entries: anything as long as a row of this matrix couldn't be had.
TEST(SparseConvertLarge, BlocksOfAVeryWideMatrix)
{
    constexpr i64 width = i64(1) << 50;
    std::vector<i64> starts{0, 3, 3, 4, 5}, columns{width - 1, 5, 4, 0, width - 4};
    std::vector<double> values{1, 2, 3, 4, 5};
    auto matrix = owned<i64>([&](auto dest) {
        return api::create_csr(as<double>, dest, 0, i64(4), width, &starts[0], &starts[1], columns.data(),
                               values.data());
    });
    const auto expected = nonzeros(matrix.get());
    // With size 2, rows 0 and 1 need the last block and the one of columns 4 and 5, and rows 2 and
    // 3 need two more, which makes 4. With size 4, columns width - 1 and width - 4 share a block,
    // as do 4 and 5, and column 0 has its own: 3. Going back to 2 splits each into four, zeros and
    // all: 12.
    for (const auto [size, layout, blocks] : {std::array<i32, 3>{2, VOK_SPARSE_ROW_MAJOR, 4},
                                              {4, VOK_SPARSE_COLUMN_MAJOR, 3},
                                              {4, VOK_SPARSE_ROW_MAJOR, 3},
                                              {2, VOK_SPARSE_COLUMN_MAJOR, 12}}) {
        // Each round starts from the result of the last one. The lambda reads the old handle
        // before the assignment replaces it, so the source exists for the whole call.
        matrix = owned<i64>([&](auto dest) { return api::convert_bsr(matrix.get(), i64(size), layout, 10, dest); });
        EXPECT_EQ(matrix->matrix->nnz, blocks);
        EXPECT_TRUE(nonzeros(matrix.get()) == expected) << size;
    }
}

// Every allocation fails once. The call says so, leaves its result alone, and loses no memory.
TYPED_TEST(SparseConvert, SurvivesMissingMemory)
{
    using T = typename TestFixture::T;
    using I = typename TestFixture::I;
    const Reference<T> a = sample<T>(6, 12);
    for (const Storage& source : storages) {
        const auto from =
            owned<I>([&](auto dest) { return this->from_dense(a, VOK_SPARSE_ROW_MAJOR, 0, source, dest); });
        for (const Storage& target : storages) {
            i32 status = VOK_SPARSE_NO_MEMORY;
            // From 0 upwards each round lets one more allocation succeed before the failure, until
            // the conversion comes through. The bound of 100 stops the loop if that doesn't
            // happen.
            for (i64 allowed = 0; status == VOK_SPARSE_NO_MEMORY; ++allowed) {
                Handle<I>* to = nullptr;
                vok_core_test_fail_allocations_after(allowed);
                status = this->convert(from.get(), VOK_SPARSE_TRANSPOSE, target, &to);
                vok_core_test_fail_allocations_after(-1);
                ASSERT_EQ(to != nullptr, status == VOK_SPARSE_SUCCESS);
                api::destroy(to);
                ASSERT_LT(allowed, 100);
            }
            // The loop also ends on other errors, so success has to be asserted on its own.
            ASSERT_EQ(status, VOK_SPARSE_SUCCESS) << source.name << " to " << target.name;
        }
    }
}

TEST(SparseConvertStatus, WrongArguments)
{
    using H = Handle<i32>;
    std::vector<i32> starts{0, 1, 2, 3, 4}, indices{0, 1, 2, 3};
    std::vector<double> values{1, 2, 3, 4}, result(16, -1);
    const auto a = owned<i32>([&](auto dest) {
        return api::create_csr(as<double>, dest, 0, 4, 4, &starts[0], &starts[1], indices.data(), values.data());
    });
    H* to = nullptr;
    H* same = a.get();
    const vok_sparse_descr symmetric{VOK_SPARSE_SYMMETRIC, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    const auto dense = [&](vok_sparse_descr descr, i32 layout, i32 ld) {
        return api::convert_dense(as<double>, a.get(), descr, layout, ld, result.data());
    };
    const auto compress = [&](i32 rows, i32 layout, i32 ld, i32 base, vok_sparse_descr descr) {
        return api::dense2csr(as<double>, rows, 4, layout, ld, values.data(), base, descr, &to);
    };
    // The calls run in the order of the table while it is initialised. They share to and result,
    // which are checked once below. Blocks of 3 don't divide 4 rows, and an ld of 3 is short for 4
    // columns.
    const struct {
        const char* what;
        i32 status, expected;
    } calls[] = {
        {"no source", api::convert_csr(static_cast<const H*>(nullptr), 10, &to), VOK_SPARSE_NOT_INITIALISED},
        {"no place for the result", api::convert_csr(a.get(), 10, static_cast<H**>(nullptr)),
         VOK_SPARSE_NOT_INITIALISED},
        {"result over the source", api::convert_csc(a.get(), 10, &same), VOK_SPARSE_NOT_SUPPORTED},
        {"unknown operation", api::convert_coo(a.get(), 13, &to), VOK_SPARSE_INVALID_VALUE},
        {"no block size", api::convert_bsr(a.get(), 0, VOK_SPARSE_ROW_MAJOR, 10, &to), VOK_SPARSE_INVALID_VALUE},
        {"unknown block layout", api::convert_bsr(a.get(), 2, 100, 10, &to), VOK_SPARSE_INVALID_VALUE},
        {"blocks that don't fit", api::convert_bsr(a.get(), 3, VOK_SPARSE_ROW_MAJOR, 10, &to),
         VOK_SPARSE_INVALID_VALUE},
        {"no dense matrix",
         api::convert_dense(as<double>, a.get(), general, VOK_SPARSE_ROW_MAJOR, 4, static_cast<double*>(nullptr)),
         VOK_SPARSE_NOT_INITIALISED},
        {"short leading dimension", dense(general, VOK_SPARSE_ROW_MAJOR, 3), VOK_SPARSE_INVALID_VALUE},
        {"unknown layout", dense(general, 100, 4), VOK_SPARSE_INVALID_VALUE},
        {"only general matrices to dense", dense(symmetric, VOK_SPARSE_ROW_MAJOR, 4), VOK_SPARSE_INVALID_VALUE},
        {"another value type",
         api::convert_dense(as<float>, a.get(), general, VOK_SPARSE_ROW_MAJOR, 4, reinterpret_cast<float*>(&result[0])),
         VOK_SPARSE_INVALID_VALUE},
        {"no rows", compress(0, VOK_SPARSE_ROW_MAJOR, 4, 0, general), VOK_SPARSE_INVALID_VALUE},
        {"short dense rows", compress(1, VOK_SPARSE_ROW_MAJOR, 3, 0, general), VOK_SPARSE_INVALID_VALUE},
        {"unknown base", compress(1, VOK_SPARSE_ROW_MAJOR, 4, 2, general), VOK_SPARSE_INVALID_VALUE},
        {"only general matrices from dense", compress(1, VOK_SPARSE_ROW_MAJOR, 4, 0, symmetric),
         VOK_SPARSE_INVALID_VALUE},
    };
    for (const auto& call : calls) EXPECT_EQ(call.status, call.expected) << call.what;
    EXPECT_EQ(to, nullptr);
    EXPECT_EQ(result, std::vector<double>(16, -1));
    // convert_csr gets no value type as an argument and has to take it from the handle. This comes
    // last because the altered field would change the outcome of the calls above.
    a->value_type = 4;
    EXPECT_EQ(api::convert_csr(a.get(), 10, &to), VOK_SPARSE_INTERNAL_ERROR);
}

// A loop keeps one variable for its results, and each time it still holds the address of the last one.
TEST(SparseConvertStatus, AVariableServesForOneResultAfterTheOther)
{
    std::vector<i32> starts{0, 1, 2}, indices{0, 1};
    std::vector<double> values{1, 2};
    Handle<i32>*from, *to = nullptr;
    // An allocator may give the memory of the destroyed to to the next source. Then to holds the
    // address of from before the conversion, by chance and not as a wish to overwrite it, and the
    // call must still succeed. Many rounds give this the time to happen.
    for (int round = 0; round < 1000; ++round) {
        ASSERT_EQ(api::create_csr(as<double>, &from, 0, 2, 2, &starts[0], &starts[1], indices.data(), values.data()),
                  VOK_SPARSE_SUCCESS);
        ASSERT_EQ(api::convert_csc(from, VOK_SPARSE_NON_TRANSPOSE, &to), VOK_SPARSE_SUCCESS) << round;
        api::destroy(from);
        api::destroy(to);
    }
}

// Indices outside the matrix, whatever the source and the result.
TEST(SparseConvertStatus, IndexOutsideTheMatrix)
{
    // Index 2 is the first one outside a matrix of 2 by 2, and it follows a valid entry. In the
    // CSC source the same array holds row indices.
    std::vector<i32> starts{0, 1, 2}, rows{0, 1}, columns{0, 2};
    std::vector<double> values{1, 2}, result(16, -1);
    const std::vector<Owned<i32>> sources = [&] {
        std::vector<Owned<i32>> all;
        all.push_back(owned<i32>([&](auto dest) {
            return api::create_coo(as<double>, dest, 0, 2, 2, 2, rows.data(), columns.data(), values.data());
        }));
        all.push_back(owned<i32>([&](auto dest) {
            return api::create_csr(as<double>, dest, 0, 2, 2, &starts[0], &starts[1], columns.data(), values.data());
        }));
        all.push_back(owned<i32>([&](auto dest) {
            return api::create_csc(as<double>, dest, 0, 2, 2, &starts[0], &starts[1], columns.data(), values.data());
        }));
        return all;
    }();
    for (const auto& source : sources) {
        for (const Storage& target : storages) {
            Handle<i32>* to = nullptr;
            // Blocks of 6 would be refused for their size with the same status, and the bad index
            // would go untested.
            if (target.block > 2) continue;
            for (const i32 operation : operations)
                EXPECT_EQ((SparseConvert<Types<double, i32>>::convert(source.get(), operation, target, &to)),
                          VOK_SPARSE_INVALID_VALUE)
                    << source->format << " to " << target.name;
            EXPECT_EQ(to, nullptr);
        }
        EXPECT_EQ(api::convert_dense(as<double>, source.get(), general, VOK_SPARSE_ROW_MAJOR, 2, result.data()),
                  VOK_SPARSE_INVALID_VALUE);
    }
    // Not even the valid entry at (0, 0) may have been written, so the indices have to be checked
    // before the first write.
    EXPECT_EQ(result, std::vector<double>(16, -1));
}

}  // namespace
}  // namespace vok::test
