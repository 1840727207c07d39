// The lines of a compressed matrix, by the arrays that say where each of them starts and ends. Where `ends` is
// `starts` + 1, they lie one behind the other. With ends of their own they may lie apart, in any order, and an empty
// one anywhere, as do some rows of a larger matrix.
#pragma once

#include <vok/types.h>

#include <algorithm>
#include <array>
#include <cstdlib>

#include "common/split.hpp"

namespace vok::core::sparse {

template <class I> i64 count_entries(const I* starts, const I* ends, i64 lines)
{
    if (lines < 1) return 0;
    if (ends == starts + 1) return std::max<i64>(i64(starts[lines]) - starts[0], 0);
    i64 entries = 0;
    for (i64 line = 0; line < lines; ++line) entries += std::max<i64>(i64(ends[line]) - starts[line], 0);
    return entries;
}

// Whether lines have entries in front of the arrays, as where these count from 0 and the caller says 1. The other way
// round, they can't be told from some of the lines of a larger matrix.
template <class I> bool starts_too_early(i64 base, const I* starts, const I* ends, i64 lines)
{
    if (lines < 1) return false;
    if (ends == starts + 1) return starts[0] < base && starts[0] < starts[lines];
    I early = 0;
    for (i64 line = 0; line < lines; ++line) early |= I(starts[line] < ends[line]) & I(starts[line] < I(base));
    return early;
}

// The first of so many lines with this much work in front of it. before(line) should rise; where it doesn't, shares
// that are cut so are uneven.
template <class Before> i64 first_behind(i64 work, i64 lines, const Before& before)
{
    i64 low = 0;
    for (i64 high = lines; low < high;) {
        const i64 middle = low + (high - low) / 2;
        before(middle) < work ? low = middle + 1 : high = middle;
    }
    return low;
}

// The work that lines make: a unit for each of them, and one for each entry.
template <class I> class LineWork {
public:
    LineWork(const I* starts, const I* ends, i64 lines) : starts_(starts), total_(lines)
    {
        if (lines < 1) return;
        if (ends == starts + 1)
            total_ += count_entries(starts, ends, lines);
        else
            count(ends, lines);
    }

    i64 total() const { return total_; }

    // Of the lines in front of one.
    i64 before(i64 line) const
    {
        if (!group_) return line + i64(starts_[line]) - starts_[0];
        const size_t group = size_t(line / group_);
        const i64 inside = std::abs(i64(starts_[line]) - starts_[line / group_ * group_]);
        return line + before_group_[group] + std::min(inside, before_group_[group + 1] - before_group_[group]);
    }

private:
    static constexpr i64 most_groups = 256, least_group = 16;

    // Lines that may lie anywhere are counted in groups.
    void count(const I* ends, i64 lines)
    {
        group_ = std::max(ceil_div(lines, most_groups), least_group);
        i64 entries = 0, group = 0;
        for (i64 first = 0; first < lines; first += group_) {
            before_group_[size_t(group++)] = entries;
            entries += count_entries(starts_ + first, ends + first, std::min(group_, lines - first));
        }
        before_group_[size_t(group)] = entries;
        total_ = entries + lines;
    }

    const I* starts_;
    i64 total_, group_ = 0;
    std::array<i64, most_groups + 1> before_group_;
};

}  // namespace vok::core::sparse
