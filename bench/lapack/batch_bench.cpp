// Batches of small matrices: against the core's kernels one after another on one thread (speedup), and
// against the same batch one matrix at a time (scaling).
#include "../tests/lapack/batch_calls.hpp"

#include <vok/core_lapack.h>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

using test::Real;
namespace batch = test::batch;

// `count` matrices of order n with a heavy diagonal, and their right-hand sides. Each run starts from a fresh
// copy, which both sides of a comparison make the same way they work.
template <class T> struct Problem {
    // Members are initialized in the order of their declaration, so these must stay ahead of the
    // vectors whose sizes are computed from them. stride and nrhs are members because the batch
    // calls take their addresses.
    i64 n, count, stride = n * n, nrhs = 1;
    // work has room for the largest request, the 64 * n * count entries that Getri passes for a
    // whole batch.
    std::vector<T> original, a, b = test::random_values<T>(n * count), work = std::vector<T>(size_t(66 * n * count));
    std::vector<i64> ipiv, info;

    // a is copied from original before the diagonal below is set. It thus has the right size but
    // not yet the right values, and must be renewed before its first use.
    Problem(i64 n, i64 count)
        : n(n),
          count(count),
          original(test::random_values<T>(stride * count)),
          a(original),
          ipiv(size_t(n * count)),
          info(size_t(count))
    {
        for (i64 i = 0; i < count; ++i)
            for (i64 j = 0; j < n; ++j) {
                // Entry j * (n + 1) is on the diagonal: for n = 4 and j = 2 it is 10, row 2 of
                // column 2. The value 2 * n outweighs the other n - 1 entries of its row as long
                // as their size averages below 2, and it is real, as a Hermitian matrix needs.
                original[size_t(i * stride + j * (n + 1))] = T(Real<T>(2 * n));
                // Pivots count from 1, so j + 1 swaps row j with itself. Getri reads these, while
                // Getrf writes its own over them.
                ipiv[size_t(i * n + j)] = j + 1;
            }
    }
    void renew(i64 first, i64 matrices)
    {
        std::copy_n(original.data() + first * stride, matrices * stride, a.data() + first * stride);
    }
    void renew_on_all_threads()
    {
        // Up to 1 MiB is copied as one piece, where splitting would cost more than it saves. In
        // doubles, 1000 matrices of order 8 take 512,000 bytes and stay whole; at order 32 they
        // take 8,192,000 and are split.
        const i64 pieces = stride * count * i64(sizeof(T)) > 1 << 20 ? 32 : 1;
        run_parallel(pieces, [&](i64 piece) {
            // The split is by whole matrices. A batch of two matrices of order 1000 is large
            // enough for 32 pieces, most of which are then empty and copy nothing.
            const Slice share = slice_even(count, pieces, piece);
            renew(share.first, share.size);
        });
    }
    T* matrix(i64 i) { return a.data() + i * stride; }
    i64* pivots(i64 i) { return ipiv.data() + i * n; }
};

// The structs from here to Gels share one form, which measure and its callers rely on: run handles
// `count` matrices from `first` on with a batch call, and core handles matrix i with the core's
// routine.
struct Getrf {
    template <class T> static void run(Problem<T>& p, i64 first, i64 count)
    {
        batch::getrf_batch_strided(&p.n, &p.n, p.matrix(first), &p.n, &p.stride, p.pivots(first), &p.n, &count,
                                   &p.info[size_t(first)], 0);
    }
    // This function's name does not hide the namespace: a name before :: is looked up among
    // namespaces and types, not functions.
    template <class T> static void core(Problem<T>& p, i64 i)
    {
        core::getrf(p.n, p.n, p.matrix(i), p.n, p.pivots(i), &p.info[size_t(i)]);
    }
};

struct Potrf {
    template <class T> static void run(Problem<T>& p, i64 first, i64 count)
    {
        // Just the lower triangle is read, so the random matrix passes for a symmetric one.
        batch::potrf_batch_strided("L", &p.n, p.matrix(first), &p.n, &p.stride, &count, &p.info[size_t(first)], 0);
    }
    template <class T> static void core(Problem<T>& p, i64 i)
    {
        core::potrf('L', p.n, p.matrix(i), p.n, &p.info[size_t(i)]);
    }
};

