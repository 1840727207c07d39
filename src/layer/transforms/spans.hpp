// Whether the matrices of a batch lie apart in memory, so that they can be worked on at the same time.
#pragma once

#include <algorithm>

#include "common/buffer.hpp"
#include "common/split.hpp"
#include "layer/parallel/runner.hpp"

namespace vok {

// The memory that a matrix takes from its first value to its last.
struct Span {
    const char *begin, *end;
    bool written;

    void include(const Span& other)
    {
        if (other.begin == other.end) return;
        begin = begin == end ? other.begin : std::min(begin, other.begin);
        end = std::max(end, other.end);
        written = other.written;
    }
};

inline bool meet(const Span& x, const Span& y) { return x.begin < y.end && y.begin < x.end; }

// Slices are sorted side by side, and then merged in pairs.
inline void sort_by_begin(Span* spans, i64 count)
{
    constexpr i64 least_spans = 1024;
    const auto before = [](const Span& x, const Span& y) { return x.begin < y.begin; };
    const i64 slices = runners_for(count / least_spans);
    const auto start = [&](i64 slice) { return spans + count * std::min(slice, slices) / slices; };
    run_parallel(slices, [&](i64 slice) { std::sort(start(slice), start(slice + 1), before); });
    for (i64 width = 1; width < slices; width *= 2)
        run_parallel(ceil_div(slices, 2 * width), [&](i64 pair) {
            const i64 first = 2 * width * pair;
            std::inplace_merge(start(first), start(first + width), start(first + 2 * width), before);
        });
}

// Whether no written span meets another one.
inline bool apart(Span* spans, i64 count)
{
    sort_by_begin(spans, count);
    const char *end = nullptr, *written_end = nullptr;
    for (const Span* span = spans; span != spans + count; ++span) {
        if (span->begin < (span->written ? end : written_end)) return false;
        end = std::max(end, span->end);
        if (span->written) written_end = std::max(written_end, span->end);
    }
    return true;
}

// Whether pieces of so many operations together can run at the same time: none may write what another one uses.
// around(piece) gives the memory in which each of its operands lies, which goes to `spans`. The operations of one piece
// run in their order, so that they may have memory in common.
template <class Spans, class Around>
bool pieces_apart(const Buffer<Spans>& spans, i64 pieces, i64 operations, const Around& around)
{
    if (!spans) return false;
    const i64 scans = operations < 1 << 14 ? 1 : pieces;  // reading some thousand pointers takes less than sharing it
    run_parallel(scans, [&](i64 scan) {
        for (i64 piece = scan; piece < pieces; piece += scans) spans[piece] = around(piece);
    });
    for (i64 piece = 0; piece < pieces; ++piece)
        for (const Span& written : spans[piece])
            for (i64 other = 0; written.written && other < pieces; ++other)
                for (const Span& used : spans[other])
                    if (other != piece && meet(written, used)) return false;
    return true;
}

}  // namespace vok
