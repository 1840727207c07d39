// QR factorization of tall, narrow matrices, and the product with its Q: the exported getsqr and gemtsqr, which nothing
// else here calls. The rows are cut into parts that are factored side by side; then the triangles that the parts leave
// are stacked and factored once more. A part that is larger than the cache is a chain of blocks, each factored with the
// triangle before it. With up to 30 columns there are none: each block is a part of its own then.
#pragma once

#include <vok/core_lapack.h>
#include <vok/core_service.h>
#include <vok/service.h>

#include "common/letters.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"
#include "layer/lapack/geqrf.hpp"
#include "layer/lapack/orthogonal.hpp"
#include "layer/lapack/work_size.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

// How the rows are cut, as the first words of T keep it.
struct TallCut {
    static constexpr i64 words = 5;  // size of T, the constant 2, n, rows in a block, parts

    i64 rows, n, block_rows, parts;

    i64 new_rows() const { return block_rows - n; }  // that each block after a part's first brings in
    i64 factors_of_part() const { return new_rows() < 1 ? 0 : ((rows / parts + new_rows()) / new_rows()) * n; }
    i64 size() const { return parts * factors_of_part() + n + words; }
    Slice part(i64 number) const { return slice_even(rows, parts, number); }

    // Block 0 holds the first rows of its part, and each later one is factored with the triangle before it.
    i64 blocks(Slice part) const
    {
        return 1 + ceil_div(part.size - std::min(block_rows, part.size), std::max<i64>(new_rows(), 1));
    }
    Slice block(Slice part, i64 number) const
    {
        const i64 first = std::min(block_rows, part.size);
        if (number == 0) return {part.first, first};
        const i64 offset = first + (number - 1) * new_rows();
        return {part.first + offset, std::min(new_rows(), part.size - offset)};
    }
    // Where a block's scalar factors begin in T; those of the stacked triangles come first.
    i64 factors(i64 part, i64 block) const { return words + n + part * factors_of_part() + block * n; }
};

// Multiplications below which one thread is faster.
constexpr double least_tall_work = 4e6;

template <class T> TallCut choose_cut(i64 m, i64 n, i64 threads)
{
    constexpr i64 block_bytes = 1 << 20, most_block_rows = 10'000, least_rows_per_column = 4, stacked_share = 64;
    if (n < 1) return {m, n, most_block_rows, 1};
    const bool shared = threads > 1 && double(m) * double(n) * double(n) >= least_tall_work;
    const i64 in_cache = std::max(block_bytes / i64(sizeof(T)) / n, 4 * n);
    const i64 block_rows = std::max(std::min(shared ? in_cache : m, most_block_rows), n + 1);

    // Each block of a part rounds R again, and hundreds of them leave little of single precision. So a block is a part
    // of its own, unless the stack of triangles would grow too high.
    i64 parts = std::min(ceil_div(m, block_rows), m / (stacked_share * n));
    // Four for each thread, or eight and so on, let fast cores take more, while parts are much taller than wide.
    const i64 round = 4 * threads;
    if (shared) parts = std::min(std::max<i64>(ceil_div(parts, round), 1) * round, m / (least_rows_per_column * n));
    return {m, n, block_rows, std::max<i64>(parts, 1)};
}

// Calls copy(number) for all parts, each of which moves so many elements.
template <class Copy> void copy_parts(const TallCut& cut, i64 elements, const Copy& copy)
{
    constexpr i64 elements_per_runner = 8192;
    run_parallel(cut.parts, std::max<i64>(cut.parts * elements / elements_per_runner, 1), copy);
}

// The upper triangle of a part's first rows goes to its place in the stack, with zeros below it.
template <class T> void stack_triangle(const TallCut& cut, i64 number, const T* a, i64 lda, T* stack)
{
    const i64 lds = cut.parts * cut.n;
    core::laset('L', cut.n, cut.n, T(0), T(0), stack + number * cut.n, lds);
    core::lacpy('U', cut.n, cut.n, a + cut.part(number).first, lda, stack + number * cut.n, lds);
}

template <class T> void factor_part(const TallCut& cut, i64 number, T* a, i64 lda, T* t, T* buffer, T* work, i64 lwork)
{
    const i64 n = cut.n, ldb = cut.block_rows;
    const Slice part = cut.part(number);
    i64 status;
    // A single part has the whole machine.
    const auto factor = [&](i64 rows, T* block, i64 ld, i64 j) {
        T* const tau = t + cut.factors(number, j);
        if (cut.parts == 1)
            geqrf(rows, n, block, ld, tau, work, lwork, &status);
        else
            core::geqrf(rows, n, block, ld, tau, work, lwork, &status);
    };
    T* const top = a + part.first;
    factor(cut.block(part, 0).size, top, lda, 0);
    if (cut.blocks(part) == 1) return;

    core::laset('A', n, n, T(0), T(0), buffer, ldb);
    core::lacpy('U', n, n, top, lda, buffer, ldb);
    for (i64 j = 1; j < cut.blocks(part); ++j) {
        const Slice block = cut.block(part, j);
        core::lacpy('A', block.size, n, a + block.first, lda, buffer + n, ldb);
        factor(n + block.size, buffer, ldb, j);
        core::lacpy('A', block.size, n, buffer + n, ldb, a + block.first, lda);
    }
    core::lacpy('U', n, n, buffer, ldb, top, lda);
}

