// Products of sparse matrices with a dense result.
#include "layer/sparse/arithmetic/gram.hpp"
#include "layer/sparse/arithmetic/records.hpp"
#include "layer/sparse/arithmetic/stages.hpp"
#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/stages.hpp"

namespace vok::sparse {

namespace {

using core::sparse::scale_rows, core::sparse::Strided;

// Numbers of a dense matrix that are scaled in the time of one sparse term.
constexpr i64 numbers_per_term = 4;

template <class T> struct Dense {
    T* data;
    bool by_rows;
    i64 ld;

    // The steps from row to row and from column to column. With ld 10, number (2, 3) lies at 2 *
    // 10 + 3 = 23 by rows and at 2 + 3 * 10 = 32 by columns.
    Strided<T> strided() const { return {data, by_rows ? ld : 1, by_rows ? 1 : ld}; }
    bool holds(i64 rows, i64 columns) const
    {
        return lines_fit(by_rows ? VOK_SPARSE_ROW_MAJOR : VOK_SPARSE_COLUMN_MAJOR, rows, columns, ld);
    }
};

// C := alpha X Y + beta C, or its upper triangle. Each piece has rows of C to itself.
template <class T, class I>
i32 multiply_into(const Factors<I>& factors, const FactorValues<T, I>& values, T alpha, T beta, const Dense<T>& dense)
{
    // The factors count in blocks, C in numbers: 4 block rows of order 3 are 12 rows of C.
    const i64 block = values.left.order, rows = factors.rows * block, columns = factors.columns * block;
    if (!dense.holds(rows, columns)) return VOK_SPARSE_INVALID_VALUE;
    if (rows < 1 || columns < 1) return VOK_SPARSE_SUCCESS;
    const Strided<T> c = dense.strided();
    // Scaling C is work too, even where the factors are nearly empty: a C of 1000 x 1000 adds
    // 250,000 terms to the estimate.
    const ProductTeam<I> team(estimate_terms(factors, block) + rows * columns / numbers_per_term, factors.rows,
                              nullptr);
    ProductMemory<I> memory(factors, team.runners, false);
    run_parallel(team.pieces, team.runners, [&](i64 piece, i64 runner) {
        const auto [first, size] = slice_even(factors.rows, team.pieces, piece);
        RowProduct<I> product(factors, first, first + size, nullptr, memory, runner);
        // beta must be applied to a row before its first term is added. By columns, the rows of a
        // piece are neighbours in memory and are scaled together; by rows, each is scaled just
        // before its product, which then finds it in the caches.
        if (!dense.by_rows) scale_rows(first * block, (first + size) * block, columns, factors.upper, beta, c);
        for (i64 row = first; row < first + size; ++row) {
            if (dense.by_rows) scale_rows(row * block, (row + 1) * block, columns, factors.upper, beta, c);
            product.move_to(row);
            product.add_to(alpha, values, c);
        }
    });
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 multiply_into(i64 rows, i64 cols, const Operand<T, I>& a, const Operand<T, I>& b, T alpha, T beta,
                  const Dense<T>& c)
{
    return multiply_into<T, I>({rows, cols, a, b}, {a.blocks, b.blocks}, alpha, beta, c);
}

template <class T, class I>
i32 bsr_ng_n_spmmd(I rows, I cols, I a_base, const T* a_values, const I* a_columns, const I* a_starts, const I* a_ends,
                   I b_base, const T* b_values, const I* b_columns, const I* b_starts, const I* b_ends, T* c,
                   i32 layout, I ldc, T alpha, T beta, I a_by_columns, I b_by_columns, I block_size)
{
    const Operand<T, I> a{{a_starts, a_ends, a_columns, a_base}, {a_values, block_size, a_by_columns != 0}};
    const Operand<T, I> b{{b_starts, b_ends, b_columns, b_base}, {b_values, block_size, b_by_columns != 0}};
    if (!have_their_bases<I>({rows, cols, a, b})) return VOK_SPARSE_INVALID_VALUE;
    return multiply_into<T, I>(rows, cols, a, b, alpha, beta, {c, layout == VOK_SPARSE_ROW_MAJOR, ldc});
}

template <class T> i32 csr_ng_n_spmmd(auto rows, auto... rest)
{
    // The added arguments say that neither matrix has its blocks by columns and that the block
    // size is 1, so compressed rows are handled as blocks of one number.
    return bsr_ng_n_spmmd<T, decltype(rows)>(rows, rest..., 0, 0, 1);
}

// Whether op(A) can be a factor, once the transpose that it needs has been made.
template <class I>
i32 prepare_factor(Handle<I>*& a, i32 operation, uint32_t value_type, std::unique_ptr<Handle<I>>& clone)
{
    if (!a->matrix) return VOK_SPARSE_INTERNAL_ERROR;
    const i64 lines = extent(*a->matrix, a->format).lines;
    if (!has_values(*a->matrix, lines) || a->value_type != value_type) return VOK_SPARSE_NOT_SUPPORTED;
    if (const i32 status = check_lines(*a->matrix, lines)) return status;
    // Whatever goes wrong in the preparation, the caller gets an internal error.
    return prepare_operation(a, operation, clone) == VOK_SPARSE_SUCCESS ? VOK_SPARSE_SUCCESS
                                                                        : VOK_SPARSE_INTERNAL_ERROR;
}

// Triangles, symmetric halves and unit diagonals would change which entries count. The product
// takes them as they are stored, so sp2md turns such matrices away.
constexpr bool is_plain(const Descr& descr)
{
    return descr.type == VOK_SPARSE_GENERAL && descr.diag != VOK_SPARSE_UNIT;
}

template <class T, class I>
i32 sp2md(i32 operation_a, Descr descr_a, Handle<I>* a, i32 operation_b, Descr descr_b, Handle<I>* b, T alpha, T beta,
          T* c, i32 layout, I ldc)
{
    // The smaller extent of C is 0 exactly if C has no numbers, as with 0 x 5, so this one number
    // tells is_missing whether there is anything to point to.
    if (!a || !b || is_missing(c, std::min(shape_of(*a, operation_a).rows, shape_of(*b, operation_b).cols)))
        return VOK_SPARSE_NOT_INITIALISED;
    if (!is_layout(layout) || !is_operation(operation_a) || !is_operation(operation_b) || ldc < 0)
        return VOK_SPARSE_INVALID_VALUE;
    if (!is_plain(descr_a) || !is_plain(descr_b) || a->format != b->format || a->format == coo || a->format > bsr)
        return VOK_SPARSE_NOT_SUPPORTED;
    if (!b->matrix) return VOK_SPARSE_INTERNAL_ERROR;
    // One for each factor, since a and b may be the same handle with two operations. They live to
    // the end, because the operands are read until the product is done.
    std::unique_ptr<Handle<I>> clone_a, clone_b;
    if (const i32 status = prepare_factor(a, operation_a, value_type_of<T>, clone_a)) return status;
    if (const i32 status = prepare_factor(b, operation_b, value_type_of<T>, clone_b)) return status;
    if (!has_classic_blocks(*a) || !has_classic_blocks(*b)) return VOK_SPARSE_NOT_SUPPORTED;
    const FormatRecord<I>&left = record_of(*a, operation_a), &right = record_of(*b, operation_b);
    if (left.cols != right.rows) return VOK_SPARSE_INVALID_VALUE;
    if (left.block_size != right.block_size) return VOK_SPARSE_NOT_SUPPORTED;

    const Operand<T, I> x = operand_of<T>(*a, operation_a), y = operand_of<T>(*b, operation_b);
    // Flipped for compressed columns: by rows, number (i, j) of C lies at i * ldc + j, which is
    // where number (j, i) of the transpose lies by columns. The transpose is thus written straight
    // into C, without a copy.
    const bool by_rows = layout == VOK_SPARSE_ROW_MAJOR;
    // Compressed columns are the rows of the transposes, whose product in reverse order is the transpose of C.
    if (a->format == csc) return multiply_into(right.cols, left.rows, y, x, alpha, beta, {c, !by_rows, ldc});
    return multiply_into(left.rows, right.cols, x, y, alpha, beta, {c, by_rows, ldc});
}

// The upper triangle of alpha A^H A + beta C.
template <class T, class I> i32 multiply_columns(const FormatRecord<I>& record, T alpha, T beta, const Dense<T>& dense)
{
    const i64 order = record.cols;
    if (!dense.holds(order, order)) return VOK_SPARSE_INVALID_VALUE;
    // Each row of A adds its own outer product to A^H A, so the rows of A are enough and no
    // transpose has to be made.
    Gram<T, I>(alpha, operand_of<T>(record), record.rows, order).update(beta, dense.strided());
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I> i32 syrkd(i32 operation, Handle<I>* a, T alpha, T beta, T* c, i32 layout, I ldc)
{
    if (!a || is_missing(c, shape_of(*a, operation).rows)) return VOK_SPARSE_NOT_INITIALISED;
    if (!is_operation(operation) || ldc < 0) return VOK_SPARSE_INVALID_VALUE;
    if (a->format != csr) return VOK_SPARSE_NOT_SUPPORTED;
    const bool by_transpose = operation == VOK_SPARSE_NON_TRANSPOSE;
    // A A^H needs the transpose as its second factor, while A^H A is made from A as it is. For a 3
    // x 5 A, C has order 3 in the first case and 5 in the second. A plain transpose counts as a
    // conjugate one.
    const i32 needed = by_transpose ? VOK_SPARSE_CONJUGATE_TRANSPOSE : VOK_SPARSE_NON_TRANSPOSE;
    std::unique_ptr<Handle<I>> clone;
    if (const i32 status = prepare_factor(a, needed, value_type_of<T>, clone)) return status;
    const FormatRecord<I>& record = *a->matrix;
    const Dense<T> dense{c, layout != VOK_SPARSE_COLUMN_MAJOR, ldc};
    if (!by_transpose) return multiply_columns(record, alpha, beta, dense);
    // x is A itself and y its conjugate transpose. The true below asks for the upper triangle, so
    // numbers under the diagonal aren't scaled either.
    const Operand<T, I> x = operand_of<T>(record), y = operand_of<T>(*a, needed);
    return multiply_into<T, I>({record.rows, record.rows, x, y, record.cols, true}, {x.blocks, y.blocks}, alpha, beta,
                               dense);
}

template <class T, class I>
i32 syprd(i32 operation, Handle<I>* a, const T* b, i32 layout_b, I ldb, T alpha, T beta, T* c, i32 layout_c, I ldc)
{
    if (!a || is_missing(b, shape_of(*a, operation).cols) || is_missing(c, shape_of(*a, operation).rows))
        return VOK_SPARSE_NOT_INITIALISED;
    if (!is_operation(operation) || ldb < 0 || ldc < 0) return VOK_SPARSE_INVALID_VALUE;
    // The triple below has one flag for the layout of both B and C, so they must agree.
    if (layout_b != layout_c || a->format != csr) return VOK_SPARSE_NOT_SUPPORTED;
    // Settled before the preparation, so that prepare_factor, record_of and operand_of all get the
    // same operation. For real numbers the two are equal.
    if (operation == VOK_SPARSE_TRANSPOSE) operation = VOK_SPARSE_CONJUGATE_TRANSPOSE;
    std::unique_ptr<Handle<I>> clone;
    if (const i32 status = prepare_factor(a, operation, value_type_of<T>, clone)) return status;
    const FormatRecord<I>& m = record_of(*a, operation);
    if (m.rows == 0) return VOK_SPARSE_SUCCESS;
    // B has the order of the columns of op(A), C that of its rows: if op(A) is 3 x 5, B has order
    // 5 and C order 3.
    if (!lines_fit(layout_b, m.cols, m.cols, ldb) || !lines_fit(layout_c, m.rows, m.rows, ldc))
        return VOK_SPARSE_INVALID_VALUE;

    const core::sparse::DenseTriple<T, I> triple{
        m.rows,   m.cols,  operand_of<T>(*a, operation), layout_c != VOK_SPARSE_ROW_MAJOR, alpha, beta,
        {b, ldb}, {c, ldc}};
    // Rounded up: 10 rows with 4 together would make 3 groups, the last with 2 rows.
    const i64 groups = ceil_div(m.rows, triple.together);
    // In double, since the product of these counts could overflow an integer.
    const double work = (double(m.rows) + double(m.cols)) * (double(count_entries(m, 0, m.rows)) + double(m.rows));
    const i64 runners = work < 2 * least_entries * numbers_per_term ? 1 : runners_for(groups);
    // One stretch for each runner and not for each group: a runner has one group at a time and
    // uses its stretch again for the next.
    Array<T> memory(size_t(runners * triple.work_length()));
    run_parallel(groups, runners, [&](i64 group, i64 runner) {
        triple.make_rows(group * triple.together, memory.data() + runner * triple.work_length());
    });
    return VOK_SPARSE_SUCCESS;
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/each_sdcz.h>
#define VOK_FILE <vok/rows/sparse_dense_products.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
