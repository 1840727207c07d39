// The lines of a compressed matrix's record: whether they are there and sound, and copies without the gaps that may lie
// between them.
#pragma once

#include <cstring>

#include "core/sparse/handle.hpp"
#include "core/sparse/lines.hpp"

namespace vok::sparse {

// Whether the lines lie one behind the other, as those of nearly all matrices do. Without an early way out, the loop
// becomes vector code, which takes next to no time.
template <class I> bool adjoin(const FormatRecord<I>& from, i64 first, i64 last)
{
    const I *const starts = from.rows_start, *const ends = from.rows_end;
    I apart = 0;
    for (i64 line = first; line < last; ++line) apart |= I(ends[line] < starts[line]);
    for (i64 line = first + 1; line < last && ends != starts + 1; ++line) apart |= I(ends[line - 1] != starts[line]);
    return !apart;
}

// Calls use(start, size) for each stretch of entries that the lines hold without a gap between them.
template <class I, class Use> void for_stretches(const FormatRecord<I>& from, i64 first, i64 last, const Use& use)
{
    i64 start = 0, end = 0;
    if (first < last && adjoin(from, first, last)) {
        start = i64(from.rows_start[first]) - from.index_base;
        end = i64(from.rows_end[last - 1]) - from.index_base;
        first = last;
    }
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

// Whether all indices, counted from the base, are from 0 up to below `width`.
template <class I> bool all_below(const I* indices, i64 count, i64 base, i64 width)
{
    using Unsigned = std::make_unsigned_t<I>;
    Unsigned largest = 0;  // an index below the base is larger than any width
    for (i64 k = 0; k < count; ++k) largest = std::max(largest, Unsigned(Unsigned(indices[k]) - Unsigned(base)));
    return count == 0 || largest < Unsigned(width);
}

// Entries of the lines from `first` up to `last`; -1 when a line starts before the arrays.
template <class I> i64 count_entries(const FormatRecord<I>& from, i64 first, i64 last)
{
    i64 entries = 0;
    bool inside = true;
    for_stretches(from, first, last, [&](i64 start, i64 size) {
        entries += size;
        inside &= start >= 0;
    });
    return inside ? entries : -1;
}

// The same, and -1 as well when an index isn't below `width`.
template <class I> i64 count_valid_entries(const FormatRecord<I>& from, i64 first, i64 last, i64 width)
{
    const i64 entries = count_entries(from, first, last);
    if (entries <= 0) return entries;
    bool valid = true;
    for_stretches(from, first, last, [&](i64 start, i64 size) {
        valid &= all_below(from.col_indx + start, size, from.index_base, width);
    });
    return valid ? entries : -1;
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
    return record.values || (has_arrays(record, lines) && count_entries(record, 0, lines) == 0);
}

template <class I> bool has_arrays(const CooRecord<I>& list)
{
    return list.nnz == 0 || (list.row_indx && list.col_indx);
}
template <class I> bool has_values(const CooRecord<I>& list) { return list.nnz == 0 || list.values; }

// Whether all entries lie in the matrix. Products rely on it, and lists that count from the other base fail it.
template <class I> bool is_inside(const CooRecord<I>& list)
{
    // In one loop, which takes half as long as one for each array.
    using Unsigned = std::make_unsigned_t<I>;
    const Unsigned base = Unsigned(list.index_base);
    Unsigned last_row = 0, last_col = 0;
    for (i64 k = 0; k < list.nnz; ++k) {
        last_row = std::max(last_row, Unsigned(Unsigned(list.row_indx[k]) - base));
        last_col = std::max(last_col, Unsigned(Unsigned(list.col_indx[k]) - base));
    }
    return list.nnz == 0 || (last_row < Unsigned(list.rows) && last_col < Unsigned(list.cols));
}

// Whether the lines are there, and none lies in front of the arrays.
template <class I> i32 check_lines(const FormatRecord<I>& record, i64 lines)
{
    if (!has_arrays(record, lines)) return VOK_SPARSE_NOT_INITIALISED;
    return core::sparse::starts_too_early(record.index_base, record.rows_start, record.rows_end, lines)
               ? VOK_SPARSE_INVALID_VALUE
               : VOK_SPARSE_SUCCESS;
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

// Copies what an array has for the entries of the lines to one without gaps.
template <class I>
void pack_array(const FormatRecord<I>& from, i64 first, i64 last, const void* array, size_t entry_bytes, void* to)
{
    char* next = static_cast<char*>(to);
    for_stretches(from, first, last, [&](i64 start, i64 size) {
        const size_t bytes = size_t(size) * entry_bytes;
        std::memcpy(next, static_cast<const char*>(array) + size_t(start) * entry_bytes, bytes);
        next += bytes;
    });
}

// Copies the lines to the entries from `position` on.
template <class I>
void pack_lines(const FormatRecord<I>& from, i64 first, i64 last, size_t entry_bytes, i64 position, FormatRecord<I>& to)
{
    i64 start = position + to.index_base;
    if (first < last && adjoin(from, first, last)) {
        const I shift = I(start - from.rows_start[first]);
        for (i64 line = first; line < last; ++line) to.rows_start[line] = I(from.rows_start[line] + shift);
    } else {
        for (i64 line = first; line < last; ++line) {
            to.rows_start[line] = I(start);
            start += std::max<i64>(i64(from.rows_end[line]) - from.rows_start[line], 0);
        }
    }
    pack_array(from, first, last, from.col_indx, sizeof(I), to.col_indx + position);
    if (entry_bytes)
        pack_array(from, first, last, from.values, entry_bytes,
                   static_cast<char*>(to.values) + size_t(position) * entry_bytes);
}

}  // namespace vok::sparse
