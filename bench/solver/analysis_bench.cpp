// The analysis of the direct solver on grids, ordering included: all threads against one.
#include "layer/service/threads.hpp"
#include "solver/factored_grid.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

void analysis(benchmark::State& state, i32 type, i32 side, int dimensions)
{
    FactoredGrid grid(type, side, dimensions);
    // The grid has been analysed and factored by its constructor; this repeats phase 11 alone, on
    // the same matrix and state.
    const auto threaded = [&] { grid.call(11); };
    speedup(state, threaded, [&] {
        // The cap lasts until the end of this lambda, so the next threaded run has all threads
        // again.
        const ThreadCap cap(1);
        threaded();
    });
    // Read after the runs, so it describes the latest analysis.
    state.counters["entries"] = double(grid.symbolic().total_work);
}

BENCHMARK_CAPTURE(analysis, definite_cube_50, VOK_PDS_REAL_DEFINITE, 50, 3)->Apply(settings);
BENCHMARK_CAPTURE(analysis, general_cube_40, VOK_PDS_REAL_GENERAL, 40, 3)->Apply(settings);
BENCHMARK_CAPTURE(analysis, indefinite_square_500, VOK_PDS_REAL_INDEFINITE, 500, 2)->Apply(settings);
BENCHMARK_CAPTURE(analysis, definite_square_30, VOK_PDS_REAL_DEFINITE, 30, 2)->Apply(settings);

}  // namespace
}  // namespace vok::bench
