// The orthogonal (unitary) factor Q of a factorization, applied to a matrix or written out. Q is a product of
// reflectors; blocks of them are applied at once, with a small triangular factor for each block.
#pragma once

#include <vok/core_lapack.h>
#include <vok/service.h>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"
#include "layer/blas/work.hpp"
#include "layer/lapack/tall_reflectors.hpp"
#include "layer/lapack/work_size.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

constexpr i64 reflectors_per_block = 32;
// With fewer columns in C, the triangular factors of blocks would cost more than the product.
constexpr i64 blocks_pay_from = 8;
// Multiplications below which one thread is faster.
constexpr double least_orthogonal_work = 1e6, least_generated_work = 2e7;

// The four factorizations keep their reflectors in columns (QR, QL) or rows (LQ, RQ), first or last one first.
struct Storage {
    bool forward, columns;
};
constexpr Storage of_qr{true, true}, of_lq{true, false}, of_ql{false, true}, of_rq{false, false};

// Reflectors of a factorization that acts on vectors of `order` elements.
template <class T> struct Reflectors {
    Storage storage;
    i64 order, count;
    const T* a;
    i64 lda;
    const T* tau;
    i64 nb = reflectors_per_block;

    i64 blocks() const { return ceil_div(count, nb); }
    Slice block(i64 number) const
    {
        const i64 first = number * nb;
        return {first, std::min(nb, count - first)};
    }
    const T* vectors(Slice block) const
    {
        return a + (storage.forward || !storage.columns ? block.first : 0) +
               (storage.forward || storage.columns ? block.first * lda : 0);
    }
    // The elements that a block touches: `length` of them, from `start` on.
    i64 start(Slice block) const { return storage.forward ? block.first : 0; }
    i64 length(Slice block) const
    {
        return storage.forward ? order - block.first : order - count + block.first + block.size;
    }
    char direct() const { return storage.forward ? 'F' : 'B'; }
    char storev() const { return storage.columns ? 'C' : 'R'; }
    // The triangular factor of a block lies in its own columns of an array of nb rows.
    void form(Slice block, T* t) const
    {
        core::larft(direct(), storev(), length(block), block.size, vectors(block), lda, tau + block.first,
                    t + block.first * nb, nb);
    }
};

template <class T> constexpr char transposition = is_complex<T> ? 'C' : 'T';

// Calls apply(block, trans) for all blocks in the order of the product; trans is what the block takes.
template <class T, class Apply> void for_blocks(const Reflectors<T>& q, bool left, bool transposed, const Apply& apply)
{
    const bool first_block_first = (left == transposed) == (q.storage.forward == q.storage.columns);
    const char trans = transposed == q.storage.columns ? transposition<T> : 'N';
    for (i64 step = 0; step < q.blocks(); ++step)
        apply(q.block(first_block_first ? step : q.blocks() - 1 - step), trans);
}

// Applies all blocks to a panel of C: columns from the left, rows from the right.
template <class T>
void apply_to_panel(const Reflectors<T>& q, bool left, bool transposed, const T* t, T* c, i64 ldc, i64 width, T* work)
{
    for_blocks(q, left, transposed, [&](Slice block, char trans) {
        const i64 length = q.length(block), start = q.start(block);
        core::larfb(left ? 'L' : 'R', trans, q.direct(), q.storev(), left ? length : width, left ? width : length,
                    block.size, q.vectors(block), q.lda, t + block.first * q.nb, q.nb, c + start * (left ? 1 : ldc),
                    ldc, work, width);
    });
}

// The same reflector by reflector, each from a copy that has its 1 written out.
template <class T> void apply_singly(Reflectors<T> q, bool left, bool transposed, T* c, i64 ldc, i64 width, T* work)
{
    q.nb = 1;
    T* const v = work + width;
    for_blocks(q, left, transposed, [&](Slice one, char trans) {
        const i64 length = q.length(one);
        const T *const stored = q.vectors(one), tau = q.tau[one.first];
        if (q.storage.columns)
            std::copy_n(stored, length, v);
        else
            for (i64 i = 0; i < length; ++i) v[i] = conjugate(stored[i * q.lda]);
        v[q.storage.forward ? 0 : length - 1] = T(1);
        core::larf(left ? 'L' : 'R', left ? length : width, left ? width : length, v, 1,
                   trans == 'N' ? tau : conjugate(tau), c + q.start(one) * (left ? 1 : ldc), ldc, work);
    });
}

// The workspace of apply_reflectors; `across` is the dimension of C that they leave alone.
constexpr i64 room_to_apply(i64 order, i64 k, i64 across)
{
    return across < blocks_pay_from ? order + across : (k + across) * std::min(k, reflectors_per_block);
}