template <class T> void getsqr(i64 m, i64 n, T* a, i64 lda, T* t, i64 tsize, T* work, i64 lwork, i64* info)
{
    *info = 0;
    if (m > 0 && m < n) {
        *info = -2;
        return;
    }
    const i64 threads = vok_serv_get_max_threads();
    const TallCut cut = choose_cut<T>(m, n, threads);
    const i64 slots = std::min(cut.parts, threads), lds = cut.parts * n;

    T answer = 0;
    core::geqrf(cut.block_rows, n, static_cast<T*>(nullptr), cut.block_rows, static_cast<T*>(nullptr), &answer, -1,
                info);
    i64 lwork_block = i64(std::real(answer));
    geqrf(std::max(lds, cut.block_rows), n, static_cast<T*>(nullptr), std::max(lds, cut.block_rows),
          static_cast<T*>(nullptr), &answer, -1, info);
    const i64 lwork_stack = i64(std::real(answer));
    if (cut.parts == 1) lwork_block = std::max(lwork_block, lwork_stack);
    const i64 lwork_all = std::max(lwork_block * slots, lwork_stack);
    const i64 needed = std::max<i64>(1, lwork_all + n * lds + n * cut.block_rows * slots);

    const T header[TallCut::words] = {work_size<T>(cut.size()), T(2), T(Real<T>(n)), T(Real<T>(cut.block_rows)),
                                      T(Real<T>(cut.parts))};
    std::copy(std::begin(header), std::end(header), t);
    *work = work_size<T>(needed);
    if (tsize == -1 || lwork == -1) return;
    if (lda < m || tsize < cut.size()) {
        *info = lda < m ? -4 : -6;
        return;
    }
    const LapackWork<T> space(work, lwork, needed);
    if (!space) {
        *info = -8;
        return;
    }
    if (m < 1 || n < 1) return;

    T *const stack = space.data() + lwork_all, *const buffers = stack + n * lds;
    run_parallel(cut.parts, slots, [&](i64 number, i64 slot) {
        factor_part(cut, number, a, lda, t, buffers + slot * n * cut.block_rows, space.data() + slot * lwork_block,
                    lwork_block);
        stack_triangle(cut, number, a, lda, stack);
    });
    geqrf(lds, n, stack, lds, t + TallCut::words, space.data(), lwork_all, info);
    copy_parts(cut, n * n, [&](i64 p) { core::lacpy('U', n, n, stack + p * n, lds, a + cut.part(p).first, lda); });
    *work = work_size<T>(needed);
}

// C as Q sees it: lines are rows from the left and columns from the right.
template <class T> struct TallTarget {
    bool left;
    char trans;
    i64 across;
    T* c;
    i64 ldc;

    char side() const { return left ? 'L' : 'R'; }
    T* line(i64 i) const { return c + i * (left ? 1 : ldc); }
    i64 ld(i64 lines) const { return left ? lines : std::max<i64>(across, 1); }
    static void copy(bool left, i64 lines, i64 across, const T* from, i64 ld_from, T* to, i64 ld_to)
    {
        core::lacpy('A', left ? lines : across, left ? across : lines, from, ld_from, to, ld_to);
    }
    // `lines` lines of C from `first` on, to their place in a block of `total` lines, or back.
    void take(i64 first, i64 lines, T* block, i64 at, i64 total) const
    {
        copy(left, lines, across, line(first), ldc, block + at * (left ? 1 : ld(total)), ld(total));
    }
    void give(i64 first, i64 lines, const T* block, i64 at, i64 total) const
    {
        copy(left, lines, across, block + at * (left ? 1 : ld(total)), ld(total), line(first), ldc);
    }
};

