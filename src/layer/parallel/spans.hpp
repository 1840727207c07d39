// Whether the matrices of a batch lie apart in memory, so that they can be worked on at the same time.
#pragma once

#include <algorithm>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"

namespace vok {

// The memory that a matrix takes from its first value to its last.
struct Span {
    const char *begin, *end;
    bool written;
};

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

}  // namespace vok
