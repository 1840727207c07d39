// Whether the operations of a batch can run at the same time: none may write what another one uses.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>

#include "common/batch.hpp"
#include "common/buffer.hpp"
#include "common/scalar.hpp"
#include "layer/parallel/spans.hpp"

namespace vok::blas {

// One operand of all operations: matrices of one size.
template <class T> struct Matrices {
    Operands<const T> each;
    i64 rows, columns, ld;
    bool written = false;

    // The memory in which those of a slice lie.
    Span around(Slice s) const
    {
        const auto [first, last] = each.bounds(s.first, s.size);
        const i64 length = rows < 1 || columns < 1 ? 0 : rows + (columns - 1) * ld;
        return {reinterpret_cast<const char*>(first), reinterpret_cast<const char*>(last + length), written};
    }
};

// The operands of a product; the first one is written.
template <class T> using AllMatrices = std::array<Matrices<T>, 3>;
using Around = std::array<Span, 3>;

// A bit for each real number in some memory, 64 to a word.
template <class T> class Marks {
public:
    explicit Marks(const Span& memory)
        : begin_(memory.begin - 64 * size), last_word_((memory.end - memory.begin) / (64 * size) + 3)
    {
    }
    i64 words() const { return last_word_ + 1; }

    // Calls mark(word, bits) for the numbers of matrices, as far as they lie in that memory. Ends early, and returns
    // true, when a call has returned bits.
    template <class Mark> bool any(const Matrices<T>& matrices, Slice s, const Mark& mark) const
    {
        constexpr i64 each = sizeof(T) / size;
        const bool whole = matrices.ld == matrices.rows;  // columns without gaps are one
        const i64 columns = whole ? 1 : matrices.columns, height = matrices.rows * (whole ? matrices.columns : 1);
        const i64 ld = matrices.ld * each, last_word = last_word_, end = s.first + s.size;
        uint64_t found = 0;
        for (i64 i = s.first, next; i < end && found == 0; i = next) {
            // Matrices below each other are one, and one that is read again needs no second look.
            const T* const begin = matrices.each[i];
            i64 rows = height;
            for (next = i + 1; next < end && matrices.each[next] == begin + rows; ++next) rows += height;
            while (!matrices.written && next < end && matrices.each[next] == matrices.each[next - 1]) ++next;

            const i64 offset = reinterpret_cast<const char*>(begin) - begin_, first = offset / size;
            const i64 numbers = rows * each + (offset % size != 0);  // one more if they lie across two marks each
            for (i64 row = 0; row < numbers; row += 64) {
                const uint64_t bits = ~uint64_t(0) >> std::max<i64>(row + 64 - numbers, 0);
                for (i64 j = 0, place = first + row; j < columns; ++j, place += ld) {
                    const i64 word = place >> 6, shift = place & 63;
                    if (word >= 0 && word < last_word)
                        found |= mark(word, bits << shift) | mark(word + 1, bits >> 1 >> (63 - shift));
                }
            }
        }
        return found != 0;
    }

private:
    static constexpr i64 size = sizeof(Real<T>);
    const char* begin_;
    i64 last_word_;
};

// Each thread marks what its operations write. Then the marks are brought together, and what is read is looked up.
template <class T>
bool marks_lie_apart(const AllMatrices<T>& matrices, const Around& around, i64 first, i64 size, const Marks<T>& marks)
{
    constexpr i64 least_columns = 1 << 15;
    const i64 words = marks.words(), threads = runners_for(size * matrices[0].columns / least_columns);
    const Buffer<uint64_t> marked(words * threads);
    if (!marked) return false;

    std::atomic<bool> apart = true;
    // Calls meet(thread, slice) for slices of the operations or words.
    const auto share = [&](i64 n, const auto& meet) {
        if (!apart) return;
        run_parallel(threads, [&](i64 thread) {
            if (meet(thread, slice_even(n, threads, thread))) apart = false;
        });
    };
    share(size, [&](i64 thread, Slice s) {
        uint64_t* const own = &marked[thread * words];
        std::fill_n(own, words, 0);
        return marks.any(matrices[0], {first + s.first, s.size}, [&](i64 word, uint64_t bits) {
            const uint64_t before = own[word];
            own[word] = before | bits;
            return before & bits;
        });
    });
    share(words, [&](i64, Slice s) {
        uint64_t twice = 0;
        for (i64 thread = 1; thread < threads; ++thread)
            for (i64 word = s.first; word < s.first + s.size; ++word) {
                twice |= marked[word] & marked[thread * words + word];
                marked[word] |= marked[thread * words + word];
            }
        return twice != 0;
    });
    for (const size_t read : {1, 2})
        if (meet(around[read], around[0]))
            share(size, [&](i64, Slice s) {
                return marks.any(matrices[read], {first + s.first, s.size},
                                 [&](i64 word, uint64_t bits) { return marked[word] & bits; });
            });
    return apart;
}

// Blocks of one larger matrix interleave in memory. Where they stand in columns of blocks, this renumbers the bytes of
// each such column row by row, which puts every block in one piece.
inline void untangle(Span* spans, i64 count, i64 columns, i64 column_bytes)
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
        if (bottom - top > column_bytes) return;
    }
    for (Span* span = spans; span != spans + count; ++span) {
        const i64 before = band_of(*span) * band, row = span->begin - origin - before, height = height_of(*span);
        span->begin = origin + 2 * before + row * columns;
        span->end = span->begin + height * columns;
    }
}

