// A counting sort that brings entries, given in any order, into the lines of a compressed matrix.
//
// Written straight to its place, nearly every entry of a large matrix would miss the cache. So the entries
// first go to groups of neighbouring lines, each in the order it comes in, and every group is then sorted
// where it fits into the cache. Entries of one line keep their order. In a small matrix, each line is its own group.
#pragma once

#include <atomic>

#include "common/buffer.hpp"
#include "layer/sparse/pieces.hpp"

namespace vok::sparse {

// How many entries a group should have, and how many groups can be written to side by side.
constexpr i64 group_entries = 8192, most_groups = 2048;

// One thread writes the entries straight to their places where there are fewer of them and of lines than this.
constexpr i64 least_grouped = 1 << 19;

template <class I, class Value> struct Entry {
    I line, index;
    Value value;
};

// Lines 2^shift at a time.
struct Groups {
    i64 count;
    int shift = 0;

    Groups(i64 lines, i64 entries, bool of_lines) : count(lines + 1)
    {
        if (of_lines) return;
        const i64 wanted = std::clamp<i64>(entries / group_entries, 1, most_groups);
        while ((lines >> shift) >= wanted) ++shift;
        count = (lines >> shift) + 1;
    }
};

// Places the entries of the lines from `first` up to `last`, which stand from `position` on.
template <class I, class Value, class Place>
void sort_group(const Entry<I, Value>* begin, const Entry<I, Value>* end, i64 position, i64 first, i64 last,
                FormatRecord<I>& to, const Place& place)
{
    // The start of a line serves as its counter, then as the place of its next entry, and ends as the start
    // of the line behind it.
    I* start = to.rows_start;
    std::fill(start + first, start + last, I(0));
    for (const auto* entry = begin; entry != end; ++entry) ++start[entry->line];
    for (i64 line = first; line < last; ++line) position += std::exchange(start[line], I(position));
    for (const auto* entry = begin; entry != end; ++entry) {
        const i64 at = start[entry->line]++;
        to.col_indx[at] = entry->index + to.index_base;
        place(at, entry->value);
    }
    I before = I(position - (end - begin));
    for (i64 line = first; line < last; ++line) before = std::exchange(start[line], I(before + to.index_base));
}

// Counts for each piece how many entries go to each group. False when one lies outside the matrix.
template <class Value, class Source>
bool count_groups(i64 pieces, const Source& source, Extent size, const Groups& groups, i64* counts)
{
    std::fill_n(counts, pieces * groups.count, 0);
    std::atomic<bool> valid = true;
    run_parallel(pieces, [&](i64 piece) {
        i64* own = counts + piece * groups.count;
        bool inside = true;
        source(piece, [&](i64 line, i64 index, const Value&) {
            const bool entry_inside = uint64_t(line) < uint64_t(size.lines) && uint64_t(index) < uint64_t(size.width);
            inside &= entry_inside;
            ++own[entry_inside ? line >> groups.shift : 0];
        });
        if (!inside) valid = false;
    });
    return valid;
}

// source(piece, take) calls take(line, index, value) for the entries of a piece, counted from 0 and each
// time in the same order; place(position, value) stores a value in the result, which has its base.
template <class Value, class I, class Source, class Place>
i32 distribute(i64 pieces, i64 entries, const Source& source, Extent size, size_t entry_bytes, FormatRecord<I>& to,
               const Place& place)
{
    const bool direct = pieces == 1 && entries + size.lines < least_grouped;
    const Groups groups(size.lines, entries, direct);
    const Buffer<i64> next(pieces * groups.count);
    const Buffer<Entry<I, Value>> grouped(direct ? 0 : entries);
    if (!next || !grouped) return VOK_SPARSE_NO_MEMORY;
    if (!count_groups<Value>(pieces, source, size, groups, next.data())) return VOK_SPARSE_INVALID_VALUE;
    // The counts become the places of each piece's next entries.
    std::vector<i64> bounds(size_t(groups.count) + 1);
    i64 position = 0;
    for (i64 group = 0; group < groups.count; ++group) {
        for (i64 piece = 0; piece < pieces; ++piece)
            position += std::exchange(next[piece * groups.count + group], position);
        bounds[size_t(group) + 1] = position;
    }

    const i32 status = allocate(to, size.lines, entries, entry_bytes);
    if (status != VOK_SPARSE_SUCCESS) return status;
    if (direct) {
        for (i64 line = 0; line < size.lines; ++line) to.rows_start[line] = I(next[line] + to.index_base);
        source(0, [&](i64 line, i64 index, const Value& value) {
            const i64 at = next[line]++;
            to.col_indx[at] = I(index + to.index_base);
            place(at, value);
        });
        return VOK_SPARSE_SUCCESS;
    }
    run_parallel(pieces, [&](i64 piece) {
        i64* own = &next[piece * groups.count];
        source(piece, [&](i64 line, i64 index, const Value& value) {
            grouped[own[line >> groups.shift]++] = {I(line), I(index), value};
        });
    });
    const auto finish = [&](i64 group) {
        const i64 first = group << groups.shift, last = std::min(first + (i64(1) << groups.shift), size.lines);
        const i64 begin = bounds[size_t(group)], end = bounds[size_t(group) + 1];
        sort_group(grouped.data() + begin, grouped.data() + end, begin, first, last, to, place);
    };
    if (pieces > 1)
        run_parallel(groups.count, finish);
    else
        for (i64 group = 0; group < groups.count; ++group) finish(group);
    return VOK_SPARSE_SUCCESS;
}

}  // namespace vok::sparse
