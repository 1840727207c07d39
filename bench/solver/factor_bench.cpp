// The factorization phase of the direct solver on grids: all threads against one, and its rate beside that of a
// dense product on all threads.
#include <vok/blas.h>

#include "layer/service/threads.hpp"
#include "solver/factored_grid.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

double operations_per_second_of_gemm()
{
    // Large enough for the product to be a measure of the machine's full rate; n * n entries are
    // 5,760,000.
    const i64 n = 2400;
    const double one = 1;
    const std::vector<double> a = test::random_values<double>(n * n);
    std::vector<double> c(a.size()), times;
    const auto product = [&] {
        // c is added to and never cleared: it only grows by the same product each time, which
        // doesn't change the work.
        vok_blas_dgemm("N", "T", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &one, c.data(), &n);
    };
    // The median of five keeps a single slow run, such as the first, from setting the rate.
    for (int i = 0; i < 5; ++i) times.push_back(seconds(product));
    // One multiplication and one addition for each of the n^3 terms: 2 * 2400^3 is about 27.6e9
    // operations.
    return 2.0 * n * n * n / median(times);
}

void factor(benchmark::State& state, i32 type, i32 side, int dimensions)
{
    // Measured once, when the first case starts, and shared by all later ones, so their ratios
    // have the same base.
    static const double gemm_rate = operations_per_second_of_gemm();
    FactoredGrid grid(type, side, dimensions);
    // The analysis was done by the constructor, so phase 22 repeats only the numerical part.
    const auto threaded = [&] { grid.call(22); };
    speedup(state, threaded, [&] {
        const ThreadCap cap(1);
        threaded();
    });
    // Three more runs on all threads, timed here because the rate needs seconds and not the ratio
    // that speedup reports. The operations are those counted by the analysis.
    const double rate = grid.symbolic().operations / median({seconds(threaded), seconds(threaded), seconds(threaded)});
    state.counters["GFlop/s"] = rate / 1e9;
    // A value of 0.5 means half the speed of the dense product.
    state.counters["of_gemm"] = rate / gemm_rate;
}

BENCHMARK_CAPTURE(factor, definite_cube_50, VOK_PDS_REAL_DEFINITE, 50, 3)->Apply(settings);
BENCHMARK_CAPTURE(factor, indefinite_cube_40, VOK_PDS_REAL_INDEFINITE, 40, 3)->Apply(settings);
BENCHMARK_CAPTURE(factor, general_cube_40, VOK_PDS_REAL_GENERAL, 40, 3)->Apply(settings);
BENCHMARK_CAPTURE(factor, definite_square_1000, VOK_PDS_REAL_DEFINITE, 1000, 2)->Apply(settings);
BENCHMARK_CAPTURE(factor, definite_square_50, VOK_PDS_REAL_DEFINITE, 50, 2)->Apply(settings);

}  // namespace
}  // namespace vok::bench
