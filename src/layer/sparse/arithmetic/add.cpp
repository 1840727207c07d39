// The sum of two sparse matrices as a new handle.
#include <vok/sparse_arithmetic.h>

#include "common/array.hpp"
#include "core/sparse/arithmetic/sum.hpp"
#include "layer/sparse/arithmetic/records.hpp"
#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/order.hpp"

namespace vok::sparse {

namespace {

using core::sparse::Repeats;

template <class I> i32 check_terms(i32 operation, const Handle<I>& a, const Handle<I>& b, uint32_t value_type)
{
    if (!is_operation(operation)) return VOK_SPARSE_INVALID_VALUE;
    if (a.format != b.format || (a.format != csr && a.format != bsr)) return VOK_SPARSE_NOT_SUPPORTED;
    if (!a.matrix || !b.matrix) return VOK_SPARSE_INTERNAL_ERROR;
    const FormatRecord<I>&left = *a.matrix, &right = *b.matrix;
    if (!has_values(left, left.rows) || !has_values(right, right.rows) || left.block_size != right.block_size ||
        a.value_type != value_type || b.value_type != value_type)
        return VOK_SPARSE_NOT_SUPPORTED;
    const bool turned = operation != VOK_SPARSE_NON_TRANSPOSE;
    // op(A) needs the shape of B. If A has 3 rows and 5 columns and is transposed, B needs 5 rows
    // and 3 columns: left.rows is compared with right.cols and left.cols with right.rows.
    if ((turned ? left.rows : left.cols) != right.cols || (turned ? left.cols : left.rows) != right.rows)
        return VOK_SPARSE_INVALID_VALUE;
    const i32 status = check_lines(left, left.rows);
    return status == VOK_SPARSE_SUCCESS ? check_lines(right, right.rows) : status;
}

// The rows of a sum for one piece. Only unsorted ones need memory.
template <class I> class Terms {
public:
    // The markers start at zero and go to join_rows for row after row, so each piece needs an
    // object of its own.
    Terms(const FormatRecord<I>& a, const FormatRecord<I>& b, bool sorted)
        : a_(pattern_of(a)), b_(pattern_of(b)), sorted_(sorted), markers_(sorted ? 0 : size_t(b.cols), I(0))
    {
    }

    // Returns the number of entries in the row. Counting passes skip_terms and filling passes
    // write_terms through the same walk, so the counted and the written lengths agree.
    template <class Take> i64 list(i64 row, const Take& take)
    {
        return sorted_ ? merge_rows(a_, b_, row, Repeats::kept, take) : join_rows(a_, b_, row, markers_.data(), take);
    }

private:
    Pattern<I> a_, b_;
    bool sorted_;
    Array<I> markers_;
};

// Counts the rows of the sum and gives it arrays. fill(terms, first row, last row, position) writes those of a piece,
// and fill_rising(first row, last row, position) if the rows of both matrices rise.
template <class I>
i32 build_sum(const FormatRecord<I>& a, const FormatRecord<I>& b, size_t entry_bytes, FormatRecord<I>& c,
              FunctionRef<void(i64, i64, i64)> fill_rising, FunctionRef<void(Terms<I>&, i64, i64, i64)> fill)
{
    // The sum counts from 1 only if both terms do: 1 & 0 gives 0.
    c.index_base = a.index_base & b.index_base;
    c.block_size = a.block_size;
    c.block_layout = a.block_layout == column_major && b.block_layout == column_major ? column_major : row_major;
    // Both matrices have c.rows lines, so either could be cut. The one with more entries decides,
    // as it makes up more of the work.
    const Cuts cuts = cut_lines(a.nnz > b.nnz ? a : b, c.rows);
    const auto allocate_sum = [&](i64 entries) { return allocate(c, c.rows, entries, entry_bytes); };
    // First try as if all rows rise. Blocks of one number have no layout, so they qualify whatever
    // the records say; larger blocks do only if both matrices store them alike.
    if (a.block_size == 1 || a.block_layout == b.block_layout) {
        c.sorted = 1;
        const auto count = [&, left = pattern_of(a), right = pattern_of(b)](i64 first, i64 last) {
            i64 entries = 0;
            for (i64 row = first; row < last; ++row) {
                // A negative length is no count: it ends the piece at once and goes to
                // count_and_fill in place of a number of entries.
                const i64 length = count_rising(left, right, row);
                if (length < 0) return length;
                entries += length;
            }
            return entries;
        };
        const i32 status = count_and_fill(cuts, count, allocate_sum, fill_rising);
        // Only VOK_SPARSE_INVALID_VALUE goes on to the general way below; success and every other
        // status are final.
        if (status != VOK_SPARSE_INVALID_VALUE) return status;
    }
    // Replaces the 1 set for the first try. One unsorted term is enough for rows to be joined with
    // markers instead of merged.
    c.sorted = are_sorted(a, a.rows) && are_sorted(b, b.rows);
    return count_and_fill(
        cuts,
        [&](i64 first, i64 last) {
            Terms<I> terms(a, b, c.sorted);
            i64 entries = 0;
            for (i64 row = first; row < last; ++row) entries += terms.list(row, core::sparse::skip_terms);
            return entries;
        },
        allocate_sum,
        [&](i64 first, i64 last, i64 position) {
            Terms<I> terms(a, b, c.sorted);
            fill(terms, first, last, position);
        });
}

template <class T, class I> i32 add(i32 operation, Handle<I>* a, T alpha, const Handle<I>* b, Handle<I>** c)
{
    if (!a || !b || !c) return VOK_SPARSE_NOT_INITIALISED;
    if (const i32 status = check_terms(operation, *a, *b, value_type_of<T>)) return status;
    auto handle = new_handle<I>(value_type_of<T>, a->format, b->matrix->rows, b->matrix->cols);
    if (!handle) return VOK_SPARSE_NO_MEMORY;
    handle->memory_hint = a->memory_hint;
    handle->kernel_family = a->kernel_family;
    // Declared out here so that what prepare_operation puts into it lives until the sum is filled.
    std::unique_ptr<Handle<I>> clone;
    if (const i32 status = prepare_operation(a, operation, clone)) return status;

    FormatRecord<I>& sum = *handle->matrix;
    const Operand<T, I> left = operand_of<T>(*a, operation), right = operand_of<T>(*b->matrix);
    // A function and not a value, because build_sum sets the base and the layout and allocates the
    // arrays later. A piece calls it when it starts to fill, and by then the pointers are final.
    const auto result = [&] {
        return Result<T, I>{sum.col_indx,
                            sum.index_base,
                            {static_cast<T*>(sum.values), sum.block_size, sum.block_layout == column_major}};
    };
    const auto fill_rising = [&](i64 first, i64 last, i64 position) {
        const Result<T, I> to = result();
        // The block size is tested once for a piece and reaches add_rising as a compile-time
        // constant, not as a test in each row.
        const auto add_rows = [&](auto blocks) {
            for (i64 row = first; row < last; ++row) {
                sum.rows_start[row] = I(position + to.base);
                // add_rising returns the next free position, while list returns a length that has
                // to be added.
                position = add_rising<blocks()>(alpha, left, right, row, to, position);
            }
        };
        sum.block_size > 1 ? add_rows(std::true_type()) : add_rows(std::false_type());
    };
    const auto fill = [&](Terms<I>& terms, i64 first, i64 last, i64 position) {
        const Result<T, I> to = result();
        for (i64 row = first; row < last; ++row) {
            sum.rows_start[row] = I(position + to.base);
            position += terms.list(row, write_terms(alpha, left, right, to, position));
        }
    };
    // A block of order 3 in double takes 3 * 3 * 8 = 72 bytes.
    const size_t block = size_t(b->matrix->block_size);
    const i32 status =
        build_sum<I>(record_of(*a, operation), *b->matrix, block * block * sizeof(T), sum, fill_rising, fill);
    // Until here c is untouched, and on failure the handle still owns the unfinished sum and frees
    // it.
    if (status == VOK_SPARSE_SUCCESS) *c = handle.release();
    return status;
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/each_sdcz.h>
#define VOK_FILE <vok/rows/sparse_add.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
