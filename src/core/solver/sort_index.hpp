// The sort of short index lists: quicksort around the middle key, which halves a list that is ascending already.
#pragma once

#include <vok/types.h>

#include <algorithm>
#include <bit>
#include <functional>
#include <utility>

namespace vok::solver {

namespace detail {

constexpr i64 partitioned_from = 10;

template <class X, class Key> void insertion_sort(X* items, i64 count, const Key& key)
{
    for (i64 k = 1; k < count; ++k) {
        const X item = items[k];
        i64 gap = k;
        for (; gap > 0 && key(items[gap - 1]) > key(item); --gap) items[gap] = items[gap - 1];
        items[gap] = item;
    }
}

// Keys that rise and then fall make the middle one the worst pivot: after so many rounds a heap takes over.
template <class X, class Key> void quicksort(X* items, i64 count, const Key& key, i64 rounds)
{
    while (count >= partitioned_from) {
        if (rounds-- == 0) return void(std::ranges::partial_sort(items, items + count, items + count, {}, key));
        const auto pivot = key(items[count / 2]);
        i64 i = 0, j = count - 1;
        while (i <= j) {
            while (key(items[i]) < pivot) ++i;
            while (key(items[j]) > pivot) --j;
            if (i <= j) std::swap(items[i++], items[j--]);
        }
        quicksort(items, j + 1, key, rounds);
        items += i;
        count -= i;
    }
    insertion_sort(items, count, key);
}

}  // namespace detail

// Items with equal keys don't keep their order.
template <class X, class Key> void sort_by_key(X* items, i64 count, const Key& key)
{
    if (count > 1) detail::quicksort(items, count, key, 2 * i64(std::bit_width(uint64_t(count))));
}

template <class I> void sort_index(I* keys, i64 count) { sort_by_key(keys, count, std::identity()); }

}  // namespace vok::solver
