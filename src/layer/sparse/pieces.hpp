// How the lines of a matrix are shared among threads, and the two passes that most conversions make.
#pragma once

#include <vok/service.h>

#include <vector>

#include "common/split.hpp"
#include "core/sparse/record_lines.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::sparse {

// Entries that make a piece worth its thread, about 50 microseconds of work.
constexpr i64 least_entries = 16384;

// Four pieces for each thread, so that the faster cores take more of them.
inline i64 pieces_for_work(i64 entries)
{
    const i64 threads = vok_serv_get_max_threads();
    return threads == 1 ? 1 : std::clamp<i64>(entries / least_entries, 1, 4 * threads);
}

// Piece p has the lines from cuts[p] up to cuts[p + 1].
using Cuts = std::vector<i64>;

inline Cuts cut_evenly(i64 lines, i64 entries)
{
    const i64 pieces = std::min(pieces_for_work(entries), std::max<i64>(lines, 1));
    Cuts cuts(size_t(pieces) + 1);
    for (i64 piece = 0; piece <= pieces; ++piece) cuts[size_t(piece)] = lines * piece / pieces;
    return cuts;
}

// Pieces of about the same work.
template <class I> Cuts cut_lines(const FormatRecord<I>& record, i64 lines)
{
    const core::sparse::LineWork work(record.rows_start, record.rows_end, lines);
    const i64 pieces = pieces_for_work(work.total());
    Cuts cuts(size_t(pieces) + 1, lines);
    cuts[0] = 0;
    for (size_t piece = 1; piece < size_t(pieces); ++piece)
        cuts[piece] = core::sparse::first_behind(work.total() / pieces * i64(piece), lines,
                                                 [&](i64 line) { return work.before(line); });
    return cuts;
}

// Counts the entries of each piece of the result, gives it arrays, and fills them:
//   count(first, last) returns the entries that the lines will have, or -1 for invalid ones;
//   allocate(entries) returns a status;
//   fill(first, last, position) writes them from that position on.
template <class Count, class Allocate, class Fill>
i32 count_and_fill(const Cuts& cuts, const Count& count, const Allocate& allocate, const Fill& fill)
{
    const i64 pieces = i64(cuts.size()) - 1;
    std::vector<i64> position(cuts.size());
    run_parallel(pieces,
                 [&](i64 piece) { position[size_t(piece) + 1] = count(cuts[size_t(piece)], cuts[size_t(piece) + 1]); });
    for (size_t piece = 1; piece < cuts.size(); ++piece) {
        if (position[piece] < 0) return VOK_SPARSE_INVALID_VALUE;
        position[piece] += position[piece - 1];
    }
    const i32 status = allocate(position.back());
    if (status != VOK_SPARSE_SUCCESS) return status;
    run_parallel(pieces,
                 [&](i64 piece) { fill(cuts[size_t(piece)], cuts[size_t(piece) + 1], position[size_t(piece)]); });
    return VOK_SPARSE_SUCCESS;
}

// Bytes of an entry's values, 0 for a matrix without them.
template <class T, class I> size_t entry_bytes(const FormatRecord<I>& record)
{
    return record.values ? size_t(record.block_size) * size_t(record.block_size) * sizeof(T) : 0;
}

// Calls use(order) for blocks of that order. The usual ones are constants: otherwise loops this short cost more than
// they move.
template <class Use> [[gnu::always_inline]] inline void with_usual_order(i64 order, const Use& use)
{
    switch (order) {
        case 2:
            return use(std::integral_constant<i64, 2>());
        case 3:
            return use(std::integral_constant<i64, 3>());
        case 4:
            return use(std::integral_constant<i64, 4>());
        default:
            return use(order);
    }
}

template <class T> void conjugate_all(T* values, i64 count)
{
    for (i64 i = 0; i < count; ++i) values[i] = conjugate(values[i]);
}

// The same matrix without gaps between the lines, in a record that owns its arrays.
template <class T, class I> i32 compact(const FormatRecord<I>& from, Extent size, bool conjugated, FormatRecord<I>& to)
{
    to.sorted = from.sorted;
    to.index_base = from.index_base;
    to.block_size = from.block_size;
    to.block_layout = from.block_layout;
    const size_t bytes = entry_bytes<T>(from);
    return count_and_fill(
        cut_lines(from, size.lines),
        [&](i64 first, i64 last) { return count_valid_entries(from, first, last, size.width); },
        [&](i64 entries) { return allocate(to, size.lines, entries, bytes); },
        [&](i64 first, i64 last, i64 position) {
            pack_lines(from, first, last, bytes, position, to);
            if (!conjugated || !from.values) return;
            const i64 block = i64(bytes / sizeof(T));
            conjugate_all(static_cast<T*>(to.values) + position * block, count_entries(from, first, last) * block);
        });
}

}  // namespace vok::sparse