// Applies the factors of one part to its lines of C.
template <class T>
void apply_part(const TallCut& cut, i64 number, i64 k, bool first_block_first, const T* a, i64 lda, const T* t,
                const TallTarget<T>& target, T* block_of_c, T* block_of_a, T* work, i64 lwork)
{
    const i64 n = cut.n, ldb = cut.block_rows;
    const Slice part = cut.part(number);
    const i64 blocks = cut.blocks(part);
    i64 status;
    const auto apply = [&](i64 lines, const T* vectors, i64 ldv, i64 j, T* c, i64 ldc) {
        const i64 m = target.left ? lines : target.across, width = target.left ? target.across : lines;
        const T* const tau = t + cut.factors(number, j);
        if (cut.parts == 1)
            ormqr(target.side(), target.trans, m, width, k, vectors, ldv, tau, c, ldc, work, lwork, &status);
        else
            apply_reflectors<T>({of_qr, lines, k, vectors, ldv, tau}, target.left, target.trans != 'N', c, ldc,
                                target.across, work, 1);
    };
    for (i64 step = 0; step < blocks; ++step) {
        const i64 j = first_block_first ? step : blocks - 1 - step;
        const Slice block = cut.block(part, j);
        if (j == 0) {
            apply(block.size, a + part.first, lda, 0, target.line(part.first), target.ldc);
            continue;
        }
        // The vectors' upper part is the unit matrix; only what lies below the diagonal is read.
        const i64 lines = n + block.size;
        core::laset('A', n, n, T(0), T(0), block_of_a, ldb);
        core::lacpy('A', block.size, n, a + block.first, lda, block_of_a + n, ldb);
        target.take(part.first, n, block_of_c, 0, lines);
        target.take(block.first, block.size, block_of_c, n, lines);
        apply(lines, block_of_a, ldb, j, block_of_c, target.ld(lines));
        target.give(part.first, n, block_of_c, 0, lines);
        target.give(block.first, block.size, block_of_c, n, lines);
    }
}

template <class T>
void gemtsqr(char side, char trans, i64 m, i64 n, i64 k, const T* a, i64 lda, const T* t, i64, T* c, i64 ldc, T* work,
             i64 lwork, i64* info)
{
    *info = 0;
    const auto word = [&](i64 i) { return i64(std::real(t[i])); };
    const bool left = blas::is(side, 'L'), transposed = !blas::as_stored(trans);
    const TallCut cut{left ? m : n, word(2), word(3), word(4)};
    if (cut.parts < 1) {
        *info = -8;
        return;
    }
    // Other letters get a workspace size as well, but nothing is applied.
    const bool known = (left || blas::is(side, 'R')) && (!transposed || blas::is(trans, transposition<T>));

    const TallTarget<T> target{left, transposed ? transposition<T> : 'N', left ? n : m, c, ldc};
    const i64 slots = std::min<i64>(cut.parts, vok_serv_get_max_threads()), lds = cut.parts * cut.n;
    const i64 longest = std::max(lds, cut.block_rows), none = 1;
    const i64 rows = left ? longest : m, columns = left ? n : longest;
    T answer = 0;
    ormqr<T>(target.side(), target.trans, rows, columns, k, nullptr, std::max(longest, none), nullptr, nullptr,
             std::max(rows, none), &answer, -1, info);
    const i64 lwork_block = room_to_apply(cut.block_rows, k, target.across);
    const i64 lwork_stack = i64(std::real(answer));
    const i64 lwork_all = std::max(lwork_block * slots, lwork_stack);
    const i64 c_block = cut.block_rows * target.across, a_block = cut.block_rows * cut.n;
    const i64 needed = std::max<i64>(1, lwork_all + lds * cut.n + lds * target.across + slots * (c_block + a_block));
    *work = work_size<T>(needed);
    if (lwork == -1 || *info != 0 || !known) return;
    if (k > cut.n || lda < cut.rows || ldc < m) {
        *info = k > cut.n ? -5 : lda < cut.rows ? -7 : -11;
        return;
    }
    const LapackWork<T> space(work, lwork, needed);
    if (!space) {
        *info = -13;
        return;
    }
    if (m < 1 || n < 1 || k < 1) return;

    T *const stack = space.data() + lwork_all, *const gathered = stack + lds * cut.n;
    T* const buffers = gathered + lds * target.across;
    const auto apply_stack = [&] {
        // The first triangle is R, on and above the diagonal, where no vector is looked for.
        copy_parts(cut, cut.n * (cut.n + target.across), [&](i64 p) {
            stack_triangle(cut, p, a, lda, stack);
            target.take(cut.part(p).first, cut.n, gathered, p * cut.n, lds);
        });
        ormqr(target.side(), target.trans, left ? lds : m, left ? n : lds, k, stack, lds, t + TallCut::words, gathered,
              target.ld(lds), space.data(), lwork_all, info);
        copy_parts(cut, cut.n * target.across,
                   [&](i64 p) { target.give(cut.part(p).first, cut.n, gathered, p * cut.n, lds); });
    };
    // Q is the product of the parts' factors and that of the stack, in this order.
    const bool parts_first = left == transposed;
    if (!parts_first) apply_stack();
    run_parallel(cut.parts, slots, [&](i64 number, i64 slot) {
        T* const buffer = buffers + slot * (c_block + a_block);
        apply_part(cut, number, k, parts_first, a, lda, t, target, buffer, buffer + c_block,
                   space.data() + slot * lwork_block, lwork_block);
    });
    if (parts_first) apply_stack();
    *work = work_size<T>(needed);
}

}  // namespace vok::lapack
