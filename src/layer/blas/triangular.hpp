// Triangular solves and products: B is cut along its free dimension, and large triangles into halves
// that a general product couples.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_trans.h>
#include <vok/service.h>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/names.hpp"
#include "common/split.hpp"
#include "layer/blas/gemm.hpp"
#include "layer/blas/work.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::blas {

// Smaller triangles are left to the core's kernel.
constexpr i64 least_to_halve = 512;
// With fewer right-hand sides for each thread, cutting B alone leaves the threads too little each.
constexpr i64 few_right_sides = 41;
// Slices at least this wide lose no speed by reading all of A, so there can be several for each thread.
constexpr i64 wide_slice = 256;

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

// The halves of a triangle. The block between them adds a multiple of `source` to `target`.
template <class T> struct Halves {
    Triangular<T> source, target;
    const T* between;

    explicit Halves(const Triangular<T>& whole) : source(whole), target(whole)
    {
        const i64 order = whole.order(), half = (order / 2 + 7) / 8 * 8;
        const bool stored_below = is(whole.uplo, 'L');
        between = whole.a + (stored_below ? half : half * whole.lda);
        source = whole.block({0, half});
        target = whole.block({half, order - half});
        const bool applied_below = stored_below == as_stored(whole.transa);
        if (applied_below != whole.left()) std::swap(source, target);
    }

    // target = alpha * between * source + beta * target
    Product<T> coupling(T alpha, T beta) const
    {
        const auto& [side, uplo, transa, diag, m, n, a, lda, b, ldb] = target;
        if (target.left()) return {transa, 'N', m, n, source.m, alpha, between, lda, source.b, ldb, beta, b, ldb};
        return {'N', transa, m, n, source.n, alpha, source.b, ldb, between, lda, beta, b, ldb};
    }
};

struct Solve {
    template <class T> static void whole(const Triangular<T>& p, T alpha)
    {
        core::trsm(p.side, p.uplo, p.transa, p.diag, p.m, p.n, alpha, p.a, p.lda, p.b, p.ldb);
    }
    template <class T, class Part, class Couple>
    static void halves(const Halves<T>& p, T alpha, const Part& part, const Couple& couple)
    {
        part(p.source, alpha);
        couple(p.coupling(T(-1), alpha));
        part(p.target, T(1));
    }
};

struct Multiply {
    template <class T> static void whole(const Triangular<T>& p, T alpha)
    {
        core::trmm(p.side, p.uplo, p.transa, p.diag, p.m, p.n, alpha, p.a, p.lda, p.b, p.ldb);
    }
    template <class T, class Part, class Couple>
    static void halves(const Halves<T>& p, T alpha, const Part& part, const Couple& couple)
    {
        part(p.target, alpha);
        couple(p.coupling(alpha, T(1)));
        part(p.source, alpha);
    }
};

// One slice on one thread. Most of a large triangle's work lies in the products between its halves;
// they are cut into tiles, which threads that have finished their own slices take over.
template <class Operation, class T> void apply_to_slice(const Triangular<T>& p, T alpha)
{
    if (p.order() < least_to_halve) return Operation::whole(p, alpha);
    Operation::halves(Halves<T>(p), alpha, apply_to_slice<Operation, T>,
                      [](const Product<T>& p) { run_tiles(p.m, p.n, tiles_for(work_of<T>(p.m, p.n, p.k), 1), p); });
}

template <class Operation, class T> void apply_triangle(const Triangular<T>& p, T alpha)
{
    const i64 order = p.order(), right_sides = p.right_sides();
    const double work = work_of<T>(order, right_sides, order) / 2;
    const i64 threads = threads_worth(work);
    // With alpha = 0 the kernel only clears B; A may hold anything then. What it refuses must reach it whole.
    if (threads == 1 || alpha == T(0) || p.wrong_argument()) return Operation::whole(p, alpha);

    if (order >= least_to_halve && right_sides / threads < few_right_sides)
        return Operation::halves(Halves<T>(p), alpha, apply_triangle<Operation, T>, [](const Product<T>& c) {
            gemm(c.transa, c.transb, c.m, c.n, c.k, c.alpha, c.a, c.lda, c.b, c.ldb, c.beta, c.c, c.ldc);
        });

    const Crew crew(std::min(threads, std::max<i64>(right_sides / 4, 1)), work * nanoseconds_per_work);
    if (crew.threads() == 1) return Operation::whole(p, alpha);
    const i64 slices = crew.threads() * std::clamp<i64>(right_sides / (crew.threads() * wide_slice), 1, 4);
    run_parallel(slices, [&](i64 piece) {
        const Slice slice =
            slice_in_units(right_sides, right_sides >= 4 * kernel_width * slices ? kernel_width : 1, slices, piece);
        if (slice.size > 0) apply_to_slice<Operation>(p.slice(slice), alpha);
    });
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
