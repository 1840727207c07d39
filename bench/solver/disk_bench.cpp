// The direct solver with the factor on disk, as a share of its speed with the factor in memory. The files are likely
// to stay in the system's cache, so this is the price of the method and not that of a device.
#include "solver/factored_grid.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

void on_disk(benchmark::State& state, i32 type, i32 side, int dimensions)
{
    FactoredGrid disk(type, side, dimensions, true), memory(type, side, dimensions);
    std::vector<double> b = test::random_values<double>(disk.order()), x(b.size());
    const i32 phase = i32(state.range(0));
    compare(
        state, "of_memory", [&] { disk.call(phase, 1, b.data(), x.data()); },
        [&] { memory.call(phase, 1, b.data(), x.data()); });
}

void phases(benchmark::internal::Benchmark* benchmark) { benchmark->Arg(22)->Arg(33)->Apply(settings); }

BENCHMARK_CAPTURE(on_disk, definite_cube_50, VOK_PDS_REAL_DEFINITE, 50, 3)->Apply(phases);
BENCHMARK_CAPTURE(on_disk, general_cube_50, VOK_PDS_REAL_GENERAL, 50, 3)->Apply(phases);
BENCHMARK_CAPTURE(on_disk, definite_square_1000, VOK_PDS_REAL_DEFINITE, 1000, 2)->Apply(phases);

}  // namespace
}  // namespace vok::bench
