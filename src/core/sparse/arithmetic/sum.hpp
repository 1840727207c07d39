// Rows of alpha A + B. Nearly all matrices have each column once in a row, and those in rising order: two such rows are
// merged in a small loop. Other sorted rows have one that looks out for repeats, and the rest need a marker for each
// column, 0 between the rows.
#pragma once

#include "core/sparse/arithmetic/operands.hpp"

namespace vok::core::sparse {

// Merges two rising rows. Calls both(column, position in A, position in B), or what is for one of them.
template <class I, class Both, class FromA, class FromB>
[[gnu::always_inline]] inline void merge_rising(const Pattern<I>& a, const Pattern<I>& b, i64 row, const Both& both,
                                                const FromA& from_a, const FromB& from_b)
{
    i64 p = a.begin(row), q = b.begin(row);
    const i64 a_end = a.end(row), b_end = b.end(row);
    while (p < a_end && q < b_end) {
        const i64 left = a.column(p), right = b.column(q);
        if (left == right)
            both(left, p++, q++);
        else if (left < right)
            from_a(left, p++);
        else
            from_b(right, q++);
    }
    for (; p < a_end; ++p) from_a(a.column(p), p);
    for (; q < b_end; ++q) from_b(b.column(q), q);
}

// The length of the sum of two rows, or -1 if one of them doesn't rise: the merged columns don't either then.
template <class I> i64 count_rising(const Pattern<I>& a, const Pattern<I>& b, i64 row)
{
    i64 length = 0, before = -1, steps = 0;  // any negative step leaves its sign in their union
    const auto count = [&](i64 column, auto...) {
        steps |= column - 1 - before;
        before = column;
        ++length;
    };
    merge_rising(a, b, row, count, count, count);
    return steps < 0 ? -1 : length;
}

// Writes the sum of two rising rows from this position of C on, and returns the next one. Blocks, if they aren't single
// numbers, must have the same layout in all three.
template <bool blocks, class T, class I>
i64 add_rising(T alpha, const Operand<T, I>& a, const Operand<T, I>& b, i64 row, const Result<T, I>& c, i64 position)
{
    const i64 numbers = blocks ? c.blocks.order * c.blocks.order : 1;
    const T *const left = a.blocks.values, *const right = b.blocks.values;
    const auto put = [&](i64 column, const auto& number) {
        c.indices[position] = I(column + c.base);
        for (i64 k = 0; k < numbers; ++k) c.blocks.values[position * numbers + k] = number(k);
        ++position;
    };
    merge_rising(
        a, b, row,
        [&](i64 column, i64 p, i64 q) {
            put(column, [&](i64 k) { return times(alpha, left[p * numbers + k]) + right[q * numbers + k]; });
        },
        [&](i64 column, i64 p) { put(column, [&](i64 k) { return times(alpha, left[p * numbers + k]); }); },
        [&](i64 column, i64 q) { put(column, [&](i64 k) { return right[q * numbers + k]; }); });
    return position;
}

// What becomes of a column that a row has several times.
enum class Repeats {
    kept,   // each stays an entry, except those of B in a column that A has
    summed  // one entry for each column
};

// Lists the terms of a row as take(place in the row, column, from A, position in the operand, first of that place),
// and returns the length of the row.
template <class I, class Take>
i64 merge_rows(const Pattern<I>& a, const Pattern<I>& b, i64 row, Repeats repeats, const Take& take)
{
    i64 p = a.begin(row), q = b.begin(row), length = 0, open_column = -1;
    for (const i64 a_end = a.end(row), b_end = b.end(row); p < a_end || q < b_end;) {
        const bool from_a = q >= b_end || (p < a_end && a.column(p) <= b.column(q));
        const i64 column = from_a ? a.column(p) : b.column(q);
        const bool first = column != open_column || (from_a && repeats == Repeats::kept);
        if (from_a || repeats == Repeats::summed) open_column = column;
        length += first;
        take(length - 1, column, from_a, from_a ? p++ : q++, first);
    }
    return length;
}

// The same for rows in any order: A's entries, then those that B adds. Repeats are kept.
template <class I, class Take>
i64 join_rows(const Pattern<I>& a, const Pattern<I>& b, i64 row, I* markers, const Take& take)
{
    i64 length = 0;
    for (i64 p = a.begin(row); p < a.end(row); ++p) {
        take(length, a.column(p), true, p, true);
        markers[a.column(p)] = I(++length);
    }
    for (i64 q = b.begin(row); q < b.end(row); ++q) {
        const i64 marker = markers[b.column(q)];
        take(marker ? marker - 1 : length++, b.column(q), false, q, !marker);
    }
    for (i64 p = a.begin(row); p < a.end(row); ++p) markers[a.column(p)] = 0;
    return length;
}

// Takes the terms of a row that is only counted.
constexpr auto skip_terms = [](i64, i64, bool, i64, bool) {};

// Takes the terms of the row that starts at this position of C.
template <class T, class I>
auto write_terms(T alpha, const Operand<T, I>& a, const Operand<T, I>& b, const Result<T, I>& c, i64 start)
{
    return [&, alpha, start](i64 place, i64 column, bool from_a, i64 position, bool first) {
        const auto put = [&](T& sum, T value) {
            const T term = from_a ? times(alpha, value) : value;
            sum = first ? term : sum + term;
        };
        c.indices[start + place] = I(column + c.base);
        const BlockValues<const T>& from = from_a ? a.blocks : b.blocks;
        if (from.order == 1) return put(c.blocks.values[start + place], from.values[position]);
        const Strided<T> sum = c.blocks[start + place];
        const Strided<const T> block = from[position];
        for (i64 i = 0; i < from.order; ++i)
            for (i64 j = 0; j < from.order; ++j) put(sum(i, j), block(i, j));
    };
}

}  // namespace vok::core::sparse
