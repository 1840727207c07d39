// The matrix that the sparse benchmarks work on, and how they measure what has no kernel to compare with.
#pragma once

#include "layer/service/threads.hpp"
#include "support.hpp"

namespace vok::bench {

// The matrix of a grid of side x side x side points, each joined to its neighbours: 7 or 27 a row.
template <class T, class I> struct Grid {
    std::vector<T> val;
    std::vector<I> indx, starts{0};

    Grid(i64 side, i64 neighbours)
    {
        for (i64 z = 0; z < side; ++z)
            for (i64 y = 0; y < side; ++y)
                for (i64 x = 0; x < side; ++x) {
                    for (i64 p = 0; p < 27; ++p) {
                        const i64 dx = p % 3 - 1, dy = p / 3 % 3 - 1, dz = p / 9 - 1;
                        if (neighbours == 7 && dx * dx + dy * dy + dz * dz > 1) continue;
                        if (std::min({x + dx, y + dy, z + dz}) < 0 || std::max({x + dx, y + dy, z + dz}) >= side)
                            continue;
                        indx.push_back(I(x + dx + side * (y + dy + side * (z + dz))));
                        val.push_back(T(dx || dy || dz ? -0.01 : 1));
                    }
                    starts.push_back(I(indx.size()));
                }
    }
    I rows() const { return I(starts.size() - 1); }

    // What a product or a solve has to read and write at the least.
    size_t bytes() const { return val.size() * (sizeof(T) + sizeof(I)) + size_t(rows()) * (sizeof(I) + 2 * sizeof(T)); }
};

// Calls a routine once with all threads and once with one.
template <class Call> void all_against_one(benchmark::State& state, const Call& call)
{
    speedup(state, call, [&] {
        const ThreadCap one(1);
        call();
    });
}

}  // namespace vok::bench
