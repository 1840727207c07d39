// The solve phase of the direct solver on grids: all threads against one, and how fast it reads the factor.
#include "layer/service/threads.hpp"
#include "solver/factored_grid.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

void solve(benchmark::State& state, i32 type, i32 side, int dimensions)
{
    FactoredGrid grid(type, side, dimensions);
    const i32 nrhs = i32(state.range(0));
    std::vector<double> b = test::random_values<double>(i64(grid.order()) * nrhs), x(b.size());
    const auto threaded = [&] { grid.call(33, nrhs, b.data(), x.data()); };
    speedup(state, threaded, [&] {
        const ThreadCap cap(1);
        threaded();
    });
    if (nrhs == 1) state.SetBytesProcessed(i64(grid.bytes_read()) * state.iterations());
}

void columns(benchmark::internal::Benchmark* benchmark) { benchmark->Arg(1)->Arg(4)->Arg(32)->Apply(settings); }

BENCHMARK_CAPTURE(solve, definite_cube_50, VOK_PDS_REAL_DEFINITE, 50, 3)->Apply(columns);
BENCHMARK_CAPTURE(solve, general_cube_50, VOK_PDS_REAL_GENERAL, 50, 3)->Apply(columns);
BENCHMARK_CAPTURE(solve, definite_square_1000, VOK_PDS_REAL_DEFINITE, 1000, 2)->Apply(columns);

}  // namespace
}  // namespace vok::bench
