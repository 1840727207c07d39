// Eigenvalue routines: reductions to tridiagonal form, eigenvectors, scaled triangular solves.
#include <vok/core_lapack.h>

#include "layer/lapack/threaded.hpp"
#include "layer/service/threads.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

using test::Real;

// All panels of a matrix's reduction, without the updates between them.
template <class T> void panels(benchmark::State& state)
{
    // nb is the width of a panel, and w holds one panel of n rows.
    const i64 n = state.range(0), nb = 32;
    auto a = test::random_values<T>(n * n);
    std::vector<T> tau(static_cast<size_t>(n)), w(size_t(n * nb));
    std::vector<Real<T>> e(static_cast<size_t>(n));
    const auto run = [&](const auto& latrd) {
        // Each panel starts on the diagonal, at entry j * (n + 1), and covers what is left of the
        // matrix. For n = 100, j takes the values 0, 32, 64 and 96, and the last panel has min(32,
        // 4) = 4 columns. e, tau and w are overwritten by each panel, as nothing reads them
        // afterwards.
        for (i64 j = 0; j < n; j += nb)
            latrd('L', n - j, std::min(nb, n - j), &a[size_t(j * (n + 1))], n, e.data(), tau.data(), w.data(), n);
    };
    // The lambdas pass on whatever they are given, because a function template such as latrd
    // cannot itself be an argument of run.
    speedup(
        state, [&] { run([](auto... arguments) { threaded::latrd(arguments...); }); },
        [&] { run([](auto... arguments) { core::latrd(arguments...); }); });
}

// A symmetric or Hermitian matrix to tridiagonal form, and all eigenvectors of that.
template <class T> void reduction(benchmark::State& state)
{
    const i64 n = state.range(0), lwork = 64 * n;
    const auto start = test::random_values<T>(n * n);
    auto a = start;
    std::vector<T> tau(static_cast<size_t>(n)), work(static_cast<size_t>(lwork));
    std::vector<Real<T>> d(static_cast<size_t>(n)), e(d);
    i64 info;
    // sytrd leaves its reflectors in a, so a run needs the original matrix back. The copy is
    // handed to compare apart from the two routines.
    const auto prepare = [&](int) { std::copy(start.begin(), start.end(), a.begin()); };
    compare(
        state, "speedup",
        [&] { threaded::sytrd('L', n, a.data(), n, d.data(), e.data(), tau.data(), work.data(), lwork, &info); },
        [&] { core::sytrd('L', n, a.data(), n, d.data(), e.data(), tau.data(), work.data(), lwork, &info); }, prepare);
}

template <class R> void divide_and_conquer(benchmark::State& state)
{
    const i64 n = state.range(0);
    const auto diagonal = test::random_values<R>(n), beside = test::random_values<R>(n, 2);
    // The sizes are what laed0 asks for with eigenvectors: n * n + 4 * n entries of work and 5 * n
    // + 3 integers. d and e get their size from the first assignment in run.
    std::vector<R> d, e, q(size_t(n * n)), work(size_t(n * (n + 4)));
    std::vector<i64> iwork(size_t(5 * n + 3));
    i64 info;
    const auto run = [&](const auto& laed0) {
        // laed0 overwrites d, e and q, so each run sets them up again. That is part of the time on
        // both sides.
        d = diagonal, e = beside;
        std::fill(q.begin(), q.end(), R(0));
        // For eigenvectors of the tridiagonal matrix itself, laed0 expects q to come in as the
        // identity.
        for (i64 i = 0; i < n; ++i) q[size_t(i * (n + 1))] = 1;
        // The 2 asks for eigenvalues and eigenvectors of the tridiagonal matrix. In this mode the
        // array for a second set of vectors is not used, so a null pointer does.
        laed0(i64(2), n, n, d.data(), e.data(), q.data(), n, static_cast<R*>(nullptr), n, work.data(), iwork.data(),
              &info);
    };
    speedup(
        state, [&] { run([](auto... arguments) { threaded::laed0(arguments...); }); },
        [&] { run([](auto... arguments) { core::laed0(arguments...); }); });
}

template <class T> void band(benchmark::State& state)
{
    // A lower band needs kd + 1 rows; the array has 2 * kd + 1, which is 13 for kd = 6.
    const i64 n = state.range(0), kd = state.range(1), ldab = 2 * kd + 1;
    const auto start = test::random_values<T>(ldab * n);
    std::vector<Real<T>> d(static_cast<size_t>(n)), e(d);
    auto ab = start;
    const auto run = [&] {
        T work;
        i64 info;
        // The reduction destroys the band, so each run begins with a fresh copy, on both sides
        // alike.
        std::copy(start.begin(), start.end(), ab.begin());
        threaded::sbrdbn('L', n, kd, ab.data(), ldab, d.data(), e.data(), &work, i64(1), &info);
    };
    speedup(state, run, [&] {
        // The reference is the same routine held to one thread. The cap needs a name: an unnamed
        // object would be gone before run starts.
        const ThreadCap cap(1);
        run();
    });
}

