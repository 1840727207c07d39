// Triangular solves and products: B is cut along its free dimension, and the triangle into blocks that general
// products couple.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_trans.h>
#include <vok/service.h>

#include <cmath>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/names.hpp"
#include "common/split.hpp"
#include "layer/blas/gemm.hpp"
#include "layer/blas/work.hpp"
#include "layer/parallel/chains.hpp"
#include "layer/parallel/crew.hpp"

namespace vok::blas {

// With fewer right-hand sides for each thread, cutting B alone leaves the threads too little each: a triangle of
// at least this order is halved.
constexpr i64 few_right_sides = 40, least_to_halve = 512;
// Slices at least this wide lose no speed by reading all of A, so there can be several for each thread.
constexpr i64 wide_slice = 400, most_slices_each = 4;
// Fewer right-hand sides aren't worth a thread.
constexpr i64 least_right_sides = 4;
// A slice is worked in tiles, one for each pair of blocks. Finer ones would slow the kernels down.
constexpr i64 least_block = 64, wide_block = 256, most_blocks = 8;
constexpr double least_coupling_work = 450'000;

// The kernel takes so many right-hand sides at a time, and the rest at half the speed.
constexpr i64 kernel_width = 8;

// A triangle with the matrix that it is applied to, from the left or from the right.
template <class T> struct Triangular {
    char side, uplo, transa, diag;
    i64 m, n;
    const T* a;
    i64 lda;
    T* b;
    i64 ldb;

    bool left() const { return is(side, 'L'); }
    i64 order() const { return left() ? m : n; }
    i64 right_sides() const { return left() ? n : m; }

    // The position of the first argument that the kernel refuses, or 0.
    i64 wrong_argument() const
    {
        if (!left() && !is(side, 'R')) return 1;
        if (!is(uplo, 'U') && !is(uplo, 'L')) return 2;
        if (!is_operation(transa)) return 3;
        if (!is(diag, 'U') && !is(diag, 'N')) return 4;
        if (m < 0 || n < 0) return m < 0 ? 5 : 6;
        return lda < order() ? 9 : ldb < m ? 11 : 0;
    }

    // The same triangle with some of the right-hand sides.
    Triangular slice(Slice s) const
    {
        Triangular part = *this;
        (left() ? part.n : part.m) = s.size;
        part.b += left() ? s.first * ldb : s.first;
        return part;
    }
    // A block on the diagonal with its share of every right-hand side.
    Triangular block(Slice s) const
    {
        Triangular part = *this;
        (left() ? part.m : part.n) = s.size;
        part.a += s.first * (lda + 1);
        part.b += left() ? s.first : s.first * ldb;
        return part;
    }
};

// A triangle in blocks along its diagonal, numbered in the order in which a solve takes them.
template <class T> struct BlockedTriangle {
    Triangular<T> whole;
    i64 count;

    Slice at(i64 block) const
    {
        constexpr i64 unit = 8;  // of the kernel for the products between the blocks
        const bool applied_below = is(whole.uplo, 'L') == as_stored(whole.transa);
        return slice_in_units(whole.order(), unit, count, applied_below == whole.left() ? block : count - 1 - block);
    }
    Triangular<T> diagonal(i64 block) const { return whole.block(at(block)); }

    // B(target) = alpha * A(target, source) * B(source) + beta * B(target), or the same from the right.
    Product<T> coupling(i64 source, i64 target, T alpha, T beta) const
    {
        const Triangular<T> from = diagonal(source);
        const auto [side, uplo, transa, diag, m, n, a, lda, b, ldb] = diagonal(target);
        const auto [near, far] = std::minmax({at(source).first, at(target).first});
        const T* const between = whole.a + (is(uplo, 'L') ? far + near * lda : near + far * lda);
        if (whole.left()) return {transa, 'N', m, n, from.m, alpha, between, lda, from.b, ldb, beta, b, ldb};
        return {'N', transa, m, n, from.n, alpha, from.b, ldb, between, lda, beta, b, ldb};
    }

    // Stage s works on the diagonal block s, and couples block s - 1 with each later one: a tile for each of them.
    i64 tiles(i64 stage) const { return stage == 0 ? 1 : count - stage; }
};

struct Solve {
    template <class T> static void whole(const Triangular<T>& p, T alpha)
    {
        core::trsm(p.side, p.uplo, p.transa, p.diag, p.m, p.n, alpha, p.a, p.lda, p.b, p.ldb);
    }
    static i64 stage_at(i64 step, i64) { return step; }
    // Each block is scaled by the first tile that reaches it.
    template <class T, class Part, class Couple>
    static void tile(const BlockedTriangle<T>& p, i64 stage, i64 tile, T alpha, const Part& part, const Couple& couple)
    {
        if (stage > 0) couple(p.coupling(stage - 1, stage + tile, T(-1), stage == 1 ? alpha : T(1)));
        if (tile == 0) part(p.diagonal(stage), stage == 0 ? alpha : T(1));
    }
};

// A product undoes a solve: the same work in the opposite order.
struct Multiply {
    template <class T> static void whole(const Triangular<T>& p, T alpha)
    {
        core::trmm(p.side, p.uplo, p.transa, p.diag, p.m, p.n, alpha, p.a, p.lda, p.b, p.ldb);
    }
    static i64 stage_at(i64 step, i64 blocks) { return blocks - 1 - step; }
    template <class T, class Part, class Couple>
    static void tile(const BlockedTriangle<T>& p, i64 stage, i64 tile, T alpha, const Part& part, const Couple& couple)
    {
        if (tile == 0) part(p.diagonal(stage), alpha);
        if (stage > 0) couple(p.coupling(stage - 1, stage + tile, alpha, T(1)));
    }
};

template <class T> i64 blocks_for(i64 order, i64 slice_width)
{
    const i64 worth = i64(std::sqrt(work_of<T>(order, slice_width, order) / least_coupling_work));
    const i64 blocks = std::min({worth, order / std::clamp(slice_width, least_block, wide_block), most_blocks});
    return blocks < 3 ? 1 : blocks;  // of two blocks, no tiles could run side by side
}

// Each slice of the right-hand sides is a chain of stages.
template <class Operation, class T> void apply_to_slices(const Triangular<T>& p, T alpha, i64 threads)
{
    const i64 right_sides = p.right_sides();
    const i64 slices = threads * std::clamp<i64>(right_sides / (threads * wide_slice), 1, most_slices_each);
    const i64 unit = right_sides >= 4 * kernel_width * slices ? kernel_width : 1;
    const i64 blocks = blocks_for<T>(p.order(), right_sides / slices);
    const auto tiles = [&](i64 step) { return BlockedTriangle<T>{p, blocks}.tiles(Operation::stage_at(step, blocks)); };
    const auto work = [&](i64 slice, i64 step, i64 tile) {
        const BlockedTriangle<T> part{p.slice(slice_in_units(right_sides, unit, slices, slice)), blocks};
        Operation::tile(part, Operation::stage_at(step, blocks), tile, alpha, Operation::template whole<T>,
                        [](const Product<T>& c) {
                            c({0, c.m}, {0, c.n});
                        });
    };
    run_chains({slices, blocks, tiles, work}, threads);
}

template <class Operation, class T> void apply_triangle(const Triangular<T>& p, T alpha)
{
    const i64 order = p.order(), right_sides = p.right_sides();
    const double work = work_of<T>(order, right_sides, order) / 2;
    const i64 threads = threads_worth(work);
    // With alpha = 0 the kernel only clears B; A may hold anything then. What it refuses must reach it whole.
    if (threads == 1 || alpha == T(0) || p.wrong_argument()) return Operation::whole(p, alpha);

    if (order >= least_to_halve && right_sides / threads < few_right_sides) {
        const auto couple = [](const Product<T>& c) {
            gemm(c.transa, c.transb, c.m, c.n, c.k, c.alpha, c.a, c.lda, c.b, c.ldb, c.beta, c.c, c.ldc);
        };
        for (const i64 step : {0, 1})
            Operation::tile(BlockedTriangle<T>{p, 2}, Operation::stage_at(step, 2), 0, alpha,
                            apply_triangle<Operation, T>, couple);
        return;
    }
    const Crew crew(std::min(threads, std::max<i64>(right_sides / least_right_sides, 1)), work * nanoseconds_per_work,
                    Crew::InARow{});
    if (crew.threads() == 1) return Operation::whole(p, alpha);
    apply_to_slices<Operation>(p, alpha, crew.threads());
}

// The same with the result added to beta * C, while B stays as it is. Here p.b stands for C.
template <class Operation, class T>
void apply_to_copy(Triangular<T> p, const T* b, i64 ldb, T alpha, T beta, const char* routine)
{
    if (p.m < 1 || p.n < 1) return;
    const std::string name = routine_name<T>(routine);
    i64 wrong = Triangular<T>{p.side, p.uplo, p.transa, p.diag, p.m, p.n, p.a, p.lda, nullptr, ldb}.wrong_argument();
    if (!wrong && p.ldb < p.m) wrong = 14;
    if (wrong) return vok_serv_xerbla(name.c_str(), &wrong, i32(name.size()));

    T* const c = p.b;
    const i64 ldc = p.ldb;
    Buffer<T> result;
    if (beta != T(0)) {
        result = Buffer<T>(p.m * p.n);
        if (!result.or_warn(name.c_str())) return;
        p.b = result.data();
        p.ldb = p.m;
    }
    core::omatcopy('C', 'N', p.m, p.n, T(1), b, ldb, p.b, p.ldb);
    apply_triangle<Operation>(p, alpha);
    if (beta != T(0)) core::omatadd('C', 'N', 'N', p.m, p.n, T(1), p.b, p.ldb, beta, c, ldc, c, ldc);
}

template <class T>
void trsm(char side, char uplo, char transa, char diag, i64 m, i64 n, T alpha, const T* a, i64 lda, T* b, i64 ldb)
{
    apply_triangle<Solve>(Triangular<T>{side, uplo, transa, diag, m, n, a, lda, b, ldb}, alpha);
}

template <class T>
void trmm(char side, char uplo, char transa, char diag, i64 m, i64 n, T alpha, const T* a, i64 lda, T* b, i64 ldb)
{
    apply_triangle<Multiply>(Triangular<T>{side, uplo, transa, diag, m, n, a, lda, b, ldb}, alpha);
}

template <class T>
void trsm_oop(char side, char uplo, char transa, char diag, i64 m, i64 n, T alpha, const T* a, i64 lda, const T* b,
              i64 ldb, T beta, T* c, i64 ldc)
{
    apply_to_copy<Solve>(Triangular<T>{side, uplo, transa, diag, m, n, a, lda, c, ldc}, b, ldb, alpha, beta, "TRSM");
}

template <class T>
void trmm_oop(char side, char uplo, char transa, char diag, i64 m, i64 n, T alpha, const T* a, i64 lda, const T* b,
              i64 ldb, T beta, T* c, i64 ldc)
{
    apply_to_copy<Multiply>(Triangular<T>{side, uplo, transa, diag, m, n, a, lda, c, ldc}, b, ldb, alpha, beta, "TRMM");
}

}  // namespace vok::blas