// Does what marks_lie_apart does for matrices here and there in memory, or with large gaps between their columns.
template <class T> bool spans_lie_apart(const AllMatrices<T>& matrices, const Around& around, i64 first, i64 size)
{
    const Buffer<Span> spans(3 * size);
    if (!spans) return false;
    const Matrices<T>& target = matrices[0];
    i64 count = 0;
    bool blocks = target.ld <= INT32_MAX;  // else the bytes of a band may be more than an integer holds
    for (size_t k = 0; k < 3; ++k) {
        if (k > 0 && !meet(around[k], around[0])) continue;
        blocks = blocks && matrices[k].ld == target.ld && matrices[k].columns == target.columns;
        for (i64 i = 0; i < size; ++i) spans[count++] = matrices[k].around({first + i, 1});
    }
    if (blocks) untangle(spans.data(), count, target.columns, target.ld * i64(sizeof(T)));
    return apart(spans.data(), count);
}

// The operations from `first` on, which take so many nanoseconds on one thread, shared out in pieces by slice_even.
// Those of one piece run in their order, so that they may have memory in common.
template <class T>
bool side_by_side(const AllMatrices<T>& matrices, i64 first, i64 size, i64 pieces, double nanoseconds)
{
    constexpr double nanoseconds_per_word = 8, nanoseconds_to_sort = 50;  // at the most, and for each operation

    const Buffer<Around> around(pieces);
    const auto around_piece = [&](i64 piece) {
        const Slice s = slice_even(size, pieces, piece);
        const auto own = [&](const Matrices<T>& operand) { return operand.around({first + s.first, s.size}); };
        return Around{own(matrices[0]), own(matrices[1]), own(matrices[2])};
    };
    if (pieces_apart(around, pieces, size, around_piece)) return true;
    if (!around) return false;

    Around all = around[0];
    for (i64 piece = 1; piece < pieces; ++piece)
        for (size_t i = 0; i < 3; ++i) all[i].include(around[piece][i]);
    const Marks<T> marks(all[0]);
    if (double(marks.words()) * nanoseconds_per_word < nanoseconds)
        return marks_lie_apart(matrices, all, first, size, marks);
    return nanoseconds > nanoseconds_to_sort * double(size) && spans_lie_apart(matrices, all, first, size);
}

}  // namespace vok::blas
