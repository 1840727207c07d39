// Nested dissection of grids: all threads against one.
#include <vok/solver_ordering.h>

#include "layer/service/threads.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// The arguments are the side, the dimensions, and whether every cell of the first two has a diagonal, one way or the
// other, by chance.
void dissect_grid(benchmark::State& state)
{
    const i32 side = i32(state.range(0)), n = i32(std::pow(side, state.range(1)));
    std::vector<std::vector<i32>> rows(n);
    const auto join = [&](i32 u, i32 v) {
        rows[u].push_back(v);
        rows[v].push_back(u);
    };
    std::mt19937 bits(1);
    for (i32 v = 0; v < n; ++v) {
        for (i32 step = 1; step < n; step *= side)
            if (v / step % side + 1 < side) join(v, v + step);
        if (state.range(2) && v % side + 1 < side && v / side % side + 1 < side)
            bits() % 2 ? join(v, v + side + 1) : join(v + 1, v + side);
    }
    std::vector<i32> start{0}, list, perm(n), iperm(n);
    for (const std::vector<i32>& row : rows) {
        list.insert(list.end(), row.begin(), row.end());
        start.push_back(i32(list.size()));
    }
    const auto order = [&] {
        i32 base = 0, options[8] = {}, tree[4], leaves = 1, status = 0;
        vok_pds_lp64_metis_nodend_vavoviv_quv(&n, start.data(), list.data(), &base, options, perm.data(), iperm.data(),
                                              nullptr, tree, &leaves, &status);
    };
    speedup(state, order, [&] {
        const ThreadCap one(1);
        order();
    });
}

BENCHMARK(dissect_grid)
    ->Args({1000, 2, 0})
    ->Args({70, 3, 0})
    ->Args({500, 2, 1})
    ->UseManualTime()
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vok::bench
