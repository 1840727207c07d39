// What handles own and derive: sorted lines, the diagonal, the kept transpose, the mirrored triangle, hints.
#include "core/sparse/hints.hpp"
#include "core/testing.h"
#include "layer/sparse/arithmetic/exported.hpp"
#include "layer/sparse/diag.hpp"
#include "layer/sparse/mirror.hpp"
#include "sparse/matrices.hpp"

namespace vok::test {
namespace {

using sparse::DiagData;
using sparse::FormatRecord;
using sparse::Handle;

constexpr vok_sparse_descr triangular(i32 fill, i32 diag = VOK_SPARSE_NON_UNIT)
{
    return {VOK_SPARSE_TRIANGULAR, fill, diag};
}

// The matrix of a record as a dense one.
template <class T, class I> Reference<T> dense(const FormatRecord<I>& record, uint32_t format, const void* values)
{
    const i64 b = record.block_size, base = record.index_base;
    Reference<T> result(record.rows * b, record.cols * b);
    // Entries are assigned and not added, so of a repeated position the last one stays. Positions
    // without an entry keep what Reference starts with.
    for (i64 line = 0; line < extent(record, format).lines; ++line)
        for (i64 k = record.rows_start[line] - base; k < record.rows_end[line] - base; ++k)
            for (i64 number = 0; number < b * b; ++number) {
                // Outer counts along the stored line and inner across it. In blocks of 3, number 5
                // is outer 1 and inner 2 in row-major layout, but outer 2 and inner 1 in the
                // other. A CSC line is a column, which is why the pair is exchanged when the
                // result is written.
                const i64 outer = record.block_layout == sparse::row_major ? number / b : number % b;
                const i64 inner = record.block_layout == sparse::row_major ? number % b : number / b;
                const i64 first = line * b + outer, second = (record.col_indx[k] - base) * b + inner;
                (format == sparse::csc ? result(second, first) : result(first, second)) =
                    static_cast<const T*>(values)[k * b * b + number];
            }
    return result;
}

template <class T> class SparseHandle : public testing::Test {
protected:
    // Lifts the limit on allocations even if a test stopped halfway through with one in force, so
    // that the next test doesn't run out of memory.
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }

