// Matrix products of all sizes, and products issued from a program's own parallel code.
#include <vok/core_blas.h>

#include "layer/blas/threaded.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// Times a general product on the threaded layer against the core's gemm, with the same operands
// and the same result buffer. The arguments are m, n and k: a is m by k, b is k by n and c is m by
// n, stored by columns without gaps. Beta is zero, so the two sides may overwrite c in turn.
template <class T> void product(benchmark::State& state)
{
    const i64 m = state.range(0), n = state.range(1), k = state.range(2);
    const auto a = test::random_values<T>(m * k), b = test::random_values<T>(k * n);
    std::vector<T> c(size_t(m * n));
    speedup(
        state, [&] { threaded::gemm('N', 'N', m, n, k, T(1), a.data(), m, b.data(), k, T(0), c.data(), m); },
        [&] { core::gemm('N', 'N', m, n, k, T(1), a.data(), m, b.data(), k, T(0), c.data(), m); });
}

void large(benchmark::internal::Benchmark* b)
{
    for (const i64 n : {1000, 2000, 3000}) b->Args({n, n, n});
    settings(b);
}

void small(benchmark::internal::Benchmark* b)
{
    for (const i64 n : {8, 16, 32, 48, 64, 96, 128, 200}) b->Args({n, n, n});
    // Long inner dimensions with a small result: {8, 8, 100000} sums 100,000 terms into each of
    // just 64 entries, so sharing out the rows or columns of c gives few threads work.
    b->Args({8, 8, 100000})
        ->Args({100, 100, 1000})
        ->Args({100, 100, 5000})
        ->Args({128, 256, 10000})
        ->Args({64, 64, 100000});
    settings(b);
}

BENCHMARK(product<float>)->Apply(large);
BENCHMARK(product<double>)->Apply(large);
BENCHMARK(product<std::complex<float>>)->Apply(large);
BENCHMARK(product<std::complex<double>>)->Apply(large);
BENCHMARK(product<double>)->Apply(small);
BENCHMARK(product<std::complex<float>>)->Apply(small);

}  // namespace
}  // namespace vok::bench
