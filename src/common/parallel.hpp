// The runner of every parallel region.
#pragma once

#include <vok/types.h>

#include <oneapi/tbb/blocked_range.h>
#include <oneapi/tbb/parallel_for.h>
#include <oneapi/tbb/partitioner.h>
#include <oneapi/tbb/task_arena.h>

namespace vok {

namespace detail {

template <class Body, class Partitioner> void run_pieces(i64 pieces, const Body& body, Partitioner&& partitioner)
{
    if (pieces < 1) return;
    if (pieces == 1) return body(i64(0));
    // Isolated: a thread that waits here for the others may only help with this region. An unrelated
    // task would run under this thread's cap, or block on a lock that this thread holds.
    tbb::this_task_arena::isolate([&] {
        tbb::parallel_for(
            tbb::blocked_range<i64>(0, pieces, 1),
            [&](const tbb::blocked_range<i64>& range) {
                for (i64 piece = range.begin(); piece != range.end(); ++piece) body(piece);
            },
            partitioner);
    });
}

}  // namespace detail

// Calls body(piece) for each piece from 0 to pieces - 1 and returns when all are done. A single piece
// runs on the calling thread at the price of a plain call.
template <class Body> void run_parallel(i64 pieces, const Body& body)
{
    detail::run_pieces(pieces, body, tbb::simple_partitioner());
}

// The same for two regions in a row over the same data: with one partitioner for both, piece i of the
// second tends to run where piece i of the first ran.
template <class Body> void run_parallel(i64 pieces, tbb::affinity_partitioner& placement, const Body& body)
{
    detail::run_pieces(pieces, body, placement);
}

}  // namespace vok
