// Which columns a row of a product of sparse matrices has.
#pragma once

#include <algorithm>
#include <bit>
#include <optional>
#include <utility>

#include "common/split.hpp"
#include "core/sparse/arithmetic/operands.hpp"

namespace vok::core::sparse {

// The patterns of X Y, of its upper triangle, or of X M Y.
template <class I> struct Factors {
    i64 rows, columns;
    Pattern<I> left, right;
    i64 inner = 0;       // rows of Y; only the last two kinds of product need them
    bool upper = false;  // the rows of Y must be sorted then
    std::optional<Pattern<I>> middle = {};

    const Pattern<I>& second() const { return middle ? *middle : right; }
    i64 widest() const { return std::max(columns, middle ? inner : 0); }
};

// Terms of the row `left` times a matrix.
template <class I> i64 count_terms(const Row<I>& left, const Pattern<I>& right)
{
    i64 terms = 0;
    for (i64 entry = 0; entry < left.size; ++entry) terms += right[left.column(entry)].size;
    return terms;
}

// Columns of that product. The marker of each becomes `stamp`, which none may have been before.
template <class I> i64 count_columns(Row<I> left, Pattern<I> right, I stamp, I* markers)
{
    i64 count = 0;
    for (i64 entry = 0; entry < left.size; ++entry) {
        const Row<I> row = right[left.column(entry)];
        for (i64 q = 0; q < row.size; ++q) count += std::exchange(markers[row.column(q)], stamp) != stamp;
    }
    return count;
}

// The rows that a row picks lie anywhere, and most end before the processor has noticed that they are being read.
// Asks for their part of an array of indices or values.
template <class I, class X> void prefetch_rows(const Row<I>& left, const Pattern<I>& right, const X* array)
{
    // By numbers: an array without entries may be null.
    const auto ask = [&](i64 position) {
        __builtin_prefetch(reinterpret_cast<const void*>(uintptr_t(array) + size_t(position) * sizeof(X)));
    };
    for (i64 entry = 0; entry < left.size; ++entry) {
        const i64 first = right.begin(left.column(entry)), last = right.end(left.column(entry)) - 1;
        ask(first);
        ask((first + last) / 2);
        ask(last);
        asm volatile("");  // or the compiler drops the loop as one without effect
    }
}

// Whether a row is the one before it, moved right by one column. Most rows of a regular grid are.
template <class I> bool follows(const Pattern<I>& a, i64 row)
{
    const Row<I> before = a[row - 1], own = a[row];
    if (own.size != before.size) return false;
    for (i64 entry = 0; entry < own.size; ++entry)
        if (own.indices[entry] - 1 != before.indices[entry]) return false;
    return true;
}

// The same for all rows that a row picks, which itself follows another.
template <class I> bool all_follow(const Row<I>& left, const Pattern<I>& right)
{
    for (i64 entry = 0; entry < left.size; ++entry)
        if (!follows(right, left.column(entry))) return false;
    return true;
}

// Puts the columns of a row of a product in order without comparing them: each sets a bit, and the bits are read
// from left to right. The words that have any are found the same way, unless they are few and far apart.
template <class I> class ColumnSorter {
public:
    static constexpr i64 words_for(i64 columns) { return ceil_div(columns, word_bits); }
    static constexpr i64 bit_words_for(i64 columns) { return words_for(columns) + words_for(words_for(columns)); }
    static constexpr i64 list_length_for(i64 columns) { return words_for(columns) + 1; }

    // The bits are all 0, and will be again after each row.
    ColumnSorter(i64 columns, uint64_t* bits, I* list)
        : words_(bits), summary_(bits ? bits + words_for(columns) : nullptr), used_(list)
    {
    }

    // Writes the columns of the row `left` times a matrix, counted from `base`, and returns how many they are.
    i64 list(Row<I> left, Pattern<I> right, i64 base, I* columns) const
    {
        uint64_t* const words = words_;
        I* const used = used_;
        i64 count = 0;
        for (i64 entry = 0; entry < left.size; ++entry) {
            const Row<I> row = right[left.column(entry)];
            for (i64 q = 0; q < row.size; ++q) {
                const uint64_t column = uint64_t(row.column(q)), word = column / word_bits, old = words[word];
                words[word] = old | uint64_t(1) << column % word_bits;
                used[count] = I(word);
                count += old == 0;
            }
        }
        order_used(count);
        I* end = columns;
        for (i64 i = 0; i < count; ++i) end = take_bits(words[used[i]], used[i] * word_bits + base, end);
        return end - columns;
    }

private:
    static constexpr i64 word_bits = 64;
    // Looking at this many empty words costs what sorting one number does.
    static constexpr i64 words_for_a_sort = 8;

    static I* take_bits(uint64_t& word, i64 first, I* to)
    {
        for (uint64_t bits = std::exchange(word, 0); bits; bits &= bits - 1) *to++ = I(first + std::countr_zero(bits));
        return to;
    }

    void order_used(i64 count) const
    {
        if (count < 2) return;
        I least = used_[0], most = least;
        for (i64 i = 1; i < count; ++i) {
            least = std::min(least, used_[i]);
            most = std::max(most, used_[i]);
        }
        const i64 first = least / word_bits, last = most / word_bits;
        if (last - first > words_for_a_sort * count) return std::sort(used_, used_ + count);
        for (i64 i = 0; i < count; ++i)
            summary_[uint64_t(used_[i]) / word_bits] |= uint64_t(1) << uint64_t(used_[i]) % word_bits;
        I* end = used_;
        for (i64 word = first; word <= last; ++word) end = take_bits(summary_[word], word * word_bits, end);
    }

    uint64_t *words_, *summary_;
    I* used_;
};

// For the upper triangle of X Y in a run of rows: a cursor into each row of Y that the run meets. It is set at the
// first meeting, past what lies left of the run, and then moves on with the diagonal.
template <class I> class Cursors {
public:
    // `cursors` has room for the rows of Y.
    Cursors(const Pattern<I>& right, I* cursors) : right_(right), cursors_(cursors) {}

    void start(const Pattern<I>& left, i64 first, i64 last) const
    {
        for (i64 row = first; row < last; ++row)
            for (i64 p = left.begin(row); p < left.end(row); ++p) cursors_[left.column(p)] = unset;
    }

    // Y without the columns left of the diagonal, as far as this row of X picks from it. Rows must ascend.
    Pattern<I> from_diagonal(i64 row, const Row<I>& left) const
    {
        const I* const indices = right_.indices - right_.base;
        const I diagonal = I(row + right_.base);
        for (i64 entry = 0; entry < left.size; ++entry) {
            const i64 k = left.column(entry);
            const I start = right_.starts[k], end = std::max(start, right_.ends[k]);
            I& cursor = cursors_[k];
            if (cursor == unset) cursor = I(std::lower_bound(indices + start, indices + end, diagonal) - indices);
            while (cursor < end && indices[cursor] < diagonal) ++cursor;
        }
        return {cursors_, right_.ends, right_.indices, right_.base};
    }

private:
    static constexpr I unset = -1;

    Pattern<I> right_;
    I* cursors_;
};

}  // namespace vok::core::sparse