// The same with the rows of C shared among the threads. False when there is no memory; nothing has happened then.
template <class T> bool apply_to_tall(const Reflectors<T>& q, bool transposed, T* c, i64 ldc, i64 across, i64 threads)
{
    const TallReflectors<T> tall(q.order, q.nb, across, threads);
    if (!tall) return false;
    for_blocks(q, true, transposed, [&](Slice block, char trans) {
        tall.apply(block, trans, q.vectors(block), q.lda, q.tau + block.first, across, c + block.first, ldc);
    });
    return true;
}

// All of the product. LAPACK's own routines won't do even on one thread: they write ones to A for a moment, while
// other threads of the program may be reading it.
template <class T>
void apply_reflectors(Reflectors<T> q, bool left, bool transposed, T* c, i64 ldc, i64 across, T* work, i64 threads)
{
    q.nb = std::min(q.count, reflectors_per_block);
    const bool of_qr = q.storage.forward && q.storage.columns;
    const bool pays = across > 1 && across >= std::min(q.count, blocks_pay_from);
    if (left && of_qr && pays && shares_rows(q.order, q.count, across, threads) &&
        apply_to_tall(q, transposed, c, ldc, across, threads))
        return;
    if (across < blocks_pay_from) return apply_singly(q, left, transposed, c, ldc, across, work);
    T *const t = work, *const panels = t + q.count * q.nb;
    run_parallel(q.blocks(), threads, [&](i64 number) { q.form(q.block(number), t); });

    // Four panels for each thread, but none so thin that the kernels lose their speed.
    const i64 pieces = threads == 1 ? 1 : std::clamp<i64>(across / 48, 1, 4 * threads);
    run_parallel(pieces, [&](i64 piece) {
        const Slice s = slice_even(across, pieces, piece);
        apply_to_panel(q, left, transposed, t, c + s.first * (left ? ldc : 1), ldc, s.size, panels + s.first * q.nb);
    });
}

// The core's routine of the same name only judges the arguments.
template <class T, class Core>
void apply_q(Storage storage, const Core& judge, char side, char trans, i64 m, i64 n, i64 k, const T* a, i64 lda,
             const T* tau, T* c, i64 ldc, T* work, i64 lwork, i64* info)
{
    const i64 threads = vok_serv_get_max_threads();
    const bool left = blas::is(side, 'L'), transposed = !blas::as_stored(trans);
    const i64 across = left ? n : m, least = std::max<i64>(across, 1);
    const auto refuse_workspace = [&] { judge(side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info); };
    if (has_no_entry(lwork) || (threads == 1 && lwork != -1 && lwork < least)) return refuse_workspace();
    T answer = 0;
    judge(side, trans, m, n, k, a, lda, tau, c, ldc, &answer, i64(-1), info);
    if (*info != 0) return;
    constexpr i64 nb = reflectors_per_block;
    if (threads > 1) answer = work_size<T>(nb >= k ? least : (ceil_div(least, nb) * nb + k) * nb);
    if (lwork == -1 || m == 0 || n == 0 || k == 0) {
        *work = lwork == -1 ? answer : T(1);
        return;
    }

    const i64 order = left ? m : n;
    if (const LapackWork<T> space(work, lwork, room_to_apply(order, k, across)); space) {
        const bool worth = double(m) * double(n) * double(k) >= least_orthogonal_work;
        const Crew crew(worth ? threads : 1, 2 * blas::work_of<T>(m, n, k) * blas::nanoseconds_per_work);
        apply_reflectors<T>({storage, order, k, a, lda, tau}, left, transposed, c, ldc, across, space.data(),
                            crew.threads());
    } else if (lwork >= least) {
        // Blocks of one reflector have tau for their triangular factors.
        apply_to_panel<T>({storage, order, k, a, lda, tau, 1}, left, transposed, tau, c, ldc, across, work);
    } else {
        return refuse_workspace();
    }
    *work = answer;
}

#define APPLY_Q(name, storage)                                                                                       \
    template <class T>                                                                                               \
    void name(char side, char trans, i64 m, i64 n, i64 k, const T* a, i64 lda, const T* tau, T* c, i64 ldc, T* work, \
              i64 lwork, i64* info)                                                                                  \
    {                                                                                                                \
        const auto judge = [](auto... arguments) { core::name(arguments...); };                                      \
        apply_q<T>(storage, judge, side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info);                    \
    }
APPLY_Q(ormqr, of_qr)
APPLY_Q(ormlq, of_lq)
APPLY_Q(ormql, of_ql)
APPLY_Q(ormrq, of_rq)
#undef APPLY_Q

