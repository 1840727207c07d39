// Copies lines of a compressed matrix without the gaps that may lie between them.
#pragma once

#include <cstring>

#include "core/sparse/handle.hpp"

namespace vok::sparse {

// Calls use(start, size) for each stretch of entries that the lines hold without a gap between them.
template <class I, class Use> void for_stretches(const FormatRecord<I>& from, i64 first, i64 last, const Use& use)
{
    i64 start = 0, end = 0;
    for (i64 line = first; line < last; ++line) {
        const i64 line_start = i64(from.rows_start[line]) - from.index_base;
        const i64 line_end = i64(from.rows_end[line]) - from.index_base;
        if (line_end <= line_start) continue;
        if (line_start != end) {
            if (start < end) use(start, end - start);
            start = line_start;
        }
        end = line_end;
    }
    if (start < end) use(start, end - start);
}

// Entries of the lines from `first` up to `last`; -1 when a line starts before the arrays.
template <class I> i64 count_entries(const FormatRecord<I>& from, i64 first, i64 last)
{
    i64 entries = 0;
    bool inside = true;
    for (i64 line = first; line < last; ++line) {
        const i64 size = std::max<i64>(i64(from.rows_end[line]) - from.rows_start[line], 0);
        entries += size;
        inside &= size == 0 || from.rows_start[line] >= from.index_base;
    }
    return inside ? entries : -1;
}

// The same, and -1 as well when an index isn't below `width`.
template <class I> i64 count_valid_entries(const FormatRecord<I>& from, i64 first, i64 last, i64 width)
{
    using Unsigned = std::make_unsigned_t<I>;
    const i64 entries = count_entries(from, first, last);
    if (entries <= 0) return entries;
    Unsigned largest = 0;  // an index below the base is larger than any width
    for_stretches(from, first, last, [&](i64 start, i64 size) {
        for (i64 k = start; k < start + size; ++k)
            largest = std::max(largest, Unsigned(Unsigned(from.col_indx[k]) - Unsigned(from.index_base)));
    });
    return largest < Unsigned(width) ? entries : -1;
}

// Whether the record has all arrays that its lines need.
template <class I> bool has_arrays(const FormatRecord<I>& record, i64 lines)
{
    if (lines == 0) return true;
    return record.rows_start && record.rows_end && (record.col_indx || count_entries(record, 0, lines) == 0);
}

// Whether the record is more than a pattern. A matrix without entries needs no array for them.
template <class I> bool has_values(const FormatRecord<I>& record, i64 lines)
{
    return record.values || count_entries(record, 0, lines) == 0;
}

// Gives an empty record arrays for this many lines and entries, in three-array form.
template <class I> i32 allocate(FormatRecord<I>& record, i64 lines, i64 entries, size_t entry_bytes)
{
    if (entries > std::numeric_limits<I>::max() - record.index_base) return VOK_SPARSE_INVALID_VALUE;
    record.rows_start = new_array<I>(lines + 1);
    record.col_indx = new_array<I>(entries);
    if (entry_bytes) record.values = new_array<char>(entries, entry_bytes);
    if (!record.rows_start || !record.col_indx || (entry_bytes && !record.values)) return VOK_SPARSE_NO_MEMORY;
    record.rows_end = record.rows_start + 1;
    record.rows_start[lines] = I(entries + record.index_base);
    record.three_array = 1;
    record.nnz = I(entries);
    return VOK_SPARSE_SUCCESS;
}

// Copies the lines to the entries from `position` on.
template <class I>
void pack_lines(const FormatRecord<I>& from, i64 first, i64 last, size_t entry_bytes, i64 position, FormatRecord<I>& to)
{
    i64 start = position + to.index_base;
    for (i64 line = first; line < last; ++line) {
        to.rows_start[line] = I(start);
        start += std::max<i64>(i64(from.rows_end[line]) - from.rows_start[line], 0);
    }
    for_stretches(from, first, last, [&](i64 stretch, i64 size) {
        std::copy_n(from.col_indx + stretch, size, to.col_indx + position);
        if (entry_bytes)
            std::memcpy(static_cast<char*>(to.values) + size_t(position) * entry_bytes,
                        static_cast<const char*>(from.values) + size_t(stretch) * entry_bytes,
                        size_t(size) * entry_bytes);
        position += size;
    });
}

}  // namespace vok::sparse
