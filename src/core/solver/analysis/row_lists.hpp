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
        dropped = limit;
        loose.clear();
        lists.clear();
    }
    void add(I number)
    {
        if (number > dropped) loose.push_back(number);
    }
    // The list is read until `write` returns.
    void add(std::span<const I> list)
    {
        const auto rest = std::ranges::upper_bound(list, dropped);
        if (rest != list.end()) lists.emplace_back(rest, list.end());
    }

    // Returns the end of what was written.
    I* write(I* out)
    {
        std::ranges::sort(loose);
        loose.erase(std::unique(loose.begin(), loose.end()), loose.end());
        lists.emplace_back(loose);
        size_t total = 0;
        for (const auto& list : lists) total += list.size();
        for (int round = 0; lists.size() > 2; round ^= 1) {
            if (buffers[round].size() < total) buffers[round] = Array<I>(2 * total);
            merge_pairs(buffers[round].data());
        }
        merge_pairs(out);
        return out + lists[0].size();
    }

private:
    void merge_pairs(I* out)
    {
        if (lists.size() % 2) lists.emplace_back();
        for (size_t pair = 0; pair < lists.size() / 2; ++pair) {
            const I* const first = out;
            for_union(lists[2 * pair], lists[2 * pair + 1], [&](I number) { *out++ = number; });
            lists[pair] = {first, size_t(out - first)};
        }
        lists.resize(lists.size() / 2);
    }

    I dropped = 0;
    Array<I> loose, buffers[2];
    Array<std::span<const I>> lists;
};

}  // namespace vok::solver
