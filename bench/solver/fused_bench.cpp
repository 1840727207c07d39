// Factorization and solve in one call against the entry's two, and what one changed row costs.
#include "solver/factored_grid.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// `two_calls` is their time over that of the one.
void factor_and_solve(benchmark::State& state)
{
    FactoredGrid grid(VOK_PDS_REAL_DEFINITE, i32(state.range(0)), int(state.range(1)));
    std::vector<double> b(size_t(grid.order()), 1), x(b);
    compare(
        state, "two_calls", [&] { grid.call_fused(23, nullptr, b.data(), x.data()); },
        [&] {
            grid.call(22);
            grid.call(33, 1, b.data(), x.data());
        });
}

// The row of a point a third of the way along the grid's diagonal. `operations` is its share of those of all rows.
void changed_row(benchmark::State& state)
{
    const i32 side = i32(state.range(0));
    FactoredGrid grid(VOK_PDS_REAL_DEFINITE, side, int(state.range(1)));
    const i32 changed[] = {1, (grid.order() - 1) / (side - 1) * (side / 3)};
    double some = 0, all = 0;
    compare(
        state, "all_rows",
        [&] {
            grid.diagonal(changed[1]) += 1;
            some = grid.call_fused(22, changed);
        },
        [&] { all = grid.call_fused(22); });
    state.counters["operations"] = some / all;
}

BENCHMARK(factor_and_solve)->Args({50, 3})->Args({1000, 2})->Apply(settings);
BENCHMARK(changed_row)->Args({50, 3})->Args({1000, 2})->Apply(settings);

}  // namespace
}  // namespace vok::bench
