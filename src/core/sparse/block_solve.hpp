// Solves with a triangle or the diagonal of a matrix of blocks, in place: Y = inv(op(A)) Y.
#pragma once

#include <vok/core_lapack.h>

#include "common/buffer.hpp"
#include "core/sparse/block_runs.hpp"

namespace vok::core::sparse {

// The numbers of a column that belong to one block.
template <class T> struct Segment {
    T* data;
    i64 step;
    T& operator[](i64 i) const { return data[i * step]; }
};

// Here `row` counts single rows of Y, not rows of blocks, so callers pass the row of blocks times
// the order. The segment has no length of its own; the order that goes with it bounds its use.
template <class T> Segment<T> segment(const Strided<T>& dense, i64 row, i64 column)
{
    return {&dense(row, column), dense.row_step};
}

// Substitution with a dense triangle whose numbers are entry(row, column); divide(row, value) is by its diagonal.
template <class T, class Entry, class Divide>
[[gnu::always_inline]] inline void substitute(i64 order, bool lower, const Entry& entry, const Divide& divide,
                                              Segment<T> y)
{
    // Each row needs the unknowns solved before it, so a lower triangle goes from the top down and
    // an upper one from the bottom up. With rows (2, 0) and (1, 4) and y = (6, 11), the first step
    // leaves 6 / 2 = 3, the second (11 - 1 * 3) / 4 = 2.
    if (lower)
        for (i64 row = 0; row < order; ++row) {
            T rest = y[row];
            for (i64 column = 0; column < row; ++column) rest -= times(entry(row, column), y[column]);
            y[row] = divide(row, rest);
        }
    else
        for (i64 row = order - 1; row >= 0; --row) {
            T rest = y[row];
            for (i64 column = order - 1; column > row; --column) rest -= times(entry(row, column), y[column]);
            y[row] = divide(row, rest);
        }
}

// Solves with op of a block that getrf has factored.
template <class T> void solve_factored(i64 order, const T* lu, const i64* pivots, const Form& form, Segment<T> y)
{
    // The factors lie by columns, as getrf leaves them. Swapping the indices turns the upper
    // factor into a lower triangle and the lower factor into an upper one.
    const auto entry = [&](i64 row, i64 column) {
        return conjugate(form.transpose ? lu[column + row * order] : lu[row + column * order], form.conjugate);
    };
    // The lower factor's diagonal is all ones and isn't stored; the diagonal in `lu` belongs to
    // the upper factor.
    const auto by_one = [](i64, T value) { return value; };
    const auto by_pivot = [&](i64 row, T value) { return value / entry(row, row); };
    // With the block equal to P L U, the row swaps come first, then L, then U. The transpose
    // reverses all of it: U turned over, L turned over, then the swaps from last to first. Pivots
    // count from one, hence the - 1.
    if (!form.transpose) {
        for (i64 row = 0; row < order; ++row) std::swap(y[row], y[pivots[row] - 1]);
        substitute(order, true, entry, by_one, y);
        substitute(order, false, entry, by_pivot, y);
    } else {
        substitute(order, true, entry, by_pivot, y);
        substitute(order, false, entry, by_one, y);
        for (i64 row = order - 1; row >= 0; --row) std::swap(y[row], y[pivots[row] - 1]);
    }
}

// Whether a solve has to factor the blocks on the diagonal as it comes to them.
template <class View> bool factors_blocks(const View& a, const Form& form)
{
    // Blocks of order one are simply divided by, a unit diagonal needs no solve, and a triangular
    // form reads its triangle straight from the block.
    if constexpr (is_bsr<View>) return form.kind != Kind::triangular && !form.unit && a.block > 1 && !a.known.factors;
    return false;
}

// Solves with what the form takes of one diagonal block after the other: its triangle, or all of it. Tests as false
// without memory to factor a block.
template <class T, class I> class DiagonalSolver {
public:
    DiagonalSolver(const Bsr<T, I>& a, const Form& form)
        : a_(a), form_(form), whole_(form.kind != Kind::triangular && a.block > 1)
    {
        // Without blocks to factor, the buffers stay empty and the solver still tests as true.
        if (!factors_blocks(a, form)) return;
        lu_ = Buffer<T>(a.block * a.block);
        pivots_ = Buffer<i64>(a.block);
        ready_ = lu_ && pivots_;
    }

    explicit operator bool() const { return ready_; }

    template <int fixed> [[gnu::noinline]] void solve(i64 block_row, const Strided<T>& y, i64 n) const
    {
        // A unit diagonal of whole blocks is the identity, so Y stays as it is. For a triangular
        // form only the division falls away, in divide().
        if (form_.unit && form_.kind != Kind::triangular) return;
        if (whole_) return solve_whole(block_row, y, n);
        const DiagonalBlocks found = diagonal_blocks(a_, block_row);
        // No block, or a range of several positions, has its entries summed on demand; just one is
        // read in place.
        if (found.end - found.first != 1)
            return solve_triangle(a_.block, block_row, y, n, [&](i64 i, i64 j) { return sum(block_row, found, i, j); });
        // Steps between neighbours in a column and in a row of the block. For order 3, entry (2,
        // 1) is number 2 + 3 = 5 by columns and 2 * 3 + 1 = 7 by rows.
        const i64 order = fixed ? fixed : a_.block, down = a_.by_columns ? 1 : order,
                  across = a_.by_columns ? order : 1;
        const T* const block = a_.values + found.first * order * order;
        solve_triangle(order, block_row, y, n, [&](i64 i, i64 j) { return block[i * down + j * across]; });
    }

private:
    // Repeated blocks add up, and a missing one is zero.
    [[gnu::noinline]] T sum(i64 block_row, DiagonalBlocks found, i64 i, i64 j) const
    {
        T sum = 0;
        // In an unsorted row the range may also hold blocks of other columns.
        for (i64 p = found.first; p < found.end; ++p)
            if (a_.indices[p] - a_.base == block_row) sum += a_.at(p, i, j);
        return sum;
    }

    template <class Stored>
    [[gnu::always_inline]] void solve_triangle(i64 order, i64 block_row, const Strided<T>& y, i64 n,
                                               const Stored& stored) const
    {
        const auto entry = [&](i64 i, i64 j) {
            return conjugate(stored(form_.transpose ? j : i, form_.transpose ? i : j), form_.conjugate);
        };
        const auto divide = [&](i64 i, T value) {
            if (form_.unit) return value;
            if (!a_.known.inverses) return value / entry(i, i);
            // The inverses are indexed by single rows of the matrix: for order 3, entry 1 of row
            // of blocks 2 is number 7.
            return times(value, conjugate(a_.known.inverses[block_row * order + i], form_.conjugate));
        };
        for (i64 column = 0; column < n; ++column)
            substitute(order, runs_forward(form_), entry, divide, segment(y, block_row * order, column));
    }

    [[gnu::noinline]] void solve_whole(i64 block_row, const Strided<T>& y, i64 n) const
    {
        const i64 order = a_.block, top = block_row * order;
        // Known factors take order * order numbers for each block and known pivots take order: for
        // order 3, row of blocks 2 starts at 18 and at 6.
        const T* lu = a_.known.factors ? a_.known.factors + top * order : lu_.data();
        const i64* pivots = a_.known.factors ? a_.known.pivots + top : pivots_.data();
        // The buffers hold one block at a time and are overwritten by each call, so calls that
        // factor must not overlap on one solver.
        if (!a_.known.factors) {
            const DiagonalBlocks found = diagonal_blocks(a_, block_row);
            for (i64 j = 0; j < order; ++j)
                for (i64 i = 0; i < order; ++i) lu_[i + j * order] = sum(block_row, found, i, j);
            i64 info;
            core::getrf(order, order, lu_.data(), order, pivots_.data(), &info);
        }
        for (i64 column = 0; column < n; ++column) solve_factored(order, lu, pivots, form_, segment(y, top, column));
    }

    // Only a reference, so the matrix view must outlive the solver.
    const Bsr<T, I>& a_;
    Form form_;
    bool whole_, ready_ = true;
    Buffer<T> lu_;
    Buffer<i64> pivots_;
};

// What is solved is taken out of a row of blocks before its turn; transposed, out of the others after its turn.
template <class Kernel, class T, class I>
[[gnu::noinline, VOK_FLATTEN]] void solve_block_rows(const Kernel kernel, const Form form,
                                                     const DiagonalSolver<T, I>& diagonal)
{
    const Bsr<T, I>& a = kernel.to.a;
    const i64 block_rows = a.rows / a.block;
    for (i64 step = 0; step < block_rows; ++step) {
        const i64 row = runs_forward(form) ? step : block_rows - 1 - step;
        if (form.transpose) diagonal.template solve<Kernel::fixed>(row, kernel.to.y, kernel.to.n);
        if (form.kind != Kind::diagonal)
            each_run(
                a, blocks_beside(a, row, form.lower),
                [&](i64 begin, i64 end) {
                    // Both ways subtract, since the product's factor is -1. The blocks left out
                    // are the diagonal's, which the solver handles, and those of the other side,
                    // which the form doesn't take.
                    form.transpose ? kernel.scatter(row, begin, end) : kernel.gather(row, begin, end);
                },
                [](i64, i64) {});
        if (!form.transpose) diagonal.template solve<Kernel::fixed>(row, kernel.to.y, kernel.to.n);
    }
}

// `diagonal` must have been made for the same matrix and form, and must test as true.
template <class T, class I>
void solve_blocks(const Bsr<T, I>& a, const Form& form, const DiagonalSolver<T, I>& diagonal, const Strided<T>& y,
                  i64 n)
{
    if (a.rows < 1) return;
    // X is Y itself: the blocks beside the diagonal never link a row of blocks to itself, so the
    // part being read is not the one being written.
    const Strided<const T> solved{y.data, y.row_step, y.column_step};
    // The turned factor and conjugation are left to default to the plain ones, so scatter()
    // subtracts just as gather() does.
    with_block_kernel<T, I>({.a = a,
                             .x = solved,
                             .y = y,
                             .n = n,
                             .alpha = T(-1),
                             .conjugates = form.conjugate,
                             .backward = !runs_forward(form)},
                            [&](const auto& kernel) { solve_block_rows(kernel, form, diagonal); });
}

}  // namespace vok::core::sparse
