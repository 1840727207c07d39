// Rows of alpha A + B. Sorted rows are merged; others need a marker for each column, 0 between the rows.
#pragma once

#include "core/sparse/arithmetic/operands.hpp"

namespace vok::core::sparse {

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
        const Blocks<const T>& from = from_a ? a.blocks : b.blocks;
        if (from.order == 1) return put(c.blocks.values[start + place], from.values[position]);
        const Strided<T> sum = c.blocks[start + place];
        const Strided<const T> block = from[position];
        for (i64 i = 0; i < from.order; ++i)
            for (i64 j = 0; j < from.order; ++j) put(sum(i, j), block(i, j));
    };
}

}  // namespace vok::core::sparse
