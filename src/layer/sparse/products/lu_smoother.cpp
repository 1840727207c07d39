// The LU smoother, and the copies of the matrix that a handle prepares for it.
#include "core/sparse/products/smoother.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/sparse/sharing.hpp"
#include "layer/sparse/stages.hpp"

namespace vok::sparse {

namespace {

// The compact copy is worth building for a matrix that doesn't fit the cache and is smoothed often.
constexpr i64 least_compact_rows = 150'000, least_compact_calls = 20;
// Blocks of this order are smoothed with the split copies.
constexpr int split_order = 4;

template <class T> struct Step {
    // The path for single entries never passes inv_diag on, so it may be null there; blocks need
    // both diagonals.
    const T *diag, *inv_diag;
    T* x;
    const T* rhs;
};

// lu_smoother calls a stored function back under this type, so smooth_split and smooth_compact
// must keep exactly this signature.
template <class T, class I> using Smoother = i32(const FormatRecord<I>&, const Step<T>&);

// Threads share the residual; the solves run on the calling one. `work` has room for two vectors.
template <int fixed, class T, class I, class Lower, class Upper>
void smooth_blocks(const Bsr<T, I>& a, const Step<T>& step, const Lower& lower, const Upper& upper, T* work)
{
    const BlockSmoother<T, fixed> smoother(a.block, step.diag, step.inv_diag);
    T *const r = work, *const z = work + a.rows;
    const auto line_work = work_of(a);
    const MatrixLines lines = lines_of(a, 1, line_work.total());
    const i64 pieces = lines.pieces();
    const auto before = [&](i64 line) { return line_work.before(line); };
    // Each piece ends where the next begins, so no line is left out or done twice. The residual
    // must be complete before the solves, which take r as their input.
    run_parallel(pieces, [&](i64 piece) {
        smoother.residual(a, lines.first_of(piece, pieces, before), lines.first_of(piece + 1, pieces, before), step.x,
                          step.rhs, r);
    });
    // The upper solve goes on from what the lower one leaves in r and z. It alone gets x to
    // change, so the residual has seen nothing but the old x.
    smoother.solve_lower(lines.count, lower, r, z);
    smoother.solve_upper(lines.count, upper, r, z, step.x);
}

template <class T, class I> i32 smooth_unprepared(const FormatRecord<I>& record, const Step<T>& step)
{
    if (record.block_size == 1) {
        smooth(csr_view<T>(record), step.diag, step.x, step.rhs);
        return VOK_SPARSE_SUCCESS;
    }
    const Bsr<T, I> a = bsr_view<T>(record);
    const Buffer<T> work(2 * a.rows);
    if (!work) return VOK_SPARSE_NO_MEMORY;
    // Makes a function that visits the blocks on one side of the diagonal. `lower` is captured by
    // value because it ends with this call, while the returned function lives on.
    const auto side = [&](bool lower) {
        return [&, lower](i64 row, const auto& f) {
            each_block_beside(a, row, lower, [&](i64 p, i64 column) {
                // The matrix may have more columns than rows, but the solves cover its square
                // part: with 3 rows and 5 columns, blocks in columns 3 and 4 are left out. Block 5
                // of order 3 starts at value 5 * 9 = 45.
                if (column < record.rows) f(a.values + p * a.block * a.block, column);
            });
        };
    };
    core::sparse::with_block_order<T>(
        a.block, [&](auto order) { smooth_blocks<order()>(a, step, side(true), side(false), work.data()); });
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I> i32 smooth_split(const FormatRecord<I>& record, const Step<T>& step)
{
    // The cast holds because optimize_bsr_lu_smoother puts a SplitBlocks of these types here
    // before it stores this function.
    auto& split = *static_cast<SplitBlocks<T, I>*>(record.opt_data->lu_bsr);
    const Loan<T> work(split.work);
    if (!work) return VOK_SPARSE_NO_MEMORY;
    // A solve asks for the rows in the order in which they lie.
    const auto in_turn = [](const BlockTriangle<T, I>& blocks, size_t& next) {
        return [&](i64 row, const auto& f) {
            // A row's place follows from the rows visited before it. With counts 2, 0 and 3 the
            // rows take blocks 0 to 1, none, and 2 to 4; a row skipped or asked for twice would
            // shift all later ones.
            for (I left = blocks.counts[size_t(row)]; left > 0; --left, ++next)
                f(&blocks.values[next * split_order * split_order], blocks.columns[next]);
        };
    };
    size_t next_lower = 0, next_upper = 0;
    smooth_blocks<split_order>(bsr_view<T>(record), step, in_turn(split.lower, next_lower),
                               in_turn(split.upper, next_upper), work.data());
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I> i32 smooth_compact(const FormatRecord<I>& record, const Step<T>& step)
{
    static_cast<const CompactRows<T>*>(record.opt_data->lu_csr)->smooth(step.diag, step.x, step.rhs);
    return VOK_SPARSE_SUCCESS;
}

template <class T, class I>
i32 lu_smoother(i32 operation, Handle<I>* a, Descr descr, const T* diag, const T* inv_diag, T* x, const T* rhs)
{
    if (!a || is_missing(x, a->cols) || is_missing(rhs, a->rows)) return VOK_SPARSE_NOT_INITIALISED;
    const bool blocks = a->format == bsr;
    // A missing diagonal counts as unsupported, unlike a missing x or rhs, and inv_diag matters
    // for blocks alone.
    if ((a->format != csr && !blocks) || operation != VOK_SPARSE_NON_TRANSPOSE || descr.type != VOK_SPARSE_GENERAL ||
        is_missing(diag, a->rows) || (blocks && is_missing(inv_diag, a->rows)))
        return VOK_SPARSE_NOT_SUPPORTED;
    if constexpr (is_complex<T>) {
        return VOK_SPARSE_NOT_SUPPORTED;
    } else {
        if (const i32 status = check_matrix<T>(*a)) return status;
        if (blocks && (a->matrix->index_base != 0 || a->matrix->block_layout != row_major))
            return VOK_SPARSE_NOT_SUPPORTED;
        // The solves need a diagonal element in each row, so rows may not outnumber columns.
        if (a->cols < a->rows) return VOK_SPARSE_INVALID_VALUE;
        const Step<T> step{diag, inv_diag, x, rhs};
        const OpHint<I>* const hint = find_hint(a->lu_smoother_hints, operation, descr);
        return (hint ? stored_entry<Smoother<T, I>>(*hint) : smooth_unprepared<T, I>)(*a->matrix, step);
    }
}

// Calls prepare<T>(record, hint) for a hint that the smoother can serve. A copy replaces the former one only when it
// is complete, since other hints may still use that.
template <class I, class Prepare> i32 run_smoother_stage(Handle<I>* matrix, void* hint, const Prepare& prepare)
{
    return run_stage(matrix, hint, [&]<class T>(Handle<I>& a, OpHint<I>& use) -> i32 {
        if (use.descr.type != VOK_SPARSE_GENERAL || use.operation != VOK_SPARSE_NON_TRANSPOSE)
            return VOK_SPARSE_NOT_SUPPORTED;
        // Nothing is prepared for complex values, and lu_smoother itself refuses them.
        if constexpr (is_complex<T>)
            return VOK_SPARSE_SUCCESS;
        else
            return prepare.template operator()<T>(*a.matrix, use);
    });
}

template <class I> i32 optimize_csr_lu_smoother(Handle<I>* matrix, void* hint)
{
    return run_smoother_stage(matrix, hint, []<class T>(FormatRecord<I>& record, OpHint<I>& use) {
        // With 150,000 rows, 20 expected calls are enough for a copy and 19 are not. Success
        // without a stored entry leaves the work to smooth_unprepared.
        if (use.expected_calls < least_compact_calls || record.rows < least_compact_rows || record.block_size != 1)
            return VOK_SPARSE_SUCCESS;
        std::unique_ptr<CompactRows<T>> copy(new CompactRows<T>);
        if (!copy) return VOK_SPARSE_NO_MEMORY;
        // When the copy can't be filled, unique_ptr frees it and the former one stays in place.
        if (!copy->fill(csr_view<T>(record))) return VOK_SPARSE_SUCCESS;
        // The record takes ownership of the new copy before the former is deleted, and the entry
        // that reads it is stored last.
        delete std::exchange(record.opt_data->lu_csr, copy.release());
        store_entry(use, smooth_compact<T, I>);
        return VOK_SPARSE_SUCCESS;
    });
}

template <class I> i32 optimize_bsr_lu_smoother(Handle<I>* matrix, void* hint)
{
    return run_smoother_stage(matrix, hint, []<class T>(FormatRecord<I>& record, OpHint<I>& use) {
        // Other orders are no error: they keep to smooth_unprepared, which takes the order from
        // the matrix.
        if (record.block_size != split_order) return VOK_SPARSE_SUCCESS;
        StageData* const copy = new SplitBlocks<T, I>(bsr_view<T>(record));
        if (!copy) return VOK_SPARSE_NO_MEMORY;
        delete std::exchange(record.opt_data->lu_bsr, copy);
        store_entry(use, smooth_split<T, I>);
        return VOK_SPARSE_SUCCESS;
    });
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/sparse_lu_smoother.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