    // A square matrix as rows of entries or blocks, the indices of each row reversed.
    Owned<i32> unsorted(const Reference<T>& a, i32 block, i32 layout, i32 base)
    {
        auto handle = owned<i32>([&](auto dest) {
            return api::dense2bsr(as<T>, i32(a.rows), i32(a.cols), VOK_SPARSE_COLUMN_MAJOR, i32(a.rows),
                                  a.values.data(), base, block, layout, general, dest);
        });
        // The record is changed in place behind the library's back: the arrays are the handle's
        // own, so they can be rewritten without touching a.
        FormatRecord<i32>& record = *handle->matrix;
        for (i32 row = 0; row < record.rows; ++row) {
            const i32 start = record.rows_start[row] - base, end = record.rows_end[row] - base;
            // Swaps from both ends towards the middle. Each index takes its whole block of block *
            // block values along, so the matrix stays the same and only the order within the row
            // changes. A row of one entry is left alone.
            for (i32 i = start, j = end - 1; i < j; ++i, --j) {
                std::swap(record.col_indx[i], record.col_indx[j]);
                T* values = static_cast<T*>(record.values);
                std::swap_ranges(values + i * block * block, values + (i + 1) * block * block,
                                 values + j * block * block);
            }
        }
        // The reversal would make a mark of sorted rows untrue, and sorting might then be skipped.
        record.sorted = 0;
        return handle;
    }
};
TYPED_TEST_SUITE(SparseHandle, ValueTypes);

TYPED_TEST(SparseHandle, OrderSortsLinesWithTheirValues)
{
    using T = TypeParam;
    // 48 can be divided by 3, so blocks of 3 fill the matrix without a remainder.
    const Reference<T> a = sample<T>(48, 48);
    for (const i32 threads : thread_counts)
        for (const i32 block : {1, 3}) {
            const ThreadCap cap(threads);
            const auto handle = this->unsorted(a, block, VOK_SPARSE_ROW_MAJOR, 1);
            const FormatRecord<i32>& record = *handle->matrix;
            // Without this check, rows that happened to be sorted already would let the test pass
            // though order did nothing.
            ASSERT_FALSE(lines_sorted(record, 0, record.rows));
            ASSERT_EQ(api::order(handle.get()), VOK_SPARSE_SUCCESS);
            EXPECT_TRUE(lines_sorted(record, 0, record.rows));
            EXPECT_EQ((dense<T>(record, handle->format, record.values)), a);
            // The call sorts the arrays but leaves the mark in the record at 0, so the mark can't
            // be read as the state of the lines.
            EXPECT_EQ(record.sorted, 0);
        }
}

// Long rows meet the quicksort; equal, rising and falling keys must not slow it down or lose values.
TEST(SparseOrder, LongRows)
{
    constexpr i32 n = 200000;
    std::vector<i32> keys(n), starts{0, n};
    std::vector<double> values(n);
    // In turn: every key once in scattered order, strictly falling keys, keys that rise to n / 2
    // and fall again, and just the two keys 0 and 1. The largest product, 199999 * 7919 =
    // 1583792081, still fits an i32.
    const std::vector<std::function<i32(i32)>> patterns = {
        [](i32 i) { return i * 7919 % n; }, [](i32 i) { return n - i; }, [](i32 i) { return std::min(i, n - i); },
        [](i32 i) { return i % 2; }};
    for (const auto& pattern : patterns) {
        // Each value equals its key, so comparing the two arrays after the sort shows whether
        // values moved with their keys.
        for (i32 i = 0; i < n; ++i) values[size_t(i)] = keys[size_t(i)] = pattern(i);
        const auto handle = owned<i32>([&](auto dest) {
            // One row of n entries. It needs n + 1 columns because the falling pattern starts with
            // the key n itself, counted from 0.
            return api::create_csr(as<double>, dest, 0, 1, n + 1, &starts[0], &starts[1], keys.data(), values.data());
        });
        ASSERT_EQ(api::do_order(as<double>, handle.get()), VOK_SPARSE_SUCCESS);
        // The vectors given at creation are looked at, not an export: order sorts in place in the
        // caller's arrays unless the handle has been given its own.
        EXPECT_TRUE(std::is_sorted(keys.begin(), keys.end()));
        EXPECT_TRUE(std::equal(keys.begin(), keys.end(), values.begin()));
    }
}

// The transpose is built once; a complex one gets its second array when it is asked for.
TYPED_TEST(SparseHandle, KeepsItsTranspose)
{
    using T = TypeParam;
    // Both sizes can be divided by 3, as the conversion to blocks of 3 below needs.
    const Reference<T> a = sample<T>(30, 42);
    for (const i32 threads : thread_counts)
        for (const i32 first : {VOK_SPARSE_TRANSPOSE, VOK_SPARSE_CONJUGATE_TRANSPOSE})
            for (const i32 format : {sparse::csr, sparse::csc, sparse::bsr}) {
                const ThreadCap cap(threads);
                const auto source = owned<i32>([&](auto dest) {
                    return api::dense2csr(as<T>, 30, 42, VOK_SPARSE_COLUMN_MAJOR, 30, a.values.data(), 1, general,
                                          dest);
                });
                const auto handle = owned<i32>([&](auto dest) {
                    return format == sparse::csr ? api::convert_csr(source.get(), 10, dest)
                           : format == sparse::csc
                               ? api::convert_csc(source.get(), 10, dest)
                               : api::convert_bsr(source.get(), 3, VOK_SPARSE_COLUMN_MAJOR, 10, dest);
                });
                ASSERT_EQ(api::transposeMatrix(handle.get(), first), VOK_SPARSE_SUCCESS);
                const FormatRecord<i32>* kept = handle->transpose;
                // For real types the conjugate transpose is the plain one, so its numbers go to
                // values. Only a complex matrix asked for the conjugate first starts with
                // conj_values alone.
                const bool conjugated = is_complex<T> && first == VOK_SPARSE_CONJUGATE_TRANSPOSE;
                EXPECT_EQ(kept->conj_values != nullptr, conjugated);
                EXPECT_EQ(kept->values != nullptr, !conjugated);
                // The first operation is asked for again and the other for the first time. Neither
                // may replace the record: the missing array joins the one already kept, so
                // pointers to it stay good.
                for (const i32 operation : {VOK_SPARSE_TRANSPOSE, VOK_SPARSE_CONJUGATE_TRANSPOSE}) {
                    ASSERT_EQ(api::transposeMatrix(handle.get(), operation), VOK_SPARSE_SUCCESS);
                    ASSERT_EQ(handle->transpose, kept);
                    const void* values =
                        is_complex<T> && operation == VOK_SPARSE_CONJUGATE_TRANSPOSE ? kept->conj_values : kept->values;
                    // The kept record is read in the format of the handle itself, so the transpose
                    // of a CSC matrix is CSC again, and that of a block matrix is in blocks.
                    EXPECT_EQ((dense<T>(*kept, handle->format, values)), a.with(operation)) << format;
                }
            }
}

// Rows of the matrix below, by what is on their diagonal: a number, a zero that is stored, nothing.
TYPED_TEST(SparseHandle, FindsAndInvertsTheDiagonal)
{
    using T = TypeParam;
    // Counted from 1, the rows hold columns 3 and 1, columns 4 and 2, column 1, and nothing. The
    // first two are out of order on purpose, so the diagonal positions below are right only after
    // sorting.
    std::vector<i32> starts{1, 3, 5, 6, 6}, columns{3, 1, 4, 2, 1};
    std::vector<T> values{value<T>(5, 5), value<T>(0, 2), value<T>(7, 0), T(0), value<T>(3, 3)};
    // The first diagonal entry becomes a plain 2, whose inverse 0.5 is exact in each value type.
    values[1] = value<T>(2, 0);
    const auto handle = owned<i32>([&](auto dest) {
        return api::create_csr(as<T>, dest, 1, 4, 4, &starts[0], &starts[1], columns.data(), values.data());
    });
    // The handle doesn't own these arrays, so the sorted lines are put elsewhere and the caller's
    // columns stay as they are.
    ASSERT_EQ(sparse::ensure_sorted<T>(*handle), VOK_SPARSE_SUCCESS);
    EXPECT_EQ(columns, (std::vector<i32>{3, 1, 4, 2, 1})) << "the caller's array";
    // Positions of the diagonal refer to the sorted arrays, so they have to be derived from this
    // record and read together with it.
    FormatRecord<i32>& record = handle->sorted_lines();
    EXPECT_EQ((ensure_diag<T>(record, general, true)), VOK_SPARSE_NOT_SUPPORTED);

    // Positions for a unit diagonal first; the values when they are asked for.
    ASSERT_EQ((ensure_diag<T>(record, triangular(VOK_SPARSE_LOWER, VOK_SPARSE_UNIT), true)), VOK_SPARSE_SUCCESS);
    const auto& at = *record.diag_data->row_positions;
    // Positions count from 0 though the matrix counts from 1. Once sorted, the first row has
    // columns 1 and 3 at positions 0 and 1: the diagonal is at 0, the part below it ends at 0 and
    // the part above starts at 1. The third row has just column 1, at position 4, hence no
    // diagonal (-1) and 5 for both limits.
    const auto row = [&](i32 i) { return std::array{at.diag_pos[i], at.lower_end[i], at.upper_start[i]}; };
    EXPECT_EQ(row(0), (std::array{0, 0, 1}));
    EXPECT_EQ(row(1), (std::array{2, 2, 3}));
    EXPECT_EQ(row(2), (std::array{-1, 5, 5}));
    EXPECT_EQ(row(3), (std::array{-1, 5, 5}));
    EXPECT_EQ(record.diag_data->cache_bits, 1u);
    ASSERT_EQ((ensure_diag<T>(record, triangular(VOK_SPARSE_LOWER), true)), VOK_SPARSE_SUCCESS);
    const T* inverse = static_cast<const T*>(record.diag_data->inverse_block->diag_inverse);
    EXPECT_EQ(inverse[0], T(0.5));
    // A zero on the diagonal and an absent one are no error here: the call succeeds, the inverse
    // isn't finite, and the counts below tell the two cases apart.
    EXPECT_FALSE(std::isfinite(std::real(inverse[1])) || std::isfinite(std::real(inverse[2])));
    // The third and fourth rows lack a diagonal entry; the second stores a zero there.
    EXPECT_EQ(record.diag_data->missing_diag_count, 2);
    EXPECT_EQ(record.diag_data->zero_diag_count, 1);

    // Other entries: nothing that was derived from the old ones remains.
    ASSERT_EQ(api::transposeMatrix(handle.get(), VOK_SPARSE_TRANSPOSE), VOK_SPARSE_SUCCESS);
    values[1] = T(4);
    columns = {1, 2, 3, 4, 1};
    starts = {0, 1, 2, 3, 4};
    std::vector<i32> from_zero{0, 1, 2, 3};
    // The new arrays count from 0 and hold one entry in each row, on the diagonal. The handle was
    // created with base 1, so the base has to change along with the arrays.
    ASSERT_EQ(api::set_csr_data_arrays(as<T>, handle.get(), 0, 0, 1, 0, &starts[0], &starts[1], from_zero.data(),
                                       values.data()),
              VOK_SPARSE_SUCCESS);
    EXPECT_EQ(handle->transpose, nullptr);
    ASSERT_EQ(sparse::ensure_sorted<T>(*handle), VOK_SPARSE_SUCCESS);
    ASSERT_EQ((ensure_diag<T>(handle->sorted_lines(), triangular(VOK_SPARSE_LOWER), true)), VOK_SPARSE_SUCCESS);
    const DiagData<i32>& others = *handle->sorted_lines().diag_data;
    // The second row now has 4 on its diagonal. Had the old inverse been kept, a number that isn't
    // finite would stand here.
    EXPECT_EQ(static_cast<const T*>(others.inverse_block->diag_inverse)[1], T(0.25));
    EXPECT_EQ(others.missing_diag_count, 0);
}

TYPED_TEST(SparseHandle, FactorsDiagonalBlocks)
{
    using T = TypeParam;
    // In blocks of 2 this gives three block rows: one with the invertible block 1 1 over 2 0, one
    // with a block of four ones, and one whose only block lies in the first block column.
    Reference<T> a(6, 6);
    a(0, 0) = a(0, 1) = T(1);
    a(1, 0) = T(2);
    a(2, 2) = a(2, 3) = a(3, 2) = a(3, 3) = T(1);  // singular
    a(4, 0) = T(1);                                // no block on the diagonal
    for (const i32 layout : layouts) {
        const auto handle = this->unsorted(a, 2, layout, 0);
        ASSERT_EQ(sparse::ensure_sorted<T>(*handle), VOK_SPARSE_SUCCESS);
        // The handle owns its arrays, so they were sorted in place and its own record can be used
        // directly.
        FormatRecord<i32>& record = *handle->matrix;
        const vok_sparse_descr blocks{VOK_SPARSE_BLOCK_DIAGONAL, 0, VOK_SPARSE_NON_UNIT};
        // The same record is asked for the triangular data and then for the factors of the blocks,
        // so the second request must add to what the first one left.
        ASSERT_EQ((ensure_diag<T>(record, triangular(VOK_SPARSE_LOWER), true)), VOK_SPARSE_SUCCESS);
        ASSERT_EQ((ensure_diag<T>(record, blocks, true)), VOK_SPARSE_SUCCESS);
        const auto& diag = *record.diag_data->inverse_block;
        // The factors are stored by columns, 2 and 1/2 and then 0 and 1, whichever layout the
        // blocks of the matrix have.
        const T* lu = static_cast<const T*>(diag.block_lu);
        // Rows exchanged: 2 0 over 1 1 gives the factor 1/2 and the pivot 1.
        EXPECT_EQ(std::vector<T>(lu, lu + 4), (std::vector<T>{T(2), T(0.5), T(0), T(1)}));
        // Pivots count from 1: the first step exchanged row 1 with row 2.
        EXPECT_EQ(diag.block_pivots[0], 2);
        // The block of ones and the absent block both count as singular, but only the absent one
        // counts as missing.
        EXPECT_EQ(record.diag_data->singular_block_count, 2);
        EXPECT_EQ(record.diag_data->missing_diag_count, 1);
    }
}

// Either triangle of a symmetric or Hermitian matrix gives the full one; the other triangle isn't looked at.
TYPED_TEST(SparseHandle, MirrorsAStoredTriangle)
{
    using T = TypeParam;
    constexpr i64 n = 24;
    const Reference<T> stored = sample<T>(n, n);
    for (const i32 threads : thread_counts)
        for (const i32 block : {1, 3})
            for (const i32 layout : layouts)
                for (const i32 fill : {VOK_SPARSE_LOWER, VOK_SPARSE_UPPER})
                    for (const bool conjugated : {false, true}) {
                        const ThreadCap cap(threads);
                        Reference<T> expected(n, n);
                        for (i64 i = 0; i < n; ++i)
                            for (i64 j = 0; j <= i; ++j) {
                                // With j <= i, stored(i, j) lies in the lower triangle and
                                // stored(j, i) in the upper. Only the chosen triangle is read, and
                                // since the sample isn't made symmetric, a glance at the other one
                                // would show in the result.
                                const T kept = fill == VOK_SPARSE_LOWER ? stored(i, j) : stored(j, i);
                                const T mirrored = conjugated ? conjugate(kept) : kept;
                                expected(i, j) = fill == VOK_SPARSE_LOWER ? kept : mirrored;
                                expected(j, i) = fill == VOK_SPARSE_LOWER ? mirrored : kept;
                                // On the diagonal both assignments above hit the same entry, and
                                // one of them may have written the conjugate. The diagonal must
                                // come through as it was stored, even if it has an imaginary part.
                                if (i == j) expected(i, i) = kept;
                            }
                        const auto handle = this->unsorted(stored, block, layout, 1);
                        FormatRecord<i32> full;
                        // The source still has its rows reversed and counts from 1, so mirror has
                        // to cope with both and give sorted rows all the same.
                        ASSERT_EQ(sparse::mirror<T>(*handle->matrix, fill == VOK_SPARSE_LOWER, conjugated, full),
                                  VOK_SPARSE_SUCCESS);
                        ASSERT_EQ((dense<T>(full, handle->format, full.values)), expected)
                            << "fill " << fill << ", blocks of " << block << ", layout " << layout;
                        EXPECT_TRUE(lines_sorted(full, 0, full.rows));
                        // The diagonal positions come with the mirrored matrix, and each row has
                        // one. The index found there equals the row itself, so the result counts
                        // from 0 though the source counts from 1.
                        for (i32 row = 0; row < full.rows; ++row)
                            ASSERT_EQ(full.col_indx[full.diag_data->row_positions->diag_pos[row]], row);
                    }
}

TEST(SparseMirror, AddsRepeatedEntriesAndSkipsRowsThatEndBeforeTheyStart)
{
    // Row 0 is entry 0. Row 1 would run from 4 to 2 and so has no entries. Row 2 takes entries 1
    // to 4, with the columns 2, 0, 2, 0.
    std::vector<i32> starts{0, 4, 1}, ends{1, 2, 5}, columns{0, 2, 0, 2, 0};
    std::vector<double> values{1, 2, 3, 4, 5};
    const auto handle = owned<i32>([&](auto dest) {
        return api::create_csr(as<double>, dest, 0, 3, 3, starts.data(), ends.data(), columns.data(), values.data());
    });
    FormatRecord<i32> full;
    ASSERT_EQ(sparse::mirror<double>(*handle->matrix, true, false, full), VOK_SPARSE_SUCCESS);
    ASSERT_EQ(full.nnz, 5);
    const double* sums = static_cast<const double*>(full.values);
    EXPECT_EQ(std::vector(full.col_indx, full.col_indx + 5), (std::vector{0, 2, 1, 0, 2}));
    // In row 2, 3 + 5 = 8 goes to column 0 and 2 + 4 = 6 to the diagonal; the 8 is mirrored into
    // row 0. The empty row 1 gets a zero on its diagonal, which makes five entries in all.
    EXPECT_EQ(std::vector(sums, sums + 5), (std::vector<double>{1, 8, 0, 8, 6}));
    EXPECT_EQ(handle->matrix->col_indx, columns.data());
    EXPECT_EQ(columns, (std::vector{0, 2, 0, 2, 0}));
}

// The caller's arrays stay the caller's: unchanged by a copy, and valid after the handle has gone.
TEST(SparseOwnership, CopiesLeaveTheCallersArrays)
{
    std::vector<i32> starts{0, 2, 2, 3}, columns{2, 0, 1};
    std::vector<double> values{1, 2, 3};
    const auto handle = owned<i32>([&](auto dest) {
        return api::create_csr(as<double>, dest, 0, 3, 3, &starts[0], &starts[1], columns.data(), values.data());
    });
    // Copied before the original is sorted, so the export further down must still show the order
    // 2, 0, 1.
    const auto copy = owned<i32>([&](auto dest) { return api::copy(handle.get(), general, dest); });
    const auto* record = handle->matrix;
    // With the flag at 0 the handle may not exchange its arrays for copies, and the request is an
    // error. With 1 it may, and asking a second time does no harm.
    ASSERT_EQ(api::set_inplace_copy(handle.get(), 0), VOK_SPARSE_SUCCESS);
    EXPECT_EQ(api::copy_sparse_matrix(handle.get()), VOK_SPARSE_INTERNAL_ERROR);
    ASSERT_EQ(api::set_inplace_copy(handle.get(), 1), VOK_SPARSE_SUCCESS);
    for (int twice = 0; twice < 2; ++twice) ASSERT_EQ(api::copy_sparse_matrix(handle.get()), VOK_SPARSE_SUCCESS);
    ASSERT_EQ(api::order(handle.get()), VOK_SPARSE_SUCCESS);
    // The record stays where it is and only the arrays in it are replaced, so pointers to the
    // record remain good while pointers to its old arrays no longer lead to the handle's data.
    EXPECT_EQ(handle->matrix, record);
    EXPECT_NE(record->col_indx, columns.data());
    // The sort came after the handle got its own arrays, so unlike in the test of long rows the
    // caller's columns keep their order.
    EXPECT_EQ(columns, (std::vector<i32>{2, 0, 1}));

    i32 base, rows, cols, *first, *last, *indices;
    double* numbers;
    ASSERT_EQ(api::export_csr(as<double>, copy.get(), &base, &rows, &cols, &first, &last, &indices, &numbers),
              VOK_SPARSE_SUCCESS);
    EXPECT_TRUE(std::equal(columns.begin(), columns.end(), indices) &&
                std::equal(values.begin(), values.end(), numbers));
    EXPECT_NE(indices, columns.data());
    // An export must name the format and the value type of the handle: asking for columns of a
    // matrix kept by rows, or for float from double, is refused.
    EXPECT_EQ(api::export_csc(as<double>, copy.get(), &base, &rows, &cols, &first, &last, &indices, &numbers),
              VOK_SPARSE_INVALID_VALUE);
    float* others;
    EXPECT_EQ(api::export_csr(as<float>, copy.get(), &base, &rows, &cols, &first, &last, &indices, &others),
              VOK_SPARSE_INVALID_VALUE);
    EXPECT_EQ(api::destroy(static_cast<Handle<i32>*>(nullptr)), VOK_SPARSE_SUCCESS);
}

// The arrays of a copy, as an export tells them, put into another handle of the same size.
TYPED_TEST(SparseHandle, ArraysGoFromHandleToHandle)
{
    using T = TypeParam;
    const Reference<T> a = sample<T>(6, 12);
    i32 base, rows, cols, nnz, block, layout, *starts, *ends, *indices;
    T *values, *const none = nullptr;
    i32* const no_indices = nullptr;
    // Source and converted handle go out of scope here and only the copy is returned, so its
    // arrays mustn't depend on either of them.
    const auto copy_of = [&](const auto& convert) {
        const auto source = owned<i32>([&](auto dest) {
            return api::dense2csr(as<T>, 6, 12, VOK_SPARSE_COLUMN_MAJOR, 6, a.values.data(), 1, general, dest);
        });
        const auto converted = owned<i32>([&](auto dest) { return convert(source.get(), dest); });
        return owned<i32>([&](auto dest) { return api::copy(converted.get(), general, dest); });
    };

    const auto list = copy_of([](auto* from, auto dest) { return api::convert_coo(from, 10, dest); });
    ASSERT_EQ(api::export_coo(as<T>, list.get(), &base, &rows, &cols, &nnz, &starts, &indices, &values), 0);
    // Created without arrays and with base 0; the call that sets them brings the base that the
    // export reported.
    const auto other_list = owned<i32>(
        [&](auto dest) { return api::create_coo(as<T>, dest, 0, rows, cols, nnz, no_indices, no_indices, none); });
    // Only pointers are passed on, so the exporting handle must outlive this one. Handles in one
    // scope are destroyed in reverse order, which sees to that here and for the two pairs below.
    ASSERT_EQ(api::set_coo_data_arrays(as<T>, other_list.get(), 0, 0, 0, base, starts, indices, values), 0);
    EXPECT_EQ((test::dense<T>(other_list.get(), 6, 12)), a);

    const auto by_columns = copy_of([](auto* from, auto dest) { return api::convert_csc(from, 10, dest); });
    ASSERT_EQ(api::export_csc(as<T>, by_columns.get(), &base, &rows, &cols, &starts, &ends, &indices, &values), 0);
    const auto other_columns = owned<i32>([&](auto dest) {
        return api::create_csc(as<T>, dest, 0, rows, cols, no_indices, no_indices, no_indices, none);
    });
    ASSERT_EQ(api::set_csc_data_arrays(as<T>, other_columns.get(), 0, 0, 0, base, starts, ends, indices, values), 0);
    EXPECT_EQ((test::dense<T>(other_columns.get(), 6, 12)), a);

    const auto blocks =
        copy_of([](auto* from, auto dest) { return api::convert_bsr(from, 3, VOK_SPARSE_COLUMN_MAJOR, 10, dest); });
    ASSERT_EQ(
        api::export_bsr(as<T>, blocks.get(), &base, &layout, &rows, &cols, &block, &starts, &ends, &indices, &values),
        0);
    const auto other_blocks = owned<i32>([&](auto dest) {
        // Layout and block size are fixed at creation, and the call that sets the arrays takes
        // neither. They therefore have to come from the export too.
        return api::create_bsr(as<T>, dest, 0, layout, rows, cols, block, no_indices, no_indices, no_indices, none);
    });
    ASSERT_EQ(api::set_bsr_data_arrays(as<T>, other_blocks.get(), 0, 0, 0, base, starts, ends, indices, values), 0);
    EXPECT_EQ((test::dense<T>(other_blocks.get(), 6, 12)), a);
}

// Whatever a handle has derived is released with it, and a failure leaves it as it was.
TYPED_TEST(SparseHandle, SurvivesMissingMemory)
{
    using T = TypeParam;
    const Reference<T> a = sample<T>(12, 12);
    // The steps run in this order on one handle: the diagonal is looked for after the rows were
    // sorted, and the second transpose finds the record of the first.
    const std::function<i32(Handle<i32>&)> steps[] = {
        [](auto& handle) { return sparse::ensure_sorted<T>(handle); },
        [](auto& handle) { return ensure_diag<T>(*handle.matrix, triangular(VOK_SPARSE_LOWER), true); },
        [](auto& handle) { return api::transposeMatrix(&handle, VOK_SPARSE_TRANSPOSE); },
        [](auto& handle) { return api::transposeMatrix(&handle, VOK_SPARSE_CONJUGATE_TRANSPOSE); },
        [](auto& handle) { return sparse::ensure_mirror<T>(handle, VOK_SPARSE_LOWER); },
    };
    for (const i32 block : {1, 3}) {
        const auto handle = this->unsorted(a, block, VOK_SPARSE_ROW_MAJOR, 0);
        handle->matrix->owns_arrays = 0;  // so that sorting needs a copy
        // Once the handle no longer owns its arrays, destroying it won't release them. The
        // pointers are noted before a step can put others in their place, and the test frees them
        // itself at the end.
        void* arrays[] = {handle->matrix->rows_start, handle->matrix->col_indx, handle->matrix->values};
        for (const auto& step : steps) {
            i32 status = VOK_SPARSE_NO_MEMORY;
            // Each round allows one allocation more, so every point at which memory can run out is
            // met in turn. If a step needs three in one go, it fails with 0, 1 and 2 allowed and
            // succeeds with 3. The bound of 100 stops a step that never succeeds.
            for (i64 allowed = 0; status == VOK_SPARSE_NO_MEMORY && allowed < 100; ++allowed) {
                vok_core_test_fail_allocations_after(allowed);
                status = step(*handle);
                // Lifted straight after the step, since the checks and the test's own vectors
                // allocate as well.
                vok_core_test_fail_allocations_after(-1);
            }
            ASSERT_EQ(status, VOK_SPARSE_SUCCESS);
            EXPECT_EQ((dense<T>(*handle->matrix, handle->format, handle->matrix->values)), a);
        }
        for (void* array : arrays) vok_serv_free(array);
    }
}

TEST(SparseProperties, FlagsAndArrays)
{
    // Starts and ends are separate vectors, which is why three_array is expected to be 0 below.
    std::vector<i32> starts{1, 3, 5}, ends{3, 5, 8}, indices(8);
    std::vector<double> values(8);
    const auto csr = owned<i32>([&](auto dest) {
        return api::create_csr(as<double>, dest, 1, 3, 2, static_cast<i32*>(nullptr), static_cast<i32*>(nullptr),
                               static_cast<i32*>(nullptr), static_cast<double*>(nullptr));
    });
    const auto set = [&](i32 sycl, i32* columns) {
        // The 7 is the mark for sorted rows, which the getters return unchanged below; any number
        // that isn't zero will do, not just 1.
        return api::set_csr_data_arrays(as<double>, csr.get(), sycl, 0, 7, 1, starts.data(), ends.data(), columns,
                                        values.data());
    };
    i32 sorted = 0;
    const FormatRecord<i32>& record = *csr->matrix;
    ASSERT_EQ(set(0, indices.data()), VOK_SPARSE_SUCCESS);
    EXPECT_EQ(std::pair(record.nnz, record.three_array), std::pair(0, 0));
    ASSERT_EQ(set(1, indices.data()), VOK_SPARSE_SUCCESS);
    EXPECT_EQ(record.nnz, 7);
    ASSERT_EQ(api::get_sorted_property(csr.get(), &sorted), VOK_SPARSE_SUCCESS);
    // Set back to 0, so that the typed getter has to write the number itself to pass the next
    // check.
    EXPECT_EQ(std::exchange(sorted, 0), 7);
    ASSERT_EQ(api::do_get_sorted_property(as<double>, csr.get(), &sorted), VOK_SPARSE_SUCCESS);
    EXPECT_EQ(sorted, 7);
    EXPECT_EQ(api::order(csr.get()), VOK_SPARSE_SUCCESS) << "said to be sorted";

    const auto coo = owned<i32>([&](auto dest) {
        return api::create_coo(as<double>, dest, 0, 3, 3, 1, indices.data(), indices.data(), values.data());
    });
    EXPECT_EQ(api::order(coo.get()), VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(api::copy_sparse_matrix(coo.get()), VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(api::transposeMatrix(coo.get(), VOK_SPARSE_TRANSPOSE), VOK_SPARSE_NOT_SUPPORTED);
    // The flags live in the list's own record, coo_matrix, and are reached through the entries
    // with and without a value type alike.
    ASSERT_EQ(api::set_is_sycl_cpu(coo.get(), 1), VOK_SPARSE_SUCCESS);
    EXPECT_EQ(coo->coo_matrix->is_sycl_cpu, 1);
    ASSERT_EQ(api::do_set_is_sycl_cpu(as<double>, coo.get(), 0), VOK_SPARSE_SUCCESS);
    EXPECT_EQ(coo->coo_matrix->is_sycl_cpu, 0);
    ASSERT_EQ(api::do_set_inplace_copy(as<double>, coo.get(), 0), VOK_SPARSE_SUCCESS);
    EXPECT_EQ(coo->coo_matrix->inplace_copy, 0);
    // No value type has this number. The flag and the sort now give an internal error, the sort
    // even though it would refuse a list anyway: it looks at the type before the format. The copy
    // still names the format.
    coo->value_type = 4;
    EXPECT_EQ(api::set_inplace_copy(coo.get(), 0), VOK_SPARSE_INTERNAL_ERROR);
    EXPECT_EQ(api::order(coo.get()), VOK_SPARSE_INTERNAL_ERROR);
    EXPECT_EQ(api::copy_sparse_matrix(coo.get()), VOK_SPARSE_NOT_SUPPORTED);
}

// Handles over arrays that count from 0 where the caller says 1: using them would read in front of the arrays.
TEST(SparseProperties, ArraysThatCountFromAnotherBase)
{
    // Row 0 is empty, row 1 has columns 0 and 2, and row 2 has column 2. With base 1 the first
    // start would lead to position -1.
    std::vector<i32> starts{0, 0, 2, 3}, indices{0, 2, 2};
    std::vector<double> values{1, 2, 3}, x(3, 1), y(3, 7), square(9);
    Handle<i32>* none = nullptr;
    const vok_sparse_descr lower = triangular(VOK_SPARSE_LOWER, VOK_SPARSE_UNIT);
    // A sound operand that counts from 0, so a refused sum can only be due to the other one.
    const auto right = owned<i32>([&](auto dest) {
        return api::create_csr(as<double>, dest, 0, 3, 3, &starts[0], &starts[1], indices.data(), values.data());
    });
    constexpr i32 plain = VOK_SPARSE_NON_TRANSPOSE, by_rows = VOK_SPARSE_ROW_MAJOR;
    // Uses that are tried on compressed rows alone. Those in the second table are tried on a list
    // of entries as well.
    const std::pair<const char*, std::function<i32(Handle<i32>*)>> compressed_uses[] = {
        {"trsv", [&](auto a) { return api::trsv(as<double>, plain, 1, a, lower, x.data(), y.data()); }},
        {"order", [&](auto a) { return api::order(a); }},
        {"transpose", [&](auto a) { return api::transposeMatrix(a, VOK_SPARSE_TRANSPOSE); }},
        {"copy", [&](auto a) { return api::copy(a, general, &none); }},
        {"columns", [&](auto a) { return api::convert_csc(a, plain, &none); }},
        {"entries", [&](auto a) { return api::convert_coo(a, plain, &none); }},
        {"blocks", [&](auto a) { return api::convert_bsr(a, 3, by_rows, plain, &none); }},
        {"add", [&](auto a) { return api::add(as<double>, plain, a, 1, right.get(), &none); }},
        {"syrkd", [&](auto a) { return api::syrkd(as<double>, plain, a, 1, 0, square.data(), by_rows, 3); }},
    };
    const std::pair<const char*, std::function<i32(Handle<i32>*)>> uses[] = {
        {"mv", [&](auto a) { return api::mv(as<double>, plain, 1, a, general, x.data(), 0, y.data()); }},
        {"mm",
         [&](auto a) {
             return api::mm(as<double>, plain, 1, a, general, VOK_SPARSE_COLUMN_MAJOR, x.data(), 1, 3, 0, y.data(), 3);
         }},
        {"rows", [&](auto a) { return api::convert_csr(a, plain, &none); }},
    };
    const auto expect_refusal = [&](const auto& table, Handle<i32>* a) {
        for (const auto& [name, use] : table) EXPECT_EQ(use(a), VOK_SPARSE_INVALID_VALUE) << name;
    };
    // The same rows with ends of their own, and stored backwards.
    std::vector<i32> first{0, 0, 2}, end{0, 2, 3}, first_backwards{3, 1, 0}, end_backwards{3, 3, 1};
    for (const auto& [begins, ends] : {std::pair(&starts[0], &starts[1]),
                                       {first.data(), end.data()},
                                       {first_backwards.data(), end_backwards.data()}}) {
        const auto rows = owned<i32>([&, begins = begins, ends = ends](auto dest) {
            return api::create_csr(as<double>, dest, 1, 3, 3, begins, ends, indices.data(), values.data());
        });
        expect_refusal(uses, rows.get());
        expect_refusal(compressed_uses, rows.get());
    }
    // Of a list, any entry may tell.
    std::vector<i32> inner{1, 0, 2};
    for (auto* places : {&indices, &inner}) {
        const auto list = owned<i32>([&](auto dest) {
            return api::create_coo(as<double>, dest, 1, 3, 3, 3, places->data(), places->data(), values.data());
        });
        expect_refusal(uses, list.get());
    }
    // No refused call may hand out a handle or write to the result: none stays null and y keeps
    // its sevens.
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(y, std::vector<double>(3, 7));
}

// A handle may be made first and its arrays filled later: whatever they hold till then doesn't matter.
TEST(SparseProperties, ArraysFilledAfterCreation)
{
    // Before is only a name for the messages; starts and indices are what the arrays hold when the
    // handle is created.
    struct Case {
        const char* before;
        i32 base;
        std::vector<i32> starts, indices;
    };
    const Case cases[] = {
        {"nothing", 0, {-1, -1, -1}, {-1, -1, -1}},
        {"a matrix that counted from 0", 1, {0, 1, 2}, {0, 1, 0}},
        {"rubbish", 0, {1, 7, 2'000'000'000}, {9, -9, 9}},
        {"the starts of a slice, but no columns", 0, {1, 2, 3}, {-1, -1, -1}},
    };
    for (Case now : cases)
        for (const bool set : {false, true}) {
            SCOPED_TRACE(testing::Message() << now.before << (set ? ", set" : ""));
            std::vector<double> values{5, 6, 7}, x{1, 10}, y(2);
            const auto handle = owned<i32>([&](auto dest) {
                return api::create_csr(as<double>, dest, now.base, 2, 2, &now.starts[0], &now.starts[1],
                                       now.indices.data(), values.data());
            });
            if (set) {
                ASSERT_EQ(api::set_csr_data_arrays(as<double>, handle.get(), 0, 0, 0, now.base, &now.starts[0],
                                                   &now.starts[1], now.indices.data(), values.data()),
                          VOK_SPARSE_SUCCESS);
            }
            // Rows behind the first entry, as in a slice.
            now.starts = {now.base + 1, now.base + 2, now.base + 3};
            // The -9 is at position 0, which no row covers, so it must not be read. Row 0 takes
            // position 1, column 1: 6 * 10 = 60. Row 1 takes position 2, column 0: 7 * 1 = 7.
            now.indices = {-9, now.base + 1, now.base};
            ASSERT_EQ(api::mv(as<double>, VOK_SPARSE_NON_TRANSPOSE, 1, handle.get(), general, x.data(), 0, y.data()),
                      VOK_SPARSE_SUCCESS);
            EXPECT_EQ(y, (std::vector<double>{60, 7}));
        }
    // Of a pattern, columns may come later as well; and zeros are no entries, whatever the base.
    std::vector<i32> starts{1, 3, 5}, zeros(3);
    // Starts from 1 with base 0 leave position 0 unused, as in a slice. Starts that are all 0 with
    // base 1 describe empty rows, so they are no sign of another base.
    for (const auto& [base, array] : {std::pair(0, &starts), {1, &zeros}})
        owned<i32>([&](auto dest) {
            return api::create_csr(as<double>, dest, base, 2, 5, &(*array)[0], &(*array)[1], static_cast<i32*>(nullptr),
                                   static_cast<double*>(nullptr));
        });
}

TEST(SparseHints, CountOnceTheyArePrepared)
{
    std::vector<i32> starts{0, 0}, none;
    const auto handle = owned<i32>([&](auto dest) {
        return api::create_csr(as<double>, dest, 0, 1, 1, &starts[0], &starts[1], none.data(),
                               static_cast<double*>(nullptr));
    });
    const auto lower = triangular(VOK_SPARSE_LOWER), upper = triangular(VOK_SPARSE_UPPER);
    // The third hint equals the first. New hints go to the front of the list, but an equal one
    // keeps its old place, so upper stays ahead of lower.
    for (const auto& descr : {lower, upper, lower})
        ASSERT_EQ(api::set_trsv_hint(handle.get(), VOK_SPARSE_NON_TRANSPOSE, descr, 10), VOK_SPARSE_SUCCESS);
    EXPECT_EQ(api::set_trsv_hint(handle.get(), 9, lower, 10), VOK_SPARSE_INVALID_VALUE);
    EXPECT_EQ(api::set_mm_hint(handle.get(), 10, general, 100, 1, 1), VOK_SPARSE_INVALID_VALUE);
    auto* const latest = handle->trsv_hints;
    ASSERT_TRUE(latest->next && !latest->next->next) << "an equal hint takes the place of the first";
    const auto find = [&] { return find_hint(latest, VOK_SPARSE_NON_TRANSPOSE, lower); };
    // The hint for lower is in the list, but without a stored entry it isn't found: a hint that
    // was set and not prepared has no effect.
    EXPECT_EQ(find(), nullptr);
    // Both get an entry, so the search has to pass over the hint for upper in front and choose by
    // the descriptor.
    latest->stored_entry = latest->next->stored_entry = [] {};
    EXPECT_EQ(find(), latest->next);
}

// The family doesn't rise with the processor's code: 6 gives 4 but 7 gives 3, and 3, 8 and 10 all
// give 0. A new handle is made after each change, since the family is read from it straight after
// construction.
TEST(SparseProperties, KernelFamilyByProcessor)
{
    const i32 families[] = {0, 1, 2, 4, 3, 0, 3, 0};
    for (i32 code = 3; code <= 10; ++code) {
        vok_core_test_set_cpu(code);
        EXPECT_EQ(Handle<i32>().kernel_family, uint32_t(families[code - 3])) << code;
    }
    // The code set here stays in force for tests that run later in the same process, so the loop
    // mustn't leave them with 10.
    vok_core_test_set_cpu(5);
}

}  // namespace
}  // namespace vok::test