// Eigenvectors of a random matrix, or of one whose eigenvalues come in clusters.
template <class T> void vectors(benchmark::State& state)
{
    using R = Real<T>;
    const i64 n = state.range(0);
    std::vector<R> d = test::random_values<R>(n), e = test::random_values<R>(n, 2), work(size_t(5 * n));
    // The second argument asks for clusters. The diagonal repeats 0 to 20, and every 21st link is
    // just 1e-7, which makes equal blocks that hardly touch. Their eigenvalues almost coincide,
    // and stein has to make the vectors of such neighbours orthogonal to each other. For n = 50
    // the weak links are at i = 20 and 41; n = 5 has none.
    if (state.range(1))
        for (size_t i = 0; i < size_t(n); ++i) {
            d[i] = R(i % 21);
            e[i] = i % 21 == 20 ? R(1e-7) : R(1);
        }
    // sterf turns the diagonal into the eigenvalues and destroys the other array. It gets copies,
    // since stein needs the matrix itself as well.
    std::vector<R> w = d, beside = e;
    // The matrix is described as a single block that ends at n, so each eigenvalue belongs to
    // block 1. The ascending order in which sterf leaves them is then the order stein requires.
    std::vector<i64> iblock(size_t(n), 1), isplit{n}, iwork(static_cast<size_t>(n)), ifail(iwork);
    std::vector<T> z(size_t(n * n));
    i64 info;
    core::sterf(n, w.data(), beside.data(), &info);
    const auto run = [&](const auto& stein) {
        stein(n, d.data(), e.data(), n, w.data(), iblock.data(), isplit.data(), z.data(), n, work.data(), iwork.data(),
              ifail.data(), &info);
    };
    speedup(
        state, [&] { run([](auto... arguments) { threaded::stein(arguments...); }); },
        [&] { run([](auto... arguments) { core::stein(arguments...); }); });
}

template <class T> void solves(benchmark::State& state)
{
    using R = Real<T>;
    const i64 n = state.range(0);
    auto a = test::random_values<T>(n * n), b = test::random_values<T>(n * n, 2), x = b;
    const auto shift = test::random_values<T>(n, 3);
    // Adding n to the diagonal makes it heavy against the random entries beside it, which keeps
    // the solutions from growing out of range.
    for (i64 j = 0; j < n; ++j) a[size_t(j * (n + 1))] += R(n);
    std::vector<R> scale(static_cast<size_t>(n)), colnorm(scale.size(), R(n));
    const auto run = [&] {
        // The solve overwrites x, so the right-hand sides are restored from b before each run.
        std::copy(b.begin(), b.end(), x.begin());
        threaded::latrsm_uxny(state.range(1) ? 'C' : 'N', n, n, a.data(), n, x.data(), n, scale.data(), colnorm.data(),
                              shift.data(), R(1e-30), R(1));
    };
    speedup(state, run, [&] {
        const ThreadCap cap(1);
        run();
    });
}

template <class T> void largest(benchmark::State& state)
{
    const i64 n = state.range(0);
    const auto a = test::random_values<T>(n * n);
    std::vector<Real<T>> work(static_cast<size_t>(n));
    // The matrix is just read, so nothing is restored between runs. The result goes to
    // DoNotOptimize so that the call is not removed.
    const auto run = [&] { benchmark::DoNotOptimize(threaded::nrmmax(n, n, a.data(), n, work.data(), n)); };
    speedup(state, run, [&] {
        const ThreadCap cap(1);
        run();
    });
}

void orders(benchmark::internal::Benchmark* b)
{
    for (const i64 n : {100, 500, 1000, 2000}) b->Arg(n);
    settings(b);
}

void bands(benchmark::internal::Benchmark* b)
{
    // The bandwidth is the outer loop, so the rows of one bandwidth stand together. The order
    // still comes first in Args, as band reads it from range(0).
    for (const i64 kd : {6, 32, 96})
        for (const i64 n : {50, 300, 1000, 2000}) b->Args({n, kd});
    settings(b);
}

void with_option(benchmark::internal::Benchmark* b)
{
    // The option means different things to its two users: clustered eigenvalues for vectors, and
    // 'C' in place of 'N' for solves.
    for (const i64 option : {0, 1})
        for (const i64 n : {5, 50, 300, 1000}) b->Args({n, option});
    settings(b);
}

BENCHMARK(panels<float>)->Apply(orders);
BENCHMARK(panels<double>)->Apply(orders);
BENCHMARK(panels<std::complex<float>>)->Apply(orders);
BENCHMARK(panels<std::complex<double>>)->Apply(orders);
BENCHMARK(reduction<float>)->Apply(orders);
BENCHMARK(reduction<double>)->Apply(orders);
BENCHMARK(reduction<std::complex<double>>)->Apply(orders);
BENCHMARK(divide_and_conquer<float>)->Apply(orders);
BENCHMARK(divide_and_conquer<double>)->Apply(orders);
BENCHMARK(band<float>)->Apply(bands);
BENCHMARK(band<double>)->Apply(bands);
BENCHMARK(band<std::complex<double>>)->Apply(bands);
BENCHMARK(vectors<double>)->Apply(with_option);
BENCHMARK(vectors<std::complex<double>>)->Apply(with_option);
BENCHMARK(solves<std::complex<float>>)->Apply(with_option);
BENCHMARK(solves<std::complex<double>>)->Apply(with_option);
BENCHMARK(largest<std::complex<double>>)->Apply(orders);

}  // namespace
}  // namespace vok::bench