// Any matrix will do for factors, with pivots that interchange nothing.
struct Getri {
    template <class T> static void run(Problem<T>& p, i64 first, i64 count)
    {
        // The workspace grows with the number of matrices in the call. It starts at the front of
        // p.work whatever `first` is, so two such calls must not run at the same time.
        const i64 lwork = 64 * p.n * count;
        batch::getri_batch_strided(&p.n, p.matrix(first), &p.n, &p.stride, p.pivots(first), &p.n, p.work.data(), &lwork,
                                   &count, &p.info[size_t(first)], 0);
    }
    template <class T> static void core(Problem<T>& p, i64 i)
    {
        core::getri(p.n, p.matrix(i), p.n, p.pivots(i), p.work.data(), 64 * p.n, &p.info[size_t(i)]);
    }
};

struct Gels {
    template <class T> static void run(Problem<T>& p, i64 first, i64 count)
    {
        // The systems are square with one right-hand side, so n entries of b for each matrix hold
        // both the right-hand side and the solution.
        batch::gels_batch_strided("N", &p.n, &p.n, &p.nrhs, p.matrix(first), &p.n, &p.stride, &p.b[size_t(first * p.n)],
                                  &p.n, &p.n, &count, &p.info[size_t(first)], 0);
    }
    template <class T> static void core(Problem<T>& p, i64 i)
    {
        core::gels('N', p.n, p.n, 1, p.matrix(i), p.n, &p.b[size_t(i * p.n)], p.n, p.work.data(), 64 * p.n,
                   &p.info[size_t(i)]);
    }
};

// The whole batch against one(problem, i) for each matrix.
template <class Routine, class T, class One> void measure(benchmark::State& state, const char* name, const One& one)
{
    Problem<T> p(state.range(0), state.range(1));
    compare(
        state, name,
        [&] {
            // The copy is part of the time on both sides. Here it is spread over the threads like
            // the batch itself; below, each matrix is copied just before its use, which leaves it
            // in the cache for the routine.
            p.renew_on_all_threads();
            Routine::run(p, 0, p.count);
        },
        [&] {
            for (i64 i = 0; i < p.count; ++i) {
                p.renew(i, 1);
                one(p, i);
            }
        });
}

template <class Routine, class T> void speedup(benchmark::State& state)
{
    // The reference calls the core directly, without the batch layer.
    measure<Routine, T>(state, "speedup", [](auto& p, i64 i) { Routine::core(p, i); });
}

template <class Routine, class T> void scaling(benchmark::State& state)
{
    // The reference is the same batch routine with a count of 1. It shows what is gained by giving
    // the layer many matrices at once, not by its kernels.
    measure<Routine, T>(state, "scaling", [](auto& p, i64 i) { Routine::run(p, i, 1); });
}

void thousand(benchmark::internal::Benchmark* b)
{
    for (const i64 n : {8, 16, 32, 64}) b->Args({n, 1000});
    settings(b);
}

void few(benchmark::internal::Benchmark* b)
{
    // With few matrices there is little to share out: {1000, 2} can keep more than two threads
    // busy only if the work inside a factorization is split too.
    b->Args({4, 2})->Args({8, 10})->Args({16, 30})->Args({32, 20})->Args({64, 8})->Args({300, 3})->Args({1000, 2});
    settings(b);
}

BENCHMARK(speedup<Getrf, float>)->Apply(thousand);
BENCHMARK(speedup<Getrf, double>)->Apply(thousand);
BENCHMARK(speedup<Getrf, std::complex<float>>)->Apply(thousand);
BENCHMARK(speedup<Getrf, std::complex<double>>)->Apply(thousand);
BENCHMARK(speedup<Potrf, double>)->Apply(thousand);
BENCHMARK(speedup<Getri, double>)->Apply(thousand);
BENCHMARK(speedup<Gels, double>)->Apply(thousand);
BENCHMARK(scaling<Getrf, double>)->Apply(thousand);
BENCHMARK(scaling<Getrf, std::complex<double>>)->Apply(thousand);
BENCHMARK(speedup<Getrf, double>)->Apply(few);

}  // namespace
}  // namespace vok::bench
