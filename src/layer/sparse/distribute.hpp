// A counting sort that brings entries, given in any order, into the lines of a compressed matrix.
//
// Written straight to its place, nearly every entry of a large matrix would miss the cache. So the entries
// first go to groups of neighbouring lines, each in the order it comes in, and every group is then sorted
// where it fits into the cache. Entries of one line keep their order. A small matrix fits as it is, and a few lines can
// be written to side by side.
#pragma once

#include <atomic>

#include "common/buffer.hpp"
#include "layer/sparse/pieces.hpp"

namespace vok::sparse {

// How many entries a group should have, and how many groups can be written to side by side.
constexpr i64 group_entries = 8192, most_groups = 2048;

// With fewer entries and lines than this, one thread needs no groups.
constexpr i64 least_grouped = 1 << 19;

template <class I, class Value> struct Entry {
    I line, index;
    Value value;
};

// Lines 2^shift at a time: single ones where they are few.
struct LineGroups {
    i64 count;
    int shift;

    LineGroups(i64 lines, i64 entries) : count(1), shift(0)
    {
        const i64 wanted = lines <= most_groups ? lines + 1 : std::clamp<i64>(entries / group_entries, 1, most_groups);
        while ((lines >> shift) >= wanted) ++shift;
        count = (lines >> shift) + 1;
    }
};

// Places the entries of the lines from `first` up to `last`, which stand from `position` on. each(take) calls
// take(line, index, value) for them. In place of its start, each line has the number of its entries so far.
template <class I, class Each, class Place>
void place_counted(const Each& each, i64 position, i64 first, i64 last, FormatRecord<I>& to, const Place& place)
{
    // That becomes the place of the line's next entry, and ends as the start of the line behind it.
    I *const start = to.rows_start, *const indices = to.col_indx;
    const i64 base = to.index_base;
    I before = I(position);
    for (i64 line = first; line < last; ++line) position += std::exchange(start[line], I(position));
    each([=](i64 line, i64 index, const auto& value) {
        const i64 at = start[line]++;
        indices[at] = I(index + base);
        place(at, value);
    });
    for (i64 line = first; line < last; ++line) before = std::exchange(start[line], I(before + base));
}

template <class I, class Value, class Place>
void sort_group(const Entry<I, Value>* begin, const Entry<I, Value>* end, i64 position, i64 first, i64 last,
                FormatRecord<I>& to, const Place& place)
{
    std::fill(to.rows_start + first, to.rows_start + last, I(0));
    for (const auto* entry = begin; entry != end; ++entry) ++to.rows_start[entry->line];
    const auto each = [&](const auto& take) {
        for (const auto* entry = begin; entry != end; ++entry) take(entry->line, entry->index, entry->value);
    };
    place_counted(each, position, first, last, to, place);
}

constexpr bool is_inside(i64 line, i64 index, Extent size)
{
    return uint64_t(line) < uint64_t(size.lines) && uint64_t(index) < uint64_t(size.width);
}

// The same as distribute() for one piece, without groups.
template <class Value, class I, class Source, class Place>
i32 distribute_few(i64 entries, const Source& source, Extent size, size_t entry_bytes, FormatRecord<I>& to,
                   const Place& place)
{
    const i32 status = allocate(to, size.lines, entries, entry_bytes);
    if (status != VOK_SPARSE_SUCCESS) return status;
    I* const lengths = to.rows_start;
    std::fill_n(lengths, size.lines, I(0));
    bool inside = true;
    source(0, [&](i64 line, i64 index, const Value&) {
        const bool entry_inside = is_inside(line, index, size);
        inside &= entry_inside;
        ++lengths[entry_inside ? line : 0];
    });
    if (!inside) return VOK_SPARSE_INVALID_VALUE;
    place_counted([&](const auto& take) { source(0, take); }, 0, 0, size.lines, to, place);
    return VOK_SPARSE_SUCCESS;
}

// Counts for each piece how many entries go to each group. False when one lies outside the matrix.
template <class Value, class Source>
bool count_groups(i64 pieces, const Source& source, Extent size, const LineGroups& groups, i64* counts)
{
    std::fill_n(counts, pieces * groups.count, 0);
    std::atomic<bool> valid = true;
    run_parallel(pieces, [&](i64 piece) {
        i64* own = counts + piece * groups.count;
        bool inside = true;
        source(piece, [&](i64 line, i64 index, const Value&) {
            const bool entry_inside = is_inside(line, index, size);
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
    if (pieces == 1 && (entries + size.lines < least_grouped || size.lines <= most_groups))
        return distribute_few<Value>(entries, source, size, entry_bytes, to, place);
    const LineGroups groups(size.lines, entries);
    const Buffer<i64> next(pieces * groups.count);
    const Buffer<Entry<I, Value>> grouped(groups.shift > 0 ? entries : 0);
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
    if (groups.shift == 0) {
        for (i64 line = 0; line < size.lines; ++line) to.rows_start[line] = I(bounds[size_t(line)] + to.index_base);
        run_parallel(pieces, [&](i64 piece) {
            i64* const own = &next[piece * groups.count];
            I* const indices = to.col_indx;
            source(piece, [&, base = to.index_base](i64 line, i64 index, const Value& value) {
                const i64 at = own[line]++;
                indices[at] = I(index + base);
                place(at, value);
            });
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
