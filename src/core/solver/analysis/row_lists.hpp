// The rows below a supernode are those of its columns in A and those that its children pass on.
#pragma once

#include "core/solver/pattern.hpp"

namespace vok::solver {

// Joins ascending lists. They are merged in pairs, round by round, so that many short ones cost no more than a sort.
template <class I> class ListMerger {
public:
    // Starts anew. Numbers up to `limit` are dropped from all that is added.
    void clear(I limit)
    {
        dropped_ = limit;
        loose_.clear();
        lists_.clear();
    }
    void add(I number)
    {
        if (number > dropped_) loose_.push_back(number);
    }
    // The list is read until `write` returns.
    void add(std::span<const I> list)
    {
        const auto rest = std::ranges::upper_bound(list, dropped_);
        if (rest != list.end()) lists_.emplace_back(rest, list.end());
    }

    // Returns the end of what was written.
    I* write(I* out)
    {
        std::ranges::sort(loose_);
        loose_.erase(std::unique(loose_.begin(), loose_.end()), loose_.end());
        lists_.emplace_back(loose_);
        size_t total = 0;
        for (const auto& list : lists_) total += list.size();
        for (int round = 0; lists_.size() > 2; round ^= 1) {
            if (buffers_[round].size() < total) buffers_[round] = Array<I>(2 * total);
            merge_pairs(buffers_[round].data());
        }
        merge_pairs(out);
        return out + lists_[0].size();
    }

private:
    void merge_pairs(I* out)
    {
        if (lists_.size() % 2) lists_.emplace_back();
        for (size_t pair = 0; pair < lists_.size() / 2; ++pair) {
            const I* const first = out;
            for_union(lists_[2 * pair], lists_[2 * pair + 1], [&](I number) { *out++ = number; });
            lists_[pair] = {first, size_t(out - first)};
        }
        lists_.resize(lists_.size() / 2);
    }

    I dropped_ = 0;
    Array<I> loose_, buffers_[2];
    Array<std::span<const I>> lists_;
};

}  // namespace vok::solver
