// Whether the operations of a batch can run at the same time: none may write what another one uses.
#pragma once

#include <array>

#include "common/batch.hpp"
#include "common/buffer.hpp"
#include "layer/parallel/spans.hpp"

namespace vok::blas {

// One operand of all operations: matrices of one size.
template <class T> struct Matrices {
    Operands<const T> each;
    i64 rows, columns, ld;

    // The memory in which those of a slice lie.
    Span around(Slice s, bool written) const
    {
        const auto [first, last] = each.bounds(s.first, s.size);
        const i64 length = rows < 1 || columns < 1 ? 0 : rows + (columns - 1) * ld;
        return {reinterpret_cast<const char*>(first), reinterpret_cast<const char*>(last + length), written};
    }
    Span column(i64 i, i64 j, bool written) const
    {
        const T* const begin = each[i] + j * ld;
        return {reinterpret_cast<const char*>(begin), reinterpret_cast<const char*>(begin + rows), written};
    }
};

// The operations from `first` on, shared out in pieces by slice_even. The first operand is written.
template <class T> bool pieces_lie_apart(const std::array<Matrices<T>, 3>& matrices, i64 first, i64 size, i64 pieces)
{
    return pieces_apart(pieces, size, [&](i64 piece) {
        const auto [before, count] = slice_even(size, pieces, piece);
        const auto around = [&](size_t i) { return matrices[i].around({first + before, count}, i == 0); };
        return std::array{around(0), around(1), around(2)};
    });
}

// Blocks of one larger matrix interleave in memory. Where they stand in columns of blocks, this renumbers the bytes of
// each such column row by row, which puts every block in one piece. False, and nothing done, where they don't.
inline bool untangle(Span* spans, i64 count, i64 columns, i64 column_bytes)
{
    const char* const origin = spans[0].begin;
    const i64 band = columns * column_bytes;
    const auto band_of = [&](const Span& span) {
        const i64 end = span.begin - origin + column_bytes - 1;
        return end / band - (end % band < 0);
    };
    const auto height_of = [&](const Span& span) { return span.end - span.begin - (columns - 1) * column_bytes; };
    i64 top = 0, bottom = 0;  // relative to the first block, which may stand anywhere in its column
    for (const Span* span = spans; span != spans + count; ++span) {
        const i64 row = span->begin - origin - band_of(*span) * band;
        top = std::min(top, row);
        bottom = std::max(bottom, row + height_of(*span));
        if (bottom - top > column_bytes) return false;
    }
    for (Span* span = spans; span != spans + count; ++span) {
        const i64 before = band_of(*span) * band, row = span->begin - origin - before, height = height_of(*span);
        span->begin = origin + 2 * before + row * columns;
        span->end = span->begin + height * columns;
    }
    return true;
}

// Whether an operand of some operations needs a look: no other one is written, and most lie far from that.
template <class T>
bool counts(const Matrices<T>& operand, const std::array<Matrices<T>, 3>& matrices, i64 first, i64 size)
{
    const Slice all{first, size};
    return &operand == &matrices[0] || meet(operand.around(all, false), matrices[0].around(all, true));
}

// The same as pieces_lie_apart for each operation by itself, in whatever order they lie.
template <class T> bool all_lie_apart(const std::array<Matrices<T>, 3>& matrices, i64 first, i64 size)
{
    const Matrices<T>& target = matrices[0];
    const Buffer<Span> spans(size * 3);
    if (!spans) return false;
    i64 count = 0;
    bool blocks = target.ld <= INT32_MAX;  // else the bytes of a band may be more than an integer holds
    for (const Matrices<T>& m : matrices) {
        if (!counts(m, matrices, first, size)) continue;
        blocks = blocks && m.ld == target.ld && m.columns == target.columns;
        for (i64 i = first; i < first + size; ++i) spans[count++] = m.around({i, 1}, &m == &target);
    }
    if (blocks) untangle(spans.data(), count, target.columns, target.ld * i64(sizeof(T)));
    return apart(spans.data(), count);
}

// Most results that several operations add to show it here.
template <class T> bool first_columns_lie_apart(const Matrices<T>& target, i64 first, i64 size)
{
    const Buffer<Span> spans(size);
    if (!spans) return false;
    for (i64 i = 0; i < size; ++i) spans[i] = target.column(first + i, 0, true);
    return apart(spans.data(), size);
}

// The same for each column of each matrix. It takes longer, but finds blocks of larger matrices apart wherever they
// stand.
template <class T> bool columns_lie_apart(const std::array<Matrices<T>, 3>& matrices, i64 first, i64 size)
{
    constexpr i64 most_columns = 1 << 21, least_columns = 1 << 12;
    std::array<i64, 3> columns_of = {};
    for (size_t i = 0; i < 3; ++i)
        if (counts(matrices[i], matrices, first, size)) columns_of[i] = std::max<i64>(matrices[i].columns, 0);
    const i64 columns = columns_of[0] + columns_of[1] + columns_of[2];
    const bool has_gaps = matrices[0].ld > matrices[0].rows && matrices[0].columns > 1;
    if (!has_gaps || columns > most_columns / size || !first_columns_lie_apart(matrices[0], first, size)) return false;
    const Buffer<Span> spans(size * columns);
    if (!spans) return false;
    const i64 slices = runners_for(size * columns / least_columns);
    run_parallel(slices, [&](i64 slice) {
        const Slice s = slice_even(size, slices, slice);
        Span* next = spans.data() + s.first * columns;
        for (i64 i = s.first; i < s.first + s.size; ++i)
            for (size_t k = 0; k < 3; ++k)
                for (i64 j = 0; j < columns_of[k]; ++j) *next++ = matrices[k].column(first + i, j, k == 0);
    });
    return apart(spans.data(), size * columns);
}

// Whether those pieces can run at the same time.
template <class T> bool side_by_side(const std::array<Matrices<T>, 3>& matrices, i64 first, i64 size, i64 pieces)
{
    return pieces_lie_apart(matrices, first, size, pieces) || all_lie_apart(matrices, first, size) ||
           columns_lie_apart(matrices, first, size);
}

}  // namespace vok::blas