// Q's first n columns for a tall matrix A, whose rows the threads share. False when there is no memory; nothing has
// happened then.
template <class T> bool form_tall(const Reflectors<T>& q, i64 n, T* a, i64 threads)
{
    const TallReflectors<T> tall(q.order, q.nb, n, threads);
    if (!tall) return false;
    const i64 lda = q.lda;
    run_parallel(n - q.count, [&](i64 j) {
        std::fill_n(a + (q.count + j) * lda, q.order, T(0));
        a[(q.count + j) * (lda + 1)] = T(1);
    });
    for (i64 number = q.blocks() - 1; number >= 0; --number) {
        const Slice block = q.block(number);
        const i64 first = block.first, next = first + block.size;
        T* const v = a + first * (lda + 1);
        // The columns behind the block are those of a unit matrix in its rows.
        core::laset('A', block.size, n - next, T(0), T(0), a + first + next * lda, lda);
        tall.apply(block, 'N', v, lda, q.tau + first, n - next, a + first + next * lda, lda);
        tall.replace(block, v, lda);
        core::laset('A', first, block.size, T(0), T(0), a + first * lda, lda);
    }
    return true;
}

// The first n columns of Q over the reflectors of a QR factorization. The blocks are applied, last one first, to
// columns of the unit matrix; each turns its own columns of A into such columns before it starts.
template <class T> void orgqr(i64 m, i64 n, i64 k, T* a, i64 lda, const T* tau, T* work, i64 lwork, i64* info)
{
    T unused;
    if (has_no_entry(lwork)) return core::orgqr(m, n, k, a, lda, tau, &unused, lwork, info);
    constexpr i64 nb = reflectors_per_block, small = 50;
    const i64 threads = vok_serv_get_max_threads();
    const bool fits = m >= n && n >= k && k >= 0 && lda >= std::max<i64>(m, 1);
    // What the core's routine refuses must reach it whole.
    if (threads == 1 || !fits) return core::orgqr(m, n, k, a, lda, tau, work, lwork, info);

    *info = 0;
    const bool tiny = std::max(m, n) <= small;
    const i64 needed = tiny ? n : std::max<i64>(1, m + n + k) * nb;
    if (n == 0 || lwork == -1) {
        *work = n == 0 ? T(1) : work_size<T>(needed);
        return;
    }

    const bool worth = double(m) * double(n) * double(k) >=
                       (shares_rows(m, k, n, threads) ? least_orthogonal_work : least_generated_work);
    const Crew crew(worth ? threads : 1, blas::work_of<T>(m, n, k) * blas::nanoseconds_per_work);
    const i64 room = tiny || crew.threads() > 1 ? needed : n * nb;
    const LapackWork<T> space(work, lwork, room);
    if (!space) return core::orgqr(m, n, k, a, lda, tau, work, lwork, info);
    if (tiny) return core::org2r(m, n, k, a, lda, tau, space.data(), info);
    if (crew.threads() == 1) {
        core::orgqr(m, n, k, a, lda, tau, space.data(), std::max(lwork, room), info);
        *work = work_size<T>(needed);
        return;
    }

    const Reflectors<T> q{of_qr, m, k, a, lda, tau};
    if (shares_rows(m, k, n, crew.threads()) && form_tall(q, n, a, crew.threads())) {
        *work = work_size<T>(needed);
        return;
    }
    T *const t = space.data(), *const vectors = t + k * nb, *const panels = vectors + m * nb;
    run_parallel(q.blocks(), [&](i64 number) { q.form(q.block(number), t); });

    const auto unit_column = [&](i64 j) {
        std::fill_n(a + j * lda, m, T(0));
        a[j + j * lda] = T(1);
    };
    run_parallel(ceil_div(n - k, nb), [&](i64 strip) {
        for (i64 j = k + strip * nb; j < std::min(n, k + (strip + 1) * nb); ++j) unit_column(j);
    });
    for (i64 number = q.blocks() - 1; number >= 0; --number) {
        const Slice block = q.block(number);
        const i64 rows = m - block.first, columns = n - block.first;
        run_parallel(block.size, [&](i64 i) {
            const i64 j = block.first + i;
            std::copy_n(a + block.first + j * lda, rows, vectors + i * m);
            unit_column(j);
        });
        const i64 pieces = std::clamp<i64>(columns / 48, 1, 4 * crew.threads());
        run_parallel(pieces, [&](i64 piece) {
            const Slice s = slice_even(columns, pieces, piece);
            core::larfb('L', 'N', 'F', 'C', rows, s.size, block.size, vectors, m, t + block.first * nb, nb,
                        a + block.first + (block.first + s.first) * lda, lda, panels + s.first * nb, s.size);
        });
    }
    *work = work_size<T>(needed);
}

}  // namespace vok::lapack
