// The exported conversions: what they accept, and the handle that takes the result.
#include "core/sparse/relabel.hpp"
#include "layer/sparse/convert.hpp"
#include "layer/sparse/dense.hpp"
#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/reblock.hpp"

namespace vok::sparse {

namespace {

template <class T, class I> i32 check(const Handle<I>* source, i32 operation, Handle<I>** dest)
{
    // Comes first, because the tests below read the handle.
    if (!source || !dest) return VOK_SPARSE_NOT_INITIALISED;
    if (source->format > bsr || !is_operation(operation)) return VOK_SPARSE_INVALID_VALUE;
    // The value type must be the T that this instance was made for, as the values are later read
    // through a cast to T.
    return source->matrix && source->value_type == value_type_of<T> ? VOK_SPARSE_SUCCESS : VOK_SPARSE_INTERNAL_ERROR;
}

// A handle of the format for the source or its transpose, with an empty record.
template <class T, class I>
std::unique_ptr<Handle<I>> result_handle(const Handle<I>& source, bool transposed, Format format)
{
    // The shape is in single entries, also for a source in blocks. convert_any_to_bsr() divides it
    // afterwards.
    const auto [rows, cols] = shape_of(source);
    return new_handle<I>(value_type_of<T>, format, transposed ? cols : rows, transposed ? rows : cols);
}

// The caller's pointer is written on success only. After a failure `result` keeps the handle and
// frees it when the calling function returns.
template <class I> i32 hand_over(i32 status, std::unique_ptr<Handle<I>>& result, Handle<I>** dest)
{
    if (status == VOK_SPARSE_SUCCESS) *dest = result.release();
    return status;
}

template <class T> bool conjugates(i32 operation)
{
    // For real types the conjugate transpose is the plain transpose, so the values need no second
    // pass.
    return is_complex<T> && operation == VOK_SPARSE_CONJUGATE_TRANSPOSE;
}

// The source or its transpose in a new CSR handle.
template <class T, class I>
i32 new_rows(const Handle<I>& source, bool transposed, bool conjugated, std::unique_ptr<Handle<I>>& result)
{
    // Exchanging the labels of rows and columns is itself a transpose, so the flag is turned round
    // to make up for it. A CSC source that is wanted as it is becomes CSR rows that still need
    // transposing; a COO source to be transposed only needs its exchanged view. Conjugation
    // changes values, not places, and is passed on unchanged.
    if (source.format == csc || (source.format == coo && transposed)) {
        const auto view = transposed_view(source);
        return view ? new_rows<T>(*view, !transposed, conjugated, result) : VOK_SPARSE_NO_MEMORY;
    }
    result = result_handle<T>(source, transposed, csr);
    // to_rows() isn't called for CSC, nor for COO with a transpose, as the branch above has dealt
    // with both.
    return result ? to_rows<T>(source, transposed, conjugated, *result->matrix) : VOK_SPARSE_NO_MEMORY;
}

template <class T, class I> i32 convert_any_to_csr(const Handle<I>* source, i32 operation, Handle<I>** dest)
{
    i32 status = check<T>(source, operation, dest);
    if (status != VOK_SPARSE_SUCCESS) return status;
    std::unique_ptr<Handle<I>> result;
    status = new_rows<T>(*source, operation != VOK_SPARSE_NON_TRANSPOSE, conjugates<T>(operation), result);
    return hand_over(status, result, dest);
}

template <class T, class I> i32 convert_any_to_csc(const Handle<I>* source, i32 operation, Handle<I>** dest)
{
    i32 status = check<T>(source, operation, dest);
    if (status != VOK_SPARSE_SUCCESS) return status;
    std::unique_ptr<Handle<I>> rows;
    // The flag is the reverse of the one for CSR: the columns of op(source) are the rows of its
    // transpose. For the conjugate transpose this means the rows of the source itself, conjugated
    // but not transposed.
    status = new_rows<T>(*source, operation == VOK_SPARSE_NON_TRANSPOSE, conjugates<T>(operation), rows);
    if (status != VOK_SPARSE_SUCCESS) return status;
    // `rows` gives up its handle here, so only `result` may be used from now on.
    auto result = relabelled(std::move(rows));
    if (!result) return VOK_SPARSE_NO_MEMORY;
    result->matrix->inplace_copy = 1;  // as in the result of every other conversion
    return hand_over(status, result, dest);
}

template <class T, class I> i32 convert_any_to_coo(const Handle<I>* source, i32 operation, Handle<I>** dest)
{
    i32 status = check<T>(source, operation, dest);
    if (status != VOK_SPARSE_SUCCESS) return status;
    const bool transposed = operation != VOK_SPARSE_NON_TRANSPOSE;
    auto result = result_handle<T>(*source, transposed, coo);
    if (!result) return VOK_SPARSE_NO_MEMORY;
    CooRecord<I>& list = *result->coo_matrix;
    if (source->format == coo) {
        status = copy_list<T>(*source->coo_matrix, transposed, conjugates<T>(operation), list);
    } else {
        // list_entries() doesn't check the arrays itself, so has_arrays() has to come before it.
        const Extent size = extent(*source->matrix, source->format);
        status = has_arrays(*source->matrix, size.lines)
                     ? list_entries<T>(*source->matrix, size, (source->format == csc) == transposed,
                                       conjugates<T>(operation), list)
                     : VOK_SPARSE_NOT_INITIALISED;
    }
    return hand_over(status, result, dest);
}

// op(source) in blocks, for a record that has its sizes and its layout. The source is copied first only where its
// rows aren't those of the result.
template <class T, class I>
i32 to_blocks(const Handle<I>& source, bool transposed, bool conjugated, FormatRecord<I>& to)
{
    // As in new_rows(), the columns are seen as rows of the transpose, and the flag is reversed.
    if (source.format == csc) {
        const auto view = transposed_view(source);
        return view ? to_blocks<T>(*view, !transposed, conjugated, to) : VOK_SPARSE_NO_MEMORY;
    }
    // reblock() takes no flag for a transpose or conjugation, so both are done while the rows are
    // made. Coordinates have to become rows in any case.
    if (source.format == coo || (source.format == csr && (transposed || conjugated))) {
        std::unique_ptr<Handle<I>> rows;
        const i32 status = new_rows<T>(source, transposed, conjugated, rows);
        return status == VOK_SPARSE_SUCCESS ? reblock<T>(*rows->matrix, to) : status;
    }
    const FormatRecord<I>& matrix = *source.matrix;
    const Extent size = extent(matrix, source.format);
    if (!has_arrays(matrix, size.lines)) return VOK_SPARSE_NOT_INITIALISED;
    // With equal blocks no number changes its block. Without a transpose there is nothing to
    // conjugate here: conjugated CSR has left above, and for BSR conjugation only comes with a
    // transpose. That is why compact() gets `false`.
    if (matrix.block_size == to.block_size && matrix.block_layout == to.block_layout)
        return transposed ? transpose<T>(matrix, size, conjugated, to) : compact<T>(matrix, size, false, to);
    if (!transposed) return reblock<T>(matrix, to);
    // The blocks are transposed at their old size and only then cut or joined to the new one.
    // Conjugation is done in the first step.
    const auto turned = new_record<FormatRecord<I>>();
    if (!turned) return VOK_SPARSE_NO_MEMORY;
    turned->rows = matrix.cols;
    turned->cols = matrix.rows;
    const i32 status = transpose<T>(matrix, size, conjugated, *turned);
    return status == VOK_SPARSE_SUCCESS ? reblock<T>(*turned, to) : status;
}

template <class T, class I>
i32 convert_any_to_bsr(const Handle<I>* source, I block_size, i32 block_layout, i32 operation, Handle<I>** dest)
{
    i32 status = check<T>(source, operation, dest);
    if (status != VOK_SPARSE_SUCCESS) return status;
    // The block size has to be known to be positive before the remainders below divide by it.
    // dense2bsr() comes here directly, without the checks in convert().
    if (block_size < 1 || block_size > largest_block || !is_layout(block_layout)) return VOK_SPARSE_INVALID_VALUE;
    const auto [rows, cols] = shape_of(*source);
    // Blocks must cover the matrix exactly. A 6 x 4 matrix can have blocks of 2, but not of 4,
    // since 6 leaves a remainder of 2.
    if (rows % block_size != 0 || cols % block_size != 0) return VOK_SPARSE_INVALID_VALUE;
    const I own_size = source->format == bsr ? source->matrix->block_size : 1;
    // Blocks can only be split evenly or joined whole, so one size has to divide the other. From 4
    // to 2 and from 2 to 4 both work; from 2 to 3 doesn't.
    if (own_size % block_size != 0 && block_size % own_size != 0) return VOK_SPARSE_NOT_SUPPORTED;
    // This stands ahead of the shortcut below, so coordinates without values are refused for
    // blocks of 1 as well.
    if (source->format == coo && !has_values(*source->coo_matrix)) return VOK_SPARSE_NOT_SUPPORTED;
    // Blocks of a single number are plain rows, so the caller receives a CSR handle. A BSR source
    // goes on and stays BSR.
    if (source->format != bsr && block_size == 1) return convert_any_to_csr<T>(source, operation, dest);

    const bool transposed = operation != VOK_SPARSE_NON_TRANSPOSE;
    auto result = result_handle<T>(*source, transposed, bsr);
    if (!result) return VOK_SPARSE_NO_MEMORY;
    FormatRecord<I>& blocks = *result->matrix;
    // The handle was made with sizes in single entries. Both it and its record now get them in
    // blocks: 6 x 4 with blocks of 2 becomes 3 x 2.
    result->rows = blocks.rows = result->rows / block_size;
    result->cols = blocks.cols = result->cols / block_size;
    blocks.block_size = block_size;
    blocks.block_layout = block_layout == VOK_SPARSE_ROW_MAJOR ? row_major : column_major;
    // to_blocks() reads the block size and layout from the record, so they must be set by now.
    status = to_blocks<T>(*source, transposed, conjugates<T>(operation), blocks);
    return hand_over(status, result, dest);
}

// The conversions whose value type comes from the handle.
template <class I, class Convert>
i32 convert(const Handle<I>* source, bool valid, Handle<I>** dest, const Convert& convert)
{
    if (!source || !dest) return VOK_SPARSE_NOT_INITIALISED;
    // The old content of *dest is read here, so it must hold a definite value even though it is
    // only meant for output.
    if (*dest == source) return VOK_SPARSE_NOT_SUPPORTED;
    // The lambdas take no argument that shows T, so for_value_type() has to name it from the type
    // stored in the handle.
    return valid ? for_value_type(source->value_type, VOK_SPARSE_INTERNAL_ERROR, convert) : VOK_SPARSE_INVALID_VALUE;
}

template <class I> i32 convert_csr(const Handle<I>* source, i32 operation, Handle<I>** dest)
{
    return convert(source, is_operation(operation), dest,
                   [&]<class T> { return convert_any_to_csr<T>(source, operation, dest); });
}

template <class I> i32 convert_csc(const Handle<I>* source, i32 operation, Handle<I>** dest)
{
    return convert(source, is_operation(operation), dest,
                   [&]<class T> { return convert_any_to_csc<T>(source, operation, dest); });
}

template <class I> i32 convert_coo(const Handle<I>* source, i32 operation, Handle<I>** dest)
{
    return convert(source, is_operation(operation), dest,
                   [&]<class T> { return convert_any_to_coo<T>(source, operation, dest); });
}

template <class I>
i32 convert_bsr(const Handle<I>* source, I block_size, i32 block_layout, i32 operation, Handle<I>** dest)
{
    // Only the lower limit of the block size is tested here. The upper one and the fit with the
    // shape follow in convert_any_to_bsr().
    return convert(source, block_size >= 1 && is_layout(block_layout) && is_operation(operation), dest,
                   [&]<class T> { return convert_any_to_bsr<T>(source, block_size, block_layout, operation, dest); });
}

template <class T> i32 check(const Dense<T>& dense, Descr descr)
{
    // The smaller side is 0 as soon as there are no rows or no columns, that is, when no number
    // would be read.
    if (is_missing(dense.values, std::min(dense.rows, dense.cols))) return VOK_SPARSE_NOT_INITIALISED;
    // The leading dimension must span a whole stored line. A 3 x 5 matrix needs at least 5 by rows
    // and at least 3 by columns.
    if (!is_layout(dense.layout) || dense.ld < (dense.by_rows() ? dense.cols : dense.rows) || !is_valid(descr))
        return VOK_SPARSE_INVALID_VALUE;
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 compress(const Dense<const T>& dense, Format format, bool by_columns, i32 indexing, Descr descr, Handle<I>** dest)
{
    if (!dest) return VOK_SPARSE_NOT_INITIALISED;
    i32 status = check(dense, descr);
    if (status != VOK_SPARSE_SUCCESS) return status;
    // Stricter than check(), which convert_dense() uses too: a matrix without rows or columns is
    // refused here.
    if (dense.rows < 1 || dense.cols < 1 || (indexing != 0 && indexing != 1) || descr.type != VOK_SPARSE_GENERAL)
        return VOK_SPARSE_INVALID_VALUE;
    auto result = new_handle<I>(value_type_of<T>, format, I(dense.rows), I(dense.cols));
    if (!result) return VOK_SPARSE_NO_MEMORY;
    // Has to be set before the entries are made, because compress() adds this base to every index
    // it writes.
    result->matrix->index_base = I(indexing);
    status = compress(dense, by_columns, *result->matrix);
    return hand_over(status, result, dest);
}

template <class T, class I>
i32 dense2csr(I rows, I cols, i32 layout, I ld, const T* dense, i32 indexing, Descr descr, Handle<I>** dest)
{
    // The format and the flag belong together: `csr` goes with false and `csc` with true. The
    // record itself doesn't tell whether its lines are rows.
    return compress(Dense<const T>{dense, rows, cols, layout, ld}, csr, false, indexing, descr, dest);
}

template <class T, class I>
i32 dense2csc(I rows, I cols, i32 layout, I ld, const T* dense, i32 indexing, Descr descr, Handle<I>** dest)
{
    return compress(Dense<const T>{dense, rows, cols, layout, ld}, csc, true, indexing, descr, dest);
}

// The other formats are made from lines that run like those of the dense matrix.
template <class T, class I, class Convert>
i32 compress_first(const Dense<const T>& dense, i32 indexing, Descr descr, Handle<I>** dest, const Convert& convert)
{
    // Tested here because compress() below only sees the address of the local pointer.
    if (!dest) return VOK_SPARSE_NOT_INITIALISED;
    Handle<I>* lines = nullptr;
    // Following the layout lets each line be read from consecutive places in memory.
    const i32 status = compress(dense, dense.by_rows() ? csr : csc, !dense.by_rows(), indexing, descr, &lines);
    // Owns the intermediate handle from here on, so it is freed on every way out. After a failure
    // it is null.
    const std::unique_ptr<Handle<I>> temporary(lines);
    return status == VOK_SPARSE_SUCCESS ? convert(lines) : status;
}

template <class T, class I>
i32 dense2coo(I rows, I cols, i32 layout, I ld, const T* dense, i32 indexing, Descr descr, Handle<I>** dest)
{
    return compress_first(Dense<const T>{dense, rows, cols, layout, ld}, indexing, descr, dest, [&](Handle<I>* lines) {
        // A matrix stored by columns arrives as CSC, so its coordinates are listed column by
        // column and not marked as sorted.
        return convert_any_to_coo<T>(lines, VOK_SPARSE_NON_TRANSPOSE, dest);
    });
}

template <class T, class I>
i32 dense2bsr(I rows, I cols, i32 layout, I ld, const T* dense, i32 indexing, I block_size, i32 block_layout,
              Descr descr, Handle<I>** dest)
{
    return compress_first(Dense<const T>{dense, rows, cols, layout, ld}, indexing, descr, dest, [&](Handle<I>* lines) {
        // The block size and layout are first checked in this call, after the dense matrix has
        // been compressed. Blocks of 1 give a CSR handle here as well.
        return convert_any_to_bsr<T>(lines, block_size, block_layout, VOK_SPARSE_NON_TRANSPOSE, dest);
    });
}

template <class T, class I> i32 convert_dense(const Handle<I>* source, Descr descr, i32 layout, I ld, T* dense)
{
    if (!source || !source->matrix) return VOK_SPARSE_NOT_INITIALISED;
    const auto [rows, cols] = shape_of(*source);
    const Dense<T> result{dense, rows, cols, layout, ld};
    const i32 status = check(result, descr);
    if (status != VOK_SPARSE_SUCCESS) return status;
    if (source->format > bsr) return VOK_SPARSE_INTERNAL_ERROR;
    // T comes from the exported routine and not from the handle, so a mismatch is an error of the
    // caller.
    if (descr.type != VOK_SPARSE_GENERAL || source->value_type != value_type_of<T>) return VOK_SPARSE_INVALID_VALUE;
    if (source->format == coo) return fill_dense(*source->coo_matrix, result);
    // Only in CSC are the lines columns. fill_dense() checks all indices before it clears the
    // target, so a refused source leaves the dense matrix untouched.
    return fill_dense(*source->matrix, extent(*source->matrix, source->format), source->format != csc, result);
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

// Both macros have to be defined ahead of the include, as a header only sees what was defined
// before it. The functions above are in an unnamed namespace, so the exported routines that call
// them must be made in this same file.
#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_convert.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
