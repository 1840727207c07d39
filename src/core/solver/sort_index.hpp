// The sort of short index lists: quicksort around the middle key, which halves a list that is ascending already.
#pragma once

#include <vok/types.h>

#include <algorithm>
#include <bit>
#include <utility>

namespace vok::solver {

namespace detail {

constexpr i64 partitioned_from = 10;

template <class I> void insertion_sort(I* keys, i64 count)
{
    for (i64 k = 1; k < count; ++k) {
        const I key = keys[k];
        i64 gap = k;
        for (; gap > 0 && keys[gap - 1] > key; --gap) keys[gap] = keys[gap - 1];
        keys[gap] = key;
    }
}

// Keys that rise and then fall make the middle one the worst pivot: after so many rounds a heap takes over.
template <class I> void quicksort(I* keys, i64 count, i64 rounds)
{
    while (count >= partitioned_from) {
        if (rounds-- == 0) return std::partial_sort(keys, keys + count, keys + count);
        const I pivot = keys[count / 2];
        i64 i = 0, j = count - 1;
        while (i <= j) {
            while (keys[i] < pivot) ++i;
            while (keys[j] > pivot) --j;
            if (i <= j) std::swap(keys[i++], keys[j--]);
        }
        quicksort(keys, j + 1, rounds);
        keys += i;
        count -= i;
    }
    insertion_sort(keys, count);
}

}  // namespace detail

template <class I> void sort_index(I* keys, i64 count)
{
    if (count > 1) detail::quicksort(keys, count, 2 * i64(std::bit_width(uint64_t(count))));
}

}  // namespace vok::solver
