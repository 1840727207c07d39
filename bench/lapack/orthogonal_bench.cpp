// Orthogonal factors, applied and generated, and the factorization of tall, narrow matrices.
#include <vok/core_lapack.h>

#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// A matrix already factored by geqrf: the reflectors are below the diagonal of a and their scalars
// in tau, the form that ormqr and orgqr take as input. The work array is kept for those calls too.
template <class T> struct Factored {
    i64 m, n;
    // The initializers read m and n, which must therefore be declared first. There are n scalars,
    // which is enough for any shape, and all that geqrf sets if m >= n.
    std::vector<T> a = test::random_values<T>(m * n, 1), tau = std::vector<T>(size_t(n)),
                   work = std::vector<T>(size_t(200 * m));

    Factored(i64 m, i64 n) : m(m), n(n)
    {
        i64 info;
        threaded::geqrf(m, n, a.data(), m, tau.data(), work.data(), i64(work.size()), &info);
    }
};

template <class T> void apply(benchmark::State& state)
{
    // c is m by n, and Q is made of k reflectors of length m, so k must not exceed m.
    const i64 m = state.range(0), n = state.range(1), k = state.range(2);
    Factored<T> q(m, k);
    // Each call overwrites c with Q * c and nothing restores it. As Q is orthogonal, the norm of c
    // stays the same but for rounding, however many calls follow.
    auto c = test::random_values<T>(m * n, 2);
    i64 info;
    speedup(
        state,
        [&] {
            threaded::ormqr('L', 'N', m, n, k, q.a.data(), m, q.tau.data(), c.data(), m, q.work.data(),
                            i64(q.work.size()), &info);
        },
        [&] {
            core::ormqr('L', 'N', m, n, k, q.a.data(), m, q.tau.data(), c.data(), m, q.work.data(), i64(q.work.size()),
                        &info);
        });
}

template <class T> void generate(benchmark::State& state)
{
    const i64 m = state.range(0), n = state.range(1);
    Factored<T> q(m, n);
    // orgqr replaces the reflectors by the columns of Q, so a second call would start from
    // something else than reflectors. Each run puts them back first; tau is only read.
    const auto before = q.a;
    i64 info;
    const auto run = [&](const auto& routine) {
        // This copy is part of what is timed, on both sides alike.
        std::ranges::copy(before, q.a.begin());
        routine(m, n, n, q.a.data(), m, q.tau.data(), q.work.data(), i64(q.work.size()), &info);
    };
    // The routines are wrapped in lambdas so that run can take either of them as an ordinary
    // argument.
    speedup(
        state, [&] { run([](auto... x) { threaded::orgqr(x...); }); },
        [&] { run([](auto... x) { core::orgqr(x...); }); });
}

template <class T> void tall(benchmark::State& state)
{
    const i64 m = state.range(0), n = state.range(1);
    const auto before = test::random_values<T>(m * n, 1);
    auto a = before;
    T sizes[5], size;
    i64 info;
    // Lengths of -1 make this a query: it leaves a alone and returns the wanted length of t in
    // sizes[0] and that of the workspace in size.
    threaded::getsqr(m, n, a.data(), m, sizes, -1, &size, -1, &info);
    // The lengths come back as values of type T, hence the conversion. The workspace serves both
    // routines: the 64 * n entries on top, 6400 for n = 100, make sure that geqrf has enough,
    // whatever the query returned.
    std::vector<T> t(size_t(std::real(sizes[0]))), work(size_t(std::real(size)) + size_t(64 * n)),
        tau(static_cast<size_t>(n));
    // The two sides run different algorithms, so the ratio holds the gain of the method for tall
    // matrices as well as that of the threads. Both copy the input back first, since both
    // overwrite it.
    speedup(
        state,
        [&] {
            std::ranges::copy(before, a.begin());
            threaded::getsqr(m, n, a.data(), m, t.data(), i64(t.size()), work.data(), i64(work.size()), &info);
        },
        [&] {
            std::ranges::copy(before, a.begin());
            core::geqrf(m, n, a.data(), m, tau.data(), work.data(), i64(work.size()), &info);
        });
}

// The arguments are m, n and k.
BENCHMARK(apply<double>)
    ->Args({100, 100, 30})
    ->Args({500, 500, 500})
    ->Args({3000, 3000, 1000})
    ->Args({20'000, 100, 100})
    ->Apply(settings);
BENCHMARK(apply<std::complex<float>>)->Args({2000, 2000, 1000})->Apply(settings);
BENCHMARK(generate<double>)->Args({100, 60})->Args({500, 500})->Args({3000, 1000})->Apply(settings);
BENCHMARK(tall<double>)
    ->Args({2000, 20})
    ->Args({100'000, 10})
    ->Args({100'000, 100})
    ->Args({1'000'000, 20})
    ->Apply(settings);
BENCHMARK(tall<float>)->Args({200'000, 50})->Apply(settings);

}  // namespace
}  // namespace vok::bench
