// The loops of the analysis over rows or supernodes. No result depends on how they are cut.
#pragma once

#include <vok/service.h>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::solver {

// Calls body(first, end) for slices of `count` items, which touch so many entries together.
template <class Body> void for_slices(i64 count, i64 entries, const Body& body)
{
    constexpr double nanoseconds_per_entry = 2;
    const i64 pieces = pieces_lasting(nanoseconds_per_entry * double(entries), count, vok_serv_get_max_threads());
    run_parallel(pieces, [&](i64 piece) {
        const Slice slice = slice_even(count, pieces, piece);
        body(slice.first, slice.first + slice.size);
    });
}

// Calls body(item) for each of them.
template <class Body> void for_items(i64 count, i64 entries, const Body& body)
{
    for_slices(count, entries, [&](i64 first, i64 end) {
        for (i64 item = first; item < end; ++item) body(item);
    });
}

}  // namespace vok::solver
