// Sums and products of CSR matrices, whose arrays all count from 1. The result's rows are always sorted.
#include <vok/spblas.h>

#include <limits>

#include "common/array.hpp"
#include "common/function_ref.hpp"
#include "common/letters.hpp"
#include "core/sparse/arithmetic/row_product.hpp"
#include "core/sparse/arithmetic/sort_rows.hpp"
#include "core/sparse/arithmetic/sum.hpp"
#include "core/sparse/own_csr.hpp"

namespace vok::spblas {

using namespace core::sparse;

// What `request` asks for: only the row pointers, which tell the caller how much room the result needs; or,
// with them already in ic, the rest; or everything at once, in the room that nzmax gives.
constexpr bool counts(i64 request) { return request == 1; }
constexpr bool fills(i64 request) { return request > 1; }

// `info` is 0, the first row that didn't fit, counted from 1, or this.
constexpr int no_memory = -1;

template <class T, class I> Csr<T, I> csr(i64 rows, i64 columns, const T* values, const I* indices, const I* starts)
{
    return {rows, columns, values, indices, starts, starts + 1, 1};
}

template <class T, class I> Operand<T, I> operand(const Csr<T, I>& a)
{
    const i64 shift = a.base - a.origin;
    return {{a.starts, a.ends, a.indices + shift, a.base}, {a.values + shift}};
}

// Writes row after row until one doesn't fit; that one and all that follow stay empty. measure(row) returns the length
// of a row, which write(row, position, length) then writes. Returns `info`.
template <class I>
I write_rows(i64 request, i64 rows, I* ic, const I* nzmax, FunctionRef<i64(i64)> measure,
             FunctionRef<void(i64, i64, i64)> write)
{
    constexpr i64 countable = std::numeric_limits<I>::max() - 1;
    const i64 room = counts(request) ? countable : std::min<i64>(fills(request) ? ic[rows] - 1 : *nzmax, countable);
    ic[0] = 1;
    for (i64 row = 0; row < rows; ++row) {
        const i64 position = ic[row] - 1, length = measure(row);
        if (position + length > room) {
            std::fill(ic + row + 1, ic + rows + 1, ic[row]);
            return I(row + 1);
        }
        if (!counts(request)) write(row, position, length);
        ic[row + 1] = I(ic[row] + length);
    }
    return 0;
}

template <class T, class I>
I write_product(i64 request, const Operand<T, I>& a, const Operand<T, I>& b, i64 rows, i64 columns, T* c, I* jc, I* ic,
                const I* nzmax)
{
    const Factors<I> factors{rows, columns, a, b};
    ProductMemory<I> memory(factors, 1, !counts(request));
    const size_t width = size_t(std::max<i64>(columns, 0));
    Array<I> markers(width, I(-1)), listed(counts(request) ? 0 : width);
    RowProduct<I> product(factors, 0, rows, markers.data(), memory, 0);
    const auto measure = [&](i64 row) {
        product.move_to(row);
        return counts(request) ? product.count() : product.list(1, listed.data());
    };
    return write_rows(request, rows, ic, nzmax, measure, [&](i64, i64 position, i64 length) {
        std::copy_n(listed.data(), length, jc + position);
        product.template sum<T>({a.blocks, b.blocks}, {jc + position, length, 1}, {c + position}, nullptr);
    });
}

// C = A + beta op(B)
template <class T, class I>
void csradd(char trans, i64 request, i64, i64 m, i64 n, const T* a, const I* ja, const I* ia, T beta, const T* b,
            const I* jb, const I* ib, T* c, I* jc, I* ic, const I* nzmax, I* info)
{
    Csr<T, I> left = csr(m, n, a, ja, ia), right = csr(m, n, b, jb, ib);
    OwnCsr<T, I> own_left, own_right;
    const auto take_own = [](Csr<T, I>& matrix, OwnCsr<T, I>& own, OwnCsr<T, I> made) {
        own = std::move(made);
        if (own) matrix = own.view();
        return bool(own);
    };
    // Transposing sorts the rows, and doing it twice does nothing else.
    const auto sorted = [&](Csr<T, I>& matrix, OwnCsr<T, I>& own) {
        if (rows_are_sorted(operand(matrix), 0, matrix.rows)) return true;
        OwnCsr<T, I> turned = transposed(matrix);
        return turned && take_own(matrix, own, transposed(turned.view()));
    };
    bool ready = sorted(left, own_left);
    if (blas::is(trans, 'N'))
        ready = ready && sorted(right, own_right);
    else
        ready = ready && take_own(right, own_right, transposed(csr(n, m, b, jb, ib), blas::is(trans, 'C')));
    if (!ready) {
        *info = no_memory;
        return;
    }
    const Operand<T, I> scaled = operand(right), plain = operand(left);
    const Result<T, I> result{jc, 1, {c}};
    const auto merge = [&](i64 row, const auto& take) { return merge_rows(scaled, plain, row, Repeats::summed, take); };
    bool rises = false;  // the row that was measured last
    *info = write_rows(
        request, m, ic, nzmax,
        [&](i64 row) {
            const i64 length = count_rising(scaled, plain, row);
            rises = length >= 0;
            return rises ? length : merge(row, skip_terms);
        },
        [&](i64 row, i64 position, i64) {
            if (rises)
                add_rising<false>(beta, scaled, plain, row, result, position);
            else
                merge(row, write_terms(beta, scaled, plain, result, position));
        });
}

// C = op(A) B. `sort` asks to put the rows of A (1, 3, 4, 6) and of B (2, 3, 5, 6) in order first.
template <class T, class I>
void csrmultcsr(char trans, i64 request, i64 sort, i64 m, i64 n, i64 k, T* a, I* ja, const I* ia, T* b, I* jb,
                const I* ib, T* c, I* jc, I* ic, const I* nzmax, I* info)
{
    const bool as_stored = blas::is(trans, 'N');
    const i64 inner = as_stored ? n : m, rows = as_stored ? m : n;
    if (sort == 1 || sort == 3 || sort == 4 || sort == 6) sort_rows(m, ia, ja, a);
    if (sort == 2 || sort == 3 || sort == 5 || sort == 6) sort_rows(inner, ib, jb, b);

    Csr<T, I> left = csr<T, I>(m, n, a, ja, ia);
    const Csr<T, I> right = csr<T, I>(inner, k, b, jb, ib);
    OwnCsr<T, I> turned;
    if (!as_stored) {
        turned = transposed(left, blas::is(trans, 'C'));
        if (turned) left = turned.view();
    }
    *info = no_memory;
    try {
        if (as_stored || turned)
            *info = write_product(request, operand(left), operand(right), rows, k, c, jc, ic, nzmax);
    } catch (const NoMemory&) {
        // Nothing has been written.
    }
}

// The same product with a dense result, stored by columns.
template <class T, class I>
void csrmultd(char trans, i64 m, i64 n, i64 k, const T* a, const I* ja, const I* ia, const T* b, const I* jb,
              const I* ib, T* c, i64 ldc)
{
    const bool as_stored = blas::is(trans, 'N'), conjugated = blas::is(trans, 'C');
    const Csr<T, I> left = csr(m, n, a, ja, ia), right = csr(as_stored ? n : m, k, b, jb, ib);
    const ByColumns<T> result{c, ldc};
    scale(as_stored ? m : n, k, T(0), result);
    for (i64 row = 0; row < m; ++row)
        left.each(row, [&](i64 column, T value, int) {
            const i64 to = as_stored ? row : column, from = as_stored ? column : row;
            const T factor = conjugate(value, conjugated);
            right.each(from, [&](i64 j, T other, int) { result(to, j) += times(factor, other); });
        });
}

}  // namespace vok::spblas

extern "C" {

#define VOK_FILE <vok/rows/spblas_arithmetic.inc>
#include "layer/spblas/export_rows.h"

}  // extern "C"
