// Sums and products of CSR matrices, whose arrays all count from 1. The result's rows are always sorted.
#include <vok/spblas.h>

#include "common/letters.hpp"
#include "core/sparse/arithmetic.hpp"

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

// Writes row after row until one doesn't fit; that one and all that follow stay empty.
template <class T, class I, class WriteRow>
void write_rows(i64 request, i64 rows, T* c, I* jc, I* ic, const I* nzmax, I* info, const WriteRow& write_row)
{
    const i64 room = counts(request) ? std::numeric_limits<I>::max() : fills(request) ? ic[rows] - 1 : *nzmax;
    RowWriter<T, I> writer(ic, jc, counts(request) ? nullptr : c, room);
    *info = 0;
    for (i64 row = 0; row < rows; ++row) {
        if (*info == 0) write_row(row, writer);
        if (!writer.end_row()) *info = I(row + 1);
    }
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
        if (is_sorted(matrix)) return true;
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
    write_rows(request, m, c, jc, ic, nzmax, info,
               [&](i64 row, RowWriter<T, I>& writer) { add_row(left, beta, right, row, writer); });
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
    RowSum<T, I> sum(k);
    if (!sum || (!as_stored && !turned)) {
        *info = no_memory;
        return;
    }
    write_rows(request, rows, c, jc, ic, nzmax, info,
               [&](i64 row, RowWriter<T, I>& writer) { multiply_row(left, right, row, sum, writer); });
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
