// Sorting the rows of bare CSR arrays that count from 1.
#pragma once

#include <algorithm>

#include "common/buffer.hpp"
#include "core/sparse/views.hpp"

namespace vok::core::sparse {

// Puts the rows of a CSR matrix in the order of their columns, in place.
template <class T, class I> void sort_rows(i64 rows, const I* starts, I* indices, T* values)
{
    struct Entry {
        I column;
        T value;
    };
    const Csr<T, I> a{rows, 0, values, indices, starts, starts + 1, 1};
    i64 longest = 0;
    for (i64 row = 0; row < rows; ++row) longest = std::max(longest, a.end(row) - a.begin(row));
    const Buffer<Entry> entries(longest);
    for (i64 row = 0; row < rows; ++row) {
        const i64 begin = a.begin(row), size = a.end(row) - begin;
        if (size < 1 || std::is_sorted(indices + begin, indices + begin + size)) continue;
        if (!entries) {
            // Slow on long rows, but it needs no memory.
            for (i64 p = begin + 1; p < begin + size; ++p)
                for (i64 q = p; q > begin && indices[q - 1] > indices[q]; --q) {
                    std::swap(indices[q - 1], indices[q]);
                    std::swap(values[q - 1], values[q]);
                }
            continue;
        }
        for (i64 i = 0; i < size; ++i) entries[i] = {indices[begin + i], values[begin + i]};
        std::stable_sort(entries.data(), entries.data() + size,
                         [](const Entry& one, const Entry& other) { return one.column < other.column; });
        for (i64 i = 0; i < size; ++i) {
            indices[begin + i] = entries[i].column;
            values[begin + i] = entries[i].value;
        }
    }
}

}  // namespace vok::core::sparse
