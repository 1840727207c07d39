// The loops of the analysis over rows or supernodes. No result depends on how they are cut.
#pragma once

#include <vok/service.h>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::solver {

// How many slices to make of `count` items, which touch so many entries together.
inline i64 slices_for(i64 count, i64 entries)
{
    // A shorter loop is over before threads that sleep have woken up.
    constexpr double nanoseconds_per_entry = 2, worth_waking = 100e3;
    const double nanoseconds = nanoseconds_per_entry * double(entries);
    return nanoseconds < worth_waking ? 1 : pieces_lasting(nanoseconds, count, vok_serv_get_max_threads());
}

// Calls body(first, end) for each slice.
template <class Body> void for_slices(i64 count, i64 entries, const Body& body)
{
    const i64 pieces = slices_for(count, entries);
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
