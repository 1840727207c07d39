// Matrix-vector products: against one thread, and against the bandwidth of a plain parallel read.
#include <vok/core_blas.h>

#include "common/split.hpp"
#include "layer/blas/threaded.hpp"
#include "layer/parallel/runner.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// Times matrix-vector products against two references. vector_product sets the threaded routine
// against the core's for plain and transposed matrices of several shapes; share_of_bandwidth sets
// it against a parallel sum over the same matrix. Beta is zero throughout, so y can be overwritten
// run after run.
template <class T> void vector_product(benchmark::State& state)
{
    const i64 m = state.range(0), n = state.range(1);
    const char trans = state.range(2) ? 'T' : 'N';
    // The vectors swap lengths with trans: for 1,000,000 by 16, x needs 16 entries under 'N' and
    // 1,000,000 under 'T'. The longer length serves both.
    const auto a = test::random_values<T>(m * n), x = test::random_values<T>(std::max(m, n));
    std::vector<T> y(size_t(std::max(m, n)));
    speedup(
        state, [&] { threaded::gemv(trans, m, n, T(1), a.data(), m, x.data(), 1, T(0), y.data(), 1); },
        [&] { core::gemv(trans, m, n, T(1), a.data(), m, x.data(), 1, T(0), y.data(), 1); });
}

// The matrix must come from memory once; nothing can be faster than adding it up.
void share_of_bandwidth(benchmark::State& state)
{
    const i64 n = 8000, pieces = 64;
    const auto a = test::random_values<double>(n * n), x = test::random_values<double>(n);
    std::vector<double> y(static_cast<size_t>(n));
    double sums[pieces];
    compare(
        state, "of_bandwidth", [&] { threaded::gemv('N', n, n, 1.0, a.data(), n, x.data(), 1, 0.0, y.data(), 1); },
        [&] {
            run_parallel(pieces, [&](i64 piece) {
                const Slice s = slice_even(n * n, pieces, piece);
                // Separate sums leave the compiler free to use vector instructions; a single
                // floating-point sum would tie it to one order of additions.
                double lanes[32] = {};
                // Entries short of a full 32 would be left out. An even slice has 64,000,000 / 64
                // = 1,000,000 entries here, which is 31,250 full steps.
                for (i64 i = s.first; i + 32 <= s.first + s.size; i += 32)
                    for (i64 lane = 0; lane < 32; ++lane) lanes[lane] += a[size_t(i + lane)];
                sums[piece] = lanes[0];
                // Without this, the compiler could drop the 31 sums that are not stored.
                benchmark::DoNotOptimize(lanes);
            });
            benchmark::DoNotOptimize(sums);
        });
}

void sizes(benchmark::internal::Benchmark* b)
{
    for (const i64 trans : {0, 1})
        for (const i64 n : {200, 500, 1000, 3000, 8000}) b->Args({n, n, trans});
    b->Args({1'000'000, 16, 0})->Args({1'000'000, 16, 1})->Args({300, 100'000, 0});
    settings(b);
    b->Iterations(9);
}
BENCHMARK(vector_product<double>)->Apply(sizes);
BENCHMARK(vector_product<std::complex<float>>)->Apply(sizes);
BENCHMARK(share_of_bandwidth)->Apply(settings);

}  // namespace
}  // namespace vok::bench
