// Kernels of the exported entry maps, which find the places of A's entries in the factor. All stored numbers count
// from 1.
#pragma once

#include <cmath>

#include "core/solver/pattern.hpp"

namespace vok::solver {

// The symmetric pattern in the factor's order. A code is the number of an entry of A; 0 where A has none; negative
// where the entry stands in this row although A is a triangle whose diagonal it doesn't lie on.
template <class I> struct CodedPattern {
    i64 n;
    I* start;
    I* column;
    I* code;

    Pattern<I> pattern() const { return {n, start, column, 1}; }
};

// Rows from this length on are sorted faster by a pass over all n columns: a sort takes 3 length log(length), the pass
// 5 n.
inline i64 long_row_from(i64 n)
{
    double length = double(n);
    while (length > 1 && 3 * length * std::log(length) > 5 * double(n)) length = std::floor(0.8 * length);
    return std::max<i64>(i64(length), 1);
}

// Sorts keys that are all different, and their companions with them.
template <class I> void sort_pairs(I* keys, I* companions, i64 count)
{
    constexpr i64 insertion_up_to = 16;
    while (count > insertion_up_to) {
        const I a = keys[count / 4], b = keys[count / 2], c = keys[count - 1 - count / 4];
        const I pivot = std::max(std::min(a, b), std::min(std::max(a, b), c));
        i64 low = 0;
        for (i64 high = count - 1;; ++low, --high) {
            while (keys[low] < pivot) ++low;
            while (keys[high] > pivot) --high;
            if (low >= high) break;
            std::swap(keys[low], keys[high]);
            std::swap(companions[low], companions[high]);
        }
        sort_pairs(keys, companions, low);
        keys += low;
        companions += low;
        count -= low;
    }
    for (i64 i = 1; i < count; ++i) {
        const I key = keys[i], companion = companions[i];
        i64 j = i;
        for (; j > 0 && keys[j - 1] > key; --j) {
            keys[j] = keys[j - 1];
            companions[j] = companions[j - 1];
        }
        keys[j] = key;
        companions[j] = companion;
    }
}

// Sorts a long row through `codes` and `marks`, n numbers each. No mark may hold the row's number yet.
template <class I> void sort_long_row(const CodedPattern<I>& a, i64 row, I* codes, I* marks)
{
    const i64 length = a.pattern().length(row);
    I* column = a.column + a.pattern().first(row);
    I* code = a.code + a.pattern().first(row);
    for (i64 p = 0; p < length; ++p) codes[column[p] - 1] = code[p];
    if (length == a.n) {
        std::iota(column, column + length, I(1));
        std::copy_n(codes, length, code);
        return;
    }
    for (i64 p = 0; p < length; ++p) marks[column[p] - 1] = I(row + 1);
    for (i64 j = 0; j < a.n; ++j)
        if (marks[j] == row + 1) {
            *column++ = I(j + 1);
            *code++ = codes[j];
        }
}

// The supernodes of a factor of single rows.
template <class I> struct Supernodes {
    i64 count;
    const I* first;
    const I* list_start;
    const I* lists;
};

// The records of column j are start[j] to start[j + 1] - 1. `row` may be null.
template <class I> struct EntryMap {
    I* start;
    I* position;
    I* source;
    I* row;
};

// What a map holds of a column of the factor.
enum class MapPart {
    triangle,  // from the diagonal down
    lower,     // all of the lower panel, with the whole diagonal block
    upper,     // the upper panel
};

// Calls visit(column, its number in the supernode, the part of the list that is stored, first, end) for the columns of
// a supernode. The entries first to end - 1 of the sorted pattern are those that belong to the part.
template <class I, class Visit>
void for_columns_of(const Supernodes<I>& supernodes, i64 s, MapPart part, const CodedPattern<I>& a, const Visit& visit)
{
    const i64 first = supernodes.first[s] - 1, width = supernodes.first[s + 1] - 1 - first;
    const I* const list = supernodes.lists + supernodes.list_start[s] - 1;
    const std::span<const I> stored(list + (part == MapPart::upper ? width : 0),
                                    supernodes.lists + supernodes.list_start[s + 1] - 1);
    for (i64 k = 0; k < width; ++k) {
        const i64 top = first + (part == MapPart::triangle ? k : part == MapPart::upper ? width : 0);
        const std::span<const I> row = a.pattern().row(first + k);
        const i64 end = a.pattern().first(first + k + 1);
        visit(first + k, k, stored, end - (row.end() - std::ranges::upper_bound(row, I(top))), end);
    }
}

}  // namespace vok::solver
