// The passes over a grid and the lines that they work along.
#pragma once

#include <vok/poisson.h>

#include <atomic>
#include <cstddef>
#include <new>

#include "common/array.hpp"
#include "common/buffer.hpp"
#include "common/split.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::poisson {

static_assert(sizeof(vok_pdepl_thread_params) == 312 && offsetof(vok_pdepl_thread_params, nx) == 120 &&
              offsetof(vok_pdepl_thread_params, tt_handle_2d) == 168);

// Conditions at the first and the last point of a line.
enum class End { dirichlet, neumann, periodic };
struct Ends {
    End first, last;
    bool periodic() const { return first == End::periodic; }
};
constexpr Ends dd{End::dirichlet, End::dirichlet}, dn{End::dirichlet, End::neumann}, nd{End::neumann, End::dirichlet},
    nn{End::neumann, End::neumann}, pp{End::periodic, End::periodic};

// The lines of a pass: points 0 to n each, in `items` that are shared among the threads.
struct GridLines {
    i64 n, step;             // along a line
    i64 per_item, distance;  // lines side by side
    i64 items, items_distance;

    // Calls body(line, x, step, distance, count) for groups of up to `width` lines side by side out of the
    // items from `first` to `last`: the first one starts at x, and they are numbered through all items. Lines
    // whose points lie far apart are copied in whole bands to a place in the cache and back. False without
    // memory for that.
    template <class T, class Body> bool each_group(T* f, i64 first, i64 last, i64 width, const Body& body) const
    {
        constexpr i64 band = 512 / sizeof(T);
        const bool far = distance == 1 && step > band;
        const Buffer<T> near(far ? (n + 1) * band : 0);
        if (!near) return false;
        const auto copy = [&](const T* x, i64 from, T* y, i64 to, i64 count) {
            for (i64 k = 0; k <= n; ++k) std::copy_n(x + k * from, count, y + k * to);
        };
        // Items that continue each other make one long row of lines.
        const bool joined = items_distance == per_item * distance;
        const i64 rows = joined ? 1 : last - first + 1, row_length = joined ? (last - first + 1) * per_item : per_item;
        for (i64 row = first; row < first + rows; ++row)
            for (i64 start = 0; start < row_length; start += far ? band : width) {
                const i64 count = std::min(far ? band : width, row_length - start);
                T* const x = f + row * items_distance + start * distance;
                if (far) copy(x, step, near.data(), band, count);
                for (i64 line = 0; line < count; line += width)
                    body(row * per_item + start + line, (far ? near.data() : x) + line * distance, far ? band : step,
                         distance, std::min(width, count - line));
                if (far) copy(near.data(), band, x, step, count);
            }
        return true;
    }
};

inline GridLines rows_2d(const vok_pdepl_thread_params& g) { return {g.nx, 1, 1, g.nx + 1, g.ny + 1, g.nx + 1}; }
inline GridLines columns_2d(const vok_pdepl_thread_params& g) { return {g.ny, g.nx + 1, 1, 1, g.nx + 1, 1}; }
inline GridLines along_x(const vok_pdepl_thread_params& g)
{
    return {g.nx, 1, g.ny + 1, g.nx + 1, g.nz + 1, (g.nx + 1) * (g.ny + 1)};
}
inline GridLines along_y(const vok_pdepl_thread_params& g)
{
    return {g.ny, g.nx + 1, g.nx + 1, 1, g.nz + 1, (g.nx + 1) * (g.ny + 1)};
}
inline GridLines along_z(const vok_pdepl_thread_params& g)
{
    return {g.nz, (g.nx + 1) * (g.ny + 1), g.nx + 1, 1, g.ny + 1, g.nx + 1};
}

// The grid and the parameters of one precision.
template <class T> struct Arrays;
template <> struct Arrays<double> {
    const vok_pdepl_thread_params& g;
    double *f = g.f_d, *param = g.param_d, *diag_2d = g.diag_2d_d, *diag_a = g.diag_3d_a_d, *diag_b = g.diag_3d_b_d,
           *weights = g.sph_weights_d, shift = g.sph_shift_d;
};
template <> struct Arrays<float> {
    const vok_pdepl_thread_params& g;
    float *f = g.f_s, *param = g.param_s, *diag_2d = g.diag_2d_s, *diag_a = g.diag_3d_a_s, *diag_b = g.diag_3d_b_s,
          *weights = g.sph_weights_s, shift = g.sph_shift_s;
};

// Runs body(first, last) over chunks of items. It returns false when a line of the chunk failed, and the
// grid's status tells how many chunks did.
template <class Body> void run_pass(vok_pdepl_thread_params& grid, const GridLines& lines, const Body& body)
{
    constexpr i64 items_per_chunk = 6, points_per_thread = 2048;
    if (grid.status < 0) return;
    const i64 items = lines.items, chunks = std::max<i64>(items / items_per_chunk, items >= 0);
    const i64 threads = items * lines.per_item * (lines.n + 1) / points_per_thread;
    std::atomic<i64> failed = 0;
    const auto run_chunk = [&](i64 chunk) {
        const Slice share = slice_even(items, chunks, chunk);
        try {
            if (share.size > 0 && !body(share.first, share.first + share.size - 1)) ++failed;
        } catch (const NoMemory&) {
            ++failed;
        }
    };
    run_parallel(chunks, std::max<i64>(threads, 1), run_chunk);
    grid.status = -failed;
}

}  // namespace vok::poisson
